// Equipment for matches: kept with the character, and told anew after each request.
#include "qv/item/itclipvp.h"
#include "qv/state/msg/itclipvp.h"
#include "sandbox/peer/game/gameitems.h"
#include <algorithm>
#include <cstring>

namespace {

struct Worn {
    static constexpr Topic TOPIC = TOPIC_ITCLIPVP;

    PvpPiece pieces[PvpTellWorn::MOST] = {};  // by slot
    bool isRead = false;
};
constexpr char BLOCK[] = "pvpitems";

Worn & Get(GamePlayer & player) {
    Worn & worn = player.states.Get<Worn>();
    const auto & block = player.character->blocks[BLOCK];
    if (!std::exchange(worn.isRead, true) && block.size() == sizeof(worn.pieces))
        std::memcpy(worn.pieces, block.data(), sizeof(worn.pieces));
    return worn;
}

void Tell(GamePlayer & player) {
    PvpTellWorn tell = {.inventory = GAME_INVENTORY};
    for (const PvpPiece & piece : Get(player).pieces)
        if (piece.item) tell.pieces.items[tell.pieces.count++] = piece;
    player.Send(tell);
}

}  // namespace

static void OnAsk(GamePlayer & player, const PvpAsk &) { Tell(player); }

static void OnCreate(GamePlayer & player, const PvpCreate & ask) {
    const bool isSound = ask.item && ask.item < ITEM_PVP_ITEMS && !player.refusal;
    const u32 slot =
        isSound ? ItemCliTypeGetEquipSlot(ConstItemPvpGetItem(ask.item).itemType) : u32{ITEM_EQUIP_SLOTS};
    if (slot < PvpTellWorn::MOST) {
        PvpPiece piece = {.slot = static_cast<u8>(slot),
                          .dye = static_cast<u8>(ask.dye),
                          .item = static_cast<u16>(ask.item)};
        for (u32 i = 0; i < ask.unlocks.count; ++i)
            if (ask.unlocks.items[i] < ITEM_PVP_UNLOCKS)
                piece.unlocks[i] = static_cast<u16>(ask.unlocks.items[i]);
        Worn & worn = Get(player);
        worn.pieces[slot] = piece;
        player.character->blocks[BLOCK].assign(reinterpret_cast<const char *>(worn.pieces),
                                               sizeof(worn.pieces));
        const u32 def = GameThingOf(ConstItemPvpGetItem(ask.item).file);
        GameThing thing = {.def = def, .color = ask.dye, .isPvp = true};
        std::copy(std::begin(piece.unlocks), std::end(piece.unlocks), thing.unlocks);
        const GameThing * made = def ? GameGive(player, thing) : nullptr;
        const GameThing * old = GameGetBelongings(player).Worn(slot);
        if (made && ask.mode == PVP_ITEM_EQUIP) {
            GameWear(player, made->id);
            if (old) GameTake(player, old->id, old->quantity);
        }
    }
    Tell(player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnAsk>(), GameHandles<OnCreate>()};
const PeerTopic PEER_ITCLIPVP = {.handlers = HANDLERS};
