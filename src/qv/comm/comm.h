// comm.h - lines of chat: what the player sends, and what reaches him.
//
// Every line that arrives becomes an event, one of four: a notice, the words of an agent, those of a player here, those of
// somebody elsewhere. Windows of the client post their own notices in the same way. What was said: chat.h.
#pragma once
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

enum ChatChannel : u32 {
    CHAT_ALLIANCE,
    CHAT_ALLIES,  // the other parties of a team
    CHAT_SERVER,
    CHAT_ALL,  // who is near
    CHAT_EMOTE,
    CHAT_WARNING,
    CHAT_LOCAL,   // townsfolk
    CHAT_ERROR,   // shown in the middle of the screen, and never kept
    CHAT_ADVICE,  //
    CHAT_GUILD,
    CHAT_NOTICE,
    CHAT_TEAM,
    CHAT_TRADE,
    CHAT_STAFF,
    CHAT_WHISPER,
    COMM_TYPES,
};

// The line begins with the sign of its channel, or with '/' for a command about the target. False: there is no server.
bool CommSendChat(const char16_t * line, u32 target);

void CommPostCodedText(ChatChannel channel, const CodedChar * text);  // ChatNotice

// Nobody hears him: no lines, and nothing else that he writes or asks for. A name may have its guild's tag; null: no.
bool CommIsIgnored(const char16_t * name);
bool CommIsAgentIgnored(u32 agent);  // of a player

TextId CommErrorTextId(u32 error);  // of a server's answer (net/const/netresult.h)

// --- Events
//
// What players wrote, their names too, is plain text: whoever shows it makes it a parameter.

struct ChatNotice {
    ChatChannel channel;
    const CodedChar * text;
};
struct ChatAgentLine {
    ChatChannel channel;
    const CodedChar * text;
    const CodedChar * sender;
    u32 agent;
    bool hasNoBubble;
};
struct ChatNamedLine {
    ChatChannel channel;
    const char16_t * text;
    const char16_t * name;
    const char16_t * suffix;
};
struct ChatPlayerLine {
    ChatChannel channel;
    const char16_t * text;
    PlayerId player;
};
