// uistartmenuicon.h - the buttons of the start menu, which can be dragged to the player's own bars.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 START_MENU_ITEMS = 17;
constexpr u32 START_MENU_DRAG = 10;  // FrameDragDesc::type; its data is the item

constexpr u32 START_MENU_ICON_NO_TIP = 0x800000;
constexpr u32 START_MENU_ICON_MOVABLE = 0x1000000;  // a hand shows that it can be taken

enum StartMenuIconNotify : u32 {  // besides those of a button
    START_MENU_ICON_NOTIFY_DROPPED_AWAY = 9,
    START_MENU_ICON_NOTIFY_HOVER,    // param1: bool
    START_MENU_ICON_NOTIFY_DROPPED,  // param1: a const Coord2f *, on the screen
};
void StartMenuIconProc(const FrameMsg & msg);  // createParam: the item's number itself

void     StartMenuIconSetOpen(FrameId icon, bool isOpen);  // its window is
HGrModel StartMenuIconGetModel(FrameId icon, const Coord2f & size,
                               const Coord2f & offset);  // the caller closes it
