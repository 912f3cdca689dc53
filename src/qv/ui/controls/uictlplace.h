// uictlplace.h - the handle for moving and resizing a game window.
//
// While the player customises the window layout, a handle covers each window. The player drags it, resizes it by its
// grips, or moves it pixel by pixel with the arrow keys. A double click restores the initial placement. Each change
// is saved immediately in the window's preference.
#pragma once
#include "engine/frame/frame.h"
#include "qv/pref/prlist.h"

struct UiPlacementParam {  // createParam
    u32 window;            // the window's child code; the handle is its sibling
    PrefWindow pref;       // stores the window's placement
};
void UiCtlPlaceProc(const FrameMsg & msg);

// Style of a window that keeps its distance from an edge of the screen, never from the centre.
constexpr u32 UI_PLACEMENT_NEVER_CENTRED = 0x800;

struct UiPlacementEnd {};        // broadcast: destroys all handles
struct UiPlacementShowHandles {  // broadcast
    bool isShown;
};
