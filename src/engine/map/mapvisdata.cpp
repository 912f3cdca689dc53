#include "engine/map/mapvisdata.h"
#include <cmath>

struct MapVisData {
    Coord2u chunks;
    TArray<u8> heights;  // an offset a chunk, then their cells
};

MapVisData * MapVisDataLoad(const Rect2f & mapRect, MsReader data) {
    constexpr u32 MAGIC = 0x44534956;
    constexpr f32 HIGHEST = 1e5f;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != 0) return nullptr;
    const f32 margin = data.GetFloat(0, HIGHEST);
    TArray<u8> heights;
    if (!data.GetArray(&heights, data.Get<u32>())) return nullptr;
    auto * visData = new MapVisData;
    visData->chunks = {MathRoundToUnsigned((mapRect.x1 - mapRect.x0) / MAP_CHUNK_SIZE),
                       MathRoundToUnsigned((mapRect.y1 - mapRect.y0) / MAP_CHUNK_SIZE)};
    visData->heights.Swap(heights);
    MapVisSetMargin(margin);
    return visData;
}

void MapVisDataDestroy(MapVisData * visData) { delete visData; }

// Cells of one height lie together: its byte twice, then how many more.
void MapVisDataApply(const MapVisData * visData, Coord2u chunk,
                     MapVisCell (&cells)[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS]) {
    if (chunk.x >= visData->chunks.x || chunk.y >= visData->chunks.y) return;
    const u32 index = chunk.x + chunk.y * visData->chunks.x;
    MsReader table(visData->heights.Data(), visData->heights.Count());
    table.Take(u64{index} * sizeof(u32));
    const u32 offset = table.Get<u32>();
    MsReader data(visData->heights.Data(), visData->heights.Count());
    if (!table.IsGood() || !data.Take(offset)) return;
    const f32 base = data.Get<f32>(), scale = data.Get<f32>();
    u32 previous = ~0u;
    for (u32 at = 0; at < ArrayLength(cells) && data.IsGood();) {
        const u32 value = data.Get<u8>();
        u32 count = 1;
        if (value == previous) {
            count += data.Get<u8>();
            previous = ~0u;
        } else {
            previous = value;
        }
        const f32 top = static_cast<f32>(value) * scale + base;
        for (const u32 end = std::min(at + count, ArrayLength(cells)); at < end; ++at)
            if (value && top < cells[at].top) cells[at].top = top;
    }
}
