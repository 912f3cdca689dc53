// chatline.h - from what the player has typed to what is sent, or done at once.
#pragma once
#include "qv/comm/comm.h"
#include <string>

enum ChatTab : u32 {  // as preferences keep it
    CHAT_TAB_ALL,
    CHAT_TAB_ALLIANCE,
    CHAT_TAB_GUILD,
    CHAT_TAB_TEAM,
    CHAT_TAB_TRADE,
    CHAT_TAB_WHISPER,
    CHAT_TABS,
};
struct ChatTabInfo {
    ChatChannel channel;
    char16_t sign;  // begins a line of the channel
    u32 key;        // with Shift, selects it, unless it writes another one's sign
    u32 color;
};
const ChatTabInfo & ChatTabGetInfo(ChatTab tab);
ChatTab ChatTabOfSign(char16_t sign);  // CHAT_TABS: it is none

constexpr u32 CHAT_TYPED_CHARS = 120;

// What goes to the server: the tab alone says to whom, but '/' begins a command on each. Empty: there is nothing to say.
std::u16string ChatBuildLine(ChatTab tab, const char16_t * name, const char16_t * text);

// "/help" and the like, which the client does itself. False: it is for the server.
bool ChatRunCommand(ChatTab tab, const char16_t * name, const char16_t * text);
