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
        // channel, prefix, key, color
        {CHAT_ALL, u'!', '1', 0xFFFFFFFF},   {CHAT_ALLIANCE, u'%', '5', 0xFFFFC060},
        {CHAT_GUILD, u'@', '2', 0xFF00FF60}, {CHAT_TEAM, u'#', '3', 0xFF80C0FF},
        {CHAT_TRADE, u'$', '4', 0xFFFFC0C4}, {CHAT_WHISPER, u'"', KEY_QUOTE, 0xFFE0E0E0},
    };
    return TABS[VERIFY(tab < CHAT_TABS) ? tab : CHAT_TAB_ALL];
}

ChatTab ChatTabFromPrefix(char16_t prefix) {
    for (u32 tab = 0; tab < CHAT_TABS; ++tab)
        if (ChatTabGetInfo(static_cast<ChatTab>(tab)).prefix == prefix) return static_cast<ChatTab>(tab);
    return CHAT_TAB_NONE;
}

static bool IsSpace(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

static const char16_t * SkipSpaces(const char16_t * text) {
    while (IsSpace(*text)) ++text;
    return text;
}

bool ChatHasPrefix(const char16_t * text) {
    return text[0] == '/' || ChatTabFromPrefix(text[0]) != CHAT_TAB_NONE;
}

std::u16string ChatBuildLine(ChatTab tab, const char16_t * name, const char16_t * text) {
    std::u16string line;
    if (ChatHasPrefix(text)) {
        line = *text++;
    } else {
        line = ChatTabGetInfo(tab).prefix;
        if (tab == CHAT_TAB_WHISPER) line.append(name) += u',';
    }
    text = SkipSpaces(text);
    return *text ? line + text : std::u16string();
}

// --- commands

namespace {

struct CommandArgs {
    ChatTab tab;
    const char16_t * name;  // recipient of the whisper tab
    const char16_t * text;  // text after the command
};
struct Command {
    const char16_t * name;
    bool (*run)(const CommandArgs & args);
    bool isForGameMasters = false;
};

}  // namespace

static bool ShowWiki(const CommandArgs & args) {
    if (!*args.text) return UiOpenUrlId(URL_ID_WIKI_SEARCH), true;
    char url[UrlSearchChars(CHAT_EDIT_CHARS)];
    UrlSearch(args.text, ArrayLength(url), url);
    UiOpenUrl(url);
    return true;
}
static bool OpenKickVoteDialog(const CommandArgs & args) {
    if (args.tab != CHAT_TAB_WHISPER || *args.text || !*args.name) return false;
    FrameBroadcast(VoteOpened{.canReportLeech = false, .player = args.name});
    return true;
}
static bool OpenHelp(const CommandArgs &) { return FrameBroadcast(HelpOpen{}), true; }
static bool DumpLog(const CommandArgs &) { return ChatLogDump(), true; }
static bool ExamineSelected(const CommandArgs & args) {
    if (*args.text || !AvSelectGetManualTarget()) return false;
    FrameBroadcast(ExamineTarget{});
    return true;
}
static bool ToggleExamine(const CommandArgs &) { return FrameBroadcast(ExamineToggle{}), true; }

bool ChatRunCommand(ChatTab tab, const char16_t * name, const char16_t * text) {
    static constexpr Command COMMANDS[] = {
        // name, function, is for game masters
        {u".chatDump", DumpLog, true},
        {u".examine", ExamineSelected, true},
        {u".toggleexamine", ToggleExamine, true},
        {u"wiki", ShowWiki},
        {u"report", OpenKickVoteDialog},
        {u"help", OpenHelp},
        {u"도움", OpenHelp},
        {u"도움줘", OpenHelp},
        {u"aide", OpenHelp},
        {u"hilfe", OpenHelp},
        {u"aiuto", OpenHelp},
        {u"ayuda", OpenHelp},
        {u"幫助", OpenHelp},
        {u"帮助", OpenHelp},
        {u"ヘルプ", OpenHelp},
        {u"pomoc", OpenHelp},
    };
    if (text[0] != '/') return false;
    const char16_t * wordEnd = text + 1;
    while (*wordEnd && !IsSpace(*wordEnd)) ++wordEnd;
    const std::u16string commandName(text + 1, wordEnd);
    for (const Command & command : COMMANDS)
        if (!StrCmpI(command.name, commandName.c_str()) &&
            (!command.isForGameMasters || MissionCliIsGameMaster()))
            return command.run({tab, name, SkipSpaces(wordEnd)});
    return false;
}
