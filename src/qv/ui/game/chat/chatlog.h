// chatlog.h - the log in the chat window: the last 512 lines, in the colours of their channels.
//
// While the window is closed, new lines appear over the world without a background and fade out after some seconds;
// only the names in them react to the mouse. In the open window all lines are visible and can be scrolled.
#pragma once
#include "engine/frame/frame.h"

struct ChatSenderClicked {
    const char16_t * name;
};
void GmChatLogProc(const FrameMsg & msg);  // no createParam
void ChatLogSetOpen(FrameId log, bool isOpen);
