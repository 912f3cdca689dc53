#include "qv/const/constmission.h"

static constexpr ConstMission MISSION_ROWS[MAP_COUNT] = {
#include <table/mission.inc>
};
static constexpr ConstWorld WORLD_ROWS[WORLDS] = {
#include <table/world.inc>
};

const ConstMission & ConstMissionGet(u32 map) { return ConstGetRow(MISSION_ROWS, map); }
const ConstWorld & ConstWorldGet(u32 world) { return ConstGetRow(WORLD_ROWS, world); }

// --- worlds ---

static constexpr ConstGroups<WORLDS, MAP_COUNT> VISIBLE_MISSIONS([](u32 map) {
    const ConstMission & row = MISSION_ROWS[map];
    const bool hasLocation = row.location.x || row.location.y || row.outpostRect.x1 || row.gameRect.x1;
    return hasLocation && row.nameText != TEXT_NONE ? row.world : WORLDS;  // WORLDS: not visible
});

ConstSpan ConstWorldGetMissions(u32 world) { return VISIBLE_MISSIONS.Get(world); }

enum TileKind : u32 {
    TILE_CHUNK,
    TILE_PARCHMENT,
    TILE_SATELLITE,
    TILE_KINDS,
};

// The files of each kind are numbered row by row from the top left.
static u32 GetTileFile(u32 world, Coord2u tile, Coord2u tileCounts, TileKind kind) {
    constexpr u32 FIRST_FILE = 2100000, FILES_PER_KIND = 1000, WORLDS_WITH_MAPS = 7;
    if (!VERIFY(world < WORLDS && tile.x < tileCounts.x && tile.y < tileCounts.y) ||
        world >= WORLDS_WITH_MAPS)
        return 0;
    return FIRST_FILE + (world * TILE_KINDS + kind) * FILES_PER_KIND + tile.y * tileCounts.x + tile.x;
}

u32 ConstWorldMapGetChunkFile(u32 world, Coord2u chunk) {
    return GetTileFile(world, chunk, ConstWorldGet(world).chunks, TILE_CHUNK);
}
u32 ConstWorldMapGetParchmentFile(u32 world, Coord2u tile) {
    return GetTileFile(world, tile, ConstWorldGet(world).parchments, TILE_PARCHMENT);
}
u32 ConstWorldMapGetSatelliteFile(u32 world, Coord2u tile) {
    return GetTileFile(world, tile, ConstWorldGet(world).satellites, TILE_SATELLITE);
}

// --- chapters ---

static constexpr struct ConstChapter {
    TextId name = TEXT_UNKNOWN;
    TextId label = TEXT_UNKNOWN;
    TextId campaign = TEXT_UNKNOWN;
    u32 port = NO_MAP;
} CHAPTER_ROWS[CHAPTERS] = {
    {TextId{2154}, TextId{25435}, TextId{25441}, 5},   {TextId{40923}, TextId{25436}, TextId{25442}, 5},
    {TextId{40925}, TextId{25437}, TextId{25443}, 51}, {TextId{40927}, TextId{25438}, TextId{25444}, 40},
    {TextId{57898}, TextId{25439}, TextId{25445}},     {TextId{72579}, TextId{25440}, TextId{25446}},
};

TextId ConstChapterGetName(u32 chapter) { return ConstGetRow(CHAPTER_ROWS, chapter).name; }
TextId ConstChapterGetLabel(u32 chapter) { return ConstGetRow(CHAPTER_ROWS, chapter).label; }
TextId ConstChapterGetCampaignName(u32 chapter) { return ConstGetRow(CHAPTER_ROWS, chapter).campaign; }
u32 ConstChapterGetPort(u32 chapter) { return ConstGetRow(CHAPTER_ROWS, chapter).port; }

// --- texts ---

TextId ConstMissionGetCategoryName(u32 category) {
    static constexpr u32 TEXTS[MISSION_CATEGORIES] = {2663, 2664, 2665,  2666,  2667,
                                                      2668, 2669, 65454, 69103, 69104};
    return VERIFY(category < MISSION_CATEGORIES) ? TextId{TEXTS[category]} : TEXT_UNKNOWN;
}

TextId ConstMissionGetMedalText(u32 medal) {
    static constexpr u32 TEXTS[] = {33633, 33635, 33634};
    return VERIFY(medal - 1 < ArrayLength(TEXTS)) ? TextId{TEXTS[medal - 1]} : TEXT_EMPTY;
}

TextId ConstObserveGetEventText(u32 event) {
    static constexpr u32 TEXTS[] = {2684,  2685,  2686,  2687,  2688,  2689,  2690,  2691,
                                    2692,  2693,  2694,  2695,  2696,  34457, 59961, 59960,
                                    59959, 59958, 59957, 59966, 59965, 59964, 59963, 59962};
    constexpr u32 SPECIAL_EVENTS_START = 100;
    static constexpr u32 SPECIAL_TEXTS[] = {2697, 2698, 31743};
    if (event - 1 < ArrayLength(TEXTS)) return TextId{TEXTS[event - 1]};
    return event - SPECIAL_EVENTS_START < ArrayLength(SPECIAL_TEXTS)
               ? TextId{SPECIAL_TEXTS[event - SPECIAL_EVENTS_START]}
               : TEXT_NONE;
}

bool ConstSealedDeckIsMap(u32 map) {
    constexpr u32 SEPARATE_MAP = 796, FIRST_MAP = 823, LAST_MAP = 836;
    return map == SEPARATE_MAP || (map >= FIRST_MAP && map <= LAST_MAP);
}
