/*
 * Shows the bits of the last visibility update in two ways: as flat quads in the world around the
 * eye, and as an image with one pixel per cell, centred on the eye's cell. Both are built again on
 * each call from the eye's cell, the window's first chunk and the finest level of the normal view,
 * so a map must be loaded and updated first. Each builder keeps its model in a static handle and
 * closes the previous one when it makes a replacement. The caller's list receives that same
 * handle, which is still closed here.
 */
#include "engine/map/mapvisdebug.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/mapvisdata.h"
#include "engine/map/terrain/terrain.h"

constexpr i32 CELLS = MAP_VIS_CELLS;
constexpr f32 CELL_SIZE = MAP_TILE_SIZE * MAP_VIS_CELL_TILES;

static HGrModel s_boxModel = nullptr;
static HGrModel s_imageModel = nullptr;

// Leaves both handles null, so that the next build doesn't close the same model a second time.
void MapVisFreeDebug() {
    HandleCloseSafe(std::exchange(s_boxModel, nullptr));
    HandleCloseSafe(std::exchange(s_imageModel, nullptr));
}

// Reads the bits after clipping to the frustum, so cells behind the camera count as hidden. There
// is no range check: x and y must be from 0 to CELLS - 1. For example, x = 37 is bit 5 of the
// row's word 1.
static bool IsVisible(i32 x, i32 y) {
    const u32 * bits = MapVisGetBits(MAP_VIEW_NORMAL, 0);
    return bits[static_cast<u32>(y) * MapVisWordsPerRow(0) + static_cast<u32>(x) / 32] >> (x % 32) & 1;
}

// --- Boxes ------------------------------------------------------------------------------------------

static void AddCellQuad(f32 x, f32 y, f32 z, TArray<Coord3f> * vertices, TArray<u16> * indices) {
    // Leaves 12 units between the quads of adjacent cells, so that they can be told apart. x and y
    // are the cell's corner with the smallest x and the largest y, which is why the y offsets are
    // negative.
    constexpr f32 GAP = 6;
    const u32 first = vertices->Count();
    for (const Coord2f & corner : {Coord2f{GAP, -GAP},
                                   {CELL_SIZE - GAP, -GAP},
                                   {CELL_SIZE - GAP, GAP - CELL_SIZE},
                                   {GAP, GAP - CELL_SIZE}})
        vertices->Add({x + corner.x, y + corner.y, z});
    for (const u32 corner : {0u, 1u, 2u, 0u, 2u, 3u}) indices->Add(static_cast<u16>(first + corner));
}

void MapVisAddDebugBoxes(TArray<HGrModel> * models) {
    // At most 33 x 33 cells are drawn, with two quads of four vertices each. That is 8712
    // vertices, which fits the 16-bit indices even if all cells are of one kind.
    constexpr i32 RADIUS = 16;
    constexpr f32 MAX_DEPTH = 90000;  // cells outside the map are lower
    enum : u32 {
        KIND_VISIBLE,
        KIND_HIDDEN,
        KIND_EYE,
        KINDS
    };
    constexpr u32 COLORS[KINDS] = {0xFF00FF00, 0xFFFF0000, 0xFF0000FF};
    const Coord2i eye = MapVisGetEyeCell(), first = MapVisGetFirstChunk();
    const Rect2f & rect = MapGetRecord()->params.rect;
    // Each kind has its own lists because a geoset gets a single solid colour. Indices count from
    // the start of their own list.
    TArray<Coord3f> vertices[KINDS];
    TArray<u16> indices[KINDS];
    for (i32 y = std::max(0, eye.y - RADIUS); y <= std::min(CELLS - 1, eye.y + RADIUS); ++y) {
        for (i32 x = std::max(0, eye.x - RADIUS); x <= std::min(CELLS - 1, eye.x + RADIUS); ++x) {
            const MapVisCell & cell = MapVisGetCell(x, y);
            // Skips cells outside the map, which have the lowest finite z, and the border of the
            // window, which is at minus infinity.
            if (!(cell.bottom > -MAX_DEPTH)) continue;
            const u32 kind = Coord2i{x, y} == eye ? KIND_EYE : IsVisible(x, y) ? KIND_VISIBLE : KIND_HIDDEN;
            // The first chunk is negative if the eye is near the edge of the map. With the eye in
            // chunk 3, the window starts at chunk -9, to the left of the map.
            const f32 left =
                rect.x0 + MAP_CHUNK_SIZE * static_cast<f32>(first.x) + CELL_SIZE * static_cast<f32>(x);
            // Rows count from the edge with the largest y, so y falls as the row increases.
            const f32 top =
                rect.y1 - MAP_CHUNK_SIZE * static_cast<f32>(first.y) - CELL_SIZE * static_cast<f32>(y);
            // The upper quad includes the assumed height of objects, so it floats above the
            // terrain.
            for (const f32 z : {cell.top, cell.bottom})
                AddCellQuad(left, top, z, &vertices[kind], &indices[kind]);
        }
    }
    TArray<HGrGeoset> geosets;
    TArray<HGrMaterial> materials;
    for (u32 kind = 0; kind < KINDS; ++kind) {
        // Skipping a kind in both arrays keeps each geoset at the same index as its material.
        if (indices[kind].IsEmpty()) continue;
        geosets.Add(GrGeosetCreate({vertices[kind].Count(), GR_FVF_POSITION, vertices[kind].Data(),
                                    indices[kind].Count(), indices[kind].Data()}));
        materials.Add(GrMaterialCreateSolid(COLORS[kind], GR_MATERIAL_DISABLE_CULLING));
    }
    // This comes before the early return, so that no model of an earlier eye position is kept when
    // there is nothing to draw.
    HandleCloseSafe(std::exchange(s_boxModel, nullptr));
    if (geosets.IsEmpty()) return;
    s_boxModel = GrModelCreate(geosets.Count(), geosets.Data(), materials.Data());
    GrModelResetTransform(s_boxModel);
    for (const HGrGeoset geoset : geosets) HandleClose(geoset);
    for (const HGrMaterial material : materials) HandleClose(material);
    models->Add(s_boxModel);
}

// --- Image ------------------------------------------------------------------------------------------

// Reduces a 5:6:5 colour to about a third of its brightness.
static u16 Darken(u16 color) { return static_cast<u16>((color >> 2 & 0x39E7) + (color >> 4 & 0x0861)); }

static void DrawImage(const Coord2u & dims, u16 * pixels) {
    constexpr u16 OUTSIDE = 0x5555, WATER = 0x3391;
    const TerrainRecord * terrain = MapGetRecord()->terrain;
    const Coord2u tiles = TrnGetDims(terrain);
    const Coord2i eye = MapVisGetEyeCell(), first = MapVisGetFirstChunk();
    u32 colorCount = 0;
    const u16 * colors = TrnTexGetTileColors(terrain, &colorCount);
    // z points down, so land is above the water where its z is less than this.
    const f32 waterZ = MapGetWaterHeight();
    const GrRectu vertexRect = TrnGetVertexRect(terrain);
    TTileGridIter<const u8> types = TrnTileIds(terrain, vertexRect);
    auto heights = TrnHeights(terrain, vertexRect);
    for (i32 row = 0; row < static_cast<i32>(dims.y); ++row) {
        for (i32 column = 0; column < static_cast<i32>(dims.x); ++column, ++pixels) {
            constexpr i32 CHUNK_TILES = MAP_CHUNK_TILES, CELL_TILES = MAP_VIS_CELL_TILES;
            const Coord2i cell = {eye.x - static_cast<i32>(dims.x) / 2 + column,
                                  eye.y - static_cast<i32>(dims.y) / 2 + row};
            const Coord2i tile = {first.x * CHUNK_TILES + cell.x * CELL_TILES,
                                  first.y * CHUNK_TILES + cell.y * CELL_TILES};
            *pixels = OUTSIDE;
            // The pixel keeps the colour for outside, and the loop header still moves on to the
            // next one. This test also keeps the seeks below within the terrain.
            if (tile.x < 0 || tile.y < 0 || tile.x >= static_cast<i32>(tiles.x) ||
                tile.y >= static_cast<i32>(tiles.y))
                continue;
            // The tile at the cell's first corner stands for the complete cell.
            types.Seek(static_cast<u32>(tile.x), static_cast<u32>(tile.y));
            heights.Seek(static_cast<u32>(tile.x), static_cast<u32>(tile.y));
            *pixels = *heights < waterZ && *types < colorCount ? colors[*types] : WATER;
            // Must be tested before IsVisible, which would read outside the bits. Cells beyond the
            // window are drawn dark, like hidden ones.
            const bool isInWindow = cell.x >= 0 && cell.y >= 0 && cell.x < CELLS && cell.y < CELLS;
            if (!isInWindow || !IsVisible(cell.x, cell.y)) *pixels = Darken(*pixels);
        }
    }
}

void MapVisAddDebugImage(TArray<HGrModel> * models) {
    constexpr f32 DEPTH = 0.5f;
    constexpr Coord2u DIMS = {256, 256};
    // A quarter of the screen's width and 40% of its height, which is square at an aspect ratio of
    // 16:10.
    constexpr Rect2f SCREEN_RECT = {0.45f, 0.1f, 0.95f, 0.9f};  // in screen coordinates from -1 to 1
    const ImgBits image = GrImageAlloc(GR_FORMAT_RGB565, DIMS, 1);
    DrawImage(DIMS, reinterpret_cast<u16 *>(image[0]));
    // The texture takes over the pixels, so they aren't freed here.
    const HGrTexture texture =
        GrTextureCreate(image, GR_FORMAT_RGB565, DIMS, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
    const HGrMaterial material = GrMaterialCreate(texture, GR_TEXOP_LOAD, 0,
                                                  GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_TEST |
                                                      GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_NO_FOG);
    HandleCloseSafe(s_imageModel);
    s_imageModel = GrBuildQuad(SCREEN_RECT, DEPTH, GR_BUILD_UV_COVER, material);
    GrModelResetTransform(s_imageModel);
    HandleClose(material);
    HandleClose(texture);

    // The transforms are captured while the camera maps -1 to 1 to the screen, which places the
    // quad in screen coordinates. The pops then restore the caller's transforms, in reverse order.
    GrTransformPush(GR_TRANSFORM_CAMERA);
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {-1, -1, 1, 1}, 1);
    GrModelCaptureTransform(s_imageModel);
    GrTransformPop(GR_TRANSFORM_VIEW);
    GrTransformPop(GR_TRANSFORM_CAMERA);
    models->Add(s_imageModel);
}
