// Collisions of a moving agent with props of the map and with other agents. It moves around them, or stops.
#include "engine/agent/agint.h"
#include <cmath>
#include <limits>

static constexpr f32 MAX_CHECK_DELAY_MS = 60000;  // then the agent checks again
// Props and other agents count towards the same limit through m_detourCount. Once it is used up,
// an agent passes through a prop but stops at another agent.
static constexpr u32 MAX_DETOURS = 6;

static f32 DotProduct(const Coord2f & a, const Coord2f & b) { return a.x * b.x + a.y * b.y; }
static u32 AddDelay(u32 time, f32 ms) {
    // Rounds up and waits at least 1 ms, so that an event is never due at the current time: 12.2
    // ms after 1000 is 1013.
    const u32 dueTime = time + std::max(1u, static_cast<u32>(std::ceil(std::min(ms, MAX_CHECK_DELAY_MS))));
    // An event time of 0 means that none is set, so a sum that wraps around to 0 becomes 1.
    return dueTime ? dueTime : 1;
}
static bool IsAhead(const Coord2f & direction, const Coord2f & offset) {  // within 60 degrees
    const f32 lengthProductSq = DotProduct(direction, direction) * DotProduct(offset, offset),
              dot = DotProduct(direction, offset);
    // Compares squares to avoid roots: the cosine of 60 degrees is 0.5, squared 0.25. Squaring
    // loses the sign, so dot > 0 must exclude what is behind. For direction (1, 0), offset (1, 1)
    // passes with 1 > 0.5, and (1, 2) fails with 1 against 1.25.
    return dot > 0 && dot * dot > 0.25f * lengthProductSq;
}

// Time until contact in seconds; infinite: never.
static f32 GetSecondsToContact(f32 distSq, f32 speedSq, f32 approachDot, f32 contactDistSq) {
    constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
    // Solves |offset + velocity * t|² = contactDistSq for the earlier t. At distance 100, closing
    // speed 50 and contact distance 50, approachDot is -5000, the discriminant 6250000 and the
    // result (5000 - 2500) / 2500 = 1 second.
    const f32 discriminant = approachDot * approachDot - speedSq * (distSq - contactDistSq);
    // Without relative motion, or if the paths miss or just graze each other, there is no contact.
    if (speedSq == 0 || discriminant <= 0) return NEVER;
    const f32 seconds = (-approachDot - std::sqrt(discriminant)) / speedSq;
    // The earlier root is also negative if the two already overlap, so callers must test the
    // distance first.
    return seconds < 0 ? NEVER : seconds;
}

// --- grid cells

bool CAgent::UpdateGrid(u32 time, const AgentPoint & point) {
    AgentGrid & grid = AgentGetContext().worlds[world].grid;
    // Each agent adds half the spacing, so the circles of two agents of the same kind meet at the
    // distance that ContactDistanceSq uses.
    const f32 collisionRadius = m_boundingRadius + AGENT_SPACING / 2;
    const f32 radii[AGENT_GRID_LAYERS] = {collisionRadius,
                                          m_sightRadiusCount ? client.sightRadii[0] : collisionRadius};
    const bool isInGrid = IsInWorld() && !(m_flags & AGENT_FLAG_INVISIBLE) && AgentIsValidPoint(point);
    bool hasMoved = false;
    // Time until the agent reaches the edge of its cells.
    f32 cellExitMs = std::numeric_limits<f32>::infinity();
    const Rect2f & bounds = AgentGetContext().bounds;  // agents cannot move beyond them
    // Finds when the leading edge of the circle crosses the border of its cells. With the border
    // at 200, coordinate 150, radius 20 and speed 60, that is 30 * 1000 / 60 = 500 ms. The
    // earliest exit over both axes and all layers counts.
    const auto checkAxis = [&](f32 speed, f32 coord, f32 min, f32 max, f32 radius, i8 firstCell, i8 endCell) {
        if (speed > 0 && coord < max)
            cellExitMs =
                std::min(cellExitMs, (endCell * AgentGrid::CELL_SIZE - coord - radius) * 1000 / speed);
        if (speed < 0 && coord > min)
            cellExitMs =
                std::min(cellExitMs, (coord - radius - firstCell * AgentGrid::CELL_SIZE) * 1000 / -speed);
    };
    for (u32 layer = 0; layer < AGENT_GRID_LAYERS; ++layer) {
        const f32 radius = radii[layer];
        // Outside the grid, the agent gets an empty range of cells, which still goes through Move
        // to replace its old cells.
        const auto cells = isInGrid ? AgentGrid::GetCircleCells({point.x, point.y}, radius) : AgentCells{};
        hasMoved |= grid.Move(layer, id, &m_cells[layer], cells);
        if (!isInGrid) continue;
        checkAxis(m_velocity.x, point.x, bounds.x0, bounds.x1, radius, cells.x0, cells.x1);
        checkAxis(m_velocity.y, point.y, bounds.y0, bounds.y1, radius, cells.y0, cells.y1);
    }
    // Depends on m_velocity, so UpdateGrid must run again after a change of direction.
    m_timeGridEvent = 0;
    if (IsMoving() && cellExitMs < std::numeric_limits<f32>::infinity())
        m_timeGridEvent = AddDelay(time, cellExitMs);
    return hasMoved;
}

Rect2f CAgent::CollisionRect() const {
    // Only as current as the last UpdateGrid.
    const AgentCells & cells = m_cells[AGENT_GRID_COLLISION];
    return {cells.x0 * AgentGrid::CELL_SIZE, cells.y0 * AgentGrid::CELL_SIZE, cells.x1 * AgentGrid::CELL_SIZE,
            cells.y1 * AgentGrid::CELL_SIZE};
}

// --- props of the map

bool CAgent::CheckObstacles(u32 time, const AgentPoint & point) {
    bool hasChanged = false;
    m_timeObstacleEvent = 0;
    // Each detour may meet another obstacle.
    while ((m_flags & AGENT_FLAG_COLLIDE) && (m_velocity.x != 0 || m_velocity.y != 0)) {
        Coord2f obstacleCentre = {};
        f32 obstacleRadius = 0;
        const f32 contactMs = 1000 * MapQueryPathObstacle(point, m_velocity, m_boundingRadius,
                                                          CollisionRect(), &obstacleCentre, &obstacleRadius);
        // A contact in less than half a millisecond counts as happening now. A later one is left
        // to an event, and an infinite or NaN time sets none.
        if (!(contactMs < 0.5f)) {  // also true for NaN
            if (contactMs < static_cast<f32>(AGENT_NEVER))
                m_timeObstacleEvent = AddDelay(time, std::round(contactMs));
            break;
        }
        hasChanged = true;
        const f32 contactDistance = m_boundingRadius + obstacleRadius;
        const Coord2f obstacleToTarget = {m_targetPoint.x - obstacleCentre.x,
                                          m_targetPoint.y - obstacleCentre.y};
        // A target this close to the obstacle's centre cannot be reached, so the agent stops. With
        // AGENT_FLAG_PASS_NEAR_TARGET it goes on to TryDetour, which finds no detour for such a
        // target, and so it passes through.
        if (!(m_flags & AGENT_FLAG_PASS_NEAR_TARGET) &&
            DotProduct(obstacleToTarget, obstacleToTarget) < contactDistance * contactDistance) {
            // Only the predicted world notifies, so a stop in both worlds is reported once. The
            // exchange keeps the parameter from being sent again.
            if (world == WORLD_ASYNC) Notify(NOTIFY_MOVE_STOPPED, std::exchange(moveNotifyParam, 0));
            StopAt(point);
        } else if (m_detourCount++ >= MAX_DETOURS ||
                   !TryDetour(time, point, obstacleCentre, contactDistance * contactDistance)) {
            // No obstacle event is set here, so this prop does not stop the agent again until the
            // next check.
            break;  // continues through the obstacle
        }
    }
    return hasChanged;
}

// --- other agents

// An agent ignores others that it does not see at the highest level, and those that it moves along with.
bool CAgent::IsObstacle(const AgentWorld & agentWorld, const CAgent & other) const {
    // The highest level equals the number of sight radii. For an agent without any, that is level
    // 0.
    return agentWorld.sightLevels.Get(id, other.id) == m_sightRadiusCount && m_bindTarget != &other &&
           other.m_bindTarget != this;
}

f32 CAgent::ContactDistanceSq(const CAgent & other) const {
    const auto square = [](f32 value) { return value * value; };
    // Agents of different kinds touch at the plain sum of their radii: 20 and 30 give 50² = 2500.
    if (def != other.def) return square(m_boundingRadius + other.m_boundingRadius);
    // Team members may come closer, unless one of them is the other's target. Team radii of 10 and
    // 15 give (2 * 10)² = 400.
    const bool isTeam = m_teamToken && m_teamToken == other.m_teamToken && m_targetAgent != other.id &&
                        other.m_targetAgent != id;
    return isTeam ? square(2 * std::min(m_teamRadius, other.m_teamRadius))
                  : square(m_boundingRadius + other.m_boundingRadius + AGENT_SPACING);
}

// Whether the two agents can collide. APPROACHING: only if they move towards each other.
bool CAgent::CanCollide(const CAgent & other, u32 time, const AgentPoint & point, ContactDirection direction,
                        Contact * contact) const {
    // Both agents must have the collision flag. The contact is not filled in here, so callers may
    // read it only after a true result.
    if (&other == this || !(m_flags & other.m_flags & AGENT_FLAG_COLLIDE)) return false;
    const AgentPoint otherPoint = other.PointAt(time);
    contact->offset = {otherPoint.x - point.x, otherPoint.y - point.y};
    contact->velocity = {other.m_velocity.x - m_velocity.x, other.m_velocity.y - m_velocity.y};
    contact->distSq = DotProduct(contact->offset, contact->offset);
    contact->contactDistSq = ContactDistanceSq(other);
    // Agents at exactly the same position have no direction to each other and are ignored, which
    // lets them separate. A product of 0, as for two standing agents, still counts as approaching.
    return contact->distSq > 0 &&
           (direction == ANY_DIRECTION || DotProduct(contact->offset, contact->velocity) <= 0);
}

bool CAgent::CheckAgents(u32 time, const AgentPoint & point, ContactUpdate update,
                         ContactDirection direction) {
    AgentContext & context = AgentGetContext();
    const AgentWorld & agentWorld = context.worlds[world];
    f32 nextContactMs = std::numeric_limits<f32>::infinity();
    // The signed difference stays correct when the clock wraps around.
    if (update == KEEP_CONTACT_TIME && m_timeRadiusEvent)
        nextContactMs = static_cast<f32>(static_cast<i32>(m_timeRadiusEvent - time));

    // Returns the first agent ahead that already touches this one. For the others it only lowers
    // nextContactMs, and contactDistSq means something only if an agent is returned.
    const auto findContact = [&](f32 * contactDistSq) -> const CAgent * {
        // The result set is shared by the whole context, and CanStartTowards overwrites it while
        // looking for a detour. The contact is therefore handled after this loop has ended, and
        // each search queries again.
        agentWorld.grid.Query(&context.nearbyAgents, AGENT_GRID_COLLISION, m_cells[AGENT_GRID_SIGHT]);
        for (u32 agent = context.nearbyAgents.FindSet(); agent != BIT_NONE;
             agent = context.nearbyAgents.FindSet(agent + 1)) {
            const CAgent * other = agentWorld.Find(agent);
            Contact contact;
            if (!other || !CanCollide(*other, time, point, direction, &contact) ||
                !IsAhead(m_velocity, contact.offset) || !IsObstacle(agentWorld, *other))
                continue;
            *contactDistSq = contact.contactDistSq;
            if (contact.distSq <= contact.contactDistSq) return other;
            const f32 secondsToContact =
                GetSecondsToContact(contact.distSq, DotProduct(contact.velocity, contact.velocity),
                                    DotProduct(contact.offset, contact.velocity), contact.contactDistSq);
            nextContactMs = std::min(nextContactMs, secondsToContact * 1000);
        }
        return nullptr;
    };
    bool hasChanged = false;
    while (m_velocity.x != 0 || m_velocity.y != 0) {
        f32 contactDistSq = 0;
        const CAgent * other = findContact(&contactDistSq);
        if (!other) break;
        HandleContact(time, point, *other, contactDistSq);
        // Times found so far belong to the old velocity. The next pass computes them for the new
        // one.
        nextContactMs = std::numeric_limits<f32>::infinity();
        hasChanged = true;
    }
    m_timeRadiusEvent =
        IsMoving() && nextContactMs < static_cast<f32>(AGENT_NEVER) ? AddDelay(time, nextContactMs) : 0;
    return hasChanged;
}

// The agent has reached its target agent, moves around the other one, or stops.
void CAgent::HandleContact(u32 time, const AgentPoint & point, const CAgent & other, f32 contactDistSq) {
    const bool hasArrived = other.id == m_targetAgent;
    const u32 otherId = other.id;
    // An agent that has arrived, or already stands at its target point, needs no detour, and these
    // cases do not use up the limit.
    if (!hasArrived && !AgentIsSamePoint(point, m_targetPoint) && m_detourCount++ < MAX_DETOURS) {
        const AgentPoint otherPoint = other.PointAt(time);
        if (TryDetour(time, point, {otherPoint.x, otherPoint.y}, contactDistSq)) {
            // The new direction was not yet checked against props for its whole length. Other
            // agents are checked again by the loop in CheckAgents.
            CheckObstacles(time, point);
            return;
        }
    }
    if (world == WORLD_ASYNC)
        Notify(hasArrived ? NOTIFY_MOVE_ARRIVED : NOTIFY_MOVE_STOPPED, std::exchange(moveNotifyParam, 0),
               hasArrived ? otherId : 0);
    StopAt(point);
}

// Moving agents nearby may now collide with this one: updates the time of their next contact.
void CAgent::UpdateNeighbours(u32 time, const AgentPoint & point, ContactUpdate update,
                              ContactDirection direction) {
    AgentContext & context = AgentGetContext();
    AgentWorld & agentWorld = context.worlds[world];
    if ((m_flags & AGENT_FLAG_INVISIBLE) && update == KEEP_CONTACT_TIME) return;
    // Moving agents that will touch this one must handle the contact when it happens.
    agentWorld.grid.Query(&context.nearbyAgents, AGENT_GRID_SIGHT, m_cells[AGENT_GRID_COLLISION]);
    // Mirrors the search in CheckAgents: there an agent looks for collision cells within its sight
    // cells, here this agent looks for those whose sight cells cover its collision cells.
    for (u32 agent = context.nearbyAgents.FindSet(); agent != BIT_NONE;
         agent = context.nearbyAgents.FindSet(agent + 1)) {
        CAgent * other = agentWorld.Find(agent);
        Contact contact;
        // Offset and velocity both change sign when seen from the other agent, so the contact
        // computed from this side holds for both. Sight does not, so the other agent's view is
        // tested.
        if (!other || !other->IsMoving() || !CanCollide(*other, time, point, direction, &contact) ||
            !other->IsObstacle(agentWorld, *this))
            continue;
        // GetSecondsToContact would report no contact for an overlap, so 0 is used. AddDelay turns
        // it into 1 ms.
        const f32 secondsToContact =
            contact.distSq <= contact.contactDistSq
                ? 0
                : GetSecondsToContact(contact.distSq, DotProduct(contact.velocity, contact.velocity),
                                      DotProduct(contact.offset, contact.velocity), contact.contactDistSq);
        if (!std::isfinite(secondsToContact)) continue;
        const u32 contactTime = AddDelay(time, secondsToContact * 1000);
        // Keeps an event that is due earlier or at the same time; the signed difference also works
        // across a wrap of the clock.
        if (other->m_timeRadiusEvent && static_cast<i32>(contactTime - other->m_timeRadiusEvent) >= 0)
            continue;
        other->m_timeRadiusEvent = contactTime;
        other->Schedule(time);
    }
}

// --- detours

bool CAgent::TryDetour(u32 time, const AgentPoint & point, const Coord2f & blocker, f32 contactDistSq) {
    const AgentPoint detour = FindDetour(point, blocker, contactDistSq);
    if (!AgentIsValidPoint(detour)) return false;
    StartSegment(detour, DETOUR, KEEP_FACING);
    // Runs after the new segment has started, because the time of leaving the cells depends on the
    // new velocity.
    UpdateGrid(time, point);
    return true;
}

// A point beside the blocker, from which the line to the target is free.
AgentPoint CAgent::FindDetour(const AgentPoint & point, const Coord2f & blocker, f32 contactDistSq) const {
    constexpr f32 MARGIN = 10;
    constexpr u32 MAX_POINTS = 4;
    const Coord2f toTarget = {m_targetPoint.x - point.x, m_targetPoint.y - point.y};
    const Coord2f blockerToTarget = {m_targetPoint.x - blocker.x, m_targetPoint.y - blocker.y};
    const f32 length = std::sqrt(DotProduct(toTarget, toTarget));
    // No side step helps if the agent is at its target or the target lies within contact distance
    // of the blocker.
    if (!(length > 0) || DotProduct(blockerToTarget, blockerToTarget) <= contactDistSq)
        return AgentInvalidPoint();
    const Coord2f left = {-toTarget.y / length, toTarget.x / length};
    // Positive if the blocker is to the left of the line to the target. The agent then steps
    // right, and otherwise left, also if the blocker is exactly on the line.
    const f32 blockerOffset = DotProduct(left, {blocker.x - point.x, blocker.y - point.y});
    // Leaves the contact distance plus the margin between the blocker and the new line. For
    // contact distance 50 and a blocker 20 to the left, the step is 50 + 10 - 20 = 40 to the
    // right, and the blocker is then 60 away sideways.
    const f32 distance = std::sqrt(contactDistSq) + MARGIN - std::fabs(blockerOffset);
    const f32 sideStep = blockerOffset > 0 ? -distance : distance;
    const auto detour = AgentClamp({point.x + left.x * sideStep, point.y + left.y * sideStep, point.plane});
    if (!MapIsOnPath(detour) || !CanStartTowards(point, {detour.x, detour.y})) return AgentInvalidPoint();
    u32 count = 0;
    AgentPoint pathPoints[MAX_POINTS];
    MapQueryPathDir(point, {detour.x - point.x, detour.y - point.y}, MAP_STOP_AT_WALL, MAX_POINTS, &count,
                    pathPoints);
    // The detour was given the plane of the start, so a path that leaves this plane would not lead
    // to it.
    for (u32 i = 0; i < count; ++i)
        if (pathPoints[i].plane != point.plane) return AgentInvalidPoint();
    return detour;
}

// Whether an agent at `from` can start to move towards a point without an immediate collision.
bool CAgent::CanStartTowards(const AgentPoint & from, const Coord2f & to) const {
    constexpr f32 MIN_FREE_SECONDS = 0.0005f;
    AgentContext & context = AgentGetContext();
    const AgentWorld & agentWorld = context.worlds[world];
    const Coord2f delta = {to.x - from.x, to.y - from.y};
    agentWorld.grid.Query(&context.nearbyAgents, AGENT_GRID_COLLISION, m_cells[AGENT_GRID_COLLISION]);
    for (u32 agent = context.nearbyAgents.FindSet(); agent != BIT_NONE;
         agent = context.nearbyAgents.FindSet(agent + 1)) {
        const CAgent * other = agentWorld.Find(agent);
        if (!other || other == this || !(m_flags & other->m_flags & AGENT_FLAG_COLLIDE) ||
            !IsObstacle(agentWorld, *other))
            continue;
        const AgentPoint otherPoint = other->PointAt(Now());
        const Coord2f offset = {otherPoint.x - from.x, otherPoint.y - from.y};
        // Only agents ahead block the start, so the agent can still move away from one that it
        // touches.
        if (IsAhead(delta, offset) && DotProduct(offset, offset) <= ContactDistanceSq(*other)) return false;
    }
    const f32 length = std::sqrt(DotProduct(delta, delta)), speed = m_moveSpeed * m_maxSpeed;
    // Without a distance there is no direction to test, and the division below would fail.
    if (!(length > 0)) return true;
    Coord2f obstacleCentre;
    f32 obstacleRadius;
    // The same half millisecond as in CheckObstacles, which would otherwise treat the start of the
    // detour as a new contact. NaN counts as free.
    return !(MapQueryPathObstacle(from, {delta.x / length * speed, delta.y / length * speed},
                                  m_boundingRadius, CollisionRect(), &obstacleCentre,
                                  &obstacleRadius) < MIN_FREE_SECONDS);
}
