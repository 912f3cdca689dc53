// Reedgate Camp: the last camp before the wilds, among reeds and pools at dusk.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

TownPlan ReedgatePlan() {
    TownPlan plan = {.file = MAP_REEDGATE};
    plan.groundHeight = 32, plan.shoreY = -1150, plan.quayHalfWidth = 0;
    plan.road = {{0, -1100}, {-30, -600}, {40, 0},      {-90, 700},
                 {0, 1400},  {60, 2000},  {-120, 2600}, {40, 3300}};
    plan.squareCentre = {0, -350}, plan.squareRadius = 280;
    plan.adjustHeight = [=](f32 x, f32 y, f32 baseHeight) {  // pools, except around the camp and the road
        constexpr f32 MIN_HEIGHT = -24;
        const f32 clearance = std::min(std::hypot(x, y + 300) - 640, DistanceToPath({x, y}, plan.road) - 190),
                  weight = SmoothStep(0, 260, clearance) * SmoothStep(200, 600, y - plan.shoreY) *
                           SmoothStep(2100, 1500, y);
        // The beds continue to fall below the water's edge, so that interpolation between tiles keeps its shape.
        const f32 pool =
            baseHeight - 300 * weight * std::max(0.0f, RotatedTerrainNoise(x, y, 520, 1, 73) + 0.02f);
        return std::max(pool, std::min(baseHeight, MIN_HEIGHT));
    };
    plan.hillHeightFactor = 0.4f, plan.treeCount = 90;
    plan.groundReplacements = {{GROUND_PAVING, GROUND_DIRT}, {GROUND_SAND, GROUND_DRY_GRASS}};
    plan.plants = {
        {.files = {PROP_REEDS}, .radius = 4, .density = 0.36f, .pattern = 1, .flags = ZONE_AT_ANY_HEIGHT},
        {.files = {PROP_GRASS}, .radius = 2, .density = 0.30f}};
    plan.exitMarker = PROP_BANNER_REED;
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.36f, 0.36f, 0.44f};
    weather.fogStart = 700, weather.fogEnd = 8000;
    weather.ambientColor = {0.60f, 0.66f, 0.90f, 0.70f};
    weather.sunColor = {1, 0.64f, 0.42f, 0.65f};
    weather.bloom = 0.25f;
    weather.sky = SKY_EVENING, weather.clouds = SKY_CLOUDS_EVENING;
    weather.isStill = true;
    weather.waterPattern = WATER_PATTERN, weather.waterColor = {0.08f, 0.13f, 0.16f, 0.85f};
    plan.reflection = MakeSkyReflection({{0.24f, 0.32f, 0.50f}, {0.50f, 0.42f, 0.42f}, {1, 0.66f, 0.40f}},
                                        {0.24f, 0.24f, 0.20f});
    return plan;
}
