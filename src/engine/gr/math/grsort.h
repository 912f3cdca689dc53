// grsort.h - puts records in the order of a number that each of them carries.
//
// Byte by byte from the lowest, so that equal ones keep their order; bytes that all keys share cost nothing.
#pragma once
#include "base/rtl/array.h"

template <class T>  // with an unsigned member `key`
void GrSortByKey(T * items, u32 count, TArray<T> * scratch) {
    static constexpr u32 BYTES = sizeof(T::key);
    static constexpr u32 VALUES = 256;
    static constexpr u32 FEW = 24;  // are in order before the tables of the others are clear
    if (count <= FEW) {
        for (u32 i = 1; i < count; ++i) {
            const T item = items[i];
            u32 at = i;
            for (; at && items[at - 1].key > item.key; --at) items[at] = items[at - 1];
            items[at] = item;
        }
        return;
    }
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
