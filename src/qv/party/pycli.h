// pycli.h - parties: the player's own, number 0, and others that are near. Members, invitations, the leader's
// decisions.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/gameevents.h"

struct PartyPlayer {
    u32 player;
    u32 flags;  // 1 present, 2 ready
};
struct PartyHenchman {
    u32      agent;
    char16_t name[20];
    u32      profession;
    u32      level;
};
struct PartyHero {
    u32 agent;
    u32 owner;  // a player
    u32 hero;
    u32 level;
};
struct PartySlot {
    bool isPlayer;
    u32  id;  // a player or an agent
};

u32  PartyCliGetPartyId();  // 0: none
bool PartyCliIsLeader();
bool PartyCliIsLocked();  // it waits for its mission
bool PartyCliIsRedirectPending();
bool PartyCliGetModeFlag();
bool PartyCliIsObservedParty();
u32  PartyCliGetCalledTarget();

u32                 PartyCliGetPlayerCount(u32 party = 0);
const PartyPlayer * PartyCliGetPlayer(u32 party, u32 index);
u32                 PartyCliGetHenchmanCount(u32 party = 0);
u32                 PartyCliGetHeroCount(u32 party = 0);
u32                 PartyCliGetExtraCount(u32 party = 0);
bool                PartyCliGetSlot(u32 party, u32 index, PartySlot * slot);
bool PartyCliFindPlayer(u32 party, u32 player, u32 * index);  // index may be null, here and below
bool PartyCliFindHenchman(u32 party, u32 agent, u32 * index);
bool PartyCliFindHero(u32 party, u32 agent, u32 * index);
bool PartyCliFindSlotOfAgent(u32 agent, u32 * slot);
bool PartyCliFindSlotOfPlayer(u32 player, u32 * slot);

bool PartyCliSendStateRequest();  // begins the mission
bool PartyTravelToMap(u32 map, i32 territory, u32 data, u32 value, u32 flags);
bool PartyTravelByKey(const NetKey & key, u32 flags);
bool PartyTravelBack(u32 flags);
