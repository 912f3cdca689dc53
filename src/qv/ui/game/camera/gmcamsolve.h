// gmcamsolve.h - leads the eye to where a way to move (gmcamctl.h) wants it: smoothly, above the ground, and in front of
// what would hide the player.
//
// A way to move sets goals for yaw, pitch, distance and height; the solver moves the present values towards them,
// `tension` parts of the difference a second, and then the three points that are shown.
#pragma once
#include "base/rtl/array.h"
#include "qv/ui/game/camera/gmcam.h"
#include <cmath>

constexpr f32 CAM_NOWHERE = INFINITY;  // of a yaw or a point: not placed yet

struct CamSmoothPoint {
    Coord3f current = {CAM_NOWHERE, CAM_NOWHERE, CAM_NOWHERE};
    Coord3f goal = {CAM_NOWHERE, CAM_NOWHERE, CAM_NOWHERE};

    void Set(const Coord3f & point) { current = goal = point; }
    // rate: parts of the way a second. hasCuts: what jumps far is followed at once.
    void Follow(f32 seconds, f32 maxSpeed, f32 rate, const Coord3f & newGoal, bool hasCuts);
    void FollowAround(f32 seconds, const Coord3f & newGoal, const Coord3f & centre);  // along a sphere
};

enum CamFlag : u32 {
    CAM_FLAG_HOLD = 0x1,
    CAM_FLAG_INVERT_Y = 0x2,
    CAM_FLAG_NO_PULL = 0x4,       // walls may stand between
    CAM_FLAG_GROUND_CLAMP = 0x8,  // stays above the ground, in place of looking over hills
    CAM_FLAG_NO_GROUND = 0x10,    // neither
    CAM_FLAG_PERSISTS = 0x20,     // yaw and distance are the player's own, for whatever comes next
};

struct CamState {
    bool isPitchFree = true;    // or the distance decides it:
    f32 farPitch = 0.5235988f;  // from here
    f32 nearPitch = -0.3926991f;
    f32 farDistance = 900;
    f32 nearDistance = 25;

    f32 yaw = CAM_NOWHERE;
    f32 pitch = 0;
    f32 distance = 400;
    f32 height = 0;  // above what is looked at, down being positive
    f32 tension = 6;
    u32 flags = 0;  // CamFlag

    f32 ownYaw = CAM_NOWHERE;  // these three: the player's, CAM_FLAG_PERSISTS
    f32 ownDistance = 400;
    f32 ownPitch = 0.224f;

    f32 sinceMove = CAM_NOWHERE;  // seconds
    f32 sinceInput = CAM_NOWHERE;
    f32 sinceClick = CAM_NOWHERE;
    f32 sinceSelect = CAM_NOWHERE;
    f32 sinceZoom = CAM_NOWHERE;  // infinite until the first one
    f32 age = 0;

    f32 yawGoal = CAM_NOWHERE;
    f32 pitchGoal = 0.224f;
    f32 distanceGoal = 400;
    f32 maxDistance = 900;
    f32 minDistance = 25;
    f32 heightGoal = 0;

    CamSmoothPoint eye;
    CamSmoothPoint reverseEye;  // on the other side of the target
    CamSmoothPoint target;
    f32 fov = 0;
    f32 fovGoal = 0;

    TArray<Coord3f> profile;  // of the ground below the line of sight: kept for its memory

    bool IsPlaced() const { return eye.current.x != CAM_NOWHERE; }
};

void CamStateReset(CamState * state, f32 fov);  // unplaced: the next step stands there at once
void CamSolve(CamState * state, f32 seconds, f32 tension, const Coord3f & lookAt, const Coord2f & direction,
              f32 fov);

f32 CamPitchForDistance(const CamState & state, f32 distance);
// Lifted until a ball around it touches no ground.
Coord3f CamClearTerrain(const Coord3f & point, f32 radius);

f32 CamWrapAngle(f32 angle);          // into -pi to pi
void CamUnwrapYaw(CamState * state);  // the way to its goal is the shorter one
inline f32 CamYawOf(const Coord2f & direction) { return std::atan2(direction.y, direction.x); }
inline f32 CamShare(f32 rate, f32 seconds) {  // of a way, done in this time
    const f32 share = rate * seconds;
    return share > 0 ? std::fmin(share, 1) : 0;
}
inline Coord3f CamAdd(const Coord3f & a, const Coord3f & b, f32 scale = 1) {
    return {a.x + b.x * scale, a.y + b.y * scale, a.z + b.z * scale};
}
