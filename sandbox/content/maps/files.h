// files.h - the sandbox's maps and their files, and the locations of NPCs in towns.
//
// A new location is a row of MAP_TO_FILE; its name, type and position on the world map are a row in
// src/qv/const/mission. A new map file needs an id here, a source file in this folder that writes it, and a row of
// MAP_FILES.
#pragma once
#include "host/types.h"

enum MapFileId : u32 {
    MAP_TOWN = 3200000,  // Hollow Quay
    MAP_WILDS = 3200001,
    MAP_MOLE,   // Breakwater: an outpost and its mission
    MAP_ISLE,   // guild halls
    MAP_AMBER,  // Amber Stair
    MAP_TARN,   // High Tarn
    MAP_HERON,  // Heron Weir
    MAP_TIDETURN,
    MAP_REEDGATE,
    MAP_FELLS,   // Sedge Fells
    MAP_CURLEW,  // Curlew Sound
    MAP_DOWNS,   // Humming Downs

    // Files that only maps use.
    TILE_SAND = 3200100,
    TILE_PAVING,
    TILE_DIRT,
    TILE_ROCK,
    TILE_DRY_GRASS,
    TILE_GRASS,
    SKY_EVENING,
    SKY_MORNING,
    SKY_CLOUDS,
    SKY_SUN,
    SKY_MIST,
    WATER_PATTERN,
    SHORE_SURF,
    SKY_CLOUDS_EVENING,
    SKY_STARS,
    SKY_MARSH,
    SKY_CLOUDS_MARSH,
    WET_GROUND,
    TILE_ASH,
    TILE_SNOW,

    WATER_RIPPLES = 3200140,  // 32 frames
    TILE_SCREE = 3200172,
    TILE_HEATH,
    TILE_MEADOW,
    TILE_THAW,
    TILE_SANDSTONE,
    TILE_PLANKS,
    SKY_CLOUDS_FAIR,  // small and separate

    // Fireworks, which the game server can start on any map.
    SPARK_FLASH = 3200120,
    SPARK_BALL,
    SPARK_SMOKE,
    SPARK_STAR,
    SKY_NIGHT,
};
struct MapToFile {  // several locations may share a file
    u32 map;
    u32 file;
};
constexpr MapToFile MAP_TO_FILE[] = {
    {5, MAP_TOWN},  {6, MAP_WILDS},     {21, MAP_HERON}, {22, MAP_MOLE},   {23, MAP_TOWN},
    {24, MAP_TOWN}, {25, MAP_TIDETURN}, {26, MAP_TOWN},  {29, MAP_ISLE},   {30, MAP_WILDS},
    {31, MAP_TOWN}, {40, MAP_AMBER},    {42, MAP_TOWN},  {43, MAP_TOWN},   {44, MAP_TARN},
    {45, MAP_TOWN}, {46, MAP_TOWN},     {47, MAP_TOWN},  {48, MAP_TOWN},   {49, MAP_FELLS},
    {50, MAP_TOWN}, {60, MAP_REEDGATE}, {61, MAP_ISLE},  {62, MAP_TOWN},   {63, MAP_TOWN},
    {7, MAP_WILDS}, {823, MAP_TOWN},    {64, MAP_MOLE},  {51, MAP_CURLEW}, {52, MAP_DOWNS},
};
constexpr u32 MAP_BREAKWATER = 64;  // a mission
// Locations that players cannot travel to. Travel needs a map and NPCs of its own.
constexpr u32 MAPS_WITHOUT_TRAVEL[] = {23, 24, 26, 30, 31, 42, 43, 45, 46, 47, 48, 50, 61, 62, 63, 823};

enum MapWeatherTag : u32 {
    MAP_WEATHER_DEFAULT,
    MAP_WEATHER_DUSK,
    MAP_WEATHER_DAY,  // ends MAP_WEATHER_DUSK
    // Regions with their own weather.
    MAP_WEATHER_MARSH,
    MAP_WEATHER_WOODS,
};
constexpr MapWeatherTag MAP_DAYTIME_WEATHERS[] = {MAP_WEATHER_DEFAULT, MAP_WEATHER_MARSH, MAP_WEATHER_WOODS};

constexpr f32 TOWN_WALL_Y = 1320;
constexpr u32 TOWN_GATE = 1;     // id of the gate's prop, in the middle of the wall
constexpr u32 ISLE_BANNERS = 8;  // number of banners with the guild's emblem; their ids begin at 1
constexpr Coord2f GATE_LEVER = {140, TOWN_WALL_Y - 120};

// degrees: clockwise from north. All positions are on paving or close to it, a step in front of the NPC's building.
struct TownPlace {
    Coord2f point;
    f32 degrees = 0;
    bool isSitting = false;
};
enum TownPlaceId : u32 {
    PLACE_ARRIVAL,
    PLACE_GATE_WEST,
    PLACE_GATE_EAST,
    PLACE_WELL,
    PLACE_STALL_FRUIT,
    PLACE_STALL_CLOTH,
    PLACE_STALL_IRON,
    PLACE_STALL_HERBS,
    PLACE_STORAGE,
    PLACE_SMITHY,
    PLACE_STYLIST,
    PLACE_TAILOR,
    PLACE_GUILD_HOUSE,
    PLACE_TRAINER,
    PLACE_RUNE_TRADER,
    PLACE_DYE_TRADER,
    PLACE_COLLECTOR,
    PLACE_HERO_STEPS,
    PLACE_ARENA,
    PLACE_INN,
    PLACE_QUAY_MASTER,
    PLACE_FERRY,
    PLACE_LANTERN_KEEPER,
    PLACE_STORYTELLER,
    PLACE_CHEST,
    PLACE_HENCHMEN,  // four positions
    TOWN_PLACE_COUNT = PLACE_HENCHMEN + 4,

    // Outside of towns.
    PLACE_CATAPULT = TOWN_PLACE_COUNT + 1,  // TOWN_PLACE_COUNT means "no NPC"
    PLACE_CATAPULT_LEVER,
    PLACE_LONE_GATE,
    PLACE_TEACHER,  // teaches skills to players who have defeated a boss
    PLACE_BUNDLE,   // that players can carry
};
constexpr TownPlace DEFAULT_TOWN_PLACES[TOWN_PLACE_COUNT] = {
    {{0, -260}, 0},     {{-66, 1230}, 180},  {{110, 1230}, 180}, {{60, 40}, 120},    {{-201, 122}, 165},
    {{213, 221}, 222},  {{-217, -122}, 60},  {{123, -196}, 290}, {{-428, 112}, 102}, {{425, 108}, 258},
    {{-342, 307}, 135}, {{366, 277}, 233},   {{-395, -186}, 65}, {{423, -174}, 292}, {{-152, 578}, 110},
    {{88, 490}, 240},   {{-150, 800}, 130},  {{75, 705}, 290},   {{-86, 996}, 70},   {{170, 905}, 255},
    {{-160, -1180}, 0}, {{160, -1240}, 180}, {{-120, -700}, 90}, {{-100, 20}, 170},  {{-330, 70}, 0},
    {{120, -60}, 225},  {{120, 5}, 225},     {{120, 70}, 225},   {{120, 135}, 225},
};

// An exit covers all positions within the radius of a line from west to east. It is as wide as the valley around the
// road, or as the land between two shores, so that players don't walk past it. A row of props marks it.
struct MapExit {
    Coord2f point;  // the centre of the line
    f32 radius;
};
constexpr f32 EXIT_HALF_WIDTH = 1510;
constexpr MapExit TOWN_EXIT = {{60, 2000}, 240}, WILDS_EXIT = {{90, -8900}, 110}, NO_EXIT = {};

// The road leads to one of these maps, depending on the continent.
struct MapFileInfo {
    u32 file;
    MapExit exit;
    u32 destinationMap, southernDestinationMap;
};
constexpr MapFileInfo MAP_FILES[] = {
    {MAP_TOWN, TOWN_EXIT, 6, 49},   {MAP_WILDS, WILDS_EXIT, 5, 40},   {MAP_MOLE, TOWN_EXIT, 6, 49},
    {MAP_ISLE, NO_EXIT, 0, 0},      {MAP_AMBER, TOWN_EXIT, 6, 49},    {MAP_TARN, TOWN_EXIT, 6, 49},
    {MAP_HERON, TOWN_EXIT, 6, 49},  {MAP_TIDETURN, TOWN_EXIT, 6, 49}, {MAP_REEDGATE, TOWN_EXIT, 6, 49},
    {MAP_FELLS, WILDS_EXIT, 5, 40}, {MAP_CURLEW, TOWN_EXIT, 52, 52},  {MAP_DOWNS, WILDS_EXIT, 51, 51}};
