#include "engine/gr/fnt/fnthist.h"
#include <algorithm>
#include <numeric>

void FontHistogram::Add(const u8 * pixels, u32 count) {
    for (u32 i = 0; i < count; ++i) ++counts[pixels[i]];
}

u64 FontHistogram::Sum(u32 first, u32 last) const {
    return std::accumulate(counts + first, counts + last + 1, u64{0});
}

u32 FontHistogram::Percentile(u32 percent, u32 first, u32 last) const {
    if (!VERIFY(first <= last)) return first;
    const u64 sum = Sum(first, last);
    if (!sum) return first;
    u64 runningSum = 0;
    for (u32 value = first; value < last; ++value) {
        runningSum += counts[value];
        if (runningSum > percent * sum / 100) return value;
    }
    return last;
}

u32 FontHistogram::Mode(u32 first, u32 last) const {
    if (!VERIFY(first <= last)) return first;
    return static_cast<u32>(std::max_element(counts + first, counts + last + 1) - counts);
}
