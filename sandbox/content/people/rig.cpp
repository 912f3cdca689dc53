#include "sandbox/content/people/rig.h"

const u8 BONE_PARENTS[BONE_COUNT] = {
    BONE_ROOT,   BONE_ROOT,          BONE_PELVIS, BONE_SPINE,        BONE_CHEST,  BONE_NECK,
    BONE_HEAD,   BONE_CHEST,         BONE_CHEST,  BONE_COLLAR_R,     BONE_ARM_R,  BONE_FOREARM_R,
    BONE_PELVIS, BONE_THIGH_R,       BONE_SHIN_R, BONE_FOOT_R,       BONE_CHEST,  BONE_COLLAR_L,
    BONE_ARM_L,  BONE_FOREARM_L,     BONE_PELVIS, BONE_THIGH_L,      BONE_SHIN_L, BONE_FOOT_L,
    BONE_PELVIS, BONE_SKIRT_FRONT_R, BONE_PELVIS, BONE_SKIRT_BACK_R, BONE_PELVIS, BONE_SKIRT_FRONT_L,
    BONE_PELVIS, BONE_SKIRT_BACK_L};

const u8 MIRROR_BONES[32] = {BONE_ROOT,          BONE_PELVIS,
                             BONE_SPINE,         BONE_CHEST,
                             BONE_NECK,          BONE_HEAD,
                             BONE_JAW,           BONE_CAPE,
                             BONE_COLLAR_L,      BONE_ARM_L,
                             BONE_FOREARM_L,     BONE_HAND_L,
                             BONE_THIGH_L,       BONE_SHIN_L,
                             BONE_FOOT_L,        BONE_TOES_L,
                             BONE_COLLAR_R,      BONE_ARM_R,
                             BONE_FOREARM_R,     BONE_HAND_R,
                             BONE_THIGH_R,       BONE_SHIN_R,
                             BONE_FOOT_R,        BONE_TOES_R,
                             BONE_SKIRT_FRONT_L, BONE_SKIRT_FRONT_LOW_L,
                             BONE_SKIRT_BACK_L,  BONE_SKIRT_BACK_LOW_L,
                             BONE_SKIRT_FRONT_R, BONE_SKIRT_FRONT_LOW_R,
                             BONE_SKIRT_BACK_R,  BONE_SKIRT_BACK_LOW_R};

struct Side {
    Coord3f collar, arm, forearm, hand, thigh, shin, foot, toes;
};
static constexpr Rig MakeRig(const Coord3f (&centralJoints)[8], const Side & right) {
    // Central bones come first, then those of the right and of the left side, then the skirt.
    Rig rig = {};
    const Coord3f sideJoints[BONES_PER_SIDE] = {right.collar, right.arm,  right.forearm, right.hand,
                                                right.thigh,  right.shin, right.foot,    right.toes};
    for (u32 i = 0; i < BONE_COLLAR_R; ++i) rig.joints[i] = centralJoints[i];
    for (u32 i = 0; i < BONES_PER_SIDE; ++i) {
        rig.joints[BONE_COLLAR_R + i] = sideJoints[i];
        rig.joints[BONE_COLLAR_L + i] = {-sideJoints[i].x, sideJoints[i].y, sideJoints[i].z};
    }
    for (u32 i = BONE_SKIRT_FRONT_R; i < BONE_COUNT; i += 2)
        rig.joints[i] = {0, right.thigh.y, right.thigh.z},
        rig.joints[i + 1] = {0, right.shin.y, right.shin.z};
    return rig;
}

const Rig RIGS[SEXES] = {
    MakeRig({ZUp(0, 0, 0), ZUp(0, -0.3f, 39), ZUp(0, -0.2f, 43), ZUp(0, -0.8f, 49.5f), ZUp(0, -1.2f, 59.2f),
             ZUp(0, -0.6f, 63.2f), ZUp(0, 0.9f, 64.8f), ZUp(0, -4.2f, 57)},
            {ZUp(1.6f, 0.2f, 57.6f), ZUp(7.4f, -0.9f, 56.6f), ZUp(14.9f, -1.2f, 47.4f),
             ZUp(21.4f, 0.1f, 39.4f), ZUp(3.7f, -0.2f, 37), ZUp(4.5f, 0.1f, 20.2f), ZUp(5.1f, -1.0f, 3.7f),
             ZUp(5.8f, 3.9f, 1)}),
    MakeRig({ZUp(0, 0, 0), ZUp(0, -0.3f, 38.6f), ZUp(0, -0.2f, 42.6f), ZUp(0, -0.7f, 48.5f),
             ZUp(0, -1.2f, 57.2f), ZUp(0, -0.6f, 60.8f), ZUp(0, 0.8f, 62.3f), ZUp(0, -3.6f, 55)},
            {ZUp(1.4f, 0.2f, 55.6f), ZUp(6.1f, -0.9f, 54.8f), ZUp(12.9f, -1.2f, 46.2f), ZUp(18.8f, 0, 38.8f),
             ZUp(3.8f, -0.2f, 36.6f), ZUp(4.2f, 0.1f, 19.8f), ZUp(4.6f, -0.9f, 3.5f), ZUp(5.2f, 3.5f, 1)}),
};

HandGrip GetHandGrip(const Rig & rig, Bone hand) {
    const Coord3f armDirection = Normalize(rig.joints[hand] - rig.joints[hand - 1]),
                  inward = Normalize(Cross(armDirection, VEC_FRONT)) * (hand == BONE_HAND_R ? 1.0f : -1.0f);
    return {rig.joints[hand] + armDirection * 4.3f + inward * 0.9f,
            Normalize(VEC_FRONT - armDirection * armDirection.y)};
}
