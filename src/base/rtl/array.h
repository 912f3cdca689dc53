// array.h - a growable array of plain elements.
//
// Elements are copied as bytes and never constructed or destroyed, so the type must be trivially copyable. Use
// std::vector for elements that own something. An index out of range fails an ASSERT.
//
// The capacity doubles while it is small, and then grows by fixed steps (the chunk). The chunk doubles once the array
// is sixteen chunks long. This limits the unused memory of large arrays.
#pragma once
#include "base/rtl/mem.h"
#include <algorithm>
#include <type_traits>
#include <utility>

// Returns the new capacity for `required` elements, which must be more than `capacity`. May double the chunk.
u32 ArrayCalcAlloc(u32 required, u32 capacity, u32 * chunk);

template <class T>
class TArray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    TArray() = default;
    TArray(TArray && other) noexcept { Swap(other); }
    TArray & operator=(TArray && other) noexcept {
        Swap(other);
        return *this;
    }
    TArray(const TArray &) = delete;
    TArray & operator=(const TArray &) = delete;
    ~TArray() { MemFree(m_data); }

    u32 Count() const { return m_count; }
    bool IsEmpty() const { return !m_count; }
    u32 Capacity() const { return m_alloc; }
    T * Data() { return m_data; }
    const T * Data() const { return m_data; }
    T * begin() { return m_data; }
    T * end() { return m_data + m_count; }
    const T * begin() const { return m_data; }
    const T * end() const { return m_data + m_count; }

    T & operator[](usize index) {
        ASSERT(index < m_count);
        return m_data[index];
    }
    const T & operator[](usize index) const {
        ASSERT(index < m_count);
        return m_data[index];
    }
    T & Top() {  // the last element
        ASSERT(m_count);
        return m_data[m_count - 1];
    }
    const T & Top() const {
        ASSERT(m_count);
        return m_data[m_count - 1];
    }

    void SetChunk(u32 elements) { m_chunk = std::max(1u, elements); }
    void SetCapacity(u32 capacity) {  // sets exactly this capacity; 0 frees the block
        if (capacity == m_alloc) return;
        if (capacity)
            m_data = static_cast<T *>(MemRealloc(m_data, usize{capacity} * sizeof(T)));
        else
            MemFree(std::exchange(m_data, nullptr));
        m_alloc = capacity;
        m_count = std::min(m_count, capacity);
    }
    void Reserve(u32 capacity) {
        if (capacity > m_alloc) SetCapacity(ArrayCalcAlloc(capacity, m_alloc, &m_chunk));
    }
    void SetCount(u32 count) {  // added elements are not initialised
        Reserve(count);
        m_count = count;
    }
    void SetCountZero(u32 count) {  // added elements are zero
        const u32 previous = m_count;
        SetCount(count);
        if (count > previous) MemZero(m_data + previous, usize{count - previous} * sizeof(T));
    }
    void Clear() { m_count = 0; }

    u32 Add(const T & value) {  // returns the index; `value` may be an element of this array
        const u32 index = m_count;
        if (index < m_alloc) [[likely]] {
            m_data[index] = value;
        } else {
            const T copy = value;
            Grow();
            m_data[index] = copy;
        }
        m_count = index + 1;
        return index;
    }
    T * AddUninit(u32 count = 1) {
        ASSERT(count <= ~m_count);
        SetCount(m_count + count);
        return m_data + m_count - count;
    }
    void AddArray(const T * source, u32 count) {  // source must not be in this array
        MemCopy(AddUninit(count), source, usize{count} * sizeof(T));
    }
    T Pop() {
        ASSERT(m_count);
        return m_data[--m_count];
    }
    void Insert(u32 index, const T & value) {
        ASSERT(index <= m_count);
        const T copy = value;
        AddUninit();
        MemMove(m_data + index + 1, m_data + index, usize{m_count - 1 - index} * sizeof(T));
        m_data[index] = copy;
    }
    void Delete(u32 index, u32 count = 1) {  // keeps the order of the others
        ASSERT(index <= m_count && count <= m_count - index);
        MemMove(m_data + index, m_data + index + count, usize{m_count - index - count} * sizeof(T));
        m_count -= count;
    }
    void DeleteUnordered(u32 index) {  // moves the last element into the gap
        ASSERT(index < m_count);
        m_data[index] = m_data[--m_count];
    }
    void Swap(TArray & other) noexcept {
        std::swap(m_data, other.m_data);
        std::swap(m_alloc, other.m_alloc);
        std::swap(m_count, other.m_count);
        std::swap(m_chunk, other.m_chunk);
    }
    void Attach(T * block, u32 count) {  // takes ownership of a heap block and frees the current one
        MemFree(m_data);
        m_data = block;
        m_alloc = static_cast<u32>(MemSize(block) / sizeof(T));
        m_count = std::min(count, m_alloc);
    }
    // Releases ownership of the block to the caller, who frees it with MemFree. The array is empty afterwards.
    T * Detach() {
        m_alloc = m_count = 0;
        return std::exchange(m_data, nullptr);
    }

private:
    // Reserves more than one element, since more calls of Add usually follow: small blocks double, larger ones grow
    // by half.
    [[gnu::noinline]] void Grow() {
        constexpr u32 FIRST_BYTES = 32, SMALL_BYTES = 4096;
        const bool isSmall = usize{m_count} * sizeof(T) < SMALL_BYTES;
        Reserve(m_count + (isSmall ? m_count : m_count / 2) + std::max<u32>(1, FIRST_BYTES / sizeof(T)));
    }

    T * m_data = nullptr;
    u32 m_alloc = 0;
    u32 m_count = 0;
    u32 m_chunk = std::max<u32>(1, 256 / sizeof(T));
};

// Finds an element by key in an array sorted by that key, or returns null. `index` receives its index, or the one at
// which to insert it.
template <class T, class K>
inline T * ArrayFindSorted(TArray<T> & array, K T::* key, const std::type_identity_t<K> & value,
                           u32 * index) {
    T * at = std::lower_bound(array.begin(), array.end(), value,
                              [key](const T & element, const K & target) { return element.*key < target; });
    *index = static_cast<u32>(at - array.begin());
    return at != array.end() && at->*key == value ? at : nullptr;
}
template <class T>
inline T * ArrayFindSorted(TArray<T> & array, const std::type_identity_t<T> & value, u32 * index) {
    T * at = std::lower_bound(array.begin(), array.end(), value);
    *index = static_cast<u32>(at - array.begin());
    return at != array.end() && *at == value ? at : nullptr;
}
