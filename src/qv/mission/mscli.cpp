// The map instance: its description by the server, and the loading of its map.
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

// Declared early because the destructor of Instance must name the same callback that OnFileList
// registers.
static void OnFilesReady(void * user, bool isComplete);

// What the server has told about the current instance. It lives in the topic state, so clearing
// the topics discards it, and the next instance starts again from these defaults.
struct Instance {
    static constexpr Topic TOPIC = TOPIC_MSCLI;

    bool hasDescription = false;
    MissionInstanceMsg description = {.map = NO_MAP, .ownMap = NO_MAP, .kind = MISSION_MAPS};
    i64 serverTimeOffset = 0;  // server time minus local time
    std::map<std::u16string, f32> values;
    // Collects the parts of the file list until the message marked isLast; OnFileList then takes
    // the whole list out.
    std::vector<u32> files;
    bool isFileListComplete = false;
    bool isDownloading = false;

    // Without this, a download outliving its instance would call OnFilesReady, which would then
    // act on the state of the next one.
    ~Instance() {
        if (isDownloading) DnCancelManifest(OnFilesReady, nullptr);
    }
};
static Instance & State() { return TopicState<Instance>(); }
static const MissionInstanceMsg & GetDescription() { return State().description; }

// --- entering an instance ---

static u32 GetDownloadError() { return DnHasDiskSpace() ? NET_NO_CONNECTION : NET_DISK_FULL; }

static void LoadMap() {
    const MissionInstanceMsg description = GetDescription();
    // All values come from the server's description, except connectFlags, which is reduced to 0 or
    // 1 from the single bit MISSION_NEEDS_NO_LOADING.
    MapLoad mapLoad = {.file = description.mapFile,
                       .map = description.map,
                       .kind = description.kind,
                       .spawn = description.spawn,
                       .facing = description.facing,
                       .connectFlags = (description.flags & MISSION_NEEDS_NO_LOADING) != 0};
    // A description with file 0 has no map to load, so the arrival is reported at once.
    if (description.mapFile) {
        FrameBroadcast(mapLoad);  // its listener loads the map and sets isLoaded
        // The loading screen has no way back.
        if (!mapLoad.isLoaded) return MissionTravelAbort(NET_NO_CONNECTION);
    }
    // Reached only with a loaded map or none needed, so MissionReady is never sent after a failed
    // load.
    MissionTravelOnArrived();
    TopicSend(MissionReady{});
}

static void OnFilesReady(void *, bool isComplete) {
    // Cleared first, because the request is finished and the destructor must no longer cancel it.
    State().isDownloading = false;
    isComplete ? LoadMap() : MissionTravelAbort(GetDownloadError());
}

static bool IsValidInstance(const MissionInstanceMsg & message) {
    // The signed value is compared with TERRITORY_INTERNATIONAL, and the unsigned one with the
    // upper limit, so other negative numbers fail: -1 would become 4294967295.
    const i32 territory = static_cast<i32>(message.territory);
    // NO_MAP and MISSION_MAPS are valid, too.
    return message.map <= MAP_COUNT && message.ownMap <= MAP_COUNT && message.kind <= MISSION_MAPS &&
           (territory == TERRITORY_INTERNATIONAL || static_cast<u32>(territory) < TERRITORIES) &&
           message.language < DISTRICT_LANGUAGES && message.player < AGENT_IDS &&
           TopicIsValidPoint(message.spawn) && std::isfinite(message.facing);
}

static void OnInstance(const MissionInstanceMsg & message) {
    Instance & state = State();
    // One description per instance: a second one is refused and leaves the first unchanged.
    if (!TOPIC_CHECK(!state.hasDescription)) return;
    // An invalid description is not stored and hasDescription stays false, so OnFileList refuses a
    // file list that follows.
    if (!TOPIC_CHECK(IsValidInstance(message))) {  // The map may only be known to a newer program version.
        MissionTravelAbort(NET_CLIENT_OUTDATED);
        return;
    }
    // The state is filled in before the travel functions are called, so queries made from there
    // already see the new instance.
    state.hasDescription = true;
    state.description = message;
    // The unsigned difference may wrap, and the cast makes it negative again. With server time
    // 1000 and local time 1500 the offset is -500, so at local time 1600 MissionCliGetServerTime
    // returns 1100.
    state.serverTimeOffset = static_cast<i64>(message.serverTime - TimeGetRealTime());
    GcSetTerritory(static_cast<i32>(message.territory));
    EventSetMapId(message.map);
    MissionTravelOnAccepted();
    MissionTravelSendLanguages();
}

static void OnValue(const MissionValueMsg & message) {
    constexpr usize MAX_VALUES = 1000;
    auto & values = State().values;
    // Refuses infinities and NaN, and limits how many names the server can make the client store.
    // A name that is sent again and accepted replaces its earlier value.
    if (!TOPIC_CHECK(std::isfinite(message.value) && TopicHasSpace(values, message.name, MAX_VALUES))) return;
    values[message.name] = message.value;
}

// At the first arrival, this takes slightly longer, but then all human characters and the player's own clothes are
// visible immediately. These files are optional.
static void AddCharacterFiles(std::vector<u32> * files) {
    CharacterSummary characterRecord;
    CharSummary summary;
    TArray<u32> compositeIds, clothingFiles;
    // Both bodies are added, whatever the player's own character is, because other characters may
    // need either.
    for (const bool isWoman : {false, true}) {
        const ConstBody & body = ConstBodyGet(isWoman);
        files->push_back(body.file);
        files->insert(files->end(), std::begin(body.skin.pieces), std::end(body.skin.pieces));
    }
    // Without a current character or a readable summary, the body files already added remain, and
    // just the clothes are left out.
    if (!GcGetCurrentCharacter(&characterRecord) ||
        !CharSummaryRead(characterRecord.summaryBytes, characterRecord.summary, &summary))
        return;
    // Composite numbers come from stored character data, so invalid ones are dropped before their
    // files are looked up.
    for (u32 i = 0; i < summary.itemCount; ++i)
        if (CpsItemIsValid(summary.items[i].compositeId)) compositeIds.Add(summary.items[i].compositeId);
    CpsGetManifestFiles(compositeIds.Count(), compositeIds.Data(), &clothingFiles);
    files->insert(files->end(), clothingFiles.begin(), clothingFiles.end());
}

static void OnFileList(const MissionFilesMsg & message) {
    constexpr usize MAX_FILES = 100000;
    Instance & state = State();
    // Accepted only once per instance, because loading the files also creates the map, which contains everything
    // visible.
    if (!TOPIC_CHECK(state.hasDescription && !state.isFileListComplete && state.files.size() < MAX_FILES))
        return;
    state.files.insert(state.files.end(), message.files.begin(), message.files.end());
    if (!message.isLast) return;
    // Takes the list and leaves the member empty, so the character files are added to a local list
    // and not to the server's.
    std::vector<u32> files = std::exchange(state.files, {});
    const usize requiredCount = files.size();
    AddCharacterFiles(&files);
    // Set before the request, because OnFilesReady clears isDownloading; setting it afterwards
    // could undo that if the answer came first.
    state.isFileListComplete = state.isDownloading = true;
    // The last argument counts the optional files, which must therefore stand at the end of the
    // list. With 5 files from the server and 12 added, 17 are requested and the last 12 are
    // optional.
    DnRequestManifest(static_cast<u32>(files.size()), files.data(), OnFilesReady, nullptr,
                      static_cast<u32>(files.size() - requiredCount));
}

// --- later messages ---

static void OnFlags(const MissionFlagsMsg & message) {
    // Stored before the broadcast, so listeners that query the permissions get the new ones.
    State().description.flags = message.flags;
    FrameBroadcast(PlayerFlagsChanged{});
}

static void OnDistrict(const MissionDistrictMsg & message) {
    State().description.district = message.district;
    FrameBroadcast(DistrictChanged{message.district});
}

static void OnText(const MissionTextMsg & message) {
    // Text that fails the check is dropped and never reaches the listeners.
    if (TOPIC_CHECK(TopicCodedText(message.text)))
        FrameBroadcast(InstanceMessage{TopicCodedText(message.text)});
}

static void OnNotice(const MissionNoticeMsg &) { FrameBroadcast(NoticeRequested{}); }

static void OnSummaryRequest(const MissionSummaryMsg & message) {
    if (TOPIC_CHECK(message.map <= MAP_COUNT))
        FrameBroadcast(SummaryRequested{message.map, message.location});
}

static void OnTravel(const MissionTravelMsg & message) {
    // The map number is checked before the result is looked at, so an answer with an invalid map
    // is ignored, even if it reports a failure.
    if (!TOPIC_CHECK(message.map <= MAP_COUNT)) return;
    MissionTravelHandleResult(message.result, {message.server, message.tokenA, message.tokenB, message.map});
}

static constexpr MsgDef SENT[] = {MsgSent<MissionReady>(), MsgSent<MissionSetLanguages>(),
                                  MsgSent<MissionLeave>()};
// A handler receives its message only if it is listed here.
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnInstance>(), MsgReceived<OnValue>(),          MsgReceived<OnFileList>(),
    MsgReceived<OnFlags>(),    MsgReceived<OnDistrict>(),       MsgReceived<OnText>(),
    MsgReceived<OnNotice>(),   MsgReceived<OnSummaryRequest>(), MsgReceived<OnTravel>(),
};
const TopicMessages MSCLI_MESSAGES = {SENT, RECEIVED};

// --- queries ---

static const ConstMission & GetMissionRow() {
    // Stands in for maps outside the table, including NO_MAP before the description arrives, so
    // the type, world, flags and chapter read as zero. It is static because a reference to it is
    // returned.
    static constexpr ConstMission NO_MISSION = {};
    return GetDescription().map < MAP_COUNT ? ConstMissionGet(GetDescription().map) : NO_MISSION;
}

u32 MissionCliGetGameType(u32 map) {
    const u32 type = ConstMissionGet(map).type;
    return type == MISSION_TYPE_EXPLORABLE || type == MISSION_TYPE_HIDDEN || type == MISSION_TYPE_LANDMARK_2
               ? MISSION_GAME_PVP
               : MISSION_GAME_PVM;
}

// Returns MISSION_MAPS until a description has arrived.
MissionMap MissionCliGetMap() { return static_cast<MissionMap>(GetDescription().kind); }
u32 MissionCliGetMapId() { return GetDescription().map; }
u32 MissionCliGetOwnMapId() { return GetDescription().ownMap; }
u32 MissionCliGetMapType() { return GetMissionRow().type; }
u32 MissionCliGetMapWorld() { return GetMissionRow().world; }
u32 MissionCliGetMapFlags() { return GetMissionRow().flags; }
bool MissionCliIsChapter5Map() { return GetMissionRow().chapter == 5; }

i32 MissionCliGetDistrict() {
    // The check tells "no instance yet" apart from a real district number, which the stored
    // default could not.
    return State().hasDescription ? static_cast<i32>(GetDescription().district) : -1;
}
u32 MissionCliGetDistrictLanguage() {
    return State().hasDescription ? GetDescription().language : MISSION_NO_LANGUAGE;
}

// In a guild's hall and in international districts, texts are not checked for their script.
bool MissionCliIsScriptFreeDistrict() {
    // Without a description, neither the type nor the territory says anything about a real place,
    // so the answer is false.
    return State().hasDescription &&
           (MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL ||
            static_cast<i32>(GetDescription().territory) == TERRITORY_INTERNATIONAL);
}

PlayerId MissionCliGetPlayerId() { return GetDescription().player; }
bool MissionCliIsObserver() { return GetDescription().flags & MISSION_IS_OBSERVER; }
bool MissionCliIsGameMaster() { return GetDescription().flags & MISSION_IS_GAME_MASTER; }
bool MissionCliIsDeveloper() { return GetDescription().flags & MISSION_IS_DEVELOPER; }
bool MissionCliIsPvpMap() { return GetDescription().flags & MISSION_HAS_PVP_RULES; }
bool MissionCliIsRegionVariant() { return GetDescription().flags & MISSION_IS_REGION_VARIANT; }

f32 MissionCliGetNamedValue(const char16_t * name, f32 defaultValue) {
    const auto & values = State().values;
    // The search builds a std::u16string from the name, so it must not be null.
    const auto found = values.find(name);
    return found == values.end() ? defaultValue : found->second;
}

// Adding the offset as an unsigned number wraps correctly for negative offsets. Before the
// description arrives the offset is 0, and this is the local time.
u64 MissionCliGetServerTime() { return TimeGetRealTime() + static_cast<u64>(State().serverTimeOffset); }
