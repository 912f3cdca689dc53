// rig.h - the bones that all people share, and their positions.
//
// Positions are those of the modelled body: upright, the arms half lowered. Poses rotate the bones relative to
// it.
#pragma once
#include "sandbox/builder/model/vec.h"

enum Bone : u8 {
    BONE_ROOT,  // on the ground, between the feet
    BONE_PELVIS,
    BONE_SPINE,
    BONE_CHEST,
    BONE_NECK,
    BONE_HEAD,
    BONE_JAW,
    BONE_CAPE,
    BONE_COLLAR_R,  // the limbs of the right side, then those of the left side in the same order
    BONE_ARM_R,
    BONE_FOREARM_R,
    BONE_HAND_R,
    BONE_THIGH_R,
    BONE_SHIN_R,
    BONE_FOOT_R,
    BONE_TOES_R,
    BONE_COLLAR_L,
    BONE_ARM_L,
    BONE_FOREARM_L,
    BONE_HAND_L,
    BONE_THIGH_L,
    BONE_SHIN_L,
    BONE_FOOT_L,
    BONE_TOES_L,
    BONE_SKIRT_FRONT_R,  // of long skirts: the part down to the knees, and the part below
    BONE_SKIRT_FRONT_LOW_R,
    BONE_SKIRT_BACK_R,
    BONE_SKIRT_BACK_LOW_R,
    BONE_SKIRT_FRONT_L,
    BONE_SKIRT_FRONT_LOW_L,
    BONE_SKIRT_BACK_L,
    BONE_SKIRT_BACK_LOW_L,
    BONE_COUNT,
};
constexpr u8 BONES_PER_SIDE = BONE_COLLAR_L - BONE_COLLAR_R,
             SKIRT_BONES_PER_SIDE = BONE_SKIRT_FRONT_L - BONE_SKIRT_FRONT_R;

extern const u8 BONE_PARENTS[BONE_COUNT];
extern const u8 MIRROR_BONES[32];  // the corresponding bone of the other side

enum Sex : u8 {
    MALE,
    FEMALE,
    SEXES
};

struct Rig {
    Coord3f joints[BONE_COUNT];
};
extern const Rig RIGS[SEXES];

// Where a hand holds things, and the direction of its thumb at rest.
struct HandGrip {
    Coord3f position;
    Coord3f thumb;
};
HandGrip GetHandGrip(const Rig & rig, Bone hand);

// of a hand that holds a staff, scythe or spear standing on the ground
constexpr f32 RESTING_HAND_HEIGHT = 40;
