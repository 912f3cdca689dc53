#include "base/rtl/prop.h"
#include "base/rtl/mem.h"
#include "base/rtl/random.h"
#include "base/rtl/time.h"
#include <new>

struct PropContext {
    uptr slots[PROP_SLOTS] = {};
    bool isInteractive = true;
};

// For threads without their own context. The default context runs no create procedures.
static constinit RandomState s_defaultRandom;

static PropContext * GetDefaultContext() {
    static PropContext s_context = {.slots = {reinterpret_cast<uptr>(&s_defaultRandom)}};
    return &s_context;
}

static uptr RandomCreate() { return reinterpret_cast<uptr>(new RandomState); }
static void RandomDestroy(uptr value) {
    auto * state = reinterpret_cast<RandomState *>(value);
    if (state != &s_defaultRandom) delete state;
}
static uptr TimeCreate() { return reinterpret_cast<uptr>(new TimeContext); }
static void TimeDestroy(uptr value) { delete reinterpret_cast<TimeContext *>(value); }

static constinit PropCreateProc s_createProcs[PROP_SLOTS] = {RandomCreate, TimeCreate};
static constinit PropDestroyProc s_destroyProcs[PROP_SLOTS] = {RandomDestroy, TimeDestroy};

static thread_local PropContext * t_context;

static PropContext * GetCurrentContext() { return t_context ? t_context : GetDefaultContext(); }

void PropRegisterCreate(PropSlot slot, PropCreateProc proc) {
    ASSERT(slot < PROP_SLOTS);
    s_createProcs[slot] = proc;
}

void PropRegisterDestroy(PropSlot slot, PropDestroyProc proc) {
    ASSERT(slot < PROP_SLOTS);
    s_destroyProcs[slot] = proc;
}

PropContext * PropContextCreate(u32 flags) {
    PropContext * context = new PropContext;
    context->isInteractive = flags & PROP_CONTEXT_INTERACTIVE;
    if (flags & PROP_CONTEXT_EMPTY) return context;
    const PropContextScope scope(context);
    for (u32 slot = 0; slot < PROP_SLOTS; ++slot)
        if (s_createProcs[slot]) context->slots[slot] = s_createProcs[slot]();
    return context;
}

static void DestroySlots(PropContext * context) {
    for (u32 slot = PROP_SLOTS; slot--;)
        if (s_destroyProcs[slot] && context->slots[slot]) s_destroyProcs[slot](context->slots[slot]);
}

void PropContextDestroy(PropContext * context) {
    PropContext * previous = t_context == context ? nullptr : t_context;
    // Destroying a value may access other slots of the context.
    t_context = context;
    DestroySlots(context);
    t_context = previous;
    ASSERT(context != GetCurrentContext());
    delete context;
}

PropContext * PropContextGet() { return t_context; }
void PropContextSet(PropContext * context) { t_context = context; }
PropContext * PropContextNone() { return reinterpret_cast<PropContext *>(~uptr{0}); }

uptr PropGet(PropSlot slot) {
    const PropContext * context = GetCurrentContext();
    return context == PropContextNone() ? 0 : context->slots[slot];
}

void PropSet(PropSlot slot, uptr value) {
    PropContext * context = GetCurrentContext();
    ASSERT(context != PropContextNone());
    context->slots[slot] = value;
}

bool PropIsInteractive() {
    return GetCurrentContext() != PropContextNone() && GetCurrentContext()->isInteractive;
}
bool PropIsDefault() { return !t_context; }

void PropDestroyDefault() {
    PropContext * context = GetDefaultContext();
    ASSERT(GetCurrentContext() == context);
    DestroySlots(context);
    for (uptr & value : context->slots) value = 0;
}
