// Hollow Quay: a harbour town in the evening, between the sea and the hills. A road leads from the quay across the
// square to the gate in the north, and on through a valley.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"
#include "sandbox/content/objects/files.h"

namespace {

// on both sides of the gate, on a corner of the terrain's tiles
constexpr f32 STATUE_X = 192, STATUE_Y = 1248;

class Hollow : public PropPlacer {
public:
    using PropPlacer::PropPlacer;
    void Build() { AddWalls(), AddSquare(), AddHouses(), AddQuay(), AddTrees(); }

private:
    void AddWalls();
    void AddSquare();
    void AddHouses();
    void AddQuay();
    void AddTrees();
};

void Hollow::AddWalls() {
    constexpr u32 SEGMENTS = 7;
    constexpr f32 WALL_END_X = WALL_LENGTH * (SEGMENTS + 0.5f);
    AddGateWall(SEGMENTS);
    for (const f32 side : {1.0f, -1.0f}) {
        m_map->AddOccluder({side * WALL_LENGTH * 0.5f, TOWN_WALL_Y}, {side * WALL_END_X, TOWN_WALL_Y}, 80);
        AddTower({side * (WALL_END_X + 30), TOWN_WALL_Y + 8}, side * 90);
        m_map->AddProp(PROP_PLINTH, {side * STATUE_X, STATUE_Y});
        AddProp(PROP_STATUE, {side * STATUE_X, STATUE_Y}, 180);
        // A hedge continues the wall.
        constexpr f32 HEDGE_START_X = WALL_END_X + 80, HEDGE_END_X = HEDGE_START_X + 420, HALF_DEPTH = 26;
        for (f32 x = HEDGE_START_X; x <= HEDGE_END_X; x += 34)
            AddProp(PROP_BUSH, {side * x, TOWN_WALL_Y + std::fmod(x * 7, 18.0f) - 9}, x * 3, 1.1f, -3);
        m_map->AddBlockedArea({{side * HEDGE_START_X, TOWN_WALL_Y - HALF_DEPTH},
                               {side * HEDGE_END_X, TOWN_WALL_Y - HALF_DEPTH},
                               {side * HEDGE_END_X, TOWN_WALL_Y + HALF_DEPTH},
                               {side * HEDGE_START_X, TOWN_WALL_Y + HALF_DEPTH}});
    }
    AddProp(PROP_SIGNPOST, {190, 1700}, 225);  // at the border of the town's land
}

void Hollow::AddSquare() {
    AddProp(PROP_WELL, {0, 0});
    // Stalls with their decoration. Each faces its trader.
    const struct {
        PropFile file;
        Coord2f position;
        f32 degrees;
        PropFile decoration;
    } STALLS[] = {{PROP_STALL, {-215, 175}, 165, PROP_CRATE},
                  {PROP_STALL_CLOTH, {250, 262}, 222, PROP_BARREL},
                  {PROP_STALL_IRON, {-265, -150}, 60, PROP_BARREL},
                  {PROP_STALL_SCROLLS, {175, -215}, 290, PROP_CRATE}};
    for (const auto & [file, position, degrees, decoration] : STALLS) {
        AddProp(file, position, degrees);
        AddProp(decoration, {position.x + 78, position.y - 14}, degrees + 20);
    }
    AddProp(PROP_BARREL, {-318, 205}), AddProp(PROP_CRATE, {-296, 232}, 40),
        AddProp(PROP_CRATE, {470, 30}, 65);
    AddLanternPair({345, 150}, {330, -120}), AddLanternPair({-395, 30}, {-318, -70});
    AddProp(PROP_BANNER, {-192, 385}, 170), AddProp(PROP_BANNER, {168, -400}, 8),
        AddProp(PROP_BANNER, {455, 215}, 250);
}

// Doors face the square and the streets. Adjacent houses differ.
void Hollow::AddHouses() {
    const struct {
        PropFile file;
        Coord2f position;
        f32 degrees, scale = 1;
    } HOUSES[] = {{PROP_HOUSE_BOARDS, {545, 135}, 258, 1.05f},
                  {PROP_HOUSE, {450, 340}, 233},
                  {PROP_HOUSE_OCHRE, {525, -215}, 292, 1.05f},
                  {PROP_HOUSE_WING, {-420, 385}, 135, 1.05f},
                  {PROP_HOUSE_GREY, {-540, 150}, 102},
                  {PROP_HOUSE_NARROW, {-500, -235}, 65, 1.1f},
                  // The street to the gate bends around them.
                  {PROP_HOUSE_LOW, {212, 505}, 262},
                  {PROP_HOUSE_NARROW, {-265, 590}, 96, 1.05f},
                  {PROP_HOUSE_OCHRE, {182, 700}, 277},
                  {PROP_HOUSE_LOW, {-430, 800}, 80, 1.1f},
                  {PROP_HOUSE_WING, {280, 900}, 266, 1.05f},
                  {PROP_HOUSE_GREY, {-190, 985}, 84},
                  {PROP_HOUSE_NARROW, {262, 1095}, 275},
                  // Along the way to the quay, and on it.
                  {PROP_HOUSE, {-240, -545}, 86, 1.1f},
                  {PROP_HOUSE_WING, {-250, -805}, 97},
                  {PROP_HOUSE_GREY, {262, -640}, 281, 1.08f},
                  {PROP_HOUSE_SHED, {-330, -1120}, 172},
                  // Second row.
                  {PROP_HOUSE_GREY, {845, 250}, 150},
                  {PROP_HOUSE, {-800, 330}, 245, 1.1f},
                  {PROP_HOUSE_SHED, {910, -390}, 40, 1.1f},
                  {PROP_HOUSE_OCHRE, {-900, -270}, 340},
                  {PROP_HOUSE, {560, 930}, 195, 1.15f},
                  {PROP_HOUSE_WING, {-690, 850}, 170},
                  {PROP_HOUSE_GREY, {1060, 720}, 165},
                  {PROP_HOUSE_LOW, {-1010, 820}, 215, 1.1f},
                  {PROP_HOUSE, {720, -830}, 350},
                  {PROP_HOUSE_OCHRE, {-660, -900}, 15, 1.1f},
                  {PROP_HOUSE_SHED, {-1090, -860}, 330}};
    for (const auto & [file, position, degrees, scale] : HOUSES) AddProp(file, position, degrees, scale, -2);
    for (u32 i = 0; i < 4; ++i) {
        const f32 index = static_cast<f32>(i);
        AddProp(PROP_FENCE, {590 + 94 * index, 560});
        AddProp(PROP_BUSH, {-500 - 58 * index, 590 + 9 * index}, 80 * index, 1.2f, -3);
    }
    // Gaps between the houses: a garden and a yard, with an old tree each.
    for (u32 i = 0; i < 3; ++i) AddProp(PROP_FENCE, {172, -790 - 94 * static_cast<f32>(i)}, 90);
    for (const Coord2f & position : {Coord2f{225, -985}, {300, -1000}, {236, -800}, {-330, 700}})
        AddProp(PROP_BUSH, position, position.x, 1, -3);
    AddTree(PROP_OAK, {300, -890}), AddTree(PROP_OAK, {-270, 795});
    AddProp(PROP_CRATE, {-300, 880}, 15), AddProp(PROP_BARREL, {-270, 886});
    AddProp(PROP_BOOKCASE, {-200, 513}, 96);  // belongs to the keeper of the archive
    for (const Coord2f & lamp : {Coord2f{-250, 460},
                                 {150, 602},
                                 {-230, 725},
                                 {158, 1015},
                                 {-150, 1110},
                                 {112, -470},
                                 {-168, -672},
                                 {205, -760}})
        AddLantern(lamp, lamp.x > 0 ? 270 : 90);
}

void Hollow::AddQuay() {
    // Arguments of AddProp: prop, position, degrees, scale, height above the ground.
    for (const f32 side : {1.0f, -1.0f}) {  // rocks where the beach begins
        AddProp(PROP_ROCK, {side * 432, -1468}, side * 70, 1.5f, -14);
        AddProp(PROP_ROCK, {side * 446, -1412}, side * 200, 1.1f, -10);
        AddProp(PROP_ROCK, {side * 404, -1508}, side * 140, 1.3f, -4);
    }
    const f32 quayY = TOWN_SHORE + 60;
    for (const f32 x : {-300.0f, -190.0f, 330.0f}) {
        AddProp(PROP_CRATE, {x, quayY + 40}, x), AddProp(PROP_CRATE, {x + 24, quayY + 66}, x / 2);
        AddProp(PROP_BARREL, {x - 34, quayY + 52}, x);
    }
    for (const f32 side : {1.0f, -1.0f}) AddLanternPair({side * 350, quayY + 14}, {side * 110, quayY + 14});
    AddCampfire({330, -1240});
    const struct {
        Coord2f position;
        f32 degrees, scale;
    } BOATS[] = {{{225, -1548}, 93, 1.7f},  // the ferry
                 {{-330, -1524}, 262, 0.9f},
                 {{-820, -1960}, 40, 1.3f}};
    for (const auto & [position, degrees, scale] : BOATS)
        AddProp(PROP_BOAT, position, degrees, scale, -m_map->GroundHeight(position));
}

void Hollow::AddTrees() {
    for (const Coord2f & position : {Coord2f{330, 430},
                                     {-640, 20},
                                     {660, -70},
                                     {-1050, 300},
                                     {980, 420},
                                     {-1120, -520},
                                     {1150, -560},
                                     {-560, -560},
                                     {560, -560},
                                     {-820, 1100},
                                     {850, 1120}})
        AddTree(PROP_OAK, position, 0.95f + 0.25f * HashFraction(static_cast<u32>(position.x + 5000), 3, 3));
}

}  // namespace

TownPlan HollowPlan() {
    TownPlan plan = {.file = MAP_TOWN};
    plan.road = {{0, -1300}, {0, 330},   {-80, 660},   {80, 960},  {0, 1240},
                 {0, 1500},  {60, 2000}, {-120, 2600}, {40, 3300}, {0, 3900}};
    plan.quayHalfWidth = 430, plan.treeCount = 160;
    plan.lanes = {{{-420, -40}, {-900, 100}, {-1300, 520}},
                  {{-130, 470}, {-170, 760}, {-40, 1040}},  // footpaths along the street
                  {{100, 480}, {80, 740}, {180, 930}, {120, 1180}},
                  {{420, 20}, {860, -120}, {1260, -420}},
                  {{0, -900}, {-600, -1040}, {-1150, -1080}},
                  {{0, -900}, {640, -1010}, {1150, -1060}}};
    // the paving rises to the statues' plinths
    plan.adjustHeight = [groundHeight = plan.groundHeight](f32 x, f32 y, f32 baseHeight) {
        return std::fabs(x) == STATUE_X && y == STATUE_Y ? groundHeight + 14 : baseHeight;
    };
    plan.addProps = [](MapFile * map) { Hollow(map).Build(); };
    MapWeather & weather = plan.weather;
    weather.fogColor = {0.72f, 0.60f, 0.52f};
    weather.fogStart = 2000, weather.fogEnd = 12000;
    weather.ambientColor = {0.86f, 0.78f, 0.80f, 0.72f};
    weather.sunColor = {1, 0.80f, 0.56f, 0.85f};
    weather.bloom = 0.25f;
    weather.sky = SKY_EVENING, weather.clouds = SKY_CLOUDS_EVENING, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN;
    plan.reflection = MakeSkyReflection({{0.24f, 0.32f, 0.50f}, {0.72f, 0.60f, 0.52f}, {1, 0.76f, 0.46f}},
                                        {0.34f, 0.31f, 0.26f});
    return plan;
}
