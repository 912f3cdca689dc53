#include "qv/char/chclimove.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "qv/char/chclistate.h"
#include "qv/state/msg/chclimove.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

constexpr u32 MAX_WAYPOINTS = 64;
constexpr u32 FACING_DELAY_MS = 250;
constexpr f32 MAX_TURN_RATE = 2.0943952f;  // radians per second
constexpr f32 FULL_SPEED = 1, FULL_TURN_RATE = 1;

constexpr MapPos NOT_REPORTED = {std::numeric_limits<f32>::infinity(), 0};

struct FacingTimer final : AgentTimer {
    void Fire() override;
};
struct MoveState {
    static constexpr Topic TOPIC = TOPIC_CHCLIMOVE;

    MapPos waypoints[MAX_WAYPOINTS];  // the current path
    u32 waypointCount = 0;
    u32 waypointIndex = 0;
    f32 speed = FULL_SPEED;
    u32 moveCode = AGENT_FACING_AHEAD;
    u32 moveSerial = 0;  // of the current movement; notifications with older serials are ignored
    // Set while the player's input moves the character. Along a wall, the movement itself may have another direction.
    std::optional<Coord2f> inputFacing;
    bool isInputSuspended = false;   // by an order, not by the player's keys
    bool hasRequestedSkill = false;  // and the player has not moved since
    u32 skillRequestMs = 0;          // 0: answered, or a key was touched since

    bool isLocked = false;
    MapPos reportedPosition = NOT_REPORTED;  // the last position that the server knows
    f32 turnAngle = 0;                       // the last turn that was sent
    f32 turnRate = 0;                        // 0: the character has moved since, or was turned to a target
    FacingTimer facingTimer;
};
static MoveState & State() { return TopicState<MoveState>(); }

static u32 GetMovableAgent() {  // 0: no character that can move
    const u32 agent = CharCliAgentGetControlled();
    return AgentValidate(agent) && !CharCliAgentIsDead(agent) ? agent : 0;
}
static bool IsMoving(u32 agent) {
    const Coord2f velocity = AgentGetVelocity(agent);
    return velocity.x != 0 || velocity.y != 0;
}

// The character keeps its direction of view when it moves sideways or backwards.
static u32 GetMoveCode(i32 forward, i32 strafe) {
    // Rows: backwards, sideways or not at all, forwards.
    static constexpr u32 FACINGS[3][3] = {
        {AGENT_FACING_BACK_RIGHT, AGENT_FACING_BACK, AGENT_FACING_BACK_LEFT},
        {AGENT_FACING_RIGHT, AGENT_FACING_AHEAD, AGENT_FACING_LEFT},
        {AGENT_FACING_HALF_RIGHT, AGENT_FACING_AHEAD, AGENT_FACING_HALF_LEFT}};
    return FACINGS[std::clamp(forward, -1, 1) + 1][std::clamp(strafe, -1, 1) + 1];
}
static f32 GetSpeedFactor(u32 moveCode) {
    constexpr f32 BACKWARD = 0.66f, SIDEWAYS = 0.75f;
    return moveCode >= AGENT_FACING_RIGHT ? SIDEWAYS : moveCode >= AGENT_FACING_BACK ? BACKWARD : FULL_SPEED;
}

// --- waypoints ----------------------------------------------------------------------------------------

static void MoveToWaypoint(u32 agent) {
    MoveState & state = State();
    AgentMoveToPoint(agent, state.waypoints[state.waypointIndex], state.speed, state.moveCode,
                     ++state.moveSerial);
}

static void SendFacingLater() {
    FacingTimer * timer = &State().facingTimer;
    if (!timer->IsLinked()) AgentTimerSet(timer, AgentGetTime() + FACING_DELAY_MS);
}

static void ApplyFacing(u32 agent) {
    const auto inputFacing = std::exchange(State().inputFacing, {});
    if (!inputFacing) return;
    AgentSetFacing(agent, *inputFacing, AGENT_FACING_AHEAD);
    SendFacingLater();
}

static void StopMoving(u32 agent) {
    State().waypointCount = 0;
    AgentStop(agent, ++State().moveSerial);
    ApplyFacing(agent);
    // The prediction has left the walkable area: return to the server's position.
    if (!MapIsInPathArea(AgentGetPoint(agent))) AgentTrackRelease(agent);
}

static void FollowWaypoints(u32 agent, f32 speed, u32 moveCode) {
    MoveState & state = State();
    state.turnRate = 0;  // the server turns the character with each movement, even if it cannot move.
    if (!state.waypointCount) return StopMoving(agent);
    state.waypointIndex = 0;
    state.speed = speed;
    state.moveCode = moveCode;
    MoveToWaypoint(agent);
}

void CharMoveOnAgentNotice(u32 notifyCode, u32 moveSerial) {
    MoveState & state = State();
    if ((notifyCode != NOTIFY_MOVE_ARRIVED && notifyCode != NOTIFY_MOVE_STOPPED) ||
        moveSerial != state.moveSerial)
        return;
    if (notifyCode == NOTIFY_MOVE_ARRIVED && ++state.waypointIndex < state.waypointCount)
        return MoveToWaypoint(CharCliAgentGetControlled());
    state.waypointCount = 0;
    ApplyFacing(CharCliAgentGetControlled());
}

void CharMoveYieldToServer() {
    const u32 agent = CharCliAgentGetControlled();
    State().waypointCount = 0;
    State().isInputSuspended = true;
    ++State().moveSerial;
    if (AgentValidate(agent)) AgentTrackRelease(agent);
    // Before inputFacing is reset: the view keeps the character's direction, also along a wall.
    FrameBroadcast(MoveInputSuspended{});
    State().inputFacing.reset();
}

void CharMoveOnSkillRequest() {
    State().hasRequestedSkill = true;
    State().skillRequestMs = AgentGetTime();
}
void CharMoveOnSkillAnswer(bool isPending) {
    State().skillRequestMs = 0;
    if (isPending && State().hasRequestedSkill) CharMoveYieldToServer();
}

void CharMoveOnControl(const CharControlMsg & message) {
    const u32 agent = CharCliAgentGetControlled();
    State().isLocked = message.isLocked;
    if (!message.isLocked || !AgentValidate(agent)) return;
    StopMoving(agent);
    FrameBroadcast(MoveInputSuspended{});
}

// --- moving -------------------------------------------------------------------------------------------

void CharCliMoveDirection(const Coord2f & direction, f32 length, i32 forward, i32 strafe,
                          bool sendsToServer) {
    constexpr u32 MAX_POINTS = 9;
    const u32 agent = GetMovableAgent(), moveCode = GetMoveCode(forward, strafe);
    const Coord2f movement = {direction.x * length, direction.y * length};
    if (!agent || !VERIFY(TopicIsValidPoint(movement))) return;
    MoveState & state = State();
    const MapPos position = AgentGetPoint(agent);
    if (!state.isLocked)
        state.inputFacing = moveCode == AGENT_FACING_AHEAD ? direction : CharCliGetControlledFacing();
    state.waypointCount = 0;
    if (!state.isLocked)
        MapQueryPathDir(position, movement, MAP_SLIDE_ALONG_WALLS, MAX_POINTS, &state.waypointCount,
                        state.waypoints);
    FollowWaypoints(agent, GetSpeedFactor(moveCode), moveCode);
    if (!sendsToServer) return;
    state.hasRequestedSkill = false;
    state.reportedPosition = NOT_REPORTED;
    TopicSend(CharMoveDirection{.position = {position.x, position.y},
                                .plane = position.plane,
                                .direction = movement,
                                .moveCode = moveCode});
}

static bool IsOnMap(const MapPoint & point) {
    const Rect2f map = MapGetRect();
    return point.x >= map.x0 && point.x <= map.x1 && point.y >= map.y0 && point.y <= map.y1;
}

void CharCliGoToPoint(const MapPoint & point) {
    constexpr f32 MAX_PATH_LENGTH = 60000;
    const u32 agent = GetMovableAgent();
    if (!agent || !IsOnMap(point)) return;
    MoveState & state = State();
    state.inputFacing.reset();
    state.isInputSuspended = true;
    state.waypointCount = 0;
    if (!state.isLocked)
        MapQueryPath(AgentGetPoint(agent), {point.x, point.y, point.plane}, MAX_PATH_LENGTH, MAX_WAYPOINTS,
                     &state.waypointCount, state.waypoints);
    FollowWaypoints(agent, FULL_SPEED, AGENT_FACING_AHEAD);
    state.hasRequestedSkill = false;
    state.reportedPosition = NOT_REPORTED;
    TopicSend(CharMoveTo{.position = {point.x, point.y}, .plane = point.plane});
}

void CharCliMoveToPoint(const MapPoint & point) {
    if (GetMovableAgent() && IsOnMap(point))
        TopicSend(CharTeleport{.position = {point.x, point.y}, .plane = point.plane});
}

void CharCliReportPosition() {
    const u32 agent = GetMovableAgent();
    if (!agent) return;
    MoveState & state = State();
    const MapPos position = AgentGetPoint(agent), lastPosition = state.reportedPosition;
    if (std::fabs(position.x - lastPosition.x) < 1 && std::fabs(position.y - lastPosition.y) < 1 &&
        position.plane == lastPosition.plane)
        return;
    state.reportedPosition = position;
    state.waypointCount = 0;
    AgentStop(agent, ++state.moveSerial);
    ApplyFacing(agent);
    TopicSend(CharReportPosition{.position = {position.x, position.y}, .plane = position.plane});
}

// --- turning ------------------------------------------------------------------------------------------

static void SendTurn(f32 angle, f32 rate) {
    MoveState & state = State();
    if (angle == state.turnAngle && rate == state.turnRate) return;
    state.turnAngle = angle;
    state.turnRate = rate;
    TopicSend(CharTurn{.angle = angle, .rate = rate});
}
static bool IsRotating() { return State().turnRate > 0 && std::isinf(State().turnAngle); }
static f32 GetFacingAngle(u32 agent) {
    const Coord2f facing = AgentGetFacing(agent);
    return std::atan2(facing.y, facing.x);
}

void CharCliSetRotation(f32 rotation) {
    const u32 agent = rotation != 0 ? GetMovableAgent() : CharCliAgentGetControlled();
    if (!AgentValidate(agent) || !VERIFY(std::fabs(rotation) <= 1)) return;
    const f32 rate = std::fabs(rotation),
              endlessAngle = std::copysign(std::numeric_limits<f32>::infinity(), rotation);
    constexpr u32 NO_NOTIFY_PARAM = 0;
    if (rate > 0)
        AgentRotate(agent, endlessAngle, rate * MAX_TURN_RATE, NO_NOTIFY_PARAM);
    else
        AgentStopRotation(agent, NO_NOTIFY_PARAM);
    if (!IsMoving(agent))
        SendTurn(rate > 0 ? endlessAngle : GetFacingAngle(agent), rate > 0 ? rate : FULL_TURN_RATE);
    else if (!(rate > 0))
        State().turnRate = 0;  // the movement has already ended the rotation
}

void FacingTimer::Fire() {
    const u32 agent = GetMovableAgent();
    if (agent && !IsMoving(agent) && !IsRotating())  // moving characters face their direction
        SendTurn(GetFacingAngle(agent), FULL_TURN_RATE);
}

void CharCliSetFacing(const Coord2f & facing) {
    const u32 agent = GetMovableAgent();
    const f32 length = std::hypot(facing.x, facing.y);
    if (!agent || State().isLocked || IsRotating() || !(length > 0)) return;
    const Coord2f direction = {facing.x / length, facing.y / length};
    if (State().inputFacing) State().inputFacing = direction;
    if (!IsMoving(agent)) AgentSetFacing(agent, direction, AGENT_FACING_AHEAD);
    SendFacingLater();
}

void CharMoveLookAt(u32 agent) {
    if (IsRotating()) return;
    State().turnRate = 0;  // the server turns the character, too, whatever direction was sent last.
    AgentLookAt(CharCliAgentGetControlled(), agent);
}

// In first-person view, the character faces where the camera looks.
void CharCliSetCameraHidden(bool isHidden) {
    if (isHidden && GetMovableAgent()) SendFacingLater();
}

// --- queries ------------------------------------------------------------------------------------------

Coord2f CharCliGetControlledFacing() {
    const u32 agent = CharCliAgentGetControlled();
    if (!AgentValidate(agent)) return {};
    return State().inputFacing.value_or(AgentGetFacing(agent));
}
bool CharCliControlledIsLocked() { return CharCliAgentGetControlled() && State().isLocked; }
bool CharCliIsAutoMoving() {
    const u32 agent = CharCliAgentGetControlled();
    return AgentValidate(agent) && IsMoving(agent) && !State().inputFacing;
}
bool CharCliAcceptsMoveInput() { return !State().isInputSuspended && !State().isLocked; }
void CharCliResumeMoveInput() {
    State().isInputSuspended = false;
    State().skillRequestMs = 0;
}
bool CharCliIsSkillPending() {
    constexpr u32 TIMEOUT_MS = 1000;
    return State().skillRequestMs && AgentGetTime() - State().skillRequestMs < TIMEOUT_MS;
}

static constexpr MsgDef SENT[] = {MsgSent<CharMoveDirection>(), MsgSent<CharMoveTo>(), MsgSent<CharTurn>(),
                                  MsgSent<CharReportPosition>(), MsgSent<CharTeleport>()};
const TopicMessages CHCLIMOVE_MESSAGES = {SENT, {}};
