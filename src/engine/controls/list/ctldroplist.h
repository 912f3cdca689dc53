// ctldroplist.h - a drop-down list: displays the selected text, and opens a list to select another.
//
// With CTL_STYLE_TAB_STOP it accepts keys: arrows change the selection, and letters select the first text that begins
// with them. If the items are sorted or their texts change, the same item stays selected.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLDROPLIST_STYLE_SINGLE_LINE = 0x2000;  // no line breaks in the items

constexpr u32 CTLDROPLIST_NONE = ~0u;
constexpr u32 CTLDROPLIST_LAST = ~0u;  // index of the last item

struct DropListOpened {};  // the player opened the list
struct DropListClosed {};
// createParam: coded texts, terminated by an empty one; or null.
void CtlDropListProc(const FrameMsg & msg);

void CtlDropListAddItem(FrameId list, const CodedChar * text, uptr data = 0);
void CtlDropListAddItemDisabled(FrameId list, const CodedChar * text, uptr data = 0);  // cannot be selected
void CtlDropListClear(FrameId list);
u32 CtlDropListGetCount(FrameId list);

// Empty until it is decoded. Valid until the text changes.
const char16_t * CtlDropListGetItemText(FrameId list, u32 index);
uptr CtlDropListGetItemData(FrameId list, u32 index);
void CtlDropListSetItemData(FrameId list, u32 index, uptr data);

u32 CtlDropListGetSelection(FrameId list);              // returns CTLDROPLIST_NONE if there is none
void CtlDropListSetSelection(FrameId list, u32 index);  // sends no notification

// Returns true if `a` belongs after `b`. Items keep their positions until their texts are decoded.
using CtlDropListSortProc = bool (*)(const char16_t * textA, uptr dataA, const char16_t * textB, uptr dataB);
void CtlDropListSetSortHandler(FrameId list, CtlDropListSortProc handler);

void CtlDropListOpen(FrameId list);
void CtlDropListClose(FrameId list);
bool CtlDropListIsOpen(FrameId list);
void CtlDropListSetListExtent(FrameId list, f32 height);  // maximum height of the open list

// --- for skins

// Default class of the open list, based on CtlListProc.
void CtlDropListPopupProc(const FrameMsg & msg);

constexpr u32 CTLDROPLIST_PART_BOX = 0;  // FrameMsgContentRequest::kind

struct CtlDropListMsgPopup {  // class and position of the open list
    static constexpr u32 ID = 75;
    FrameProc proc;
    f32 left;  // distances from the box's edges to the list's
    f32 right;
    f32 below;  // from the box's lower edge to the list's upper edge
    f32 above;  // from the box's upper edge to the list's lower edge
};
struct CtlDropListMsgText {
    static constexpr u32 ID = 84;
    FrameText text;
};
