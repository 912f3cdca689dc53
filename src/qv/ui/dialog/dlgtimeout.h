// dlgtimeout.h - a question that is answered with "No" after some seconds, for instance whether a new display mode
// works.
#pragma once
#include "engine/controls/view/dlgmsg.h"

// The dialog shows the remaining seconds after the question. Notifies: DlgYes, DlgNo
FrameId DlgTimeoutCreate(FrameId parent, u32 childCode, const CodedChar * question, u32 seconds);
