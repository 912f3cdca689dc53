// stance.h - how a person stands, said as one says it: hands here, feet there, bent so far.
//
// The bones follow from it. Limbs reach for their places by themselves, so that feet stay where they are put
// however the hips move.
#pragma once
#include "sandbox/builder/model/pose.h"
#include "sandbox/content/people/rig.h"

struct ArmStance {
    Coord3f hand = {0.22f, 0.12f, -0.94f};  // from the shoulder {outward, forward, up}, in lengths of the arm
    Coord3f elbow = {0.5f, -1, -0.1f};      // where it points
    Coord3f thumb = {0, 1, -0.1f};          // where it points, and a blade in the hand
};
struct LegStance {
    Coord3f foot = {-1.4f, 0, 0};  // its ball, from where it stands at rest: {outward, forward, up}
    f32 pitch = 0;                 // degrees: heel up
    f32 out = 6;                   // the toes point outward
    f32 bend = 0;                  // of the toes, upward
    f32 knee = 10;                 // it points outward
};
struct Stance {
    Coord3f pelvis = {0, 0, -0.5f};  // {right, forward, up} from rest
    Coord3f hips = {};               // degrees {bent forward, to the right, facing right}
    Coord3f chest = {};              // against the hips
    Coord3f head = {};               // against the chest
    f32 jaw = 0;                     // degrees open
    f32 cape = 0;                    // degrees lifted
    ArmStance arms[2] = {};          // right, left
    LegStance legs[2] = {};
};

void StanceSolve(const Rig & rig, const Stance & stance, std::vector<BonePose> * bones);
