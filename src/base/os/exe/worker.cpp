#include "base/os/exe/worker.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "base/rtl/mem.h"
#include <utility>

static constexpr u32 WORKERS = 3;
static constexpr u32 DRAIN_STEP_MS = 10;
static constexpr u32 ITEM_SLOTS_MIN = 256;

struct WorkWaiter {  // on the waiting thread's stack
    WorkWaiter * next;
    HostEvent event;
};

struct Worker {
    HostThread * thread;
    HostEvent wake;
    Worker * nextSleeper;
};

static CritSect s_lock;           // over everything up to the workers, and all queues
static WorkQueue * s_firstReady;  // targets whose first item a worker may begin, in turn
static WorkQueue * s_lastReady;   //
static WorkItem ** s_items;       // by the low bits of their ids; null: free
static u32 s_itemSlots;           // a power of two
static u32 s_itemCount;           //
static u32 s_lastId;              //
static bool s_isDrained;          // nothing may be posted any more
static Worker * s_sleepers;       // who fell asleep last is woken first: his caches still hold the last work
static bool s_isWakeMissed;       // everybody was awake

static Worker s_workers[WORKERS];
static std::atomic<bool> s_isEnding;
static std::atomic<bool> s_isIdleTurnTaken;   // by the one worker that runs the idle procedures
static std::atomic<bool> s_isIdlePassMissed;  // by a worker that was woken during another's turn
static std::atomic<bool> s_isQuitting;
static HostEvent s_quitEvent;

// --- ids ---

static void ItemsGrow() {
    const u32 slots = s_itemSlots ? s_itemSlots * 2 : ITEM_SLOTS_MIN;
    WorkItem ** const items = static_cast<WorkItem **>(MemAlloc(slots * sizeof(WorkItem *), MEM_FLAG_ZERO));
    for (u32 i = 0; i < s_itemSlots; ++i)
        if (s_items[i]) items[s_items[i]->id & (slots - 1)] = s_items[i];
    MemFree(s_items);
    s_items = items;
    s_itemSlots = slots;
}

static void ItemAdd(WorkItem * item) {  // an id whose place is taken is left out
    if (s_itemCount * 2 >= s_itemSlots) ItemsGrow();
    do ++s_lastId;
    while (!s_lastId || s_items[s_lastId & (s_itemSlots - 1)]);
    item->id = s_lastId;
    s_items[item->id & (s_itemSlots - 1)] = item;
    ++s_itemCount;
}

static WorkItem * ItemFind(u32 id) {
    WorkItem * const item = s_itemSlots ? s_items[id & (s_itemSlots - 1)] : nullptr;
    return item && item->id == id ? item : nullptr;
}

static void ItemRemove(WorkItem * item) {
    s_items[item->id & (s_itemSlots - 1)] = nullptr;
    --s_itemCount;
}

// --- queues ---

static void ListAdd(WorkList * list, WorkItem * item) {
    item->next = nullptr;
    (list->last ? list->last->next : list->first) = item;
    list->last = item;
}

static WorkItem * ListTake(WorkList * list, WorkItem * before = nullptr) {  // null: the first
    WorkItem ** const link = before ? &before->next : &list->first;
    WorkItem * const item = *link;
    *link = item->next;
    if (list->last == item) list->last = before;
    return item;
}

static bool QueueMayBegin(const WorkQueue * queue) {
    const WorkItem * const next = queue->waiting.first;
    if (!next || queue->isExclusive) return false;
    return next->isSlow ? !queue->sharers : next->isShared || queue->sharers == queue->slowSharers;
}

// True when a worker may begin its first item, which none could before.
static bool QueueMakeReady(WorkQueue * queue) {
    if (queue->isReady || !QueueMayBegin(queue)) return false;
    queue->isReady = true;
    queue->nextReady = nullptr;
    (s_lastReady ? s_lastReady->nextReady : s_firstReady) = queue;
    s_lastReady = queue;
    return true;
}

static WorkQueue * QueueTakeReady() {
    while (WorkQueue * const queue = s_firstReady) {
        s_firstReady = queue->nextReady;
        if (!s_firstReady) s_lastReady = nullptr;
        queue->isReady = false;
        if (QueueMayBegin(queue)) return queue;  // else a thread that waits for the item has taken it
    }
    return nullptr;
}

static void QueueForget(const WorkQueue * queue) {  // it may still stand among the ready ones, without items
    WorkQueue * before = nullptr;
    for (WorkQueue * other = s_firstReady; other != queue; other = other->nextReady) before = other;
    (before ? before->nextReady : s_firstReady) = queue->nextReady;
    if (s_lastReady == queue) s_lastReady = before;
}

static WorkItem * QueueBegin(WorkQueue * queue) {
    WorkItem * const item = ListTake(&queue->waiting);
    ListAdd(&queue->begun, item);
    queue->sharers += item->isShared;
    queue->slowSharers += item->isSlow;
    queue->isExclusive = !item->isShared;
    return item;
}

static void QueueEnd(WorkQueue * queue, const WorkItem * item) {
    queue->sharers -= item->isShared;
    queue->slowSharers -= item->isSlow;
    if (!item->isShared) queue->isExclusive = false;
    queue->isNotifying = false;
}

// For whoever waits for the item, when all before it are over. Nothing goes on beside it: he would be kept for the
// notifications of others.
static bool QueueBeginAlone(WorkQueue * queue, WorkItem * item) {
    if (queue->waiting.first != item || queue->isExclusive || queue->sharers) return false;
    item->isShared = item->isSlow = false;
    QueueBegin(queue);
    return true;
}

// The item of which its owner is to be told now, by the caller.
static WorkItem * QueueTakePerformed(WorkQueue * queue) {
    WorkItem * before = nullptr;
    const WorkItem * item = queue->begun.first;
    if (queue->isNotifying) return nullptr;
    for (; item && !item->isPerformed && item->isSlow; item = item->next)
        before = const_cast<WorkItem *>(item);
    if (!item || !item->isPerformed || (before && item->isSlow)) return nullptr;
    queue->isNotifying = true;
    return ListTake(&queue->begun, before);
}

static bool QueueDropReference(WorkQueue * queue) {  // true: the caller destroys it, outside the lock
    ASSERT(queue->references);
    if (--queue->references) return false;
    if (queue->isReady) QueueForget(queue);
    return true;
}

// --- items ---

u32 WorkPost(WorkQueue * queue, WorkItem * item) {
    u32 id;
    bool isReady;
    {
        CritSectGuard guard(&s_lock);
        ASSERT(!s_isDrained);
        ++queue->references;
        item->queue = queue;
        item->postedAt = __builtin_ia32_rdtsc();
        ItemAdd(item);
        id = item->id;
        ListAdd(&queue->waiting, item);
        isReady = QueueMakeReady(queue);
    }
    if (isReady) WorkerWake();
    return id;
}

void WorkRelease(WorkQueue * queue) {
    bool isLast;
    {
        CritSectGuard guard(&s_lock);
        isLast = QueueDropReference(queue);
    }
    if (isLast) queue->destroy(queue);
}

static void WakeWaiters(WorkItem * item) {
    while (WorkWaiter * const waiter = item->waiters) {
        item->waiters = waiter->next;
        waiter->event.Set();
    }
}

struct FinishResult {
    WorkItem * next;  // performed meanwhile: the caller tells its owner
    bool isReady;     // the queue has something for a worker now
};

// Who waits for an item is woken after its owner was told, and finds what the notification left.
static FinishResult Finish(WorkItem * item) {
    WorkQueue * const queue = item->queue;
    FinishResult result;
    bool isLast;
    {
        CritSectGuard guard(&s_lock);
        ItemRemove(item);
        WakeWaiters(item);
        QueueEnd(queue, item);
        result = {QueueTakePerformed(queue), QueueMakeReady(queue)};
        isLast = QueueDropReference(queue);
    }
    MemFree(item);
    if (isLast) queue->destroy(queue);
    return result;
}

static WorkItem * MarkPerformed(WorkItem * item) {
    CritSectGuard guard(&s_lock);
    item->isPerformed = true;
    return QueueTakePerformed(item->queue);
}

// An item that was begun. True: its queue has become ready, and no worker was woken for that.
static bool Perform(WorkItem * item) {
    item->queue->perform(item->queue, item);
    FinishResult result = {MarkPerformed(item), false};
    while (WorkItem * const done = result.next) {
        done->queue->notify(done->queue, done);
        result = Finish(done);
    }
    return result.isReady;
}

// Who posts a read mostly waits for it at once, and then has it sooner from his own hands.
static bool IsLeftToPoster(const WorkItem * item) {
    static constexpr u64 HEAD_START = 3000;  // ticks: about a microsecond
    return item->isShared && __builtin_ia32_rdtsc() - item->postedAt < HEAD_START;
}

enum TakeResult {
    TAKE_NOTHING,
    TAKE_ITEM,
    TAKE_SOON,  // there is one that its poster may want to perform
};

static TakeResult TakeNext(WorkItem ** item) {
    CritSectGuard guard(&s_lock);
    WorkQueue * const queue = QueueTakeReady();
    if (!queue) return TAKE_NOTHING;
    if (IsLeftToPoster(queue->waiting.first)) {
        QueueMakeReady(queue);
        return TAKE_SOON;
    }
    *item = QueueBegin(queue);
    QueueMakeReady(queue);
    if (s_firstReady) WorkerWake();  // more work for one worker more
    return TAKE_ITEM;
}

static bool PerformNext() {
    static constexpr u32 PAUSES = 10;  // between two looks, so that the poster gets the lock
    WorkItem * item;
    TakeResult result;
    while ((result = TakeNext(&item)) == TAKE_SOON)
        for (u32 i = 0; i < PAUSES; ++i) __builtin_ia32_pause();
    if (result == TAKE_NOTHING) return false;
    Perform(item);  // this worker looks for more by itself
    return true;
}

static bool WaiterUnlink(u32 id, const WorkWaiter * waiter) {
    CritSectGuard guard(&s_lock);
    WorkItem * const item = ItemFind(id);
    if (!item) return false;
    for (WorkWaiter ** link = &item->waiters; *link; link = &(*link)->next) {
        if (*link != waiter) continue;
        *link = waiter->next;
        return true;
    }
    return false;
}

bool WorkWait(u32 id, u32 ms) {
    WorkWaiter waiter = {};
    WorkItem * item;
    bool isOurs;
    {
        CritSectGuard guard(&s_lock);
        item = ItemFind(id);
        if (!item) return true;
        if (!ms) return false;
        AssertCanWait();  // its own queue's later items would wait for this notification
        isOurs = ms == HOST_INFINITE && QueueBeginAlone(item->queue, item);
        if (!isOurs) {
            waiter.next = item->waiters;
            item->waiters = &waiter;
        }
    }
    if (!isOurs) return waiter.event.Wait(ms) || !WaiterUnlink(id, &waiter);
    if (Perform(item)) WorkerWake();
    return true;
}

// --- threads ---

static bool HasReady() {
    CritSectGuard guard(&s_lock);
    return s_firstReady != nullptr;
}

static bool TakeIdleTurn() {
    if (!ExeIdleProcCount() || s_isIdleTurnTaken.exchange(true)) return false;
    if (HasReady())
        WorkerWake();  // the requests are the others' business now, also the one that woke this thread
    return true;
}

// Who was woken during another's turn may have been woken for something that the pass under way has looked
// past: it is run once more. True: the turn is free by now.
static bool MissIdlePass() {
    if (!ExeIdleProcCount()) return false;
    s_isIdlePassMissed = true;
    return !s_isIdleTurnTaken;
}

static void SleeperRemove(const Worker * worker) {
    for (Worker ** link = &s_sleepers; *link; link = &(*link)->nextSleeper) {
        if (*link != worker) continue;
        *link = worker->nextSleeper;
        return;
    }
}

void WorkerWake() {
    Worker * worker;
    {
        CritSectGuard guard(&s_lock);
        worker = s_sleepers;
        if (worker) s_sleepers = worker->nextSleeper;
        s_isWakeMissed |= !worker;
    }
    if (worker) worker->wake.Set();
}

static void WorkerSleep(Worker * worker, u32 ms) {
    {
        CritSectGuard guard(&s_lock);
        if (s_firstReady || std::exchange(s_isWakeMissed, false)) return;
        worker->nextSleeper = s_sleepers;
        s_sleepers = worker;
    }
    // Only who wakes it has taken it from the list, and what ends this sleep may have been meant for the last.
    worker->wake.Wait(ms);
    CritSectGuard guard(&s_lock);
    SleeperRemove(worker);
}

static u32 WorkerMain(void * param) {
    Worker * const worker = static_cast<Worker *>(param);
    const u32 number = static_cast<u32>(worker - s_workers) + 1;
    ExePreciseClock clock;
    bool hasIdleTurn = false;
    ExePreciseClockInit(&clock);
    while (!s_isEnding) {
        u32 waitMs = IDLE_NEVER;
        const bool runsIdle = hasIdleTurn || TakeIdleTurn();
        if (runsIdle) {
            waitMs = ExeRunIdleProcs(ExePreciseClockRead(&clock), number);
            hasIdleTurn = waitMs == 0;
            if (hasIdleTurn) continue;
            s_isIdleTurnTaken = false;
            if (s_isIdlePassMissed.exchange(false)) continue;
        }
        if (PerformNext() || (!runsIdle && MissIdlePass())) continue;
        WorkerSleep(worker, waitMs);
    }
    if (hasIdleTurn) s_isIdleTurnTaken = false;
    return 0;
}

void WorkerInitialize() {
    if (s_workers[WORKERS - 1].thread) return;
    s_isDrained = false;
    s_isEnding = false;
    for (Worker & worker : s_workers) worker.thread = ThreadCreate(WorkerMain, &worker, u"W9xWorker");
}

static bool Drain() {
    CritSectGuard guard(&s_lock);
    s_isDrained = s_itemCount == 0;
    return s_isDrained;
}

void WorkerDestroy(u32 ms) {
    if (!s_workers[0].thread) return;
    while (!Drain()) HostSleep(DRAIN_STEP_MS);
    s_isEnding = true;
    for (Worker & worker : s_workers) worker.wake.Set();
    for (Worker & worker : s_workers) {
        ExeThreadWaitAndClose(worker.thread, ms);
        worker.thread = nullptr;
    }
    s_sleepers = nullptr;
    s_isQuitting = false;
}

void WorkerQuit() {
    s_isQuitting = true;
    s_quitEvent.Set();
}

bool WorkerIsQuitRequested() { return s_isQuitting; }

void WorkerRun() {
    WorkerWake();
    while (s_workers[0].thread && !s_isQuitting) s_quitEvent.Wait(HOST_INFINITE);
}
