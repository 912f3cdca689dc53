// composer.h - music that another program makes while the game is played.
//
// A player may have its player installed: a library in the folder that it has written to the registry. It is told
// how the game stands, and gives samples; without it the game plays its own pieces.
//
// It is loaded and dropped while no decode thread runs. The decode thread fetches the format and the samples, all
// else belongs to the event thread.
#pragma once
#include "engine/sound/sndformat.h"

enum ComposerState : u32 {
    COMPOSER_NONE,
    COMPOSER_FAILED,  // it is installed, and cannot be used
    COMPOSER_READY,
    COMPOSER_PLAYS,
};

struct ComposerParams {  // the library reads it where it lies
    u32 version = 1;
    i32 mode = 0;
    i32 state = 0;
    i32 values[3] = {};  // of the script that plays it
};

bool ComposerLoad();
void ComposerUnload();
ComposerState ComposerGetState();
// An instance, which ends the one before; 0: it does not want to.
u32 ComposerStart(const ComposerParams * params);
void ComposerStop(u32 instance);
bool ComposerGetFormat(u32 instance, SndWaveFormat * format);
u32 ComposerGetData(u32 instance, void * data, u32 bytes);  // as many bytes as it had
i32 ComposerGetVolume(u32 instance);
