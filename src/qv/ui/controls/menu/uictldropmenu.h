// uictldropmenu.h - a button that shows one choice as a picture, and opens a menu of all of them.
//
//     const UiDropMenuIcon SHOWN = {SortIconProc, SORT_BY_NAME};
//     FrameCreate(window, 0, CHILD_SORT, UiCtlDropMenuProc, &SHOWN);
//     ...
//     When<MenuOpened>(CHILD_SORT, &CWindow::FillMenu);  // UiCtlDropMenuAddEntry, for each
//     When(CHILD_SORT, &CWindow::OnSort);                // const MenuChosen &
//
// The menu is made anew each time that it opens, and does not change the shown choice by itself.
//
// A picture is a class on UiCtlDropMenuBtnProc: it answers FrameMsgContentRequest with the parts below, for the value that comes
// with them. The same class draws the button and the entries.
#pragma once
#include "engine/controls/ctlnotify.h"

struct MenuOpened {};  // and has no entries yet
struct MenuChosen {
    uptr value;  // the entry's
};
struct UiDropMenuIcon {
    FrameProc proc = nullptr;  // null: none
    uptr value = 0;            // its createParam: what the picture shows
};
void UiCtlDropMenuProc(const FrameMsg & msg);  // createParam: a UiDropMenuIcon

// While it is open.
struct UiDropMenuEntry {
    uptr value;
    UiDropMenuIcon icon;
    const CodedChar * text = nullptr;
    FrameProc proc = nullptr;  // in place of the usual look; its createParam is this entry
};
void UiCtlDropMenuAddEntry(FrameId menu, const UiDropMenuEntry & entry, bool isEnabled = true);
void UiCtlDropMenuAddRow(FrameId menu, FrameProc proc = nullptr);  // that is no choice; null: a line
void UiCtlDropMenuRefill(FrameId menu);                            // asks for its entries again

void UiCtlDropMenuSetValue(FrameId menu, uptr value);  // what the button shows
FrameId UiCtlDropMenuGetBtn(FrameId menu);

// --- for pictures

// A style: within an entry, without a ground of its own.
constexpr u32 UI_DROP_MENU_BTN_STILL = FRAME_STYLE_EX;

enum UiDropMenuPart : u32 {  // FrameMsgContentRequest::kind
    UI_DROP_MENU_PART_BACKGROUND_OPEN = 1,
    UI_DROP_MENU_PART_BACKGROUND,
    UI_DROP_MENU_PART_HOVERED,  // over it, while the pointer is
    UI_DROP_MENU_PART_ICON_OPEN,
    UI_DROP_MENU_PART_ICON,
};
void UiCtlDropMenuBtnProc(const FrameMsg & msg);  // createParam: the value, a uptr
