// evtqueue.h - events on their way: any thread appends, the context's own thread reads.
//
// Events lie back to back in blocks. A reader takes all blocks at once and reads them without the lock,
// while producers go on in new ones; what it leaves unread goes back in front of them. Blocks are used
// again, so that posting copies but does not allocate.
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "engine/event/event.h"

struct EventQueueBlock;

struct EventEntry {
    u32 id;
    u32 bytes;
    bool isSource;
    const void * data;  // aligned for any type
};

class EventQueue {
public:
    EventQueue() = default;
    ~EventQueue() { Close(); }
    EventQueue(const EventQueue &) = delete;
    EventQueue & operator=(const EventQueue &) = delete;

    // The payload is the two pieces back to back. False when the queue is closed: EVENT_QUIT is the last
    // event that it takes.
    bool Append(u32 id, bool isSource, const void * data, u32 bytes, const void * more = nullptr,
                u32 moreBytes = 0);
    bool IsEmpty() const { return !m_pending.load(std::memory_order_acquire); }  // without the lock
    bool IsClosed();
    void Close();           // takes no more, and forgets what nobody has read
    u32 GetWaitingBytes();  // of events that nobody reads yet, with their headers

private:
    friend class EventQueueReader;
    EventQueueBlock * TakeBlock(u32 bytes);
    void Recycle(EventQueueBlock * block);

    CritSect m_lock;
    std::atomic<bool> m_pending = false;
    bool m_isClosed = false;
    EventQueueBlock * m_head = nullptr;  // unread, the oldest first
    EventQueueBlock * m_tail = nullptr;
    EventQueueBlock * m_free = nullptr;
};

class EventQueueReader {  // lives on the reading thread's stack
public:
    explicit EventQueueReader(EventQueue * queue);
    ~EventQueueReader();  // gives back what was not read
    EventQueueReader(const EventQueueReader &) = delete;
    EventQueueReader & operator=(const EventQueueReader &) = delete;

    bool Next(EventEntry * entry);  // its data stays until the next call
    void PutBack();                 // the event just read comes again

private:
    EventQueue * m_queue;
    EventQueueBlock * m_head;
    EventQueueBlock * m_tail;
    u32 m_last = 0;  // where the event just read begins
};
