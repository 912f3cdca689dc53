/*
 * Keeps the mission's teams and their parties as the server reports them, and answers lookups by
 * party id. OnParty adds or updates a party and enters its team if it is new; OnTeamRemoved takes
 * out the team with its parties. The two vectors are linked by the team id in each party. The
 * getters return a neutral value for an unknown party, so callers need not check first whether it
 * exists.
 */
#include "qv/mission/mscliteam.h"
#include "engine/text/text.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include "qv/guild/gldcli.h"
#include "qv/state/msg/mscliteam.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <string>
#include <vector>

namespace {

struct TeamParty {
    u32 id;
    u32 team;
    std::u16string name;
    i32 territory;
    u32 rank, rating, color;
    bool hasTabard;
    GuildTabard tabard;
};
struct Teams {
    static constexpr Topic TOPIC = TOPIC_MSCLITEAM;

    std::vector<u32> teams;          // in the order of arrival
    std::vector<TeamParty> parties;  // in the order of arrival
};

// A linear search is enough for at most 64 parties. The pointer leads into the vector, so it must
// not be kept across OnParty or OnTeamRemoved, which can move the elements.
const TeamParty * FindParty(u32 party) {
    const std::vector<TeamParty> & parties = TopicState<Teams>().parties;
    const auto found = std::ranges::find(parties, party, &TeamParty::id);
    return found == parties.end() ? nullptr : &*found;
}

bool IsValidTabard(const GuildTabard & tabard) {
    return tabard.pattern < GUILD_PATTERNS && tabard.variant < GUILD_PATTERN_VARIANTS &&
           tabard.emblem < GUILD_EMBLEMS;
}

}  // namespace

static void OnParty(const TeamPartyMsg & message) {
    constexpr usize MAX_PARTIES = 64;
    Teams & state = TopicState<Teams>();
    // Id 0 is refused because MissionCliGetTeamPartyId returns 0 for no party. The tabard is
    // checked only if there is one, and the limit applies only to new parties: with 64 stored,
    // updates still pass.
    if (!TOPIC_CHECK(message.party && message.team) || !TOPIC_CHECK(message.teamColor <= TEAM_COUNT) ||
        !TOPIC_CHECK(!message.hasTabard || IsValidTabard(message.tabard)) ||
        !TOPIC_CHECK(FindParty(message.party) || state.parties.size() < MAX_PARTIES))
        return;
    // A known party is overwritten in place and keeps its position; a new one is inserted at the
    // end. This keeps the indices of MissionCliGetTeamPartyId stable across updates.
    auto party = std::ranges::find(state.parties, message.party, &TeamParty::id);
    if (party == state.parties.end()) party = state.parties.insert(party, TeamParty{});
    *party = {.id = message.party,
              .team = message.team,
              .name = TopicCleanName(message.name),
              .territory = static_cast<i8>(message.territory),
              .rank = message.rank,
              .rating = message.rating,
              .color = message.teamColor,
              .hasTabard = message.hasTabard != 0,
              .tabard = message.tabard};
    if (std::ranges::find(state.teams, message.team) == state.teams.end())
        state.teams.push_back(message.team);
    FrameBroadcast(TeamPartyChanged{message.party});
}

static void OnTeamRemoved(const TeamRemovedMsg & message) {
    Teams & state = TopicState<Teams>();
    std::erase(state.teams, message.team);
    // Removed together with the team, so that no party is left with a team that is missing from
    // the list.
    std::erase_if(state.parties, [&](const TeamParty & party) { return party.team == message.team; });
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnParty>(), MsgReceived<OnTeamRemoved>()};
const TopicMessages MSCLITEAM_MESSAGES = {{}, RECEIVED};

u32 MissionCliGetTeamCount() { return static_cast<u32>(TopicState<Teams>().teams.size()); }
const u32 * MissionCliGetTeams(u32 * count) {
    *count = MissionCliGetTeamCount();
    // Points into the topic's own vector: valid until a team is added or removed, and not to be
    // reordered by callers.
    return TopicState<Teams>().teams.data();
}
// The index counts only the parties of this team, since the short circuit skips the decrement for
// others. If the parties belong to teams 1, 2 and 1, index 1 of team 1 fails at the first, passes
// over the second and returns the third. Past the last party the result is 0.
u32 MissionCliGetTeamPartyId(u32 team, u32 index) {
    for (const TeamParty & party : TopicState<Teams>().parties)
        if (party.team == team && !index--) return party.id;
    return 0;
}

const CodedChar * MissionCliGetTeamPartyName(u32 party) {
    const TeamParty * const teamParty = FindParty(party);
    // The name is plain text and is wrapped as a parameter to become coded text; null means an
    // unknown party.
    return teamParty ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, teamParty->name.c_str()}}) : nullptr;
}
u32 MissionCliGetTeamPartyRank(u32 party) {
    const TeamParty * const teamParty = FindParty(party);
    return teamParty ? teamParty->rank : 0;
}
u32 MissionCliGetPartyRating(u32 party) {
    const TeamParty * const teamParty = FindParty(party);
    return teamParty ? teamParty->rating : 0;
}
i32 MissionCliGetPartyKind(u32 party) {
    const TeamParty * const teamParty = FindParty(party);
    return teamParty ? teamParty->territory : PARTY_NO_KIND;  // its kind is its territory
}
u32 MissionCliGetPartyTeamColor(u32 party) {
    const TeamParty * const teamParty = FindParty(party);
    // 0 can also be the stored color, so it does not prove that the party is unknown.
    return teamParty ? teamParty->color : 0;
}
const GuildTabard * MissionCliGetPartyTabard(u32 party) {
    const TeamParty * const teamParty = FindParty(party);
    // Null covers both an unknown party and one without a tabard. The flag must be tested because
    // OnParty stores the tabard unchecked when it is not set.
    return teamParty && teamParty->hasTabard ? &teamParty->tabard : nullptr;
}
