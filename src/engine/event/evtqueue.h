// evtqueue.h - a queue of events: any thread appends, the context's thread reads.
//
// Events are stored contiguously in blocks. A reader takes all blocks and reads them without a lock, while other
// threads append to new ones; unread blocks are put back in front. Blocks are reused, to avoid allocations.
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "engine/event/event.h"

struct EventQueueBlock;

struct EventEntry {
    u32 id;
    u32 bytes = 0;
    bool isExternal = false;
    const void * data = nullptr;  // in the queue: aligned for any type
};

class EventQueue {
public:
    EventQueue() = default;
    ~EventQueue() { Close(); }
    EventQueue(const EventQueue &) = delete;
    EventQueue & operator=(const EventQueue &) = delete;

    // Copies the event. Its data is that of the entry, followed by `extraData`. False: the queue is closed. EVENT_QUIT is
    // the last event that it accepts.
    bool Append(const EventEntry & entry, const void * extraData = nullptr, u32 extraBytes = 0);
    bool IsEmpty() const { return !m_hasEntries.load(std::memory_order_acquire); }  // does not need the lock
    bool IsClosed();
    void Close();          // rejects new events, and discards unread ones
    u32 GetUnreadBytes();  // size of unread events, including their headers

private:
    friend class EventQueueReader;
    EventQueueBlock * AddBlock(u32 bytes);
    void RecycleBlock(EventQueueBlock * block);

    CritSect m_lock;
    std::atomic<bool> m_hasEntries = false;
    bool m_isClosed = false;
    EventQueueBlock * m_head = nullptr;  // unread blocks, the oldest first
    EventQueueBlock * m_tail = nullptr;
    EventQueueBlock * m_freeBlocks = nullptr;
};

class EventQueueReader {  // lives on the reading thread's stack
public:
    explicit EventQueueReader(EventQueue * queue);
    ~EventQueueReader();  // puts unread events back
    EventQueueReader(const EventQueueReader &) = delete;
    EventQueueReader & operator=(const EventQueueReader &) = delete;

    bool Next(EventEntry * entry);  // the data is valid until the next call
    void PutBackLastEntry();        // the next call of Next returns the same event again

private:
    EventQueue * m_queue;
    EventQueueBlock * m_head;
    EventQueueBlock * m_tail;
    u32 m_lastOffset = 0;  // offset of the event that was read last
};
