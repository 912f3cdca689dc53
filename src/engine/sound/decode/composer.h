// composer.h - the music plug-in, an optional library that composes music while the game is played.
//
// Players install it separately; the registry has its folder. It receives the state of the game and returns samples.
// Without it, the game plays its own music files.
//
// Load and unload it only while the decode thread is not running. The decode thread calls SndPluginGetFormat and
// SndPluginGetData, the event thread all other functions.
#pragma once
#include "engine/sound/sndformat.h"

enum SndPluginState : u32 {
    SND_PLUGIN_NONE,
    SND_PLUGIN_FAILED,  // installed, but not usable
    SND_PLUGIN_READY,
    SND_PLUGIN_PLAYING,
};

struct MusicPluginParams {  // the plug-in keeps a pointer to it
    u32 version = 1;
    i32 mode = 0;
    i32 state = 0;
    i32 values[3] = {};  // set by the sound script
};

bool SndPluginLoad();
void SndPluginUnload();
SndPluginState SndPluginGetState();
// Returns the id of the new instance, which replaces the previous one, or 0 if the plug-in does not start.
u32 SndPluginStart(const MusicPluginParams * params);
void SndPluginStop(u32 instance);
bool SndPluginGetFormat(u32 instance, SndWaveFormat * format);
u32 SndPluginGetData(u32 instance, void * data, u32 bytes);  // returns the bytes written
i32 SndPluginGetVolume(u32 instance);
