// topicharness.h - runs the client's game state without a server: a test sends it messages, and checks its events.
//
//     TopicHarness          harness;
//     EventSpy<GoldChanged> gold;
//     harness.Receive(GoldMsg{.gold = 5});
//     EXPECT_EQ(gold.TakeCount(), 1u);
//     EXPECT_EQ(gold.last.gold, 5u);
#pragma once
#include "net/msg/msgcodec.h"
#include "qv/state/topic.h"
#include "testlib/frameharness.h"

class TopicHarness : public FrameHarness {
public:
    TopicHarness() { TopicsRegister(); }
    ~TopicHarness() {
        for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
            MsgChannelUnregister(protocol, 0);
    }

    // Dispatches a message, as the decoder does.
    template <class Record>
    static void Receive(const Record & record, MsgProtocol protocol = MSG_PROTOCOL_GAME) {
        const MsgChannel * channel = MsgChannelFind(protocol, 0);
        ASSERT_TRUE(channel && Record::ID < channel->received.Count());
        const MsgEntry & row = channel->received[Record::ID];
        ASSERT_EQ(row.recordBytes, sizeof(record)) << "message " << Record::ID;
        EXPECT_TRUE(row.dispatch(&record, 0)) << "the handler would close the connection";
    }
};

template <class Event>
class EventSpy {  // counts events, and keeps the last one
public:
    EventSpy() {
        s_self = this;
        m_frame = FrameCreate(FRAME_ROOT, FRAME_STYLE_HIDDEN, 0, [](const FrameMsg & msg) {
            if (!msg.Is<Event>()) return FrameCallBaseProc(msg);
            s_self->last = msg.Data<Event>();
            ++s_self->m_count;
            if (s_self->onEvent) s_self->onEvent(s_self->last);
        });
        FrameSubscribe<Event>(m_frame);
    }
    ~EventSpy() { FrameDestroy(m_frame); }
    u32 TakeCount() { return std::exchange(m_count, 0); }  // events since the last call

    Event last = {};  // its pointers are valid only in onEvent
    std::function<void(const Event &)> onEvent;

private:
    static inline EventSpy * s_self;
    FrameId m_frame;
    u32 m_count = 0;
};
