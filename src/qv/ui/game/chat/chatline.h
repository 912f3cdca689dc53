// chatline.h - converts typed text into the line that is sent to the server, or runs it as a local command.
#pragma once
#include "qv/comm/comm.h"
#include <string>

enum ChatTab : u32 {  // stored as a preference
    CHAT_TAB_ALL,
    CHAT_TAB_ALLIANCE,
    CHAT_TAB_GUILD,
    CHAT_TAB_TEAM,
    CHAT_TAB_TRADE,
    CHAT_TAB_WHISPER,
    CHAT_TABS,
    CHAT_TAB_NONE = CHAT_TABS,
};
struct ChatTabInfo {
    ChatChannel channel;
    char16_t prefix;  // starts a line for this channel
    u32 key;          // Shift and this key select the tab, unless the key types another tab's prefix
    u32 color;
};
const ChatTabInfo & ChatTabGetInfo(ChatTab tab);
ChatTab ChatTabFromPrefix(char16_t prefix);  // CHAT_TAB_NONE: not a prefix

constexpr u32 CHAT_TYPED_CHARS = 120;

bool ChatHasPrefix(const char16_t * text);  // true also for commands, which start with '/'

// Returns the line for the server. The tab decides on the recipients, unless the text has a prefix. Empty: nothing to
// send.
std::u16string ChatBuildLine(ChatTab tab, const char16_t * name, const char16_t * text);

// Runs a command of the client itself, such as "/help". False: the line is for the server.
bool ChatRunCommand(ChatTab tab, const char16_t * name, const char16_t * text);
