// gmgroup.h - a group in a long list: a header, which expands and collapses the group, and its items.
//
//     const GmGroup GROUP = {name, PrefGetFlag(PREF) == 0, SortByName};
//     FrameId friends = CtlFrameListAddItem(list, FRAME_STYLE_NONE, CATEGORY, GmGroupProc, &GROUP);
//     CtlFrameListAddItem(GmGroupGetList(friends), FRAME_STYLE_NONE, id, FriendProc, &record);
//
// The owner remembers whether the group is open, and writes the number of items into its name.
//
// The group notifies its parent with GroupOpened (uictlgroup.h), with TextDecoded when its name is available, and
// with RowNotified for every notification of its own list. The list of groups forwards them unchanged.
#pragma once
#include "engine/controls/list/ctlframelist.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uictlgroup.h"

constexpr u32 GM_GROUP_NO_INDENT = FRAME_STYLE_EX;  // styles: items are not indented
// only the arrow expands the group, not the whole header
constexpr u32 GM_GROUP_TOGGLE_BY_ARROW = FRAME_STYLE_EX << 1;

struct GmGroup {  // createParam
    const CodedChar * name;
    bool isOpen = true;
    CtlFrameListSortProc sortProc = nullptr;
    FrameProc listProc = CtlFrameListProc;  // or CtlFrameListSelProc
};
void GmGroupProc(const FrameMsg & msg);

FrameId GmGroupGetList(FrameId group);
bool GmGroupIsOpen(FrameId group);
void GmGroupSetOpen(FrameId group, bool isOpen);  // without a notification
void GmGroupSetName(FrameId group, const CodedChar * name);
const char16_t * GmGroupGetName(FrameId group);  // empty until it is decoded
