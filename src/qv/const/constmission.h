// constmission.h - every map that a character can be on, the worlds that they lie in, and the chapters of the game.
#pragma once
#include "qv/const/const.h"

constexpr u32 MISSIONS = 877;  // as a map: none
constexpr u32 WORLDS = 9;
constexpr u32 CHAPTERS = 6;   // 0: what belongs to all
constexpr u32 QUESTS = 1440;  // as an id: none

enum MissionType : u32 {  // also how the world's map marks it; those that have no name differ only there
    MISSION_TYPE_ARENA = 1,
    MISSION_TYPE_EXPLORABLE = 2,
    MISSION_TYPE_MATCH = 3,
    MISSION_TYPE_GUILD_HALL = 4,
    MISSION_TYPE_MISSION = 5,  // an outpost, and the mission that begins there
    MISSION_TYPE_CHALLENGE = 6,
    MISSION_TYPE_SKIRMISH = 7,
    MISSION_TYPE_BATTLEFIELD = 8,
    MISSION_TYPE_COMPETITION = 9,
    MISSION_TYPE_OUTPOST = 10,
    MISSION_TYPE_MATCH_OF_PARTIES = 12,
    MISSION_TYPE_TOWN = 13,
    MISSION_TYPE_HIDDEN = 14,  // on no map
    MISSION_TYPE_BATTLE_OUTPOST = 15,
    MISSION_TYPE_TOURNAMENT = 16,
    MISSION_TYPE_LANDMARK = 17,  // these two show a picture, and lead nowhere
    MISSION_TYPE_LANDMARK_2 = 18,
    // All territories meet there: who may use international districts finds no others.
    MISSION_TYPE_CAPITAL = 19,
};

enum MissionFlag : u32 {
    MISSION_NOT_SELECTABLE = 0x20,
    MISSION_KIND_BY_QUEST = 0x100,
    MISSION_NOT_REMEMBERED = 0x400,  // as the place where a character was seen last
    MISSION_USES_PORTS = 0x10000,    // no place but a ship: one chooses the port. Always unlocked
    MISSION_TINTS_ONLY_FOES = 0x20000,
    MISSION_IS_TEAM_MAP = 0x40000,   // team colours, a picture of its own, skills for fights between players
    MISSION_IS_ONE_PARTY = 0x80000,  // whoever is there
    MISSION_HAS_MATCHMAKING = 0x100000,  // its party is put together with others
    MISSION_NOT_ENTERABLE = 0x1000000,
    MISSION_HAS_NO_HEROES = 0x4000000,
    MISSION_HAS_SUCCESSOR = 0x8000000,
    MISSION_SHOWS_FACTION = 0x10000000,
    MISSION_SHOWS_COSTUMES = 0x40000000,  // also on a map of teams
};
constexpr u32 MISSION_FACTION_BY_BALANCE = 4;

struct ConstPoint {
    i32 x = 0;
    i32 y = 0;
};
struct ConstRect {  // on the world's map, in its pixels: 96 units each
    i32 x0 = 0;
    i32 y0 = 0;
    i32 x1 = 0;
    i32 y1 = 0;
};

struct ConstMission {
    TextId nameText = TEXT_NONE;
    TextId descriptionText = TEXT_EMPTY;
    u32 world = 0;
    u32 region = 0;  // of the art on cards and while it loads, 0 to 26
    u32 type = MISSION_TYPE_HIDDEN;
    u32 flags = MISSION_NOT_SELECTABLE;
    u32 chapter = 0;

    u32 thumbnailFile = 0;
    u32 imageFile = 0;         // a map of its own
    ConstPoint location = {};  // on the world's map; 0, 0: none
    ConstRect outpostRect = {};
    ConstRect gameRect = {};

    u32 factionThreshold = 0;  // of a contested town
    u32 faction = MISSION_FACTION_BY_BALANCE;
    u32 eliteRule = 20;  // 20: elite skills serve also on missions
    u32 quest = QUESTS;
    u32 successor = MISSIONS;
    u32 observeIcon = 0;

    u32 partySize = 8;
    u32 recommendedPartySize = 8;
    u32 players = 8;
};
const ConstMission & ConstMissionGet(u32 map);

// --- worlds

struct ConstWorld {
    u32 chapter = 0;
    Coord2u chunks = {};      // of the detailed picture
    Coord2u parchments = {};  // tiles of the drawn one,
    u32 parchmentSize = 512;
    Coord2u satellites = {};  // and of the one from above
    ConstRect bounds = {};
};
const ConstWorld & ConstWorldGet(u32 world);
ConstSpan ConstWorldGetMissions(u32 world);  // those that its map shows

// Archive files of the pictures; 0: none. A tile outside of the world is a fault.
u32 ConstWorldMapGetChunkFile(u32 world, Coord2u chunk);
u32 ConstWorldMapGetParchmentFile(u32 world, Coord2u tile);
u32 ConstWorldMapGetSatelliteFile(u32 world, Coord2u tile);

// --- chapters

TextId ConstChapterGetName(u32 chapter);
TextId ConstChapterGetLabel(u32 chapter);         // heads a group of its things
TextId ConstChapterGetCampaignName(u32 chapter);  // on the card that one chooses from
u32 ConstChapterGetPort(u32 chapter);             // the map where its ships land, or MISSIONS

// --- what is said of missions and of games that can be watched

constexpr u32 MISSION_CATEGORIES = 10;
TextId ConstMissionGetCategoryName(u32 category);
TextId ConstMissionGetMedalText(u32 medal);  // 1 to 3
TextId ConstObserveGetEventText(u32 value);  // TEXT_NONE: nothing is said

bool ConstSealedDeckIsMap(u32 map);
