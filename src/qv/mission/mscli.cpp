#include "qv/mission/mscli.h"
#include "qv/state/topic.h"

const TopicMessages MSCLI_MESSAGES = {};

MissionMap       MissionCliGetMap() { return MISSION_MAPS; }
u32              MissionCliGetMapId() { return MISSION_NO_MAP; }
u32              MissionCliGetOwnMapId() { return MISSION_NO_MAP; }
u32              MissionCliGetMapType() { return 0; }
u32              MissionCliGetMapWorld() { return 0; }
u32              MissionCliGetMapFlags() { return 0; }
u32              MissionCliGetGameType(u32, bool) { return 0; }
i32              MissionCliGetDistrict() { return -1; }
u32              MissionCliGetDistrictLanguage() { return 18; }
bool             MissionCliIsScriptFreeDistrict() { return false; }
u32              MissionCliGetPlayerId() { return 0; }
bool             MissionCliIsObserver() { return false; }
bool             MissionCliIsGameMaster() { return false; }
bool             MissionCliIsDeveloper() { return false; }
bool             MissionCliIsPvpMap() { return false; }
bool             MissionCliIsRegionVariant() { return false; }
bool             MissionCliIsChapter5Map() { return false; }
f32              MissionCliGetNamedValue(const char16_t *, f32 value) { return value; }
bool             MissionCliGetServerAddress(NetAddr *) { return false; }
u64              MissionCliGetServerTime() { return 0; }
void             MissionCliTick(f32) {}
bool             MissionCliIsConnecting() { return false; }
void             MissionCliTravel(const TravelTarget &) {}
void             MissionCliTravelByKey(u32, const NetKey &) {}
void             MissionCliRetryTravel() {}
void             MissionCliCancelTravel() {}
bool             MissionCliIsPartyTravel() { return false; }
void             MissionCliOnLeave() {}
bool             MissionCliHasReconnect(const NetKey &) { return false; }
bool             MissionCliReconnect() { return false; }
void             MissionCliForgetReconnect() {}
void             MissionCliSetAccountKey(const NetKey &) {}
NetKey           MissionCliGetAccountKey() { return {}; }
void             MissionCliSetCharacterName(const char16_t *) {}
void             MissionCliSetEmail(const char16_t *) {}
const char16_t * MissionCliGetEmail() { return u""; }
void             MissionCliSetTextLanguage(u32) {}
void             MissionCliSetAudioLanguage(u32) {}
u32              MissionCliGetPvmChapters() { return 0; }
u32              MissionCliGetPvpChapters() { return 0; }
void             MissionCliResetChapterMasks() {}
