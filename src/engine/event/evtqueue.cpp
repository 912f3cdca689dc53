/*
 * A queue that many threads can fill and a reader empties, stored as a list of blocks with packed
 * entries. Append copies an entry into the last block under the lock. An EventQueueReader takes
 * the whole list at once and walks it without the lock, while new entries go to other blocks. Used
 * blocks return to the free list for AddBlock, and the reader's destructor puts unread ones back
 * in front, which keeps the order.
 */
#include "engine/event/evtqueue.h"
#include "base/rtl/mem.h"
#include <utility>

static constexpr u32 BLOCK_BYTES = 8192;
static constexpr u32 BLOCK_SIZE_STEP = 1024;  // sizes of larger blocks are multiples of this
static constexpr u32 ENTRY_ALIGN = 8;

// The entries follow directly behind this header. readOffset <= endOffset <= size holds at all
// times.
struct EventQueueBlock {
    EventQueueBlock * next;
    u32 readOffset;
    u32 endOffset;
    u32 size;
    u32 padding;
    u8 * Data() { return reinterpret_cast<u8 *>(this + 1); }
};
static_assert(sizeof(EventQueueBlock) % ENTRY_ALIGN == 0);

struct EventEntryHeader {
    u16 id;
    u16 isExternal;
    u32 bytes;
};

// Header and payload, rounded up to 8. A payload of 12 takes 8 + 12 = 20, so 24 bytes; an empty
// one takes 8.
static u32 GetEntrySize(u32 payload) {
    return (sizeof(EventEntryHeader) + payload + ENTRY_ALIGN - 1) & ~(ENTRY_ALIGN - 1);
}

static void DeleteBlocks(EventQueueBlock * block) {
    while (block) {
        EventQueueBlock * next = block->next;
        MemFree(block);
        block = next;
    }
}

void EventQueue::Close() {
    const CritSectGuard guard(&m_lock);
    m_isClosed = true;
    DeleteBlocks(std::exchange(m_head, nullptr));
    DeleteBlocks(std::exchange(m_freeBlocks, nullptr));
    m_tail = nullptr;
    m_hasEntries.store(false, std::memory_order_release);
}

bool EventQueue::IsClosed() {
    const CritSectGuard guard(&m_lock);
    return m_isClosed;
}

// Includes entry headers and padding, but not the blocks that a reader has taken.
u32 EventQueue::GetUnreadBytes() {
    const CritSectGuard guard(&m_lock);
    u32 bytes = 0;
    for (const EventQueueBlock * block = m_head; block; block = block->next)
        bytes += block->endOffset - block->readOffset;
    return bytes;
}

// Call with the lock held. Takes the first free block that is large enough, or allocates one: 9000
// bytes need 9 steps, so 9216.
EventQueueBlock * EventQueue::AddBlock(u32 bytes) {
    EventQueueBlock ** freeLink = &m_freeBlocks;
    while (*freeLink && (*freeLink)->size < bytes) freeLink = &(*freeLink)->next;
    EventQueueBlock * block = *freeLink;
    if (block) {
        *freeLink = block->next;
    } else {
        const u32 size = bytes <= BLOCK_BYTES
                             ? BLOCK_BYTES
                             : (bytes + BLOCK_SIZE_STEP - 1) / BLOCK_SIZE_STEP * BLOCK_SIZE_STEP;
        block = static_cast<EventQueueBlock *>(MemAlloc(sizeof(EventQueueBlock) + size));
        block->size = size;
    }
    block->next = nullptr;
    block->readOffset = block->endOffset = 0;
    if (m_tail)
        m_tail->next = block;
    else
        m_head = block;
    return m_tail = block;
}

void EventQueue::RecycleBlock(EventQueueBlock * block) {
    const CritSectGuard guard(&m_lock);
    block->next = m_freeBlocks;
    m_freeBlocks = block;
}

bool EventQueue::Append(const EventEntry & entry, const void * extraData, u32 extraBytes) {
    // Recorded sizes have 16 bits: longer events could not be played back.
    if (!VERIFY((!entry.bytes || entry.data) && (!extraBytes || extraData) &&
                u64{entry.bytes} + extraBytes < 0x10000))
        return false;
    const u32 size = GetEntrySize(entry.bytes + extraBytes);
    const CritSectGuard guard(&m_lock);
    if (m_isClosed) return false;
    // Set in the same locked step that adds EVENT_QUIT, so no other thread can append behind it.
    m_isClosed = entry.id == EVENT_QUIT;

    EventQueueBlock * block = m_tail;
    // An entry is never split: if it does not fit, the rest of the block stays unused.
    if (!block || block->size - block->endOffset < size) block = AddBlock(size);
    u8 * entryData = block->Data() + block->endOffset;
    MemStore(entryData,
             EventEntryHeader{static_cast<u16>(entry.id), entry.isExternal, entry.bytes + extraBytes});
    MemCopy(entryData + sizeof(EventEntryHeader), entry.data, entry.bytes);
    MemCopy(entryData + sizeof(EventEntryHeader) + entry.bytes, extraData, extraBytes);
    block->endOffset += size;
    // The flag changes only under the lock, together with the list.
    m_hasEntries.store(true, std::memory_order_release);
    return true;
}

EventQueueReader::EventQueueReader(EventQueue * queue) : m_queue(queue) {
    EventQueueBlock * unusedBlocks = nullptr;
    {
        const CritSectGuard guard(&queue->m_lock);
        // Limits an idle queue to the blocks of one burst.
        if (queue->m_head) std::swap(unusedBlocks, queue->m_freeBlocks);
        m_head = std::exchange(queue->m_head, nullptr);
        m_tail = std::exchange(queue->m_tail, nullptr);
        queue->m_hasEntries.store(false, std::memory_order_release);
    }
    // Freed after the lock is released, so that posting threads do not wait for it.
    DeleteBlocks(unusedBlocks);
}

EventQueueReader::~EventQueueReader() {
    while (m_head && m_head->readOffset == m_head->endOffset) {
        EventQueueBlock * next = m_head->next;
        m_queue->RecycleBlock(m_head);
        m_head = next;
    }
    if (!m_head) return;
    // Returns the unread blocks to the front of the queue.
    const CritSectGuard guard(&m_queue->m_lock);
    // Events posted in the meantime are newer, so they go behind the returned blocks. If there are
    // none, the reader's last block also becomes the queue's tail.
    m_tail->next = m_queue->m_head;
    if (!m_queue->m_tail) m_queue->m_tail = m_tail;
    m_queue->m_head = m_head;
    m_queue->m_hasEntries.store(true, std::memory_order_release);
}

// A block is recycled only by the call after its last entry. The data of an entry thus stays valid
// until the next call, and PutBackLastEntry still finds its block.
bool EventQueueReader::Next(EventEntry * entry) {
    while (m_head && m_head->readOffset == m_head->endOffset) {
        EventQueueBlock * next = m_head->next;
        m_queue->RecycleBlock(m_head);
        m_head = next;
    }
    if (!m_head) return false;
    m_lastOffset = m_head->readOffset;
    const u8 * entryData = m_head->Data() + m_lastOffset;
    const auto header = MemLoad<EventEntryHeader>(entryData);
    *entry = {header.id, header.bytes, header.isExternal != 0, entryData + sizeof(EventEntryHeader)};
    m_head->readOffset += GetEntrySize(header.bytes);
    return true;
}

// Only valid after Next has returned true, and before it is called again. The entry is then the
// next one to be read, by this reader or a later one.
void EventQueueReader::PutBackLastEntry() { m_head->readOffset = m_lastOffset; }
