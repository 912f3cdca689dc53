// Which pieces of equipment a character shows, in towns and outside. Saved with the character.
#include "qv/char/chclidisplay.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclidisplay.h"
#include "sandbox/peer/game/gameitems.h"

static u32 FlagsOf(const GamePlayer & player) {
    // A new character shows all but the guild's cape, which would cover the clothes that the player has just chosen.
    constexpr u32 DEFAULT = 0xFF & ~DisplayBits(DISPLAY_CAPE, DISPLAY_IN_TOWNS | DISPLAY_OUTSIDE);
    const auto block = player.character->saveData.find("display");
    return block == player.character->saveData.end() || block->second.empty()
               ? DEFAULT
               : static_cast<u8>(block->second[0]);
}
static bool Shows(const GamePlayer & player, DisplayPiece piece, bool isTown) {
    return FlagsOf(player) & DisplayBits(piece, isTown ? DISPLAY_IN_TOWNS : DISPLAY_OUTSIDE);
}
bool GameIsShown(const GamePlayer & player, u32 slot, bool isTown) {
    switch (slot) {
    case EQUIP_HEAD: return Shows(player, DISPLAY_HEAD, isTown);
    case EQUIP_COSTUME: return Shows(player, DISPLAY_COSTUME, isTown);
    case EQUIP_COSTUME_HEAD: return Shows(player, DISPLAY_COSTUME_HEAD, isTown);
    default: return true;
    }
}

static void Tell(GamePlayer & player) { player.Send(DisplayFlagsMsg{.flags = FlagsOf(player)}); }

// His guild's cape, to one who sees him.
static void TellCape(GamePlayer & seer, const GameAgent & agent) {
    if (agent.player)
        seer.Send(CharUpdateMsg{
            .kind = CHAR_UPDATE_COLORS,
            .agent = agent.id,
            .value = Shows(*agent.player, DISPLAY_CAPE, GameIsOutpost(seer.instance->place.map))});
}

static void OnSet(GamePlayer & player, const DisplaySetFlags & ask) {
    const u32 flags = (FlagsOf(player) & ~ask.mask) | (ask.flags & ask.mask);
    player.character->saveData["display"].assign(1, static_cast<char>(flags));
    Tell(player);
    GameSendProperty(player, TellCape);
    GameLooksDifferent(player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnSet>()};
const PeerTopic PEER_CHCLIDISPLAY = {.handlers = HANDLERS, .onView = Tell, .onAgent = TellCape};
