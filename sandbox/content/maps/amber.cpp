// Amber Stair: a southern harbour at noon. A stair climbs from the quay over four terraces.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

static void AddGroves(MapFile * map) {  // rows of young trees beside the terraces
    PropPlacer placer(map);
    for (f32 y = -900; y < 900; y += 260)
        for (f32 x = 1200; x < 2000; x += 230)
            for (const f32 side : {1.0f, -1.0f}) placer.AddTree(PROP_OAK, {side * x, y + 0.12f * x}, 0.55f);
}

static void AddBoats(MapFile * map) {
    constexpr struct {
        Coord2f position;
        f32 degrees, scale;
    } BOATS[] = {{{300, -1801}, 268, 1},  // beside the quay, but not where the camera is when players arrive
                 {{-430, -1799}, 88, 0.9f},
                 {{-700, -2160}, 40, 1.4f},  // at anchor
                 {{640, -2420}, 215, 1.6f}};
    PropPlacer placer(map);
    for (const auto & [position, degrees, scale] : BOATS)
        placer.AddProp(PROP_BOAT, position, degrees, scale, -map->GroundHeight(position));
}

TownPlan AmberPlan() {
    TownPlan plan = {.file = MAP_AMBER};
    plan.road = {{0, -1700}, {0, 1500}, {60, 2000}, {-120, 2600}, {40, 3300}, {0, 3900}};
    plan.groundHeight = 40, plan.shoreY = -1800, plan.quayHalfWidth = 660;
    // y, rise of the ground
    plan.terraces = {{-960, 130}, {-480, 130}, {0, 130}, {480, 130}};
    plan.squareCentre = {0, 860}, plan.wall = PROP_WALL_GOLD, plan.stair = PROP_STAIR_GOLD,
    plan.quay = PROP_QUAY_GOLD;
    plan.hillHeightFactor = 0.7f, plan.windHeightBonus = 500;
    plan.tree = PROP_OAK, plan.treeCount = 90;
    plan.paving = TILE_SANDSTONE, plan.addProps = [](MapFile * map) { AddGroves(map), AddBoats(map); };
    plan.groundReplacements = {
        {GROUND_GRASS, GROUND_DRY_GRASS}, {GROUND_MEADOW, GROUND_DRY_GRASS}, {GROUND_HEATH, GROUND_SAND}};
    plan.exitMarker = PROP_BANNER_SUN;
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.60f, 0.71f, 0.82f};
    weather.fogStart = 4000, weather.fogEnd = 22000;
    weather.ambientColor = {0.80f, 0.80f, 0.90f, 0.74f};
    weather.sunColor = {1, 0.88f, 0.62f, 1};
    weather.bloom = 0.2f;
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN;
    weather.waterColor = {0.05f, 0.36f, 0.42f, 0.93f};
    plan.reflection = MakeSkyReflection(REFLECTED_MORNING, {0.42f, 0.36f, 0.24f});
    return plan;
}
