#include "sandbox/content/people/rig.h"

const u8 BONE_PARENTS[BONES] = {
    BONE_ROOT,   BONE_ROOT,        BONE_PELVIS, BONE_SPINE,     BONE_CHEST,  BONE_NECK,
    BONE_HEAD,   BONE_CHEST,       BONE_CHEST,  BONE_COLLAR_R,  BONE_ARM_R,  BONE_FOREARM_R,
    BONE_PELVIS, BONE_THIGH_R,     BONE_SHIN_R, BONE_FOOT_R,    BONE_CHEST,  BONE_COLLAR_L,
    BONE_ARM_L,  BONE_FOREARM_L,   BONE_PELVIS, BONE_THIGH_L,   BONE_SHIN_L, BONE_FOOT_L,
    BONE_PELVIS, BONE_SKIRT_FRONT, BONE_PELVIS, BONE_SKIRT_BACK};

const u8 MIRROR_BONES[32] = {BONE_ROOT,
                             BONE_PELVIS,
                             BONE_SPINE,
                             BONE_CHEST,
                             BONE_NECK,
                             BONE_HEAD,
                             BONE_JAW,
                             BONE_CAPE,
                             BONE_COLLAR_L,
                             BONE_ARM_L,
                             BONE_FOREARM_L,
                             BONE_HAND_L,
                             BONE_THIGH_L,
                             BONE_SHIN_L,
                             BONE_FOOT_L,
                             BONE_TOES_L,
                             BONE_COLLAR_R,
                             BONE_ARM_R,
                             BONE_FOREARM_R,
                             BONE_HAND_R,
                             BONE_THIGH_R,
                             BONE_SHIN_R,
                             BONE_FOOT_R,
                             BONE_TOES_R,
                             BONE_SKIRT_FRONT,
                             BONE_SKIRT_FRONT_LOW,
                             BONE_SKIRT_BACK,
                             BONE_SKIRT_BACK_LOW,
                             28,
                             29,
                             30,
                             31};

struct Side {
    Coord3f collar, arm, forearm, hand, thigh, shin, foot, toes;
};
static constexpr Rig MakeRig(const Coord3f (&middle)[8], const Side & s) {
    Rig rig = {};
    const Coord3f side[BONES_OF_SIDE] = {s.collar, s.arm, s.forearm, s.hand, s.thigh, s.shin, s.foot, s.toes};
    for (u32 i = 0; i < BONE_COLLAR_R; ++i) rig.joints[i] = middle[i];
    for (u32 i = 0; i < BONES_OF_SIDE; ++i) {
        rig.joints[BONE_COLLAR_R + i] = side[i];
        rig.joints[BONE_COLLAR_L + i] = {-side[i].x, side[i].y, side[i].z};
    }
    rig.joints[BONE_SKIRT_FRONT] = rig.joints[BONE_SKIRT_BACK] = {0, s.thigh.y, s.thigh.z};
    rig.joints[BONE_SKIRT_FRONT_LOW] = rig.joints[BONE_SKIRT_BACK_LOW] = {0, s.shin.y, s.shin.z};
    return rig;
}

const Rig RIGS[SEXES] = {
    MakeRig({At(0, 0, 0), At(0, -0.3f, 39), At(0, -0.2f, 43), At(0, -0.8f, 49.5f), At(0, -1.2f, 59.2f),
             At(0, -0.6f, 63.2f), At(0, 0.9f, 64.8f), At(0, -4.2f, 57)},
            {At(1.6f, 0.2f, 57.6f), At(7.4f, -0.9f, 56.6f), At(14.9f, -1.2f, 47.4f), At(21.4f, 0.1f, 39.4f),
             At(3.7f, -0.2f, 37), At(4.5f, 0.1f, 20.2f), At(5.1f, -1.0f, 3.7f), At(5.8f, 3.9f, 1)}),
    MakeRig({At(0, 0, 0), At(0, -0.3f, 38.6f), At(0, -0.2f, 42.6f), At(0, -0.7f, 48.5f), At(0, -1.2f, 57.2f),
             At(0, -0.6f, 60.8f), At(0, 0.8f, 62.3f), At(0, -3.6f, 55)},
            {At(1.4f, 0.2f, 55.6f), At(6.1f, -0.9f, 54.8f), At(12.9f, -1.2f, 46.2f), At(18.8f, 0, 38.8f),
             At(3.8f, -0.2f, 36.6f), At(4.2f, 0.1f, 19.8f), At(4.6f, -0.9f, 3.5f), At(5.2f, 3.5f, 1)}),
};
