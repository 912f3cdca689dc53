#include "qv/mission/mscliteam.h"
#include "qv/state/msg/mscliteam.h"
#include "testlib/topicharness.h"

// The first party determines the name of the team, so updates must not change the order.
TEST(MissionTeams, UpdatedPartiesKeepTheirOrder) {
    constexpr u32 TEAM = 5, FIRST = 8, SECOND = 3;
    TopicHarness harness;
    harness.Receive(TeamPartyMsg{.team = TEAM, .party = FIRST, .rank = 12});
    harness.Receive(TeamPartyMsg{.team = TEAM, .party = SECOND});
    harness.Receive(TeamPartyMsg{.team = TEAM, .party = FIRST, .rank = 11});
    EXPECT_EQ(MissionCliGetTeamPartyId(TEAM, 0), FIRST);
    EXPECT_EQ(MissionCliGetTeamPartyId(TEAM, 1), SECOND);
    EXPECT_EQ(MissionCliGetTeamPartyId(TEAM, 2), 0u);
    EXPECT_EQ(MissionCliGetTeamPartyRank(FIRST), 11u);
}
