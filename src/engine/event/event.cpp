// Event contexts, their scheduler, and the steps of a context.
#include "engine/event/event.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "base/os/system/exetime.h"
#include "base/os/system/ostime.h"
#include "base/rtl/bitarray.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/event/evtinput.h"
#include "engine/event/evtplayback.h"
#include "engine/event/evtqueue.h"
#include "engine/event/evtrecord.h"
#include "engine/event/evttimer.h"
#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>

// Runs event contexts, each with its own handlers, queues, timers and clock. Workers call
// EventPump, which takes the due context out of a heap ordered by time, runs one step without
// s_lock and puts it back with its next due time. A step turns elapsed time, input and posted
// events, or a recorded stream, into calls of HandleEvent, which updates the context, records the
// event and dispatches it to the handlers. As handlers see time only through such events, a
// recording can be replayed and compared tick by tick. EVENT_QUIT makes a step the last one; the
// end of the last context quits the program.
static constexpr u32 MAX_STEP_MS = 600000;
static constexpr u32 MAX_IDLE_MS = 600000;
static constexpr u32 SPIN_MICROS = 250;  // busy-waits at the end of a frame, as no sleep is that precise
static constexpr u32 PATH_CHARS = 260;

enum EventOrigin : bool {
    LIVE,
    REPLAYED,
};
enum EventFlags : u32 {           // in addition to EventContextKind; crash reports contain them
    EVENT_FLAG_STARTED = 0x40,    // EVENT_CREATE was handled
    EVENT_FLAG_QUITTING = 0x80,   // EVENT_QUIT was handled: this step is the last
    EVENT_FLAG_REPLAYED = 0x100,  // the current event comes from a recording
    EVENT_FLAG_SOURCE = 0x200,
    EVENT_FLAG_WAITING = 0x400,  // a playback waits for the recorded time
    EVENT_FLAG_UNPACED = 0x1000,
};

// A handler, or the marker of a dispatch in progress: handlers may be added and removed meanwhile.
struct HandlerNode {
    EventHandlerProc proc = nullptr;  // null: a marker
    i32 priority = 0;
    TLink link;
};
using HandlerList = TList<HandlerNode, &HandlerNode::link>;

struct RunKey {
    u32 dueMs;
    u32 sequence;
};
struct RunOrder {  // both values wrap around
    using Key = RunKey;
    static bool Before(const RunKey & a, const RunKey & b) {
        return a.dueMs == b.dueMs ? TimeIsBefore(a.sequence, b.sequence) : TimeIsBefore(a.dueMs, b.dueMs);
    }
};

struct EventContext {
    PriQLink link;
    std::atomic<u32> flags = 0;  // only changed by the context's thread
    u32 eventFlags = 0;          // REPLAYED and SOURCE
    PropContext * propContext = nullptr;
    HandlerList handlers[EVENTS];
    EventQueue liveEvents;
    EventQueue recordedEvents;  // recorded events, for a playback
    EventTimers timers;
    EventContext * nextEnded = nullptr;

    // Real time as of the last step, while gameMs below is the time that handlers and timers work
    // with. gameMs changes only through EVENT_CREATE and EVENT_TIME, so a playback goes through
    // the recorded values.
    u32 nowMs = 0;
    u32 startMs = 0;
    // Handlers of EVENT_TICK fill this in through the event's param. The two check values are
    // recorded for comparison in a playback; waitMs limits how long the context may idle.
    EventTickResult tick = {0, 0, MAX_IDLE_MS};
    u32 gameMs = 0;
    u32 gameStartMs = 0;
    u64 frameStartMicros = 0;  // microseconds of the performance counter
    u32 worker = 0;            // the worker that runs an interactive context; 0: none yet

    // Null for a live context, and for a playback once Feed has returned false. Such a playback
    // quits as soon as recordedEvents is empty, too.
    std::unique_ptr<EventPlaybackSource> source;
    CritSect signalLock;
    BitArray signals;
    // The signal at which the replayed stream is stuck; 0 if it is not waiting for one.
    u32 waitedSignal = 0;

    std::unique_ptr<EventRecorder> recorder;
    char16_t recordPath[PATH_CHARS] = {};
    EventHideProc hideSecrets = nullptr;
    std::atomic<u32> mapId = 0;

    bool IsInteractive() const { return flags & EVENT_CONTEXT_INTERACTIVE; }
    bool IsPlayback() const { return flags & EVENT_CONTEXT_PLAYBACK; }
    bool HasSignal(u32 signal);
};

using RunHeap = PriQ<EventContext, &EventContext::link, RunOrder>;

static CritSect s_lock;  // guards the heap and s_contextCount; not held during a step
static u32 s_contextCount;
// Numbers heap insertions, wakes and calls of EventPump in one common order, so a pump can tell
// which contexts were queued after it began.
static std::atomic<u32> s_sequence;
static std::atomic<bool> s_isQuitting;
static std::atomic<u64> s_framePeriodMicros;  // microseconds; 0: no limit
static void (*s_endHook)();

// Another thread may still post to a context that has just ended, so ended contexts are closed, but never deleted.
static EventContext * s_endedContexts;

static RunHeap & GetRunHeap() {
    static RunHeap s_heap;
    return s_heap;
}

static u32 EventPump(u32 nowMs, u32 worker);

// --- waking ---

static void WakeContextLocked(EventContext * context, u32 nowMs) {
    // A context in the middle of its step is not in the heap, so nothing happens here;
    // GetNextRunMs looks at the queues and signals when it goes back. An overdue context keeps its
    // place: at 1200, one due at 5000 moves to 1200, but one due at 1100 would only be delayed by
    // a new key.
    if (context->link.IsLinked() && !TimeIsBefore(GetRunHeap().GetKey(context).dueMs, nowMs))
        GetRunHeap().Update(context, {nowMs, ++s_sequence});
}

static void WakeContext(EventContext * context) {
    const CritSectGuard guard(&s_lock);
    WakeContextLocked(context, ExeTimeGetMs());
}

static void WakeAllContextsLocked() {
    const u32 nowMs = ExeTimeGetMs();
    // Waking reorders the heap: iterate over a copy.
    TArray<EventContext *> contexts;
    for (u32 i = 0; i < GetRunHeap().Count(); ++i) contexts.Add(GetRunHeap().At(i));
    for (EventContext * context : contexts) WakeContextLocked(context, nowMs);
}

void EventQuit() {
    // PropGet comes first, as EventIsPlayback would fail its VERIFY on a thread without a context.
    // A quit requested by a replayed handler is ignored: the playback goes on to the end of its
    // stream.
    if (PropGet(PROP_EVENT) && EventIsPlayback()) return;
    const CritSectGuard guard(&s_lock);
    s_isQuitting = true;
    if (s_contextCount)
        WakeAllContextsLocked();
    else
        ExeQuit();
}

// --- handlers ---

EventContext * EventContextGetActive() {
    auto * context = PropGetPtr<EventContext>(PROP_EVENT);
    VERIFY(context);
    return context;
}

// Also guards the index into the handlers array. Timer handlers are kept in EventTimers and set
// with EventSetTimer instead.
static bool HasHandlers(u32 id) { return id < EVENTS && id != EVENT_TIMER; }

// Keeps the list in descending priority, and equal priorities in the order of their addition: with
// 10, 5, 5, 0 in the list, a new 5 goes before the 0. Markers are skipped, as their priority means
// nothing. A handler added during a dispatch still gets the current event if it lands behind the
// marker, so one with a higher priority than the running handler does not.
static void AddHandler(EventContext * context, u32 id, EventHandlerProc proc, i32 priority) {
    HandlerList & list = context->handlers[id];
    HandlerNode * next = list.Head();
    while (next && !(next->proc && next->priority < priority)) next = list.Next(next);
    auto * node = new HandlerNode;
    node->proc = proc;
    node->priority = priority;
    list.Link(node, LIST_LINK_BEFORE, next);
}

void EventSetHandler(u32 id, EventHandlerProc handler, i32 priority) {
    EventContext * context = EventContextGetActive();
    if (context && VERIFY(HasHandlers(id) && handler)) AddHandler(context, id, handler, priority);
}

void EventRemoveHandler(u32 id, EventHandlerProc handler) {
    EventContext * context = EventContextGetActive();
    if (!context || !VERIFY(HasHandlers(id) && handler)) return;
    for (HandlerNode * node : context->handlers[id])
        if (node->proc == handler) {
            // The destructor unlinks the node. The loop must not go on from a deleted node, so one
            // call removes one registration; a handler that was added twice has to be removed
            // twice.
            delete node;
            return;
        }
}

static void DispatchEvent(EventContext * context, const EventEntry & entry, EventOrigin origin = LIVE,
                          void * param = nullptr) {
    bool isStopped = false;
    const EventHdr hdr = {origin == REPLAYED, entry.isExternal, entry.id, entry.bytes, &isStopped, param};
    HandlerList & list = context->handlers[entry.id];
    HandlerNode marker;
    // The marker is the position of this dispatch in the list. It moves behind a node before that
    // node's handler is called, so the handler may delete its own node or others: the next one is
    // looked up from the marker, not from the node. The marker lives on the stack and leaves the
    // list with its scope.
    list.LinkHead(&marker);
    while (HandlerNode * node = list.Next(&marker)) {
        list.Link(&marker, LIST_LINK_AFTER, node);
        // The marker of another dispatch of the same event that is still running further up the
        // stack.
        if (!node->proc) continue;
        node->proc(&hdr, entry.data);
        if (isStopped) break;
    }
}

// --- recording ---

static void RecordEvent(EventContext * context, const EventEntry & entry) {
    if (!context->recorder) return;
    EventEntry recorded = entry;
    TArray<u8> copy;
    // The data passed to the creator is replaced in a copy, because the handlers still need the
    // original after this. It starts behind the EventCreate header, which stays as it is.
    if (entry.id == EVENT_CREATE && context->hideSecrets) {
        copy.AddArray(static_cast<const u8 *>(entry.data), entry.bytes);
        context->hideSecrets(copy.Data() + sizeof(EventCreate), entry.bytes - sizeof(EventCreate));
        recorded.data = copy.Data();
    }
    if (context->recorder->Append(recorded)) return;
    LogMsg(LOG_ERROR, "The game record exceeds its maximum size and was discarded");
    // Without a recorder, later events are not recorded and no file is saved at the end, so there
    // is no record with a gap.
    context->recorder.reset();
}

static void SaveRecord(const EventContext * context) {
    if (context->recorder->Save(context->recordPath))
        LogMsg(LOG_NOTICE, "Saved game record '%S'", context->recordPath);
    else
        LogMsg(LOG_ERROR, "Unable to save game record '%S'", context->recordPath);
}

// --- handling an event ---

// Reports a playback whose tick had another result than the recorded one.
static void CheckTickResult(EventContext * context, const void * data) {
    EventOutOfSync results;
    MemCopy(results.recorded, data, sizeof(results.recorded));
    results.live[0] = context->tick.check0;
    results.live[1] = context->tick.check1;
    if (!MemCmp(results.recorded, results.live, sizeof(results.live))) return;
    DispatchEvent(context,
                  {.id = EVENT_OUT_OF_SYNC, .bytes = sizeof(results), .isExternal = false, .data = &results});
}

static void HandleEvent(EventContext * context, const EventEntry & entry, EventOrigin origin = LIVE) {
    void * param = nullptr;
    EventInputUpdateMirror(entry.id, entry.data);
    switch (entry.id) {
    // RunStep has limited live steps already; this limit also holds for a value read from a
    // recording.
    case EVENT_TIME: context->gameMs = TimeAdvance(std::min(MemLoad<u32>(entry.data), MAX_STEP_MS)); break;
    case EVENT_CLOCK_SET:  // 0 would be a clock that has not started; a recording may contain it
        PropGetPtr<TimeContext>(PROP_TIME)->realTime = std::max(MemLoad<u64>(entry.data), u64{1});
        break;
    case EVENT_TICK:
        // Timers run before the tick's own handlers. The result is reset only after that, so a
        // tick without handlers asks for the longest wait.
        context->timers.RunDueTimers(context->gameMs);
        context->tick = {0, 0, MAX_IDLE_MS};
        param = &context->tick;
        break;
    case EVENT_CREATE: {
        const auto create = MemLoad<EventCreate>(entry.data);
        if (context->flags & EVENT_FLAG_STARTED) return;  // the recording is damaged
        TimeStartContext(create.realTime ? create.realTime : 1, create.ms);
        context->flags |= EVENT_FLAG_STARTED;
        // The common starting point from which TryReachTime measures recorded time.
        context->gameMs = context->gameStartMs = create.ms;
        break;
    }
    case EVENT_QUIT: context->flags |= EVENT_FLAG_QUITTING; break;
    case EVENT_TICK_RESULT: CheckTickResult(context, entry.data); break;
    default: break;
    }
    // Recorded before the dispatch, so that after a crash in a handler the saved record already
    // contains the event that was being handled. Events with an unknown id are recorded, too, but
    // have no handler list.
    RecordEvent(context, entry);
    if (entry.id >= EVENTS) return;
    context->eventFlags =
        (origin == REPLAYED ? EVENT_FLAG_REPLAYED : 0u) | (entry.isExternal ? EVENT_FLAG_SOURCE : 0u);
    DispatchEvent(context, entry, origin, param);
}

template <class T>
static void HandleNewEvent(EventContext * context, u32 id, const T & data) {
    HandleEvent(context,
                {.id = id, .bytes = sizeof(data), .isExternal = !context->IsPlayback(), .data = &data});
}
static void HandleQuit(EventContext * context) {
    HandleEvent(context, {.id = EVENT_QUIT, .isExternal = !context->IsPlayback()});
}

static void HandleLiveEvents(EventContext * context) {
    EventQueueReader reader(&context->liveEvents);
    // Does not stop at EVENT_QUIT: events queued behind it are still handled in this last step.
    EventEntry entry;
    while (reader.Next(&entry)) HandleEvent(context, entry);
}

// --- playback ---

bool EventContext::HasSignal(u32 signal) {
    const CritSectGuard guard(&signalLock);
    // Signal 0 counts as set, so a stream that contains it does not wait.
    return !signal || signals.Test(signal);
}

static bool IsQuitting(const EventContext * context) { return context->flags & EVENT_FLAG_QUITTING; }

// False: the recorded time of the next step has not been reached, and the context waits for it.
static bool TryReachTime(EventContext * context, u32 elapsedMs) {
    context->flags &= ~EVENT_FLAG_WAITING;
    if (context->flags & EVENT_FLAG_UNPACED) return true;
    // Both times count from the start of the context. If the game is at 1000 ms, the next recorded
    // step takes 50 ms and 1020 ms have really passed, the step is due at 1050 and the context
    // waits for 30 ms. A playback that is late goes on without waiting until it has caught up.
    const u32 recordedMs = context->gameMs - context->gameStartMs + elapsedMs;
    const u32 realMs = context->nowMs - context->startMs;
    if (!TimeIsBefore(realMs, recordedMs)) return true;
    context->tick.waitMs = recordedMs - realMs;
    context->flags |= EVENT_FLAG_WAITING;
    return false;
}

static bool TryReachSignal(EventContext * context, u32 signal) {
    context->waitedSignal = signal;
    if (!context->HasSignal(signal)) return false;
    context->waitedSignal = 0;
    return true;
}

// Replays entries up to and including one tick, so that a step of a playback covers as much as a
// live one. An entry whose time or signal has not been reached is put back, and the next step
// tries it again.
static void ReplayStream(EventContext * context) {
    EventQueueReader reader(&context->recordedEvents);
    EventEntry entry;
    while (!IsQuitting(context) && reader.Next(&entry)) {
        switch (entry.id) {
        case EVENT_TIME:
            if (!TryReachTime(context, MemLoad<u32>(entry.data))) return reader.PutBackLastEntry();
            break;
        case EVENT_TICK:
            // Live events that also apply in a playback are handled here, just before the tick, as
            // in a live step. If one of them quits, the tick is no longer run.
            HandleLiveEvents(context);
            if (IsQuitting(context)) return reader.PutBackLastEntry();
            break;
        case EVENT_SIGNAL:
            if (!TryReachSignal(context, MemLoad<u32>(entry.data))) return reader.PutBackLastEntry();
            continue;
        case EVENT_QUIT:  // a playback ends after its last event
        case EVENT_RESERVED_24: continue;
        default: break;
        }
        // A damaged recording may start with other events.
        if (entry.id != EVENT_CREATE && !(context->flags & EVENT_FLAG_STARTED)) continue;
        HandleEvent(context, entry, REPLAYED);
        if (entry.id == EVENT_TICK) return;
    }
}

// --- steps ---

static void HandleClockChange(EventContext * context) {
    constexpr u64 MAX_DIFFERENCE = 2 * TIME_UNITS_PER_SECOND;
    const u64 now = ExeTimeGetUtc(), contextTime = TimeGetRealTime();
    // The values are unsigned, so the smaller one is subtracted from the larger one. A clock that
    // is 3 seconds off in either direction is corrected, while a difference of up to 2 seconds is
    // left alone.
    if (std::max(now, contextTime) - std::min(now, contextTime) > MAX_DIFFERENCE)
        HandleNewEvent(context, EVENT_CLOCK_SET, now);
}

// Until EVENT_CREATE has started the clock, only the queue is handled. After that the order is
// fixed: time first, so that posted events are handled at the new time, then the events, then the
// tick.
static void RunLiveStep(EventContext * context, u32 elapsedMs) {
    if (!(context->flags & EVENT_FLAG_STARTED)) return HandleLiveEvents(context);
    HandleNewEvent(context, EVENT_TIME, elapsedMs);
    HandleClockChange(context);
    HandleLiveEvents(context);
    if (IsQuitting(context)) return;
    HandleNewEvent(context, EVENT_TICK, elapsedMs);
    const u32 result[2] = {context->tick.check0, context->tick.check1};
    // Only recorded, not handled: the result matters to CheckTickResult in a later playback.
    RecordEvent(context,
                {.id = EVENT_TICK_RESULT, .bytes = sizeof(result), .isExternal = true, .data = result});
}

static void RunStep(EventContext * context) {
    // The signed difference survives a wrap of the clock, and a clock that seems to run backwards
    // counts as no time. After a pause of 700000 ms, nowMs advances by all of it but the game only
    // by 600000 ms, so the rest is dropped and not caught up later.
    const i32 passedMs = static_cast<i32>(ExeTimeGetMs() - context->nowMs);
    const u32 elapsedMs = passedMs > 0 ? std::min(static_cast<u32>(passedMs), MAX_STEP_MS) : 0;
    if (passedMs > 0) context->nowMs += static_cast<u32>(passedMs);
    if (context->IsInteractive()) EventInputPump(&context->liveEvents, context->IsPlayback());
    if (s_isQuitting) return HandleQuit(context);
    if (!context->IsPlayback()) return RunLiveStep(context, elapsedMs);
    // The context is ending, even if the stream is waiting.
    if (context->liveEvents.IsClosed()) return HandleLiveEvents(context);
    if (!context->source && context->recordedEvents.IsEmpty()) return HandleQuit(context);
    ReplayStream(context);
    if (context->source && !context->source->Feed(context->recordedEvents.GetUnreadBytes()))
        context->source.reset();
}

// False: the context has ended and was destroyed.
static bool RunContextStep(EventContext * context) {
    const PropContextScope scope(context->propContext);
    RunStep(context);
    if (!IsQuitting(context)) return true;
    // Must come before PropContextDestroy, which leads to ContextDestroy, where the recorder is
    // deleted.
    if (context->recorder) SaveRecord(context);
    PropContextSet(nullptr);
    PropContextDestroy(context->propContext);
    return false;
}

// --- scheduler ---

static u64 GetMicros() { return OsPerfCounterToUs(OsPerfCounter()); }

// Without a limit the period is 0, so the result is 0 and the next frame may start at once.
static u32 GetRemainingFrameMicros(const EventContext * context) {  // of the interactive context
    const u64 passedMicros = GetMicros() - context->frameStartMicros;
    const u64 periodMicros = s_framePeriodMicros;
    return passedMicros < periodMicros ? static_cast<u32>(periodMicros - passedMicros) : 0;
}

// The planned start of a frame is one period after that of the previous one, so delays do not lower the frame rate.
static void WaitForFrameStart(EventContext * context) {
    while (GetRemainingFrameMicros(context)) {
    }
    const u64 nowMicros = GetMicros();
    const u64 periodMicros = s_framePeriodMicros;
    // With a period of 16666 and a last start at 1000000, the plan is 1016666. A frame that begins
    // at 1016700 still counts from the plan, so the next one is not late. One that begins at
    // 1040000 is more than a period behind and counts from its real start; otherwise a burst of
    // short frames would follow.
    const u64 plannedStartMicros = context->frameStartMicros + periodMicros;
    context->frameStartMicros =
        nowMicros - plannedStartMicros < periodMicros ? plannedStartMicros : nowMicros;
}

// Needs s_lock. Posts, signals and quits store their change before they take s_lock to wake the
// context, so a change during the step, when the context was not in the heap, is either seen here
// or followed by a wake.
static u32 GetNextRunMs(EventContext * context, u32 nowMs) {
    const u32 waitMs = context->tick.waitMs;
    u32 timerMs;
    // An interactive context is due again at once; the frame period in TakeDueContext slows it
    // down.
    if (context->IsInteractive() || s_isQuitting) return nowMs;
    if (context->flags & EVENT_FLAG_WAITING) return nowMs + waitMs;
    if (context->waitedSignal && !context->HasSignal(context->waitedSignal)) return nowMs + MAX_IDLE_MS;
    if (!context->recordedEvents.IsEmpty()) return nowMs;
    // The stream has run dry but may go on: EventPostStream wakes the context when there is more.
    if (context->source) return nowMs + MAX_IDLE_MS;
    if (context->IsPlayback()) return nowMs;  // the playback ends
    if (!context->liveEvents.IsEmpty()) return nowMs;
    if (context->timers.GetNextDueTime(&timerMs)) {
        const i32 remainingMs = static_cast<i32>(timerMs - context->gameMs);
        // The earlier of the tick's wish and the next timer: with waitMs 500, gameMs 2000 and a
        // timer at 2120, the context runs again in 120 ms. An overdue timer gives 0.
        return nowMs + std::min(waitMs, remainingMs > 0 ? static_cast<u32>(remainingMs) : 0);
    }
    return nowMs + waitMs;
}

// A call of EventPump.
struct PumpState {
    u32 worker;
    u32 sequence;             // contexts that have run since then wait for the next call
    u32 waitMs = IDLE_NEVER;  // result for the worker
    u32 sleepMicros = 0;      // remaining time of the interactive context's frame
    bool isInteractive = false;
};

// Removes the context that is due, and may run on this worker, from the heap. Null: `pump` has the time to wait.
static EventContext * TakeDueContext(PumpState * pump) {
    EventContext * context = GetRunHeap().Head();
    if (!context) return nullptr;
    const RunKey runKey = GetRunHeap().HeadKey();
    const u32 nowMs = ExeTimeGetMs();
    if (context->IsInteractive()) {
        // The first worker that finds the interactive context keeps it from then on. Others return
        // and try again after 1 ms.
        if (context->worker && context->worker != pump->worker) {
            pump->waitMs = 1;
            return nullptr;
        }
        context->worker = pump->worker;
        pump->isInteractive = true;
    }
    // Lets a context run at most once per pump: if the pump has number 41, a context put back with
    // 42 stops the loop, even if it is due, and the worker gets back to its other work with a wait
    // of 0. A context due in 40 ms gives a wait of 16, the maximum.
    if (!TimeIsBefore(runKey.sequence, pump->sequence) || TimeIsBefore(nowMs, runKey.dueMs)) {
        constexpr u32 MAX_WAIT_MS = 16;
        pump->waitMs = TimeIsBefore(nowMs, runKey.dueMs) ? std::min(runKey.dueMs - nowMs, MAX_WAIT_MS) : 0;
        return nullptr;
    }
    if (context->IsInteractive()) {
        const u32 remainingMicros = GetRemainingFrameMicros(context);
        if (remainingMicros > SPIN_MICROS) {
            // The context stays in the heap while the worker sleeps. With 3000 microseconds left,
            // the worker is to sleep for 2750; with 200 left, the context is taken and
            // WaitForFrameStart spins for the rest.
            pump->sleepMicros = remainingMicros - SPIN_MICROS;
            return nullptr;
        }
    }
    // Out of the heap, the context cannot be taken by a second worker, which is why its step needs
    // no lock.
    GetRunHeap().Remove(context);
    return context;
}

static void SleepMicros(u32 micros) {
    // Rounds down to whole milliseconds: of 2750 microseconds it sleeps for 2000, and the next
    // call of EventPump deals with the rest.
    if (micros >= 1000)
        ExeSleep(micros / 1000);
    else
        std::this_thread::sleep_for(std::chrono::microseconds(micros));
}

static u32 EventPump(u32, u32 worker) {
    PumpState pump = {.worker = worker, .sequence = ++s_sequence};
    for (;;) {
        EventContext * context;
        {
            const CritSectGuard guard(&s_lock);
            context = TakeDueContext(&pump);
        }
        if (!context) break;
        if (context->IsInteractive()) WaitForFrameStart(context);
        // The context was destroyed, so it must not go back into the heap.
        if (!RunContextStep(context)) continue;
        const CritSectGuard guard(&s_lock);
        GetRunHeap().Insert(context, {GetNextRunMs(context, ExeTimeGetMs()), ++s_sequence});
    }
    if (!pump.isInteractive) return pump.waitMs;
    if (pump.sleepMicros) SleepMicros(pump.sleepMicros);
    // The worker of the interactive context has already slept here, with microsecond precision,
    // and should call again at once.
    return 0;
}

// --- creation and destruction ---

static thread_local bool t_isCreating;  // only then, a new property context gets an event context

// After a crash, the recording shows the events that led to it.
static void SaveRecordAfterCrash() {
    // Does not use EventContextGetActive, whose VERIFY would fail if the crash is on a thread
    // without a context.
    const auto * context = PropGetPtr<EventContext>(PROP_EVENT);
    if (context && context->recorder) SaveRecord(context);
}

static u32 WriteReportSection(char * dest, u32 bytes) {
    const auto * context = PropGetPtr<EventContext>(PROP_EVENT);
    if (!context || !context->IsInteractive()) return 0;
    // For example, 3725 seconds are written as 01:02:05.
    const u32 seconds = (context->nowMs - context->startMs) / 1000;
    return StrPrintfA(dest, bytes, "MapId: %u\r\nFlags: 0x%x\r\nElapsedTime: %02u:%02u:%02u\r\n",
                      context->mapId.load(), context->flags | context->eventFlags, seconds / 3600,
                      seconds / 60 % 60, seconds % 60);
}

// Runs whenever the number of contexts rises from 0. The clock and the idle procedure are undone
// by ContextDestroy after the last context, but the report section and the exit step stay, so they
// are registered only once.
static void InitOnFirstContext() {
    static const bool s_isRegistered = [] {
        ErrorAddSection("Game Context", WriteReportSection);
        ErrorAddExitStep(SaveRecordAfterCrash);
        return true;
    }();
    (void)s_isRegistered;
    TimeUseContextClock();
    ExeIdleProcAdd(EventPump);
}

static uptr ContextCreate() { return t_isCreating ? reinterpret_cast<uptr>(new EventContext) : 0; }

// Counts a new context: EventQuit now waits until it has ended. False: the program is ending.
static bool RegisterContext() {
    // The check and the count share one lock with EventQuit: either the quit sees the new context
    // and waits for it, or the context is refused here.
    const CritSectGuard guard(&s_lock);
    if (s_isQuitting) return false;
    if (!s_contextCount++) InitOnFirstContext();
    return true;
}

// Called when the property context is destroyed. Frees what the context owns and closes its
// queues, so a late EventPost returns false. The last context to end also stops the pump and quits
// the program.
static void ContextDestroy(uptr value) {
    auto * context = reinterpret_cast<EventContext *>(value);
    if (context->IsInteractive()) {
        // The exchange clears the hook, so it runs once, and it runs before s_lock is taken.
        if (const auto hook = std::exchange(s_endHook, nullptr)) hook();
        const CritSectGuard guard(&s_lock);
        // The end of the interactive context ends the others, too: they are woken, and their next
        // step handles the quit.
        if (!s_isQuitting.exchange(true)) WakeAllContextsLocked();
    }
    context->source.reset();
    context->recorder.reset();
    context->timers.Clear();
    context->liveEvents.Close();
    context->recordedEvents.Close();
    for (HandlerList & list : context->handlers)
        while (HandlerNode * node = list.Head()) delete node;

    const CritSectGuard guard(&s_lock);
    if (context->link.IsLinked()) GetRunHeap().Remove(context);
    context->nextEnded = std::exchange(s_endedContexts, context);
    if (--s_contextCount) return;
    ExeIdleProcRemove(EventPump);
    TimeUseOsClock();
    ExeQuit();
}

static void PostCreateEvent(EventContext * context, const EventContextParams & params) {
    const EventCreate create = {ExeTimeGetUtc(), context->nowMs, params.bytes};
    // The queue holds the header and then the creator's data as one entry. The create handler
    // therefore runs in the context's first step, not during EventContextCreate.
    context->liveEvents.Append(
        {.id = EVENT_CREATE, .bytes = sizeof(create), .isExternal = true, .data = &create}, params.data,
        params.bytes);
}

EventContext * EventContextCreate(const EventContextParams & params) {
    // Takes ownership first, so the source is also deleted if the program is ending and no context
    // is created.
    std::unique_ptr<EventPlaybackSource> source(params.source);
    if (!RegisterContext()) return nullptr;
    PropRegisterCreate(PROP_EVENT, ContextCreate);
    PropRegisterDestroy(PROP_EVENT, ContextDestroy);
    // Set only around this call, so that property contexts created elsewhere on this thread get no
    // event context.
    t_isCreating = true;
    PropContext * propContext =
        PropContextCreate(params.kind & EVENT_CONTEXT_INTERACTIVE ? PROP_CONTEXT_INTERACTIVE : 0);
    t_isCreating = false;
    const PropContextScope scope(propContext);
    EventContext * context = EventContextGetActive();
    context->flags = params.kind;
    context->propContext = propContext;
    context->nowMs = context->startMs = ExeTimeGetMs();
    context->hideSecrets = params.hideSecrets;
    if (params.recordFile && params.recordFile[0]) {
        StrCopy(context->recordPath, params.recordFile, PATH_CHARS);
        context->recorder = std::make_unique<EventRecorder>();
    }
    if (context->IsInteractive()) EventInputReset();
    if (params.createHandler) AddHandler(context, EVENT_CREATE, params.createHandler, 0);
    context->source = std::move(source);
    if (context->source) context->source->Attach(context);
    if (!context->IsPlayback()) PostCreateEvent(context, params);  // a playback's stream contains its own
    const CritSectGuard guard(&s_lock);
    // Must be the last step of the setup: from here on, a worker may run the context.
    GetRunHeap().Insert(context, {context->nowMs, ++s_sequence});
    return context;
}

EventContext * EventContextCreateInteractive(EventHandlerProc createHandler, u32 bytes, const void * data,
                                             const char16_t * recordFile, EventHideProc hideSecrets) {
    if (!VERIFY(PropIsDefault() && createHandler)) return nullptr;
    return EventContextCreate({.kind = EVENT_CONTEXT_INTERACTIVE,
                               .createHandler = createHandler,
                               .bytes = bytes,
                               .data = data,
                               .recordFile = recordFile,
                               .hideSecrets = hideSecrets});
}

EventContext * EventContextCreatePlayback(EventHandlerProc createHandler, const char16_t * recordFile) {
    if (!VERIFY(PropIsDefault() && createHandler && recordFile)) return nullptr;
    return EventContextCreate({.kind = EVENT_CONTEXT_INTERACTIVE | EVENT_CONTEXT_PLAYBACK,
                               .createHandler = createHandler,
                               .source = EventPlaybackFileCreate(recordFile)});
}

// --- for handlers ---

void EventSetTimer(f32 seconds, EventHandlerProc handler, void * param) {
    EventContext * context = EventContextGetActive();
    // The timer counts game time, not real time, so in a playback it is due at the same tick. It
    // can only fire during a tick.
    if (context && VERIFY(handler)) context->timers.AddTimer(context->gameMs, seconds, handler, param);
}

void EventKillTimer(EventHandlerProc handler, void * param) {
    if (EventContext * context = EventContextGetActive()) context->timers.RemoveTimer(handler, param);
}

void EventPostQuit() {
    EventContext * context = EventContextGetActive();
    if (!context) return;
    // Goes through the queue, so events posted before it are handled first. Unlike EventQuit, it
    // also ends a playback.
    context->liveEvents.Append({.id = EVENT_QUIT, .isExternal = !context->IsPlayback()});
    WakeContext(context);
}

void EventCaptureMouse(u32 button) {
    EventContext * context = EventContextGetActive();
    if (context && !context->IsPlayback()) EventInputCapture(button, &context->liveEvents);
}

bool EventIsPlayback() {
    const EventContext * context = EventContextGetActive();
    return context && context->IsPlayback();
}

void EventSetMapId(u32 mapId) {
    if (EventContext * context = EventContextGetActive()) context->mapId = mapId;
}

// --- for any thread ---

bool EventPost(EventContext * context, EventPlayback playback, u32 code, const void * data, u32 bytes) {
    if (!VERIFY(context)) return false;
    if (context->liveEvents.IsClosed()) return false;
    // The stream already contains this event, so posting it again would handle it twice. The
    // caller is told that it worked, and behaves as in the live run.
    if (context->IsPlayback() && playback == EVENT_IS_RECORDED) return true;
    const EventApp event = {code, playback == EVENT_ALSO_IN_PLAYBACK, bytes};
    const EventEntry entry = {
        .id = EVENT_APP, .bytes = sizeof(event), .isExternal = !context->IsPlayback(), .data = &event};
    if (!context->liveEvents.Append(entry, data, bytes)) return false;
    // An interactive context needs no wake, as it is put back into the heap as due at once.
    if (!context->IsInteractive()) WakeContext(context);
    return true;
}

void EventSignal(EventContext * context, u32 signal) {
    if (!VERIFY(context)) return;
    // A live context only queues the signal, which marks its place in the recording. A playback
    // stops at that place until the same signal is set here; one that comes early counts, too.
    if (!context->IsPlayback()) {
        context->liveEvents.Append(
            {.id = EVENT_SIGNAL, .bytes = sizeof(signal), .isExternal = true, .data = &signal});
        return;
    }
    {
        // The lock is released before WakeContext takes s_lock. GetNextRunMs takes signalLock
        // while s_lock is held, so the opposite order here could deadlock.
        const CritSectGuard guard(&context->signalLock);
        context->signals.Set(signal);
    }
    WakeContext(context);
}

// Returns how many bytes were used. If only the first 80 of 100 bytes are complete entries, the
// result is 80, and the caller has to pass the other 20 again together with what follows them. It
// also stops at an invalid entry, or when the queue does not accept one.
u32 EventPostStream(EventContext * context, const void * entries, u32 bytes) {
    if (!VERIFY(context && entries)) return 0;
    const u8 * start = static_cast<const u8 *>(entries);
    const u8 * cursor = start;
    EventEntry entry;
    for (;;) {
        const u8 * entryStart = cursor;
        const EventRecordResult result = EventRecordParse(&entryStart, start + bytes, &entry);
        if (result == EventRecordResult::INVALID) LogMsg(LOG_ERROR, "Event log file invalid");
        if (result != EventRecordResult::ENTRY) break;
        // The recorded end of a run does not end its playback.
        if (entry.id != EVENT_QUIT && !context->recordedEvents.Append(entry)) break;
        cursor = entryStart;
    }
    WakeContext(context);
    return static_cast<u32>(cursor - start);
}

// The playback no longer waits for recorded times, but still waits for signals.
void EventSetUnpaced(EventContext * context) { context->flags |= EVENT_FLAG_UNPACED; }

void EventSetFrameRateLimit(u32 framesPerSecond) {
    // Whole microseconds: 60 frames per second give 16666. 0 removes the limit.
    s_framePeriodMicros = framesPerSecond ? 1000000 / framesPerSecond : 0;
}
void EventSetEndHook(void (*proc)()) { s_endHook = proc; }
