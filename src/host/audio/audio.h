// audio.h - sound out of the machine, and into it.
//
// A stream asks its owner for samples whenever the device wants some, on a thread of its own: floats from -1 to 1,
// the channels side by side. Channels lie as everywhere here: front left, front right, centre, low frequencies,
// back left, back right, side left, side right, without those that a number of speakers does not have.
//
//     HostAudioStream * stream = HostAudioOpen(HOST_AUDIO_PLAYBACK, 0, {48000, 2}, OnSamples, this);
//     HostAudioSetPaused(stream, false);
//
// A machine without a device has an empty list. One that goes while it plays is lost: the stream stays silent,
// and its owner opens another.
#pragma once
#include "host/types.h"

enum HostAudioDirection : u32 {
    HOST_AUDIO_PLAYBACK,
    HOST_AUDIO_CAPTURE
};

constexpr u32 HOST_AUDIO_BUFFER_FRAMES = 512;  // that a call asks for, as a rule
constexpr u32 HOST_AUDIO_MAX_CHANNELS = 8;

struct HostAudioFormat {
    u32 rate;
    u32 channels;
};
struct HostAudioDevice {
    char name[128];
    HostAudioFormat format;  // its own; every other is converted
};

struct HostAudioStream;
// Fills the frames, or reads what was recorded.
using HostAudioProc = void (*)(void * param, f32 * frames, u32 count);

u32 HostAudioGetDeviceCount(
    HostAudioDirection direction);  // the first is always the one that the user has chosen
bool HostAudioGetDevice(HostAudioDirection direction, u32 index, HostAudioDevice * device);

// Paused at first. Null when the device refuses.
HostAudioStream * HostAudioOpen(HostAudioDirection direction, u32 index, const HostAudioFormat & format,
                                HostAudioProc proc, void * param);
void HostAudioSetPaused(HostAudioStream * stream, bool paused);
bool HostAudioIsLost(const HostAudioStream * stream);
void HostAudioClose(HostAudioStream * stream);  // the owner is not asked again; null is harmless

// For tests: devices that exist in memory alone, and play when they are told to. Null: the machine's again.
struct HostAudioSimulation {
    const HostAudioDevice * devices[2];  // playback, capture
    u32 counts[2];
    u32 failNthOpen;  // the n-th from now on; 0: none
    bool lost;
};
void HostAudioSimulate(const HostAudioSimulation * simulation);  // it may be changed meanwhile
// The sum of what plays with as many channels.
void HostAudioSimulatePlay(f32 * frames, u32 count, u32 channels);
void HostAudioSimulateCapture(const f32 * frames, u32 count, u32 channels);
