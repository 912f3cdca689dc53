/*
 * Builds, stores and reads a Huffman code in which only code lengths and symbol order are
 * transmitted. The encoder derives lengths from symbol counts, sorts the symbols by length and
 * numbers the codes upward; ReadTable repeats that numbering, so both must count in the same way.
 * ReadTable also fills a lookup table for short codes, and DecodeLongCode searches the remaining
 * lengths. Each side needs its table before the first symbol is coded.
 */
#include "engine/map/terrain/data/trnhuffman.h"

constexpr u32 COUNT_WIDTH_BITS = 8;  // width of the field with the counts' width minus 1
constexpr u32 MAX_COUNT_WIDTH = 30;

bool TrnHuffmanDecoder::ReadTable(TrnBitReader * reader) {
    const u32 width = reader->Read(COUNT_WIDTH_BITS);
    if (width > MAX_COUNT_WIDTH) return false;
    u32 total = 0, code = 0, freeCodes = 1;
    MemZero(m_table, sizeof(m_table));
    m_codeCounts[0] = m_firstCodes[0] = m_symbolOffsets[0] = 0;
    // At each length, code + freeCodes equals 1 << bits. Rejecting a count above freeCodes
    // therefore keeps codes within their length, and the fill below within m_table. Counts 1 and 2
    // for lengths 1 and 2 give codes 0, 10 and 11, and leave none free.
    for (u32 bits = 1; bits <= TRN_CODE_BITS; ++bits) {
        const u32 count = reader->Read(width + 1);
        freeCodes *= 2;
        code *= 2;
        if (count > freeCodes || count > TRN_SYMBOLS - total) return false;
        m_codeCounts[bits] = count;
        m_firstCodes[bits] = code;
        m_symbolOffsets[bits] = total;
        freeCodes -= count;
        code += count;
        total += count;
    }
    if (!reader->RemainingBits()) return false;

    for (u32 bits = 1, i = 0; bits <= TRN_CODE_BITS; ++bits) {
        for (u32 n = 0; n < m_codeCounts[bits]; ++n, ++i) {
            m_symbols[i] = static_cast<u16>(reader->Read(TRN_SYMBOL_BITS));
            // Long codes get no table entry; their zeroed bits field sends Decode to
            // DecodeLongCode, which needs the symbol just stored.
            if (bits > TABLE_BITS) continue;
            // A short code owns every entry that starts with it: 101 is shifted by 7 and fills
            // entries 640 to 767.
            const u32 shift = TABLE_BITS - bits;
            std::fill_n(m_table + ((m_firstCodes[bits] + n) << shift), 1u << shift,
                        TableEntry{m_symbols[i], static_cast<u16>(bits)});
        }
    }
    return true;
}

// Invalid codes decode as symbol 0.
u32 TrnHuffmanDecoder::DecodeLongCode(TrnBitReader * reader) const {
    const u32 code = reader->Peek(TRN_CODE_BITS);
    for (u32 bits = TABLE_BITS + 1; bits <= TRN_CODE_BITS; ++bits) {
        // A prefix below the first code wraps to a huge index, so the one comparison rejects both
        // sides of the range.
        const u32 index = (code >> (TRN_CODE_BITS - bits)) - m_firstCodes[bits];
        if (index >= m_codeCounts[bits]) continue;
        reader->Skip(bits);
        return m_symbols[m_symbolOffsets[bits] + index];
    }
    reader->Skip(TRN_CODE_BITS);
    return 0;  // no code of the table
}

namespace {
struct Node {  // a leaf, or a subtree of the Huffman tree
    u64 weight;
    i32 children[2];  // indices of nodes; -1: this is a leaf
    u32 symbol;
};
// Assigns code lengths by Huffman's algorithm: repeatedly merges the two nodes with the lowest weights.
void AssignCodeLengths(const TArray<u32> & symbols, const u32 * counts, u32 countShift, u8 * codeLengths,
                       u32 * longest) {
    TArray<Node> nodes;
    TArray<u32> heap;
    for (const u32 symbol : symbols) {
        // Used symbols keep a weight of at least 1. As countShift grows the weights become equal,
        // and 1024 equal weights need only 10 bits, so the caller's retry loop ends.
        const u32 weight = std::max(1u, counts[symbol] >> countShift);
        heap.Add(nodes.Add({weight, {-1, -1}, symbol}));
    }
    // Puts the lightest node on top of the heap. On a tie the older node comes first, which makes
    // the result repeatable.
    const auto isHeavier = [&](u32 a, u32 b) {
        return nodes[a].weight != nodes[b].weight ? nodes[a].weight > nodes[b].weight : a > b;
    };
    std::make_heap(heap.begin(), heap.end(), isHeavier);
    while (heap.Count() > 1) {
        Node parent = {0, {}, 0};
        for (i32 & child : parent.children) {
            std::pop_heap(heap.begin(), heap.end(), isHeavier);
            child = static_cast<i32>(heap.Pop());
            parent.weight += nodes[static_cast<u32>(child)].weight;
        }
        heap.Add(nodes.Add(parent));
        std::push_heap(heap.begin(), heap.end(), isHeavier);
    }
    // Children precede their parents, so a backward loop assigns depths from the root down.
    TArray<u8> depths;
    depths.SetCountZero(nodes.Count());
    *longest = 0;
    for (u32 i = nodes.Count(); i--;) {
        if (nodes[i].children[0] < 0) {
            // A lone symbol is the root at depth 0, but still needs a code of 1 bit.
            codeLengths[nodes[i].symbol] = std::max<u8>(1, depths[i]);
            *longest = std::max<u32>(*longest, codeLengths[nodes[i].symbol]);
        } else {
            for (const i32 child : nodes[i].children)
                depths[static_cast<u32>(child)] = static_cast<u8>(depths[i] + 1);
        }
    }
}
}  // namespace

void TrnHuffmanEncoder::BuildAndWriteTable(const u32 (&counts)[TRN_SYMBOLS], TrnBitWriter * writer) {
    TArray<u32> symbols;
    for (u32 i = 0; i < TRN_SYMBOLS; ++i)
        if (counts[i]) symbols.Add(i);
    MemZero(m_codeLengths, sizeof(m_codeLengths));
    MemZero(m_codes, sizeof(m_codes));
    // If rare symbols get codes above the maximum length, raise their relative weight until all fit.
    u32 maxLength = 0;
    if (!symbols.IsEmpty()) {
        u32 countShift = 0;
        do AssignCodeLengths(symbols, counts, countShift++, m_codeLengths, &maxLength);
        while (maxLength > TRN_CODE_BITS);
    }

    // The decoder assigns symbols to lengths by position, so shorter codes must come first.
    std::stable_sort(symbols.begin(), symbols.end(),
                     [this](u32 a, u32 b) { return m_codeLengths[a] < m_codeLengths[b]; });
    u32 codesPerLength[TRN_CODE_BITS + 1] = {};
    for (const u32 symbol : symbols) ++codesPerLength[m_codeLengths[symbol]];
    // The field holds the width minus 1: 10 stands for 11 bits, which a count of 1024 needs.
    writer->Write(COUNT_WIDTH_BITS, TRN_SYMBOL_BITS);  // counts are up to TRN_SYMBOLS
    for (u32 bits = 1; bits <= TRN_CODE_BITS; ++bits)
        writer->Write(TRN_SYMBOL_BITS + 1, codesPerLength[bits]);
    u32 code = 0, previousBits = 0;
    for (const u32 symbol : symbols) {
        // Appends zeros when the length grows: lengths 1, 2, 2 give 0, 10, 11, as in ReadTable.
        code <<= m_codeLengths[symbol] - previousBits;
        previousBits = m_codeLengths[symbol];
        m_codes[symbol] = code++;
        writer->Write(TRN_SYMBOL_BITS, symbol);
    }
}
