#include "engine/agent/agtrack.h"
#include "engine/agent/agint.h"
#include <cmath>

static constexpr i32 TOLERANCE_MS = 250;

static f32 DistSq(const AgentPoint & a, const AgentPoint & b) {
    const f32 dx = a.x - b.x, dy = a.y - b.y;
    return dx * dx + dy * dy;
}
static bool IsSamePlace(const AgentPoint & a, const AgentPoint & b) { return a.x == b.x && a.y == b.y; }

// On foot. The map searches a way only when the straight one is short enough, and worth it.
static bool IsWithin(const AgentPoint & a, const AgentPoint & b, f32 limit) {
    const f32 distSq = DistSq(a, b);
    // Not on a floor above it, or one that ends elsewhere.
    const bool isThere = distSq <= 1 && a.plane == b.plane;
    return distSq <= limit * limit && (isThere || MapQueryPathLength(a, b, limit, false) <= limit);
}

static i32 Since(u32 earlier, u32 later) { return static_cast<i32>(later - earlier); }

static const AgentPoint & GoalOf(const CAgent & agent) {
    return agent.IsMoving() ? agent.TargetPoint() : agent.Point();
}

// --- the record

AgentTracker::Track & AgentTracker::Get(u32 agent) {
    if (agent >= m_tracks.size()) m_tracks.resize(agent + 1);
    return m_tracks[agent];
}

void AgentTracker::Record(Track * track, const CAgent & agent) {
    constexpr i32 ANEW_MS = 2500, FORGET_MS = 5000;
    const u32 now = AgentGetContext().worlds[agent.world].timers.GetTime();
    if (!AgentIsPoint(agent.Point())) return;
    const AgentPoint point = agent.PointAt(now), end = agent.IsMoving() ? agent.SegmentPoint() : point;
    const u32 endTime = agent.IsMoving() ? agent.StopTime() : now;
    const Step step = {
        now, point, agent.Velocity(), agent.MaxSpeed(), agent.MoveSpeed(), agent.Facing(), GoalOf(agent)};
    if (!track->steps.empty()) {
        const Step & last = track->steps.back();
        const bool isSame = Since(last.time, now) <= ANEW_MS && AgentIsSamePoint(track->end, end) &&
                            last.velocity.x == step.velocity.x && last.velocity.y == step.velocity.y &&
                            last.maxSpeed == step.maxSpeed && last.moveSpeed == step.moveSpeed &&
                            last.facing == step.facing;
        if (isSame && agent.IsMoving()) return;
        track->endTime = endTime;
        if (isSame) return;
    }
    track->end = end;
    track->endTime = endTime;
    constexpr usize MOST_STEPS = 1000;  // while the server's clock stands, none is old
    usize old = track->steps.size() >= MOST_STEPS;
    while (old + 1 < track->steps.size() && Since(track->steps[old + 1].time, now) > FORGET_MS) ++old;
    track->ForgetBefore(old);
    track->steps.push_back(step);
}

AgentPoint AgentTracker::Track::At(usize step, u32 time) const {
    if (time == EndTimeOf(step)) return EndOf(step);
    const Step & from = steps[step];
    const f32 dt = 0.001f * static_cast<f32>(Since(from.time, time));
    return {from.point.x + from.velocity.x * dt, from.point.y + from.velocity.y * dt, from.point.plane};
}

void AgentTracker::OnMove(const CAgent & agent) {
    Track & track = Get(agent.id);
    if (track.isControlled && agent.world == WORLD_SYNC) {
        if (FollowsPlayer(&track, agent) || IsJustTaken(agent.id)) return;
        Release(agent.id);
        if (CAgent * own = AgentFind(WORLD_ASYNC, agent.id)) own->Stop();  // his own way has ended
    } else if (track.isControlled || agent.world == WORLD_SYNC) {
        Record(&track, agent);
    }
}

void AgentTracker::OnRemove(u32 agent) {
    if (agent < m_tracks.size()) m_tracks[agent] = {};
    if (agent == m_own) m_own = 0;
}

void AgentTracker::Control(u32 agent) {
    Track & track = Get(agent);
    m_own = agent;
    if (track.isControlled) return;
    // He may have hurried after the server.
    AgentFind(WORLD_ASYNC, agent)->SetMaxSpeed(AgentFind(WORLD_SYNC, agent)->MaxSpeed());
    track.isControlled = true;
    track.steps.clear();
    track.takenTime = AgentGetTime();
}

bool AgentTracker::IsJustTaken(u32 agent) const {
    constexpr i32 HEARD_MS = 500;
    return agent < m_tracks.size() && m_tracks[agent].isControlled &&
           Since(m_tracks[agent].takenTime, AgentGetTime()) < HEARD_MS;
}

void AgentTracker::Release(u32 agent) {
    Track & track = Get(agent);
    track.isControlled = false;
    track.steps.clear();
    if (const CAgent * source = AgentFind(WORLD_SYNC, agent)) Record(&track, *source);
}

// --- the player's own character

// Whether he goes where the player wanted to go, however far off he is after a silence, or rests on the player's way.
bool AgentTracker::FollowsPlayer(Track * track, const CAgent & agent) const {
    constexpr u32 FACING_OF_FOLLOWERS = 9;
    constexpr f32 NEAR = 100;
    if ((agent.IsMoving() && agent.Facing() == FACING_OF_FOLLOWERS) || !AgentIsPoint(agent.Point()))
        return true;
    const AgentPoint & goal = GoalOf(agent);
    const auto isOnWay = [&](const AgentPoint & a, const AgentPoint & b) {
        f32 part = 0;
        if (!AgentIsPoint(b)) return false;
        if (!IsSamePlace(a, b)) MathDistSqPointSegment2T({goal.x, goal.y}, {a.x, a.y}, {b.x, b.y}, &part);
        return IsWithin(
            goal, {a.x + (b.x - a.x) * part, a.y + (b.y - a.y) * part, part >= 0.99f ? b.plane : a.plane},
            NEAR);
    };
    usize oldest = track->steps.size();
    for (usize i = track->steps.size(); i--;)
        if (IsWithin(goal, track->steps[i].target, NEAR) ||
            (!agent.IsMoving() && isOnWay(track->steps[i].point, track->EndOf(i))))
            oldest = i;
    if (oldest == track->steps.size()) return false;
    track->ForgetBefore(oldest);
    return true;
}

// When the server leads him, he may have begun later here: he hurries, or he would fall back with each order, and leap in
// the end.
static void KeepUp(CAgent * own, u32 now) {
    constexpr f32 FASTER = 1.3f, CLOSE = 60;
    const CAgent & theirs = *AgentFind(WORLD_SYNC, own->id);
    const AgentPoint & goal = own->TargetPoint();
    const auto wayLeft = [&](const CAgent & agent) { return std::sqrt(DistSq(agent.PointAt(now), goal)); };
    const bool isBehind = own->IsMoving() && wayLeft(*own) - wayLeft(theirs) > CLOSE;
    const f32 speed = theirs.MaxSpeed() * (isBehind ? FASTER : 1);
    if (own->MaxSpeed() != speed) own->SetMaxSpeed(speed);
}

// --- everybody else

AgentTracker::Place AgentTracker::FindPlace(Track * track, const CAgent & agent, const AgentPoint & point,
                                            u32 time) const {
    constexpr f32 CLOSE_SQ = 625;
    const std::vector<Step> & steps = track->steps;
    if (Since(track->endTime, time) > TOLERANCE_MS)
        return {AgentIsPoint(track->end) ? track->end : steps.back().point};
    usize i = steps.size() - 1;
    while (Since(time, steps[i].time) > TOLERANCE_MS)
        if (!i--) return {steps[0].point};

    Place best;
    f32 bestSq = CLOSE_SQ;
    bool isAny = false, isClose = false;
    usize chosen = i;
    const auto choose = [&](usize step, const AgentPoint & at) {
        best = {at};
        if (steps[step].IsMoving())
            best = {at, track->EndOf(step), steps[step].moveSpeed, steps[step].facing};
        chosen = step;
        isAny = true;
    };
    for (usize step = i + 1; step--;) {
        const Step & from = steps[step];
        const u32 end = track->EndTimeOf(step);
        const u32 compare = Since(from.time, time) < 0 ? from.time : Since(end, time) > 0 ? end : time;
        if (!isAny || (!isClose && Since(time, compare) >= 0)) choose(step, track->At(step, compare));

        AgentPoint at = from.point;
        bool isThere = true;
        if (from.IsMoving()) {
            const AgentPoint & to = track->EndOf(step);
            f32 part = 0;
            if (DistSq(from.point, to) >= 1)
                MathDistSqPointSegment2T({point.x, point.y}, {from.point.x, from.point.y}, {to.x, to.y},
                                         &part);
            const i64 offset =
                i64{MathRoundToInt(part * static_cast<f32>(Since(from.time, end)))} - Since(from.time, time);
            const u32 when = time + static_cast<u32>(std::clamp<i64>(offset, -TOLERANCE_MS, TOLERANCE_MS));
            isThere = Since(from.time, when) >= 0 && Since(when, end) >= 0;
            at = track->At(step, when);
        }
        // As near as a later step: a short rest on his way is over.
        if (const f32 distSq = DistSq(at, point); isThere && distSq < bestSq) {
            choose(step, at);
            bestSq = distSq;
            isClose = true;
        }
        if ((isClose && !agent.IsMoving()) || Since(from.time, time) > TOLERANCE_MS) break;
    }
    track->ForgetBefore(chosen);
    return best;
}

void AgentTracker::Correct(Track * track, CAgent * agent, u32 time) {
    constexpr f32 CLOSE = 25, CLOSE_OF_OWN = 300;  // the player's eye is on him: he goes where others leap
    if (IsOwn(agent->id)) KeepUp(agent, time);
    const AgentPoint point = agent->PointAt(time);
    const Place place = FindPlace(track, *agent, point, time);
    const bool isClose = IsWithin(place.point, point, IsOwn(agent->id) ? CLOSE_OF_OWN : CLOSE);
    if (!isClose) agent->Place(place.point);
    constexpr u32 AS_BEFORE = 0;  // he goes on looking where he looked
    if (!AgentIsPoint(place.end) && isClose && !agent->IsMoving() && DistSq(place.point, point) > 1) {
        // Somebody stood in his way here: he steps aside to where he belongs.
        constexpr f32 WALK = 0.3f;
        agent->SetMoveSpeed(WALK, AS_BEFORE);
        agent->MoveTo(place.point);
        return;
    }
    if (!AgentIsPoint(place.end) && isClose && IsOwn(agent->id) && agent->IsMoving() &&
        !IsSamePlace(place.point, agent->TargetPoint())) {
        // He has stopped there in the middle of a way that he still goes here.
        agent->SetMoveSpeed(agent->MoveSpeed(), AS_BEFORE);
        agent->MoveTo(place.point);
        return;
    }
    if (!AgentIsPoint(place.end) || IsSamePlace(place.end, isClose ? point : place.point)) return;
    // Who was only to step aside goes on as fast as he does there.
    if (isClose && IsSamePlace(place.end, agent->TargetPoint()) && agent->MoveSpeed() == place.moveSpeed)
        return;
    const Coord2f left = {place.end.x - point.x, place.end.y - point.y}, &way = agent->Velocity();
    const bool isPast =
        isClose && DistSq(place.end, point) <= CLOSE * CLOSE && left.x * way.x + left.y * way.y < 0;
    agent->SetMoveSpeed(place.moveSpeed, isPast ? AS_BEFORE : place.facing);
    agent->MoveTo(place.end);
}

// At the server somebody may have stood in the player's way. Once both rest, he takes the steps that are between them; but
// not in a silence, in which the server has not heard of his last ones.
void AgentTracker::Settle(const CAgent & own, u32 ms) {
    constexpr u32 SETTLE_MS = 1500;
    static_assert(SETTLE_MS > AGENT_STALL_MS);
    const CAgent * theirs = AgentFind(WORLD_SYNC, own.id);
    const bool rests =
        theirs && !theirs->IsMoving() && !own.IsMoving() && AgentGetContext().syncIdleMs < AGENT_STALL_MS;
    m_restMs = rests ? m_restMs + ms : 0;
    if (m_restMs >= SETTLE_MS) Release(own.id);
}

void AgentTracker::Update(u32 ms) {
    constexpr i32 ANEW_MS = 3333;
    const u32 now = AgentGetContext().worlds[WORLD_ASYNC].timers.GetTime();
    for (u32 id = 0; id < m_tracks.size(); ++id) {
        if (m_tracks[id].steps.empty()) continue;
        CAgent * const agent = AgentFind(WORLD_ASYNC, id);
        if (!agent || agent->IsDestroying()) continue;
        m_tracks[id].isControlled ? Settle(*agent, ms) : Correct(&m_tracks[id], agent, now);
        Track & track = m_tracks[id];
        const CAgent * source = track.isControlled ? agent : AgentFind(WORLD_SYNC, id);
        if (!track.steps.empty() && source && Since(track.steps.back().time, now) > ANEW_MS)
            Record(&track, *source);
    }
}
