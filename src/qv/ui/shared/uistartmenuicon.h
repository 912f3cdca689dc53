// uistartmenuicon.h - icon buttons for the entries of the start menu, which can also be dragged out of it.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "qv/ui/game/hud/startmenu.h"

// FrameDragDesc::type, with the StartMenuItem as data, and the result of the drop:
// Type: a line of the menu is dragged; result: the icon returns to the menu.
constexpr u32 START_MENU_DRAG_LINE = 9;
constexpr u32 START_MENU_DRAG_ICON = 10;  // type: an icon is dragged; result: it is placed here

constexpr u32 START_MENU_ICON_NO_TIP = 0x800000;
constexpr u32 START_MENU_ICON_MOVABLE = 0x1000000;  // a hand cursor shows that it can be dragged

// Notifications besides HoverChanged and those of a button
struct StartMenuIconRemoved {};
struct StartMenuIconMoved {
    Coord2f point;  // the new position of its lower left corner on the screen
};
void StartMenuIconProc(const FrameMsg & msg);  // createParam: const StartMenuItem *

void StartMenuIconSetOpen(FrameId icon, bool isOpen);  // whether the item's window is open
// The caller must close the model.
HGrModel StartMenuIconGetModel(FrameId icon, const Coord2f & size, const Coord2f & offset);
