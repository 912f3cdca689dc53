// Heron Weir: huts on stilts in a slow river, in the mist. A boardwalk leads from the deck to the land.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"
#include "sandbox/content/objects/deck.h"

TownPlan HeronPlan() {
    constexpr f32 BANK_Y = DECK_EDGE[0].y;  // the boardwalk to the deck begins here
    // Multiples of 16 below the deck. Map files round other heights, together with those of the ground next to them,
    // which would rise through the planks.
    constexpr f32 RIVER_BED = DECK_HEIGHT - 64, DEEP_WATER = DECK_HEIGHT - 304;
    TownPlan plan = {.file = MAP_HERON};
    plan.groundHeight = DECK_HEIGHT, plan.quayHalfWidth = 0, plan.hasSurf = false;
    plan.squareCentre = {0, -420}, plan.squareRadius = 520;
    plan.road[0] = plan.squareCentre, plan.roadHalfWidth = 120, plan.pavedUntilY = BANK_Y - MAP_TILE_SIZE;
    plan.adjustHeight = [=](f32 x, f32 y, f32 baseHeight) {
        if (IsOnDeck(x, y)) return plan.groundHeight;
        const f32 river = SmoothStep(760, 420, y + 160 * TerrainNoise(x, y, 600, 2, 72)) *
                          SmoothStep(2600, 1900, std::fabs(x));
        const f32 riverBed = Mix(baseHeight, RIVER_BED, river);
        bool isBesideDeck = false;  // deep water next to the deck, so that nobody steps off
        for (const f32 offsetX : {-MAP_TILE_SIZE, 0.0f, MAP_TILE_SIZE})
            for (const f32 offsetY : {-MAP_TILE_SIZE, 0.0f, MAP_TILE_SIZE})
                isBesideDeck |= IsOnDeck(x + offsetX, y + offsetY);
        if (isBesideDeck && (riverBed < 0 || y < BANK_Y)) return DEEP_WATER;
        return Mix(
            plan.groundHeight, riverBed,
            SmoothStep(0, MAP_TILE_SIZE, DistanceToPath({x, y}, {{0, BANK_Y}, {0, 1500}}) - MAP_TILE_SIZE));
    };
    plan.addProps = [](MapFile * map) {
        map->AddProp(PROP_DECK, {0, 0});
        // Isolated half tiles of the deck, where NPCs stand.
        for (const Coord2f & position : {Coord2f{-240, -624}, {240, -624}, {-240, -240}, {240, -240}})
            map->walkableStarts.push_back(position);
    };
    plan.hillHeightFactor = 0.5f, plan.paving = TILE_PLANKS;
    plan.groundReplacements = {{GROUND_SAND, GROUND_DRY_GRASS}};
    plan.plants = {
        {.files = {PROP_REEDS}, .radius = 4, .density = 0.12f, .pattern = 1, .flags = ZONE_AT_ANY_HEIGHT},
        {.files = {PROP_GRASS}, .radius = 2, .density = 0.3f}};
    plan.tree = PROP_OAK, plan.treeCount = 30;
    plan.exitMarker = PROP_REED_LAMP;  // visible in the mist
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.70f, 0.74f, 0.72f};
    weather.fogStart = 300, weather.fogEnd = 4800;
    weather.ambientColor = {0.76f, 0.84f, 0.88f, 0.80f};
    weather.sunColor = {1, 0.96f, 0.84f, 0.55f};
    weather.sky = SKY_MARSH, weather.clouds = SKY_CLOUDS_MARSH;
    weather.isStill = true;
    weather.waterPattern = WATER_PATTERN, weather.waterColor = {0.12f, 0.20f, 0.17f, 0.80f};
    plan.reflection = MakeSkyReflection(REFLECTED_MARSH, {0.34f, 0.38f, 0.28f});
    return plan;
}
