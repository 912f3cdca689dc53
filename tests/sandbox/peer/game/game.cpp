#include "sandbox/peer/game/peergame.h"
#include "testlib/test.h"

struct SmallState {
    static constexpr Topic TOPIC = TOPIC_CHAT;
    u8 value = 1;
};
struct LargeState {
    static constexpr Topic TOPIC = TOPIC_CHAT;
    u32 values[100] = {};
};
TEST(GameServer, TopicHasOneStateType) {  // another type would use memory that is not its own
    GameStates states;
    EXPECT_EQ(states.Get<SmallState>().value, 1);
    EXPECT_ASSERT(states.Get<LargeState>());
}
