// topicbench.h - topics of the game's state without a server: messages go in, events come out.
//
//     TopicHarness         bench;
//     Heard<GoldChanged> gold;
//     bench.Receive(GoldTell{.gold = 5});
//     EXPECT_EQ(gold.Take(), 1u);
//     EXPECT_EQ(gold.last.gold, 5u);
#pragma once
#include "net/msg/msgcodec.h"
#include "qv/state/topic.h"
#include "testlib/framebench.h"

class TopicHarness : public FrameHarness {
public:
    TopicHarness() { TopicsRegister(); }
    ~TopicHarness() {
        for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
            MsgChannelUnregister(protocol, 0);
    }

    // As the decoder would hand it over.
    template <class Record>
    static void Receive(const Record & record, MsgProtocol protocol = MSG_PROTOCOL_GAME) {
        const MsgChannel * channel = MsgChannelFind(protocol, 0);
        ASSERT_TRUE(channel && Record::ID < channel->received.Count());
        const MsgEntry & row = channel->received[Record::ID];
        ASSERT_EQ(row.recordBytes, sizeof(record)) << "message " << Record::ID;
        EXPECT_TRUE(row.dispatch(&record, 0)) << "it would end the connection";
    }
};

template <class Event>
class Heard {  // a frame that listens
public:
    Heard() {
        s_self = this;
        m_frame = FrameCreate(FRAME_ROOT, FRAME_STYLE_HIDDEN, 0, [](const FrameMsg & msg) {
            if (!msg.Is<Event>()) return FrameCallBaseProc(msg);
            s_self->last = msg.Data<Event>();
            ++s_self->m_count;
            if (s_self->then) s_self->then(s_self->last);
        });
        FrameSubscribe<Event>(m_frame);
    }
    ~Heard() { FrameDestroy(m_frame); }
    u32 Take() { return std::exchange(m_count, 0); }  // how many since the last call

    Event last = {};  // what it points to is valid while it is told
    std::function<void(const Event &)> then;

private:
    static inline Heard * s_self;
    FrameId m_frame;
    u32 m_count = 0;
};
