// Queries on the terrain's grid: positions of vertices, heights, tile types.
#include "engine/map/terrain/trnint.h"

Coord2u TrnGetDims(const TerrainRecord * terrain) { return VERIFY(terrain) ? terrain->data.dims : Coord2u{}; }
GrRectu TrnGetVertexRect(const TerrainRecord * terrain) {
    if (!VERIFY(terrain)) return {};
    // The ends are exclusive: 64 x 64 tiles give {0, 0, 65, 65}.
    return {0, 0, terrain->data.dims.x + 1, terrain->data.dims.y + 1};
}

bool TrnWorldToVertex(const TerrainRecord * terrain, const Coord2f & point, Coord2u * vertex) {
    if (!VERIFY(terrain)) return false;
    constexpr f32 HALF_TILE = MAP_TILE_SIZE / 2;
    const f32 xDistance = point.x - terrain->rect.x0, yDistance = terrain->rect.y1 - point.y;
    const auto isNear = [](f32 distance, u32 tiles) {
        // Points up to half a tile outside still count and snap to the border vertex. With 64
        // tiles, a distance of 64.4 tiles gives vertex 64.
        return distance >= -HALF_TILE && distance < MAP_TILE_SIZE * static_cast<f32>(tiles) + HALF_TILE;
    };
    if (!isNear(xDistance, terrain->data.dims.x) || !isNear(yDistance, terrain->data.dims.y)) return false;
    *vertex = {std::min(MathRoundToUnsigned(xDistance / MAP_TILE_SIZE), terrain->data.dims.x),
               std::min(MathRoundToUnsigned(yDistance / MAP_TILE_SIZE), terrain->data.dims.y)};
    return true;
}

static f32 RoundToTile(f32 value) {
    // Rounds as a signed number, because world coordinates can be negative.
    return MAP_TILE_SIZE * static_cast<f32>(MathRoundToInt(value / MAP_TILE_SIZE));
}

bool TrnQueryVertexRect(const TerrainRecord * terrain, const Rect2f & rect, u32 alignment, GrRectu * vertices,
                        Coord2u * centre, Coord2u * size) {
    // The alignment must be a power of two for the bit masks below. centre and size may be null,
    // vertices may not.
    if (!VERIFY(terrain && vertices && MathIsPow2(alignment)) || !MathRectIsValid(rect)) return false;
    const Rect2f & bounds = terrain->rect;
    // Snap the centre to a vertex, so that a moving rectangle keeps its size.
    const f32 halfX = (rect.x1 - rect.x0) / 2, halfY = (rect.y1 - rect.y0) / 2;
    const f32 x = RoundToTile(rect.x0 + halfX), y = RoundToTile(rect.y0 + halfY);
    const f32 x0 = x - halfX, x1 = x + halfX, y0 = y - halfY, y1 = y + halfY;
    const auto toVertex = [](f32 distance) { return MathRoundToUnsigned(distance / MAP_TILE_SIZE); };
    if (size) {
        // Counts before clipping, so the size stays the same when the rectangle crosses the
        // terrain's edge. From 8 to 12 tiles there are 5 vertices.
        const auto countVertices = [](f32 low, f32 high) {
            return static_cast<u32>(MathRoundToInt(high / MAP_TILE_SIZE) -
                                    MathRoundToInt(low / MAP_TILE_SIZE) + 1);
        };
        *size = {countVertices(x0, x1), countVertices(y0, y1)};
    }
    if (centre) *centre = {toVertex(x - bounds.x0), toVertex(bounds.y1 - y)};

    *vertices = {toVertex(std::max(x0, bounds.x0) - bounds.x0), toVertex(bounds.y1 - std::min(y1, bounds.y1)),
                 toVertex(std::min(x1, bounds.x1) - bounds.x0) + 1,
                 toVertex(bounds.y1 - std::max(y0, bounds.y0)) + 1};
    // Widens the rectangle to multiples of the alignment: with 4, vertices 5 to 10 become 4 to 12.
    // The end is limited to dims, so an aligned result excludes the last row and column of
    // vertices, which an unaligned one can include.
    if (alignment > 1) {
        const Coord2u & dims = terrain->data.dims;
        vertices->x0 &= ~(alignment - 1);
        vertices->y0 &= ~(alignment - 1);
        vertices->x1 = std::min(MathNextMultiplePow2(vertices->x1, alignment), dims.x);
        vertices->y1 = std::min(MathNextMultiplePow2(vertices->y1, alignment), dims.y);
    }
    // Tests the snapped rectangle, not the one passed in. The outputs have been written even if
    // this returns false.
    return x0 <= bounds.x1 && x1 >= bounds.x0 && y0 <= bounds.y1 && y1 >= bounds.y0 &&
           vertices->x0 < vertices->x1 && vertices->y0 < vertices->y1;
}

// Clamps invalid rectangles, so that iterators never leave the grid.
static GrRectu ClipVertices(const TerrainRecord & terrain, const GrRectu & vertexRect) {
    const GrRectu terrainRect = TrnGetVertexRect(&terrain);
    // The result is not used: VERIFY only checks, and the clamping below handles bad input.
    VERIFY(vertexRect.x0 <= vertexRect.x1 && vertexRect.y0 <= vertexRect.y1 &&
           vertexRect.x1 <= terrainRect.x1 && vertexRect.y1 <= terrainRect.y1);
    // The ends are limited first and the starts then to the ends, so a reversed range such as 40
    // to 30 becomes the empty range 30 to 30.
    const u32 x1 = std::min(vertexRect.x1, terrainRect.x1), y1 = std::min(vertexRect.y1, terrainRect.y1);
    return {std::min(vertexRect.x0, x1), std::min(vertexRect.y0, y1), x1, y1};
}
TTileGridIter<const f32> TrnHeights(const TerrainRecord * terrain, const GrRectu & vertices) {
    // Dereferences the terrain, so unlike in most queries here it must not be null.
    return terrain->data.heights.Iterate(ClipVertices(*terrain, vertices));
}
TTileGridIter<const u8> TrnTileIds(const TerrainRecord * terrain, const GrRectu & vertices) {
    return terrain->data.tileTypes.Iterate(ClipVertices(*terrain, vertices));
}

void TrnCopyHeights(const TerrainRecord * terrain, TArray<f32> * heights) {
    heights->Clear();
    if (!VERIFY(terrain)) return;
    const Coord2u dims = terrain->data.dims;
    // One height per tile, at its upper left vertex; the last row and column of vertices are left
    // out.
    heights->SetCount(dims.x * dims.y);
    f32 * target = heights->Data();
    for (u32 y = 0; y < dims.y; ++y) {
        // Copies one chunk's part of a row at a time, so only the heights within a chunk's row
        // need to be adjacent in memory. This relies on dims.x being a multiple of the chunk size.
        for (u32 x = 0; x < dims.x; x += MAP_CHUNK_TILES, target += MAP_CHUNK_TILES)
            MemCopy(target, &terrain->data.heights.At(x, y), MAP_CHUNK_TILES * sizeof(f32));
    }
}

u32 TrnTileKindAt(const TerrainRecord * terrain, Coord2u vertex) {
    // Vertices include the far border, hence <= instead of <.
    if (!VERIFY(terrain && vertex.x <= terrain->data.dims.x && vertex.y <= terrain->data.dims.y)) return 0;
    return terrain->data.kinds[terrain->data.tileTypes.At(vertex.x, vertex.y)];
}
const u32 * TrnGetTileKinds(const TerrainRecord * terrain, u32 * count) {
    *count = terrain ? terrain->data.kinds.Count() : 0;
    // For a null terrain the result is null and the count above is 0.
    return VERIFY(terrain) ? terrain->data.kinds.Data() : nullptr;
}
