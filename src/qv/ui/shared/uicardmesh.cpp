#include "qv/ui/shared/uicardmesh.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/ui/uiart.h"
#include <cmath>
#include <vector>

static constexpr f32 PI = 3.1415927f;

// --- rims -----------------------------------------------------------------------------------------------

namespace {

struct Vertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(2);
    f32 x, y, z;
    f32 u, v;            // along the rim, and across
    f32 lightU, lightV;  // as the surface looks
};
static_assert(sizeof(Vertex) == GrFvfGetStride(Vertex::FVF));

struct Ring {  // a rectangle with round corners
    f32 outset;
    f32 corner;
    f32 z;
    f32 slope;  // outwards, of the surface
};

}  // namespace

constexpr u32 CORNER_STEPS = 6;
constexpr u32 RING_VERTICES = 4 * (CORNER_STEPS + 1) + 1;  // the last one lies on the first

static void AddRing(const Coord2f & card, const Ring & ring, f32 across, std::vector<Vertex> * vertices) {
    constexpr f32 REPEAT = 0.2f;  // of the picture, along the rim
    const f32 x = card.x / 2 + ring.outset - ring.corner, y = card.y / 2 + ring.outset - ring.corner;
    const f32 side[] = {1, 1, -1, -1, 1}, up[] = {1, -1, -1, 1, 1};
    const usize first = vertices->size();
    for (u32 i = 0; i < RING_VERTICES; ++i) {
        const u32 corner = i / (CORNER_STEPS + 1) % 4,
                  step = i == RING_VERTICES - 1 ? 0 : i % (CORNER_STEPS + 1);
        const f32 angle = PI / 2 * (static_cast<f32>(corner) + static_cast<f32>(step) / CORNER_STEPS);
        const f32 outX = std::sin(angle), outY = std::cos(angle);
        vertices->push_back({side[corner] * x + ring.corner * outX, up[corner] * y + ring.corner * outY,
                             ring.z, 0, across, 0.5f + 0.5f * ring.slope * outX,
                             0.5f - 0.5f * ring.slope * outY});
    }
    // All rings go as the outermost does, or the picture would slant.
    f32 way = 0;
    for (usize i = first + 1; i < vertices->size(); ++i) {
        const Vertex &a = (*vertices)[i - 1], &b = (*vertices)[i];
        way += std::hypot(b.x - a.x, b.y - a.y);
        (*vertices)[i].u = first ? (*vertices)[i - first].u : way;
    }
    const f32 share = first ? 1 : std::round(way / REPEAT) / way;
    for (usize i = first; i < vertices->size(); ++i) (*vertices)[i].u *= share;
}

// rows: how much of the picture lies across.
static HGrGeoset Build(const Coord2f & card, const Ring * rings, u32 count, f32 rows) {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (u32 i = 0; i < count; ++i)
        AddRing(card, rings[i], rows * static_cast<f32>(i) / static_cast<f32>(count - 1), &vertices);
    for (u32 ring = 0; ring + 1 < count; ++ring) {
        for (u32 i = 0; i + 1 < RING_VERTICES; ++i) {
            const u32 a = ring * RING_VERTICES + i, b = a + RING_VERTICES;
            for (const u32 corner : {a, b, a + 1, a + 1, b, b + 1})
                indices.push_back(static_cast<u16>(corner));
        }
    }
    return GrGeosetCreate({static_cast<u32>(vertices.size()), Vertex::FVF, vertices.data(),
                           static_cast<u32>(indices.size()), indices.data()},
                          0);
}

// A moulding around the picture, whose corners it hides.
HGrGeoset UiCardBuildRim(const Coord2f & card) {
    static constexpr Ring RINGS[] = {{0.015f, 0.036f, 0, 1},
                                     {0.009f, 0.032f, -0.014f, 0.6f},
                                     {0, 0.027f, -0.017f, 0},
                                     {-0.009f, 0.023f, -0.014f, -0.6f},
                                     {-0.014f, 0.020f, -0.006f, -1}};
    return Build(card, RINGS, ArrayLength(RINGS), 1);
}

HGrGeoset UiCardBuildGlow(const Coord2f & card) {
    static constexpr Ring RINGS[] = {{0.012f, 0.03f, -0.021f, 0}, {-0.024f, 0.01f, -0.021f, 0}};
    return Build(card, RINGS, ArrayLength(RINGS), 0.5f);
}

// --- what they are made of --------------------------------------------------------------------------------

static HGrTexture Load(const SkinArt & art) {
    return GrTextureCreateFromFile(FilePath(art.file), GR_TEXTURE_NO_DETAIL_REDUCTION);
}

// A spot of light, which the bent rim shows where it faces the eye's side.
static HGrTexture CreateSpot() {
    constexpr u32 SIDE = 32, BRIGHTEST = 120;
    u32 pixels[SIDE][SIDE];
    for (u32 y = 0; y < SIDE; ++y) {
        for (u32 x = 0; x < SIDE; ++x) {
            const f32 dx = (static_cast<f32>(x) + 0.5f) * 2 / SIDE - 1,
                      dy = (static_cast<f32>(y) + 0.5f) * 2 / SIDE - 1;
            const f32 near = std::max(0.0f, 1 - std::hypot(dx, dy));
            const u32 grey = static_cast<u32>(BRIGHTEST * near * near);
            pixels[y][x] = 0xFF000000 | grey * 0x10101;
        }
    }
    u8 * levels[] = {reinterpret_cast<u8 *>(pixels), nullptr};
    return GrTextureCreate(levels, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1,
                           GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
}

HGrMaterial UiCardCreateRimMaterial() {
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_ADD};
    constexpr u32 FLAGS[] = {0, GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V};
    constexpr i32 COORDS[] = {0, 1};
    const HandleOwner<HGrTexture> rim = Load(SKIN_CARD_RIM), spot = CreateSpot();
    const HGrTexture textures[] = {rim, spot};
    return GrMaterialCreate(2, textures, OPS, FLAGS, COORDS, nullptr, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

// The upper half of the picture repeats to the sides.
HGrMaterial UiCardCreateGlowMaterial() {
    const HandleOwner<HGrTexture> sparks = Load(SKIN_ANIMATED_OUTLINE);
    return FrameMaterialCreate(sparks, GR_TEXOP_ADD, GR_TEXFLAG_TRANSFORM);
}
