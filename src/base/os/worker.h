// worker.h - the threads that perform what is queued, and the main thread's wait for the end.
//
// Work is queued per target (a WorkQueue; every open file is one). A target's items are performed one
// after the other, in the order of posting, and targets take turns. Between two items a worker gives the
// idle procedures their turn; one that is kept by them for good (the event pump does that) leaves the rest
// to the others. Three workers: so two serve files while the game runs.
//
// An item that only reads says so. A thread that waits for such an item, which nobody has begun, performs
// it itself at once, unless something before it in its queue is no mere reading.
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
};

struct WorkQueue {
    using PerformProc = void (*)(WorkQueue * queue, WorkItem * item);  // entered without any lock
    using DestroyProc = void (*)(WorkQueue * queue);

    PerformProc perform = nullptr;
    DestroyProc destroy = nullptr;

    // Under the lock of the workers.
    WorkItem *  first = nullptr;
    WorkItem *  last = nullptr;
    WorkQueue * nextReady = nullptr;
    u32         references = 1;
    u32         ahead = 0;          // items that waiting threads perform now
    bool        isReady = false;    // a worker may begin the first item
    bool        isServed = false;   // a worker performs an item of it now
    bool        isReading = false;  // and that one only reads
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
