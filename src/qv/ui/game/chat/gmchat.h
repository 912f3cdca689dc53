// gmchat.h - the chat window: the log, and the edit controls for the player's message.
//
// The window is closed, open, or open until a message is sent. This state is kept when the player travels.
#pragma once
#include "engine/frame/frame.h"
#include "qv/comm/comm.h"

void GmChatProc(const FrameMsg & msg);  // no createParam
bool GmChatIsClosed(FrameId chat);
void GmChatClose(FrameId chat);
void GmChatOpen(FrameId chat);
void GmChatOpenForOneLine(FrameId chat);                  // closes after a message has been sent
void GmChatFocus(FrameId chat);                           // moves the keyboard focus to the message
void GmChatWhisper(FrameId chat, const char16_t * name);  // null: without a recipient

// While the call key is held, clicks call a target to the team. Never for observers.
bool GmChatIsCallKeyDown();
bool GmChatIsCallClick(const FrameMouse & press);  // only the first press of a double click counts

u32 GmChatGetChannelColor(ChatChannel channel);  // ARGB
u32 GmChatGetChannelNameColor(ChatChannel channel);
