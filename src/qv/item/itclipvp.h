// itclipvp.h - PvP equipment, which players assemble from the account's unlocks.
//
// ItemCliPvpRequest asks for the PvP equipment of an inventory; PvpItemsReady announces it.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/const/constitem.h"
#include "qv/state/topictypes.h"

bool ItemCliGetPvpDescription(u32 pvpItem, const CodedChar ** title, const CodedChar ** text);
// Returns false if the item requires no attribute.
bool ItemCliPvpGetRequirement(u32 pvpItem, u32 * attribute, u32 * rank);
u32 ItemCliGetPvpItemIndex(u32 item);  // row in the table of PvP items; 0 for other items

bool ItemCliPvpRequest(u32 inventory);
const TemplateEquipment * ItemCliPvpGetEquipment(u32 inventory);  // null: not received yet

constexpr u32 PVP_ITEM_EQUIP = 0;  // what happens to a new item
constexpr u32 PVP_ITEM_STORE = 255;
// piece.slot: the equipment slot for PVP_ITEM_EQUIP, or ITEM_EQUIP_SLOTS.
bool ItemCliPvpCreate(u32 inventory, const TemplatePiece & piece, u32 mode);

// --- events ---

struct PvpItemsReady {
    u32 inventory;
};
