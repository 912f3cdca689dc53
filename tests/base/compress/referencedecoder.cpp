/*
 * Unpacks the compressed format in the simplest way, one bit and one symbol at a time, as a second
 * opinion on the real decoder. `ReferenceDecompress` reads the header and then block after block:
 * first the tables through `ReadCode`, then symbols that stand for literals, matches in the output
 * or matches in the older copy. All of them draw from one `Bits` cursor, so the order of the reads
 * is part of the format. Running out of data or meeting an unknown code sets a flag there, which
 * stays set and ends the loops.
 */
#include "base/compress/referencedecoder.h"
#include <algorithm>
#include <cstdlib>
#include <string>

using Bytes = std::vector<u8>;

struct Bits {
    const Bytes & data;
    usize bitCursor = 0;
    bool isDamaged = false;

    // Past the last whole word it returns zeros and sets `isDamaged` before the data would be
    // accessed. Reading 0 bits gives 0.
    u32 Read(u32 count) {
        u32 value = 0;
        for (; count; --count, ++bitCursor) {
            // The first bit of the stream is bit 7 of byte 3, and the ninth is bit 7 of byte 2.
            const usize word = bitCursor / 32,
                        bit = 31 - bitCursor % 32;  // highest bit first, little-endian words
            const usize byte = word * 4 + bit / 8;
            isDamaged |= word >= data.size() / 4;
            value = value * 2 + (isDamaged ? 0 : data[byte] >> bit % 8 & 1);
        }
        return value;
    }
};

// A prefix code that follows from the code lengths alone. Codes of one length count down from
// `highest` while the symbols go up: lengths 1, 2, 2 give the codes 1, 01 and 00.
struct Code {
    std::vector<u32> symbols[32];  // by the length of their code, ascending
    u32 highest[32] = {};

    explicit Code(const std::vector<u32> & lengths) {
        for (u32 symbol = 0; symbol < lengths.size(); ++symbol) symbols[lengths[symbol]].push_back(symbol);
        // If no symbol has a length, the last one is the only one that occurs, and it takes no
        // bits. Otherwise length 0 marks symbols that do not occur. With an empty table `Decode`
        // finds nothing and reports damage.
        const bool isAlone = symbols[0].size() == lengths.size();
        if (isAlone && !lengths.empty())
            symbols[0] = {static_cast<u32>(lengths.size()) - 1};
        else
            symbols[0].clear();
        for (u32 length = 1, value = 1; length < 32; ++length) {
            highest[length] = value;
            // The codes that this length leaves unused continue one bit longer, starting with the
            // highest of them and a 1 appended.
            value = 2 * (value - static_cast<u32>(symbols[length].size())) + 1;
        }
    }
    u32 Decode(Bits * bits) const {
        if (!symbols[0].empty()) return symbols[0][0];
        for (u32 length = 1, value = 0; length < 32; ++length) {
            value = value * 2 + bits->Read(1);
            // Wraps around to a huge index if `value` is above `highest`, so the one comparison
            // below covers both ends.
            const u32 symbolIndex = highest[length] - value;
            if (symbolIndex < symbols[length].size()) return symbols[length][symbolIndex];
        }
        bits->isDamaged = true;
        return 0;
    }
};

// The predefined code for the symbols of run lengths: one row per repeat count, one letter per code length, 'a' for
// 0.
static const std::string RUN_LENGTHS = "ekkhggfedddeehlpppqqqqqqqqqqqqqq"
                                       "gqnjihhhgffggknqqqqqqqqqqqqqqqqq"
                                       "gqqkkkjihhgiiloqqqqqqqqqqqqqqqqq"
                                       "jqqjlkkjjiilloqqqqqqqqqqqqqqqqqq"
                                       "kqqmllmkjjklnpqqqqqqqqqqqqqqqqqq"
                                       "jqqqllmmkklppqqqqqqqqqqqqqqqqqqq"
                                       "kqqqnqomlkmqpqqqqqqqqqqqqqqqqqqq"
                                       "fqqqnlnmjkpqoqqqqqqqqqqqqqqqqqqq";

static Code ReadCode(Bits * bits) {
    static const Code s_runs({[] {
        std::vector<u32> lengths;
        for (const char letter : RUN_LENGTHS) lengths.push_back(static_cast<u32>(letter - 'a'));
        return lengths;
    }()});
    // The lengths are stored from the last symbol to the first. Each run holds the length in its
    // low 5 bits and the repeat count minus 1 above them: 69 = 2 * 32 + 5 gives three symbols of
    // length 5.
    std::vector<u32> lengths(bits->Read(16));
    for (usize remaining = lengths.size(); remaining && !bits->isDamaged;) {
        const u32 run = s_runs.Decode(bits);
        for (u32 repeat = run / 32 + 1; repeat && remaining; --repeat) lengths[--remaining] = run % 32;
    }
    return Code(lengths);
}

// From code 8 on, each group of four codes has one more extra bit: code 8 gives 8 or 9, and code
// 27 with 5 bits gives 224 to 255. Code 28 is a shorter way to write 255.
static u32 ReadLength(Bits * bits, u32 code) {  // beyond the minimum
    static constexpr u32 BASE[] = {0,  1,  2,  3,  4,  5,  6,  7,  8,   10,  12,  14,  16,  20, 24,
                                   28, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 255};
    return BASE[code] + bits->Read(code < 8 || code == 28 ? 0 : code / 4 - 1);
}

static u32 ReadDistance(Bits * bits, u32 code) {
    if (code < 4) return code;
    // Two codes share each number of extra bits: code 4 gives 4 or 5, code 5 gives 6 or 7, and
    // code 14 with 6 bits gives 128 to 191.
    const u32 extra = code / 2 - 1;
    return ((2 + code % 2) << extra) + bits->Read(extra);
}

bool ReferenceDecompress(const Bytes & packed, Bytes * output, const Bytes * older) {
    // The caller passes the size of the content as the size of `output`, so it must be read before
    // the vector is cleared.
    const usize size = output->size();
    if (packed.size() == size) {
        *output = packed;
        return true;
    }
    output->clear();
    Bits bits{packed};
    const bool isDelta = bits.Read(4) == 1;
    const u32 windowMinimum = bits.Read(4) + 1;
    const u32 deltaMinimum = isDelta ? bits.Read(4) + 1 : 0;
    // `expected` is where the next match would start if the file simply continued like the older
    // copy, and `last` is where the previous one started. They are signed because an offset can
    // lead below 0.
    i64 expected = 0, last = 0;  // positions in the older copy
    while (output->size() < size && !bits.isDamaged) {
        const Code symbols = ReadCode(&bits), distances = ReadCode(&bits);
        const Code offsets = isDelta ? ReadCode(&bits) : Code({});
        // A block has 4096 to 65536 symbols, but the last one ends as soon as the output is full.
        for (u32 remaining = (bits.Read(4) + 1) * 4096; remaining && output->size() < size && !bits.isDamaged;
             --remaining) {
            const u32 symbol = symbols.Decode(&bits);
            if (symbol < 256) {
                output->push_back(static_cast<u8>(symbol));
                ++expected;
            } else if (symbol < 285) {
                const u32 length = ReadLength(&bits, symbol - 256) + windowMinimum;
                const u32 distance = ReadDistance(&bits, distances.Decode(&bits)) + 1;
                if (distance > output->size()) return false;
                // Copies byte by byte, because a match may overlap its own output: distance 1
                // repeats the last byte.
                for (u32 i = 0; i < length; ++i) output->push_back((*output)[output->size() - distance]);
                expected += length;
            } else {
                const u32 length = ReadLength(&bits, symbol - 285) + deltaMinimum;
                // The lowest bit is the sign and the rest a distance code: 9 means 4 or 5 bytes
                // backwards.
                const u32 code = offsets.Decode(&bits);
                const i64 offset = ReadDistance(&bits, code / 2);
                const i64 sourcePosition = expected + (code % 2 ? -offset : offset);
                if (sourcePosition < 0 || sourcePosition + length > static_cast<i64>(older->size()))
                    return false;
                output->insert(output->end(), older->begin() + sourcePosition,
                               older->begin() + sourcePosition + length);
                // A single far match leaves `expected` on its course, and a second one close to it
                // moves it over. With a minimum of 4, `last` 0 and `expected` 100, a match of 10
                // bytes at 5000 gives 110. The next at 5010 is near, and `expected` continues
                // behind it.
                const bool isNear = std::abs(sourcePosition - last) <= deltaMinimum + 255;
                expected = (isNear ? sourcePosition : expected) + length;
                last = sourcePosition;
            }
        }
    }
    // The last match may have run past the end, so the size must fit exactly.
    return output->size() == size && !bits.isDamaged;
}
