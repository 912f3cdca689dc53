// Heron Weir: huts on stilts where a river slows down, in its mist. Planks lead from a deck to the land.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"

constexpr f32 BANK = 600;  // north of it the way to the deck runs over land

// Of tiles, so that its edge lies on theirs
static bool IsOnDeck(f32 x, f32 y) {
    constexpr Coord2f MIDDLE = {0, -4.5f * MAP_TILE};
    const f32 across = std::fabs(x) / MAP_TILE, along = std::fabs(y - MIDDLE.y) / MAP_TILE;
    return (across <= 2 && along <= 3.5f) || (across <= 3 && along <= 2.5f) ||
           (across <= 4 && along <= 1.5f) || (across <= 1 && y > MIDDLE.y && y <= BANK);
}

static void BuildEdge(MapFile * map) {
    constexpr f32 HALF = MAP_TILE / 2, SHALLOW = -20;
    constexpr Coord2f WAYS[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
    const auto corners = [](f32 x, f32 y) {  // of a tile, that lie on the deck
        return IsOnDeck(x - HALF, y - HALF) + IsOnDeck(x + HALF, y - HALF) + IsOnDeck(x - HALF, y + HALF) +
               IsOnDeck(x + HALF, y + HALF);
    };
    // Beams that meet do not lie at one height: they would shine through each other.
    const auto lift = [](f32 along) { return std::remainder(along, 2 * MAP_TILE) > 0 ? 0.4f : 0.0f; };
    for (f32 x = -4.5f * MAP_TILE; x < 5 * MAP_TILE; x += MAP_TILE)
        for (f32 y = -8.5f * MAP_TILE; y < BANK; y += MAP_TILE)
            for (u32 side = 0; side < 4; ++side) {
                const auto [right, up] = WAYS[side];
                const f32 turn = 90 * static_cast<f32>(side);
                const i32 count = corners(x, y);
                if (count == 3 && !IsOnDeck(x + (right + up) * HALF, y + (up - right) * HALF))
                    map->Add(PROP_DECK_CORNER, {x, y}, turn + 45, 1,
                             DECK_HEIGHT + 0.2f + lift(x) - map->HeightOf({x, y}));
                if (count == 4 && corners(x + right * MAP_TILE, y + up * MAP_TILE) == 2 &&
                    map->HeightOf({x + right * 1.5f * MAP_TILE, y + up * 1.5f * MAP_TILE}) < SHALLOW)
                    map->Add(PROP_DECK, {x + right * HALF, y + up * HALF}, turn, 1, lift(side % 2 ? y : x));
            }
    // Somebody stands close to them.
    for (const Coord2f & at : {Coord2f{-240, -624}, {240, -624}, {-240, -240}, {240, -240}})
        map->starts.push_back(at);
}

TownPlan HeronPlan() {
    TownPlan plan = {.file = MAP_HERON};
    plan.ground = DECK_HEIGHT, plan.quayHalf = 0;
    plan.square = {0, -420}, plan.squareReach = 520;
    plan.road[0] = plan.square, plan.roadReach = 120, plan.pavedTo = BANK;
    plan.shape = [=](f32 x, f32 y, f32 land) {
        if (IsOnDeck(x, y)) return plan.ground;
        const f32 river =
            Smooth(760, 420, y + 160 * Hills(x, y, 600, 2, 72)) * Smooth(2600, 1900, std::fabs(x));
        const f32 bed = Mix(land, -24 + 14 * Hills(x, y, 420, 2, 71), river);
        bool isBeside = false;  // there it is deep: nobody steps down
        for (const f32 right : {-MAP_TILE, 0.0f, MAP_TILE})
            for (const f32 up : {-MAP_TILE, 0.0f, MAP_TILE}) isBeside |= IsOnDeck(x + right, y + up);
        if (isBeside && bed < 0) return -150.0f;
        return Mix(plan.ground, bed, Smooth(0, MAP_TILE, WayFrom({x, y}, {{0, BANK}, {0, 1500}}) - MAP_TILE));
    };
    plan.build = BuildEdge;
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
    plan.mirror =
        SkyLook({0.34f, 0.44f, 0.47f}, {0.56f, 0.62f, 0.58f}, {0.80f, 0.82f, 0.70f}, {0.34f, 0.38f, 0.28f});
    return plan;
}
