#include "base/compress/cmpdict.h"
#include "base/compress/cmpformat.h"
#include "base/compress/cmphuff.h"
#include "base/rtl/array.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>

static constexpr u32 MIN_WINDOW_LENGTH = 3;
static constexpr u32 MIN_DELTA_LENGTH = 6;
static constexpr u32 MAX_WINDOW_LENGTH = MIN_WINDOW_LENGTH + CMP_LENGTH_MAX;
static constexpr u32 MAX_DELTA_LENGTH = MIN_DELTA_LENGTH + CMP_LENGTH_MAX;

// --- Blocks: collect tokens until their codes can be computed

static constexpr auto LENGTH_CODES = [] {
    std::array<u8, CMP_LENGTH_MAX + 1> codes = {};
    for (u32 code = 0, length = 0; length <= CMP_LENGTH_MAX; ++length) {
        if (code + 1 < CMP_LENGTH_CODES && length == CMP_LENGTH_BASE[code + 1]) ++code;
        codes[length] = static_cast<u8>(code);
    }
    return codes;
}();

static inline u32 GetDistanceCode(u32 distance) {
    if (distance < 4) return distance;
    // Each power of two has two codes: one for its lower half, and one for its upper half.
    const u32 topBit = static_cast<u32>(std::bit_width(distance)) - 1;
    return 2 * topBit + (distance >> (topBit - 1) & 1);
}
static inline u32 GetOffsetCode(i32 offset) {
    return offset > 0 ? 2 * GetDistanceCode(static_cast<u32>(offset))
                      : 2 * GetDistanceCode(0u - static_cast<u32>(offset)) + 1;
}

// Each base is a multiple of 2 to the power of its extra bits, so the extra bits are the low bits of the value.
static inline void WriteExtra(CmpBitWriter * writer, u32 value, u32 bits) {
    writer->Write(value & ((1u << bits) - 1), bits);
}

namespace {
class Block {
public:
    explicit Block(CmpMethod method) : m_method(method) {}

    void AddLiteral(CmpBitWriter * writer, u8 byte) {
        ++m_symbolFrequency[byte];
        AddToken(writer, {byte, 0});
    }
    void AddWindowMatch(CmpBitWriter * writer, u32 length, u32 distance) {
        ++m_symbolFrequency[CMP_FIRST_WINDOW_SYMBOL + LENGTH_CODES[length - MIN_WINDOW_LENGTH]];
        ++m_distanceFrequency[GetDistanceCode(distance)];
        ++m_matchCount;
        AddToken(writer, {CMP_FIRST_WINDOW_SYMBOL + length - MIN_WINDOW_LENGTH, static_cast<i32>(distance)});
    }
    void AddDeltaMatch(CmpBitWriter * writer, u32 length, i32 offset) {
        ++m_symbolFrequency[CMP_FIRST_DELTA_SYMBOL + LENGTH_CODES[length - MIN_DELTA_LENGTH]];
        ++m_offsetFrequency[GetOffsetCode(offset)];
        ++m_matchCount;
        AddToken(writer, {FIRST_DELTA_KIND + length - MIN_DELTA_LENGTH, offset});
    }
    void Flush(CmpBitWriter * writer);

private:
    static constexpr u32 MAX_TOKENS = 16 * CMP_BLOCK_UNIT;
    static constexpr u32 FIRST_DELTA_KIND = 512;
    static constexpr u32 NEW_CODES_THRESHOLD = 5120;
    struct Token {
        // A literal byte; or the length minus its minimum, plus 256 for a window match, plus 512 for a delta match.
        u32 kind;
        i32 origin;  // distance of a window match, offset of a delta match
    };

    void AddToken(CmpBitWriter * writer, Token token) {
        m_tokens[m_tokenCount++] = token;
        if (m_tokenCount % CMP_BLOCK_UNIT) return;
        // A block ends when it is full, or when the fraction of matches has risen so much that new codes are worth
        // their size.
        if (m_tokenCount == MAX_TOKENS || 2 * m_matchCount - m_previousMatchCount >= NEW_CODES_THRESHOLD)
            Flush(writer);
        else
            m_previousMatchCount = m_matchCount;
    }
    void WriteTokens(CmpBitWriter * writer) const;

    CmpMethod m_method;
    u32 m_tokenCount = 0;
    u32 m_matchCount = 0;
    u32 m_previousMatchCount = 0;  // at the last multiple of CMP_BLOCK_UNIT tokens
    u32 m_symbolFrequency[CMP_SYMBOLS] = {};
    u32 m_distanceFrequency[CMP_DISTANCE_CODES] = {};
    u32 m_offsetFrequency[CMP_OFFSET_CODES] = {};
    HuffEncodeTable m_symbols;
    HuffEncodeTable m_distances;
    HuffEncodeTable m_offsets;
    Token m_tokens[MAX_TOKENS];
};

void Block::WriteTokens(CmpBitWriter * writer) const {
    const auto writeLength = [&](u32 length, u32 firstSymbol) {
        const u32 code = LENGTH_CODES[length];
        HuffWriteSymbol(m_symbols, writer, firstSymbol + code);
        WriteExtra(writer, length, CMP_LENGTH_EXTRA_BITS[code]);
    };
    for (const Token * token = m_tokens; token != m_tokens + m_tokenCount; ++token) {
        if (token->kind < CMP_FIRST_WINDOW_SYMBOL) {
            HuffWriteSymbol(m_symbols, writer, token->kind);
        } else if (token->kind < FIRST_DELTA_KIND) {
            const u32 distance = static_cast<u32>(token->origin), code = GetDistanceCode(distance);
            writeLength(token->kind - CMP_FIRST_WINDOW_SYMBOL, CMP_FIRST_WINDOW_SYMBOL);
            HuffWriteSymbol(m_distances, writer, code);
            WriteExtra(writer, distance, CmpDistanceExtraBits(code));
        } else {
            const u32 code = GetOffsetCode(token->origin);
            writeLength(token->kind - FIRST_DELTA_KIND, CMP_FIRST_DELTA_SYMBOL);
            HuffWriteSymbol(m_offsets, writer, code);
            WriteExtra(writer, static_cast<u32>(std::abs(token->origin)), CmpDistanceExtraBits(code / 2));
        }
    }
}

void Block::Flush(CmpBitWriter * writer) {
    if (!m_tokenCount) return;
    HuffBuild(&m_symbols, m_symbolFrequency, CMP_SYMBOLS, writer);
    HuffBuild(&m_distances, m_distanceFrequency, CMP_DISTANCE_CODES, writer);
    if (m_method == CMP_METHOD_DELTA) HuffBuild(&m_offsets, m_offsetFrequency, CMP_OFFSET_CODES, writer);
    writer->Write((m_tokenCount - 1) / CMP_BLOCK_UNIT, CMP_HEADER_FIELD_BITS);
    WriteTokens(writer);
    m_tokenCount = m_matchCount = m_previousMatchCount = 0;
    std::fill(std::begin(m_symbolFrequency), std::end(m_symbolFrequency), 0);
    std::fill(std::begin(m_distanceFrequency), std::end(m_distanceFrequency), 0);
    std::fill(std::begin(m_offsetFrequency), std::end(m_offsetFrequency), 0);
}

// --- Finding matches

// A rolling hash: the key is the sum of the bytes' weights, so the next position's key takes one addition and one
// subtraction.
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

static u32 GetHashSum(const u8 * data, u32 bytes) {
    u32 sum = 0;
    for (u32 i = 0; i < bytes; ++i) sum += HASH_WEIGHTS[data[i]];
    return sum;
}

// Returns the number of equal bytes at the start of both, up to `limit`.
static inline u32 GetCommonLength(const u8 * a, const u8 * b, u32 limit) {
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

// A search examines this many candidates, and repeats this until it has found a long enough match.
constexpr u32 CANDIDATES_PER_STEP = 64;
constexpr u32 MAX_CANDIDATES = 256;

struct Match {
    u32 length;
    u32 origin;  // distance - 1 of a window match, position of a delta match
};

// The positions in the window, in linked lists (chains) by the hash of their first three bytes.
//
// The result must be the same as searching this chain. But most candidates there match only three bytes. So after the
// first match the search continues in a second chain, of positions with the same first four bytes. Each position
// stores its number in the first chain, to end the search where that chain would have ended.
class Window {
public:
    Window(const u8 * source, u32 bytes) : m_source(source), m_bytes(bytes) {
        constexpr u32 OUT_OF_REACH = 0u - CMP_WINDOW_SIZE - 1;
        std::fill(std::begin(m_heads), std::end(m_heads), Head{OUT_OF_REACH, 0});
        std::fill(std::begin(m_wordHeads), std::end(m_wordHeads), OUT_OF_REACH);
    }

    // Returns the longest match at a position. The caller only uses matches longer than lengthToBeat; shorter results
    // are not necessarily the longest.
    Match Find(u32 position, u32 lengthToBeat) const;

    // Adds the next `count` positions.
    void InsertPositions(u32 count) {
        const u32 maxEnd = m_bytes < MIN_WINDOW_LENGTH ? 0 : m_bytes - MIN_WINDOW_LENGTH;
        for (const u32 end = std::min(m_next + count, maxEnd); m_next < end; ++m_next) {
            const u32 slot = m_next % CMP_WINDOW_SIZE;
            Head & head = m_heads[GetKey(m_next)];
            m_links[slot] = head.position;
            m_chainNumbers[slot] = static_cast<u16>(++head.count);
            head.position = m_next;
            u32 & wordHead = m_wordHeads[GetWordKey(m_source + m_next)];
            m_wordLinks[slot] = wordHead;
            wordHead = m_next;
        }
    }

private:
    static constexpr u32 KEY_COUNT = 32768;
    static constexpr u32 GOOD_LENGTH = 9;
    struct Head {
        u32 position;  // the newest one
        u32 count;     // positions ever added to the chain
    };

    u32 GetKey(u32 position) const { return GetHashSum(m_source + position, MIN_WINDOW_LENGTH) % KEY_COUNT; }
    static u32 LoadWord(const u8 * data) {
        u32 word;
        std::memcpy(&word, data, sizeof(word));
        return word;
    }
    static u32 GetWordKey(const u8 * data) { return LoadWord(data) * 0x9E3779B1u >> 17; }

    const u8 * m_source;
    u32 m_bytes;
    u32 m_next = 0;
    Head m_heads[KEY_COUNT];
    u32 m_wordHeads[KEY_COUNT];
    u32 m_links[CMP_WINDOW_SIZE];  // the previous position in the chain
    u32 m_wordLinks[CMP_WINDOW_SIZE];
    u16 m_chainNumbers[CMP_WINDOW_SIZE];
};

Match Window::Find(u32 position, u32 lengthToBeat) const {
    Match bestMatch = {0, 0};
    const u32 limit = std::min(m_bytes - position, MAX_WINDOW_LENGTH);
    if (std::max(lengthToBeat, MIN_WINDOW_LENGTH - 1) >= limit) return bestMatch;

    const u8 * current = m_source + position;
    const Head & head = m_heads[GetKey(position)];
    u32 threshold = std::min(lengthToBeat, GOOD_LENGTH);  // a match must be longer than this
    u32 maxChainNumber = MAX_CANDIDATES;
    const auto considerCandidate = [&](u32 candidate, u32 chainNumber) {
        const u32 length = GetCommonLength(m_source + candidate, current, limit);
        if (length <= threshold) return;
        // After the first good match, the search ends with the current step of candidates.
        if (length > GOOD_LENGTH && threshold <= GOOD_LENGTH)
            maxChainNumber = (chainNumber / CANDIDATES_PER_STEP + 1) * CANDIDATES_PER_STEP;
        bestMatch = {length, position - candidate - 1};
        threshold = std::max(length, length > GOOD_LENGTH ? lengthToBeat : 0);
    };

    if (threshold < MIN_WINDOW_LENGTH) {
        u32 candidate = head.position, chainNumber = 1;
        while (position - candidate <= CMP_WINDOW_SIZE && chainNumber < maxChainNumber &&
               std::memcmp(m_source + candidate, current, MIN_WINDOW_LENGTH) != 0) {
            candidate = m_links[candidate % CMP_WINDOW_SIZE];
            ++chainNumber;
        }
        if (position - candidate > CMP_WINDOW_SIZE || chainNumber >= maxChainNumber) return bestMatch;
        considerCandidate(candidate, chainNumber);
    }
    if (threshold >= limit) return bestMatch;

    const u32 word = LoadWord(current);
    for (u32 candidate = m_wordHeads[GetWordKey(current)]; position - candidate <= CMP_WINDOW_SIZE;
         candidate = m_wordLinks[candidate % CMP_WINDOW_SIZE]) {
        const u8 * candidateData = m_source + candidate;
        if (LoadWord(candidateData) != word) continue;
        const u32 chainNumber =
            static_cast<u16>(head.count - m_chainNumbers[candidate % CMP_WINDOW_SIZE]) + 1u;
        if (chainNumber >= maxChainNumber) break;
        if (candidateData[threshold] != current[threshold]) continue;
        considerCandidate(candidate, chainNumber);
        if (threshold >= limit) break;
    }
    return bestMatch;
}

// The positions in the older copy, in chains by the hash of their first six bytes.
class OldDataIndex {
public:
    OldDataIndex(const u8 * data, u32 bytes) : m_data(data), m_bytes(bytes) {
        m_heads.SetCount(KEY_COUNT);
        std::fill(m_heads.begin(), m_heads.end(), NONE);
        m_links.SetCount(bytes);
        if (bytes <= MIN_DELTA_LENGTH) return;
        u32 sum = GetHashSum(data, MIN_DELTA_LENGTH);
        for (u32 position = 0; position < bytes - MIN_DELTA_LENGTH; ++position) {
            m_links[position] = m_heads[sum % KEY_COUNT];
            m_heads[sum % KEY_COUNT] = position;
            sum += HASH_WEIGHTS[data[position + MIN_DELTA_LENGTH]] - HASH_WEIGHTS[data[position]];
        }
    }

    Match Find(const u8 * source, u32 bytes, u32 position) const;

private:
    static constexpr u32 KEY_COUNT = 262144;
    static constexpr u32 NONE = ~0u;
    static constexpr u32 GOOD_LENGTH = 12;

    const u8 * m_data;
    u32 m_bytes;
    TArray<u32> m_heads;
    TArray<u32> m_links;
};

Match OldDataIndex::Find(const u8 * source, u32 bytes, u32 position) const {
    Match bestMatch = {0, 0};
    u32 threshold = MIN_DELTA_LENGTH - 1;
    const u32 remaining = bytes - position;
    if (threshold >= remaining) return bestMatch;

    const u8 * current = source + position;
    u32 candidate = m_heads[GetHashSum(current, MIN_DELTA_LENGTH) % KEY_COUNT];
    for (u32 count = 1; candidate != NONE; ++count) {
        if (count % CANDIDATES_PER_STEP == 0 && (threshold > GOOD_LENGTH || count == MAX_CANDIDATES)) break;
        const u8 * candidateData = m_data + candidate;
        if (candidate + threshold < std::min(bytes, m_bytes) &&
            candidateData[threshold] == current[threshold]) {
            const u32 length = GetCommonLength(candidateData, current,
                                               std::min({m_bytes - candidate, remaining, MAX_DELTA_LENGTH}));
            if (length > threshold) {
                bestMatch = {length, candidate};
                threshold = length;
                if (threshold >= std::min(remaining, MAX_DELTA_LENGTH)) break;
            }
        }
        candidate = m_links[candidate];
    }
    return bestMatch;
}
}  // namespace

// --- The encoders
//
// Both use lazy matching: a match is only written after searching at the next position. If that has a longer match, a
// literal is written instead of the first one.

void CmpEncodeDict(CmpBitWriter * writer, const u8 * source, u32 bytes) {
    writer->Write(MIN_WINDOW_LENGTH - 1, CMP_HEADER_FIELD_BITS);
    const auto block = std::make_unique<Block>(CMP_METHOD_DICT);
    const auto window = std::make_unique<Window>(source, bytes);
    // Lazy matching: a match is only written if the next position has no longer one.
    Match pending = {0, 0};
    for (u32 position = 0; position < bytes;) {
        const Match match = window->Find(position, pending.length);
        if (pending.length && pending.length >= match.length) {
            block->AddWindowMatch(writer, pending.length, pending.origin);
            window->InsertPositions(pending.length - 1);
            position += pending.length - 1;
            pending = {0, 0};
            continue;
        }
        if (pending.length)
            block->AddLiteral(writer, source[position - 1]);
        else if (!match.length)
            block->AddLiteral(writer, source[position]);
        window->InsertPositions(1);
        pending = match;
        ++position;
    }
    block->Flush(writer);
}

void CmpEncodeDelta(CmpBitWriter * writer, const u8 * source, u32 bytes, const u8 * oldData, u32 oldBytes) {
    writer->Write(MIN_WINDOW_LENGTH - 1, CMP_HEADER_FIELD_BITS);
    writer->Write(MIN_DELTA_LENGTH - 1, CMP_HEADER_FIELD_BITS);
    const auto block = std::make_unique<Block>(CMP_METHOD_DELTA);
    const auto window = std::make_unique<Window>(source, bytes);
    const OldDataIndex oldDataIndex(oldData, oldBytes);
    CmpDeltaTrack track;
    struct {
        Match match = {0, 0};
        bool isDelta = false;
        i32 offset = 0;
        CmpDeltaTrack trackAfter;
    } pending;

    for (u32 position = 0; position < bytes;) {
        const Match deltaMatch = oldDataIndex.Find(source, bytes, position);
        const Match match = window->Find(position, pending.match.length);
        const u32 length = pending.match.length;
        if (length && length >= std::max(deltaMatch.length, match.length)) {
            if (pending.isDelta)
                block->AddDeltaMatch(writer, length, pending.offset);
            else
                block->AddWindowMatch(writer, length, pending.match.origin);
            window->InsertPositions(length - 1);
            position += length - 1;
            track = pending.trackAfter;
            pending.match = {0, 0};
            continue;
        }
        if (length)
            block->AddLiteral(writer, source[position - 1]);
        else if (!deltaMatch.length && !match.length)
            block->AddLiteral(writer, source[position]);
        window->InsertPositions(1);

        pending.isDelta = deltaMatch.length > match.length;
        pending.match = pending.isDelta ? deltaMatch : match;
        pending.trackAfter = track;
        if (pending.isDelta) {
            pending.offset = static_cast<i32>(deltaMatch.origin - track.expected);
            pending.trackAfter.Match(deltaMatch.origin, deltaMatch.length, MAX_DELTA_LENGTH);
        } else {
            pending.trackAfter.Advance(match.length);
        }
        track.Advance(1);
        ++position;
    }
    block->Flush(writer);
}
