#include "sandbox/peer/game/gamefollow.h"
#include <cmath>

namespace {

struct Followers {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::map<u32, GameFollower> all;  // by their agents
};

}  // namespace

GameAgent & GameAddFollower(GamePlayer & player, GameAgent agent, u32 leader) {
    constexpr f32 BESIDE = 90;
    constexpr u32 AROUND = 7;
    GameInstance & here = *player.instance;
    const Coord2f at = GameWhere(here, *GameAgentOf(player));
    auto & all = here.states.Get<Followers>().all;
    const f32 turn = 6.28f * static_cast<f32>(all.size() % AROUND) / AROUND;
    const Coord2f beside = {at.x + BESIDE * std::cos(turn), at.y + BESIDE * std::sin(turn)};
    agent.team = GAME_TEAM_PLAYERS;
    agent.isStroller = false;
    {
        const PropContextScope scope(GameGetWorld(here).context);
        agent.point = agent.home = GameIsOpen(beside) ? beside : at;
    }
    GameAgent & added = GameAdd(here, std::move(agent));
    all[added.id] = {.leader = leader ? leader : player.agent};
    return added;
}

GameFollower * GameFindFollower(GameInstance & instance, u32 agent) {
    auto & all = instance.states.Get<Followers>().all;
    const auto found = all.find(agent);
    return found == all.end() ? nullptr : &found->second;
}

void GameRemoveFollower(GameInstance & instance, u32 agent) {
    if (instance.states.Get<Followers>().all.erase(agent)) GameRemove(instance, agent);
}

static bool IsFoe(GameInstance & instance, const GameAgent & agent, u32 target) {
    const GameAgent * const other = GameFindAgent(instance, target);
    return other && !other->IsDead() && other->def == GAME_CHAR && other->team != agent.team &&
           other->team != GAME_TEAM_TOWN;
}

static void Decide(GameInstance & instance, const GameFollower & follower, GameAgent & agent) {
    constexpr f32 NEAR = 220;
    const GameAgent * const leader = GameFindAgent(instance, follower.leader);
    if (!leader || agent.IsDead()) return;
    const bool isLeaderFighting = leader->order.kind == GameOrder::ATTACK;
    if (IsFoe(instance, agent, follower.target)) {
        agent.order = {GameOrder::ATTACK, follower.target};
    } else if (isLeaderFighting && follower.mode != GAME_FOLLOW_AVOID &&
               IsFoe(instance, agent, leader->order.target)) {
        agent.order = leader->order;
    } else if (agent.order.kind == GameOrder::ATTACK && follower.mode != GAME_FOLLOW_AVOID &&
               IsFoe(instance, agent, agent.order.target)) {
        return;  // he strikes back
    } else if (follower.hasPost) {
        agent.order = {};
        const Coord2f at = GameWhere(instance, agent);
        if (agent.legs.empty() && std::hypot(at.x - follower.post.x, at.y - follower.post.y) > agent.radius)
            GameWalkTo(instance, agent, {follower.post.x, follower.post.y});
    } else {
        const Coord2f at = GameWhere(instance, agent), to = GameWhere(instance, *leader);
        if (std::hypot(at.x - to.x, at.y - to.y) > NEAR)
            agent.order = {GameOrder::FOLLOW, follower.leader};
        else if (!GameIsWalking(instance, agent))
            agent.order = {};
    }
}

void GameFollowTick(GameInstance & instance) {
    auto & all = instance.states.Get<Followers>().all;
    for (auto each = all.begin(); each != all.end();) {
        GameAgent * const agent = GameFindAgent(instance, each->first);
        if (agent) Decide(instance, each->second, *agent);
        each = agent ? std::next(each) : all.erase(each);
    }
}
