// referencedxt.h - a simple reference version of the block codec, which handles one pixel at a time.
#pragma once
#include "host/types.h"
#include <algorithm>
#include <cmath>

namespace reference {

// Each component is scaled to 24 bits, from 0 to 16777215; white has Y = 65793 * 255 = 16777215.
struct Ycc {
    i64 c[3];  // Y, Cb, Cr
};

// 0: blue, 1: green, 2: red, 3: alpha.
inline u32 Channel(u32 pixel, u32 i) { return pixel >> (8 * i) & 0xFF; }

inline Ycc ToYcc(u32 p) {
    i64 b = Channel(p, 0), g = Channel(p, 1), r = Channel(p, 2);
    return {{13992 * r + 47053 * g + 4748 * b, 32897 * b - 7540 * r - 25356 * g + 8388480,
             32897 * r - 29881 * g - 3015 * b + 8388480}};
}

inline void Palette(u32 out[4], u32 c0, u32 c1) {
    u32 ends[2] = {c0, c1};
    u32 wide[2][3];
    for (u32 e = 0; e < 2; e++) {
        // The top bits are repeated below to fill 8 bits, so that 31 becomes 248 | 7 = 255.
        u32 b = ends[e] & 31, g = ends[e] >> 5 & 63, r = ends[e] >> 11;
        wide[e][0] = b << 3 | b >> 2;
        wide[e][1] = g << 2 | g >> 4;
        wide[e][2] = r << 3 | r >> 2;
    }
    out[0] = out[1] = out[2] = 0xFF000000;
    // The order of the endpoints selects the mode. If c0 is not larger, entry 3 is transparent but
    // still carries the mean colour.
    out[3] = c0 > c1 ? 0xFF000000 : 0;
    for (u32 i = 0; i < 3; i++) {
        u32 a = wide[0][i], b = wide[1][i];
        out[0] |= a << (8 * i);
        out[1] |= b << (8 * i);
        out[2] |= (c0 > c1 ? (2 * a + b + 1) / 3 : (a + b + 1) / 2) << (8 * i);
        out[3] |= (c0 > c1 ? (a + 2 * b + 1) / 3 : (a + b + 1) / 2) << (8 * i);
    }
}

struct Colors {
    u32 c0, c1, indices;
};

// Fits a line through the colours of the opaque pixels, takes its ends as endpoints and then
// improves them step by step. Pixels with alpha below the threshold get index 3 and do not
// influence the fit.
inline Colors EncodeColors(const u32 pixels[16], u32 threshold) {
    u32 opaque[16], n = 0;
    for (u32 i = 0; i < 16; i++)
        if (pixels[i] >> 24 >= threshold) opaque[n++] = i;
    if (n == 0) {
        auto narrow = [](u32 c, u32 bits) { return (c - (c >> bits) + (1 << (7 - bits))) >> (8 - bits); };
        u32 v = narrow(Channel(pixels[0], 2), 5) << 11 | narrow(Channel(pixels[0], 1), 6) << 5 |
                narrow(Channel(pixels[0], 0), 5);
        // All pixels are transparent. Neighbouring codes in rising order select the transparent
        // mode and keep the hidden colour close to that of the first pixel.
        return v ? Colors{v - 1, v, ~0u} : Colors{0, 1, ~0u};
    }
    Ycc ycc[16], low, high;
    for (u32 i = 0; i < n; i++) ycc[i] = ToYcc(pixels[opaque[i]]);
    low = high = ycc[0];
    for (u32 i = 1; i < n; i++)
        for (u32 c = 0; c < 3; c++) {
            low.c[c] = std::min(low.c[c], ycc[i].c[c]);
            high.c[c] = std::max(high.c[c], ycc[i].c[c]);
        }
    // Y counts double, as in the distance used for choosing indices below.
    i64 ranges[3] = {2 * (high.c[0] - low.c[0]), high.c[1] - low.c[1], high.c[2] - low.c[2]};
    u32 major = 0;
    for (u32 c = 1; c < 3; c++)
        if (ranges[c] > ranges[major]) major = c;
    Ycc ends[2];
    f64 sum = 0;
    for (u32 i = 0; i < n; i++) sum += static_cast<f64>(ycc[i].c[major]);
    f64 mean = sum / n;
    for (u32 o = 0; o < 3; o++) {
        if (o == major) {
            ends[0].c[o] = low.c[o];
            ends[1].c[o] = high.c[o];
            continue;
        }
        f64 sdd = 0, sdo = 0, so = 0;
        for (u32 i = 0; i < n; i++) {
            f64 d = static_cast<f64>(ycc[i].c[major]) - mean;
            sdd += d * d;
            sdo += d * static_cast<f64>(ycc[i].c[o]);
            so += static_cast<f64>(ycc[i].c[o]);
        }
        f64 slope = 0, intercept = so / n;
        // If all pixels share the major value, or the slope is too steep, the mean of the other
        // component is used at both ends.
        if (sdd >= 1 && std::fabs(sdo / sdd) <= 100) {
            slope = sdo / sdd;
            intercept = (so - slope * sum) / n;
        }
        for (u32 e = 0; e < 2; e++)
            ends[e].c[o] = static_cast<i64>(std::clamp(
                slope * static_cast<f64>((e ? high : low).c[major]) + intercept, 0.0, 4294967295.0));
    }
    u32 codes[2];
    for (u32 e = 0; e < 2; e++) {
        i64 y = ends[e].c[0], cb = ends[e].c[1], cr = ends[e].c[2];
        auto clamp = [](i64 v) { return static_cast<u32>(std::clamp<i64>(v >> 32, 0, 255)); };
        u32 r = clamp(y * 65536 + 103197 * cr - (0xC9 * (i64{1} << 32) + 0x8E600000));
        u32 g = clamp(y * 65536 - 12272 * cb - 30688 * cr + (0x53 * (i64{1} << 32) + 0xE8400000));
        u32 b = clamp(y * 65536 + 121613 * cb - (0xED * (i64{1} << 32) + 0x86500000));
        // The low end is rounded down and the high end up: 100 in red gives 3100 / 255 = 12 or
        // 3354 / 255 = 13.
        u32 up = e ? 254 : 0;
        codes[e] = (r * 31 + up) / 255 << 11 | (g * 63 + up) / 255 << 5 | (b * 31 + up) / 255;
    }
    // Equal codes would select the transparent mode. Testing blue for 31 first keeps the change
    // from carrying into green.
    if (codes[0] == codes[1]) (codes[1] & 31) == 31 ? codes[0]-- : codes[1]++;
    u32 pair[2] = {codes[0], codes[1]};
    // Blocks with transparent pixels need the smaller code first, opaque ones the larger.
    if ((n < 16) != (pair[0] < pair[1])) std::swap(pair[0], pair[1]);

    Colors best = {pair[0], pair[1], 0};
    u32 bestError = ~0u;
    i32 bestSums[3] = {};
    u32 s = 0;
    for (;;) {
        u32 palette[4];
        Palette(palette, pair[0], pair[1]);
        u32 error = 0, indices = 0;
        i32 sums[3] = {};
        for (u32 i = 0, k = 0; i < 16; i++) {
            if (k == n || opaque[k] != i) {
                indices |= 3u << (2 * i);
                continue;
            }
            i64 minDistance = 0;
            u32 index = 0;
            // Entry 3 is not offered to opaque pixels when the block has transparent ones.
            for (u32 p = 0; p < (n == 16 ? 4u : 3u); p++) {
                Ycc entry = ToYcc(palette[p]);
                i64 distance = std::abs(ycc[k].c[2] - entry.c[2]) + 2 * std::abs(ycc[k].c[0] - entry.c[0]) +
                               std::abs(ycc[k].c[1] - entry.c[1]);
                if (p && distance >= minDistance) continue;
                minDistance = distance;
                index = p;
            }
            error += static_cast<u32>(minDistance);
            indices |= index << (2 * i);
            for (u32 c = 0; c < 3; c++)
                sums[c] +=
                    static_cast<i32>(Channel(pixels[i], c)) - static_cast<i32>(Channel(palette[index], c));
            k++;
        }
        if (error < bestError) {
            best = {pair[0], pair[1], indices};
            bestError = error;
            std::copy_n(sums, 3, bestSums);
            if (error < n << 19) break;
            // Going back one step cancels the increment below, so a move that helped is tried
            // again. The loop ends because the error falls with each success and s grows with each
            // failure.
            if (s > 0) s--;
        }
        if (s / 2 == 3) break;
        constexpr u32 MASKS[3] = {0x1F, 0x7E0, 0xF800}, DELTAS[3] = {1, 0x20, 0x800};
        pair[0] = best.c0;
        pair[1] = best.c1;
        u32 & moved = pair[s % 2];
        u32 f = s / 2;
        // s % 2 selects the endpoint and s / 2 the field: blue, green, red. The mask stops carries
        // into other fields, so blue 31 plus 1 wraps to 0, and such a try survives only if it
        // lowers the error.
        moved = (moved & ~MASKS[f]) | ((moved + (bestSums[f] > 0 ? DELTAS[f] : 0 - DELTAS[f])) & MASKS[f]);
        if ((pair[0] < pair[1]) != (n < 16)) std::swap(pair[0], pair[1]);
        s++;
    }
    return best;
}

}  // namespace reference
