// constitem.h - item types and flags, materials and formulas, the equipment of new characters, PvP equipment, books.
#pragma once
#include "qv/const/const.h"

// --- item types and equipment slots ---

enum ItemType : u32 {  // only types that windows distinguish
    ITEM_TYPE_AXE = 2,
    ITEM_TYPE_BAG = 3,
    ITEM_TYPE_BOOTS = 4,
    ITEM_TYPE_BOW = 5,
    ITEM_TYPE_BUNDLE = 6,
    ITEM_TYPE_CHEST = 7,
    ITEM_TYPE_UPGRADE = 8,
    ITEM_TYPE_USABLE = 9,
    ITEM_TYPE_DYE = 10,
    ITEM_TYPE_MATERIAL = 11,
    ITEM_TYPE_FOCUS = 12,
    ITEM_TYPE_GLOVES = 13,
    ITEM_TYPE_HAMMER = 15,
    ITEM_TYPE_HELM = 16,
    ITEM_TYPE_KEY = 18,
    ITEM_TYPE_LEGS = 19,
    ITEM_TYPE_COIN = 20,
    ITEM_TYPE_TARGET = 21,  // used on an object in the world
    ITEM_TYPE_WAND = 22,
    ITEM_TYPE_SHIELD = 24,
    ITEM_TYPE_STAFF = 26,
    ITEM_TYPE_SWORD = 27,
    ITEM_TYPE_TOOL = 29,
    ITEM_TYPE_SCROLL = 31,
    ITEM_TYPE_DAGGERS = 32,
    ITEM_TYPE_SCYTHE = 35,
    ITEM_TYPE_SPEAR = 36,
    ITEM_TYPE_COSTUME_HEAD = 44,
    ITEM_TYPE_COSTUME = 45,
    ITEM_TYPES = 46,  // no type
};
enum ItemEquipSlot : u32 {  // in the order of CpsSlot
    EQUIP_MAIN_HAND,
    EQUIP_OFF_HAND,
    EQUIP_CHEST,
    EQUIP_LEGS,
    EQUIP_HEAD,
    EQUIP_FEET,
    EQUIP_HANDS,
    EQUIP_COSTUME,
    EQUIP_COSTUME_HEAD,
    ITEM_EQUIP_SLOTS,
};
u32 ItemCliTypeGetEquipSlot(u32 type);  // ITEM_EQUIP_SLOTS: cannot be equipped

// --- item flags. Some salvage tools only work on items with certain flags ---
constexpr u32 ITEM_CRAFTED_SINGLY = 0x2;  // crafters make one at a time
constexpr u32 ITEM_COMPOSITE = 0x4;
constexpr u32 ITEM_NO_LABEL = 0x8;
// Needs a confirmation before it is given away, or is never replaced automatically.
constexpr u32 ITEM_IS_PROTECTED = 0x10;
constexpr u32 ITEM_IS_COMMON_MATERIAL = 0x20;  // sold by another trader than rare materials
constexpr u32 ITEM_IS_LOOT = 0x40;             // of a kind that monsters drop
constexpr u32 ITEM_MARKED = 0x80;              // by the player, against selling it by mistake
constexpr u32 ITEM_IS_BOUND = 0x100;           // to its owner; cannot be traded or dropped
constexpr u32 ITEM_NO_DYE = 0x200;
constexpr u32 PVP_PREFIX = 0x10000;  // an upgrade of this kind, or an item that has one
constexpr u32 ITEM_IS_RARE = 0x20000;
constexpr u32 ITEM_STACKABLE = 0x80000;
constexpr u32 PVP_SUFFIX = 0x100000;
constexpr u32 ITEM_TWO_HANDED = 0x200000;
constexpr u32 ITEM_IS_UNCOMMON = 0x400000;
constexpr u32 ITEM_NO_UPGRADE_SALVAGE = 0x800000;  // its upgrades cannot be salvaged
constexpr u32 ITEM_USABLE = 0x1000000;             // by a double click
constexpr u32 ITEM_IS_WEAPON = 0x2000000;          // can be used for attacks in the main hand
constexpr u32 PVP_INSCRIPTION = 0x4000000;
constexpr u32 ITEM_TAKES_INSCRIPTIONS = 0x8000000;
constexpr u32 ITEM_IS_PVP = 0x10000000;  // created from the account's PvP unlocks
constexpr u32 ITEM_DYEABLE = 0x20000000;
// Less valuable than it looks: a player who receives it in a trade gets a warning.
constexpr u32 ITEM_NEEDS_TRADE_WARNING = 0x40000000;
constexpr u32 ITEM_NO_MATERIALS = ITEM_IS_BOUND | 0x1000;
// Any of these flags: has upgrades that can be salvaged.
constexpr u32 ITEM_HAS_UPGRADES = PVP_PREFIX | PVP_SUFFIX | PVP_INSCRIPTION;
// Any of these flags: salvaging needs a confirmation.
constexpr u32 ITEM_IS_VALUABLE = ITEM_IS_RARE | ITEM_IS_UNCOMMON;

// --- materials ---

constexpr u32 ITEM_ELEMENTS = 41;    // as an id: none
constexpr u32 ITEM_FORMULAS = 1498;  // as an id: none
constexpr u32 ITEM_PVP_ITEMS = 340;
constexpr u32 ITEM_PVP_UNLOCKS = 390;

struct ConstElement {
    TextId nameText = TEXT_UNKNOWN;
    u32 flags = 0x4;                 // ELEMENT_NOT_STORED
    u32 storageRow = ITEM_ELEMENTS;  // on the storage's page for materials
};
constexpr u32 ELEMENT_IS_RARE = 0x1;  // shown in the material's tip
constexpr u32 ELEMENT_NOT_STORED = 0x4;
const ConstElement & ConstItemGetElement(u32 element);

struct ConstFormulaPart {
    u32 element = 0;
    u32 count = 0;
};
struct ConstFormula {  // the materials to craft one item
    f32 scale = 1;
    u32 gold = 0;
    u32 skillPoints = 0;
    ConstFormulaPart parts[4] = {};  // ends with the first part without a count
};
const ConstFormula & ConstItemGetFormula(u32 formula);

enum ConstStarterType : u32 {
    STARTER_MAIN_HAND,
    STARTER_OFF_HAND,
    STARTER_TORSO,
    STARTER_LEGS,
    STARTER_FEET,
    STARTER_HANDS,
    STARTER_HEAD,
    STARTERS,
};
constexpr ConstStarterType STARTER_CLOTHES[] = {STARTER_TORSO, STARTER_LEGS, STARTER_FEET, STARTER_HANDS};
// Returns a composite id, or 0 for none. `color` receives the dye.
u32 ConstItemGetStarter(u32 chapter, u32 profession, ConstStarterType type, u32 * color);

// --- PvP equipment ---

struct ConstPvpItem {
    u32 file = 0;
    TextId nameText = TEXT_UNKNOWN;
    TextId descriptionText = TEXT_EMPTY;
    u32 itemType = 0;
    u32 profession = 11;  // CHAR_PROFESSIONS: any
    u32 chapter = 0;
    u32 upgradeKinds = 0;  // upgrades that fit (PVP_PREFIX etc.)
    u32 flags = 0;         // item flags
    u32 attribute = 51;    // ATTRIBUTES: no requirement
    u32 attributeRank = 0;
    bool isUsed = true;
};
const ConstPvpItem & ConstItemPvpGetItem(u32 row);

struct ConstPvpUnlock {
    u32 file = 0;
    TextId nameText = TEXT_UNKNOWN;
    TextId descriptionText = TEXT_EMPTY;
    u32 itemType = 0;  // the item type that it fits
    u32 profession = 11;
    u32 chapter = 0;
    u32 kind = 0;  // PVP_PREFIX, PVP_SUFFIX or PVP_INSCRIPTION
    u32 flags = 0;
    u32 sortKey = 0;
    bool isHidden = false;
    bool isUsed = true;
};
const ConstPvpUnlock & ConstItemPvpGetUnlock(u32 row);

// --- books ---

constexpr u32 ITEM_BOOKS = 33;  // as an id: none
constexpr u32 ITEM_BOOK_PAGES = 18;

struct ConstBookPage {
    u32 itemDef = ~0u;  // the item that a removed page becomes; ~0: none
    u32 flags = 0;      // BOOK_PAGE_...
    u32 file = 0;
    TextId titleText = TEXT_EMPTY;
    TextId missingTitleText = TEXT_EMPTY;
    TextId bodyText = TEXT_EMPTY;
    TextId noteText = TEXT_EMPTY;
};
constexpr u32 BOOK_PAGE_IS_COMPOSITE = 0x1;  // `file` is a composite id
constexpr u32 BOOK_PAGE_IS_SMALL = 0x2;
constexpr u32 BOOK_PAGE_IS_REMOVABLE = 0x4;

struct ConstBook {
    u32 type = 4;  // 0 to 3; 4: unused row
    u32 flags = 0;
    TextId contentsText = TEXT_NONE;
    u32 coverFile = 0;
    u32 firstPage = 0;  // index into the pages of all books
    u32 endPage = 0;
};
constexpr u32 BOOK_HAS_ACTION = 0x2;
const ConstBook & ItemBookDefGet(u32 book);
const ConstBookPage * ItemBookPageGet(u32 book, u32 page);  // null: no such page
