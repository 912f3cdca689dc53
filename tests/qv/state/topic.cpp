/*
 * Tests the lifetime of per-topic state and feeds random game messages to the handlers. The test
 * types log their destruction in one shared string, which shows what a clear or the end of a
 * context destroys. The fuzz target decodes each message, advances the agents and then reads the
 * state with the ids from the messages.
 */
#include "qv/state/topic.h"
#include "base/rtl/prop.h"
#include "engine/agent/agent.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "testlib/fuzz.h"
#include "testlib/randommessages.h"
#include "testlib/topicharness.h"
#include "windowqueries.h"

static std::string s_destroyed;

struct TestBags {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;
    u32 gold = 0;
    ~TestBags() { s_destroyed += "bags "; }
};
struct TestCharacters {
    static constexpr Topic TOPIC = TOPIC_CHCLI;
    ~TestCharacters() { s_destroyed += "looks "; }
};
struct TestChat {
    static constexpr Topic TOPIC = TOPIC_CHAT;
    static constexpr bool IS_PERSISTENT = true;
    u32 lines = 0;
    ~TestChat() { s_destroyed += "said "; }
};

TEST(Topics, StateIsDestroyedWithTheGameUnlessPersistent) {
    PropContext * context = PropContextCreate(0);
    {
        const PropContextScope scope(context);
        TopicState<TestCharacters>();
        TopicState<TestBags>().gold = 5;
        TopicState<TestChat>().lines = 7;
        TopicsClear();
        // Taking the string also empties it for the next check. TestCharacters was created first
        // but is destroyed last.
        EXPECT_EQ(std::exchange(s_destroyed, ""), "bags looks ");
        EXPECT_EQ(TopicState<TestBags>().gold, 0u);
        EXPECT_EQ(TopicState<TestChat>().lines, 7u);
    }
    EXPECT_EQ(TopicState<TestChat>().lines, 0u);  // the default context has a state of its own
    PropContextDestroy(context);
    // Persistent state survives TopicsClear, but not the end of its context.
    EXPECT_EQ(std::exchange(s_destroyed, ""), "bags said ");
    PropDestroyDefault();
}

// Whatever a server sends, no ASSERT fails, no handler ends the connection, and windows can read the resulting state.
FUZZ_TARGET(GameMessages) {
    static const struct FuzzHarness : TopicHarness {
        FuzzHarness() {
            PrefInit();
            MissionCliStart();
            AgentSetWorldBounds({0, 0, 3072, 3072});
        }
    } harness;
    // The harness is set up only once, so agents and topics of the previous input have to go here.
    AgentRemoveAll();
    TopicsClear();
    const MsgChannel * channel = MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    MsgDecoder decoder;
    for (RandomMessages messages(data, bytes); !messages.IsAtEnd();) {
        static u8 s_buffer[MSG_MAX_WIRE_BYTES];
        const u32 count = messages.Write(*channel, s_buffer);
        if (!decoder.Receive(*channel, count, s_buffer, 0))
            ADD_FAILURE() << "a handler has ended the connection";
        AgentUpdate(30);
        for (const u32 id : messages.ids) ReadAsWindows(id);
    }
}
