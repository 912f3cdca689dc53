// priq.h - intrusive priority queues: binary heaps whose links are members of the elements.
//
//     struct Timer { PriQLink link; };
//     PriQ<Timer, &Timer::link, PriQTime> timers;  // the earliest time first, across the clock's wrap
//
// The queue does not own its elements; remove an element before you destroy it. The keys are stored in the heap's
// array, so comparing does not touch the elements.
#pragma once
#include "base/rtl/array.h"

struct PriQTime {  // milliseconds that may wrap around; the earliest first
    using Key = u32;
    static bool Before(u32 a, u32 b) { return static_cast<i32>(a - b) < 0; }
};
struct PriQMaxU32 {
    using Key = u32;
    static bool Before(u32 a, u32 b) { return a > b; }
};
struct PriQMaxFloat {
    using Key = f32;
    static bool Before(f32 a, f32 b) { return a > b; }
};
struct PriQMinFloat {
    using Key = f32;
    static bool Before(f32 a, f32 b) { return a < b; }
};

struct PriQLink {
    static constexpr u32 NONE = ~0u;
    bool IsLinked() const { return index != NONE; }
    u32 index = NONE;
};

template <class T, PriQLink T::* LINK, class Order>
class PriQ {
public:
    using Key = typename Order::Key;

    u32 Count() const { return m_heap.Count(); }
    bool IsEmpty() const { return m_heap.IsEmpty(); }
    T * Head() const { return IsEmpty() ? nullptr : m_heap[0].node; }
    Key HeadKey() const { return m_heap[0].key; }
    Key GetKey(const T * node) const { return m_heap[(node->*LINK).index].key; }

    void Insert(T * node, Key key) {
        ASSERT(!(node->*LINK).IsLinked());
        SiftUp(m_heap.Add({key, node}), {key, node});
    }
    void Remove(T * node) {
        const u32 index = (node->*LINK).index;
        ASSERT(index < m_heap.Count() && m_heap[index].node == node);
        (node->*LINK).index = PriQLink::NONE;
        const Entry last = m_heap.Pop();
        if (last.node != node) SiftEntry(index, last);
    }
    void Update(T * node, Key key) { SiftEntry((node->*LINK).index, {key, node}); }

    T * PopHead() {
        T * node = Head();
        if (node) Remove(node);
        return node;
    }
    // Iterates over all nodes, in no particular order, with index below Count(). The queue must not change meanwhile.
    T * At(u32 index) const { return m_heap[index].node; }

private:
    struct Entry {
        Key key;
        T * node;
    };

    void StoreEntry(u32 index, const Entry & entry) {
        m_heap.Data()[index] = entry;
        (entry.node->*LINK).index = index;
    }
    void SiftEntry(u32 index, const Entry & entry) {
        if (index && Order::Before(entry.key, m_heap[(index - 1) / 2].key))
            SiftUp(index, entry);
        else
            SiftDown(index, entry);
    }
    void SiftUp(u32 index, const Entry entry) {
        Entry * heap = m_heap.Data();
        for (; index && Order::Before(entry.key, heap[(index - 1) / 2].key); index = (index - 1) / 2)
            StoreEntry(index, heap[(index - 1) / 2]);
        StoreEntry(index, entry);
    }
    void SiftDown(u32 index, const Entry entry) {  // elements with equal keys move up
        Entry * heap = m_heap.Data();
        const u32 count = m_heap.Count();
        for (;;) {
            u32 child = 2 * index + 1;
            if (child >= count) break;
            if (child + 1 < count && Order::Before(heap[child + 1].key, heap[child].key)) ++child;
            if (Order::Before(entry.key, heap[child].key)) break;
            StoreEntry(index, heap[child]);
            index = child;
        }
        StoreEntry(index, entry);
    }

    TArray<Entry> m_heap;
};
