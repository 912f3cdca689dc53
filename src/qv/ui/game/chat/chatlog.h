// chatlog.h - what was said, in the chat window: the last 512 lines, each in its channel's colours.
//
// Closed, it lies over the world without a ground: a line comes, stays for a while and fades away, and only names take the
// mouse. Open, all lines are there, and scroll.
#pragma once
#include "engine/frame/frame.h"

struct ChatSenderClicked {
    const char16_t * name;
};
void GmChatLogProc(const FrameMsg & msg);  // no createParam
void ChatLogSetOpen(FrameId log, bool isOpen);
