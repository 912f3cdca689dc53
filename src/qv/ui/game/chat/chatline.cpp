#include "qv/ui/game/chat/chatline.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclidialog.h"
#include "qv/chat/chat.h"
#include "qv/mission/mscli.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include <string_view>

constexpr u32 KEY_QUOTE = 3;

const ChatTabInfo & ChatTabGetInfo(ChatTab tab) {
    static constexpr ChatTabInfo TABS[CHAT_TABS] = {
        {CHAT_ALL, u'!', '1', 0xFFFFFFFF},   {CHAT_ALLIANCE, u'%', '5', 0xFFFFC060},
        {CHAT_GUILD, u'@', '2', 0xFF00FF60}, {CHAT_TEAM, u'#', '3', 0xFF80C0FF},
        {CHAT_TRADE, u'$', '4', 0xFFFFC0C4}, {CHAT_WHISPER, u'"', KEY_QUOTE, 0xFFE0E0E0},
    };
    return TABS[VERIFY(tab < CHAT_TABS) ? tab : CHAT_TAB_ALL];
}

ChatTab ChatTabOfSign(char16_t sign) {
    for (u32 tab = 0; tab < CHAT_TABS; ++tab)
        if (ChatTabGetInfo(static_cast<ChatTab>(tab)).sign == sign) return static_cast<ChatTab>(tab);
    return CHAT_TABS;
}

static bool IsBlank(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

static const char16_t * SkipBlanks(const char16_t * text) {
    while (IsBlank(*text)) ++text;
    return text;
}

std::u16string ChatBuildLine(ChatTab tab, const char16_t * name, const char16_t * text) {
    std::u16string line;
    if (text[0] == '/') {
        line = *text++;
    } else {
        line = ChatTabGetInfo(tab).sign;
        if (tab == CHAT_TAB_WHISPER) line.append(name) += u',';
    }
    text = SkipBlanks(text);
    return *text ? line + text : std::u16string();
}

// --- Commands ---------------------------------------------------------------------------------------

namespace {

struct Words {
    ChatTab tab;
    const char16_t * name;  // of whom is whispered with
    const char16_t * rest;  // behind the command
};
struct Command {
    const char16_t * word;
    bool (*run)(const Words & words);
    bool isForMasters = false;
};

}  // namespace

static bool ShowWiki(const Words & words) {
    if (!*words.rest) return UiOpenUrlId(URL_ID_WIKI_SEARCH), true;
    char url[UrlSearchChars(CHAT_EDIT_CHARS)];
    UrlSearch(words.rest, ArrayLength(url), url);
    UiOpenUrl(url);
    return true;
}
static bool Report(const Words & words) {
    if (words.tab != CHAT_TAB_WHISPER || *words.rest || !*words.name) return false;
    FrameBroadcast(VoteOpened{false, words.name});
    return true;
}
static bool Help(const Words &) { return FrameBroadcast(HelpOpen{}), true; }
static bool Dump(const Words &) { return ChatLogDump(), true; }
static bool Examine(const Words & words) {
    if (*words.rest || !AvSelectGetManualTarget()) return false;
    FrameBroadcast(ExamineTarget{});
    return true;
}
static bool ToggleExamine(const Words &) { return FrameBroadcast(ExamineToggle{}), true; }

bool ChatRunCommand(ChatTab tab, const char16_t * name, const char16_t * text) {
    static constexpr Command COMMANDS[] = {
        {u".chatDump", Dump, true},
        {u".examine", Examine, true},
        {u".toggleexamine", ToggleExamine, true},
        {u"wiki", ShowWiki},
        {u"report", Report},
        {u"help", Help},
        {u"도움", Help},
        {u"도움줘", Help},
        {u"aide", Help},
        {u"hilfe", Help},
        {u"aiuto", Help},
        {u"ayuda", Help},
        {u"幫助", Help},
        {u"帮助", Help},
        {u"ヘルプ", Help},
        {u"pomoc", Help},
    };
    if (text[0] != '/') return false;
    const char16_t * end = text + 1;
    while (*end && !IsBlank(*end)) ++end;
    const std::u16string word(text + 1, end);
    for (const Command & command : COMMANDS)
        if (!StrCmpI(command.word, word.c_str()) && (!command.isForMasters || MissionCliIsGameMaster()))
            return command.run({tab, name, SkipBlanks(end)});
    return false;
}
