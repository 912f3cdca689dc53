#include "engine/agent/agtrack.h"
#include "engine/agent/agint.h"
#include <cmath>

static constexpr i32 TOLERANCE_MS = 250;

static f32 GetDistanceSq(const AgentPoint & a, const AgentPoint & b) {
    const f32 dx = a.x - b.x, dy = a.y - b.y;
    return dx * dx + dy * dy;
}
static bool HasSameCoords(const AgentPoint & a, const AgentPoint & b) { return a.x == b.x && a.y == b.y; }

// By walking distance. The map only searches a path if the direct distance is short enough.
static bool IsWithinWalkingDistance(const AgentPoint & a, const AgentPoint & b, f32 maxDistance) {
    const f32 distSq = GetDistanceSq(a, b);
    // The same coordinates on another plane may be another floor.
    const bool isSamePoint = distSq <= 1 && a.plane == b.plane;
    return distSq <= maxDistance * maxDistance &&
           (isSamePoint || MapQueryPathLength(a, b, maxDistance) <= maxDistance);
}

static i32 GetElapsedMs(u32 earlier, u32 later) { return static_cast<i32>(later - earlier); }

static const AgentPoint & GetGoal(const CAgent & agent) {
    return agent.IsMoving() ? agent.TargetPoint() : agent.Point();
}

// --- recording

AgentTracker::Track & AgentTracker::GetTrack(u32 agent) {
    if (agent >= m_tracks.size()) m_tracks.resize(agent + 1);
    return m_tracks[agent];
}

void AgentTracker::RecordMovement(Track * track, const CAgent & agent) {
    constexpr i32 REFRESH_MS = 2500, MAX_AGE_MS = 5000;
    const u32 now = AgentGetContext().worlds[agent.world].timers.GetTime();
    if (!AgentIsValidPoint(agent.Point())) return;
    const AgentPoint point = agent.PointAt(now), end = agent.IsMoving() ? agent.SegmentPoint() : point;
    const u32 endTime = agent.IsMoving() ? agent.StopTime() : now;
    const HistoryEntry entry = {
        now,           point, agent.Velocity(), agent.MaxSpeed(), agent.MoveSpeed(), agent.FacingMode(),
        GetGoal(agent)};
    if (!track->history.empty()) {
        const HistoryEntry & lastEntry = track->history.back();
        const bool isSameMovement =
            GetElapsedMs(lastEntry.time, now) <= REFRESH_MS && AgentIsSamePoint(track->end, end) &&
            lastEntry.velocity.x == entry.velocity.x && lastEntry.velocity.y == entry.velocity.y &&
            lastEntry.maxSpeed == entry.maxSpeed && lastEntry.moveSpeed == entry.moveSpeed &&
            lastEntry.facing == entry.facing;
        if (isSameMovement && agent.IsMoving()) return;
        track->endTime = endTime;
        if (isSameMovement) return;
    }
    track->end = end;
    track->endTime = endTime;
    constexpr usize MAX_ENTRIES = 1000;  // limits the history while the server's clock is stopped
    usize outdatedCount = track->history.size() >= MAX_ENTRIES;
    while (outdatedCount + 1 < track->history.size() &&
           GetElapsedMs(track->history[outdatedCount + 1].time, now) > MAX_AGE_MS)
        ++outdatedCount;
    track->RemoveEntriesBefore(outdatedCount);
    track->history.push_back(entry);
}

AgentPoint AgentTracker::Track::GetPosition(usize index, u32 time) const {
    if (time == GetEndTime(index)) return GetEnd(index);
    const HistoryEntry & entry = history[index];
    const f32 elapsedSeconds = 0.001f * static_cast<f32>(GetElapsedMs(entry.time, time));
    return {entry.point.x + entry.velocity.x * elapsedSeconds,
            entry.point.y + entry.velocity.y * elapsedSeconds, entry.point.plane};
}

void AgentTracker::OnMove(const CAgent & agent) {
    // WORLD_SYNC has the server's movement, WORLD_ASYNC the predicted one, which the player sees.
    Track & track = GetTrack(agent.id);
    if (track.isPlayerControlled && agent.world == WORLD_SYNC) {
        if (TryMatchPlayerPath(&track, agent) || HasPlayerJustTakenControl(agent.id)) return;
        ReturnControlToServer(agent.id);
        // The player's path is no longer valid.
        if (CAgent * predictedAgent = AgentFind(WORLD_ASYNC, agent.id)) predictedAgent->Stop();
    } else if (track.isPlayerControlled || agent.world == WORLD_SYNC) {
        RecordMovement(&track, agent);
    }
}

void AgentTracker::OnRemove(u32 agent) {
    if (agent < m_tracks.size()) m_tracks[agent] = {};
    if (agent == m_controlledAgent) m_controlledAgent = 0;
}

void AgentTracker::StartPlayerControl(u32 agent) {
    Track & track = GetTrack(agent);
    m_controlledAgent = agent;
    if (track.isPlayerControlled) return;
    // AdjustCatchUpSpeed may have raised its speed.
    AgentFind(WORLD_ASYNC, agent)->SetMaxSpeed(AgentFind(WORLD_SYNC, agent)->MaxSpeed());
    track.isPlayerControlled = true;
    track.history.clear();
    track.controlStartTime = AgentGetTime();
}

bool AgentTracker::HasPlayerJustTakenControl(u32 agent) const {
    constexpr i32 REACTION_MS = 500;
    return agent < m_tracks.size() && m_tracks[agent].isPlayerControlled &&
           GetElapsedMs(m_tracks[agent].controlStartTime, AgentGetTime()) < REACTION_MS;
}

void AgentTracker::ReturnControlToServer(u32 agent) {
    Track & track = GetTrack(agent);
    track.isPlayerControlled = false;
    track.history.clear();
    if (const CAgent * serverAgent = AgentFind(WORLD_SYNC, agent)) RecordMovement(&track, *serverAgent);
}

// --- player's own character

// Whether the agent on the server follows the player's path: it moves to a recorded goal, or has stopped on the path.
// Removes older entries.
bool AgentTracker::TryMatchPlayerPath(Track * track, const CAgent & agent) const {
    constexpr f32 MAX_DISTANCE = 100;
    if ((agent.IsMoving() && agent.FacingMode() == AGENT_FACING_FOLLOWER) ||
        !AgentIsValidPoint(agent.Point()))
        return true;
    const AgentPoint & goal = GetGoal(agent);
    const auto isOnSegment = [&](const AgentPoint & start, const AgentPoint & end) {
        f32 fraction = 0;
        if (!AgentIsValidPoint(end)) return false;
        if (!HasSameCoords(start, end))
            MathDistSqPointSegment2T({goal.x, goal.y}, {start.x, start.y}, {end.x, end.y}, &fraction);
        return IsWithinWalkingDistance(goal,
                                       {start.x + (end.x - start.x) * fraction,
                                        start.y + (end.y - start.y) * fraction,
                                        fraction >= 0.99f ? end.plane : start.plane},
                                       MAX_DISTANCE);
    };
    usize oldestIndex = track->history.size();
    for (usize i = track->history.size(); i--;)
        if (IsWithinWalkingDistance(goal, track->history[i].goal, MAX_DISTANCE) ||
            (!agent.IsMoving() && isOnSegment(track->history[i].point, track->GetEnd(i))))
            oldestIndex = i;
    if (oldestIndex == track->history.size()) return false;
    track->RemoveEntriesBefore(oldestIndex);
    return true;
}

// When the server controls the character, it may have started to move later here. It runs faster then; otherwise it
// would fall further behind with each order, and finally be teleported.
static void AdjustCatchUpSpeed(CAgent * agent, u32 now) {
    constexpr f32 SPEED_FACTOR = 1.3f, MAX_LAG_DISTANCE = 60;
    const CAgent & serverAgent = *AgentFind(WORLD_SYNC, agent->id);
    const AgentPoint & goal = agent->TargetPoint();
    const auto remainingDistance = [&](const CAgent & walker) {
        return std::sqrt(GetDistanceSq(walker.PointAt(now), goal));
    };
    const bool isBehind =
        agent->IsMoving() && remainingDistance(*agent) - remainingDistance(serverAgent) > MAX_LAG_DISTANCE;
    const f32 speed = serverAgent.MaxSpeed() * (isBehind ? SPEED_FACTOR : 1);
    if (agent->MaxSpeed() != speed) agent->SetMaxSpeed(speed);
}

// --- other agents

AgentTracker::ServerState AgentTracker::FindServerState(Track * track, const CAgent & agent,
                                                        const AgentPoint & point, u32 time) const {
    constexpr f32 MAX_DISTANCE_SQ = 625;
    const std::vector<HistoryEntry> & history = track->history;
    if (GetElapsedMs(track->endTime, time) > TOLERANCE_MS)
        return {AgentIsValidPoint(track->end) ? track->end : history.back().point};
    usize startIndex = history.size() - 1;
    while (GetElapsedMs(time, history[startIndex].time) > TOLERANCE_MS)
        if (!startIndex--) return {history[0].point};

    ServerState result;
    f32 closestSq = MAX_DISTANCE_SQ;
    bool hasResult = false, isClose = false;
    usize resultIndex = startIndex;
    const auto setResult = [&](usize index, const AgentPoint & position) {
        result = {position};
        if (history[index].IsMoving())
            result = {position, track->GetEnd(index), history[index].moveSpeed, history[index].facing,
                      history[index].velocity};
        resultIndex = index;
        hasResult = true;
    };
    for (usize index = startIndex + 1; index--;) {
        const HistoryEntry & entry = history[index];
        const u32 endTime = track->GetEndTime(index);
        const u32 clampedTime = GetElapsedMs(entry.time, time) < 0 ? entry.time
                                : GetElapsedMs(endTime, time) > 0  ? endTime
                                                                   : time;
        if (!hasResult || (!isClose && GetElapsedMs(time, clampedTime) >= 0))
            setResult(index, track->GetPosition(index, clampedTime));

        AgentPoint position = entry.point;
        bool isInEntry = true;
        if (entry.IsMoving()) {
            const AgentPoint & segmentEnd = track->GetEnd(index);
            f32 fraction = 0;
            if (GetDistanceSq(entry.point, segmentEnd) >= 1)
                MathDistSqPointSegment2T({point.x, point.y}, {entry.point.x, entry.point.y},
                                         {segmentEnd.x, segmentEnd.y}, &fraction);
            const i64 offset =
                i64{MathRoundToInt(fraction * static_cast<f32>(GetElapsedMs(entry.time, endTime)))} -
                GetElapsedMs(entry.time, time);
            const u32 closestTime =
                time + static_cast<u32>(std::clamp<i64>(offset, -TOLERANCE_MS, TOLERANCE_MS));
            isInEntry = GetElapsedMs(entry.time, closestTime) >= 0 && GetElapsedMs(closestTime, endTime) >= 0;
            position = track->GetPosition(index, closestTime);
        }
        // Of equally close entries, the later one counts: a short stop on the way has ended.
        if (const f32 distSq = GetDistanceSq(position, point); isInEntry && distSq < closestSq) {
            setResult(index, position);
            closestSq = distSq;
            isClose = true;
        }
        if ((isClose && !agent.IsMoving()) || GetElapsedMs(entry.time, time) > TOLERANCE_MS) break;
    }
    track->RemoveEntriesBefore(resultIndex);
    return result;
}

void AgentTracker::CorrectMovement(Track * track, CAgent * agent, u32 time) {
    // The player watches the controlled agent closely: it walks where others are teleported.
    constexpr f32 MAX_CORRECTION = 25, MAX_CONTROLLED_CORRECTION = 300;
    if (IsControlledAgent(agent->id)) AdjustCatchUpSpeed(agent, time);
    const AgentPoint point = agent->PointAt(time);
    ServerState serverState = FindServerState(track, *agent, point, time);
    const bool isClose = IsWithinWalkingDistance(
        serverState.point, point, IsControlledAgent(agent->id) ? MAX_CONTROLLED_CORRECTION : MAX_CORRECTION);
    if (!isClose) agent->Place(serverState.point);
    // The player's character runs ahead of the server. When the server then stops it, for example to cast, or leads it
    // elsewhere, it must not turn round to run back. So it is corrected as if it already stood there on the server.
    const AgentPoint end = serverState.target;
    const bool isBeyondEnd =
        (end.x - point.x) * serverState.velocity.x + (end.y - point.y) * serverState.velocity.y < 0;
    if (IsControlledAgent(agent->id) && isClose && isBeyondEnd) serverState = {end};
    if (!AgentIsValidPoint(serverState.target) && isClose && IsControlledAgent(agent->id) &&
        !agent->IsMoving() && GetDistanceSq(serverState.point, point) > 1) {
        // Another agent was in its way here: walks to its position on the server.
        constexpr f32 WALK_SPEED = 0.3f;
        agent->SetMoveSpeed(WALK_SPEED, AGENT_FACING_KEEP);
        agent->MoveTo(serverState.point);
        return;
    }
    if (!AgentIsValidPoint(serverState.target) && isClose && IsControlledAgent(agent->id) &&
        agent->IsMoving() && !HasSameCoords(serverState.point, agent->TargetPoint())) {
        // On the server, it has stopped on a path that it still follows here.
        agent->SetMoveSpeed(agent->MoveSpeed(), AGENT_FACING_KEEP);
        agent->MoveTo(serverState.point);
        return;
    }
    if (!AgentIsValidPoint(serverState.target) ||
        HasSameCoords(serverState.target, isClose ? point : serverState.point))
        return;
    // The speeds differ if the agent has only been walking to a corrected position.
    if (isClose && HasSameCoords(serverState.target, agent->TargetPoint()) &&
        agent->MoveSpeed() == serverState.moveSpeed)
        return;
    const Coord2f remaining = {serverState.target.x - point.x, serverState.target.y - point.y},
                  &velocity = agent->Velocity();
    const bool hasPassedEnd = isClose &&
                              GetDistanceSq(serverState.target, point) <= MAX_CORRECTION * MAX_CORRECTION &&
                              remaining.x * velocity.x + remaining.y * velocity.y < 0;
    // An agent that already stands on the server may have turned there, to its target in a fight.
    const CAgent * const serverAgent = AgentFind(WORLD_SYNC, agent->id);
    const bool hasStopped = !IsControlledAgent(agent->id) && serverAgent && !serverAgent->IsMoving();
    const bool keepsFacing = hasPassedEnd || hasStopped;
    agent->SetMoveSpeed(serverState.moveSpeed, keepsFacing ? u32{AGENT_FACING_KEEP} : serverState.facing);
    agent->MoveTo(serverState.target);
    if (hasStopped) agent->SetFacing(serverAgent->FacingAt(AgentGetTime()), AGENT_FACING_AHEAD);
}

// On the server, another agent may have been in the way of the player's character. Once both stand, the server takes
// control, and the character walks to its position there. Not during a stall: the server has not received the last
// moves yet.
void AgentTracker::ReturnControlWhenIdle(const CAgent & agent, u32 ms) {
    constexpr u32 MAX_IDLE_MS = 1500;
    static_assert(MAX_IDLE_MS > AGENT_STALL_MS);
    const CAgent * serverAgent = AgentFind(WORLD_SYNC, agent.id);
    const bool isIdle = serverAgent && !serverAgent->IsMoving() && !agent.IsMoving() &&
                        AgentGetContext().syncIdleMs < AGENT_STALL_MS;
    m_idleMs = isIdle ? m_idleMs + ms : 0;
    if (m_idleMs >= MAX_IDLE_MS) ReturnControlToServer(agent.id);
}

void AgentTracker::Update(u32 ms) {
    constexpr i32 REFRESH_MS = 3333;
    const u32 now = AgentGetContext().worlds[WORLD_ASYNC].timers.GetTime();
    for (u32 id = 0; id < m_tracks.size(); ++id) {
        if (m_tracks[id].history.empty()) continue;
        CAgent * const agent = AgentFind(WORLD_ASYNC, id);
        if (!agent || agent->IsDestroying()) continue;
        m_tracks[id].isPlayerControlled ? ReturnControlWhenIdle(*agent, ms)
                                        : CorrectMovement(&m_tracks[id], agent, now);
        Track & track = m_tracks[id];
        const CAgent * recordedAgent = track.isPlayerControlled ? agent : AgentFind(WORLD_SYNC, id);
        if (!track.history.empty() && recordedAgent &&
            GetElapsedMs(track.history.back().time, now) > REFRESH_MS)
            RecordMovement(&track, *recordedAgent);
    }
}
