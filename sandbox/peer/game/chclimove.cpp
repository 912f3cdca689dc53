// Players walk.
#include "qv/state/msg/chclimove.h"
#include "engine/agent/agrecord.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/server/peeraccount.h"
#include <cmath>

static constexpr f32 BACKWARD = 0.66f, SIDEWAYS = 0.75f;
static constexpr f32 FULL_TURN_RATE = 2.0943952f;  // radians a second

// Whoever walks by himself gives up what he was told to do. Null: he lies on the ground.
static GameAgent * BeginWalk(GamePlayer & player, const Coord2f & point) {
    GameAgent * agent = GameFindPlayerAgent(player);
    if (!agent || agent->IsDead() || !std::isfinite(point.x) || !std::isfinite(point.y)) return nullptr;
    agent->order = {};
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    return agent->IsDown(agent->lastOrderMs) ? nullptr : agent;
}

// Where he says that he is: his client is ahead of us, but not by more than he walks while the line is silent.
static MapPos Believe(GamePlayer & player, const GameAgent & agent, const MapPos & claimed) {
    constexpr f32 FARTHEST = 1000;
    const MapPos at = GameGetMapPos(*player.instance, agent);
    return std::hypot(claimed.x - at.x, claimed.y - at.y) < FARTHEST ? claimed : at;
}

static void OnDirection(GamePlayer & player, const CharMoveDirection & ask) {
    const f32 speed = ask.moveCode >= 7 ? SIDEWAYS : ask.moveCode >= 4 ? BACKWARD : 1;
    MapPos from = {ask.position.x, ask.position.y, ask.plane};
    GameAgent * const agent = BeginWalk(player, {from.x + ask.direction.x, from.y + ask.direction.y});
    if (agent) from = Believe(player, *agent, from);
    if (agent)
        GameWalkBy(*player.instance, *agent, from, ask.direction, speed,
                   ask.moveCode - 1 < 8 ? ask.moveCode : 1);
}

static void OnMoveTo(GamePlayer & player, const CharMoveTo & ask) {
    if (GameAgent * agent = BeginWalk(player, ask.position))
        GameWalkTo(*player.instance, *agent, {ask.position.x, ask.position.y, ask.plane});
}

static void OnReport(GamePlayer & player, const CharReportPosition & ask) {
    constexpr u32 AS_BEFORE = 0;  // the last steps may lead him back: he does not turn round for them
    // Who lets a key go has not given up what he asked for since he pressed it.
    const GameAgent * const own = GameFindPlayerAgent(player);
    const bool isCasting = own && own->cast.skill && !GameIsWalking(*player.instance, *own);
    if (isCasting || (own && own->order.kind)) return;
    if (GameAgent * agent = BeginWalk(player, ask.position))
        GameWalkTo(*player.instance, *agent, {ask.position.x, ask.position.y, ask.plane}, 1, AS_BEFORE);
}

static void OnTurn(GamePlayer & player, const CharTurn & ask) {
    GameAgent * const agent = GameFindPlayerAgent(player);
    if (!agent || std::isnan(ask.angle) || !std::isfinite(ask.rate)) return;
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    if (ask.rate > 0)
        GameApplyAndBroadcast(*player.instance, AgentRotateMsg{.agent = player.agent,
                                                               .targetAngle = ask.angle,
                                                               .rotationRate = ask.rate * FULL_TURN_RATE});
    else
        GameApplyAndBroadcast(*player.instance, AgentRotationStopMsg{.agent = player.agent});
}

static void OnJump(GamePlayer & player, const CharTeleport & ask) {
    const bool mayJump = player.account && player.account->role == PEER_ROLE_MASTER;
    GameAgent * agent = mayJump ? BeginWalk(player, ask.position) : nullptr;
    if (agent) GameTeleport(*player.instance, *agent, {ask.position.x, ask.position.y, ask.plane});
}

// Whoever has waited for the clock gets its next beat all the same.
static void OnStalled(GamePlayer &, const AgentClockStalled &) {}
static void OnResumed(GamePlayer &, const AgentClockResumed &) {}

static const GameHandler HANDLERS[] = {
    GameHandles<OnDirection>(), GameHandles<OnMoveTo>(),  GameHandles<OnReport>(), GameHandles<OnTurn>(),
    GameHandles<OnJump>(),      GameHandles<OnStalled>(), GameHandles<OnResumed>()};
const PeerTopic PEER_CHCLIMOVE = {.handlers = HANDLERS};
