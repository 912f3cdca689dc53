#include "engine/agent/agint.h"
#include <cmath>
#include <limits>

static constexpr f32 PI = 3.1415927f, TWO_PI = 6.2831855f;
static constexpr f32 UNDEFINED = std::numeric_limits<f32>::infinity();

AgentPoint AgentNoPoint() { return {UNDEFINED, UNDEFINED, 0}; }
bool AgentIsPoint(const AgentPoint & point) { return std::isfinite(point.x) && std::isfinite(point.y); }
bool AgentIsSamePoint(const AgentPoint & a, const AgentPoint & b) {
    return a.x == b.x && a.y == b.y && a.plane == b.plane;
}

// Events up to half a wrap of the clock ago are due, as in Schedule. Otherwise the timer would fire endlessly.
static bool IsDue(u32 event, u32 time) { return event && static_cast<i32>(event - time) <= 0; }
static u32 AddDelay(u32 time, u32 delay) { return time + delay ? time + delay : 1; }  // 0 means no event

static u32 ComputeDurationMs(f32 distance, f32 speed) {
    const f32 ms = std::floor(distance * 1000 / speed);
    return ms < static_cast<f32>(AGENT_NEVER) ? static_cast<u32>(std::max(ms, 0.0f)) : AGENT_NEVER;
}

static f32 WrapAngle(f32 angle) { return angle > PI ? angle - TWO_PI : angle < -PI ? angle + TWO_PI : angle; }

// --- lifetime

CAgent::CAgent(AgentWorldId world_, const AgentAddMsg & add, const AgentClient & client_)
    : AgentTimer(add.agent), id(add.agent), world(world_), def(add.def), client(client_),
      ownerData(add.ownerData), m_flags((add.flags & AGENT_FLAGS) | INTERNAL_FLAG_IN_WORLD),
      m_pointTime(add.pointTime), m_maxSpeed(add.maxSpeed), m_moveSpeed(add.moveSpeed),
      m_point{add.position.x, add.position.y, add.plane}, m_facingDir(add.direction),
      m_facingMode(add.facing), m_boundingRadius(add.boundingRadius), m_teamRadius(add.teamRadius),
      m_teamToken(add.teamToken) {
    if (world == WORLD_SYNC)
        for (const f32 radius : client.sightRadii) m_sightRadiusCount += radius > 0;
    m_timeRotationEnd = add.timeStopRotation;
    if (!add.timeStopMovement) return;
    m_timeStopMovement = add.timeStopMovement;
    m_detourCount = add.detourCount;
    m_velocity = add.velocity;
    m_targetPoint = {add.targetPosition.x, add.targetPosition.y, add.targetPlane};
    m_segmentPoint = {add.segmentPosition.x, add.segmentPosition.y, add.segmentPlane};
    m_targetAgent = add.targetAgent;
    if (!AgentIsSamePoint(m_targetPoint, m_segmentPoint)) m_flags |= INTERNAL_FLAG_DETOUR;
}

CAgent::~CAgent() {
    for (CAgent * bound : m_boundAgents) bound->m_bindTarget = nullptr;
    BindTo(nullptr);
}

void CAgent::EnterOrLeaveGrid() {
    const u32 now = Now();
    const AgentPoint point = PointAt(now);
    UpdateGrid(now, point);
    if (IsMoving()) m_timeObstacleEvent = m_timeRadiusEvent = AddDelay(now, 0);
    UpdateNeighbours(now, point, true);
    Schedule(now);
}

void CAgent::Remove() {
    if (IsDestroying()) return;
    while (!m_boundAgents.IsEmpty()) {
        m_boundAgents[0]->Stop();
        m_boundAgents[0]->BindTo(nullptr);
    }
    BindTo(nullptr);
    const AgentPoint point = PointAt(Now());
    m_flags &= ~INTERNAL_FLAG_IN_WORLD;
    Place(point);
    if (world == WORLD_SYNC) Notify(NOTIFY_DESTROY, 0);
    m_flags |= INTERNAL_FLAG_DESTROYING;
    Unlink();
}

void CAgent::BindTo(CAgent * target) {
    if (m_bindTarget) {
        TArray<CAgent *> & others = m_bindTarget->m_boundAgents;
        for (u32 i = 0; i < others.Count(); ++i)
            if (others[i] == this) {
                others.DeleteUnordered(i);
                break;
            }
    }
    m_bindTarget = target;
    if (target) target->m_boundAgents.Add(this);
}

void CAgent::Notify(u32 code, u32 param, u32 source) const {
    const CAgent * twin = AgentFind(WORLD_SYNC, id);
    const CAgent * sourceAgent = source ? AgentFind(WORLD_SYNC, source) : nullptr;
    if (!twin || twin->IsDestroying() || (source && (!sourceAgent || sourceAgent->IsDestroying()))) return;
    AgentGetContext().notifications.Post({code, id, def, client.object, source,
                                          sourceAgent ? sourceAgent->def : 0,
                                          sourceAgent ? sourceAgent->client.object : nullptr, param},
                                         client.notify);
}

// --- position and direction

u32 CAgent::Now() const { return AgentGetContext().worlds[world].timers.GetTime(); }

AgentPoint CAgent::Extrapolate(u32 time) const {
    const f32 dt = static_cast<f32>(static_cast<i32>(time - m_pointTime));
    return AgentClamp(
        {m_point.x + m_velocity.x * 0.001f * dt, m_point.y + m_velocity.y * 0.001f * dt, m_point.plane});
}

AgentPoint CAgent::PointAt(u32 time) const {
    if (!IsMoving()) return m_point;
    return IsDue(m_timeStopMovement, time) ? m_segmentPoint : Extrapolate(time);
}

f32 CAgent::AngleAt(u32 time) const {
    const f32 angle = std::atan2(m_facingDir.y, m_facingDir.x);
    if (!m_timeRotationEnd) return angle;
    const f32 rate = WrapAngle(m_targetAngle - angle) >= 0 ? m_rotationRate : -m_rotationRate;
    const f32 rotated = static_cast<f32>(static_cast<i32>(time - m_pointTime)) * rate * 0.001f;
    return WrapAngle(std::fmod(angle + rotated, TWO_PI));
}

Coord2f CAgent::FacingAt(u32 time) const {
    if (!m_timeRotationEnd || !m_rotationRate) return m_facingDir;
    const f32 angle = AngleAt(IsDue(m_timeRotationEnd, time) ? m_timeRotationEnd : time);
    return {std::cos(angle), std::sin(angle)};
}

u32 CAgent::PositionChecksum() const {
    return std::bit_cast<u32>(m_point.x) ^ std::bit_cast<u32>(m_point.y) ^ m_point.plane ^
           std::bit_cast<u32>(m_velocity.x) ^ std::bit_cast<u32>(m_velocity.y);
}

void CAgent::Describe(AgentAddMsg * add) const {
    *add = {.agent = id,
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
    add->detourCount = m_detourCount;
    add->velocity = m_velocity;
    add->targetPosition = {m_targetPoint.x, m_targetPoint.y};
    add->targetPlane = m_targetPoint.plane;
    add->targetAgent = m_targetAgent;
    add->segmentPosition = {m_segmentPoint.x, m_segmentPoint.y};
    add->segmentPlane = m_segmentPoint.plane;
}

// Call before each change: makes the current position and direction the start of the following movement.
void CAgent::Rebase() {
    const u32 now = Now();
    if (IsMoving()) m_point = Extrapolate(IsDue(m_timeStopMovement, now) ? m_timeStopMovement : now);
    m_facingDir = FacingAt(now);
    m_pointTime = now;
}

// --- movement

void CAgent::StartSegment(const AgentPoint & point, bool isDetour, bool appliesFacing) {
    Rebase();
    if (!(m_flags & AGENT_FLAG_PERSISTENT_ROTATION))
        m_rotationRate = m_targetAngle = 0, m_timeRotationEnd = 0;
    m_flags = isDetour ? m_flags | INTERNAL_FLAG_DETOUR : m_flags & ~INTERNAL_FLAG_DETOUR;
    if (!isDetour) m_detourCount = 0;

    const f32 dx = point.x - m_point.x, dy = point.y - m_point.y, distSq = dx * dx + dy * dy;
    m_segmentPoint = point;
    if (distSq <= 1) {
        m_point = point;
        m_velocity = {};
        m_timeStopMovement = AddDelay(m_pointTime, 1);
    } else {
        const f32 dist = std::sqrt(distSq), speed = m_moveSpeed * m_maxSpeed;
        m_velocity = {dx / dist * speed, dy / dist * speed};
        m_timeStopMovement = AddDelay(m_pointTime, speed > 0 ? ComputeDurationMs(dist, speed) : AGENT_NEVER);
        if (appliesFacing) SetFacing({dx / dist, dy / dist}, m_facingMode);
    }
    AgentGetContext().tracker.OnMove(*this);
    for (CAgent * bound : m_boundAgents) {
        bound->m_targetAgent = m_targetAgent;
        bound->m_targetPoint = m_targetPoint;
        bound->StartSegment(point, isDetour, false);
        const AgentPoint from = bound->m_point;
        bound->UpdateGrid(m_pointTime, from);
        bound->CheckObstacles(m_pointTime, from);
        bound->CheckAgents(m_pointTime, from, true);
        bound->Schedule(m_pointTime);
    }
}

void CAgent::MoveTo(const AgentPoint & target, u32 targetAgent, u32 currentPlane) {
    if (!IsInWorld()) return;
    if (currentPlane != ~0u) m_point.plane = currentPlane;
    m_targetPoint = target;
    m_targetAgent = targetAgent;
    StartSegment(target, false, true);
    const u32 now = m_pointTime;
    const AgentPoint point = m_point;
    UpdateGrid(now, point);
    CheckObstacles(now, point);
    CheckAgents(now, point, true);
    UpdateNeighbours(now, point, true);
    Schedule(now);
}

void CAgent::StopAt(const AgentPoint & point) {
    Rebase();
    m_velocity = {};
    m_point = point;
    m_segmentPoint = m_targetPoint = AgentNoPoint();
    m_targetAgent = 0;
    m_timeGridEvent = m_timeObstacleEvent = m_timeRadiusEvent = m_timeStopMovement = 0;
    for (CAgent * bound : m_boundAgents) {
        bound->StopAt(point);
        bound->Schedule(m_pointTime);
    }
    AgentGetContext().tracker.OnMove(*this);
}

void CAgent::Stop() {
    if (!IsInWorld()) return;
    if (world == WORLD_ASYNC) Notify(NOTIFY_MOVE_STOPPED, std::exchange(moveValue, 0));
    const u32 now = Now();
    StopAt(PointAt(now));
    UpdateNeighbours(now, m_point, true);
    Schedule(now);
}

void CAgent::Place(const AgentPoint & point) {
    const u32 now = Now();
    StopAt(point);
    UpdateGrid(now, point);
    CheckAgents(now, point, true, true);
    UpdateNeighbours(now, point, true, true);
    Schedule(now);
    for (CAgent * bound : m_boundAgents) bound->Place(point);
}

// --- speed, direction and rotation

void CAgent::SetMoveSpeed(f32 moveSpeed, u32 facing) {
    m_moveSpeed = moveSpeed;
    m_facingMode = facing;
}

void CAgent::SetMaxSpeed(f32 maxSpeed) {
    Rebase();
    m_maxSpeed = maxSpeed;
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

void CAgent::SetFacing(const Coord2f & v, u32 mode) {
    if (m_timeRotationEnd) Rebase();  // the rotation continues from the new direction
    switch (mode) {
    case 1: m_facingDir = v; break;
    case 2: m_facingDir = MathNormalizeCopy2({2 * v.x + v.y, 2 * v.y - v.x}); break;
    case 3: m_facingDir = MathNormalizeCopy2({2 * v.x - v.y, 2 * v.y + v.x}); break;
    case 4: m_facingDir = {-v.x, -v.y}; break;
    case 5: m_facingDir = MathNormalizeCopy2({v.y - v.x, -v.y - v.x}); break;
    case 6: m_facingDir = MathNormalizeCopy2({-v.x - v.y, v.x - v.y}); break;
    case 7: m_facingDir = {v.y, -v.x}; break;
    case 8: m_facingDir = {-v.y, v.x}; break;
    default: break;  // keeps the direction
    }
}

void CAgent::Rotate(f32 targetAngle, f32 rate) {
    if (!IsInWorld() || (IsMoving() && !(m_flags & AGENT_FLAG_PERSISTENT_ROTATION))) return;
    Rebase();
    m_targetAngle = targetAngle;
    m_rotationRate = rate;
    const f32 angle = std::fabs(WrapAngle(targetAngle - std::atan2(m_facingDir.y, m_facingDir.x)));
    m_timeRotationEnd =
        AddDelay(m_pointTime, std::isfinite(targetAngle) ? ComputeDurationMs(angle, rate) : AGENT_NEVER);
    Schedule(m_pointTime);
}

void CAgent::StopRotation() {
    if (!IsInWorld()) return;
    if (world == WORLD_ASYNC) Notify(NOTIFY_ROTATE_STOPPED, std::exchange(rotateValue, 0));
    Rebase();
    m_rotationRate = m_targetAngle = 0;
    m_timeRotationEnd = 0;
}

// --- events

void CAgent::Schedule(u32 time) {
    u32 delay = AGENT_NEVER;
    for (const u32 event :
         {m_timeStopMovement, m_timeRotationEnd, m_timeGridEvent, m_timeObstacleEvent, m_timeRadiusEvent})
        if (event) delay = std::min(delay, static_cast<u32>(std::max(static_cast<i32>(event - time), 0)));
    if (!IsInWorld() || delay == AGENT_NEVER)
        Unlink();
    else
        AgentGetContext().worlds[world].timers.Link(this, time + delay);
}

void CAgent::EndSegment(u32, AgentPoint * point) {
    if (m_flags & INTERNAL_FLAG_DETOUR) {
        StartSegment(AgentPoint(m_targetPoint), false, false);
    } else {
        StopAt(AgentPoint(m_targetPoint));
        if (world == WORLD_ASYNC) Notify(NOTIFY_MOVE_ARRIVED, std::exchange(moveValue, 0));
    }
    *point = m_point;
}

// An agent that was added while it rotated has no rotation rate: it keeps its direction.
void CAgent::EndRotation(u32 time) {
    const f32 angle = std::isfinite(m_targetAngle) ? m_targetAngle : AngleAt(time);
    const f32 rate = m_rotationRate;
    Rebase();
    m_timeRotationEnd = 0;
    if (rate) m_facingDir = {std::cos(angle), std::sin(angle)};
    m_rotationRate = m_targetAngle = 0;
    if (world == WORLD_ASYNC) Notify(NOTIFY_ROTATE_DONE, std::exchange(rotateValue, 0));
}

void CAgent::Fire() {
    const u32 now = Now();
    const bool hasArrived = IsDue(m_timeStopMovement, now);
    AgentPoint point = PointAt(now);
    if (hasArrived) EndSegment(now, &point);
    if (IsDue(m_timeRotationEnd, now)) EndRotation(now);

    const bool hasContact = IsDue(m_timeRadiusEvent, now);
    bool hasNewCells = false, hasNewPath = false;
    if (hasArrived || IsDue(m_timeGridEvent, now)) hasNewCells = UpdateGrid(now, point);
    if (hasArrived || hasNewCells || IsDue(m_timeObstacleEvent, now)) hasNewPath = CheckObstacles(now, point);
    if (hasArrived || hasContact || hasNewCells || hasNewPath)
        hasNewPath |= CheckAgents(now, point, hasArrived || hasContact || hasNewPath);
    if (hasArrived || hasNewCells || hasNewPath) UpdateNeighbours(now, point, hasArrived || hasNewPath);
    Schedule(now);
}
