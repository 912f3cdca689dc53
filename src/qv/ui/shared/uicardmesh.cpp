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

// --- meshes -------------------------------------------------------------------------------------------

namespace {

struct Vertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(2);
    f32 x, y, z;
    f32 u, v;                    // u along the rim, v across it
    f32 highlightU, highlightV;  // by the direction that the surface faces
};
static_assert(sizeof(Vertex) == GrFvfGetStride(Vertex::FVF));

struct Ring {  // a closed line of vertices around the card, with rounded corners
    f32 outset;
    f32 cornerRadius;
    f32 z;
    f32 outwardSlope;  // of the surface: 1 faces away from the card, -1 towards it
};

}  // namespace

constexpr u32 CORNER_STEPS = 6;
constexpr u32 RING_VERTICES = 4 * (CORNER_STEPS + 1) + 1;  // the last vertex repeats the first one

static void AddRing(const Coord2f & cardSize, const Ring & ring, f32 v, std::vector<Vertex> * vertices) {
    constexpr f32 TEXTURE_LENGTH = 0.2f;  // along the rim
    // Centre of the corner's arc in the upper right corner
    const f32 cornerX = cardSize.x / 2 + ring.outset - ring.cornerRadius,
              cornerY = cardSize.y / 2 + ring.outset - ring.cornerRadius;
    const f32 signX[] = {1, 1, -1, -1, 1}, signY[] = {1, -1, -1, 1, 1};
    const usize firstVertex = vertices->size();
    for (u32 i = 0; i < RING_VERTICES; ++i) {
        const u32 corner = i / (CORNER_STEPS + 1) % 4,
                  step = i == RING_VERTICES - 1 ? 0 : i % (CORNER_STEPS + 1);
        const f32 angle = PI / 2 * (static_cast<f32>(corner) + static_cast<f32>(step) / CORNER_STEPS);
        const f32 outwardX = std::sin(angle), outwardY = std::cos(angle);
        // x, y, z, u, v, highlight's u and v
        vertices->push_back({signX[corner] * cornerX + ring.cornerRadius * outwardX,
                             signY[corner] * cornerY + ring.cornerRadius * outwardY, ring.z, 0, v,
                             0.5f + 0.5f * ring.outwardSlope * outwardX,
                             0.5f - 0.5f * ring.outwardSlope * outwardY});
    }
    // All rings use the u of the outermost one, otherwise the texture would be slanted.
    f32 perimeter = 0;
    for (usize i = firstVertex + 1; i < vertices->size(); ++i) {
        const Vertex &previous = (*vertices)[i - 1], &current = (*vertices)[i];
        perimeter += std::hypot(current.x - previous.x, current.y - previous.y);
        (*vertices)[i].u = firstVertex ? (*vertices)[i - firstVertex].u : perimeter;
    }
    // Fits a whole number of repetitions into the ring.
    const f32 uScale = firstVertex ? 1 : std::round(perimeter / TEXTURE_LENGTH) / perimeter;
    for (usize i = firstVertex; i < vertices->size(); ++i) (*vertices)[i].u *= uScale;
}

// Connects the rings. maxV: the texture's v at the innermost ring.
static HGrGeoset BuildFromRings(const Coord2f & cardSize, const Ring * rings, u32 count, f32 maxV) {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (u32 i = 0; i < count; ++i)
        AddRing(cardSize, rings[i], maxV * static_cast<f32>(i) / static_cast<f32>(count - 1), &vertices);
    for (u32 ring = 0; ring + 1 < count; ++ring) {
        for (u32 i = 0; i + 1 < RING_VERTICES; ++i) {
            const u32 current = ring * RING_VERTICES + i, next = current + RING_VERTICES;
            for (const u32 index : {current, next, current + 1, current + 1, next, next + 1})
                indices.push_back(static_cast<u16>(index));
        }
    }
    return GrGeosetCreate({static_cast<u32>(vertices.size()), Vertex::FVF, vertices.data(),
                           static_cast<u32>(indices.size()), indices.data()});
}

// A convex frame, which covers the corners of the card's image.
HGrGeoset UiCardBuildRim(const Coord2f & cardSize) {
    // outset, corner radius, z, outward slope
    static constexpr Ring RINGS[] = {{0.015f, 0.036f, 0, 1},
                                     {0.009f, 0.032f, -0.014f, 0.6f},
                                     {0, 0.027f, -0.017f, 0},
                                     {-0.009f, 0.023f, -0.014f, -0.6f},
                                     {-0.014f, 0.020f, -0.006f, -1}};
    return BuildFromRings(cardSize, RINGS, ArrayLength(RINGS), 1);
}

HGrGeoset UiCardBuildGlow(const Coord2f & cardSize) {
    static constexpr Ring RINGS[] = {{0.012f, 0.03f, -0.021f, 0}, {-0.024f, 0.01f, -0.021f, 0}};
    return BuildFromRings(cardSize, RINGS, ArrayLength(RINGS), 0.5f);
}

// --- materials ----------------------------------------------------------------------------------------

static HGrTexture LoadTexture(const SkinArt & art) {
    return GrTextureCreateFromFile(FilePath(art.file), GR_TEXTURE_NO_DETAIL_REDUCTION);
}

// A round highlight. The curved rim shows it where its surface faces a certain direction.
static HGrTexture CreateHighlightTexture() {
    constexpr u32 SIDE = 32, MAX_GREY = 120, LEVEL_COUNT = 1;
    u32 pixels[SIDE][SIDE];
    for (u32 y = 0; y < SIDE; ++y) {
        for (u32 x = 0; x < SIDE; ++x) {
            const f32 dx = (static_cast<f32>(x) + 0.5f) * 2 / SIDE - 1,
                      dy = (static_cast<f32>(y) + 0.5f) * 2 / SIDE - 1;
            const f32 intensity = std::max(0.0f, 1 - std::hypot(dx, dy));
            const u32 grey = static_cast<u32>(MAX_GREY * intensity * intensity);
            pixels[y][x] = 0xFF000000 | grey * 0x10101;
        }
    }
    u8 * levels[] = {reinterpret_cast<u8 *>(pixels), nullptr};
    return GrTextureCreate(levels, GR_FORMAT_ARGB8888, {SIDE, SIDE}, LEVEL_COUNT,
                           GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
}

HGrMaterial UiCardCreateRimMaterial() {
    constexpr u32 LAYER_COUNT = 2;
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_ADD};
    constexpr u32 FLAGS[] = {0, GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V};
    constexpr i32 UV_SETS[] = {0, 1};
    const HandleOwner<HGrTexture> rim = LoadTexture(SKIN_CARD_RIM), highlight = CreateHighlightTexture();
    const HGrTexture textures[] = {rim, highlight};
    return GrMaterialCreate(LAYER_COUNT, textures, OPS, FLAGS, UV_SETS, GR_SAME_TEX_TRANSFORM,
                            FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

// The upper half of the texture repeats horizontally.
HGrMaterial UiCardCreateGlowMaterial() {
    const HandleOwner<HGrTexture> sparks = LoadTexture(SKIN_ANIMATED_OUTLINE);
    return FrameMaterialCreate(sparks, GR_TEXOP_ADD, GR_TEXFLAG_TRANSFORM);
}
