#include "qv/ui/game/view/gmview.h"
#include "qv/state/gameevents.h"

void GmViewProc(const FrameMsg & msg) {
    // Who left the world is also told that it is gone: the root goes on with what rested meanwhile.
    if (msg.id == FrameMsgDestroy::ID) FrameBroadcast(LeaveAsked{false, false});
    FrameCallBaseProc(msg);
}

void GmContextCreate() {}
void GmContextDestroy() {}
void GmContextReset() {}
