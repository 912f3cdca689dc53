// audio.h - audio playback and capture.
//
// A stream calls its owner's procedure on a separate thread whenever the device needs samples: interleaved floats
// from -1 to 1. The channel order is front left, front right, centre, low frequencies, back left, back right, side
// left, side right, without the channels that a format does not have.
//
//     HostAudioStream * stream = HostAudioOpen(HOST_AUDIO_PLAYBACK, 0, {48000, 2}, OnSamples, this);
//     HostAudioSetPaused(stream, false);
//
// Without audio devices, the list is empty. If a device is unplugged while in use, its stream is lost and stays
// silent: the owner must open another one.
#pragma once
#include "host/types.h"

enum HostAudioDirection : u32 {
    HOST_AUDIO_PLAYBACK,
    HOST_AUDIO_CAPTURE
};

constexpr u32 HOST_AUDIO_BUFFER_FRAMES = 512;  // usual number of frames per call
constexpr u32 HOST_AUDIO_MAX_CHANNELS = 8;

struct HostAudioFormat {
    u32 rate;
    u32 channels;
};
struct HostAudioDevice {
    char name[128];
    HostAudioFormat format;  // native format; others are converted
};

struct HostAudioStream;
// Writes the frames to play, or reads the captured frames.
using HostAudioProc = void (*)(void * param, f32 * frames, u32 count);

u32 HostAudioGetDeviceCount(HostAudioDirection direction);  // device 0 is the user's default device
bool HostAudioGetDevice(HostAudioDirection direction, u32 index, HostAudioDevice * device);

// The stream starts paused. Null: the device cannot be opened.
HostAudioStream * HostAudioOpen(HostAudioDirection direction, u32 index, const HostAudioFormat & format,
                                HostAudioProc proc, void * param);
void HostAudioSetPaused(HostAudioStream * stream, bool paused);
bool HostAudioIsLost(const HostAudioStream * stream);
void HostAudioClose(HostAudioStream * stream);  // the procedure is not called any more; null is ignored

// For tests: simulated devices, which play on demand. Null: restores the real devices.
struct HostAudioSimulation {
    const HostAudioDevice * devices[2];  // indexed by HostAudioDirection
    u32 counts[2];
    u32 failNthOpen;  // makes the n-th call of HostAudioOpen fail; 0: none
    bool lost;
};
void HostAudioSimulate(const HostAudioSimulation * simulation);  // the struct may be changed while in use
// Mixes all simulated playback streams with this number of channels.
void HostAudioSimulatePlay(f32 * frames, u32 count, u32 channels);
void HostAudioSimulateCapture(const f32 * frames, u32 count, u32 channels);
