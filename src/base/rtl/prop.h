// prop.h - the per-thread home of module state.
//
// A property context is a block of numbered slots, each owned by one module: the thread's random
// generator, its clock, its event queue, the current map, the account. The event system makes one for
// each thread that runs an event loop, and makes the right one current around each callback, so that
// module code finds "its" state without passing it around. A thread without a context sees the
// default one.
//
// Modules register how their slot's value is made and destroyed before the first context exists.
// Slots are made in ascending and destroyed in descending order, with the context current.
#pragma once
#include "host/types.h"

enum PropSlot : u32 {
    PROP_RANDOM = 0,
    PROP_TIME = 1,
    PROP_AGENT = 2,
    PROP_EVENT = 3,
    PROP_MAP = 5,
    PROP_TEXT = 6,
    PROP_FILE_CLIENT = 8,
    PROP_MESSAGE = 9,
    PROP_GAME = 10,  // all that is known of the game (qv/state/topic.h)
    PROP_SLOTS = 24,
};

struct PropContext;

using PropCreateProc = uptr (*)();
using PropDestroyProc = void (*)(uptr value);

void PropRegisterCreate(PropSlot slot, PropCreateProc proc);
void PropRegisterDestroy(PropSlot slot, PropDestroyProc proc);

constexpr u32 PROP_CONTEXT_INTERACTIVE = 1;  // its thread runs a user interface
constexpr u32 PROP_CONTEXT_EMPTY = 2;        // all slots stay 0

PropContext * PropContextCreate(u32 flags);
void PropContextDestroy(PropContext * context);
PropContext * PropContextGet();  // the thread's own, or null
void PropContextSet(PropContext * context);

// A thread that may see no context at all, not even the default one: reads give 0, writes are faults.
PropContext * PropContextNone();

uptr PropGet(PropSlot slot);
void PropSet(PropSlot slot, uptr value);
bool PropIsInteractive();
bool PropIsDefault();  // the thread has no context of its own

template <class T>
inline T * PropGetPtr(PropSlot slot) {
    return reinterpret_cast<T *>(PropGet(slot));
}

// The last step of the process: destroys what modules left in the default context.
void PropDestroyDefault();

class PropContextScope {  // makes a context current for a callback
public:
    explicit PropContextScope(PropContext * context) : m_previous(PropContextGet()) {
        PropContextSet(context);
    }
    ~PropContextScope() { PropContextSet(m_previous); }
    PropContextScope(const PropContextScope &) = delete;

private:
    PropContext * m_previous;
};
