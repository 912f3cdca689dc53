#include "qv/ui/game/chat/chatmarkup.h"
#include "net/gamelib/gmchat.h"
#include "qv/ui/game/chat/gmchat.h"

constexpr std::u16string_view QUOTE = u"<quote>", PARAGRAPH = u"<p>";
constexpr u32 LINK_FIRST = 2;

namespace {

struct Place {  // of a template: its three signs
    usize begin, middle, end;
};

}  // namespace

static bool FindTemplate(std::u16string_view said, usize from, Place * place) {
    constexpr usize NONE = std::u16string_view::npos;
    for (usize middle = from; (middle = said.find(u';', middle)) != NONE; ++middle) {
        const usize begin = said.find_last_of(u"[]", middle), end = said.find(u']', middle);
        if (end == NONE) return false;
        *place = {begin, middle, end};
        if (begin != NONE && begin >= from && said[begin] == u'[' && begin + 1 < middle && middle + 1 < end)
            return true;
    }
    return false;
}

static std::u16string WithoutParagraphs(std::u16string_view said) {
    std::u16string text(said);
    for (usize at = 0; (at = text.find(PARAGRAPH, at)) != std::u16string::npos;)
        text.erase(at, PARAGRAPH.size());
    return text;
}

static std::u16string Number(u32 number) {
    const std::string digits = std::to_string(number);
    return {digits.begin(), digits.end()};
}

static std::u16string Quoted(std::u16string_view text) {
    if (text.empty()) return {};
    return (u"<quote=" + Number(static_cast<u32>(text.size())) + u">").append(text);
}

static std::u16string LinkTag(u32 link, const std::u16string & color) {
    return u"<a=" + Number(link) + u" color=" + color + u">";
}

// Codes are read as they were written, and everything is shown as the censor leaves it: both have the same length.
std::u16string ChatMarkUpLine(std::u16string_view line, const ChatMarkup & markup) {
    markup.templates->clear();
    const usize marker = line.find(QUOTE);
    if (marker == std::u16string_view::npos) return std::u16string(line);

    const std::u16string_view written = line.substr(marker + QUOTE.size());
    const std::u16string said =
        markup.channel == CHAT_TEAM ? WithoutParagraphs(written) : std::u16string(written);
    std::u16string shown = said;
    ChatFilterApply(shown.data(), markup.censorLevel);

    std::u16string result(line.substr(0, marker));
    const auto part = [&](usize from, usize to) {
        return std::u16string_view(shown).substr(from, to - from);
    };
    const bool hasTemplates = markup.channel != CHAT_ALL && markup.channel != CHAT_TRADE;
    usize at = 0;
    for (Place place; hasTemplates && FindTemplate(said, at, &place); at = place.end + 1) {
        const std::u16string code = said.substr(place.middle + 1, place.end - place.middle - 1);
        const TemplateType type = AcctCliTemplateCodeGetType(code.c_str());
        if (type >= TEMPLATE_NONE || markup.kinds[type].empty()) break;
        const std::u16string_view name = part(place.begin + 1, place.middle);
        const u32 link = LINK_FIRST + static_cast<u32>(markup.templates->size());
        const std::u16string sign = LinkTag(link, u"@Quest");
        result += Quoted(part(at, place.begin)) + sign + u"[" + markup.kinds[type] + u"</a>" +
                  LinkTag(link, Number(GmChatGetChannelColor(markup.channel))) + Quoted(name) + u"</a>" +
                  sign + u"]</a>";
        markup.templates->push_back({link, type, code, std::u16string(name)});
    }
    return result + Quoted(part(at, shown.size()));
}

std::u16string ChatGetBubbleText(std::u16string_view said, u32 censorLevel, bool isShort) {
    constexpr usize MOST = 31, KEPT = 28;
    std::u16string text(said);
    usize at = 0;
    for (Place place; FindTemplate(text, at, &place); at = place.middle + 1)
        text.erase(place.middle, place.end - place.middle);
    text = WithoutParagraphs(text);
    ChatFilterApply(text.data(), censorLevel);
    if (!isShort || text.size() <= MOST) return text;
    const bool isPair = (text[KEPT - 1] & 0xFC00) == 0xD800;  // of a character that has two halves
    return text.substr(0, isPair ? KEPT - 1 : KEPT) + u"...";
}
