// Movement of the player between moving NPCs, with a slow connection: the character follows the input and never
// jumps.
#include "engine/agent/agent.h"
#include "fakes.h"
#include "qv/char/chclimove.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/logcapture.h"
#include "testlib/topicharness.h"
#include <cmath>
#include <cstring>

class DelayedConnection {  // Delays messages, but keeps their order.
public:
    DelayedConnection(u32 minDelay, u32 jitter) : m_minDelay(minDelay), m_jitter(jitter) {}
    void Send(u32 now, std::string data) {
        m_lastDueMs = std::max(m_lastDueMs, now + m_minDelay + m_random.Below(m_jitter));
        m_messages.push_back({m_lastDueMs, std::move(data)});
    }
    template <class F>
    void Deliver(u32 now, const F & receive) {
        while (!m_messages.empty() && m_messages.front().first <= now) {
            const std::string data = std::move(m_messages.front().second);
            m_messages.pop_front();
            receive(data);
        }
    }

private:
    u32 m_minDelay, m_jitter, m_lastDueMs = 0;
    TestRandom m_random;
    std::deque<std::pair<u32, std::string>> m_messages;
};

class MovementTest : public testing::Test {
protected:
    MovementTest() {
        g_fakes = {};
        g_fakes.isExplorable = false;
        CharCliStart();
        AgentSetWorldBounds({-15360, -15360, 15360, 15360});
        for (const u32 kind : {AGENT_DEF_GADGET, AGENT_DEF_ITEM})
            AgentSetClassFactory(kind, [](u32, u32, AgentClient *) {});
        m_game.areMonstersPassive = true;
        m_character.name = u"Maren Tal";
        m_player.character = &m_character;
        m_player.sendBytes = [this](const std::vector<u8> & wire) {
            const u32 messageId = wire[0] | wire[1] << 8;
            if (messageId < 0x40 || messageId - TopicMsgId(TOPIC_CHCLI, 0) < 64)
                m_toClient.Send(m_now, std::string(wire.begin(), wire.end()));
        };
    }
    ~MovementTest() override {
        m_game.Leave(&m_player);
        AgentRemoveAll();
    }

    void Enter(u32 map) {
        m_game.Enter(&m_player, {.map = map});
        m_game.SendWorld(&m_player);
        RunMs(1000);
        ASSERT_TRUE(CharCliAgentGetControlled());
    }
    void RunFrame() {
        constexpr u32 FRAME_MS = 20, TICK_MS = 50;
        const u32 ticks = (m_now + FRAME_MS) / TICK_MS - m_now / TICK_MS;
        m_now += FRAME_MS;
        m_toServer.Deliver(m_now, [&](const std::string & data) {
            PeerMessage message;
            message.record.resize(data.size() / sizeof(u32));
            std::memcpy(message.record.data(), data.data(), data.size());
            message.id = message.record[0];
            m_game.Receive(&m_player, message);
        });
        if (ticks) m_game.Tick(TICK_MS);
        m_toClient.Deliver(m_now, [&](const std::string & data) {
            ASSERT_TRUE(m_decoder.Receive(*MsgChannelFind(MSG_PROTOCOL_GAME, 0),
                                          static_cast<u32>(data.size()), data.data(), 0));
        });
        AgentUpdate(FRAME_MS);
        for (std::string & body : g_fakes.sentRecords) m_toServer.Send(m_now, std::move(body));
        g_fakes.sentRecords.clear();
    }
    void RunMs(u32 ms) {
        for (const u32 end = m_now + ms; m_now < end;) RunFrame();
    }
    Coord2f GetOwnPosition() { return AgentGetPosition(CharCliAgentGetControlled()); }
    Coord2f GetServerPosition() {
        return GameGetPosition(*m_player.instance, *GameFindPlayerAgent(m_player));
    }

    TopicHarness m_harness;
    MsgDecoder m_decoder;
    DelayedConnection m_toServer = {75, 25}, m_toClient = {75, 25};
    u32 m_now = 0;
    GameCharacter m_character;
    GamePlayer m_player;
    PeerGame m_game;
};

// Parameter: a map.
class MovementOnMapTest : public MovementTest, public testing::WithParamInterface<u32> {};
INSTANTIATE_TEST_SUITE_P(Maps, MovementOnMapTest, testing::Values(5, 6));

TEST_P(MovementOnMapTest, PositionsMatchWithoutJumps) {
    constexpr f32 SPEED = 235, FRAME = 0.02f;
    LogCapture log;
    TestRandom random;
    Enter(GetParam());
    const Coord2f start = GetOwnPosition();
    for (u32 move = 0; move < 150; ++move) {
        // Input: a new direction now and then, sometimes several in a row.
        const u32 directionChanges = 1 + random.Below(4);
        for (u32 change = 0; change < directionChanges; ++change) {
            const Coord2f from = GetOwnPosition();
            f32 angle = random.Unit() * 6.28f;
            const Coord2f back = {start.x - from.x, start.y - from.y};  // stays near the start
            if (std::hypot(back.x, back.y) > 700) angle = std::atan2(back.y, back.x);
            const i32 forward = random.OneIn(5) ? -1 : 1, strafe = static_cast<i32>(random.Below(3)) - 1;
            CharCliMoveDirection({std::cos(angle), std::sin(angle)}, 768, forward, strafe, true);
            for (u32 frames = 5 + random.Below(80); frames--;) {
                const Coord2f previous = GetOwnPosition();
                RunFrame();
                const Coord2f current = GetOwnPosition();
                ASSERT_LT(std::hypot(current.x - previous.x, current.y - previous.y), SPEED * FRAME * 1.5f)
                    << "a jump in move " << move;
            }
        }
        CharCliReportPosition();
        RunMs(3000);
        const Coord2f clientPosition = GetOwnPosition(), serverPosition = GetServerPosition();
        EXPECT_LT(std::hypot(clientPosition.x - serverPosition.x, clientPosition.y - serverPosition.y), 1)
            << move;
    }
    EXPECT_EQ(log.Take(), "");
}

TEST_F(MovementTest, KnockedDownPlayerDoesNotTurn) {
    Enter(6);
    GameKnockDown(*m_player.instance, *GameFindPlayerAgent(m_player));
    RunMs(500);
    ASSERT_TRUE(CharCliControlledIsLocked());
    const Coord2f facing = CharCliGetControlledFacing();
    CharCliMoveDirection({-facing.x, -facing.y}, 768, 1, 0, true);
    RunMs(500);
    EXPECT_EQ(CharCliGetControlledFacing(), facing);
}
