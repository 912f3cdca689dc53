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

}  // namespace

// Each setting has its own table with a row per weather. Row 0 is the map's own weather, the others are regions.
void MapWriteWeather(const MapWeather & weather, const std::vector<MapRegion> & regions,
                     LayerWriter * layer) {
    constexpr u32 MAGIC = 0x92991030;
    constexpr u16 VERSION = 16, REVISION = 1, GLOBAL = 0xFFFF;
    constexpr u32 TABLES = 8, SKY = 5;
    std::vector<const MapWeather *> weathers = {&weather};
    for (const MapRegion & region : regions) weathers.push_back(&region.weather);
    layer->Put(MAGIC, VERSION, REVISION);

    auto writeTable = [&, tag = u8{0}](const auto & writeRow) mutable {
        layer->Put(tag++, static_cast<u16>(weathers.size()));
        for (const MapWeather * weather : weathers) writeRow(*weather);
    };
    writeTable([&](const MapWeather & settings) {
        constexpr f32 MIST_FADE = 0.3f, MIST_SPEED = 0.2f;
        constexpr u8 MIST_TILING = 64;  // a quarter of the maximum
        layer->Put(FractionByte(settings.mist ? settings.mistStrength : 0), FractionByte(MIST_FADE),
                   static_cast<u32>(settings.mistHeight), MIST_TILING, FractionByte(MIST_SPEED),
                   layer->FindOrAddFileOrNone(settings.mist));
    });
    writeTable([&](const MapWeather & settings) {
        layer->Put(FractionByte(settings.bloom), FractionByte(settings.saturation), u8{0},
                   ColorBytes({1, 1, 1}));
    });
    writeTable([&](const MapWeather & settings) {
        constexpr i32 HAZE_START = -1000, HAZE_END = -1000;
        layer->Put(ColorBytes(settings.fogColor), static_cast<u32>(settings.fogStart),
                   static_cast<u32>(settings.fogEnd), HAZE_START, HAZE_END);
    });
    writeTable([&](const MapWeather & settings) {
        layer->Put(ColorBytes(settings.ambientColor), FractionByte(settings.ambientColor.a),
                   ColorBytes(settings.sunColor), FractionByte(settings.sunColor.a));
    });
    writeTable([&](const MapWeather &) { layer->Put(u16{0xFFFF}); });
    writeTable([&](const MapWeather & settings) {
        constexpr u16 NO_SECOND_CLOUDS = 0xFFFF;
        constexpr f32 HAZE = 0.15f;  // height of the fog in the sky, relative to the horizon
        const auto encodeScroll = [](f32 speed) { return static_cast<u16>((speed + 1) * 32768); };
        layer->Put(FractionByte(settings.cloudScale), layer->FindOrAddFileOrNone(settings.sky),
                   layer->FindOrAddFileOrNone(settings.clouds), NO_SECOND_CLOUDS,
                   layer->FindOrAddFileOrNone(settings.sunDisc), FractionByte(HAZE),
                   encodeScroll(settings.cloudScroll), encodeScroll(0), FractionByte(settings.sunSize),
                   u8{0});
    });
    writeTable([&](const MapWeather & settings) {
        constexpr u8 TYPE_STILL = 1, TYPE_WAVES = 2;
        constexpr u32 REFLECT_ALL = 7;
        constexpr f32 WATER_HEIGHT = 0;
        struct {
            f32 wave, pattern = 2.5f, perturb = 1, patternSpeed = 1, perturbScale = 1, perturbSpeed = 1,
                      fresnel = 1, specular = 0.8f, highlight = 0.5f;
        } const waves = {settings.waveHeight}, still = {.wave = 0, .perturb = 0, .fresnel = 0, .specular = 0};
        const auto & params = settings.isStill ? still : waves;
        layer->Put(settings.isStill ? TYPE_STILL : TYPE_WAVES, REFLECT_ALL, WATER_HEIGHT, params,
                   ColorAlphaBytes(settings.waterColor), ColorAlphaBytes(settings.waterSurfaceColor),
                   layer->FindOrAddFileOrNone(settings.waterPattern),
                   layer->FindOrAddFileOrNone(settings.waterBumps));
    });
    writeTable([&](const MapWeather & settings) {
        constexpr f32 GUST_STRENGTH = 0.2f, MAX_WIND = 1000;
        constexpr u8 ELEVATION = 0;
        layer->Put(AngleByte(settings.windDegrees), ELEVATION, FractionByte(GUST_STRENGTH),
                   FractionByte(settings.wind / MAX_WIND));
    });

    const auto writeRowIndices = [&](u16 row) {
        const bool hasSky = weathers[row]->sky != weather.sky || weathers[row]->clouds != weather.clouds;
        for (u32 i = 0; i < TABLES; ++i) layer->Put(i == SKY && !hasSky ? u16{0} : row);
    };
    constexpr u8 SUN = 32;  // matches the sun angle of the terrain
    layer->Put(u8{8});
    writeRowIndices(0);
    layer->Put(SUN, u8{9}, static_cast<u16>(regions.size()));
    u16 row = 0;
    for (const MapRegion & region : regions) {
        writeRowIndices(++row);
        layer->Put(static_cast<i32>(region.centre.x), static_cast<i32>(region.centre.y),
                   static_cast<u32>(region.innerRadius), static_cast<u32>(region.outerRadius));
    }
    const auto tags =
        std::count_if(regions.begin(), regions.end(), [](const auto & region) { return region.tag; });
    layer->Put(u8{11}, static_cast<u16>(tags + 1), u16{0}, GLOBAL, u8{0});
    for (u16 i = 0; i < regions.size(); ++i)
        if (regions[i].tag) layer->Put(static_cast<u16>(regions[i].tag), i, u8{!regions[i].HasArea()});
    const auto areas = std::count_if(regions.begin(), regions.end(),
                                     [](const auto & region) { return !region.corners.empty(); });
    layer->Put(u8{12}, static_cast<u16>(areas));
    for (u16 i = 0; i < regions.size(); ++i) {
        const std::vector<Coord2f> & corners = regions[i].corners;
        if (corners.empty()) continue;
        layer->Put(static_cast<u8>(corners.size()), i);
        for (const Coord2f & corner : corners) layer->Put(corner);
    }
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
