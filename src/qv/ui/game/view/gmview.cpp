#include "qv/ui/game/view/gmview.h"
#include "qv/state/gameevents.h"
#include "qv/ui/uiroot.h"

void GmViewProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: FrameSubscribe<FrameMsgTick>(msg.frame); return;
    case FrameMsgTick::ID: return UiRootUpdate(msg.Data<FrameMsgTick>().rawSeconds);
    case FrameMsgDestroy::ID:
        FrameBroadcast(LeaveAsked{false, false});
        return;  // from now on the root does it
    }
    FrameCallBaseProc(msg);
}
