// testplayer.h - a client of the game server, with the same simulation of agents as the real one. It sends requests,
// and records or counts messages.
#pragma once
#include "engine/agent/agent.h"
#include "engine/agent/agmsg.h"
#include "engine/map/map.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "testlib/test.h"
#include <algorithm>
#include <cmath>
#include <set>

template <class... Records>
PeerMessageTable MakeTable() {
    PeerMessageTable table;
    (table.Add<Records>(), ...);
    return table;
}

class TestPlayer {
public:
    TestPlayer(PeerGame & game, const char16_t * name, u32 map, const GameCharacter & savedCharacter = {},
               u32 previousMap = 0)
        : m_game(game), m_context(PropContextCreate(PROP_CONTEXT_EMPTY)) {
        {
            const PropContextScope scope(m_context);
            AgentSetWorldBounds({-15360, -15360, 15360, 15360});
            for (const u32 agentType : {AGENT_DEF_CHAR, AGENT_DEF_GADGET, AGENT_DEF_ITEM})
                AgentSetClassFactory(agentType, [](u32, u32, AgentClient *) {});
        }
        character = savedCharacter;
        character.name = name;
        player.character = &character;
        player.previousMap = previousMap;
        player.sendBytes = [this](const std::vector<u8> & wire) { OnWireData(wire); };
        game.Enter(&player, {.map = map});
        game.SendWorld(&player);
    }
    ~TestPlayer() {
        m_game.Leave(&player);
        PropContextDestroy(m_context);
    }

    template <class Record>
    void Send(const Record & record) {
        PeerMessage message;
        message.id = Record::ID;
        message.record.resize(sizeof(record) / 4);
        std::memcpy(message.record.data(), &record, sizeof(record));
        m_game.Receive(&player, message);
    }
    void Say(const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        Send(say);
    }
    GameAgent & GetAgent() { return *GameFindPlayerAgent(player); }
    Coord2f GetClientPosition(u32 id) {
        const PropContextScope scope(m_context);
        const MapPos point = AgentGetServerPosition(id);
        return {point.x, point.y};
    }

    GameCharacter character;
    GamePlayer player;
    std::set<u32> seenAgentIds;
    std::map<u32, u32> statuses;
    std::vector<u32> updateKinds;  // CharUpdateKind
    std::set<u32> reachedObjectives;
    std::vector<u32> partyPlayerIds;  // in the order of the party
    bool isCollecting = false;        // in CollectMessages
    u32 ownPartyMessageCount = 0;
    u32 activeQuestId = 0;
    bool isLocked = false;  // cannot walk
    f32 damage = 0;
    f32 health = 0, energy = 0, energyRate = 0;  // as a client shows them

private:
    template <class Record>
    void Apply(const PeerMessage & message) {
        const PropContextScope scope(m_context);
        if (const auto * record = message.As<Record>()) AgentApply(*record);
    }
    template <class... Records>
    void ApplyAll(const PeerMessage & message) {
        (Apply<Records>(message), ...);
    }

    void OnWireData(const std::vector<u8> & wire) {
        static const PeerMessageTable TABLE =
            MakeTable<AgentClockSetMsg, AgentClockAdvanceMsg, AgentAddMsg, AgentRemoveMsg,
                      AgentMoveToPointMsg, AgentMoveSpeedMsg, AgentStopMsg, AgentTeleportMsg, AgentFacingMsg,
                      AgentFlagsMsg, AgentPositionCheckMsg, CharStatusMsg, CharUpdateMsg, CharUpdateFloatMsg,
                      CharControlMsg, ObjectiveDoneMsg, QuestActiveMsg, PartyAddedMsg, PartyPlayerMsg,
                      PartyMemberRemovedMsg, OwnPartyMsg>();
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) <= 0) return;
        ApplyAll<AgentClockSetMsg, AgentClockAdvanceMsg, AgentAddMsg, AgentRemoveMsg, AgentMoveToPointMsg,
                 AgentMoveSpeedMsg, AgentStopMsg, AgentTeleportMsg, AgentFacingMsg, AgentFlagsMsg,
                 AgentPositionCheckMsg>(message);
        if (const auto * add = message.As<AgentAddMsg>()) EXPECT_TRUE(seenAgentIds.insert(add->agent).second);
        if (const auto * remove = message.As<AgentRemoveMsg>())
            EXPECT_EQ(seenAgentIds.erase(remove->agent), 1u);
        if (const auto * status = message.As<CharStatusMsg>()) statuses[status->agent] = status->status;
        if (const auto * update = message.As<CharUpdateMsg>()) updateKinds.push_back(update->kind);
        if (const auto * control = message.As<CharControlMsg>()) isLocked = control->isLocked;
        if (const auto * done = message.As<ObjectiveDoneMsg>()) reachedObjectives.insert(done->objective);
        if (const auto * active = message.As<QuestActiveMsg>()) activeQuestId = active->quest;
        if (message.As<PartyAddedMsg>()) partyPlayerIds.clear();
        if (const auto * partyPlayer = message.As<PartyPlayerMsg>();
            partyPlayer && !std::ranges::count(partyPlayerIds, partyPlayer->player))
            partyPlayerIds.push_back(partyPlayer->player);
        if (const auto * removed = message.As<PartyMemberRemovedMsg>())
            if (removed->memberKind == PARTY_MEMBER_PLAYER) std::erase(partyPlayerIds, removed->memberId);
        ownPartyMessageCount += message.As<OwnPartyMsg>() != nullptr;
        if (const auto * update = message.As<CharUpdateFloatMsg>()) {
            updateKinds.push_back(update->kind);
            if (update->agent != player.agentId) return;
            if (update->kind == CHAR_UPDATE_DAMAGE) damage -= update->value;
            if (update->kind == CHAR_UPDATE_CURRENT_HEALTH) health = update->value;
            if (update->kind == CHAR_UPDATE_CURRENT_ENERGY) energy = update->value;
            if (update->kind == CHAR_UPDATE_ENERGY_SPENT) energy += update->value;
            if (update->kind == CHAR_UPDATE_ENERGY_RATE) energyRate = update->value;
        }
    }

    PeerGame & m_game;
    PropContext * m_context;
};

// Returns the messages of this type that the server sends to the client during the action. The client itself does not
// handle any message until then. Calls can be nested.
template <class Record, class Action>
std::vector<Record> CollectMessages(PeerGame & game, TestPlayer & client, const Action & action) {
    static const PeerMessageTable TABLE = MakeTable<Record>();
    std::vector<Record> received;
    const auto previous = client.player.sendBytes;
    const bool isNested = std::exchange(client.isCollecting, true);
    client.player.sendBytes = [&](const std::vector<u8> & wire) {
        if (isNested) previous(wire);
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) <= 0) return;
        if (const auto * record = message.As<Record>()) received.push_back(*record);
    };
    game.Run(action);
    client.player.sendBytes = previous;
    client.isCollecting = isNested;
    return received;
}

inline void PassTime(PeerGame & game, u32 ms) {
    for (u32 passed = 0; passed < ms; passed += 50) game.Tick(50);
}

inline void TakeStep(TestPlayer & client) {  // ends the protection of arriving players
    const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
    client.Send(CharMoveTo{.position = {position.x, position.y + 5}});
}

inline GameAgent & AddWolf(TestPlayer & client, f32 distance) {  // from the player
    const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
    GameAgent wolf = GameMakeMonster(CLASS_WOLF, {position.x + distance, position.y});
    wolf.canWander = false;
    return GameAddAgent(*client.player.instance, wolf);
}

// The members can arrive in any order.
inline void TravelWithParty(PeerGame & game, GameParty & party, u32 map) {
    game.Run([&] { GamePartyTravel(party, GameMakeTravelRequest(map)); });
}
