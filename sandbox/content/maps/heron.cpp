// Heron Weir: huts on stilts where a river slows down, in its mist. Planks lead from a deck to the land.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"
#include "sandbox/content/things/deck.h"

TownPlan HeronPlan() {
    constexpr f32 BANK = DECK_EDGE[0].y;  // there the way to the deck begins
    TownPlan plan = {.file = MAP_HERON};
    plan.ground = DECK_HEIGHT, plan.quayHalf = 0, plan.hasSurf = false;
    plan.square = {0, -420}, plan.squareReach = 520;
    plan.road[0] = plan.square, plan.roadReach = 120, plan.pavedTo = BANK - DECK_END / 2;
    plan.shape = [=](f32 x, f32 y, f32 land) {
        if (IsOnDeck(x, y)) return plan.ground;
        const f32 river =
            SmoothStep(760, 420, y + 160 * Hills(x, y, 600, 2, 72)) * SmoothStep(2600, 1900, std::fabs(x));
        const f32 bed = Mix(land, -24 + 14 * Hills(x, y, 420, 2, 71), river);
        bool isBeside = false;  // there it is deep: nobody steps down
        for (const f32 right : {-MAP_TILE_SIZE, 0.0f, MAP_TILE_SIZE})
            for (const f32 up : {-MAP_TILE_SIZE, 0.0f, MAP_TILE_SIZE})
                isBeside |= IsOnDeck(x + right, y + up);
        if (isBeside && (bed < 0 || y < BANK)) return -260.0f;
        return Mix(plan.ground, bed,
                   SmoothStep(0, MAP_TILE_SIZE, WayFrom({x, y}, {{0, BANK}, {0, 1500}}) - MAP_TILE_SIZE));
    };
    plan.build = [](MapFile * map) {
        map->AddProp(PROP_DECK, {0, 0});
        // Half tiles lie apart, and somebody stands there.
        for (const Coord2f & at : {Coord2f{-240, -624}, {240, -624}, {-240, -240}, {240, -240}})
            map->starts.push_back(at);
    };
    plan.hills = 0.5f, plan.paving = TILE_PLANKS;
    plan.instead = {{GROUND_SAND, GROUND_DRY_GRASS}};
    plan.plants = {{{PROP_REEDS}, 4, 0.12f, 0, 1, ZONE_AT_ANY_HEIGHT}, {{PROP_GRASS}, 2, 0.3f}};
    plan.tree = PROP_OAK, plan.trees = 30;
    MapWeather & mist = plan.light;
    mist.fog = {0.70f, 0.74f, 0.72f};
    mist.fogStart = 300, mist.fogEnd = 4800;
    mist.ambient = {0.76f, 0.84f, 0.88f, 0.80f};
    mist.sun = {1, 0.96f, 0.84f, 0.55f};
    mist.sky = SKY_MARSH, mist.clouds = SKY_CLOUDS_MARSH;
    mist.isStill = true;
    mist.waterPattern = WATER_PATTERN, mist.water = {0.12f, 0.20f, 0.17f, 0.80f};
    plan.mirror = SkyLook(REFLECTED_MARSH, {0.34f, 0.38f, 0.28f});
    return plan;
}
