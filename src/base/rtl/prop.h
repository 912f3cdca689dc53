// prop.h - property contexts: the state of modules, per thread.
//
// A property context is a block of numbered slots, each owned by one module: the random generator, the clock, the
// event queue, the current map, the account. The event system creates one for each thread that runs an event loop,
// and makes it current during each callback, so that modules can reach their state without passing it around. Threads
// without a context use the default one.
//
// Modules register procedures that create and destroy their slot's value before the first context exists. Slots are
// created in ascending and destroyed in descending order, while their context is current.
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
    PROP_GAME = 10,  // the game state (qv/state/topic.h)
    PROP_SLOTS = 24,
};

struct PropContext;

using PropCreateProc = uptr (*)();
using PropDestroyProc = void (*)(uptr value);

void PropRegisterCreate(PropSlot slot, PropCreateProc proc);
void PropRegisterDestroy(PropSlot slot, PropDestroyProc proc);

constexpr u32 PROP_CONTEXT_INTERACTIVE = 1;  // the thread runs a user interface
constexpr u32 PROP_CONTEXT_EMPTY = 2;        // runs no create procedures: all slots stay 0

PropContext * PropContextCreate(u32 flags);
void PropContextDestroy(PropContext * context);
PropContext * PropContextGet();  // null: the thread uses the default context
void PropContextSet(PropContext * context);

// For threads that must not access any context, not even the default one: PropGet returns 0, PropSet fails an ASSERT.
PropContext * PropContextNone();

uptr PropGet(PropSlot slot);
void PropSet(PropSlot slot, uptr value);
bool PropIsInteractive();
bool PropIsDefault();  // true: the thread uses the default context

template <class T>
inline T * PropGetPtr(PropSlot slot) {
    return reinterpret_cast<T *>(PropGet(slot));
}

// Called last before the process ends: destroys the values in the default context.
void PropDestroyDefault();

class PropContextScope {  // makes a context current within a scope
public:
    explicit PropContextScope(PropContext * context) : m_previous(PropContextGet()) {
        PropContextSet(context);
    }
    ~PropContextScope() { PropContextSet(m_previous); }
    PropContextScope(const PropContextScope &) = delete;

private:
    PropContext * m_previous;
};
