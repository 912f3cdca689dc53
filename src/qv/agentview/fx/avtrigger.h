// avtrigger.h - triggers, the timers of agent views, and the actions and effects that wait for them.
//
// Triggers run on their own clock, in seconds, which AvTriggerUpdate advances. A trigger that is due calls OnAction
// of its agent's view, or a callback. Triggers for the same time fire in the order of their creation. If a handler
// creates one without a delay, it fires in the same update.
//
//     AvTrigger * trigger = AvTriggerCreate(AV_TRIGGER_FOOTSTEP, 0.5f, agent);
//     trigger->param = foot;
//     m_triggers.LinkTail(trigger);
//
// The creator links the trigger into its own list, and cancels all triggers that are left there in its destructor.
// The actions linked to a trigger are performed when it fires, and effects are shown with their action
// (char/avcharqueue.cpp).
#pragma once
#include "base/rtl/list.h"
#include "base/rtl/priq.h"
#include "engine/map/map.h"

struct AvGhost;
struct AvAction;

// --- Effects ----------------------------------------------------------------------------------------

struct AvEffect {
    u32 code;  // AvEffectCode
    u32 agent;
    AvAction * action = nullptr;  // shown together with this action; null: in its turn
    TLink queueLink;
    TLink actionLink;

    u32 source = 0;  // the agent that caused it
    u32 id = 0;      // of an aura, an effect, a stat or a skill
    u32 value = 0;
    u32 flags = 0;
    f32 amount = 0;
    f32 appliedAmount = 0;  // the part of the amount that changes the stat
    MapPos point = {};
};

// --- Actions ----------------------------------------------------------------------------------------

struct AvAction {
    u32 code;  // AvActionCode
    u32 agent;
    f64 time;  // of its creation, on the clock of triggers
    TLink queueLink;
    TLink sequenceLink;
    TLink triggerLink;
    TList<AvEffect, &AvEffect::actionLink> effects;

    u32 target = 0;  // agent
    u32 id = 0;      // of a skill, an item, a sequence or a projectile
    u32 value = 0;
    u32 flags = 0;
    f32 seconds = 0;
    MapPos point = {};
    void (*callback)() = nullptr;
};

AvAction * AvActionAlloc(u32 code, u32 agent);
void AvActionFree(AvAction * action);  // its effects stay queued, and no longer wait
AvEffect * AvEffectAlloc(u32 code, u32 agent);
void AvEffectFree(AvEffect * effect);

// --- Triggers ---------------------------------------------------------------------------------------

enum AvTriggerType : u32 {
    // Characters
    AV_TRIGGER_LEAVE_COMBAT,
    AV_TRIGGER_ARROW,  // the arrow is on the string
    AV_TRIGGER_ANIMATION_END,
    AV_TRIGGER_ATTACK,  // the swing starts, after the wind-up
    AV_TRIGGER_CAST,
    AV_TRIGGER_IMPACT,
    AV_TRIGGER_REACTION,
    AV_TRIGGER_IMPACT_REACTION,
    AV_TRIGGER_FIDGET,
    AV_TRIGGER_FOOTSTEP,
    AV_TRIGGER_FLASH_END,
    AV_TRIGGER_LANDING,  // a projectile lands
    AV_TRIGGER_PICK_UP,
    AV_TRIGGER_KNOCK_DOWN_END,
    AV_TRIGGER_UNLINK,
    AV_CHAR_TRIGGERS,  // number of the types above
    // Ghosts
    AV_TRIGGER_GHOST_END = AV_CHAR_TRIGGERS,
    AV_TRIGGER_GHOST_DESTROY,
    AV_TRIGGER_GHOST_SEQUENCE,
    // Gadgets and items
    AV_TRIGGER_GADGET_EXECUTE,
    AV_TRIGGER_GADGET_PROJECTILE,
    AV_TRIGGER_ITEM,
};

struct AvStoredSequence {  // played when the trigger fires
    u32 id = 0;
    i32 index = -1;
    u32 animation = 0;
    u32 streak = 0;
    bool isTransformed = false;  // belongs to the model of a transformation
};

struct AvTrigger {
    struct Order {  // by time, then by creation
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
    u32 agent;  // 0: calls the callback
    bool isFired = false;
    f64 time;
    u64 serial;
    Proc callback = nullptr;
    TList<AvAction, &AvAction::triggerLink> actions;

    AvGhost * ghost = nullptr;
    u32 param = 0;  // an animation, a foot, an agent, a projectile's key or an AvLinkKind
    u32 key = 0;
    f32 seconds = 0;
    AvStoredSequence sequence = {};
};

AvTrigger * AvTriggerCreate(AvTriggerType type, f32 delay, u32 agent);
AvTrigger * AvTriggerCreateCallback(AvTriggerType type, f32 delay, AvTrigger::Proc callback);
void AvTriggerFire(AvTrigger * trigger);
void AvTriggerCancel(AvTrigger * trigger);  // also frees its actions; its own handler may call it
void AvTriggerUpdate(f32 seconds);
f64 AvTriggerClock();
u64 AvTriggerNextSerial();  // all existing triggers have smaller numbers
void AvTriggerResetClock();
void AvTriggerShutdown();  // after the destruction of all views and ghosts
