#include "base/compress/cmphuff.h"
#include <algorithm>
#include <array>

// The code lengths are stored as runs, from the last symbol to the first. A run symbol has the length in its low five
// bits, and the repeat count minus one above them. Run symbols have a fixed code, optimised for typical tables. These
// are its code lengths.
static constexpr u32 MAX_RUN = 8, CODE_LENGTHS = 32;
static constexpr u32 RUN_SYMBOLS = MAX_RUN * CODE_LENGTHS;
static constexpr u8 RUN_CODE_BITS[RUN_SYMBOLS] = {
    4,  10, 10, 7,  6,  6,  5,  4,  3,  3,  3,  4,  4,  7,  11, 15,  // once
    15, 15, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    6,  16, 13, 9,  8,  7,  7,  7,  6,  5,  5,  6,  6,  10, 13, 16,  // twice
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    6,  16, 16, 10, 10, 10, 9,  8,  7,  7,  6,  8,  8,  11, 14, 16,  // three times
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    9,  16, 16, 9,  11, 10, 10, 9,  9,  8,  8,  11, 11, 14, 16, 16,  // four
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    10, 16, 16, 12, 11, 11, 12, 10, 9,  9,  10, 11, 13, 15, 16, 16,  // five
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    9,  16, 16, 16, 11, 11, 12, 12, 10, 10, 11, 15, 15, 16, 16, 16,  // six
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    10, 16, 16, 16, 13, 16, 14, 12, 11, 10, 12, 16, 15, 16, 16, 16,  // seven
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,  //
    5,  16, 16, 16, 13, 11, 13, 12, 9,  10, 15, 16, 14, 16, 16, 16,  // eight
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
};

static constexpr u32 SYMBOL_COUNT_BITS = 16;  // size of the field before the code lengths

// --- Writing

// Assigns codes to the symbols, ordered by length, in descending order from "all ones" without a gap.
static constexpr void AssignCodes(HuffCode * codes, u32 symbolCount) {
    // Shorter codes have higher values, and codes of the same length are assigned in descending order.
    u32 next = 0;
    for (u32 bits = 1; bits <= HUFF_MAX_BITS; ++bits) {
        next = 2 * next + 1;
        for (u32 symbol = 0; symbol < symbolCount; ++symbol)
            if (codes[symbol].bitCount == bits) codes[symbol].value = next--;
    }
}

static constexpr auto RUN_CODES = [] {
    std::array<HuffCode, RUN_SYMBOLS> codes = {};
    for (u32 symbol = 0; symbol < RUN_SYMBOLS; ++symbol) codes[symbol].bitCount = RUN_CODE_BITS[symbol];
    AssignCodes(codes.data(), RUN_SYMBOLS);
    return codes;
}();

static constexpr u32 TREE_MAX_BITS = 48;

// Builds the Huffman tree and counts the codes of each length. Weights must be in descending order. The nodes are
// created in ascending order of weight: next is either the lightest remaining leaf, or the parent of the two lightest
// nodes without one. If both have the same weight, the leaf comes first.
static void HuffCountLengths(const u32 * weights, u32 leafCount, u32 (&codesPerLength)[TREE_MAX_BITS + 1]) {
    struct Node {
        u32 weight;
        u32 child;  // index of the first of its two adjacent children; `nodeCount` for a leaf
        u32 depth;
    };
    Node nodes[2 * HUFF_MAX_SYMBOLS];
    const u32 nodeCount = 2 * leafCount - 1;
    // Nodes are created in ascending order of weight, so the lightest two without a parent are always adjacent.
    u32 pairedCount = 0;
    for (u32 newIndex = 0; newIndex < nodeCount; ++newIndex) {
        const bool hasPair = newIndex - pairedCount >= 2;
        const u32 pairWeight = hasPair ? nodes[pairedCount].weight + nodes[pairedCount + 1].weight : 0;
        if (leafCount && (!hasPair || pairWeight >= weights[leafCount - 1])) {
            nodes[newIndex] = {weights[--leafCount], nodeCount, 0};
        } else {
            nodes[newIndex] = {pairWeight, pairedCount, 0};
            pairedCount += 2;
        }
    }
    for (u32 i = nodeCount; i--;) {
        const Node & node = nodes[i];
        if (node.child == nodeCount) {
            ASSERT(node.depth < TREE_MAX_BITS);
            ++codesPerLength[node.depth];
        } else {
            nodes[node.child].depth = nodes[node.child + 1].depth = node.depth + 1;
        }
    }
}

static void LimitLengths(u32 (&codesPerLength)[TREE_MAX_BITS + 1]) {
    for (u32 bits = TREE_MAX_BITS; bits > HUFF_MAX_BITS; --bits)
        while (codesPerLength[bits]) {
            // Of two siblings that are too long, one replaces their parent. The other becomes the sibling of a
            // shorter code, which gets one bit longer.
            u32 shorterBits = bits - 2;
            while (!codesPerLength[shorterBits]) --shorterBits;
            codesPerLength[bits] -= 2;
            codesPerLength[bits - 1] += 1;
            codesPerLength[shorterBits + 1] += 2;
            codesPerLength[shorterBits] -= 1;
        }
}

static void HuffWriteLengths(const HuffCode * codes, u32 symbolCount, CmpBitWriter * writer) {
    writer->Write(symbolCount, SYMBOL_COUNT_BITS);
    // Successive symbols with codes of the same length, from the last symbol to the first.
    for (u32 remaining = symbolCount; remaining;) {
        const u32 bits = codes[remaining - 1].bitCount;
        u32 run = 1;
        while (run < MAX_RUN && run < remaining && codes[remaining - 1 - run].bitCount == bits) ++run;
        const HuffCode & code = RUN_CODES[(run - 1) * CODE_LENGTHS + bits];
        writer->Write(code.value, code.bitCount);
        remaining -= run;
    }
}

void HuffBuild(HuffEncodeTable * table, const u32 * frequencies, u32 symbolCount, CmpBitWriter * writer) {
    ASSERT(symbolCount <= HUFF_MAX_SYMBOLS);
    while (symbolCount && !frequencies[symbolCount - 1]) --symbolCount;

    u16 byFrequency[HUFF_MAX_SYMBOLS] = {};
    u32 usedCount = 0;
    for (u32 symbol = 0; symbol < symbolCount; ++symbol) {
        table->codes[symbol] = {};
        if (frequencies[symbol]) byFrequency[usedCount++] = static_cast<u16>(symbol);
    }
    std::sort(byFrequency, byFrequency + usedCount, [&](u16 a, u16 b) {
        return frequencies[a] != frequencies[b] ? frequencies[a] > frequencies[b] : a < b;
    });

    if (usedCount > 1) {  // a single symbol is coded with 0 bits
        u32 weights[HUFF_MAX_SYMBOLS];
        for (u32 i = 0; i < usedCount; ++i) weights[i] = frequencies[byFrequency[i]];
        u32 codesPerLength[TREE_MAX_BITS + 1] = {};
        HuffCountLengths(weights, usedCount, codesPerLength);
        LimitLengths(codesPerLength);
        const u16 * next = byFrequency;
        for (u32 bits = 1; bits <= HUFF_MAX_BITS; ++bits)
            for (u32 count = codesPerLength[bits]; count; --count) table->codes[*next++].bitCount = bits;
        AssignCodes(table->codes, symbolCount);
    }
    HuffWriteLengths(table->codes, symbolCount, writer);
}

// --- Reading

// Builds the table from the code length of each symbol. False: the lengths need more codes than exist.
static constexpr bool FillTable(HuffDecodeTable * table, const u8 * lengths, const u32 * entries,
                                u32 symbolCount) {
    constexpr u32 DIRECT_BITS = HuffDecodeTable::DIRECT_BITS;

    u16 sortedSymbols[HUFF_MAX_SYMBOLS] = {};
    u32 firstIndex[HUFF_MAX_BITS + 2] = {};  // index of the first symbol of each length in `sortedSymbols`
    for (u32 symbol = 0; symbol < symbolCount; ++symbol) ++firstIndex[lengths[symbol] + 1];
    for (u32 bits = 1; bits <= HUFF_MAX_BITS; ++bits) firstIndex[bits + 1] += firstIndex[bits];
    u32 next[HUFF_MAX_BITS + 1] = {};
    for (u32 bits = 0; bits <= HUFF_MAX_BITS; ++bits) next[bits] = firstIndex[bits];
    for (u32 symbol = 0; symbol < symbolCount; ++symbol)
        sortedSymbols[next[lengths[symbol]]++] = static_cast<u16>(symbol);

    // Codes are assigned in descending order, so `lowest` is both the last assigned code and the remaining code
    // space.
    u64 lowest = u64{1} << 32;
    u32 * direct = table->direct + (1 << DIRECT_BITS);
    for (u32 bits = 1; bits <= DIRECT_BITS; ++bits)
        for (u32 i = firstIndex[bits]; i < firstIndex[bits + 1]; ++i) {
            const u64 codeSpace = u64{1} << (32 - bits);
            if (lowest < codeSpace) return false;
            lowest -= codeSpace;
            direct -= 1 << (DIRECT_BITS - bits);
            std::fill_n(direct, 1 << (DIRECT_BITS - bits), entries[sortedSymbols[i]] + bits);
        }
    std::fill(table->direct, direct, HUFF_NO_CODE);

    HuffDecodeTable::LongCodes * longCodes = table->longCodes;
    u32 longCount = 0;
    for (u32 bits = DIRECT_BITS + 1; bits <= HUFF_MAX_BITS; ++bits) {
        if (firstIndex[bits] == firstIndex[bits + 1]) continue;
        const u64 codeSpace = u64{firstIndex[bits + 1] - firstIndex[bits]} << (32 - bits);
        if (lowest < codeSpace) return false;
        lowest -= codeSpace;
        for (u32 i = firstIndex[bits]; i < firstIndex[bits + 1]; ++i)
            table->longEntries[longCount++] = entries[sortedSymbols[i]] + bits;
        *longCodes++ = {static_cast<u32>(lowest), longCount - 1, bits};
    }
    *longCodes = {};
    return true;
}

static constexpr auto RUN_TABLE = [] {
    u32 entries[RUN_SYMBOLS] = {};
    for (u32 symbol = 0; symbol < RUN_SYMBOLS; ++symbol) entries[symbol] = HuffMakeEntry(symbol);
    HuffDecodeTable table = {};
    FillTable(&table, RUN_CODE_BITS, entries, RUN_SYMBOLS);
    return table;
}();

bool HuffReadTable(HuffDecodeTable * table, CmpBitReader * reader, const u32 * entries, u32 symbolCount) {
    const u32 count = reader->Read(SYMBOL_COUNT_BITS);
    if (count > symbolCount) return false;

    u8 lengths[HUFF_MAX_SYMBOLS];
    bool hasBits = false;
    for (u32 remaining = count; remaining;) {
        reader->Refill();
        const u32 entry = HuffDecodeSymbol(RUN_TABLE, reader->Peek());
        reader->Skip(entry & HUFF_SKIP_MASK);
        // Successive symbols with codes of the same length, from the last symbol to the first.
        const u32 runLength = HuffValue(entry) / CODE_LENGTHS + 1, codeBits = HuffValue(entry) % CODE_LENGTHS;
        if (runLength > remaining) return false;
        remaining -= runLength;
        std::fill_n(lengths + remaining, runLength, static_cast<u8>(codeBits));
        hasBits |= codeBits != 0;
    }
    if (count && !hasBits) {  // only the last symbol occurs
        std::fill_n(table->direct, 1 << HuffDecodeTable::DIRECT_BITS, entries[count - 1]);
        return true;
    }
    return FillTable(table, lengths, entries, count);
}

u32 HuffFindLongCode(const HuffDecodeTable & table, u32 bits) {
    for (const HuffDecodeTable::LongCodes * codes = table.longCodes; codes->bitCount; ++codes)
        if (bits >= codes->lowest)
            return table.longEntries[codes->last - ((bits - codes->lowest) >> (32 - codes->bitCount))];
    return HUFF_NO_CODE;
}
