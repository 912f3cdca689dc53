#include "qv/mission/mscliteam.h"
#include "qv/state/msg/mscliteam.h"
#include "testlib/topicbench.h"

// The first party names its team, whatever changes.
TEST(MissionTeams, PartiesKeepTheirOrder) {
    constexpr u32 TEAM = 5, FIRST = 8, SECOND = 3;
    TopicHarness bench;
    bench.Receive(TeamPartyMsg{.team = TEAM, .party = FIRST, .rank = 12});
    bench.Receive(TeamPartyMsg{.team = TEAM, .party = SECOND});
    bench.Receive(TeamPartyMsg{.team = TEAM, .party = FIRST, .rank = 11});
    EXPECT_EQ(MissionCliGetTeamPartyId(TEAM, 0), FIRST);
    EXPECT_EQ(MissionCliGetTeamPartyId(TEAM, 1), SECOND);
    EXPECT_EQ(MissionCliGetTeamPartyId(TEAM, 2), 0u);
    EXPECT_EQ(MissionCliGetTeamPartyRank(FIRST), 11u);
}
