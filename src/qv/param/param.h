// param.h - the command-line switches of the program.
//
// Start-up parses the command line once, before any other thread runs. From then on all threads read the switches by
// their ids, without a lock. Ids without a switch read as 0 or empty text.
#pragma once
#include "host/types.h"

enum ParamFlag : u32 {  // 0 unless the switch was given
    PARAM_FLAG_BMP = 1,
    PARAM_FLAG_DIAG = 3,
    PARAM_FLAG_DSOUND = 4,
    PARAM_FLAG_IMAGE = 5,
    PARAM_FLAG_DX8 = 6,
    PARAM_FLAG_NO_FQDN = 8,
    PARAM_FLAG_FQDN = 9,  // also set by GcInitialize
    PARAM_FLAG_LOD_FULL = 12,
    PARAM_FLAG_MUTE = 15,
    PARAM_FLAG_NO_SHADERS = 18,
    PARAM_FLAG_NO_SOUND = 19,
    PARAM_FLAG_NO_UI = 20,
    PARAM_FLAG_OLD_FOV = 21,
    PARAM_FLAG_PERF = 22,
    PARAM_FLAG_OLD_AUTH = 23,
    PARAM_FLAG_MCE = 25,
    PARAM_FLAG_REPAIR = 26,
    PARAM_FLAG_RESET_MAP = 27,
    PARAM_FLAG_SND_ASIO = 28,
    PARAM_FLAG_SND_FAST_BUF = 29,
    PARAM_FLAG_SND_WINMM = 30,
    PARAM_FLAG_UNINSTALL = 33,
    PARAM_FLAG_UPDATE = 34,
    PARAM_FLAG_NEW_AUTH = 35,
    PARAM_FLAG_WINDOWED = 36,
    PARAM_FLAG_PREF_RESET_LOCAL = 37,
    PARAM_FLAG_EXIT = 38,
    PARAM_FLAG_END,
};

enum ParamString : u32 {
    PARAM_STRING_FIRST = 39,
    PARAM_STRING_AUTH_SRV = 40,
    PARAM_STRING_CHARACTER = 41,
    PARAM_STRING_EMAIL = 42,
    PARAM_STRING_MAP = 43,
    PARAM_STRING_PASSWORD = 45,
    PARAM_STRING_PORTAL_DLL = 48,
    PARAM_STRING_PORTAL = 49,
    PARAM_STRING_END = 51,
};

enum ParamValue : u32 {
    PARAM_VALUE_FIRST = 51,
    PARAM_VALUE_PORT = 51,
    PARAM_VALUE_FPS = 53,
    PARAM_VALUE_END = 55,
};

void ParamParse();  // later calls do nothing

u32 ParamGetFlag(u32 id);
const char16_t * ParamGetString(u32 id);
u32 ParamGetValue(u32 id);
void ParamSetFlag(u32 id, u32 value);
void ParamSetString(u32 id, const char16_t * text);  // text: cut at PARAM_STRING_CHARS

constexpr u32 PARAM_STRING_CHARS = 260;  // with the terminator
