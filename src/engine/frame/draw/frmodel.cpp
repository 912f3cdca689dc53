/*
 * Builds flat textured meshes for frames. Each builder turns a rectangle into vertices with
 * texture coordinates, gets a material, and passes both to CreateModel, which wraps them in a
 * geoset and a model. Single images and plain colours go through FrameModelCreateQuad, while
 * sliced art and outlines lay out their own vertices. Two caches keep state between calls, art
 * textures by filename and white materials by alpha, and they hold their handles until
 * FrameArtFlush. A material made for one model is closed by the builder that made it, a cached one
 * is not.
 */
#include "engine/frame/draw/frmodel.h"
#include "base/rtl/hash.h"
#include "base/rtl/str.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include <cmath>
#include <utility>

// --- art ----------------------------------------------------------------------------------------------

namespace {

// Cache entry that owns its copy of the filename and its texture handle. The copy is also the key
// of the hash, so it must live as long as the entry is in there.
struct ArtTexture {
    explicit ArtTexture(const char16_t * name)
        : filename(StrDup(name)),
          texture(GrTextureCreateFromFile(name, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS)) {}
    ~ArtTexture() {
        HandleCloseSafe(texture);
        MemFree(filename);
    }
    // A copy would free the same filename and close the same texture a second time.
    ArtTexture(const ArtTexture &) = delete;
    ArtTexture & operator=(const ArtTexture &) = delete;

    char16_t * filename;
    HGrTexture texture;
    THashLink link;
};
using ArtTextures = THash<ArtTexture, &ArtTexture::link, &ArtTexture::filename>;

}  // namespace

static ArtTextures & GetArtTextures() {
    static ArtTextures s_textures;
    return s_textures;
}

// The returned handle still belongs to the cache, so callers must not close it. The entry is added
// whatever the load returned, so a file that failed is not tried again before the next
// FrameArtFlush.
static HGrTexture GetOrLoadArtTexture(const char16_t * filename) {
    ArtTexture * entry = GetArtTextures().Find(filename);
    if (!entry) {
        entry = new ArtTexture(filename);
        GetArtTextures().Add(entry);
    }
    return entry->texture;
}

// The caller owns the returned material and must close it. The texture stays with the cache.
HGrMaterial FrameArtMaterial(const FrameArt & art) {
    constexpr u32 SORT_MODULATED = 12;  // after materials that cover or add
    const HGrTexture texture = GetOrLoadArtTexture(art.filename);
    // Art with GR_TEXFLAG_DXTL keeps just its own flags, all other art also gets the fading flags.
    const u32 texFlags = art.texFlags | (art.texFlags & GR_TEXFLAG_DXTL ? 0 : FRAME_TEXFLAGS_FADES);
    return FrameMaterialCreate(texture, art.texOp, texFlags,
                               art.texOp < GR_TEXOP_MODULATE ? GR_SORT_DEFAULT : SORT_MODULATED);
}

// --- models -------------------------------------------------------------------------------------------

namespace {

struct Vertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);
    f32 x, y, z;
    f32 u, v;
};
// The vertices are handed over as raw memory that FVF describes, so a change to the fields needs a
// matching change to FVF.
static_assert(sizeof(Vertex) == GrFvfGetStride(Vertex::FVF));

}  // namespace

// Triangles of a grid with SIDE x SIDE vertices, which are stored row by row from the bottom.
template <u32 SIDE>
struct GridIndices {
    // Two triangles per cell: 6 indices for SIDE 2, and 3 * 3 * 6 = 54 for SIDE 4. Vertex numbers
    // must fit into u16, which limits SIDE to 256.
    static constexpr u32 COUNT = (SIDE - 1) * (SIDE - 1) * 6;
    u16 indices[COUNT];
    constexpr GridIndices() : indices{} {
        u32 count = 0;
        for (u32 y = 0; y + 1 < SIDE; ++y) {
            for (u32 x = 0; x + 1 < SIDE; ++x) {
                const u32 corner = y * SIDE + x, right = corner + 1, above = corner + SIDE,
                          opposite = above + 1;
                // Both triangles share the edge from `above` to `right` and turn the same way.
                // With SIDE 4, the first cell gives 0, 4, 1 and 1, 4, 5.
                for (const u32 vertex : {corner, above, right, right, above, opposite})
                    indices[count++] = static_cast<u16>(vertex);
            }
        }
    }
};

// Does not take over `material`: the caller closes it afterwards or leaves it in its cache.
static HGrModel CreateModel(u32 vertexCount, const Vertex * vertices, u32 indexCount, const u16 * indices,
                            HGrMaterial material) {
    constexpr u32 TAG = HandleKey("frme"), RENDER_GROUP = 6;
    const HGrGeoset geoset = GrGeosetCreate({vertexCount, Vertex::FVF, vertices, indexCount, indices});
    if (!geoset) return nullptr;
    const HGrModel model = GrModelCreate(geoset, material);
    // Closed before `model` is tested, so that the handle does not leak if the model could not be
    // created.
    HandleClose(geoset);
    if (!model) return nullptr;
    GrModelSetTag(model, TAG);
    GrModelSetRenderGroup(model, RENDER_GROUP);
    GrModelResetTransform(model);
    return model;
}

// The bottom vertices get the larger v, because v runs down the image while y runs up. With a
// uvRect at (0.25, 0) of size 0.5 x 1, the lower left corner gets (0.25, 1) and the upper right
// one (0.75, 0).
HGrModel FrameModelCreateQuad(const Rect2f & rect, const FrameUvRect & uvRect, HGrMaterial material) {
    static constexpr GridIndices<2> s_grid;
    const Coord2f uvStart = uvRect.position;
    const Coord2f uvEnd = {uvStart.x + uvRect.size.x, uvStart.y + uvRect.size.y};
    // x, y, z, u, v
    const Vertex vertices[] = {{rect.x0, rect.y0, 0, uvStart.x, uvEnd.y},
                               {rect.x1, rect.y0, 0, uvEnd.x, uvEnd.y},
                               {rect.x0, rect.y1, 0, uvStart.x, uvStart.y},
                               {rect.x1, rect.y1, 0, uvEnd.x, uvStart.y}};
    return CreateModel(ArrayLength(vertices), vertices, s_grid.COUNT, s_grid.indices, material);
}

// From the centre of the first pixel to the centre of the last, so that filtering never reads neighbouring art.
HGrModel FrameModelCreateArt(const Rect2f & rect, const FrameArt & art, const FrameArtRegion & region) {
    const HGrMaterial material = FrameArtMaterial(art);
    if (!material) return nullptr;
    const f32 width = static_cast<f32>(art.dims.x), height = static_cast<f32>(art.dims.y);
    // The size is one pixel less than the region, since half a pixel is left out at each end. A
    // region at x = 32 that is 16 wide, in art 64 wide, runs from 32.5 / 64 to 47.5 / 64.
    const FrameUvRect uvRect = {
        {(static_cast<f32>(region.position.x) + 0.5f) / width,
         (static_cast<f32>(region.position.y) + 0.5f) / height},
        {(static_cast<f32>(region.size.x) - 1) / width, (static_cast<f32>(region.size.y) - 1) / height}};
    const HGrModel model = FrameModelCreateQuad(rect, uvRect, material);
    HandleClose(material);
    return model;
}

// --- nine-slice scaling -------------------------------------------------------------------------------

namespace {

constexpr u32 GRID_LINES = 4;

struct SliceAxis {  // the grid lines between the slices, on the screen and in the texture
    f32 positions[GRID_LINES];
    f32 texCoords[GRID_LINES];
};

}  // namespace

// If there is not enough space for both borders, they share it, and each is cut off instead of scaled.
static SliceAxis MakeSliceAxis(f32 start, f32 end, f32 startBorder, f32 endBorder, f32 texturePixels) {
    const f32 halfPixel = 0.5f / texturePixels, innerFraction = 1 - 2 * halfPixel;
    // A flipped axis runs towards smaller coordinates, so the borders are measured against it.
    // From 100 to 0 with borders of 16, the lines are at 100, 84, 16 and 0.
    const f32 direction = start > end ? -1.0f : 1.0f;
    const f32 innerStart = start + direction * startBorder, innerEnd = end - direction * endBorder;
    // Both borders fit. From 0 to 100 with borders of 16 and a texture of 64 pixels, the lines are
    // at 0, 16, 84 and 100, and the inner texture coordinates are about 0.254 and 0.746.
    if ((innerEnd - innerStart) * direction >= 0)
        return {{start, innerStart, innerEnd, end},
                {halfPixel, halfPixel + innerFraction * startBorder / texturePixels,
                 halfPixel + innerFraction * (1 - endBorder / texturePixels), 1 - halfPixel}};
    // The middle slice shrinks to nothing. From 0 to 24 with borders of 16 and 32, the split is at
    // 24 * 16 / 48 = 8, and the inner texture coordinates for 64 pixels are 0.125 and 0.75. The
    // divisor cannot be 0, because this point is reached only if the borders add up to more than
    // the length.
    const f32 splitPosition = start + (end - start) * startBorder / (startBorder + endBorder);
    return {{start, splitPosition, splitPosition, end},
            {halfPixel, std::abs(splitPosition - start) / texturePixels,
             1 - std::abs(end - splitPosition) / texturePixels, 1 - halfPixel}};
}

HGrModel FrameModelCreateArtSliced(const Rect2f & rect, const FrameArt & art, const FrameInsets & borders) {
    static constexpr GridIndices<GRID_LINES> s_grid;
    const HGrMaterial material = FrameArtMaterial(art);
    if (!material) return nullptr;
    const SliceAxis x =
        MakeSliceAxis(rect.x0, rect.x1, borders.left, borders.right, static_cast<f32>(art.dims.x));
    // The axis starts at y0, the bottom, so the bottom border comes first. Its texture coordinates
    // also count from the bottom, and the loop below turns them round with 1 - v.
    const SliceAxis y =
        MakeSliceAxis(rect.y0, rect.y1, borders.bottom, borders.top, static_cast<f32>(art.dims.y));
    Vertex vertices[GRID_LINES * GRID_LINES];
    for (u32 i = 0; i < ArrayLength(vertices); ++i) {
        const u32 column = i % GRID_LINES, row = i / GRID_LINES;
        vertices[i] = {.x = x.positions[column],
                       .y = y.positions[row],
                       .z = 0,
                       .u = x.texCoords[column],
                       .v = 1 - y.texCoords[row]};
    }
    const HGrModel model =
        CreateModel(ArrayLength(vertices), vertices, s_grid.COUNT, s_grid.indices, material);
    HandleClose(material);
    return model;
}

// --- plain colours ------------------------------------------------------------------------------------

// White materials, one per alpha value. The model's colour tints them; its alpha is left for fading the frame.
static HGrMaterial s_whiteMaterials[256];

// The handle belongs to the cache and must not be closed by the caller. `alpha` is the index, so
// it must be below 256. If the creation fails, the slot stays null and the next call tries again.
static HGrMaterial GetOrCreateWhiteMaterial(u32 alpha) {
    constexpr u32 WHITE = 0xFFFFFF;
    if (s_whiteMaterials[alpha]) return s_whiteMaterials[alpha];
    const HGrTexture texture = GrTextureCreateSolid(alpha << 24 | WHITE);
    s_whiteMaterials[alpha] = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED);
    HandleClose(texture);
    return s_whiteMaterials[alpha];
}

HGrModel FrameModelCreateColor(const Rect2f & rect, u32 color) {
    constexpr u32 OPAQUE = 0xFF000000;
    const HGrModel model = FrameModelCreateQuad(rect, {}, GetOrCreateWhiteMaterial(color >> 24));
    // The alpha is already in the white texture, so the model starts opaque. 0x80FF0000 uses the
    // white material for 0x80 and the model colour 0xFFFF0000.
    if (model) GrModelSetColor(model, color | OPAQUE);
    return model;
}

void FrameModelStretch(HGrModel model, const Rect2f & rect) {
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    // Maps the corner (0, 0) of the model to (x0, y0) and (1, 1) to (x1, y1). The offset must not
    // be scaled, so the order of these two calls matters.
    GrTransformTranslate(GR_TRANSFORM_MODEL, {rect.x0, rect.y0, 0});
    GrTransformScale(GR_TRANSFORM_MODEL, {rect.x1 - rect.x0, rect.y1 - rect.y0, 1});
    GrModelSetTransform(model);
}

void FrameArtFlush() {
    while (ArtTexture * entry = GetArtTextures().Head()) {
        // The entry must leave the hash before it is deleted, because the link and the key are
        // part of it.
        GetArtTextures().Remove(entry);
        delete entry;
    }
    // The slots are set to null, so a later GetOrCreateWhiteMaterial builds a new material instead
    // of returning a closed handle.
    for (HGrMaterial & material : s_whiteMaterials) HandleCloseSafe(std::exchange(material, nullptr));
}

// --- outline ------------------------------------------------------------------------------------------

static constexpr u32 DASH_BITS = 32;

// Makes a new material for each call, which the caller must close.
static HGrMaterial CreateDashMaterial(u32 color, u32 dashes) {
    constexpr u32 ROWS = 4;  // minimum height of a texture
    u32 pixels[ROWS][DASH_BITS];
    for (auto & row : pixels) {
        // Bit 0 is the leftmost pixel, and a cleared bit is fully transparent. 0x0F0F0F0F gives
        // four pixels of colour, then four of gap. All rows are the same, so any v shows the
        // pattern.
        for (u32 i = 0; i < DASH_BITS; ++i) row[i] = dashes >> i & 1 ? color : 0;
    }
    u8 * mipLevels[] = {reinterpret_cast<u8 *>(pixels), nullptr};
    const HGrTexture texture = GrTextureCreate(mipLevels, GR_FORMAT_ARGB8888, {DASH_BITS, ROWS}, 1,
                                               GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    const HGrMaterial material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES | GR_TEXFLAG_CLAMP_V);
    HandleClose(texture);
    return material;
}

HGrModel FrameModelCreateOutline(const Rect2f & rect, f32 thickness, u32 color, u32 dashes) {
    const HGrMaterial material = CreateDashMaterial(color, dashes);
    if (!material) return nullptr;
    const f32 width = rect.x1 - rect.x0, height = rect.y1 - rect.y0;
    // Bottom, top, left, right. The code below relies on the two horizontal edges coming first.
    const Rect2f edges[] = {{rect.x0, rect.y0, rect.x1, rect.y0 + thickness},
                            {rect.x0, rect.y1 - thickness, rect.x1, rect.y1},
                            {rect.x0, rect.y0, rect.x0 + thickness, rect.y1},
                            {rect.x1 - thickness, rect.y0, rect.x1, rect.y1}};
    constexpr u32 QUAD_VERTICES = 4, QUAD_INDICES = 6;
    Vertex vertices[QUAD_VERTICES * ArrayLength(edges)];
    u16 indices[QUAD_INDICES * ArrayLength(edges)];
    for (u32 i = 0; i < ArrayLength(edges); ++i) {
        const Rect2f & edge = edges[i];
        const bool isHorizontal = i < 2;
        // One bit of the pattern covers one unit of length. An edge of 96 gets u = 3, so the 32
        // bits repeat three times, which is why just v is clamped in the material.
        const f32 u = (isHorizontal ? width : height) / DASH_BITS;
        const u32 first = QUAD_VERTICES * i;
        // x, y, z, u, v
        vertices[first] = {edge.x0, edge.y0, 0, 0, 0};
        // The pattern runs to the right on horizontal edges and upwards on vertical ones, so these
        // two corners swap their u.
        vertices[first + 1] = {edge.x1, edge.y0, 0, isHorizontal ? u : 0, 0};
        vertices[first + 2] = {edge.x0, edge.y1, 0, isHorizontal ? 0 : u, 0};
        vertices[first + 3] = {edge.x1, edge.y1, 0, u, 0};
        for (u32 k = 0; k < QUAD_INDICES; ++k)
            indices[QUAD_INDICES * i + k] = static_cast<u16>(first + GridIndices<2>().indices[k]);
    }
    const HGrModel model =
        CreateModel(ArrayLength(vertices), vertices, ArrayLength(indices), indices, material);
    HandleClose(material);
    return model;
}
