// constmission.h - all maps, the worlds that contain them, and the chapters of the game.
#pragma once
#include "qv/const/const.h"

constexpr u32 MAP_COUNT = 877, NO_MAP = MAP_COUNT;
constexpr u32 WORLDS = 9;
constexpr u32 CHAPTERS = 6;   // 0: common to all chapters
constexpr u32 QUESTS = 1440;  // as an id: none

// Also determines the icon on the world map; types without a name differ only in the icon.
enum MissionType : u32 {
    MISSION_TYPE_ARENA = 1,
    MISSION_TYPE_EXPLORABLE = 2,
    MISSION_TYPE_MATCH = 3,
    MISSION_TYPE_GUILD_HALL = 4,
    MISSION_TYPE_MISSION = 5,  // an outpost, and the mission that starts there
    MISSION_TYPE_CHALLENGE = 6,
    MISSION_TYPE_SKIRMISH = 7,
    MISSION_TYPE_BATTLEFIELD = 8,
    MISSION_TYPE_COMPETITION = 9,
    MISSION_TYPE_OUTPOST = 10,
    MISSION_TYPE_MATCH_OF_PARTIES = 12,
    MISSION_TYPE_TOWN = 13,
    MISSION_TYPE_HIDDEN = 14,  // not on the world map
    MISSION_TYPE_BATTLE_OUTPOST = 15,
    MISSION_TYPE_TOURNAMENT = 16,
    // Landmarks show an image and cannot be entered.
    MISSION_TYPE_LANDMARK = 17,
    MISSION_TYPE_LANDMARK_2 = 18,
    // Shared by all territories, so there are no separate international districts.
    MISSION_TYPE_CAPITAL = 19,
};

enum MissionFlag : u32 {
    MISSION_NOT_SELECTABLE = 0x20,
    MISSION_KIND_BY_QUEST = 0x100,
    MISSION_NOT_REMEMBERED = 0x400,  // not stored as a character's last location
    MISSION_USES_PORTS = 0x10000,    // a ship, not a location: the player chooses a port. Always unlocked
    MISSION_TINTS_ONLY_FOES = 0x20000,
    // Has team colours, an image of its own, and uses the PvP versions of skills.
    MISSION_IS_TEAM_MAP = 0x40000,
    MISSION_IS_ONE_PARTY = 0x80000,      // all players on the map form one party
    MISSION_HAS_MATCHMAKING = 0x100000,  // the server matches the party with others
    MISSION_NOT_ENTERABLE = 0x1000000,
    MISSION_HAS_NO_HEROES = 0x4000000,
    MISSION_HAS_SUCCESSOR = 0x8000000,
    MISSION_SHOWS_FACTION = 0x10000000,
    MISSION_SHOWS_COSTUMES = 0x40000000,  // also on a team map
};
constexpr u32 MISSION_FACTION_BY_BALANCE = 4;

struct ConstPoint {
    i32 x = 0;
    i32 y = 0;
};
struct ConstRect {  // in pixels of the world map, 96 map units each
    i32 x0 = 0;
    i32 y0 = 0;
    i32 x1 = 0;
    i32 y1 = 0;
};

struct ConstMission {
    TextId nameText = TEXT_NONE;
    TextId descriptionText = TEXT_EMPTY;
    u32 world = 0;
    u32 region = 0;  // 0 to 26; determines the images on cards and loading screens
    u32 type = MISSION_TYPE_HIDDEN;
    u32 flags = MISSION_NOT_SELECTABLE;
    u32 chapter = 0;

    u32 thumbnailFile = 0;
    u32 imageFile = 0;         // the map's own image
    ConstPoint location = {};  // on the world map; 0, 0: none
    ConstRect outpostRect = {};
    ConstRect gameRect = {};

    u32 factionThreshold = 0;  // for contested towns
    u32 faction = MISSION_FACTION_BY_BALANCE;
    u32 eliteRule = 20;  // 20: elite skills also work on missions
    u32 quest = QUESTS;
    u32 successor = NO_MAP;
    u32 observeIcon = 0;

    u32 partySize = 8;
    u32 recommendedPartySize = 8;
    u32 maxPlayers = 8;
};
const ConstMission & ConstMissionGet(u32 map);

// --- worlds ---

struct ConstWorld {
    u32 chapter = 0;
    Coord2u chunks = {};      // tiles of the detailed image
    Coord2u parchments = {};  // tiles of the parchment image
    u32 parchmentSize = 512;
    Coord2u satellites = {};  // tiles of the satellite image
    ConstRect bounds = {};
};
const ConstWorld & ConstWorldGet(u32 world);
ConstSpan ConstWorldGetMissions(u32 world);  // the maps that are visible on the world map

// Image files of the tiles; 0: none. `chunk` and `tile` must be inside the world.
u32 ConstWorldMapGetChunkFile(u32 world, Coord2u chunk);
u32 ConstWorldMapGetParchmentFile(u32 world, Coord2u tile);
u32 ConstWorldMapGetSatelliteFile(u32 world, Coord2u tile);

// --- chapters ---

TextId ConstChapterGetName(u32 chapter);
TextId ConstChapterGetLabel(u32 chapter);         // heading for content of this chapter
TextId ConstChapterGetCampaignName(u32 chapter);  // on the selection card
u32 ConstChapterGetPort(u32 chapter);             // the map where ships arrive, or NO_MAP

// --- texts for missions and observable matches ---

constexpr u32 MISSION_CATEGORIES = 10;
TextId ConstMissionGetCategoryName(u32 category);
TextId ConstMissionGetMedalText(u32 medal);  // 1 to 3
TextId ConstObserveGetEventText(u32 event);  // TEXT_NONE: no event

bool ConstSealedDeckIsMap(u32 map);
