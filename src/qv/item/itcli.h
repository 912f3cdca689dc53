// itcli.h - all known items, with their properties and texts. itcliinv.h has their bags and slots.
#pragma once
#include "qv/const/constitem.h"
#include "qv/state/topictypes.h"

enum ItemUsage : u32 {  // of tools
    ITEM_USAGE_KIT = 1,
    ITEM_USAGE_SALVAGE,
    ITEM_USAGE_SALVAGE_MATERIALS,
    ITEM_USAGE_SALVAGE_UPGRADES = 6,
    ITEM_USAGE_IMMEDIATE,  // needs no target
    ITEM_USAGE_NONE = 10,  // no usage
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

constexpr u32 ITEM_NO_FORMULA = ITEM_FORMULAS;
constexpr u32 MAX_ITEM_STACK = 250;

void ItemCliStart();               // for each map instance: shows items on the ground
void ItemCliMarkUnused(u32 item);  // when a character does not have it equipped any more
bool ItemCliValidate(u32 item);
ItemData ItemCliGetData(u32 item);  // all 0 if unknown
u32 ItemCliGetQuantity(u32 item);
u32 ItemCliGetProfession(u32 item);  // 11: all professions
u32 ItemCliGetFormula(u32 item);
u32 ItemCliGetElement(u32 item);  // ITEM_ELEMENTS: not a material
u32 ItemCliGetUsageKind(u32 item);
bool ItemCliIsUsedImmediately(u32 item);  // false: the player must choose a target
// The same for all items of a kind. An item has either an item definition or a loot definition; the other is 0.
u32 ItemCliGetItemDef(u32 item);
u32 ItemCliGetLootDef(u32 item);
u32 ItemCliGetFormulaScale(u32 item);  // multiplies the formula's materials; 0: no formula
u32 ItemCliGetUnlockCost(u32 item);    // in reward points; 0: cannot be unlocked, or already unlocked
u32 ItemCliGetGrip(u32 item);
u32 ItemCliGetDamageKind(u32 item);  // 14: none
bool ItemCliGetMarkFlag(u32 item);
bool ItemCliIsCustomized(u32 item);   // for its owner, by a merchant
bool ItemCliIsPlainSingle(u32 item);  // a single item, neither marked nor customised
// For properties that only some kinds of items have.
u32 ItemCliGetModifier(u32 item, u32 kind, u32 defaultValue);

// For dyes: returns the first colour of the mix, or ITEM_NO_DYE_COLOR for other items. colors: the complete mix, four
// bits per colour; may be null.
constexpr u32 ITEM_NO_DYE_COLOR = 14;
u32 ItemCliGetDyeColor(u32 item, u32 * colors = nullptr);

u32 ItemCliGetEquipMask(u32 item);   // one bit per slot in which it can be equipped
bool ItemCliIsEquippable(u32 item);  // by the player's character
u32 ItemCliComponentGetTargetType(u32 item);
bool ItemCliComponentFits(u32 item, u32 component);

const CodedChar * ItemCliGetName(u32 item);
const CodedChar * ItemCliFormatQuantity(const CodedChar * name, u32 quantity);  // quantity 1: only the name
// text may be null. value: the price to show; 0: the item's own.
bool ItemCliGetDescription(u32 item, const CodedChar ** title, const CodedChar ** text, u32 value = 0);
const CodedChar * ItemCliGetElementName(u32 element);
const CodedChar * ItemCliFormatGold(u32 gold, u32 flags = 0);  // "3 platinum, 20 gold"

// --- dropping on the ground ---
bool CharCliDropGold(u32 gold);
bool CharCliDropItem(u32 item, u32 quantity);
bool CharCliDropOnAgent(u32 agent, u32 value);

// --- events ---

struct ItemDestroyed {
    u32 item;
};
struct ItemChanged {
    u32 item;
};
struct ItemAppearanceChanged {
    u32 item;
};
