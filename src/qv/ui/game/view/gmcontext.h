// gmcontext.h - what windows of the game keep from one map to the next, as long as one account plays; and small
// things that several of them ask.
#pragma once
#include "base/rtl/array.h"
#include "engine/text/text.h"
#include "qv/friend/friend.h"
#include "qv/ui/game/view/gmwindows.h"

struct GmCommander {     // the window with which a hero is commanded
    i32 rosterPosition;  // among the player's heroes; -1: he is not in the party
    u32 slot;
    u32 hero;
};

struct GmContext {
    u32 deckBuilderSelections[1 + GM_HEROES] = {};  // of its list: the player's own, and his heroes'
    TArray<GmCommander> commanders;                 // by hero
    u32 heroCommanderSlot[GM_HEROES] = {};          // the hero of each window; 0: free
    f32 mapZoom = 1;                                // 1 to 3.5
    u32 battle = 11;                                // that was chosen last; 11: none
    char16_t hallBattleName[128] = {};              // these two as they were typed
    char16_t outpostBattleName[128] = {};
    u32 partySearchTab = 0;  // 0 to 2
};

void GmContextCreate();
void GmContextDestroy();
void GmContextReset();       // another account
GmContext * GmContextGet();  // null before the interface starts

f32 GmTextDisplaySeconds(const char16_t * text);  // in which one has read it
TextId GmItemTypeGetText(u32 type, u32 flags);    // flags of ItemData. TEXT_NONE: it has no name

// Whether the server may be told to show things from there: to observers, and to those who are dead.
bool GmCanFocusPlayer(PlayerId player);
bool GmCanFocusAgent(u32 agent);

void GmRecordPlayerMet(PlayerId player, FriendCategory how);  // FRIEND_MET, or FRIEND_TRADED
