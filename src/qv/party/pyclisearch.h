// pyclisearch.h - party search: listings of parties that look for members, available henchmen, and battles.
//
// A listing is visible to all parties in the towns of the same map; its id is the party's. To merge, both parties
// request it from each other.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 PARTY_LISTING_HARD = 0x1;  // in hard mode
struct PartyListing {
    u32 id;
    u32 category;
    u32 flags;
    u32 district;
    u32 language;  // of the district
    u32 partySize;
    u32 henchmanCount;
    char16_t description[32];
    char16_t leader[20];
    u32 primary;  // the leader's professions
    u32 secondary;
    u32 leaderLevel;
    u32 arrivalIndex;  // in the order of arrival
};
constexpr u32 PARTY_LISTING_CHANGED_SIZE = 0x1;  // flags of ListingChanged::changed
constexpr u32 PARTY_LISTING_CHANGED_DESCRIPTION = 0x2;
constexpr u32 PARTY_LISTING_CHANGED_CATEGORY = 0x4;

// Start with cursor 0; returns null or 0 at the end.
const PartyListing * PartyCliEnumSearchParties(u32 * cursor);
const PartyListing * PartyCliGetSearchParty(u32 listing);
u32 PartyCliGetOwnSearchId();                 // 0: the party has no listing
bool PartyCliSearchRequestedUs(u32 listing);  // the other party wants to join
bool PartyCliSearchWeRequested(u32 listing);  // the player's party wants to join
u32 CharCliHenchmanEnum(u32 * cursor);        // the henchmen's agents

// --- requests; only the leader can send them ---
// joinListing: the listing to join, or 0.
bool PartyCliPostListing(u32 category, const char16_t * description, u32 joinListing);
bool PartyCliRemoveListing();
bool PartyCliSearchRequest(u32 listing);   // sends a request, or accepts the other party's
bool PartyCliSearchWithdraw(u32 listing);  // withdraws a request, or declines the other party's
bool PartyCliSetSearchMode(u32 category);

enum PartyBattleType : u32 {
    PARTY_BATTLE_RANDOM,
    PARTY_BATTLE_PRACTICE,
    PARTY_BATTLE_NAMED_OPPONENT,  // against a party with this name
    PARTY_BATTLE_CHALLENGE,       // the leader names the opponent
    PARTY_BATTLE_CHAMPION,        // against a party with a certain number of wins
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
    u32 opponentWins;  // of PARTY_BATTLE_CHAMPION
    u32 tournament;    // 0: none
};
const PartyBattle * PartyCliEnumBattles(u32 * cursor);
const PartyBattle * PartyCliGetBattle(u32 battle);
bool PartyCliStartBattle(u32 battle, const char16_t * name = u"");  // the party must be locked

// --- events ---

struct HenchmanOffered {
    u32 agent;
};
struct HenchmanWithdrawn {
    u32 agent;
};
struct BattlesChanged {};  // including tournament registrations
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
    u32 changedFields;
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
