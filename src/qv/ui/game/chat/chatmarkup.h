// chatmarkup.h - prepares text of other players for display: censors words, disables markup in it, and turns skill
// and equipment templates into links.
//
// In a decoded chat line, everything after the first "<quote>" was written by a player. In it, "[name;code]" is a
// template.
#pragma once
#include "qv/account/acctclitemplate.h"
#include "qv/comm/comm.h"
#include <string>
#include <string_view>
#include <vector>

struct ChatTemplate {
    u32 link;  // id of the link in the line's markup; 1 is the sender
    TemplateType type;
    std::u16string code, name;
};

struct ChatMarkup {
    ChatChannel channel = CHAT_ALL;
    u32 censorLevel = 0;  // PrefGetChatFilter
    // type names shown before each template; empty: not decoded yet
    const std::u16string * typeNames = nullptr;
    std::vector<ChatTemplate> * templates = nullptr;  // receives the line's templates
};
std::u16string ChatMarkUpLine(std::u16string_view line, const ChatMarkup & markup);

// Returns plain text for a speech bubble. isLengthLimited: truncates long texts.
std::u16string ChatGetBubbleText(std::u16string_view said, u32 censorLevel, bool isLengthLimited);
