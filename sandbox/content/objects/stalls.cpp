// Market stalls: a common frame, with different goods and awnings. Players stand close to them.
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>

namespace {

constexpr f32 TABLE_HEIGHT = 32;
constexpr Coord3f OnTable(f32 x, f32 y, f32 height) { return ZUp(x, y, TABLE_HEIGHT + height); }

constexpr Color PALE = {0.78f, 0.72f, 0.60f}, IRON = {0.30f, 0.30f, 0.33f}, COPPER = {0.66f, 0.38f, 0.22f},
                WICKER = {0.66f, 0.48f, 0.26f}, CLAY = {0.62f, 0.33f, 0.19f}, RED = {0.62f, 0.09f, 0.08f},
                PARCHMENT = {0.84f, 0.76f, 0.58f}, GLAZE = {0.20f, 0.34f, 0.36f},
                BLUE_GLASS = {0.14f, 0.18f, 0.32f};

// --- materials

// Boards side by side, each with its own tone. across: position across them
Color BoardColor(const SurfacePoint & point, const Color & color, const Coord3f & grain, f32 across,
                 f32 width) {
    const f32 board = std::floor(across / width), gap = std::fabs(std::remainder(across, width));
    const Coord3f ring = point.position - grain * (MathDot3(point.position, grain) * 0.96f);
    return WoodColor(point, color, grain) *
           ((0.78f + 0.3f * HashFraction(static_cast<u32>(board + 100), 1, 5)) *
            (0.7f + 0.6f * Noise(ring * 1.1f + Coord3f{board * 7, 0, 0})) *
            (0.35f + 0.65f * SmoothStep(0.1f, 0.5f, gap)));
}
Color TableColor(const SurfacePoint & point, const Color & color) {
    return BoardColor(point, color, VEC_RIGHT, point.position.y, 8);
}
Color FrontColor(const SurfacePoint & point, const Color & color) {
    return BoardColor(point, color, VEC_UP, point.position.x, 7.6f);
}
Color PostColor(const SurfacePoint & point, const Color & color) { return WoodColor(point, color, VEC_UP); }

Color GlossyColor(const SurfacePoint & point, const Color & color) {
    const f32 shine = SmoothStep(0.93f, 0.99f, MathDot3(point.normal, Normalize({0.25f, 0.3f, -1})));
    return Mix(color * (SurfaceLight(point) * (0.8f + 0.4f * Noise(point.position * 0.9f))), {1, 1, 1},
               0.4f * shine);
}

// --- goods

void AddBasket(SolidParts * goods, f32 x, const Color & fruit) {
    constexpr f32 Y = 15, STAKES = 16;
    const auto paintWicker = [=](const SurfacePoint & point, const Color & color) {
        const f32 stake = std::atan2(point.position.x - x, point.position.y - Y) / TWO_PI * STAKES,
                  row = std::floor(-point.position.z / 1.1f) + std::floor(stake + 100);
        // Rods pass in front of every second stake.
        const f32 rod = std::fabs(std::sin(point.position.z / 1.1f * TWO_PI / 2)),
                  bulge = std::fmod(row, 2.0f) < 1 ? std::fabs(std::sin(stake * TWO_PI / 2)) : 0.25f;
        return color * (SurfaceLight(point) * (0.35f + 0.4f * rod + 0.45f * bulge));
    };
    goods->push_back({SdfCone(OnTable(x, Y, 0), OnTable(x, Y, 7), 7.4f, 9.6f), paintWicker, WICKER});
    goods->push_back({SdfTorus(OnTable(x, Y, 7), VEC_UP, 9.6f, 0.9f), paintWicker, WICKER});
    for (u32 i = 0; i < 10; ++i) {
        const f32 distance = i < 7 ? 6.3f : 3.1f, angle = static_cast<f32>(i) * TWO_PI / (i < 7 ? 7 : 3),
                  radius = 3.1f + 0.4f * HashFraction(i, 1, 2);
        const Coord3f centre =
            OnTable(x + distance * std::sin(angle), Y + distance * std::cos(angle), i < 7 ? 8.4f : 12);
        const auto distanceFromApple = [=](const Coord3f & p) {  // with a dimple at the stalk
            const Coord3f offset = p - centre;
            const f32 length = Length(offset);
            return length - radius * (1 - 0.22f * SmoothStep(0.86f, 1, -offset.z / length));
        };
        goods->push_back({{distanceFromApple, centre, radius},
                          GlossyColor,
                          fruit * (0.85f + 0.3f * HashFraction(i, 2, 2))});
    }
}

void AddLoaf(SolidParts * goods, const Coord3f & centre, f32 turn) {
    const auto paintCrust = [=](const SurfacePoint & point, const Color & color) {
        const Coord3f offset = point.position - centre;
        const f32 along = offset.x * std::cos(turn) + offset.y * std::sin(turn),
                  across = offset.y * std::cos(turn) - offset.x * std::sin(turn),
                  cut = SmoothStep(0.9f, 0.5f, std::fabs(std::remainder(along + 0.5f * across, 4.2f))) *
                        SmoothStep(0.5f, 1.5f, -offset.z) * SmoothStep(2.6f, 2, std::fabs(across));
        return Mix(color * (0.5f + 0.5f * SmoothStep(-2, 2.5f, -offset.z)), {0.96f, 0.82f, 0.54f}, cut) *
               (SurfaceLight(point) * (0.8f + 0.35f * Grain(point.position)));
    };
    goods->push_back(
        {SdfEllipsoid(centre, {8, 3.9f, 3.7f}, {0, 0, turn}), paintCrust, {0.80f, 0.48f, 0.20f}});
}

void AddJug(SolidParts * goods, const Coord3f & foot) {
    const auto paintGlaze = [=](const SurfacePoint & point, const Color & color) {
        const f32 height = foot.z - point.position.z;
        if (height > 13.2f && point.normal.z < -0.8f) return Color{0.05f, 0.03f, 0.03f};  // the opening
        const f32 edge = 7.5f + 1.5f * Noise(point.position * 0.5f);  // The lower part is not glazed.
        return height > edge ? GlossyColor(point, color)
                             : CLAY * (SurfaceLight(point) * (0.8f + 0.4f * Grain(point.position)));
    };
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    goods->push_back(
        {SdfLoft(foot, foot + ZUp(0, 0, 13.5f), VEC_FRONT,
                 {{0, 3.2f, 3.2f, 3.2f}, {5, 5, 5, 5}, {11, 2.3f, 2.3f, 2.3f}, {13.5f, 2.9f, 2.9f, 2.9f}},
                 0.05f),
         paintGlaze, GLAZE});
    goods->push_back({SdfTorus(foot + ZUp(4, 0, 8.6f), VEC_FRONT, 3, 0.7f), paintGlaze, GLAZE});
}

// A cloth on the table, which hangs down in front.
void AddTableCloth(SolidParts * goods, f32 x, f32 halfWidth, const Color & color, const Color & border) {
    const auto paint = [=](const SurfacePoint & point, const Color & cloth) {
        const f32 edge = std::min(halfWidth - std::fabs(point.position.x - x),
                                  point.position.y > 32 ? -point.position.z - 14 : 100);
        return ClothColor(point, Mix(cloth, border, SmoothBand(edge, 1.2f, 2.6f, 0.2f)));
    };
    const Sdf flap = SdfBox(ZUp(x, 32.6f, 23.5f), {halfWidth, 1.2f, 9.5f}, 0.4f);
    const auto distanceFromFlap = [=](const Coord3f & p) {
        const f32 fold = std::sin((p.x - x) * 0.55f) * SmoothStep(30, 14, -p.z);
        return flap.distance({p.x, p.y - 0.9f * fold, p.z}) * 0.8f;
    };
    goods->push_back({SdfBox(OnTable(x, 17, 0.1f), {halfWidth, 16.6f, 0.8f}, 0.6f), paint, color});
    goods->push_back({{distanceFromFlap, flap.center, flap.radius + 1}, paint, color, 0.6f});
}

void AddFood(SolidParts * goods) {
    AddBasket(goods, -31, {0.68f, 0.10f, 0.07f}), AddBasket(goods, 31, {0.52f, 0.60f, 0.14f});
    AddTableCloth(goods, -5, 13, PALE * 1.1f, {0.30f, 0.42f, 0.56f});
    for (const f32 y : {6.5f, 15.0f, 23.5f}) AddLoaf(goods, OnTable(-6, y, 4), 0.05f * (y - 15));
    for (const f32 y : {10.5f, 19.5f}) AddLoaf(goods, OnTable(-5, y, 9.4f), 0.03f * (18 - y));
    AddJug(goods, OnTable(14, 9, 0)), AddJug(goods, OnTable(14, 22, 0));
}

void AddRoll(SolidParts * goods, const Coord3f & centre, f32 radius, const Color & color) {
    const auto paint = [=](const SurfacePoint & point, const Color & cloth) {
        const Coord3f offset = point.position - centre;
        const f32 turn = std::atan2(offset.x, offset.z) / TWO_PI,
                  layer = std::fabs(std::remainder(std::hypot(offset.x, offset.z) / 1.1f - turn, 1.0f));
        const bool isEnd = std::fabs(point.normal.y) > 0.7f,
                   isBorder = !isEnd && std::fabs(std::fabs(offset.y) - 9) < 0.7f;
        return ClothColor(point, isBorder ? PALE : cloth) *
               (isEnd ? 0.45f + 0.65f * SmoothStep(0.05f, 0.4f, layer) : 1);
    };
    goods->push_back(
        {SdfCone(centre - VEC_FRONT * 11.5f, centre + VEC_FRONT * 11.5f, radius, radius), paint, color});
}

void AddCloth(SolidParts * goods) {
    constexpr Color DYES[] = {{0.16f, 0.26f, 0.46f}, {0.62f, 0.18f, 0.14f}, {0.74f, 0.60f, 0.26f},
                              {0.22f, 0.40f, 0.26f}, {0.40f, 0.20f, 0.36f}, {0.70f, 0.66f, 0.56f},
                              {0.20f, 0.42f, 0.46f}};
    constexpr f32 RADIUS = 5.2f;
    for (u32 i = 0; i < 7; ++i)
        AddRoll(goods,
                OnTable(-36 + 2.1f * RADIUS * (static_cast<f32>(i % 4) + (i < 4 ? 0 : 0.5f)), 16,
                        i < 4 ? RADIUS : 2.75f * RADIUS),
                RADIUS, DYES[i]);
    AddTableCloth(goods, 12, 7, DYES[2], RED);
    for (u32 i = 0; i < 5; ++i) {  // folded
        const f32 height = 1.9f + 3.2f * static_cast<f32>(i);
        goods->push_back(
            {SdfBox(OnTable(31, 16, height), {9.5f, 12, 1.7f}, 1.5f, {0, 0, 0.08f * HashFraction(i, 1, 3)}),
             ClothColor, DYES[(i * 3 + 1) % std::size(DYES)]});
    }
}

void AddIronGoods(SolidParts * goods) {  // ingots, a kettle and boards
    for (u32 row = 0; row < 3; ++row)
        for (u32 i = 0; i + row < 3; ++i)
            goods->push_back({SdfBox(OnTable(-37 + 9.2f * static_cast<f32>(i) + 4.6f * static_cast<f32>(row),
                                             16, 2.5f + 5 * static_cast<f32>(row)),
                                     {4.2f, 11, 2.4f}, 0.8f),
                              MetalColor, COPPER});
    goods->push_back({SdfEllipsoid(OnTable(1, 16, 7.6f), {9.6f, 9.6f, 7.8f}), MetalColor, IRON});
    goods->push_back({SdfTorus(OnTable(1, 16, 13.4f), VEC_UP, 6.6f, 0.9f), MetalColor, IRON * 1.3f});
    goods->push_back(
        {SdfCone(OnTable(1, 16, 13), OnTable(1, 16, 15.6f), 6.2f, 1.6f), MetalColor, IRON * 1.1f});
    goods->push_back({SdfSphere(OnTable(1, 16, 16.6f), 1.4f), MetalColor, COPPER});
    for (u32 i = 0; i < 4; ++i) {
        const f32 turn = 0.2f * (HashFraction(i, 1, 3) - 0.5f);
        goods->push_back({SdfBox(OnTable(29, 16, 1.4f + 2.9f * static_cast<f32>(i)), {11, 4.6f, 1.35f}, 0.2f,
                                 {0, 0, turn}),
                          [](const SurfacePoint & point, const Color & color) {
                              return WoodColor(point, color, VEC_RIGHT);
                          },
                          {0.66f, 0.48f, 0.28f}});
    }
}

// A scribe's goods: an open book on a desk, a quill in an inkwell, and a box of scrolls with red ribbons.
constexpr f32 DESK_X = -21, DESK_SLOPE = 0.6f;
Color PageColor(const SurfacePoint & point, const Color & color) {
    const Coord3f offset = point.position - OnTable(DESK_X, 17, 12);
    const f32 downwards = offset.y * std::cos(DESK_SLOPE) + offset.z * std::sin(DESK_SLOPE),
              across = std::fabs(offset.x);
    if (point.normal.z > -0.5f)
        return ClothColor(point, color) *
               (0.6f + 0.4f * std::fabs(std::sin(point.position.z * 6)));  // the pages' edges
    if (offset.x > 11 && offset.x < 16 && downwards < -4 && downwards > -9)
        return ClothColor(point, RED);  // an initial
    const bool isWord = Noise(Coord3f{offset.x * 0.9f, std::round(downwards / 2.1f) * 3, 0}) > 0.3f,
               isLine = across > 2.6f && across < 16 && std::fabs(downwards) < 9.2f &&
                        std::fabs(std::remainder(downwards, 2.1f)) < 0.45f;
    return ClothColor(point, isLine && isWord ? Color{0.26f, 0.20f, 0.24f} : color) *
           (0.7f + 0.3f * SmoothStep(0, 2, across));
}
void AddScrolls(SolidParts * goods) {
    goods->push_back(
        {SdfBox(OnTable(DESK_X, 14, 5), {16, 9, 8}, 0.4f, {DESK_SLOPE, 0, 0}), PostColor, WOOD * 0.8f});
    goods->push_back({SdfBox(OnTable(DESK_X, 16.6f, 11.2f), {19.5f, 12.4f, 0.7f}, 0.3f, {DESK_SLOPE, 0, 0}),
                      LeatherColor, RED});
    for (const f32 side : {1.0f, -1.0f})
        goods->push_back({SdfBox(OnTable(DESK_X + side * 9, 17, 12.4f), {9.5f, 11.5f, 1.6f}, 0.4f,
                                 {DESK_SLOPE, side * -0.12f, 0}),
                          PageColor, PARCHMENT});
    goods->push_back({SdfCone(OnTable(4, 20, 0), OnTable(4, 20, 5), 4, 3.2f), GlossyColor, BLUE_GLASS});
    goods->push_back({SdfCone(OnTable(4, 20, 5), OnTable(4, 20, 7), 1.8f, 2.2f), GlossyColor, BLUE_GLASS});
    goods->push_back({SdfRoundCone(OnTable(4, 20, 6), OnTable(0.5f, 19, 20), 0.5f, 0.4f), ClothColor, PALE});
    goods->push_back({SdfEllipsoid(OnTable(0.6f, 19, 18), {2.4f, 0.6f, 8}, {0, 0.25f, 0}),
                      ClothColor,
                      {0.92f, 0.92f, 0.90f}});
    goods->push_back({SdfBox(OnTable(26, 15, 5), {13, 9, 5.5f}, 0.4f), TableColor, WOOD * 0.9f});
    constexpr Coord2f SCROLLS[] = {{-7.4f, -4}, {0, -4}, {7.4f, -4}, {-3.7f, 3.5f}, {3.7f, 3.5f}};
    for (const Coord2f & scroll : SCROLLS) {
        const Coord3f foot = OnTable(26 + scroll.x, 15 + scroll.y, 8),
                      top = OnTable(26 + scroll.x * 1.3f, 15 + scroll.y, 27 - scroll.y);
        const auto paint = [=](const SurfacePoint & point, const Color & color) {
            const f32 layer = std::fabs(
                std::remainder(std::hypot(point.position.x - top.x, point.position.y - top.y), 0.9f));
            return ClothColor(point, color) *
                   (point.normal.z < -0.7f ? 0.45f + 0.6f * SmoothStep(0.1f, 0.35f, layer) : 1);
        };
        goods->push_back({SdfCone(foot, top, 2.8f, 2.8f), paint, PARCHMENT});
        goods->push_back(
            {SdfCone(Mix(foot, top, 0.45f), Mix(foot, top, 0.57f), 3.1f, 3.1f), ClothColor, RED});
    }
}

// --- frame

struct Stall {
    PropFile file;
    Color stripes;  // of the awning; the others are pale
    void (*addGoods)(SolidParts * goods);
};
constexpr Stall STALLS[] = {{PROP_STALL, {0.58f, 0.14f, 0.12f}, AddFood},
                            {PROP_STALL_CLOTH, {0.16f, 0.26f, 0.42f}, AddCloth},
                            {PROP_STALL_IRON, {0.42f, 0.30f, 0.17f}, AddIronGoods},
                            {PROP_STALL_SCROLLS, {0.30f, 0.19f, 0.38f}, AddScrolls}};

Mesh MakeFrame() {
    SolidParts frame = {{SdfBox(ZUp(0, 29, 15.5f), {46, 1.4f, 14.4f}, 0.3f), FrontColor, WOOD}};
    for (const f32 y : {24.0f, -24.0f})
        frame.push_back({SdfBox(ZUp(46, y, y > 0 ? 37 : 42), {2.2f, 2.2f, y > 0 ? 41.0f : 46.0f}, 0.6f),
                         PostColor, WOOD * 1.1f});
    return MeshMakeRigid(
        frame, {{-1, -29, -94}, {51, 33, 5}},
        {.cellSize = 1.2f, .maxTriangles = 150, .width = 256, .height = 256, .isMirrored = true});
}

// Striped cloth, which can be dyed. It sags between its posts, and its front hangs down in scallops.
constexpr f32 STRIPES = 9, EDGE = 0.7f;  // position of the awning's front edge in its texture
Mesh MakeAwning(u32 columns) {
    Mesh awning = MeshGrid(columns, 10, [](f32 u, f32 v) {
        const f32 down = std::min(v / EDGE, 1.0f), hanging = std::max(v - EDGE, 0.0f) / (1 - EDGE),
                  sag = 3.5f * std::sin(down * TWO_PI / 2) + 2.2f * std::sin(u * TWO_PI / 2) * down,
                  wave = std::sin(u * STRIPES * TWO_PI / 2);
        return ZUp((0.5f - u) * 108, -33 + 74 * down + 1.2f * hanging * wave,
                   92 - 14 * down - sag - 9 * hanging);
    });
    for (MeshVertex & vertex : awning.vertices) vertex.uv.x *= STRIPES / 2;
    return awning;
}
Image PaintStripes(const Color & color) {  // two of them
    return ImagePaint(
        128, 128,
        [=](f32 u, f32 v) {
            const f32 scallop = std::fabs(std::sin(u * TWO_PI)),
                      seam = std::fabs(v - EDGE - 0.02f) < 0.008f ? 0.6f : 1,
                      thread = 0.94f + 0.06f * std::sin(u * 64 * TWO_PI) * std::sin(v * 64 * TWO_PI);
            Color stripe =
                (u < 0.5f ? color : PALE) * (seam * thread * (0.86f + 0.2f * FractalNoise(u, v, 4, 4, 3)));
            stripe.a = v > 0.86f + 0.12f * std::sqrt(scallop) ? 0 : 1;
            return stripe;
        },
        IMAGE_NOT_DITHERED);
}

void WriteStall(const Stall & stall, const Mesh & frame) {
    SolidParts goods = {{SdfBox(ZUp(0, 16, TABLE_HEIGHT - 2), {48, 16, 2}, 0.5f), TableColor, WOOD * 1.1f}};
    stall.addGoods(&goods);
    ModelFile model(stall.file);
    model.AddTexturedMesh(frame, FINISH_PLAIN);
    model.AddTexturedMesh(
        MeshMakeRigid(goods, {{-50, -2, -64}, {50, 36, -12}},
                      {.cellSize = 0.8f, .maxTriangles = 1700, .width = 512, .height = 512}),
        FINISH_PLAIN);
    const u32 cloth = model.AddMaterial({.blend = GR_TEXOP_LOAD_IF_ALPHA,
                                         .flags = GR_MATERIAL_DISABLE_CULLING,
                                         .sortOrder = GR_SORT_DEFAULT,
                                         .isLit = true,
                                         .color = MDL_NONE},
                                        {{.texture = model.AddTexture(PaintStripes(stall.stripes)),
                                          .blit = MODEL_BLIT_PROP,
                                          .op = GR_TEXOP_LOAD}});
    model.AddMesh(MakeAwning(36), cloth);
    model.AddMesh(MakeAwning(9), cloth, MDL_MESH_LOD_UNIT);
    model.AddObstacle({{-50, -4}, {50, -4}, {50, 33}, {-50, 33}});
    for (const f32 x : {46.0f, -46.0f})  // the posts behind the table
        model.AddObstacle({{x - 8, -32}, {x + 8, -32}, {x + 8, -16}, {x - 8, -16}});
    model.file.radii.Add({.key = 0, .radius = 52});
    model.AddSilhouette(54, 92);
    model.Write();
}

}  // namespace

void WriteStallModels() {
    const Mesh frame = MakeFrame();
    for (const Stall & stall : STALLS) WriteStall(stall, frame);
}
