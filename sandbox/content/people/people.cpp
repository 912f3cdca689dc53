// Writes everything that people are made of.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/builder/model/stuff.h"
#include "sandbox/content/people/clips.h"
#include "sandbox/content/people/clothes.h"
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

// A cape shows a guild's tabard. Its picture lies on its side, the upper edge to the right.
static void WriteCape(Sex sex) {
    ModelFile       cape(CapeFile(sex), Bones(sex));
    const Picture   art = PicturePaint(256, 128, [](f32 x, f32 y) {
        const f32 side = std::fabs(y - 0.5f) * 2,
                  hem = std::max(Smooth(0.86f, 0.89f, side), Smooth(0.07f, 0.055f, x));
        const f32 line = std::max(Smooth(0.015f, 0.005f, std::fabs(side - 0.84f)),
                                    Smooth(0.008f, 0.003f, std::fabs(x - 0.085f)));
        const f32 weave = 0.88f + 0.16f * Noise({x * 60, y * 160, 0}) - 0.12f * std::fabs(std::sin(y * 22));
        return Mix(Mix(DYE * 0.85f, DARK_HIDE, hem), GOLD, line) * weave;
    });
    const u32       texture = cape.AddTexture(art, PICTURE_LEVELS);
    const u32       material = cape.AddMaterial({GR_TEXOP_LOAD, 0, GR_SORT_DEFAULT, true, MDL_NONE, 0},
                                                {{texture, MODEL_BLIT_TABARD, GR_TEXOP_LOAD, 0, 0, 0, {}}});
    const Coord3f * at = RIGS[sex].at;
    const f32       wide = sex == MALE ? 13.5f : 11, back = sex == MALE ? -6.3f : -5.6f;
    const auto      place = [=](f32 u, f32 v) {
        const f32 x = u * 2 - 1;
        return At(x * (wide / 2 + 3.5f * v), back + 1.8f * x * x * (1 - v) + 0.9f * (1 - v) - 1.2f * v,
                       -at[BONE_NECK].z - 0.6f - 2.4f * x * x * (1 - v) - 47 * v);
    };
    cape.AddCloth({7,
                   10,
                   BONE_CHEST,
                   material,
                   place,
                   [](f32 u, f32 v) {
                       return Coord2f{1 - v, u};
                   },
                   {{GR_CLOTH_PLANE, BONE_CHEST, {0, back + 0.4f, 0}, {0, -1, 0}, 0},
                    {GR_CLOTH_SPHERE, BONE_PELVIS, at[BONE_PELVIS] + At(0, -1.5f, -1), {}, 7},
                    {GR_CLOTH_SPHERE, BONE_SHIN_R, at[BONE_SHIN_R], {}, 4},
                    {GR_CLOTH_SPHERE, BONE_SHIN_L, at[BONE_SHIN_L], {}, 4}},
                   10});
    cape.Write();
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
    for (const Sex sex : {MALE, FEMALE}) WriteBody(sex), WriteCape(sex);
    WeaponsWrite();
}
