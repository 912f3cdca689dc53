// trnhuffman.h - the code that the heights of the ground are written in: frequent numbers have few bits.
//
// A code lies before what is written in it: how many symbols have 1, 2, 3... bits, then the symbols, the short ones
// first. Their codes follow from that.
#pragma once
#include "engine/map/terrain/data/trnbits.h"

constexpr u32 TRN_SYMBOL_BITS = 10;
constexpr u32 TRN_SYMBOLS = 1 << TRN_SYMBOL_BITS;
constexpr u32 TRN_CODE_BITS = 18;  // the longest one

class TrnHuffmanDecoder {
public:
    bool Read(TrnBitReader * reader);  // false: no code
    u32 Decode(TrnBitReader * reader) const {
        const Short found = m_short[reader->Peek(SHORT_BITS)];
        if (!found.bits) [[unlikely]]
            return DecodeLong(reader);
        reader->Skip(found.bits);
        return found.symbol;
    }

private:
    static constexpr u32 SHORT_BITS = 10;  // found by one look
    struct Short {
        u16 symbol;
        u16 bits;  // 0: it is a longer one, or none
    };
    u32 DecodeLong(TrnBitReader * reader) const;

    Short m_short[1 << SHORT_BITS];
    u32 m_first[TRN_CODE_BITS + 1];   // the first code of each length
    u32 m_counts[TRN_CODE_BITS + 1];  // how many have it
    u32 m_places[TRN_CODE_BITS + 1];  // where they begin among the symbols
    u16 m_symbols[TRN_SYMBOLS];
};

class TrnHuffmanEncoder {
public:
    // counts: how often each symbol comes. Writes the code, in which every one that comes has a place.
    void Write(const u32 (&counts)[TRN_SYMBOLS], TrnBitWriter * writer);
    void Encode(u32 symbol, TrnBitWriter * writer) const { writer->Write(m_bits[symbol], m_codes[symbol]); }

private:
    u8 m_bits[TRN_SYMBOLS];
    u32 m_codes[TRN_SYMBOLS];
};
