#include "qv/item/itclipvp.h"
#include "qv/const/constchar.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/itclipvp.h"
#include "qv/state/topic.h"
#include <unordered_map>

namespace {

struct PvpItems {
    static constexpr Topic TOPIC = TOPIC_ITCLIPVP;

    std::unordered_map<u32, TemplateEquipment> equipmentByInventory;
};

constexpr usize MAX_INVENTORIES = 100;

}  // namespace

static bool IsValidPiece(const PvpPiece & piece) {
    bool isValid = piece.slot < ITEM_EQUIP_SLOTS && piece.pvpItem < ITEM_PVP_ITEMS;
    for (const u16 unlock : piece.unlocks) isValid = isValid && unlock < ITEM_PVP_UNLOCKS;
    return isValid;
}

static void OnEquipment(const PvpEquipmentMsg & message) {
    auto & equipmentByInventory = TopicState<PvpItems>().equipmentByInventory;
    bool isValid = message.inventory && (equipmentByInventory.size() < MAX_INVENTORIES ||
                                         equipmentByInventory.contains(message.inventory));
    for (const PvpPiece & piece : message.pieces) isValid = isValid && IsValidPiece(piece);
    if (!TOPIC_CHECK(isValid)) return;
    TemplateEquipment & equipment = equipmentByInventory[message.inventory] = {};
    for (const PvpPiece & receivedPiece : message.pieces) {
        TemplatePiece & piece = equipment.pieces[equipment.count++];
        piece = {.slot = receivedPiece.slot, .pvpItem = receivedPiece.pvpItem, .dye = receivedPiece.dye};
        for (const u16 unlock : receivedPiece.unlocks)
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

u32 ItemCliGetPvpItemIndex(u32 item) {
    const ItemData data = ItemCliGetData(item);
    if (!(data.flags & ITEM_IS_PVP)) return 0;
    for (u32 i = 1; i < ITEM_PVP_ITEMS; ++i)  // each has a model of its own
        if (ConstItemPvpGetItem(i).isUsed && ConstItemPvpGetItem(i).file == data.file) return i;
    return 0;
}

bool ItemCliPvpRequest(u32 inventory) {
    if (!inventory) return false;
    TopicState<PvpItems>().equipmentByInventory.erase(inventory);
    return TopicSend(PvpEquipmentRequest{.inventory = inventory});
}

const TemplateEquipment * ItemCliPvpGetEquipment(u32 inventory) {
    const auto & equipmentByInventory = TopicState<PvpItems>().equipmentByInventory;
    const auto found = equipmentByInventory.find(inventory);
    return found == equipmentByInventory.end() ? nullptr : &found->second;
}

bool ItemCliPvpCreate(u32 inventory, const TemplatePiece & piece, u32 mode) {
    PvpCreateItem request = {
        .inventory = inventory, .slot = piece.slot, .mode = mode, .pvpItem = piece.pvpItem, .dye = piece.dye};
    for (u32 i = 0; i < piece.unlockCount && i < TEMPLATE_UNLOCKS; ++i)
        if (VERIFY(piece.unlocks[i] < ITEM_PVP_UNLOCKS))
            request.unlocks.items[request.unlocks.count++] = piece.unlocks[i];
    return inventory && VERIFY(piece.pvpItem < ITEM_PVP_ITEMS) && TopicSend(request);
}

static constexpr MsgDef SENT[] = {MsgSent<PvpEquipmentRequest>(), MsgSent<PvpCreateItem>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnEquipment>()};
const TopicMessages ITCLIPVP_MESSAGES = {SENT, RECEIVED};
