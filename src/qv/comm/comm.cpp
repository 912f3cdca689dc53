#include "qv/comm/comm.h"
#include "base/rtl/str.h"
#include "qv/char/chcli.h"
#include "qv/chat/chat.h"
#include "qv/friend/friend.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/topic.h"
#include <algorithm>

// --- received messages ---

static bool IsValidChannel(u32 channel) { return channel < COMM_TYPES; }

static u32 GetFriendCategory(const char16_t * name) {
    const FriendRecord * record = name[0] ? FriendFindByName(name) : nullptr;
    return record ? record->category : FRIEND_NONE;
}
bool CommIsIgnored(const char16_t * name) {
    char16_t nameWithoutSuffix[CHAT_NAME_CHARS] = {};
    if (name) ChatCopyWithoutSuffix(nameWithoutSuffix, name, ArrayLength(nameWithoutSuffix));
    return GetFriendCategory(nameWithoutSuffix) == FRIEND_IGNORED;
}

bool CommIsAgentIgnored(u32 agent) {
    const CharClass * const classData = CharCliAgentGetClassData(agent);
    return classData && CommIsIgnored(CharCliPlayerGetCharName(PlayerId{classData->id - CHAR_OWNER_PLAYER}));
}

// The option to ignore strangers still allows whispers from friends, and from players to whom the player has
// whispered.
static bool IsUnwantedStranger(u32 channel, const char16_t * name) {
    char16_t nameWithoutSuffix[CHAT_NAME_CHARS] = {};
    if (channel != CHAT_WHISPER || !PrefGetFlag(PREF_FLAG_IGNORE_STRANGERS)) return false;
    ChatCopyWithoutSuffix(nameWithoutSuffix, name, ArrayLength(nameWithoutSuffix));
    return GetFriendCategory(nameWithoutSuffix) != FRIEND_FRIEND &&
           !ChatEditHasWhisperedTo(nameWithoutSuffix);
}

static void OnNotice(const ChatNoticeMsg & message) {
    if (!TOPIC_CHECK(IsValidChannel(message.channel) && TopicIsValidText(message.text))) return;
    CommPostCodedText(static_cast<ChatChannel>(message.channel), TopicCodedText(message.text));
}

static void OnAgentLine(const ChatAgentMsg & message) {
    if (!TOPIC_CHECK(IsValidChannel(message.channel) && message.agent < AGENT_IDS)) return;
    if (!TOPIC_CHECK(TopicIsValidText(message.text) && TopicIsValidText(message.sender))) return;
    if (CommIsAgentIgnored(message.agent)) return;
    FrameBroadcast(ChatAgentLine{.channel = static_cast<ChatChannel>(message.channel),
                                 .text = TopicCodedText(message.text),
                                 .sender = TopicCodedText(message.sender),
                                 .agent = message.agent,
                                 .hasNoBubble = false});
}

static void OnNamedLine(const ChatNamedMsg & message) {
    const std::u16string name = TopicCleanName(message.name), suffix = TopicCleanName(message.suffix);
    if (!TOPIC_CHECK(IsValidChannel(message.channel) && !name.empty())) return;
    if (CommIsIgnored(name.c_str()) || IsUnwantedStranger(message.channel, name.c_str())) return;
    if (message.channel == CHAT_WHISPER) ChatEditAddWhisper(name.c_str(), CHAT_WHISPER_RECEIVED);
    FrameBroadcast(ChatNamedLine{static_cast<ChatChannel>(message.channel),
                                 TopicCleanLine(message.text).c_str(), name.c_str(), suffix.c_str()});
}

static void OnPlayerLine(const ChatPlayerMsg & message) {
    if (!TOPIC_CHECK(IsValidChannel(message.channel) && message.player < AGENT_IDS)) return;
    const char16_t * const name = CharCliPlayerGetName(message.player);
    if (!name || CommIsIgnored(name)) return;  // also if the player is unknown
    FrameBroadcast(ChatPlayerLine{static_cast<ChatChannel>(message.channel),
                                  TopicCleanLine(message.text).c_str(), message.player});
}

static constexpr MsgDef SENT[] = {MsgSent<ChatSay>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnNotice>(), MsgReceived<OnAgentLine>(),
                                      MsgReceived<OnNamedLine>(), MsgReceived<OnPlayerLine>()};
const TopicMessages COMM_MESSAGES = {SENT, RECEIVED};

// --- sent messages ---

// A whisper consists of a double quote, the name, a comma, and the text.
static void AddWhisperRecipient(const char16_t * line) {
    char16_t recipient[CHAT_NAME_CHARS];
    const char16_t * comma = StrChr(line, ',');
    if (line[0] != '"' || !comma) return;  // not a whisper: "recipient,text
    StrCopy(recipient, line + 1, std::min<u32>(ArrayLength(recipient), static_cast<u32>(comma - line)));
    ChatEditAddWhisper(recipient, CHAT_WHISPER_SENT);
}

bool CommSendChat(const char16_t * line, u32 target) {
    ChatSay message = {.target = target};
    StrCopy(message.text, line, ArrayLength(message.text));
    if (!TopicSend(message)) return false;
    AddWhisperRecipient(line);
    return true;
}

void CommPostCodedText(ChatChannel channel, const CodedChar * text) {
    if (text) FrameBroadcast(ChatNotice{channel, text});
}

TextId CommErrorTextId(u32 error) {
    static constexpr struct {
        u32 errorCode;
        TextId text;
    } ERROR_TEXTS[] = {{2, TextId{1646}},  {118, TextId{1646}}, {23, TextId{501}}, {28, TextId{715}},
                       {31, TextId{1275}}, {36, TextId{499}},   {37, TextId{500}}, {52, TextId{1922}},
                       {53, TextId{1920}}, {54, TextId{1921}}};
    constexpr TextId TEXT_OTHER_ERROR{1268};
    for (const auto & row : ERROR_TEXTS)
        if (row.errorCode == error) return row.text;
    return TEXT_OTHER_ERROR;
}
