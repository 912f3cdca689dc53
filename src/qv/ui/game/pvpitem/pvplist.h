// pvplist.h - a list of PvP equipment: items for one equipment slot, or upgrades of one kind.
//
// The first entry stands for the equipped item, or for no upgrade. Entries that the account has not unlocked are
// disabled.
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/constitem.h"

struct PvpListKind {   // createParam
    u32 upgradeKinds;  // bit flags: PVP_PREFIX and so on
    bool listsItems;   // false: upgrades
};
void PvpListProc(const FrameMsg & msg);  // notifies with ListSelected: an ID in the table; 0: the first entry

constexpr u32 PVP_PAGES = 8;
u32 PvpPageGetSlot(u32 page);  // ItemEquipSlot
bool PvpPageHasType(u32 page, u32 itemType);

struct PvpListFilter {
    u32 agent = 0;
    u32 page = 0;
    u32 itemType = ITEM_TYPES;  // that the upgrades must fit
    bool operator==(const PvpListFilter &) const = default;
};
void PvpListSetFilter(FrameId list, const PvpListFilter & filter);  // a different filter clears the selection
void PvpListSelect(FrameId list, u32 entryId);  // selects the first entry if there is no such entry
u32 PvpListGetSelected(FrameId list);
bool PvpListIsEmpty(FrameId list);
bool PvpListHasFixedItem(FrameId list);  // the first entry is the equipped item
