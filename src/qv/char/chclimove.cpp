#include "qv/char/chclimove.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "qv/char/chclistate.h"
#include "qv/state/msg/chclimove.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

constexpr u32 MOST_LEGS = 64;
constexpr u32 FACING_DELAY_MS = 250;
constexpr f32 FULL_TURN_RATE = 2.0943952f;  // radians a second
constexpr u32 AHEAD = 1;                    // a code of moves: he looks where he goes

constexpr MapPos NOT_REPORTED = {std::numeric_limits<f32>::infinity(), 0};

struct FacingTimer final : AgentTimer {
    void Fire() override;
};
struct MoveState {
    static constexpr Topic TOPIC = TOPIC_CHCLIMOVE;

    MapPos legs[MOST_LEGS];  // of the way that he is going by himself
    u32 legCount = 0;
    u32 leg = 0;
    f32 speed = 1;
    u32 code = 1;
    u32 serial = 0;                // of the present move: older ones that end mean nothing
    std::optional<Coord2f> ahead;  // while he is led in a direction: a wall may let him slide aside
    bool isOrdered = false;        // an order leads him, not the player's keys
    bool hasAsked = false;         // for a skill, and has not walked by himself since: that ends it
    u32 asked = 0;                 // when; 0: the server has answered, or he has touched a key since

    bool isLocked = false;
    MapPos reported = NOT_REPORTED;  // where he stood when the server heard of it last
    f32 turnAngle = 0;               // these two were told last
    f32 turnRate = 0;                // 0: since then he has walked, or was turned to somebody
    FacingTimer facingTimer;
};
static MoveState & State() { return TopicState<MoveState>(); }

static u32 GetWalker() {  // 0: there is nobody who could go
    const u32 agent = CharCliAgentGetControlled();
    return AgentValidate(agent) && !CharCliAgentIsDead(agent) ? agent : 0;
}
static bool IsMoving(u32 agent) {
    const Coord2f velocity = AgentGetVelocity(agent);
    return velocity.x != 0 || velocity.y != 0;
}

static u32 CodeOf(i32 forward, i32 strafe) {
    static constexpr u32 CODES[3][3] = {{5, 4, 6}, {7, 1, 8}, {2, 1, 3}};
    return CODES[std::clamp(forward, -1, 1) + 1][std::clamp(strafe, -1, 1) + 1];
}
static f32 SpeedOf(u32 code) {
    constexpr f32 BACKWARD = 0.66f, SIDEWAYS = 0.75f;
    return code >= 7 ? SIDEWAYS : code >= 4 ? BACKWARD : 1;
}

// --- leg by leg ---------------------------------------------------------------------------------------

static void BeginLeg(u32 agent) {
    MoveState & state = State();
    AgentMoveToPoint(agent, state.legs[state.leg], state.speed, state.code, ++state.serial);
}

static void TellFacingSoon() {
    FacingTimer * timer = &State().facingTimer;
    if (!timer->IsLinked()) AgentTimerSet(timer, AgentGetTime() + FACING_DELAY_MS);
}

static void LookAhead(u32 agent) {  // once he stands
    const auto ahead = std::exchange(State().ahead, {});
    if (!ahead) return;
    AgentSetFacing(agent, *ahead, AHEAD);
    TellFacingSoon();
}

static void Stop(u32 agent) {
    State().legCount = 0;
    AgentStop(agent, ++State().serial);
    LookAhead(agent);
    if (!MapIsInPathArea(AgentGetPoint(agent)))
        AgentTrackRelease(agent);  // the prediction has led him out of the world
}

static void Follow(u32 agent, f32 speed, u32 code) {  // the legs that were found
    MoveState & state = State();
    state.turnRate = 0;  // the servers turn him where he steps, also when he cannot
    if (!state.legCount) return Stop(agent);
    state.leg = 0;
    state.speed = speed;
    state.code = code;
    BeginLeg(agent);
}

void CharMoveOnNotice(u32 code, u32 value) {
    MoveState & state = State();
    if ((code != NOTIFY_MOVE_ARRIVED && code != NOTIFY_MOVE_STOPPED) || value != state.serial) return;
    if (code == NOTIFY_MOVE_ARRIVED && ++state.leg < state.legCount)
        return BeginLeg(CharCliAgentGetControlled());
    state.legCount = 0;
    LookAhead(CharCliAgentGetControlled());
}

void CharMoveYield() {
    const u32 agent = CharCliAgentGetControlled();
    State().legCount = 0;
    State().isOrdered = true;
    ++State().serial;
    if (AgentValidate(agent)) AgentTrackRelease(agent);
    FrameBroadcast(MoveInputSuspended{});  // the view stays where he led him, also along a wall
    State().ahead.reset();
}

void CharMoveOnAsk() {
    State().hasAsked = true;
    State().asked = AgentGetTime();
}
void CharMoveOnAnswer(bool isPending) {
    State().asked = 0;
    if (isPending && State().hasAsked) CharMoveYield();
}

void CharMoveOnControl(const CharControlMsg & message) {
    const u32 agent = CharCliAgentGetControlled();
    State().isLocked = message.isLocked;
    if (!message.isLocked || !AgentValidate(agent)) return;
    Stop(agent);
    FrameBroadcast(MoveInputSuspended{});
}

// --- walking ------------------------------------------------------------------------------------------

void CharCliMoveDirection(const Coord2f & direction, f32 length, i32 forward, i32 strafe, bool sends) {
    constexpr u32 MOST_POINTS = 9;
    const u32 agent = GetWalker(), code = CodeOf(forward, strafe);
    const Coord2f way = {direction.x * length, direction.y * length};
    if (!agent || !VERIFY(TopicIsValidPoint(way))) return;
    MoveState & state = State();
    const MapPos from = AgentGetPoint(agent);
    if (!state.isLocked) state.ahead = code == AHEAD ? direction : CharCliGetControlledFacing();
    state.legCount = 0;
    if (!state.isLocked) MapQueryPathDir(from, way, false, MOST_POINTS, &state.legCount, state.legs);
    Follow(agent, SpeedOf(code), code);
    if (!sends) return;
    state.hasAsked = false;
    state.reported = NOT_REPORTED;
    TopicSend(
        CharMoveDirection{.position = {from.x, from.y}, .plane = from.plane, .direction = way, .code = code});
}

static bool IsInside(const MapPoint & point) {
    const Rect2f map = MapGetRect();
    return point.x >= map.x0 && point.x <= map.x1 && point.y >= map.y0 && point.y <= map.y1;
}

void CharCliGoToPoint(const MapPoint & point) {
    constexpr f32 FARTHEST = 60000;
    const u32 agent = GetWalker();
    if (!agent || !IsInside(point)) return;
    MoveState & state = State();
    state.ahead.reset();
    state.isOrdered = true;
    state.legCount = 0;
    if (!state.isLocked)
        MapQueryPath(AgentGetPoint(agent), {point.x, point.y, point.plane}, FARTHEST, MOST_LEGS,
                     &state.legCount, state.legs);
    Follow(agent, 1, AHEAD);
    state.hasAsked = false;
    state.reported = NOT_REPORTED;
    TopicSend(CharMoveTo{.position = {point.x, point.y}, .plane = point.plane});
}

void CharCliMoveToPoint(const MapPoint & point) {
    if (GetWalker() && IsInside(point))
        TopicSend(CharTeleport{.position = {point.x, point.y}, .plane = point.plane});
}

void CharCliReportPosition() {
    const u32 agent = GetWalker();
    if (!agent) return;
    MoveState & state = State();
    const MapPos at = AgentGetPoint(agent), previous = state.reported;
    if (std::fabs(at.x - previous.x) < 1 && std::fabs(at.y - previous.y) < 1 && at.plane == previous.plane)
        return;
    state.reported = at;
    state.legCount = 0;
    AgentStop(agent, ++state.serial);
    LookAhead(agent);
    TopicSend(CharReportPosition{.position = {at.x, at.y}, .plane = at.plane});
}

// --- turning ------------------------------------------------------------------------------------------

static void TellTurn(f32 angle, f32 rate) {
    MoveState & state = State();
    if (angle == state.turnAngle && rate == state.turnRate) return;
    state.turnAngle = angle;
    state.turnRate = rate;
    TopicSend(CharTurn{.angle = angle, .rate = rate});
}
static bool IsTurning() { return State().turnRate > 0 && std::isinf(State().turnAngle); }  // without end
static f32 FacingAngle(u32 agent) {
    const Coord2f facing = AgentGetFacing(agent);
    return std::atan2(facing.y, facing.x);
}

void CharCliSetRotation(f32 rotation) {
    const u32 agent = rotation != 0 ? GetWalker() : CharCliAgentGetControlled();
    if (!AgentValidate(agent) || !VERIFY(std::fabs(rotation) <= 1)) return;
    const f32 rate = std::fabs(rotation),
              endless = std::copysign(std::numeric_limits<f32>::infinity(), rotation);
    if (rate > 0)
        AgentRotate(agent, endless, rate * FULL_TURN_RATE, 0);
    else
        AgentStopRotation(agent, 0);
    if (!IsMoving(agent))
        TellTurn(rate > 0 ? endless : FacingAngle(agent), rate > 0 ? rate : 1);
    else if (!(rate > 0))
        State().turnRate = 0;  // the way that he is led has ended it
}

void FacingTimer::Fire() {
    const u32 agent = GetWalker();
    if (agent && !IsMoving(agent) && !IsTurning())  // who goes faces his way
        TellTurn(FacingAngle(agent), 1);
}

void CharCliSetFacing(const Coord2f & facing) {
    const u32 agent = GetWalker();
    const f32 length = std::hypot(facing.x, facing.y);
    if (!agent || State().isLocked || IsTurning() || !(length > 0)) return;
    const Coord2f ahead = {facing.x / length, facing.y / length};
    if (State().ahead) State().ahead = ahead;
    if (!IsMoving(agent)) AgentSetFacing(agent, ahead, AHEAD);
    TellFacingSoon();
}

void CharMoveLookAt(u32 agent) {
    if (IsTurning()) return;
    State().turnRate = 0;  // the server turns him there, whatever it was told last
    AgentLookAt(CharCliAgentGetControlled(), agent);
}

// Through his own eyes he looks where the camera does.
void CharCliSetCameraHidden(bool isHidden) {
    if (isHidden && GetWalker()) TellFacingSoon();
}

// --- what is known ------------------------------------------------------------------------------------

Coord2f CharCliGetControlledFacing() {
    const u32 agent = CharCliAgentGetControlled();
    if (!AgentValidate(agent)) return {};
    return State().ahead.value_or(AgentGetFacing(agent));
}
bool CharCliControlledIsLocked() { return CharCliAgentGetControlled() && State().isLocked; }
bool CharCliIsAutoMoving() {
    const u32 agent = CharCliAgentGetControlled();
    return AgentValidate(agent) && IsMoving(agent) && !State().ahead;
}
bool CharCliAcceptsMoveInput() { return !State().isOrdered && !State().isLocked; }
void CharCliResumeMoveInput() {
    State().isOrdered = false;
    State().asked = 0;
}
bool CharCliIsSkillPending() {
    constexpr u32 LONGEST_MS = 1000;
    return State().asked && AgentGetTime() - State().asked < LONGEST_MS;
}

static constexpr MsgDef SENT[] = {MsgSent<CharMoveDirection>(), MsgSent<CharMoveTo>(), MsgSent<CharTurn>(),
                                  MsgSent<CharReportPosition>(), MsgSent<CharTeleport>()};
const TopicMessages CHCLIMOVE_MESSAGES = {SENT, {}};
