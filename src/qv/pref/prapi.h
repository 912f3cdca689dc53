// prapi.h - what the player has chosen, and where the windows stand.
//
// There are five kinds, each with names of its own (prlist.h). Each change is told to
// the interface at once, and written to where the preference lives within a few seconds: with the account
// or the character on the server, or in the local profile. Window positions may wait half a minute. While a
// recorded session is played back, nothing is written.
//
// Start-up calls PrefInit, and names who keeps what does not live on this machine. After a login PrefResetServerPrefs
// takes back what belonged to the account before, then the new account's and later the character's records arrive
// (PrefLoad...Record).
//
// All of this belongs to the thread of the interactive event context.
#pragma once
#include "engine/frame/frame.h"
#include "qv/pref/prlist.h"

constexpr u32 PREF_STRING_CHARS = 256;  // with the terminator

struct PrefCallbacks {
    bool (*saveAccount)(u32 bytes, const void * record) = [](u32, const void *) { return false; };  // not now
    bool (*saveCharacter)(u32 bytes, const void * record) = [](u32, const void *) { return false; };
    i32 (*getAccountTerritory)() = [] { return -1; };
};
void PrefInit(const PrefCallbacks & keeper = {});
void PrefFlushNow();  // before the program, an account or a character goes: writes what still waits

// --- Choices. Each change is broadcast to the frames.

struct PrefPlacement;
struct PrefMsgEnum {
    PrefEnum pref;
    u32 index;  // of the option
};
struct PrefMsgFlag {
    PrefFlag pref;
    u32 value;
};
struct PrefMsgValue {
    PrefValue pref;
    u32 value;
};
struct PrefMsgWindow {
    PrefWindow pref;
    const PrefPlacement * place;
};

i32 PrefGetEnum(PrefEnum pref);
void PrefSetEnum(PrefEnum pref, i32 option);  // the first option when there is no such one
u32 PrefGetFlag(PrefFlag pref);
void PrefSetFlag(PrefFlag pref, u32 value);  // only a change between zero and the rest is one

const char16_t * PrefGetString(PrefString pref);
void PrefSetString(PrefString pref, const char16_t * text);
u32 PrefGetValue(PrefValue pref);
void PrefSetValue(PrefValue pref, u32 value);

u32 PrefGetChatFilter();  // how much the chat is censored: 0 to 2, or 3 where the territory decides
void PrefSetChatFilter(u32 level);

const u32 * PrefGetKeyMap();  // OS_KEYS of them
void PrefSetKeyMap(u32 count, const u32 * keyMap);

// --- Windows

struct PrefPlacement {
    u32 flags;
    f32 x1;
    f32 y1;
    f32 x2;
    f32 y2;
};
constexpr u32 PREF_PLACEMENT_SHOWN = 1;
constexpr u32 PREF_PLACEMENT_DEFAULT = 2;  // where the interface puts it; the rectangle says nothing
constexpr u32 PREF_PLACEMENT_LEFT = 4;     // the edges that the rectangle counts from
constexpr u32 PREF_PLACEMENT_TOP = 8;
constexpr u32 PREF_PLACEMENT_RIGHT = 0x10;
constexpr u32 PREF_PLACEMENT_BOTTOM = 0x20;

void PrefGetWindow(PrefWindow pref, PrefPlacement * place);
bool PrefGetWindowVisible(PrefWindow pref);
bool PrefIsWindowDefault(PrefWindow pref);
void PrefSetWindow(PrefWindow pref, const PrefPlacement & place);
void PrefSetWindowVisible(PrefWindow pref, bool isShown);
void PrefResetWindow(PrefWindow pref);

// Between a frame's own words for its place and the record.
void PrefWindowFromPlacement(PrefWindow pref, const FramePlacement & placement, PrefPlacement * place);
void PrefWindowToPlacement(const PrefPlacement & place, FramePlacement * placement);

// --- Records of the servers

void PrefResetServerPrefs();
void PrefLoadAccountRecord(u32 bytes, const void * data);
void PrefForgetCharacter();  // another one plays from now on
void PrefLoadCharacterRecord(u32 bytes, const void * data);

// --- What this machine can draw well

struct PrefGraphics {
    u32 hasBestEffects;
    u32 postProcess;
    u32 reflections;
    u32 shadowQuality;
    u32 terrainQuality;
    u32 textureLod;
};
void PrefDetectGraphicsDefaults(bool fromDevice, PrefGraphics * graphics);  // else from the adapter
