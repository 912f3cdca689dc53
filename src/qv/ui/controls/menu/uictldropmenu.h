// uictldropmenu.h - a button that shows the selected option as an icon, and opens a menu of all options.
//
//     const UiDropMenuIcon SHOWN = {SortIconProc, SORT_BY_NAME};
//     FrameCreate(window, FRAME_STYLE_NONE, CHILD_SORT, UiCtlDropMenuProc, &SHOWN);
//     ...
//     HandleChild<MenuOpened>(CHILD_SORT, &CWindow::FillMenu);  // calls UiCtlDropMenuAddEntry for each option
//     HandleChild(CHILD_SORT, &CWindow::OnSort);                // receives const MenuChosen &
//
// The window fills the menu each time that it opens, and updates the button by UiCtlDropMenuSetValue.
//
// An icon is a frame class based on UiCtlDropMenuBtnProc. It answers FrameMsgContentRequest by drawing the parts
// below for the value in the request. The same class draws the button and the icons of the entries.
#pragma once
#include "engine/controls/ctlnotify.h"

struct MenuOpened {};  // the menu is still empty
struct MenuChosen {
    uptr value;  // UiDropMenuEntry::value
};
struct UiDropMenuIcon {
    FrameProc proc = nullptr;  // null: no icon
    uptr value = 0;            // createParam: selects the image
};
void UiCtlDropMenuProc(const FrameMsg & msg);  // createParam: const UiDropMenuIcon *

// --- filling an open menu

struct UiDropMenuEntry {
    uptr value;
    UiDropMenuIcon icon;
    const CodedChar * text = nullptr;
    FrameProc proc = nullptr;  // replaces the default class; createParam: this entry
    bool isEnabled = true;
};
void UiCtlDropMenuAddEntry(FrameId menu, const UiDropMenuEntry & entry);
void UiCtlDropMenuAddRow(FrameId menu, FrameProc proc = nullptr);  // not selectable; null: a separator
void UiCtlDropMenuRefill(FrameId menu);  // clears it and notifies with MenuOpened again

void UiCtlDropMenuSetValue(FrameId menu, uptr value);  // the value of the button's icon
FrameId UiCtlDropMenuGetBtn(FrameId menu);

// --- icon classes

// Style of the icon in an entry: no background, no input.
constexpr u32 UI_DROP_MENU_BTN_PASSIVE = FRAME_STYLE_EX;

enum UiDropMenuPart : u32 {  // FrameMsgContentRequest::kind
    UI_DROP_MENU_PART_BACKGROUND_OPEN = 1,
    UI_DROP_MENU_PART_BACKGROUND,
    UI_DROP_MENU_PART_HOVERED,  // drawn over the icon while it is hovered
    UI_DROP_MENU_PART_ICON_OPEN,
    UI_DROP_MENU_PART_ICON,
};
void UiCtlDropMenuBtnProc(const FrameMsg & msg);  // createParam: const uptr *, the value
