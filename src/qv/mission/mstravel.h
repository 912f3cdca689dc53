// mstravel.h - the interface between mscli.cpp and mstravel.cpp, only for these two.
//
// mstravel.cpp requests travel, connects to one game server after the other, and saves the record that lets a player
// return after a lost connection. mscli.cpp handles the server's messages about the instance.
#pragma once
#include "qv/mission/mscli.h"

struct TravelServer {  // a game server that expects the player
    NetAddr server;
    u32 tokenA;
    u32 tokenB;
    u32 map;
};
void MissionTravelHandleResult(u32 result, const TravelServer & server);  // result: a NetResult
void MissionTravelOnAccepted();       // that server has accepted the player
void MissionTravelOnArrived();        // the map has loaded
void MissionTravelAbort(u32 result);  // the instance cannot be entered
void MissionTravelSendLanguages();
