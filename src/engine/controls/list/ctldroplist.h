// ctldroplist.h - shows one of several texts, and opens a list below it to choose another.
//
// With CTL_STYLE_TAB_STOP it takes keys: the arrows change the choice, and letters go to the first text that begins with
// them. The choice belongs to an item, and stays with it when the texts arrive, are sorted, or change their language.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLDROPLIST_STYLE_SINGLE_LINE = 0x2000;  // each item; else long ones are broken into lines

constexpr u32 CTLDROPLIST_NONE = ~0u;
constexpr u32 CTLDROPLIST_LAST = ~0u;  // where an item is asked for

struct DropListOpened {};  // by the player
struct DropListClosed {};
// createParam: CodedChar strings, an empty one behind the last; or null.
void CtlDropListProc(const FrameMsg & msg);

void CtlDropListAddItem(FrameId list, const CodedChar * text, uptr data = 0);
void CtlDropListAddItemDisabled(FrameId list, const CodedChar * text, uptr data = 0);  // cannot be chosen
void CtlDropListClear(FrameId list);
u32 CtlDropListGetCount(FrameId list);

// Empty while it is decoded; until it changes.
const char16_t * CtlDropListGetItemText(FrameId list, u32 index);
uptr CtlDropListGetItemData(FrameId list, u32 index);
void CtlDropListSetItemData(FrameId list, u32 index, uptr data);

u32 CtlDropListGetSelection(FrameId list);              // or none
void CtlDropListSetSelection(FrameId list, u32 index);  // tells nobody

// True: `a` belongs behind `b`. Texts that are still decoded keep their places.
using CtlDropListSortProc = bool (*)(const char16_t * textA, uptr dataA, const char16_t * textB, uptr dataB);
void CtlDropListSetSortHandler(FrameId list, CtlDropListSortProc handler);

void CtlDropListOpen(FrameId list);
void CtlDropListClose(FrameId list);
bool CtlDropListIsOpen(FrameId list);
void CtlDropListSetListExtent(FrameId list, f32 height);  // the most that opens

// --- for skins

// What opens where a skin names nothing else: a list (ctllist.h).
void CtlDropListPopupProc(const FrameMsg & msg);

constexpr u32 CTLDROPLIST_PART_BOX = 0;  // FrameMsgContentRequest::kind

struct CtlDropListMsgPopup {
    static constexpr u32 ID = 75;
    FrameProc proc;
    f32 left;  // its edges, from those of the box
    f32 right;
    f32 below;  // its upper edge when it opens downwards,
    f32 above;  // the lower one when it opens upwards
};
struct CtlDropListMsgText {
    static constexpr u32 ID = 84;
    FrameText text;
};
