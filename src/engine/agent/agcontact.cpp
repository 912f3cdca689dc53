// What is in an agent's way: the edge of his cells, things of the map, others. He goes round it, or stops.
#include "engine/agent/agint.h"
#include <cmath>
#include <limits>

static constexpr f32 LONGEST_MS = 60000;  // then he looks again
static constexpr u32 MOST_DETOURS = 6;

static f32 Dot(const Coord2f & a, const Coord2f & b) { return a.x * b.x + a.y * b.y; }
static u32 After(u32 time, f32 ms) {
    const u32 sum = time + std::max(1u, static_cast<u32>(std::ceil(std::min(ms, LONGEST_MS))));
    return sum ? sum : 1;
}
static bool IsAhead(const Coord2f & way, const Coord2f & offset) {  // within 60 degrees
    const f32 lengths = Dot(way, way) * Dot(offset, offset), dot = Dot(way, offset);
    return dot > 0 && dot * dot > 0.25f * lengths;
}

// Seconds; infinite: never.
static f32 TimeToContact(f32 distSq, f32 speedSq, f32 approach, f32 reachSq) {
    constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
    const f32 root = approach * approach - speedSq * (distSq - reachSq);
    if (speedSq == 0 || root <= 0) return NEVER;
    const f32 time = (-approach - std::sqrt(root)) / speedSq;
    return time < 0 ? NEVER : time;
}

// --- cells

bool CAgent::UpdateGrid(u32 time, const AgentPoint & point) {
    AgentGrid & grid = AgentGetContext().worlds[world].grid;
    const f32 reach = m_boundingRadius + AGENT_SPACING / 2;
    const f32 radii[AGENT_GRID_LINKS] = {reach, m_sightRadii ? client.sightRadii[0] : reach};
    const bool isThere = IsInWorld() && !(m_flags & AGENT_FLAG_INVISIBLE) && AgentIsPoint(point);
    bool hasMoved = false;
    f32 nearest = std::numeric_limits<f32>::infinity();  // ms to the far edge of his cells
    const Rect2f & edges = AgentGetContext().bounds;     // who has come there gets no farther
    const auto axis = [&](f32 speed, f32 at, f32 first, f32 last, f32 radius, i8 low, i8 high) {
        if (speed > 0 && at < last)
            nearest = std::min(nearest, (high * AgentGrid::CELL - at - radius) * 1000 / speed);
        if (speed < 0 && at > first)
            nearest = std::min(nearest, (at - radius - low * AgentGrid::CELL) * 1000 / -speed);
    };
    for (u32 link = 0; link < AGENT_GRID_LINKS; ++link) {
        const f32 radius = radii[link];
        const auto cells = isThere ? AgentGrid::CellsOfCircle({point.x, point.y}, radius) : AgentCells{};
        hasMoved |= grid.Move(link, id, &m_cells[link], cells);
        if (!isThere) continue;
        axis(m_velocity.x, point.x, edges.x0, edges.x1, radius, cells.x0, cells.x1);
        axis(m_velocity.y, point.y, edges.y0, edges.y1, radius, cells.y0, cells.y1);
    }
    m_timeGridEvent = 0;
    if (IsMoving() && nearest < std::numeric_limits<f32>::infinity()) m_timeGridEvent = After(time, nearest);
    return hasMoved;
}

Rect2f CAgent::CollisionRect() const {
    const AgentCells & cells = m_cells[AGENT_GRID_COLLISION];
    return {cells.x0 * AgentGrid::CELL, cells.y0 * AgentGrid::CELL, cells.x1 * AgentGrid::CELL,
            cells.y1 * AgentGrid::CELL};
}

// --- things of the map

bool CAgent::CheckObstacles(u32 time, const AgentPoint & point) {
    bool hasChanged = false;
    m_timeObstacleEvent = 0;
    while ((m_flags & AGENT_FLAG_COLLIDE) && (m_velocity.x != 0 || m_velocity.y != 0)) {
        Coord2f centre = {};
        f32 extra = 0;
        const f32 ms = 1000 * MapQueryPathObstacle(point, m_velocity, m_boundingRadius, CollisionRect(),
                                                   &centre, &extra);
        if (!(ms < 0.5f)) {  // also what is no number
            if (ms < static_cast<f32>(AGENT_NEVER)) m_timeObstacleEvent = After(time, std::round(ms));
            break;
        }
        hasChanged = true;
        const f32 reach = m_boundingRadius + extra;
        const Coord2f offset = {m_targetPoint.x - centre.x, m_targetPoint.y - centre.y};
        if (!(m_flags & AGENT_FLAG_PASS_NEAR_TARGET) && Dot(offset, offset) < reach * reach) {
            if (world == WORLD_ASYNC) Notify(NOTIFY_MOVE_STOPPED, std::exchange(moveValue, 0));
            StopAt(point);
        } else if (m_detourCount++ >= MOST_DETOURS || !TryDetour(time, point, centre, reach * reach)) {
            break;  // he goes on
        }
    }
    return hasChanged;
}

// --- others

// Neither those whom he sees badly are in his way, nor those with whom he goes.
bool CAgent::Minds(const AgentWorld & here, const CAgent & other) const {
    return here.sights.Get(id, other.id) == m_sightRadii && m_bindTarget != &other &&
           other.m_bindTarget != this;
}

f32 CAgent::ContactDistanceSq(const CAgent & other) const {
    const auto square = [](f32 value) { return value * value; };
    if (def != other.def) return square(m_boundingRadius + other.m_boundingRadius);
    const bool isTeam = m_teamToken && m_teamToken == other.m_teamToken && m_targetAgent != other.id &&
                        other.m_targetAgent != id;
    return isTeam ? square(2 * std::min(m_teamRadius, other.m_teamRadius))
                  : square(m_boundingRadius + other.m_boundingRadius + AGENT_SPACING);
}

// Whether he can bump into the other one: who comes closer, or anybody.
bool CAgent::CanTouch(const CAgent & other, u32 time, const AgentPoint & point, bool anyApproach,
                      Contact * contact) const {
    if (&other == this || !(m_flags & other.m_flags & AGENT_FLAG_COLLIDE)) return false;
    const AgentPoint at = other.PointAt(time);
    contact->offset = {at.x - point.x, at.y - point.y};
    contact->velocity = {other.m_velocity.x - m_velocity.x, other.m_velocity.y - m_velocity.y};
    contact->distSq = Dot(contact->offset, contact->offset);
    contact->reachSq = ContactDistanceSq(other);
    return contact->distSq > 0 && (anyApproach || Dot(contact->offset, contact->velocity) <= 0);
}

bool CAgent::CheckAgents(u32 time, const AgentPoint & point, bool recalc, bool anyApproach) {
    AgentContext & context = AgentGetContext();
    const AgentWorld & here = context.worlds[world];
    f32 earliest = std::numeric_limits<f32>::infinity();  // ms
    if (!recalc && m_timeRadiusEvent) earliest = static_cast<f32>(static_cast<i32>(m_timeRadiusEvent - time));

    const auto findTouched = [&](f32 * reachSq) -> const CAgent * {
        here.grid.Query(&context.near, AGENT_GRID_COLLISION, m_cells[AGENT_GRID_SIGHT]);
        for (u32 agent = context.near.FindSet(); agent != BIT_NONE; agent = context.near.FindSet(agent + 1)) {
            const CAgent * other = here.Find(agent);
            Contact contact;
            if (!other || !CanTouch(*other, time, point, anyApproach, &contact) ||
                !IsAhead(m_velocity, contact.offset) || !Minds(here, *other))
                continue;
            *reachSq = contact.reachSq;
            if (contact.distSq <= contact.reachSq) return other;
            const f32 seconds = TimeToContact(contact.distSq, Dot(contact.velocity, contact.velocity),
                                              Dot(contact.offset, contact.velocity), contact.reachSq);
            earliest = std::min(earliest, seconds * 1000);
        }
        return nullptr;
    };
    bool hasChanged = false;
    while (m_velocity.x != 0 || m_velocity.y != 0) {
        f32 reachSq = 0;
        const CAgent * other = findTouched(&reachSq);
        if (!other) break;
        Touch(time, point, *other, reachSq);
        earliest = std::numeric_limits<f32>::infinity();
        hasChanged = true;
    }
    m_timeRadiusEvent = IsMoving() && earliest < static_cast<f32>(AGENT_NEVER) ? After(time, earliest) : 0;
    return hasChanged;
}

// He has reached whom he was going to, or goes round, or stops.
void CAgent::Touch(u32 time, const AgentPoint & point, const CAgent & other, f32 reachSq) {
    const bool hasArrived = other.id == m_targetAgent;
    const u32 whom = other.id;
    if (!hasArrived && !AgentIsSamePoint(point, m_targetPoint) && m_detourCount++ < MOST_DETOURS) {
        const AgentPoint at = other.PointAt(time);
        if (TryDetour(time, point, {at.x, at.y}, reachSq)) {
            CheckObstacles(time, point);
            return;
        }
    }
    if (world == WORLD_ASYNC)
        Notify(hasArrived ? NOTIFY_MOVE_ARRIVED : NOTIFY_MOVE_STOPPED, std::exchange(moveValue, 0),
               hasArrived ? whom : 0);
    StopAt(point);
}

// Those who walk may now run into him.
void CAgent::UpdateNeighbours(u32 time, const AgentPoint & point, bool recalc, bool anyApproach) {
    AgentContext & context = AgentGetContext();
    AgentWorld & here = context.worlds[world];
    if ((m_flags & AGENT_FLAG_INVISIBLE) && !recalc) return;
    here.grid.Query(&context.near, AGENT_GRID_SIGHT, m_cells[AGENT_GRID_COLLISION]);
    for (u32 agent = context.near.FindSet(); agent != BIT_NONE; agent = context.near.FindSet(agent + 1)) {
        CAgent * other = here.Find(agent);
        Contact contact;
        if (!other || !other->IsMoving() || !CanTouch(*other, time, point, anyApproach, &contact) ||
            !other->Minds(here, *this))
            continue;
        const f32 seconds = contact.distSq <= contact.reachSq
                                ? 0
                                : TimeToContact(contact.distSq, Dot(contact.velocity, contact.velocity),
                                                Dot(contact.offset, contact.velocity), contact.reachSq);
        if (!std::isfinite(seconds)) continue;
        const u32 event = After(time, seconds * 1000);
        if (other->m_timeRadiusEvent && static_cast<i32>(event - other->m_timeRadiusEvent) >= 0) continue;
        other->m_timeRadiusEvent = event;
        other->Schedule(time);
    }
}

// --- detours

bool CAgent::TryDetour(u32 time, const AgentPoint & point, const Coord2f & blocker, f32 reachSq) {
    const AgentPoint detour = FindDetour(point, blocker, reachSq);
    if (!AgentIsPoint(detour)) return false;
    StartSegment(detour, true, false);
    UpdateGrid(time, point);
    return true;
}

// A step aside, away from what blocks the line to his target.
AgentPoint CAgent::FindDetour(const AgentPoint & point, const Coord2f & blocker, f32 reachSq) const {
    constexpr f32 MARGIN = 10;
    constexpr u32 STEPS = 4;
    const Coord2f way = {m_targetPoint.x - point.x, m_targetPoint.y - point.y};
    const Coord2f behind = {m_targetPoint.x - blocker.x, m_targetPoint.y - blocker.y};
    const f32 length = std::sqrt(Dot(way, way));
    if (!(length > 0) || Dot(behind, behind) <= reachSq) return AgentNoPoint();
    const Coord2f left = {-way.y / length, way.x / length};
    const f32 side = Dot(left, {blocker.x - point.x, blocker.y - point.y});
    const f32 step = std::sqrt(reachSq) + MARGIN - std::fabs(side);
    const f32 aside = side > 0 ? -step : step;
    const auto to = AgentClamp({point.x + left.x * aside, point.y + left.y * aside, point.plane});
    if (!MapIsOnPath(to) || !IsPathFree(point, {to.x, to.y})) return AgentNoPoint();
    u32 count = 0;
    AgentPoint steps[STEPS];
    MapQueryPathDir(point, {to.x - point.x, to.y - point.y}, true, STEPS, &count, steps);
    for (u32 i = 0; i < count; ++i)
        if (steps[i].plane != point.plane) return AgentNoPoint();
    return to;
}

// Nothing stops him as soon as he sets off.
bool CAgent::IsPathFree(const AgentPoint & from, const Coord2f & to) const {
    constexpr f32 AT_ONCE = 0.0005f;
    AgentContext & context = AgentGetContext();
    const AgentWorld & here = context.worlds[world];
    const Coord2f way = {to.x - from.x, to.y - from.y};
    here.grid.Query(&context.near, AGENT_GRID_COLLISION, m_cells[AGENT_GRID_COLLISION]);
    for (u32 agent = context.near.FindSet(); agent != BIT_NONE; agent = context.near.FindSet(agent + 1)) {
        const CAgent * other = here.Find(agent);
        if (!other || other == this || !(m_flags & other->m_flags & AGENT_FLAG_COLLIDE) ||
            !Minds(here, *other))
            continue;
        const AgentPoint at = other->PointAt(Now());
        const Coord2f offset = {at.x - from.x, at.y - from.y};
        if (IsAhead(way, offset) && Dot(offset, offset) <= ContactDistanceSq(*other)) return false;
    }
    const f32 length = std::sqrt(Dot(way, way)), speed = m_moveSpeed * m_maxSpeed;
    if (!(length > 0)) return true;
    Coord2f centre;
    f32 extra;
    return !(MapQueryPathObstacle(from, {way.x / length * speed, way.y / length * speed}, m_boundingRadius,
                                  CollisionRect(), &centre, &extra) < AT_ONCE);
}
