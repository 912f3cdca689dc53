// startrecord.h - what start-up tells the user interface: who logs in, and how to draw and sound.
//
// It travels as the data of the first event and is written into recorded runs, so its layout is fixed.
#pragma once
#include "host/types.h"
#include <cstddef>

struct StartRecord {
    u32 flags;
    u32 soundEax;
    u32 soundOptimizeStereo;
    char16_t email[256];
    u32 displayReset;  // Alt, Ctrl and Shift are held: leave the saved display settings aside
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
