#include "qv/mission/msclifeat.h"
#include "base/os/system/exetime.h"
#include "qv/state/msg/msclifeat.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <utility>

struct FeatBoards {
    static constexpr Topic TOPIC = TOPIC_MSCLIFEAT;

    struct List {
        std::vector<FeatEntry> entries;
        std::vector<FeatEntry> coming;
        bool isThere = false;
        u32 receivedMs = 0;
    };
    List lists[FEAT_BOARDS][FEAT_LISTS];
};

static FeatBoards::List & ListOf(u32 board, u32 list) { return TopicState<FeatBoards>().lists[board][list]; }
static bool IsList(u32 board, u32 list) { return board < FEAT_BOARDS && list < FEAT_LISTS; }

static void OnBoard(const FeatBoardMsg & message) {
    if (TOPIC_CHECK(message.board < FEAT_BOARDS))
        FrameBroadcast(FeatBoardOpened{message.agent, message.board});
}

static void OnEntry(const FeatEntryMsg & message) {
    if (!TOPIC_CHECK(IsList(message.board, message.list))) return;
    auto & coming = ListOf(message.board, message.list).coming;
    if (!message.rank) coming.clear();
    if (!TOPIC_CHECK(message.rank == coming.size())) return;
    FeatEntry entry = {message.score, TopicCleanName(message.name), {}};
    for (std::u16string_view rest = message.others;
         !rest.empty() && entry.others.size() < MAX_FEAT_PARTICIPANTS;) {
        const usize end = std::min(rest.find(u'\n'), rest.size());
        entry.others.push_back(TopicCleanName(std::u16string(rest.substr(0, end)).c_str()));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    coming.push_back(std::move(entry));
}

static void OnList(const FeatListEndMsg & message) {
    if (!TOPIC_CHECK(IsList(message.board, message.list))) return;
    FeatBoards::List & list = ListOf(message.board, message.list);
    if (!message.count) list.coming.clear();
    if (!TOPIC_CHECK(list.coming.size() == message.count)) return;
    list.entries = std::exchange(list.coming, {});
    list.isThere = true;
    list.receivedMs = ExeTimeGetMs();
    FrameBroadcast(FeatListReady{message.board, message.list});
}

static constexpr MsgDef SENT[] = {MsgSent<FeatListRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnBoard>(), MsgReceived<OnEntry>(), MsgReceived<OnList>()};
const TopicMessages MSCLIFEAT_MESSAGES = {SENT, RECEIVED};

void MissionCliFeatRequest(u32 board, u32 list) {
    constexpr i32 FRESH_MS = 60000;
    if (!IsList(board, list)) return;
    const FeatBoards::List & wanted = ListOf(board, list);
    if (wanted.isThere && ExeTimeDiff(ExeTimeGetMs(), wanted.receivedMs) < FRESH_MS)
        FrameBroadcast(FeatListReady{board, list});
    else
        TopicSend(FeatListRequest{.board = board, .list = list});
}

const FeatEntry * MissionCliFeatGetEntry(u32 board, u32 list, u32 rank) {
    if (!IsList(board, list)) return nullptr;
    const auto & entries = ListOf(board, list).entries;
    return rank < entries.size() ? &entries[rank] : nullptr;
}
