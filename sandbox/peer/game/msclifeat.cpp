// The board of feats, which a herald shows.
#include "qv/state/msg/msclifeat.h"
#include "base/rtl/time.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamepeople.h"

static constexpr const char16_t * NAMES[] = {u"Maren Tal",  u"Wren Hallow", u"Corvin Dace", u"Petra Moss",
                                             u"Halle Wick", u"Oswin Tarr",  u"Linna Sedge", u"Garret Pell",
                                             u"Tova Brask", u"Rill Anders", u"Junia Frome", u"Esk Hanlow"};

static void OnAsk(GamePlayer & player, const FeatListRequest & ask) {
    constexpr u32 BEST = 9840, STEP = 611;
    if (ask.board >= FEAT_BOARDS || ask.list >= FEAT_LISTS) return;
    constexpr u32 COUNT = ArrayLength(NAMES), DAY = 24 * 3600, WEEK = 7 * DAY;
    const u32 now = static_cast<u32>(TimeGetSeconds());  // since a Monday
    const u32 turns[FEAT_LISTS] = {now / DAY, now / WEEK};
    for (u32 rank = 0; rank < COUNT; ++rank) {
        FeatEntryMsg tell = {.board = ask.board,
                             .list = ask.list,
                             .rank = rank,
                             .score = BEST * (ask.list + 1) - rank * STEP * (ask.list + 1)};
        const u32 best = rank + 3 * ask.list + ask.board + turns[ask.list];
        GameCopyText(tell.name, NAMES[best % COUNT]);
        std::u16string party;
        for (u32 i = 1; rank < 5 && i < 5; ++i)
            party += (party.empty() ? u"" : u"\n") + std::u16string(NAMES[(best + 2 * i) % COUNT]);
        GameCopyText(tell.others, party.c_str());
        player.Send(tell);
    }
    player.Send(FeatListEndMsg{.board = ask.board, .list = ask.list, .count = COUNT});
}

static void DoFeats(GamePlayer & player, const std::string &) { player.Send(FeatBoardMsg{.board = 1}); }

static void OnInstance(GameInstance & instance) {
    if (!GameIsTown(instance.place.map)) return;
    GameAddNpc(instance, PLACE_ARENA, CLASS_GUARD, u"Herald Ash", u"Feats").onTalk = [](GamePlayer & player,
                                                                                        GameAgent & self) {
        player.Send(FeatBoardMsg{.agent = self.id, .board = 1});
    };
}

static const GameHandler HANDLERS[] = {GameHandles<OnAsk>()};
static const GameCommand COMMANDS[] = {{"feats", "shows the best players", DoFeats}};
const PeerTopic PEER_MSCLIFEAT = {.handlers = HANDLERS, .commands = COMMANDS, .onInstance = OnInstance};
