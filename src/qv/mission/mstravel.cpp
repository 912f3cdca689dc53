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

enum class Stage : u8 {  // of the way into a game
    NOWHERE,
    CONNECTING,  // here and on the next one nobody leaves
    LOADING,     // from here on he can come back to it
    THERE,
    MAKING,  // a character, where nobody comes back to
};

struct Travel {
    static constexpr Topic TOPIC = TOPIC_MSCLI;
    static constexpr bool IS_PERSISTENT = true;

    bool isAsking = false;           // the login server
    bool wasDistrictChosen = false;  // by who asked last
    Stage stage = Stage::NOWHERE;
    u32 conns = 0;            // game connections whose end has not been heard of
    u32 endResult = 0;        // not 0: why the last one ends
    TravelServer place = {};  // the game that he is in, or on his way to
    f32 sinceSaved = 0;       // seconds

    NetKey account = {};
    char16_t character[CHARACTER_NAME_CHARS] = {};
    char16_t email[ACCOUNT_NAME_CHARS] = {};
    u32 textLanguage = 0;
    u32 audioLanguage = 0;
    bool areChaptersKnown = false;
    u32 pvmChapters = 0;
    u32 pvpChapters = 0;

    bool IsOnTheWay() const { return stage == Stage::CONNECTING || stage == Stage::LOADING; }
    bool IsTaken() const { return stage == Stage::LOADING || stage == Stage::THERE; }
};
static Travel & State() { return TopicState<Travel>(); }

// --- the record of a lost connection

// With it one comes back into the game without a password. So it does not lie in the archive, which all who share the
// program can read, but in a file of the user's own.
static constexpr u64 RECONNECT_SECONDS = 600;

struct ReconnectPath {
    ReconnectPath() {
        char16_t folder[MAX_PATH];
        OsGetDataFolder(folder, MAX_PATH);
        PathCombine(path, folder, u"reconnect.dat", MAX_PATH);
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
    u32 crc;  // of all before
};
#pragma pack(pop)
static_assert(sizeof(ReconnectRecord) == 73);

static u32 NowSeconds() { return static_cast<u32>(TimeGetSeconds()); }

static void SaveReconnect() {
    Travel & state = State();
    ReconnectRecord record = {.account = state.account,
                              .map = state.place.map,
                              .time = NowSeconds(),
                              .server = state.place.server,
                              .tokenA = state.place.tokenA,
                              .tokenB = state.place.tokenB,
                              .isUsed = 1};
    record.crc = Crc32(0, &record, offsetof(ReconnectRecord, crc));
    state.sinceSaved = 0;
    // Each minute, on the thread that draws: it is not flushed, and a torn record counts as none.
    const HostFileOwner file =
        HostFileOpen(ReconnectPath(), HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_PRIVATE);
    if (file) HostFileWrite(file, 0, &record, sizeof(record));
}

static bool LoadReconnect(ReconnectRecord * record) {
    const HostFileOwner file = HostFileOpen(ReconnectPath(), HOST_FILE_READ | HOST_FILE_SHARE_READ);
    return file && HostFileRead(file, 0, record, sizeof(*record)) == sizeof(*record) && record->isUsed &&
           record->crc == Crc32(0, record, offsetof(ReconnectRecord, crc)) && record->map <= MISSION_NO_MAP &&
           static_cast<u32>(std::abs(static_cast<i32>(NowSeconds() - record->time))) <=
               RECONNECT_SECONDS;  // clocks are put right
}

bool MissionCliHasReconnect(const NetKey & account) {
    ReconnectRecord record;
    return LoadReconnect(&record) && record.account == account;
}

void MissionCliForgetReconnect() { HostPathDelete(ReconnectPath()); }

// The way back leads to the last game that has taken him, from that moment on, until he leaves it by his own wish or it
// wants him no more. To be called whenever that may have changed, with how the game has ended, or would end now.
static void KeepWayBack(u32 result) {
    const Travel & state = State();
    ReconnectRecord record;
    if (result != NET_CONNECTION_LOST && result != NET_NO_CONNECTION) return MissionCliForgetReconnect();
    if (state.IsTaken()) return SaveReconnect();
    const bool isRefused = result == NET_CONNECTION_LOST && LoadReconnect(&record) &&
                           record.tokenA == state.place.tokenA && record.tokenB == state.place.tokenB;
    if (isRefused) MissionCliForgetReconnect();
}

bool MissionCliReconnect() {
    ReconnectRecord record;
    if (!LoadReconnect(&record) || !(record.account == State().account)) return false;
    MissionTravelFollow(NET_SUCCESS, {record.server, record.tokenA, record.tokenB, record.map});
    return true;
}

// --- travel

static void Ask(const GcTravelTarget & target) {
    Travel & state = State();
    if (state.isAsking) return;
    state.isAsking = true;
    state.wasDistrictChosen = target.district != 0;
    GcTravel(target);
}

void MissionCliTravel(const TravelTarget & target) {
    const bool isCreation = target.gameType == MISSION_GAME_CREATION;  // its data is of another kind
    Ask({.gameType = target.gameType,
         .map = target.map,
         .territory = static_cast<u32>(target.territory),
         .district = isCreation ? 0 : target.data,
         .language = target.value,
         .data = isCreation ? target.data : 0});
}

void MissionCliTravelByKey(u32 kind, const NetKey & key) {
    Ask({.gameType = kind, .territory = static_cast<u32>(TERRITORY_UNCHANGED), .language = ~0u, .key = key});
}

// Only the way to the making of a character can be called off when it has begun: on any other he sees a loading screen.
void MissionCliCancelTravel() {
    if (State().IsOnTheWay())
        GcDisconnect();
    else
        GcCancel(GC_REQUEST_TRAVEL);
}

// A loading screen has no way out, and a server that answers nothing but pings would keep him there for good.
static void OnPatienceEnds(const EventHdr *, const void *) {
    const bool isThere = !State().IsOnTheWay() && (CharCliAgentGetControlled() || MissionCliIsObserver());
    if (State().conns && !isThere) MissionTravelGiveUp(NET_NO_CONNECTION);
}

static void AwaitServer(bool on) {
    constexpr f32 PATIENCE_SECONDS = 180;
    EventKillTimer(OnPatienceEnds, nullptr);
    if (on) EventSetTimer(PATIENCE_SECONDS, OnPatienceEnds, nullptr);
}

void MissionTravelFollow(u32 result, const TravelServer & place) {
    Travel & state = State();
    if (result == NET_LOGGED_IN_ELSEWHERE) {  // no refusal: the server ends his game next
        state.endResult = result;
        return;
    }
    if (result && state.stage == Stage::CONNECTING)
        return MissionTravelGiveUp(result);  // that game wants him not
    if (result) return FrameBroadcast(TravelFailed{result, place.server});
    state.stage = Stage::CONNECTING;
    state.place = place;
    state.endResult = 0;
    FrameBroadcast(TravelBegan{place.map, MapIsCreated() && MapGetId() == place.map});
    ++state.conns;
    AwaitServer(true);
    GcEnterGame(place.server, place.tokenA, place.tokenB);
}

void MissionTravelTaken() {
    AwaitServer(false);  // files may take their time
    State().stage = Stage::LOADING;
    KeepWayBack(NET_CONNECTION_LOST);
}

void MissionTravelArrived() {
    State().stage = State().IsTaken() ? Stage::THERE : Stage::MAKING;
    AwaitServer(State().IsTaken());  // his figure comes next, but for who is just being made
}

void MissionTravelGiveUp(u32 result) {
    State().endResult = result;
    State().stage = Stage::CONNECTING;
    MissionCliForgetReconnect();
    GcDisconnect();
}

// --- the end of a game

// When he goes on to another game, the end of the previous one comes first.
static void OnGameEnded(const GcGameConnection & event) {
    Travel & state = State();
    if (!state.conns) return;
    const bool isLast = !--state.conns;
    const u32 chosen = isLast ? std::exchange(state.endResult, 0) : 0;
    const u32 result = chosen ? chosen : event.result;
    if (isLast) {
        AwaitServer(false);
        KeepWayBack(result);
        state.stage = Stage::NOWHERE;
    }
    CinematicCliStop();
    FrameBroadcast(GameLeft{isLast ? result : u32{NET_SUCCESS}, event.server});
    TopicsClear();
}

static void OnTravelReply(const GcTravelReply & event) {
    const Travel & state = State();
    State().isAsking = false;
    if (event.result && state.IsOnTheWay()) return;  // a gate has taken him along meanwhile
    if (event.result)
        return FrameBroadcast(TravelFailed{event.result, event.server, state.wasDistrictChosen});
    MissionTravelFollow(event.result, {event.server, event.tokenA, event.tokenB, event.map});
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (event->code == GC_EVENT_TRAVEL) OnTravelReply(*reinterpret_cast<const GcTravelReply *>(event + 1));
    if (event->code == GC_EVENT_GAME_ENDED)
        OnGameEnded(*reinterpret_cast<const GcGameConnection *>(event + 1));
}

void MissionCliStart() {
    EventSetHandler(EVENT_APP, OnAppEvent);
    AcctCliStart();
    CharCliStart();
    GadgetCliStart();
    ItemCliStart();
}
void MissionCliStop() {
    AwaitServer(false);
    if (State().IsOnTheWay()) {  // he has closed the program: nobody waits for him
        TopicSend(MissionLeave{});
        KeepWayBack(NET_SUCCESS);
    }
    AcctCliStop();
    EventRemoveHandler(EVENT_APP, OnAppEvent);
}

void MissionCliOnLeave() {
    const Travel & state = State();
    if (state.stage < Stage::THERE) return;
    TopicSend(MissionLeave{});
    GcDisconnect();
    KeepWayBack(NET_SUCCESS);  // at once: when the program ends, nobody hears of the game's end any more
}

// From the first step on the way until he has left: also all the time that he plays.
bool MissionCliIsConnecting() { return State().stage != Stage::NOWHERE; }

bool MissionCliGetServerAddress(NetAddr * address) {
    *address = State().conns ? State().place.server : NetAddr{};
    return address->family != 0;
}

// As by gates; but out there one may leave the others, if he does not lead them, and a match he leaves alone.
bool MissionCliIsPartyTravel() {
    if (MissionCliIsObserver() || MissionCliIsPvpMap()) return false;
    return PartyCliGetPlayerCount() > 1 && (MissionCliGetMap() == MISSION_MAP_OUTPOST || PartyCliIsLeader());
}

void MissionCliTick(f32 seconds) {
    constexpr f32 SAVE_SECONDS = 60;
    Travel & state = State();
    CinematicCliTick(seconds);
    if (state.stage < Stage::THERE) return;
    state.sinceSaved += seconds;
    if (state.sinceSaved >= SAVE_SECONDS) KeepWayBack(NET_CONNECTION_LOST);
}

// --- the account's side

void MissionCliSetAccountKey(const NetKey & key) { State().account = key; }
NetKey MissionCliGetAccountKey() { return State().account; }
void MissionCliSetCharacterName(const char16_t * name) {
    StrCopy(State().character, name, CHARACTER_NAME_CHARS);
}
const char16_t * MissionCliGetCharacterName() { return State().character; }
void MissionCliSetEmail(const char16_t * email) { StrCopy(State().email, email, ACCOUNT_NAME_CHARS); }
const char16_t * MissionCliGetEmail() { return State().email; }

void MissionTravelTellLanguages() {
    TopicSend(MissionSetLanguages{.text = State().textLanguage, .audio = State().audioLanguage});
}

void MissionCliSetTextLanguage(u32 language) {
    State().textLanguage = language;
    MissionTravelTellLanguages();
}
void MissionCliSetAudioLanguage(u32 language) {
    State().audioLanguage = language;
    MissionTravelTellLanguages();
}

// What belongs to no campaign is open to whoever has any.
static void FindChapters() {
    Travel & state = State();
    if (std::exchange(state.areChaptersKnown, true)) return;
    const auto withAny = [](u32 campaigns) { return campaigns ? campaigns | 1 : 0; };
    state.pvmChapters = withAny(GcGetCampaigns());
    state.pvpChapters = withAny(GcGetMatchCampaigns());
}
u32 MissionCliGetPvmChapters() {
    FindChapters();
    return State().pvmChapters;
}
u32 MissionCliGetPvpChapters() {
    FindChapters();
    return State().pvpChapters;
}
u32 MissionCliGetChapterMask() { return MissionCliGetPvmChapters() | MissionCliGetPvpChapters(); }
void MissionCliResetChapterMasks() { State().areChaptersKnown = false; }
