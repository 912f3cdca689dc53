// Tideturn Yard: a ring of stands on the beach, open to the sea and to the road.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

static void AddStands(MapFile * map) {
    constexpr u32 SECTIONS = 14;
    constexpr f32 STANDS_RADIUS = 520, BANNER_RADIUS = 455, ANGLE_STEP = 6.2832f / SECTIONS,
                  DEGREES_PER_RADIAN = 57.2958f;
    PropPlacer placer(map);
    for (u32 i = 0; i < SECTIONS; ++i) {
        const f32 angle = ANGLE_STEP * static_cast<f32>(i), bannerAngle = angle + ANGLE_STEP / 2;
        placer.AddProp(PROP_BANNER_WAVE,
                       {BANNER_RADIUS * std::sin(bannerAngle), BANNER_RADIUS * std::cos(bannerAngle)},
                       bannerAngle * DEGREES_PER_RADIAN + 180);
        if (i % (SECTIONS / 2))  // gaps in the north and in the south
            placer.AddProp(PROP_STANDS, {STANDS_RADIUS * std::sin(angle), STANDS_RADIUS * std::cos(angle)},
                           angle * DEGREES_PER_RADIAN + 180);
    }
    for (const f32 y : {650.0f, -650.0f}) placer.AddLanternPair({130, y}, {-130, y});
}

TownPlan TideturnPlan() {
    TownPlan plan = {.file = MAP_TIDETURN};
    plan.groundHeight = 44, plan.shoreY = -900, plan.quayHalfWidth = 0;
    // also around the headlands on both sides
    plan.shoreTraces = {{{0, 0}, 58, 307}, {{-2700, 2600}, 138, 340}, {{3000, 2600}, 20, 220}};
    plan.road[0] = {0, 0};
    plan.adjustHeight = [=](f32 x, f32 y, f32 baseHeight) {  // a tidal flat
        // The coast is irregular.
        const f32 bend = 500 * TerrainNoise(x, y, 1500, 2, 75), coastDistance = std::fabs(x) + bend;
        const f32 flats =
            26 + 18 * RotatedTerrainNoise(x, y, 760, 1, 74) - 0.14f * std::max(0.0f, coastDistance - 1500);
        const f32 bankWeight = SmoothStep(1000, 720, std::hypot(x, y));
        return Mix(Mix(LimitWadingDepth(std::min(flats, baseHeight)), baseHeight,
                       SmoothStep(1000, 2100, y + bend) * SmoothStep(5200, 3600, coastDistance)),
                   std::min(plan.groundHeight, baseHeight), bankWeight);
    };
    plan.windHeightBonus = 300, plan.plants = {};
    plan.groundReplacements = {{GROUND_PAVING, GROUND_SAND},
                               {GROUND_GRASS, GROUND_SAND},
                               {GROUND_MEADOW, GROUND_SAND},
                               {GROUND_DIRT, GROUND_SAND}};
    plan.treeCount = 40, plan.addProps = AddStands;
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.70f, 0.78f, 0.84f};
    weather.fogStart = 3000, weather.fogEnd = 16000;
    weather.ambientColor = {0.76f, 0.84f, 0.96f, 0.76f};
    weather.sunColor = {1, 0.93f, 0.80f, 0.95f};
    weather.wind = 500, weather.waveHeight = 2;
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN, weather.waterColor = {0.08f, 0.30f, 0.36f, 0.80f};
    plan.reflection = MakeSkyReflection(REFLECTED_MORNING, {0.46f, 0.42f, 0.32f});
    return plan;
}
