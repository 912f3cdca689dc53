// neighbours.h - what the program calls of subsystems that have no home in this tree yet.
//
// Every function keeps the name and the meaning that its owner will give it. When a subsystem moves in,
// its own header takes over its lines here, and neighbours.cpp loses the stand-ins. Both files end empty.
#pragma once
#include "host/types.h"

// --- User interface frames

constexpr u32 KEYS = 117;  // what keys can be bound to

void FrameBroadcastMsg(u32 message, const void * data, u32 flags = 0);  // to every frame that listens to it
void FrameSetKeyRemap(u32 count, const u32 * keyMap);

struct FramePlacement {
    u32 flags;
    f32 p1;
    f32 p2;
    f32 p3;
    f32 p4;
};

// --- Screens

struct PrefMapping {  // a value in memory, and as it is stored
    u32 value;
    u32 stored;
};
void UiPrefGetMapping(u32 pref, const PrefMapping ** table, u32 * count);  // at least one entry

// --- The game's servers

u32  GcGetAccountTerritory();                             // 0 to 6, from the login
bool GcSendAccountPrefs(u32 bytes, const void * record);  // at most 2048 bytes; false: not connected

// --- Characters and texts

void        CharSendPrefs(u32 bytes, const void * record);  // at most 256 bytes; nothing without a character
const u32 * ConstKeyGetDefaultMap();                        // KEYS of them

bool LangIsTextLanguage(u32 language);
bool LangIsAudioLanguage(u32 language);
u32  LangDefaultAudioLanguage(u32 language);
