/*
 * Keeps the state objects of the topics in one GameState, created on first use and held as the
 * property PROP_GAME, and registers the topics' message tables with the network channel. Each
 * topic has two slots, chosen by lifetime: TopicsClear empties the connection slots, and
 * destroying the property empties both sets. The remaining functions send records on the current
 * game connection and check or clean received data.
 */
#include "qv/state/topic.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/agent/agmsg.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/net/cli/gc.h"
#include <algorithm>
#include <cmath>

const TopicMessages * const TOPIC_MESSAGES[TOPICS] = {
#define TOPIC(NAME) &NAME##_MESSAGES,
    GAME_TOPICS(TOPIC)
#undef TOPIC
};

void TopicsRegister() {
    AgentRegisterMessages();
    for (const TopicMessages * messages : TOPIC_MESSAGES)
        MsgChannelRegister(messages->protocol, MSG_DEFAULT_OWNER, messages->sent.data(),
                           static_cast<u32>(messages->sent.size()), messages->received.data(),
                           static_cast<u32>(messages->received.size()));
}

bool TopicSendRaw(u32 bytes, const void * record) {
    MsgConn * conn = GcGetGameConnection();
    if (conn) MsgConnSend(conn, bytes, record);
    return conn != nullptr;
}

// --- state objects ---

enum StateLifetime : u32 {
    // These values index the first dimension of GameState::slots.
    CONNECTION_STATES,
    PERSISTENT_STATES
};

struct GameState {
    ~GameState() {
        DestroyAll(CONNECTION_STATES);
        DestroyAll(PERSISTENT_STATES);
    }
    // Destroyed in reverse order, because the destructors of later topics may read earlier ones.
    void DestroyAll(StateLifetime lifetime) {
        // Runs from TOPICS - 1 down to 0. A slot is emptied before its object is destroyed, so a
        // destructor cannot reach the dying object through it.
        for (u32 i = TOPICS; i--;)
            if (const TopicSlot slot = std::exchange(slots[lifetime][i], {}); slot.state)
                slot.destroy(slot.state);
    }

    TopicSlot slots[2][TOPICS];
};

static GameState * GetState() {
    auto * state = PropGetPtr<GameState>(PROP_GAME);
    if (state) [[likely]]
        return state;
    state = new GameState;
    // The property holds a plain integer, so the callback must cast it back for ~GameState to run.
    PropRegisterDestroy(PROP_GAME, [](uptr value) { delete reinterpret_cast<GameState *>(value); });
    PropSet(PROP_GAME, reinterpret_cast<uptr>(state));
    return state;
}

TopicSlot & TopicGetSlot(Topic topic, bool isPersistent) {
    return GetState()->slots[isPersistent ? PERSISTENT_STATES : CONNECTION_STATES][topic];
}

void TopicsClear() { GetState()->DestroyAll(CONNECTION_STATES); }

// --- checks ---

bool TopicReportInvalid(const char * expression, const char * file, u32 line) {
    LogMsgAt(LOG_ERROR, file, line, "A message of the server is ignored: %s (%s, %u)", expression, file,
             line);
    return false;
}

bool TopicIsValidPoint(const Coord2f & point) { return std::isfinite(point.x) && std::isfinite(point.y); }

// An empty text is accepted before the validator sees it.
bool TopicIsValidText(const char16_t * text) { return !text[0] || TextValidateCoded(text); }
const CodedChar * TopicCodedText(const char16_t * text) {
    return text[0]
               ? TextSubstituteParams(TextValidateCoded(text), TEXT_AGENT1, TEXT_AGENT3, CharCliAgentGetName)
               : nullptr;
}

std::u16string TopicCleanName(const char16_t * name) {
    // Only '<' itself goes, not the whole tag: "<b>Al" becomes "b>Al".
    std::u16string cleanName = name;
    // No control characters, and no markup, which starts with '<'.
    std::erase_if(cleanName, [](char16_t c) { return c == u'<' || c < u' '; });
    return cleanName;
}

std::u16string TopicCleanLine(const char16_t * text) {
    std::u16string line = text;
    // Replaces one for one, so the length stays the same. Unlike TopicCleanName it keeps '<'.
    std::ranges::replace_if(line, [](char16_t c) { return c < u' '; }, u' ');
    return line;
}
