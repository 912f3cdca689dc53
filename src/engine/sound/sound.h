// sound.h - plays sounds and music, and stores the player's audio settings.
//
// A sound file is a recording, or a script that plays other files. To move, fade or stop a sound, keep its handle.
// Closing the handle also ends loops and scripts, unless the sound was detached.
//
//     SndPlay(file, SND_TYPE_UI | SND_FLAG_NO_HANDLE);
//     HSound fire = SndPlay3d(file, SND_TYPE_BACKGROUND | SND_FLAG_LOOPING, position, 1);
//
// Settings can be changed at any time, even before SndInit. Without a sound device, all functions can still be
// called, but nothing is audible. Call them only on the thread of the interactive event context.
#pragma once
#include "base/rtl/handle.h"
#include "base/rtl/rtlmath.h"

HANDLE_TYPE(HSound);

enum SndType : u32 {  // the lowest four bits of a sound's flags; each type has its own volume setting
    SND_TYPE_BACKGROUND,
    SND_TYPE_EFFECT,
    SND_TYPE_UI,
    SND_TYPE_MUSIC,
    SND_TYPE_DIALOG,
    SND_NUM_TYPES,
};
constexpr u32 SND_FLAG_LOOPING = 0x10;
constexpr u32 SND_FLAG_UNIQUE = 0x20;     // does not start while the same file is playing
constexpr u32 SND_FLAG_NO_HANDLE = 0x40;  // returns null; not allowed for loops
constexpr u32 SND_FLAG_3D = 0x400;
constexpr u32 SND_FLAG_MOVING = 0x800;       // can be moved with SndSoundSetPosition
constexpr u32 SND_FLAG_IMPORTANT = 0x2000;   // takes priority over other background sounds and effects
constexpr u32 SND_FLAG_AMPLITUDE = 0x10000;  // enables SndSoundGetAmplitude

// --- Lifecycle --------------------------------------------------------------------------------------

enum SndDeviceType : u32 {
    SND_DEVICE_AUTO,
    SND_DEVICE_MIXER,
    SND_DEVICE_DSOUND,
    SND_DEVICE_MUTE,
    SND_DEVICE_NONE,
};
void SndSetDeviceType(SndDeviceType type);  // call before SndInit
void SndInit(u32 seed);
void SndDestroy();  // harmless without SndInit
void SndUpdate();   // call once per frame
void SndLoadCategories(const char16_t * path);
void SndLoadEnvironments(const char16_t * path);  // reverb presets of rooms

// --- Playback ---------------------------------------------------------------------------------------

HSound SndPlay(const char16_t * filename, u32 flags);
HSound SndPlay3d(const char16_t * filename, u32 flags, const Coord3f & position, f32 distanceScale);
void SndSoundStop(HSound sound, u32 fadeMs);
void SndSoundSetVolume(HSound sound, f32 volume);  // 0 to 1
bool SndSoundSetPosition(HSound sound, const Coord3f & position);
void SndSoundSetScriptVar(HSound sound, u32 key, i32 value);
bool SndSoundIsPlaying(HSound sound);
f32 SndSoundGetAmplitude(HSound sound);
void SndSoundDetach(HSound sound);  // the handle no longer controls or ends the sound
void SndStopAll(u32 fadeMs);        // also stops music, which has its own fade time

void SndSetListener(const Coord3f & position, const Coord3f & forward);
void SndListenerInvalidate();  // the next SndUpdate sends the listener to the device even if it has not moved

// --- Volumes and settings ---------------------------------------------------------------------------

void SndSetVolume(SndType type, f32 volume);  // 0 to 1
f32 SndGetVolume(SndType type);
void SndSetMasterVolume(f32 volume);
void SndFadeType(SndType type, f32 gain, u32 ms);

constexpr u32 SND_NUM_QUALITIES = 5;
void SndSetQuality(u32 level);
u32 SndGetQuality();
void SndSetHardware3d(bool isOn);  // lets the sound device mix; required for environments
bool SndGetHardware3d();
void SndSetEnvironmentEnabled(bool isOn);
bool SndGetEnvironmentEnabled();
void SndSetOptimizeStereo(bool isOn);
bool SndGetOptimizeStereo();
void SndSetGlobalFocus(bool isOn);  // sounds remain audible while another program has the focus
bool SndGetGlobalFocus();
void SndSetAppActive(bool isActive);
void SndResetOptions();

bool SndIsDisabled();  // no device is open, so nothing plays
bool SndIsEnvironmentSupported();
bool SndIsHardware3dSupported();
enum SndSpeakerMode : u32 {
    SND_SPEAKERS_STEREO,  // or unknown
    SND_SPEAKERS_QUAD,
    SND_SPEAKERS_SURROUND,
    SND_SPEAKERS_5POINT1,
    SND_SPEAKERS_7POINT1,
};
u32 SndGetSpeakerMode();  // SndSpeakerMode
u32 SndGetPluginState();  // an SndPluginState; 0: no music plug-in
void SndSet3dSettings(f32 rolloff, f32 minDistanceFactor, f32 maxDistanceFactor, f32 defaultDistanceScale);

enum SndStat : u32 {
    SND_STAT_SOUNDS,
    SND_STAT_STREAMS,
    SND_STAT_SCRIPTS,
    SND_STAT_CACHE_BYTES,
    SND_STAT_DECODES,
};
u32 SndGetStat(SndStat stat);

// --- Script variables and callbacks -----------------------------------------------------------------

enum SndVar : u32 {  // global variables of scripts; 0 until set
    SND_VAR_MUSIC_MODE = 0x4DD95B92,
    SND_VAR_MUSIC_TRACK = 0x9735747C,
    SND_VAR_MUSIC_STATE = 0x9F0460BA,
    SND_VAR_MAP = 0x30001CF9,

    // Output of the mixer device. Set before SndInit.
    SND_VAR_ASIO = 0x30027BEA,
    SND_VAR_WINMM = 0x30311CD0,
    SND_VAR_FAST_BUFFER = 0x636FFF0F,
};
i32 SndSetGlobalVar(u32 key, i32 value);
i32 SndGetGlobalVar(u32 key);
void SndSetMusic(i32 mode, i32 track = 0);
i32 SndGetMusicMode();
void SndSetMusicState(i32 state);

using SndCallback = void (*)(void * user);
void SndCallbackRegister(SndCallback callback, u32 id, void * user);
void SndCallbackUnregister(u32 id);
