// avtrigger.h - what happens to views at its time: triggers, and the actions and effects that wait for them.
//
// Triggers run on a clock of their own, in seconds, that AvTriggerUpdate moves on. One that is due goes to the view of
// its agent (CAvView::OnAction), or to a callback. Those of one moment fire in the order in which they were made; one
// that a handler makes for this moment fires in the same update.
//
//     AvTrigger * trigger = AvTriggerCreate(AV_TRIGGER_GADGET_OPEN, 0.5f, agent);
//     trigger->number = state;
//     m_triggers.LinkTail(trigger);
//
// Who makes a trigger links it into a list of his own, and cancels what is left there when he goes. A trigger carries
// the actions that it sets free; effects wait for an action (char/avcharqueue.h). All three are records of pools.
#pragma once
#include "base/rtl/list.h"
#include "base/rtl/priq.h"
#include "engine/map/map.h"

struct AvGhost;
struct AvAction;

// --- Effects ----------------------------------------------------------------------------------------

struct AvEffect {
    u32 code;  // of the character view
    u32 agent;
    AvAction * action = nullptr;  // what it waits for
    TLink queueLink;
    TLink actionLink;

    u32 source = 0;  // an agent
    u32 id = 0;      // of an aura, an effect or a skill
    u32 value = 0;
    u32 flags = 0;
    f32 amount = 0;
    f32 applied = 0;  // ... of it
    MapPos point = {};
};

// --- Actions ----------------------------------------------------------------------------------------

struct AvAction {
    u32 code;  // of the character view
    u32 agent;
    f64 time;  // when it was queued
    TLink queueLink;
    TLink sequenceLink;
    TLink triggerLink;
    TList<AvEffect, &AvEffect::actionLink> effects;

    u32 target = 0;  // an agent
    u32 id = 0;      // of a skill, an item, a sequence or a projectile
    u32 value = 0;
    u32 flags = 0;
    f32 seconds = 0;
    MapPos point = {};
    void (*callback)() = nullptr;
};

AvAction * AvActionAlloc(u32 code, u32 agent);
void AvActionFree(AvAction * action);  // its effects stay, and wait for nothing
AvEffect * AvEffectAlloc(u32 code, u32 agent);
void AvEffectFree(AvEffect * effect);

// --- Triggers ---------------------------------------------------------------------------------------

enum AvTriggerType : u32 {
    // Of characters
    AV_TRIGGER_LEAVE_COMBAT,
    AV_TRIGGER_ARROW,  // is on the string
    AV_TRIGGER_ANIMATION_END,
    AV_TRIGGER_ATTACK,  // the blow itself, after the arm was raised
    AV_TRIGGER_CAST,
    AV_TRIGGER_IMPACT,
    AV_TRIGGER_REACTION,
    AV_TRIGGER_IMPACT_REACTION,
    AV_TRIGGER_FIDGET,
    AV_TRIGGER_FOOTSTEP,
    AV_TRIGGER_FLASH_END,
    AV_TRIGGER_LANDING,  // of a projectile
    AV_TRIGGER_PICK_UP,
    AV_TRIGGER_KNOCK_DOWN_END,
    AV_TRIGGER_UNLINK,
    AV_CHAR_TRIGGERS,  // how many these are
    // Of ghosts
    AV_TRIGGER_GHOST_END = AV_CHAR_TRIGGERS,
    AV_TRIGGER_GHOST_GONE,
    AV_TRIGGER_GHOST_SEQUENCE,
    // Of gadgets and items
    AV_TRIGGER_GADGET,
    AV_TRIGGER_GADGET_PROJECTILE,
    AV_TRIGGER_ITEM,
};

struct AvStoredSequence {  // to be played later
    u32 id = 0;
    i32 index = -1;
    u32 animation = 0;
    u32 streak = 0;
    bool isTransformed = false;  // its model was that of the transformation
};

struct AvTrigger {
    struct Order {  // those of one moment in the order of their making
        struct Key {
            f64 time;
            u64 serial;
        };
        static bool Before(const Key & a, const Key & b) {
            return a.time < b.time || (a.time == b.time && a.serial < b.serial);
        }
    };
    using Proc = void (*)(AvTrigger * trigger);

    PriQLink queueLink;
    TLink ownerLink;
    AvTriggerType type;
    u32 agent;  // 0: the callback is meant
    bool isFired = false;
    f64 time;
    u64 serial;
    Proc callback = nullptr;
    TList<AvAction, &AvAction::triggerLink> actions;

    AvGhost * ghost = nullptr;
    u32 number = 0;  // an animation, a foot, an agent, a projectile's key, a kind of thing
    u32 key = 0;
    f32 seconds = 0;
    AvStoredSequence sequence = {};
};

AvTrigger * AvTriggerCreate(AvTriggerType type, f32 delay, u32 agent);
AvTrigger * AvTriggerCreateCallback(AvTriggerType type, f32 delay, AvTrigger::Proc callback);
void AvTriggerFire(AvTrigger * trigger);    // now
void AvTriggerCancel(AvTrigger * trigger);  // with its actions; also from its own handler
void AvTriggerUpdate(f32 seconds);
f64 AvTriggerClock();
u64 AvTriggerNextSerial();  // of the next trigger: those made before have a smaller one
void AvTriggerResetClock();
void AvTriggerShutdown();  // after all views and ghosts
