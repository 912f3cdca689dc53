// ctlframelist.h - a vertical list whose items can be any frames.
//
//     FrameId item = CtlFrameListAddItem(list, FRAME_STYLE_NONE, agentId, PartyMemberProc, &member);
//
// The code that identifies an item is chosen by the caller. Items are in the order of their creation, or sorted by a
// handler. The list passes on their notifications as ItemNotified and ListActivated.
//
// CtlFrameListSelProc also has a selection of at most one item. Items request it with their own notifications
// (ctltextselectable.h), and are informed by the two messages at the end.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLFRAMELIST_STYLE_COUNT_HIDDEN = 0x2000;  // hidden items keep their space
// As wide as the widest item; default: the available width.
constexpr u32 CTLFRAMELIST_STYLE_NATURAL_WIDTH = 0x4000;
// If the selected item is removed, selects the one beside it.
constexpr u32 CTLFRAMELIST_STYLE_KEEP_SELECTION = 0x8000;
constexpr u32 CTLFRAMELIST_STYLE_AUTO_SELECT = 0x10000;  // selects the first item that is added

void CtlFrameListProc(const FrameMsg & msg);
void CtlFrameListSelProc(const FrameMsg & msg);

FrameId CtlFrameListAddItem(FrameId list, u32 styles, u32 code, FrameProc proc, FrameParam param = nullptr);
void CtlFrameListRemoveItem(FrameId list, u32 code);
void CtlFrameListClear(FrameId list);
void CtlFrameListShowItem(FrameId list, u32 code, bool isShown);

struct CtlFrameListItem {
    FrameId frame = FRAME_NONE;  // FRAME_NONE: there is no such item
    u32 code = 0;
};
enum CtlFrameListPosition : u32 {
    CTLFRAMELIST_AFTER,  // after the sibling
    CTLFRAMELIST_BEFORE,
    CTLFRAMELIST_FIRST,
    CTLFRAMELIST_LAST,
};
CtlFrameListItem CtlFrameListGetItem(FrameId list, CtlFrameListPosition position, u32 siblingCode = 0);
CtlFrameListItem CtlFrameListGetShownItem(FrameId list, CtlFrameListPosition position, u32 siblingCode = 0);
FrameId CtlFrameListGetItemFrameId(FrameId list, u32 code);  // returns FRAME_NONE if there is none
Rect2f CtlFrameListGetItemRect(FrameId list, u32 code);      // in screen coordinates
bool CtlFrameListIsItemShown(FrameId list, u32 code);
bool CtlFrameListIsEmpty(FrameId list);
void CtlFrameListMoveItem(FrameId list, u32 code, CtlFrameListPosition position, u32 siblingCode = 0);

// Returns true if `a` belongs after `b`. Equal items keep their order.
using CtlFrameListSortProc = bool (*)(FrameId a, FrameId b);
void CtlFrameListSetSortHandler(FrameId list, CtlFrameListSortProc handler);  // null: not sorted
void CtlFrameListSort(FrameId list);
void CtlFrameListResortItem(FrameId list, u32 code);  // call it when the item's sort key has changed

// Custom functions for the layout and the size of the list. They receive all items that take up space, in their
// order.
using CtlFrameListLayoutProc = void (*)(u32 count, const FrameId * items, const FrameMsgSize & size);
using CtlFrameListMeasureProc = void (*)(u32 count, const FrameId * items, FrameMsgMeasure * measure);
void CtlFrameListSetLayoutHandler(FrameId list, CtlFrameListLayoutProc handler);
void CtlFrameListSetMeasureHandler(FrameId list, CtlFrameListMeasureProc handler);

// --- selection: only for CtlFrameListSelProc

void CtlFrameListSetSelection(FrameId list, u32 code);
void CtlFrameListClearSelection(FrameId list);
bool CtlFrameListGetSelection(FrameId list, u32 * code);  // returns false if there is none

struct CtlItemMsgDeselect {  // sent to the item
    static constexpr u32 ID = 70;
};
struct CtlItemMsgSelect {  // sent to the item
    static constexpr u32 ID = 71;
};
