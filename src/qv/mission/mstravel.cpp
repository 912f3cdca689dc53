#include "qv/mission/mstravel.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "base/rtl/crc.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/map/map.h"
#include "net/gamelib/gmterritory.h"
#include "qv/account/acctcli.h"
#include "qv/char/chcli.h"
#include "qv/cinematic/cicli.h"
#include "qv/gadget/gdcli.h"
#include "qv/item/itcli.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/mscli.h"
#include "qv/state/topic.h"
#include <cstdlib>

enum class Stage : u8 {  // the progress of entering a game
    NONE,
    CONNECTING,  // before IN_GAME, closing the view does not end the travel
    LOADING,     // after a lost connection, the player can return from now on
    IN_GAME,
    CREATING_CHARACTER,  // without a way to return
};

struct Travel {
    static constexpr Topic TOPIC = TOPIC_MSCLI;
    static constexpr bool IS_PERSISTENT = true;

    bool isRequestPending = false;   // sent to the login server
    bool wasDistrictChosen = false;  // by the last request
    Stage stage = Stage::NONE;
    u32 openConnections = 0;   // game connections whose end was not reported yet
    u32 pendingEndResult = 0;  // the reason why the last connection will end; 0: the connection's own result
    TravelServer destination = {};  // the current game server, or the one to connect to
    f32 secondsSinceSave = 0;
    u32 savedRecordCrc = 0;  // of the last reconnect record that this client has written

    NetKey account = {};
    char16_t character[CHARACTER_NAME_CHARS] = {};
    char16_t email[ACCOUNT_NAME_CHARS] = {};
    u32 textLanguage = 0;
    u32 audioLanguage = 0;
    bool areChaptersKnown = false;
    u32 pvmChapterMask = 0;
    u32 pvpChapterMask = 0;

    bool IsTravelling() const { return stage == Stage::CONNECTING || stage == Stage::LOADING; }
    bool CanReconnect() const { return stage == Stage::LOADING || stage == Stage::IN_GAME; }
};
static Travel & State() { return TopicState<Travel>(); }

// --- the reconnect record ---

// It allows a return to the game without a password. So it is a private file of the user, and not in the archive,
// which all users of the program can read.
static constexpr u64 MAX_RECORD_AGE_SECONDS = 600;

struct ReconnectPath {  // a file per account, because several clients can run at the same time
    explicit ReconnectPath(const NetKey & account) {
        char16_t folder[MAX_PATH], name[32];
        OsGetDataFolder(folder, MAX_PATH);
        StrPrintf(name, ArrayLength(name), u"reconnect%08x.dat", Crc32(0, &account, sizeof(account)));
        PathCombine(path, folder, name, MAX_PATH);
    }
    operator const char16_t *() const { return path; }
    char16_t path[MAX_PATH];
};

#pragma pack(push, 1)
struct ReconnectRecord {
    NetKey account;
    u32 map;
    u8 reserved[12];
    u32 time;  // TimeGetSeconds
    NetAddr server;
    u32 tokenA;
    u32 tokenB;
    u8 isUsed;
    u32 crc;  // of all other fields
};
#pragma pack(pop)
static_assert(sizeof(ReconnectRecord) == 73);

static u32 NowSeconds() { return static_cast<u32>(TimeGetSeconds()); }

static void SaveReconnectRecord() {
    Travel & state = State();
    ReconnectRecord record = {.account = state.account,
                              .map = state.destination.map,
                              .time = NowSeconds(),
                              .server = state.destination.server,
                              .tokenA = state.destination.tokenA,
                              .tokenB = state.destination.tokenB,
                              .isUsed = 1};
    record.crc = state.savedRecordCrc = Crc32(0, &record, offsetof(ReconnectRecord, crc));
    state.secondsSinceSave = 0;
    // Written every minute, on the thread that renders. So it is not flushed; an incomplete record is invalid.
    const HostFileOwner file =
        HostFileOpen(ReconnectPath(state.account), HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_PRIVATE);
    if (file) HostFileWrite(file, HOST_FILE_START, &record, sizeof(record));
}

static bool LoadReconnectRecord(const NetKey & account, ReconnectRecord * record) {
    const HostFileOwner file = HostFileOpen(ReconnectPath(account), HOST_FILE_READ | HOST_FILE_SHARE_READ);
    return file && HostFileRead(file, HOST_FILE_START, record, sizeof(*record)) == sizeof(*record) &&
           record->isUsed && record->crc == Crc32(0, record, offsetof(ReconnectRecord, crc)) &&
           record->account == account && record->map <= NO_MAP &&
           static_cast<u32>(std::abs(static_cast<i32>(NowSeconds() - record->time))) <=
               MAX_RECORD_AGE_SECONDS;  // in either direction, because the clock may have been adjusted
}

bool MissionCliHasReconnect(const NetKey & account) {
    ReconnectRecord record;
    return LoadReconnectRecord(account, &record);
}

void MissionCliForgetReconnect() { HostPathDelete(ReconnectPath(State().account)); }

// The record refers to the last game that has accepted the player, until the player leaves it deliberately or is
// refused. Call this whenever that may have changed, with the result by which the game has ended, or would end now.
static void UpdateReconnectRecord(u32 result) {
    if (result == NET_CONNECTION_LOST || result == NET_NO_CONNECTION) {
        if (State().CanReconnect()) SaveReconnectRecord();
        return;
    }
    // If the account plays in another client on this computer now, the record may already be that client's.
    ReconnectRecord record;
    if (result == NET_LOGGED_IN_ELSEWHERE && LoadReconnectRecord(State().account, &record) &&
        record.crc != State().savedRecordCrc)
        return;
    MissionCliForgetReconnect();
}

bool MissionCliReconnect() {
    ReconnectRecord record;
    if (!LoadReconnectRecord(State().account, &record)) return false;
    MissionTravelHandleResult(NET_SUCCESS, {record.server, record.tokenA, record.tokenB, record.map});
    return true;
}

// --- travel ---

static void RequestTravel(const GcTravelTarget & target) {
    Travel & state = State();
    if (state.isRequestPending) return;
    state.isRequestPending = true;
    state.wasDistrictChosen = target.district != 0;
    GcTravel(target);
}

void MissionCliTravel(const TravelTarget & target) {
    const bool isCreation = target.gameType == MISSION_GAME_CREATION;  // creation uses `data` differently
    RequestTravel({.gameType = target.gameType,
                   .map = target.map,
                   .territory = static_cast<u32>(target.territory),
                   .district = isCreation ? 0 : target.data,
                   .language = target.language,
                   .data = isCreation ? target.data : 0});
}

void MissionCliTravelByKey(u32 kind, const NetKey & key) {
    RequestTravel(
        {.gameType = kind, .territory = static_cast<u32>(TERRITORY_UNCHANGED), .language = ~0u, .key = key});
}

// Only the travel to character creation can be cancelled after it has begun. All others show a loading screen.
void MissionCliCancelTravel() {
    if (State().IsTravelling())
        GcDisconnect();
    else
        GcCancel(GC_REQUEST_TRAVEL);
}

// The loading screen has no way back, so a server that only answers pings would block the player forever.
static void OnServerTimeout(const EventHdr *, const void *) {
    const bool isInGame = !State().IsTravelling() && (CharCliAgentGetControlled() || MissionCliIsObserver());
    if (State().openConnections && !isInGame) MissionTravelAbort(NET_NO_CONNECTION);
}

static void SetServerTimeoutEnabled(bool isEnabled) {
    constexpr f32 TIMEOUT_SECONDS = 180;
    EventKillTimer(OnServerTimeout, nullptr);
    if (isEnabled) EventSetTimer(TIMEOUT_SECONDS, OnServerTimeout, nullptr);
}

void MissionTravelHandleResult(u32 result, const TravelServer & destination) {
    Travel & state = State();
    if (result == NET_LOGGED_IN_ELSEWHERE) {  // not a refusal: the server will end the game next
        state.pendingEndResult = result;
        return;
    }
    if (result && state.stage == Stage::CONNECTING)
        return MissionTravelAbort(result);  // the game refuses the player
    if (result) return FrameBroadcast(TravelFailed{result, destination.server});
    state.stage = Stage::CONNECTING;
    state.destination = destination;
    state.pendingEndResult = 0;
    FrameBroadcast(TravelBegan{destination.map, MapIsCreated() && MapGetId() == destination.map});
    ++state.openConnections;
    SetServerTimeoutEnabled(true);
    GcEnterGame(destination.server, destination.tokenA, destination.tokenB);
}

void MissionTravelOnAccepted() {
    SetServerTimeoutEnabled(false);  // the download of files has no time limit
    State().stage = Stage::LOADING;
    UpdateReconnectRecord(NET_CONNECTION_LOST);  // in advance, in case the program is killed
}

void MissionTravelOnArrived() {
    State().stage = State().CanReconnect() ? Stage::IN_GAME : Stage::CREATING_CHARACTER;
    // The player's character must arrive next; character creation has none.
    SetServerTimeoutEnabled(State().CanReconnect());
}

void MissionTravelAbort(u32 result) {
    State().pendingEndResult = result;
    UpdateReconnectRecord(result);
    State().stage = Stage::CONNECTING;
    GcDisconnect();
}

// --- the end of a game ---

// On travel from one game to the next, this is called for the previous game first.
static void OnGameEnded(const GcGameConnection & event) {
    Travel & state = State();
    if (!state.openConnections) return;
    const bool isLast = !--state.openConnections;
    const u32 pendingResult = isLast ? std::exchange(state.pendingEndResult, 0) : 0;
    const u32 result = pendingResult ? pendingResult : event.result;
    if (isLast) {
        SetServerTimeoutEnabled(false);
        UpdateReconnectRecord(result);
        state.stage = Stage::NONE;
    }
    CinematicCliStop();
    FrameBroadcast(GameLeft{isLast ? result : u32{NET_SUCCESS}, event.server});
    TopicsClear();
}

static void OnTravelReply(const GcTravelReply & event) {
    const Travel & state = State();
    State().isRequestPending = false;
    if (event.result && state.IsTravelling()) return;  // a portal has already started another travel
    if (event.result)
        return FrameBroadcast(TravelFailed{event.result, event.server, state.wasDistrictChosen});
    MissionTravelHandleResult(event.result, {event.server, event.tokenA, event.tokenB, event.map});
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (event->code == GC_EVENT_TRAVEL) OnTravelReply(*reinterpret_cast<const GcTravelReply *>(event + 1));
    if (event->code == GC_EVENT_GAME_ENDED)
        OnGameEnded(*reinterpret_cast<const GcGameConnection *>(event + 1));
}

// The player logs out or closes the program.
static void LeaveGame() {
    constexpr u32 MAX_SILENCE_MS = 3000;
    // If the server is silent, the connection is probably lost: players who close the program can return. After a
    // log-out, OnGameEnded deletes the record.
    const bool isSilent = GcGetUnansweredPingMs() > MAX_SILENCE_MS;
    if (!isSilent) TopicSend(MissionLeave{});
    // Immediately, because the end of the game is not reported any more when the program exits.
    UpdateReconnectRecord(isSilent ? NET_CONNECTION_LOST : NET_SUCCESS);
}

void MissionCliStart() {
    EventSetHandler(EVENT_APP, OnAppEvent);
    AcctCliStart();
    CharCliStart();
    GadgetCliStart();
    ItemCliStart();
}
void MissionCliStop() {
    SetServerTimeoutEnabled(false);
    // The program is closing. Before the server's answer, players may do that because they wait in vain: they can
    // still return.
    if (State().stage == Stage::LOADING) LeaveGame();
    AcctCliStop();
    EventRemoveHandler(EVENT_APP, OnAppEvent);
}

void MissionCliOnLeave() {
    if (State().stage < Stage::IN_GAME) return;
    LeaveGame();
    GcDisconnect();
}

// True from the start of a travel until the player has left, including the whole game.
bool MissionCliIsConnecting() { return State().stage != Stage::NONE; }

bool MissionCliGetServerAddress(NetAddr * address) {
    *address = State().openConnections ? State().destination.server : NetAddr{};
    return address->family != 0;
}

// Like a travel by portal. But on explorable maps, a player who does not lead the party can leave it, and matches are
// left alone.
bool MissionCliIsPartyTravel() {
    if (MissionCliIsObserver() || MissionCliIsPvpMap()) return false;
    return PartyCliGetPlayerCount() > 1 && (MissionCliGetMap() == MISSION_MAP_OUTPOST || PartyCliIsLeader());
}

void MissionCliTick(f32 seconds) {
    constexpr f32 SAVE_INTERVAL_SECONDS = 60;
    Travel & state = State();
    CinematicCliTick(seconds);
    if (state.stage < Stage::IN_GAME) return;
    state.secondsSinceSave += seconds;
    if (state.secondsSinceSave >= SAVE_INTERVAL_SECONDS) UpdateReconnectRecord(NET_CONNECTION_LOST);
}

// --- the account ---

void MissionCliSetAccountKey(const NetKey & key) { State().account = key; }
NetKey MissionCliGetAccountKey() { return State().account; }
void MissionCliSetCharacterName(const char16_t * name) {
    StrCopy(State().character, name, CHARACTER_NAME_CHARS);
}
const char16_t * MissionCliGetCharacterName() { return State().character; }
void MissionCliSetEmail(const char16_t * email) { StrCopy(State().email, email, ACCOUNT_NAME_CHARS); }
const char16_t * MissionCliGetEmail() { return State().email; }

void MissionTravelSendLanguages() {
    TopicSend(MissionSetLanguages{.text = State().textLanguage, .audio = State().audioLanguage});
}

void MissionCliSetTextLanguage(u32 language) {
    State().textLanguage = language;
    MissionTravelSendLanguages();
}
void MissionCliSetAudioLanguage(u32 language) {
    State().audioLanguage = language;
    MissionTravelSendLanguages();
}

// Maps that belong to no campaign are available with any campaign.
static void UpdateChapterMasks() {
    Travel & state = State();
    if (std::exchange(state.areChaptersKnown, true)) return;
    constexpr u32 COMMON_CHAPTER = 1;  // a chapter is a campaign, except this one
    const auto addCommonChapter = [](u32 chapterMask) {
        return chapterMask ? chapterMask | COMMON_CHAPTER : 0;
    };
    state.pvmChapterMask = addCommonChapter(GcGetCampaignMask());
    state.pvpChapterMask = addCommonChapter(GcGetMatchCampaignMask());
}
u32 MissionCliGetPvmChapters() {
    UpdateChapterMasks();
    return State().pvmChapterMask;
}
u32 MissionCliGetPvpChapters() {
    UpdateChapterMasks();
    return State().pvpChapterMask;
}
u32 MissionCliGetChapterMask() { return MissionCliGetPvmChapters() | MissionCliGetPvpChapters(); }
void MissionCliResetChapterMasks() { State().areChaptersKnown = false; }
