// gmcontext.h - state that game windows keep across maps until another account logs in, and helpers that several of
// them share.
#pragma once
#include "base/rtl/array.h"
#include "engine/text/text.h"
#include "qv/friend/friend.h"
#include "qv/ui/game/view/gmwindows.h"

struct GmCommander {     // a hero's commander window
    i32 rosterPosition;  // among the player's heroes; -1: not in the party
    u32 slot;            // GM_WINDOW_COMMANDER1 + slot
    u32 hero;
};

struct GmContext {
    // selected list entries: the player, then the heroes
    u32 deckBuilderSelections[1 + GM_MAX_COMMANDERS] = {};
    TArray<GmCommander> commanders;               // sorted by hero
    u32 commanderHeroes[GM_MAX_COMMANDERS] = {};  // hero of each commander window; 0: free
    f32 mapZoom = 1;                              // 1 to 3.5
    u32 battle = 11;                              // last choice in the battle guide; 11: none
    char16_t hallBattleName[128] = {};            // typed in the battle guide of a guild hall
    char16_t outpostBattleName[128] = {};         // typed in the battle guide of an outpost
    u32 partySearchTab = 0;                       // 0 to 2
};

void GmContextCreate();
void GmContextDestroy();
void GmContextReset();       // another account
GmContext * GmContextGet();  // null before the interface starts

f32 GmTextDisplaySeconds(const char16_t * text);  // time needed to read the text
// Returns the type of an upgrade, such as "Axe head", by the type and flags of its ItemData. TEXT_NONE: no upgrade.
TextId GmItemTypeGetText(u32 itemType, u32 flags);

// The camera can follow others only while the player observes or is dead.
bool GmCanFocusPlayer(PlayerId player);
bool GmCanFocusAgent(u32 agent);

// Adds a player to the recent players in the friends list. category: FRIEND_MET or FRIEND_TRADED.
void GmRecordPlayerMet(PlayerId player, FriendCategory category);
