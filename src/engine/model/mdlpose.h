// mdlpose.h - where the bones of a model are.
//
// A pose says for each bone how it is turned, moved and sized against rest, in the space of its parent. A
// sequence is sampled into a pose, layers are mixed over it, and the whole becomes one matrix a bone, which
// takes what lies at rest in the model to its place in the world.
//
// Functions of their arguments alone; the files that they read were checked.
#pragma once
#include "engine/gr/math/grmatrix.h"
#include "engine/model/mdlfile.h"

struct alignas(16) MdlBonePose {
    f32 turn[4];  // a unit quaternion x, y, z, w
    f32 move[3];
    f32 size;
};
constexpr MdlBonePose MDL_AT_REST = {{0, 0, 0, 1}, {0, 0, 0}, 1};

struct MdlPose {
    TArray<MdlBonePose> bones;
    TArray<f32> alphas;  // of the meshes
    u32 switches;        // those that are on
};

struct MdlClip {  // the tracks of a sequence, with their keys at hand
    struct Track {
        u32 type;
        u32 target;
        u32 keyCount;
        const f32 * times;
        const MdlValue * values;
    };
    const Track * tracks = nullptr;
    u32 trackCount = 0;
};

void MdlPoseReset(u32 boneCount, u32 meshCount, MdlPose * pose);  // all at rest
// Lays the clip over the pose, on what it has tracks for. weight: from 0 to 1; below 1 it mixes.
void MdlPoseApply(const MdlClip & clip, f32 time, f32 weight, MdlPose * pose);
void MdlPoseBlend(const MdlPose & from, f32 share, MdlPose * to);  // share: of `to`; both have the same bones

// place: the model in the world. One matrix a bone.
void MdlPoseBuildMatrices(const MdlBone * bones, const MdlPose & pose, const GrMatrix & place,
                          GrMatrix * matrices);
