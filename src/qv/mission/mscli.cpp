// The map instance: what the server says of it, and how its map comes to stand.
#include "qv/mission/mscli.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/map/map.h"
#include "net/gamelib/gmterritory.h"
#include "qv/char/chsummary.h"
#include "qv/composite/cps.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/mission/mstravel.h"
#include "qv/net/cli/gc.h"
#include "qv/state/msg/mscli.h"
#include "qv/state/topic.h"
#include <cmath>
#include <map>
#include <string>
#include <vector>

static void OnFilesThere(void * user, bool isComplete);

struct Instance {
    static constexpr Topic TOPIC = TOPIC_MSCLI;

    bool isKnown = false;
    MissionInstanceMsg about = {.map = MISSION_NO_MAP, .ownMap = MISSION_NO_MAP, .kind = MISSION_MAPS};
    i64 serverAhead = 0;  // of our clock
    std::map<std::u16string, f32> values;
    std::vector<u32> files;
    bool areFilesTold = false;
    bool isFetching = false;

    ~Instance() {
        if (isFetching) DnCancelManifest(OnFilesThere, nullptr);
    }
};
static Instance & Here() { return TopicState<Instance>(); }
static const MissionInstanceMsg & About() { return Here().about; }

// --- entering

static u32 WhyNothingComes() { return DnHasDiskSpace() ? NET_NO_CONNECTION : NET_DISK_FULL; }

static void LoadMap() {
    const MissionInstanceMsg about = About();
    MapLoad load = {about.mapFile, about.map,    about.kind,
                    about.spawn,   about.facing, (about.flags & MISSION_NEEDS_NO_LOADING) != 0};
    if (about.mapFile) {
        FrameBroadcast(load);
        if (!load.isLoaded) return MissionTravelGiveUp(NET_NO_CONNECTION);  // a loading screen has no way out
    }
    MissionTravelArrived();
    TopicSend(MissionReady{});
}

static void OnFilesThere(void *, bool isComplete) {
    Here().isFetching = false;
    isComplete ? LoadMap() : MissionTravelGiveUp(WhyNothingComes());
}

static bool IsSound(const MissionInstanceMsg & message) {
    const i32 territory = static_cast<i32>(message.territory);
    return message.map <= MISSIONS && message.ownMap <= MISSIONS && message.kind <= MISSION_MAPS &&
           (territory == TERRITORY_INTERNATIONAL || static_cast<u32>(territory) < TERRITORIES) &&
           message.language < DISTRICT_LANGUAGES && message.player < AGENT_IDS &&
           TopicIsValidPoint(message.spawn) && std::isfinite(message.facing);
}

static void OnInstance(const MissionInstanceMsg & message) {
    Instance & here = Here();
    if (!TOPIC_CHECK(!here.isKnown)) return;
    if (!TOPIC_CHECK(IsSound(message))) {  // a place that only newer programs know
        MissionTravelGiveUp(NET_CLIENT_OUTDATED);
        return;
    }
    here.isKnown = true;
    here.about = message;
    here.serverAhead = static_cast<i64>(message.time - TimeGetRealTime());
    GcSetTerritory(static_cast<i32>(message.territory));
    EventSetMapId(message.map);
    MissionTravelTaken();
    MissionTravelTellLanguages();
}

static void OnValue(const MissionValueMsg & message) {
    constexpr usize MOST = 1000;
    auto & values = Here().values;
    if (!TOPIC_CHECK(std::isfinite(message.value) && TopicHasSpace(values, message.name, MOST))) return;
    values[message.name] = message.value;
}

// Who arrives for the first time waits a little longer, and then sees people, and himself in his clothes.
static void AddPeople(std::vector<u32> * files) {
    CharacterSummary listed;
    CharSummary own;
    TArray<u32> worn, clothes;
    for (const bool isWoman : {false, true}) {
        const ConstBody & body = ConstBodyGet(isWoman);
        files->push_back(body.file);
        files->insert(files->end(), std::begin(body.skin.pieces), std::end(body.skin.pieces));
    }
    if (!GcGetCharacterByName(nullptr, &listed) ||
        !CharSummaryRead(listed.summaryBytes, listed.summary, &own))
        return;
    for (u32 i = 0; i < own.itemCount; ++i)
        if (CpsItemIsValid(own.items[i].compositeId)) worn.Add(own.items[i].compositeId);
    CpsGetManifestFiles(worn.Count(), worn.Data(), &clothes);
    files->insert(files->end(), clothes.begin(), clothes.end());
}

// Once: all that is seen lives in the map that they bring.
static void OnFiles(const MissionFilesMsg & message) {
    constexpr usize MOST = 100000;
    Instance & here = Here();
    if (!TOPIC_CHECK(here.isKnown && !here.areFilesTold && here.files.size() < MOST)) return;
    here.files.insert(here.files.end(), message.files.begin(), message.files.end());
    if (!message.isLast) return;
    std::vector<u32> files = std::exchange(here.files, {});
    const usize needed = files.size();
    AddPeople(&files);
    here.areFilesTold = here.isFetching = true;
    DnRequestManifest(static_cast<u32>(files.size()), files.data(), OnFilesThere, nullptr,
                      static_cast<u32>(files.size() - needed));
}

// --- what is told later

static void OnFlags(const MissionFlagsMsg & message) {
    Here().about.flags = message.flags;
    FrameBroadcast(PlayerFlagsChanged{});
}

static void OnDistrict(const MissionDistrictMsg & message) {
    Here().about.district = message.district;
    FrameBroadcast(DistrictChanged{message.district});
}

static void OnText(const MissionTextMsg & message) {
    if (TOPIC_CHECK(TopicCodedText(message.text)))
        FrameBroadcast(InstanceMessage{TopicCodedText(message.text)});
}

static void OnNotice(const MissionNoticeMsg &) { FrameBroadcast(NoticeRequested{}); }

static void OnWantsSummary(const MissionSummaryMsg & message) {
    if (TOPIC_CHECK(message.map <= MISSIONS)) FrameBroadcast(SummaryRequested{message.map, message.value});
}

static void OnTravel(const MissionTravelMsg & message) {
    if (!TOPIC_CHECK(message.map <= MISSIONS)) return;
    MissionTravelFollow(message.result, {message.server, message.tokenA, message.tokenB, message.map});
}

static constexpr MsgDef SENT[] = {MsgSent<MissionReady>(), MsgSent<MissionSetLanguages>(),
                                  MsgSent<MissionLeave>()};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnInstance>(), MsgReceived<OnValue>(),        MsgReceived<OnFiles>(),
    MsgReceived<OnFlags>(),    MsgReceived<OnDistrict>(),     MsgReceived<OnText>(),
    MsgReceived<OnNotice>(),   MsgReceived<OnWantsSummary>(), MsgReceived<OnTravel>(),
};
const TopicMessages MSCLI_MESSAGES = {SENT, RECEIVED};

// --- what is known

static const ConstMission & Row() {
    static constexpr ConstMission NONE = {};
    return About().map < MISSIONS ? ConstMissionGet(About().map) : NONE;
}

u32 MissionCliGetGameType(u32 map) {
    const u32 type = ConstMissionGet(map).type;
    return type == MISSION_TYPE_EXPLORABLE || type == MISSION_TYPE_HIDDEN || type == MISSION_TYPE_LANDMARK_2
               ? MISSION_GAME_PVP
               : MISSION_GAME_PVM;
}

MissionMap MissionCliGetMap() { return static_cast<MissionMap>(About().kind); }
u32 MissionCliGetMapId() { return About().map; }
u32 MissionCliGetOwnMapId() { return About().ownMap; }
u32 MissionCliGetMapType() { return Row().type; }
u32 MissionCliGetMapWorld() { return Row().world; }
u32 MissionCliGetMapFlags() { return Row().flags; }
bool MissionCliIsChapter5Map() { return Row().chapter == 5; }

i32 MissionCliGetDistrict() { return Here().isKnown ? static_cast<i32>(About().district) : -1; }
u32 MissionCliGetDistrictLanguage() { return Here().isKnown ? About().language : MISSION_NO_LANGUAGE; }

// What is written in a guild's hall, and where all the world meets, nobody checks for its script.
bool MissionCliIsScriptFreeDistrict() {
    return Here().isKnown && (MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL ||
                              static_cast<i32>(About().territory) == TERRITORY_INTERNATIONAL);
}

PlayerId MissionCliGetPlayerId() { return About().player; }
bool MissionCliIsObserver() { return About().flags & MISSION_IS_OBSERVER; }
bool MissionCliIsGameMaster() { return About().flags & MISSION_IS_GAME_MASTER; }
bool MissionCliIsDeveloper() { return About().flags & MISSION_IS_DEVELOPER; }
bool MissionCliIsPvpMap() { return About().flags & MISSION_HAS_PVP_RULES; }
bool MissionCliIsRegionVariant() { return About().flags & MISSION_IS_REGION_VARIANT; }

f32 MissionCliGetNamedValue(const char16_t * name, f32 value) {
    const auto & values = Here().values;
    const auto found = values.find(name);
    return found == values.end() ? value : found->second;
}

u64 MissionCliGetServerTime() { return TimeGetRealTime() + static_cast<u64>(Here().serverAhead); }
