#include "qv/ui/game/chat/chatmarkup.h"
#include "net/gamelib/gmchat.h"
#include "qv/ui/game/chat/gmchat.h"

constexpr std::u16string_view QUOTE_TAG = u"<quote>", PARAGRAPH_TAG = u"<p>";
constexpr u32 FIRST_TEMPLATE_LINK = 2;

namespace {

struct TemplateRange {  // positions of the template's delimiters: '[', ';' and ']'
    usize start, separator, end;
};

}  // namespace

static bool FindTemplate(std::u16string_view text, usize searchStart, TemplateRange * range) {
    constexpr usize NOT_FOUND = std::u16string_view::npos;
    // A template is "[name;code]".
    for (usize separator = searchStart; (separator = text.find(u';', separator)) != NOT_FOUND; ++separator) {
        const usize start = text.find_last_of(u"[]", separator), end = text.find(u']', separator);
        if (end == NOT_FOUND) return false;
        *range = {start, separator, end};
        if (start != NOT_FOUND && start >= searchStart && text[start] == u'[' && start + 1 < separator &&
            separator + 1 < end)
            return true;
    }
    return false;
}

static std::u16string RemoveParagraphTags(std::u16string_view text) {
    std::u16string result(text);
    for (usize position = 0; (position = result.find(PARAGRAPH_TAG, position)) != std::u16string::npos;)
        result.erase(position, PARAGRAPH_TAG.size());
    return result;
}

static std::u16string FormatNumber(u32 number) {
    const std::string digits = std::to_string(number);
    return {digits.begin(), digits.end()};
}

static std::u16string QuoteText(std::u16string_view text) {
    if (text.empty()) return {};
    return (u"<quote=" + FormatNumber(static_cast<u32>(text.size())) + u">").append(text);
}

static std::u16string FormatLinkTag(u32 link, const std::u16string & color) {
    return u"<a=" + FormatNumber(link) + u" color=" + color + u">";
}

// Codes are read from the uncensored text, and names are taken from the censored one. Both have the same length.
std::u16string ChatMarkUpLine(std::u16string_view line, const ChatMarkup & markup) {
    markup.templates->clear();
    const usize quotePosition = line.find(QUOTE_TAG);
    if (quotePosition == std::u16string_view::npos) return std::u16string(line);

    const std::u16string_view playerText = line.substr(quotePosition + QUOTE_TAG.size());
    const std::u16string text =
        markup.channel == CHAT_TEAM ? RemoveParagraphTags(playerText) : std::u16string(playerText);
    std::u16string censoredText = text;
    ChatFilterApply(censoredText.data(), markup.censorLevel);

    std::u16string result(line.substr(0, quotePosition));
    const auto getCensoredText = [&](usize from, usize to) {
        return std::u16string_view(censoredText).substr(from, to - from);
    };
    const bool hasTemplates = markup.channel != CHAT_ALL && markup.channel != CHAT_TRADE;
    usize position = 0;
    for (TemplateRange range; hasTemplates && FindTemplate(text, position, &range);
         position = range.end + 1) {
        const std::u16string code = text.substr(range.separator + 1, range.end - range.separator - 1);
        const TemplateType type = AcctCliTemplateCodeGetType(code.c_str());
        if (type >= TEMPLATE_NONE || markup.typeNames[type].empty()) break;
        const std::u16string_view name = getCensoredText(range.start + 1, range.separator);
        const u32 link = FIRST_TEMPLATE_LINK + static_cast<u32>(markup.templates->size());
        const std::u16string bracketTag = FormatLinkTag(link, u"@Quest");
        result += QuoteText(getCensoredText(position, range.start)) + bracketTag + u"[" +
                  markup.typeNames[type] + u"</a>" +
                  FormatLinkTag(link, FormatNumber(GmChatGetChannelColor(markup.channel))) + QuoteText(name) +
                  u"</a>" + bracketTag + u"]</a>";
        markup.templates->push_back({link, type, code, std::u16string(name)});
    }
    return result + QuoteText(getCensoredText(position, censoredText.size()));
}

std::u16string ChatGetBubbleText(std::u16string_view text, u32 censorLevel, bool isLengthLimited) {
    constexpr usize MAX_CHARS = 31, TRUNCATED_CHARS = 28;
    constexpr char16_t SURROGATE_MASK = 0xFC00, HIGH_SURROGATE = 0xD800;
    std::u16string result(text);
    usize position = 0;
    // "[name;code]" becomes "[name]".
    for (TemplateRange range; FindTemplate(result, position, &range); position = range.separator + 1)
        result.erase(range.separator, range.end - range.separator);
    result = RemoveParagraphTags(result);
    ChatFilterApply(result.data(), censorLevel);
    if (!isLengthLimited || result.size() <= MAX_CHARS) return result;
    // a surrogate pair must not be split
    const bool splitsPair = (result[TRUNCATED_CHARS - 1] & SURROGATE_MASK) == HIGH_SURROGATE;
    return result.substr(0, splitsPair ? TRUNCATED_CHARS - 1 : TRUNCATED_CHARS) + u"...";
}
