#include "base/rtl/array.h"

u32 ArrayCalcAlloc(u32 required, u32 capacity, u32 * chunk) {
    const u64 n = required, a = capacity, c = *chunk;
    if (!a || n >= std::max(2 * a, c)) return required;
    if (n < c) return static_cast<u32>(std::max(2 * a, n));
    if (n >= a + c) return static_cast<u32>(std::min<u64>((n + c - 1) / c * c, ~u32{0}));
    if (n >= 16 * c) *chunk *= 2;
    return static_cast<u32>(std::min<u64>(a + *chunk, ~u32{0}));
}
