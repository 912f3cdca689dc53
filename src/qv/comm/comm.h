// comm.h - chat messages, sent and received.
//
// Each received message becomes one of four events: a notice, or the words of an agent, of a player in this instance,
// or of a player elsewhere. Windows of the client post their own notices in the same way. chat.h stores the history.
#pragma once
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

enum ChatChannel : u32 {
    CHAT_ALLIANCE,
    CHAT_ALLIES,  // the allied parties of a team
    CHAT_SERVER,
    CHAT_ALL,  // players nearby
    CHAT_EMOTE,
    CHAT_WARNING,
    CHAT_LOCAL,   // NPCs
    CHAT_ERROR,   // displayed in the middle of the screen, and not stored
    CHAT_ADVICE,  // displayed in the middle of the screen
    CHAT_GUILD,
    CHAT_NOTICE,
    CHAT_TEAM,
    CHAT_TRADE,
    CHAT_STAFF,
    CHAT_WHISPER,
    COMM_TYPES,
};

// The line begins with the prefix of its channel, or with '/' for a command about the target. False: no game server.
bool CommSendChat(const char16_t * line, u32 target);

void CommPostCodedText(ChatChannel channel, const CodedChar * text);  // sends ChatNotice

// Nothing that an ignored player writes or requests is displayed. The name may include a guild tag; null: not
// ignored.
bool CommIsIgnored(const char16_t * name);
bool CommIsAgentIgnored(u32 agent);  // false unless the agent is a player's

TextId CommErrorTextId(u32 error);  // for a NetResult

// --- events ---
//
// Texts and names of players are plain text: pass them as parameters when you build a coded string.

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
