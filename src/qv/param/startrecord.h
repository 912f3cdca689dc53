// startrecord.h - passed from start-up to the user interface: the login data, and the settings of graphics and sound.
//
// It is the data of the first event, and is written to recorded sessions, so its layout is fixed.
#pragma once
#include "host/types.h"
#include <cstddef>

struct StartRecord {
    u32 flags;
    u32 soundEax;
    u32 soundOptimizeStereo;
    char16_t email[256];
    u32 displayReset;  // Alt, Ctrl and Shift are held: start with default display settings
    u32 postProcess;
    u32 soundGlobalFocus;
    u32 soundHardware3d;
    char16_t password[256];
    char16_t character[20];
    u32 reflections;
    u32 shadowQuality;
    u32 terrainQuality;
    u32 textureLod;
    u32 noLod;
    u32 volMaster;
    u32 volMusic;
    u32 volBackground;
    u32 volDialog;
    u32 volEffect;
    u32 volUi;
    u32 soundQuality;
};
static_assert(sizeof(StartRecord) == 1140 && offsetof(StartRecord, displayReset) == 524 &&
              offsetof(StartRecord, password) == 540 && offsetof(StartRecord, reflections) == 1092);
