// uistartmenuicon.h - the buttons of the start menu, which can also be dragged out of it.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "qv/ui/game/hud/startmenu.h"

constexpr u32 START_MENU_DRAG = 10;  // FrameDragDesc::type; its data is the item

constexpr u32 START_MENU_ICON_NO_TIP = 0x800000;
constexpr u32 START_MENU_ICON_MOVABLE = 0x1000000;  // the pointer shows that it can be taken

enum StartMenuIconNotify : u32 {  // besides those of a button
    START_MENU_ICON_NOTIFY_DROPPED_AWAY = 9,
    START_MENU_ICON_NOTIFY_HOVER,    // param1: bool
    START_MENU_ICON_NOTIFY_DROPPED,  // param1: a const Coord2f *, on the screen
};
void StartMenuIconProc(const FrameMsg & msg);  // createParam: a StartMenuItem *

void StartMenuIconSetOpen(FrameId icon, bool isOpen);  // its window is
HGrModel StartMenuIconGetModel(FrameId icon, const Coord2f & size,
                               const Coord2f & offset);  // the caller closes it
