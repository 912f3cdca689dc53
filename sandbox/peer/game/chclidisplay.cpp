// What a character shows of what he wears is kept with him.
#include "qv/state/msg/chclidisplay.h"
#include "sandbox/peer/game/peergame.h"

static u32 FlagsOf(GamePlayer & player) {
    constexpr u32 ALL = 0xFF;
    const std::string & block = player.character->blocks["display"];
    return block.empty() ? ALL : static_cast<u8>(block[0]);
}
static void Tell(GamePlayer & player) { player.Send(DisplayTell{.flags = FlagsOf(player)}); }

static void OnSet(GamePlayer & player, const DisplaySet & ask) {
    const u32 flags = (FlagsOf(player) & ~ask.mask) | (ask.flags & ask.mask);
    player.character->blocks["display"].assign(1, static_cast<char>(flags));
    Tell(player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnSet>()};
const PeerTopic PEER_CHCLIDISPLAY = {.handlers = HANDLERS, .onView = Tell};
