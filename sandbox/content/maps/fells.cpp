// Sedge Fells, south of the strait: windy heath with stones of old frontiers.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"

namespace {

const std::vector<Coord2f> ROAD = {{0, -9600},   {150, -8200}, {-500, -6300}, {-100, -4300}, {500, -2400},
                                   {-200, -300}, {-900, 2200}, {300, 4700},   {1200, 7600}};
constexpr Coord2f RING = {60, -8290};  // circle of standing stones at the arrival point

f32 HeightAt(f32 x, f32 y) {
    const f32 edgeRise =
        SmoothStep(9500, 14200, std::max(std::fabs(x), std::fabs(y)) + 900 * TerrainNoise(x, y, 2600, 2, 83));
    const f32 roadDistance = DistanceToPath({x, y}, ROAD), ringDistance = std::hypot(x - RING.x, y - RING.y);
    // The road runs through a valley between ridges, and the ring of stones is on level ground.
    const f32 ridges =
        420 + 520 * std::fabs(TerrainNoise(x, 0.6f * y, 3000, 3, 85)) + 40 * TerrainNoise(x, y, 620, 3, 86);
    const f32 land =
        Mix(210 + edgeRise * 120, ridges + edgeRise * (1500 + 900 * TerrainNoise(x, y, 2800, 4, 87)),
            SmoothStep(60, 1700, roadDistance));
    return Mix(250, land + 150 * edgeRise * (GullyFactor(x, y) - 1), SmoothStep(400, 900, ringDistance));
}

u32 GroundTypeAt(f32 x, f32 y) {
    constexpr f32 WIND_HEIGHT_BONUS = 1500;
    const f32 roadDistance = std::hypot(DistanceToPath({x, y}, ROAD), std::max(WILDS_EXIT.point.y - y, 0.0f));
    if (roadDistance < MAP_TILE_SIZE || IsNearChest(x, y, MAP_FELLS)) return GROUND_DIRT;
    // In the wind, the vegetation is as sparse as at greater heights.
    const u32 ground = NaturalGroundAt(
        x, y, HeightAt(x, y) + WIND_HEIGHT_BONUS * SmoothStep(-0.4f, 0.1f, TerrainNoise(x, y, 1500, 3, 88)),
        SlopeAt(x, y, HeightAt));
    return ground == GROUND_DRY_GRASS                          ? GROUND_HEATH
           : ground == GROUND_MEADOW || ground == GROUND_GRASS ? GROUND_DRY_GRASS
                                                               : ground;
}

void AddProps(MapFile * map) {
    constexpr u32 STONES = 15;
    PropPlacer placer(map);
    placer.AddLoneGateway(MAP_FELLS);
    for (u32 i = 0; i < STONES; ++i) {  // one stone has fallen
        const f32 angle = 6.2832f * static_cast<f32>(i) / STONES;
        const Coord2f position = {RING.x + 340 * std::sin(angle), RING.y + 340 * std::cos(angle)};
        if (i != 5 && DistanceToPath(position, ROAD) > 200)
            placer.AddProp(PROP_STONE, position, angle * 57.3f, 1.2f + 0.5f * HashFraction(i, 1, 81), -8);
    }
    constexpr f32 GATE_MARGIN = 290;
    const Coord2f gate = TownGetPlace(MAP_FELLS, PLACE_LONE_GATE).point;
    for (i32 i = -26; i <= 26; ++i) {  // a frontier line across the hills
        const f32 distanceAlong = static_cast<f32>(i) * 330;
        for (const f32 line : {-4900.0f, 900.0f}) {
            const Coord2f position = {distanceAlong,
                                      line + 420 * TerrainNoise(distanceAlong, line, 2400, 2, 82)};
            if (DistanceToPath(position, ROAD) > 130 &&
                std::hypot(position.x - gate.x, position.y - gate.y) > GATE_MARGIN)
                placer.AddProp(PROP_STONE, position, 4 * distanceAlong,
                               0.9f + 0.7f * HashFraction(static_cast<u32>(i + 30), 2, 81), -10);
        }
    }
    for (u32 i = 0; i < 420; ++i) {
        const Coord2f position = {(HashFraction(i, 3, 81) - 0.5f) * 21000,
                                  (HashFraction(i, 4, 81) - 0.5f) * 21000};
        if (DistanceToPath(position, ROAD) < 170 ||
            std::hypot(position.x - RING.x, position.y - RING.y) < 700)
            continue;
        placer.AddRock(position, HashFraction(i, 5, 81) * 360, 0.6f + 1.5f * HashFraction(i, 6, 81), -6);
    }
    for (const Coord2f & position : {Coord2f{560, -4300}, {-700, 1500}})
        placer.AddCampfire(position), placer.AddProp(PROP_CRATE, {position.x + 80, position.y + 30}, 30);
    placer.AddProp(PROP_SIGNPOST, {240, -8700}, 315);  // points to the town
    placer.AddExitMarkers(PROP_BANNER_SUN, WILDS_EXIT);
}

}  // namespace

void WriteFellsMap(const std::function<void(const MapFile &)> & renderImages) {
    MapFile map({10, 10}, GROUNDS);
    map.MakeGround(HeightAt, GroundTypeAt);
    AddProps(&map);
    map.walkableStarts = {{0, -3000}};
    map.camera = {-1100, -9900, 800};
    map.cameraTarget = {0, -8100, 250};
    MapWeather & weather = map.weather;
    weather.fogColor = {0.60f, 0.71f, 0.82f};
    weather.fogStart = 2500, weather.fogEnd = 20000;
    weather.ambientColor = {0.74f, 0.78f, 0.94f, 0.76f};
    weather.sunColor = {1, 0.90f, 0.76f, 0.75f};
    weather.wind = 600;
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS_EVENING, weather.cloudScroll = 0.05f;
    map.regions = {{.weather = MakeNightWeather(weather), .tag = MAP_WEATHER_DUSK},
                   {.weather = weather, .tag = MAP_WEATHER_DAY}};
    map.ambience = SOUND_WILDS, map.music = SOUND_WORLD_MUSIC;
    map.reflections = {
        {.point = {0, 0, -300},
         .isForCharacters = true,
         .color = MakeSkyReflection({{0.22f, 0.40f, 0.66f}, {0.66f, 0.68f, 0.72f}, {0.96f, 0.90f, 0.80f}},
                                    {0.34f, 0.30f, 0.26f})}};
    const std::vector<MapPlant> heath = {
        {.files = {PROP_GRASS}, .radius = 2, .density = 0.5f, .pattern = 1, .flags = ZONE_ON_PLANTED},
        {.files = {PROP_HEATHER}, .radius = 2, .density = 0.9f, .pattern = 1}};
    constexpr f32 EDGE = 12000;  // beyond the distance at which heather is visible
    map.plantZones = {{heath, {{-EDGE, EDGE}, {EDGE, EDGE}, {EDGE, 0}, {-EDGE, 0}}},
                      {heath, {{-EDGE, 0}, {EDGE, 0}, {EDGE, -EDGE}, {-EDGE, -EDGE}}}};
    map.Write(MAP_FELLS);
    renderImages(map);
}
