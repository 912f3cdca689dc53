#include "qv/ui/game/camera/gmcamsolve.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/map.h"
#include <algorithm>

namespace {

constexpr f32 PI = 3.14159265f, DEFAULT_TENSION = 6, SMOOTHING_RATE = 10;
constexpr f32 MAX_Z = -20;  // the lowest position of eyes and target: z points down

f32 Lerp(f32 from, f32 to, f32 t) { return from + (to - from) * t; }

f32 LerpAngle(f32 from, f32 to, f32 t) {
    f32 a = CamWrapAngle(from);
    const f32 b = CamWrapAngle(to);
    if (b - a > PI) a += 2 * PI;
    if (a - b > PI) a -= 2 * PI;
    return Lerp(a, b, t);
}

f32 GetDistanceSq(const Coord3f & a, const Coord3f & b) {
    const Coord3f difference = MathSub3(a, b);
    return MathDot3(difference, difference);
}

// Also true if one of them is CAM_UNSET.
bool IsTeleport(const Coord3f & from, const Coord3f & to) {
    constexpr f32 MIN_TELEPORT_DISTANCE = 500;
    return !(GetDistanceSq(from, to) < MIN_TELEPORT_DISTANCE * MIN_TELEPORT_DISTANCE);
}

Coord3f CalcEyePosition(const Coord3f & target, f32 distance, const Coord2f & direction, f32 pitch) {
    const f32 horizontal = distance * std::cos(pitch);
    return {target.x - direction.x * horizontal, target.y - direction.y * horizontal,
            target.z - distance * std::sin(pitch)};  // negative z is up
}

}  // namespace

f32 CamWrapAngle(f32 angle) {
    if (angle < -3 * PI || angle > 3 * PI) angle = std::fmod(angle, 2 * PI);
    if (angle > PI) angle -= 2 * PI;
    if (angle < -PI) angle += 2 * PI;
    return angle;
}

void CamUnwrapYaw(CamState * state) {
    if (state->yaw == CAM_UNSET || state->yawGoal == CAM_UNSET) return;
    if (state->yaw - state->yawGoal > PI)
        state->yaw -= 2 * PI;
    else if (state->yawGoal - state->yaw > PI)
        state->yaw += 2 * PI;
}

// --- smoothed points ----------------------------------------------------------------------------------

void CamSmoothPoint::SmoothTowards(f32 seconds, f32 maxSpeed, f32 rate, const Coord3f & newGoal,
                                   CamSnapping snapping) {
    if (current.x == CAM_UNSET || (snapping == CAM_SNAP_IF_FAR && IsTeleport(goal, newGoal)))
        return SnapTo(newGoal);
    goal = newGoal;
    const Coord3f step = MathSub3(MathLerp3(current, goal, CamLerpWeight(rate, seconds)), current);
    const f32 length = std::sqrt(MathDot3(step, step)), maxLength = seconds * maxSpeed;
    current = CamAddScaled(current, step, length > maxLength ? maxLength / length : 1);
}

void CamSmoothPoint::OrbitTowards(f32 seconds, const Coord3f & newGoal, const Coord3f & centre) {
    struct Spherical {
        f32 radius, azimuth, elevation;
    };
    const auto toSpherical = [&](const Coord3f & point) -> Spherical {
        const Coord3f offset = MathSub3(point, centre);
        const f32 radius = std::sqrt(MathDot3(offset, offset));
        return {radius, std::atan2(offset.y, offset.x),
                radius > 0 ? std::asin(std::fmin(1.0f, std::fmax(-1.0f, offset.z / radius))) : 0.0f};
    };
    if (current.x == CAM_UNSET || IsTeleport(goal, newGoal)) return SnapTo(newGoal);
    goal = newGoal;
    const Spherical from = toSpherical(current), to = toSpherical(goal);
    const f32 t = CamLerpWeight(SMOOTHING_RATE, seconds);
    const f32 radius = Lerp(from.radius, to.radius, t), azimuth = LerpAngle(from.azimuth, to.azimuth, t);
    const f32 elevation = Lerp(from.elevation, to.elevation, t), horizontal = radius * std::cos(elevation);
    current = {centre.x + horizontal * std::cos(azimuth), centre.y + horizontal * std::sin(azimuth),
               centre.z + radius * std::sin(elevation)};
}

void CamStateReset(CamState * state, f32 fov) {
    state->flags &= ~u32{CAM_FLAG_HOLD_FACING};
    state->yaw = state->persistentYaw = CAM_UNSET;
    state->tension = DEFAULT_TENSION;
    state->ageTimer = state->heightGoal = 0;
    state->fov = state->fovGoal = fov;
    state->eye = state->reverseEye = state->target = {};
}

// Interpolates from nearPitch to farPitch. The pitch changes most at short distances.
f32 CamPitchForDistance(const CamState & state, f32 distance) {
    constexpr f32 EXPONENT = 0.35f;
    const auto ease = [&](f32 d) { return std::pow(std::fmax(d + 1 - state.nearDistance, 1), EXPONENT); };
    const f32 eased = ease(distance) - 1, easedFar = ease(state.farDistance) - 1;
    const f32 t = easedFar > 0 ? std::fmin(eased / easedFar, 1) : eased > 0 ? 1 : 0;
    return Lerp(state.nearPitch, state.farPitch, t);
}

// --- pitch limit over hills ---------------------------------------------------------------------------
//
// The line of sight is z = slope * horizontal distance from the target. It must pass above the
// terrain, with a clearance that grows towards the eye.

namespace {

struct ProfilePoint {
    f32 horizontal;
    f32 z;
};

// Returns the slope to the point between `from` and `to` where the terrain is as far from the target as the eye, or
// `slope` if that line is still above the terrain there.
f32 GetSlopeAtEyeDistance(const ProfilePoint & from, const ProfilePoint & to, f32 slope, f32 distance) {
    const f32 terrainSlope = (to.z - from.z) / (to.horizontal - from.horizontal),
              intercept = from.z - terrainSlope * from.horizontal, distanceSq = distance * distance;
    // Horizontal distance at which the line of sight meets the terrain. Beyond the eye, that does not matter.
    const f32 crossing = slope == terrainSlope ? to.horizontal : intercept / (slope - terrainSlope);
    if (crossing * crossing * (1 + slope * slope) >= distanceSq) return slope;
    // Quadratic equation for the point of the terrain that is as far from the target as the eye.
    const f32 linear = 2 * terrainSlope * intercept, quadratic = 1 + terrainSlope * terrainSlope,
              discriminant = linear * linear - 4 * quadratic * (intercept * intercept - distanceSq);
    const f32 horizontal = discriminant >= 0 ? (std::sqrt(discriminant) - linear) / (2 * quadratic) : 0;
    return horizontal > 0 ? (terrainSlope * horizontal + intercept) / horizontal : slope;
}

f32 LimitSlope(CamState * state, const Coord2f & towardsEye, f32 slope, f32 distance,
               const Coord3f & target) {
    constexpr f32 CLEARANCE = 40, MIN_HORIZONTAL_DISTANCE = 25;
    TArray<Coord3f> & profile = state->terrainProfile;
    profile.Clear();
    if (!MapQueryTerrainLine({target.x, target.y},
                             {target.x + towardsEye.x * distance, target.y + towardsEye.y * distance},
                             &profile) ||
        profile.Count() < 2)
        return slope;
    const auto getPoint = [&](u32 i) -> ProfilePoint {
        const Coord3f & point = profile[i];
        const f32 horizontal = std::hypot(point.x - target.x, point.y - target.y);
        return {horizontal, point.z - CLEARANCE * horizontal / distance - target.z};
    };
    ProfilePoint previous = getPoint(0);
    const f32 requestedSlope = slope;
    for (u32 i = 1; i < profile.Count(); ++i) {
        ProfilePoint point = getPoint(i);
        const f32 z = std::fmin(requestedSlope * point.horizontal, point.z);
        if (point.horizontal * point.horizontal + z * z >= distance * distance) {
            while (!(point.horizontal > previous.horizontal)) {
                if (++i == profile.Count()) return slope;
                point = getPoint(i);
            }
            return slope * point.horizontal <= point.z
                       ? slope
                       : GetSlopeAtEyeDistance(previous, point, slope, distance);
        }
        if (point.horizontal >= MIN_HORIZONTAL_DISTANCE) slope = std::fmin(slope, point.z / point.horizontal);
        previous = point;
    }
    return slope;
}

// Raises the pitch until the terrain no longer hides the target. direction: from the eye to the target.
f32 LimitPitch(CamState * state, const Coord2f & direction, f32 pitch, f32 distance, const Coord3f & target) {
    if (!(distance > 0)) return pitch;
    const f32 requestedSlope = -std::tan(pitch);
    const f32 slope = LimitSlope(state, {-direction.x, -direction.y}, requestedSlope, distance, target);
    return slope == requestedSlope || !std::isfinite(slope) ? pitch : -std::atan(slope);
}

// --- terrain clearance --------------------------------------------------------------------------------

// These functions sweep a sphere straight down and return the distance at which it touches a point, an edge or a
// triangle. If it misses, the first two return infinity, the last one maxDistance.
f32 SweepSphereDownToPoint(const Coord3f & centre, f32 radius, const Coord3f & point) {
    const Coord3f toPoint = MathSub3(point, centre);
    const f32 heightSq = radius * radius - toPoint.x * toPoint.x - toPoint.y * toPoint.y;
    return heightSq >= 0 ? toPoint.z - std::sqrt(heightSq) : INFINITY;
}

f32 SweepSphereDownToEdge(const Coord3f & centre, f32 radius, const Coord3f & from, const Coord3f & to) {
    const Coord3f edge = MathSub3(to, from), fromToCentre = MathSub3(centre, from), down = {0, 0, 1};
    const f32 length = std::sqrt(MathDot3(edge, edge));
    const Coord3f edgeDirection = {edge.x / length, edge.y / length, edge.z / length};
    const Coord3f centreCross = MathVecCross(fromToCentre, edgeDirection),
                  downCross = MathVecCross(down, edgeDirection);
    // The sphere touches the edge when its centre is `radius` away from the edge's line: a quadratic equation.
    const f32 a = MathDot3(downCross, downCross), b = MathDot3(centreCross, downCross),
              c = MathDot3(centreCross, centreCross) - radius * radius;
    const f32 discriminant = b * b - a * c;
    f32 endpointDistance =
        std::fmin(SweepSphereDownToPoint(centre, radius, from), SweepSphereDownToPoint(centre, radius, to));
    if (!(a > 0) || discriminant < 0) return endpointDistance;
    const f32 edgeDistance = (-b - std::sqrt(discriminant)) / a,
              edgePosition = MathDot3(fromToCentre, edgeDirection) + edgeDistance * edgeDirection.z;
    return edgePosition >= 0 && edgePosition <= length ? std::fmin(endpointDistance, edgeDistance)
                                                       : endpointDistance;
}

f32 SweepSphereDownToTriangle(const Coord3f & centre, f32 radius, const Coord3f (&corners)[3],
                              f32 maxDistance) {
    const Coord3f edge1 = MathSub3(corners[1], corners[0]), edge2 = MathSub3(corners[2], corners[0]);
    const Coord3f normal = MathNormalizeCopy(MathVecCross(edge1, edge2));
    const f32 planeDistance = MathDot3(normal, MathSub3(centre, corners[0])), approachRate = -normal.z;
    if (planeDistance < radius || !(approachRate > 0)) return maxDistance;
    const f32 distance = (planeDistance - radius) / approachRate;
    if (!(distance < maxDistance)) return maxDistance;
    Coord3f contact = CamAddScaled(centre, normal, -radius);
    contact.z += distance;
    // Barycentric coordinates. x and y are enough, because terrain triangles are never vertical.
    const Coord3f offset = MathSub3(contact, corners[0]);
    const f32 area = edge1.x * edge2.y - edge1.y * edge2.x;
    const f32 u = (offset.x * edge2.y - offset.y * edge2.x) / area,
              w = (edge1.x * offset.y - edge1.y * offset.x) / area;
    if (u >= 0 && w >= 0 && u + w < 1) return distance;
    for (u32 i = 0; i < 3; ++i)
        maxDistance =
            std::fmin(maxDistance, SweepSphereDownToEdge(centre, radius, corners[i], corners[(i + 1) % 3]));
    return maxDistance;
}

}  // namespace

Coord3f CamRaiseAboveTerrain(const Coord3f & point, f32 radius) {
    constexpr f32 SWEEP_HEIGHT = 10000;
    const Rect2f mapRect = MapGetRect();
    if (!(point.x >= mapRect.x0 && point.x < mapRect.x1 && point.y >= mapRect.y0 && point.y < mapRect.y1))
        return point;
    const GrRectu vertexRect = MapGetTerrainVertexRect();
    if (vertexRect.x1 < vertexRect.x0 + 2 || vertexRect.y1 < vertexRect.y0 + 2) return point;
    // The range of tiles below the sphere, along one axis.
    const auto getTileRange = [&](f32 position, u32 firstVertex, u32 endVertex, u32 * from, u32 * to) {
        *from = std::max(firstVertex, MathFloorToUnsigned((position - radius) / MAP_TILE_SIZE));
        *to = std::min(endVertex - 1, MathCeilToUnsigned((position + radius) / MAP_TILE_SIZE));
        return *from < *to;
    };
    u32 x0, y0, x1, y1;
    if (!getTileRange(point.x - mapRect.x0, vertexRect.x0, vertexRect.x1, &x0, &x1) ||
        !getTileRange(mapRect.y1 - point.y, vertexRect.y0, vertexRect.y1, &y0, &y1))
        return point;

    constexpr u32 MAX_CORNERS = 8;  // per side: enough for a radius of three tiles
    x1 = std::min(x1, x0 + MAX_CORNERS - 1);
    y1 = std::min(y1, y0 + MAX_CORNERS - 1);
    Coord3f corners[MAX_CORNERS][MAX_CORNERS];
    auto height = MapQueryTerrainGrid({x0, y0, x1 + 1, y1 + 1});
    for (u32 y = y0; y <= y1; ++y)
        for (u32 x = x0; x <= x1; ++x, ++height)
            corners[y - y0][x - x0] = {mapRect.x0 + static_cast<f32>(x) * MAP_TILE_SIZE,
                                       mapRect.y1 - static_cast<f32>(y) * MAP_TILE_SIZE, *height};

    const Coord3f start = {point.x, point.y, point.z - SWEEP_HEIGHT};
    f32 distance = SWEEP_HEIGHT;
    for (u32 y = 0; y < y1 - y0; ++y)
        for (u32 x = 0; x < x1 - x0; ++x) {
            const Coord3f upper[3] = {corners[y][x], corners[y][x + 1], corners[y + 1][x]};
            const Coord3f lower[3] = {corners[y][x + 1], corners[y + 1][x + 1], corners[y + 1][x]};
            distance = std::fmin(distance, SweepSphereDownToTriangle(start, radius, upper, distance));
            distance = std::fmin(distance, SweepSphereDownToTriangle(start, radius, lower, distance));
        }
    return {point.x, point.y, start.z + distance};
}

// --- solver -------------------------------------------------------------------------------------------

namespace {

void MoveToGoals(CamState * state, f32 seconds) {
    constexpr f32 MAX_DEPTH_BELOW_TARGET = 60, MIN_SINE = 0.001f;
    const f32 t = CamLerpWeight(state->tension, seconds);
    state->distanceGoal = std::fmin(std::fmax(state->distanceGoal, state->minDistance), state->maxDistance);
    if (!state->isPitchManual) state->pitchGoal = CamPitchForDistance(*state, state->distanceGoal);
    state->yaw = LerpAngle(state->yaw, state->yawGoal, t);
    state->pitch = LerpAngle(state->pitch, state->pitchGoal, t);
    state->distance = Lerp(state->distance, state->distanceGoal, t);
    state->height = Lerp(state->height, state->heightGoal, t);
    if (state->isPitchManual && state->pitch < 0) {  // looks up: limits how far the eye is below the target
        const f32 maxDistance = MAX_DEPTH_BELOW_TARGET / std::fmax(MIN_SINE, -std::sin(state->pitch));
        state->distance = std::fmax(std::fmin(maxDistance, state->distance), state->minDistance);
    }
}

// Extends the shift to what lifts this eye to MAX_Z.
void ExtendUpwardShift(f32 * shiftZ, const Coord3f & eye) { *shiftZ = std::fmin(*shiftZ, MAX_Z - eye.z); }

// Moves both points horizontally, away from walls in front of the eye and beside it. Otherwise the near clipping plane
// would cut holes into them.
void AvoidCuttingWalls(const CamState & state, Coord3f * eye, Coord3f * target) {
    // More than the distance of the near plane, and than half its width on most screens
    constexpr f32 CLEARANCE = 60;
    const auto getFreeFraction = [](const Coord3f & from, const Coord3f & offset) {
        f32 fraction = 1;
        MapQueryLineOfSight(from, from + offset, MAP_OBSTACLE_PROJECTILE, &fraction);
        return fraction;
    };
    const Coord3f ahead = Coord3f{std::cos(state.yaw), std::sin(state.yaw), 0} * CLEARANCE,
                  left = {-ahead.y, ahead.x, 0};
    const Coord3f aheadPitched = {ahead.x, ahead.y, (target->z - eye->z) / state.distance * CLEARANCE};
    const auto move = [&](const Coord3f & offset) {
        for (Coord3f * point : {eye, target}) *point = *point + offset;
    };
    move(ahead * (getFreeFraction(*eye, aheadPitched) - 1));
    // Less than 1: the near plane cuts the wall. Up to 2, to find the middle between two walls.
    const f32 leftSpace = 2 * getFreeFraction(*eye, (aheadPitched + left) * 2),
              rightSpace = 2 * getFreeFraction(*eye, (aheadPitched - left) * 2);
    const Coord3f sideways = left * std::clamp((leftSpace - rightSpace) / 2, std::min(leftSpace - 1, 0.0f),
                                               std::max(1 - rightSpace, 0.0f));
    move(sideways * getFreeFraction(*eye, sideways));  // not through another wall
}

// Ignores walls.
void CalcUnobstructedView(CamState * state, const Coord3f & lookAt, Coord3f * eye, Coord3f * reverseEye,
                          Coord3f * target) {
    constexpr f32 GROUND_CLEARANCE = 100;
    const f32 distance = state->distance;
    const Coord2f direction = {std::cos(state->yaw), std::sin(state->yaw)},
                  reverseDirection = {-direction.x, -direction.y};
    const bool avoidsTerrain = !(state->flags & CAM_FLAG_IGNORE_TERRAIN),
               clampsToGround = state->flags & CAM_FLAG_GROUND_CLAMP;

    *target = {lookAt.x, lookAt.y, std::fmin(lookAt.z + state->height, MAX_Z)};
    f32 pitch = state->pitch, reversePitch = pitch;
    if (avoidsTerrain && !clampsToGround) {
        pitch = LimitPitch(state, direction, pitch, distance, *target);
        reversePitch = LimitPitch(state, reverseDirection, reversePitch, distance, *target);
    }
    *eye = CalcEyePosition(*target, distance, direction, pitch);
    *reverseEye = CalcEyePosition(*target, distance, reverseDirection, reversePitch);
    if (avoidsTerrain && clampsToGround)
        for (Coord3f * point : {eye, reverseEye})
            point->z = std::fmin(point->z, MapGetAltitude({point->x, point->y}) - GROUND_CLEARANCE);

    f32 shiftZ = 0;
    ExtendUpwardShift(&shiftZ, *eye);
    ExtendUpwardShift(&shiftZ, *reverseEye);
    for (Coord3f * point : {eye, reverseEye, target}) point->z += shiftZ;
}

void AvoidWalls(const CamState & state, Coord3f * eye, Coord3f * target) {
    constexpr f32 MIN_PULL_IN_DISTANCE = 55, EYE_RADIUS = 50;
    if (state.flags & CAM_FLAG_IGNORE_WALLS || !(state.distance > 0)) return;
    if (state.distance <= MIN_PULL_IN_DISTANCE) return AvoidCuttingWalls(state, eye, target);
    f32 visibleFraction = 1;
    MapQueryLineOfSight(*target, *eye, MAP_OBSTACLE_SIGHT, &visibleFraction);
    *eye = CamRaiseAboveTerrain(MathLerp3(*target, *eye, visibleFraction), EYE_RADIUS);
}

}  // namespace

void CamSolve(CamState * state, f32 seconds, f32 tension, const Coord3f & lookAt,
              const Coord2f & defaultDirection, f32 fov) {
    if (state->yawGoal == CAM_UNSET) state->yawGoal = CamDirectionToYaw(defaultDirection);
    if (state->yaw == CAM_UNSET) state->yaw = state->yawGoal;
    if (state->persistentYaw == CAM_UNSET) state->persistentYaw = state->yawGoal;
    // The default tension returns gradually. Others apply immediately.
    constexpr f32 TENSION_RETURN_RATE = 1;
    if (tension == DEFAULT_TENSION)
        state->tension += CamLerpWeight(TENSION_RETURN_RATE, seconds) * (DEFAULT_TENSION - state->tension);
    else
        state->tension = tension;

    MoveToGoals(state, seconds);
    Coord3f eye, reverseEye, target;
    CalcUnobstructedView(state, lookAt, &eye, &reverseEye, &target);
    const Coord3f unobstructedEye = eye;
    AvoidWalls(*state, &eye, &target);
    // eye.goal stores the unobstructed eye, because an eye that moves far only due to a wall must not snap.
    if (IsTeleport(state->eye.goal, unobstructedEye)) state->eye.SnapTo(eye);
    state->eye.SmoothTowards(seconds, CAM_NO_SPEED_LIMIT, SMOOTHING_RATE, eye, CAM_NEVER_SNAP);
    state->eye.goal = unobstructedEye;
    state->reverseEye.SmoothTowards(seconds, CAM_NO_SPEED_LIMIT, SMOOTHING_RATE, reverseEye, CAM_SNAP_IF_FAR);
    state->target.SmoothTowards(seconds, CAM_NO_SPEED_LIMIT, SMOOTHING_RATE, target, CAM_SNAP_IF_FAR);
    state->fovGoal = fov;
    state->fov = Lerp(state->fov, fov, CamLerpWeight(SMOOTHING_RATE, seconds));
    for (f32 * timer : {&state->moveTimer, &state->inputTimer, &state->clickTimer, &state->selectTimer,
                        &state->zoomTimer, &state->restTimer, &state->ageTimer})
        *timer += seconds;
}
