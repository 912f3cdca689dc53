// topic.h - what a topic of the game's state is made of: its own record, its messages, its checks.
//
//     struct WeaponSets {  // in itcliset.cpp
//         static constexpr Topic TOPIC = TOPIC_ITCLISET;
//         u32 active = 0;
//     };
//
//     static void OnTaken(const WeaponSetTakenMsg & message) {
//         if (!TOPIC_CHECK(message.set < ITEM_WEAPON_SETS)) return;
//         TopicState<WeaponSets>().active = message.set;
//         FrameBroadcast(WeaponSetActivated{ItemCliInventoryGetPlayer(), message.set});
//     }
//     static constexpr MsgDef SENT[] = {MsgSent<WeaponSetTake>()};
//     static constexpr MsgDef RECEIVED[] = {MsgReceived<OnTaken>()};
//     const TopicMessages ITCLISET_MESSAGES = {SENT, RECEIVED};
//
//     bool CharCliSetWeaponSet(u32 set) { return set < ITEM_WEAPON_SETS && TopicSend(WeaponSetTake{.set = set}); }
//
// A handler checks the whole message, changes the state, then sends the event. A message that is not sound changes
// nothing. A request tests its conditions and sends; the state changes when the server answers. Reading adds nothing: who
// is not known has no name, no items, no skills.
//
// An event is a struct at the end of the topic's header, broadcast to every frame that listens. It says that something has
// changed: listeners ask the state for the rest, and may call it, close windows and broadcast in turn. So the sender holds
// no pointer into a container across an event. What a thing's removal points to can still be read while its event runs.
// Agents, players, items, skills and the like are named by their numbers, 0 is none.
//
// A topic's record is made when it is first wanted. It goes when a game connection has ended, after every window has heard
// of that, and without events: the server tells everything anew. What IS_PERSISTENT stays until the program ends.
//
// All of this belongs to the property context of the event thread.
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

void TopicsRegister();  // start-up: all their messages
void TopicsClear();     // the game connection has ended

// --- records ---

struct TopicSlot {
    void * state = nullptr;
    void (*destroy)(void * state) = nullptr;
};
TopicSlot & TopicGetSlot(Topic topic, bool isKept);

template <class T>
constexpr bool TopicIsPersistent() {
    if constexpr (requires { T::IS_PERSISTENT; })
        return T::IS_PERSISTENT;
    else
        return false;
}
template <class T>  // one kept and one other record a topic
T & TopicState() {
    TopicSlot & slot = TopicGetSlot(T::TOPIC, TopicIsPersistent<T>());
    if (!slot.state) slot = {new T, [](void * state) { delete static_cast<T *>(state); }};
    return *static_cast<T *>(slot.state);
}

// --- messages ---

bool TopicSendRaw(u32 bytes, const void * record);

template <class Record>
bool TopicSend(const Record & record) {  // false: there is no game server
    return TopicSendRaw(sizeof(record), &record);
}

// What a server sent is checked with this, not with VERIFY: logged once a place, and false.
#define TOPIC_CHECK(expression) ((expression) || TopicRefuse(#expression, __FILE__, __LINE__))
bool TopicRefuse(const char * expression, const char * file, u32 line);

bool TopicIsValidPoint(const Coord2f & point);  // finite
bool TopicIsValidText(const char16_t * text);   // a coded string, or empty
// Of such a one, until the frame ends; null when it is empty.
const CodedChar * TopicCodedText(const char16_t * text);

// A name or a tag as players made it. What would mark a text, or begin another line, is dropped here for all windows.
std::u16string TopicCleanName(const char16_t * name);
// What somebody says or writes in a line is one line, whatever his client sends.
std::u16string TopicCleanLine(const char16_t * text);

// Whatever a server says, a list has an end. News of what it holds are welcome when it is full, too.
template <class Map, class Key>
bool TopicHasSpace(const Map & map, const Key & key, usize most) {
    return map.size() < most || map.contains(key);
}
