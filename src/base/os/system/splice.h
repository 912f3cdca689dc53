// splice.h - replaces a range of array elements.
#pragma once
#include "base/rtl/array.h"

// `source` must not be in the array.
template <class T>
void ArraySplice(TArray<T> * array, u32 index, u32 removedCount, const T * source, u32 count) {
    ASSERT(index <= array->Count() && removedCount <= array->Count() - index);
    const u32 tailCount = array->Count() - index - removedCount;
    if (count > removedCount) array->AddUninit(count - removedCount);
    T * at = array->Data() + index;
    MemMove(at + count, at + removedCount, tailCount * sizeof(T));
    MemCopy(at, source, count * sizeof(T));
    array->SetCount(index + count + tailCount);
}
