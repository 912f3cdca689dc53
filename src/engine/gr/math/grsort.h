// grsort.h - stable radix sort of records by an unsigned key.
//
// Sorts byte by byte from the lowest. Skips bytes that are the same in all keys.
#pragma once
#include "base/rtl/array.h"

// T has an unsigned member `key`.
template <class T>
void GrSortByKey(T * items, u32 count, TArray<T> * scratch) {
    static constexpr u32 KEY_BYTES = sizeof(T::key);
    static constexpr u32 BYTE_VALUES = 256;
    // For so few records, clearing the tables takes longer than an insertion sort.
    static constexpr u32 MAX_INSERTION_SORT = 24;
    if (count <= MAX_INSERTION_SORT) {
        for (u32 i = 1; i < count; ++i) {
            const T item = items[i];
            u32 index = i;
            for (; index && items[index - 1].key > item.key; --index) items[index] = items[index - 1];
            items[index] = item;
        }
        return;
    }
    u32 offsets[KEY_BYTES][BYTE_VALUES] = {};
    for (u32 i = 0; i < count; ++i) {
        for (u32 byte = 0; byte < KEY_BYTES; ++byte) ++offsets[byte][items[i].key >> byte * 8 & 0xFF];
    }
    scratch->SetCount(count);
    T * source = items;
    T * dest = scratch->Data();
    for (u32 byte = 0; byte < KEY_BYTES; ++byte) {
        u32 * offset = offsets[byte];
        if (offset[source[0].key >> byte * 8 & 0xFF] == count) continue;
        for (u32 value = 0, nextOffset = 0; value < BYTE_VALUES; ++value)
            nextOffset += std::exchange(offset[value], nextOffset);
        for (u32 i = 0; i < count; ++i) dest[offset[source[i].key >> byte * 8 & 0xFF]++] = source[i];
        std::swap(source, dest);
    }
    if (source != items) MemCopy(items, source, usize{count} * sizeof(T));
}
