// Hollow Quay: a harbour town in the evening, between the sea and the hills. A road leads from the quay over the square
// to the gate in the north, and on through a valley.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"
#include "sandbox/content/things/files.h"

namespace {

class Hollow : public Settlement {
public:
    using Settlement::Settlement;
    void Build() { Walls(), Square(), Quay(), Trees(); }

private:
    void Walls();
    void Square();
    void Quay();
    void Trees();
};

void Hollow::Walls() {
    constexpr u32 PIECES = 7;
    constexpr f32 END = WALL_LENGTH * (PIECES + 0.5f);
    GateWall(PIECES);
    for (const f32 side : {1.0f, -1.0f}) {
        m_map->AddScreen({side * WALL_LENGTH * 0.5f, TOWN_WALL_Y}, {side * END, TOWN_WALL_Y}, 80);
        Tower({side * (END + 30), TOWN_WALL_Y + 8}, side * 90);
        m_map->Add(PROP_BLOCK, {side * STATUE_X, STATUE_Y});
        // A hedge goes on where the wall ends
        constexpr f32 HEDGE = END + 80, HEDGE_END = HEDGE + 420, HALF = 26;
        for (f32 x = HEDGE; x <= HEDGE_END; x += 34)
            Put(PROP_BUSH, {side * x, TOWN_WALL_Y + std::fmod(x * 7, 18.0f) - 9}, x * 3, 1.1f, -3);
        m_map->AddWall({{side * HEDGE, TOWN_WALL_Y - HALF},
                        {side * HEDGE_END, TOWN_WALL_Y - HALF},
                        {side * HEDGE_END, TOWN_WALL_Y + HALF},
                        {side * HEDGE, TOWN_WALL_Y + HALF}});
    }
    Put(PROP_SIGNPOST, {190, 1830}, 225);  // where the road leaves the town's land
}

void Hollow::Square() {
    Put(PROP_WELL, {0, 0});
    // Stalls and what stands around them: each looks to its trader's place
    const struct {
        Coord2f at;
        f32 degrees;
        u32 beside;
    } STALLS[] = {{{-215, 175}, 165, PROP_CRATE},
                  {{230, 190}, 205, PROP_BARREL},
                  {{-265, -150}, 60, PROP_BARREL},
                  {{175, -215}, 350, PROP_CRATE}};
    for (const auto & [at, degrees, beside] : STALLS) {
        Put(PROP_STALL, at, degrees);
        Put(beside, {at.x + 78, at.y - 14}, degrees + 20);
    }
    Put(PROP_BARREL, {-318, 205}), Put(PROP_CRATE, {-296, 232}, 40), Put(PROP_CRATE, {330, 205}, 65);
    // Doors look to the square and to the road. Nobody has built as his neighbour did.
    const struct {
        Coord2f at;
        f32 degrees, scale = 1;
    } HOUSES[] = {{{512, 26}, 263, 1.12f},
                  {{-500, 30}, 90},
                  {{-512, 350}, 124, 1.08f},
                  {{496, 342}, 240},
                  {{-490, -310}, 60},
                  {{502, -318}, 304, 1.1f},
                  // To the gate
                  {{250, 548}, 266, 1.1f},
                  {{-240, 570}, 94},
                  {{-262, 790}, 86, 1.15f},
                  {{240, 772}, 275},
                  {{-246, 1012}, 97},
                  {{238, 1010}, 267, 1.05f},
                  // To the quay
                  {{-240, -545}, 86, 1.1f},
                  {{-250, -805}, 97},
                  {{262, -640}, 281, 1.12f},
                  // Behind them
                  {{845, 250}, 150},
                  {{-800, 330}, 245, 1.1f},
                  {{910, -390}, 40, 1.1f},
                  {{-900, -270}, 340},
                  {{560, 930}, 195, 1.15f},
                  {{-690, 850}, 170},
                  {{1060, 720}, 165},
                  {{-1010, 820}, 215, 1.1f},
                  {{720, -830}, 350},
                  {{-660, -900}, 15, 1.1f},
                  {{-1090, -860}, 330}};
    for (const auto & [at, degrees, scale] : HOUSES) House(at, degrees, scale);
    Lanterns({330, 130}, {330, -120}), Lanterns({-345, 105}, {-318, -70});
    Put(PROP_BANNER, {-150, 385}, 170), Put(PROP_BANNER, {168, -400}, 8), Put(PROP_BANNER, {398, 142}, 250);
    for (u32 i = 0; i < 4; ++i) {
        const f32 along = static_cast<f32>(i);
        Put(PROP_FENCE, {560 + 94 * along, 560});
        Put(PROP_BUSH, {-500 - 58 * along, 590 + 9 * along}, 80 * along, 1.2f, -3);
    }
    // Where a house is missing: a garden with an old tree
    for (u32 i = 0; i < 3; ++i) Put(PROP_FENCE, {172, -790 - 94 * static_cast<f32>(i)}, 90);
    for (const Coord2f & at : {Coord2f{225, -985}, {300, -1000}, {236, -800}})
        Put(PROP_BUSH, at, at.x, 1, -3);
    Tree(PROP_OAK, {300, -890}, 1.1f);
    bool isEast = false;  // posts do not face each other
    for (const f32 y : {430.0f, 670.0f, 890.0f, 1120.0f, -440.0f, -670.0f, -960.0f}) {
        const f32 shift = isEast ? 42 : -42;
        Lanterns({112, y + shift}, {-112, y - shift}), isEast = !isEast;
    }
}

void Hollow::Quay() {
    const f32 edge = TOWN_SHORE + 60;
    for (const f32 x : {-400.0f, -270.0f, 330.0f}) {
        Put(PROP_CRATE, {x, edge + 40}, x), Put(PROP_CRATE, {x + 24, edge + 66}, x / 2);
        Put(PROP_BARREL, {x - 34, edge + 52}, x);
    }
    for (const f32 side : {1.0f, -1.0f}) Lanterns({side * 430, edge + 14}, {side * 150, edge + 14});
    Fire({330, -1240});
    const struct {
        Coord2f at;
        f32 degrees, scale;
    } BOATS[] = {{{225, -1548}, 93, 1.7f},  // the ferry
                 {{-330, -1514}, 262, 0.9f},
                 {{-820, -1960}, 40, 1.3f}};
    for (const auto & [at, degrees, scale] : BOATS) Put(PROP_BOAT, at, degrees, scale, -m_map->HeightOf(at));
}

void Hollow::Trees() {
    for (const Coord2f & at : {Coord2f{-330, 400},
                               {385, 470},
                               {-90, -520},
                               {95, 470},
                               {-640, 130},
                               {660, -70},
                               {-1050, 300},
                               {980, 420},
                               {-1120, -520},
                               {1150, -560},
                               {-560, -560},
                               {560, -560},
                               {-820, 1100},
                               {850, 1120}})
        if (std::fabs(at.x) > 110)
            Tree(PROP_OAK, at, 0.8f + 0.4f * HashShare(static_cast<u32>(at.x + 5000), 3, 3));
}

}  // namespace

TownPlan HollowPlan() {
    TownPlan plan = {.file = MAP_TOWN};
    plan.lanes = {{{-420, 20}, {-900, 140}, {-1300, 520}},
                  {{420, 20}, {860, -120}, {1260, -420}},
                  {{0, -900}, {-600, -1040}, {-1150, -1080}},
                  {{0, -900}, {640, -1010}, {1150, -1060}}};
    plan.shape = [ground = plan.ground](f32 x, f32 y, f32 land) {  // the paving rises to the statues' blocks
        return std::fabs(x) == STATUE_X && y == STATUE_Y ? ground + 14 : land;
    };
    plan.build = [](MapFile * map) { Hollow(map).Build(); };
    MapWeather & evening = plan.light;
    evening.fog = {0.72f, 0.60f, 0.52f};
    evening.fogStart = 2000, evening.fogEnd = 12000;
    evening.ambient = {0.72f, 0.72f, 0.92f, 0.72f};
    evening.sun = {1, 0.80f, 0.56f, 0.85f};
    evening.bloom = 0.25f;
    evening.sky = SKY_EVENING, evening.clouds = SKY_CLOUDS_EVENING, evening.sunDisc = SKY_SUN;
    evening.waterPattern = WATER_PATTERN;
    plan.mirror =
        SkyLook({0.24f, 0.32f, 0.50f}, {0.72f, 0.60f, 0.52f}, {1, 0.76f, 0.46f}, {0.34f, 0.31f, 0.26f});
    return plan;
}
