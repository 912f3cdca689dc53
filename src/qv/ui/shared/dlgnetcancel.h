// dlgnetcancel.h - waits for a server: a message with one button, which is seen when it takes longer than three seconds.
//
//     FrameCreate(Id(), 0, CHILD_WAIT, DlgNetCancelProc);    // with the request
//
// Whoever asked the server destroys it when the answer comes, and gives up when the player does.
#pragma once
#include "engine/controls/view/dlgmsg.h"

void DlgNetCancelProc(const FrameMsg & msg);  // no createParam; tells DlgCancel when the player gives up
