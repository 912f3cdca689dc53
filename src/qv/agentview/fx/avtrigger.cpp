#include "qv/agentview/fx/avtrigger.h"
#include "qv/agentview/avview.h"
#include <cmath>
#include <utility>

// --- Actions and effects ------------------------------------------------------------------------------

AvAction * AvActionAlloc(u32 code, u32 agent) {
    auto * action = new AvAction;
    action->code = code;
    action->agent = agent;
    action->time = AvTriggerClock();
    return action;
}

void AvActionFree(AvAction * action) {
    while (AvEffect * effect = action->effects.PopHead()) effect->action = nullptr;
    delete action;  // its links remove themselves from their lists
}

AvEffect * AvEffectAlloc(u32 code, u32 agent) {
    auto * effect = new AvEffect;
    effect->code = code;
    effect->agent = agent;
    return effect;
}
void AvEffectFree(AvEffect * effect) { delete effect; }

// --- Triggers -----------------------------------------------------------------------------------------

static PriQ<AvTrigger, &AvTrigger::queueLink, AvTrigger::Order> s_queue;
static f64 s_clockSeconds;
static u64 s_nextSerial;

f64 AvTriggerClock() { return s_clockSeconds; }
u64 AvTriggerNextSerial() { return s_nextSerial; }
void AvTriggerResetClock() { s_clockSeconds = 0; }

static AvTrigger * CreateTrigger(AvTriggerType type, f32 delay, u32 agent, AvTrigger::Proc callback) {
    auto * trigger = new AvTrigger;
    trigger->type = type;
    trigger->agent = agent;
    trigger->callback = callback;
    // Also replaces NaN, which would block the queue.
    trigger->time = s_clockSeconds + (delay > 0 ? f64{delay} : 0);
    trigger->serial = s_nextSerial++;
    s_queue.Insert(trigger, {trigger->time, trigger->serial});
    return trigger;
}
AvTrigger * AvTriggerCreate(AvTriggerType type, f32 delay, u32 agent) {
    return CreateTrigger(type, delay, agent, nullptr);
}
AvTrigger * AvTriggerCreateCallback(AvTriggerType type, f32 delay, AvTrigger::Proc callback) {
    return CreateTrigger(type, delay, 0, callback);
}

static void DestroyTrigger(AvTrigger * trigger) {
    if (trigger->queueLink.IsLinked()) s_queue.Remove(trigger);
    while (AvAction * action = trigger->actions.Head()) AvActionFree(action);
    delete trigger;
}

void AvTriggerFire(AvTrigger * trigger) {
    if (std::exchange(trigger->isFired, true)) return;  // called by its own handler
    if (trigger->queueLink.IsLinked()) s_queue.Remove(trigger);
    if (trigger->callback)
        trigger->callback(trigger);
    else if (CAvView * view = ManagerFindAgent(trigger->agent))
        view->OnAction(trigger);
    DestroyTrigger(trigger);
}

void AvTriggerCancel(AvTrigger * trigger) {
    trigger->ownerLink.Unlink();
    if (!trigger->isFired) DestroyTrigger(trigger);
}

void AvTriggerUpdate(f32 seconds) {
    s_clockSeconds += f64{seconds};
    while (!s_queue.IsEmpty() && s_queue.HeadKey().time <= s_clockSeconds) AvTriggerFire(s_queue.Head());
}

void AvTriggerShutdown() {
    while (AvTrigger * trigger = s_queue.Head()) DestroyTrigger(trigger);
}
