#include "qv/chat/chat.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "qv/char/chcli.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/pref/prconst.h"
#include "qv/state/msg/comm.h"
#include "qv/state/topic.h"
#include <deque>
#include <set>
#include <string>

const TopicMessages CHAT_MESSAGES = {};

// --- formatting ---

constexpr TextId TEXT_LINE{1643};           // %str1%: sender, %str2%: text
constexpr TextId TEXT_LINE_OBSERVED{1644};  // a team's message, as seen by an observer
constexpr TextId TEXT_LINE_ALLIES{36304};
constexpr TextId TEXT_LINE_WHISPERED{1645};
constexpr TextId TEXT_NAME_AND_SUFFIX{2067};

const CodedChar * ChatFormatLine(const ChatAgentLine & line) {
    return TextEncode(TEXT_LINE, {{TEXT_CODED1, line.sender}, {TEXT_CODED2, line.text}});
}

const CodedChar * ChatFormatLine(const ChatNamedLine & line) {
    const CodedChar * sender =
        line.suffix && line.suffix[0]
            ? TextEncode(TEXT_NAME_AND_SUFFIX, {{TEXT_STR1, line.name}, {TEXT_STR2, line.suffix}})
            : TextEncode(TEXT_PLAIN, {{TEXT_STR1, line.name}});
    return TextEncode(line.channel == CHAT_WHISPER ? TEXT_LINE_WHISPERED : TEXT_LINE,
                      {{TEXT_CODED1, sender}, {TEXT_STR2, line.text}});
}

const CodedChar * ChatFormatLine(const ChatPlayerLine & line) {
    const TextId id = line.channel == CHAT_TEAM && MissionCliIsObserver() ? TEXT_LINE_OBSERVED
                      : line.channel == CHAT_ALLIES                       ? TEXT_LINE_ALLIES
                                                                          : TEXT_LINE;
    const char16_t * name = CharCliPlayerGetName(line.player);
    return TextEncode(id, {{TEXT_STR1, name ? name : u""}, {TEXT_STR2, line.text}});
}

void ChatCopyWithoutSuffix(char16_t * dest, const char16_t * name, u32 chars) {
    StrCopy(dest, name, chars);
    char16_t * end = dest;
    while (*end && *end != '[' && *end != '(') ++end;
    while (end != dest && end[-1] == ' ') --end;
    if (chars) *end = 0;
}

// --- the log ---

struct NameLess {
    bool operator()(const std::u16string & a, const std::u16string & b) const {
        return StrCmpI(a.c_str(), b.c_str()) < 0;
    }
};

struct ChatLog {
    static constexpr Topic TOPIC = TOPIC_CHAT;
    static constexpr bool IS_PERSISTENT = true;

    struct Line {
        ChatChannel channel;
        u64 time;
        TextBuffer text;
        bool isNew = false;
    };
    struct EditState {
        std::deque<std::u16string> history;
        u32 historyIndex = 0;  // lines back from the newest; 0: none displayed
        std::u16string message, recipient, characterName;
        bool messageHadFocus = false, recipientHadFocus = false;
        std::deque<std::u16string> whisperPartners;  // the last one first
        std::set<std::u16string, NameLess> whisperedTo;
    };

    bool isOpen = false;
    bool isReady = false;
    std::deque<Line> lines;
    std::deque<Line> pendingLines;
    EditState edit;
};

static ChatLog & LogState() { return TopicState<ChatLog>(); }
static ChatLog::EditState & EditState() { return LogState().edit; }

static void AppendLimited(std::deque<ChatLog::Line> * lines, ChatLog::Line line) {
    if (lines->size() == CHAT_LOG_SIZE) lines->pop_front();
    lines->push_back(std::move(line));
}

void ChatLogOpen() {
    LogState().isOpen = true;
    LogState().pendingLines.clear();
    for (ChatLog::Line & line : LogState().lines) line.isNew = false;  // from before the character selection
    const std::u16string characterName = MissionCliGetCharacterName();
    if (std::exchange(EditState().characterName, characterName) == characterName) return;
    // Another character's unsent message and whisper partners do not apply.
    ChatEditSaveMessage(u"");
    ChatEditSaveName(u"");
    EditState().whisperPartners.clear();
}

void ChatLogClose() {
    LogState().isOpen = LogState().isReady = false;
    LogState().pendingLines.clear();
}

void ChatLogSetReady(bool isReady) {
    constexpr u64 MIN_DISPLAY_TIME = 5 * TIME_UNITS_PER_SECOND;  // long enough to have been read
    ChatLog & log = LogState();
    if (std::exchange(log.isReady, isReady) == isReady) return;
    if (!isReady) {
        const u64 now = TimeGetRealTime();
        for (ChatLog::Line & line : log.lines) line.isNew = line.time + MIN_DISPLAY_TIME > now;
        return;
    }
    for (ChatLog::Line & line : log.pendingLines) {
        line.isNew = true;
        AppendLimited(&log.lines, std::move(line));
    }
    log.pendingLines.clear();
}

void ChatLogAppend(ChatChannel channel, const CodedChar * text) {
    ChatLog & log = LogState();
    if (!log.isOpen || channel == CHAT_ERROR || !text) return;
    ChatLog::Line line = {.channel = channel, .time = TimeGetRealTime(), .text = {}};
    TextBufferSet(&line.text, text);
    AppendLimited(log.isReady ? &log.lines : &log.pendingLines, std::move(line));
}

void ChatLogClearAll() {
    LogState().lines.clear();
    LogState().pendingLines.clear();
    EditState() = {};  // the unsent message, sent lines and whisper partners
}

bool ChatLogGetNext(u32 * cursor, ChatLogLine * line) {
    const ChatLog & log = LogState();
    if (*cursor >= log.lines.size()) return false;
    const ChatLog::Line & stored = log.lines[(*cursor)++];
    *line = {stored.channel, stored.time, stored.text.Data(), stored.isNew};
    return true;
}

PrefFlag ChatLogFilterPref(ChatChannel channel) {
    switch (channel) {
    case CHAT_ALLIANCE: return PREF_FLAG_HIDE_CHAT_ALLIANCE;
    case CHAT_ALLIES:
    case CHAT_TEAM: return PREF_FLAG_HIDE_CHAT_TEAM;
    case CHAT_ALL: return PREF_FLAG_HIDE_CHAT_ALL;
    case CHAT_LOCAL: return PREF_FLAG_HIDE_CHAT_LOCAL;
    case CHAT_GUILD: return PREF_FLAG_HIDE_CHAT_GUILD;
    case CHAT_TRADE: return PREF_FLAG_HIDE_CHAT_TRADE;
    default: return PREF_FLAGS;  // none: always shown
    }
}

bool ChatLogIsFiltered(ChatChannel channel) {
    const PrefFlag pref = ChatLogFilterPref(channel);
    return pref < PREF_FLAGS && PrefGetFlag(pref);
}

// --- input history and unsent text ---

void ChatEditAddHistory(const char16_t * line) {
    constexpr u32 MAX_HISTORY_LINES = 50;
    if (!line[0]) return;
    EditState().history.emplace_front(line);
    if (EditState().history.size() > MAX_HISTORY_LINES) EditState().history.pop_back();
    EditState().historyIndex = 0;
}

const char16_t * ChatEditHistoryUp() {
    ChatLog::EditState & edit = EditState();
    return edit.historyIndex < edit.history.size() ? edit.history[edit.historyIndex++].c_str() : nullptr;
}

const char16_t * ChatEditHistoryDown() {
    ChatLog::EditState & edit = EditState();
    if (edit.historyIndex) --edit.historyIndex;
    return edit.historyIndex ? edit.history[edit.historyIndex - 1].c_str() : nullptr;
}

void ChatEditResetHistory() { EditState().historyIndex = 0; }

void ChatEditSaveMessage(const char16_t * text, bool hadFocus) {
    EditState().message = text;
    EditState().messageHadFocus = hadFocus;
}
void ChatEditSaveName(const char16_t * name, bool hadFocus) {
    EditState().recipient = name;
    EditState().recipientHadFocus = hadFocus;
}
bool ChatEditGetMessage(char16_t (&text)[CHAT_EDIT_CHARS]) {
    StrCopy(text, EditState().message.c_str(), ArrayLength(text));
    return EditState().messageHadFocus;
}
bool ChatEditGetName(char16_t (&name)[CHAT_EDIT_CHARS]) {
    StrCopy(name, EditState().recipient.c_str(), ArrayLength(name));
    return EditState().recipientHadFocus;
}

// --- whisper partners and other names ---

void ChatEditAddWhisper(const char16_t * displayedName, ChatWhisperDirection direction) {
    constexpr u32 MAX_PARTNERS = 8;
    auto & partners = EditState().whisperPartners;
    char16_t name[CHAT_NAME_CHARS];
    ChatCopyWithoutSuffix(name, displayedName, ArrayLength(name));
    if (!name[0]) return;
    if (direction == CHAT_WHISPER_SENT) EditState().whisperedTo.emplace(name);
    std::erase_if(partners, [=](const std::u16string & other) { return !StrCmpI(other.c_str(), name); });
    partners.emplace_front(name);
    if (partners.size() > MAX_PARTNERS) partners.pop_back();
}

bool ChatEditHasWhisperedTo(const char16_t * name) { return EditState().whisperedTo.contains(name); }

const char16_t * ChatEditGetLastWhisperName() {
    return EditState().whisperPartners.empty() ? nullptr : EditState().whisperPartners.front().c_str();
}

void ChatEditGetNameSet(TArray<char16_t> * names) {
    std::set<std::u16string, NameLess> sortedNames(EditState().whisperPartners.begin(),
                                                   EditState().whisperPartners.end());
    const auto addName = [&](const char16_t * name) {
        if (name && name[0] && StrCmpI(name, MissionCliGetCharacterName()) && !CommIsIgnored(name))
            sortedNames.emplace(name);
    };
    u32 cursor = 0;
    while (const FriendRecord * entry = FriendEnum(&cursor)) addName(entry->characterName);
    cursor = 0;
    while (const GuildMember * entry = GuildCliNextMember(&cursor)) addName(entry->characterName);
    for (u32 i = 0; const PartyPlayer * entry = PartyCliGetPlayer(OWN_PARTY, i); ++i)
        addName(CharCliPlayerGetCharName(entry->player));
    names->Clear();
    for (const std::u16string & name : sortedNames)
        names->AddArray(name.c_str(), static_cast<u32>(name.size()) + 1);
}
