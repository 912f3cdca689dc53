#include "sandbox/content/people/furnish.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/content/people/head.h"
#include "sandbox/content/people/sequences.h"

std::vector<MdlBone> PeopleMakeBones(Sex sex) {
    std::vector<MdlBone> bones;
    for (u32 i = 0; i < BONE_COUNT; ++i)  // bone 0 is the root
        bones.push_back({i ? BONE_PARENTS[i] : MDL_NONE, RIGS[sex].joints[i]});
    return bones;
}

void PeopleSetUpModel(ModelFile * model, Sex sex, u32 firstPainSound, SequenceSet sequences) {
    const Coord3f * joints = RIGS[sex].joints;
    for (ModelCylinder & cylinder : model->file.header.cylinders)
        cylinder = {.radius = 14, .top = sex == MALE ? 73.0f : 70.0f};
    // Wide enough for the round shadow to show beside skirts. Clicks within it select the person, too.
    model->file.header.cylinders[1].radius = 22;
    model->file.header.framingRadius = 36;
    model->AddAttachPoint(AV_ATTACH_CHEST, BONE_CHEST, joints[BONE_CHEST] + ZUp(0, 0.6f, 7));
    model->AddAttachPoint(AV_ATTACH_HEAD, BONE_HEAD, Head(sex).At(0, 0, 4.2f));
    model->AddAttachPoint(AV_ATTACH_GROUND, BONE_ROOT, {});
    for (const f32 side : {1.0f, -1.0f}) {
        const bool isRight = side > 0;
        const Bone hand = isRight ? BONE_HAND_R : BONE_HAND_L;
        const u32 toes = isRight ? BONE_TOES_R : BONE_TOES_L;
        const Coord3f armDirection = Normalize(joints[hand] - joints[hand - 1]),
                      inward = Normalize(Cross(armDirection, VEC_FRONT)) * side;
        const auto & [grip, thumb] = GetHandGrip(RIGS[sex], hand);
        model->AddAttachPoint(isRight ? AV_ATTACH_HAND_RIGHT : AV_ATTACH_HAND_LEFT, hand, grip, thumb);
        model->AddAttachPoint(isRight ? AV_ATTACH_FOOT_RIGHT : AV_ATTACH_FOOT_LEFT, toes,
                              {joints[toes].x, joints[toes].y, 0});
        if (isRight)  // of a fist
            for (const f32 reach : {1.0f, 7.0f})
                model->AddAttachPoint(AV_ATTACH_STREAK, hand, joints[hand] + armDirection * reach, thumb);
        else
            model->AddAttachPoint(AV_ATTACH_SHIELD, hand - 1u,
                                  Mix(joints[hand - 1], joints[hand], 0.6f) - inward * 2.4f, inward * -1.0f);
    }
    for (u32 tile = 1; tile <= AV_STEP_TILE_TYPES; ++tile)
        for (u32 step = 1; step <= AV_STEP_CLASSES; ++step)
            for (const u32 foot : {0u, 1u})
                model->AddSound(AvStepKey(tile, step, foot), AV_FILE_STEP_SOUNDS + tile);
    model->AddSound(AV_SOUND_FIST, AV_FILE_FIST_SOUND);
    for (u32 i = 0; i < 4; ++i) model->AddSound(AV_SOUND_PAINS[i], firstPainSound + i);
    SequencesWrite(PeopleMakeSequences(sex, sequences == MONSTER_SEQUENCES), &model->file);
}
