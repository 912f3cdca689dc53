/*
 * Packs the heights of one chunk into a bit stream and unpacks them again. The encoder makes two
 * passes: the first transforms and rounds the 4 x 4 blocks while collecting symbol counts and
 * value ranges; the second writes both ranges, the Huffman table, and per block a fixed-width mean
 * and 15 symbols. The decoder reads these fields in the same order, so a change to the layout must
 * be made on both sides.
 */
#include "engine/map/terrain/data/trnheight.h"
#include "engine/map/terrain/data/trnhuffman.h"

constexpr u32 BLOCK_SIDE = 4;
constexpr u32 BLOCKS_PER_SIDE = MAP_CHUNK_TILES / BLOCK_SIDE;
// The difference is outside the symbol range, and follows uncompressed.
constexpr u32 ESCAPE_SYMBOL = TRN_SYMBOLS - 1;
// Differences from -512 to 510 become symbols 0 to 1022; anything else takes the escape.
constexpr i32 SYMBOL_BIAS = 512;
constexpr u32 BASE_BITS = 16;
constexpr u32 WIDTH_BITS = 4;

namespace {
// Converts four heights to a mean and three differences, and back. A block is transformed first along its rows, then
// along its columns; decoding reverses this. Unsigned, so that values of damaged files may overflow.
struct Vec4 {
    u32 v[4];
};
// Inverse of CalcMeanAndDifferences. c.v[0] - c.v[1] is the mean of the first pair, c.v[0] +
// c.v[1] that of the second; c.v[2] and c.v[3] spread the pairs. 18, 6, 2, 4 gives 10, 14, 20, 28.
Vec4 RestoreFourValues(const Vec4 & c) {
    return {{c.v[0] - c.v[1] - c.v[2], c.v[0] - c.v[1] + c.v[2], c.v[0] + c.v[1] - c.v[3],
             c.v[0] + c.v[1] + c.v[3]}};
}
// Stride 1 takes a row, stride BLOCK_SIDE a column. No result exceeds the largest input in
// magnitude.
void CalcMeanAndDifferences(const f32 * values, u32 stride, f32 * coeffs) {
    const f32 a = values[0], b = values[stride], c = values[2 * stride], d = values[3 * stride];
    coeffs[0] = (a + b + c + d) / 4;  // the mean; the others are differences
    coeffs[stride] = (c + d - a - b) / 4;
    coeffs[2 * stride] = (b - a) / 2;
    coeffs[3 * stride] = (d - c) / 2;
}

struct Range {  // values from base to base + (1 << bits) - 1
    i32 base;
    u32 bits;
};
Range ReadRange(TrnBitReader * reader) {
    const i32 base = static_cast<i16>(reader->Read(BASE_BITS));
    return {base, reader->Read(WIDTH_BITS) + 1};
}
// The width is what max - min needs: -100 to 155 differ by 255, so 8 bits, stored as 7. Equal
// bounds still take 1 bit, since a stored width of 0 means 1.
Range WriteRange(i32 min, i32 max, TrnBitWriter * writer) {
    const u32 difference = static_cast<u32>(max - min);
    const Range range = {min, difference ? MathHighBitPos(difference) + 1 : 1};
    writer->Write(BASE_BITS, static_cast<u16>(min));
    writer->Write(WIDTH_BITS, range.bits - 1);
    return range;
}

u32 ToSymbol(i32 coeff) {
    const i32 symbol = coeff + SYMBOL_BIAS;
    return symbol >= 0 && symbol < static_cast<i32>(ESCAPE_SYMBOL) ? static_cast<u32>(symbol) : ESCAPE_SYMBOL;
}
}  // namespace

bool TrnHeightDecodeChunk(TrnBitReader * reader, f32 (&heights)[TRN_CHUNK_VERTICES]) {
    const Range meanRange = ReadRange(reader);
    const Range escapeRange = ReadRange(reader);
    reader->Align();
    TrnHuffmanDecoder huffman;
    if (!huffman.ReadTable(reader)) return false;

    for (u32 block = 0; block < BLOCKS_PER_SIDE * BLOCKS_PER_SIDE; ++block) {
        u32 coeffs[BLOCK_SIDE * BLOCK_SIDE];
        // Truncated data fails here, or at the same check before each difference.
        if (!reader->RemainingBits()) return false;
        coeffs[0] = static_cast<u32>(meanRange.base) + reader->Read(meanRange.bits);
        for (u32 i = 1; i < BLOCK_SIDE * BLOCK_SIDE; ++i) {
            if (!reader->RemainingBits()) return false;
            const u32 symbol = huffman.Decode(reader);
            // The subtraction may wrap: symbol 500 becomes -12 as u32, and the cast to i32 on
            // output recovers the sign.
            coeffs[i] = symbol == ESCAPE_SYMBOL
                            ? static_cast<u32>(escapeRange.base) + reader->Read(escapeRange.bits)
                            : symbol - static_cast<u32>(SYMBOL_BIAS);
        }
        Vec4 rows[BLOCK_SIDE];
        for (u32 x = 0; x < BLOCK_SIDE; ++x) {
            const Vec4 column =
                RestoreFourValues({{coeffs[x], coeffs[4 + x], coeffs[8 + x], coeffs[12 + x]}});
            for (u32 y = 0; y < BLOCK_SIDE; ++y) rows[y].v[x] = column.v[y];
        }
        // Blocks run left to right, then down: block BLOCKS_PER_SIDE + 1 starts at row 4, column
        // 4.
        f32 * corner = heights + block / BLOCKS_PER_SIDE * BLOCK_SIDE * MAP_CHUNK_TILES +
                       block % BLOCKS_PER_SIDE * BLOCK_SIDE;
        for (u32 y = 0; y < BLOCK_SIDE; ++y) {
            const Vec4 row = RestoreFourValues(rows[y]);
            for (u32 x = 0; x < BLOCK_SIDE; ++x)
                corner[y * MAP_CHUNK_TILES + x] = static_cast<f32>(static_cast<i32>(row.v[x]));
        }
    }
    reader->Align();
    return true;
}

void TrnHeightEncodeChunk(const f32 (&heights)[TRN_CHUNK_VERTICES], TArray<u8> * output) {
    i32 coeffs[BLOCKS_PER_SIDE * BLOCKS_PER_SIDE][BLOCK_SIDE * BLOCK_SIDE];
    u32 counts[TRN_SYMBOLS] = {};
    i32 minMean = INT32_MAX, maxMean = INT32_MIN, minEscape = 0, maxEscape = 0;
    for (u32 block = 0; block < BLOCKS_PER_SIDE * BLOCKS_PER_SIDE; ++block) {
        const f32 * corner = heights + block / BLOCKS_PER_SIDE * BLOCK_SIDE * MAP_CHUNK_TILES +
                             block % BLOCKS_PER_SIDE * BLOCK_SIDE;
        f32 values[BLOCK_SIDE * BLOCK_SIDE], rows[BLOCK_SIDE * BLOCK_SIDE],
            transformed[BLOCK_SIDE * BLOCK_SIDE];
        // Clamping keeps every coefficient within -16000 to 16000, so that a range's base fits 16
        // signed bits and its width is at most 15.
        for (u32 i = 0; i < BLOCK_SIDE * BLOCK_SIDE; ++i)
            values[i] = std::clamp(corner[i / BLOCK_SIDE * MAP_CHUNK_TILES + i % BLOCK_SIDE],
                                   -TRN_MAX_CODED_HEIGHT, TRN_MAX_CODED_HEIGHT);
        for (u32 y = 0; y < BLOCK_SIDE; ++y)
            CalcMeanAndDifferences(values + BLOCK_SIDE * y, 1, rows + BLOCK_SIDE * y);
        for (u32 x = 0; x < BLOCK_SIDE; ++x) CalcMeanAndDifferences(rows + x, BLOCK_SIDE, transformed + x);
        for (u32 i = 0; i < BLOCK_SIDE * BLOCK_SIDE; ++i) coeffs[block][i] = MathRoundToInt(transformed[i]);
        minMean = std::min(minMean, coeffs[block][0]);
        maxMean = std::max(maxMean, coeffs[block][0]);
        for (u32 i = 1; i < BLOCK_SIDE * BLOCK_SIDE; ++i) {
            const u32 symbol = ToSymbol(coeffs[block][i]);
            if (symbol == ESCAPE_SYMBOL) {
                // The count is raised below, so 0 means no escape yet. Starting from the first
                // escape instead of 0 narrows the range: 600 to 700 takes 7 bits from base 600,
                // but 10 from base 0.
                const bool isFirst = !counts[ESCAPE_SYMBOL];
                minEscape = isFirst ? coeffs[block][i] : std::min(minEscape, coeffs[block][i]);
                maxEscape = isFirst ? coeffs[block][i] : std::max(maxEscape, coeffs[block][i]);
            }
            ++counts[symbol];
        }
    }

    TrnBitWriter writer(output);
    TrnHuffmanEncoder huffman;
    const Range meanRange = WriteRange(minMean, maxMean, &writer);
    // Without escapes this writes the range 0 to 0, because the decoder reads both ranges in any
    // case.
    const Range escapeRange = WriteRange(minEscape, maxEscape, &writer);
    writer.Align();
    huffman.BuildAndWriteTable(counts, &writer);
    for (const auto & block : coeffs) {
        writer.Write(meanRange.bits, static_cast<u32>(block[0] - meanRange.base));
        for (u32 i = 1; i < BLOCK_SIDE * BLOCK_SIDE; ++i) {
            const u32 symbol = ToSymbol(block[i]);
            huffman.Encode(symbol, &writer);
            if (symbol == ESCAPE_SYMBOL)
                writer.Write(escapeRange.bits, static_cast<u32>(block[i] - escapeRange.base));
        }
    }
    writer.Align();
}
