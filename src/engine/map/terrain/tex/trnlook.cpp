/*
 * Works out for each tile of a chunk which types lie on one another and which quarter of the
 * picture it shows. TrnCalcChunkBlend collects the types at the four corners, FindLayers sorts
 * them into layers, and the variant is chosen last. Layers from layerCount on are not written.
 */
#include "engine/map/terrain/tex/trnlook.h"
#include "base/rtl/random.h"
#include "engine/map/terrain/tex/trntile.h"

static void FindLayers(const TrnData & ground, const u8 (&types)[TRN_CORNERS], TrnTileBlend * look) {
    look->layers[0] = {types[0], (1 << TRN_CORNERS) - 1};
    look->layerCount = 1;
    if (types[0] == types[1] && types[0] == types[2] && types[0] == types[3]) return;

    u8 corners[TRN_CORNERS] = {0, 1, 2, 3};
    // Types {5, 2, 5, 5}, with priority 10 for type 5 and 3 for type 2, give type 2 with mask 15,
    // then type 5 with mask 13. Different types of equal priority share one layer.
    std::stable_sort(corners, corners + TRN_CORNERS,
                     [&](u8 a, u8 b) { return ground.priorities[types[a]] < ground.priorities[types[b]]; });
    u32 last = ground.priorities[types[corners[0]]];
    look->layers[0].type = types[corners[0]];
    for (const u8 corner : corners) {
        const u32 priority = ground.priorities[types[corner]];
        if (priority != last) {
            if (look->layerCount == TRN_BLOCK_LAYERS) return;
            look->layers[look->layerCount++] = {types[corner], 0};
            last = priority;
        }
        look->layers[look->layerCount - 1].corners |= static_cast<u8>(1 << corner);
    }
}

void TrnCalcChunkBlend(const TrnData & ground, Coord2u chunk, TrnChunkBlend * look) {
    RandomStream random;
    RandomStreamInit(&random, chunk.x << 16 ^ chunk.y);
    const u32 x0 = chunk.x * MAP_CHUNK_TILES, y0 = chunk.y * MAP_CHUNK_TILES;
    for (u32 i = 0; i < MAP_CHUNK_TILES * MAP_CHUNK_TILES; ++i) {
        const u32 x = x0 + i % MAP_CHUNK_TILES, y = y0 + i / MAP_CHUNK_TILES;
        const u8 types[] = {ground.tileIds.At(x, y), ground.tileIds.At(x + 1, y), ground.tileIds.At(x, y + 1),
                            ground.tileIds.At(x + 1, y + 1)};
        FindLayers(ground, types, &(*look)[i]);
        // Drawn even where a variant is given, so that the choice for later tiles does not shift.
        const u32 any = RandomStreamNext(&random) & 3, given = ground.Variant(x, y);
        (*look)[i].variant = static_cast<u8>(given ? given : any);
    }
}
