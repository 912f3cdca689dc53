// gmgroup.h - a part of a long list: its name, which opens and closes it, and its items below.
//
//     const GmGroup GROUP = {name, PrefGetFlag(PREF) == 0, SortByName};
//     FrameId friends = CtlFrameListAddItem(list, 0, CATEGORY, GmGroupProc, &GROUP);
//     CtlFrameListAddItem(GmGroupGetList(friends), 0, id, FriendProc, &record);
//
// Whoever makes it remembers whether it is open, and says in its name how many items it has.
//
// It tells GroupOpened (uictlgroup.h), TextDecoded when its name is there, and RowNotified for all that happens in its
// list. The list that groups are items of hands on the last as it is.
#pragma once
#include "engine/controls/list/ctlframelist.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictlgroup.h"

constexpr u32 GM_GROUP_FLUSH = FRAME_STYLE_EX;  // styles: its items are not further in than its name;
constexpr u32 GM_GROUP_TOGGLE_BY_ARROW = FRAME_STYLE_EX << 1;  // only the arrow opens it

struct GmGroup {  // createParam
    const CodedChar * name;
    bool isOpen = true;
    CtlFrameListSortProc sort = nullptr;
    FrameProc list = CtlFrameListProc;  // or CtlFrameListSelProc
};
void GmGroupProc(const FrameMsg & msg);

FrameId GmGroupGetList(FrameId group);
bool GmGroupIsOpen(FrameId group);
void GmGroupSetOpen(FrameId group, bool isOpen);  // tells nobody
void GmGroupSetName(FrameId group, const CodedChar * name);
const char16_t * GmGroupGetName(FrameId group);  // empty while it is not there
