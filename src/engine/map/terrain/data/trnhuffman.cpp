#include "engine/map/terrain/data/trnhuffman.h"

constexpr u32 WIDTH_BITS = 8;  // of the number that says how wide the counts are, less one
constexpr u32 MAX_WIDTH = 30;

bool TrnHuffmanDecoder::Read(TrnBitReader * reader) {
    const u32 width = reader->Read(WIDTH_BITS);
    if (width > MAX_WIDTH) return false;
    // room: how many codes of this length are still free
    u32 total = 0, code = 0, room = 1;
    MemZero(m_short, sizeof(m_short));
    m_counts[0] = m_first[0] = m_places[0] = 0;
    for (u32 bits = 1; bits <= TRN_CODE_BITS; ++bits) {
        const u32 count = reader->Read(width + 1);
        room *= 2;
        code *= 2;
        if (count > room || count > TRN_SYMBOLS - total) return false;
        m_counts[bits] = count;
        m_first[bits] = code;
        m_places[bits] = total;
        room -= count;
        code += count;
        total += count;
    }
    if (!reader->Left()) return false;

    for (u32 bits = 1, i = 0; bits <= TRN_CODE_BITS; ++bits) {
        for (u32 n = 0; n < m_counts[bits]; ++n, ++i) {
            m_symbols[i] = static_cast<u16>(reader->Read(TRN_SYMBOL_BITS));
            if (bits > SHORT_BITS) continue;
            const u32 shift = SHORT_BITS - bits;
            std::fill_n(m_short + ((m_first[bits] + n) << shift), 1u << shift,
                        Short{m_symbols[i], static_cast<u16>(bits)});
        }
    }
    return true;
}

// A code that does not exist reads as symbol 0, as it always did.
u32 TrnHuffmanDecoder::DecodeLong(TrnBitReader * reader) const {
    const u32 longest = reader->Peek(TRN_CODE_BITS);
    for (u32 bits = SHORT_BITS + 1; bits <= TRN_CODE_BITS; ++bits) {
        const u32 place = (longest >> (TRN_CODE_BITS - bits)) - m_first[bits];
        if (place >= m_counts[bits]) continue;
        reader->Skip(bits);
        return m_symbols[m_places[bits] + place];
    }
    reader->Skip(TRN_CODE_BITS);
    return 0;
}

namespace {
struct Node {  // a set of symbols that share the bits of their codes so far
    u64 weight;
    i32 next[2];  // other nodes; -1: a single symbol
    u32 symbol;
};
// The lengths of the best code: the two lightest sets are joined, again and again.
void FindLengths(const TArray<u32> & symbols, const u32 * counts, u32 halvings, u8 * bits, u32 * longest) {
    TArray<Node> nodes;
    TArray<u32> open;
    for (const u32 symbol : symbols) {
        const u32 halved = std::max(1u, counts[symbol] >> halvings);
        open.Add(nodes.Add({halved, {-1, -1}, symbol}));
    }
    const auto isLater = [&](u32 a, u32 b) {
        return nodes[a].weight != nodes[b].weight ? nodes[a].weight > nodes[b].weight : a > b;
    };
    std::make_heap(open.begin(), open.end(), isLater);
    while (open.Count() > 1) {
        Node both = {0, {}, 0};
        for (i32 & next : both.next) {
            std::pop_heap(open.begin(), open.end(), isLater);
            next = static_cast<i32>(open.Pop());
            both.weight += nodes[static_cast<u32>(next)].weight;
        }
        open.Add(nodes.Add(both));
        std::push_heap(open.begin(), open.end(), isLater);
    }
    // A node lies behind those that it joins: walked from the last one, each finds its depth.
    TArray<u8> depths;
    depths.SetCountZero(nodes.Count());
    *longest = 0;
    for (u32 i = nodes.Count(); i--;) {
        if (nodes[i].next[0] < 0) {
            bits[nodes[i].symbol] = std::max<u8>(1, depths[i]);
            *longest = std::max<u32>(*longest, bits[nodes[i].symbol]);
        } else {
            for (const i32 next : nodes[i].next)
                depths[static_cast<u32>(next)] = static_cast<u8>(depths[i] + 1);
        }
    }
}
}  // namespace

void TrnHuffmanEncoder::Write(const u32 (&counts)[TRN_SYMBOLS], TrnBitWriter * writer) {
    TArray<u32> symbols;
    for (u32 i = 0; i < TRN_SYMBOLS; ++i)
        if (counts[i]) symbols.Add(i);
    MemZero(m_bits, sizeof(m_bits));
    MemZero(m_codes, sizeof(m_codes));
    // Where the rare ones would need longer codes than there are, they count for more.
    u32 longest = 0;
    if (!symbols.IsEmpty()) {
        u32 halvings = 0;
        do FindLengths(symbols, counts, halvings++, m_bits, &longest);
        while (longest > TRN_CODE_BITS);
    }

    std::stable_sort(symbols.begin(), symbols.end(), [this](u32 a, u32 b) { return m_bits[a] < m_bits[b]; });
    u32 lengths[TRN_CODE_BITS + 1] = {};
    for (const u32 symbol : symbols) ++lengths[m_bits[symbol]];
    writer->Write(WIDTH_BITS, TRN_SYMBOL_BITS);  // counts go up to TRN_SYMBOLS
    for (u32 bits = 1; bits <= TRN_CODE_BITS; ++bits) writer->Write(TRN_SYMBOL_BITS + 1, lengths[bits]);
    u32 code = 0, last = 0;
    for (const u32 symbol : symbols) {
        code <<= m_bits[symbol] - last;
        last = m_bits[symbol];
        m_codes[symbol] = code++;
        writer->Write(TRN_SYMBOL_BITS, symbol);
    }
}
