/*
 * Connects the client's windows to a game server in the same process through two queues. What the
 * client sends goes through TopicSendRaw into m_asked and waits there until Answer passes it to
 * the game. What the game sends lands in m_told, and Hear decodes it for the client if it belongs
 * to one of the chosen topics. s_bench leads the free function to the object, so only one bench
 * can exist at a time.
 */
#include "testlib/player/gamebench.h"
#include "engine/frame/frameint.h"
#include "net/msg/msgcodec.h"
#include "net/msg/msgconn.h"
#include "qv/net/cli/gc.h"
#include "qv/state/topic.h"
#include "testlib/player/player.h"
#include <cstring>

static GameHarness * s_bench;

// In the place of the client's own: with a bench there is no connection.
bool TopicSendRaw(u32 bytes, const void * record) {
    if (s_bench) return s_bench->Send(bytes, record);
    MsgConn * conn = GcGetGameConnection();
    if (conn) MsgConnSend(conn, bytes, record);
    return conn != nullptr;
}

GameHarness::GameHarness(std::vector<Topic> topics, Coord2u screen)
    : UiHarness(screen), m_topics(std::move(topics)) {
    constexpr u32 SOME_MAP = 1;
    s_bench = this;
    TopicsRegister();
    m_character.name = u"Maren Tal";
    m_player.character = &m_character;
    m_player.output = [this](std::vector<u8> wire) { m_told.push_back(std::move(wire)); };
    m_game.Enter(&m_player, {.map = SOME_MAP});
    // Drops what Enter has sent. The hooks below then send only the state of the chosen topics, in
    // the order in which the test lists them.
    m_told.clear();
    m_game.Run([this] {
        for (const Topic topic : m_topics)
            for (const auto hook : {PEER_TOPICS[topic]->onView, PEER_TOPICS[topic]->onWindows})
                if (hook) hook(m_player);
    });
    Hear();
}

GameHarness::~GameHarness() {
    m_game.Leave(&m_player);
    TopicsClear();
    for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
        MsgChannelUnregister(protocol, 0);
    s_bench = nullptr;
}

bool GameHarness::Send(u32 bytes, const void * record) {
    PeerMessage & message = m_asked.emplace_back();
    // The record must consist of whole u32 words, at least one: 12 bytes become three words, and
    // the first is the message number.
    message.record.resize(bytes / sizeof(u32));
    std::memcpy(message.record.data(), record, bytes);
    message.number = message.record[0];
    return true;
}

void GameHarness::Answer() {
    while (!m_asked.empty()) {
        // Copied, because pop_front destroys the element. Replies only queue up meanwhile, so the
        // client sees none before the last request is handled.
        const PeerMessage message = m_asked.front();
        m_asked.pop_front();
        m_game.Receive(&m_player, message);
    }
    Hear();
}

void GameHarness::Hear() {
    const MsgChannel * const channel = MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    while (!m_told.empty()) {
        const std::vector<u8> wire = m_told.front();
        m_told.pop_front();
        // The number comes first, low byte before high byte: 0x34 0x12 gives 0x1234. A topic owns
        // 64 numbers, from 0 to 63 within the topic.
        const u32 number = static_cast<u32>(wire[0] | wire[1] << 8);
        const auto IsOf = [=](Topic topic) {
            return number >= TopicMsgId(topic, 0) && number <= TopicMsgId(topic, 63);
        };
        if (!std::ranges::any_of(m_topics, IsOf)) continue;
        MsgDecoder decoder;
        EXPECT_TRUE(decoder.Receive(*channel, static_cast<u32>(wire.size()), wire.data(), 0));
    }
}

void GameHarness::Say(const std::string & command) {
    // Without a space, find returns npos and the whole text is the name. "give 5" splits at 4 into
    // "give" and "5"; for "give" the second min keeps substr at the end, which yields empty
    // arguments.
    const usize space = std::min(command.find(' '), command.size());
    const std::string name = command.substr(0, space);
    m_game.Run([&] {
        for (const PeerTopic * const topic : PEER_TOPICS)
            for (const GameCommand & known : topic->commands)
                if (known.name == name)
                    known.call(m_player, command.substr(std::min(space + 1, command.size())));
    });
    Hear();
}

// --- what stands in the windows

static void Walk(const Frame * frame, const std::string & text, FrameId * found) {
    for (const Frame * child : frame->children) {
        if (!FrameIsShown(child->id) || FrameIsDestroying(child->id)) continue;
        // A later match overwrites an earlier one, and children come after their parent, so the
        // last and innermost frame wins. A hidden frame hides its whole subtree from the search.
        if (Player::TextOf(child->id).find(text) != std::string::npos) *found = child->id;
        Walk(child, text, found);
    }
}

FrameId GameHarness::Find(const std::string & text) {
    FrameId found = FRAME_NONE;
    Walk(FrameRoot(), text, &found);
    return found;
}

void GameHarness::ClickOn(const std::string & text) {
    const FrameId frame = Find(text);
    ASSERT_TRUE(frame) << "nothing says \"" << text << '"';
    const Rect2f & rect = FrameFromId(frame)->outer;
    Click({(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2});
    Settle();
}
