// Chat messages. Players' texts and names are sent as plain text; only the server itself sends coded strings.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 CHAT_LINE_CHARS = 138;  // including the terminator
constexpr u32 CHAT_NOTICE_CHARS = 1024;
constexpr u32 CHAT_NAME_CHARS = 40;  // including a guild tag

struct ChatSay {  // the line that the player has typed, with the prefix of its channel
    MSG_ID(106);
    MSG_U32(target);  // the target of a command, or 0
    MSG_TEXT(text, CHAT_LINE_CHARS);
};

struct ChatNoticeMsg {
    MSG_ID(TopicMsgId(TOPIC_COMM, 0));
    MSG_U8(channel);  // a ChatChannel
    MSG_TEXT(text, CHAT_NOTICE_CHARS);
};
struct ChatAgentMsg {  // NPCs and monsters
    MSG_ID(TopicMsgId(TOPIC_COMM, 1));
    MSG_U8(channel);
    MSG_U32(agent);
    MSG_TEXT(text, CHAT_NOTICE_CHARS);
    MSG_TEXT(sender, CHAT_NOTICE_CHARS);
};
struct ChatNamedMsg {  // a player who may be in another instance
    MSG_ID(TopicMsgId(TOPIC_COMM, 2));
    MSG_U8(channel);
    MSG_TEXT(text, CHAT_LINE_CHARS);
    MSG_TEXT(name, CHAT_NAME_CHARS);
    MSG_TEXT(suffix, CHAT_NAME_CHARS);  // guild tag, or empty
};
struct ChatPlayerMsg {  // a player in this instance
    MSG_ID(TopicMsgId(TOPIC_COMM, 3));
    MSG_U8(channel);
    MSG_ENUM(PlayerId, player, 4);
    MSG_TEXT(text, CHAT_LINE_CHARS);
};
