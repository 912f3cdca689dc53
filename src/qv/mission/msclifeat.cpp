/*
 * Collects leaderboards from the server and caches them per board and list. OnEntry gathers the
 * entries in rank order in incomingEntries, and OnListEnd checks their number and moves them to
 * entries, so readers keep the previous complete list while a new one arrives.
 * MissionCliFeatRequest answers from the cache with the same FeatListReady event that a fresh list
 * causes, so callers handle both cases alike.
 */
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
        std::vector<FeatEntry> incomingEntries;
        bool hasEntries = false;
        u32 receivedMs = 0;
    };
    List lists[FEAT_BOARDS][FEAT_LISTS];
};

static FeatBoards::List & GetList(u32 board, u32 list) { return TopicState<FeatBoards>().lists[board][list]; }
static bool IsValidList(u32 board, u32 list) { return board < FEAT_BOARDS && list < FEAT_LISTS; }

static void OnBoardOpened(const FeatBoardMsg & message) {
    if (TOPIC_CHECK(message.board < FEAT_BOARDS))
        FrameBroadcast(FeatBoardOpened{message.agent, message.board});
}

static void OnEntry(const FeatEntryMsg & message) {
    if (!TOPIC_CHECK(IsValidList(message.board, message.list))) return;
    auto & incomingEntries = GetList(message.board, message.list).incomingEntries;
    // Rank 0 starts a new list and discards what an interrupted one left. After that the rank must
    // equal the number of entries so far, which makes the index in the vector the rank.
    if (!message.rank) incomingEntries.clear();
    if (!TOPIC_CHECK(message.rank == incomingEntries.size())) return;
    FeatEntry entry = {.score = message.score, .name = TopicCleanName(message.name), .otherPlayers = {}};
    for (std::u16string_view remaining = message.otherPlayers;
         !remaining.empty() && entry.otherPlayers.size() < MAX_FEAT_PARTICIPANTS;) {
        // The names are separated by line breaks. Without a further break, find returns npos,
        // which is cut to the remaining length, so the last name is taken whole; the second min
        // keeps remove_prefix within the text.
        const usize lineEnd = std::min(remaining.find(u'\n'), remaining.size());
        entry.otherPlayers.push_back(TopicCleanName(std::u16string(remaining.substr(0, lineEnd)).c_str()));
        remaining.remove_prefix(std::min(lineEnd + 1, remaining.size()));
    }
    incomingEntries.push_back(std::move(entry));
}

static void OnListEnd(const FeatListEndMsg & message) {
    if (!TOPIC_CHECK(IsValidList(message.board, message.list))) return;
    FeatBoards::List & list = GetList(message.board, message.list);
    // An empty list has no entry of rank 0 to clear leftovers, and with leftovers the count check
    // below would reject it.
    if (!message.count) list.incomingEntries.clear();
    if (!TOPIC_CHECK(list.incomingEntries.size() == message.count)) return;
    list.entries = std::exchange(list.incomingEntries, {});
    list.hasEntries = true;
    list.receivedMs = ExeTimeGetMs();
    FrameBroadcast(FeatListReady{message.board, message.list});
}

static constexpr MsgDef SENT[] = {MsgSent<FeatListRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnBoardOpened>(), MsgReceived<OnEntry>(),
                                      MsgReceived<OnListEnd>()};
const TopicMessages MSCLIFEAT_MESSAGES = {SENT, RECEIVED};

void MissionCliFeatRequest(u32 board, u32 list) {
    constexpr i32 MAX_AGE_MS = 60000;
    if (!IsValidList(board, list)) return;
    const FeatBoards::List & cachedList = GetList(board, list);
    // hasEntries is separate from the entries because a list that arrived empty is cached too.
    if (cachedList.hasEntries && ExeTimeDiff(ExeTimeGetMs(), cachedList.receivedMs) < MAX_AGE_MS)
        FrameBroadcast(FeatListReady{board, list});
    else
        TopicSend(FeatListRequest{.board = board, .list = list});
}

const FeatEntry * MissionCliFeatGetEntry(u32 board, u32 list, u32 rank) {
    if (!IsValidList(board, list)) return nullptr;
    const auto & entries = GetList(board, list).entries;
    // The pointer leads into the cached vector and is invalid once OnListEnd replaces this list.
    return rank < entries.size() ? &entries[rank] : nullptr;
}
