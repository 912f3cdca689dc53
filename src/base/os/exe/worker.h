// worker.h - the worker threads, and the main thread's wait for the end of the program.
//
// Work items are queued per target (a WorkQueue, for instance one per open file); the queues take turns. The items of
// a queue begin in the order in which they were posted, each after the previous one is done, including its
// notification. Only consecutive shared items (reads, and flushes that keep the file's size) are performed in
// parallel, by all free workers. Their notifications are still sent in order and one at a time: a thread that has
// finished a later item leaves its notification to the thread with the earlier one. A slow item (a flush) only delays
// other slow items, so that reading never waits for data to reach the disk.
//
// A thread that waits without a timeout for the next item of a queue performs it itself, which avoids switching to a
// worker and back.
//
// Between items, one worker at a time runs the idle procedures. The event loop can occupy that worker permanently;
// the others then perform the items. There are three workers, so two of them serve files during the game.
//
// References to a queue are held by its owner and by its items. The last one destroys it, on any thread.
#pragma once
#include "base/os/system/lock.h"
#include "host/types.h"

struct WorkWaiter;
struct WorkQueue;

struct WorkItem {  // allocated with MemAlloc, and freed by the workers
    WorkQueue * queue = nullptr;
    WorkItem * next = nullptr;
    WorkWaiter * waiters = nullptr;
    u32 id = 0;
    u64 postedTicks = 0;  // CPU time-stamp counter
    bool isShared = false;
    bool isSlow = false;       // only for shared items: delays only other slow items
    bool isPerformed = false;  // performed, but its notification was not sent yet
};

struct WorkList {  // oldest first
    WorkItem * first = nullptr;
    WorkItem * last = nullptr;
};

struct WorkQueue {
    // All procedures are called without a lock.
    using ItemProc = void (*)(WorkQueue * queue, WorkItem * item);
    using DestroyProc = void (*)(WorkQueue * queue);

    ItemProc perform = nullptr;
    ItemProc notify = nullptr;  // notifies the owner that the item is done
    DestroyProc destroy = nullptr;

    // Guarded by the workers' lock. An item is active until its notification has returned.
    WorkList pending;     // not begun yet
    WorkList inProgress;  // begun, but their notification was not started yet
    WorkQueue * nextReady = nullptr;
    u32 references = 1;
    u32 activeSharedCount = 0;  // number of active shared items
    u32 activeSlowCount = 0;    // number of active slow items; included in activeSharedCount
    bool isExclusive = false;   // an item that is not shared is active
    bool isReady = false;       // in the list of ready queues: a worker can begin the first pending item
    bool isNotifying = false;   // a thread is sending a notification
};

u32 WorkPost(WorkQueue * queue, WorkItem * item);  // returns the item's id, which is never 0
bool WorkWait(u32 id, u32 timeoutMs);              // true: done, or the id is unknown
void WorkRelease(WorkQueue * queue);               // releases the owner's reference

void WorkerInitialize();            // starts the threads if they are not running
void WorkerDestroy(u32 timeoutMs);  // performs all queued items, then ends the threads
void WorkerWake();                  // wakes one idle worker
void WorkerRun();                   // waits for WorkerQuit, which may also have been called before
void WorkerQuit();
bool WorkerIsQuitRequested();
