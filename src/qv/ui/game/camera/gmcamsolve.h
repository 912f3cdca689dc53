// gmcamsolve.h - the camera solver: moves the eye smoothly to where a controller (gmcamctl.h) wants it, above the
// ground and in front of walls that would hide the character.
//
// A controller sets goals for yaw, pitch, distance and height. The solver moves the current values towards them, by
// `tension` times the difference per second, and then smooths the eye, the reverse eye and the target that result.
#pragma once
#include "base/rtl/array.h"
#include "qv/ui/game/camera/gmcam.h"
#include <cmath>

constexpr f32 CAM_UNSET = INFINITY;  // yaw, coordinate or timer that has no value yet

constexpr f32 CAM_NO_SPEED_LIMIT = INFINITY;

enum CamSnapping : bool {  // how a smoothed point follows a goal that jumps far
    CAM_NEVER_SNAP,
    CAM_SNAP_IF_FAR,
};

struct CamSmoothPoint {
    Coord3f current = {CAM_UNSET, CAM_UNSET, CAM_UNSET};
    Coord3f goal = {CAM_UNSET, CAM_UNSET, CAM_UNSET};

    void SnapTo(const Coord3f & point) { current = goal = point; }
    // rate: fraction of the remaining distance per second.
    void SmoothTowards(f32 seconds, f32 maxSpeed, f32 rate, const Coord3f & newGoal, CamSnapping snapping);
    // Interpolates angles and radius around the centre, instead of a straight line.
    void OrbitTowards(f32 seconds, const Coord3f & newGoal, const Coord3f & centre);
};

enum CamFlag : u32 {
    CAM_FLAG_HOLD_FACING = 0x1,  // turning the camera does not turn the character
    CAM_FLAG_INVERT_Y = 0x2,
    CAM_FLAG_IGNORE_WALLS = 0x4,  // the eye may be behind walls
    CAM_FLAG_GROUND_CLAMP = 0x8,  // lifts the eye above the ground, instead of raising the pitch over hills
    CAM_FLAG_IGNORE_TERRAIN = 0x10,  // neither lifts the eye nor raises the pitch
    CAM_FLAG_PERSIST_VIEW = 0x20,    // the next controllers continue with this yaw, pitch and distance
};

struct CamState {
    bool isPitchManual = true;  // false: the distance determines the pitch, see CamPitchForDistance
    f32 farPitch = 0.5235988f;
    f32 nearPitch = -0.3926991f;
    f32 farDistance = 900;
    f32 nearDistance = 25;

    f32 yaw = CAM_UNSET;
    f32 pitch = 0;
    f32 distance = 400;
    f32 height = 0;   // added to the z of the look-at point: negative is up
    f32 tension = 6;  // smoothing rate per second
    u32 flags = 0;    // CamFlag bits

    // The player's view, kept while other controllers are active. See CAM_FLAG_PERSIST_VIEW.
    f32 persistentYaw = CAM_UNSET;
    f32 persistentDistance = 400;
    f32 persistentPitch = 0.224f;

    // Timers in seconds. Those for input are CAM_UNSET until the first input of their kind.
    f32 moveTimer = CAM_UNSET;   // since keys began to turn the character
    f32 inputTimer = CAM_UNSET;  // since the player turned or zoomed the camera
    f32 clickTimer = CAM_UNSET;
    f32 selectTimer = CAM_UNSET;
    f32 zoomTimer = CAM_UNSET;
    f32 restTimer = CAM_UNSET;  // since the followed agent last moved
    f32 ageTimer = 0;           // since CamStateReset

    f32 yawGoal = CAM_UNSET;
    f32 pitchGoal = 0.224f;
    f32 distanceGoal = 400;
    f32 maxDistance = 900;
    f32 minDistance = 25;
    f32 heightGoal = 0;

    CamSmoothPoint eye;
    CamSmoothPoint reverseEye;  // for the reverse view: on the other side of the target
    CamSmoothPoint target;
    f32 fov = 0;
    f32 fovGoal = 0;

    TArray<Coord3f> terrainProfile;  // below the line of sight; a member only to reuse its memory

    bool HasPosition() const { return eye.current.x != CAM_UNSET; }
};

void CamStateReset(CamState * state, f32 fov);  // the next CamSolve places the camera without smoothing
void CamSolve(CamState * state, f32 seconds, f32 tension, const Coord3f & lookAt,
              const Coord2f & defaultDirection, f32 fov);

f32 CamPitchForDistance(const CamState & state, f32 distance);
// Returns the point, raised until a sphere around it touches no terrain.
Coord3f CamRaiseAboveTerrain(const Coord3f & point, f32 radius);

f32 CamWrapAngle(f32 angle);          // to -pi..pi
void CamUnwrapYaw(CamState * state);  // shifts yaw by a full turn if that shortens the way to yawGoal
inline f32 CamDirectionToYaw(const Coord2f & direction) { return std::atan2(direction.y, direction.x); }
// Interpolation weight, 0 to 1, for a step of this duration.
inline f32 CamLerpWeight(f32 rate, f32 seconds) {
    const f32 weight = rate * seconds;
    return weight > 0 ? std::fmin(weight, 1) : 0;
}
inline Coord3f CamAddScaled(const Coord3f & a, const Coord3f & b, f32 scale = 1) {
    return {a.x + b.x * scale, a.y + b.y * scale, a.z + b.z * scale};
}
