// pyclisearch.h - parties that look for others, henchmen on offer, and battles that a party can start.
//
// A party that looks for others has a listing, which all parties in the towns of a map see; its number is that of the
// party. The two sides of a joining each ask the other: when both have, they are one party.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 PARTY_LISTING_HARD = 0x1;  // its party plays in the harder mode
struct PartyListing {
    u32 id;
    u32 category;
    u32 flags;
    u32 district;
    u32 language;  // of the district
    u32 size;
    u32 henchmen;
    char16_t description[32];
    char16_t leader[20];
    u32 primary;  // his professions
    u32 secondary;
    u32 level;
    u32 order;  // in which it came
};
constexpr u32 PARTY_LISTING_CHANGED_SIZE = 0x1;  // ListingChanged::changed
constexpr u32 PARTY_LISTING_CHANGED_DESCRIPTION = 0x2;
constexpr u32 PARTY_LISTING_CHANGED_CATEGORY = 0x4;

// A walk begins with a cursor of 0; null, or 0, ends it.
const PartyListing * PartyCliEnumSearchParties(u32 * cursor);
const PartyListing * PartyCliGetSearchParty(u32 listing);
u32 PartyCliGetOwnSearchId();                 // 0: it does not look for anybody
bool PartyCliSearchRequestedUs(u32 listing);  // wants to join us,
bool PartyCliSearchWeRequested(u32 listing);  // or we want to join it
u32 CharCliHenchmanEnum(u32 * cursor);        // the agents of those who stand here

// Requests, of the leader alone.
// asks: a listing to join, or 0.
bool PartyCliPostListing(u32 category, const char16_t * description, u32 asks);
bool PartyCliRemoveListing();
bool PartyCliSearchRequest(u32 listing);   // or agrees to what that one asked
bool PartyCliSearchWithdraw(u32 listing);  // or declines
bool PartyCliSetSearchMode(u32 category);

enum PartyBattleType : u32 {
    PARTY_BATTLE_RANDOM,
    PARTY_BATTLE_PRACTICE,
    PARTY_BATTLE_NAMED_OPPONENT,  // a party with a name
    PARTY_BATTLE_CHALLENGE,       // the leader names whom he wants to fight
    PARTY_BATTLE_CHAMPION,        // whoever has won so many times
    PARTY_BATTLE_SCRIMMAGE,
    PARTY_BATTLE_TOURNAMENT,
    PARTY_BATTLE_TOURNAMENT_JOIN,
    PARTY_BATTLE_TOURNAMENT_OVER = 10,
    PARTY_BATTLE_TYPES,
};
struct PartyBattle {
    u32 id;
    u32 type;
    char16_t name[32];
    u32 value;
    u32 tournament;  // 0: none
};
const PartyBattle * PartyCliEnumBattles(u32 * cursor);
const PartyBattle * PartyCliGetBattle(u32 battle);
bool PartyCliStartBattle(u32 battle, const char16_t * name = u"");  // of a locked party

// --- Events

struct HenchmanOffered {
    u32 agent;
};
struct HenchmanWithdrawn {
    u32 agent;
};
struct BattlesChanged {};  // also registrations for tournaments
struct ListingAdded {
    const PartyListing * listing;
};
struct OwnListingChanged {
    u32 listing;
};
struct ListingRemoved {
    u32 listing;
};
struct ListingChanged {
    const PartyListing * listing;
    u32 changed;
};
struct ListingRequestedUs {
    u32 listing;
};
struct ListingRequestsCleared {
    u32 listing;
};
struct ListingWeRequested {
    u32 listing;
};
