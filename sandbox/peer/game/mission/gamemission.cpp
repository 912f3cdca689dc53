#include "sandbox/peer/game/mission/gamemission.h"
#include "base/rtl/time.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>

namespace {

enum Objective : u32 {
    CLOSE_GATE = 1,
    DEFEAT_MONSTERS,
};

struct Mission {
    static constexpr Topic TOPIC = TOPIC_MSCLISTATUS;

    bool hasBegun = false;
    bool isSceneOver = false;  // the opening scene
    bool isGateClosed = false;
    bool isComplete = false;
    GameMissionMode mode = GAME_NORMAL_MODE;  // at the end: that of the party changes if the leader leaves
    u32 nextWaveMs = 0;
    u32 monstersLeft = 0;  // as last sent to the clients
    GameMatchEnding ending;
};

constexpr u32 MEDAL_WITHOUT_BONUS = 1;  // no mission has a bonus objective

constexpr GameCinematic OPENING_SCENE = {
    .title = u"Breakwater",
    .subtitle = u"The old sea wall is giving way",
    .lines = {u"The gate is open. Who left the gate open?", u"Shut it first. We can talk later."}};

constexpr const char *CLOSE_GATE_TEXT = "Close the sea gate with the lever beside it.",
                     *DEFEAT_MONSTERS_TEXT = "Defeat the monsters that got in.";

const CodedChar * EncodePlain(const std::string & text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, std::u16string(text.begin(), text.end()).c_str()}});
}
const CodedChar * EncodeWithMonstersLeft(std::string text, u32 monstersLeft) {
    text.insert(text.size() - 1, " (" + std::to_string(monstersLeft) + " left)");  // before the full stop
    return EncodePlain(text);
}
const CodedChar * EncodeObjective(Objective objective, const Mission & mission) {
    if (objective == CLOSE_GATE) return EncodePlain(CLOSE_GATE_TEXT);
    return mission.hasBegun ? EncodeWithMonstersLeft(DEFEAT_MONSTERS_TEXT, mission.monstersLeft)
                            : EncodePlain(DEFEAT_MONSTERS_TEXT);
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
    constexpr u32 MIN_MS = 15000, MS_PER_ITEM = 3000, MAX_ITEMS = 10;
    const auto itemCount = std::ranges::count_if(GameGetWorld(instance).agents, [](const auto & idAndAgent) {
        return idAndAgent.second.type == GAME_AGENT_ITEM;
    });
    return MIN_MS + MS_PER_ITEM * std::min(static_cast<u32>(itemCount), MAX_ITEMS);
}

void GiveMissionReward(GamePlayer & player, GameMissionMode mode, const std::u16string & reason) {
    constexpr u32 EXPERIENCE = 900, HARD_MODE_EXPERIENCE = 10000;  // that of four monsters
    GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, MEDAL_WITHOUT_BONUS);
    // The world map only has hard mode for players who can select it.
    if (mode == GAME_HARD_MODE)
        GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, MEDAL_WITHOUT_BONUS, GAME_HARD_MODE);
    GameGiveMissionReward(player, reason, mode == GAME_HARD_MODE ? HARD_MODE_EXPERIENCE : EXPERIENCE);
}

// Save data of a character who was absent at the end: the GameMissionMode of the completed mission.
constexpr char SAVE_KEY_COMPLETED[] = "mission completed";
void SaveResult(const GameParty & party, GameCharacter & character) {
    character.saveData[SAVE_KEY_COMPLETED] = std::to_string(party.instance->states.Get<Mission>().mode);
}
void SendSavedResult(GamePlayer & player) {
    GameSaveData & saveData = player.character->saveData;
    if (!saveData.contains(SAVE_KEY_COMPLETED)) return;
    const u32 mode = GameGetSavedNumber(saveData, SAVE_KEY_COMPLETED);
    saveData.erase(SAVE_KEY_COMPLETED);
    GiveMissionReward(player, mode ? GAME_HARD_MODE : GAME_NORMAL_MODE,
                      u"Your party saved Breakwater while you were away.");
}
void SendResult(GamePlayer & player) {
    if (player.isObserver) return;
    player.character->saveData.erase(SAVE_KEY_COMPLETED);
    GiveMissionReward(player, player.instance->states.Get<Mission>().mode,
                      u"The wall will stand for another winter. You will return to town shortly.");
}

// --- the mission of Reedgate Camp

constexpr u32 HUNT_OBJECTIVE = 1;
constexpr const char * HUNT_TEXT = "Defeat monsters on Gannet Moor.";
// Save data: how many monsters the character has to defeat. Other parties may be on the moor, with a count of their own.
constexpr char SAVE_KEY_HUNT[] = "hunt";

void BeginOrResumeHunt(GamePlayer & player) {
    constexpr char MONSTERS[] = "10";
    const bool isFromCamp = player.previousMap == GAME_REEDGATE_CAMP && !player.arrivalPortalMap;
    GameSaveData & saveData = player.character->saveData;
    if (player.instance->key.map == GAME_REEDGATE_MISSION && isFromCamp)
        saveData[SAVE_KEY_HUNT] = MONSTERS;
    else if (player.instance->key.map != player.previousMap)  // otherwise, the player was disconnected
        saveData.erase(SAVE_KEY_HUNT);
    const u32 monstersLeft = GameGetSavedNumber(saveData, SAVE_KEY_HUNT);
    if (!monstersLeft) return;
    ObjectiveMsg msg = {.objective = HUNT_OBJECTIVE, .flags = OBJECTIVE_HAS_BULLET};
    GameCopyText(msg.text, EncodeWithMonstersLeft(HUNT_TEXT, monstersLeft));
    player.Send(msg);
    GameSendSystemText(player, HUNT_TEXT);
}
void AdvanceHunt(GamePlayer & player) {
    constexpr u32 EXPERIENCE = 900;
    GameSaveData & saveData = player.character->saveData;
    u32 monstersLeft = GameGetSavedNumber(saveData, SAVE_KEY_HUNT);
    if (!monstersLeft) return;
    saveData[SAVE_KEY_HUNT] = std::to_string(--monstersLeft);
    ObjectiveTextMsg msg = {.objective = HUNT_OBJECTIVE};
    GameCopyText(msg.text, EncodeWithMonstersLeft(HUNT_TEXT, monstersLeft));
    player.Send(msg);
    if (monstersLeft) return;
    player.Send(ObjectiveDoneMsg{.objective = HUNT_OBJECTIVE});
    GameCompleteMission(player, GAME_REEDGATE_CAMP, MEDAL_WITHOUT_BONUS);
    GameGiveMissionReward(
        player, u"Reedgate Camp can sleep tonight. You can stay on the moor, or travel back.", EXPERIENCE);
}

}  // namespace

void GameSendMission(GamePlayer & player) {
    if (GameIsActivePlayer(player)) BeginOrResumeHunt(player);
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
    if (!mission.isComplete)
        for (GamePlayer * arrived : instance.players)
            if (GameIsActivePlayer(*arrived)) SendSavedResult(*arrived);
    if (instance.key.map != MAP_BREAKWATER || player == instance.players.end()) return;
    if (mission.isComplete) {
        const u32 returnDelayMs = GetReturnDelayMs(instance);
        if (GameUpdateMatchEnding(instance, mission.ending, returnDelayMs, GAME_BREAKWATER_OUTPOST,
                                  SendResult, SaveResult))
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
    }
    // The chat is hidden during the scene.
    if (!mission.isSceneOver && !GameIsInCinematic(instance)) {
        mission.isSceneOver = true;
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
    if (GameGetParty(**player)->state & PARTY_IS_HARD_MODE) mission.mode = GAME_HARD_MODE;
    instance.Broadcast(ObjectiveDoneMsg{.objective = DEFEAT_MONSTERS});
}

void GameOnMissionDeath(GameInstance & instance, GameAgent & agent) {
    if (GameIsMonster(agent) && instance.key.map == GAME_REEDGATE_MISSION)
        for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) AdvanceHunt(*player);
}
