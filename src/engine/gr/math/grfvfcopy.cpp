#include "engine/gr/math/grfvfcopy.h"
#include "base/rtl/mem.h"
#include <immintrin.h>
#include <numeric>
#include <utility>

// Functions marked with it are entered only where the processor has AVX2.
#define WIDE __attribute__((target("avx2")))
#define WIDE_INLINE __attribute__((target("avx2"), always_inline)) inline

static constexpr u32 WORD_BYTES = 4;
static constexpr u32 LAST_BIT = 0x8000;  // of those that stand for a part

// --- part by part -------------------------------------------------------------------------------------

template <u32 BYTES>
static void CopyPart(u8 * dest, u32 destStride, const u8 * source, u32 sourceStride, u32 count) {
    for (; count; --count, dest += destStride, source += sourceStride) std::memcpy(dest, source, BYTES);
}

static void CopyParts(u8 * dest, GrFvf destFvf, const u8 * source, GrFvf sourceFvf, u32 count) {
    static constexpr u8 NOTHING[12] = {};
    static constexpr decltype(&CopyPart<0>) COPY[] = {CopyPart<0>, CopyPart<4>, CopyPart<8>, CopyPart<12>};
    const u32 destStride = GrFvfGetStride(destFvf), sourceStride = GrFvfGetStride(sourceFvf);
    for (GrFvf bit = 1; bit <= LAST_BIT; bit <<= 1) {
        const u32 bytes = GrFvfGetStride(bit);
        const bool isThere = sourceFvf & bit;
        if (destFvf & bit) {
            COPY[bytes / WORD_BYTES](dest, destStride, isThere ? source : NOTHING, isThere ? sourceStride : 0,
                                     count);
            dest += bytes;
        }
        if (isThere) source += bytes;
    }
}

// --- streamed -----------------------------------------------------------------------------------------

namespace {

constexpr i32 LANES = 8;  // words of a vector
constexpr u32 VECTOR_BYTES = LANES * WORD_BYTES;
constexpr i32 NOWHERE = -1;

bool HasAvx2() { return __builtin_cpu_supports("avx2"); }

// So many vertices that they fill whole vectors.
template <GrFvf TO, GrFvf FROM>
struct Period {
    static constexpr i32 TO_WORDS = GrFvfGetStride(TO) / WORD_BYTES;
    static constexpr i32 FROM_WORDS = GrFvfGetStride(FROM) / WORD_BYTES;
    static constexpr i32 VERTICES = LANES / std::gcd(LANES, TO_WORDS);
    static constexpr i32 VECTORS = VERTICES * TO_WORDS / LANES;

    // Where the source has what belongs to this word of the destination.
    static constexpr i32 Source(i32 word) {
        i32 to = word / TO_WORDS * TO_WORDS, from = word / TO_WORDS * FROM_WORDS;
        for (GrFvf bit = 1;; bit <<= 1) {
            const i32 words = GrFvfGetStride(bit) / WORD_BYTES;
            if (TO & bit && word < to + words) return FROM & bit ? from + word - to : NOWHERE;
            if (TO & bit) to += words;
            if (FROM & bit) from += words;
        }
    }
};

// What one load of the source serves of a vector: its lanes from a given one up to `end`.
struct Window {
    i32 from;  // the first word that is loaded
    i32 end;
    i32 zeros;         // a bit a lane
    bool isInPlace;    // each word is loaded into its lane
    i32 order[LANES];  // else: the loaded word of each lane
};

// first: the word of the destination in lane 0, as everywhere below.
template <class Map>
constexpr Window OpenWindow(i32 first, i32 lane, i32 from, bool isInPlace) {
    Window window = {from, lane, 0, isInPlace, {}};
    for (; window.end < LANES; ++window.end) {
        const i32 word = Map::Source(first + window.end), order = word - from;
        if (word == NOWHERE)
            window.zeros |= 1 << window.end;
        else if (order >= LANES || (isInPlace && order != window.end))
            break;
        else
            window.order[window.end] = order;
    }
    return window;
}

// The one that serves most.
template <class Map>
constexpr Window FindWindow(i32 first, i32 lane) {
    i32 used = lane;
    while (used < LANES - 1 && Map::Source(first + used) == NOWHERE) ++used;
    const i32 from = Map::Source(first + used);
    const Window inPlace = OpenWindow<Map>(first, lane, from - used, true);
    const Window moved = OpenWindow<Map>(first, lane, from, false);
    return inPlace.end >= moved.end ? inPlace : moved;
}

// A vector from its lane LANE on; the lanes before hold anything.
template <class Map, i32 FIRST, i32 LANE = 0>
WIDE_INLINE __m256i Assemble(const u8 * source) {
    static constexpr Window WINDOW = FindWindow<Map>(FIRST, LANE);
    constexpr auto & ORDER = WINDOW.order;
    constexpr i32 BYTES = WORD_BYTES;
    __m256i words = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(source + WINDOW.from * BYTES));
    if constexpr (!WINDOW.isInPlace)
        words = _mm256_permutevar8x32_epi32(words, _mm256_setr_epi32(ORDER[0], ORDER[1], ORDER[2], ORDER[3],
                                                                     ORDER[4], ORDER[5], ORDER[6], ORDER[7]));
    if constexpr (WINDOW.zeros) words = _mm256_blend_epi32(words, _mm256_setzero_si256(), WINDOW.zeros);
    if constexpr (WINDOW.end < LANES) {
        const __m256i rest = Assemble<Map, FIRST, WINDOW.end>(source);
        words = _mm256_blend_epi32(words, rest, 0xFF & 0xFF << WINDOW.end);
    }
    return words;
}

template <class Map, i32... VECTOR>
WIDE void StreamPeriods(u8 * dest, const u8 * source, u32 count, std::integer_sequence<i32, VECTOR...>) {
    for (; count; --count) {
        (_mm256_storeu_si256(reinterpret_cast<__m256i *>(dest) + VECTOR,
                             Assemble<Map, VECTOR * LANES>(source)),
         ...);
        dest += Map::VECTORS * VECTOR_BYTES;
        source += Map::VERTICES * Map::FROM_WORDS * WORD_BYTES;
    }
}

template <i32 FROM>
u32 Word(const u8 * source) {
    if constexpr (FROM == NOWHERE)
        return 0;
    else
        return MemLoad<u32>(source + FROM * WORD_BYTES);
}
template <class Map, i32... WORD>
void CopyVertices(u8 * dest, const u8 * source, u32 count, std::integer_sequence<i32, WORD...>) {
    for (; count; --count) {
        (MemStore(dest + WORD * WORD_BYTES, Word<Map::Source(WORD)>(source)), ...);
        dest += Map::TO_WORDS * WORD_BYTES;
        source += Map::FROM_WORDS * WORD_BYTES;
    }
}

// Vectors read up to seven words before and behind those that they need, so vertices at both ends go one by one;
// at the start as many more as it takes to write aligned vectors.
template <GrFvf TO, GrFvf FROM>
void Stream(u8 * dest, const u8 * source, u32 count) {
    using Map = Period<TO, FROM>;
    static constexpr u32 TO_BYTES = GrFvfGetStride(TO), FROM_BYTES = GrFvfGetStride(FROM);
    static constexpr u32 MARGIN = (VECTOR_BYTES - WORD_BYTES + FROM_BYTES - 1) / FROM_BYTES;
    const auto copy = [&](u32 vertices) {
        CopyVertices<Map>(dest, source, vertices, std::make_integer_sequence<i32, Map::TO_WORDS>());
        dest += usize{vertices} * TO_BYTES;
        source += usize{vertices} * FROM_BYTES;
        count -= vertices;
    };
    if (!HasAvx2() || count < 2 * (MARGIN + Map::VERTICES)) return copy(count);
    copy(MARGIN);
    for (u32 i = 1; i < Map::VERTICES && reinterpret_cast<uptr>(dest) % VECTOR_BYTES; ++i) copy(1);
    const u32 periods = (count - MARGIN) / Map::VERTICES, streamed = periods * Map::VERTICES;
    StreamPeriods<Map>(dest, source, periods, std::make_integer_sequence<i32, Map::VECTORS>());
    dest += usize{streamed} * TO_BYTES;
    source += usize{streamed} * FROM_BYTES;
    count -= streamed;
    copy(count);
}

struct Streamer {
    GrFvf dest;
    GrFvf source;
    void (*stream)(u8 * dest, const u8 * source, u32 count);
};

template <GrFvf TO, GrFvf FROM>
constexpr Streamer STREAM = {TO, FROM, Stream<TO, FROM>};

constexpr Streamer STREAMERS[] = {
    STREAM<0x0001, 0x0005>, STREAM<0x0005, 0x0001>, STREAM<0x0101, 0x0105>, STREAM<0x0105, 0x0101>,
    STREAM<0x0301, 0x0305>, STREAM<0x0305, 0x0301>, STREAM<0x0701, 0x0705>, STREAM<0x0705, 0x0701>,
    STREAM<0x0F01, 0x0F05>, STREAM<0x0F05, 0x0F01>, STREAM<0x0005, 0x0105>, STREAM<0x0005, 0x0305>,
    STREAM<0x0005, 0x0705>, STREAM<0x0005, 0x0F05>, STREAM<0x0705, 0x0105>, STREAM<0x0705, 0x0305>,
    STREAM<0x0105, 0x0305>,
};

}  // namespace

void GrFvfCopy(u8 * dest, GrFvf destFvf, const u8 * source, GrFvf sourceFvf, u32 count) {
    if (!count) return;  // the arrays may be missing
    for (const Streamer & streamer : STREAMERS)
        if (streamer.dest == destFvf && streamer.source == sourceFvf)
            return streamer.stream(dest, source, count);
    CopyParts(dest, destFvf, source, sourceFvf, count);
}
