#include "qv/const/constitem.h"
#include "qv/const/constchar.h"

static constexpr ConstElement ELEMENT_ROWS[ITEM_ELEMENTS] = {
#include <table/element.inc>
};
static constexpr ConstFormula FORMULA_ROWS[ITEM_FORMULAS] = {
#include <table/formula.inc>
};
static constexpr ConstPvpItem PVP_ITEM_ROWS[ITEM_PVP_ITEMS] = {
#include <table/pvpitem.inc>
};
static constexpr ConstPvpUnlock PVP_UNLOCK_ROWS[ITEM_PVP_UNLOCKS] = {
#include <table/pvpunlock.inc>
};
static constexpr ConstBook BOOK_ROWS[ITEM_BOOKS] = {
#include <table/book.inc>
};
static constexpr ConstBookPage BOOK_PAGE_ROWS[] = {
#include <table/bookpage.inc>
};

const ConstElement & ConstItemGetElement(u32 element) { return ConstGetRow(ELEMENT_ROWS, element); }
const ConstFormula & ConstItemGetFormula(u32 formula) { return ConstGetRow(FORMULA_ROWS, formula); }
const ConstPvpItem & ConstItemPvpGetItem(u32 row) { return ConstGetRow(PVP_ITEM_ROWS, row); }
const ConstPvpUnlock & ConstItemPvpGetUnlock(u32 row) { return ConstGetRow(PVP_UNLOCK_ROWS, row); }
const ConstBook & ItemBookDefGet(u32 book) { return ConstGetRow(BOOK_ROWS, book); }

const ConstBookPage * ItemBookPageGet(u32 book, u32 page) {
    const ConstBook & row = ItemBookDefGet(book);
    const u32 index = row.firstPage + page;
    return page < ITEM_BOOK_PAGES && index < row.endPage && index < ArrayLength(BOOK_PAGE_ROWS)
               ? &BOOK_PAGE_ROWS[index]
               : nullptr;
}

// --- equipment of new characters ---

struct ConstStarter {
    u32 profession = PROFESSION_NONE;
    u32 items[STARTERS] = {};  // composite ids
    u32 color = 0;
};
static constexpr ConstStarter STARTER_ROWS[] = {
#include <table/starter.inc>
};

u32 ConstItemGetStarter(u32 chapter, u32 profession, ConstStarterType type, u32 * color) {
    constexpr u32 LAST_CHAPTER = 5;  // all chapters start with the same items
    *color = 0;
    if (!VERIFY(chapter && chapter <= LAST_CHAPTER && profession < CHAR_PROFESSIONS && type < STARTERS))
        return 0;
    for (const ConstStarter & row : STARTER_ROWS)
        if (row.profession == profession && profession) {  // profession 0: none
            *color = row.color;
            return row.items[type];
        }
    return 0;
}

// --- item types ---

u32 ItemCliTypeGetEquipSlot(u32 type) {
    constexpr struct {
        ItemType type;
        ItemEquipSlot slot;
    } SLOTS[] = {{ITEM_TYPE_AXE, EQUIP_MAIN_HAND},     {ITEM_TYPE_BOW, EQUIP_MAIN_HAND},
                 {ITEM_TYPE_HAMMER, EQUIP_MAIN_HAND},  {ITEM_TYPE_WAND, EQUIP_MAIN_HAND},
                 {ITEM_TYPE_STAFF, EQUIP_MAIN_HAND},   {ITEM_TYPE_SWORD, EQUIP_MAIN_HAND},
                 {ITEM_TYPE_DAGGERS, EQUIP_MAIN_HAND}, {ITEM_TYPE_SCYTHE, EQUIP_MAIN_HAND},
                 {ITEM_TYPE_SPEAR, EQUIP_MAIN_HAND},   {ITEM_TYPE_FOCUS, EQUIP_OFF_HAND},
                 {ITEM_TYPE_SHIELD, EQUIP_OFF_HAND},   {ITEM_TYPE_CHEST, EQUIP_CHEST},
                 {ITEM_TYPE_LEGS, EQUIP_LEGS},         {ITEM_TYPE_HELM, EQUIP_HEAD},
                 {ITEM_TYPE_BOOTS, EQUIP_FEET},        {ITEM_TYPE_GLOVES, EQUIP_HANDS},
                 {ITEM_TYPE_COSTUME, EQUIP_COSTUME},   {ITEM_TYPE_COSTUME_HEAD, EQUIP_COSTUME_HEAD}};
    for (const auto & row : SLOTS)
        if (row.type == type) return row.slot;
    return ITEM_EQUIP_SLOTS;
}
