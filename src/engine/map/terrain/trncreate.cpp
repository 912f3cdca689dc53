// Creation and destruction of terrains.
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/map/terrain/trnint.h"
#include <limits>

constexpr f32 EMPTY_HEIGHT = -100;  // z; above the water

// Takes over the data and returns a record that the caller must release with TrnDestroy.
static TerrainRecord * CreateRecord(u32 mapFlags, const Rect2f & rect, const MapFileNames & names,
                                    MapPurpose purpose, TrnData && data) {
    auto * terrain = new TerrainRecord;
    terrain->purpose = purpose;
    terrain->flags = mapFlags;
    terrain->rect = rect;
    terrain->data = std::move(data);

    const Coord2u chunks = terrain->data.Chunks();
    // Chunks are numbered row by row, and ranges are added in that order, so a chunk's number is
    // also its index in ranges.
    for (u32 chunk = 0; chunk < chunks.x * chunks.y; ++chunk) {
        constexpr f32 INF = std::numeric_limits<f32>::infinity();
        // Inverted infinite bounds, so that the first vertex replaces both.
        TrnHeightRange range = {INF, -INF};  // z points down: the highest point has the smallest z
        // Covers 33 x 33 vertices. Neighbours share their border: vertex column 32 is the last of
        // chunk column 0 and the first of column 1, and counts in both ranges.
        for (u32 vertex = 0; vertex < TRN_VERTICES_PER_SIDE * TRN_VERTICES_PER_SIDE; ++vertex) {
            const f32 z =
                terrain->data.heights.At(chunk % chunks.x * MAP_CHUNK_TILES + vertex % TRN_VERTICES_PER_SIDE,
                                         chunk / chunks.x * MAP_CHUNK_TILES + vertex / TRN_VERTICES_PER_SIDE);
            range = {std::min(range.highest, z), std::max(range.lowest, z)};
        }
        terrain->ranges.Add(range);
    }
    // Comes last because the view receives the record, whose data and ranges must be complete by
    // then. Otherwise the view stays null, which the interface functions accept.
    if (purpose == MAP_FOR_VIEW && PropIsInteractive())
        terrain->view = std::make_unique<TrnView>(*terrain, names);
    return terrain;
}

TerrainRecord * TrnCreateFromData(const Rect2f & mapRect, u32 mapFlags, MsReader data,
                                  const MapFileNames & names, MapProgress * progress, MapPurpose purpose) {
    TrnData terrainData;
    // With the shine flag, one more name than there are types is allowed. The count is checked
    // first, so too many names fail before any data is read.
    if (names.Count() > TRN_MAX_TYPES + (mapFlags & MAP_FLAG_SHINE ? 1 : 0) ||
        !TrnDataRead(mapRect, data, progress, &terrainData)) {
        LogMsg(LOG_ERROR, "Terrain: Failed to import data.");
        return nullptr;
    }
    return CreateRecord(mapFlags, mapRect, names, purpose, std::move(terrainData));
}

static u32 CalcTilesPerSide(f32 sideLength) {
    // Whole chunks; two if the map has no size yet.
    const u32 tiles = MathRoundToUnsigned(sideLength / MAP_TILE_SIZE);
    // Rounds up to whole chunks within the limits: 1 tile gives 32, 40 give 64, and 0 gives 64.
    return std::clamp(MathNextMultiplePow2(std::min(tiles, TRN_MAX_SIDE), MAP_CHUNK_TILES),
                      tiles ? MAP_CHUNK_TILES : 2 * MAP_CHUNK_TILES, TRN_MAX_SIDE);
}

TerrainRecord * TrnCreateEmpty(const Rect2f & mapRect, u32 mapFlags) {
    TrnData terrainData;
    const Coord2u dims = {CalcTilesPerSide(mapRect.x1 - mapRect.x0),
                          CalcTilesPerSide(mapRect.y1 - mapRect.y0)};
    terrainData.Create(dims);
    // The bounds are inclusive, since a side has one more vertex than tiles.
    for (u32 y = 0; y <= dims.y; ++y)
        for (u32 x = 0; x <= dims.x; ++x) terrainData.heights.At(x, y) = EMPTY_HEIGHT;
    // Light is computed from the heights, so they must be filled in before.
    TrnCalcVertexLight(terrainData.heights, terrainData.sunAngle, {0, 0, dims.x + 1, dims.y + 1},
                       &terrainData.light);
    // A single tile type. TrnTileKindAt uses the tile type as an index into kinds, so the list
    // must not be empty.
    terrainData.priorities.Add(0);
    terrainData.kinds.Add(0);
    for (u32 i = 0; i < terrainData.Chunks().x * terrainData.Chunks().y; ++i) terrainData.shadows.Add({});
    // The upper left corner stays in place, and the rounded size extends right and down: if 40
    // rows become 64, y0 moves down by 24 tiles.
    const Rect2f rect = {mapRect.x0, mapRect.y1 - MAP_TILE_SIZE * static_cast<f32>(dims.y),
                         mapRect.x0 + MAP_TILE_SIZE * static_cast<f32>(dims.x), mapRect.y1};
    return CreateRecord(mapFlags, rect, {}, MAP_FOR_VIEW, std::move(terrainData));
}

void TrnDestroy(TerrainRecord * terrain) {
    if (!VERIFY(terrain)) return;
    // Also destroys the view, which the record owns.
    delete terrain;
}

bool TrnBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output) {
    return TrnDataBloat(mapRect, data, progress, output);
}
