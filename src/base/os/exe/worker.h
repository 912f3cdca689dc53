// worker.h - the threads that perform what is queued, and the main thread's wait for the end.
//
// Work is queued per target (a WorkQueue; every open file is one), and targets take turns. A target's items
// begin in the order of posting, each when the one before is over, its notification included. Only shared items
// (reads, and flushes that change nothing) that follow each other are performed at the same time, by as many workers as
// are free. Their owner is told of them in the order of posting all the same, one after the other: who is through with a
// later one leaves it to the thread that is through with the earlier. A flush that the disk still works on holds back none
// but other flushes: nobody who wants to see something waits for what others keep, or for who waits for them.
//
// A thread that waits without a limit for the very next item of a queue performs it itself, and saves the way to a
// worker and back.
//
// Between two items a worker gives the idle procedures their turn; one that is kept by them for good (the event
// pump does that) leaves the rest to the others. Three workers: so two serve files while the game runs.
//
// A queue counts its owner and its items; the last of them destroys it, on whatever thread that is.
#pragma once
#include "base/os/system/lock.h"
#include "host/types.h"

struct WorkWaiter;
struct WorkQueue;

struct WorkItem {  // allocated with MemAlloc; freed when it is done
    WorkQueue * queue = nullptr;
    WorkItem * next = nullptr;
    WorkWaiter * waiters = nullptr;
    u32 id = 0;
    u64 postedAt = 0;  // in ticks of the processor
    bool isShared = false;
    bool isSlow = false;       // shared; none but other slow ones wait for it
    bool isPerformed = false;  // and its owner not told yet
};

struct WorkList {  // the oldest first
    WorkItem * first = nullptr;
    WorkItem * last = nullptr;
};

struct WorkQueue {
    // All are entered without any lock.
    using ItemProc = void (*)(WorkQueue * queue, WorkItem * item);
    using DestroyProc = void (*)(WorkQueue * queue);

    ItemProc perform = nullptr;
    ItemProc notify = nullptr;  // tells the owner that the item is done
    DestroyProc destroy = nullptr;

    // Under the lock of the workers. An item is under way until its owner has been told.
    WorkList waiting;  // nobody has begun them
    WorkList begun;    // and nobody tells their owner yet
    WorkQueue * nextReady = nullptr;
    u32 references = 1;
    u32 sharers = 0;           // shared items under way
    u32 slowSharers = 0;       // of these, the slow ones
    bool isExclusive = false;  // one that is not shared is under way
    bool isReady = false;      // a worker may begin the first waiting item
    bool isNotifying = false;  // a thread tells the owner of an item
};

u32 WorkPost(WorkQueue * queue, WorkItem * item);  // gives the item's id, never 0
bool WorkWait(u32 id, u32 ms);                     // true: done, or never heard of
void WorkRelease(WorkQueue * queue);               // the owner's part

void WorkerInitialize();     // starts what is missing
void WorkerDestroy(u32 ms);  // performs everything queued, then ends the threads
void WorkerWake();           // somebody has something for an idle worker
void WorkerRun();            // until WorkerQuit, which is never lost
void WorkerQuit();
bool WorkerIsQuitRequested();
