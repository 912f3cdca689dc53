// Breakwater: a yard behind a sea wall, far out in the water. A dam leads from its gate to the mainland in the north.
// The weather is stormy, even more so at night.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

constexpr f32 GROUND_HEIGHT = 64, SEABED_HEIGHT = -260;

const std::vector<Coord2f> YARD = {{0, -420}, {0, 380}}, ISTHMUS = {{0, 300}, {0, 1500}},
                           DAM = {{0, -700}, {0, 1500}, {60, 2000}, {-140, 2700}, {0, 3500}, {0, 4200}};

f32 DistanceFromLand(f32 x, f32 y) {  // distance from the shore; negative on land
    const f32 mainland = 3600 - y + 500 * TerrainNoise(x, y, 1400, 2, 52);
    return std::min({DistanceToPath({x, y}, YARD) - 660, DistanceToPath({x, y}, ISTHMUS) - 420,
                     y > 1300 ? DistanceToPath({x, y}, DAM) - 170 : 1e6f, mainland}) +
           36 * TerrainNoise(x, y, 300, 2, 51);
}

f32 HeightAt(f32 x, f32 y) {
    const f32 hills = SmoothStep(3700, 5600, y) * (700 + 500 * TerrainNoise(x, y, 1600, 3, 53)) *
                      SmoothStep(150, 1200, DistanceToPath({x, y}, DAM));
    return Mix(GROUND_HEIGHT + hills, SEABED_HEIGHT, SmoothStep(-10, 190, DistanceFromLand(x, y)));
}

u32 GroundTypeAt(f32 x, f32 y) {
    const f32 landDistance = DistanceFromLand(x, y),
              roadDistance = DistanceToPath({x, y}, DAM) + 16 * TerrainNoise(x, y, 200, 1, 30);
    const bool isYard = y < TOWN_WALL_Y + 60;
    if (roadDistance < (isYard ? 110 : 80) || (isYard && std::hypot(x, y) < 330))
        return isYard ? GROUND_PAVING : GROUND_DIRT;
    if (landDistance > -70) return GROUND_ROCK;
    if (isYard) return TerrainNoise(x, y, 420, 2, 33) > 0 ? GROUND_DIRT : GROUND_DRY_GRASS;
    constexpr f32 WIND_HEIGHT_BONUS = 300;  // makes vegetation as sparse as at this additional height
    return NaturalGroundAt(x, y, HeightAt(x, y) + WIND_HEIGHT_BONUS, SlopeAt(x, y, HeightAt));
}

class Mole : public PropPlacer {
public:
    using PropPlacer::PropPlacer;
    void Build() { AddWalls(), AddYard(), AddExitMarkers(PROP_BANNER, TOWN_EXIT), AddRocksAndTrees(); }

private:
    void AddWalls();
    void AddYard();
    void AddRocksAndTrees();
};

void Mole::AddWalls() {
    AddGateWall(3);  // three segments on each side of the gate, so that the wall ends in the sea
    for (const f32 side : {1.0f, -1.0f}) {
        for (u32 i = 0; i < 4; ++i) {  // parapets along the narrow land
            constexpr f32 SCALE = 1, HEIGHT_OFFSET = -44;
            const Coord2f position = {side * 350, 520 + WALL_LENGTH * static_cast<f32>(i)};
            AddProp(PROP_WALL, position, side > 0 ? 90 : 270, SCALE, HEIGHT_OFFSET);
        }
        AddTower({side * 350, 1230}, side * 90);
    }
}

void Mole::AddYard() {
    AddProp(PROP_WELL, {0, 0});
    AddHouse({-500, 30}, 90), AddHouse({470, 290}, 242), AddHouse({-440, -330}, 60);
    AddTower({430, -420}, 300), AddCampfire({430, -420}, 216, 1.7f);  // a beacon for ships
    for (const f32 y : {430.0f, 670.0f, 890.0f, 1120.0f, -560.0f}) AddLanternPair({112, y}, {-112, y});
    for (const f32 x : {150.0f, -150.0f}) AddProp(PROP_BANNER, {x, 385}, 180);
    for (const Coord2f & position :
         {Coord2f{-290, 560}, {280, 740}, {-270, 960}, {420, 20}, {-180, -840}, {200, -820}}) {
        AddProp(PROP_CRATE, position, position.x),
            AddProp(PROP_CRATE, {position.x + 26, position.y + 24}, position.y);
        AddProp(PROP_BARREL, {position.x - 30, position.y + 14}, position.x);
    }
    AddCampfire({-230, 250}), AddCampfire({0, -720});
}

void Mole::AddRocksAndTrees() {
    for (u32 i = 0, remaining = 90; i < 6000 && remaining; ++i) {  // rocks against the waves
        const Coord2f position = {(HashFraction(i, 1, 8) - 0.5f) * 1700,
                                  -1200 + HashFraction(i, 2, 8) * 3300};
        if (std::fabs(DistanceFromLand(position.x, position.y) - 30) > 50 ||
            std::fabs(position.y - TOWN_WALL_Y) < 60)
            continue;
        --remaining;
        AddProp(PROP_ROCK, position, HashFraction(i, 3, 8) * 360, 0.9f + 0.9f * HashFraction(i, 4, 8), -8);
    }
    for (u32 i = 0, remaining = 60; i < 3000 && remaining; ++i) {  // woods on the mainland
        const Coord2f position = {(HashFraction(i, 5, 8) - 0.5f) * 6000, 3800 + HashFraction(i, 6, 8) * 1800};
        if (m_map->GroundHeight(position) < 50 || DistanceToPath(position, DAM) < 240) continue;
        --remaining;
        AddTree(PROP_PINE, position, 0.8f + 0.5f * HashFraction(i, 7, 8));
    }
}

}  // namespace

void WriteMoleMap(const std::function<void(const MapFile &)> & renderImages) {
    MapFile map({4, 4}, GROUNDS);
    map.MakeGround(HeightAt, GroundTypeAt);
    Mole(&map).Build();
    // on both sides of the wall, since there is no path around it
    map.walkableStarts = {{0, -300}, {40, 1800}};
    map.camera = {-1300, -1500, 520};
    map.cameraTarget = {0, 200, 60};

    MapWeather & weather = map.weather;
    weather.fogColor = {0.50f, 0.56f, 0.58f};
    weather.fogStart = 900, weather.fogEnd = 7500;
    weather.ambientColor = {0.70f, 0.80f, 0.90f, 0.78f};
    weather.sunColor = {0.90f, 0.94f, 0.92f, 0.55f};
    weather.saturation = 0.85f;
    weather.sky = SKY_MARSH, weather.clouds = SKY_CLOUDS_MARSH, weather.cloudScroll = 0.06f;
    weather.waterPattern = WATER_PATTERN;
    weather.waterColor = {0.10f, 0.19f, 0.21f, 0.88f};
    weather.waveHeight = 2;
    weather.wind = 600;
    MapWeather night = weather;  // during the mission, with the last light above the sea
    night.sky = SKY_NIGHT, night.clouds = SKY_CLOUDS_EVENING;
    night.fogColor = {0.20f, 0.22f, 0.30f};
    night.fogStart = 700, night.fogEnd = 6000;
    night.ambientColor = {0.58f, 0.64f, 0.88f, 0.62f};
    night.sunColor = {1, 0.72f, 0.52f, 0.55f};
    map.regions = {{.weather = night, .tag = MAP_WEATHER_DUSK}, {.weather = weather, .tag = MAP_WEATHER_DAY}};

    map.shores = {TraceShore({0, -50}, 40, 320, HeightAt)};
    map.ambience = SOUND_SHORE, map.music = SOUND_WORLD_MUSIC;
    map.reflections = {{.point = {0, 0, -160},
                        .isForCharacters = true,
                        .color = MakeSkyReflection(REFLECTED_MARSH, {0.30f, 0.31f, 0.28f})}};
    map.Write(MAP_MOLE);
    renderImages(map);
}
