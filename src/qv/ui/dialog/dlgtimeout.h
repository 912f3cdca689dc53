// dlgtimeout.h - a question that answers itself with no after some seconds: can the player still see anything?
#pragma once
#include "engine/controls/view/dlgmsg.h"

// text: %str1% is the question, %num1% the seconds that are left. Notifies as a message box with YES and NO does.
FrameId DlgTimeoutCreate(FrameId parent, u32 childCode, const CodedChar * question, u32 seconds);
