// prapi.h - the player's preferences, and the placement of windows.
//
// There are five kinds of preferences, each with its own names (prlist.h). Changes are broadcast to the interface
// immediately, and saved within a few seconds where the preference belongs: with the account or the character on the
// server, or in the local profile. Window placements may be saved up to 30 seconds later. Nothing is saved while a
// recorded session is played back.
//
// Start-up calls PrefInit with the callbacks that save data on the server. After a login, PrefResetServerPrefs resets
// the preferences of the previous account; then the records of the new account and later of the character are loaded
// (PrefLoad...Record).
//
// All functions belong to the thread of the interactive event context.
#pragma once
#include "engine/frame/frame.h"
#include "qv/pref/prlist.h"

constexpr u32 PREF_STRING_CHARS = 256;  // including the terminator

struct PrefCallbacks {
    // Returns false if the record cannot be saved now.
    bool (*saveAccount)(u32 bytes, const void * record) = [](u32, const void *) { return false; };
    bool (*saveCharacter)(u32 bytes, const void * record) = [](u32, const void *) { return false; };
    i32 (*getAccountTerritory)() = [] { return -1; };
};
void PrefInit(const PrefCallbacks & callbacks = {});
// Saves all pending changes; to be called before exit, log-out and a change of character.
void PrefFlushNow();

// --- Choices. Each change is broadcast to the frames.

struct PrefPlacement;
struct PrefMsgEnum {
    PrefEnum pref;
    u32 index;  // index of the option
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
    const PrefPlacement * placement;
};

i32 PrefGetEnum(PrefEnum pref);
void PrefSetEnum(PrefEnum pref, i32 option);  // invalid options select the first one
u32 PrefGetFlag(PrefFlag pref);
void PrefSetFlag(PrefFlag pref, u32 value);  // any value except 0 is true

const char16_t * PrefGetString(PrefString pref);
void PrefSetString(PrefString pref, const char16_t * text);
u32 PrefGetValue(PrefValue pref);
void PrefSetValue(PrefValue pref, u32 value);

u32 PrefGetChatFilter();  // level of the profanity filter: 0 to 2, or 3 if the territory requires it
void PrefSetChatFilter(u32 level);

const u32 * PrefGetKeyMap();  // array of OS_KEYS elements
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
constexpr u32 PREF_PLACEMENT_DEFAULT = 2;  // default position; the rectangle is ignored
constexpr u32 PREF_PLACEMENT_LEFT = 4;     // edges of the parent that the rectangle is relative to
constexpr u32 PREF_PLACEMENT_TOP = 8;
constexpr u32 PREF_PLACEMENT_RIGHT = 0x10;
constexpr u32 PREF_PLACEMENT_BOTTOM = 0x20;

void PrefGetWindow(PrefWindow pref, PrefPlacement * placement);
bool PrefGetWindowVisible(PrefWindow pref);
bool PrefIsWindowDefault(PrefWindow pref);
void PrefSetWindow(PrefWindow pref, const PrefPlacement & placement);
void PrefSetWindowVisible(PrefWindow pref, bool isShown);
void PrefResetWindow(PrefWindow pref);

// Convert between the placement of a frame and the stored one.
void PrefWindowFromPlacement(PrefWindow pref, const FramePlacement & framePlacement,
                             PrefPlacement * placement);
void PrefWindowToPlacement(const PrefPlacement & placement, FramePlacement * framePlacement);

// --- Records of the servers

void PrefResetServerPrefs();
void PrefLoadAccountRecord(u32 bytes, const void * data);
void PrefForgetCharacter();  // before another character is played
void PrefLoadCharacterRecord(u32 bytes, const void * data);

// --- Default graphics settings for this machine

struct PrefGraphics {
    u32 hasBestEffects;
    u32 postProcess;
    u32 reflections;
    u32 shadowQuality;
    u32 terrainQuality;
    u32 textureLod;
};

// Chooses settings for the capabilities of an adapter, or of the created device.
enum PrefGraphicsSource : u32 {
    PREF_FROM_ADAPTER,
    PREF_FROM_DEVICE
};
void PrefDetectGraphicsDefaults(PrefGraphicsSource source, PrefGraphics * graphics);
