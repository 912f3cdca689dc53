// itclipvp.h - equipment for matches, which the player puts together from what his account has unlocked.
//
// What an inventory wears of it comes when it is asked for: PvpItemsReady.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/const/constitem.h"
#include "qv/state/topictypes.h"

bool ItemCliGetPvpDescription(u32 pvpItem, const CodedChar ** title, const CodedChar ** text);
// False: it asks for no attribute.
bool ItemCliPvpGetRequirement(u32 pvpItem, u32 * attribute, u32 * rank);

bool ItemCliPvpRequest(u32 inventory);
const TemplateEquipment * ItemCliPvpGetEquipment(u32 inventory);  // null: it has not come yet

constexpr u32 PVP_ITEM_EQUIP = 0;  // what becomes of a new one
constexpr u32 PVP_ITEM_STORE = 255;
// slot: that it goes into, or none.
bool ItemCliPvpCreate(u32 inventory, const TemplatePiece & piece, u32 mode);

// --- Events

struct PvpItemsReady {
    u32 inventory;
};
