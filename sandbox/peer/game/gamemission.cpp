#include "sandbox/peer/game/gamemission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcliquest.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include <algorithm>

namespace {

constexpr u32 BREAKWATER = 22;  // where one gathers for it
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
};

constexpr GameScene SCENE = {u"Breakwater",
                             u"The old sea wall is giving way",
                             {u"The gate is open. Who left the gate open?", u"Shut it first. Then we talk."}};

void Tell(GamePlayer & player, const Mission & mission) {
    for (const auto & [aim, words] : {std::pair{SHUT_GATE, u"Shut the sea gate: its lever stands beside it."},
                                      {DRIVE_OUT, u"Drive out whatever has come in."}}) {
        ObjectiveTell tell = {.objective = aim, .flags = OBJECTIVE_HAS_BULLET};
        GamePut(tell.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, words}}));
        player.Send(tell);
    }
    if (mission.isShut) player.Send(ObjectiveTellDone{.objective = SHUT_GATE});
}

void TellLeft(GameInstance & instance, u32 left) {
    const std::string words = "Drive out whatever has come in. (" + std::to_string(left) + " left)";
    ObjectiveTellText tell = {.objective = DRIVE_OUT};
    GamePut(tell.text,
            TextEncode(TEXT_PLAIN, {{TEXT_STR1, std::u16string(words.begin(), words.end()).c_str()}}));
    instance.SendInside(tell);
}

std::vector<u32> BeastsIn(GameInstance & instance) {
    std::vector<u32> beasts;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.team == GAME_TEAM_BEASTS && !agent.IsDead()) beasts.push_back(id);
    return beasts;
}

void ComeIn(GameInstance & instance, u32 count) {
    constexpr f32 APART = 70;
    for (u32 i = 0; i < count; ++i) {
        const Coord2f at = {APART * (static_cast<f32>(i) - 0.5f * static_cast<f32>(count - 1)),
                            TOWN_WALL_Y - 220};
        GameAgent beast = GameBeast(i % 2 ? CLASS_SPIDER : CLASS_WOLF, at, i % 2);
        beast.home = TOWN_PLACE[PLACE_WELL].point;
        beast.returns = false;
        GameAdd(instance, beast);
    }
}

void End(GameInstance & instance) {
    constexpr u32 STAYS_MS = 12000, EXPERIENCE = 900, BEST = 3;
    for (GamePlayer * player : instance.players) {
        if (!GameIsPlayer(*player)) continue;
        GameRewardMission(*player, u"The wall stands for another winter.", EXPERIENCE);
        GameCompleteMission(*player, BREAKWATER, BEST);
    }
    GameAfter(instance, STAYS_MS, [here = &instance] {
        for (GamePlayer * player : std::list<GamePlayer *>(here->players)) {
            GameParty * const party = GameIsPlayer(*player) ? GamePartyOf(*player) : nullptr;
            if (party && party->players[0] == player)
                GamePartyTravel(*party,
                                {.map = BREAKWATER, .territory = static_cast<u32>(TERRITORY_UNCHANGED)});
        }
    });
}

}  // namespace

void GameMissionView(GamePlayer & player) {
    if (player.instance->place.map == MAP_BREAKWATER) Tell(player, player.instance->states.Get<Mission>());
}

void GameMissionTick(GameInstance & instance, u32) {
    constexpr u32 FIRST = 4, MORE = 2, MOST = 8, EACH_MS = 25000;
    const auto player =
        std::ranges::find_if(instance.players, [](const GamePlayer * one) { return GameIsPlayer(*one); });
    Mission & mission = instance.states.Get<Mission>();
    const u32 now = GameGetWorld(instance).time;
    if (instance.place.map != MAP_BREAKWATER || mission.isOver || player == instance.players.end()) return;
    if (!std::exchange(mission.hasBegun, true)) {
        ComeIn(instance, FIRST);
        mission.nextMs = now + EACH_MS;
        if (const GameAgent * hero = GameAgentOf(**player)) GamePlayScene(instance, *hero, SCENE);
    }
    if (!mission.isShut && GameIsGateShut(instance)) {
        mission.isShut = true;
        instance.SendInside(ObjectiveTellDone{.objective = SHUT_GATE});
    }
    const u32 left = static_cast<u32>(BeastsIn(instance).size());
    if (!mission.isShut && static_cast<i32>(now - mission.nextMs) >= 0) {
        mission.nextMs = now + EACH_MS;
        if (left < MOST) ComeIn(instance, MORE);
    }
    if (std::exchange(mission.left, left) != left) TellLeft(instance, left);
    if (!mission.isShut || left) return;
    mission.isOver = true;
    instance.SendInside(ObjectiveTellDone{.objective = DRIVE_OUT});
    End(instance);
}
