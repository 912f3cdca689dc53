/*
 * Implements the public agent calls on one AgentContext per property context, created on first
 * use, which holds both worlds, the bounds, queued notifications and updates, and the tracker of
 * who controls movement. AgentUpdate drives the predicted world: it scales the elapsed time by the
 * clock's rate and advances that world's timers, passing them callbacks that deliver notifications
 * and apply queued updates. Queries such as AgentGetPoint compute their result for the predicted
 * time. An agent stays in its world's table until its destroy notification has been delivered, so
 * code that looks it up must consider agents that are being destroyed.
 */
#include "base/rtl/prop.h"
#include "engine/agent/agint.h"
#include "engine/agent/agmsg.h"
#include "net/msg/msg.h"
#include <cmath>

AgentContext & AgentGetContext() {
    auto * context = PropGetPtr<AgentContext>(PROP_AGENT);
    if (context) [[likely]]
        return *context;
    // Created lazily, so that each property context gets its own agents. The destroy callback
    // receives the same pointer as an integer and deletes it.
    context = new AgentContext;
    PropRegisterDestroy(PROP_AGENT, [](uptr value) { delete reinterpret_cast<AgentContext *>(value); });
    PropSet(PROP_AGENT, reinterpret_cast<uptr>(context));
    return *context;
}

// Deletes the remaining agents directly, without a pass through the notification queue. Slots of
// deleted agents are null, which delete accepts.
AgentContext::~AgentContext() {
    for (AgentWorld & world : worlds)
        for (CAgent * agent : world.agents) delete agent;
}

AgentPoint AgentClamp(AgentPoint point) {
    const Rect2f & bounds = AgentGetContext().bounds;
    point.x = std::clamp(point.x, bounds.x0, bounds.x1);
    point.y = std::clamp(point.y, bounds.y0, bounds.y1);
    return point;
}

bool AgentIsInBounds(const Coord2f & point) {
    const Rect2f & bounds = AgentGetContext().bounds;
    return point.x >= bounds.x0 && point.x <= bounds.x1 && point.y >= bounds.y0 && point.y <= bounds.y1;
}

// --- notifications

static void DeleteAgent(u32 agent) {
    // The id may be in use in both worlds, and one destroy notification deletes both instances.
    AgentContext & context = AgentGetContext();
    for (AgentWorld & world : context.worlds)
        if (CAgent * instance = world.Find(agent)) {
            // The slot and the sight levels are cleared first, so that lookups no longer find the
            // agent and a later one with the same id does not inherit what it saw.
            world.agents[agent] = nullptr;
            world.sightLevels.RemoveAgent(agent);
            delete instance;
        }
    context.tracker.OnRemove(agent);
}

// Notifications that handlers post are delivered in the same flush; those that these cause, in the next one.
void AgentNotifyQueue::Flush() {
    // Limits the work of one flush when handlers keep answering notifications with new ones.
    constexpr u32 MAX_PASSES = 2;
    // A handler may cause another flush. That call returns at once, and the outer loop goes on
    // with the delivery.
    if (std::exchange(m_isFlushing, true)) return;
    for (u32 pass = 0; pass < MAX_PASSES && !m_pending.IsEmpty(); ++pass) {
        // Handlers post to the pending list while this one is read, so its entries do not move
        // during the loop.
        std::swap(m_pending, m_inDelivery);
        for (u32 i = 0; i < m_inDelivery.Count(); ++i) {
            const Entry entry = m_inDelivery[i];
            entry.func(entry.msg);
            // The agent is deleted only after its handler has returned, so the handler can still
            // use it.
            if (entry.msg.code == NOTIFY_DESTROY) DeleteAgent(entry.msg.targetAgent);
        }
        // Must be empty before the next swap, or delivered entries would become pending again.
        m_inDelivery.Clear();
    }
    m_isFlushing = false;
}

// --- visibility between agents

void AgentSights::Set(u32 viewer, u32 target, u32 level) {
    // One word holds the levels of VIEWERS_PER_ROW viewers for one target. Viewer VIEWERS_PER_ROW
    // + 3 is in row 1, shifted by 3 * LEVEL_BITS. The level must fit in LEVEL_MASK, or it would
    // change the next viewer's bits.
    const u32 row = viewer / VIEWERS_PER_ROW, shift = viewer % VIEWERS_PER_ROW * LEVEL_BITS;
    m_levels.SetWord(row, target, (m_levels.GetWord(row, target) & ~(LEVEL_MASK << shift)) | level << shift);
}

void AgentSights::RemoveAgent(u32 agent) {
    // How others see the agent, then how it sees others.
    for (u32 row = 0; row < m_levels.RowCount(); ++row) m_levels.SetWord(row, agent, 0);
    // These words are shared with the other viewers of the row, so only the agent's own bits may
    // be cleared.
    for (u32 target = 0; target < m_levels.WordCount(agent / VIEWERS_PER_ROW); ++target)
        Set(agent, target, 0);
}

// --- clocks

static bool ApplyNextUpdate() {
    auto & updates = AgentGetContext().updates;
    if (updates.empty()) return false;
    // Taken out of the queue before the call, so that the update can itself add to the queue.
    const std::function<void()> update = std::move(updates.front());
    updates.pop_front();
    update();
    return true;
}

void AgentAdvance(AgentWorldId world, u32 ms) {
    AgentGetContext().worlds[world].timers.Advance(
        ms, [] { AgentGetContext().notifications.Flush(); }, ApplyNextUpdate);
}

static constexpr u32 NORMAL_RATE = 32;

// Speed of the predicted clock, in 1/32. It slowly catches up with the server, and stops if there are no clock
// messages.
static u32 GetClockRate(const AgentContext & context) {
    // Within these limits the clock runs normally. Beyond them it changes by 1/32: at rate 33,
    // 1000 ms count as 1031.25 ms.
    constexpr i32 MAX_LAG_MS = 250, MIN_LAG_MS = -50;
    if (context.syncIdleMs >= AGENT_FREEZE_MS) return 0;
    // Falls linearly from 32 at AGENT_STALL_MS to 0 at AGENT_FREEZE_MS; halfway between them it is
    // 16. The freeze test above keeps the subtraction from going below 0.
    if (context.syncIdleMs >= AGENT_STALL_MS)
        return NORMAL_RATE - (NORMAL_RATE * context.syncIdleMs - NORMAL_RATE * AGENT_STALL_MS) /
                                 (AGENT_FREEZE_MS - AGENT_STALL_MS);
    // Slightly faster or slower, to catch up with the server's clock.
    return context.syncLagMs > MAX_LAG_MS   ? NORMAL_RATE + 1
           : context.syncLagMs < MIN_LAG_MS ? NORMAL_RATE - 1
                                            : NORMAL_RATE;
}

static void ReportStall(AgentContext * context) {
    // Compares with the previous update, so that each change is reported once and not in every
    // frame.
    const bool wasStalled = context->previousIdleMs >= AGENT_STALL_MS,
               isStalled = context->syncIdleMs >= AGENT_STALL_MS;
    if (isStalled && !wasStalled) MsgSend(context->conn, AgentClockStalled{});
    if (wasStalled && !isStalled) MsgSend(context->conn, AgentClockResumed{});
    context->previousIdleMs = context->syncIdleMs;
}

void AgentUpdate(u32 ms) {
    AgentContext & context = AgentGetContext();
    // Refuses a negative time difference that was converted to unsigned.
    if (!VERIFY(static_cast<i32>(ms) >= 0)) return;
    context.syncIdleMs = std::min(context.syncIdleMs + ms, u32{AGENT_NEVER});
    // The remainder carries fractions of a millisecond to the next call. At rate 33, 16 ms give
    // 528, which advances the clock by 16 and leaves 16; the next 16 ms give 544, which advances
    // it by 17 and leaves 0.
    const u64 scaledMs = u64{ms} * GetClockRate(context) + context.rateRemainder;
    context.rateRemainder = scaledMs % NORMAL_RATE;
    ReportStall(&context);
    context.tracker.Update(ms);
    AgentAdvance(WORLD_ASYNC, static_cast<u32>(scaledMs / NORMAL_RATE));
}

u32 AgentGetTime() { return AgentGetContext().worlds[WORLD_SYNC].timers.GetTime(); }
u32 AgentTimerSet(AgentTimer * timer, u32 time) {
    return AgentGetContext().worlds[WORLD_SYNC].timers.Link(timer, time);
}

// --- world

void AgentSetClassFactory(u32 def, AgentClassFactoryFunc factory) {
    if (VERIFY(def && def < AGENT_DEFS)) AgentGetContext().factories[def] = factory;
}

void AgentSetWorldBounds(const Rect2f & rect) {
    constexpr f32 MARGIN = 1024;
    AgentContext & context = AgentGetContext();
    if (!VERIFY(MathRectIsValid(rect))) return;
    context.bounds = {rect.x0 - MARGIN, rect.y0 - MARGIN, rect.x1 + MARGIN, rect.y1 + MARGIN};
    // Cells are stored as i8, hence the limits. Offset 1 gives the exclusive end: a coordinate at
    // 2.5 cells becomes first cell 2 or end cell 3.
    const auto toCell = [](f32 coord, i32 offset) {
        return static_cast<i8>(std::clamp(MathFloorToInt(coord / AgentGrid::CELL_SIZE) + offset, -128, 127));
    };
    for (AgentWorld & world : context.worlds) {
        world.grid.SetBounds({toCell(context.bounds.x0, 0), toCell(context.bounds.y0, 0),
                              toCell(context.bounds.x1, 1), toCell(context.bounds.y1, 1)});
        for (CAgent * agent : world.agents)
            if (agent && agent->IsInWorld()) {
                // The agent's cells were computed for the old bounds and must be reset before it
                // enters the grid again.
                agent->ResetGridCells();
                agent->EnterOrLeaveGrid();
            }
    }
}

void AgentClearWorlds(AgentNotifyTime notifyTime) {
    // An update by 0 ms only delivers notifications.
    if (notifyTime == AGENT_NOTIFY_NOW) AgentUpdate(0);
    for (AgentWorld & world : AgentGetContext().worlds)
        for (u32 agent = world.agents.Count(); agent--;)
            if (world.agents[agent]) world.agents[agent]->Remove();
    // Delivers the notifications of the removals; agents are deleted as their NOTIFY_DESTROY is
    // handled.
    if (notifyTime == AGENT_NOTIFY_NOW) AgentUpdate(0);
}

void AgentRemoveAll() {
    AgentClearWorlds(AGENT_NOTIFY_NOW);
    AgentGetContext().bounds = {};
    AgentGetContext().previousIdleMs = 0;  // the next server has not been notified of a stall
}

void AgentResyncAll() {
    AgentContext & context = AgentGetContext();
    for (const CAgent * agent : context.worlds[WORLD_ASYNC].agents)
        if (agent) context.tracker.ReturnControlToServer(agent->id);
}

void AgentSuppressSyncWarnings() { AgentGetContext().isServerMapDifferent = true; }

// --- queries

static CAgent * FindPredictedAgent(u32 agent) {
    // An agent that is being destroyed is still in the table, but counts as missing for queries
    // and movement calls.
    CAgent * instance = AgentFind(WORLD_ASYNC, agent);
    return instance && !instance->IsDestroying() ? instance : nullptr;
}
static u32 GetPredictedTime() { return AgentGetContext().worlds[WORLD_ASYNC].timers.GetTime(); }

bool AgentValidate(u32 agent) { return FindPredictedAgent(agent) != nullptr; }

bool AgentGetDef(u32 agent, u32 * def, void ** object) {
    // Uses the server world and does not exclude agents that are being destroyed. If none is
    // found, both outputs are cleared.
    const CAgent * instance = AgentFind(WORLD_SYNC, agent);
    *def = instance ? instance->def : 0;
    *object = instance ? instance->client.object : nullptr;
    return instance != nullptr;
}

AgentPoint AgentGetPoint(u32 agent) {
    const CAgent * instance = FindPredictedAgent(agent);
    return instance ? instance->PointAt(GetPredictedTime()) : AgentPoint{};
}
Coord2f AgentGetPosition(u32 agent) {
    const AgentPoint point = AgentGetPoint(agent);
    return {point.x, point.y};
}
Coord2f AgentGetVelocity(u32 agent) {
    const CAgent * instance = FindPredictedAgent(agent);
    return instance ? instance->Velocity() : Coord2f{};
}
Coord2f AgentGetFacing(u32 agent) {
    const CAgent * instance = FindPredictedAgent(agent);
    return instance ? instance->FacingAt(GetPredictedTime()) : Coord2f{1, 0};
}
u32 AgentGetTeamToken(u32 agent) {
    const CAgent * instance = FindPredictedAgent(agent);
    return instance ? instance->TeamToken() : 0;
}

// --- movement

void AgentMoveToPoint(u32 agent, const AgentPoint & target, f32 moveSpeed, u32 facing, u32 notifyParam) {
    CAgent * instance = FindPredictedAgent(agent);
    // The comparisons also reject a NaN speed.
    if (!VERIFY(instance && AgentIsValidPoint(target) && moveSpeed >= AGENT_MIN_MOVE_SPEED &&
                moveSpeed <= AGENT_MAX_MOVE_SPEED))
        return;
    AgentGetContext().tracker.StartPlayerControl(agent);
    instance->SetMoveSpeed(moveSpeed, facing & AGENT_FACING_MASK);
    // Set before the move starts, because a move that ends at once already sends this value.
    instance->moveNotifyParam = notifyParam;
    instance->MoveTo(AgentClamp(target));
}

void AgentStop(u32 agent, u32 notifyParam) {
    CAgent * instance = FindPredictedAgent(agent);
    if (!VERIFY(instance)) return;
    AgentGetContext().tracker.StartPlayerControl(agent);
    instance->moveNotifyParam = notifyParam;
    instance->Stop();
}

void AgentSetFacing(u32 agent, const Coord2f & direction, u32 facing) {
    CAgent * instance = FindPredictedAgent(agent);
    if (!VERIFY(instance && !(facing & ~AGENT_FACING_MASK))) return;
    AgentGetContext().tracker.SetControlledAgent(agent);
    instance->SetFacing(direction, facing);
}

void AgentLookAt(u32 agent, u32 other) {
    CAgent * instance = FindPredictedAgent(agent);
    if (!instance || instance->IsMoving() || !FindPredictedAgent(other)) return;
    const Coord2f position = AgentGetPosition(agent), otherPosition = AgentGetPosition(other);
    const f32 x = otherPosition.x - position.x, y = otherPosition.y - position.y, distance = std::hypot(x, y);
    // Agents at the same position give no direction, and dividing by 0 would give NaN. An offset
    // of (3, 4) has distance 5 and gives (0.6, 0.8).
    if (distance > 0) instance->SetFacing({x / distance, y / distance}, AGENT_FACING_AHEAD);
}

void AgentRotate(u32 agent, f32 targetAngle, f32 rate, u32 notifyParam) {
    CAgent * instance = FindPredictedAgent(agent);
    // Infinity is allowed, as it means endless rotation; NaN is not.
    if (!VERIFY(instance && !std::isnan(targetAngle) && rate > 0)) return;
    AgentGetContext().tracker.SetControlledAgent(agent);
    instance->rotateNotifyParam = notifyParam;
    instance->Rotate(targetAngle, AgentClampRate(rate));
}

void AgentStopRotation(u32 agent, u32 notifyParam) {
    CAgent * instance = FindPredictedAgent(agent);
    if (!VERIFY(instance)) return;
    instance->rotateNotifyParam = notifyParam;
    instance->StopRotation();
}

void AgentTrackRelease(u32 agent) { AgentGetContext().tracker.ReturnControlToServer(agent); }
