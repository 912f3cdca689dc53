// townprops.h - props of each map, and the positions of NPCs in front of them. Used by the builder (town.cpp) and the
// sandbox's game server. Positions that a map does not list are those of DEFAULT_TOWN_PLACES.
//
// Each map has its own arrival point. From there a player should see the town's main sight, the chest, and the party
// members for hire.
#pragma once
#include "sandbox/content/maps/files.h"
#include "sandbox/content/objects/files.h"
#include <algorithm>
#include <cmath>
#include <span>

struct TownProp {
    u32 file;  // PropFile
    Coord2f position;
    f32 degrees;
    // the NPC's TownPlaceId; TOWN_PLACE_COUNT: none. The NPC faces away from the prop.
    u32 place = TOWN_PLACE_COUNT;
    bool isSitting = false;
};

// Amber Stair. The houses face the sea, with their backs to the next terrace.
constexpr TownProp AMBER_PROPS[] = {
    {0, {0, -1500}, 0, PLACE_ARRIVAL},
    {0, {150, -1150}, 200, PLACE_CHEST},
    {0, {-62, -1000}, 120, PLACE_HENCHMEN},  // two on the steps
    {0, {62, -925}, 205, PLACE_HENCHMEN + 1},
    {0, {-118, -1150}, 135, PLACE_HENCHMEN + 2, true},
    {0, {205, -1165}, 235, PLACE_HENCHMEN + 3},
    // The quay.
    {PROP_STALL, {-270, -1110}, 180, PLACE_STALL_FRUIT},
    {PROP_STALL_CLOTH, {345, -1110}, 180, PLACE_STALL_CLOTH},
    {PROP_STALL_IRON, {-450, -1110}, 180, PLACE_STALL_IRON},
    {PROP_STALL_SCROLLS, {515, -1125}, 205, PLACE_STALL_HERBS},
    {PROP_HOUSE_GOLD, {-560, -1380}, 90, PLACE_STORAGE},
    {PROP_HOUSE_TWINS, {575, -1440}, 280, PLACE_INN},
    {PROP_CRATE, {-300, -1690}, 20, PLACE_QUAY_MASTER},
    {PROP_BARREL, {250, -1260}, 225, PLACE_FERRY},  // her quest is the first one: new players must see her
    {PROP_BARREL, {425, -1115}, 340},
    {PROP_CRATE, {-334, -1666}, 50},
    {PROP_CRATE, {-342, -1710}, 5},
    {PROP_BARREL, {-270, -1705}, 0},
    {PROP_CRATE, {440, -1150}, 70},
    {PROP_CRATE, {520, -1640}, 25},
    {PROP_BARREL, {552, -1662}, 0},
    {PROP_CRATE, {-540, -1645}, 60},
    {PROP_CRATE, {185, -1090}, 15},
    {PROP_BARREL, {-190, -1094}, 0},
    {PROP_BANNER_SUN, {-205, -985}, 180},
    {PROP_BANNER_SUN, {205, -985}, 180},
    {PROP_OAK, {-330, -1345}, 40},
    {PROP_OAK, {605, -1235}, 200},
    // The terraces, from the lowest.
    {PROP_HOUSE_ARCADE, {-270, -564}, 180, PLACE_SMITHY},
    {PROP_HOUSE_TWINS, {290, -564}, 180, PLACE_TAILOR},
    {PROP_HOUSE_LOGGIA, {-480, -564}, 180},
    {PROP_HOUSE_GABLE, {520, -564}, 180, PLACE_DYE_TRADER},
    {PROP_HOUSE_STAIR, {-680, -574}, 90},
    {PROP_OAK, {710, -594}, 180},
    {PROP_HOUSE_GOLD, {890, -564}, 180},
    {PROP_HOUSE_GABLE, {-890, -564}, 180},
    {PROP_HOUSE_GABLE, {-270, -84}, 180, PLACE_TRAINER},
    {PROP_HOUSE_WHITE, {300, -84}, 180, PLACE_RUNE_TRADER},
    {PROP_OAK, {-480, -114}, 80},
    {PROP_HOUSE_YARD, {510, -84}, 180, PLACE_STYLIST},
    {PROP_HOUSE_TWINS, {-690, -84}, 180},
    {PROP_HOUSE_LOGGIA, {730, -94}, 270},
    {PROP_HOUSE_WHITE, {-890, -84}, 180},
    {PROP_HOUSE_ARCADE, {890, -84}, 180},
    {PROP_HOUSE_STAIR, {-270, 396}, 180, PLACE_COLLECTOR},
    {PROP_HOUSE_LOGGIA, {265, 396}, 180, PLACE_GUILD_HOUSE},
    {PROP_HOUSE_YARD, {-480, 396}, 180, PLACE_HERO_STEPS},
    {PROP_OAK, {480, 366}, 180, PLACE_ARENA},
    {PROP_HOUSE_ARCADE, {670, 396}, 180},
    {PROP_HOUSE_GOLD, {-700, 396}, 180},
    {PROP_HOUSE_TWINS, {-900, 396}, 180},
    {PROP_HOUSE_GABLE, {875, 396}, 180},
    {PROP_WASHING_LINE, {-379, -588}, 0},
    {PROP_WASHING_LINE, {418, -590}, 0},
    {PROP_WASHING_LINE, {405, -100}, 0},
    {PROP_WASHING_LINE, {-790, -105}, 0},
    // The square at the top.
    {PROP_WELL, {0, 860}, 180, PLACE_WELL},
    {PROP_HOUSE_ARCADE, {-400, 820}, 90},
    {PROP_HOUSE_GABLE, {400, 820}, 270},
    {PROP_BANNER_SUN, {-280, 800}, 180},
    {PROP_BANNER_SUN, {280, 800}, 180},
    {0, {-200, 695}, 180, PLACE_STORYTELLER},
    {0, {200, 695}, 180, PLACE_LANTERN_KEEPER},
    {PROP_WALL_GOLD, {-310, 1150}, 0},
    {PROP_WALL_GOLD, {310, 1150}, 0},
    {PROP_WALL_GOLD, {-500, 1150}, 0},
    {PROP_WALL_GOLD, {500, 1150}, 0},
    {PROP_TOWER_GOLD, {-170, 1150}, 180},
    {PROP_TOWER_GOLD, {170, 1150}, 180},
    {0, {-95, 1040}, 180, PLACE_GATE_WEST},
    {0, {95, 1040}, 180, PLACE_GATE_EAST},
};

// Curlew Sound: houses around a green. Players arrive on the way from the quay.
constexpr TownProp CURLEW_PROPS[] = {
    {0, {0, -880}, 0, PLACE_ARRIVAL},
    {0, {-130, -480}, 150, PLACE_CHEST},
    {0, {90, -620}, 110, PLACE_HENCHMEN, true},
    {0, {130, -690}, 20, PLACE_HENCHMEN + 1, true},
    {0, {215, -665}, 300, PLACE_HENCHMEN + 2, true},
    {0, {85, -420}, 200, PLACE_HENCHMEN + 3},
    {0, {-95, -600}, 165, PLACE_STORYTELLER},  // her quest is the first one: new players must see her
    {PROP_CAMPFIRE, {160, -620}, 0},
    {PROP_WELL, {0, 0}, 180, PLACE_WELL},
    {PROP_HOUSE_LOW, {-310, -537}, 30, PLACE_STORAGE},
    {PROP_HOUSE_BOARDS, {310, -537}, 330, PLACE_INN},
    {PROP_HOUSE_COTTAGE, {-502, -364}, 54, PLACE_TRAINER},
    {PROP_HOUSE_COTTAGE, {502, -364}, 306, PLACE_SMITHY},
    {PROP_HOUSE_SHED, {-606, -129}, 78, PLACE_COLLECTOR},
    {PROP_HOUSE_SHED, {606, -129}, 282, PLACE_DYE_TRADER},
    {PROP_HOUSE_BOARDS, {-606, 129}, 102, PLACE_TAILOR},
    {PROP_HOUSE_LOW, {606, 129}, 258, PLACE_STYLIST},
    {PROP_HOUSE_LOW, {-502, 364}, 126, PLACE_RUNE_TRADER},
    {PROP_HOUSE_BOARDS, {502, 364}, 234, PLACE_GUILD_HOUSE},
    {PROP_HOUSE_COTTAGE, {-310, 537}, 150, PLACE_HERO_STEPS},
    {PROP_HOUSE_SHED, {310, 537}, 210, PLACE_ARENA},
    {PROP_STALL, {-222, 186}, 130, PLACE_STALL_FRUIT},
    {PROP_STALL_CLOTH, {222, 186}, 230, PLACE_STALL_CLOTH},
    {PROP_STALL_IRON, {-263, -123}, 65, PLACE_STALL_IRON},
    {PROP_STALL_SCROLLS, {263, -123}, 295, PLACE_STALL_HERBS},
    {PROP_BANNER_WAVE, {-245, -730}, 180},
    {PROP_BANNER_WAVE, {245, -730}, 180},
    // On the road: a house behind the player would leave no space for the camera.
    {0, {-85, 790}, 180, PLACE_GATE_WEST},
    {0, {85, 790}, 180, PLACE_GATE_EAST},
    {PROP_BANNER_WAVE, {-185, 775}, 180},
    {PROP_BANNER_WAVE, {185, 775}, 180},
    {PROP_FENCE, {-250, 765}, 0},
    {PROP_FENCE, {-346, 765}, 0},
    {PROP_FENCE, {250, 765}, 0},
    {PROP_FENCE, {346, 765}, 0},
    {PROP_SIGNPOST, {160, 1700}, 225},
    // The quay.
    {PROP_CRATE, {-165, -1190}, 40, PLACE_QUAY_MASTER},
    {PROP_BARREL, {165, -1190}, 320, PLACE_FERRY},
    {PROP_CRATE, {-166, -1150}, 70},
    {PROP_BARREL, {-170, -1224}, 0},
    {PROP_CRATE, {166, -1152}, 15},
    {PROP_BOAT, {-120, -1390}, 85},
    {PROP_BOAT, {420, -1480}, 130},
    {PROP_BOAT, {-640, -1640}, 40},
    {0, {-185, -960}, 60, PLACE_LANTERN_KEEPER},
    {PROP_LANTERN, {-150, -1010}, 90},
    {PROP_LANTERN, {150, -1010}, 270},
    // Farther out.
    {PROP_OAK, {-150, 330}, 40},
    {PROP_OAK, {330, 20}, 200},
    {PROP_OAK, {-760, -420}, 80},
    {PROP_OAK, {800, 360}, 10},
    {PROP_HOUSE_LOW, {930, -250}, 290},
    {PROP_HOUSE_SHED, {-980, 190}, 100},
    {PROP_HOUSE_LOW, {-840, 640}, 140},
    {PROP_HOUSE_BOARDS, {760, 760}, 215},
    {PROP_HOUSE_COTTAGE, {-760, -800}, 35},
    {PROP_HOUSE_SHED, {720, -820}, 320},
};

// High Tarn: a fort on a rock above the lake.
constexpr TownProp TARN_PROPS[] = {
    {0, {250, -760}, 328, PLACE_ARRIVAL},
    {0, {235, -140}, 180, PLACE_CHEST},
    {0, {-195, -480}, 90, PLACE_HENCHMEN},
    {0, {-130, -545}, 0, PLACE_HENCHMEN + 1},
    {0, {-65, -480}, 270, PLACE_HENCHMEN + 2},
    {0, {-130, -415}, 180, PLACE_HENCHMEN + 3},
    {PROP_TOWER, {-170, 40}, 180},
    {PROP_TOWER, {170, 40}, 180},
    {PROP_TOWER, {-940, 40}, 180},
    {PROP_TOWER, {940, 40}, 180},
    {PROP_HOUSE_FORT, {0, 620}, 180, PLACE_LANTERN_KEEPER},
    {PROP_HOUSE_GREY, {-330, 420}, 110},
    {PROP_HOUSE_LODGE, {330, 420}, 250},
    {PROP_HOUSE_LODGE, {-600, 330}, 180},
    {PROP_HOUSE_FORT, {600, 330}, 180},
    {PROP_BANNER_PEAK, {-130, 300}, 180},
    {PROP_BANNER_PEAK, {130, 300}, 180},
    {PROP_WELL, {-220, 260}, 180, PLACE_WELL},
    {PROP_HOUSE_LODGE, {-500, -330}, 90, PLACE_STORAGE},
    {PROP_STALL, {480, -450}, 270, PLACE_STALL_FRUIT},
    {PROP_CRATE, {-150, -470}, 20},
    {PROP_BARREL, {-118, -492}, 0},
    {PROP_PINE, {-420, -620}, 0},
    {PROP_PINE, {560, -290}, 0},
    {PROP_PINE, {640, -560}, 0},
    {PROP_PINE, {-680, -420}, 0},
    {PROP_BANNER_PEAK, {150, -330}, 180},
    {PROP_BANNER_PEAK, {-150, -330}, 180, PLACE_GATE_WEST},
};

// Heron Weir: huts in the river, around a deck.
constexpr TownProp HERON_PROPS[] = {
    {0, {0, 60}, 185, PLACE_ARRIVAL},
    {0, {90, -330}, 200, PLACE_CHEST},
    {0, {-190, -225}, 110, PLACE_HENCHMEN, true},
    {0, {-125, -165}, 180, PLACE_HENCHMEN + 1, true},
    {0, {-50, -230}, 270, PLACE_HENCHMEN + 2, true},
    {0, {-300, -480}, 270, PLACE_HENCHMEN + 3},
    {PROP_HUT, {-398, -754}, 50, PLACE_STORAGE},
    {PROP_HUT_PORCH, {398, -754}, 310, PLACE_FERRY},
    {PROP_HUT_PORCH, {-520, -420}, 90},
    {PROP_HUT, {520, -420}, 270, PLACE_STALL_IRON},
    {PROP_HUT, {-398, -86}, 130, PLACE_STORYTELLER},
    {PROP_HUT_PORCH, {398, -86}, 230, PLACE_WELL},
    {PROP_HUT, {-330, 330}, 100},
    {PROP_HUT_PORCH, {340, 420}, 265},
    {PROP_HUT, {-930, -190}, 140},
    {PROP_HUT_PORCH, {900, -640}, 300},
    {PROP_CAMPFIRE, {-120, -240}, 0},
    {PROP_BOAT, {-150, -930}, 80},
    {PROP_BOAT, {210, -1020}, 250},
    {PROP_BOAT, {700, -900}, 20},
    {PROP_CRATE, {-60, -180}, 20},
    {PROP_BARREL, {190, -700}, 0},
    {PROP_CRATE, {215, -665}, 35},
    {PROP_FENCE, {165, -712}, 205},
    {PROP_FENCE, {-165, -712}, 155},
    {PROP_REED_LAMP, {330, -540}, 0},
    {PROP_REED_LAMP, {-325, -560}, 90},
    {PROP_REED_LAMP, {118, -10}, 200},
    {PROP_REED_LAMP, {-118, 230}, 30},
    {PROP_REED_LAMP, {118, 520}, 140},
};

// Tideturn Yard: players wait for their match in front of the stands.
constexpr TownProp TIDETURN_PROPS[] = {
    {0, {0, 430}, 180, PLACE_ARRIVAL},
    {0, {-210, -30}, 60, PLACE_CHEST},
    {0, {300, -115}, 200, PLACE_HENCHMEN, true},
    {0, {395, -200}, 290, PLACE_HENCHMEN + 1, true},
    {0, {-300, -310}, 330, PLACE_HENCHMEN + 2},
    {0, {-235, -350}, 300, PLACE_HENCHMEN + 3},
    {0, {-260, 90}, 60, PLACE_STORAGE},
    {0, {250, 130}, 310, PLACE_ARENA},
    {0, {-150, 250}, 40, PLACE_STORYTELLER},
    {0, {110, -390}, 330, PLACE_QUAY_MASTER},
    {PROP_CRATE, {-345, 200}, 20},
    {PROP_CRATE, {-352, 243}, 50},
    {PROP_BARREL, {340, 190}, 0},
    {PROP_BARREL, {352, 220}, 0},
    {PROP_CAMPFIRE, {-330, -170}, 0},
    {PROP_CAMPFIRE, {330, -170}, 0},
    {PROP_SIGNPOST, {200, 760}, 225},
    {PROP_BOAT, {-420, -1010}, 70},
    {PROP_BOAT, {380, -1040}, 110},
    {PROP_PAVILION, {-700, -420}, 60},
    {PROP_TENT_RED, {730, -380}, 290},
    {PROP_TENT, {-820, -120}, 80},
};

// Reedgate Camp: tents around campfires.
constexpr TownProp REEDGATE_PROPS[] = {
    {0, {110, -800}, 350, PLACE_ARRIVAL},
    {0, {150, -470}, 250, PLACE_CHEST},
    {0, {-110, -270}, 80, PLACE_HENCHMEN, true},
    {0, {-55, -180}, 170, PLACE_HENCHMEN + 1, true},
    {0, {30, -215}, 240, PLACE_HENCHMEN + 2, true},
    {0, {30, -300}, 300, PLACE_HENCHMEN + 3, true},
    {PROP_CAMPFIRE, {-40, -250}, 0},
    {PROP_PAVILION, {-250, -90}, 140, PLACE_STORAGE},
    {PROP_TENT, {280, -90}, 215, PLACE_WELL},
    {PROP_TENT_RED, {-430, -430}, 85},
    {PROP_PAVILION, {410, -400}, 275, PLACE_STORYTELLER},
    {PROP_TENT, {-270, -690}, 40, PLACE_FERRY},
    {PROP_TENT_RED, {340, -690}, 320},
    {PROP_TENT, {-560, -110}, 120},
    {PROP_TENT_RED, {590, 60}, 235},
    {PROP_CAMPFIRE, {-560, -620}, 0},
    {PROP_CAMPFIRE, {460, 200}, 0},
    {PROP_CRATE, {-190, -230}, 25},
    {PROP_BARREL, {-160, -250}, 0},
    {PROP_CRATE, {230, -230}, 60},
    {PROP_BANNER_REED, {-130, 120}, 180, PLACE_GATE_WEST},
    {PROP_BANNER_REED, {130, 120}, 180},
    {PROP_FENCE, {-230, 140}, 5},
    {PROP_FENCE, {-330, 130}, 12},
    {PROP_FENCE, {230, 140}, 355},
    {PROP_FENCE, {330, 150}, 350},
    {PROP_BOAT, {150, -1190}, 80},
    {PROP_REED_LAMP, {-150, -930}, 0},
    {PROP_REED_LAMP, {-130, 420}, 0},
    {PROP_REED_LAMP, {140, 760}, 0},
};

// The following rows are positions only. The source files of these maps add the props.

// Breakwater: NPCs are around the well in the yard.
constexpr TownProp MOLE_PROPS[] = {
    {0, {0, -260}, 330, PLACE_ARRIVAL},      {0, {-330, -60}, 120, PLACE_CHEST},
    {0, {-75, 35}, 110, PLACE_HENCHMEN},     {0, {15, 85}, 190, PLACE_HENCHMEN + 1},
    {0, {88, 20}, 260, PLACE_HENCHMEN + 2},  {0, {-175, 215}, 300, PLACE_HENCHMEN + 3, true},
    {0, {-130, -150}, 130, PLACE_GATE_WEST},
};

// Guild halls.
constexpr TownProp ISLE_PROPS[] = {
    {0, {230, 330}, 0, PLACE_CHEST},         {0, {-85, 235}, 90, PLACE_HENCHMEN},
    {0, {85, 235}, 270, PLACE_HENCHMEN + 1}, {0, {-85, 405}, 90, PLACE_HENCHMEN + 2},
    {0, {85, 405}, 270, PLACE_HENCHMEN + 3},
};

// Gannet Moor: the catapult is close to the arrival point, for players from the town.
constexpr TownProp WILDS_PROPS[] = {
    {0, {0, -8500}, 0, PLACE_ARRIVAL},       {0, {-330, -8170}, 0, PLACE_CHEST},
    {0, {-220, -7900}, 0, PLACE_CATAPULT},   {0, {-300, -7960}, 0, PLACE_CATAPULT_LEVER},
    {0, {-200, -1350}, 90, PLACE_LONE_GATE},  // beyond the bridge, beside the road
    {0, {5560, -5120}, 270, PLACE_TEACHER},   // beyond the lamps at the lake's shore
    {0, {170, -8230}, 0, PLACE_BUNDLE},
};

// Humming Downs.
constexpr TownProp DOWNS_PROPS[] = {
    {0, {0, -8500}, 0, PLACE_ARRIVAL},       {0, {420, -7960}, 0, PLACE_CHEST},
    {0, {330, -4700}, 0, PLACE_CATAPULT},    {0, {250, -4760}, 0, PLACE_CATAPULT_LEVER},
    {0, {-420, -2400}, 90, PLACE_LONE_GATE}, {0, {3600, 1200}, 270, PLACE_TEACHER},
    {0, {-270, -8080}, 0, PLACE_BUNDLE},
};

// Sedge Fells: players arrive among old stones. The catapult is a relic of the frontier.
constexpr TownProp FELLS_PROPS[] = {
    {0, {0, -8500}, 0, PLACE_ARRIVAL},      {0, {300, -8290}, 0, PLACE_CHEST},
    {0, {200, -5200}, 0, PLACE_CATAPULT},   {0, {120, -5260}, 0, PLACE_CATAPULT_LEVER},
    {0, {-640, -4900}, 0, PLACE_LONE_GATE},  // at the frontier, beside the road
    {0, {4200, -3600}, 270, PLACE_TEACHER}, {0, {-170, -8230}, 0, PLACE_BUNDLE},
};

inline std::span<const TownProp> GetTownProps(u32 mapFile) {
    switch (mapFile) {
    case MAP_MOLE: return MOLE_PROPS;
    case MAP_ISLE: return ISLE_PROPS;
    case MAP_WILDS: return WILDS_PROPS;
    case MAP_FELLS: return FELLS_PROPS;
    case MAP_DOWNS: return DOWNS_PROPS;
    case MAP_AMBER: return AMBER_PROPS;
    case MAP_CURLEW: return CURLEW_PROPS;
    case MAP_TARN: return TARN_PROPS;
    case MAP_HERON: return HERON_PROPS;
    case MAP_TIDETURN: return TIDETURN_PROPS;
    case MAP_REEDGATE: return REEDGATE_PROPS;
    default: return {};
    }
}
// Returns the position of an NPC on this map, a step in front of its building or stall.
inline TownPlace TownGetPlace(u32 mapFile, u32 place) {
    const std::span<const TownProp> props = GetTownProps(mapFile);
    const auto prop = std::ranges::find(props, place, &TownProp::place);
    if (prop == props.end()) return place < TOWN_PLACE_COUNT ? DEFAULT_TOWN_PLACES[place] : TownPlace{};
    const bool isStall = std::ranges::find(PROP_STALLS, prop->file) != std::end(PROP_STALLS),
               isHut = std::ranges::find(PROP_HUTS, prop->file) != std::end(PROP_HUTS);
    const f32 distance = !prop->file                     ? 0
                         : isStall                       ? 55
                         : prop->file == PROP_TOWER_GOLD ? 80
                         : isHut                         ? 190
                                                         : 105,
              angle = prop->degrees * 3.1415927f / 180;
    return {{prop->position.x + distance * std::sin(angle), prop->position.y + distance * std::cos(angle)},
            prop->degrees,
            prop->isSitting};
}
