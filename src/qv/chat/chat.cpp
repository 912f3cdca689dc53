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

const CodedChar * ChatGetLine(const ChatAgentLine & line) {
    return TextEncode(TEXT_LINE, {{TEXT_CODED1, line.sender}, {TEXT_CODED2, line.text}});
}

const CodedChar * ChatGetLine(const ChatNamedLine & line) {
    const CodedChar * sender =
        line.suffix && line.suffix[0]
            ? TextEncode(TEXT_NAME_AND_SUFFIX, {{TEXT_STR1, line.name}, {TEXT_STR2, line.suffix}})
            : TextEncode(TEXT_PLAIN, {{TEXT_STR1, line.name}});
    return TextEncode(line.channel == CHAT_WHISPER ? TEXT_LINE_WHISPERED : TEXT_LINE,
                      {{TEXT_CODED1, sender}, {TEXT_STR2, line.text}});
}

const CodedChar * ChatGetLine(const ChatPlayerLine & line) {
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
    struct Edit {
        std::deque<std::u16string> history;
        u32 historyIndex = 0;  // lines back from the newest; 0: none displayed
        std::u16string message, recipient, writer;
        bool messageHadFocus = false, recipientHadFocus = false;
        std::deque<std::u16string> whispers;  // the last one first
        std::set<std::u16string, NameLess> whisperedTo;
    };

    bool isOpen = false;
    bool isReady = false;
    std::deque<Line> lines;
    std::deque<Line> heldBack;
    Edit edit;
};

static ChatLog & Log() { return TopicState<ChatLog>(); }
static ChatLog::Edit & Edit() { return Log().edit; }

static void AppendLimited(std::deque<ChatLog::Line> * lines, ChatLog::Line line) {
    if (lines->size() == CHAT_LOG_SIZE) lines->pop_front();
    lines->push_back(std::move(line));
}

void ChatLogOpen() {
    Log().isOpen = true;
    Log().heldBack.clear();
    for (ChatLog::Line & line : Log().lines) line.isNew = false;  // from before the character selection
    const std::u16string writer = MissionCliGetCharacterName();
    if (std::exchange(Edit().writer, writer) == writer) return;
    // Another character's unsent message and whisper partners do not apply.
    ChatEditSaveMessage(u"", false);
    ChatEditSaveName(u"", false);
    Edit().whispers.clear();
}

void ChatLogClose() {
    Log().isOpen = Log().isReady = false;
    Log().heldBack.clear();
}

void ChatLogSetReady(bool isReady) {
    constexpr u64 READING_TIME = 5 * TIME_UNITS_PER_SECOND;  // long enough to have been read
    ChatLog & log = Log();
    if (std::exchange(log.isReady, isReady) == isReady) return;
    if (!isReady) {
        const u64 now = TimeGetRealTime();
        for (ChatLog::Line & line : log.lines) line.isNew = line.time + READING_TIME > now;
        return;
    }
    for (ChatLog::Line & line : log.heldBack) {
        line.isNew = true;
        AppendLimited(&log.lines, std::move(line));
    }
    log.heldBack.clear();
}

void ChatLogAppend(ChatChannel channel, const CodedChar * text) {
    ChatLog & log = Log();
    if (!log.isOpen || channel == CHAT_ERROR || !text) return;
    ChatLog::Line line = {channel, TimeGetRealTime(), {}};
    TextBufferSet(&line.text, text);
    AppendLimited(log.isReady ? &log.lines : &log.heldBack, std::move(line));
}

void ChatLogClearAll() {
    Log().lines.clear();
    Log().heldBack.clear();
    Edit() = {};
}

bool ChatLogGetNext(u32 * cursor, ChatLogLine * line) {
    const ChatLog & log = Log();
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
    default: return PREF_FLAGS;
    }
}

bool ChatLogIsFiltered(ChatChannel channel) {
    const PrefFlag pref = ChatLogFilterPref(channel);
    return pref < PREF_FLAGS && PrefGetFlag(pref);
}

// --- input history and unsent text ---

void ChatEditAddHistory(const char16_t * line) {
    constexpr u32 HISTORY = 50;
    if (!line[0]) return;
    Edit().history.emplace_front(line);
    if (Edit().history.size() > HISTORY) Edit().history.pop_back();
    Edit().historyIndex = 0;
}

const char16_t * ChatEditHistoryUp() {
    ChatLog::Edit & edit = Edit();
    return edit.historyIndex < edit.history.size() ? edit.history[edit.historyIndex++].c_str() : nullptr;
}

const char16_t * ChatEditHistoryDown() {
    ChatLog::Edit & edit = Edit();
    if (edit.historyIndex) --edit.historyIndex;
    return edit.historyIndex ? edit.history[edit.historyIndex - 1].c_str() : nullptr;
}

void ChatEditResetHistory() { Edit().historyIndex = 0; }

void ChatEditSaveMessage(const char16_t * text, bool hadFocus) {
    Edit().message = text;
    Edit().messageHadFocus = hadFocus;
}
void ChatEditSaveName(const char16_t * name, bool hadFocus) {
    Edit().recipient = name;
    Edit().recipientHadFocus = hadFocus;
}
bool ChatEditGetMessage(char16_t (&text)[CHAT_EDIT_CHARS]) {
    StrCopy(text, Edit().message.c_str(), ArrayLength(text));
    return Edit().messageHadFocus;
}
bool ChatEditGetName(char16_t (&name)[CHAT_EDIT_CHARS]) {
    StrCopy(name, Edit().recipient.c_str(), ArrayLength(name));
    return Edit().recipientHadFocus;
}

// --- whisper partners and other names ---

void ChatEditAddWhisper(const char16_t * displayedName, bool isSentByPlayer) {
    constexpr u32 WHISPERS = 8;
    auto & names = Edit().whispers;
    char16_t name[CHAT_NAME_CHARS];
    ChatCopyWithoutSuffix(name, displayedName, ArrayLength(name));
    if (!name[0]) return;
    if (isSentByPlayer) Edit().whisperedTo.emplace(name);
    std::erase_if(names, [=](const std::u16string & other) { return !StrCmpI(other.c_str(), name); });
    names.emplace_front(name);
    if (names.size() > WHISPERS) names.pop_back();
}

bool ChatEditHasWhisperedTo(const char16_t * name) { return Edit().whisperedTo.contains(name); }

const char16_t * ChatEditGetLastWhisperName() {
    return Edit().whispers.empty() ? nullptr : Edit().whispers.front().c_str();
}

void ChatEditGetNameSet(TArray<char16_t> * names) {
    std::set<std::u16string, NameLess> set(Edit().whispers.begin(), Edit().whispers.end());
    const auto add = [&](const char16_t * name) {
        if (name && name[0] && StrCmpI(name, MissionCliGetCharacterName()) && !CommIsIgnored(name))
            set.emplace(name);
    };
    u32 cursor = 0;
    while (const FriendRecord * entry = FriendEnum(&cursor)) add(entry->characterName);
    cursor = 0;
    while (const GuildMember * entry = GuildCliNextMember(&cursor)) add(entry->characterName);
    for (u32 i = 0; const PartyPlayer * entry = PartyCliGetPlayer(0, i); ++i)
        add(CharCliPlayerGetCharName(entry->player));
    names->Clear();
    for (const std::u16string & name : set) names->AddArray(name.c_str(), static_cast<u32>(name.size()) + 1);
}
