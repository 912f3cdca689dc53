#include "engine/map/light/maplight.h"
#include "engine/gr/model/grlight.h"
#include <cmath>

struct MapLightLayer {
    TArray<HGrLight> lights;
};

MapLightLayer * MapLightCreate() { return new MapLightLayer; }

void MapLightDestroy(MapLightLayer * layer) {
    if (!layer) return;
    for (const HGrLight light : layer->lights) HandleClose(light);
    delete layer;
}

bool MapLightLoad(MapLightLayer * layer, MsReader data) {
    constexpr u32 MAGIC = 0x4554494C, VERSION = 2;
    constexpr f32 INTENSITY_STEP = 0.234375f, MIN_INTENSITY = -30;
    if (data.Get<u32>() != MAGIC || data.Get<u8>() != VERSION) return false;
    for (u32 remaining = data.Get<u16>(); remaining && data.IsGood(); --remaining) {
        MapLightRecord light;
        for (f32 * coord : {&light.position.x, &light.position.y, &light.position.z})
            *coord = static_cast<f32>(data.Get<i32>());
        light.rangeStart = static_cast<f32>(data.Get<u32>());
        light.rangeEnd = static_cast<f32>(data.Get<u32>());
        light.color = 0xFF;  // the alpha, then the colour
        for (u32 i = 0; i < 3; ++i) light.color = light.color << 8 | data.Get<u8>();
        light.intensity = static_cast<f32>(data.Get<u8>()) * INTENSITY_STEP + MIN_INTENSITY;
        if (data.IsGood()) MapLightAdd(layer, light);
    }
    return data.IsGood();
}

u32 MapLightAdd(MapLightLayer * layer, const MapLightRecord & light) {
    const HGrLight handle = GrLightCreate(GR_LIGHT_OMNI, light.color, light.intensity);
    GrLightSetPosition(handle, light.position, GR_WORLD_SPACE);
    GrLightSetRange(handle, light.rangeStart, light.rangeEnd);
    return layer->lights.Add(handle);
}
