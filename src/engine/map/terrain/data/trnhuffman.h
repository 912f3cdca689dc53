// trnhuffman.h - canonical Huffman code of the terrain's heights.
//
// The code table precedes the data: the number of symbols per code length (1, 2, 3... bits), then the symbols, those
// with short codes first. The codes follow from this order.
#pragma once
#include "engine/map/terrain/data/trnbits.h"

constexpr u32 TRN_SYMBOL_BITS = 10;
constexpr u32 TRN_SYMBOLS = 1 << TRN_SYMBOL_BITS;
constexpr u32 TRN_CODE_BITS = 18;  // length of the longest code

class TrnHuffmanDecoder {
public:
    bool ReadTable(TrnBitReader * reader);  // returns false if the table is invalid
    u32 Decode(TrnBitReader * reader) const {
        const TableEntry entry = m_table[reader->Peek(TABLE_BITS)];
        if (!entry.bits) [[unlikely]]
            return DecodeLongCode(reader);
        reader->Skip(entry.bits);
        return entry.symbol;
    }

private:
    static constexpr u32 TABLE_BITS = 10;  // codes up to this length are decoded by one table lookup
    struct TableEntry {
        u16 symbol;
        u16 bits;  // 0: longer than TABLE_BITS, or invalid
    };
    u32 DecodeLongCode(TrnBitReader * reader) const;

    TableEntry m_table[1 << TABLE_BITS];
    u32 m_firstCodes[TRN_CODE_BITS + 1];     // per code length
    u32 m_codeCounts[TRN_CODE_BITS + 1];     // codes per length
    u32 m_symbolOffsets[TRN_CODE_BITS + 1];  // index of each length's first symbol in m_symbols
    u16 m_symbols[TRN_SYMBOLS];
};

class TrnHuffmanEncoder {
public:
    // counts: frequency of each symbol. Builds the shortest code for the used symbols, and writes its table.
    void BuildAndWriteTable(const u32 (&counts)[TRN_SYMBOLS], TrnBitWriter * writer);
    void Encode(u32 symbol, TrnBitWriter * writer) const {
        writer->Write(m_codeLengths[symbol], m_codes[symbol]);
    }

private:
    u8 m_codeLengths[TRN_SYMBOLS];
    u32 m_codes[TRN_SYMBOLS];
};
