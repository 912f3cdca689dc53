// High Tarn: a snowy fort at a cold lake.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

TownPlan TarnPlan() {
    TownPlan plan = {.file = MAP_TARN};
    plan.road[0] = {0, -1000};
    plan.groundHeight = 44, plan.shoreY = -1150, plan.quayHalfWidth = 200;
    plan.squareCentre = {0, 420}, plan.terraces = {{.y = 0, .rise = 130}};
    plan.hillHeightFactor = 1.4f, plan.treeCount = 300;
    plan.otherTree = PROP_PINE, plan.bush = PROP_ROCK, plan.hasHedges = false;
    plan.groundReplacements = {{GROUND_GRASS, GROUND_SNOW},     {GROUND_MEADOW, GROUND_SNOW},
                               {GROUND_DRY_GRASS, GROUND_THAW}, {GROUND_HEATH, GROUND_THAW},
                               {GROUND_SCREE, GROUND_ROCK},     {GROUND_SAND, GROUND_ROCK}};
    plan.propReplacements = {{PROP_PINE, PROP_PINE_SNOW},
                             {PROP_ROCK, PROP_ROCK_SNOW},
                             {PROP_HOUSE_GREY, PROP_HOUSE_SNOW},
                             {PROP_TOWER, PROP_TOWER_SNOW},
                             {PROP_WALL, PROP_WALL_SNOW}};
    plan.exitMarker = PROP_BANNER_PEAK;
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.56f, 0.62f, 0.58f};
    weather.fogStart = 900, weather.fogEnd = 8000;
    weather.ambientColor = {0.74f, 0.82f, 0.96f, 0.80f};
    weather.sunColor = {0.90f, 0.94f, 1, 0.60f};
    weather.sky = SKY_MARSH, weather.clouds = SKY_CLOUDS_MARSH;
    weather.waterPattern = WATER_PATTERN, weather.waterColor = {0.06f, 0.14f, 0.20f, 0.92f};
    plan.reflection = MakeSkyReflection(REFLECTED_MARSH, {0.50f, 0.52f, 0.54f});
    return plan;
}
