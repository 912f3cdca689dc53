#include "sandbox/peer/game/gamemission.h"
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

enum Aim : u32 {
    SHUT_GATE = 1,
    DRIVE_OUT,
};

struct Mission {
    static constexpr Topic TOPIC = TOPIC_MSCLISTATUS;

    bool hasBegun = false;
    bool isShut = false;
    bool isOver = false;
    u32 nextMs = 0;  // more of them come
    u32 left = 0;    // beasts, as it was told
    GameEnd end;
};

constexpr GameCinematic SCENE = {
    u"Breakwater",
    u"The old sea wall is giving way",
    {u"The gate is open. Who left the gate open?", u"Shut it first. Then we talk."}};

constexpr const char *SHUT = "Close the sea gate with the lever beside it.",
                     *DRIVE = "Defeat the monsters that have come in.";

const CodedChar * Words(Aim aim, const Mission & mission) {
    std::string words = aim == SHUT_GATE ? SHUT : DRIVE;
    if (aim == DRIVE_OUT && mission.hasBegun) words += " (" + std::to_string(mission.left) + " left)";
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, std::u16string(words.begin(), words.end()).c_str()}});
}
void Tell(GamePlayer & player, const Mission & mission) {
    for (const Aim aim : {SHUT_GATE, DRIVE_OUT}) {
        ObjectiveMsg tell = {.objective = aim, .flags = OBJECTIVE_HAS_BULLET};
        GameCopyText(tell.text, Words(aim, mission));
        player.Send(tell);
    }
    if (mission.isShut) player.Send(ObjectiveDoneMsg{.objective = SHUT_GATE});
    if (mission.isOver) player.Send(ObjectiveDoneMsg{.objective = DRIVE_OUT});
}

// What is to be done now. The aims stand in the quest log alone, which nobody opens while beasts are near.
void Say(GamePlayer & player, const Mission & mission) {
    if (mission.hasBegun && !mission.isOver)
        GameSendSystemText(player, mission.isShut ? std::string("The gate is closed. ") + DRIVE : SHUT);
}
void Say(GameInstance & instance, const Mission & mission) {
    for (GamePlayer * player : instance.players)
        if (GameIsPlayer(*player)) Say(*player, mission);
}

void TellLeft(GameInstance & instance, const Mission & mission) {
    ObjectiveTextMsg tell = {.objective = DRIVE_OUT};
    GameCopyText(tell.text, Words(DRIVE_OUT, mission));
    instance.Broadcast(tell);
}

u32 CountBeasts(GameInstance & instance) {  // whom a shut gate keeps out is driven out
    const bool isShut = GameIsGateShut(instance);
    u32 count = 0;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        count += agent.team == GAME_TEAM_MONSTERS && !agent.IsDead() &&
                 !(isShut && GameGetPosition(instance, agent).y > TOWN_WALL_Y);
    return count;
}

bool IsHard(const GamePlayer & player) {
    const GameParty * const party = GameGetParty(player);
    return party && party->state & PARTY_IS_HARD_MODE;
}

// Along the dam and through the gate, which is open. On the harder way they are as strong as who leads.
void ComeIn(GameInstance & instance, const GameParty & party, u32 count) {
    const u32 more = party.state & PARTY_IS_HARD_MODE ? GameGetLevel(*party.players[0]) - 1 : 0;
    constexpr f32 APART = 70, OUTSIDE = TOWN_WALL_Y + 260;
    constexpr Coord2f ROAD = {0, 700};  // between gate and yard: nobody strays to where the fallen rise
    for (u32 i = 0; i < count; ++i) {
        const f32 beside = APART * (static_cast<f32>(i) - 0.5f * static_cast<f32>(count - 1));
        GameAgent beast = GameMakeMonster(i % 2 ? CLASS_SPIDER : CLASS_WOLF, {beside, OUTSIDE}, more + i % 2);
        beast.spawnPoint = ROAD;
        beast.canRespawn = false;
        GameWalkTo(instance, GameAddAgent(instance, beast), {beside, ROAD.y});
    }
}

// They gather what lies there, and look at it. One of them may have laid down all that he has.
u32 StaysFor(GameInstance & instance) {
    constexpr u32 LEAST_MS = 15000, EACH_MS = 6000, MOST = 20;
    const auto finds = std::ranges::count_if(
        GameGetWorld(instance).agents, [](const auto & each) { return each.second.type == GAME_AGENT_ITEM; });
    return LEAST_MS + EACH_MS * std::min(static_cast<u32>(finds), MOST);
}

void Reward(GamePlayer & player) {
    constexpr u32 EXPERIENCE = 900, BEST = 3;
    if (player.isObserver) return;
    GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, BEST);
    // His map has the harder way only if he may choose it.
    if (IsHard(player)) GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, BEST, true);
    GameRewardMission(player, u"The wall will stand for another winter. You will return soon.", EXPERIENCE);
}

}  // namespace

void GameMissionView(GamePlayer & player) {
    if (player.instance->place.map != MAP_BREAKWATER) return;
    const Mission & mission = player.instance->states.Get<Mission>();
    Tell(player, mission), Say(player, mission);
    if (GameIsInCinematic(*player.instance))
        GameSendSystemText(player, "The others are still watching the opening scene. Please wait a moment.");
}

void GameMissionTick(GameInstance & instance, u32) {
    constexpr u32 FIRST = 4, MORE = 2, MOST = 8, EACH_MS = 25000;
    const auto player =
        std::ranges::find_if(instance.players, [](const GamePlayer * one) { return GameIsPlayer(*one); });
    Mission & mission = instance.states.Get<Mission>();
    const u32 now = GameGetWorld(instance).nowMs;
    if (instance.place.map != MAP_BREAKWATER || player == instance.players.end()) return;
    if (mission.isOver) {
        const u32 staysMs = StaysFor(instance);
        if (GameEndTick(instance, mission.end, staysMs, GAME_BREAKWATER_OUTPOST, Reward))
            instance.Broadcast(GameClock(u"Return to town", staysMs));
        return;
    }
    if (!mission.hasBegun && !GameHaveAllCome(instance)) return;
    if (!std::exchange(mission.hasBegun, true)) {
        if (GameIsGateShut(instance)) GameMoveGate(instance, false);  // somebody could not wait
        ComeIn(instance, *GameGetParty(**player), FIRST);
        mission.nextMs = now + EACH_MS;
        if (const GameAgent * hero = GameFindPlayerAgent(**player)) GamePlayCinematic(instance, *hero, SCENE);
        Say(instance, mission);
    }
    if (!mission.isShut && GameIsGateShut(instance)) {
        mission.isShut = true;
        instance.Broadcast(ObjectiveDoneMsg{.objective = SHUT_GATE});
        Say(instance, mission);
    }
    const u32 left = CountBeasts(instance);
    if (!mission.isShut && static_cast<i32>(now - mission.nextMs) >= 0) {
        mission.nextMs = now + EACH_MS;
        if (left < MOST) ComeIn(instance, *GameGetParty(**player), MORE);
    }
    if (std::exchange(mission.left, left) != left) TellLeft(instance, mission);
    if (!mission.isShut || left) return;
    mission.isOver = true;
    instance.Broadcast(ObjectiveDoneMsg{.objective = DRIVE_OUT});
}
