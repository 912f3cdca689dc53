// The scene of the login screen, the character selection and the character creation: a terrace of old stones
// above a lake, in the evening. The current character is in its centre.
//
// The camera looks from the front (+y), and circles the terrace while no character is shown. The scene's own
// lights are dim and cool. The warm light of the braziers is painted into the textures.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/stage/prizes.h"
#include <algorithm>

namespace {

enum StageFile : u32 {
    FILE_BACKDROP = 301007,   // the terrace, with the character's position at its centre
    FILE_SELECTION = 301072,  // around the selected character's head
    FILE_LAKE = 300852,
    FILE_DETAILED_LAKE = 300851,  // for better GPUs
    FILE_POOL = 229360,           // reflects the rendered scene
    FILE_PEDESTAL = 164377,
    FILE_SKY = 301069,
    FILE_LANDSCAPE = 301016,
    FILE_FIRES = 301026,  // fires, and a banner
};

constexpr f32 FLOOR = -3;  // relative to the top of the pedestal

struct Brazier {
    Coord3f position;
    f32 range;
    Color color;
};
constexpr Color FLAME = {1.0f, 0.52f, 0.20f};
constexpr Brazier BRAZIERS[] = {{ZUp(-88, -78, 44), 150, FLAME},
                                {ZUp(88, -78, 44), 150, FLAME},
                                {ZUp(150, 96, 44), 130, FLAME},
                                {ZUp(-150, 96, 44), 130, FLAME}};

// Returns the light that the braziers add to a surface of this colour.
Color BrazierLight(const SurfacePoint & point, const Color & color) {
    Color sum = {0, 0, 0, 1};
    for (const Brazier & brazier : BRAZIERS) {
        const Coord3f toBrazier = brazier.position - point.position;
        const f32 distance = Length(toBrazier) / brazier.range,
                  facing = std::max(0.0f, MathDot3(point.normal, toBrazier) / Length(toBrazier));
        const f32 light = 1.15f * (0.25f + 0.75f * facing) * point.ambientOcclusion /
                          (0.12f + 3.2f * distance * distance) * SmoothStep(1.6f, 0.4f, distance) * 0.34f;
        sum = {sum.r + color.r * brazier.color.r * light, sum.g + color.g * brazier.color.g * light,
               sum.b + color.b * brazier.color.b * light, 1};
    }
    return sum;
}

LayerColors LightByBraziers(const SurfacePoint & point, const Color & color) {
    return {color * SurfaceLight(point), BrazierLight(point, color)};
}

Color StoneColor(const Coord3f & p, f32 seed = 0) {
    const f32 grain = Grain(p * 0.22f + Coord3f{seed, 0, 0}),
              moss = SmoothStep(0.56f, 0.72f, Noise(p * 0.045f + Coord3f{7, seed, 0}));
    return Mix(Color{0.50f, 0.48f, 0.46f}, Color{0.26f, 0.33f, 0.20f}, moss * 0.6f) * (0.62f + 0.7f * grain);
}

enum Symmetry {
    ASYMMETRIC,
    MIRRORED
};

Mesh MakeSolidMesh(const SdfModel & solid, const MeshBounds & bounds, f32 cellSize, u32 maxTriangles,
                   u32 width, u32 height, const Painter & paint, Symmetry symmetry = ASYMMETRIC) {
    TriangleMesh triangleMesh = TriangleMeshMake(
        solid, bounds, cellSize,
        symmetry == MIRRORED ? std::vector<MeshClipPlane>{MESH_MIRROR_PLANE} : std::vector<MeshClipPlane>{});
    TriangleMeshSimplify(&triangleMesh, maxTriangles, [](const Coord3f &) { return 1.0f; });
    MeshParams params = {};
    params.model = &solid, params.width = width, params.height = height, params.painter = paint,
    params.isMirrored = symmetry == MIRRORED;
    params.normalStep = cellSize * 0.35f, params.occlusionRange = cellSize * 5;
    return MeshMake(triangleMesh, params);
}

Image PaintStoneDetail() {  // pits and cracks, around half grey
    return ImagePaint(128, 128, [](f32 u, f32 v) {
        const f32 crack = SmoothStep(0.03f, 0.0f, std::fabs(FractalNoise(u, v, 4, 3, 5) - 0.5f)) * 0.16f;
        const f32 light = 0.5f + 0.36f * (FractalNoise(u, v, 8, 4, 9) - 0.5f) - crack;
        return Color{light, light, light};
    });
}

// --- terrace

f32 RingIndex(f32 r) { return r < 30 ? 0 : std::floor((r - 30) / 34) + 1; }

Mesh MakeFloor() {
    SdfModel solid;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    solid.Add(SdfLoft(ZUp(0, 0, FLOOR - 26), ZUp(0, 0, FLOOR), VEC_FRONT,
                      {{0, 262, 262, 262}, {20, 252, 252, 252}, {26, 246, 246, 246}}, 0.001f));
    solid.Intersect(SdfPlane(ZUp(0, 0, FLOOR), {0, 0, -1}));
    solid.Subtract(SdfBox(ZUp(178, -216, FLOOR + 2), {60, 34, 16}, 2, {0, 0.25f, 0.5f}),
                   3);  // a corner has broken off
    constexpr f32 CELL_SIZE = 9;
    constexpr u32 MAX_TRIANGLES = 420, TEXTURE_WIDTH = 1024, TEXTURE_HEIGHT = 1024;
    return MakeSolidMesh(
        solid, {{-270, -270, -FLOOR - 6}, {270, 270, -FLOOR + 30}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH,
        TEXTURE_HEIGHT, [](const SurfacePoint & point) {
            const f32 radius = std::hypot(point.position.x, point.position.y), ring = RingIndex(radius),
                      turns = std::atan2(point.position.y, point.position.x) / TWO_PI + 0.5f;
            const f32 slabCount = 6 + ring * 6,
                      slabPosition = turns * slabCount + 0.5f * std::fmod(ring, 2.0f),
                      slabFraction = slabPosition - std::floor(slabPosition);
            const f32 edge = std::min({slabFraction, 1 - slabFraction}) * TWO_PI * radius / slabCount,
                      ringPosition = (radius - 30) / 34,
                      ringFraction = ringPosition - std::floor(ringPosition);
            const f32 gap = std::min(edge, std::min(ringFraction, 1 - ringFraction) * 34);
            const f32 joint = SmoothStep(0.4f, 1.6f, gap),
                      slabShade = Noise({std::floor(slabPosition) * 3.7f, ring * 5.1f, 1});
            Color stone =
                StoneColor(point.position, 3) * (0.72f + 0.45f * slabShade) * (0.45f + 0.55f * joint);
            // A star of bronze inlays around the centre.
            const f32 rays = std::fabs(std::fmod(turns * 8 + 0.5f, 1.0f) - 0.5f) * 2 * radius;
            const f32 star = radius > 34 && radius < 92
                                 ? SmoothStep(1.5f, 0.9f, std::fabs(rays * 0.78f - (92 - radius) * 0.32f))
                                 : SmoothStep(1.1f, 0.6f, std::fabs(radius - 96));
            stone = Mix(stone, Color{0.58f, 0.44f, 0.22f} * (0.7f + 0.5f * Grain(point.position * 0.3f)),
                        star * 0.85f);
            return LightByBraziers(point, point.normal.z > -0.5f ? StoneColor(point.position) * 0.8f : stone);
        });
}

// Two pillars with an arch. collapseX: position from which the arch has collapsed, 0: intact
Mesh MakeArch(f32 collapseX, f32 seed) {
    SdfModel solid;
    for (const f32 side : {1.0f, -1.0f}) {
        const f32 x = 31 * side;
        // Loft sections: position along the axis, half width, depth to the front, depth to the back.
        solid.Add(
            SdfLoft(ZUp(x, 0, 0), ZUp(x, 0, 92), VEC_FRONT,
                    {{0, 8.2f, 8.2f, 8.2f, 0, 6}, {40, 7.6f, 7.6f, 7.6f, 0, 6}, {92, 7.2f, 7.2f, 7.2f, 0, 6}},
                    0.001f));
        solid.Add(SdfBox(ZUp(x, 0, 4), {11, 11, 5}, 1.5f));
        solid.Add(SdfBox(ZUp(x, 0, 93), {10, 10, 3.5f}, 1.2f));
    }
    solid.Add(SdfIntersect(SdfIntersect(SdfInfiniteCylinder(ZUp(0, 0, 95), VEC_FRONT, 41), SdfSlab(94, 140)),
                           SdfBox(ZUp(0, 0, 110), {60, 7, 40}, 0.5f)));
    solid.Subtract(SdfInfiniteCylinder(ZUp(0, 0, 95), VEC_FRONT, 24));
    solid.Add(SdfBox(ZUp(0, 0, 136), {5.5f, 9, 8}, 1));  // the keystone
    if (collapseX > 0) {
        solid.Subtract(SdfEllipsoid(ZUp(collapseX, 0, 128), {44, 30, 46}, {0, 0.3f, 0.1f}));
        solid.Subtract(SdfEllipsoid(ZUp(collapseX - 20, 4, 150), {40, 30, 30}));
    }
    solid.Displace([seed](const Coord3f & p) {
        const f32 height = -p.z, course = std::fabs(std::fmod(height + 200, 11.5f) - 5.75f);
        return 0.7f * (Grain(p * 0.13f + Coord3f{seed, 0, 0}) - 0.5f) -
               0.5f * SmoothStep(0.9f, 0.2f, course) * (height < 90 ? 1 : 0);
    });
    constexpr f32 CELL_SIZE = 2.4f;
    constexpr u32 MAX_TRIANGLES = 560, TEXTURE_WIDTH = 256, TEXTURE_HEIGHT = 256;
    return MakeSolidMesh(
        solid, {{-62, -20, -156}, {62, 20, 4}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH, TEXTURE_HEIGHT,
        [seed](const SurfacePoint & point) {
            const f32 height = -point.position.z, course = std::fabs(std::fmod(height + 200, 11.5f) - 5.75f);
            const f32 archPosition = std::atan2(point.position.x, height - 95) * 5.5f,
                      joint = height > 97 ? std::fabs(archPosition - std::floor(archPosition) - 0.5f) * 2
                                          : 1 - course / 5.75f;
            // The edges catch the dusk's light, so that a dark-haired character stands out against the arch.
            const Color stone = StoneColor(point.position, seed) *
                                (SurfaceLight(point) * (0.55f + 0.45f * SmoothStep(0.97f, 0.85f, joint)));
            return LayerColors{stone * 1.6f,
                               stone * 0.26f + Color{0.34f, 0.19f, 0.15f} *
                                                   SmoothStep(0.1f, 0.9f, std::fabs(point.normal.x))};
        });
}

Mesh MakeBrazier() {
    SdfModel solid;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    solid.Add(SdfLoft(
        ZUp(0, 0, 0), ZUp(0, 0, 30), VEC_FRONT,
        {{0, 6, 6, 6}, {3, 4.2f, 4.2f, 4.2f}, {16, 2.4f, 2.4f, 2.4f}, {28, 3.4f, 3.4f, 3.4f}, {30, 5, 5, 5}},
        0.05f));
    solid.Add(SdfLoft(ZUp(0, 0, 29), ZUp(0, 0, 39), VEC_FRONT,
                      {{0, 4, 4, 4}, {4, 8.5f, 8.5f, 8.5f}, {10, 10.5f, 10.5f, 10.5f}}, 0.05f),
              0.5f);
    solid.Subtract(SdfEllipsoid(ZUp(0, 0, 42), {9.3f, 9.3f, 8}));
    constexpr f32 CELL_SIZE = 0.9f;
    constexpr u32 MAX_TRIANGLES = 130, TEXTURE_WIDTH = 64, TEXTURE_HEIGHT = 64;
    return MakeSolidMesh(
        solid, {{-1, -13, -42}, {13, 13, 2}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH, TEXTURE_HEIGHT,
        [](const SurfacePoint & point) {
            const f32 inside = std::hypot(point.position.x, point.position.y) < 9.6f && -point.position.z > 33
                                   ? 1
                                   : 0,
                      warm = SmoothStep(20, 42, -point.position.z);
            const Color iron = MetalColor(point, {0.34f, 0.31f, 0.30f});
            return LayerColors{iron, Mix(FLAME * (0.20f * warm), Color{1, 0.55f, 0.2f}, inside * 0.9f)};
        },
        MIRRORED);
}

void WriteTerrace() {
    ModelFile model(FILE_BACKDROP);
    model.SetDetailTexture(PaintStoneDetail(), 60);
    Mesh floor, intactArch, brokenArch, brazier, rubble, steps;
    RunInParallel({[&] { floor = MakeFloor(); }, [&] { intactArch = MakeArch(0, 1); },
                   [&] { brokenArch = MakeArch(42, 5); }, [&] { brazier = MakeBrazier(); },
                   [&] {
                       SdfModel solid;
                       solid.Add(SdfBox(ZUp(0, 0, 4), {13, 8, 6.5f}, 1.4f, {0.12f, 0.25f, 0.4f}));
                       solid.Add(SdfBox(ZUp(19, 9, 3), {8, 6, 5}, 1.2f, {0.5f, 0.1f, 1.2f}));
                       solid.Add(SdfBox(ZUp(-16, 12, 2), {5, 5, 4}, 1, {0.2f, 0.6f, 0.2f}));
                       solid.Displace([](const Coord3f & p) { return 1.2f * (Grain(p * 0.16f) - 0.5f); });
                       constexpr f32 CELL_SIZE = 1.6f;
                       constexpr u32 MAX_TRIANGLES = 190, TEXTURE_WIDTH = 128, TEXTURE_HEIGHT = 128;
                       rubble = MakeSolidMesh(solid, {{-26, -14, -13}, {30, 22, 3}}, CELL_SIZE, MAX_TRIANGLES,
                                              TEXTURE_WIDTH, TEXTURE_HEIGHT, [](const SurfacePoint & point) {
                                                  return LayerColors{StoneColor(point.position, 9) *
                                                                     SurfaceLight(point)};
                                              });
                   }});
    model.AddTexturedMesh(floor, FINISH_GLOWING);
    // The arches are beyond the braziers' light.
    Mesh ring = intactArch;
    MeshTransform(&ring, ZUp(0, -214, FLOOR));
    const auto placeAround = [&](Mesh piece, f32 degrees, f32 distance) {
        const f32 radians = degrees * RADIANS_PER_DEGREE;
        MeshTransform(&piece, ZUp(std::sin(radians) * distance, -std::cos(radians) * distance, FLOOR),
                      -degrees);
        return piece;
    };
    MeshAppend(&ring, placeAround(intactArch, 46, 214)), MeshAppend(&ring, placeAround(intactArch, -46, 214)),
        MeshAppend(&ring, placeAround(intactArch, 180, 218));
    model.AddTexturedMesh(ring, FINISH_GLOWING);
    Mesh ruin = placeAround(brokenArch, 92, 214);
    MeshAppend(&ruin, placeAround(brokenArch, -92, 216)),
        MeshAppend(&ruin, placeAround(brokenArch, 138, 214));
    model.AddTexturedMesh(ruin, FINISH_GLOWING);
    Mesh stones = placeAround(rubble, 122, 190);
    MeshAppend(&stones, placeAround(rubble, -122, 200)), MeshAppend(&stones, placeAround(rubble, -68, 196));
    model.AddTexturedMesh(stones, FINISH_PLAIN);
    Mesh braziers = brazier;
    MeshTransform(&braziers, {BRAZIERS[0].position.x, BRAZIERS[0].position.y, -FLOOR});
    for (u32 i = 1; i < std::size(BRAZIERS); ++i) {
        Mesh next = brazier;
        MeshTransform(&next, {BRAZIERS[i].position.x, BRAZIERS[i].position.y, -FLOOR});
        MeshAppend(&braziers, next);
    }
    model.AddTexturedMesh(braziers, FINISH_GLOWING);
    model.AddAttachPoint(AV_ATTACH_CHEST, 0, {}, VEC_FRONT);
    model.Write();
}

void WritePedestal() {
    SdfModel solid;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    solid.Add(
        SdfLoft(ZUp(0, 0, FLOOR - 1), ZUp(0, 0, 0), VEC_FRONT,
                {{0, 26, 26, 26}, {2.2f, 25.5f, 25.5f, 25.5f}, {2.4f, 23, 23, 23}, {4, 22.6f, 22.6f, 22.6f}},
                0.001f));
    solid.Intersect(SdfPlane({}, {0, 0, -1}));
    constexpr f32 CELL_SIZE = 1.1f;
    constexpr u32 MAX_TRIANGLES = 240, TEXTURE_WIDTH = 256, TEXTURE_HEIGHT = 256;
    const Mesh mesh =
        MakeSolidMesh(solid, {{-29, -29, -2}, {29, 29, 6}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH,
                      TEXTURE_HEIGHT, [](const SurfacePoint & point) {
                          const f32 radius = std::hypot(point.position.x, point.position.y),
                                    angle = std::atan2(point.position.y, point.position.x);
                          const f32 rune = SmoothBand(radius, 15, 20, 0.2f) *
                                           (Noise({angle * 9.5f, radius * 0.7f, 3}) > 0.56f ? 1.0f : 0.0f);
                          const f32 rim = std::max(SmoothBand(radius, 13.6f, 14.2f, 0.2f),
                                                   SmoothBand(radius, 20.8f, 21.4f, 0.2f));
                          Color color = Mix(StoneColor(point.position, 2) * 1.05f, Color{0.62f, 0.47f, 0.24f},
                                            std::max(rim, rune * 0.8f));
                          LayerColors colors = LightByBraziers(point, color);
                          const f32 glow = rune * 0.35f;
                          colors.overlay = {colors.overlay.r + 0.20f * glow, colors.overlay.g + 0.55f * glow,
                                            colors.overlay.b + 0.85f * glow, 1};
                          return colors;
                      });
    ModelFile model(FILE_PEDESTAL);
    model.AddTexturedMesh(mesh, FINISH_GLOWING);
    model.Write();
}

// --- landscape

constexpr f32 LAKE_HEIGHT = -262;
constexpr Coord2f CASTLE = {-380, -1480};  // on an island in the lake

f32 LandHeight(f32 x, f32 y) {
    const f32 distance = std::hypot(x, y), angle = std::atan2(x, -y);  // 0 behind the character
    const Coord3f noisePosition = {x * 0.0011f, y * 0.0011f, 0};
    const f32 hill =
        Mix(-14.0f, LAKE_HEIGHT - 30, SmoothStep(270, 760 + 260 * std::fabs(std::sin(angle / 2)), distance));
    const f32 roughness = (Grain(noisePosition * 3.1f) - 0.5f) * 60 * SmoothStep(280, 700, distance);
    const f32 ridge = 1 - std::fabs(Noise(noisePosition * 1.7f + Coord3f{5, 3, 0}) * 2 - 1),
              peaks = 1 - std::fabs(Noise(noisePosition * 3.9f + Coord3f{1, 8, 0}) * 2 - 1);
    // lower where the sun has set
    const f32 sunsetFactor = 1 - 0.62f * SmoothStep(0.9f, 0.1f, std::fabs(angle + 0.05f));
    const f32 mountains =
        SmoothStep(2300, 5600, distance) * (500 + 1500 * ridge + 560 * peaks) * sunsetFactor;
    const f32 shore = SmoothStep(700, 1500, distance) * SmoothStep(0.7f, 1.5f, std::fabs(angle)) * 190;
    return hill + roughness + mountains + shore;
}

// The last sunlight comes from behind the character, the moonlight from the opposite side.
Color LandLight(const Color & ground, const Coord3f & normal) {
    const f32 dusk = std::max(0.0f, MathDot3(normal, Normalize({-0.2f, -0.9f, -0.28f}))),
              moon = std::max(0.0f, MathDot3(normal, Normalize({0.5f, 0.7f, -0.6f})));
    return {ground.r * (0.55f + 1.25f * dusk + 0.35f * moon),
            ground.g * (0.60f + 0.75f * dusk + 0.48f * moon),
            ground.b * (0.78f + 0.42f * dusk + 0.72f * moon)};
}

// step: distance over which slopes are measured. With a shorter one, distant land would show streaks.
Color LandColor(f32 x, f32 y, f32 (*heightAt)(f32 x, f32 y), f32 step) {
    const f32 height = heightAt(x, y), distance = std::hypot(x, y);
    const Coord3f normal = Normalize(
        Cross(ZUp(0, step, heightAt(x, y + step) - height), ZUp(step, 0, heightAt(x + step, y) - height)));
    const f32 steepness = 1 + normal.z;
    const f32 forest = Noise({x * 0.02f, y * 0.02f, 2}) * 0.5f + Noise({x * 0.006f, y * 0.006f, 4}) * 0.5f;
    Color ground =
        Mix(Color{0.085f, 0.125f, 0.10f}, Color{0.045f, 0.075f, 0.070f}, SmoothStep(0.4f, 0.55f, forest));
    ground = Mix(ground, {0.15f, 0.16f, 0.19f},
                 std::max(SmoothStep(0.16f, 0.36f, steepness), SmoothStep(500, 900, height)));
    ground = Mix(ground, {0.42f, 0.48f, 0.60f},
                 SmoothStep(760, 1150, height + 500 * (Grain({x * 0.004f, y * 0.004f, 1}) - 0.5f)) *
                     SmoothStep(0.5f, 0.25f, steepness));
    return LandLight(ground, normal) * Mix(1.0f, 0.8f, SmoothStep(300, 900, distance));
}

// Haze makes distant things look large.
constexpr Color HAZE = {0.15f, 0.13f, 0.20f};

constexpr f32 LAND_END = 3600;        // the mountain panorama begins here
Coord2f LandPosition(f32 u, f32 v) {  // u: around the terrace, v: outwards
    const f32 distance = 236 * std::pow(LAND_END / 236, v), angle = u * TWO_PI;
    return {std::sin(angle) * distance, -std::cos(angle) * distance};
}

// The distant mountains as seen from the terrace: a ring with the outline of the mountains as its upper edge.
// A slope is the height relative to the camera, divided by the distance.
class Panorama {
public:
    Panorama();
    Mesh mesh;

private:
    static constexpr u32 COLUMNS = 720, TEXELS = 2048;
    static constexpr f32 CAMERA_HEIGHT = 60, MIN_SLOPE = -0.2f, MAX_DISTANCE = 7600;
    struct Ridge {
        f32 slope;
        f32 distance;
    };

    static Coord2f PointAt(f32 u, f32 distance) {
        const f32 angle = u * -TWO_PI;
        return {std::sin(angle) * distance, -std::cos(angle) * distance};
    }
    static f32 HeightAt(f32 x, f32 y);
    static std::vector<Ridge> FindRidges(f32 u);
    f32 TopSlope(f32 u) const;
    Color ColorAt(f32 u, f32 v) const;

    // visible ridges per texel column, each higher and farther away than the previous one
    std::vector<std::vector<Ridge>> m_ridges;
};

f32 Panorama::HeightAt(f32 x, f32 y) {  // adds crags that are too small for the landscape's triangles
    f32 crags = 0, size = 620, strength = 110;
    for (u32 i = 0; i < 5; ++i, size *= 0.47f, strength *= 0.5f)
        crags +=
            strength * (0.5f - std::fabs(Noise({(0.8f * x + 0.6f * y) / size, (0.8f * y - 0.6f * x) / size,
                                                static_cast<f32>(i) * 7.3f}) *
                                             2 -
                                         1));
    return LandHeight(x, y) + crags * SmoothStep(LAND_END - 200, LAND_END + 900, std::hypot(x, y));
}

std::vector<Panorama::Ridge> Panorama::FindRidges(f32 u) {
    std::vector<Ridge> ridges = {{MIN_SLOPE, LAND_END}};
    for (f32 r = LAND_END; r < MAX_DISTANCE; r *= 1.003f) {
        const Coord2f point = PointAt(u, r);
        const f32 slope = (HeightAt(point.x, point.y) - CAMERA_HEIGHT) / r;
        if (slope > ridges.back().slope) ridges.push_back({slope, r});
    }
    return ridges;
}

f32 Panorama::TopSlope(f32 u) const {  // interpolates linearly, as the ring's upper edge does
    const f32 column = u * COLUMNS, left = std::min(std::floor(column), COLUMNS - 1.0f);
    const auto slopeAt = [this](f32 corner) {
        return m_ridges[static_cast<usize>(corner / COLUMNS * TEXELS) % TEXELS].back().slope;
    };
    return Mix(slopeAt(left), slopeAt(left + 1), column - left);
}

Color Panorama::ColorAt(f32 u, f32 v) const {
    const std::vector<Ridge> & ridges = m_ridges[static_cast<usize>(u * TEXELS)];
    const f32 slope = Mix(TopSlope(u), MIN_SLOPE, v);
    const auto nextRidge = std::ranges::lower_bound(ridges, slope, {}, &Ridge::slope);
    const f32 distance = nextRidge == ridges.end() ? ridges.back().distance
                         : nextRidge == ridges.begin()
                             ? LAND_END
                             : Mix(nextRidge[-1].distance, nextRidge->distance,
                                   (slope - nextRidge[-1].slope) / (nextRidge->slope - nextRidge[-1].slope));
    const Coord2f point = PointAt(u, distance);
    return Mix(LandColor(point.x, point.y, HeightAt, 14), HAZE,
               0.45f * SmoothStep(LAND_END, MAX_DISTANCE, distance));
}

Panorama::Panorama() {
    constexpr f32 RADIUS = 5200;
    for (u32 i = 0; i < TEXELS; ++i) m_ridges.push_back(FindRidges((static_cast<f32>(i) + 0.5f) / TEXELS));
    mesh = MeshGrid(COLUMNS, 1, [this](f32 u, f32 v) {
        const Coord2f point = PointAt(u, RADIUS);
        return ZUp(point.x, point.y, CAMERA_HEIGHT + RADIUS * Mix(TopSlope(u), MIN_SLOPE, v));
    });
    mesh.baseImage = ImagePaint(TEXELS, 256, [this](f32 u, f32 v) { return ColorAt(u, v); });
}

Mesh MakePine() {
    SdfModel solid;
    solid.Add(SdfRoundCone(ZUp(0, 0, -6), ZUp(0, 0, 26), 3, 2));
    for (u32 i = 0; i < 4; ++i) {
        const f32 tier = static_cast<f32>(i), radius = 24 - 5 * tier;
        // Loft sections: position along the axis, half width, depth to the front, depth to the back.
        solid.Add(SdfLoft(ZUp(0, 0, 16 + 22 * tier), ZUp(0, 0, 52 + 22 * tier), VEC_FRONT,
                          {{0, radius, radius, radius},
                           {14, radius * 0.55f, radius * 0.55f, radius * 0.55f},
                           {34, 1, 1, 1}},
                          0.05f));
    }
    solid.Displace([](const Coord3f & p) {
        return 2.6f * std::sin(std::atan2(p.x, p.y) * 7 + p.z * 0.2f) * SmoothStep(14, 20, -p.z);
    });
    constexpr f32 CELL_SIZE = 3.4f;
    constexpr u32 MAX_TRIANGLES = 110, TEXTURE_WIDTH = 64, TEXTURE_HEIGHT = 64;
    return MakeSolidMesh(solid, {{-32, -32, -126}, {32, 32, 8}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH,
                         TEXTURE_HEIGHT, [](const SurfacePoint & point) {
                             const f32 upFacing = std::max(0.0f, -point.normal.z),
                                       backFacing = std::max(0.0f, -point.normal.y);
                             return LayerColors{Color{0.050f + 0.05f * backFacing,
                                                      0.085f + 0.05f * upFacing + 0.02f * backFacing,
                                                      0.085f + 0.06f * upFacing} *
                                                (0.5f + 0.8f * point.ambientOcclusion) *
                                                (0.7f + 0.6f * Noise(point.position * 0.5f))};
                         });
}

struct Tower {
    f32 x;
    f32 y;
    f32 radius;
    f32 eavesHeight;
};
constexpr Tower TOWERS[] = {
    {0, 0, 22, 190}, {70, 20, 17, 110}, {-74, 16, 18, 126}, {34, -34, 13, 150}, {-30, 44, 12, 84}};

// Returns a horizontal coordinate along the walls and around the towers, so that courses and windows continue
// at corners.
f32 WallCoordinate(const SurfacePoint & point) {
    for (const Tower & tower : TOWERS) {
        const f32 x = point.position.x - tower.x, y = point.position.y - tower.y, radius = std::hypot(x, y);
        if (std::fabs(radius - tower.radius * 1.06f) < tower.radius * 0.12f &&
            -point.position.z < tower.eavesHeight + 2 &&
            (point.normal.x * x + point.normal.y * y) > 0.9f * radius)
            return std::atan2(x, y) * tower.radius + 400;
    }
    return (std::fabs(point.normal.x) > std::fabs(point.normal.y) ? point.position.y : point.position.x) +
           407;
}

// Towards the terrace the castle is in shadow, with moonlight on one side and the last red sunlight on the
// other.
Color CastleLight(const SurfacePoint & point, const Color & color) {
    const f32 moon = std::max(0.0f, MathDot3(point.normal, Normalize({0.75f, 0.55f, -0.35f}))),
              dusk = std::max(0.0f, MathDot3(point.normal, Normalize({-0.9f, 0.05f, -0.25f}))),
              ambient = 0.45f + 0.55f * point.ambientOcclusion;
    return Color{color.r * (0.46f + 0.56f * moon + 1.20f * dusk),
                 color.g * (0.46f + 0.60f * moon + 0.78f * dusk),
                 color.b * (0.47f + 0.66f * moon + 0.52f * dusk)} *
           ambient;
}

LayerColors CastleWallColors(const SurfacePoint & point) {
    constexpr f32 COURSE_HEIGHT = 5, STONE_WIDTH = 9, STOREY_HEIGHT = 34, WINDOW_SPACING = 17;
    const f32 height = -point.position.z + 200, along = WallCoordinate(point);
    const f32 row = std::floor(height / COURSE_HEIGHT), courseFraction = height / COURSE_HEIGHT - row,
              stonePosition = along / STONE_WIDTH + 0.5f * std::fmod(row, 2.0f),
              stoneIndex = std::floor(stonePosition);
    const f32 stoneShade = HashFraction(static_cast<u32>(row), static_cast<u32>(stoneIndex), 4);
    const f32 gap =
        std::min(std::min(courseFraction, 1 - courseFraction) * COURSE_HEIGHT,
                 std::min(stonePosition - stoneIndex, stoneIndex + 1 - stonePosition) * STONE_WIDTH);
    const f32 streak = Noise({along * 0.16f, height * 0.025f, 3});
    Color wall =
        Mix(Color{0.40f, 0.36f, 0.34f}, Color{0.25f, 0.25f, 0.25f}, SmoothStep(0.35f, 0.75f, streak));
    wall = CastleLight(point,
                       wall * ((0.68f + 0.40f * stoneShade) * Mix(0.62f, 1.0f, SmoothStep(0.2f, 1.1f, gap))));
    // the gate, with a torch on each side
    if (point.normal.y > 0.8f && point.position.y > 26 && point.position.y < 32) {
        constexpr f32 GATE_X = 14;
        const f32 x = std::fabs(point.position.x - GATE_X), y = -point.position.z, top = 30 - 0.12f * x * x;
        if (x < 8 && y < top) {
            const f32 bars = std::min(std::fabs(std::remainder(x, 4.0f)), std::fabs(std::remainder(y, 5.0f)));
            return LayerColors{
                Mix(Color{0.20f, 0.13f, 0.10f}, Color{0.05f, 0.035f, 0.045f}, SmoothStep(0.4f, 1.2f, bars))};
        }
        const f32 torchDistance = std::hypot(x - 13, (y - 24) * 0.7f);
        if (torchDistance < 1.3f) return LayerColors{{1.0f, 0.84f, 0.50f}};
        if (x < 21 && y < 44)
            return LayerColors{wall * (x < 10.5f && y < top + 3 ? 1.35f : 1) +
                               Color{0.60f, 0.30f, 0.10f} * std::exp(-torchDistance * 0.18f)};
    }
    // Windows, some of them lit, and their light on the surrounding stones.
    const f32 column = std::floor(along / WINDOW_SPACING), storey = std::floor(height / STOREY_HEIGHT),
              x = std::fabs(along - (column + 0.5f) * WINDOW_SPACING),
              y = height - (storey + 0.5f) * STOREY_HEIGHT;
    const f32 chance = HashFraction(static_cast<u32>(column), static_cast<u32>(storey), 11);
    if (chance < 0.45f || std::fabs(point.normal.z) > 0.3f) return LayerColors{wall};
    const f32 archHeight = 5.2f - 0.55f * x * x;  // arched
    if (x < 2.1f && y > -5 && y < archHeight)
        return LayerColors{
            chance > 0.62f ? Mix(Color{1.0f, 0.80f, 0.42f}, Color{0.95f, 0.50f, 0.16f}, SmoothStep(-4, 5, y))
                           : Color{0.05f, 0.05f, 0.08f}};
    if (chance < 0.62f) return LayerColors{wall};
    const f32 light = std::exp(-std::max(0.0f, std::hypot(x, y * 0.6f) - 2) * 0.34f);
    return LayerColors{wall + Color{0.42f, 0.22f, 0.08f} * light};
}

LayerColors CastleRoofColors(const SurfacePoint & point) {  // rows of overlapping tiles
    constexpr f32 ROW_HEIGHT = 5, TILE_WIDTH = 5;
    const f32 height = -point.position.z + 200, row = std::floor(height / ROW_HEIGHT),
              rowFraction = height / ROW_HEIGHT - row;
    const Tower * nearestTower = TOWERS;
    for (const Tower & tower : TOWERS)
        if (std::hypot(point.position.x - tower.x, point.position.y - tower.y) <
            std::hypot(point.position.x - nearestTower->x, point.position.y - nearestTower->y))
            nearestTower = &tower;
    const f32 x = point.position.x - nearestTower->x, y = point.position.y - nearestTower->y,
              tile = std::atan2(x, y) * std::hypot(x, y) / TILE_WIDTH + 40 + 0.5f * std::fmod(row, 2.0f);
    const f32 tileShade = HashFraction(static_cast<u32>(row), static_cast<u32>(tile), 6),
              edge = SmoothStep(0.02f, 0.30f, rowFraction) *
                     (0.8f + 0.2f * SmoothStep(0.05f, 0.2f, tile - std::floor(tile)));
    return LayerColors{
        CastleLight(point, Mix(Color{0.28f, 0.15f, 0.14f}, Color{0.20f, 0.16f, 0.19f}, tileShade) *
                               (0.45f + 0.75f * edge))};
}

// Adds a row of flat merlons along the top of a wall. They take the colour of the wall's corner, which has no
// windows.
void AddBattlements(Mesh * castle, f32 fromX, f32 toX, f32 frontY, f32 wallHeight) {
    constexpr f32 SPACING = 12, HALF_WIDTH = 3.6f, HEIGHT = 8, OTHER_SIDE_PENALTY = 1000;
    const auto fromCorner = [=](const MeshVertex & v) {
        return Length(v.position - ZUp(toX, frontY, wallHeight)) +
               (v.normal.y > 0.8f ? 0 : OTHER_SIDE_PENALTY);
    };
    const Coord2f uv = std::ranges::min_element(castle->vertices, {}, fromCorner)->uv;
    for (f32 x = fromX + HALF_WIDTH; x < toX; x += SPACING) {
        Mesh merlon = MeshGrid(1, 1, [=](f32 u, f32 v) {
            return ZUp(x + HALF_WIDTH - 2 * HALF_WIDTH * u, frontY, wallHeight - 1 + HEIGHT * (1 - v));
        });
        for (MeshVertex & vertex : merlon.vertices) vertex.uv = uv;
        MeshAppend(castle, merlon);
    }
}

Mesh MakeCastle() {
    SdfModel solid;
    for (const Tower & t : TOWERS) {
        // Loft sections: position along the axis, half width, depth to the front, depth to the back.
        solid.Add(SdfLoft(ZUp(t.x, t.y, -60), ZUp(t.x, t.y, t.eavesHeight), VEC_FRONT,
                          {{0, t.radius * 1.12f, t.radius * 1.12f, t.radius * 1.12f},
                           {t.eavesHeight + 60, t.radius, t.radius, t.radius}},
                          0.001f));
        solid.Add(SdfLoft(
            ZUp(t.x, t.y, t.eavesHeight - 3), ZUp(t.x, t.y, t.eavesHeight + t.radius * 2.6f), VEC_FRONT,
            {{0, t.radius * 1.3f, t.radius * 1.3f, t.radius * 1.3f}, {t.radius * 2.6f, 0.6f, 0.6f, 0.6f}},
            0.001f));
    }
    solid.Add(SdfBox(ZUp(0, 12, 25), {84, 16, 58}, 1));
    solid.Add(SdfBox(ZUp(8, 6, 62), {40, 24, 56}, 1));
    TriangleMesh triangleMesh = TriangleMeshMake(solid, {{-110, -70, -270}, {110, 80, 64}}, 5, {});
    TriangleMeshSimplify(&triangleMesh, 420, [](const Coord3f &) { return 1.0f; });
    MeshParams params = {};
    params.model = &solid, params.width = 512, params.height = 512, params.isMirrored = false;
    params.normalStep = 1.75f, params.occlusionRange = 25;
    // The back and the part inside the rock are invisible.
    params.texelDensity = [](const Coord3f & p) { return p.z > 12 || p.y < -20 ? 0.35f : 1.0f; };
    params.painter = [](const SurfacePoint & point) {
        const bool isRoof = point.normal.z < -0.25f && point.normal.z > -0.97f;
        LayerColors colors = isRoof ? CastleRoofColors(point) : CastleWallColors(point);
        // denser above the water
        colors.base = Mix(colors.base, HAZE, Mix(0.80f, 0.62f, SmoothStep(0, 160, -point.position.z)));
        return colors;
    };
    Mesh castle = MeshMake(triangleMesh, params);
    AddBattlements(&castle, -84, 84, 28, 83);
    AddBattlements(&castle, -32, 48, 30, 118);
    return castle;
}

constexpr f32 DETAIL_SIZE = 120;

// Clefts and cracks for the detail texture, around half grey.
Image PaintClefts() {
    return ImagePaint(256, 256, [](f32 u, f32 v) {
        const f32 cleft = std::fabs(FractalNoise(u, v, 6, 5, 15) - 0.5f),
                  fine = FractalNoise(u, v, 24, 3, 19);
        const f32 light = 0.30f + 0.20f * SmoothStep(0, 0.12f, cleft) + 0.30f * (fine - 0.5f);
        return Color{light, light, light};
    });
}

// Scales the detail texture by the distance, so that it looks equally fine everywhere as seen from the
// terrace.
void SetDetailCoordinates(Mesh * land) {
    constexpr f32 CIRCUMFERENCE = 14 * DETAIL_SIZE;
    for (MeshVertex & vertex : land->vertices) {
        const f32 radius = std::hypot(vertex.position.x, vertex.position.y);
        vertex.tilingUv = {vertex.uv.x * CIRCUMFERENCE,
                           (std::log(radius) - vertex.position.z / radius) * CIRCUMFERENCE / TWO_PI};
    }
}

// The castle's island. Its cliffs can be seen above the edge of the terrace.
constexpr f32 ISLAND_HEIGHT = 170;
Mesh MakeIsland() {
    const auto pointAt = [](f32 u, f32 v) {
        const f32 angle = u * TWO_PI;
        const Coord3f direction = {std::sin(angle), std::cos(angle), 0};
        const f32 coast = 0.75f + 0.6f * Noise(direction * 1.9f + Coord3f{4, 9, 0}), r = 60 + 230 * v * coast;
        const f32 roughness = Grain({direction.x * 3 + 7, direction.y * 3 + 7, v * 3}) - 0.5f;
        return ZUp(CASTLE.x + direction.x * r, CASTLE.y - direction.y * r,
                   LAKE_HEIGHT + ISLAND_HEIGHT -
                       (ISLAND_HEIGHT + 30) * std::pow(SmoothStep(0.18f, 1.05f, v), 0.8f) +
                       70 * roughness * SmoothStep(0.1f, 0.5f, v));
    };
    Mesh island = MeshGrid(48, 12, pointAt);
    island.baseImage = ImagePaint(256, 64, [&](f32 u, f32 v) {
        const Coord3f position = pointAt(u, v), normal = Normalize(Cross(pointAt(u, v + 0.04f) - position,
                                                                         pointAt(u + 0.02f, v) - position));
        const f32 steepness = 1 - std::fabs(normal.z),
                  wetness = SmoothStep(LAKE_HEIGHT + 9, LAKE_HEIGHT + 2, -position.z);
        const Color ground =
            Mix(Color{0.10f, 0.13f, 0.10f}, Color{0.20f, 0.19f, 0.21f},
                SmoothStep(0.08f, 0.3f, steepness + 0.3f * (FractalNoise(u, v, 16, 3, 4) - 0.5f)));
        return Mix(LandLight(ground, normal.z > 0 ? normal * -1.0f : normal) * (1 - 0.5f * wetness), HAZE,
                   0.55f);
    });
    return island;
}

void WriteLandscape() {
    ModelFile model(FILE_LANDSCAPE);
    Mesh land, mountains, pine, castle;
    RunInParallel(
        {[&] {
             land = MeshGrid(120, 38, [](f32 u, f32 v) {
                 const Coord2f p = LandPosition(u, v);
                 return ZUp(p.x, p.y, v == 0 ? -20 : LandHeight(p.x, p.y));
             });
             land.baseImage = ImagePaint(1024, 512, [](f32 u, f32 v) {
                 const Coord2f p = LandPosition(u, v);
                 return LandColor(p.x, p.y, LandHeight, std::max(30.0f, std::hypot(p.x, p.y) * 0.04f));
             });
             SetDetailCoordinates(&land);
         },
         [&] { mountains = Panorama().mesh; }, [&] { pine = MakePine(); }, [&] { castle = MakeCastle(); }});
    Mesh wood = pine;
    wood.vertices.clear(), wood.indices.clear();
    for (u32 i = 0; i < 90; ++i) {  // denser at the sides than towards the lake
        const f32 angle = HashFraction(i, 1, 7) * TWO_PI,
                  distance = 300 + 620 * HashFraction(i, 2, 7) * HashFraction(i, 3, 7);
        const f32 x = std::sin(angle) * distance, y = -std::cos(angle) * distance, h = LandHeight(x, y);
        if ((y < 0 && std::fabs(x) < 130 + distance * 0.25f) || h < LAKE_HEIGHT + 6) continue;
        Mesh next = pine;
        MeshTransform(&next, ZUp(x, y, h - 3), HashFraction(i, 4, 7) * 360,
                      0.8f + 0.7f * HashFraction(i, 5, 7));
        MeshAppend(&wood, next);
    }
    model.AddTexturedMesh(wood, FINISH_BAKED_LIGHT);
    model.AddTexturedMesh(mountains, FINISH_BAKED_LIGHT);
    MeshTransform(&castle, ZUp(CASTLE.x, CASTLE.y, LAKE_HEIGHT + ISLAND_HEIGHT - 12), 14, 1.0f);
    model.AddTexturedMesh(castle, FINISH_BAKED_LIGHT);
    model.SetDetailTexture(PaintClefts(), DETAIL_SIZE);
    model.AddTexturedMesh(land, FINISH_BAKED_LIGHT);
    model.AddTexturedMesh(MakeIsland(), FINISH_BAKED_LIGHT);
    model.Write();
}

enum LakeDetail {
    SIMPLE,
    DETAILED  // with moving ripples
};
// The reflection of the evening sky is painted.
void WriteLake(u32 fileId, LakeDetail detail) {
    ModelFile model(fileId);
    Mesh lake = MeshGrid(24, 4, [](f32 u, f32 v) {
        const f32 angle = (u - 0.5f) * 4.4f, distance = 560 + 4200 * v * v;
        return ZUp(std::sin(angle) * distance, -std::cos(angle) * distance, LAKE_HEIGHT);
    });
    const u32 mirror = model.AddTexture(ImagePaint(256, 128, [](f32 u, f32 v) {
        const f32 path = SmoothStep(0.17f, 0.0f, std::fabs(u - 0.5f)) * (0.35f + 0.65f * v),
                  waves = FractalNoise(u, v, 32, 3, 3);
        return Mix(Mix(Color{0.055f, 0.085f, 0.15f}, Color{0.30f, 0.22f, 0.25f}, v),
                   Color{1.0f, 0.56f, 0.27f}, path * SmoothStep(0.30f, 0.62f, waves)) *
               (0.85f + 0.3f * waves);
    }));
    std::vector<MdlLayer> layers = {{.texture = mirror,
                                     .blit = MDL_NONE,
                                     .op = GR_TEXOP_LOAD,
                                     .texFlags = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V}};
    if (detail == DETAILED) {
        const u32 ripples = model.AddTexture(ImagePaint(128, 128, [](f32 u, f32 v) {
            const f32 light = SmoothStep(0.55f, 0.85f, FractalNoise(u, v, 8, 4, 21)) * 0.30f;
            return Color{light * 1.1f, light * 0.9f, light};
        }));
        layers.push_back({.texture = ripples,
                          .blit = MDL_NONE,
                          .op = GR_TEXOP_ADD,
                          .coords = 1,
                          .scroll = {0.012f, 0.02f}});
    }
    for (MeshVertex & v : lake.vertices) v.tilingUv = {v.position.x / 260, v.position.y / 520};
    model.AddMesh(
        lake,
        model.AddMaterial({.blend = GR_TEXOP_LOAD, .sortOrder = GR_SORT_DEFAULT, .color = MDL_NONE}, layers));
    model.Write();
}

// --- sky

Color SkyColor(const Coord3f & direction) {  // direction.z points down
    const f32 elevation = -direction.z, west = Clamp(-direction.y * 0.5f + 0.5f);
    Color sky =
        Mix(Color{0.105f, 0.150f, 0.24f}, Color{0.020f, 0.032f, 0.085f}, SmoothStep(0, 0.75f, elevation));
    const f32 glow = std::pow(west, 5.0f) * SmoothStep(0.42f, -0.02f, elevation);
    sky = Mix(sky, {0.92f, 0.46f, 0.22f}, glow * 0.85f);
    sky = Mix(sky, {0.46f, 0.22f, 0.34f},
              std::pow(west, 2.5f) * SmoothBand(elevation, 0.06f, 0.34f, 0.14f) * 0.55f);
    // The moon above the mountains, on the left of the initial view.
    const Coord3f moon = Normalize({0.62f, -0.66f, -0.40f});
    const f32 moonDistance = std::acos(Clamp(MathDot3(direction, moon), -1, 1));
    sky = Mix(sky, Color{0.30f, 0.36f, 0.50f}, 0.5f * SmoothStep(0.34f, 0.03f, moonDistance));
    const f32 seas = Noise(direction * 46) * 0.5f + Noise(direction * 90) * 0.3f;
    sky = Mix(sky, Color{0.97f, 0.95f, 0.86f} * (1.06f - 0.34f * SmoothStep(0.35f, 0.6f, seas)),
              SmoothStep(0.040f, 0.036f, moonDistance));
    // Long clouds, lit from below in the west.
    const f32 cloud = SmoothStep(0.50f, 0.72f,
                                 Grain({direction.x * 4 / (elevation + 0.32f),
                                        direction.y * 1.6f / (elevation + 0.32f), 3}) +
                                     0.1f * west) *
                      SmoothBand(elevation, 0.05f, 0.62f, 0.12f);
    return Mix(sky,
               Mix(Color{0.085f, 0.105f, 0.17f}, Color{0.80f, 0.36f, 0.25f},
                   std::pow(west, 3.0f) * SmoothStep(0.55f, 0.05f, elevation)),
               cloud * 0.72f);
}

// elevation: sine of the angle above the horizon
Coord3f SkyDirection(f32 angle, f32 elevation) {
    const f32 horizontal = std::sqrt(1 - elevation * elevation);
    return {std::sin(angle) * horizontal, std::cos(angle) * horizontal, -elevation};
}

constexpr f32 SKY_RADIUS = 20000;

// Stars are quads, because the sky's texture is too coarse for points.
Mesh MakeStars() {
    constexpr u32 COUNT = 900;
    Mesh stars;
    for (u32 i = 0; i < COUNT; ++i) {
        const f32 elevation = Mix(0.12f, 0.98f, HashFraction(i, 1, 31));
        const Coord3f direction = SkyDirection(TWO_PI * HashFraction(i, 2, 31), elevation),
                      side = Normalize(Cross(direction, VEC_UP)), up = Cross(side, direction);
        // None beside the sunset or in front of the moon.
        const f32 visibility =
            SmoothStep(0.45f, 0.15f, SkyColor(direction).r) * SmoothStep(0.1f, 0.4f, elevation);
        const f32 size = (22 + 50 * std::pow(HashFraction(i, 3, 31), 6.0f)) * visibility;
        if (size < 12) continue;
        MeshAppend(&stars, MeshGrid(1, 1, [&](f32 u, f32 v) {
            return direction * SKY_RADIUS + (side * (u * 2 - 1) + up * (v * 2 - 1)) * size;
        }));
    }
    return stars;
}

void WriteSky() {
    constexpr f32 MIN_SLOPE = -0.18f;
    const auto directionAt = [](f32 u, f32 v) {
        return SkyDirection(u * TWO_PI, Mix(1.0f, MIN_SLOPE, std::pow(v, 0.8f)));
    };
    ModelFile model(FILE_SKY);
    Mesh dome = MeshGrid(32, 12, [&](f32 u, f32 v) { return directionAt(u, v) * SKY_RADIUS; });
    const u32 texture = model.AddTexture(
        ImagePaint(1024, 512, [&](f32 u, f32 v) { return SkyColor(directionAt(u, v)); }), IMAGE_MIPMAPPED);
    const u32 flags = GR_MATERIAL_NO_FOG | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_DISABLE_CULLING;
    model.AddMesh(
        dome,
        model.AddMaterial(
            {.blend = GR_TEXOP_LOAD, .flags = flags, .sortOrder = 1, .color = MDL_NONE},
            {{.texture = texture, .blit = MDL_NONE, .op = GR_TEXOP_LOAD, .texFlags = GR_TEXFLAG_CLAMP_V}}));
    const Image star = ImagePaint(16, 16, [](f32 u, f32 v) {
        return Color{0.80f, 0.86f, 1} * SmoothStep(0.5f, 0.05f, std::hypot(u - 0.5f, v - 0.5f));
    });
    Mesh stars = MakeStars();
    model.AddMesh(
        stars,
        model.AddMaterial(
            {.blend = GR_TEXOP_ADD, .flags = flags, .sortOrder = GR_SORT_DEFAULT, .color = MDL_NONE},
            {{.texture = model.AddTexture(star, IMAGE_MIPMAPPED), .blit = MDL_NONE, .op = GR_TEXOP_LOAD}}));
    model.Write();
}

// --- fires and banner

Image PaintSmokePuff() {
    return ImagePaint(64, 64, [](f32 u, f32 v) {
        const f32 distance = std::hypot(u - 0.5f, v - 0.5f) * 2, cloud = FractalNoise(u, v, 4, 3, 4);
        return Color{1, 1, 1, std::pow(Clamp(1 - distance), 1.4f) * (0.6f + 0.7f * cloud)};
    });
}

constexpr u32 FIRE_MATERIAL_FLAGS = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE;

void AddFlames(ModelFile * model) {  // with sparks in the wind
    const u32 glow = model->AddGlowMaterial(PaintSmokePuff());
    const u32 flame = model->AddMaterial({.blend = GR_TEXOP_BLEND_ALPHA,
                                          .flags = FIRE_MATERIAL_FLAGS,
                                          .sortOrder = GR_SORT_DEFAULT,
                                          .color = MDL_NONE},
                                         {{.texture = model->AddTexture(PaintSmokePuff(), IMAGE_MIPMAPPED),
                                           .blit = MDL_NONE,
                                           .op = GR_TEXOP_LOAD}});
    std::vector<MdlEmitter> fires, embers;
    for (const Brazier & brazier : BRAZIERS) {
        const Coord3f bowl = {brazier.position.x, brazier.position.y, -37 - FLOOR};
        fires.push_back({.position = bowl,
                         .switchIndex = MDL_NONE,
                         .def = {.shape = GR_CLOUD_SHAPE_DISC,
                                 .period = 0.025f,
                                 .extent = {0, 6.5f},
                                 .velocity = {0, 0, -22},
                                 .randomVelocity = {0, 5},
                                 .mass = {1, 1}}});
        embers.push_back({.position = bowl,
                          .switchIndex = MDL_NONE,
                          .def = {.shape = GR_CLOUD_SHAPE_DISC,
                                  .period = 0.22f,
                                  .extent = {0, 6.5f},
                                  .velocity = {0, 0, -40},
                                  .randomVelocity = {0, 14},
                                  .mass = {1, 1}}});
    }
    model->AddCloud({.material = flame,
                     .bone = MDL_NONE,
                     .size = 1,
                     .acceleration = {0, 0, -40},
                     .drag = 0.3f,
                     .lifetime = {0.45f, 0.85f},
                     .flags = GR_CLOUD_QUAD_GEOMETRY},
                    fires, {{0, 0x00FFF0B0}, {0.1f, 0xC0FFE890}, {0.35f, 0xA0FF9830}, {0.85f, 0x00902808}},
                    {{0, 7}, {0.2f, 14}, {0.85f, 5}});
    model->AddCloud({.material = glow,
                     .bone = MDL_NONE,
                     .size = 1.3f,
                     .acceleration = {0, 0, -30},
                     .drag = 0.1f,
                     .lifetime = {1.2f, 2.6f},
                     .flags = GR_CLOUD_QUAD_GEOMETRY},
                    embers, {{0, 0xFFFFD080}, {1.2f, 0xE0FF8030}, {2.6f, 0x00A02010}});
}

void AddHalos(ModelFile * model) {  // around the fires
    Mesh halo = MeshGrid(1, 1, [](f32 u, f32 v) { return Coord3f{(0.5f - u) * 92, 0, (v - 0.5f) * 92}; });
    const u32 soft = model->AddTexture(
        ImagePaint(64, 64,
                   [](f32 u, f32 v) {
                       return FLAME * (0.42f * std::pow(Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2), 2.2f));
                   }),
        IMAGE_MIPMAPPED);
    const u32 shine = model->AddMaterial({.blend = GR_TEXOP_ADD,
                                          .flags = FIRE_MATERIAL_FLAGS,
                                          .sortOrder = GR_SORT_DEFAULT,
                                          .color = MDL_NONE},
                                         {{.texture = soft, .blit = MDL_NONE, .op = GR_TEXOP_LOAD}});
    u32 bone = 1;
    for (const Brazier & brazier : BRAZIERS) {
        model->file.bones.Add({0, brazier.position});
        Mesh next = halo;
        MeshTransform(&next, brazier.position, UNROTATED, UNSCALED, static_cast<u8>(bone++));
        model->AddMesh(next, shine, MDL_MESH_BILLBOARD);
    }
}

void AddBanner(ModelFile * model) {  // on a pole
    const Coord3f foot = ZUp(-132, -118, FLOOR);
    SdfModel pole;
    pole.Add(SdfRoundCone({}, ZUp(0, 0, 150), 1.8f, 1.3f));
    pole.Add(SdfEllipsoid(ZUp(0, 0, 154), {2.4f, 2.4f, 4.4f}), 0.3f);
    pole.Add(SdfRoundCone(ZUp(0, 0, 143), ZUp(46, 0, 143), 1.1f, 0.9f), 0.3f);
    pole.Add(SdfBox(ZUp(0, 0, 2), {6, 6, 3}, 1));
    constexpr f32 CELL_SIZE = 1.3f;
    constexpr u32 MAX_TRIANGLES = 150, TEXTURE_WIDTH = 64, TEXTURE_HEIGHT = 128;
    Mesh wood = MakeSolidMesh(pole, {{-9, -9, -162}, {50, 9, 2}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH,
                              TEXTURE_HEIGHT, [](const SurfacePoint & point) {
                                  return LayerColors{-point.position.z > 148.5f ? MetalColor(point, GOLD)
                                                     : -point.position.z < 5
                                                         ? StoneColor(point.position) * SurfaceLight(point)
                                                         : WoodColor(point, WOOD * 0.8f, VEC_UP)};
                              });
    MeshTransform(&wood, foot);
    model->AddTexturedMesh(wood, FINISH_PLAIN);
    const u32 cloth = model->AddTexture(
        ImagePaint(128, 256,
                   [](f32 u, f32 v) {
                       const f32 side = std::fabs(u - 0.5f) * 2,
                                 distance = std::hypot((u - 0.5f), (v - 0.36f) * 2),
                                 angle = std::atan2(u - 0.5f, (0.36f - v) * 2);
                       const f32 sun =
                           std::max(SmoothStep(0.155f, 0.145f, distance),
                                    SmoothBand(distance, 0.18f,
                                               0.24f + 0.10f * std::fabs(std::sin(angle * 6)), 0.006f));
                       const f32 trim = std::max(SmoothBand(side, 0.84f, 0.90f, 0.015f),
                                                 SmoothBand(v, 0.93f, 0.95f, 0.004f));
                       const Color field = Mix(Color{0.36f, 0.055f, 0.075f}, Color{0.12f, 0.10f, 0.22f},
                                               SmoothStep(0.70f, 0.705f, v + 0.12f * side));
                       // The scene's lights do not reach it. The fire beside it is below.
                       const f32 light = 0.45f + 0.5f * v * v;
                       return Mix(field, Color{0.86f, 0.66f, 0.30f}, std::max(sun, trim)) *
                              (light * (0.86f + 0.2f * Noise({u * 90, v * 180, 0})));
                   }),
        IMAGE_COMPRESSED);
    model->AddCloth(
        {.columns = 6,
         .rows = 10,
         .bone = 0,
         .material = model->AddMaterial(
             {.blend = GR_TEXOP_LOAD, .sortOrder = GR_SORT_DEFAULT, .isLit = false, .color = MDL_NONE},
             {{.texture = cloth, .blit = MDL_NONE, .op = GR_TEXOP_LOAD}}),
         .position = [=](f32 u, f32 v) { return foot + ZUp(3 + 42 * u, 1.5f, 141 - 88 * v); },
         .uv = [](f32 u, f32 v) { return Coord2f{1 - u, v}; },
         .stiffness = 12});
}

void WriteFires() {
    ModelFile model(FILE_FIRES);
    AddFlames(&model), AddHalos(&model), AddBanner(&model);
    model.Write();
}

// A basin that reflects the scene.
void WritePool() {
    ModelFile model(FILE_POOL);
    const Coord3f position = ZUp(118, -28, FLOOR);
    SdfModel rim;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    rim.Add(SdfLoft({}, ZUp(0, 0, 17), VEC_FRONT,
                    {{0, 22, 22, 22}, {4, 17, 17, 17}, {12, 19, 19, 19}, {17, 24, 24, 24}}, 0.02f));
    rim.Subtract(SdfLoft(ZUp(0, 0, 12.5f), ZUp(0, 0, 24), VEC_FRONT,
                         {{0, 20, 20, 20}, {12, 20.5f, 20.5f, 20.5f}}, 0.001f));
    constexpr f32 CELL_SIZE = 1.3f;
    constexpr u32 MAX_TRIANGLES = 150, TEXTURE_WIDTH = 128, TEXTURE_HEIGHT = 128;
    Mesh stone = MakeSolidMesh(
        rim, {{-1, -28, -19}, {28, 28, 2}}, CELL_SIZE, MAX_TRIANGLES, TEXTURE_WIDTH, TEXTURE_HEIGHT,
        [&](const SurfacePoint & point) {
            const f32 height = -point.position.z;
            return LayerColors{Mix(StoneColor(point.position, 4), Color{0.58f, 0.44f, 0.22f},
                                   SmoothBand(height, 14.6f, 15.6f, 0.15f)) *
                               SurfaceLight(point)};
        },
        MIRRORED);
    MeshTransform(&stone, position);
    model.AddTexturedMesh(stone, FINISH_PLAIN);
    Mesh water = MeshGrid(20, 1, [&](f32 u, f32 v) {
        return position + ZUp(std::sin(u * TWO_PI) * 20.3f * v, -std::cos(u * TWO_PI) * 20.3f * v, 14.6f);
    });
    for (MeshVertex & v : water.vertices)
        v.uv = {0.5f + (v.position.x - position.x) / 48, 0.5f - (v.position.y - position.y) / 48},
        v.normal = VEC_UP;
    const u32 darkTexture = model.AddTexture(ImagePaint(64, 64, [](f32 u, f32 v) {
        return Color{0.05f, 0.11f, 0.17f} * (0.7f + 0.6f * FractalNoise(u, v, 4, 3, 2));
    }));
    const u32 ripples = model.AddTexture(ImagePaint(64, 64, [](f32 u, f32 v) {
        const f32 light = SmoothStep(0.55f, 0.8f, FractalNoise(u, v, 4, 4, 8)) * 0.22f;
        return Color{light * 0.6f, light * 0.9f, light};
    }));
    model.AddMesh(
        water, model.AddMaterial(
                   {.blend = GR_TEXOP_LOAD, .sortOrder = GR_SORT_DEFAULT, .color = MDL_NONE},
                   {{.texture = darkTexture,
                     .blit = MODEL_BLIT_SCENE,
                     .op = GR_TEXOP_LOAD,
                     .texFlags = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V},
                    {.texture = ripples, .blit = MDL_NONE, .op = GR_TEXOP_ADD, .scroll = {0.03f, 0.02f}}}));
    model.Write();
}

void WriteSelection() {  // motes of light around the head
    ModelFile model(FILE_SELECTION);
    model.AddCloud({.material = model.AddGlowMaterial(PaintSmokePuff()),
                    .bone = 0,
                    .size = 0.8f,
                    .acceleration = {0, 0, -1.5f},
                    .drag = 0.5f,
                    .lifetime = {1.5f, 3},
                    .flags = GR_CLOUD_QUAD_GEOMETRY},
                   {{.position = ZUp(0, 0, 6),
                     .switchIndex = MDL_NONE,
                     .def = {.shape = GR_CLOUD_SHAPE_DISC,
                             .period = 0.16f,
                             .extent = {8, 15},
                             .velocity = {0, 0, 4},
                             .randomVelocity = {0, 1.6f},
                             .mass = {1, 1}}}},
                   {{0, 0x00FFE0A0}, {0.5f, 0xB0FFD890}, {1.6f, 0x80F0B060}, {3, 0x00C08040}});
    for (ModelCylinder & cylinder : model.file.header.cylinders)
        cylinder = {.radius = 15, .top = 20, .bottom = -10};
    model.Write();
}

}  // namespace

void ContentWriteAll() {
    WriteTerrace(), WritePedestal(), WriteLandscape(), WriteSky(), WriteFires(), WritePool(),
        WriteSelection();
    WriteLake(FILE_LAKE, SIMPLE), WriteLake(FILE_DETAILED_LAKE, DETAILED);
    WriteMedalModels(), WriteStoreBackdrops(), WriteScrollRollerModel();
}
