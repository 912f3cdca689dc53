// ptutil.h - what all windows of parties share: which row is chosen, how many there are, what the map allows, and the
// order of the categories under which parties look for others.
//
// Nothing is kept here: each call reads the party and the map as they are. Party 0 is the player's own.
#pragma once
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"

// --- The chosen row. Rows and lists tell of it with a PtMemberSelection, and learn of it by PtSelect.

enum PtMemberType : u32 {
    PT_MEMBER_NONE,
    PT_MEMBER_HENCHMAN = 2,
    PT_MEMBER_HERO,
    PT_MEMBER_INVITE_IN,   // a party that wants to join, or to be joined
    PT_MEMBER_INVITE_OUT,  // one that was asked
    PT_MEMBER_PLAYER = 9,
    PT_MEMBER_TYPES,
};
struct PtMemberSelection {
    PtMemberType memberType = PT_MEMBER_NONE;
    bool isSelected = false;
    u32 id = 0;  // an agent, a hero's selection id, a party, or a player
};
struct PtSelect {  // to a row; whom it does not mean does nothing
    static constexpr u32 ID = 70;
    PtMemberSelection selection;
};

// Heroes are chosen by their owners and agents together, both below 0xFFFF; 0 for others.
u32 PtMakeHeroSelectionId(PlayerId player, u32 heroAgent);
void PtSplitHeroSelectionId(u32 id, u32 * player, u32 * heroAgent);  // each may be null

struct PtSizeChanged {};  // told by what needs another room in the window now

// --- How many there are

u32 PtGetMemberCount(u32 party);
u32 PtGetPartySize(u32 party);  // without henchmen
u32 PtGetMaxPartySize();        // on this map

bool PtIsMember(u32 party, u32 agent);            // a player's own character
const char16_t * PtGetLeaderName(u32 party);      // null: it has nobody
const CodedChar * PtGetTeamPartyName(u32 party);  // of a match; null: none

// --- What the map allows

bool PtMapAllowsParty();
bool PtMapHasEnterButton();
bool PtIsLeaderLockMap();  // the party is locked first, and its leader then chooses a battle
bool PtIsInvitable(u32 agent, PlayerId * player);  // player: whose it is, or 0; may be null

// --- Looking for others

constexpr u32 PT_SEARCH_CATEGORIES = 5;  // as a category: none
u32 PtSearchCategoryAt(u32 index);
i32 PtSearchCategoryIndex(u32 category);  // -1: there is no such
TextId PtSearchCategoryText(u32 category);
bool PtSearchFiltersLanguage();  // parties of one language see each other alone

// --- Events that change how many there are

constexpr UiEvents<HenchmanAdded, HenchmanRemoved, HenchmenCleared, PartyHeroAdded, PartyHeroRemoved,
                   PartyPlayerAdded, PartyPlayerRemoved, PartyExtraCountChanged>
    PT_SIZE_EVENTS = {};
void PtSubscribePartyEvents(FrameId frame);
bool PtIsEventOfParty(const FrameMsg & msg, u32 party);
