// mscliteam.h - the teams of a match: their parties, names, ranks and colours.
#pragma once
#include "qv/state/topictypes.h"

struct GuildTabard;

constexpr i32 PARTY_NO_KIND = 7;

u32 MissionCliGetTeamCount();
const u32 * MissionCliGetTeams(u32 * count);            // valid until the next message
u32 MissionCliGetTeamPartyId(u32 team, u32 index = 0);  // 0: no more
const CodedChar * MissionCliGetTeamPartyName(u32 party);
u32 MissionCliGetTeamPartyRank(u32 party);   // 0: none
u32 MissionCliGetPartyRating(u32 party);     // 0: none
i32 MissionCliGetPartyKind(u32 party);       // a Territory
u32 MissionCliGetPartyTeamColor(u32 party);  // 1 to 7; 0: none
const GuildTabard * MissionCliGetPartyTabard(u32 party);

// --- events ---

struct TeamPartyChanged {
    u32 party;
};
