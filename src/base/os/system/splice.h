// splice.h - puts a run of elements in the place of another one.
#pragma once
#include "base/rtl/array.h"

// The source lies elsewhere.
template <class T>
void ArraySplice(TArray<T> * array, u32 index, u32 removed, const T * source, u32 count) {
    ASSERT(index <= array->Count() && removed <= array->Count() - index);
    const u32 behind = array->Count() - index - removed;
    if (count > removed) array->AddUninit(count - removed);
    T * at = array->Data() + index;
    MemMove(at + count, at + removed, behind * sizeof(T));
    MemCopy(at, source, count * sizeof(T));
    array->SetCount(index + count + behind);
}
