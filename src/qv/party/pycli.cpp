#include "qv/party/pycli.h"
#include "qv/state/topic.h"

const TopicMessages PYCLI_MESSAGES = {};

u32                 PartyCliGetPartyId() { return 0; }
bool                PartyCliIsLeader() { return false; }
bool                PartyCliIsLocked() { return false; }
bool                PartyCliIsRedirectPending() { return false; }
bool                PartyCliGetModeFlag() { return false; }
bool                PartyCliIsObservedParty() { return false; }
u32                 PartyCliGetCalledTarget() { return 0; }
u32                 PartyCliGetPlayerCount(u32) { return 0; }
const PartyPlayer * PartyCliGetPlayer(u32, u32) { return nullptr; }
u32                 PartyCliGetHenchmanCount(u32) { return 0; }
u32                 PartyCliGetHeroCount(u32) { return 0; }
u32                 PartyCliGetExtraCount(u32) { return 0; }
bool                PartyCliGetSlot(u32, u32, PartySlot *) { return false; }
bool                PartyCliFindPlayer(u32, u32, u32 *) { return false; }
bool                PartyCliFindHenchman(u32, u32, u32 *) { return false; }
bool                PartyCliFindHero(u32, u32, u32 *) { return false; }
bool                PartyCliFindSlotOfAgent(u32, u32 *) { return false; }
bool                PartyCliFindSlotOfPlayer(u32, u32 *) { return false; }
bool                PartyCliSendStateRequest() { return false; }
bool                PartyTravelToMap(u32, i32, u32, u32, u32) { return false; }
bool                PartyTravelByKey(const NetKey &, u32) { return false; }
bool                PartyTravelBack(u32) { return false; }
