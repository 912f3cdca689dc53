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

    std::map<u32, FriendRecord> all;  // by their numbers: in the order in which they came
    u32 lastId = 0;
    FriendStatus status = FRIEND_OFFLINE;  // the player's own
};

constexpr u32 MOST = 400;  // whatever a server says
constexpr u32 MOST_MET = 50;

bool IsLocal(FriendCategory category) { return category >= FRIEND_MET; }

}  // namespace

static Friends & State() { return TopicState<Friends>(); }

// --- what is known

const FriendRecord * FriendEnum(u32 * cursor) {
    const auto next = State().all.upper_bound(*cursor);
    if (next == State().all.end()) return nullptr;
    *cursor = next->first;
    return &next->second;
}

template <class Is>
static FriendRecord * Find(Is is) {
    for (auto & [id, record] : State().all)
        if (is(record)) return &record;
    return nullptr;
}
const FriendRecord * FriendGet(u32 friendId) {
    const auto found = State().all.find(friendId);
    return found == State().all.end() ? nullptr : &found->second;
}
// Whoever was only met may be on one of the server's lists too, by another character: that one counts.
const FriendRecord * FriendFindByName(const char16_t * name) {
    const auto isCalled = [=](const FriendRecord & one) {
        return !StrCmpI(one.accountName, name) || !StrCmpI(one.characterName, name) ||
               !StrCmpI(one.hiddenName, name);
    };
    const FriendRecord * listed =
        Find([=](const FriendRecord & one) { return !IsLocal(one.category) && isCalled(one); });
    return listed ? listed : Find(isCalled);
}
const FriendRecord * FriendFindByAccount(const NetKey & account) {
    if (account == NetKey{}) return nullptr;
    return Find([&](const FriendRecord & one) { return one.account == account; });
}
u32 FriendCountInCategory(FriendCategory category) {
    return static_cast<u32>(std::ranges::count_if(
        State().all, [=](const auto & one) { return one.second.category == category; }));
}
FriendStatus FriendGetStatus() { return State().status; }

// --- changes

static FriendRecord & Add() {
    const u32 id = ++State().lastId;
    return State().all[id] = {.friendId = id};
}

static void Remove(u32 friendId) {
    if (!State().all.contains(friendId)) return;
    FrameBroadcast(FriendRemoved{friendId});
    State().all.erase(friendId);
}

// Whoever was met and is a friend now goes from one list into the other.
static void OnFriend(const FriendMsg & message) {
    if (GcIsSwitchingAccounts()) return;  // it is about the previous one's
    const bool isKnown = message.category == FRIEND_FRIEND || message.category == FRIEND_IGNORED;
    if (!TOPIC_CHECK(isKnown && message.status <= FRIEND_UNKNOWN && message.name[0]) ||
        !TOPIC_CHECK(!(message.account == NetKey{})))
        return;
    const std::u16string name = TopicCleanName(message.name),
                         character = TopicCleanName(message.characterName);
    FriendRecord * record = Find([&](const FriendRecord & one) { return one.account == message.account; });
    if (!record)
        record = Find([&](const FriendRecord & one) {
            return IsLocal(one.category) && !StrCmpI(one.accountName, name.c_str());
        });
    const bool isNew = !record;
    if (isNew && !TOPIC_CHECK(State().all.size() < MOST)) return;
    if (isNew) record = &Add();
    const FriendCategory previousCategory = record->category;
    const FriendStatus previousStatus = record->status;
    record->category = static_cast<FriendCategory>(message.category);
    record->status = static_cast<FriendStatus>(message.status);
    record->account = message.account;
    record->map = message.map;
    StrCopy(record->accountName, name.c_str(), ArrayLength(record->accountName));
    const bool isHidden = message.status == FRIEND_OFFLINE;
    StrCopy(record->characterName, isHidden ? u"" : character.c_str(), ArrayLength(record->characterName));
    StrCopy(record->hiddenName, isHidden ? character.c_str() : u"", ArrayLength(record->hiddenName));
    if (isNew)
        FrameBroadcast(FriendAdded{record});
    else
        FrameBroadcast(FriendChanged{record, previousCategory, previousStatus});
}

static void OnGone(const FriendRemovedMsg & message) {
    if (const FriendRecord * record = FriendFindByAccount(message.account)) Remove(record->friendId);
}

static constexpr MsgDef SENT[] = {MsgSent<FriendListRequest>(),   MsgSent<FriendSetStatusRequest>(),
                                  MsgSent<FriendAddRequest>(),    MsgSent<FriendMoveRequest>(),
                                  MsgSent<FriendRemoveRequest>(), MsgSent<FriendRenameRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnFriend>(),
                                      MsgReceived<OnGone>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendListRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendSetStatusRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendAddRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendMoveRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendRemoveRequest::ID>>>(),
                                      MsgReceived<GcOnReply<ResultMsg<FriendRenameRequest::ID>>>()};
const TopicMessages FRIEND_MESSAGES = {SENT, RECEIVED, MSG_PROTOCOL_LOGIN};

// --- requests

static constexpr GcRequestKind QUIET = {GC_REQUEST_NONE, 0, nullptr};
static constexpr GcRequestKind HEARD = {GC_REQUEST_NONE, GC_EVENT_FRIEND_RESULT, nullptr};

static GcFriendResult Done(const char16_t * name, bool isRename = false) {
    GcFriendResult done = {.result = 0, .isRename = isRename, .name = {}};
    StrCopy(done.name, name, ArrayLength(done.name));
    return done;
}

static void AddLocally(const char16_t * characterName, const char16_t * friendName, FriendCategory category) {
    if (FriendFindByName(characterName)) return;
    if (FriendCountInCategory(category) >= MOST_MET)
        Remove(Find([=](const FriendRecord & one) { return one.category == category; })->friendId);
    FriendRecord & record = Add();
    record.category = category;
    record.status = FRIEND_UNKNOWN;
    StrCopy(record.accountName, friendName, ArrayLength(record.accountName));
    StrCopy(record.characterName, characterName, ArrayLength(record.characterName));
    FrameBroadcast(FriendAdded{&record});
}

void FriendAdd(const char16_t * characterName, const char16_t * friendName, FriendCategory category) {
    if (!VERIFY(category < FRIEND_CATEGORIES) || !characterName[0]) return;
    if (IsLocal(category)) return AddLocally(characterName, friendName, category);
    FriendAddRequest ask = {.category = category};
    StrCopy(ask.characterName, characterName, ArrayLength(ask.characterName));
    StrCopy(ask.friendName, friendName, ArrayLength(ask.friendName));
    GcTransact(HEARD, ask, Done(friendName));
}

void FriendAddRecent(const char16_t * characterName, const char16_t * friendName, FriendCategory category) {
    if (VERIFY(IsLocal(category)))
        FriendAdd(characterName, friendName ? friendName : characterName, category);
}

void FriendMove(u32 friendId, FriendCategory category) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record || record->category == category) return;
    const FriendRecord copy = *record;
    if (copy.account == NetKey{}) return FriendAdd(copy.characterName, copy.accountName, category);
    GcTransact(HEARD, FriendMoveRequest{.category = category, .account = copy.account},
               Done(copy.accountName));
}

void FriendRemove(u32 friendId) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record) return;
    if (IsLocal(record->category)) return Remove(friendId);
    GcTransact(HEARD, FriendRemoveRequest{.account = record->account}, Done(record->accountName));
}

void FriendRename(u32 friendId, const char16_t * name) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record || IsLocal(record->category)) return;
    FriendRenameRequest ask = {.account = record->account};
    StrCopy(ask.name, name, ArrayLength(ask.name));
    GcTransact(HEARD, ask, Done(name, true));
}

static void TellStatus() { GcTransact(QUIET, FriendSetStatusRequest{.status = State().status}, GcResult{}); }

void FriendSetStatus(FriendStatus status) {
    if (!VERIFY(status < FRIEND_STATUSES)) return;
    State().status = status;
    if (GcIsLoginConnected()) TellStatus();
}

// --- life

static void OnDone(const GcFriendResult & done) {
    if (done.isRename) return FrameBroadcast(FriendRenamed{done.name, done.result});
    if (done.result == NET_SUCCESS) return;  // what has changed was told
    CommPostCodedText(CHAT_ERROR, TextEncode(CommErrorTextId(done.result), {{TEXT_STR1, done.name}}));
    FrameBroadcast(FriendFailed{done.result});
}

// While the connection to the login server was lost, nobody told how they fared, nor them how he does.
static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (event->code == GC_EVENT_FRIEND_RESULT) OnDone(*reinterpret_cast<const GcFriendResult *>(event + 1));
    if (event->code != GC_EVENT_SESSION_ACTIVE) return;
    GcTransact(QUIET, FriendListRequest{}, GcResult{});
    TellStatus();
}

void FriendListStart() { EventSetHandler(EVENT_APP, OnAppEvent); }
void FriendListStop() { EventRemoveHandler(EVENT_APP, OnAppEvent); }

void FriendClearAll() {
    while (!State().all.empty()) Remove(State().all.begin()->first);
}
