// gmchat.h - the chat window, as others use it: what was said, and the line in which the player writes.
//
// It is closed, open, or open until the line is sent; which one it was stays over travels.
#pragma once
#include "engine/frame/frame.h"
#include "qv/comm/comm.h"

void GmChatProc(const FrameMsg & msg);  // no createParam
bool GmChatIsClosed(FrameId chat);
void GmChatClose(FrameId chat);
void GmChatOpen(FrameId chat);
void GmChatOpenForOneLine(FrameId chat);                  // until a line is sent
void GmChatFocus(FrameId chat);                           // the player writes now
void GmChatWhisper(FrameId chat, const char16_t * name);  // null: to nobody yet

// While the player holds the key for it, a click calls the target to his team. Never for observers.
bool GmChatIsCallKeyDown();
bool GmChatIsCallClick(const FrameMouse & press);  // likewise; once for a double click, which is two presses

u32 GmChatGetChannelColor(ChatChannel channel);  // ARGB
u32 GmChatGetChannelNameColor(ChatChannel channel);
