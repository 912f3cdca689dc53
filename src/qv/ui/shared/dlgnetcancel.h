// dlgnetcancel.h - the network wait dialog: a message with a button to cancel. It stays hidden for the first 3
// seconds.
//
//     FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_WAIT, DlgNetCancelProc);  // when the request is sent
//
// Its parent destroys it when the server answers, and cancels the request on DlgCancel.
#pragma once
#include "engine/controls/view/dlgmsg.h"

void DlgNetCancelProc(const FrameMsg & msg);  // no createParam. Notifies: DlgCancel
