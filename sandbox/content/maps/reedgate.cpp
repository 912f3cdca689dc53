// Reedgate Camp: the last fires before the wilds, among reeds and pools, at dusk.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

TownPlan ReedgatePlan() {
    TownPlan plan = {.file = MAP_REEDGATE};
    plan.ground = 32, plan.shore = -1150, plan.quayHalf = 100;
    plan.road = {{0, -1100}, {-30, -600}, {40, 0},      {-90, 700},
                 {0, 1400},  {60, 2000},  {-120, 2600}, {40, 3300}};
    plan.square = {0, -350}, plan.squareReach = 280;
    plan.shape = [=](f32 x, f32 y, f32 land) {  // pools, but for where people live and walk
        constexpr f32 DEEPEST = -24;
        const f32 dry = std::min(std::hypot(x, y + 300) - 640, WayFrom({x, y}, plan.road) - 190),
                  share = SmoothStep(0, 260, dry) * SmoothStep(200, 600, y - plan.shore) * SmoothStep(2100, 1500, y);
        // Their beds go on falling behind the water's edge: between tiles it bends no more than it should.
        const f32 pool = land - 300 * share * std::max(0.0f, Patches(x, y, 520, 1, 73) + 0.02f);
        return std::max(pool, std::min(land, DEEPEST));
    };
    plan.hills = 0.4f, plan.trees = 90;
    plan.instead = {{GROUND_PAVING, GROUND_DIRT}, {GROUND_SAND, GROUND_DRY_GRASS}};
    plan.plants = {{{PROP_REEDS}, 4, 0.36f, 0, 1, ZONE_AT_ANY_HEIGHT}, {{PROP_GRASS}, 2, 0.30f}};
    MapWeather & dusk = plan.light;
    dusk.fog = {0.36f, 0.36f, 0.44f};
    dusk.fogStart = 700, dusk.fogEnd = 8000;
    dusk.ambient = {0.60f, 0.66f, 0.90f, 0.70f};
    dusk.sun = {1, 0.64f, 0.42f, 0.65f};
    dusk.bloom = 0.25f;
    dusk.sky = SKY_EVENING, dusk.clouds = SKY_CLOUDS_EVENING;
    dusk.isStill = true;
    dusk.waterPattern = WATER_PATTERN, dusk.water = {0.08f, 0.13f, 0.16f, 0.85f};
    plan.mirror =
        SkyLook({{0.24f, 0.32f, 0.50f}, {0.50f, 0.42f, 0.42f}, {1, 0.66f, 0.40f}}, {0.24f, 0.24f, 0.20f});
    return plan;
}
