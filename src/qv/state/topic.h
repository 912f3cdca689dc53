// topic.h - the common parts of all topics of the game's state: state objects, messages and checks.
//
//     struct WeaponSets {  // in itcliset.cpp
//         static constexpr Topic TOPIC = TOPIC_ITCLISET;
//         u32 active = 0;
//     };
//
//     static void OnSetTaken(const WeaponSetActivatedMsg & message) {
//         if (!TOPIC_CHECK(message.set < ITEM_WEAPON_SETS)) return;
//         TopicState<WeaponSets>().active = message.set;
//         FrameBroadcast(WeaponSetActivated{ItemCliInventoryGetPlayer(), message.set});
//     }
//     static constexpr MsgDef SENT[] = {MsgSent<WeaponSetActivate>()};
//     static constexpr MsgDef RECEIVED[] = {MsgReceived<OnSetTaken>()};
//     const TopicMessages ITCLISET_MESSAGES = {SENT, RECEIVED};
//
//     bool CharCliSetWeaponSet(u32 set) { return set < ITEM_WEAPON_SETS && TopicSend(WeaponSetActivate{.set = set}); }
//
// Messages: a handler validates the complete message, changes the state, then broadcasts an event. An invalid message
// changes nothing. A request checks its preconditions and sends; the state changes when the server answers. Getters
// never create entries: an unknown character has no name, no items and no skills.
//
// Events: an event is a struct at the end of the topic's header, broadcast to every frame that listens. It says that the
// state has changed; listeners read the details from the state. They may also change the state, close windows and
// broadcast further events, so the sender must not hold pointers into containers while it broadcasts. What a removal
// event points to stays readable until the event has been handled. Agents, players, items and skills are identified by
// numbers; 0 is none.
//
// Lifetime: a topic's state object is created on first use. It is destroyed when a game connection has ended, after all
// windows were notified of that, and without further events, since the next server sends everything again. A state
// object with IS_PERSISTENT lives until the program ends.
//
// All state belongs to the property context of the event thread.
#pragma once
#include "engine/agent/agrecord.h"
#include "engine/frame/frame.h"
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"
#include <span>
#include <string>

struct TopicMessages {
    std::span<const MsgDef> sent;
    std::span<const MsgDef> received;
    MsgProtocol protocol = MSG_PROTOCOL_GAME;
};
extern const TopicMessages * const TOPIC_MESSAGES[TOPICS];
#define TOPIC(NAME) extern const TopicMessages NAME##_MESSAGES;
GAME_TOPICS(TOPIC)
#undef TOPIC

void TopicsRegister();  // start-up: registers the messages of all topics
void TopicsClear();     // destroys all state objects that are not persistent

// --- state objects ---

struct TopicSlot {
    void * state = nullptr;
    void (*destroy)(void * state) = nullptr;
};
TopicSlot & TopicGetSlot(Topic topic, bool isPersistent);

template <class T>
constexpr bool TopicIsPersistent() {
    if constexpr (requires { T::IS_PERSISTENT; })
        return T::IS_PERSISTENT;
    else
        return false;
}
// Each topic can have one persistent and one other state object.
template <class T>
T & TopicState() {
    TopicSlot & slot = TopicGetSlot(T::TOPIC, TopicIsPersistent<T>());
    if (!slot.state) slot = {new T, [](void * state) { delete static_cast<T *>(state); }};
    return *static_cast<T *>(slot.state);
}

// --- messages ---

bool TopicSendRaw(u32 bytes, const void * record);

template <class Record>
bool TopicSend(const Record & record) {  // returns false without a game server
    return TopicSendRaw(sizeof(record), &record);
}

// Checks data that a server has sent. Unlike VERIFY it is no fault of the client: it only logs an error and returns
// false.
#define TOPIC_CHECK(expression) ((expression) || TopicReportInvalid(#expression, __FILE__, __LINE__))
bool TopicReportInvalid(const char * expression, const char * file, u32 line);

bool TopicIsValidPoint(const Coord2f & point);  // neither infinite nor NaN
bool TopicIsValidText(const char16_t * text);   // true for a coded string, and for an empty one
// Returns a valid text with the agents' names filled in, until the frame ends; null if the text is empty.
const CodedChar * TopicCodedText(const char16_t * text);

// For names and guild tags, which players choose: removes '<', which begins markup, and control characters.
std::u16string TopicCleanName(const char16_t * name);
// For chat lines and other single lines that players write: replaces line breaks and control characters by spaces.
std::u16string TopicCleanLine(const char16_t * text);

// Limits a container that servers fill: new keys only while there is space, updates of existing ones always.
template <class Map, class Key>
bool TopicHasSpace(const Map & map, const Key & key, usize maxSize) {
    return map.size() < maxSize || map.contains(key);
}
