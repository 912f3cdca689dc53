#include "base/rtl/array.h"

u32 ArrayCalcAlloc(u32 required, u32 capacity, u32 * chunk) {
    const u64 required64 = required, capacity64 = capacity, chunk64 = *chunk;  // numbers of elements
    // The first allocation and large steps are exact. Small arrays double, larger ones grow by whole chunks.
    if (!capacity64 || required64 >= std::max(2 * capacity64, chunk64)) return required;
    if (required64 < chunk64) return static_cast<u32>(std::max(2 * capacity64, required64));
    if (required64 >= capacity64 + chunk64)
        return static_cast<u32>(std::min<u64>((required64 + chunk64 - 1) / chunk64 * chunk64, ~u32{0}));
    if (required64 >= 16 * chunk64) *chunk *= 2;
    return static_cast<u32>(std::min<u64>(capacity64 + *chunk, ~u32{0}));
}
