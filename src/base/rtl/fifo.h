// fifo.h - a queue of plain elements in a ring that grows.
//
// For work that makes more work, such as filling an area from neighbour to neighbour. One thread at a time.
#pragma once
#include "base/rtl/array.h"

template <class T>
class TFifo {
public:
    u32 Count() const { return m_count; }
    bool IsEmpty() const { return !m_count; }

    void Add(const T & value) {
        const T copy = value;  // it may lie in the ring that grows
        if (m_count == m_ring.Count()) SetCapacity(std::max(16u, m_count * 2));
        m_ring[(m_first + m_count++) % m_ring.Count()] = copy;
    }
    T Pop() {  // the one that waits longest
        ASSERT(m_count);
        const T value = m_ring[m_first];
        m_first = (m_first + 1) % m_ring.Count();
        --m_count;
        return value;
    }
    void Clear() { m_first = m_count = 0; }
    void SetCapacity(u32 capacity) {  // at least what it holds
        ASSERT(capacity >= m_count);
        TArray<T> ring;
        ring.SetAlloc(capacity);
        const u32 untilEnd = std::min(m_count, m_ring.Count() - m_first);
        ring.AddArray(m_ring.Data() + m_first, untilEnd);
        ring.AddArray(m_ring.Data(), m_count - untilEnd);
        ring.SetCount(capacity);
        m_ring.Swap(ring);
        m_first = 0;
    }

private:
    TArray<T> m_ring;  // all of it counts, used or not
    u32 m_first = 0;
    u32 m_count = 0;
};
