#include "qv/state/topic.h"
#include "base/rtl/prop.h"
#include "engine/agent/agent.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "testlib/fuzz.h"
#include "testlib/randommessages.h"
#include "testlib/topicharness.h"
#include "windows.h"

static std::string s_gone;

struct Bags {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;
    u32 gold = 0;
    ~Bags() { s_gone += "bags "; }
};
struct Looks {
    static constexpr Topic TOPIC = TOPIC_CHCLI;
    ~Looks() { s_gone += "looks "; }
};
struct Said {
    static constexpr Topic TOPIC = TOPIC_CHAT;
    static constexpr bool IS_PERSISTENT = true;
    u32 lines = 0;
    ~Said() { s_gone += "said "; }
};

TEST(Topics, RecordsGoWithTheGameUnlessTheyAreKept) {
    PropContext * context = PropContextCreate(0);
    {
        const PropContextScope scope(context);
        TopicState<Looks>();
        TopicState<Bags>().gold = 5;
        TopicState<Said>().lines = 7;
        TopicsClear();
        EXPECT_EQ(std::exchange(s_gone, ""), "bags looks ");
        EXPECT_EQ(TopicState<Bags>().gold, 0u);
        EXPECT_EQ(TopicState<Said>().lines, 7u);
    }
    EXPECT_EQ(TopicState<Said>().lines, 0u);  // another context's
    PropContextDestroy(context);
    EXPECT_EQ(std::exchange(s_gone, ""), "bags said ");
    PropDestroyDefault();
}

// Whatever a server sends: no check fails, no handler ends the connection, and windows can read what is known then.
FUZZ_TARGET(GameMessages) {
    static const struct Bench : TopicHarness {
        Bench() {
            PrefInit();
            MissionCliStart();
            AgentSetWorldBounds({0, 0, 3072, 3072});
        }
    } harness;
    AgentRemoveAll();
    TopicsClear();
    const MsgChannel * channel = MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    MsgDecoder decoder;
    for (RandomMessages messages(data, bytes); !messages.IsAtEnd();) {
        static u8 s_piece[MSG_MAX_WIRE_BYTES];
        const u32 count = messages.Write(*channel, s_piece);
        if (!decoder.Receive(*channel, count, s_piece, 0)) ADD_FAILURE() << "it ends the connection";
        AgentUpdate(30);
        for (const u32 id : messages.ids) ReadAsWindows(id);
    }
}
