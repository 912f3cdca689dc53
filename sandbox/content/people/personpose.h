// personpose.h - poses of people, described by the positions of hands and feet.
//
// SolvePersonPose calculates the bones by inverse kinematics, so that feet stay in place when the hips move.
#pragma once
#include "sandbox/builder/model/pose.h"
#include "sandbox/content/people/rig.h"

struct ArmPose {
    // from the shoulder {outward, forward, up}, relative to the length of the arm
    Coord3f hand = {0.22f, 0.12f, -0.94f};
    Coord3f elbow = {0.5f, -1, -0.1f};  // direction in which it points
    Coord3f thumb = {0, 1, -0.1f};      // direction in which it points, as does a blade in the hand
};
struct LegPose {
    // the ball of the foot, relative to its rest position: {outward, forward, up}
    Coord3f foot = {-1.4f, 0, 0};
    f32 pitch = 0;     // degrees; positive raises the heel
    f32 toesOut = 6;   // degrees by which the toes point outward
    f32 toesBend = 0;  // degrees by which the toes bend upward
    f32 kneeOut = 10;  // degrees by which the knee points outward
};
struct PersonPose {
    Coord3f hipOffset = {0, 0, -0.5f};  // {right, forward, up}, relative to the rest position
    Coord3f hips = {};                  // degrees {bent forward, bent to the right, rotated to the right}
    Coord3f chest = {};                 // relative to the hips
    Coord3f head = {};                  // relative to the chest
    f32 jaw = 0;                        // degrees by which it is open
    f32 cape = 0;                       // degrees by which it is raised
    f32 skirtSpread = 0;                // 1: a skirt lies on the ground around somebody who sits
    ArmPose arms[2] = {};               // right, left
    LegPose legs[2] = {};
};

void SolvePersonPose(const Rig & rig, const PersonPose & pose, std::vector<BonePose> * bones);
