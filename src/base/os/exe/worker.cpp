#include "base/os/exe/worker.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "base/rtl/mem.h"
#include <utility>

static constexpr u32 WORKER_COUNT = 3;
static constexpr u32 DRAIN_POLL_MS = 10;
static constexpr u32 MIN_ITEM_SLOTS = 256;

struct WorkWaiter {  // on the stack of the waiting thread
    WorkWaiter * next;
    HostEvent event;
};

struct Worker {
    HostThread * thread;
    HostEvent wake;
    Worker * nextSleeper;
};

static CritSect s_lock;  // guards all state before s_workers, and all queues
// Queues whose first pending item a worker can begin, in the order of service.
static WorkQueue * s_firstReady;
static WorkQueue * s_lastReady;
static WorkItem ** s_items;  // hash table, indexed by the low bits of the ids; null: free slot
static u32 s_itemSlots;      // a power of two
static u32 s_itemCount;
static u32 s_lastId;
static bool s_isDrained;  // no items can be posted any more
// A stack: the last worker to fall asleep is woken first, since its CPU caches are still warm.
static Worker * s_sleepers;
static bool s_isWakeMissed;  // WorkerWake was called when no worker was asleep

static Worker s_workers[WORKER_COUNT];
static std::atomic<bool> s_isShuttingDown;
static std::atomic<bool> s_isIdleTokenTaken;  // held by the worker that runs the idle procedures
// Another worker was woken during the current pass, so one more pass is needed.
static std::atomic<bool> s_isIdlePassRequested;
static std::atomic<bool> s_isQuitting;
static HostEvent s_quitEvent;

// --- ids ---

static void ItemTableGrow() {
    const u32 slots = s_itemSlots ? s_itemSlots * 2 : MIN_ITEM_SLOTS;
    WorkItem ** const items = static_cast<WorkItem **>(MemAlloc(slots * sizeof(WorkItem *), MEM_FLAG_ZERO));
    for (u32 i = 0; i < s_itemSlots; ++i)
        if (s_items[i]) items[s_items[i]->id & (slots - 1)] = s_items[i];
    MemFree(s_items);
    s_items = items;
    s_itemSlots = slots;
}

static void ItemTableAdd(WorkItem * item) {  // skips ids whose slot is in use
    if (s_itemCount * 2 >= s_itemSlots) ItemTableGrow();
    do ++s_lastId;
    while (!s_lastId || s_items[s_lastId & (s_itemSlots - 1)]);
    item->id = s_lastId;
    s_items[item->id & (s_itemSlots - 1)] = item;
    ++s_itemCount;
}

static WorkItem * ItemTableFind(u32 id) {
    WorkItem * const item = s_itemSlots ? s_items[id & (s_itemSlots - 1)] : nullptr;
    return item && item->id == id ? item : nullptr;
}

static void ItemTableRemove(WorkItem * item) {
    s_items[item->id & (s_itemSlots - 1)] = nullptr;
    --s_itemCount;
}

// --- queues ---

static void ListAdd(WorkList * list, WorkItem * item) {
    item->next = nullptr;
    (list->last ? list->last->next : list->first) = item;
    list->last = item;
}

// Takes the item after `previous`; null: the first one.
static WorkItem * ListTakeNext(WorkList * list, WorkItem * previous = nullptr) {
    WorkItem ** const link = previous ? &previous->next : &list->first;
    WorkItem * const item = *link;
    *link = item->next;
    if (list->last == item) list->last = previous;
    return item;
}

static bool QueueCanBeginNext(const WorkQueue * queue) {
    const WorkItem * const next = queue->pending.first;
    if (!next || queue->isExclusive) return false;
    return next->isSlow ? !queue->activeSharedCount
                        : next->isShared || queue->activeSharedCount == queue->activeSlowCount;
}

// Returns true if a worker can now begin the first item, and could not before.
static bool QueueMakeReady(WorkQueue * queue) {
    if (queue->isReady || !QueueCanBeginNext(queue)) return false;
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
        if (QueueCanBeginNext(queue)) return queue;  // otherwise a waiting thread has taken the item
    }
    return nullptr;
}

// The queue may still be in the list, although it has no items.
static void QueueRemoveFromReadyList(const WorkQueue * queue) {
    WorkQueue * previous = nullptr;
    for (WorkQueue * other = s_firstReady; other != queue; other = other->nextReady) previous = other;
    (previous ? previous->nextReady : s_firstReady) = queue->nextReady;
    if (s_lastReady == queue) s_lastReady = previous;
}

static WorkItem * QueueBeginNextItem(WorkQueue * queue) {
    WorkItem * const item = ListTakeNext(&queue->pending);
    ListAdd(&queue->inProgress, item);
    queue->activeSharedCount += item->isShared;
    queue->activeSlowCount += item->isSlow;
    queue->isExclusive = !item->isShared;
    return item;
}

static void QueueOnItemEnd(WorkQueue * queue, const WorkItem * item) {
    queue->activeSharedCount -= item->isShared;
    queue->activeSlowCount -= item->isSlow;
    if (!item->isShared) queue->isExclusive = false;
    queue->isNotifying = false;
}

// Lets a thread that waits for the item perform it, if all earlier items are done. The item runs exclusively,
// otherwise the thread would also have to send the notifications of items that run in parallel.
static bool QueueBeginExclusive(WorkQueue * queue, WorkItem * item) {
    if (queue->pending.first != item || queue->isExclusive || queue->activeSharedCount) return false;
    item->isShared = item->isSlow = false;
    QueueBeginNextItem(queue);
    return true;
}

// Returns the item whose notification the caller must send now, or null.
static WorkItem * QueueTakePerformed(WorkQueue * queue) {
    WorkItem * previous = nullptr;
    const WorkItem * item = queue->inProgress.first;
    if (queue->isNotifying) return nullptr;
    // Notifications are sent in the order of the items, except that others may overtake unfinished slow ones.
    for (; item && !item->isPerformed && item->isSlow; item = item->next)
        previous = const_cast<WorkItem *>(item);
    if (!item || !item->isPerformed || (previous && item->isSlow)) return nullptr;
    queue->isNotifying = true;
    return ListTakeNext(&queue->inProgress, previous);
}

// True: the caller must destroy the queue, outside the lock.
static bool QueueDropReference(WorkQueue * queue) {
    ASSERT(queue->references);
    if (--queue->references) return false;
    if (queue->isReady) QueueRemoveFromReadyList(queue);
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
        item->postedTicks = __builtin_ia32_rdtsc();
        ItemTableAdd(item);
        id = item->id;
        ListAdd(&queue->pending, item);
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
    WorkItem * next;    // performed meanwhile: the caller must send its notification
    bool isQueueReady;  // a worker can begin the queue's next item
};

// Threads that wait for the item are woken after its notification, so that they see its effects.
static FinishResult FinishItem(WorkItem * item) {
    WorkQueue * const queue = item->queue;
    FinishResult result;
    bool isLast;
    {
        CritSectGuard guard(&s_lock);
        ItemTableRemove(item);
        WakeWaiters(item);
        QueueOnItemEnd(queue, item);
        result = {QueueTakePerformed(queue), QueueMakeReady(queue)};
        isLast = QueueDropReference(queue);
    }
    MemFree(item);
    if (isLast) queue->destroy(queue);
    return result;
}

static WorkItem * MarkAndTakePerformed(WorkItem * item) {
    CritSectGuard guard(&s_lock);
    item->isPerformed = true;
    return QueueTakePerformed(item->queue);
}

// Performs an item that is in progress. True: its queue became ready, and the caller must wake a worker if necessary.
static bool PerformItem(WorkItem * item) {
    item->queue->perform(item->queue, item);
    FinishResult result = {MarkAndTakePerformed(item), false};
    while (WorkItem * const performed = result.next) {
        performed->queue->notify(performed->queue, performed);
        result = FinishItem(performed);
    }
    return result.isQueueReady;
}

// A thread that posts a read usually waits for it immediately, and is faster performing it itself.
static bool IsReservedForPoster(const WorkItem * item) {
    static constexpr u64 RESERVED_TICKS = 3000;  // CPU ticks, about a microsecond
    return item->isShared && __builtin_ia32_rdtsc() - item->postedTicks < RESERVED_TICKS;
}

enum TakeResult {
    TAKE_NOTHING,
    TAKE_ITEM,
    TAKE_RETRY,  // the next item is reserved for its poster; try again
};

static TakeResult TakeNextItem(WorkItem ** item) {
    CritSectGuard guard(&s_lock);
    WorkQueue * const queue = QueueTakeReady();
    if (!queue) return TAKE_NOTHING;
    if (IsReservedForPoster(queue->pending.first)) {
        QueueMakeReady(queue);
        return TAKE_RETRY;
    }
    *item = QueueBeginNextItem(queue);
    QueueMakeReady(queue);
    if (s_firstReady) WorkerWake();  // wakes another worker for the remaining work
    return TAKE_ITEM;
}

static bool PerformNextItem() {
    static constexpr u32 PAUSE_COUNT = 10;  // between two attempts, so that the poster can get the lock
    WorkItem * item;
    TakeResult result;
    while ((result = TakeNextItem(&item)) == TAKE_RETRY)
        for (u32 i = 0; i < PAUSE_COUNT; ++i) __builtin_ia32_pause();
    if (result == TAKE_NOTHING) return false;
    PerformItem(item);  // the result is not needed: this worker looks for the next item anyway
    return true;
}

static bool WaiterUnlink(u32 id, const WorkWaiter * waiter) {
    CritSectGuard guard(&s_lock);
    WorkItem * const item = ItemTableFind(id);
    if (!item) return false;
    for (WorkWaiter ** link = &item->waiters; *link; link = &(*link)->next) {
        if (*link != waiter) continue;
        *link = waiter->next;
        return true;
    }
    return false;
}

bool WorkWait(u32 id, u32 timeoutMs) {
    WorkWaiter waiter = {};
    WorkItem * item;
    bool isPerformedHere;
    {
        CritSectGuard guard(&s_lock);
        item = ItemTableFind(id);
        if (!item) return true;
        if (!timeoutMs) return false;
        AssertCanWait();  // waiting in a notification would block the later items of its queue
        isPerformedHere = timeoutMs == HOST_INFINITE && QueueBeginExclusive(item->queue, item);
        if (!isPerformedHere) {
            waiter.next = item->waiters;
            item->waiters = &waiter;
        }
    }
    if (!isPerformedHere) return waiter.event.Wait(timeoutMs) || !WaiterUnlink(id, &waiter);
    if (PerformItem(item)) WorkerWake();
    return true;
}

// --- threads ---

static bool HasReady() {
    CritSectGuard guard(&s_lock);
    return s_firstReady != nullptr;
}

static bool TryTakeIdleToken() {
    if (!ExeIdleProcCount() || s_isIdleTokenTaken.exchange(true)) return false;
    if (HasReady())
        WorkerWake();  // other workers must take over the requests, including the one that woke this thread
    return true;
}

// A worker that is woken while another one runs the idle procedures may have been woken for a procedure that this
// pass has already called. So it requests one more pass. Returns true if the idle token is free again.
static bool RequestIdlePass() {
    if (!ExeIdleProcCount()) return false;
    s_isIdlePassRequested = true;
    return !s_isIdleTokenTaken;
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
    // A worker that wakes up by timeout is still in the list. If WorkerWake has removed it, its event may also be set
    // for the next sleep.
    worker->wake.Wait(ms);
    CritSectGuard guard(&s_lock);
    SleeperRemove(worker);
}

static u32 WorkerThreadMain(void * param) {
    Worker * const worker = static_cast<Worker *>(param);
    const u32 workerNumber = static_cast<u32>(worker - s_workers) + 1;
    ExePreciseClock clock;
    bool hasIdleToken = false;
    ExePreciseClockInit(&clock);
    while (!s_isShuttingDown) {
        u32 waitMs = IDLE_NEVER;
        const bool hasRunIdleProcs = hasIdleToken || TryTakeIdleToken();
        if (hasRunIdleProcs) {
            waitMs = ExeRunIdleProcs(ExePreciseClockRead(&clock), workerNumber);
            hasIdleToken = waitMs == 0;
            if (hasIdleToken) continue;
            s_isIdleTokenTaken = false;
            if (s_isIdlePassRequested.exchange(false)) continue;
        }
        if (PerformNextItem() || (!hasRunIdleProcs && RequestIdlePass())) continue;
        WorkerSleep(worker, waitMs);
    }
    if (hasIdleToken) s_isIdleTokenTaken = false;
    return 0;
}

void WorkerInitialize() {
    if (s_workers[WORKER_COUNT - 1].thread) return;
    s_isDrained = false;
    s_isShuttingDown = false;
    for (Worker & worker : s_workers) worker.thread = ThreadCreate(WorkerThreadMain, &worker, u"W9xWorker");
}

static bool UpdateIsDrained() {
    CritSectGuard guard(&s_lock);
    s_isDrained = s_itemCount == 0;
    return s_isDrained;
}

void WorkerDestroy(u32 timeoutMs) {
    if (!s_workers[0].thread) return;
    while (!UpdateIsDrained()) HostSleep(DRAIN_POLL_MS);
    s_isShuttingDown = true;
    for (Worker & worker : s_workers) worker.wake.Set();
    for (Worker & worker : s_workers) {
        ExeThreadWaitAndClose(worker.thread, timeoutMs);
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
