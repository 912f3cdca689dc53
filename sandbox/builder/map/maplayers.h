// maplayers.h - writes single layers of a map file.
#pragma once
#include "base/services/riff.h"
#include "sandbox/builder/map/mapfile.h"

inline u8 MapByte(f32 fraction) { return static_cast<u8>(Clamp(fraction) * 255 + 0.5f); }

class LayerWriter {
public:
    template <class... T>
    void Put(const T &... values) {  // appends the values' bytes
        (MsWrite(&data, values), ...);
    }
    void AddFile(u32 fileId) { m_fileIds.push_back(fileId); }
    u16 FindOrAddFile(u32 fileId);  // index in the layer's list of file names; adds the file if necessary
    u16 FindOrAddFileOrNone(u32 fileId) { return fileId ? FindOrAddFile(fileId) : u16{0xFFFF}; }
    void Store(HRiff file, MapChunkKind kind) const;

    TArray<u8> data;

private:
    std::vector<u32> m_fileIds;
};

void MapWriteWeather(const MapWeather & weather, const std::vector<MapRegion> & regions, LayerWriter * layer);
void MapWritePlantZones(const std::vector<MapPlantZone> & zones, LayerWriter * layer);
