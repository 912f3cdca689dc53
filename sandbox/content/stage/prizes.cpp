// Medals shown when a player wins something, backdrops of the store, and the roller of a scroll.
#include "sandbox/content/stage/prizes.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include <algorithm>

namespace {

constexpr Color BRONZE = {0.80f, 0.46f, 0.24f}, SILVER = {0.95f, 0.97f, 1.0f},
                BRIGHT_GOLD = {1.15f, 0.80f, 0.34f};

enum PrizeId : u32 {  // sequences of medal models; each shows one of their parts
    PRIZE_SIMPLE = 0x35E6AE29,
    PRIZE_HARD = 0xD08981E2,
    PRIZE_FIRST = 0xEED59343,
    PRIZE_SECOND = 0x36375250,
    PRIZE_THIRD = 0x3000A470,
    PRIZE_FIRST_MEDAL = 0x31E4DA33,
    PRIZE_OTHER = 0xEFFC3528,
    PRIZE_FIRST_OF_BOTH = 0xCB8A2E7F,
    PRIZE_OTHER_OF_BOTH = 0xB23844D1,
};

// A coin in a laurel wreath with a bow, 80 units high. A single gem is in the centre, several form a circle.
Mesh MakeMedal(const Color & metal, const Color & ribbon, u32 points, u32 gemCount) {
    constexpr f32 COIN_RADIUS = 23, WREATH_RADIUS = 31, BOW_HEIGHT = -35;
    const f32 gemDistance = gemCount > 1 ? 12.5f : 0, gemSize = gemCount > 1 ? 2.8f : 5;
    const auto onCircle = [](f32 radius, f32 turn) {  // turn: 0 to 1, clockwise from the top
        return ZUp(radius * std::sin(turn * TWO_PI), 0, radius * std::cos(turn * TWO_PI));
    };
    const auto gemAt = [=](u32 i) {
        return onCircle(gemDistance, static_cast<f32>(i) / static_cast<f32>(gemCount)) + VEC_FRONT * 3;
    };
    SdfModel medal;
    medal.Add(SdfIntersect(SdfInfiniteCylinder({}, VEC_FRONT, COIN_RADIUS),
                           SdfBox({}, {COIN_RADIUS + 2, 2.2f, COIN_RADIUS + 2}, 0.3f)));
    medal.Add(SdfTorus({}, VEC_FRONT, COIN_RADIUS - 1.2f, 3), 0.3f);
    for (u32 i = 0; i < points; ++i)
        medal.Add(SdfIntersect(
                      SdfRoundCone({}, onCircle(17, static_cast<f32>(i) / static_cast<f32>(points)), 5, 2.4f),
                      SdfBox({}, {20, 3.6f, 20}, 0.3f)),
                  0.4f);
    for (u32 i = 0; i < gemCount; ++i) medal.Add(SdfEllipsoid(gemAt(i), {gemSize, 2.4f, gemSize}), 0.3f);
    constexpr u32 LEAVES = 9;
    constexpr f32 BOTTOM = 0.48f, TOP = 0.07f, SPACING = (BOTTOM - TOP) / LEAVES;
    for (u32 i = 0; i < LEAVES; ++i) {  // the right branch; the left one is mirrored
        const f32 turn = BOTTOM - SPACING * static_cast<f32>(i);
        const Coord3f root = onCircle(WREATH_RADIUS, turn);
        medal.Add(SdfRoundCone(root, onCircle(WREATH_RADIUS, turn - SPACING), 0.9f, 0.9f));
        for (const f32 radius : {WREATH_RADIUS - 4.5f, WREATH_RADIUS + 5.5f})
            medal.Add(SdfRoundCone(Mix(root, onCircle(radius, turn - 1.1f * SPACING), 0.45f),
                                   onCircle(radius, turn - 1.5f * SPACING), 2.1f, 0.4f),
                      0.3f);
    }
    medal.Add(SdfSphere(ZUp(0, 0, BOW_HEIGHT), 3.4f));
    medal.Add(SdfEllipsoid(ZUp(8.5f, 0, BOW_HEIGHT - 0.5f), {7, 2.4f, 3.8f}), 0.5f);
    medal.Add(SdfRoundCone(ZUp(1, 0, BOW_HEIGHT - 2), ZUp(9, 0, BOW_HEIGHT - 13), 1.8f, 2.8f), 0.5f);
    return MeshMakeRigid(
        medal, {{-1, -7, -42}, {42, 7, 54}},
        {.cellSize = 0.9f,
         .maxTriangles = 800,
         .width = 256,
         .height = 256,
         .isMirrored = true,
         .painter = [=](const SurfacePoint & point) {
             if (-point.position.z < BOW_HEIGHT + 4.2f && point.position.x < 17) {
                 const Color cloth = ClothColor(point, ribbon);
                 return LayerColors{cloth, cloth * 0.15f};
             }
             for (u32 i = 0; i < gemCount; ++i)
                 if (point.position.y > 3.2f && Length(point.position - gemAt(i)) < gemSize + 0.5f) {
                     const f32 shine =
                         0.45f +
                         0.9f * SmoothStep(0.2f, 0.95f, point.normal.y * 0.5f - point.normal.z * 0.8f);
                     return LayerColors{Color{0.38f, 0.05f, 0.10f} * shine,
                                        Color{0.20f, 0.03f, 0.05f} * shine};
                 }
             const bool isField = std::hypot(point.position.x, point.position.z) < COIN_RADIUS - 4 &&
                                  std::fabs(point.position.y) < 2.6f;
             return LayerColors{MetalColor(point, metal) * (isField ? 0.7f : 1.0f), metal * 0.10f};
         }});
}

// The visible height is 194 units there. The medal is between notices at the top and the characters in the centre.
constexpr f32 PRIZE_SIZE = 0.42f, PRIZE_HEIGHT = 42;

// Makes the mesh of one bone appear, rotate and disappear.
Sequence MakeAppearSequence(u32 id, u32 boneCount, u32 visibleBone) {
    constexpr f32 SECONDS = 3.6f, KEYS_PER_SECOND = 10;
    Sequence sequence = {id, SECONDS};  // its tracks have keys of {seconds, value}
    for (u32 i = 0; i <= static_cast<u32>(SECONDS * KEYS_PER_SECOND); ++i) {
        const f32 keyTime = static_cast<f32>(i) / KEYS_PER_SECOND, progress = SmoothStep(0, 1.1f, keyTime);
        std::vector<BonePose> key(boneCount + 1);
        for (u32 bone = 1; bone <= boneCount; ++bone)
            key[bone] = {RotationAbout({0, 0, 1}, (1 - progress) * 540 + 26 * std::sin(keyTime * 1.4f)),
                         ZUp(0, 0, -12 * (1 - progress) + std::sin(keyTime * 2))};
        sequence.keys.push_back(key);
    }
    for (u32 bone = 1; bone <= boneCount; ++bone)
        sequence.tracks.push_back({MDL_TRACK_SCALE, bone,
                                   bone == visibleBone ? std::vector<std::pair<f32, f32>>{{0, 0.05f},
                                                                                          {0.7f, 1.12f},
                                                                                          {1, 1},
                                                                                          {SECONDS - 0.5f, 1},
                                                                                          {SECONDS, 0.05f}}
                                                       : std::vector<std::pair<f32, f32>>{{0, 0.001f}}});
    sequence.tracks.push_back({MDL_TRACK_SWITCH, 0, {{0, 0}, {0.35f, 1}, {1.8f, 0}}});
    return sequence;
}

struct Prize {
    u32 file;
    std::vector<Mesh> meshes;
    std::vector<std::pair<u32, u32>> visibleMeshes;  // sequence, number of the visible mesh (from 1)
};

void WritePrize(const Prize & prize) {
    ModelFile model(prize.file);
    model.file.header.flags = MDL_FLAG_NO_SHADOW;
    for (u32 i = 0; i < prize.meshes.size(); ++i) {
        const Coord3f centre = ZUp(0, 0, PRIZE_HEIGHT);
        model.file.bones.Add({0, centre});
        Mesh mesh = prize.meshes[i];
        MeshTransform(&mesh, centre, UNROTATED, PRIZE_SIZE, static_cast<u8>(i + 1));
        model.AddTexturedMesh(mesh, FINISH_GLOWING);
    }
    model.AddCloud({.material = model.AddGlowMaterial(ImagePaint(
                        32, 32,
                        [](f32 u, f32 v) {
                            return Color{1, 1, 1,
                                         std::pow(Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2), 1.6f)};
                        })),
                    .bone = MDL_NONE,
                    .size = 4,
                    .acceleration = {0, 0, 60},
                    .drag = 0.3f,
                    .lifetime = {0.9f, 1.7f},
                    .flags = GR_CLOUD_QUAD_GEOMETRY},
                   {{.position = ZUp(0, 0, PRIZE_HEIGHT),
                     .def = {.shape = GR_CLOUD_SHAPE_BALL,
                             .period = 0.02f,
                             .extent = {5, 18},
                             .velocity = {0, 0, -15},
                             .offsetSpeed = {0.4f, 1},
                             .randomVelocity = {0, 15},
                             .mass = {1, 1}}}},
                   {{0, 0xFFFFF0C0}, {0.6f, 0xD0FFC050}, {1.7f, 0x00A05010}}, {{0, 2.4f}, {1.7f, 0.8f}});
    std::vector<Sequence> sequences;
    for (const auto & [id, visibleMesh] : prize.visibleMeshes)
        sequences.push_back(MakeAppearSequence(id, static_cast<u32>(prize.meshes.size()), visibleMesh));
    SequencesWrite(sequences, &model.file);
    model.Write();
}

}  // namespace

void WriteMedalModels() {
    constexpr u32 TROPHY_FILE = 301094, LOGGED_TROPHY_FILE = 301107, MISSION_FILES[] = {175190, 229493},
                  HARD_MODE_FILE = 293044, NORMAL_MODE_FILE = 9179;
    Mesh bronze, silver, gold, laurel, gemmed;
    constexpr Color RED = {0.55f, 0.10f, 0.10f}, BLUE = {0.14f, 0.26f, 0.55f}, GREEN = {0.16f, 0.40f, 0.18f};
    RunInParallel({[&] { bronze = MakeMedal(BRONZE, GREEN, 5, 1); },
                   [&] { silver = MakeMedal(SILVER, BLUE, 8, 1); },
                   [&] { gold = MakeMedal(BRIGHT_GOLD, RED, 12, 3); },
                   [&] { laurel = MakeMedal(BRIGHT_GOLD, GREEN, 8, 1); },
                   [&] { gemmed = MakeMedal(SILVER, RED, 6, 5); }});
    WritePrize({.file = TROPHY_FILE, .meshes = {laurel}, .visibleMeshes = {{0, 1}, {PRIZE_SIMPLE, 1}}});
    WritePrize(
        {.file = LOGGED_TROPHY_FILE, .meshes = {gemmed}, .visibleMeshes = {{0, 1}, {PRIZE_SIMPLE, 1}}});
    const std::vector<Mesh> medals = {bronze, silver, gold};
    for (const u32 fileId : MISSION_FILES)
        WritePrize({.file = fileId,
                    .meshes = medals,
                    .visibleMeshes = {{0, 3}, {PRIZE_FIRST_MEDAL, 1}, {PRIZE_SECOND, 2}, {PRIZE_THIRD, 3}}});
    WritePrize({.file = HARD_MODE_FILE,
                .meshes = {bronze, silver, gold, laurel},
                .visibleMeshes = {{0, 3},
                                  {PRIZE_HARD, 3},
                                  {PRIZE_FIRST, 1},
                                  {PRIZE_SECOND, 2},
                                  {PRIZE_THIRD, 3},
                                  {PRIZE_OTHER, 4}}});
    WritePrize({.file = NORMAL_MODE_FILE,
                .meshes = {silver, laurel, gold},
                .visibleMeshes = {{0, 1},
                                  {PRIZE_FIRST, 1},
                                  {PRIZE_OTHER, 2},
                                  {PRIZE_FIRST_OF_BOTH, 3},
                                  {PRIZE_OTHER_OF_BOTH, 3}}});
}

// Large ornamental wheels that rotate in opposite directions. The camera looks along x.
void WriteStoreBackdrops() {
    constexpr u32 FILES[5] = {193159, 193156, 296983, 272066, 200569};
    constexpr u32 PETALS[5][3] = {{12, 24, 8}, {9, 18, 6}, {16, 8, 32}, {5, 10, 15}, {7, 21, 14}};
    for (u32 backdrop = 0; backdrop < 5; ++backdrop) {
        ModelFile model(FILES[backdrop]);
        Sequence sequence = {AV_SEQ_FIRST, 240};
        for (u32 wheel = 0; wheel < 3; ++wheel) {
            const f32 size = 24 + 46 * static_cast<f32>(wheel), distance = 34.0f * static_cast<f32>(wheel);
            const u32 petalCount = PETALS[backdrop][wheel];
            const Image image = ImagePaint(
                512, 512,
                [=](f32 u, f32 v) {
                    constexpr f32 STRENGTH = 0.34f, BACKGROUND = 0.05f;
                    const f32 x = u * 2 - 1, y = v * 2 - 1, radius = std::hypot(x, y),
                              angle = std::atan2(x, y),
                              wave = std::fabs(std::sin(angle * static_cast<f32>(petalCount) / 2));
                    const auto line = [](f32 distance) {
                        return SmoothStep(0.009f, 0.002f, std::fabs(distance));
                    };
                    const f32 petal =
                                  line(radius - 0.60f - 0.20f * std::pow(wave, backdrop % 2 ? 0.6f : 1.8f)),
                              inner = line(radius - 0.42f -
                                           0.09f * std::sin(angle * static_cast<f32>(petalCount))),
                              circles = std::max(line(radius - 0.90f), 0.6f * line(radius - 0.94f));
                    return Color{0.74f, 0.60f, 0.40f,
                                 std::max(STRENGTH * std::max({petal, 0.7f * inner, circles}),
                                          BACKGROUND * SmoothStep(0.98f, 0.3f, radius)) *
                                     SmoothStep(1.0f, 0.97f, radius)};
                },
                IMAGE_NOT_DITHERED);
            const u32 texture = model.AddTexture(image, IMAGE_COMPRESSED),
                      flags = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_NO_FOG;
            const u32 material = model.AddMaterial({.blend = GR_TEXOP_BLEND_ALPHA,
                                                    .flags = flags,
                                                    .sortOrder = GR_SORT_DEFAULT,
                                                    .color = MDL_NONE},
                                                   {{.texture = texture,
                                                     .blit = MDL_NONE,
                                                     .op = GR_TEXOP_LOAD,
                                                     .texFlags = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V}});
            const Coord3f centre = {distance, backdrop % 2 ? 16.0f : -16.0f, -4};
            model.file.bones.Add({0, centre});
            Mesh quad = MeshGrid(1, 1, [&](f32 u, f32 v) {
                return centre + Coord3f{0, (u * 2 - 1) * size, (v * 2 - 1) * size};
            });
            MeshTransform(&quad, {}, UNROTATED, UNSCALED, static_cast<u8>(wheel + 1));
            model.AddMesh(quad, material);
        }
        constexpr u32 STEPS = 24;
        for (u32 i = 0; i <= STEPS; ++i) {
            std::vector<BonePose> key(4);
            for (u32 wheel = 0; wheel < 3; ++wheel)
                key[wheel + 1].rotation =
                    RotationAbout(VEC_RIGHT, 360.0f / STEPS * static_cast<f32>(i) * (wheel == 1 ? -1 : 1));
            sequence.keys.push_back(key);
        }
        SequencesWrite({sequence}, &model.file);
        model.Write();
    }
}

// Parchment around a rod with two knobs. It rotates at the edge of a page while the scroll is rolled up.
void WriteScrollRollerModel() {
    constexpr u32 FILE_ROLLER = 329762, SEQ_ROLL = 0x30502BC2;
    constexpr f32 SIZE = 0.6f;  // modelled horizontally
    SdfModel roller;
    roller.Add(SdfIntersect(SdfInfiniteCylinder({}, VEC_RIGHT, 2.0f), SdfBox({}, {14.4f, 4, 4}, 0.2f)));
    for (const f32 side : {1.0f, -1.0f}) {
        roller.Add(SdfEllipsoid({side * 14.7f, 0, 0}, {0.4f, 2.5f, 2.5f}));
        roller.Add(SdfEllipsoid({side * 15.1f, 0, 0}, {0.5f, 1.4f, 1.4f}), 0.2f);
    }
    ModelFile model(FILE_ROLLER, {{MDL_NONE, {}}, {0, {}}});
    Mesh mesh = MeshMakeRigid(roller, {{-1, -4, -4}, {17, 4, 4}},
                              {.cellSize = 0.4f,
                               .maxTriangles = 180,
                               .width = 128,
                               .height = 64,
                               .isMirrored = true,
                               .painter = [](const SurfacePoint & point) {
                                   const f32 x = std::fabs(point.position.x);
                                   if (x > 14.4f) return LayerColors{MetalColor(point, GOLD)};
                                   const f32 angle = std::atan2(point.position.y, point.position.z);
                                   return LayerColors{
                                       Color{0.80f, 0.70f, 0.50f} *
                                       (SurfaceLight(point) * (0.84f + 0.24f * Grain(point.position * 0.9f)) *
                                        (0.8f + 0.2f * SmoothStep(0.05f, 0.3f, std::fabs(angle - 1))))};
                               }});
    MeshTransform(&mesh, {}, UNROTATED, SIZE, 1);
    for (MeshVertex & v : mesh.vertices) {  // rotated upright
        v.position = {v.position.z, v.position.y, -v.position.x};
        v.normal = {v.normal.z, v.normal.y, -v.normal.x};
    }
    model.AddTexturedMesh(mesh, FINISH_PLAIN);
    Sequence roll = {SEQ_ROLL, 1},
             still = {.id = AV_SEQ_FIRST, .seconds = 1, .keys = {std::vector<BonePose>(2)}};
    for (u32 i = 0; i <= 12; ++i)
        roll.keys.push_back({{}, {RotationAbout(VEC_UP, static_cast<f32>(i) * 30)}});
    SequencesWrite({still, roll}, &model.file);
    model.Write();
}
