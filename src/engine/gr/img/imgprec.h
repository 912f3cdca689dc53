// imgprec.h - table of all conversions between channel widths of 4, 5, 6 and 8 bits.
//
//     u32 green = g_imgPrecTable[IMG_PREC_6_TO_8 + field];
//
// Widening repeats the top bits at the bottom, so that full intensity remains full. Narrowing rounds, so that it
// reverses widening.
#pragma once
#include "host/types.h"
#include <array>

// First entry of each conversion. Entry 0 is unused.
enum ImgPrec : u32 {
    IMG_PREC_4_TO_5 = 1,
    IMG_PREC_4_TO_6 = IMG_PREC_4_TO_5 + 16,
    IMG_PREC_4_TO_8 = IMG_PREC_4_TO_6 + 16,
    IMG_PREC_5_TO_4 = IMG_PREC_4_TO_8 + 16,
    IMG_PREC_5_TO_6 = IMG_PREC_5_TO_4 + 32,
    IMG_PREC_5_TO_8 = IMG_PREC_5_TO_6 + 32,
    IMG_PREC_6_TO_4 = IMG_PREC_5_TO_8 + 32,
    IMG_PREC_6_TO_5 = IMG_PREC_6_TO_4 + 64,
    IMG_PREC_6_TO_8 = IMG_PREC_6_TO_5 + 64,
    IMG_PREC_8_TO_4 = IMG_PREC_6_TO_8 + 64,
    IMG_PREC_8_TO_5 = IMG_PREC_8_TO_4 + 256,
    IMG_PREC_8_TO_6 = IMG_PREC_8_TO_5 + 256,
    IMG_PREC_ENTRIES = IMG_PREC_8_TO_6 + 256
};

constexpr u32 ImgPrecWiden(u32 from, u32 to, u32 value) {
    return value << (to - from) | value >> (2 * from - to);
}

constexpr u32 ImgPrecNarrow(u32 from, u32 to, u32 value) {
    return (value - (value >> to) + (1u << (from - to - 1))) >> (from - to);
}

constexpr std::array<u32, IMG_PREC_ENTRIES> ImgPrecMakeTable() {
    std::array<u32, IMG_PREC_ENTRIES> table = {};
    u32 entry = 1;
    for (u32 from : {4u, 5u, 6u, 8u})
        for (u32 to : {4u, 5u, 6u, 8u})
            for (u32 value = 0; value < 1u << from && to != from; value++)
                table[entry++] = to > from ? ImgPrecWiden(from, to, value) : ImgPrecNarrow(from, to, value);
    return table;
}

inline constexpr std::array<u32, IMG_PREC_ENTRIES> g_imgPrecTable = ImgPrecMakeTable();
