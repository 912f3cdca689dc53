// fifo.h - a growing ring buffer of plain elements.
//
// For work that creates more work, such as a flood fill. Not thread-safe.
#pragma once
#include "base/rtl/array.h"

template <class T>
class TFifo {
public:
    u32 Count() const { return m_count; }
    bool IsEmpty() const { return !m_count; }

    void Add(const T & value) {
        const T copy = value;  // `value` may be an element of m_ring, which SetCapacity replaces
        if (m_count == m_ring.Count()) SetCapacity(std::max(16u, m_count * 2));
        m_ring[(m_first + m_count++) % m_ring.Count()] = copy;
    }
    T Pop() {  // removes and returns the oldest element
        ASSERT(m_count);
        const T value = m_ring[m_first];
        m_first = (m_first + 1) % m_ring.Count();
        --m_count;
        return value;
    }
    void Clear() { m_first = m_count = 0; }
    void SetCapacity(u32 capacity) {  // not below Count()
        ASSERT(capacity >= m_count);
        TArray<T> ring;
        ring.SetCapacity(capacity);
        const u32 untilEnd = std::min(m_count, m_ring.Count() - m_first);
        ring.AddArray(m_ring.Data() + m_first, untilEnd);
        ring.AddArray(m_ring.Data(), m_count - untilEnd);
        ring.SetCount(capacity);
        m_ring.Swap(ring);
        m_first = 0;
    }

private:
    TArray<T> m_ring;  // its Count() is the capacity
    u32 m_first = 0;
    u32 m_count = 0;
};
