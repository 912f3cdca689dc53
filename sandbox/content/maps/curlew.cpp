// Curlew Sound: a village on an island. Houses surround a green, and the sea is in sight on three sides.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

TownPlan CurlewPlan() {
    TownPlan plan = {.file = MAP_CURLEW};
    plan.groundHeight = 60, plan.shoreY = -1300, plan.quayHalfWidth = 240;
    plan.road = {{0, -1150}, {0, -300},    {40, 300},  {0, 900}, {0, 1500},
                 {60, 2000}, {-120, 2600}, {40, 3300}, {0, 3900}};
    plan.roadHalfWidth = 80, plan.squareRadius = 190, plan.pavedUntilY = 640;
    plan.lanes = {{{0, -460},
                   {-330, -330},
                   {-460, 0},
                   {-330, 330},
                   {0, 460},
                   {330, 330},
                   {460, 0},
                   {330, -330},
                   {0, -460}},
                  {{460, 0}, {900, 160}, {1300, 60}},
                  {{-460, 0}, {-900, -200}, {-1300, -160}}};
    plan.adjustHeight = [](f32 x, f32 y,
                           f32 baseHeight) {  // an island narrower than the exit, with dunes in the north
        const f32 coastDistance = 1680 + 380 * TerrainNoise(x, y, 1500, 2, 91) - std::fabs(x);
        return LimitWadingDepth(std::max(-700.0f, std::min(baseHeight, BeachHeight(coastDistance))));
    };
    plan.shoreTraces = {{{0, 0}, 60, 160}, {{0, 0}, 200, 300}, {{0, 3000}, 41, 138}, {{0, 3000}, 222, 319}};
    plan.hillHeightFactor = 0.4f, plan.treeCount = 70;
    plan.groundReplacements = {{GROUND_HEATH, GROUND_DRY_GRASS}};
    plan.exitMarker = PROP_BANNER_WAVE;
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.70f, 0.78f, 0.84f};
    weather.fogStart = 3500, weather.fogEnd = 18000;
    weather.ambientColor = {0.76f, 0.84f, 0.96f, 0.74f};
    weather.sunColor = {1, 0.93f, 0.78f, 0.92f};
    weather.bloom = 0.15f;
    weather.wind = 400;
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN, weather.waterColor = {0.06f, 0.30f, 0.38f, 0.80f};
    plan.reflection = MakeSkyReflection(REFLECTED_MORNING, {0.32f, 0.34f, 0.22f});
    return plan;
}
