#include "qv/ui/game/camera/gmcamsolve.h"
#include "engine/map/map.h"
#include <algorithm>

namespace {

constexpr f32 PI = 3.14159265f, USUAL_TENSION = 6, SHOWN_RATE = 10;
constexpr f32 CEILING = -20;  // the lowest that anything stands; z points down

f32 Lerp(f32 from, f32 to, f32 share) { return from + (to - from) * share; }

f32 LerpAngle(f32 from, f32 to, f32 share) {
    f32 a = CamWrapAngle(from);
    const f32 b = CamWrapAngle(to);
    if (b - a > PI) a += 2 * PI;
    if (a - b > PI) a -= 2 * PI;
    return Lerp(a, b, share);
}

f32 DistSq(const Coord3f & a, const Coord3f & b) {
    const Coord3f d = MathSub3(a, b);
    return MathDot3(d, d);
}

bool IsJump(const Coord3f & from, const Coord3f & to) {
    constexpr f32 FAR = 500;
    return !(DistSq(from, to) < FAR * FAR);  // from nowhere too
}

Coord3f Behind(const Coord3f & target, f32 distance, const Coord2f & direction, f32 pitch) {
    const f32 level = distance * std::cos(pitch);
    return {target.x - direction.x * level, target.y - direction.y * level,
            target.z - distance * std::sin(pitch)};
}

}  // namespace

f32 CamWrapAngle(f32 angle) {
    if (angle < -3 * PI || angle > 3 * PI) angle = std::fmod(angle, 2 * PI);
    if (angle > PI) angle -= 2 * PI;
    if (angle < -PI) angle += 2 * PI;
    return angle;
}

void CamUnwrapYaw(CamState * state) {
    if (state->yaw == CAM_NOWHERE || state->yawGoal == CAM_NOWHERE) return;
    if (state->yaw - state->yawGoal > PI)
        state->yaw -= 2 * PI;
    else if (state->yawGoal - state->yaw > PI)
        state->yaw += 2 * PI;
}

// --- points that follow -------------------------------------------------------------------------------

void CamSmoothPoint::Follow(f32 seconds, f32 maxSpeed, f32 rate, const Coord3f & newGoal, bool hasCuts) {
    if (current.x == CAM_NOWHERE || (hasCuts && IsJump(goal, newGoal))) return Set(newGoal);
    goal = newGoal;
    const Coord3f step = MathSub3(MathLerp3(current, goal, CamShare(rate, seconds)), current);
    const f32 length = std::sqrt(MathDot3(step, step)), most = seconds * maxSpeed;
    current = CamAdd(current, step, length > most ? most / length : 1);
}

void CamSmoothPoint::FollowAround(f32 seconds, const Coord3f & newGoal, const Coord3f & centre) {
    struct Place {
        f32 radius, azimuth, elevation;
    };
    const auto PlaceOf = [&](const Coord3f & point) -> Place {
        const Coord3f d = MathSub3(point, centre);
        const f32 radius = std::sqrt(MathDot3(d, d));
        return {radius, std::atan2(d.y, d.x),
                radius > 0 ? std::asin(std::fmin(1.0f, std::fmax(-1.0f, d.z / radius))) : 0.0f};
    };
    if (current.x == CAM_NOWHERE || IsJump(goal, newGoal)) return Set(newGoal);
    goal = newGoal;
    const Place from = PlaceOf(current), to = PlaceOf(goal);
    const f32 share = CamShare(SHOWN_RATE, seconds);
    const f32 radius = Lerp(from.radius, to.radius, share),
              azimuth = LerpAngle(from.azimuth, to.azimuth, share);
    const f32 elevation = Lerp(from.elevation, to.elevation, share), level = radius * std::cos(elevation);
    current = {centre.x + level * std::cos(azimuth), centre.y + level * std::sin(azimuth),
               centre.z + radius * std::sin(elevation)};
}

void CamStateReset(CamState * state, f32 fov) {
    state->flags &= ~u32{CAM_FLAG_HOLD};
    state->yaw = state->ownYaw = CAM_NOWHERE;
    state->tension = USUAL_TENSION;
    state->age = state->heightGoal = 0;
    state->fov = state->fovGoal = fov;
    state->eye = state->reverseEye = state->target = {};
}

// From near and level to far and high: steeply at first.
f32 CamPitchForDistance(const CamState & state, f32 distance) {
    constexpr f32 EXPONENT = 0.35f;
    const auto Bend = [&](f32 d) { return std::pow(std::fmax(d + 1 - state.nearDistance, 1), EXPONENT); };
    const f32 here = Bend(distance) - 1, all = Bend(state.farDistance) - 1;
    const f32 share = all > 0 ? std::fmin(here / all, 1) : here > 0 ? 1 : 0;
    return Lerp(state.nearPitch, state.farPitch, share);
}

// --- over hills ---------------------------------------------------------------------------------------
//
// The line of sight is z = slope * h, with h counted from the target towards the eye. It shall pass over the ground, and
// ever more so towards the eye.

namespace {

struct ProfilePoint {
    f32 h;
    f32 z;
};

// Where the ground, a line between two points, is as far from the target as the eye: the slope to there.
f32 SlopeAtCircle(const ProfilePoint & a, const ProfilePoint & b, f32 slope, f32 distance) {
    const f32 m = (b.z - a.z) / (b.h - a.h), offset = a.z - m * a.h, far = distance * distance;
    const f32 crossing = slope == m ? b.h : offset / (slope - m);
    if (crossing * crossing * (1 + slope * slope) >= far) return slope;
    const f32 p = 2 * m * offset, q = 1 + m * m, root = p * p - 4 * q * (offset * offset - far);
    const f32 h = root >= 0 ? (std::sqrt(root) - p) / (2 * q) : 0;
    return h > 0 ? (m * h + offset) / h : slope;
}

f32 LimitSlope(CamState * state, const Coord2f & away, f32 slope, f32 distance, const Coord3f & target) {
    constexpr f32 CLEARANCE = 40, NEAREST = 25;
    TArray<Coord3f> & profile = state->profile;
    profile.Clear();
    if (!MapQueryTerrainLine({target.x, target.y},
                             {target.x + away.x * distance, target.y + away.y * distance}, &profile) ||
        profile.Count() < 2)
        return slope;
    const auto At = [&](u32 i) -> ProfilePoint {
        const Coord3f & point = profile[i];
        const f32 h = std::hypot(point.x - target.x, point.y - target.y);
        return {h, point.z - CLEARANCE * h / distance - target.z};
    };
    ProfilePoint before = At(0);
    const f32 wanted = slope;
    for (u32 i = 1; i < profile.Count(); ++i) {
        ProfilePoint point = At(i);
        const f32 z = std::fmin(wanted * point.h, point.z);
        if (point.h * point.h + z * z >= distance * distance) {
            while (!(point.h > before.h)) {
                if (++i == profile.Count()) return slope;
                point = At(i);
            }
            return slope * point.h <= point.z ? slope : SlopeAtCircle(before, point, slope, distance);
        }
        if (point.h >= NEAREST) slope = std::fmin(slope, point.z / point.h);
        before = point;
    }
    return slope;
}

// Raises the eye as far as the ground behind it asks for. direction: in which the camera looks.
f32 LimitPitch(CamState * state, const Coord2f & direction, f32 pitch, f32 distance, const Coord3f & target) {
    if (!(distance > 0)) return pitch;
    const f32 wanted = -std::tan(pitch);
    const f32 slope = LimitSlope(state, {-direction.x, -direction.y}, wanted, distance, target);
    return slope == wanted || !std::isfinite(slope) ? pitch : -std::atan(slope);
}

// --- out of the ground --------------------------------------------------------------------------------

// How far a ball falls until it touches a corner or an edge; infinite: it misses.
f32 DropOnPoint(const Coord3f & centre, f32 radius, const Coord3f & point) {
    const Coord3f d = MathSub3(point, centre);
    const f32 root = radius * radius - d.x * d.x - d.y * d.y;
    return root >= 0 ? d.z - std::sqrt(root) : INFINITY;
}

f32 DropOnEdge(const Coord3f & centre, f32 radius, const Coord3f & from, const Coord3f & to) {
    const Coord3f edge = MathSub3(to, from), m = MathSub3(centre, from), down = {0, 0, 1};
    const f32 length = std::sqrt(MathDot3(edge, edge));
    const Coord3f along = {edge.x / length, edge.y / length, edge.z / length};
    const Coord3f aside = MathVecCross(m, along), fall = MathVecCross(down, along);
    const f32 a = MathDot3(fall, fall), b = MathDot3(aside, fall),
              c = MathDot3(aside, aside) - radius * radius;
    const f32 root = b * b - a * c;
    f32 first = std::fmin(DropOnPoint(centre, radius, from), DropOnPoint(centre, radius, to));
    if (!(a > 0) || root < 0) return first;
    const f32 t = (-b - std::sqrt(root)) / a, place = MathDot3(m, along) + t * along.z;
    return place >= 0 && place <= length ? std::fmin(first, t) : first;
}

f32 DropOnTriangle(const Coord3f & centre, f32 radius, const Coord3f (&corners)[3], f32 most) {
    const Coord3f side = MathSub3(corners[1], corners[0]), other = MathSub3(corners[2], corners[0]);
    const Coord3f normal = MathNormalizeCopy(MathVecCross(side, other));
    const f32 above = MathDot3(normal, MathSub3(centre, corners[0])), fall = -normal.z;
    if (above < radius || !(fall > 0)) return most;
    const f32 length = (above - radius) / fall;
    if (!(length < most)) return most;
    Coord3f contact = CamAdd(centre, normal, -radius);
    contact.z += length;
    // Its place by the two sides: all of this lies over the ground, so x and y tell.
    const Coord3f d = MathSub3(contact, corners[0]);
    const f32 area = side.x * other.y - side.y * other.x;
    const f32 u = (d.x * other.y - d.y * other.x) / area, w = (side.x * d.y - side.y * d.x) / area;
    if (u >= 0 && w >= 0 && u + w < 1) return length;
    for (u32 i = 0; i < 3; ++i)
        most = std::fmin(most, DropOnEdge(centre, radius, corners[i], corners[(i + 1) % 3]));
    return most;
}

}  // namespace

Coord3f CamClearTerrain(const Coord3f & point, f32 radius) {
    constexpr f32 ABOVE = 10000;
    const Rect2f map = MapGetRect();
    if (!(point.x >= map.x0 && point.x < map.x1 && point.y >= map.y0 && point.y < map.y1)) return point;
    const GrRectu all = MapGetTerrainVertexRect();
    if (all.x1 < all.x0 + 2 || all.y1 < all.y0 + 2) return point;
    const auto Cells = [&](f32 place, u32 first, u32 vertexTerm, u32 * from,
                           u32 * to) {  // tiles that the ball is over
        *from = std::max(first, MathFloorToUnsigned((place - radius) / MAP_TILE));
        *to = std::min(vertexTerm - 1, MathCeilToUnsigned((place + radius) / MAP_TILE));
        return *from < *to;
    };
    u32 x0, y0, x1, y1;
    if (!Cells(point.x - map.x0, all.x0, all.x1, &x0, &x1) ||
        !Cells(map.y1 - point.y, all.y0, all.y1, &y0, &y1))
        return point;

    constexpr u32 MOST = 8;  // corners a side: enough for a ball of three tiles
    x1 = std::min(x1, x0 + MOST - 1);
    y1 = std::min(y1, y0 + MOST - 1);
    Coord3f corners[MOST][MOST];
    auto height = MapQueryTerrainGrid({x0, y0, x1 + 1, y1 + 1});
    for (u32 y = y0; y <= y1; ++y)
        for (u32 x = x0; x <= x1; ++x, ++height)
            corners[y - y0][x - x0] = {map.x0 + static_cast<f32>(x) * MAP_TILE,
                                       map.y1 - static_cast<f32>(y) * MAP_TILE, *height};

    const Coord3f top = {point.x, point.y, point.z - ABOVE};
    f32 fall = ABOVE;
    for (u32 y = 0; y < y1 - y0; ++y)
        for (u32 x = 0; x < x1 - x0; ++x) {
            const Coord3f upper[3] = {corners[y][x], corners[y][x + 1], corners[y + 1][x]};
            const Coord3f lower[3] = {corners[y][x + 1], corners[y + 1][x + 1], corners[y + 1][x]};
            fall = std::fmin(fall, DropOnTriangle(top, radius, upper, fall));
            fall = std::fmin(fall, DropOnTriangle(top, radius, lower, fall));
        }
    return {point.x, point.y, top.z + fall};
}

// --- one step -----------------------------------------------------------------------------------------

namespace {

void MoveToGoals(CamState * state, f32 seconds) {
    constexpr f32 DEEPEST = 60, LEAST_SINE = 0.001f;
    const f32 share = CamShare(state->tension, seconds);
    state->distanceGoal = std::fmin(std::fmax(state->distanceGoal, state->minDistance), state->maxDistance);
    if (!state->isPitchFree) state->pitchGoal = CamPitchForDistance(*state, state->distanceGoal);
    state->yaw = LerpAngle(state->yaw, state->yawGoal, share);
    state->pitch = LerpAngle(state->pitch, state->pitchGoal, share);
    state->distance = Lerp(state->distance, state->distanceGoal, share);
    state->height = Lerp(state->height, state->heightGoal, share);
    if (state->isPitchFree && state->pitch < 0) {  // from below: never deep in the ground
        const f32 most = DEEPEST / std::fmax(LEAST_SINE, -std::sin(state->pitch));
        state->distance = std::fmax(std::fmin(most, state->distance), state->minDistance);
    }
}

void Shift(f32 * deepest, const Coord3f & eye) { *deepest = std::fmin(*deepest, CEILING - eye.z); }

// What is so near is not drawn: before a wall, his own eyes would see through it.
void StepBack(Coord3f * eye, Coord3f * target, f32 distance) {
    constexpr f32 ROOM = 60;
    const Coord3f ahead = MathLerp3(*eye, *target, ROOM / distance), way = MathSub3(ahead, *eye);
    f32 seen = 1;
    MapQueryLineOfSight(*eye, ahead, MAP_SIGHT_SHOT, &seen);
    for (Coord3f * each : {eye, target}) *each = CamAdd(*each, way, seen - 1);
}

// As if there were no walls.
void PlaceEyes(CamState * state, const Coord3f & lookAt, Coord3f * eye, Coord3f * reverseEye,
               Coord3f * target) {
    constexpr f32 ABOVE_GROUND = 100;
    const f32 distance = state->distance;
    const Coord2f direction = {std::cos(state->yaw), std::sin(state->yaw)},
                  back = {-direction.x, -direction.y};
    const bool hasGround = !(state->flags & CAM_FLAG_NO_GROUND),
               isClamped = state->flags & CAM_FLAG_GROUND_CLAMP;

    *target = {lookAt.x, lookAt.y, std::fmin(lookAt.z + state->height, CEILING)};
    f32 pitch = state->pitch, reversePitch = pitch;
    if (hasGround && !isClamped) {
        pitch = LimitPitch(state, direction, pitch, distance, *target);
        reversePitch = LimitPitch(state, back, reversePitch, distance, *target);
    }
    *eye = Behind(*target, distance, direction, pitch);
    *reverseEye = Behind(*target, distance, back, reversePitch);
    if (hasGround && isClamped)
        for (Coord3f * each : {eye, reverseEye})
            each->z = std::fmin(each->z, MapGetAltitude({each->x, each->y}) - ABOVE_GROUND);

    f32 shift = 0;
    Shift(&shift, *eye);
    Shift(&shift, *reverseEye);
    for (Coord3f * each : {eye, reverseEye, target}) each->z += shift;
}

void MindWalls(const CamState & state, Coord3f * eye, Coord3f * target) {
    constexpr f32 PULLED_FROM = 55, BALL = 50;
    if (state.flags & CAM_FLAG_NO_PULL || !(state.distance > 0)) return;
    if (state.distance <= PULLED_FROM) return StepBack(eye, target, state.distance);
    f32 seen = 1;
    MapQueryLineOfSight(*target, *eye, MAP_SIGHT_SIGHT, &seen);
    *eye = CamClearTerrain(MathLerp3(*target, *eye, seen), BALL);
}

}  // namespace

void CamSolve(CamState * state, f32 seconds, f32 tension, const Coord3f & lookAt, const Coord2f & direction,
              f32 fov) {
    if (state->yawGoal == CAM_NOWHERE) state->yawGoal = CamYawOf(direction);
    if (state->yaw == CAM_NOWHERE) state->yaw = state->yawGoal;
    if (state->ownYaw == CAM_NOWHERE) state->ownYaw = state->yawGoal;
    // The usual tension comes back slowly, others hold at once.
    if (tension == USUAL_TENSION)
        state->tension += CamShare(1, seconds) * (USUAL_TENSION - state->tension);
    else
        state->tension = tension;

    MoveToGoals(state, seconds);
    Coord3f eye, reverseEye, target;
    PlaceEyes(state, lookAt, &eye, &reverseEye, &target);
    const Coord3f wanted = eye;
    MindWalls(*state, &eye, &target);
    // A wall that comes between or goes is no jump, however far away the eye is.
    if (IsJump(state->eye.goal, wanted)) state->eye.Set(eye);
    state->eye.Follow(seconds, INFINITY, SHOWN_RATE, eye, false);
    state->eye.goal = wanted;
    state->reverseEye.Follow(seconds, INFINITY, SHOWN_RATE, reverseEye, true);
    state->target.Follow(seconds, INFINITY, SHOWN_RATE, target, true);
    state->fovGoal = fov;
    state->fov = Lerp(state->fov, fov, CamShare(SHOWN_RATE, seconds));
    for (f32 * timer : {&state->sinceMove, &state->sinceInput, &state->sinceClick, &state->sinceSelect,
                        &state->sinceZoom, &state->age})
        *timer += seconds;
}
