// gmgrouplist.h - a list in groups that open and close, with one selection over all of them.
//
//     GmGroupListAddItem(list, {CATEGORY, {name, isOpen, SortByAge}}, game.key, GameProc, &game);
//     HandleChild(CHILD_LIST, &CWindow::OnSelected);  // const ListSelected &
//
// Items that are a GmRow (gmselection.h) can be selected. A group comes with its first item and goes with its last, and
// is hidden while it shows none. Codes of items are their own in all groups.
#pragma once
#include "qv/ui/game/controls/gmgroup.h"

constexpr u32 GM_GROUP_LIST_NO_PANEL = FRAME_STYLE_EX;       // without a panel behind it
constexpr u32 GM_GROUP_LIST_INDENTED = FRAME_STYLE_EX << 1;  // items are further in than their group's name

struct ListGroupOpened {
    u32 group;
    bool isOpen;
};
// Tells ListSelected, with 0 for none, ListActivated, ListGroupOpened, and RowNotified for whatever else a row tells.
void GmGroupListProc(const FrameMsg & msg);  // createParam: a CtlFrameListSortProc for the groups, or null

struct GmGroupDesc {
    u32 code;
    GmGroup group;
};
FrameId GmGroupListAddItem(FrameId list, const GmGroupDesc & group, u32 code, FrameProc proc,
                           FrameParam param = nullptr);
void GmGroupListRemoveItem(FrameId list, u32 code);  // if it is there
void GmGroupListClear(FrameId list);
void GmGroupListShowItem(FrameId list, u32 code, bool isShown);
void GmGroupListResortItem(FrameId list, u32 code);

FrameId GmGroupListGetItem(FrameId list, u32 code);    // or none
FrameId GmGroupListGetGroup(FrameId list, u32 group);  // likewise
u32 GmGroupListGetItemGroup(FrameId list, u32 code);
void GmGroupListForEach(FrameId list, void (*proc)(u32 group, u32 code, FrameId item, void * param),
                        void * param);

u32 GmGroupListGetSelection(FrameId list);       // 0: none
void GmGroupListSelect(FrameId list, u32 code);  // 0: none. Tells nobody
void GmGroupListSelectFirst(FrameId list);       // of those that are shown; likewise
