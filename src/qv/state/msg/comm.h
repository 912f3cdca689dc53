// Lines of chat. What players write, and their names, travel as plain text; only the server itself sends coded strings.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 CHAT_LINE_CHARS = 138;  // with the terminator
constexpr u32 CHAT_NOTICE_CHARS = 1024;
constexpr u32 CHAT_NAME_CHARS = 40;  // with a guild's tag behind it

struct ChatSay {  // what the player has typed, with the sign of its channel in front
    MSG_ID(106);
    MSG_U32(target);  // an agent that a command is about, or 0
    MSG_TEXT(text, CHAT_LINE_CHARS);
};

struct ChatNoticeMsg {
    MSG_ID(TopicMsgId(TOPIC_COMM, 0));
    MSG_U8(channel);  // a ChatChannel
    MSG_TEXT(text, CHAT_NOTICE_CHARS);
};
struct ChatAgentMsg {  // townsfolk and creatures
    MSG_ID(TopicMsgId(TOPIC_COMM, 1));
    MSG_U8(channel);
    MSG_U32(agent);
    MSG_TEXT(text, CHAT_NOTICE_CHARS);
    MSG_TEXT(sender, CHAT_NOTICE_CHARS);
};
struct ChatNamedMsg {  // somebody who may be elsewhere
    MSG_ID(TopicMsgId(TOPIC_COMM, 2));
    MSG_U8(channel);
    MSG_TEXT(text, CHAT_LINE_CHARS);
    MSG_TEXT(name, CHAT_NAME_CHARS);
    MSG_TEXT(suffix, CHAT_NAME_CHARS);  // a guild's tag, or empty
};
struct ChatPlayerMsg {  // somebody in this instance
    MSG_ID(TopicMsgId(TOPIC_COMM, 3));
    MSG_U8(channel);
    MSG_ENUM(PlayerId, player, 4);
    MSG_TEXT(text, CHAT_LINE_CHARS);
};
