// vnremoval.h - asks for confirmation before an item that is for sale on the market is used, which cancels the sale.
//
//     const VnMarketRemoval removal = {.item = item, .reason = VN_REMOVAL_SOLD};
//     FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_ASKS, VnRemovalProc, &removal);
//     HandleChild<DlgYes>(CHILD_ASKS, &CWindow::OnRemoval);
//
// Both buttons destroy the dialog. It is not in use, because there is no market yet.
#pragma once
#include "engine/controls/view/dlgmsg.h"

enum VnRemovalReason : u32 {
    VN_REMOVAL_USED = 0,
    VN_REMOVAL_CHANGED = 2,
    VN_REMOVAL_DROPPED,
    VN_REMOVAL_TRADED,
    VN_REMOVAL_SOLD,
    VN_REMOVAL_MOVED,
    VN_REMOVAL_REASONS = 10,
};
struct VnMarketRemoval {  // createParam
    u32 item;
    u32 shownItem = 0;  // named in the text; 0: `item`
    VnRemovalReason reason = VN_REMOVAL_USED;
};
// Notifies with DlgYes or DlgNo. A request to close only sends DlgNo: the parent must destroy the dialog.
void VnRemovalProc(const FrameMsg & msg);

u32 VnRemovalGetItem(FrameId dialog);

struct VnRemovalContext {  // stored for the owner of the dialog
    u32 agent = 0;
    u32 bag = 0;
    u32 slot = 0;
};
void VnRemovalSetContext(FrameId dialog, const VnRemovalContext & context);
VnRemovalContext VnRemovalGetContext(FrameId dialog);
