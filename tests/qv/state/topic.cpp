#include "qv/state/topic.h"
#include "base/rtl/prop.h"
#include "qv/pref/prapi.h"
#include "testlib/fuzz.h"
#include "testlib/topicbench.h"

static std::string s_gone;

struct Bags {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;
    u32                    gold = 0;
    ~Bags() { s_gone += "bags "; }
};
struct Looks {
    static constexpr Topic TOPIC = TOPIC_CHCLI;
    ~Looks() { s_gone += "looks "; }
};
struct Said {
    static constexpr Topic TOPIC = TOPIC_CHAT;
    static constexpr bool  IS_KEPT = true;
    u32                    lines = 0;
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

// Whatever a server sends: no check fails, no handler ends the connection.
FUZZ_TARGET(GameMessages) {
    static const struct Bench : TopicBench {
        Bench() { PrefInit(); }
    } bench;
    const MsgChannel * channel = MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    for (usize at = 0; at + 2 <= bytes;) {
        // The first word chooses a message that there is, so that its fields are what is tried.
        const u32 first = MemLoad<u16>(data + at) % channel->received.Count();
        u32       number = first;
        while (!channel->received[number].words) number = (number + 1) % channel->received.Count();
        u8          piece[MSG_MAX_WIRE_BYTES] = {static_cast<u8>(number), static_cast<u8>(number >> 8)};
        const usize count = std::min<usize>(bytes - at - 2, sizeof(piece) - 2);
        MemCopy(piece + 2, data + at + 2, count);
        MsgDecoder decoder;
        decoder.Receive(*channel, static_cast<u32>(2 + count), piece, 0);
        at += 2 + count;
    }
}
