#include "base/compress/cmpdict.h"
#include "base/compress/cmpformat.h"
#include "base/compress/cmphuff.h"
#include "base/rtl/array.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>

static constexpr u32 WINDOW_MINIMUM = 3;
static constexpr u32 DELTA_MINIMUM = 6;
static constexpr u32 WINDOW_LONGEST = WINDOW_MINIMUM + CMP_LENGTH_MAX;
static constexpr u32 DELTA_LONGEST = DELTA_MINIMUM + CMP_LENGTH_MAX;

// --- Blocks: tokens wait here until their codes can be made

static constexpr auto LENGTH_CODE = [] {
    std::array<u8, CMP_LENGTH_MAX + 1> codes = {};
    for (u32 code = 0, length = 0; length <= CMP_LENGTH_MAX; ++length) {
        if (code + 1 < CMP_LENGTH_CODES && length == CMP_LENGTH_BASE[code + 1]) ++code;
        codes[length] = static_cast<u8>(code);
    }
    return codes;
}();

static inline u32 DistanceCode(u32 distance) {
    if (distance < 4) return distance;
    const u32 top = static_cast<u32>(std::bit_width(distance)) - 1;
    return 2 * top + (distance >> (top - 1) & 1);
}
static inline u32 OffsetCode(i32 offset) {
    return offset > 0 ? 2 * DistanceCode(static_cast<u32>(offset))
                      : 2 * DistanceCode(0u - static_cast<u32>(offset)) + 1;
}

// Bases are multiples of two to the power of their extra bits, so those are the value's low bits.
static inline void WriteExtra(CmpBitWriter * writer, u32 value, u32 bits) {
    writer->Write(value & ((1u << bits) - 1), bits);
}

namespace {
class Block {
public:
    explicit Block(CmpMethod method) : m_method(method) {}

    void AddLiteral(CmpBitWriter * writer, u8 byte) {
        ++m_symbolFrequency[byte];
        Add(writer, {byte, 0});
    }
    void AddWindow(CmpBitWriter * writer, u32 length, u32 distance) {
        ++m_symbolFrequency[CMP_FIRST_WINDOW_SYMBOL + LENGTH_CODE[length - WINDOW_MINIMUM]];
        ++m_distanceFrequency[DistanceCode(distance)];
        ++m_matches;
        Add(writer, {CMP_FIRST_WINDOW_SYMBOL + length - WINDOW_MINIMUM, static_cast<i32>(distance)});
    }
    void AddDelta(CmpBitWriter * writer, u32 length, i32 offset) {
        ++m_symbolFrequency[CMP_FIRST_DELTA_SYMBOL + LENGTH_CODE[length - DELTA_MINIMUM]];
        ++m_offsetFrequency[OffsetCode(offset)];
        ++m_matches;
        Add(writer, {TOKEN_DELTA + length - DELTA_MINIMUM, offset});
    }
    void Flush(CmpBitWriter * writer);

private:
    static constexpr u32 TOKENS_MAX = 16 * CMP_BLOCK_UNIT;
    static constexpr u32 TOKEN_DELTA = 512;
    struct Token {
        u32 kind;  // a byte, or a match's length beyond its minimum plus 256 or 512
        i32 where;
    };

    // A block ends when it is full, or when matches have become so many that a code of their own
    // pays for what follows.
    void Add(CmpBitWriter * writer, Token token) {
        m_tokens[m_count++] = token;
        if (m_count % CMP_BLOCK_UNIT) return;
        if (m_count == TOKENS_MAX || 2 * m_matches - m_matchesBefore >= 5120)
            Flush(writer);
        else
            m_matchesBefore = m_matches;
    }
    void WriteTokens(CmpBitWriter * writer) const;

    CmpMethod m_method;
    u32 m_count = 0;
    u32 m_matches = 0;
    u32 m_matchesBefore = 0;  // at the last look
    u32 m_symbolFrequency[CMP_SYMBOLS] = {};
    u32 m_distanceFrequency[CMP_DISTANCE_CODES] = {};
    u32 m_offsetFrequency[CMP_OFFSET_CODES] = {};
    HuffEncodeTable m_symbols;
    HuffEncodeTable m_distances;
    HuffEncodeTable m_offsets;
    Token m_tokens[TOKENS_MAX];
};

void Block::WriteTokens(CmpBitWriter * writer) const {
    const auto writeLength = [&](u32 length, u32 firstSymbol) {
        const u32 code = LENGTH_CODE[length];
        HuffWriteSymbol(m_symbols, writer, firstSymbol + code);
        WriteExtra(writer, length, CMP_LENGTH_EXTRA_BITS[code]);
    };
    for (const Token * token = m_tokens; token != m_tokens + m_count; ++token) {
        if (token->kind < CMP_FIRST_WINDOW_SYMBOL) {
            HuffWriteSymbol(m_symbols, writer, token->kind);
        } else if (token->kind < TOKEN_DELTA) {
            const u32 distance = static_cast<u32>(token->where), code = DistanceCode(distance);
            writeLength(token->kind - CMP_FIRST_WINDOW_SYMBOL, CMP_FIRST_WINDOW_SYMBOL);
            HuffWriteSymbol(m_distances, writer, code);
            WriteExtra(writer, distance, CmpDistanceExtraBits(code));
        } else {
            const u32 code = OffsetCode(token->where);
            writeLength(token->kind - TOKEN_DELTA, CMP_FIRST_DELTA_SYMBOL);
            HuffWriteSymbol(m_offsets, writer, code);
            WriteExtra(writer, static_cast<u32>(std::abs(token->where)), CmpDistanceExtraBits(code / 2));
        }
    }
}

void Block::Flush(CmpBitWriter * writer) {
    if (!m_count) return;
    HuffBuild(&m_symbols, m_symbolFrequency, CMP_SYMBOLS, writer);
    HuffBuild(&m_distances, m_distanceFrequency, CMP_DISTANCE_CODES, writer);
    if (m_method == CMP_METHOD_DELTA) HuffBuild(&m_offsets, m_offsetFrequency, CMP_OFFSET_CODES, writer);
    writer->Write((m_count - 1) / CMP_BLOCK_UNIT, 4);
    WriteTokens(writer);
    m_count = m_matches = m_matchesBefore = 0;
    std::fill(std::begin(m_symbolFrequency), std::end(m_symbolFrequency), 0);
    std::fill(std::begin(m_distanceFrequency), std::end(m_distanceFrequency), 0);
    std::fill(std::begin(m_offsetFrequency), std::end(m_offsetFrequency), 0);
}

// --- Finding matches

// A key is the sum of its bytes' weights, so the key of the next position costs an addition and a
// subtraction whatever its length.
constexpr auto HASH_WEIGHTS = [] {
    std::array<u32, 256> weights = {};
    u64 state = 0;
    for (u32 & weight : weights) {  // splitmix64
        u64 z = state += 0x9E3779B97F4A7C15u;
        z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9u;
        z = (z ^ z >> 27) * 0x94D049BB133111EBu;
        weight = static_cast<u32>(z ^ z >> 31);
    }
    return weights;
}();

static u32 KeySum(const u8 * data, u32 bytes) {
    u32 sum = 0;
    for (u32 i = 0; i < bytes; ++i) sum += HASH_WEIGHTS[data[i]];
    return sum;
}

// How many bytes agree, of at most `limit`.
static inline u32 CommonLength(const u8 * a, const u8 * b, u32 limit) {
    u32 length = 0;
    for (; length + 8 <= limit; length += 8) {
        u64 wordA, wordB;
        std::memcpy(&wordA, a + length, 8);
        std::memcpy(&wordB, b + length, 8);
        if (wordA != wordB) return length + static_cast<u32>(std::countr_zero(wordA ^ wordB)) / 8;
    }
    while (length < limit && a[length] == b[length]) ++length;
    return length;
}

// A search looks at CANDIDATES_STEP candidates, and goes on as long as it has found nothing good.
constexpr u32 CANDIDATES_STEP = 64;
constexpr u32 CANDIDATES_MAX = 256;

struct Match {
    u32 length;
    u32 where;  // a window match's distance less 1, a delta match's position
};

// The window's positions, chained by the key of their first three bytes.
//
// The result is that of a walk along this chain. But most of it only repeats three bytes, so behind
// the nearest repeat the walk goes along a second chain, of positions that share four bytes. Each
// position knows its number in the first chain, which tells when the walk there would have ended.
class Window {
public:
    Window(const u8 * source, u32 bytes) : m_source(source), m_bytes(bytes) {
        constexpr u32 OUT_OF_REACH = 0u - CMP_WINDOW_SIZE - 1;
        std::fill(std::begin(m_heads), std::end(m_heads), Head{OUT_OF_REACH, 0});
        std::fill(std::begin(m_heads4), std::end(m_heads4), OUT_OF_REACH);
    }

    // The longest match at a position. Matches up to `enough` bytes are of no use to the caller: what
    // it gets for them may be any length up to that.
    Match Find(u32 position, u32 enough) const;

    // Adds the positions from the last added on.
    void Insert(u32 count) {
        const u32 last = m_bytes < WINDOW_MINIMUM ? 0 : m_bytes - WINDOW_MINIMUM;
        for (const u32 end = std::min(m_next + count, last); m_next < end; ++m_next) {
            const u32 slot = m_next % CMP_WINDOW_SIZE;
            Head & head = m_heads[Key(m_next)];
            m_links[slot] = head.position;
            m_numbers[slot] = static_cast<u16>(++head.count);
            head.position = m_next;
            u32 & head4 = m_heads4[Key4(m_source + m_next)];
            m_links4[slot] = head4;
            head4 = m_next;
        }
    }

private:
    static constexpr u32 KEYS = 32768;
    static constexpr u32 GOOD_LENGTH = 9;
    struct Head {
        u32 position;  // the latest
        u32 count;     // of all that the chain ever held
    };

    u32 Key(u32 position) const { return KeySum(m_source + position, WINDOW_MINIMUM) % KEYS; }
    static u32 Word(const u8 * data) {
        u32 word;
        std::memcpy(&word, data, sizeof(word));
        return word;
    }
    static u32 Key4(const u8 * data) { return Word(data) * 0x9E3779B1u >> 17; }

    const u8 * m_source;
    u32 m_bytes;
    u32 m_next = 0;
    Head m_heads[KEYS];
    u32 m_heads4[KEYS];
    u32 m_links[CMP_WINDOW_SIZE];  // the position before, by position
    u32 m_links4[CMP_WINDOW_SIZE];
    u16 m_numbers[CMP_WINDOW_SIZE];
};

Match Window::Find(u32 position, u32 enough) const {
    Match best = {0, 0};
    const u32 limit = std::min(m_bytes - position, WINDOW_LONGEST);
    if (std::max(enough, WINDOW_MINIMUM - 1) >= limit) return best;

    const u8 * here = m_source + position;
    const Head & head = m_heads[Key(position)];
    u32 beat = std::min(enough, GOOD_LENGTH);  // what a match must exceed
    u32 stop = CANDIDATES_MAX;
    const auto consider = [&](u32 candidate, u32 number) {
        const u32 length = CommonLength(m_source + candidate, here, limit);
        if (length <= beat) return;
        if (length > GOOD_LENGTH && beat <= GOOD_LENGTH)
            stop = (number / CANDIDATES_STEP + 1) * CANDIDATES_STEP;
        best = {length, position - candidate - 1};
        beat = std::max(length, length > GOOD_LENGTH ? enough : 0);
    };

    if (beat < WINDOW_MINIMUM) {
        u32 candidate = head.position, number = 1;
        while (position - candidate <= CMP_WINDOW_SIZE && number < stop &&
               std::memcmp(m_source + candidate, here, WINDOW_MINIMUM) != 0) {
            candidate = m_links[candidate % CMP_WINDOW_SIZE];
            ++number;
        }
        if (position - candidate > CMP_WINDOW_SIZE || number >= stop) return best;
        consider(candidate, number);
    }
    if (beat >= limit) return best;

    const u32 word = Word(here);
    for (u32 candidate = m_heads4[Key4(here)]; position - candidate <= CMP_WINDOW_SIZE;
         candidate = m_links4[candidate % CMP_WINDOW_SIZE]) {
        const u8 * there = m_source + candidate;
        if (Word(there) != word) continue;
        const u32 number = static_cast<u16>(head.count - m_numbers[candidate % CMP_WINDOW_SIZE]) + 1u;
        if (number >= stop) break;
        if (there[beat] != here[beat]) continue;
        consider(candidate, number);
        if (beat >= limit) break;
    }
    return best;
}

// The older copy's positions, chained by the key of their first six bytes.
class OlderCopy {
public:
    OlderCopy(const u8 * data, u32 bytes) : m_data(data), m_bytes(bytes) {
        m_heads.SetCount(KEYS);
        std::fill(m_heads.begin(), m_heads.end(), NONE);
        m_links.SetCount(bytes);
        if (bytes <= DELTA_MINIMUM) return;
        u32 sum = KeySum(data, DELTA_MINIMUM);
        for (u32 position = 0; position < bytes - DELTA_MINIMUM; ++position) {
            m_links[position] = m_heads[sum % KEYS];
            m_heads[sum % KEYS] = position;
            sum += HASH_WEIGHTS[data[position + DELTA_MINIMUM]] - HASH_WEIGHTS[data[position]];
        }
    }

    Match Find(const u8 * source, u32 bytes, u32 position) const;

private:
    static constexpr u32 KEYS = 262144;
    static constexpr u32 NONE = ~0u;
    static constexpr u32 GOOD_LENGTH = 12;

    const u8 * m_data;
    u32 m_bytes;
    TArray<u32> m_heads;
    TArray<u32> m_links;
};

Match OlderCopy::Find(const u8 * source, u32 bytes, u32 position) const {
    Match best = {0, 0};
    u32 beat = DELTA_MINIMUM - 1;
    const u32 room = bytes - position;
    if (beat >= room) return best;

    const u8 * here = source + position;
    u32 candidate = m_heads[KeySum(here, DELTA_MINIMUM) % KEYS];
    for (u32 count = 1; candidate != NONE; ++count) {
        if (count % CANDIDATES_STEP == 0 && (beat > GOOD_LENGTH || count == CANDIDATES_MAX)) break;
        const u8 * there = m_data + candidate;
        if (candidate + beat < std::min(bytes, m_bytes) && there[beat] == here[beat]) {
            const u32 length =
                CommonLength(there, here, std::min({m_bytes - candidate, room, DELTA_LONGEST}));
            if (length > beat) {
                best = {length, candidate};
                beat = length;
                if (beat >= std::min(room, DELTA_LONGEST)) break;
            }
        }
        candidate = m_links[candidate];
    }
    return best;
}
}  // namespace

// --- The encoders
//
// Both are lazy by one byte: a match waits until the next position has been searched, and goes as a
// single byte when that one has a longer match.

void CmpEncodeDict(CmpBitWriter * writer, const u8 * source, u32 bytes) {
    writer->Write(WINDOW_MINIMUM - 1, 4);
    const auto block = std::make_unique<Block>(CMP_METHOD_DICT);
    const auto window = std::make_unique<Window>(source, bytes);
    Match pending = {0, 0};
    for (u32 position = 0; position < bytes;) {
        const Match match = window->Find(position, pending.length);
        if (pending.length && pending.length >= match.length) {
            block->AddWindow(writer, pending.length, pending.where);
            window->Insert(pending.length - 1);
            position += pending.length - 1;
            pending = {0, 0};
            continue;
        }
        if (pending.length)
            block->AddLiteral(writer, source[position - 1]);
        else if (!match.length)
            block->AddLiteral(writer, source[position]);
        window->Insert(1);
        pending = match;
        ++position;
    }
    block->Flush(writer);
}

void CmpEncodeDelta(CmpBitWriter * writer, const u8 * source, u32 bytes, const u8 * older, u32 olderBytes) {
    writer->Write(WINDOW_MINIMUM - 1, 4);
    writer->Write(DELTA_MINIMUM - 1, 4);
    const auto block = std::make_unique<Block>(CMP_METHOD_DELTA);
    const auto window = std::make_unique<Window>(source, bytes);
    const OlderCopy olderCopy(older, olderBytes);
    CmpDeltaTrack track;
    struct {
        Match match = {0, 0};
        bool isDelta = false;
        i32 offset = 0;
        CmpDeltaTrack after;
    } pending;

    for (u32 position = 0; position < bytes;) {
        const Match delta = olderCopy.Find(source, bytes, position);
        const Match match = window->Find(position, pending.match.length);
        const u32 length = pending.match.length;
        if (length && length >= std::max(delta.length, match.length)) {
            if (pending.isDelta)
                block->AddDelta(writer, length, pending.offset);
            else
                block->AddWindow(writer, length, pending.match.where);
            window->Insert(length - 1);
            position += length - 1;
            track = pending.after;
            pending.match = {0, 0};
            continue;
        }
        if (length)
            block->AddLiteral(writer, source[position - 1]);
        else if (!delta.length && !match.length)
            block->AddLiteral(writer, source[position]);
        window->Insert(1);

        pending.isDelta = delta.length > match.length;
        pending.match = pending.isDelta ? delta : match;
        pending.after = track;
        if (pending.isDelta) {
            pending.offset = static_cast<i32>(delta.where - track.expected);
            pending.after.Match(delta.where, delta.length, DELTA_LONGEST);
        } else {
            pending.after.Advance(match.length);
        }
        track.Advance(1);
        ++position;
    }
    block->Flush(writer);
}
