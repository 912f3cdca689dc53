// uictlplace.h - the handle by which a player moves a game window to where he wants it.
//
// While he arranges his screen, a handle lies over each window: he drags it, sizes it by its grips, nudges it by the
// arrow keys. A double click takes back what he did. Every change is kept in the window's preference at once.
#pragma once
#include "engine/frame/frame.h"
#include "qv/pref/prlist.h"

struct UiPlacementParam {  // to create one with
    u32 window;            // the window's code; the handle is its sibling
    PrefWindow pref;       // which keeps its place
};
void UiCtlPlaceProc(const FrameMsg & msg);

// Of a window: it keeps its distance from an edge of the screen, never from the middle.
constexpr u32 UI_PLACEMENT_NEVER_CENTRED = 0x800;

struct UiPlacementEnd {};        // broadcast: all handles go
struct UiPlacementShowHandles {  // broadcast
    bool isShown;
};
