// worker.h - the threads that perform what is queued, and the main thread's wait for the end.
//
// Work is queued per target (a WorkQueue; every open file is one). A target's items are performed in the
// order of posting, and targets take turns. Items that only read say so: those that follow each other are
// performed at the same time, by as many workers as are free. Their owner is told of every item in the order
// of posting all the same, one after the other: who is through with a later one leaves it to the thread that
// is through with the earlier.
//
// A thread that waits without a limit for an item which nobody has begun performs it itself at once, if its turn
// has come; one that only reads may also overtake others that only read.
//
// Between two items a worker gives the idle procedures their turn; one that is kept by them for good (the event
// pump does that) leaves the rest to the others. Three workers: so two serve files while the game runs.
//
// A queue counts its owner and its items; the last of them destroys it, on whatever thread that is.
#pragma once
#include "base/os/lock.h"
#include "host/types.h"

struct WorkWaiter;
struct WorkQueue;

struct WorkItem {  // allocated with MemAlloc; freed when it is done
    WorkQueue *  queue = nullptr;
    WorkItem *   next = nullptr;
    WorkWaiter * waiters = nullptr;
    u32          id = 0;
    u64          postedAt = 0;  // in ticks of the processor
    bool         isReading = false;
    bool         isPerformed = false;  // and its owner not told yet
};

struct WorkList {  // the oldest first
    WorkItem * first = nullptr;
    WorkItem * last = nullptr;
};

struct WorkQueue {
    // All are entered without any lock.
    using ItemProc = void (*)(WorkQueue * queue, WorkItem * item);
    using DestroyProc = void (*)(WorkQueue * queue);

    ItemProc    perform = nullptr;
    ItemProc    notify = nullptr;  // tells the owner that the item is done
    DestroyProc destroy = nullptr;

    // Under the lock of the workers. An item is under way until its owner has been told.
    WorkList    waiting;  // nobody has begun them
    WorkList    begun;    // by workers
    WorkQueue * nextReady = nullptr;
    u32         references = 1;
    u32         readers = 0;          // items under way that only read
    bool        isChanging = false;   // the one item under way does more
    bool        isReady = false;      // a worker may begin the first waiting item
    bool        isNotifying = false;  // a worker tells the owner of an item
};

u32  WorkPost(WorkQueue * queue, WorkItem * item);  // gives the item's id, never 0
bool WorkWait(u32 id, u32 ms);                      // true: done, or never heard of
void WorkRelease(WorkQueue * queue);                // the owner's part

void WorkerInitialize();     // starts what is missing
void WorkerDestroy(u32 ms);  // performs everything queued, then ends the threads
void WorkerWake();           // somebody has something for an idle worker
void WorkerRun();            // until WorkerQuit, which is never lost
void WorkerQuit();
bool WorkerHasQuit();
