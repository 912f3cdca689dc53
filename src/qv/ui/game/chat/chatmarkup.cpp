#include "qv/ui/game/chat/chatmarkup.h"
#include "net/gamelib/gmchat.h"
#include "qv/ui/game/chat/gmchat.h"

constexpr std::u16string_view QUOTE = u"<quote>", PARAGRAPH = u"<p>";
constexpr u32 FIRST_TEMPLATE_LINK = 2;

namespace {

struct TemplateRange {  // positions of the template's delimiters: '[', ';' and ']'
    usize start, separator, end;
};

}  // namespace

static bool FindTemplate(std::u16string_view text, usize from, TemplateRange * range) {
    constexpr usize NONE = std::u16string_view::npos;
    for (usize separator = from; (separator = text.find(u';', separator)) != NONE; ++separator) {
        const usize start = text.find_last_of(u"[]", separator), end = text.find(u']', separator);
        if (end == NONE) return false;
        *range = {start, separator, end};
        if (start != NONE && start >= from && text[start] == u'[' && start + 1 < separator &&
            separator + 1 < end)
            return true;
    }
    return false;
}

static std::u16string RemoveParagraphs(std::u16string_view text) {
    std::u16string result(text);
    for (usize position = 0; (position = result.find(PARAGRAPH, position)) != std::u16string::npos;)
        result.erase(position, PARAGRAPH.size());
    return result;
}

static std::u16string ToText(u32 number) {
    const std::string digits = std::to_string(number);
    return {digits.begin(), digits.end()};
}

static std::u16string QuoteText(std::u16string_view text) {
    if (text.empty()) return {};
    return (u"<quote=" + ToText(static_cast<u32>(text.size())) + u">").append(text);
}

static std::u16string FormatLinkTag(u32 link, const std::u16string & color) {
    return u"<a=" + ToText(link) + u" color=" + color + u">";
}

// Codes are read from the uncensored text, and names are taken from the censored one. Both have the same length.
std::u16string ChatMarkUpLine(std::u16string_view line, const ChatMarkup & markup) {
    markup.templates->clear();
    const usize marker = line.find(QUOTE);
    if (marker == std::u16string_view::npos) return std::u16string(line);

    const std::u16string_view written = line.substr(marker + QUOTE.size());
    const std::u16string text =
        markup.channel == CHAT_TEAM ? RemoveParagraphs(written) : std::u16string(written);
    std::u16string censored = text;
    ChatFilterApply(censored.data(), markup.censorLevel);

    std::u16string result(line.substr(0, marker));
    const auto getCensored = [&](usize from, usize to) {
        return std::u16string_view(censored).substr(from, to - from);
    };
    const bool hasTemplates = markup.channel != CHAT_ALL && markup.channel != CHAT_TRADE;
    usize position = 0;
    for (TemplateRange range; hasTemplates && FindTemplate(text, position, &range);
         position = range.end + 1) {
        const std::u16string code = text.substr(range.separator + 1, range.end - range.separator - 1);
        const TemplateType type = AcctCliTemplateCodeGetType(code.c_str());
        if (type >= TEMPLATE_NONE || markup.typeNames[type].empty()) break;
        const std::u16string_view name = getCensored(range.start + 1, range.separator);
        const u32 link = FIRST_TEMPLATE_LINK + static_cast<u32>(markup.templates->size());
        const std::u16string bracketTag = FormatLinkTag(link, u"@Quest");
        result += QuoteText(getCensored(position, range.start)) + bracketTag + u"[" + markup.typeNames[type] +
                  u"</a>" + FormatLinkTag(link, ToText(GmChatGetChannelColor(markup.channel))) +
                  QuoteText(name) + u"</a>" + bracketTag + u"]</a>";
        markup.templates->push_back({link, type, code, std::u16string(name)});
    }
    return result + QuoteText(getCensored(position, censored.size()));
}

std::u16string ChatGetBubbleText(std::u16string_view text, u32 censorLevel, bool isShort) {
    constexpr usize MAX_CHARS = 31, TRUNCATED_CHARS = 28;
    std::u16string result(text);
    usize position = 0;
    for (TemplateRange range; FindTemplate(result, position, &range); position = range.separator + 1)
        result.erase(range.separator, range.end - range.separator);
    result = RemoveParagraphs(result);
    ChatFilterApply(result.data(), censorLevel);
    if (!isShort || result.size() <= MAX_CHARS) return result;
    // a surrogate pair must not be split
    const bool splitsPair = (result[TRUNCATED_CHARS - 1] & 0xFC00) == 0xD800;
    return result.substr(0, splitsPair ? TRUNCATED_CHARS - 1 : TRUNCATED_CHARS) + u"...";
}
