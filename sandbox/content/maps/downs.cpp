// Humming Downs, north of Curlew Sound: a green island with circles of standing stones.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"

namespace {

const std::vector<Coord2f> ROAD = {{0, -9600},    {150, -8200}, {-400, -6300}, {250, -4300},
                                   {-300, -2000}, {350, 500},   {-250, 3000},  {300, 5300}};
constexpr Coord2f ARRIVAL = {0, -8500};
struct StoneCircle {
    Coord2f centre;
    f32 radius;
    u32 stoneCount;
};
constexpr Coord2f BARROW = {620, -5850};  // in view of the arrival point
constexpr StoneCircle CIRCLES[] = {
    {BARROW, 250, 9}, {{900, -3300}, 210, 9}, {{-1500, 600}, 260, 11}, {{420, 5750}, 380, 15}};

// Distance from the sea, negative in the water. A spit in the south leads to the village.
f32 CoastDistance(f32 x, f32 y) {
    constexpr f32 SPIT_END_Y = -6000, SPIT_HALF_WIDTH = 1000;  // narrower than the exit
    const f32 island = (1 - std::hypot(x / 8600, (y - 500) / 8500)) * 8600,
              spit = y < SPIT_END_Y ? SPIT_HALF_WIDTH - std::fabs(x) : island;
    return std::max(island, spit) + 520 * TerrainNoise(x, y, 2100, 3, 92);
}

f32 HeightAt(f32 x, f32 y) {
    const f32 downs = 330 + 300 * TerrainNoise(x, y, 3000, 2, 93) + 40 * TerrainNoise(x, y, 640, 3, 94),
              barrow = 170 * SmoothStep(680, 130, std::hypot(x - BARROW.x, y - BARROW.y));
    // The spit is also level beyond the end of the road.
    const f32 roadDistance = DistanceToPath({x, std::max(y, ROAD[0].y)}, ROAD),
              land = Mix(170, downs, SmoothStep(60, 1500, roadDistance)) + barrow;
    return LimitWadingDepth(std::max(-700.0f, std::min(land, BeachHeight(CoastDistance(x, y)))));
}

u32 GroundTypeAt(f32 x, f32 y) {
    const f32 height = HeightAt(x, y),
              roadDistance = std::hypot(DistanceToPath({x, y}, ROAD), std::max(WILDS_EXIT.point.y - y, 0.0f));
    if (height < 26 + 14 * TerrainNoise(x, y, 300, 2, 95)) return GROUND_SAND;
    if (roadDistance < MAP_TILE_SIZE || IsNearChest(x, y, MAP_DOWNS)) return GROUND_DIRT;
    const u32 ground = NaturalGroundAt(x, y, height, SlopeAt(x, y, HeightAt));
    return ground == GROUND_HEATH ? GROUND_DRY_GRASS : ground;
}

void AddProps(MapFile * map) {
    PropPlacer placer(map);
    placer.AddLoneGateway(MAP_DOWNS);
    const auto isFree = [](const Coord2f & position, f32 roadMargin) {
        return DistanceToPath(position, ROAD) > roadMargin &&
               std::hypot(position.x - ARRIVAL.x, position.y - ARRIVAL.y) > 700 &&
               std::ranges::none_of(CIRCLES, [&](const StoneCircle & circle) {
                   return std::hypot(position.x - circle.centre.x, position.y - circle.centre.y) <
                          circle.radius + 200;
               });
    };
    placer.AddProp(PROP_HOLED_STONE, BARROW, 0, 0.9f, -6);  // the wind hums in it
    for (const StoneCircle & circle : CIRCLES)
        for (u32 i = 0; i < circle.stoneCount; ++i) {
            const f32 angle = 6.2832f * static_cast<f32>(i) / static_cast<f32>(circle.stoneCount);
            const Coord2f position = {circle.centre.x + circle.radius * std::sin(angle),
                                      circle.centre.y + circle.radius * std::cos(angle)};
            if (DistanceToPath(position, ROAD) > 130)
                placer.AddProp(PROP_STONE, position, angle * 57.3f,
                               1 + 0.6f * HashFraction(i, circle.stoneCount, 91), -8);
        }
    constexpr f32 MIN_TREE_DISTANCE = 80;                            // trunks do not touch
    for (u32 i = 0, remaining = 400; i < 20000 && remaining; ++i) {  // groves
        const Coord2f position = {(HashFraction(i, 1, 91) - 0.5f) * 17000,
                                  (HashFraction(i, 2, 91) - 0.5f) * 19000};
        if (map->GroundHeight(position) < 90 || !isFree(position, 260) ||
            TerrainNoise(position.x, position.y, 1700, 2, 96) < 0.18f ||
            placer.IsNearTree(position, MIN_TREE_DISTANCE))
            continue;
        --remaining;
        constexpr PropFile KINDS[] = {PROP_PINE, PROP_OAK, PROP_BIRCH, PROP_OAK, PROP_ELM, PROP_OAK};
        placer.AddTree(KINDS[i % std::size(KINDS)], position, 0.85f + 0.4f * HashFraction(i, 3, 91));
    }
    for (u32 i = 0; i < 320; ++i) {
        const Coord2f position = {(HashFraction(i, 4, 91) - 0.5f) * 17000,
                                  (HashFraction(i, 5, 91) - 0.5f) * 19000};
        if (map->GroundHeight(position) < 8 || !isFree(position, 170)) continue;
        const f32 degrees = HashFraction(i, 6, 91) * 360, scale = 0.7f + HashFraction(i, 7, 91);
        if (i % 2 && map->GroundHeight(position) > 60)
            placer.AddProp(PROP_BUSH, position, degrees, scale, -5);
        else
            placer.AddRock(position, degrees, scale, -5);
    }
    for (const Coord2f & position : {Coord2f{480, -5600}, {-620, -1500}, {560, 2900}})
        placer.AddCampfire(position), placer.AddProp(PROP_CRATE, {position.x + 80, position.y + 30}, 30);
    placer.AddProp(PROP_SIGNPOST, {240, -8700}, 315);  // points to the village
    placer.AddExitMarkers(PROP_BANNER_WAVE, WILDS_EXIT);
}

}  // namespace

void WriteDownsMap(const std::function<void(const MapFile &)> & renderImages) {
    MapFile map({10, 10}, GROUNDS);
    map.MakeGround(HeightAt, GroundTypeAt);
    AddProps(&map);
    map.walkableStarts = {{0, -3000}};
    map.camera = {-1500, -8600, 700};
    map.cameraTarget = {-300, -6500, 150};
    MapWeather & weather = map.weather;
    weather.fogColor = {0.70f, 0.78f, 0.84f};
    weather.fogStart = 3500, weather.fogEnd = 22000;
    weather.ambientColor = {0.74f, 0.82f, 0.95f, 0.73f};
    weather.sunColor = {1, 0.94f, 0.80f, 0.88f};
    weather.wind = 500;
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS_FAIR, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN, weather.waterColor = {0.06f, 0.30f, 0.38f, 0.80f};
    map.regions = {{.weather = MakeNightWeather(weather), .tag = MAP_WEATHER_DUSK},
                   {.weather = weather, .tag = MAP_WEATHER_DAY}};
    map.ambience = SOUND_WILDS, map.music = SOUND_WORLD_MUSIC;
    map.reflections = {{.point = {0, 0, -300},
                        .isForCharacters = true,
                        .color = MakeSkyReflection(REFLECTED_MORNING, {0.32f, 0.34f, 0.22f})}};
    const std::vector<MapPlant> meadow = MakeMeadowPlants(0.14f);
    constexpr f32 EDGE = 10000;
    map.plantZones = {{meadow, {{-EDGE, EDGE}, {EDGE, EDGE}, {EDGE, 0}, {-EDGE, 0}}},
                      {meadow, {{-EDGE, 0}, {EDGE, 0}, {EDGE, -EDGE}, {-EDGE, -EDGE}}}};
    map.Write(MAP_DOWNS);
    renderImages(map);
}
