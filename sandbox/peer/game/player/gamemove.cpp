// Movement requests of players.
#include "engine/agent/agrecord.h"
#include "qv/state/msg/chclimove.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/server/peeraccount.h"
#include <cmath>

static constexpr f32 BACKWARD_SPEED = 0.66f, SIDEWAYS_SPEED = 0.75f;
static constexpr f32 FULL_TURN_RATE = 2.0943952f;  // radians per second

// Cancels the current order. Returns null if the character is dead or knocked down.
static GameAgent * PrepareWalk(GamePlayer & player, const Coord2f & point) {
    GameAgent * agent = GameFindPlayerAgent(player);
    if (!agent || agent->IsDead() || !std::isfinite(point.x) || !std::isfinite(point.y)) return nullptr;
    agent->order = {};
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    return agent->IsKnockedDown(agent->lastOrderMs) ? nullptr : agent;
}

// Accepts the client's position, which is ahead of the server's, up to the distance of a short connection problem.
static MapPos ChooseTrustedPosition(GamePlayer & player, const GameAgent & agent,
                                    const MapPos & clientPosition) {
    constexpr f32 MAX_CLIENT_LEAD = 1000;
    const MapPos position = GameGetMapPos(*player.instance, agent);
    return std::hypot(clientPosition.x - position.x, clientPosition.y - position.y) < MAX_CLIENT_LEAD
               ? clientPosition
               : position;
}

static void OnMoveDirection(GamePlayer & player, const CharMoveDirection & request) {
    constexpr f32 FULL_SPEED = 1;
    constexpr u32 FORWARD_CODE = 1, FIRST_BACKWARD_CODE = 4, FIRST_SIDEWAYS_CODE = 7, MOVE_CODE_COUNT = 8;
    const f32 speed = request.moveCode >= FIRST_SIDEWAYS_CODE   ? SIDEWAYS_SPEED
                      : request.moveCode >= FIRST_BACKWARD_CODE ? BACKWARD_SPEED
                                                                : FULL_SPEED;
    MapPos start = {request.position.x, request.position.y, request.plane};
    GameAgent * const agent =
        PrepareWalk(player, {start.x + request.direction.x, start.y + request.direction.y});
    if (agent) start = ChooseTrustedPosition(player, *agent, start);
    if (agent)  // unknown codes count as forward
        GameWalkBy(*player.instance, *agent, start, request.direction, speed,
                   request.moveCode - FORWARD_CODE < MOVE_CODE_COUNT ? request.moveCode : FORWARD_CODE);
}

static void OnMoveTo(GamePlayer & player, const CharMoveTo & request) {
    if (GameAgent * agent = PrepareWalk(player, request.position))
        GameWalkTo(*player.instance, *agent, {request.position.x, request.position.y, request.plane});
}

static void OnReportPosition(GamePlayer & player, const CharReportPosition & request) {
    constexpr f32 FULL_SPEED = 1;
    constexpr u32 KEEP_FACING = 0;  // the server's correction may lead backwards: don't turn around
    // Releasing a key must not cancel an order that was given in the meantime.
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    const bool isCasting =
        playerAgent && playerAgent->cast.skill && !GameIsWalking(*player.instance, *playerAgent);
    if (isCasting || (playerAgent && playerAgent->order.kind)) return;
    if (GameAgent * agent = PrepareWalk(player, request.position))
        GameWalkTo(*player.instance, *agent, {request.position.x, request.position.y, request.plane},
                   FULL_SPEED, KEEP_FACING);
}

static void OnTurn(GamePlayer & player, const CharTurn & request) {
    GameAgent * const agent = GameFindPlayerAgent(player);
    if (!agent || std::isnan(request.angle) || !std::isfinite(request.rate)) return;
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    if (request.rate > 0)
        GameApplyAndBroadcast(*player.instance,
                              AgentRotateMsg{.agent = player.agentId,
                                             .targetAngle = request.angle,
                                             .rotationRate = request.rate * FULL_TURN_RATE});
    else
        GameApplyAndBroadcast(*player.instance, AgentRotationStopMsg{.agent = player.agentId});
}

static void OnTeleport(GamePlayer & player, const CharTeleport & request) {
    const bool canTeleport = player.account && player.account->role == PEER_ROLE_GAME_MASTER;
    GameAgent * agent = canTeleport ? PrepareWalk(player, request.position) : nullptr;
    if (agent)
        GameTeleport(*player.instance, *agent, {request.position.x, request.position.y, request.plane});
}

// Nothing to do: the next clock message comes anyway.
static void OnStalled(GamePlayer &, const AgentClockStalled &) {}
static void OnResumed(GamePlayer &, const AgentClockResumed &) {}

static const GameHandler HANDLERS[] = {GameHandles<OnMoveDirection>(),  GameHandles<OnMoveTo>(),
                                       GameHandles<OnReportPosition>(), GameHandles<OnTurn>(),
                                       GameHandles<OnTeleport>(),       GameHandles<OnStalled>(),
                                       GameHandles<OnResumed>()};
const PeerTopic PEER_CHCLIMOVE = {.handlers = HANDLERS};
