// itcli.h - items: what there is, and what is said about it. Where it lies: itcliinv.h.
#pragma once
#include "qv/state/gameevents.h"

struct ItemData {
    u32 file;
    u8  type;
    u8  material;
    u16 color;
    u32 value;
    u32 flags;
};
static_assert(sizeof(ItemData) == 16);

constexpr u32 ITEM_COMPOSITE = 0x4;
constexpr u32 ITEM_NO_LABEL = 0x8;
constexpr u32 ITEM_TWO_HANDS = 0x200000;
constexpr u32 ITEM_DYEABLE = 0x20000000;
constexpr u32 ITEM_NO_FORMULA = 1498;

bool     ItemCliValidate(u32 item);
ItemData ItemCliGetData(u32 item);  // all 0 when it is unknown
u32      ItemCliGetQuantity(u32 item);
u32      ItemCliGetProfession(u32 item);  // 11: for all
u32      ItemCliGetFormula(u32 item);
u32      ItemCliGetGrip(u32 item);
u32      ItemCliGetDamageKind(u32 item);  // 14: none

// Texts. flags choose their parts; 255 has all.
const CodedChar * ItemCliGetName(u32 item, u32 flags = 255);
bool              ItemCliGetDescription(u32 item, u32 flags, u32 value, u32 owner, const CodedChar ** title,
                                        const CodedChar ** text);  // text may be null
const CodedChar * ItemCliGetElementName(u32 element);

// On the ground.
bool CharCliDropGold(u32 gold);
bool CharCliDropItem(u32 item, u32 quantity);
bool CharCliDropOnAgent(u32 agent, u32 value);
