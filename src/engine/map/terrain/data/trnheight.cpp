#include "engine/map/terrain/data/trnheight.h"
#include "engine/map/terrain/data/trnhuffman.h"

constexpr u32 BLOCK = 4;
constexpr u32 BLOCKS = MAP_CHUNK_TILES / BLOCK;
constexpr u32 ESCAPE = TRN_SYMBOLS - 1;  // the difference is no symbol and follows as it is
constexpr i32 SYMBOL_BIAS = 512;
constexpr u32 BASE_BITS = 16;
constexpr u32 WIDTH_BITS = 4;

namespace {
// Coefficients to heights, and back: the same four numbers into each other, first down the columns, then along the rows.
// Sums wrap: a damaged file may ask for any.
struct Four {
    u32 v[4];
};
Four Spread(const Four & u) {
    return {{u.v[0] - u.v[1] - u.v[2], u.v[0] - u.v[1] + u.v[2], u.v[0] + u.v[1] - u.v[3],
             u.v[0] + u.v[1] + u.v[3]}};
}
void Gather(const f32 * v, u32 stride, f32 * u) {
    const f32 a = v[0], b = v[stride], c = v[2 * stride], d = v[3 * stride];
    u[0] = (a + b + c + d) / 4;
    u[stride] = (c + d - a - b) / 4;
    u[2 * stride] = (b - a) / 2;
    u[3 * stride] = (d - c) / 2;
}

struct Range {  // a number as a base and some bits on top of it
    i32 base;
    u32 bits;
};
Range ReadRange(TrnBitReader * reader) {
    const i32 base = static_cast<i16>(reader->Read(BASE_BITS));
    return {base, reader->Read(WIDTH_BITS) + 1};
}
Range WriteRange(i32 lowest, i32 highest, TrnBitWriter * writer) {
    const u32 span = static_cast<u32>(highest - lowest);
    const Range range = {lowest, span ? MathHighBitPos(span) + 1 : 1};
    writer->Write(BASE_BITS, static_cast<u16>(lowest));
    writer->Write(WIDTH_BITS, range.bits - 1);
    return range;
}

u32 SymbolOf(i32 difference) {
    const i32 symbol = difference + SYMBOL_BIAS;
    return symbol >= 0 && symbol < static_cast<i32>(ESCAPE) ? static_cast<u32>(symbol) : ESCAPE;
}
}  // namespace

bool TrnHeightDecodeChunk(TrnBitReader * reader, f32 (&heights)[TRN_CHUNK_VERTICES]) {
    const Range means = ReadRange(reader);
    const Range escapes = ReadRange(reader);
    reader->Align();
    TrnHuffmanDecoder code;
    if (!code.Read(reader)) return false;

    for (u32 block = 0; block < BLOCKS * BLOCKS; ++block) {
        u32 c[BLOCK * BLOCK];
        if (!reader->Left()) return false;
        c[0] = static_cast<u32>(means.base) + reader->Read(means.bits);
        for (u32 i = 1; i < BLOCK * BLOCK; ++i) {
            if (!reader->Left()) return false;
            const u32 symbol = code.Decode(reader);
            c[i] = symbol == ESCAPE ? static_cast<u32>(escapes.base) + reader->Read(escapes.bits)
                                    : symbol - static_cast<u32>(SYMBOL_BIAS);
        }
        Four rows[BLOCK];
        for (u32 x = 0; x < BLOCK; ++x) {
            const Four column = Spread({{c[x], c[4 + x], c[8 + x], c[12 + x]}});
            for (u32 y = 0; y < BLOCK; ++y) rows[y].v[x] = column.v[y];
        }
        f32 * corner = heights + block / BLOCKS * BLOCK * MAP_CHUNK_TILES + block % BLOCKS * BLOCK;
        for (u32 y = 0; y < BLOCK; ++y) {
            const Four row = Spread(rows[y]);
            for (u32 x = 0; x < BLOCK; ++x)
                corner[y * MAP_CHUNK_TILES + x] = static_cast<f32>(static_cast<i32>(row.v[x]));
        }
    }
    reader->Align();
    return true;
}

void TrnHeightEncodeChunk(const f32 (&heights)[TRN_CHUNK_VERTICES], TArray<u8> * output) {
    i32 c[BLOCKS * BLOCKS][BLOCK * BLOCK];
    u32 counts[TRN_SYMBOLS] = {};
    i32 lowestMean = INT32_MAX, highestMean = INT32_MIN, lowestEscape = 0, highestEscape = 0;
    for (u32 block = 0; block < BLOCKS * BLOCKS; ++block) {
        const f32 * corner = heights + block / BLOCKS * BLOCK * MAP_CHUNK_TILES + block % BLOCKS * BLOCK;
        f32 v[BLOCK * BLOCK], rows[BLOCK * BLOCK], u[BLOCK * BLOCK];
        for (u32 i = 0; i < BLOCK * BLOCK; ++i)
            v[i] = std::clamp(corner[i / BLOCK * MAP_CHUNK_TILES + i % BLOCK], -TRN_MAX_CODED_HEIGHT,
                              TRN_MAX_CODED_HEIGHT);
        for (u32 y = 0; y < BLOCK; ++y) Gather(v + BLOCK * y, 1, rows + BLOCK * y);
        for (u32 x = 0; x < BLOCK; ++x) Gather(rows + x, BLOCK, u + x);
        for (u32 i = 0; i < BLOCK * BLOCK; ++i) c[block][i] = MathRoundToInt(u[i]);
        lowestMean = std::min(lowestMean, c[block][0]);
        highestMean = std::max(highestMean, c[block][0]);
        for (u32 i = 1; i < BLOCK * BLOCK; ++i) {
            const u32 symbol = SymbolOf(c[block][i]);
            if (symbol == ESCAPE) {
                const bool isFirst = !counts[ESCAPE];
                lowestEscape = isFirst ? c[block][i] : std::min(lowestEscape, c[block][i]);
                highestEscape = isFirst ? c[block][i] : std::max(highestEscape, c[block][i]);
            }
            ++counts[symbol];
        }
    }

    TrnBitWriter writer(output);
    TrnHuffmanEncoder code;
    const Range means = WriteRange(lowestMean, highestMean, &writer);
    const Range escapes = WriteRange(lowestEscape, highestEscape, &writer);
    writer.Align();
    code.Write(counts, &writer);
    for (const auto & block : c) {
        writer.Write(means.bits, static_cast<u32>(block[0] - means.base));
        for (u32 i = 1; i < BLOCK * BLOCK; ++i) {
            const u32 symbol = SymbolOf(block[i]);
            code.Encode(symbol, &writer);
            if (symbol == ESCAPE) writer.Write(escapes.bits, static_cast<u32>(block[i] - escapes.base));
        }
    }
    writer.Align();
}
