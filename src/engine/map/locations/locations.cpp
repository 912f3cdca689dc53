#include "engine/map/locations/locations.h"
#include <cmath>

constexpr u32 MAGIC = 0x090923F8, VERSION = 0;

LocationLayer * LocationsCreate() { return new LocationLayer; }
void LocationsDestroy(LocationLayer * locations) { delete locations; }

static bool LoadLists(MsReader data, LocationLayer * locations) {
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    for (;;) {
        MsReader body;
        u32 tag;
        if (!MsChunkReadNext(&data, &tag, &body)) return false;
        if (tag == MS_TAG_END) return true;
        if (tag >= ArrayLength(locations->lists)) return false;
        TArray<MapLocation> & list = locations->lists[tag];
        if (!body.GetArray(&list, body.Get<u16>())) return false;
        for (const MapLocation & location : list)
            if (!std::isfinite(location.x) || !std::isfinite(location.y)) return false;
    }
}

LocationLayer * LocationsLoad(MsReader data) {
    LocationLayer * locations = LocationsCreate();
    if (LoadLists(data, locations)) return locations;
    LocationsDestroy(locations);
    return nullptr;
}

bool LocationsBloat(MsReader data, TArray<u8> * output) {
    // Converts the compact form of source maps to the one that the game loads.
    constexpr f32 VALUE_STEP = 65535.0f / 65536, ANGLE_STEP = 2 * 3.14159265f / 256;
    constexpr u32 LAST_LIST = 1;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    MsWrite(output, MAGIC);
    MsWrite(output, VERSION);
    for (;;) {
        const u32 tag = data.Get<u8>();
        if (!data.IsGood() || (tag > LAST_LIST && tag != MS_TAG_END)) return false;
        const u32 chunkBegin = MsChunkWriteBegin(output, tag);
        if (tag == MS_TAG_END) return true;
        const u16 count = data.Get<u16>();
        MsWrite(output, count);
        for (u32 i = 0; i < count && data.IsGood(); ++i) {
            MapLocation location;
            location.x = data.Get<f32>();
            location.y = data.Get<f32>();
            location.facing = static_cast<f32>(data.Get<u8>()) * ANGLE_STEP;
            location.value = static_cast<f32>(data.Get<u16>()) * VALUE_STEP;
            MsWrite(output, location);
        }
        MsChunkWriteEnd(output, chunkBegin);
    }
}
