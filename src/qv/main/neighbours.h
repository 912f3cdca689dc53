// neighbours.h - what the program calls of subsystems that have no home in this tree yet.
//
// Every function keeps the name and the meaning that its owner will give it. When a subsystem moves in,
// its own header takes over its lines here, and neighbours.cpp loses the stand-ins. Both files end empty.
#pragma once
#include "qv/main/startrecord.h"

// --- Screens

constexpr u32 KEYS = 117;  // what keys can be bound to

bool UiInitialize(const StartRecord & record);  // false: it has shown why, and asked to quit
void UiCreateRoot();
void UiShutdown();
void UiSetFrameRateLimit(u32 framesPerSecond);  // 0: as many as the settings allow

struct PrefMapping {  // a value in memory, and as it is stored
    u32 value;
    u32 stored;
};
void UiPrefGetValueMap(u32 pref, const PrefMapping ** table, u32 * count);  // at least one entry

// --- Diagnostics

const char16_t * NetDiagGetLogName();
void             NetDiagRun(const char16_t * logPath);

// --- Sound

enum SndOutputMode : u32 {
    SND_OUTPUT_DEFAULT,
    SND_OUTPUT_OTHER,
    SND_OUTPUT_DSOUND,
    SND_OUTPUT_MUTE,
    SND_OUTPUT_NONE,
};
enum SndVar : u32 {
    SND_VAR_ASIO = 0x30027BEA,  // these two say which SND_OUTPUT_OTHER is
    SND_VAR_WINMM = 0x30311CD0,
    SND_VAR_FAST_BUFFER = 0x636FFF0F,
};
void SndSetOutputMode(SndOutputMode mode);
void SndSetGlobalVar(u32 key, u32 value);
void SndLoadCategories(const char16_t * path);
void SndLoadReverbPresets(const char16_t * path);
void SndStart(u32 seed);
void SndSetAppActive(bool active);
void SndShutdown();

// --- Models, characters' looks, agents

void CpsInitialize();
void CpsShutdown();
void AgentsClear(u32 all);

// --- Characters

void CharSendPrefs(u32 bytes, const void * record);  // at most 256 bytes; nothing without a character
