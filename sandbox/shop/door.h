// door.h - the way into the shop. The client has its window, but no screen that opens it.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/store/store.h"

inline FrameId
ShopFindPregame(FrameId below = FRAME_ROOT) {  // the scene that holds the select screen, or none
    for (FrameId child = FrameGetRelative(below, FRAME_FIRST); child;
         child = FrameGetRelative(below, FRAME_NEXT, child)) {
        if (FrameHasClass(child, UiPregameProc)) return child;
        if (const FrameId found = ShopFindPregame(child)) return found;
    }
    return FRAME_NONE;
}

inline void ShopOpen(const StoreRequest & request) {
    if (const FrameId door = ShopFindPregame()) FrameNotify(door, request);
}
