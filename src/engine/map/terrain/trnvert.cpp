// Vertices of chunks, and the debug model of their edges.
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/terrain/trnint.h"
#include "engine/map/terrain/trnview.h"

struct FarVertex {
    Coord3f position;
    Coord3f normal;
    Coord2f coords;  // in the chunk's colour and light textures
};
// Neighbouring tiles cannot share these, because layers holds atlas coordinates that belong to one
// tile, while light spans the whole chunk.
struct NearVertex {
    Coord3f position;
    Coord3f normal;
    Coord2f light;
    Coord2f layers[TRN_BLOCK_LAYERS];
};
constexpr GrFvf FAR_FVF = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);
constexpr GrFvf NEAR_FVF = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1 + TRN_BLOCK_LAYERS);
// Vertex arrays go to GrGeosetCreate as raw memory, so each struct must match its format in size
// and field order; FarVertex has 3 + 3 + 2 floats, 32 bytes.
static_assert(sizeof(FarVertex) == GrFvfGetStride(FAR_FVF) && sizeof(NearVertex) == GrFvfGetStride(NEAR_FVF));

// The centres of the first and last texels are on the edges of the chunk.
constexpr f32 HALF_TEXEL = 1 / 2048.0f;
// Corner 0 gives 1/2048 and corner MAP_CHUNK_TILES gives 2047/2048, the outer texel centres of a
// texture 1024 texels wide.
static f32 ToTexCoord(u32 corner) {
    return HALF_TEXEL + (1 - 2 * HALF_TEXEL) * static_cast<f32>(corner) / MAP_CHUNK_TILES;
}

// Takes the slope from the heights on both sides of the corner. Indices are clamped at the map's
// edges, which also keeps x - 1 from wrapping at 0. Since z points down, the negative z makes the
// normal point up: right - left equal to 2 * MAP_TILE_SIZE gives the direction (1, 0, -1).
static Coord3f GetCornerNormal(const TrnGrid<f32> & heights, u32 x, u32 y) {
    const Coord2u lastCorner = heights.Tiles();
    const f32 right = heights.At(std::min(x + 1, lastCorner.x), y), left = heights.At(x ? x - 1 : x, y);
    const f32 upper = heights.At(x, y ? y - 1 : y), lower = heights.At(x, std::min(y + 1, lastCorner.y));
    return MathNormalizeCopy({right - left, upper - lower, -2 * MAP_TILE_SIZE});
}

// x and y count corners over the whole map. Position and normal depend only on them and the
// terrain, so two chunks get equal values along a common edge.
template <class V>
static void InitVertex(const TerrainRecord & terrain, u32 x, u32 y, V * vertex) {
    const Coord2f position = terrain.CornerPosition(x, y);
    vertex->position = {position.x, position.y, terrain.data.heights.At(x, y)};
    vertex->normal = GetCornerNormal(terrain.data.heights, x, y);
}

HGrGeoset TrnCreateFarGeoset(const TerrainRecord & terrain, Coord2u chunk, const TrnMesh & mesh) {
    TArray<u16> indices;
    // The mesh numbers its vertices in the order of g_trnVertexOrder, so its indices refer to the
    // first vertexCount entries of that table.
    const u32 vertexCount = TrnMeshGetIndices(mesh, &indices);
    auto * vertices = static_cast<FarVertex *>(MemAlloc(vertexCount * sizeof(FarVertex)));
    for (u32 i = 0; i < vertexCount; ++i) {
        const u32 x = g_trnVertexOrder.coords[i][0], y = g_trnVertexOrder.coords[i][1];
        InitVertex(terrain, chunk.x * MAP_CHUNK_TILES + x, chunk.y * MAP_CHUNK_TILES + y, &vertices[i]);
        vertices[i].coords = {ToTexCoord(x), ToTexCoord(y)};
    }
    return GrGeosetCreate({vertexCount, FAR_FVF, vertices, indices.Count(), indices.Data()},
                          GR_GEOSET_OWN_VERTICES);
}

void TrnCreateNearGeosets(const TerrainRecord & terrain, const TrnAtlas & atlas, Coord2u chunk,
                          TrnGeosets * geosets) {
    constexpr u32 TILES = MAP_CHUNK_TILES * MAP_CHUNK_TILES;
    // Built at the first call and shared by all chunks: tile 1 gets 4, 5, 6, 6, 5, 7. A part with
    // count tiles uses the first 6 * count indices. The largest index, 4 * TILES - 1, must fit in
    // a u16.
    static const auto * s_indices = [] {
        static u16 indices[TILES][6];
        for (u32 i = 0; i < TILES; ++i) {
            constexpr u16 QUAD[] = {0, 1, 2, 2, 1, 3};
            for (u32 n = 0; n < 6; ++n) indices[i][n] = static_cast<u16>(4 * i + QUAD[n]);
        }
        return indices[0];
    }();

    TrnChunkBlend blend;
    TrnCalcChunkBlend(terrain.data, chunk, &blend);
    const auto getPart = [](const TrnTileBlend & tile) {
        return tile.layerCount > 1 ? TRN_PART_BLENDED : TRN_PART_PLAIN;
    };
    u32 counts[TRN_PARTS] = {};
    for (const TrnTileBlend & tile : blend) ++counts[getPart(tile)];
    NearVertex *vertices[TRN_PARTS], *nextVertices[TRN_PARTS];
    for (u32 part = 0; part < TRN_PARTS; ++part)
        nextVertices[part] = vertices[part] = static_cast<NearVertex *>(
            counts[part] ? MemAlloc(4 * counts[part] * sizeof(NearVertex)) : nullptr);
    for (u32 i = 0; i < TILES; ++i) {
        TrnAtlas::Coords coords;
        atlas.GetTexCoords(blend[i], &coords);
        for (u32 corner = 0; corner < TRN_CORNERS; ++corner) {
            // Corners run upper left, upper right, lower left, lower right, which QUAD and the
            // atlas coordinates must follow too. Tile MAP_CHUNK_TILES + 3 has its corner 3 at x 4,
            // y 2.
            const u32 x = i % MAP_CHUNK_TILES + corner % 2, y = i / MAP_CHUNK_TILES + corner / 2;
            NearVertex & vertex = *nextVertices[getPart(blend[i])]++;
            InitVertex(terrain, chunk.x * MAP_CHUNK_TILES + x, chunk.y * MAP_CHUNK_TILES + y, &vertex);
            vertex.light = {ToTexCoord(x), ToTexCoord(y)};
            for (u32 layer = 0; layer < TRN_BLOCK_LAYERS; ++layer)
                vertex.layers[layer] = coords[layer][corner];
        }
    }
    for (u32 part = 0; part < TRN_PARTS; ++part) {
        // vertices still holds the start of the block, while nextVertices has moved to its end.
        // Only the vertices are handed over, since the index table is static.
        if (const u32 count = counts[part])
            geosets->parts[part] = GrGeosetCreate({4 * count, NEAR_FVF, vertices[part], 6 * count, s_indices},
                                                  GR_GEOSET_OWN_VERTICES);
    }
}

// --- Chunk borders ----------------------------------------------------------------------------------

constexpr u32 BORDER_COLOR = 0x6000FF00;
// For lines through the middle of chunks that are one chunk away from the map's edge.
constexpr u32 MIDDLE_COLOR = 0x600F0FFF;

enum StripDirection : bool {
    ALONG_X,
    ALONG_Y,
};

// Adds a strip slightly above the terrain, one chunk long, from a vertex to the right or down.
static void AddBorderStrip(const TerrainRecord & terrain, Coord2u from, StripDirection direction,
                           TArray<Coord3f> * corners) {
    constexpr f32 HALF_WIDTH = 12, CLEARANCE = 50;
    const Coord2u step = direction == ALONG_X ? Coord2u{1, 0} : Coord2u{0, 1};
    const f32 xOffset = HALF_WIDTH * static_cast<f32>(step.y),
              yOffset = HALF_WIDTH * static_cast<f32>(step.x);
    // Includes the corner at the far end. CreateStripGeoset relies on exactly 2 * MAP_CHUNK_TILES
    // + 2 corners per strip.
    for (u32 i = 0; i <= MAP_CHUNK_TILES; ++i) {
        const Coord2u vertex = {from.x + i * step.x, from.y + i * step.y};
        const Coord2f centre = terrain.CornerPosition(vertex.x, vertex.y);
        const f32 z = terrain.data.heights.At(vertex.x, vertex.y) - CLEARANCE;
        corners->Add({centre.x - xOffset, centre.y + yOffset, z});
        corners->Add({centre.x + xOffset, centre.y - yOffset, z});
    }
}

static HGrGeoset CreateStripGeoset(const TArray<Coord3f> & corners) {
    TArray<u16> indices;
    // Joins the pair of corners at i to the pair at i + 2, so i = 2 gives 2, 4, 3, 3, 4, 5. The
    // last pair of a strip is left out, or a quad would stretch across to the next strip.
    for (u32 i = 0; i + 3 < corners.Count(); i += 2) {
        if (i % (2 * MAP_CHUNK_TILES + 2) == 2 * MAP_CHUNK_TILES) continue;  // the next strip begins
        for (const u32 corner : {0, 2, 1, 1, 2, 3}) indices.Add(static_cast<u16>(i + corner));
    }
    return GrGeosetCreate(
        {corners.Count(), GR_FVF_POSITION, corners.Data(), indices.Count(), indices.Data()});
}

// Marks only the upper and left edges; the other two are covered by the strips of the chunks to
// the right and below.
HGrModel TrnCreateBorderModel(const TerrainRecord & terrain, Coord2u chunk) {
    constexpr u32 HALF_CHUNK_TILES = MAP_CHUNK_TILES / 2;
    const Coord2u chunks = terrain.data.Chunks(),
                  corner = {chunk.x * MAP_CHUNK_TILES, chunk.y * MAP_CHUNK_TILES};
    const auto isInner = [](u32 index, u32 count) { return index > 0 && index + 1 < count; };
    // With 8 chunks this holds for 1 and 6, and isInner for 1 to 6, so chunk (3, 1) gets only the
    // line along x and chunk (1, 1) gets both. Adding to index instead of subtracting from count
    // avoids wrapping on tiny maps.
    const auto isNextToMapEdge = [](u32 index, u32 count) { return index == 1 || index + 2 == count; };
    TArray<Coord3f> edgeStrips, middleStrips;
    AddBorderStrip(terrain, corner, ALONG_X, &edgeStrips);
    AddBorderStrip(terrain, corner, ALONG_Y, &edgeStrips);
    if (isNextToMapEdge(chunk.y, chunks.y) && isInner(chunk.x, chunks.x))
        AddBorderStrip(terrain, {corner.x, corner.y + HALF_CHUNK_TILES}, ALONG_X, &middleStrips);
    if (isNextToMapEdge(chunk.x, chunks.x) && isInner(chunk.y, chunks.y))
        AddBorderStrip(terrain, {corner.x + HALF_CHUNK_TILES, corner.y}, ALONG_Y, &middleStrips);

    const u32 count = middleStrips.IsEmpty() ? 1 : 2;
    const HGrGeoset geosets[] = {CreateStripGeoset(edgeStrips),
                                 middleStrips.IsEmpty() ? nullptr : CreateStripGeoset(middleStrips)};
    const HGrMaterial materials[] = {GrMaterialCreateSolid(BORDER_COLOR, GR_MATERIAL_DISABLE_CULLING),
                                     GrMaterialCreateSolid(MIDDLE_COLOR, GR_MATERIAL_DISABLE_CULLING)};
    const HGrModel model = GrModelCreate(count, geosets, materials);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrModelSetTransform(model);
    // geosets[1] is null without middle strips, hence HandleCloseSafe; both materials are created
    // in either case.
    for (u32 i = 0; i < 2; ++i) {
        HandleCloseSafe(geosets[i]);
        HandleClose(materials[i]);
    }
    return model;
}
