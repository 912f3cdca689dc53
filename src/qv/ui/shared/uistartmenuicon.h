// uistartmenuicon.h - the buttons of the start menu, which can also be dragged out of it.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "qv/ui/game/hud/startmenu.h"

// FrameDragDesc::type; the data is the item. Over what takes it, the result tells what becomes of it.
constexpr u32 START_MENU_DRAG_LINE = 9;   // a line of the menu, or back into the menu
constexpr u32 START_MENU_DRAG_ICON = 10;  // an icon, or to another place

constexpr u32 START_MENU_ICON_NO_TIP = 0x800000;
constexpr u32 START_MENU_ICON_MOVABLE = 0x1000000;  // the pointer shows that it can be taken

struct StartMenuIconRemoved {};  // told, as the next and HoverChanged, besides what a button tells
struct StartMenuIconMoved {
    Coord2f point;  // of its lower left corner, on the screen
};
void StartMenuIconProc(const FrameMsg & msg);  // createParam: a StartMenuItem *

void StartMenuIconSetOpen(FrameId icon, bool isOpen);  // its window is
// The caller closes it.
HGrModel StartMenuIconGetModel(FrameId icon, const Coord2f & size, const Coord2f & offset);
