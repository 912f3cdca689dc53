// mscli.h - the map instance that the player is in, and travel to others.
//
// The steps of a travel:
//
// 1. MissionCliTravel sends a request to the login server. A failure is reported as TravelFailed. A game server can
// also send the answer without a request: at a portal, or when the party travels.
//
// 2. TravelBegan shows the loading screen, while the old map still exists. From now on, until the new connection
// ends, MissionCliIsConnecting returns true.
//
// 3. The old connection ends, and none of its remaining messages are handled. Each end of a game connection is
// reported by one GameLeft event, never from inside a call or a message handler. Windows destroy the old map and its
// views on this event; the topics are cleared afterwards.
//
// 4. The new server describes the instance and lists its files. When they are available, MapLoad loads the map, and
// the server is notified.
//
// 5. Agents arrive. When the player gains control, PlayerControlGained creates the game view.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/const/constmission.h"
#include "qv/state/topictypes.h"

enum MissionMap : u32 {
    MISSION_MAP_OUTPOST,
    MISSION_MAP_GAME,
    MISSION_MAPS,  // none
};
constexpr u32 MISSION_NO_LANGUAGE = 18;

enum MissionGameType : u32 {  // part of requests to the login server
    MISSION_GAME_PVM = 1,
    MISSION_GAME_PVP = 2,
    MISSION_GAME_CREATION = 3,  // character creation; data: 1 for a PvP character
};

constexpr i32 TERRITORY_UNCHANGED = -3;  // like TERRITORY_INTERNATIONAL, for TravelTarget::territory

struct TravelTarget {
    u32 gameType;
    u32 map;  // 0: the character's last map
    i32 territory;
    u32 data;      // district; 0: any
    u32 language;  // language of the district; ~0: any
};

// At start-up and exit: handle events of the server connections.
void MissionCliStart();
void MissionCliStop();

MissionMap MissionCliGetMap();
u32 MissionCliGetMapId();
u32 MissionCliGetOwnMapId();  // differs from MissionCliGetMapId in observer mode
u32 MissionCliGetMapType();
u32 MissionCliGetMapWorld();
u32 MissionCliGetMapFlags();
u32 MissionCliGetGameType(u32 map);
i32 MissionCliGetDistrict();            // -1: none
u32 MissionCliGetDistrictLanguage();    // MISSION_NO_LANGUAGE: none
bool MissionCliIsScriptFreeDistrict();  // the chat accepts all scripts
PlayerId MissionCliGetPlayerId();
bool MissionCliIsObserver();
bool MissionCliIsGameMaster();
bool MissionCliIsDeveloper();
bool MissionCliIsPvpMap();
bool MissionCliIsRegionVariant();
bool MissionCliIsChapter5Map();
// Returns `defaultValue` if the value is unknown.
f32 MissionCliGetNamedValue(const char16_t * name, f32 defaultValue);
bool MissionCliGetServerAddress(NetAddr * address);
u64 MissionCliGetServerTime();  // in units of TimeGetRealTime
void MissionCliTick(f32 seconds);

// --- travel ---
bool MissionCliIsConnecting();
void MissionCliTravel(const TravelTarget & target);
void MissionCliTravelByKey(u32 kind, const NetKey & key);
void MissionCliCancelTravel();
bool MissionCliIsPartyTravel();  // true if the whole party would travel; else the player leaves it
void MissionCliOnLeave();  // when the game view is destroyed: leaves the game, if it was entered completely
bool MissionCliHasReconnect(const NetKey & account);  // the connection was lost within the last ten minutes
bool MissionCliReconnect();
void MissionCliForgetReconnect();

// --- the account; kept after the end of a game ---
void MissionCliSetAccountKey(const NetKey & key);
NetKey MissionCliGetAccountKey();
void MissionCliSetCharacterName(const char16_t * name);
void MissionCliSetEmail(const char16_t * email);
const char16_t * MissionCliGetCharacterName();
const char16_t * MissionCliGetEmail();
void MissionCliSetTextLanguage(u32 language);
void MissionCliSetAudioLanguage(u32 language);
u32 MissionCliGetPvmChapters();  // one bit per chapter
u32 MissionCliGetPvpChapters();
u32 MissionCliGetChapterMask();  // PvE and PvP chapters together
void MissionCliResetChapterMasks();

// --- events ---

struct NoticeRequested {};
struct PlayerFlagsChanged {};  // permissions of the player in this instance
struct MapLoad {               // the map's files are available
    u32 file;
    u32 map;
    u32 kind;  // 0 outpost, 1 game map
    Coord2f spawn;
    f32 facing;
    u32 connectFlags;
    bool isLoaded = false;  // set by the listener
};
struct SummaryRequested {
    u32 map, location;
};
struct InstanceMessage {
    const CodedChar * text;
};
struct DistrictChanged {
    u32 district;
};
struct GameLeft {  // the connection has ended; code 0: by the client
    u32 code;
    NetAddr server = {};
};
struct TravelBegan {
    u32 map;
    bool showsMapImage;
};
struct TravelFailed {
    u32 code;
    NetAddr server = {};
    bool wasDistrictChosen = false;  // another district may be available
};
