#include "qv/item/itclipvp.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/itclipvp.h"
#include "qv/state/topic.h"
#include <unordered_map>

namespace {

struct PvpItems {
    static constexpr Topic TOPIC = TOPIC_ITCLIPVP;

    std::unordered_map<u32, TemplateEquipment> byInventory;
};

constexpr usize MAX_INVENTORIES = 100;

}  // namespace

static bool IsValidPiece(const PvpPiece & piece) {
    bool isValid = piece.slot < ITEM_EQUIP_SLOTS && piece.item < ITEM_PVP_ITEMS;
    for (const u16 unlock : piece.unlocks) isValid = isValid && unlock < ITEM_PVP_UNLOCKS;
    return isValid;
}

static void OnEquipment(const PvpEquipmentMsg & message) {
    auto & byInventory = TopicState<PvpItems>().byInventory;
    bool isValid = message.inventory &&
                   (byInventory.size() < MAX_INVENTORIES || byInventory.contains(message.inventory));
    for (const PvpPiece & piece : message.pieces) isValid = isValid && IsValidPiece(piece);
    if (!TOPIC_CHECK(isValid)) return;
    TemplateEquipment & equipment = byInventory[message.inventory] = {};
    for (const PvpPiece & received : message.pieces) {
        TemplatePiece & piece = equipment.pieces[equipment.count++];
        piece = {.slot = received.slot, .item = received.item, .dye = received.dye};
        for (const u16 unlock : received.unlocks)
            if (unlock) piece.unlocks[piece.unlockCount++] = unlock;
    }
    FrameBroadcast(PvpItemsReady{message.inventory});
}

bool ItemCliGetPvpDescription(u32 pvpItem, const CodedChar ** title, const CodedChar ** text) {
    if (!pvpItem || pvpItem >= ITEM_PVP_ITEMS || !ConstItemPvpGetItem(pvpItem).isUsed) return false;
    const ConstPvpItem & row = ConstItemPvpGetItem(pvpItem);
    *title = TextEncode(row.nameText);
    if (text) *text = TextEncode(row.descriptionText);
    return true;
}

bool ItemCliPvpGetRequirement(u32 pvpItem, u32 * attribute, u32 * rank) {
    const ConstPvpItem & row = ConstItemPvpGetItem(pvpItem);
    *attribute = row.attribute;
    *rank = row.attributeRank;
    return row.attribute < ATTRIBUTES;
}

bool ItemCliPvpRequest(u32 inventory) {
    if (!inventory) return false;
    TopicState<PvpItems>().byInventory.erase(inventory);
    return TopicSend(PvpEquipmentRequest{.inventory = inventory});
}

const TemplateEquipment * ItemCliPvpGetEquipment(u32 inventory) {
    const auto & byInventory = TopicState<PvpItems>().byInventory;
    const auto found = byInventory.find(inventory);
    return found == byInventory.end() ? nullptr : &found->second;
}

bool ItemCliPvpCreate(u32 inventory, const TemplatePiece & piece, u32 mode) {
    PvpCreateItem create = {
        .inventory = inventory, .slot = piece.slot, .mode = mode, .item = piece.item, .dye = piece.dye};
    for (u32 i = 0; i < piece.unlockCount && i < TEMPLATE_UNLOCKS; ++i)
        if (VERIFY(piece.unlocks[i] < ITEM_PVP_UNLOCKS))
            create.unlocks.items[create.unlocks.count++] = piece.unlocks[i];
    return inventory && VERIFY(piece.item < ITEM_PVP_ITEMS) && TopicSend(create);
}

static constexpr MsgDef SENT[] = {MsgSent<PvpEquipmentRequest>(), MsgSent<PvpCreateItem>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnEquipment>()};
const TopicMessages ITCLIPVP_MESSAGES = {SENT, RECEIVED};
