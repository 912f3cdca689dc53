#include "sandbox/peer/game/gamemission.h"
#include "base/rtl/time.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include <algorithm>

namespace {

enum Objective : u32 {
    CLOSE_GATE = 1,
    DEFEAT_MONSTERS,
};

struct Mission {
    static constexpr Topic TOPIC = TOPIC_MSCLISTATUS;

    bool hasBegun = false;
    bool isGateClosed = false;
    bool isComplete = false;
    u32 nextWaveMs = 0;
    u32 monstersLeft = 0;  // as last sent to the clients
    GameMatchEnding ending;
};

constexpr GameCinematic OPENING_SCENE = {
    .title = u"Breakwater",
    .subtitle = u"The old sea wall is giving way",
    .lines = {u"The gate is open. Who left the gate open?", u"Shut it first. We can talk later."}};

constexpr const char *CLOSE_GATE_TEXT = "Close the sea gate with the lever beside it.",
                     *DEFEAT_MONSTERS_TEXT = "Defeat the monsters that got in.";

const CodedChar * EncodeObjective(Objective objective, const Mission & mission) {
    std::string text = objective == CLOSE_GATE ? CLOSE_GATE_TEXT : DEFEAT_MONSTERS_TEXT;
    if (objective == DEFEAT_MONSTERS && mission.hasBegun)  // before the full stop
        text.insert(text.size() - 1, " (" + std::to_string(mission.monstersLeft) + " left)");
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, std::u16string(text.begin(), text.end()).c_str()}});
}
void SendObjectives(GamePlayer & player, const Mission & mission) {
    for (const Objective objective : {CLOSE_GATE, DEFEAT_MONSTERS}) {
        ObjectiveMsg msg = {.objective = objective, .flags = OBJECTIVE_HAS_BULLET};
        GameCopyText(msg.text, EncodeObjective(objective, mission));
        player.Send(msg);
    }
    if (mission.isGateClosed) player.Send(ObjectiveDoneMsg{.objective = CLOSE_GATE});
    if (mission.isComplete) player.Send(ObjectiveDoneMsg{.objective = DEFEAT_MONSTERS});
}

// Repeats the current objective in the chat, because nobody opens the quest log during a fight.
void SendObjectiveHint(GamePlayer & player, const Mission & mission) {
    if (mission.hasBegun && !mission.isComplete)
        GameSendSystemText(player, mission.isGateClosed
                                       ? std::string("The gate is closed. ") + DEFEAT_MONSTERS_TEXT
                                       : CLOSE_GATE_TEXT);
}
void SendObjectiveHint(GameInstance & instance, const Mission & mission) {
    for (GamePlayer * player : instance.players)
        if (GameIsActivePlayer(*player)) SendObjectiveHint(*player, mission);
}

void SendMonstersLeft(GameInstance & instance, const Mission & mission) {
    ObjectiveTextMsg msg = {.objective = DEFEAT_MONSTERS};
    GameCopyText(msg.text, EncodeObjective(DEFEAT_MONSTERS, mission));
    instance.Broadcast(msg);
}

u32 CountMonsters(GameInstance & instance) {  // monsters outside of the closed gate don't count
    const bool isGateClosed = GameIsGateClosed(instance);
    u32 count = 0;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        count += agent.team == GAME_TEAM_MONSTERS && !agent.IsDead() &&
                 !(isGateClosed && GameGetPosition(instance, agent).y > TOWN_WALL_Y);
    return count;
}

bool IsHardMode(const GamePlayer & player) {
    const GameParty * const party = GameGetParty(player);
    return party && party->state & PARTY_IS_HARD_MODE;
}

// Adds monsters on the dam, which walk in through the gate. In hard mode they have the leader's level.
void SpawnWave(GameInstance & instance, const GameParty & party, u32 count) {
    const u32 extraLevels = party.state & PARTY_IS_HARD_MODE ? GameGetLevel(*party.players[0]) - 1 : 0;
    constexpr f32 SPACING = 70, SPAWN_Y = TOWN_WALL_Y + 260;
    constexpr Coord2f ATTACK_POINT = {0, 700};  // between gate and yard, away from where players respawn
    for (u32 i = 0; i < count; ++i) {
        const f32 offsetX = SPACING * (static_cast<f32>(i) - 0.5f * static_cast<f32>(count - 1));
        GameAgent monster =
            GameMakeMonster(i % 2 ? CLASS_SPIDER : CLASS_WOLF, {offsetX, SPAWN_Y}, extraLevels + i % 2);
        monster.spawnPoint = ATTACK_POINT;
        monster.canRespawn = false;
        GameWalkTo(instance, GameAddAgent(instance, monster), {offsetX, ATTACK_POINT.y});
    }
}

// Longer if there are items on the ground: players want to pick them up and look at them.
u32 GetReturnDelayMs(GameInstance & instance) {
    constexpr u32 MIN_MS = 15000, MS_PER_ITEM = 6000, MAX_ITEMS = 20;
    const auto itemCount = std::ranges::count_if(GameGetWorld(instance).agents, [](const auto & idAndAgent) {
        return idAndAgent.second.type == GAME_AGENT_ITEM;
    });
    return MIN_MS + MS_PER_ITEM * std::min(static_cast<u32>(itemCount), MAX_ITEMS);
}

void GiveMissionReward(GamePlayer & player) {
    constexpr u32 EXPERIENCE = 900, BEST_MEDAL = 3;
    constexpr bool HARD_MODE = true;
    if (player.isObserver) return;
    GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, BEST_MEDAL);
    // The world map only has hard mode for players who can select it.
    if (IsHardMode(player)) GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, BEST_MEDAL, HARD_MODE);
    GameGiveMissionReward(player, u"The wall will stand for another winter. You will return to town shortly.",
                          EXPERIENCE);
}

}  // namespace

void GameSendMission(GamePlayer & player) {
    if (player.instance->key.map != MAP_BREAKWATER) return;
    const Mission & mission = player.instance->states.Get<Mission>();
    SendObjectives(player, mission);
    SendObjectiveHint(player, mission);
    if (GameIsInCinematic(*player.instance))
        GameSendSystemText(player, "The others are still watching the opening scene. Please wait a moment.");
}

void GameMissionTick(GameInstance & instance, u32) {
    constexpr u32 FIRST_WAVE = 4, WAVE_SIZE = 2, MAX_MONSTERS = 8, WAVE_INTERVAL_MS = 25000;
    const auto player = std::ranges::find_if(
        instance.players, [](const GamePlayer * candidate) { return GameIsActivePlayer(*candidate); });
    Mission & mission = instance.states.Get<Mission>();
    const u32 nowMs = GameGetWorld(instance).nowMs;
    if (instance.key.map != MAP_BREAKWATER || player == instance.players.end()) return;
    if (mission.isComplete) {
        const u32 returnDelayMs = GetReturnDelayMs(instance);
        if (GameUpdateMatchEnding(instance, mission.ending, returnDelayMs, GAME_BREAKWATER_OUTPOST,
                                  GiveMissionReward))
            instance.Broadcast(GameMakeStatusClock(u"Return to town", returnDelayMs));
        return;
    }
    if (!mission.hasBegun && !GameIsPartyReadyToStart(instance)) return;
    if (!std::exchange(mission.hasBegun, true)) {
        if (GameIsGateClosed(instance))
            GameMoveGate(instance, false);  // a player who was waiting has closed it
        SpawnWave(instance, *GameGetParty(**player), FIRST_WAVE);
        mission.nextWaveMs = nowMs + WAVE_INTERVAL_MS;
        if (const GameAgent * playerAgent = GameFindPlayerAgent(**player))
            GamePlayCinematic(instance, *playerAgent, OPENING_SCENE);
        SendObjectiveHint(instance, mission);
    }
    if (!mission.isGateClosed && GameIsGateClosed(instance)) {
        mission.isGateClosed = true;
        instance.Broadcast(ObjectiveDoneMsg{.objective = CLOSE_GATE});
        SendObjectiveHint(instance, mission);
    }
    const u32 monstersLeft = CountMonsters(instance);
    if (!mission.isGateClosed && !TimeIsBefore(nowMs, mission.nextWaveMs)) {
        mission.nextWaveMs = nowMs + WAVE_INTERVAL_MS;
        if (monstersLeft < MAX_MONSTERS) SpawnWave(instance, *GameGetParty(**player), WAVE_SIZE);
    }
    if (std::exchange(mission.monstersLeft, monstersLeft) != monstersLeft)
        SendMonstersLeft(instance, mission);
    if (!mission.isGateClosed || monstersLeft) return;
    mission.isComplete = true;
    instance.Broadcast(ObjectiveDoneMsg{.objective = DEFEAT_MONSTERS});
}
