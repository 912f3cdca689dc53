// itcli.h - items: what there is, and what is said about it. Where it lies: itcliinv.h.
#pragma once
#include "qv/const/constitem.h"
#include "qv/state/topictypes.h"

enum ItemUsage : u32 {  // of tools
    ITEM_USAGE_KIT = 1,
    ITEM_USAGE_SALVAGE,
    ITEM_USAGE_SALVAGE_MATERIALS,
    ITEM_USAGE_SALVAGE_UPGRADES = 6,
    ITEM_USAGE_IMMEDIATE,  // without a target
    ITEM_USAGES = 10,      // none
};

struct ItemData {
    u32 file;
    u8 type;
    u8 material;
    u16 color;
    u32 value;
    u32 flags;
};
static_assert(sizeof(ItemData) == 16);

// Flags of an item. What a salvage tool gets out of it is told by groups of them.
constexpr u32 ITEM_CRAFTED_SINGLY = 0x2;  // crafters make no more at once
constexpr u32 ITEM_COMPOSITE = 0x4;
constexpr u32 ITEM_NO_LABEL = 0x8;
// Nobody gives it away lightly: it is asked for, or nothing takes its place.
constexpr u32 ITEM_IS_PROTECTED = 0x10;
constexpr u32 ITEM_IS_COMMON_MATERIAL =
    0x20;                             // a material that one trader deals in; the others are another one's
constexpr u32 ITEM_IS_LOOT = 0x40;    // its kind is one of those that beasts leave behind
constexpr u32 ITEM_MARKED = 0x80;     // by the player: the merchant does not get it by mistake
constexpr u32 ITEM_IS_BOUND = 0x100;  // to its owner: it is neither traded nor dropped
constexpr u32 ITEM_NO_DYE = 0x200;
constexpr u32 ITEM_IS_RARE = 0x20000;
constexpr u32 ITEM_STACKABLE = 0x80000;
constexpr u32 ITEM_TWO_HANDED = 0x200000;
constexpr u32 ITEM_NO_UPGRADE_SALVAGE = 0x800000;  // nobody gets its upgrades out
constexpr u32 ITEM_USABLE = 0x1000000;             // by a double click
constexpr u32 ITEM_IS_WEAPON = 0x2000000;          // in the main hand, one can fight with it
constexpr u32 ITEM_TAKES_INSCRIPTIONS = 0x8000000;
constexpr u32 ITEM_IS_PVP = 0x10000000;  // made of what the account has unlocked, for matches
constexpr u32 ITEM_DYEABLE = 0x20000000;
constexpr u32 ITEM_NEEDS_TRADE_WARNING =
    0x40000000;  // not worth what it seems: whoever gets it in a trade is told
constexpr u32 ITEM_NO_MATERIALS = ITEM_IS_BOUND | 0x1000;
constexpr u32 ITEM_HAS_UPGRADES = 0x4110000;               // any of these: upgrades that can be taken out
constexpr u32 ITEM_IS_VALUABLE = ITEM_IS_RARE | 0x400000;  // any of these: one asks before it is taken apart
constexpr u32 ITEM_NO_FORMULA = 1498;
constexpr u32 MAX_ITEM_STACK = 250;

void ItemCliStart();               // with each map instance: items on the ground get their views
void ItemCliMarkUnused(u32 item);  // of chcli.cpp: he has left who wore it, or wears something else
bool ItemCliValidate(u32 item);
ItemData ItemCliGetData(u32 item);  // all 0 when it is unknown
u32 ItemCliGetQuantity(u32 item);
u32 ItemCliGetProfession(u32 item);  // 11: for all
u32 ItemCliGetFormula(u32 item);
u32 ItemCliGetElement(u32 item);  // ITEM_ELEMENTS: it is no material
u32 ItemCliGetUsageKind(u32 item);
bool ItemCliIsUsedImmediately(u32 item);  // else it waits at the pointer until something is chosen
u32 ItemCliGetItemDef(u32 item);  // these two: alike ones have the same; 0: it has one of the other kind
u32 ItemCliGetLootDef(u32 item);
u32 ItemCliGetFormulaScale(u32 item);  // how much of its materials the formula takes; 0: it has none
u32 ItemCliGetUnlockCost(u32 item);    // in reward points; 0: it cannot be unlocked, or is already
u32 ItemCliGetGrip(u32 item);
u32 ItemCliGetDamageKind(u32 item);  // 14: none
bool ItemCliGetMarkFlag(u32 item);
bool ItemCliHasDetailText(u32 item);                   // a merchant has made it its owner's own
bool ItemCliIsPlainSingle(u32 item);                   // one piece, neither marked nor made anybody's own
u32 ItemCliGetModifier(u32 item, u32 kind, u32 none);  // of what only some kinds of items have

// Of a dye: the first colour of its mix; ITEM_NO_DYE_COLOR: it is none. colors: all, four bits each; may be null.
constexpr u32 ITEM_NO_DYE_COLOR = 14;
u32 ItemCliGetDyeColor(u32 item, u32 * colors = nullptr);

u32 ItemCliGetEquipMask(u32 item);   // a bit for each slot that it can be worn in
bool ItemCliIsEquippable(u32 item);  // by the player's character
u32 ItemCliComponentGetTargetType(u32 item);
bool ItemCliComponentFits(u32 item, u32 component);

const CodedChar * ItemCliGetName(u32 item);
const CodedChar * ItemCliFormatQuantity(const CodedChar * name, u32 quantity);  // of 1: the name
// text may be null. value: what it is worth here; 0: as everywhere.
bool ItemCliGetDescription(u32 item, const CodedChar ** title, const CodedChar ** text, u32 value = 0);
const CodedChar * ItemCliGetElementName(u32 element);
const CodedChar * ItemCliFormatGold(u32 gold, u32 flags = 0);  // "3 platinum, 20 gold"

// On the ground.
bool CharCliDropGold(u32 gold);
bool CharCliDropItem(u32 item, u32 quantity);
bool CharCliDropOnAgent(u32 agent, u32 value);

// --- Events

struct ItemDestroyed {
    u32 item;
};
struct ItemChanged {
    u32 item;
};
struct ItemAppearanceChanged {
    u32 item;
};
