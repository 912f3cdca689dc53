// Trees, bushes, rocks and ground cover.
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>
#include <array>
#include <functional>
#include <span>

namespace {

constexpr Color LEAF = {0.27f, 0.40f, 0.14f}, NEEDLE = {0.165f, 0.215f, 0.115f}, BARK = {0.33f, 0.26f, 0.19f};

// Moss covers the foot of a trunk, and reaches higher on one side.
Color BarkColor(const Coord3f & position, const Color & bark) {
    constexpr Color MOSS = {0.27f, 0.28f, 0.13f};
    const f32 height = -position.z, reach = 40 + 35 * position.y / std::hypot(position.x, position.y),
              moss = SmoothStep(0.85f, 1.2f, Noise(position * 0.12f) + SmoothStep(1.6f * reach, 0, height)),
              shade = Mix(0.42f, 1, SmoothStep(-10, 30, height));
    return Mix(bark, MOSS, 0.7f * moss) * (shade * (0.8f + 0.4f * Noise(position * 0.05f)));
}

// --- images for the detail textures, around half grey

// Ridges between cracks, which run upwards and merge.
Image PaintFurrowedBark() {
    const auto heightAt = [](f32 u, f32 v) {
        constexpr f32 RIDGES = 9;
        const f32 ridge = std::fabs(std::sin((RIDGES * u + 2.4f * FractalNoise(u, v, 4, 3, 3)) * TWO_PI / 2)),
                  crack = std::fabs(FractalNoise(u, v, 9, 3, 45) - 0.5f);
        return SmoothStep(0.05f, 0.75f, ridge) * SmoothStep(-0.02f, 0.07f, crack) +
               0.5f * FractalNoise(u, v, 24, 3, 49);
    };
    return ImagePaint(256, 512, [&](f32 u, f32 v) {
        constexpr f32 STEP = 1.0f / 256;
        const f32 slope = heightAt(u + STEP, v + STEP) - heightAt(u - STEP, v - STEP),
                  light = 0.20f + 0.34f * heightAt(u, v) + 0.22f * slope;
        return Color{light, light, light};
    });
}

// Smooth bark with short dark lines across it, and some scars.
Image PaintBirchBark() {
    return ImagePaint(256, 512, [](f32 u, f32 v) {
        constexpr u32 ROWS = 40;
        const f32 line = Noise(std::fabs(2 * u - 1) * 3, v * ROWS, ROWS, 7),
                  scar = FractalNoise(u, v, 4, 3, 9) + 0.1f * line,
                  light = 0.50f + 0.10f * (FractalNoise(u, v, 20, 2, 5) - 0.5f) -
                          0.26f * SmoothStep(0.76f, 0.86f, line) - 0.36f * SmoothStep(0.70f, 0.76f, scar);
        return Color{light, light, light};
    });
}

constexpr f32 ROCK_DETAIL_SIZE = 56;
// Pits, cracks and spots of lichen.
Image PaintRockDetail() {
    const auto heightAt = [](f32 u, f32 v) {
        return 0.34f * SmoothStep(0, 0.025f, std::fabs(FractalNoise(u, v, 3, 5, 72) - 0.5f)) +
               1.15f * FractalNoise(u, v, 16, 4, 73);
    };
    return ImagePaint(256, 256, [&](f32 u, f32 v) {
        constexpr f32 STEP = 0.5f / 256;
        const f32 slope = heightAt(u + STEP, v + STEP) - heightAt(u - STEP, v - STEP),
                  lichen = SmoothStep(0.60f, 0.64f, FractalNoise(u, v, 7, 4, 74));
        const Color rock = Color{1, 1, 1} * (0.17f + 0.32f * heightAt(u, v) + 0.5f * slope);
        return rock + Color{0.09f, 0.09f, 0.05f} * lichen;
    });
}

// --- leaves

// Images and quads are cropped to the part with leaves, since transparent pixels take as much time as others.
constexpr f32 TWIG_CROP = 0.87f, BRANCH_CROP = 0.86f;

// A twig with leaves on a transparent background. Upper leaves are in front and get more light.
Image PaintTwig(const Color & color, u32 leafCount, f32 leafLength) {
    return ImagePaint(
        256, 256,
        [=](f32 u, f32 v) {
            Color pixel = {color.r * 0.6f, color.g * 0.6f, color.b * 0.6f, 0};
            for (u32 i = 0; i < leafCount; ++i) {
                // Bunches of leaves leave an irregular outline.
                const f32 angle = HashFraction(i, 1, 5) * TWO_PI,
                          bunch = 0.75f + 0.25f * std::sin(5 * angle + 1) * std::sin(3 * angle),
                          distance = 0.45f * bunch * std::sqrt(HashFraction(i, 2, 5)),
                          x = (u - 0.5f) * TWIG_CROP - std::sin(angle) * distance,
                          y = (v - 0.5f) * TWIG_CROP - std::cos(angle) * distance;
                if (std::max(std::fabs(x), std::fabs(y)) > leafLength) continue;
                const f32 tilt = angle + 1.6f * (HashFraction(i, 3, 5) - 0.5f),
                          leafX = x * std::cos(tilt) - y * std::sin(tilt),
                          leafY = x * std::sin(tilt) + y * std::cos(tilt);
                if (std::hypot(leafX / (0.5f * leafLength), leafY / leafLength) >= 1) continue;
                const f32 depth = static_cast<f32>(i) / static_cast<f32>(leafCount);
                pixel = color * (0.50f + 0.45f * depth + 0.40f * HashFraction(i, 4, 5) +
                                 (leafX > 0 ? 0.1f : -0.1f) - 0.3f * (v - 0.5f));
                pixel.a = 1;
            }
            return pixel;
        },
        IMAGE_NOT_DITHERED);
}

// A fir branch from above, with its root at the top. Needles cover its twigs, which have different lengths.
Image PaintBranch(const Color & color) {
    return ImagePaint(
        128, 256,
        [=](f32 u, f32 v) {
            constexpr f32 TWIGS = 12, SLOPE = 0.3f, NEEDLES = 26, STEM_HALF_WIDTH = 0.035f;
            const f32 x = std::fabs(u - 0.5f) * 2 * BRANCH_CROP,
                      halfWidth = 0.95f * std::sqrt(Clamp(1.02f - v)) * SmoothStep(-0.15f, 0.3f, v),
                      twigPosition = (v - x * SLOPE) * TWIGS + (u > 0.5f ? 0.5f : 0),
                      twig = std::round(twigPosition), twigDistance = std::fabs(twigPosition - twig) * 2,
                      needlePosition = x * NEEDLES - twigDistance * 2 + 4;
            const u32 seed = static_cast<u32>(twig + 40) * 2 + (u > 0.5f);
            const f32 needle = HashFraction(static_cast<u32>(needlePosition), seed, 4),
                      needleEdge = std::fabs(std::remainder(needlePosition, 1.0f)),
                      twigFraction =  // 1 at the tip
                      x / (halfWidth * (0.55f + 0.45f * HashFraction(seed, 1, 3)) + 0.01f);
            const bool isStem = x < STEM_HALF_WIDTH * (1.1f - v);
            Color pixel = color * (0.5f + 0.3f * twigFraction + 0.35f * needle + 0.4f * needleEdge);
            if (isStem) pixel = Mix(pixel, BARK, 0.5f);
            pixel.a = isStem || twigDistance < (0.6f + 0.8f * needle) * std::sqrt(Clamp(1.05f - twigFraction))
                          ? 1
                          : 0.25f;  // not 0: filtering would show black edges
            return pixel;
        },
        IMAGE_NOT_DITHERED);
}

struct CrownSphere {  // a sphere of the crown
    Coord3f centre, radii;
};
// Covers the crown's spheres with alpha-tested quads, which are lit as if the spheres were solid.
Mesh MakeTwigs(const SdfModel & crown, std::span<const CrownSphere> spheres, u32 quadsPerSphere, f32 size,
               u32 seed) {
    Mesh twigs;
    for (u32 i = 0; i < quadsPerSphere * spheres.size(); ++i) {
        const CrownSphere & sphere = spheres[i / quadsPerSphere];
        const f32 elevation = 1 - 1.75f * (static_cast<f32>(i % quadsPerSphere) + 0.5f) /
                                      static_cast<f32>(quadsPerSphere),
                  angle = static_cast<f32>(i) * 2.399963f;
        const f32 horizontal = std::sqrt(std::max(0.0f, 1 - elevation * elevation));
        const Coord3f direction = {std::sin(angle) * horizontal, std::cos(angle) * horizontal, -elevation},
                      position =
                          sphere.centre + Coord3f{direction.x * sphere.radii.x, direction.y * sphere.radii.y,
                                                  direction.z * sphere.radii.z};
        constexpr f32 HIDDEN_DEPTH = 0.1f;  // inside another sphere
        if (crown.Distance(position) < -HIDDEN_DEPTH * sphere.radii.x) continue;
        // At the top of the crown the quads are steep, too. Flat ones would look like lines from the side.
        const Coord3f normal = Normalize(direction + VEC_UP * 0.25f),
                      facing = Normalize({direction.x, direction.y, direction.z * 0.4f}),
                      side = Normalize(Cross(
                          facing, ZUp(HashFraction(i, 1, seed) - 0.5f, HashFraction(i, 2, seed) - 0.5f, 1))),
                      down = Cross(side, facing);
        const f32 halfSize = TWIG_CROP * size * (0.7f + 0.6f * HashFraction(i, 3, seed)) / 2;
        // Twigs at the crown's edge are seen from the side, where they look like lines. So they are slightly inside the
        // sphere, with the lower end outwards: the twigs beside them cover them.
        const Coord3f centre = Mix(sphere.centre, position, 0.8f), lean = facing * (halfSize * 0.25f);
        Mesh card = MeshGrid(1, 1, [&](f32 u, f32 v) {
            return centre + side * ((u * 2 - 1) * halfSize) + (down * halfSize + lean) * (v * 2 - 1);
        });
        for (MeshVertex & v : card.vertices) v.normal = normal;
        MeshAppend(&twigs, card);
    }
    return twigs;
}

// Leaves inside the crown, in the shade of the others: one quad per sphere. Upright ones close gaps, flat ones are
// visible from below.
enum InnerTwigs {
    INNER_TWIGS_FLAT,
    INNER_TWIGS_UPRIGHT
};
void AddInnerTwigs(Mesh * twigs, std::span<const CrownSphere> spheres, InnerTwigs direction) {
    for (u32 i = 0; i < spheres.size(); ++i) {
        const f32 angle = HashFraction(i, direction, 17) * TWO_PI,
                  halfSize = TWIG_CROP * spheres[i].radii.x * 1.1f;
        const Coord3f side = {std::sin(angle), std::cos(angle), 0},
                      down = direction == INNER_TWIGS_UPRIGHT ? Coord3f{0, 0, 1}
                                                              : Coord3f{-side.y, side.x, 0.25f};
        Mesh card = MeshGrid(1, 1, [&](f32 u, f32 v) {
            return spheres[i].centre + side * ((u * 2 - 1) * halfSize) + down * ((v * 2 - 1) * halfSize);
        });
        for (MeshVertex & vertex : card.vertices) vertex.normal = {0, 0, 1};
        MeshAppend(twigs, card);
    }
}

struct TrunkRing {
    f32 height;
    f32 radius;
    f32 roots = 0;  // how far roots project, relative to the radius
};

constexpr f32 BARK_COLUMNS = 2,
              BARK_HEIGHT = 90;  // the detail texture's repetitions around a trunk, and its height

// Rings from top to bottom. Five roots spread at the ground, and continue below it because of slopes.
Mesh MakeTrunk(const std::vector<TrunkRing> & rings, const Color & bark) {
    constexpr f32 ROOTS = 5;
    const auto pointAt = [&](f32 u, f32 v) {
        const f32 row = v * static_cast<f32>(rings.size() - 1), angle = u * -TWO_PI,
                  root = std::cos(angle * ROOTS);
        const usize ringIndex = std::min(static_cast<usize>(row), rings.size() - 2);
        const TrunkRing &from = rings[ringIndex], &to = rings[ringIndex + 1];
        const f32 fraction = row - static_cast<f32>(ringIndex),
                  radius =
                      Mix(from.radius * (1 + from.roots * root), to.radius * (1 + to.roots * root), fraction);
        return ZUp(std::sin(angle) * radius, std::cos(angle) * radius, Mix(from.height, to.height, fraction));
    };
    Mesh trunk = MeshGrid(2 * static_cast<u32>(ROOTS), static_cast<u32>(rings.size() - 1), pointAt);
    for (MeshVertex & vertex : trunk.vertices)
        vertex.tilingUv = {BARK_COLUMNS * vertex.uv.x, vertex.position.z / BARK_HEIGHT};
    trunk.baseImage = ImagePaint(64, 128, [&](f32 u, f32 v) { return BarkColor(pointAt(u, v), bark); });
    return trunk;
}

void AddBranch(Mesh * trunk, const Coord3f & from, const Coord3f & to, f32 radius) {
    const Coord3f side = Normalize(Cross(to - from, VEC_FRONT)), front = Normalize(Cross(side, to - from));
    Mesh branch = MeshGrid(3, 1, [&](f32 u, f32 v) {
        const f32 angle = u * TWO_PI;
        return Mix(to, from, v) +
               (side * std::sin(angle) + front * std::cos(angle)) * (radius * Mix(0.35f, 1, v));
    });
    for (MeshVertex & vertex : branch.vertices)
        vertex.tilingUv = {BARK_COLUMNS * vertex.uv.x, vertex.uv.y * Length(to - from) / BARK_HEIGHT},
        vertex.uv = {Mix(0.1f, 0.6f, vertex.uv.x), vertex.uv.y * 0.3f};
    MeshAppend(trunk, branch);
}

// A wood has hundreds of trees, so they have few triangles: a trunk, and quads with leaves. Crowns begin above the
// camera, which is 160 units above the ground behind a character.
void WriteTree(u32 fileId, const Mesh & trunk, const Image & barkDetail, const Mesh & leaves,
               const Mesh & distantLeaves, f32 radius, f32 trunkRadius, f32 height) {
    ModelFile model(fileId);
    Mesh distantTrunk = MeshSimplify(trunk, 2);
    distantTrunk.baseImage = trunk.baseImage;
    constexpr u32 NO_FLAGS = 0;
    model.AddTexturedMesh(leaves, FINISH_ALPHA_TEST, NO_FLAGS, distantLeaves);
    model.SetDetailTexture(barkDetail, 1);
    model.AddTexturedMesh(trunk, FINISH_PLAIN, NO_FLAGS, distantTrunk);
    model.AddRoundObstacle(trunkRadius + 4, 6);
    model.AddSilhouette(radius, height);
    f32 lowestLeaf = height;
    for (const MeshVertex & vertex : leaves.vertices)
        lowestLeaf = std::min(lowestLeaf, -vertex.position.z);  // z points down
    model.AddTrunk(trunkRadius, lowestLeaf);
    model.AddCollisionPillar({}, trunkRadius, height * 0.6f);
    model.Write();
}

struct BroadleafTree {
    u32 fileId;
    std::vector<TrunkRing> trunk;
    Color bark;
    Image barkDetail;
    f32 forkHeight, branchRadius;
    std::vector<Coord3f> branchEnds;        // heights point up
    std::vector<std::array<f32, 4>> crown;  // spheres: centre and radius
    Color leaf;
    f32 leafLength, twigSize;
    f32 crownRadius, trunkRadius, height;
};

void WriteBroadleafTree(const BroadleafTree & tree) {
    Mesh trunk = MakeTrunk(tree.trunk, tree.bark);
    for (const Coord3f & end : tree.branchEnds)
        AddBranch(&trunk, ZUp(0, 0, tree.forkHeight), ZUp(end.x, end.y, end.z), tree.branchRadius);
    SdfModel crown;
    std::vector<CrownSphere> spheres;
    for (const auto & [x, y, height, radius] : tree.crown)
        spheres.push_back({ZUp(x, y, height), {radius, radius, radius * 0.82f}});
    for (const CrownSphere & sphere : spheres) crown.Add(SdfEllipsoid(sphere.centre, sphere.radii), 6);
    // Numbers: twigs per sphere, their size, and a seed.
    Mesh twigs = MakeTwigs(crown, spheres, 11, tree.twigSize, 1),
         distantTwigs = MakeTwigs(crown, spheres, 6, tree.twigSize * 1.25f, 1);
    twigs.baseImage = PaintTwig(tree.leaf, 520, tree.leafLength);
    AddInnerTwigs(&twigs, spheres, INNER_TWIGS_FLAT);
    for (Mesh * mesh : {&twigs, &distantTwigs}) AddInnerTwigs(mesh, spheres, INNER_TWIGS_UPRIGHT);
    WriteTree(tree.fileId, trunk, tree.barkDetail, twigs, distantTwigs, tree.crownRadius, tree.trunkRadius,
              tree.height);
}

void WriteBroadleafTrees() {
    const BroadleafTree oak = {
        .fileId = PROP_OAK,
        .trunk = {{180, 9}, {50, 11}, {16, 17, 0.12f}, {-30, 36, 0.25f}},
        .bark = BARK,
        .barkDetail = PaintFurrowedBark(),
        .forkHeight = 164,
        .branchRadius = 7,
        .branchEnds = {{56, 14, 222}, {-50, 30, 218}, {-22, -54, 224}, {32, -40, 240}, {4, 34, 254}},
        .crown = {{66, 16, 236, 42},
                  {-60, 36, 230, 42},
                  {-26, -66, 238, 42},
                  {42, -50, 258, 42},
                  {4, 38, 286, 46},
                  {-18, -12, 306, 42},
                  {0, 0, 254, 58},
                  {22, 68, 238, 36}},
        .leaf = LEAF * 0.95f,
        .leafLength = 0.027f,
        .twigSize = 72,
        .crownRadius = 104,
        .trunkRadius = 13,
        .height = 348};
    WriteBroadleafTree(oak);

    BroadleafTree elm = oak;  // old and broad
    elm.fileId = PROP_ELM;
    elm.trunk = {{168, 15}, {60, 17}, {18, 25, 0.14f}, {-34, 54, 0.25f}};
    elm.bark = BARK * 0.9f;
    elm.forkHeight = 152, elm.branchRadius = 10;
    elm.branchEnds = {{96, 18, 236},  {-92, 40, 232}, {-40, -90, 236},
                      {58, -72, 250}, {22, 82, 254},  {-12, 4, 300}};
    elm.crown = {{112, 18, 246, 48},   {50, 104, 250, 48}, {-66, 92, 244, 50}, {-118, 2, 248, 48},
                 {-54, -104, 246, 48}, {66, -92, 252, 50}, {52, 40, 300, 54},  {-44, 38, 308, 54},
                 {-30, -48, 300, 54},  {52, -38, 294, 50}, {0, 0, 258, 66},    {4, 2, 340, 46}};
    elm.leaf = {0.33f, 0.42f, 0.14f};
    elm.twigSize = 84;
    elm.crownRadius = 160, elm.trunkRadius = 19, elm.height = 384;
    WriteBroadleafTree(elm);

    BroadleafTree birch = oak;  // slender
    birch.fileId = PROP_BIRCH;
    birch.trunk = {{340, 2}, {170, 6}, {40, 8}, {12, 10, 0.1f}, {-26, 21, 0.2f}};
    birch.bark = {0.68f, 0.66f, 0.60f}, birch.barkDetail = PaintBirchBark();
    birch.forkHeight = 190, birch.branchRadius = 2.5f;
    birch.branchEnds = {{26, 8, 236}, {-24, 14, 246}, {4, -26, 262}, {14, 16, 290}};
    birch.crown = {{30, 10, 228, 34},  {-30, 16, 238, 34}, {4, -32, 248, 36}, {20, 18, 280, 36},
                   {-18, -6, 300, 35}, {6, 2, 336, 31},    {0, 0, 366, 23},   {-4, 4, 262, 36}};
    birch.leaf = {0.39f, 0.45f, 0.16f};
    birch.leafLength = 0.022f, birch.twigSize = 60;
    birch.crownRadius = 62, birch.trunkRadius = 8, birch.height = 384;
    WriteBroadleafTree(birch);
}

// heights at which the lowest and the highest branches begin
constexpr f32 FIR_LOWEST_BRANCH = 200, FIR_HIGHEST_BRANCH = 465;
// The lower branches hang, the highest ones point upwards.
Mesh MakeBranches(u32 tiers, f32 relativeWidth) {
    Mesh branches;
    for (u32 tier = 0; tier < tiers; ++tier) {
        const f32 fractionAbove = 1 - static_cast<f32>(tier) / static_cast<f32>(tiers - 1),
                  heightFraction = 1 - std::pow(fractionAbove, 1.35f),
                  height = Mix(FIR_LOWEST_BRANCH, FIR_HIGHEST_BRANCH, heightFraction),
                  radius = 74 * (1 - heightFraction) * (0.92f + 0.08f * (tier % 2)) + 12;
        const u32 count = 9 - tier * 13 / (tiers - 1) / 3;
        for (u32 i = 0; i < count; ++i) {
            const f32 angle = (static_cast<f32>(i) + 0.5f * HashFraction(tier, i, 1)) * TWO_PI /
                                  static_cast<f32>(count) +
                              static_cast<f32>(tier) * 2.4f,
                      length = radius * (0.85f + 0.3f * HashFraction(tier, i, 2)),
                      drop = length * (0.34f + 0.2f * HashFraction(tier, i, 3) -
                                       1.6f * heightFraction * heightFraction * heightFraction);
            const Coord3f direction = {std::sin(angle), std::cos(angle), 0},
                          side = {std::cos(angle), -std::sin(angle), 0};
            for (const f32 tilt : {0.7f, -0.7f}) {  // Crossed quads are visible from all sides.
                Mesh branch = MeshGrid(1, 1, [&](f32 u, f32 v) {
                    return ZUp(0, 0, height + 5 - drop * v * v - 4 * v) + direction * (length * v) +
                           side * ((u * 2 - 1) * (length * relativeWidth + 3)) +
                           VEC_UP * ((u * 2 - 1) * length * relativeWidth * tilt);
                });
                for (MeshVertex & vertex : branch.vertices)
                    vertex.normal = Normalize(direction * 0.7f + VEC_UP);
                MeshAppend(&branches, branch);
            }
        }
    }
    return branches;
}

// From afar, flat branches would look like the bars of an aerial. There, each tier is a few upright quads, on which the
// branch's image shows the outline of a fir.
Mesh MakeDistantBranches() {
    constexpr u32 CARDS = 3;
    constexpr struct {
        f32 bottom, top, halfWidth;
    } TIERS[] = {{160, 270, 85}, {215, 335, 70}, {280, 405, 53}, {350, 488, 35}};
    Mesh branches;
    for (u32 tier = 0; tier < std::size(TIERS); ++tier)
        for (u32 i = 0; i < CARDS; ++i) {
            const f32 angle = (static_cast<f32>(i) + 0.4f * static_cast<f32>(tier)) * TWO_PI / 2 / CARDS;
            const auto & [bottom, top, halfWidth] = TIERS[tier];
            Mesh card = MeshGrid(1, 1, [&](f32 u, f32 v) {
                const f32 across = (u * 2 - 1) * halfWidth;
                return ZUp(across * std::cos(angle), across * std::sin(angle), Mix(bottom, top, v));
            });
            for (MeshVertex & vertex : card.vertices)  // lit like the sides of a cone
                vertex.normal = Normalize(Coord3f{vertex.position.x, vertex.position.y, 0} + VEC_UP * 30);
            MeshAppend(&branches, card);
        }
    return branches;
}

void WritePine(u32 fileId, const Color & needles) {
    constexpr f32 CROWN_RADIUS = 52, TRUNK_RADIUS = 10, HEIGHT = 480;
    Mesh branches = MakeBranches(14, 0.38f * BRANCH_CROP);
    branches.baseImage = PaintBranch(needles);
    WriteTree(fileId, MakeTrunk({{470, 0.7f}, {200, 8}, {45, 10}, {14, 13, 0.1f}, {-26, 30, 0.22f}}, BARK),
              PaintFurrowedBark(), branches, MakeDistantBranches(), CROWN_RADIUS, TRUNK_RADIUS, HEIGHT);
}

void WriteBush() {
    SdfModel crown;
    constexpr Coord3f SIZE = {18, 18, 16};
    constexpr CrownSphere BULGES[] = {
        {{0, 0, -17}, SIZE}, {{15, 6, -13}, SIZE}, {{-14, 8, -14}, SIZE}, {{3, -14, -12}, SIZE}};
    for (const CrownSphere & bulge : BULGES) crown.Add(SdfEllipsoid(bulge.centre, bulge.radii), 4);
    ModelFile model(PROP_BUSH);
    // Numbers: twigs per bulge, their size, and a seed.
    Mesh twigs = MakeTwigs(crown, BULGES, 18, 25, 3), distantTwigs = MakeTwigs(crown, BULGES, 8, 34, 3);
    twigs.baseImage = PaintTwig({0.30f, 0.39f, 0.17f}, 260, 0.038f);
    AddInnerTwigs(&twigs, BULGES, INNER_TWIGS_UPRIGHT);
    constexpr u32 NO_FLAGS = 0;
    model.AddTexturedMesh(twigs, FINISH_ALPHA_TEST, NO_FLAGS, distantTwigs);
    model.AddRoundObstacle(30, 6);
    model.AddSilhouette(30, 34);
    model.Write();
}

Sdf MakeBoulder(const Coord3f & centre, const Coord3f & radii, u32 seed) {  // an irregular rock
    Sdf boulder = SdfEllipsoid(centre, radii * 1.15f);
    for (u32 i = 0; i < 15; ++i) {
        const f32 elevation = 1 - (static_cast<f32>(i) + 0.5f) / 9,
                  horizontal = std::sqrt(1 - elevation * elevation),
                  angle = static_cast<f32>(i) * 2.399963f + 6 * HashFraction(i, 0, seed);
        const Coord3f direction = {horizontal * std::sin(angle), horizontal * std::cos(angle), -elevation};
        const f32 distance = 0.80f + 0.24f * HashFraction(i, 1, seed);
        boulder = SdfIntersect(
            boulder,
            SdfPlane(centre + Coord3f{direction.x * radii.x, direction.y * radii.y, direction.z * radii.z} *
                                  distance,
                     Normalize({direction.x / radii.x, direction.y / radii.y, direction.z / radii.z})));
    }
    return boulder;
}

void WriteRock(u32 fileId, Season season) {
    SdfModel rock;
    rock.Add(MakeBoulder(ZUp(-6, -2, 12), {36, 29, 32}, 11));
    rock.Add(MakeBoulder(ZUp(24, 12, 6), {23, 20, 22}, 4), 0.5f);
    rock.Add(MakeBoulder(ZUp(-18, 22, 3), {18, 14, 13}, 9), 0.5f);
    const SdfModel boulders = rock;
    rock.Displace([](const Coord3f & p) {
        return 2.2f * (Grain(p * 0.09f) - 0.5f) +
               0.6f * std::sin(-p.z * 0.55f + p.x * 0.14f + 3 * Noise(p * 0.05f));
    });
    Painter paint = PaintInSeason(season, [](const SurfacePoint & point) {
        const f32 layer = std::sin(-point.position.z * 0.55f + point.position.x * 0.14f +
                                   3 * Noise(point.position * 0.05f));
        return LayerColors{RockColor(point, STONE * (0.92f + 0.16f * layer))};
    });
    if (season == WINTER)  // Without this, snow would cover the upper side of each ripple.
        paint = [paint, boulders](SurfacePoint point) {
            point.normal = boulders.Normal(point.position);
            return paint(point);
        };
    ModelFile model(fileId);
    if (season == SUMMER) model.SetDetailTexture(PaintRockDetail(), ROCK_DETAIL_SIZE);
    const Mesh mesh =
        MeshMakeRigid(rock, {{-52, -46, -46}, {54, 46, 16}},
                      {.cellSize = 1.9f, .maxTriangles = 340, .width = 256, .height = 256, .painter = paint});
    constexpr u32 NO_FLAGS = 0, MOST_DISTANT = (MDL_LOD_LEVELS - 1) * MDL_MESH_LOD_UNIT;
    model.AddTexturedMesh(mesh, FINISH_PLAIN, NO_FLAGS, MeshSimplify(mesh, 0.7f));
    // A map has hundreds of rocks, most of them far away.
    model.AddMesh(MeshSimplify(mesh, 4), model.file.materials.Count() - 1, MOST_DISTANT);
    model.AddObstacle({{-40, -22}, {-18, -32}, {24, -30}, {42, -6}, {46, 26}, {18, 34}, {-26, 28}, {-42, 6}});
    model.file.radii.Add({.key = 0, .radius = 46});
    model.AddSilhouette(44, 40);
    model.AddCollisionBox(ZUp(0, 0, 14), {30, 22, 16});
    model.Write();
}

void WriteStone() {
    SdfModel stone;
    stone.Add(MakeBoulder(ZUp(0, 0, 40), {20, 13, 66}, 7));
    stone.Displace([](const Coord3f & p) { return 2 * (Grain(p * 0.08f) - 0.5f); });
    ModelFile model(PROP_STONE);
    model.SetDetailTexture(PaintRockDetail(), ROCK_DETAIL_SIZE);
    model.AddTexturedMesh(
        MeshMakeRigid(
            stone, {{-26, -19, -114}, {26, 19, 12}},
            {.cellSize = 2.2f,
             .maxTriangles = 240,
             .width = 128,
             .height = 256,
             .painter = [](const SurfacePoint & point) { return LayerColors{RockColor(point, STONE)}; }}),
        FINISH_PLAIN);
    model.AddObstacle({{-18, -11}, {18, -11}, {18, 11}, {-18, 11}});
    model.file.radii.Add({.key = 0, .radius = 21});
    model.AddSilhouette(24, 106);
    // Stones do not block sight: the camera would move in front of a stone behind the character, often so near that
    // the character disappears. Instead, the stone fades out.
    model.AddCollisionBox(ZUp(0, 0, 50), {16, 10, 50});
    model.Write();
}

void WriteHoledStone() {
    constexpr f32 HOLE_HEIGHT = 216;
    SdfModel stone;
    stone.Add(MakeBoulder(ZUp(0, 0, 130), {98, 36, 205}, 12));
    stone.Displace([](const Coord3f & p) { return 5 * (Grain(p * 0.03f) - 0.5f); });
    stone.Subtract(SdfInfiniteCylinder(ZUp(4, 0, HOLE_HEIGHT), VEC_FRONT, 40), 8);
    ModelFile model(PROP_HOLED_STONE);
    model.SetDetailTexture(PaintRockDetail(), ROCK_DETAIL_SIZE);
    model.AddTexturedMesh(
        MeshMakeRigid(
            stone, {{-120, -50, -350}, {120, 50, 24}},
            {.cellSize = 6,
             .maxTriangles = 700,
             .width = 256,
             .height = 512,
             .painter = [](const SurfacePoint & point) { return LayerColors{RockColor(point, STONE)}; }}),
        FINISH_PLAIN);
    model.AddObstacle({{-88, -32}, {88, -32}, {88, 32}, {-88, 32}});
    model.file.radii.Add({.key = 0, .radius = 92});
    model.AddSilhouette(96, 330);
    model.AddCollisionBox(ZUp(0, 0, 80), {84, 28, 80});
    model.Write();
}

// Vertical quads at different positions: in a single position they would look like a star. They are lit like
// the ground.
struct GroundCover {
    u32 cards;
    f32 width, height;
    f32 radius;  // distance of the outermost quad from the centre
};
void WriteGroundCover(u32 fileId, const GroundCover & params, const Image & image) {
    ModelFile model(fileId);
    Mesh cover;
    for (u32 i = 0; i < params.cards; ++i) {
        constexpr f32 GOLDEN_ANGLE = 2.399963f;  // golden angle: directions never repeat
        const f32 index = static_cast<f32>(i), size = 0.8f + 0.4f * HashFraction(i, 1, 2);
        const f32 distance = params.radius * std::sqrt(index / static_cast<f32>(params.cards)),
                  direction = index * GOLDEN_ANGLE;
        const f32 rotation = HashFraction(i, 2, 2) * 3.1415927f;
        Mesh card = MeshGrid(1, 1, [=, &params](f32 u, f32 v) {
            const f32 x = (u - 0.5f) * params.width * size, height = (1 - v) * params.height * size,
                      y = height * 0.16f;
            return ZUp(distance * std::cos(direction) + x * std::cos(rotation) - y * std::sin(rotation),
                       distance * std::sin(direction) + x * std::sin(rotation) + y * std::cos(rotation),
                       height);
        });
        for (MeshVertex & v : card.vertices) v.normal = VEC_UP;
        MeshAppend(&cover, card);
    }
    cover.baseImage = image;
    model.AddTexturedMesh(cover, FINISH_ALPHA_TEST);
    model.Write();
}

// Parallel stalks. Those in the middle are the highest, those at both ends lean outwards.
struct TuftParams {
    Color leaf;
    f32 minHeight;  // of the lowest stalk
    f32 sideDrop;   // how much lower the outer stalks are
    f32 lean;
    f32 minHalfWidth = 0;  // at the tips, so that heads don't float
};
struct Stalk {
    u32 index;
    f32 heightFraction;  // 0 to 1 of the stalk's height
    f32 stemDistance;    // from the stalk's centre
    Coord2f fromTip;     // to the right and up
    f32 tipDistance;
};
using HeadPainter = std::function<Color(const Stalk &)>;  // transparent where a stalk has no head
Image PaintStalks(const TuftParams & params, const HeadPainter & paintHead) {
    return ImagePaint(
        128, 64,
        [=](f32 u, f32 v) {
            constexpr u32 COUNT = 25;
            Color pixel = {params.leaf.r * 0.7f, params.leaf.g * 0.7f, params.leaf.b * 0.7f, 0};
            for (u32 i = 0; i < COUNT; ++i) {
                const f32 side = (static_cast<f32>(i) + 0.5f) / COUNT * 2 - 1, rootX = 0.5f + 0.33f * side,
                          stalkHeight = Mix(params.minHeight, 0.96f, HashFraction(i, 1, 6)) *
                                        (1 - params.sideDrop * side * side),
                          heightFraction = (1 - v) / stalkHeight,
                          lean = params.lean * side + (HashFraction(i, 2, 6) - 0.5f) * 0.16f;
                const Coord2f fromTip = {(u - rootX - lean) * 2, 1 - stalkHeight - v};
                const Stalk stalk = {i, heightFraction,
                                     std::fabs(u - rootX - lean * heightFraction * heightFraction), fromTip,
                                     std::hypot(fromTip.x, fromTip.y)};
                const f32 halfWidth = std::max(0.017f * (1.1f - heightFraction), params.minHalfWidth);
                if (heightFraction < 1 && stalk.stemDistance < halfWidth)
                    pixel = params.leaf * (0.48f + 0.68f * heightFraction + 0.3f * HashFraction(i, 3, 6)),
                    pixel.a = 1;
                if (const Color color = paintHead(stalk); color.a > 0) pixel = color;
            }
            return pixel;
        },
        IMAGE_NOT_DITHERED);
}

// A flower with a yellow centre on every fourth stalk; the petals' colours take turns.
HeadPainter MakeFlowers(const std::vector<Color> & petals) {
    return [=](const Stalk & stalk) {
        if (stalk.index % 4 != 1 || stalk.tipDistance >= 0.085f) return Color{0, 0, 0, 0};
        Color color = petals[stalk.index / 4 % petals.size()] * (0.8f + stalk.tipDistance * 3);
        if (stalk.tipDistance < 0.03f) color = {0.85f, 0.66f, 0.2f};
        color.a = 1;
        return color;
    };
}

// Cotton grass: wool at the end of every n-th stalk, in drooping tufts that are lit from above.
HeadPainter MakeWool(const Color & color, u32 interval) {
    return [=](const Stalk & stalk) {
        constexpr f32 TUFTS_PER_RADIAN = 1.6f;
        const f32 size = 0.07f + 0.04f * HashFraction(stalk.index, 1, 10),
                  angle = std::atan2(stalk.fromTip.x, stalk.fromTip.y) + 3.1415927f;
        const f32 tuft = HashFraction(stalk.index, static_cast<u32>(angle * TUFTS_PER_RADIAN), 11),
                  radius = size * (0.6f + 0.5f * tuft - 0.25f * stalk.fromTip.y / size);
        if (stalk.index % interval || stalk.tipDistance > radius) return Color{0, 0, 0, 0};
        Color pixel = color * (0.74f + 0.3f * stalk.fromTip.y / size + 0.16f * tuft);
        pixel.a = 1;
        return pixel;
    };
}

// The upper part of every n-th stalk: of reeds, or of flowering heather.
HeadPainter MakeSpikes(const Color & color, u32 interval, f32 startFraction, f32 halfWidth) {
    return [=](const Stalk & stalk) {
        const u32 ring = static_cast<u32>(stalk.heightFraction * 24);
        if (stalk.index % interval || stalk.heightFraction < startFraction || stalk.heightFraction > 1 ||
            stalk.stemDistance > halfWidth * (0.6f + 0.6f * HashFraction(stalk.index, ring, 8)))
            return Color{0, 0, 0, 0};
        Color pixel = color * (0.7f + 0.6f * HashFraction(stalk.index, ring, 9));
        pixel.a = 1;
        return pixel;
    };
}

// Fern: feathered fronds on every n-th stalk, broad in the middle, with leaflets that point upwards.
HeadPainter MakeFronds(const Color & color, u32 interval) {
    return [=](const Stalk & stalk) {
        constexpr f32 LEAFLETS = 13, SLOPE = 12;
        const f32 position = stalk.heightFraction * LEAFLETS - stalk.stemDistance * SLOPE,
                  halfWidth = 0.13f * SmoothStep(0.05f, 0.35f, stalk.heightFraction) *
                              Clamp(1.1f - stalk.heightFraction),
                  gap = std::fabs(std::remainder(position, 1.0f)) * 2;
        if (stalk.index % interval || stalk.heightFraction > 1 ||
            stalk.stemDistance > halfWidth * (1.2f - gap))
            return Color{0, 0, 0, 0};
        Color pixel = color * (0.55f + 0.45f * stalk.heightFraction + 0.25f * (1 - gap) +
                               0.3f * HashFraction(stalk.index, 1, 12));
        pixel.a = 1;
        return pixel;
    };
}

}  // namespace

void WritePlantModels() {
    constexpr Color FROST = {0.60f, 0.66f, 0.68f};
    WriteBroadleafTrees(), WriteBush(), WriteStone(), WriteHoledStone();
    WritePine(PROP_PINE, NEEDLE * 1.45f), WritePine(PROP_PINE_SNOW, FROST);
    WriteRock(PROP_ROCK, SUMMER), WriteRock(PROP_ROCK_SNOW, WINTER);
    const HeadPainter none = [](const Stalk &) { return Color{0, 0, 0, 0}; };
    WriteGroundCover(
        PROP_GRASS, {.cards = 4, .width = 27, .height = 16, .radius = 24},
        PaintStalks({.leaf = {0.35f, 0.44f, 0.17f}, .minHeight = 0.5f, .sideDrop = 0.6f, .lean = 0.18f},
                    none));
    WriteGroundCover(
        PROP_FLOWERS, {.cards = 3, .width = 30, .height = 19, .radius = 12},
        PaintStalks({.leaf = {0.30f, 0.42f, 0.16f}, .minHeight = 0.5f, .sideDrop = 0.6f, .lean = 0.18f},
                    MakeFlowers({{0.86f, 0.84f, 0.78f}, {0.72f, 0.22f, 0.26f}, {0.46f, 0.36f, 0.74f}})));
    WriteGroundCover(
        PROP_REEDS, {.cards = 3, .width = 42, .height = 46, .radius = 9},
        PaintStalks({.leaf = {0.44f, 0.46f, 0.22f}, .minHeight = 0.55f, .sideDrop = 0.25f, .lean = 0.08f},
                    MakeSpikes({0.34f, 0.21f, 0.11f}, 4, 0.76f, 0.012f)));
    WriteGroundCover(PROP_COTTON, {.cards = 3, .width = 34, .height = 18, .radius = 18},
                     PaintStalks({.leaf = {0.42f, 0.42f, 0.20f},
                                  .minHeight = 0.5f,
                                  .sideDrop = 0.45f,
                                  .lean = 0.2f,
                                  .minHalfWidth = 0.011f},
                                 MakeWool({0.90f, 0.89f, 0.82f}, 4)));
    WriteGroundCover(
        PROP_HEATHER, {.cards = 7, .width = 19, .height = 15, .radius = 22},
        PaintStalks({.leaf = {0.29f, 0.28f, 0.16f}, .minHeight = 0.35f, .sideDrop = 0.55f, .lean = 0.24f},
                    MakeSpikes({0.40f, 0.27f, 0.35f}, 1, 0.52f, 0.020f)));
    WriteGroundCover(
        PROP_BRACKEN, {.cards = 3, .width = 52, .height = 30, .radius = 22},
        PaintStalks({.leaf = {0.36f, 0.30f, 0.14f}, .minHeight = 0.6f, .sideDrop = 0.4f, .lean = 0.26f},
                    MakeFronds({0.38f, 0.43f, 0.16f}, 3)));
    WriteGroundCover(
        PROP_MOOR_GRASS, {.cards = 3, .width = 40, .height = 32, .radius = 22},
        PaintStalks({.leaf = {0.58f, 0.52f, 0.29f}, .minHeight = 0.5f, .sideDrop = 0.45f, .lean = 0.24f},
                    MakeSpikes({0.50f, 0.38f, 0.26f}, 2, 0.78f, 0.010f)));
    WriteGroundCover(
        PROP_GORSE, {.cards = 3, .width = 38, .height = 27, .radius = 13},
        PaintStalks({.leaf = {0.27f, 0.34f, 0.13f}, .minHeight = 0.4f, .sideDrop = 0.6f, .lean = 0.3f},
                    MakeSpikes({0.74f, 0.60f, 0.17f}, 2, 0.55f, 0.014f)));
}
