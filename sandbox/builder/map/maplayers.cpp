#include "sandbox/builder/map/maplayers.h"
#include <algorithm>
#include <set>

u16 LayerWriter::FindOrAddFile(u32 fileId) {
    const auto found = std::find(m_fileIds.begin(), m_fileIds.end(), fileId);
    if (found != m_fileIds.end()) return static_cast<u16>(found - m_fileIds.begin());
    m_fileIds.push_back(fileId);
    return static_cast<u16>(m_fileIds.size() - 1);
}

void LayerWriter::Store(HRiff file, MapChunkKind kind) const {
    const auto writeChunk = [&](MapChunkType type, const TArray<u8> & bytes) {
        const u32 id = MapChunkId(MAP_STAGE_STRIP, type, kind);
        RiffWriteChunkBegin(file, id)->AddArray(bytes.Data(), bytes.Count());
        RiffWriteChunkEnd(file, id);
    };
    writeChunk(MAP_CHUNK_DATA, data);
    if (m_fileIds.empty()) return;
    constexpr u32 FILE_NAMES_MAGIC = 0x29939830;
    constexpr u8 VERSION = 1;
    TArray<u8> fileNames;
    MsWrite(&fileNames, FILE_NAMES_MAGIC);
    MsWrite(&fileNames, VERSION);
    for (const u32 fileId : m_fileIds) {
        char16_t path[FILE_ID_MAX_PATH] = {};
        FileIdToPath(fileId, path);
        for (const char16_t * c = path; *c; ++c) MsWrite(&fileNames, *c);
        MsWrite(&fileNames, u'\0');
    }
    writeChunk(MAP_CHUNK_FILE_NAMES, fileNames);
}

// --- weather

namespace {

struct ColorBytes {
    u8 b, g, r;
    explicit ColorBytes(const Color & color)
        : b(MapByte(color.b)), g(MapByte(color.g)), r(MapByte(color.r)) {}
};
struct ColorAlphaBytes {
    ColorBytes rgb;
    u8 a;
    explicit ColorAlphaBytes(const Color & color) : rgb(color), a(MapByte(color.a)) {}
};
u8 FractionByte(f32 fraction) { return static_cast<u8>(std::clamp(fraction * 256, 0.0f, 255.0f)); }
u8 AngleByte(f32 degrees) { return static_cast<u8>(static_cast<i32>(std::lround(degrees * 256 / 360))); }

void PutMist(const MapWeather & weather, LayerWriter * layer) {
    constexpr f32 MIST_FADE = 0.3f, MIST_SPEED = 0.2f;
    constexpr u8 MIST_TILING = 64;  // a quarter of the maximum
    layer->Put(FractionByte(weather.mist ? weather.mistStrength : 0), FractionByte(MIST_FADE),
               static_cast<u32>(weather.mistHeight), MIST_TILING, FractionByte(MIST_SPEED),
               layer->FindOrAddFileOrNone(weather.mist));
}

void PutBloom(const MapWeather & weather, LayerWriter * layer) {
    layer->Put(FractionByte(weather.bloom), FractionByte(weather.saturation), u8{0}, ColorBytes({1, 1, 1}));
}

void PutFog(const MapWeather & weather, LayerWriter * layer) {
    constexpr i32 HAZE_START = -1000, HAZE_END = -1000;
    layer->Put(ColorBytes(weather.fogColor), static_cast<u32>(weather.fogStart),
               static_cast<u32>(weather.fogEnd), HAZE_START, HAZE_END);
}

void PutLight(const MapWeather & weather, LayerWriter * layer) {
    layer->Put(ColorBytes(weather.ambientColor), FractionByte(weather.ambientColor.a),
               ColorBytes(weather.sunColor), FractionByte(weather.sunColor.a));
}

void PutUnused(const MapWeather &, LayerWriter * layer) { layer->Put(u16{0xFFFF}); }

void PutSky(const MapWeather & weather, LayerWriter * layer) {
    constexpr u16 NO_SECOND_CLOUDS = 0xFFFF;
    constexpr f32 HAZE = 0.15f;  // height of the fog in the sky, relative to the horizon
    const auto encodeScroll = [](f32 speed) { return static_cast<u16>((speed + 1) * 32768); };
    layer->Put(FractionByte(weather.cloudScale), layer->FindOrAddFileOrNone(weather.sky),
               layer->FindOrAddFileOrNone(weather.clouds), NO_SECOND_CLOUDS,
               layer->FindOrAddFileOrNone(weather.sunDisc), FractionByte(HAZE),
               encodeScroll(weather.cloudScroll), encodeScroll(0), FractionByte(weather.sunSize), u8{0});
}

void PutWater(const MapWeather & weather, LayerWriter * layer) {
    constexpr u8 TYPE_STILL = 1, TYPE_WAVES = 2;
    constexpr u32 REFLECT_ALL = 7;
    constexpr f32 WATER_HEIGHT = 0;
    struct {
        f32 wave, pattern = 2.5f, perturb = 1, patternSpeed = 1, perturbScale = 1, perturbSpeed = 1,
                  fresnel = 1, specular = 0.8f, highlight = 0.5f;
    } const waves = {weather.waveHeight}, still = {.wave = 0, .perturb = 0, .fresnel = 0, .specular = 0};
    layer->Put(weather.isStill ? TYPE_STILL : TYPE_WAVES, REFLECT_ALL, WATER_HEIGHT,
               weather.isStill ? still : waves, ColorAlphaBytes(weather.waterColor),
               ColorAlphaBytes(weather.waterSurfaceColor), layer->FindOrAddFileOrNone(weather.waterPattern),
               layer->FindOrAddFileOrNone(weather.waterBumps));
}

void PutWind(const MapWeather & weather, LayerWriter * layer) {
    constexpr f32 GUST_STRENGTH = 0.2f, MAX_WIND = 1000;
    constexpr u8 ELEVATION = 0;
    layer->Put(AngleByte(weather.windDegrees), ELEVATION, FractionByte(GUST_STRENGTH),
               FractionByte(weather.wind / MAX_WIND));
}

using SettingWriter = void (*)(const MapWeather &, LayerWriter *);
// Each setting has its own table with a row per weather. Row 0 is the map's own weather, the others are regions.
constexpr SettingWriter SETTINGS[] = {PutMist,   PutBloom, PutFog,   PutLight,
                                      PutUnused, PutSky,   PutWater, PutWind};

void PutRegions(const MapWeather & mapWeather, const std::vector<MapRegion> & regions, LayerWriter * layer) {
    const auto putRowIndices = [&](const MapWeather & weather, u16 row) {
        const bool hasSky = weather.sky != mapWeather.sky || weather.clouds != mapWeather.clouds;
        for (const SettingWriter putSetting : SETTINGS)
            layer->Put(putSetting == PutSky && !hasSky ? u16{0} : row);
    };
    constexpr u8 SUN = 32;  // matches the sun angle of the terrain
    layer->Put(u8{8});
    putRowIndices(mapWeather, 0);
    layer->Put(SUN, u8{9}, static_cast<u16>(regions.size()));
    for (u16 row = 1; const MapRegion & region : regions) {
        putRowIndices(region.weather, row++);
        layer->Put(static_cast<i32>(region.centre.x), static_cast<i32>(region.centre.y),
                   static_cast<u32>(region.innerRadius), static_cast<u32>(region.outerRadius));
    }
}

void PutRegionTags(const std::vector<MapRegion> & regions, LayerWriter * layer) {
    constexpr u16 GLOBAL = 0xFFFF;
    const auto count =
        std::count_if(regions.begin(), regions.end(), [](const auto & region) { return region.tag; });
    layer->Put(u8{11}, static_cast<u16>(count + 1), u16{0}, GLOBAL, u8{0});
    for (u16 i = 0; i < regions.size(); ++i)
        if (regions[i].tag) layer->Put(static_cast<u16>(regions[i].tag), i, u8{!regions[i].HasArea()});
}

void PutRegionOutlines(const std::vector<MapRegion> & regions, LayerWriter * layer) {
    const auto count = std::count_if(regions.begin(), regions.end(),
                                     [](const auto & region) { return !region.corners.empty(); });
    layer->Put(u8{12}, static_cast<u16>(count));
    for (u16 i = 0; i < regions.size(); ++i) {
        const std::vector<Coord2f> & corners = regions[i].corners;
        if (corners.empty()) continue;
        layer->Put(static_cast<u8>(corners.size()), i);
        for (const Coord2f & corner : corners) layer->Put(corner);
    }
}

}  // namespace

void MapWriteWeather(const MapWeather & weather, const std::vector<MapRegion> & regions,
                     LayerWriter * layer) {
    constexpr u32 MAGIC = 0x92991030;
    constexpr u16 VERSION = 16, REVISION = 1;
    layer->Put(MAGIC, VERSION, REVISION);
    for (u8 tag = 0; const SettingWriter putSetting : SETTINGS) {
        layer->Put(tag++, static_cast<u16>(regions.size() + 1));
        putSetting(weather, layer);
        for (const MapRegion & region : regions) putSetting(region.weather, layer);
    }
    PutRegions(weather, regions, layer);
    PutRegionTags(regions, layer);
    PutRegionOutlines(regions, layer);
    layer->Put(u8{MS_TAG_END});
}

// --- plants

void MapWritePlantZones(const std::vector<MapPlantZone> & zones, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x59220320, UNUSED = 0;
    constexpr u8 VERSION = 10;
    constexpr f32 MAX_COVER_RADIUS = 9.6f;
    constexpr u8 COVER_SIZE = 7;  // texture size 128 x 64, encoded
    std::vector<u32> covers;      // indices in the list of file names: the first one of each file
    std::set<u32> coverFiles;
    u32 nameCount = 0;
    layer->Put(MAGIC, VERSION, u8{1}, UNUSED, static_cast<u32>(zones.size()));
    for (u32 id = 1; const MapPlantZone & zone : zones) {
        u32 files = 0;
        for (const MapPlant & plant : zone.plants) files += static_cast<u32>(plant.files.size());
        layer->Put(id++, u'\0', static_cast<u32>(zone.plants.size()), files);
        const auto writeColumn = [&](const auto & value) {
            for (const MapPlant & plant : zone.plants) layer->Put(value(plant));
        };
        constexpr f32 VARIATION = 0.2f;
        writeColumn([](const MapPlant &) { return 1u; });
        writeColumn([](const MapPlant & plant) { return plant.radius; });
        writeColumn([](const MapPlant & plant) { return plant.clearance; });
        writeColumn([](const MapPlant & plant) { return plant.density; });
        writeColumn([](const MapPlant &) { return VARIATION; });
        writeColumn([](const MapPlant & plant) { return static_cast<u8>(plant.pattern); });
        writeColumn([](const MapPlant & plant) { return static_cast<u32>(plant.files.size()); });
        for (const MapPlant & plant : zone.plants)
            for (usize i = 0; i < plant.files.size(); ++i)
                layer->Put(static_cast<f32>(i + 1) / static_cast<f32>(plant.files.size()));
        for (const MapPlant & plant : zone.plants)
            for (usize i = 0; i < plant.files.size(); ++i) layer->Put(plant.flags);
        for (const MapPlant & plant : zone.plants)
            for (const u32 fileId : plant.files) {
                layer->AddFile(fileId);
                if (plant.radius < MAX_COVER_RADIUS && coverFiles.insert(fileId).second)
                    covers.push_back(nameCount);
                ++nameCount;
            }
    }

    TArray<u8> models;
    MsWrite(&models, static_cast<u8>(covers.size()));
    for (const u32 cover : covers) MsWrite(&models, cover);
    for (usize i = 0; i < covers.size(); i += 2)
        MsWrite(&models, static_cast<u8>(COVER_SIZE | COVER_SIZE << 4));
    MsChunkWrite(&layer->data, 2, models.Data(), models.Count());

    constexpr u16 WATER = 32768;
    layer->Put(u8{3}, UNUSED, static_cast<u32>(zones.size()));
    for (u32 id = 1; const MapPlantZone & zone : zones) {
        layer->Put(id, static_cast<u8>(id * 37), WATER, static_cast<u32>(zone.corners.size()));
        for (const Coord2f & corner : zone.corners) layer->Put(corner);
        ++id;
    }
    MsChunkWrite(&layer->data, MS_TAG_END, nullptr, 0);  // an empty chunk
}
