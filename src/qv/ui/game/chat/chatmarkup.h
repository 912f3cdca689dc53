// chatmarkup.h - what players wrote, made ready to be shown: no unwanted words, nothing that acts as markup, and templates
// of skills and equipment that can be clicked.
//
// In a decoded line of chat everything behind the first "<quote>" is what somebody wrote. Within it "[name;code]" is a
// template.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/comm/comm.h"
#include <string>
#include <string_view>
#include <vector>

struct ChatTemplate {
    u32 link;  // in the line's markup; 1 is the sender
    TemplateType type;
    std::u16string code, name;
};

struct ChatMarkup {
    ChatChannel channel = CHAT_ALL;
    u32 censorLevel = 0;                     // PrefGetChatFilter
    const std::u16string * kinds = nullptr;  // the words before each type of template; empty: not there yet
    std::vector<ChatTemplate> * templates = nullptr;  // those of the line
};
std::u16string ChatMarkUpLine(std::u16string_view line, const ChatMarkup & markup);

// The same words as plain text, for a bubble. isShort: long ones are cut.
std::u16string ChatGetBubbleText(std::u16string_view said, u32 censorLevel, bool isShort);
