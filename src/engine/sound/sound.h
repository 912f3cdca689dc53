// sound.h - plays sounds and music, and keeps the player's settings for them.
//
// A file is named and plays; when it ends, nobody need care. Who wants to move, fade or stop a sound keeps its handle,
// and closes it: loops and scripts end with it, unless it was detached. Each file may be a recording or a script that
// plays others.
//
//     SndPlay(file, SND_TYPE_UI | SND_FLAG_NO_HANDLE);
//     HSound fire = SndPlay3d(file, SND_TYPE_BACKGROUND | SND_FLAG_LOOPING, position, 1);
//
// Settings can be changed at any time, also before SndInit, which keeps them. Without a sound device everything here
// answers as it would with one, and nothing is heard.
//
// All of this belongs to the thread of the interactive event context.
#pragma once
#include "base/rtl/handle.h"
#include "base/rtl/rtlmath.h"

HANDLE_TYPE(HSound);

enum SndType : u32 {  // what a sound is, in the low bits of its flags; each kind has a volume
    SND_TYPE_BACKGROUND,
    SND_TYPE_EFFECT,
    SND_TYPE_UI,
    SND_TYPE_MUSIC,
    SND_TYPE_DIALOG,
    SND_TYPES,
};
constexpr u32 SND_FLAG_LOOPING = 0x10;
constexpr u32 SND_FLAG_UNIQUE = 0x20;     // not while the same file plays
constexpr u32 SND_FLAG_NO_HANDLE = 0x40;  // gives none
constexpr u32 SND_FLAG_3D = 0x400;
constexpr u32 SND_FLAG_MOVING = 0x800;      // follows SndSoundSetPosition
constexpr u32 SND_FLAG_IMPORTANT = 0x2000;  // comes before others of its kind
constexpr u32 SND_FLAG_AMPLITUDE = 0x10000;

// --- Life -------------------------------------------------------------------------------------------

enum SndDeviceType : u32 {
    SND_DEVICE_AUTO,
    SND_DEVICE_MIXER,
    SND_DEVICE_DSOUND,
    SND_DEVICE_MUTE,
    SND_DEVICE_NONE,
};
void SndSetDeviceType(SndDeviceType type);  // of the next SndInit
void SndInit(u32 seed);
void SndDestroy();  // also without SndInit, and twice
void SndUpdate();   // once a frame
void SndLoadCategories(const char16_t * path);
void SndLoadEnvironments(const char16_t * path);  // how rooms sound

// --- Playing ----------------------------------------------------------------------------------------

HSound SndPlay(const char16_t * filename, u32 flags);
HSound SndPlay3d(const char16_t * filename, u32 flags, const Coord3f & position, f32 distanceScale);
void SndSoundStop(HSound sound, u32 fadeMs);
void SndSoundSetVolume(HSound sound, f32 volume);  // 0 to 1
bool SndSoundSetPosition(HSound sound, const Coord3f & position);
void SndSoundSetScriptVar(HSound sound, u32 key, i32 value);
bool SndSoundIsPlaying(HSound sound);
f32 SndSoundGetAmplitude(HSound sound);
void SndSoundDetach(HSound sound);  // it plays on, and ends by itself
void SndStopAll(u32 fadeMs);        // music too, which fades as it always does

void SndSetListener(const Coord3f & position, const Coord3f & forward);
void SndListenerInvalidate();  // the next update tells the device where it is, however little it has moved

// --- Volumes and settings ---------------------------------------------------------------------------

void SndSetVolume(SndType type, f32 volume);  // 0 to 1
f32 SndGetVolume(SndType type);
void SndSetMasterVolume(f32 volume);
void SndFadeType(SndType type, f32 scale, u32 ms);

constexpr u32 SND_QUALITIES = 5;
void SndSetQuality(u32 level);
u32 SndGetQuality();
void SndSetHardware3d(bool isOn);  // the device mixes; without it there are no rooms either
bool SndGetHardware3d();
void SndSetEnvironmentEnabled(bool isOn);
bool SndGetEnvironmentEnabled();
void SndSetOptimizeStereo(bool isOn);
bool SndGetOptimizeStereo();
void SndSetGlobalFocus(bool isOn);  // heard also while another program has the focus
bool SndGetGlobalFocus();
void SndSetAppActive(bool isActive);
void SndResetOptions();  // to what the program starts with

bool SndIsDisabled();  // nothing will ever be heard
bool SndIsEnvironmentSupported();
bool SndIsHardware3dSupported();
u32 SndGetSpeakerMode();  // 0 unknown, 1 to 4: the player's speakers, from headphones on
u32 SndGetPluginState();  // 0: there is no music plug-in
void SndSet3dSettings(f32 rolloff, f32 minFactor, f32 maxFactor, f32 defaultScale);

enum SndStat : u32 {
    SND_STAT_SOUNDS,
    SND_STAT_STREAMS,
    SND_STAT_SCRIPTS,
    SND_STAT_CACHE_BYTES,
    SND_STAT_DECODES,
};
u32 SndGetStat(SndStat stat);

// --- What scripts ask -------------------------------------------------------------------------------

enum SndVar : u32 {  // numbers that scripts read; one that was never set is 0
    SND_VAR_MUSIC_MODE = 0x4DD95B92,
    SND_VAR_MUSIC_TRACK = 0x9735747C,
    SND_VAR_MUSIC_STATE = 0x9F0460BA,
    SND_VAR_MAP = 0x30001CF9,
    SND_VAR_ASIO = 0x30027BEA,  // these three choose how the mixer plays, before SndInit
    SND_VAR_WINMM = 0x30311CD0,
    SND_VAR_FAST_BUFFER = 0x636FFF0F,
};
i32 SndSetGlobalVar(u32 key, i32 value);
i32 SndGetGlobalVar(u32 key);
void SndSetMusic(i32 mode, i32 track);
i32 SndGetMusicMode();
void SndSetMusicState(i32 state);

using SndCallback = void (*)(void * user);
void SndCallbackRegister(SndCallback callback, u32 id, void * user);
void SndCallbackUnregister(u32 id);
