// mdlpose.h - poses: the positions of a model's bones.
//
// A pose has the rotation, translation and scale of each bone relative to its rest pose, in the space of its parent.
// A sequence is sampled into a pose, layers are blended over it, and the result is converted to one matrix per bone.
// The matrix transforms from the model's rest pose to world space.
//
// All functions are pure. Their input comes from validated files.
#pragma once
#include "engine/gr/math/grmatrix.h"
#include "engine/model/mdlfile.h"

struct alignas(16) MdlBonePose {
    f32 rotation[4];  // a unit quaternion x, y, z, w
    f32 translation[3];
    f32 scale;
};
constexpr MdlBonePose MDL_REST_POSE = {{0, 0, 0, 1}, {0, 0, 0}, 1};

struct MdlPose {
    TArray<MdlBonePose> bones;
    TArray<f32> alphas;  // opacity of each mesh
    u32 switches;        // bit mask of the switches that are on
};

// The tracks of a sequence, with direct pointers to their keys.
struct MdlClip {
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

void MdlPoseReset(u32 boneCount, u32 meshCount, MdlPose * pose);  // sets the rest pose
// Applies a clip to the bones that it has tracks for. weight: 0 to 1; less than 1 blends with the existing pose.
void MdlPoseApply(const MdlClip & clip, f32 time, f32 weight, MdlPose * pose);
// weight: of `to`. Both have the same bones.
void MdlPoseBlend(const MdlPose & from, f32 weight, MdlPose * to);

// worldMatrix: of the model. matrices: one per bone.
void MdlPoseBuildMatrices(const MdlBone * bones, const MdlPose & pose, const GrMatrix & worldMatrix,
                          GrMatrix * matrices);
