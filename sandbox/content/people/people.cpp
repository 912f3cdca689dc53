// Writes all models of people.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/icon.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/clothes.h"
#include "sandbox/content/people/face.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/furnish.h"
#include "sandbox/content/people/hair.h"
#include "sandbox/content/people/monsters.h"
#include "sandbox/content/people/sequences.h"
#include "sandbox/content/people/weapons.h"

// A cape shows the emblem of a guild. Its texture is rotated: the upper edge is at the right.
static void WriteCape(Sex sex) {
    ModelFile cape(CapeFileId(sex), PeopleMakeBones(sex));
    const Image capeImage = ImagePaint(256, 128, [](f32 x, f32 y) {
        const f32 side = std::fabs(y - 0.5f) * 2,
                  hem = std::max(SmoothStep(0.86f, 0.89f, side), SmoothStep(0.07f, 0.055f, x));
        const f32 line = std::max(SmoothStep(0.015f, 0.005f, std::fabs(side - 0.84f)),
                                  SmoothStep(0.008f, 0.003f, std::fabs(x - 0.085f)));
        const f32 weave = 0.88f + 0.16f * Noise({x * 60, y * 160, 0}) - 0.12f * std::fabs(std::sin(y * 22));
        return Mix(Mix(DYE * 0.85f, DARK_HIDE, hem), GOLD, line) * weave;
    });
    const u32 texture = cape.AddTexture(capeImage, IMAGE_MIPMAPPED);
    const u32 material = cape.AddMaterial(
        {.blend = GR_TEXOP_LOAD, .sortOrder = GR_SORT_DEFAULT, .isLit = true, .color = MDL_NONE},
        {{.texture = texture, .blit = MODEL_BLIT_TABARD, .op = GR_TEXOP_LOAD}});
    const Coord3f * joints = RIGS[sex].joints;
    const f32 width = sex == MALE ? 20.5f : 17.0f, backY = sex == MALE ? -7.7f : -6.7f;
    const auto positionAt = [=](f32 u, f32 v) {
        const f32 x = u * 2 - 1;
        return ZUp(x * (width / 2 + 4 * v), backY + 1.8f * x * x * (1 - v) + 0.9f * (1 - v) - 1.2f * v,
                   -joints[BONE_NECK].z - 0.6f - 2.4f * x * x * (1 - v) - 38 * v);
    };
    // The cape follows the curve of the back and hangs down below it, also when the wearer bends down.
    const auto backCollider = [&](Bone bone, f32 y, f32 height, f32 radius) {  // y: of its hindmost point
        return GrClothCollider{GR_CLOTH_SPHERE, bone, ZUp(0, y + radius, height), {}, radius};
    };
    // The cape is wider below the hips and follows the legs, because of skirts.
    constexpr f32 SKIRT_BACK = 9.6f, HIP_COLLIDER_RADIUS = 12;
    const auto jointCollider = [&](Bone bone, f32 radius) {
        return GrClothCollider{GR_CLOTH_SPHERE, bone, joints[bone], {}, radius};
    };
    cape.AddCloth({.columns = 7,
                   .rows = 10,
                   .bone = BONE_CHEST,
                   .material = material,
                   .position = positionAt,
                   .uv = [](f32 u, f32 v) { return Coord2f{1 - v, u}; },
                   // Back colliders: bone, y of the hindmost point, height, radius.
                   .colliders = {backCollider(BONE_CHEST, backY + 0.4f, -joints[BONE_CHEST].z + 3, 15),
                                 backCollider(BONE_SPINE, backY + 0.2f, -joints[BONE_SPINE].z, 12),
                                 backCollider(BONE_PELVIS, backY - 1, -joints[BONE_PELVIS].z - 2, 10),
                                 {GR_CLOTH_CYLINDER,
                                  BONE_PELVIS,
                                  ZUp(0, HIP_COLLIDER_RADIUS - SKIRT_BACK, -joints[BONE_PELVIS].z),
                                  {0, 0, 1},
                                  HIP_COLLIDER_RADIUS},
                                 jointCollider(BONE_SHIN_R, 5),
                                 jointCollider(BONE_SHIN_L, 5),
                                 jointCollider(BONE_FOOT_R, 7),
                                 jointCollider(BONE_FOOT_L, 7)},
                   .stiffness = 10});
    cape.Write();
}

static void WriteBody(Sex sex) {
    ModelFile body(BodyFileId(sex), PeopleMakeBones(sex));
    constexpr u32 SOUNDS_PER_VOICE = 10;
    PeopleSetUpModel(&body, sex, AV_FILE_PAIN_SOUNDS + sex * SOUNDS_PER_VOICE);
    body.Write();
}

// Keeps one boot or glove of a pair, for the inventory icon.
static Mesh KeepRightHalf(Mesh mesh) {
    std::vector<u16> indices;
    for (usize i = 0; i < mesh.indices.size(); i += 3)
        if (mesh.vertices[mesh.indices[i]].position.x > 0)
            indices.insert(indices.end(), &mesh.indices[i], &mesh.indices[i] + 3);
    mesh.indices = indices;
    return mesh;
}

struct ModelJob {
    u32 fileId;
    Piece piece;  // PIECES: not an inventory item
    Sex sex;
    Finish finish;
    std::function<Mesh(ModelJob *)> make;
    bool isForPlayers = true;  // items of other characters have no icon
    Mesh mesh = {};
    FacialHair facialHair = {};
    Mesh looseHair = {};
};

// Heads, hair and clothes
static std::vector<ModelJob> ListModels() {
    std::vector<ModelJob> models;
    for (const Sex sex : {MALE, FEMALE}) {
        for (u32 i = 0; i < FACES; ++i)
            models.push_back({FaceFileId(sex, i), PIECES, sex, FINISH_SKIN,
                              [=](ModelJob * job) { return FaceMake(sex, i, &job->facialHair); }});
        for (u32 i = 0; i < HAIR_STYLES; ++i)
            models.push_back({HairFileId(sex, i), PIECES, sex, FINISH_HAIR_ALPHA_TEST,
                              [=](ModelJob * job) { return HairMake(sex, i, &job->looseHair); }});
        for (const Outfit outfit : {BARE, LEATHER, PLATE, ROBE})
            for (const Piece piece : {TORSO, LEGS, FEET, HANDS, HEADGEAR})
                if (outfit != BARE || piece != HEADGEAR)
                    models.push_back({ClothesFileId(sex, outfit, piece), outfit == BARE ? PIECES : piece, sex,
                                      ClothesAreSkin(outfit, piece) ? FINISH_SKIN : FINISH_DYED,
                                      [=](ModelJob *) { return ClothesMakeMesh(sex, outfit, piece); }});
        for (u32 i = 0; i < TRADES; ++i)
            for (const Piece piece : {TORSO, LEGS, HEADGEAR})
                if (const auto trade = static_cast<Trade>(i); TradeHas(sex, trade, piece))
                    models.push_back({TradeClothesFileId(sex, trade, piece), piece, sex, FINISH_DYED,
                                      [=](ModelJob *) { return TradeMakeMesh(sex, trade, piece); },
                                      trade < WORK});
    }
    return models;
}

static void WriteModel(const ModelJob & job) {
    // Faces without their own model use the first one.
    ContentSetDownloadTime(job.fileId == FaceFileId(job.sex, 0) ? DOWNLOAD_AT_START : DOWNLOAD_IN_BACKGROUND);
    ModelFile model(job.fileId, PeopleMakeBones(job.sex));
    // Meshes close to another one keep their distance in low levels of detail, too.
    constexpr f32 CLOSE = 0.4f;
    constexpr u32 NO_FLAGS = 0;
    model.AddTexturedMesh(job.mesh, job.finish, NO_FLAGS,
                          job.piece == PIECES ? MeshSimplify(job.mesh, CLOSE) : Mesh());
    if (const Mesh & beard = job.facialHair.beard; !beard.vertices.empty())
        model.AddTexturedMesh(beard, FINISH_HAIR_ALPHA_TEST, NO_FLAGS, MeshSimplify(beard, CLOSE));
    if (const Mesh & brows = job.facialHair.brows; !brows.vertices.empty())
        model.AddTexturedMesh(brows, FINISH_HAIR_ALPHA_TEST, MDL_MESH_NEAR_ONLY);
    if (!job.looseHair.vertices.empty())
        model.AddTexturedMesh(job.looseHair, FINISH_HAIR_ALPHA_TEST, MDL_MESH_NEAR_ONLY);
    model.Write();
    if (job.piece != PIECES && job.isForPlayers)
        IconWrite(job.fileId, job.piece == HANDS ? KeepRightHalf(job.mesh) : job.mesh, job.finish,
                  RotationAbout(VEC_UP, 20));
}

void ContentWriteAll() {
    std::vector<ModelJob> models = ListModels();
    std::vector<std::function<void()>> jobs;
    for (ModelJob & model : models) jobs.push_back([&model] { model.mesh = model.make(&model); });
    RunInParallel(jobs);
    for (const ModelJob & model : models) WriteModel(model);
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    for (const Sex sex : {MALE, FEMALE}) WriteBody(sex), WriteCape(sex);
    WriteWeaponModels();
    WriteMonsterModels();
}
