// mstravel.h - between the map instance and the way there: only for the files of this folder.
//
// mstravel.cpp asks for travel, follows the answer from one game server to the next, and keeps the record by which a
// player who was cut off comes back. mscli.cpp handles what a server then says of its instance.
#pragma once
#include "qv/mission/mscli.h"

struct TravelServer {  // where a place is kept for him
    NetAddr server;
    u32 tokenA;
    u32 tokenB;
    u32 map;
};
void MissionTravelFollow(u32 result, const TravelServer & server);  // result: a NetResult
void MissionTravelTaken();                                          // that server has him now
void MissionTravelArrived();                                        // the map stands
void MissionTravelGiveUp(u32 result);                               // it cannot be entered
void MissionTravelTellLanguages();
