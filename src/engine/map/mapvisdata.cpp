#include "engine/map/mapvisdata.h"
#include <cmath>

struct MapVisData {
    Coord2u chunkCounts;
    TArray<u8> chunkData;  // byte offset per chunk, then the cells of each chunk
};

MapVisData * MapVisDataLoad(const Rect2f & mapRect, MsReader data) {
    constexpr u32 MAGIC = 0x44534956, VERSION = 0;
    constexpr f32 MAX_OBJECT_HEIGHT = 1e5f;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return nullptr;
    const f32 defaultObjectHeight = data.GetFloat(0, MAX_OBJECT_HEIGHT);
    TArray<u8> chunkData;
    if (!data.GetArray(&chunkData, data.Get<u32>())) return nullptr;
    auto * visData = new MapVisData;
    visData->chunkCounts = {MathRoundToUnsigned((mapRect.x1 - mapRect.x0) / MAP_CHUNK_SIZE),
                            MathRoundToUnsigned((mapRect.y1 - mapRect.y0) / MAP_CHUNK_SIZE)};
    visData->chunkData.Swap(chunkData);
    MapVisSetMargin(defaultObjectHeight);  // above the terrain
    return visData;
}

void MapVisDataDestroy(MapVisData * visData) { delete visData; }

// Run-length encoding: a value that repeats is stored twice, followed by the number of further repetitions.
void MapVisDataApply(const MapVisData * visData, Coord2u chunk,
                     MapVisCell (&cells)[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS]) {
    if (chunk.x >= visData->chunkCounts.x || chunk.y >= visData->chunkCounts.y) return;
    const u32 index = chunk.x + chunk.y * visData->chunkCounts.x;
    MsReader offsets(visData->chunkData.Data(), visData->chunkData.Count());
    offsets.ReadBytes(u64{index} * sizeof(u32));  // skips the previous chunks
    const u32 offset = offsets.Get<u32>();
    MsReader data(visData->chunkData.Data(), visData->chunkData.Count());
    if (!offsets.IsGood() || !data.ReadBytes(offset)) return;
    const f32 baseZ = data.Get<f32>(), stepHeight = data.Get<f32>();
    u32 previousStep = ~0u;
    for (u32 cell = 0; cell < ArrayLength(cells) && data.IsGood();) {
        const u32 step = data.Get<u8>();
        u32 runLength = 1;
        // After two equal values, a byte tells how many more follow.
        if (step == previousStep) {
            runLength += data.Get<u8>();
            previousStep = ~0u;
        } else {
            previousStep = step;
        }
        const f32 topZ = static_cast<f32>(step) * stepHeight + baseZ;
        for (const u32 end = std::min(cell + runLength, ArrayLength(cells)); cell < end; ++cell)
            if (step && topZ < cells[cell].top) cells[cell].top = topZ;  // z points down; 0: no tall object
    }
}
