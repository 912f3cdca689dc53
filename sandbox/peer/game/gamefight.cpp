// Blows, wounds, death and rising.
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclimap.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

namespace {

struct Hunters {  // who have done something against somebody, by his agent
    static constexpr Topic TOPIC = TOPIC_CHCLIREWARD;

    std::map<u32, std::set<u32>> parties;
    std::map<u32, u32> last;  // an agent
};

}  // namespace

bool GameAgent::IsDead() const { return status & CHAR_STATUS_DEAD; }

void GameUpdate(GameInstance & instance, u32 kind, u32 agent, u32 other, u32 value) {
    instance.SendInside(CharUpdate{.kind = kind, .agent = agent, .other = other, .value = value});
}
void GameUpdateFloat(GameInstance & instance, u32 kind, u32 agent, u32 other, f32 value) {
    instance.SendInside(CharUpdateFloat{.kind = kind, .agent = agent, .other = other, .value = value});
}

bool GameIsFoe(const GameAgent & agent, const GameAgent & other) {
    return other.def == GAME_CHAR && !other.IsDead() && !other.isGoingHome && other.team != agent.team &&
           agent.team != GAME_TEAM_TOWN && other.team != GAME_TEAM_TOWN;
}
bool GameIsPlayed(const GameAgent & agent) { return agent.player && !agent.player->isScripted; }
f32 GameWayTo(GameInstance & instance, const GameAgent & agent, const GameAgent & other) {
    const Coord2f from = GameWhere(instance, agent), to = GameWhere(instance, other);
    return std::hypot(to.x - from.x, to.y - from.y);
}

// --- health

u32 GameHealthAt(u32 level) {
    constexpr u32 FIRST = 120, A_LEVEL = 18;
    return FIRST + A_LEVEL * (std::max(level, 1u) - 1);
}

// As clients count: points stay points, and what is added is full. Nobody loses his last one by it; but what he was forgiven
// is taken off when points are added again, or he would mend himself by changing to and fro.
static void SetMost(f32 * part, u32 * most, u32 now, f32 * forgiven) {
    const f32 before = static_cast<f32>(*most), after = static_cast<f32>(now);
    *most = now;
    if (*part <= 0) return;  // he is dead
    if (*part >= 1) *forgiven = 0;
    const f32 has = before * *part + after - before - (after > before ? std::exchange(*forgiven, 0.0f) : 0);
    *part = std::clamp(has, 1.0f, after) / after;
    *forgiven += std::max(1 - has, 0.0f);
}
void GameSetMost(GameInstance & instance, GameAgent & agent, u32 health, u32 energy) {
    if (agent.maxHealth != health) {
        const f32 forgiven = agent.forgivenHealth;
        SetMost(&agent.health, &agent.maxHealth, health, &agent.forgivenHealth);
        GameUpdate(instance, CHAR_UPDATE_MAX_HEALTH, agent.id, 0, health);
        if (agent.forgivenHealth != forgiven)  // which clients do not know
            GameUpdateFloat(instance, CHAR_UPDATE_HEALTH_NOW, agent.id, 0, agent.health);
    }
    if (agent.maxEnergy == energy) return;
    SetMost(&agent.energy, &agent.maxEnergy, energy, &agent.forgivenEnergy);
    GameUpdate(instance, CHAR_UPDATE_MAX_ENERGY, agent.id, 0, energy);
    GameTellEnergyRate(instance, agent);
}

void GameSetStatus(GameInstance & instance, GameAgent & agent, u32 status) {
    agent.status = status;
    instance.SendInside(CharTellStatus{.agent = agent.id, .status = status});
}

void GameMiss(GameInstance & instance, const GameAgent & agent, const GameAgent & target) {
    const CharDefence why = target.isGoingHome           ? CHAR_DEFENCE_NO_EFFECT
                            : agent.lasting[LASTS_BLIND] ? CHAR_DEFENCE_MISSED
                                                         : CHAR_DEFENCE_BLOCKED;
    GameUpdate(instance, CHAR_UPDATE_DEFENCE, target.id, agent.id, why);
}

static void NoteHunter(GameInstance & instance, const GameAgent & agent, const GameAgent & by) {
    if (!GameIsFoe(by, agent)) return;
    Hunters & hunters = instance.states.Get<Hunters>();
    hunters.last[agent.id] = by.id;
    const GamePlayer * const owner = GameOwnerOf(instance, by);
    if (const GameParty * const party = owner ? GamePartyOf(*owner) : nullptr)
        hunters.parties[agent.id].insert(party->id);
}

// Whoever goes along with somebody chooses his foes himself (gamefollow.cpp).
void GameProvoke(GameInstance & instance, GameAgent & agent, GameAgent & by) {
    NoteHunter(instance, agent, by);  // also who has fallen while his arrow flew
    if (agent.IsDead() || agent.isGoingHome || !GameIsFoe(agent, by)) return;
    agent.foughtMs = by.foughtMs = GameGetWorld(instance).time;
    if (agent.order.target != by.id) agent.provokedBy = by.id;
    if (!GameIsPlayed(agent) && !agent.order.kind && !GameFindFollower(instance, agent.id))
        agent.order = {GameOrder::ATTACK, by.id};
}

static void Wound(GameInstance & instance, GameAgent & agent, f32 part, u32 source, u32 skill,
                  CharUpdateKind kind) {
    GameAgent * const attacker = GameFindAgent(instance, source);
    if (agent.IsDead()) return;
    if (part > 0 && agent.isGoingHome) return attacker ? GameMiss(instance, *attacker, agent) : void();
    if (skill) GameUpdate(instance, CHAR_UPDATE_SKILL_OF_DAMAGE, agent.id, source, skill);
    agent.health = std::min(agent.health - part, 1.0f);
    GameUpdateFloat(instance, kind, agent.id, source, -part);
    if (part > 0) agent.foughtMs = GameGetWorld(instance).time;
    if (attacker) GameProvoke(instance, agent, *attacker);
    if (agent.health <= 0.001f) GameKill(instance, agent);
}
void GameHurt(GameInstance & instance, GameAgent & agent, f32 part, u32 source, u32 skill) {
    Wound(instance, agent, part, source, skill, part > 0 ? CHAR_UPDATE_DAMAGE : CHAR_UPDATE_HEALTH);
}

constexpr u32 CALM_MS = 6000;
// Also who stands behind his friends and heals them.
bool GameIsFighting(GamePlayer & player) {
    constexpr f32 BESIDE = 1500;
    const GameAgent * const own = player.instance ? GameAgentOf(player) : nullptr;
    if (!own) return false;
    const GameWorld & world = GameGetWorld(*player.instance);
    return std::ranges::any_of(world.agents, [&](const auto & each) {
        const GameAgent & one = each.second;
        return one.foughtMs && world.time - one.foughtMs < CALM_MS &&
               GameIsWith(*player.instance, *own, one) && GameWayTo(*player.instance, *own, one) < BESIDE;
    });
}

bool GameIsArriving(GameInstance & instance, const GameAgent & agent) {
    constexpr u32 LONGEST_MS = 10000;
    const GamePlayer * const owner = GameOwnerOf(instance, agent);
    const GameAgent * const own = owner ? GameFindAgent(instance, owner->agent) : nullptr;
    const bool hasActed = own && own->actedMs != own->arrivedMs;  // else perhaps nobody sits there yet
    if (!own || (hasActed && GameGetWorld(instance).time - own->arrivedMs >= LONGEST_MS)) return false;
    const Coord2f at = GameWhere(instance, *own);
    return std::hypot(at.x - own->home.x, at.y - own->home.y) < 1;
}

// They close when he has not fought for a while.
static void Recover(GameInstance & instance, GameAgent & agent, f32 seconds) {
    constexpr f32 RATE = 0.04f;
    const bool isCalm = GameGetWorld(instance).time - agent.foughtMs >= CALM_MS && !agent.lasting[LASTS_LOSS];
    const f32 points =
        static_cast<f32>(agent.lasting[LASTS_GAIN]) - static_cast<f32>(agent.lasting[LASTS_LOSS]);
    f32 rate = points / static_cast<f32>(agent.maxHealth) + (isCalm ? RATE : 0);
    if (rate > 0 && agent.health >= 1) rate = 0;
    if (rate != agent.healthRate) {
        if (agent.health >= 1) GameUpdateFloat(instance, CHAR_UPDATE_HEALTH_NOW, agent.id, 0, 1);
        GameUpdateFloat(instance, CHAR_UPDATE_HEALTH_RATE, agent.id, 0, rate);
        agent.healthRate = rate;
    }
    agent.health = std::min(agent.health + rate * seconds, 1.0f);
    if (agent.health <= 0) GameKill(instance, agent);
}
void GameLifeTick(GameInstance & instance, u32 ms) {
    const auto isOver = [&](const auto & hunted) {
        const GameAgent * const agent = GameFindAgent(instance, hunted.first);
        return !agent || agent->IsDead() || agent->isGoingHome;  // who comes back is anybody's again
    };
    std::erase_if(instance.states.Get<Hunters>().parties, isOver);
    std::erase_if(instance.states.Get<Hunters>().last, isOver);
    std::vector<u32> wounded;  // who dies may change who is there
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.health >= 1) agent.forgivenHealth = 0;  // who is whole owes nothing
        if (agent.energy >= 1) agent.forgivenEnergy = 0;
        if (agent.def == GAME_CHAR && !agent.IsDead() &&
            (agent.health < 1 || agent.healthRate != 0 || agent.lasting[LASTS_LOSS]))
            wounded.push_back(id);
    }
    for (const u32 id : wounded)
        if (GameAgent * agent = GameFindAgent(instance, id); agent && !agent->IsDead())
            Recover(instance, *agent, 0.001f * static_cast<f32>(ms));
}

// --- blows

// What is told behind the landing comes of it.
void GameShoot(GameInstance & instance, const GameAgent & agent, const GameAgent & target, u32 missile,
               u32 ms, GameLanding lands) {
    constexpr f32 SPEED = 1200, LEAST = 0.1f;
    constexpr u32 FIRE = 11;
    const u32 shot = ++GameGetWorld(instance).lastShot;
    const f32 seconds = std::max(GameWayTo(instance, agent, target) / SPEED, LEAST);
    instance.SendInside(
        CharTellShot{.agent = agent.id,
                     .shot = shot,
                     .seconds = seconds,
                     .effect = missile,
                     .target = GameWhereSoon(instance, target, 0.001f * static_cast<f32>(ms) + seconds),
                     .plane = GamePointOf(instance, target).plane});
    const u32 kind = missile == GAME_EFFECT_FIREBALL ? FIRE : 0;  // of harm: it is heard where it lands
    GameAfter(instance, ms + static_cast<u32>(1000 * seconds),
              [=, here = &instance, from = agent.id, to = target.id] {
                  GameAgent *const by = GameFindAgent(*here, from), *const one = GameFindAgent(*here, to);
                  if (!by || !one) return;
                  here->SendInside(CharTellShotHits{.agent = from, .shot = shot, .value = kind});
                  lands(*by, *one);
              });
}

static bool Misses(GameInstance & instance, const GameAgent & agent, const GameAgent & target) {
    constexpr u32 PERCENT = 100;
    const u32 block = target.lasting[LASTS_BLOCK];
    if (target.isGoingHome || agent.lasting[LASTS_BLIND] || (block && GameRandom(instance, PERCENT) < block))
        return true;
    if (!target.lasting[LASTS_GLASS]) return false;
    GameEndBuffs(instance, target, LASTS_GLASS);
    return true;
}

bool GameBlow(GameInstance & instance, GameAgent & agent, GameAgent & target, const GameArms & arms, u32 more,
              u32 skill) {
    constexpr f32 A_LEVEL = 0.05f, USUAL_ARMOUR = 100;  // which takes half of the harm
    constexpr u32 HEAVY = 12;                           // one in so many
    constexpr f32 HEAVIER = 1.5f;
    if (target.IsDead()) return false;
    if (Misses(instance, agent, target)) {
        GameMiss(instance, agent, target);
        GameProvoke(instance, target, agent);
        return false;
    }
    const bool isHeavy = !GameRandom(instance, HEAVY);
    const u32 points = arms.low + GameRandom(instance, arms.high - arms.low + 1);
    const f32 armour = static_cast<f32>(target.armour + target.lasting[LASTS_ARMOUR]);
    const f32 harm = static_cast<f32>(points) * arms.times *
                         (1 + A_LEVEL * static_cast<f32>(agent.level - 1)) * (isHeavy ? HEAVIER : 1) *
                         USUAL_ARMOUR / (USUAL_ARMOUR + armour) +
                     static_cast<f32>(more + agent.lasting[LASTS_EMBERS] + agent.lasting[LASTS_SHARP] +
                                      target.lasting[LASTS_BRAND]);
    if (agent.lasting[LASTS_EMBERS])
        GameUpdate(instance, CHAR_UPDATE_EFFECT_ALONE, target.id, target.id, GAME_EFFECT_FLAME);
    Wound(instance, target, agent.strength * harm / static_cast<f32>(target.maxHealth), agent.id, skill,
          isHeavy ? CHAR_UPDATE_DAMAGE_HEAVY : CHAR_UPDATE_DAMAGE);
    return true;
}

void GameThrowDown(GameInstance & instance, GameAgent & agent) {
    constexpr u32 MS = 2000;
    if (agent.IsDead() || agent.lasting[LASTS_FIRM]) return;
    GameHalt(instance, agent);
    GameStopCast(instance, agent);
    agent.fallenMs = GameGetWorld(instance).time + MS;
    GameUpdateFloat(instance, CHAR_UPDATE_KNOCK_DOWN, agent.id, 0, 0.001f * MS);
    if (!GameIsPlayed(agent)) return;
    agent.player->Send(CharTellControl{.isLocked = 1});
    GameAfter(instance, MS, [here = &instance, id = agent.id] {
        const GameAgent * up = GameFindAgent(*here, id);
        const bool isDown = up && !up->IsDead() && up->Lies(GameGetWorld(*here).time);
        if (up && up->player && !isDown) up->player->Send(CharTellControl{});  // else he fell once more
    });
}

// --- death and rising

// Nobody is attacked by whom he has just felled, while his wounds close. Who has a name is awaited there: he rests a little
// longer, since he has just taught something, and comes as soon as all are whole and have chosen what they learn.
static void ComeBack(GameInstance & instance, const GameAgent & beast) {
    constexpr f32 NEAR = 1500;  // so far they come towards who shoots at them
    constexpr u32 AGAIN_MS = 20000, RESTS_MS = 90000;
    const bool isAwaited = !beast.name.empty() && GameGetWorld(instance).time - beast.fallenMs >= RESTS_MS;
    const bool isWatched = std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & each) {
        const Coord2f at = GameWhere(instance, each.second);
        return GameIsPlayed(each.second) &&
               (!isAwaited || each.second.health < 1 || GameIsFighting(*each.second.player) ||
                GameIsChoosingSkill(*each.second.player)) &&
               std::hypot(at.x - beast.home.x, at.y - beast.home.y) < NEAR;
    });
    if (!isWatched) return (void)GameAdd(instance, beast);
    GameAfter(instance, AGAIN_MS, [where = &instance, beast] { ComeBack(*where, beast); });
}

static void RemoveBody(GameInstance & instance, u32 id) {  // once he has lain long enough
    const GameAgent * const body = GameFindAgent(instance, id);
    const u32 now = GameGetWorld(instance).time;
    if (!body || !body->Lies(now)) return GameRemove(instance, id);
    GameAfter(instance, body->fallenMs - now, [=, where = &instance] { RemoveBody(*where, id); });
}
static void Return(GameInstance & instance, const GameAgent & former) {
    constexpr u32 AWAY_MS = 20000;
    GameInstance * where = &instance;
    RemoveBody(instance, former.id);
    if (!former.returns) return;
    GameAgent again = former;
    again.id = 0;
    again.health = again.energy = 1;
    again.status = again.combo = 0;
    again.maxEnergy += std::exchange(again.strain, 0);
    again.order = {};
    again.provokedBy = 0;
    again.cast = {};
    again.point = again.home;
    again.legs.clear();
    GameAfter(instance, GAME_LIES_MS + AWAY_MS, [where, again] { ComeBack(*where, again); });
}

// Players wait for friends who can raise them, if they had any when they fell; and nobody gets up under a healer's hands.
static bool IsAwaited(GameInstance & instance, const GameAgent & fallen) {
    constexpr i32 PATIENCE_MS = 20000;
    const bool isPatient =
        fallen.hasHope && static_cast<i32>(GameGetWorld(instance).time - fallen.fallenMs) < PATIENCE_MS;
    return std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & each) {
        const GameCast & cast = each.second.cast;
        const bool isAtIt = cast.target == fallen.id && GameSkillUseOf(cast.skill) == GAME_SKILL_RAISES;
        return isAtIt || (isPatient && GameRaisesFrom(instance, each.second, fallen) > 0);
    });
}

static bool IsOutside(const GameInstance & instance) {
    return ConstMissionGet(instance.place.map).type == MISSION_TYPE_EXPLORABLE;
}

// Nobody runs after him through the whole land.
static void LeaveAlone(GameInstance & instance, u32 id) {
    const auto isAfterHim = [=](GameOrder::Kind kind, u32 target) {
        return kind == GameOrder::FOLLOW && target == id;
    };
    for (auto & [number, other] : GameGetWorld(instance).agents) {
        if (!GameIsPlayed(other)) continue;  // companions know whom they follow
        if (isAfterHim(other.order.next.kind, other.order.next.target)) other.order.next = {};
        if (!isAfterHim(other.order.kind, other.order.target)) continue;
        other.order = {};
        GameHalt(instance, other);
    }
}

// In a match: nobody else of his team stands.
static bool IsLast(GameInstance & instance, const GameAgent & fallen) {
    const auto stands = [&](const auto & each) {
        return each.first != fallen.id && each.second.team == fallen.team && !each.second.IsDead();
    };
    return ConstMissionGet(instance.place.map).type == MISSION_TYPE_MATCH &&
           std::ranges::none_of(GameGetWorld(instance).agents, stands);
}

static void MakeWhole(GameInstance & instance, GameAgent & agent) {
    agent.health = agent.energy = 1;
    GameUpdateFloat(instance, CHAR_UPDATE_HEALTH_NOW, agent.id, 0, 1);
    GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_NOW, agent.id, 0, 1);
    GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_RATE, agent.id, 0, GameEnergyRate(instance, agent));
}

// Else he would run from his leader into the pack that has felled them, alone.
static void EndFlags(GamePlayer & owner, u32 agent) {
    constexpr Coord2f NOWHERE = {INFINITY, INFINITY};
    GameFollower & follower = *GameFindFollower(*owner.instance, agent);
    if (std::exchange(follower.post, std::nullopt)) owner.Send(MapTellFlag{.agent = agent, .point = NOWHERE});
    if (follower.partyPost && GamePartyOf(owner)->players[0] == &owner) GamePartyFlag(owner, NOWHERE, 0);
}

// Outside, players go back to where the map begins. Who goes along with one whom nobody can raise gets up after him, and beside
// him: else he would raise him amid the pack that has felled them. fallenMs: of this fall.
static void RiseAlone(GameInstance & instance, u32 id, u32 fallenMs, bool hasWaited = false) {
    constexpr u32 AGAIN_MS = 1000;
    GameAgent * const agent = GameFindAgent(instance, id);
    if (!agent || !agent->IsDead() || agent->fallenMs != fallenMs) return;
    GamePlayer * const owner = GameOwnerOf(instance, *agent);
    const GameAgent * const leader = owner && !agent->player ? GameAgentOf(*owner) : nullptr;
    const bool waits = leader && leader->IsDead() && !IsAwaited(instance, *leader);
    if (waits || IsAwaited(instance, *agent))
        return GameAfter(instance, AGAIN_MS,
                         [=, where = &instance] { RiseAlone(*where, id, fallenMs, waits); });
    // The winners' wounds would give the next round to those who have lost this one.
    if (IsLast(instance, *agent))
        for (auto & [other, one] : GameGetWorld(instance).agents)
            if (one.def == GAME_CHAR && !one.IsDead()) MakeWhole(instance, one);
    const bool goesBack = IsOutside(instance) && (agent->player || (leader && hasWaited));
    // Not before the gate by which he came: the next step might lead out, and all with him.
    const Coord2f start = GameGetSpawn(instance.place.map, 0).point;
    if (goesBack)  // while he lies: whoever has watched others meanwhile sees himself where he gets up
        GameJump(instance, *agent, leader ? GamePointOf(instance, *leader) : MapPos{start.x, start.y});
    GameRise(instance, *agent);
    if (goesBack) agent->player ? LeaveAlone(instance, id) : EndFlags(*owner, id);
}

std::vector<GamePlayer *> GameWhoTookPart(GameInstance & instance, const GameAgent & fallen) {
    constexpr f32 NEAR = 2500;
    constexpr u32 RECENT_MS = 180000;
    const auto & parties = instance.states.Get<Hunters>().parties;
    const auto hunters = parties.find(fallen.id);
    const auto isHunter = [&](const GamePlayer & player) {
        const GameParty * const party = GamePartyOf(player);
        return hunters == parties.end() || (party && hunters->second.contains(party->id));
    };
    std::vector<GamePlayer *> players;
    for (GamePlayer * player : instance.players) {
        const GameAgent * const agent =
            player->isInside && !player->isScripted ? GameAgentOf(*player) : nullptr;
        if (agent && isHunter(*player) && GameGetWorld(instance).time - agent->actedMs < RECENT_MS &&
            GameWayTo(instance, *agent, fallen) < NEAR)
            players.push_back(player);
    }
    return players;
}

// In a match nobody waits for long for a team of whom nobody stands any more.
static u32 LiesFor(GameInstance & instance, const GameAgent & fallen) {
    constexpr u32 LAST_MS = 4000;
    return IsLast(instance, fallen) ? LAST_MS : GAME_LIES_MS;
}

// A beast is one of its kind. Heroes have names that only clients know.
static std::u16string Felling(GameInstance & instance, const GameAgent & by) {
    if (by.player || !by.name.empty()) return GameNameOf(by);
    const GamePlayer * const owner = GameOwnerOf(instance, by);
    return owner ? u"A companion of " + owner->character->name : u"A " + GameNameOf(by);
}

// By whom: he may have fought somebody else. Newcomers would go back alone, and fall once more.
static void TellOfFall(GameInstance & instance, const GameAgent & fallen) {
    constexpr u32 TIMES = 3;
    constexpr char BLOCK[] = "fallen alone";
    GamePlayer & player = *fallen.player;
    const GameAgent * const by = GameFindAgent(instance, instance.states.Get<Hunters>().last[fallen.id]);
    const std::string level = by ? std::to_string(by->level) : "";
    const std::u16string how = by ? Felling(instance, *by) + u", level " +
                                        std::u16string(level.begin(), level.end()) + u", has felled you."
                                  : u"You have fallen.";
    GameTell(player,
             how + (fallen.hasHope ? u" A friend can raise you; else you stand again within half a minute."
                    : IsOutside(instance) ? u" In a moment you stand again, where you came in."
                                          : u" In a moment you stand again."));
    const GameParty * const party = GamePartyOf(player);
    const u32 before = GameNumberIn(player.character->blocks, BLOCK);
    if (!IsOutside(instance) || !party || party->Size() > 1 || before >= TIMES) return;
    player.character->blocks[BLOCK] = std::to_string(before + 1);
    GameTell(player,
             "Companions come along for nothing: in any town, choose \"Party search\" in your party's "
             "window.");
}

void GameKill(GameInstance & instance, GameAgent & agent) {
    if (agent.IsDead()) return;
    GameHalt(instance, agent);
    GameStopCast(instance, agent);
    agent.order = {};
    agent.health = agent.energy = agent.healthRate = 0;
    agent.combo = 0;
    const u32 liesMs = LiesFor(instance, agent);
    agent.fallenMs = GameGetWorld(instance).time + liesMs;
    agent.isGoingHome = false;
    GameSetStatus(instance, agent, agent.status | CHAR_STATUS_DEAD);
    GameDrive(instance, AgentFlags{.agent = agent.id, .flags = GameFlagsOf(agent)});
    for (const PeerTopic * topic : PEER_TOPICS)
        if (topic->onDeath) topic->onDeath(instance, agent);
    if (agent.team == GAME_TEAM_BEASTS && !agent.player) return Return(instance, agent);
    agent.hasHope = GameIsPlayed(agent);
    agent.hasHope = IsAwaited(instance, agent);
    if (GameIsPlayed(agent)) TellOfFall(instance, agent);
    GameAfter(instance, liesMs, [where = &instance, id = agent.id, fallenMs = agent.fallenMs] {
        RiseAlone(*where, id, fallenMs);
    });
}

void GameRise(GameInstance & instance, GameAgent & agent) {
    if (!agent.IsDead()) return;
    const MapPos at = GamePointOf(instance, agent), room = GameFindRoom(instance, at, agent);
    if (room.x != at.x || room.y != at.y) GameJump(instance, agent, room);  // his healer stands there
    agent.fallenMs = GameGetWorld(instance).time;
    GameSetStatus(instance, agent, agent.status & ~u32{CHAR_STATUS_DEAD});
    GameDrive(instance, AgentFlags{.agent = agent.id, .flags = GameFlagsOf(agent)});
    MakeWhole(instance, agent);
}
