// Writes everything that people are made of.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/people/clips.h"
#include "sandbox/content/people/face.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/hair.h"
#include "sandbox/content/people/weapons.h"

static std::vector<MdlBone> Bones(Sex sex) {
    std::vector<MdlBone> bones;
    for (u32 i = 0; i < BONES; ++i) bones.push_back({i ? BONE_PARENTS[i] : MDL_NONE, RIGS[sex].at[i]});
    return bones;
}

static void WriteBody(Sex sex) {
    ModelFile       body(BodyFile(sex), Bones(sex));
    const Coord3f * at = RIGS[sex].at;
    for (ModelCylinder & cylinder : body.file.header.cylinders)
        cylinder = {14, sex == MALE ? 73.0f : 70.0f, 0};
    body.file.header.framingRadius = 36;
    const f32 eyes = sex == MALE ? 67.2f : 64.6f;
    body.AddPoint(AV_ATTACH_CHEST, BONE_CHEST, at[BONE_CHEST] + At(0, 0.6f, 3));
    body.AddPoint(AV_ATTACH_HEAD, BONE_HEAD, At(0, 0, eyes));
    body.AddPoint(AV_ATTACH_GROUND, BONE_ROOT, {});
    for (const f32 side : {1.0f, -1.0f}) {
        const bool    isRight = side > 0;
        const u32     hand = isRight ? BONE_HAND_R : BONE_HAND_L, toes = isRight ? BONE_TOES_R : BONE_TOES_L;
        const Coord3f along = Unit(at[hand] - at[hand - 1]), in = Unit(Cross(along, VEC_FRONT)) * side;
        const Coord3f grip = at[hand] + along * 4.3f + in * 0.9f, thumb = VEC_FRONT - along * along.y;
        body.AddPoint(isRight ? AV_ATTACH_HAND_RIGHT : AV_ATTACH_HAND_LEFT, hand, grip, thumb);
        body.AddPoint(isRight ? AV_ATTACH_FOOT_RIGHT : AV_ATTACH_FOOT_LEFT, toes,
                      {at[toes].x, at[toes].y, 0});
        if (isRight)  // of a fist
            for (const f32 reach : {1.0f, 7.0f})
                body.AddPoint(AV_ATTACH_STREAK, hand, at[hand] + along * reach, thumb);
        else
            body.AddPoint(AV_ATTACH_SHIELD, hand - 1u, Mix(at[hand - 1], at[hand], 0.6f) - in * 2.4f,
                          in * -1.0f);
    }
    for (u32 tile = 1; tile <= AV_STEP_TILES; ++tile)
        for (u32 step = 1; step <= AV_STEP_CLASSES; ++step)
            for (const u32 foot : {0u, 1u})
                body.AddSound(AvStepKey(tile, step, foot), AV_FILE_STEP_SOUNDS + tile);
    body.AddSound(AV_SOUND_FIST, AV_FILE_FIST_SOUND);
    for (u32 i = 0; i < 5; ++i) body.AddSound(AV_SOUND_PAINS[i], AV_FILE_PAIN_SOUNDS + sex * 10 + i);
    MotionsWrite(PeopleMotions(sex), &body.file);
    body.Write();
}

void ContentMake() {
    struct Job {
        u32                   fileId;
        Sex                   sex;
        Finish                finish;
        std::function<Skin()> make;
        Skin                  skin = {};
    };
    ContentUseSet(CONTENT_BASE);
    std::vector<Job> skins;
    for (const Sex sex : {MALE, FEMALE}) {
        for (u32 i = 0; i < FACES; ++i)
            skins.push_back({FaceFile(sex, i), sex, FINISH_SKIN, [=] { return FaceMake(sex, i); }});
        for (u32 i = 0; i < HAIR_STYLES; ++i)
            skins.push_back({HairFile(sex, i), sex, FINISH_HAIR, [=] { return HairMake(sex, i); }});
        for (const Outfit outfit : {BARE, LEATHER, PLATE, ROBE})
            for (const Piece piece : {TORSO, LEGS, FEET, HANDS, HEADGEAR})
                if (outfit != BARE || piece != HEADGEAR)
                    skins.push_back({ClothesFile(sex, outfit, piece), sex,
                                     ClothesAreSkin(outfit, piece) ? FINISH_SKIN : FINISH_DYED,
                                     [=] { return ClothesMake(sex, outfit, piece); }});
    }
    std::vector<std::function<void()>> jobs;
    for (Job & job : skins) jobs.push_back([&job] { job.skin = job.make(); });
    ModelMakeAll(jobs);
    for (const Job & job : skins) {
        ModelFile model(job.fileId, Bones(job.sex));
        model.AddSkin(job.skin, job.finish);
        model.Write();
    }
    for (const Sex sex : {MALE, FEMALE}) WriteBody(sex);
    WeaponsWrite();
}
