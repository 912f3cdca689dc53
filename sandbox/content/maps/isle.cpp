// Guild halls: a green island in the morning sun, with a long house on its top.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

constexpr f32 GROUND_HEIGHT = 150, SEABED_HEIGHT = -300;
const std::vector<Coord2f> PATH = {{0, -900}, {0, 480}};

f32 DistanceFromCentre(f32 x, f32 y) {
    return std::hypot(x * 0.9f, y) + 120 * TerrainNoise(x, y, 900, 2, 61);
}

f32 HeightAt(f32 x, f32 y) {
    const f32 centreDistance = DistanceFromCentre(x, y);
    // A meadow, a slope to the beach, and a wooded hill in the north.
    const f32 hill = 420 * SmoothStep(620, 1250, y) * SmoothStep(1900, 1300, centreDistance) *
                     SmoothStep(1500, 700, std::fabs(x));
    const f32 beach = BeachHeight(1866 - centreDistance);
    return LimitWadingDepth(
        std::max(Mix(GROUND_HEIGHT + hill, beach, SmoothStep(1150, 1750, centreDistance)), SEABED_HEIGHT));
}

u32 GroundTypeAt(f32 x, f32 y) {
    if (DistanceToPath({x, y}, PATH) < 100 || std::hypot(x, y) < 260) return GROUND_PAVING;
    if (IsNearChest(x, y, MAP_ISLE)) return GROUND_DIRT;
    const f32 height = HeightAt(x, y);
    if (height < 42 + 26 * TerrainNoise(x, y, 260, 2, 64)) return GROUND_SAND;
    if (height < 80) return GROUND_DRY_GRASS;
    return NaturalGroundAt(x, y, height, SlopeAt(x, y, HeightAt) * 0.7f);  // less erosion under trees
}

void AddProps(MapFile * map) {
    PropPlacer placer(map);
    // Arguments: prop, position, degrees, scale, height above the ground.
    placer.AddProp(PROP_WELL, {0, 0});
    placer.AddProp(PROP_HOUSE, {0, 640}, 180, 1.9f, -4);
    u16 bannerId = 0;
    for (const f32 side : {1.0f, -1.0f}) {
        placer.AddHouse({side * 260, 600}, 180 + side * 24, 1.1f);
        placer.AddHouse({side * 500, 30}, side > 0 ? 270.0f : 90.0f);
        placer.AddTower({side * 210, -880}, 180);
        for (const f32 y : {360.0f, 200.0f, -720.0f, -840.0f})
            map->SetPropId(placer.AddProp(PROP_BANNER, {side * 130, y}, 180), ++bannerId);
        for (u32 i = 0; i < 5; ++i)
            placer.AddProp(PROP_FENCE, {side * (290 + 94 * static_cast<f32>(i)), -860}, 0);
    }
    for (const f32 y : {290.0f, 130.0f, -670.0f, -780.0f}) placer.AddLanternPair({112, y}, {-112, y});
    placer.AddCampfire({-230, 250});
    constexpr f32 MIN_TREE_DISTANCE = 120;
    for (u32 i = 0, remaining = 90; i < 4000 && remaining; ++i) {
        const Coord2f position = {(HashFraction(i, 1, 6) - 0.5f) * 3400,
                                  (HashFraction(i, 2, 6) - 0.5f) * 3400};
        const f32 height = map->GroundHeight(position);
        if (std::hypot(position.x, position.y - 100) < 720 || height < 70 ||
            DistanceToPath(position, PATH) < 260 || placer.IsNearTree(position, MIN_TREE_DISTANCE))
            continue;
        if (height < GROUND_HEIGHT + 30 && i % 4) continue;  // only a few on the meadow
        --remaining;
        placer.AddTree(i % 3 ? PROP_PINE : PROP_OAK, position, 0.8f + 0.5f * HashFraction(i, 3, 6));
    }
}

}  // namespace

void WriteIsleMap(const std::function<void(const MapFile &)> & renderImages) {
    MapFile map({4, 4}, GROUNDS);
    map.MakeGround(HeightAt, GroundTypeAt);
    AddProps(&map);
    map.walkableStarts = {{0, -300}};
    map.camera = {-1100, -2300, 700};
    map.cameraTarget = {60, 200, 160};

    MapWeather & weather = map.weather;
    weather.fogColor = {0.78f, 0.80f, 0.78f};
    weather.fogStart = 2500, weather.fogEnd = 12000;
    weather.ambientColor = {0.74f, 0.82f, 0.96f, 0.72f};
    weather.sunColor = {1, 0.92f, 0.74f, 0.90f};
    weather.bloom = 0.15f;
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN;
    map.regions = {{.weather = MakeNightWeather(weather), .tag = MAP_WEATHER_DUSK},
                   {.weather = weather, .tag = MAP_WEATHER_DAY}};

    map.shores = {TraceShore({0, 0}, 0, 360, HeightAt)};
    map.ambience = SOUND_WILDS, map.music = SOUND_WORLD_MUSIC;
    map.sounds = {{.file = SOUND_SHORE, .point = {0, -1700}, .innerRadius = 500, .outerRadius = 1200}};
    map.reflections = {{.point = {0, 0, -240},
                        .isForCharacters = true,
                        .color = MakeSkyReflection(REFLECTED_MORNING, {0.32f, 0.34f, 0.22f})}};
    map.plantZones = {{MakeMeadowPlants(0.25f), {{-1300, 1300}, {-170, 1300}, {-170, -1300}, {-1300, -1300}}},
                      {MakeMeadowPlants(0.25f), {{170, 1300}, {1300, 1300}, {1300, -1300}, {170, -1300}}}};
    map.Write(MAP_ISLE);
    renderImages(map);
}
