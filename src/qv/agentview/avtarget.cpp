// Who stands under the mouse, and who comes next when the player goes through his targets.
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avview.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

// --- Under the mouse ----------------------------------------------------------------------------------

// Whether a ray passes by so near that the name is shown. The farther away, the less exact the mouse has to be.
static bool PassesNear(const CAvView & view, const AvRay & ray, f32 length, f32 spread) {
    const Coord2f o = {ray.origin.x - view.Position().x, ray.origin.y - view.Position().y};
    const Coord2f d = {ray.direction.x, ray.direction.y};
    const f32 q = d.x * d.x + d.y * d.y;
    if (!view.FadeAlpha() || !(q > 0)) return false;
    const f32 t = -(o.x * d.x + o.y * d.y) / q;
    if (t < 0 || t > length) return false;
    const f32 room = t * spread, z = ray.origin.z + t * ray.direction.z;
    return std::fabs(d.x * o.y - d.y * o.x) / q <= view.Radius() + room &&
           z >= view.Position().z - view.Height() - room && z <= view.Position().z + room;
}

static f32 DistanceToShapes(const CAvView & view, const AvRay & ray, f32 length) {
    constexpr f32 SLOPE = 0.01f;
    if (!view.FadeAlpha() || !view.IsPosed()) return INFINITE;
    bool isHit = false;
    for (u32 i = 0; i < view.shapeCount; ++i)
        isHit |= GrModelIntersectRay(ManagerGetShape(view.firstShape + i), ray.origin, ray.direction, SLOPE,
                                     &length, 0);
    return isHit ? length : INFINITE;
}

u32 AvPick(AvMask mask, const Coord2f & screen) {
    constexpr f32 FARTHEST = 5000, LEAST = 500, LEAST_OF_FOCUS = 0.9f, PENALTY = 200;
    constexpr f32 ENTERS = 0.025f, LEAVES = 0.125f;  // how near the ray passes, a unit of distance
    const Coord3f origin = GrTransformViewToWorldPoint(screen.x, screen.y, false);
    const AvRay ray = {origin,
                       MathNormalizeCopy(GrTransformViewToWorldPoint(screen.x, screen.y, true) - origin)};
    f32 length = FARTHEST;
    MapQueryTerrainRay(ray.origin, ray.direction, &length);
    length = std::min(length, FARTHEST);

    // Nobody is meant who stands between the camera and the player: unless that looks through his own eyes.
    f32 least = LEAST, leastOfShape = 20;
    if (const CAvView * focus = ManagerFindAgent(AvGetFocusAgent())) {
        const Coord3f way = focus->Position() - origin;
        least = LEAST_OF_FOCUS * std::sqrt(MathDot3(way, way));
        if (!focus->FadeAlpha()) least = leastOfShape = 0;
    }
    u32 best = 0, bestShape = 0;
    f32 bestScore = length, bestShapeScore = length;
    for (u32 agent = 0; agent < ManagerGetAgentEnd(); ++agent) {
        CAvView * const view = ManagerFindAgent(agent);
        if (!view) continue;
        f32 penalty = 0;
        // Who is hidden by a wall can be chosen by the name that stands over it.
        const bool isMeant = (view->isSeen || view->HasNamePlate()) && view->Filter(mask, &penalty);
        const f32 spread = view->Flags() & AV_FLAG_UNDER_CURSOR ? LEAVES : ENTERS;
        view->SetFlags(AV_FLAG_UNDER_CURSOR,
                       isMeant && AvIsShown() && PassesNear(*view, ray, length, spread));
        if (!isMeant || !view->isSeen) continue;
        f32 distance = length;
        if (view->Intersect(ray, &distance)) {
            const f32 score = std::min(penalty * PENALTY + distance, length);
            if (score > least && score <= bestScore) {
                best = agent;
                bestScore = score;
            }
        }
        if (best) continue;
        const f32 far = DistanceToShapes(*view, ray, length);
        if (far == INFINITE) continue;
        const f32 score = std::min(penalty * PENALTY + far, length);
        if (score <= leastOfShape || score > bestShapeScore) continue;
        bestShape = agent;
        bestShapeScore = score;
    }
    return best ? best : bestShape;
}

// --- One after another --------------------------------------------------------------------------------

static struct {
    AvMask mask = 0;
    u32 current = 0;
    TArray<u32> visited = {};  // in the order in which they come again
} s_cycle;

void AvTargetReset() {
    s_cycle.mask = 0;
    s_cycle.current = 0;
    s_cycle.visited.Clear();
}
static bool Begin(AvMask mask) {  // false: there is nobody to whom others could be near
    if (!AvGetFocusAgent()) return false;
    if (mask != s_cycle.mask) AvTargetReset();
    s_cycle.mask = mask;
    return true;
}

// How far away somebody is, and how far to the side; infinity: he is not meant.
static f32 ScoreOf(u32 agent) {
    constexpr f32 FARTHEST = 4500, PENALTY = 750, PER_RADIAN = 10 / std::numbers::pi_v<f32>;
    CAvView * const view = ManagerFindAgent(agent);
    const CAvView * const focus = ManagerFindAgent(AvGetFocusAgent());
    f32 penalty = 0;
    if (!view || !focus || !view->Filter(s_cycle.mask, &penalty)) return INFINITE;
    const Coord3f away = view->Position() - focus->Position();
    const f32 turn =
        AvWrapAngle(std::atan2(away.y, away.x) - std::atan2(focus->Facing().y, focus->Facing().x));
    const f32 score = std::fabs(turn) * PER_RADIAN + std::hypot(away.x, away.y) + penalty * PENALTY;
    return score <= FARTHEST ? score : INFINITE;
}
static bool IsMeant(u32 agent) { return ScoreOf(agent) != INFINITE; }

static u32 IndexOf(u32 agent) {  // of the visited; their number: it is none of them
    u32 index = 0;
    while (index < s_cycle.visited.Count() && s_cycle.visited[index] != agent) ++index;
    return index;
}
static u32 MakeCurrent(u32 agent, bool isAtEnd) {
    const u32 index = IndexOf(agent);
    if (index < s_cycle.visited.Count()) s_cycle.visited.Delete(index);
    s_cycle.visited.Insert(isAtEnd ? s_cycle.visited.Count() : 0, agent);
    return s_cycle.current = agent;
}

// The first one from a place on who is still meant. Who is not any more leaves on the way.
static u32 FindVisited(u32 index, bool isForward) {
    while (index < s_cycle.visited.Count()) {
        const u32 agent = s_cycle.visited[index];
        if (IsMeant(agent)) return agent;
        s_cycle.visited.Delete(index);
        if (!isForward) --index;
    }
    return 0;
}

static u32 FindNew(bool isForward) {
    u32 best = 0;
    f32 bestScore = 0;
    for (u32 agent = 1; agent < ManagerGetAgentEnd(); ++agent) {
        const f32 score = ScoreOf(agent);
        if (score == INFINITE || IndexOf(agent) < s_cycle.visited.Count()) continue;
        if (best && (isForward ? score > bestScore : score < bestScore)) continue;
        best = agent;
        bestScore = score;
    }
    return best;
}

static u32 Step(AvMask mask, bool isForward) {
    if (!Begin(mask)) return 0;
    const u32 previous = s_cycle.current, index = IndexOf(previous);
    if (previous)
        if (const u32 agent = FindVisited(isForward ? index + 1 : index - 1, isForward))
            return s_cycle.current = agent;
    if (const u32 agent = FindNew(isForward)) return MakeCurrent(agent, isForward);
    const u32 agent = previous ? FindVisited(isForward ? 0 : s_cycle.visited.Count() - 1, isForward) : 0;
    return agent ? MakeCurrent(agent, isForward) : s_cycle.current = 0;
}

static bool Project(const CAvView & view, Coord2f * screen) {  // false: it is behind the camera
    const Coord3f point = GrMatrixTransformPoint(
        GrTransformGetMatrix(GR_TRANSFORM_CAMERA),
        GrMatrixTransformPoint(GrTransformGetMatrix(GR_TRANSFORM_VIEW), view.Middle()));
    if (!(point.z > 0)) return false;
    *screen = {point.x / point.z, point.y / point.z};
    return true;
}

// The nearest on one side of the screen; behind the last one comes the farthest of the other side.
static u32 Sideways(AvMask mask, f32 side) {
    if (!Begin(mask)) return 0;
    Coord2f at = {};
    const CAvView * const current = ManagerFindAgent(s_cycle.current);
    if (!current || !Project(*current, &at)) at = {};
    const f32 from = at.x * side;
    u32 best = 0, wrapped = 0;
    f32 bestX = 1, wrappedX = 1;
    for (u32 agent = 1; agent < ManagerGetAgentEnd(); ++agent) {
        if (agent == s_cycle.current || !IsMeant(agent) || !Project(*ManagerFindAgent(agent), &at)) continue;
        const f32 x = at.x * side;
        if (std::fabs(x) > 1 || std::fabs(at.y) > 1) continue;
        if (x > from && x < bestX) {
            best = agent;
            bestX = x;
        } else if (x <= from && x < wrappedX) {
            wrapped = agent;
            wrappedX = x;
        }
    }
    const u32 agent = best ? best : wrapped;
    return agent ? MakeCurrent(agent, true) : s_cycle.current;
}

static u32 Nearest(AvMask mask) {
    constexpr f32 FARTHEST = 4500;
    AvTargetReset();
    if (!Begin(mask)) return 0;
    u32 best = 0;
    f32 bestScore = FARTHEST;
    for (u32 agent = 1; agent < ManagerGetAgentEnd(); ++agent) {
        const f32 score = ScoreOf(agent);
        if (score >= bestScore) continue;
        best = agent;
        bestScore = score;
    }
    return best ? MakeCurrent(best, true) : 0;
}

void AvTargetForget(u32 agent) {
    const u32 index = IndexOf(agent);
    if (index == s_cycle.visited.Count()) return;
    if (agent == s_cycle.current) {
        s_cycle.current = FindVisited(index + 1, true);
        if (!s_cycle.current) s_cycle.current = FindVisited(index - 1, false);
    }
    s_cycle.visited.Delete(IndexOf(agent));
}

// --- What players ask for -----------------------------------------------------------------------------

static u32 Select(u32 agent) {
    AvSelectSetTarget(agent);
    return agent;
}
u32 AvTargetNearest(AvMask mask) { return Select(Nearest(mask)); }
u32 AvTargetNext(AvMask mask) { return Select(Step(mask, true)); }
u32 AvTargetPrevious(AvMask mask) { return Select(Step(mask, false)); }
u32 AvTargetRight(AvMask mask) { return Select(Sideways(mask, 1)); }
u32 AvTargetLeft(AvMask mask) { return Select(Sideways(mask, -1)); }
void AvTargetClear() {
    AvTargetReset();
    AvSelectSetTarget(0);
    AvSelectSetHover(0);
}
