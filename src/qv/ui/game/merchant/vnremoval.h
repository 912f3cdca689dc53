// vnremoval.h - asks whether a thing that is offered on the market may be used for something else: the offer ends then.
//
//     const VnRemoval removal = {.item = item, .reason = VN_REMOVAL_SOLD};
//     FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_ASKS, VnRemovalProc, &removal);
//     HandleChild<DlgYes>(CHILD_ASKS, &CWindow::OnRemoval);
//
// After either button it is gone. No window opens it: there is no market to offer things on.
#pragma once
#include "engine/controls/view/dlgmsg.h"

enum VnRemovalReason : u32 {
    VN_REMOVAL_USED = 0,
    VN_REMOVAL_CHANGED = 2,
    VN_REMOVAL_DROPPED,
    VN_REMOVAL_TRADED,
    VN_REMOVAL_SOLD,
    VN_REMOVAL_MOVED,  // as the rest
    VN_REMOVAL_REASONS = 10,
};
struct VnRemoval {  // createParam
    u32 item;
    u32 shownItem = 0;  // that it speaks of; 0: the same
    VnRemovalReason reason = VN_REMOVAL_USED;
};
// Tells DlgYes or DlgNo; the latter also when it is asked to close: it stays.
void VnRemovalProc(const FrameMsg & msg);

u32 VnRemovalGetItem(FrameId box);

struct VnRemovalContext {  // what whoever opens it wants to know then
    u32 agent = 0;
    u32 bag = 0;
    u32 slot = 0;
};
void VnRemovalSetContext(FrameId box, const VnRemovalContext & context);
VnRemovalContext VnRemovalGetContext(FrameId box);
