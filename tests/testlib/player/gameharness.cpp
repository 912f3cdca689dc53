/*
 * Runs the sandbox's game in the test's process and carries messages between it and the client's
 * windows. TopicSendRaw hands the client's requests to the harness, which holds them until
 * AnswerRequests lets the game handle them. The game's replies are queued as bytes, and
 * ReceiveReplies decodes those of the chosen topics into the client's state. The constructor
 * enters the game and sends the initial state, so windows can be created right after it.
 */
#include "testlib/player/gameharness.h"
#include "engine/frame/frameint.h"
#include "net/msg/msgcodec.h"
#include "net/msg/msgconn.h"
#include "qv/net/cli/gc.h"
#include "qv/state/topic.h"
#include "testlib/player/player.h"
#include <cstring>

static GameHarness * s_harness;

// Replaces the client's function, because a harness has no connection.
bool TopicSendRaw(u32 bytes, const void * record) {
    if (s_harness) return s_harness->Send(bytes, record);
    MsgConn * conn = GcGetGameConnection();
    if (conn) MsgConnSend(conn, bytes, record);
    return conn != nullptr;
}

GameHarness::GameHarness(std::vector<Topic> topics, Coord2u screen)
    : UiHarness(screen), m_topics(std::move(topics)) {
    constexpr u32 ANY_MAP = 1;
    // Set before topics are registered and the game is entered, so that anything the client sends
    // from here on reaches Send and not a connection.
    s_harness = this;
    TopicsRegister();
    m_character.name = u"Maren Tal";
    m_player.character = &m_character;
    // Only queues the bytes. They are decoded later in ReceiveReplies, outside the game's own
    // call.
    m_player.sendBytes = [this](std::vector<u8> bytes) { m_replies.push_back(std::move(bytes)); };
    m_game.Enter(&m_player, {.map = ANY_MAP});
    m_replies.clear();
    m_game.Run([this] {
        for (const Topic topic : m_topics)
            for (const auto hook : {PEER_TOPICS[topic]->onMapLoaded, PEER_TOPICS[topic]->onWorldSent})
                if (hook) hook(m_player);
    });
    ReceiveReplies();
}

GameHarness::~GameHarness() {
    // The game lets go of m_player while it still exists. s_harness is cleared last, so that
    // sending works during the steps before.
    m_game.Leave(&m_player);
    TopicsClear();
    for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
        MsgChannelUnregister(protocol, 0);
    s_harness = nullptr;
}

bool GameHarness::Send(u32 bytes, const void * record) {
    PeerMessage & message = m_requests.emplace_back();
    message.record.resize(bytes / sizeof(u32));
    std::memcpy(message.record.data(), record, bytes);
    message.id = message.record[0];
    return true;
}

void GameHarness::AnswerRequests() {
    // Checks the queue anew after each message, so requests that are added while the game handles
    // one are answered in the same call.
    while (!m_requests.empty()) {
        const PeerMessage message = m_requests.front();
        m_requests.pop_front();
        m_game.Receive(&m_player, message);
    }
    ReceiveReplies();
}

void GameHarness::ReceiveReplies() {
    const MsgChannel * const channel = MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    while (!m_replies.empty()) {
        const std::vector<u8> bytes = m_replies.front();
        m_replies.pop_front();
        const u32 messageId = static_cast<u32>(bytes[0] | bytes[1] << 8);
        const auto isOfTopic = [=](Topic topic) {
            return messageId >= TopicMsgId(topic, 0) && messageId <= TopicMsgId(topic, 63);
        };
        // Messages of other topics are dropped without decoding, since the test has not asked for
        // them.
        if (!std::ranges::any_of(m_topics, isOfTopic)) continue;
        MsgDecoder decoder;
        EXPECT_TRUE(decoder.Receive(*channel, static_cast<u32>(bytes.size()), bytes.data(), 0));
    }
}

void GameHarness::SendCommand(const std::string & command) {
    const usize space = std::min(command.find(' '), command.size());
    const std::string name = command.substr(0, space);
    m_game.Run([&] {
        // Each topic is searched for the command, and the name must match exactly. An unknown
        // command does nothing and reports nothing.
        for (const PeerTopic * const topic : PEER_TOPICS)
            for (const GameCommand & known : topic->commands)
                if (known.name == name)
                    known.call(m_player, command.substr(std::min(space + 1, command.size())));
    });
    ReceiveReplies();
}

// --- frames

static void FindLast(const Frame * frame, const std::string & text, FrameId * found) {
    // Goes through the tree depth first and keeps overwriting the result, so the last match in
    // this order remains.
    for (const Frame * child : frame->children) {
        if (!FrameIsShown(child->id) || FrameIsDestroying(child->id)) continue;
        if (Player::GetFrameText(child->id).find(text) != std::string::npos) *found = child->id;
        FindLast(child, text, found);
    }
}

FrameId GameHarness::Find(const std::string & text) {
    FrameId found = FRAME_NONE;
    FindLast(FrameRoot(), text, &found);
    return found;
}

void GameHarness::ClickText(const std::string & text) {
    const FrameId frame = Find(text);
    ASSERT_TRUE(frame) << "no frame contains \"" << text << '"';
    // Scrolling moves the frame, so its rectangle is read only after everything has come to rest.
    Player::ScrollViewsTo(frame);
    WaitUntilStill();
    const Rect2f & rect = FrameFromId(frame)->outer;
    const Rect2f visible = FrameGetClip(FrameFromId(frame), FRAME_CLIP_OUTER);
    const Coord2f centre = {(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2};
    // The lower bounds count as inside and the upper ones do not: with a clip from 100 to 300, a
    // centre at 100 passes and one at 300 fails. A click outside the clip would hit some other
    // frame.
    ASSERT_TRUE(centre.x >= visible.x0 && centre.x < visible.x1 && centre.y >= visible.y0 &&
                centre.y < visible.y1)
        << '"' << text << "\" is not visible";
    Click(centre);
    WaitUntilStill();
}
