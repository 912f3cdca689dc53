// gmgrouplist.h - a list in expandable groups, with one selection across all of them.
//
//     GmGroupListAddItem(list, {CATEGORY, {name, isOpen, SortByAge}}, game.key, GameProc, &game);
//     HandleChild(CHILD_LIST, &CWindow::OnSelected);  // const ListSelected &
//
// Items that are a GmRow (gmselection.h) can be selected. A group is created with its first item and removed with the
// last one; it is hidden while all its items are hidden. Item codes must be unique across all groups.
#pragma once
#include "qv/ui/game/controls/gmgroup.h"

constexpr u32 GM_GROUP_LIST_NO_PANEL = FRAME_STYLE_EX;       // without a panel background
constexpr u32 GM_GROUP_LIST_INDENTED = FRAME_STYLE_EX << 1;  // items are indented

struct ListGroupOpened {
    u32 group;
    bool isOpen;
};
// Notifies its parent with ListSelected (0: no selection), ListActivated, ListGroupOpened, and RowNotified for all
// other notifications of a row.
void GmGroupListProc(const FrameMsg & msg);  // createParam: a CtlFrameListSortProc for the groups, or null

struct GmGroupDesc {
    u32 code;
    GmGroup params;
};
FrameId GmGroupListAddItem(FrameId list, const GmGroupDesc & group, u32 code, FrameProc proc,
                           FrameParam param = nullptr);
void GmGroupListRemoveItem(FrameId list, u32 code);  // does nothing if the item does not exist
void GmGroupListClear(FrameId list);
void GmGroupListShowItem(FrameId list, u32 code, bool isShown);
void GmGroupListResortItem(FrameId list, u32 code);

FrameId GmGroupListGetItem(FrameId list, u32 code);    // FRAME_NONE: no such item
FrameId GmGroupListGetGroup(FrameId list, u32 group);  // FRAME_NONE: no such group
u32 GmGroupListGetItemGroup(FrameId list, u32 code);
void GmGroupListForEach(FrameId list, void (*proc)(u32 group, u32 code, FrameId item, void * param),
                        void * param);

u32 GmGroupListGetSelection(FrameId list);       // 0: none
void GmGroupListSelect(FrameId list, u32 code);  // 0: none. Without a notification
void GmGroupListSelectFirst(FrameId list);       // the first visible item. Without a notification
