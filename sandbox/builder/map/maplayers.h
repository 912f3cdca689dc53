// maplayers.h - layers of a map's file while they are written.
#pragma once
#include "base/services/riff.h"
#include "sandbox/builder/map/mapfile.h"

inline u8 MapByte(f32 share) { return static_cast<u8>(Clamp(share) * 255 + 0.5f); }

class LayerWriter {
public:
    template <class... T>
    void Put(const T &... values) {  // as they lie in memory, one behind the other
        (MsWrite(&data, values), ...);
    }
    void AddName(u32 file) { m_names.push_back(file); }
    u16 NameIndex(u32 file);  // which it is of the other files that the layer needs
    u16 NameIndexOrNone(u32 file) { return file ? NameIndex(file) : u16{0xFFFF}; }
    void Store(HRiff file, MapChunkKind kind) const;

    TArray<u8> data;

private:
    std::vector<u32> m_names;
};

void MapWriteWeather(const MapWeather & weather, const std::vector<MapRegion> & regions, LayerWriter * layer);
void MapWritePlantZones(const std::vector<MapPlantZone> & growth, LayerWriter * layer);
