// Heron Weir: huts on stilts where a river slows down, in its mist. Planks lead from a deck to the land.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

TownPlan HeronPlan() {
    TownPlan plan = {.file = MAP_HERON};
    plan.ground = 36, plan.quayHalf = 0;
    plan.square = {0, -420}, plan.squareReach = 440;
    plan.road[0] = plan.square;
    plan.shape = [=](f32 x, f32 y, f32 land) {
        const f32 dry = std::min(std::hypot(x - plan.square.x, y - plan.square.y) - 350,
                                 WayFrom({x, y}, {plan.square, {0, 1500}}) - MAP_TILE);
        const f32 bed = -24 + 14 * Hills(x, y, 420, 2, 71);
        const f32 river =
            Smooth(760, 420, y + 160 * Hills(x, y, 600, 2, 72)) * Smooth(2600, 1900, std::fabs(x));
        return Mix(plan.ground, Mix(land, bed, river), Smooth(0, MAP_TILE, dry));
    };
    plan.hills = 0.5f, plan.paving = TILE_PLANKS;
    plan.instead = {{GROUND_SAND, GROUND_DRY_GRASS}};
    plan.plants = {{{PROP_REEDS}, 4, 0.35f, 0, 1, ZONE_AT_ANY_HEIGHT}, {{PROP_GRASS}, 2, 0.3f}};
    plan.tree = PROP_OAK, plan.trees = 60;
    MapWeather & mist = plan.light;
    mist.fog = {0.70f, 0.74f, 0.72f};
    mist.fogStart = 300, mist.fogEnd = 4800;
    mist.ambient = {0.76f, 0.84f, 0.88f, 0.80f};
    mist.sun = {1, 0.96f, 0.84f, 0.55f};
    mist.saturation = 0.9f;
    mist.sky = SKY_MARSH, mist.clouds = SKY_CLOUDS_MARSH;
    mist.isStill = true;
    mist.waterPattern = WATER_PATTERN, mist.water = {0.12f, 0.20f, 0.17f, 0.80f};
    plan.mirror =
        SkyLook({0.34f, 0.44f, 0.47f}, {0.56f, 0.62f, 0.58f}, {0.80f, 0.82f, 0.70f}, {0.34f, 0.38f, 0.28f});
    return plan;
}
