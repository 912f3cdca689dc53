/*
 * Decides which tile types are drawn over each other on each tile of a chunk, and which variant
 * the lowest one uses. TrnCalcChunkBlend reads the types at a tile's four corners, and FindLayers
 * groups them by priority, lowest first. The random variants are seeded by the chunk's position,
 * so repeated calls agree.
 */
#include "engine/map/terrain/tex/trnblend.h"
#include "base/rtl/random.h"
#include "engine/map/terrain/tex/trntile.h"

static void FindLayers(const TrnData & terrain, const u8 (&types)[TRN_CORNERS], TrnTileBlend * blend) {
    constexpr u8 ALL_CORNERS_MASK = (1 << TRN_CORNERS) - 1;
    blend->layers[0] = {types[0], ALL_CORNERS_MASK};
    blend->layerCount = 1;
    if (types[0] == types[1] && types[0] == types[2] && types[0] == types[3]) return;

    u8 sortedCorners[TRN_CORNERS] = {0, 1, 2, 3};
    std::stable_sort(sortedCorners, sortedCorners + TRN_CORNERS,
                     [&](u8 a, u8 b) { return terrain.priorities[types[a]] < terrain.priorities[types[b]]; });
    u32 previousPriority = terrain.priorities[types[sortedCorners[0]]];
    blend->layers[0].type = types[sortedCorners[0]];
    for (const u8 corner : sortedCorners) {
        const u32 priority = terrain.priorities[types[corner]];
        if (priority != previousPriority) {
            // With all layers taken, the corners of the highest priority show the layers below.
            if (blend->layerCount == TRN_BLOCK_LAYERS) return;
            blend->layers[blend->layerCount++] = {types[corner], 0};
            previousPriority = priority;
        }
        // Layer 0 already has all corners, so it fills the gaps of the others. For types a, b, b,
        // a with b higher, b gets the mask 2 + 4 = 6.
        blend->layers[blend->layerCount - 1].cornerMask |= static_cast<u8>(1 << corner);
    }
}

void TrnCalcChunkBlend(const TrnData & terrain, Coord2u chunk, TrnChunkBlend * blend) {
    constexpr u32 VARIANT_MASK = 3;
    RandomStream random;
    RandomStreamInit(&random, chunk.x << 16 ^ chunk.y);
    const u32 x0 = chunk.x * MAP_CHUNK_TILES, y0 = chunk.y * MAP_CHUNK_TILES;
    for (u32 i = 0; i < MAP_CHUNK_TILES * MAP_CHUNK_TILES; ++i) {
        const u32 x = x0 + i % MAP_CHUNK_TILES, y = y0 + i / MAP_CHUNK_TILES;
        const u8 types[] = {terrain.tileTypes.At(x, y), terrain.tileTypes.At(x + 1, y),
                            terrain.tileTypes.At(x, y + 1), terrain.tileTypes.At(x + 1, y + 1)};
        FindLayers(terrain, types, &(*blend)[i]);
        // Drawn even where a stored variant replaces it, so that storing one leaves the random
        // variants of later tiles unchanged.
        const u32 randomVariant = RandomStreamNext(&random) & VARIANT_MASK,
                  storedVariant = terrain.Variant(x, y);
        (*blend)[i].variant = static_cast<u8>(storedVariant ? storedVariant : randomVariant);
    }
}
