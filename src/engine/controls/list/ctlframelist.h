// ctlframelist.h - a list whose items are frames of any kind, one below the other.
//
//     FrameId item = CtlFrameListAddItem(list, 0, agentId, PartyMemberProc, &member);
//
// The caller's own number, the code, names an item. The items lie in the order in which they came, or in that of a sort
// handler. What an item tells comes from the list, as an ItemNotified or a ListActivated.
//
// CtlFrameListSelProc is the same with one item selected, or none. An item asks for it by its own notifications
// (ctltextselectable.h), and learns by the two messages below whether it is.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLFRAMELIST_STYLE_COUNT_HIDDEN = 0x2000;    // hidden items keep their room
constexpr u32 CTLFRAMELIST_STYLE_NATURAL_WIDTH = 0x4000;   // as wide as the widest item, not as there is room
constexpr u32 CTLFRAMELIST_STYLE_KEEP_SELECTION = 0x8000;  // when the selected one goes, its neighbour is
constexpr u32 CTLFRAMELIST_STYLE_AUTO_SELECT = 0x10000;    // the first item is selected when it comes

void CtlFrameListProc(const FrameMsg & msg);
void CtlFrameListSelProc(const FrameMsg & msg);

FrameId CtlFrameListAddItem(FrameId list, u32 styles, u32 code, FrameProc proc, FrameParam param = nullptr);
void CtlFrameListRemoveItem(FrameId list, u32 code);
void CtlFrameListClear(FrameId list);
void CtlFrameListShowItem(FrameId list, u32 code, bool isShown);

struct CtlFrameListItem {
    FrameId frame = FRAME_NONE;  // none: there is no such item
    u32 code = 0;
};
enum CtlFrameListPlace : u32 {
    CTLFRAMELIST_AFTER,  // the sibling
    CTLFRAMELIST_BEFORE,
    CTLFRAMELIST_FIRST,
    CTLFRAMELIST_LAST,
};
CtlFrameListItem CtlFrameListGetItem(FrameId list, CtlFrameListPlace place, u32 siblingCode = 0);
CtlFrameListItem CtlFrameListGetShownItem(FrameId list, CtlFrameListPlace place, u32 siblingCode = 0);
FrameId CtlFrameListGetItemFrameId(FrameId list, u32 code);  // or none
Rect2f CtlFrameListGetItemRect(FrameId list, u32 code);      // on the screen
bool CtlFrameListIsItemShown(FrameId list, u32 code);
bool CtlFrameListIsEmpty(FrameId list);
void CtlFrameListMoveItem(FrameId list, u32 code, CtlFrameListPlace place, u32 siblingCode = 0);

// True: `a` belongs behind `b`. Equal items keep their order.
using CtlFrameListSortProc = bool (*)(FrameId a, FrameId b);
void CtlFrameListSetSortHandler(FrameId list, CtlFrameListSortProc handler);  // null: none
void CtlFrameListSort(FrameId list);
void CtlFrameListResortItem(FrameId list, u32 code);  // what it is sorted by has changed

// In place of the list's own ways; they get the items that take part, in their order.
using CtlFrameListLayoutProc = void (*)(u32 count, const FrameId * items, const FrameMsgSize & size);
using CtlFrameListMeasureProc = void (*)(u32 count, const FrameId * items, FrameMsgMeasure * measure);
void CtlFrameListSetLayoutHandler(FrameId list, CtlFrameListLayoutProc handler);
void CtlFrameListSetMeasureHandler(FrameId list, CtlFrameListMeasureProc handler);

// --- of CtlFrameListSelProc

void CtlFrameListSetSelection(FrameId list, u32 code);
void CtlFrameListClearSelection(FrameId list);
bool CtlFrameListGetSelection(FrameId list, u32 * code);  // false: none

struct CtlItemMsgDeselect {  // to the item
    static constexpr u32 ID = 70;
};
struct CtlItemMsgSelect {
    static constexpr u32 ID = 71;
};
