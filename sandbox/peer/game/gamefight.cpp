// Orders: whoever has one walks into reach, and does it there.
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamebuffs.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include <cmath>

bool GameAgent::IsDead() const { return status & CHAR_STATUS_DEAD; }

void GameUpdate(GameInstance & instance, u32 kind, u32 agent, u32 other, u32 value) {
    instance.SendInside(CharUpdate{.kind = kind, .agent = agent, .other = other, .value = value});
}
void GameUpdateFloat(GameInstance & instance, u32 kind, u32 agent, u32 other, f32 value) {
    instance.SendInside(CharUpdateFloat{.kind = kind, .agent = agent, .other = other, .value = value});
}

// --- life and death

void GameSetStatus(GameInstance & instance, GameAgent & agent, u32 status) {
    agent.status = status;
    instance.SendInside(CharTellStatus{.agent = agent.id, .status = status});
}

static void Return(GameInstance & instance, const GameAgent & former) {
    constexpr u32 LIES_MS = 10000, AWAY_MS = 20000;
    GameInstance * where = &instance;
    GameAfter(instance, LIES_MS, [where, id = former.id] { GameRemove(*where, id); });
    GameAgent again = former;
    again.id = 0;
    again.health = again.energy = 1;
    again.status = 0;
    again.order = {};
    again.point = again.home;
    again.legs.clear();
    GameAfter(instance, LIES_MS + AWAY_MS, [where, again] { GameAdd(*where, again); });
}

void GameKill(GameInstance & instance, GameAgent & agent) {
    constexpr u32 RISE_MS = 5000;
    if (agent.IsDead()) return;
    GameHalt(instance, agent);
    agent.order = {};
    agent.health = agent.energy = 0;
    GameSetStatus(instance, agent, agent.status | CHAR_STATUS_DEAD);
    for (const PeerTopic * topic : PEER_TOPICS)
        if (topic->onDeath) topic->onDeath(instance, agent);
    if (agent.team == GAME_TEAM_BEASTS && !agent.player) return Return(instance, agent);
    GameAfter(instance, RISE_MS, [where = &instance, id = agent.id] {
        if (GameAgent * dead = GameFindAgent(*where, id)) GameRise(*where, *dead);
    });
}

void GameRise(GameInstance & instance, GameAgent & agent) {
    if (!agent.IsDead()) return;
    agent.health = agent.energy = 1;
    GameSetStatus(instance, agent, agent.status & ~u32{CHAR_STATUS_DEAD});
    GameUpdateFloat(instance, CHAR_UPDATE_HEALTH_NOW, agent.id, 0, 1);
    GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_NOW, agent.id, 0, 1);
    GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_RATE, agent.id, 0, GameEnergyRate(agent));
}

void GameHurt(GameInstance & instance, GameAgent & agent, f32 part, u32 source) {
    if (agent.IsDead()) return;
    agent.health = std::min(agent.health - part, 1.0f);
    GameUpdateFloat(instance, part > 0 ? CHAR_UPDATE_DAMAGE : CHAR_UPDATE_HEALTH, agent.id, source, -part);
    if (agent.health <= 0.001f) return GameKill(instance, agent);
    const GameAgent * attacker = GameFindAgent(instance, source);
    if (attacker && attacker->team != agent.team && !agent.player && !agent.order.kind)
        agent.order = {GameOrder::ATTACK, source};
}

// What some beasts do in place of every fourth blow: they cast, and it can be seen coming.
static void Cast(GameInstance & instance, GameAgent & agent, const GameAgent & target) {
    constexpr u32 MS = 1500, RANK = 4;
    agent.nextBlow = GameGetWorld(instance).time + MS + agent.intervalMs;
    GameUpdateFloat(instance, CHAR_UPDATE_SKILL_DURATION, agent.id, 0, 0.001f * MS);
    GameUpdate(instance, CHAR_UPDATE_SKILL, agent.id, target.id, agent.skill);
    GameAfter(instance, MS, [here = &instance, id = agent.id, on = target.id] {
        GameAgent *caster = GameFindAgent(*here, id), *victim = GameFindAgent(*here, on);
        if (!caster || caster->IsDead()) return;
        GameUpdate(*here, CHAR_UPDATE_SKILL_HIT, id);
        if (!victim || victim->IsDead()) return;
        const u32 skill = caster->skill;
        GameUpdate(*here, CHAR_UPDATE_SKILL_OF_DAMAGE, on, id, skill);
        GameHurt(*here, *victim, caster->damage, id);
        if (ConstSkillGet(skill).type == SKILL_TYPE_BANE && !victim->IsDead())
            GameAddBuff(*here, *victim, skill, RANK, *caster);
    });
}

// All of a blow is told at once: the client plays it at its time.
static void Strike(GameInstance & instance, GameAgent & agent, GameAgent & target) {
    constexpr f32 SHOT_SPEED = 1200;
    const u32 now = GameGetWorld(instance).time;
    if (static_cast<i32>(now - agent.nextBlow) < 0) return;
    constexpr u32 BLOWS_A_SKILL = 4;
    if (agent.skill && ++agent.blows % BLOWS_A_SKILL == 0) return Cast(instance, agent, target);
    agent.nextBlow = now + agent.intervalMs;
    GameUpdate(instance, CHAR_UPDATE_ATTACK, agent.id, target.id);
    if (agent.isShooting) {
        const Coord2f from = GameWhere(instance, agent), to = GameWhere(instance, target);
        instance.SendInside(CharTellShot{.agent = agent.id,
                                         .shot = now,
                                         .seconds = std::hypot(to.x - from.x, to.y - from.y) / SHOT_SPEED,
                                         .target = to,
                                         .plane = GamePointOf(instance, target).plane});
        instance.SendInside(CharTellShotHits{.agent = agent.id, .shot = now});
    } else {
        GameUpdate(instance, CHAR_UPDATE_IMPACT, agent.id);
    }
    GameHurt(instance, target, agent.damage, agent.id);
}

// --- orders

static f32 GetReach(const GameAgent & agent) {
    constexpr f32 FOLLOW = 160, HANDS = 110;
    return agent.order.kind == GameOrder::ATTACK   ? agent.range
           : agent.order.kind == GameOrder::FOLLOW ? FOLLOW
                                                   : HANDS;
}

static void Act(GameInstance & instance, GameAgent & agent, GameAgent & target) {
    const GameOrder::Kind kind = agent.order.kind;
    GameFace(instance, agent, GameWhere(instance, target));
    if (kind == GameOrder::FOLLOW) return;
    if (kind == GameOrder::ATTACK) return Strike(instance, agent, target);
    agent.order = {};
    const GameAgent::Proc proc = kind == GameOrder::TALK      ? target.onTalk
                                 : kind == GameOrder::PICK_UP ? target.onPickUp
                                                              : target.onUse;
    if (kind == GameOrder::PICK_UP) GameUpdate(instance, CHAR_UPDATE_PICK_UP, agent.id);
    if (agent.player && proc) proc(*agent.player, target);  // it may remove the target
}

static void Follow(GameInstance & instance, GameAgent & agent) {
    GameAgent * target = GameFindAgent(instance, agent.order.target);
    if (!target || (target->IsDead() && agent.order.kind == GameOrder::ATTACK)) {
        agent.order = {};
        return;
    }
    constexpr f32 MOVED = 50;
    const Coord2f here = GameWhere(instance, agent);
    const MapPos there = GamePointOf(instance, *target);
    if (std::hypot(there.x - here.x, there.y - here.y) <= GetReach(agent)) {
        GameHalt(instance, agent);
        return Act(instance, agent, *target);
    }
    if (agent.legs.empty() ||
        std::hypot(agent.legs.back().x - there.x, agent.legs.back().y - there.y) > MOVED)
        GameWalkTo(instance, agent, there);
}

void GameFightTick(GameInstance & instance) {
    std::vector<u32> busy;  // whoever acts may add and remove others
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.order.kind) busy.push_back(id);
    for (const u32 id : busy)
        if (GameAgent * agent = GameFindAgent(instance, id); agent && agent->order.kind && !agent->IsDead())
            Follow(instance, *agent);
}
