// storeentrance.h - opens the store. The client has the store's windows, but no screen that opens them.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/store/store.h"

// Returns the frame of the character selection scene, or none.
inline FrameId FindCharSelectFrame(FrameId parent = FRAME_ROOT) {
    for (FrameId child = FrameGetRelative(parent, FRAME_FIRST); child;
         child = FrameGetRelative(parent, FRAME_NEXT, child)) {
        if (FrameHasClass(child, UiPregameProc)) return child;
        if (const FrameId found = FindCharSelectFrame(child)) return found;
    }
    return FRAME_NONE;
}

inline void OpenStore(const StoreRequest & request) {
    if (const FrameId charSelect = FindCharSelectFrame()) FrameNotify(charSelect, request);
}
