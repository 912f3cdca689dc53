/*
 * Moves agents in straight segments that are computed on demand. The state holds a start point, a
 * start time, a velocity and a facing, and the position at another time is extrapolated from them.
 * A new movement or rotation goes through Rebase, which makes the current state the new start, and
 * ends with Schedule, which links the timer at the nearest event. Fire handles what is due, lets
 * the grid, obstacle and contact checks run, and schedules again. Bound agents repeat the movement
 * of the agent they follow.
 */
#include "engine/agent/agint.h"
#include <cmath>
#include <limits>

static constexpr f32 PI = 3.1415927f, TWO_PI = 6.2831855f;
static constexpr f32 UNDEFINED_COORD = std::numeric_limits<f32>::infinity();

AgentPoint AgentInvalidPoint() { return {UNDEFINED_COORD, UNDEFINED_COORD, 0}; }
bool AgentIsValidPoint(const AgentPoint & point) { return std::isfinite(point.x) && std::isfinite(point.y); }
bool AgentIsSamePoint(const AgentPoint & a, const AgentPoint & b) {
    return a.x == b.x && a.y == b.y && a.plane == b.plane;
}

// Events up to half a wrap of the clock ago are due, as in Schedule. Otherwise the timer would fire endlessly.
static bool IsDue(u32 eventTime, u32 time) { return eventTime && static_cast<i32>(eventTime - time) <= 0; }
// A sum that wraps to exactly 0 would read as no event, so it becomes 1, as for 0xFFFFFFF0 plus
// 0x10.
static u32 AddDelay(u32 time, u32 delay) { return time + delay ? time + delay : 1; }  // 0 means no event

// Rounds down: 250 units at 300 per second take 833 ms. A speed of 0 gives infinity or NaN, which
// both fail the comparison and return AGENT_NEVER. Rotate passes radians instead of units.
static u32 ComputeDurationMs(f32 distance, f32 speed) {
    const f32 ms = std::floor(distance * 1000 / speed);
    return ms < static_cast<f32>(AGENT_NEVER) ? static_cast<u32>(std::max(ms, 0.0f)) : AGENT_NEVER;
}

// Corrects by one turn at most, so the input must lie within three half turns of 0. An angle of 4
// becomes about -2.28.
static f32 WrapAngle(f32 angle) { return angle > PI ? angle - TWO_PI : angle < -PI ? angle + TWO_PI : angle; }

// --- lifetime

CAgent::CAgent(AgentWorldId world_, const AgentAddMsg & msg, const AgentClient & client_)
    : AgentTimer(msg.agent), id(msg.agent), world(world_), def(msg.def), client(client_),
      ownerData(msg.ownerData), m_flags((msg.flags & AGENT_FLAGS) | INTERNAL_FLAG_IN_WORLD),
      m_pointTime(msg.pointTime), m_maxSpeed(msg.maxSpeed), m_moveSpeed(msg.moveSpeed),
      m_point{msg.position.x, msg.position.y, msg.plane}, m_facingDir(msg.direction),
      m_facingMode(msg.facing), m_boundingRadius(msg.boundingRadius), m_teamRadius(msg.teamRadius),
      m_teamToken(msg.teamToken) {
    if (world == WORLD_SYNC)
        for (const f32 radius : client.sightRadii) m_sightRadiusCount += radius > 0;
    m_timeRotationEnd = msg.timeStopRotation;
    if (!msg.timeStopMovement) return;
    m_timeStopMovement = msg.timeStopMovement;
    m_detourCount = msg.detourCount;
    m_velocity = msg.velocity;
    m_targetPoint = {msg.targetPosition.x, msg.targetPosition.y, msg.targetPlane};
    m_segmentPoint = {msg.segmentPosition.x, msg.segmentPosition.y, msg.segmentPlane};
    m_targetAgent = msg.targetAgent;
    // The flag is internal and was masked out of the message's flags, so it is derived: a segment
    // that does not end at the target is part of a detour.
    if (!AgentIsSamePoint(m_targetPoint, m_segmentPoint)) m_flags |= INTERNAL_FLAG_DETOUR;
}

CAgent::~CAgent() {
    // Clears the pointers directly, because BindTo would remove entries from the list during this
    // loop.
    for (CAgent * follower : m_boundAgents) follower->m_bindTarget = nullptr;
    BindTo(nullptr);
}

void CAgent::EnterOrLeaveGrid() {
    const u32 now = Now();
    const AgentPoint point = PointAt(now);
    UpdateGrid(now, point);
    // Makes both events due now, so that Schedule links the timer without delay and Fire repeats
    // the obstacle and contact checks.
    if (IsMoving()) m_timeObstacleEvent = m_timeRadiusEvent = AddDelay(now, 0);
    UpdateNeighbours(now, point);
    Schedule(now);
}

void CAgent::Remove() {
    if (IsDestroying()) return;
    // BindTo takes the follower out of this list, so entry 0 is a different agent each time and
    // the loop ends.
    while (!m_boundAgents.IsEmpty()) {
        m_boundAgents[0]->Stop();
        m_boundAgents[0]->BindTo(nullptr);
    }
    BindTo(nullptr);
    const AgentPoint point = PointAt(Now());
    // Cleared before Place, so that the grid and neighbour updates run for an agent outside the
    // world and Schedule unlinks the timer.
    m_flags &= ~INTERNAL_FLAG_IN_WORLD;
    Place(point);
    // Must come before INTERNAL_FLAG_DESTROYING is set, since Notify drops messages about an agent
    // that is being destroyed.
    if (world == WORLD_SYNC) Notify(NOTIFY_DESTROY, 0);
    m_flags |= INTERNAL_FLAG_DESTROYING;
    Unlink();
}

// Keeps both sides of the link in step, the pointer here and the target's list. Bindings must not
// form a circle, because StartSegment, StopAt and Place call themselves for the followers.
void CAgent::BindTo(CAgent * target) {
    if (m_bindTarget) {
        TArray<CAgent *> & siblings = m_bindTarget->m_boundAgents;
        for (u32 i = 0; i < siblings.Count(); ++i)
            if (siblings[i] == this) {
                siblings.DeleteUnordered(i);
                break;
            }
    }
    m_bindTarget = target;
    if (target) target->m_boundAgents.Add(this);
}

// Posts nothing unless the server's agent, and the source if one is given, exists and is not being
// destroyed. This also applies to calls from the player's world, which is why the lookup uses
// WORLD_SYNC.
void CAgent::Notify(u32 code, u32 param, u32 sourceId) const {
    const CAgent * serverAgent = AgentFind(WORLD_SYNC, id);
    const CAgent * sourceAgent = sourceId ? AgentFind(WORLD_SYNC, sourceId) : nullptr;
    if (!serverAgent || serverAgent->IsDestroying() ||
        (sourceId && (!sourceAgent || sourceAgent->IsDestroying())))
        return;
    AgentGetContext().notifications.Post({.code = code,
                                          .targetAgent = id,
                                          .targetDef = def,
                                          .targetObject = client.object,
                                          .sourceAgent = sourceId,
                                          .sourceDef = sourceAgent ? sourceAgent->def : 0,
                                          .sourceObject = sourceAgent ? sourceAgent->client.object : nullptr,
                                          .param = param},
                                         client.notify);
}

// --- position and direction

u32 CAgent::Now() const { return AgentGetContext().worlds[world].timers.GetTime(); }

AgentPoint CAgent::Extrapolate(u32 time) const {
    // The signed difference survives a wrap of the clock and lets a time before m_pointTime count
    // backwards. Velocity is per second: 300 for 500 ms moves 150 units.
    const f32 elapsedMs = static_cast<f32>(static_cast<i32>(time - m_pointTime));
    return AgentClamp({m_point.x + m_velocity.x * 0.001f * elapsedMs,
                       m_point.y + m_velocity.y * 0.001f * elapsedMs, m_point.plane});
}

AgentPoint CAgent::PointAt(u32 time) const {
    if (!IsMoving()) return m_point;
    // Once the stop time is due, the end point itself is returned. An extrapolated one would run
    // past it, or miss it because the duration was rounded down.
    return IsDue(m_timeStopMovement, time) ? m_segmentPoint : Extrapolate(time);
}

f32 CAgent::AngleAt(u32 time) const {
    const f32 angle = std::atan2(m_facingDir.y, m_facingDir.x);
    if (!m_timeRotationEnd) return angle;
    // Takes the shorter way round: from 3 to -3 the difference of -6 wraps to about 0.28, so the
    // angle increases. The sign of an infinite target gives the direction of an endless rotation.
    const f32 signedRate = WrapAngle(m_targetAngle - angle) >= 0 ? m_rotationRate : -m_rotationRate;
    const f32 rotatedAngle = static_cast<f32>(static_cast<i32>(time - m_pointTime)) * signedRate * 0.001f;
    return WrapAngle(std::fmod(angle + rotatedAngle, TWO_PI));
}

Coord2f CAgent::FacingAt(u32 time) const {
    if (!m_timeRotationEnd || !m_rotationRate) return m_facingDir;
    const f32 angle = AngleAt(IsDue(m_timeRotationEnd, time) ? m_timeRotationEnd : time);
    return {std::cos(angle), std::sin(angle)};
}

// Covers the start of the current movement and not the position now, so it stays the same while
// time passes. m_pointTime is left out.
u32 CAgent::PositionChecksum() const {
    return std::bit_cast<u32>(m_point.x) ^ std::bit_cast<u32>(m_point.y) ^ m_point.plane ^
           std::bit_cast<u32>(m_velocity.x) ^ std::bit_cast<u32>(m_velocity.y);
}

void CAgent::FillAddMsg(AgentAddMsg * msg) const {
    *msg = {.agent = id,
            .ownerData = ownerData,
            .def = def,
            .flags = m_flags & AGENT_FLAGS,
            .position = {m_point.x, m_point.y},
            .plane = m_point.plane,
            .direction = m_facingDir,
            .facing = m_facingMode,
            .maxSpeed = m_maxSpeed,
            .moveSpeed = m_moveSpeed,
            .boundingRadius = m_boundingRadius,
            .teamToken = m_teamToken,
            .teamRadius = m_teamRadius,
            .timeStopMovement = m_timeStopMovement,
            .timeStopRotation = m_timeRotationEnd,
            .pointTime = m_pointTime};
    if (!IsMoving()) return;
    msg->detourCount = m_detourCount;
    msg->velocity = m_velocity;
    msg->targetPosition = {m_targetPoint.x, m_targetPoint.y};
    msg->targetPlane = m_targetPoint.plane;
    msg->targetAgent = m_targetAgent;
    msg->segmentPosition = {m_segmentPoint.x, m_segmentPoint.y};
    msg->segmentPlane = m_segmentPoint.plane;
}

// Call before each change: makes the current position and direction the start of the following movement.
void CAgent::Rebase() {
    const u32 now = Now();
    if (IsMoving()) m_point = Extrapolate(IsDue(m_timeStopMovement, now) ? m_timeStopMovement : now);
    m_facingDir = FacingAt(now);
    // Set last, since the position and the direction above are computed from the old m_pointTime.
    m_pointTime = now;
}

// --- movement

void CAgent::StartSegment(const AgentPoint & point, SegmentKind kind, SegmentFacing facing) {
    Rebase();  // stores the current position and direction
    if (!(m_flags & AGENT_FLAG_PERSISTENT_ROTATION))
        m_rotationRate = m_targetAngle = 0, m_timeRotationEnd = 0;
    m_flags = kind == DETOUR ? m_flags | INTERNAL_FLAG_DETOUR : m_flags & ~INTERNAL_FLAG_DETOUR;
    if (kind == DIRECT) m_detourCount = 0;

    const f32 dx = point.x - m_point.x, dy = point.y - m_point.y, distSq = dx * dx + dy * dy;
    m_segmentPoint = point;
    // At 1 unit or less the agent jumps to the point, which also avoids a division by zero. The
    // stop time 1 ms later lets the arrival still go through Fire.
    if (distSq <= 1) {
        m_point = point;
        m_velocity = {};
        m_timeStopMovement = AddDelay(m_pointTime, 1);
    } else {
        const f32 dist = std::sqrt(distSq), speed = m_moveSpeed * m_maxSpeed;
        // An offset of (3, 4) at speed 300 has length 5, so the velocity is (180, 240) and the
        // duration 16 ms. At speed 0 the agent still counts as moving, with its end AGENT_NEVER
        // ahead.
        m_velocity = {dx / dist * speed, dy / dist * speed};
        m_timeStopMovement = AddDelay(m_pointTime, speed > 0 ? ComputeDurationMs(dist, speed) : AGENT_NEVER);
        if (facing == UPDATE_FACING) SetFacing({dx / dist, dy / dist}, m_facingMode);
    }
    AgentGetContext().tracker.OnMove(*this);
    // Followers head for the same point at their own speed and keep their facing. Their final
    // target is copied too, because EndSegment sends them there after a detour.
    for (CAgent * follower : m_boundAgents) {
        follower->m_targetAgent = m_targetAgent;
        follower->m_targetPoint = m_targetPoint;
        follower->StartSegment(point, kind, KEEP_FACING);
        const AgentPoint followerPoint = follower->m_point;
        follower->UpdateGrid(m_pointTime, followerPoint);
        follower->CheckObstacles(m_pointTime, followerPoint);
        follower->CheckAgents(m_pointTime, followerPoint);
        follower->Schedule(m_pointTime);
    }
}

void CAgent::MoveTo(const AgentPoint & target, u32 targetAgent, u32 currentPlane) {
    if (!IsInWorld()) return;
    if (currentPlane != KEEP_PLANE) m_point.plane = currentPlane;
    m_targetPoint = target;
    m_targetAgent = targetAgent;
    StartSegment(target, DIRECT, UPDATE_FACING);
    const u32 now = m_pointTime;
    const AgentPoint point = m_point;
    UpdateGrid(now, point);
    CheckObstacles(now, point);
    CheckAgents(now, point);
    UpdateNeighbours(now, point);
    Schedule(now);
}

// Ends the movement at `point` but leaves a rotation running. It schedules the followers but not
// this agent, so the caller must do that.
void CAgent::StopAt(const AgentPoint & point) {
    Rebase();  // stores the current position and direction
    m_velocity = {};
    m_point = point;
    m_segmentPoint = m_targetPoint = AgentInvalidPoint();
    m_targetAgent = 0;
    m_timeGridEvent = m_timeObstacleEvent = m_timeRadiusEvent = m_timeStopMovement = 0;
    for (CAgent * follower : m_boundAgents) {
        follower->StopAt(point);
        follower->Schedule(m_pointTime);
    }
    AgentGetContext().tracker.OnMove(*this);
}

void CAgent::Stop() {
    if (!IsInWorld()) return;
    // The exchange hands the parameter over once, so a later notification carries 0 unless a new
    // one was set.
    if (world == WORLD_ASYNC) Notify(NOTIFY_MOVE_STOPPED, std::exchange(moveNotifyParam, 0));
    const u32 now = Now();
    StopAt(PointAt(now));
    UpdateNeighbours(now, m_point);
    Schedule(now);
}

void CAgent::Place(const AgentPoint & point) {
    const u32 now = Now();
    StopAt(point);
    UpdateGrid(now, point);
    CheckAgents(now, point, RECALCULATE, ANY_DIRECTION);
    UpdateNeighbours(now, point, RECALCULATE, ANY_DIRECTION);
    Schedule(now);
    // StopAt has already moved the followers; this also runs the grid and contact checks for them.
    for (CAgent * follower : m_boundAgents) follower->Place(point);
}

// --- speed, direction and rotation

void CAgent::SetMoveSpeed(f32 moveSpeed, u32 facing) {
    m_moveSpeed = moveSpeed;
    m_facingMode = facing;
}

void CAgent::SetMaxSpeed(f32 maxSpeed) {
    Rebase();  // stores the current position and direction
    m_maxSpeed = maxSpeed;
    // Restarts straight towards the final target, which also gives up a detour in progress.
    if (IsMoving()) MoveTo(AgentPoint(m_targetPoint), m_targetAgent);
}

void CAgent::SetFlags(u32 flags) {
    const u32 previous = std::exchange(m_flags, (flags & AGENT_FLAGS) | (m_flags & ~AGENT_FLAGS));
    if ((previous ^ m_flags) & AGENT_FLAG_INVISIBLE) EnterOrLeaveGrid();
}

void CAgent::SetTeamToken(u32 token) {
    m_teamToken = token;
    if (world == WORLD_ASYNC) Notify(NOTIFY_TEAM_CHANGED, token);
}

void CAgent::SetFacing(const Coord2f & direction, u32 mode) {
    if (m_timeRotationEnd) Rebase();  // the rotation continues from the new direction
    switch (mode) {
    case AGENT_FACING_AHEAD: m_facingDir = direction; break;
    case AGENT_FACING_HALF_RIGHT:
        // Adds the vector to the right, (y, -x), to twice the direction: (1, 0) becomes (2, -1),
        // about 27 degrees to the right. The sum is longer than 1, so it is normalized.
        m_facingDir = MathNormalizeCopy2({2 * direction.x + direction.y, 2 * direction.y - direction.x});
        break;
    case AGENT_FACING_HALF_LEFT:
        m_facingDir = MathNormalizeCopy2({2 * direction.x - direction.y, 2 * direction.y + direction.x});
        break;
    case AGENT_FACING_BACK: m_facingDir = {-direction.x, -direction.y}; break;
    case AGENT_FACING_BACK_RIGHT:
        m_facingDir = MathNormalizeCopy2({direction.y - direction.x, -direction.y - direction.x});
        break;
    case AGENT_FACING_BACK_LEFT:
        m_facingDir = MathNormalizeCopy2({-direction.x - direction.y, direction.x - direction.y});
        break;
    case AGENT_FACING_RIGHT: m_facingDir = {direction.y, -direction.x}; break;
    case AGENT_FACING_LEFT: m_facingDir = {-direction.y, direction.x}; break;
    default: break;  // keeps the direction
    }
}

void CAgent::Rotate(f32 targetAngle, f32 rate) {
    if (!IsInWorld() || (IsMoving() && !(m_flags & AGENT_FLAG_PERSISTENT_ROTATION))) return;
    Rebase();  // stores the current position and direction
    m_targetAngle = targetAngle;
    m_rotationRate = rate;
    // The angle of the shorter way round: from 3 to -3 radians it is about 0.283, which takes 283
    // ms at a rate of 1.
    const f32 angle = std::fabs(WrapAngle(targetAngle - std::atan2(m_facingDir.y, m_facingDir.x)));
    m_timeRotationEnd =
        AddDelay(m_pointTime, std::isfinite(targetAngle) ? ComputeDurationMs(angle, rate) : AGENT_NEVER);
    Schedule(m_pointTime);
}

void CAgent::StopRotation() {
    if (!IsInWorld()) return;
    if (world == WORLD_ASYNC) Notify(NOTIFY_ROTATE_STOPPED, std::exchange(rotateNotifyParam, 0));
    // Comes before the rate is cleared, since the direction reached so far depends on it. The
    // timer stays linked; if nothing is due when it fires, Fire just schedules again.
    Rebase();  // stores the current position and direction
    m_rotationRate = m_targetAngle = 0;
    m_timeRotationEnd = 0;
}

// --- events

void CAgent::Schedule(u32 time) {
    // Finds the shortest delay, where an overdue event counts as 0 ms. At time 1000, events at
    // 1100 and 1250 give 100. With no event the delay stays AGENT_NEVER and the timer is unlinked.
    u32 delayMs = AGENT_NEVER;
    for (const u32 eventTime :
         {m_timeStopMovement, m_timeRotationEnd, m_timeGridEvent, m_timeObstacleEvent, m_timeRadiusEvent})
        if (eventTime)
            delayMs = std::min(delayMs, static_cast<u32>(std::max(static_cast<i32>(eventTime - time), 0)));
    if (!IsInWorld() || delayMs == AGENT_NEVER)
        Unlink();
    else
        AgentGetContext().worlds[world].timers.Link(this, time + delayMs);
}

void CAgent::EndSegment(u32, AgentPoint * point) {
    if (m_flags & INTERNAL_FLAG_DETOUR) {
        // The end of a detour is not an arrival, so the agent goes on without a notification.
        StartSegment(AgentPoint(m_targetPoint), DIRECT, KEEP_FACING);
    } else {
        // Needs a copy, because StopAt makes m_targetPoint undefined before it passes the point on
        // to the followers.
        StopAt(AgentPoint(m_targetPoint));
        if (world == WORLD_ASYNC) Notify(NOTIFY_MOVE_ARRIVED, std::exchange(moveNotifyParam, 0));
    }
    *point = m_point;
}

// An agent that was added while it rotated has no rotation rate: it keeps its direction.
void CAgent::EndRotation(u32 time) {
    // Read before the resets below. A rotation with an infinite target ends at the angle it has
    // reached.
    const f32 angle = std::isfinite(m_targetAngle) ? m_targetAngle : AngleAt(time);
    const f32 rate = m_rotationRate;
    Rebase();  // stores the current position and direction
    m_timeRotationEnd = 0;
    if (rate) m_facingDir = {std::cos(angle), std::sin(angle)};
    m_rotationRate = m_targetAngle = 0;
    if (world == WORLD_ASYNC) Notify(NOTIFY_ROTATE_DONE, std::exchange(rotateNotifyParam, 0));
}

void CAgent::Fire() {
    // The agent's timer is due.
    const u32 now = Now();
    // Read first, because EndSegment clears or replaces the stop time.
    const bool hasArrived = IsDue(m_timeStopMovement, now);
    AgentPoint point = PointAt(now);
    if (hasArrived) EndSegment(now, &point);
    if (IsDue(m_timeRotationEnd, now)) EndRotation(now);

    const bool hasContact = IsDue(m_timeRadiusEvent, now);
    bool hasNewCells = false, hasNewPath = false;
    // What has happened decides how far the checks go: an arrival runs them all, a new cell leads
    // to the obstacle check, and a new path leads to a fresh contact calculation.
    if (hasArrived || IsDue(m_timeGridEvent, now)) hasNewCells = UpdateGrid(now, point);
    if (hasArrived || hasNewCells || IsDue(m_timeObstacleEvent, now)) hasNewPath = CheckObstacles(now, point);
    if (hasArrived || hasContact || hasNewCells || hasNewPath)
        hasNewPath |=
            CheckAgents(now, point, hasArrived || hasContact || hasNewPath ? RECALCULATE : KEEP_CONTACT_TIME);
    if (hasArrived || hasNewCells || hasNewPath)
        UpdateNeighbours(now, point, hasArrived || hasNewPath ? RECALCULATE : KEEP_CONTACT_TIME);
    // Comes last, because the steps above can change the event times.
    Schedule(now);
}
