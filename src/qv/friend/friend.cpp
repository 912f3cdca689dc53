/*
 * Keeps everyone on the player's lists in one map, which is filled from two sides: server messages
 * write the friends and ignored players, local calls write the players met or traded with. A
 * change to a server list is only queued as a request; the map follows when OnFriend or
 * OnFriendRemoved receives the server's message. The reply to such a request comes back
 * separately, through OnAppEvent, and serves to report failures and renames. Each change to the
 * map is broadcast. FriendListStart has to run before the first login, as its handler then
 * requests the list and sends the player's status.
 */
#include "qv/friend/friend.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/text/text.h"
#include "qv/comm/comm.h"
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gctrans.h"
#include "qv/state/msg/friend.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>

namespace {

struct Friends {
    static constexpr Topic TOPIC = TOPIC_FRIEND;
    static constexpr bool IS_PERSISTENT = true;

    std::map<u32, FriendRecord> records;  // by id, in the order of arrival
    // The id given out last. It is never reset here, not even by FriendClearAll, so an old id does
    // not come to mean another person.
    u32 lastId = 0;
    FriendStatus status = FRIEND_OFFLINE;  // the player's own status
};

// Counts the local records, too, but is only checked for entries from the server. The two local
// lists hold at most 2 * 50 = 100 records, so at least 300 places remain for the server's.
constexpr u32 MAX_FRIENDS = 400;
constexpr u32 MAX_PER_LOCAL_LIST = 50;

// Relies on the order of FriendCategory: a new server list must be inserted before FRIEND_MET, a
// local one after it.
bool IsLocalList(FriendCategory category) { return category >= FRIEND_MET; }

}  // namespace

static Friends & State() { return TopicState<Friends>(); }

// --- queries ---

const FriendRecord * FriendEnum(u32 * cursor) {
    // The cursor is the id returned last, and the search continues with the next higher one. With
    // ids 3 and 7, cursor 3 leads to 7 even if record 3 was removed in between. Ids start at 1, so
    // cursor 0 precedes them all.
    const auto next = State().records.upper_bound(*cursor);
    if (next == State().records.end()) return nullptr;
    *cursor = next->first;
    return &next->second;
}

// Goes through the records by ascending id, so among several matches the one added first wins.
// AddToLocalList depends on this to find the oldest record.
template <class Predicate>
static FriendRecord * FindRecord(Predicate matches) {
    for (auto & [id, record] : State().records)
        if (matches(record)) return &record;
    return nullptr;
}
const FriendRecord * FriendGet(u32 friendId) {
    const auto found = State().records.find(friendId);
    return found == State().records.end() ? nullptr : &found->second;
}
// A player on a local list may also be on one of the server's, with another character. The server's entry has
// priority.
const FriendRecord * FriendFindByName(const char16_t * name) {
    const auto matchesName = [=](const FriendRecord & record) {
        return !StrCmpI(record.accountName, name) || !StrCmpI(record.characterName, name) ||
               !StrCmpI(record.hiddenName, name);
    };
    const FriendRecord * serverRecord = FindRecord(
        [=](const FriendRecord & record) { return !IsLocalList(record.category) && matchesName(record); });
    return serverRecord ? serverRecord : FindRecord(matchesName);
}
const FriendRecord * FriendFindByAccount(const NetKey & account) {
    // Local records have no account and keep the default key, so without this test such a key
    // would find the first of them.
    if (account == NetKey{}) return nullptr;
    return FindRecord([&](const FriendRecord & record) { return record.account == account; });
}
u32 FriendCountInCategory(FriendCategory category) {
    return static_cast<u32>(std::ranges::count_if(
        State().records, [=](const auto & record) { return record.second.category == category; }));
}
FriendStatus FriendGetStatus() { return State().status; }

// --- changes ---

static FriendRecord & AddRecord() {
    const u32 id = ++State().lastId;
    return State().records[id] = {.friendId = id};
}

static void RemoveRecord(u32 friendId) {
    if (!State().records.contains(friendId)) return;
    // Sent before the record is erased, so that a handler run by the broadcast can still look it
    // up by its id.
    FrameBroadcast(FriendRemoved{friendId});
    State().records.erase(friendId);
}

// A player from a local list who becomes a friend moves to the server's list.
static void OnFriend(const FriendMsg & message) {
    if (GcIsSwitchingAccounts()) return;  // belongs to the previous account
    const bool isServerList = message.category == FRIEND_FRIEND || message.category == FRIEND_IGNORED;
    if (!TOPIC_CHECK(isServerList && message.status <= FRIEND_UNKNOWN && message.name[0]) ||
        !TOPIC_CHECK(!(message.account == NetKey{})))
        return;
    const std::u16string name = TopicCleanName(message.name),
                         characterName = TopicCleanName(message.characterName);
    // The account identifies a known entry even if its name has changed. Only without such an
    // entry is a local record with the same account name taken over; it keeps its friendId, and
    // listeners get FriendChanged instead of FriendAdded.
    FriendRecord * record =
        FindRecord([&](const FriendRecord & known) { return known.account == message.account; });
    if (!record)
        record = FindRecord([&](const FriendRecord & known) {
            return IsLocalList(known.category) && !StrCmpI(known.accountName, name.c_str());
        });
    const bool isNew = !record;
    if (isNew && !TOPIC_CHECK(State().records.size() < MAX_FRIENDS)) return;
    if (isNew) record = &AddRecord();
    const FriendCategory previousCategory = record->category;
    const FriendStatus previousStatus = record->status;
    record->category = static_cast<FriendCategory>(message.category);
    record->status = static_cast<FriendStatus>(message.status);
    record->account = message.account;
    record->map = message.map;
    StrCopy(record->accountName, name.c_str(), ArrayLength(record->accountName));
    // At most one of the two names is filled. If an offline friend plays Mira, characterName is
    // empty and hiddenName is Mira; with any other status it is the reverse. FriendFindByName
    // finds the friend in both cases.
    const bool isHidden = message.status == FRIEND_OFFLINE;
    StrCopy(record->characterName, isHidden ? u"" : characterName.c_str(),
            ArrayLength(record->characterName));
    StrCopy(record->hiddenName, isHidden ? characterName.c_str() : u"", ArrayLength(record->hiddenName));
    if (isNew)
        FrameBroadcast(FriendAdded{record});
    else
        FrameBroadcast(FriendChanged{record, previousCategory, previousStatus});
}

static void OnFriendRemoved(const FriendRemovedMsg & message) {
    if (const FriendRecord * record = FriendFindByAccount(message.account)) RemoveRecord(record->friendId);
}

static constexpr MsgDef SENT[] = {MsgSent<FriendListRequest>(),   MsgSent<FriendSetStatusRequest>(),
                                  MsgSent<FriendAddRequest>(),    MsgSent<FriendMoveRequest>(),
                                  MsgSent<FriendRemoveRequest>(), MsgSent<FriendRenameRequest>()};
// Each request type in SENT has its ResultMsg here, so a new request needs an entry in both
// tables.
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnFriend>(),
                                      MsgReceived<OnFriendRemoved>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendListRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendSetStatusRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendAddRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendMoveRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendRemoveRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendRenameRequest::ID>>>()};
const TopicMessages FRIEND_MESSAGES = {SENT, RECEIVED, MSG_PROTOCOL_LOGIN};

// --- requests ---

static constexpr GcRequestKind WITHOUT_RESULT_EVENT = {GC_REQUEST_NONE, 0, nullptr};
static constexpr GcRequestKind WITH_RESULT_EVENT = {GC_REQUEST_NONE, GC_EVENT_FRIEND_RESULT, nullptr};

static GcFriendResult MakeResultEvent(const char16_t * name) {
    GcFriendResult result = {};
    StrCopy(result.name, name, ArrayLength(result.name));
    return result;
}

static void AddToLocalList(const char16_t * characterName, const char16_t * friendName,
                           FriendCategory category) {
    // Someone found on any list, by any of the names, is not added again, so a friend never
    // appears among the players met.
    if (FriendFindByName(characterName)) return;
    // A full list drops its oldest record: with ids 11 to 60 in this category, 11 goes. The search
    // cannot return null, as at least 50 records match.
    if (FriendCountInCategory(category) >= MAX_PER_LOCAL_LIST)
        RemoveRecord(
            FindRecord([=](const FriendRecord & record) { return record.category == category; })->friendId);
    FriendRecord & record = AddRecord();
    record.category = category;
    record.status = FRIEND_UNKNOWN;
    StrCopy(record.accountName, friendName, ArrayLength(record.accountName));
    StrCopy(record.characterName, characterName, ArrayLength(record.characterName));
    FrameBroadcast(FriendAdded{&record});
}

void FriendAdd(const char16_t * characterName, const char16_t * friendName, FriendCategory category) {
    if (!VERIFY(category < FRIEND_CATEGORIES) || !characterName[0]) return;
    if (IsLocalList(category)) return AddToLocalList(characterName, friendName, category);
    FriendAddRequest request = {.category = category};
    StrCopy(request.characterName, characterName, ArrayLength(request.characterName));
    StrCopy(request.friendName, friendName, ArrayLength(request.friendName));
    GcQueueRequest(WITH_RESULT_EVENT, request, MakeResultEvent(friendName));
}

// Without a friendName, the character's name serves as the account name, too. The check keeps this
// function from ever sending a request to the server.
void FriendAddRecent(const char16_t * characterName, const char16_t * friendName, FriendCategory category) {
    if (VERIFY(IsLocalList(category)))
        FriendAdd(characterName, friendName ? friendName : characterName, category);
}

void FriendMove(u32 friendId, FriendCategory category) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record || record->category == category) return;
    // FriendAdd gets pointers to the names, and the copy keeps them valid whatever happens to the
    // record meanwhile.
    const FriendRecord recordCopy = *record;
    if (recordCopy.account == NetKey{})  // only on a list of this computer
        return FriendAdd(recordCopy.characterName, recordCopy.accountName, category);
    GcQueueRequest(WITH_RESULT_EVENT, FriendMoveRequest{.category = category, .account = recordCopy.account},
                   MakeResultEvent(recordCopy.accountName));
}

void FriendRemove(u32 friendId) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record) return;
    // A local record goes at once; one of the server's stays until FriendRemovedMsg arrives.
    if (IsLocalList(record->category)) return RemoveRecord(friendId);
    GcQueueRequest(WITH_RESULT_EVENT, FriendRemoveRequest{.account = record->account},
                   MakeResultEvent(record->accountName));
}

void FriendRename(u32 friendId, const char16_t * name) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record || IsLocalList(record->category)) return;
    FriendRenameRequest request = {.account = record->account};
    StrCopy(request.name, name, ArrayLength(request.name));
    GcFriendResult resultEvent = MakeResultEvent(name);
    // Makes OnResult broadcast FriendRenamed for success and failure alike, with the new name.
    resultEvent.isRename = true;
    GcQueueRequest(WITH_RESULT_EVENT, request, resultEvent);
}

static void SendStatus() {
    GcQueueRequest(WITHOUT_RESULT_EVENT, FriendSetStatusRequest{.status = State().status}, GcResult{});
}

void FriendSetStatus(FriendStatus status) {
    // Excludes FRIEND_UNKNOWN, which has the same value as FRIEND_STATUSES. Without a connection
    // the status is only stored, and OnAppEvent sends it after the next login.
    if (!VERIFY(status < FRIEND_STATUSES)) return;
    State().status = status;
    if (GcIsLoginConnected()) SendStatus();
}

// --- start and events ---

static void OnResult(const GcFriendResult & event) {
    // Has to precede the test for success, which would otherwise swallow successful renames.
    if (event.isRename) return FrameBroadcast(FriendRenamed{event.name, event.result});
    if (event.result == NET_SUCCESS) return;  // FriendMsg has already reported the change
    CommPostCodedText(CHAT_ERROR, TextEncode(CommErrorTextId(event.result), {{TEXT_STR1, event.name}}));
    FrameBroadcast(FriendFailed{event.result});
}

// After each login: changes may have been missed while the connection was lost, in both directions.
static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    // The result lies directly behind the EventApp header, hence event + 1.
    if (event->code == GC_EVENT_FRIEND_RESULT) OnResult(*reinterpret_cast<const GcFriendResult *>(event + 1));
    if (event->code != GC_EVENT_SESSION_ACTIVE) return;
    // Asking again after a reconnect creates no duplicates, because OnFriend finds known entries
    // by account.
    GcQueueRequest(WITHOUT_RESULT_EVENT, FriendListRequest{}, GcResult{});
    SendStatus();
}

void FriendListStart() { EventSetHandler(EVENT_APP, OnAppEvent); }
void FriendListStop() { EventRemoveHandler(EVENT_APP, OnAppEvent); }

void FriendClearAll() {
    while (!State().records.empty()) RemoveRecord(State().records.begin()->first);
}
