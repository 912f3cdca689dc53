// Finds the agent under the mouse, and the next target when the player cycles through them.
#include "engine/agent/agrecord.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avview.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

// --- Agent under the mouse ----------------------------------------------------------------------------

// True if the ray passes close enough to show the agent's name. The tolerance grows with the distance.
static bool IsNearRay(const CAvView & view, const AvRay & ray, f32 maxDistance, f32 spread) {
    const Coord2f offset = {ray.origin.x - view.Position().x, ray.origin.y - view.Position().y};
    const Coord2f direction = {ray.direction.x, ray.direction.y};
    const f32 lengthSq = direction.x * direction.x + direction.y * direction.y;
    if (!view.FadeAlpha() || !(lengthSq > 0)) return false;
    const f32 distance = -(offset.x * direction.x + offset.y * direction.y) / lengthSq;
    if (distance < 0 || distance > maxDistance) return false;
    const f32 tolerance = distance * spread, z = ray.origin.z + distance * ray.direction.z;
    return std::fabs(direction.x * offset.y - direction.y * offset.x) / lengthSq <=
               view.Radius() + tolerance &&
           z >= view.Position().z - view.Height() - tolerance && z <= view.Position().z + tolerance;
}

// slope: of the cone around the ray that counts as a hit.
static f32 IntersectRenderables(const CAvView & view, const AvRay & ray, f32 distance, f32 slope) {
    if (!view.FadeAlpha() || !view.IsPosed()) return INFINITE;
    bool isHit = false;
    for (u32 i = 0; i < view.renderableCount; ++i)
        isHit |= GrModelIntersectRay(ManagerGetRenderable(view.firstRenderable + i), ray.origin,
                                     ray.direction, slope, &distance);
    return isHit ? distance : INFINITE;
}

// Characters that cover this agent's name if they are in front of it. A click only selects friends. So they do not cover
// the names of others, whom the player wants to talk to or to attack.
static AvMask GetCoveringCharacters(u32 namedAgent) {
    constexpr AvMask FOES_AND_NPCS = AvAllegianceMask(CHAR_ENEMY) | AvAllegianceMask(CHAR_NEUTRAL),
                     FRIENDS = AV_TYPE_CHAR & ~FOES_AND_NPCS;
    return AvFilter(namedAgent, FRIENDS) ? u32{AV_TYPE_CHAR} : FOES_AND_NPCS;
}

static f32 GetDistance(const Coord3f & from, const CAvView & to) {
    const Coord3f offset = to.Position() - from;
    return std::sqrt(MathDot3(offset, offset));
}
static bool IsBehindProp(const AvRay & ray, f32 distance) {
    u32 prop;
    return MapQueryPropRay(ray.origin, ray.direction, &distance, &prop);
}

u32 AvPick(AvMask mask, const Coord2f & screen, u32 namedAgent) {
    constexpr f32 MAX_DISTANCE = 5000, MIN_DISTANCE = 500, FOCUS_FRACTION = 0.9f, PENALTY_DISTANCE = 200;
    // Tolerance of the mouse per unit of distance, before and while the agent is under it
    constexpr f32 ENTER_SPREAD = 0.025f, LEAVE_SPREAD = 0.125f;
    constexpr f32 EXACT = 0, TOLERANT = 0.01f;  // slopes for IntersectRenderables
    const Coord3f origin = GrTransformViewToWorldPoint(screen.x, screen.y, GR_NEAR_PLANE);
    const AvRay ray = {
        origin, MathNormalizeCopy(GrTransformViewToWorldPoint(screen.x, screen.y, GR_FAR_PLANE) - origin)};
    f32 length = MAX_DISTANCE;
    MapQueryTerrainRay(ray.origin, ray.direction, &length);
    length = std::min(length, MAX_DISTANCE);

    // Ignores agents between the camera and the player's character, except in first person.
    f32 minDistance = MIN_DISTANCE, minShapeDistance = 20;
    if (const CAvView * focus = ManagerFindAgent(AvGetFocusAgent())) {
        minDistance = FOCUS_FRACTION * GetDistance(origin, *focus);
        // The body of an attacker can reach behind the near plane, where the ray begins.
        if (!focus->FadeAlpha()) minDistance = minShapeDistance = -INFINITE;
    }
    // What the mouse points at precedes bodies, which are wider than what is visible. In a crowd, a click on one person
    // would often select another.
    struct {
        u32 agent = 0;
        f32 score;
    } visible{.score = length}, body = visible, near = visible;
    const CAvView * const named = ManagerFindAgent(namedAgent);
    if (named) visible = {namedAgent, std::min(GetDistance(origin, *named), length)};
    const AvMask coveringMask = named ? GetCoveringCharacters(namedAgent) : 0;
    const auto addHit = [](auto * best, u32 agent, f32 score, f32 minScore) {
        if (score > minScore && score <= best->score) *best = {agent, score};
    };
    for (u32 agent = 0; agent < ManagerGetAgentEnd(); ++agent) {
        CAvView * const view = ManagerFindAgent(agent);
        if (!view) continue;
        f32 penalty = 0;
        // Agents behind a wall can be selected by their name plates.
        const bool isCandidate = (view->isVisible || view->HasNamePlate()) && view->Filter(mask, &penalty);
        const f32 spread = view->Flags() & AV_FLAG_UNDER_CURSOR ? LEAVE_SPREAD : ENTER_SPREAD;
        const bool isUnderCursor =
            isCandidate && (agent == namedAgent || IsNearRay(*view, ray, length, spread));
        // While the cursor is on a name, others neither appear nor disappear: both could move it away from the cursor.
        if (!named || agent == namedAgent || !isCandidate)
            view->SetFlags(AV_FLAG_UNDER_CURSOR, isUnderCursor && AvIsShown());
        if (!isCandidate || !view->isVisible) continue;
        const auto getScore = [&](f32 distance) {
            return std::min(penalty * PENALTY_DISTANCE + distance, length);
        };
        f32 distance = length;
        if (view->Intersect(ray, &distance)) addHit(&body, agent, getScore(distance), minDistance);
        const bool canBeHit = isUnderCursor && (!named || AvFilter(agent, coveringMask));
        const f32 visibleDistance = canBeHit ? IntersectRenderables(*view, ray, length, EXACT) : INFINITE;
        if (visibleDistance < INFINITE) addHit(&visible, agent, getScore(visibleDistance), minDistance);
        if (visible.agent || body.agent) continue;
        const f32 nearDistance = IntersectRenderables(*view, ray, length, TOLERANT);
        if (nearDistance < INFINITE) addHit(&near, agent, getScore(nearDistance), minShapeDistance);
    }
    // Names are drawn on walls, too. Characters behind the wall must not cover them.
    if (named && visible.agent != namedAgent && IsBehindProp(ray, visible.score)) return namedAgent;
    return visible.agent ? visible.agent : body.agent ? body.agent : near.agent;
}

// --- Cycling through targets --------------------------------------------------------------------------

static struct {
    AvMask mask = 0;
    u32 currentTarget = 0;
    TArray<u32> visitedAgents = {};  // in the order of the cycle
} s_cycle;

void AvTargetReset() {
    s_cycle.mask = 0;
    s_cycle.currentTarget = 0;
    s_cycle.visitedAgents.Clear();
}
enum CycleDirection {
    FORWARD,
    BACKWARD
};

static bool StartCycle(AvMask mask) {  // false: no focus, so no distances
    if (!AvGetFocusAgent()) return false;
    if (mask != s_cycle.mask) AvTargetReset();
    s_cycle.mask = mask;
    return true;
}

// Distance from the focus, plus an amount for the angle to its facing. INFINITE: not a candidate.
static f32 ScoreTarget(u32 agent) {
    constexpr f32 MAX_SCORE = 4500, PENALTY_DISTANCE = 750,
                  DISTANCE_PER_RADIAN = 10 / std::numbers::pi_v<f32>;
    CAvView * const view = ManagerFindAgent(agent);
    const CAvView * const focus = ManagerFindAgent(AvGetFocusAgent());
    f32 penalty = 0;
    if (!view || !focus || !view->Filter(s_cycle.mask, &penalty)) return INFINITE;
    const Coord3f offset = view->Position() - focus->Position();
    const f32 angle =
        AvWrapAngle(std::atan2(offset.y, offset.x) - std::atan2(focus->Facing().y, focus->Facing().x));
    const f32 score =
        std::fabs(angle) * DISTANCE_PER_RADIAN + std::hypot(offset.x, offset.y) + penalty * PENALTY_DISTANCE;
    return score <= MAX_SCORE ? score : INFINITE;
}
static bool IsCandidate(u32 agent) { return ScoreTarget(agent) != INFINITE; }

static u32 FindVisitedIndex(u32 agent) {  // the number of visited agents: not found
    u32 index = 0;
    while (index < s_cycle.visitedAgents.Count() && s_cycle.visitedAgents[index] != agent) ++index;
    return index;
}
// Adds it at the end or start of the cycle.
static u32 SetCurrentTarget(u32 agent, CycleDirection direction) {
    const u32 index = FindVisitedIndex(agent);
    if (index < s_cycle.visitedAgents.Count()) s_cycle.visitedAgents.Delete(index);
    s_cycle.visitedAgents.Insert(direction == FORWARD ? s_cycle.visitedAgents.Count() : 0, agent);
    return s_cycle.currentTarget = agent;
}

// Returns the first visited agent from the index on that is still a candidate, and removes the others on the way.
static u32 FindVisitedCandidate(u32 index, CycleDirection direction) {
    while (index < s_cycle.visitedAgents.Count()) {
        const u32 agent = s_cycle.visitedAgents[index];
        if (IsCandidate(agent)) return agent;
        s_cycle.visitedAgents.Delete(index);
        if (direction == BACKWARD) --index;
    }
    return 0;
}

static u32 FindUnvisitedCandidate(CycleDirection direction) {
    u32 bestTarget = 0;
    f32 bestScore = 0;
    for (u32 agent = 1; agent < ManagerGetAgentEnd(); ++agent) {
        const f32 score = ScoreTarget(agent);
        if (score == INFINITE || FindVisitedIndex(agent) < s_cycle.visitedAgents.Count()) continue;
        if (bestTarget && (direction == FORWARD ? score > bestScore : score < bestScore)) continue;
        bestTarget = agent;
        bestScore = score;
    }
    return bestTarget;
}

static u32 CycleTarget(AvMask mask, CycleDirection direction) {
    if (!StartCycle(mask)) return 0;
    const u32 previous = s_cycle.currentTarget, index = FindVisitedIndex(previous);
    if (previous)
        if (const u32 agent = FindVisitedCandidate(direction == FORWARD ? index + 1 : index - 1, direction))
            return s_cycle.currentTarget = agent;
    if (const u32 agent = FindUnvisitedCandidate(direction)) return SetCurrentTarget(agent, direction);
    const u32 firstIndex = direction == FORWARD ? 0 : s_cycle.visitedAgents.Count() - 1;
    const u32 agent = previous ? FindVisitedCandidate(firstIndex, direction) : 0;
    return agent ? SetCurrentTarget(agent, direction) : s_cycle.currentTarget = 0;
}

static bool ProjectToScreen(const CAvView & view, Coord2f * screen) {  // false: behind the camera
    const Coord3f point = GrMatrixTransformPoint(
        GrTransformGetMatrix(GR_TRANSFORM_CAMERA),
        GrMatrixTransformPoint(GrTransformGetMatrix(GR_TRANSFORM_VIEW), view.Centre()));
    if (!(point.z > 0)) return false;
    *screen = {point.x / point.z, point.y / point.z};
    return true;
}

// The next target to one side of the screen. After the last one, continues at the other edge.
constexpr f32 RIGHT = 1, LEFT = -1;
static u32 CycleSideways(AvMask mask, f32 directionSign) {
    if (!StartCycle(mask)) return 0;
    Coord2f screen = {};
    const CAvView * const current = ManagerFindAgent(s_cycle.currentTarget);
    if (!current || !ProjectToScreen(*current, &screen)) screen = {};
    const f32 currentX = screen.x * directionSign;
    u32 nextTarget = 0, wrappedTarget = 0;
    f32 nextX = 1, wrappedX = 1;
    for (u32 agent = 1; agent < ManagerGetAgentEnd(); ++agent) {
        if (agent == s_cycle.currentTarget || !IsCandidate(agent) ||
            !ProjectToScreen(*ManagerFindAgent(agent), &screen))
            continue;
        const f32 x = screen.x * directionSign;
        if (std::fabs(x) > 1 || std::fabs(screen.y) > 1) continue;
        if (x > currentX && x < nextX) {
            nextTarget = agent;
            nextX = x;
        } else if (x <= currentX && x < wrappedX) {
            wrappedTarget = agent;
            wrappedX = x;
        }
    }
    const u32 agent = nextTarget ? nextTarget : wrappedTarget;
    return agent ? SetCurrentTarget(agent, FORWARD) : s_cycle.currentTarget;
}

static u32 CycleToNearest(AvMask mask) {
    constexpr f32 MAX_SCORE = 4500;
    AvTargetReset();
    if (!StartCycle(mask)) return 0;
    u32 bestTarget = 0;
    f32 bestScore = MAX_SCORE;
    for (u32 agent = 1; agent < ManagerGetAgentEnd(); ++agent) {
        const f32 score = ScoreTarget(agent);
        if (score >= bestScore) continue;
        bestTarget = agent;
        bestScore = score;
    }
    return bestTarget ? SetCurrentTarget(bestTarget, FORWARD) : 0;
}

void AvTargetForget(u32 agent) {
    const u32 index = FindVisitedIndex(agent);
    if (index == s_cycle.visitedAgents.Count()) return;
    if (agent == s_cycle.currentTarget) {
        s_cycle.currentTarget = FindVisitedCandidate(index + 1, FORWARD);
        if (!s_cycle.currentTarget) s_cycle.currentTarget = FindVisitedCandidate(index - 1, BACKWARD);
    }
    s_cycle.visitedAgents.Delete(FindVisitedIndex(agent));
}

// --- Commands -----------------------------------------------------------------------------------------

static u32 SelectTarget(u32 agent) {
    AvSelectSetTarget(agent);
    return agent;
}
u32 AvTargetNearest(AvMask mask) { return SelectTarget(CycleToNearest(mask)); }
u32 AvTargetNext(AvMask mask) { return SelectTarget(CycleTarget(mask, FORWARD)); }
u32 AvTargetPrevious(AvMask mask) { return SelectTarget(CycleTarget(mask, BACKWARD)); }
u32 AvTargetRight(AvMask mask) { return SelectTarget(CycleSideways(mask, RIGHT)); }
u32 AvTargetLeft(AvMask mask) { return SelectTarget(CycleSideways(mask, LEFT)); }
void AvTargetClear() {
    AvTargetReset();
    AvSelectSetTarget(NO_AGENT);
    AvSelectSetHover(NO_AGENT);
}
