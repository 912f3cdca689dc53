// ptutil.h - shared by all party windows: selection of members, party size, rules of the map, party search
// categories.
#pragma once
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"

// --- selection: rows and rosters send a PtMemberSelection to their parents, which send PtSelect to the rows

enum PtMemberType : u32 {
    PT_MEMBER_NONE,
    PT_MEMBER_HENCHMAN = 2,
    PT_MEMBER_HERO,
    PT_MEMBER_INCOMING_INVITE,  // a party that wants to join
    PT_MEMBER_OUTGOING_INVITE,  // a party that was invited
    PT_MEMBER_PLAYER = 9,
    PT_MEMBER_TYPES,
};
struct PtMemberSelection {
    PtMemberType memberType = PT_MEMBER_NONE;
    bool isSelected = false;
    u32 id = 0;  // agent, hero selection id, party, or player
};
struct PtSelect {  // sent to rows, which ignore it if it is for another member
    static constexpr u32 ID = 70;
    PtMemberSelection selection;
};

// The selection id of a hero consists of owner and agent, both below 0xFFFF. 0: invalid.
u32 PtMakeHeroSelectionId(PlayerId player, u32 heroAgent);
void PtSplitHeroSelectionId(u32 id, u32 * player, u32 * heroAgent);  // each output can be null

struct PtSizeChanged {};  // notification: the control needs more or less space

// --- party size

u32 PtGetMemberCount(u32 party = OWN_PARTY);
u32 PtGetPartySize(u32 party);  // without henchmen
u32 PtGetMaxPartySize();        // on this map

bool PtIsMember(u32 party, u32 agent);            // players only, not heroes or henchmen
const char16_t * PtGetLeaderName(u32 party);      // null if the party is empty
const CodedChar * PtGetTeamPartyName(u32 party);  // in a match; else null

// --- map

bool PtMapAllowsParty();
bool PtMapHasEnterButton();
bool PtIsLeaderLockMap();                          // the leader locks the party, then selects a battle
bool PtIsInvitable(u32 agent, PlayerId * player);  // player: output, the agent's player or 0; can be null

// --- party search

constexpr u32 PT_SEARCH_CATEGORIES = 5;  // also stands for "no category"
u32 PtGetSearchCategory(u32 index);
i32 PtGetSearchCategoryIndex(u32 category);  // -1: invalid category
TextId PtGetSearchCategoryText(u32 category);
bool PtSearchFiltersLanguage();  // hides parties that speak another language

// --- events that change the party's size

constexpr UiEvents<HenchmanAdded, HenchmanRemoved, HenchmenCleared, PartyHeroAdded, PartyHeroRemoved,
                   PartyPlayerAdded, PartyPlayerRemoved, PartyExtraCountChanged>
    PT_SIZE_EVENTS = {};
void PtSubscribePartyEvents(FrameId frame);
bool PtIsEventOfParty(const FrameMsg & msg, u32 party);
