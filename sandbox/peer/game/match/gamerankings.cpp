// The rankings, shown by a herald.
#include "base/rtl/time.h"
#include "qv/state/msg/msclifeat.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametownspeople.h"

static constexpr const char16_t * PLAYER_NAMES[] = {
    u"Maren Tal",   u"Wren Hallow", u"Corvin Dace", u"Petra Moss",  u"Halle Wick",  u"Oswin Tarr",
    u"Linna Sedge", u"Garret Pell", u"Tova Brask",  u"Rill Anders", u"Junia Frome", u"Esk Hanlow"};

constexpr u32 HERALD_BOARD = 1;

static void OnListRequest(GamePlayer & player, const FeatListRequest & request) {
    constexpr u32 BEST_SCORE = 9840, SCORE_STEP = 611, RANKS_WITH_PARTY = 5, PARTY_SIZE = 5;
    if (request.board >= FEAT_BOARDS || request.list >= FEAT_LISTS) return;
    constexpr u32 ENTRY_COUNT = ArrayLength(PLAYER_NAMES), DAY_SECONDS = 24 * 3600,
                  WEEK_SECONDS = 7 * DAY_SECONDS;
    // The rankings are invented: the names move on by one each day (list 0) or each week (list 1).
    const u32 seconds = static_cast<u32>(TimeGetSeconds());  // since Monday, 2001-01-01
    const u32 nameOffsets[FEAT_LISTS] = {seconds / DAY_SECONDS, seconds / WEEK_SECONDS};
    for (u32 rank = 0; rank < ENTRY_COUNT; ++rank) {
        FeatEntryMsg msg = {.board = request.board,
                            .list = request.list,
                            .rank = rank,
                            .score =
                                BEST_SCORE * (request.list + 1) - rank * SCORE_STEP * (request.list + 1)};
        const u32 nameIndex = rank + 3 * request.list + request.board + nameOffsets[request.list];
        GameCopyText(msg.name, PLAYER_NAMES[nameIndex % ENTRY_COUNT]);
        std::u16string otherMembers;  // only the first ranks belong to parties
        for (u32 i = 1; rank < RANKS_WITH_PARTY && i < PARTY_SIZE; ++i)
            otherMembers += (otherMembers.empty() ? u"" : u"\n") +
                            std::u16string(PLAYER_NAMES[(nameIndex + 2 * i) % ENTRY_COUNT]);
        GameCopyText(msg.otherPlayers, otherMembers.c_str());
        player.Send(msg);
    }
    player.Send(FeatListEndMsg{.board = request.board, .list = request.list, .count = ENTRY_COUNT});
}

static void RunFeatsCommand(GamePlayer & player, const std::string &) {
    player.Send(FeatBoardMsg{.board = HERALD_BOARD});
}

const GameNpcService NPC_SHOWS_RANKINGS = {
    DIALOG_FIGHT, "Show me the rankings.", [](GamePlayer & player, GameAgent & herald) {
        player.Send(FeatBoardMsg{.agent = herald.id, .board = HERALD_BOARD});
    }};

static const GameHandler HANDLERS[] = {GameHandles<OnListRequest>()};
static const GameCommand COMMANDS[] = {{"feats", "shows the rankings", RunFeatsCommand}};
const PeerTopic PEER_MSCLIFEAT = {.handlers = HANDLERS, .commands = COMMANDS};
