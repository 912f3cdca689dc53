// grsort.h - puts records in the order of a number that each of them carries.
//
// Byte by byte from the lowest, so that equal ones keep their order; bytes that all keys share cost nothing.
#pragma once
#include "base/rtl/array.h"

template <class T>  // with an unsigned member `key`
void GrSortByKey(T * items, u32 count, TArray<T> * scratch) {
    static constexpr u32 BYTES = sizeof(T::key);
    static constexpr u32 VALUES = 256;
    if (count < 2) return;
    u32 places[BYTES][VALUES] = {};
    for (u32 i = 0; i < count; ++i) {
        for (u32 byte = 0; byte < BYTES; ++byte) ++places[byte][items[i].key >> byte * 8 & 0xFF];
    }
    scratch->SetCount(count);
    T * from = items;
    T * to = scratch->Data();
    for (u32 byte = 0; byte < BYTES; ++byte) {
        u32 * place = places[byte];
        if (place[from[0].key >> byte * 8 & 0xFF] == count) continue;
        for (u32 value = 0, next = 0; value < VALUES; ++value) next += std::exchange(place[value], next);
        for (u32 i = 0; i < count; ++i) to[place[from[i].key >> byte * 8 & 0xFF]++] = from[i];
        std::swap(from, to);
    }
    if (from != items) MemCopy(items, from, usize{count} * sizeof(T));
}
