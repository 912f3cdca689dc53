// pixels.h - converts images to ARGB pixels and compares them.
#pragma once
#include "engine/gr/img/imgblt.h"
#include <algorithm>
#include <vector>

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

inline u32 Channel(u32 pixel, u32 i) { return pixel >> (8 * i) & 0xFF; }

inline u32 Difference(u32 a, u32 b) {  // the largest difference of any channel
    u32 worst = 0;
    for (u32 i = 0; i < 4; i++) {
        const u32 x = Channel(a, i), y = Channel(b, i);
        // The smaller value is subtracted from the larger, as an unsigned difference below 0 would
        // wrap to a huge number.
        worst = std::max(worst, x > y ? x - y : y - x);
    }
    return worst;
}

// By default the bytes are one 4 x 4 block. They must hold the whole level, because no size is
// passed on.
inline std::vector<u32> ToArgb(const std::vector<u8> & bytes, GrFormat format, Coord2u dims = {4, 4}) {
    std::vector<u32> pixels(dims.x * dims.y);
    u8 * to = reinterpret_cast<u8 *>(pixels.data());
    const u8 * from = bytes.data();
    ImgBlt({&to, nullptr, ARGB, nullptr}, {&from, nullptr, format, nullptr}, dims, 1, 0);
    return pixels;
}
