// mscli.h - the map instance that the player is in, and the way to others.
//
// Travel, step by step:
//
// 1. MissionCliTravel asks the login server. A failure is TravelFailed. A game server can send the same
// answer unasked: a portal, or the party's travel.
//
// 2. From here until the new connection ends, MissionCliIsConnecting is true. TravelBegan: the loading screen
// is shown, with the old map still there.
//
// 3. The old connection ends, and nothing more of it is handled. Every end of a game connection is one
// GameLeft, never from inside a call or a message. It frees the old map and its views; only then the topics
// are cleared.
//
// 4. The new server describes the instance and names its files. When they are there, MapLoad loads the map,
// and the server is told.
//
// 5. Agents arrive. When the player gets control, PlayerControlGained makes the game view.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

enum MissionMap : u32 {
    MISSION_MAP_OUTPOST,
    MISSION_MAP_GAME,
    MISSION_MAPS,  // none
};
constexpr u32 MISSION_NO_MAP = 877;
constexpr u32 MISSION_GUILD_HALL = 4;  // a type of map
constexpr u32 MISSION_NO_LANGUAGE = 18;

enum MissionGameType : u32 {  // what the login server is asked for
    MISSION_GAME_PVM = 1,
    MISSION_GAME_PVP = 2,
    MISSION_GAME_CREATION = 3,  // where characters are made; data: for fights between players alone
};

constexpr i32 TERRITORY_UNCHANGED = -3;  // and TERRITORY_INTERNATIONAL, for a travel

struct TravelTarget {
    u32 gameType;
    u32 map;  // 0: where the character was
    i32 territory;
    u32 data;   // the district; 0: any
    u32 value;  // its language; ~0: any
};

// From the first screen to the last: hears what the connections to the servers tell.
void MissionCliStart();
void MissionCliStop();

MissionMap MissionCliGetMap();
u32 MissionCliGetMapId();
u32 MissionCliGetOwnMapId();  // where the player's character is, also while he watches others
u32 MissionCliGetMapType();
u32 MissionCliGetMapWorld();
u32 MissionCliGetMapFlags();
u32 MissionCliGetGameType(u32 map);
i32 MissionCliGetDistrict();            // -1: none
u32 MissionCliGetDistrictLanguage();    // MISSION_NO_LANGUAGE: none
bool MissionCliIsScriptFreeDistrict();  // chat may be in any script
PlayerId MissionCliGetPlayerId();
bool MissionCliIsObserver();
bool MissionCliIsGameMaster();
bool MissionCliIsDeveloper();
bool MissionCliIsPvpMap();
bool MissionCliIsRegionVariant();
bool MissionCliIsChapter5Map();
f32 MissionCliGetNamedValue(const char16_t * name, f32 value);  // the second one when it has no such
bool MissionCliGetServerAddress(NetAddr * address);
u64 MissionCliGetServerTime();  // as TimeGetRealTime
void MissionCliTick(f32 seconds);

// Travel.
bool MissionCliIsConnecting();
void MissionCliTravel(const TravelTarget & target);
void MissionCliTravelByKey(u32 kind, const NetKey & key);
void MissionCliCancelTravel();
bool MissionCliIsPartyTravel();                       // the party goes as one; else he leaves it
void MissionCliOnLeave();                             // the game view has gone: leaves a game that stands
bool MissionCliHasReconnect(const NetKey & account);  // he was cut off within the last ten minutes
bool MissionCliReconnect();
void MissionCliForgetReconnect();

// What is known of the account; it stays over the end of a game.
void MissionCliSetAccountKey(const NetKey & key);
NetKey MissionCliGetAccountKey();
void MissionCliSetCharacterName(const char16_t * name);
void MissionCliSetEmail(const char16_t * email);
const char16_t * MissionCliGetCharacterName();
const char16_t * MissionCliGetEmail();
void MissionCliSetTextLanguage(u32 language);
void MissionCliSetAudioLanguage(u32 language);
u32 MissionCliGetPvmChapters();  // a bit each
u32 MissionCliGetPvpChapters();
u32 MissionCliGetChapterMask();  // of both
void MissionCliResetChapterMasks();

// --- Events

struct NoticeRequested {};
struct PlayerFlagsChanged {};  // what the player may do here
struct MapLoad {               // the map's files are there
    u32 file;
    u32 map;
    u32 kind;  // 0 outpost, 1 game map
    Coord2f spawn;
    f32 facing;
    u32 connectFlags;
    bool isLoaded = false;  // the answer
};
struct SummaryRequested {
    u32 map, value;
};
struct InstanceMessage {
    const CodedChar * text;
};
struct DistrictChanged {
    u32 district;
};
struct GameLeft {  // the connection has ended; 0: by us
    u32 code;
    NetAddr server = {};
};
struct TravelBegan {
    u32 map;
    bool showsMapStill;
};
struct TravelFailed {
    u32 code;
    NetAddr server = {};
    bool wasDistrictChosen = false;  // another one may have room
};
