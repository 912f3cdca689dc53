#include "engine/gr/math/grfvfcopy.h"
#include "base/rtl/mem.h"
#include <immintrin.h>
#include <numeric>
#include <utility>

// Functions marked AVX2 are only called if the CPU supports it.
#define AVX2 __attribute__((target("avx2")))
#define AVX2_INLINE __attribute__((target("avx2"), always_inline)) inline

static constexpr u32 WORD_BYTES = 4;
static constexpr u32 LAST_ATTRIBUTE = 0x8000;  // highest bit of a GrFvf that stands for an attribute

// --- copying by attribute ----------------------------------------------------------------------------

template <u32 BYTES>
static void CopyAttribute(u8 * dest, u32 destStride, const u8 * source, u32 sourceStride, u32 count) {
    for (; count; --count, dest += destStride, source += sourceStride) std::memcpy(dest, source, BYTES);
}

static void CopyAttributes(u8 * dest, GrFvf destFvf, const u8 * source, GrFvf sourceFvf, u32 count) {
    static constexpr u8 ZEROS[12] = {};
    static constexpr decltype(&CopyAttribute<0>) COPY[] = {CopyAttribute<0>, CopyAttribute<4>,
                                                           CopyAttribute<8>, CopyAttribute<12>};
    const u32 destStride = GrFvfGetStride(destFvf), sourceStride = GrFvfGetStride(sourceFvf);
    for (GrFvf bit = 1; bit <= LAST_ATTRIBUTE; bit <<= 1) {
        const u32 bytes = GrFvfGetStride(bit);
        const bool hasAttribute = sourceFvf & bit;
        if (destFvf & bit) {
            COPY[bytes / WORD_BYTES](dest, destStride, hasAttribute ? source : ZEROS,
                                     hasAttribute ? sourceStride : 0, count);
            dest += bytes;
        }
        if (hasAttribute) source += bytes;
    }
}

// --- copying with AVX2 -------------------------------------------------------------------------------

namespace {

constexpr i32 LANES = 8;  // 32-bit words per AVX2 vector
constexpr u32 VECTOR_BYTES = LANES * WORD_BYTES;
constexpr i32 NO_SOURCE = -1;

bool HasAvx2() { return __builtin_cpu_supports("avx2"); }

// The smallest number of vertices that fill whole vectors. After it, the mapping from source to destination words
// repeats.
template <GrFvf DEST_FVF, GrFvf SOURCE_FVF>
struct Period {
    static constexpr i32 DEST_WORDS = GrFvfGetStride(DEST_FVF) / WORD_BYTES;
    static constexpr i32 SOURCE_WORDS = GrFvfGetStride(SOURCE_FVF) / WORD_BYTES;
    static constexpr i32 VERTICES = LANES / std::gcd(LANES, DEST_WORDS);
    static constexpr i32 VECTORS = VERTICES * DEST_WORDS / LANES;

    // Index of the source word that is copied to this word of the destination.
    static constexpr i32 GetSourceWord(i32 word) {
        i32 firstDestWord = word / DEST_WORDS * DEST_WORDS,
            firstSourceWord = word / DEST_WORDS * SOURCE_WORDS;
        for (GrFvf bit = 1;; bit <<= 1) {
            const i32 words = GrFvfGetStride(bit) / WORD_BYTES;
            if (DEST_FVF & bit && word < firstDestWord + words)
                return SOURCE_FVF & bit ? firstSourceWord + word - firstDestWord : NO_SOURCE;
            if (DEST_FVF & bit) firstDestWord += words;
            if (SOURCE_FVF & bit) firstSourceWord += words;
        }
    }
};

enum LoadKind : bool {
    ALIGNED,  // the words are loaded directly into their lanes
    PERMUTED,
};

// A load of eight source words, and the lanes of the destination vector that it fills: from a given lane up to `end`.
struct SourceLoad {
    i32 firstSourceWord;
    i32 endLane;       // end of the filled lanes
    i32 zeroLaneMask;  // lanes that become zero
    LoadKind kind;
    i32 sourceLanes[LANES];  // PERMUTED: which loaded word each lane takes
};

// destWord: index of the destination word in lane 0, here and below.
template <class Map>
constexpr SourceLoad MakeLoad(i32 destWord, i32 firstLane, i32 firstSourceWord, LoadKind kind) {
    SourceLoad load = {.firstSourceWord = firstSourceWord,
                       .endLane = firstLane,
                       .zeroLaneMask = 0,
                       .kind = kind,
                       .sourceLanes = {}};
    for (; load.endLane < LANES; ++load.endLane) {
        const i32 word = Map::GetSourceWord(destWord + load.endLane), order = word - firstSourceWord;
        if (word == NO_SOURCE)
            load.zeroLaneMask |= 1 << load.endLane;
        else if (order >= LANES || (kind == ALIGNED && order != load.endLane))
            break;
        else
            load.sourceLanes[load.endLane] = order;
    }
    return load;
}

// Chooses the load that fills the most lanes.
template <class Map>
constexpr SourceLoad FindBestLoad(i32 destWord, i32 firstLane) {
    i32 firstUsedLane = firstLane;
    while (firstUsedLane < LANES - 1 && Map::GetSourceWord(destWord + firstUsedLane) == NO_SOURCE)
        ++firstUsedLane;
    const i32 sourceWord = Map::GetSourceWord(destWord + firstUsedLane);
    const SourceLoad aligned = MakeLoad<Map>(destWord, firstLane, sourceWord - firstUsedLane, ALIGNED);
    const SourceLoad permuted = MakeLoad<Map>(destWord, firstLane, sourceWord, PERMUTED);
    return aligned.endLane >= permuted.endLane ? aligned : permuted;
}

// Assembles a destination vector from FIRST_LANE on. The lanes before it are undefined.
template <class Map, i32 FIRST_DEST_WORD, i32 FIRST_LANE = 0>
AVX2_INLINE __m256i AssembleVector(const u8 * source) {
    static constexpr SourceLoad LOAD = FindBestLoad<Map>(FIRST_DEST_WORD, FIRST_LANE);
    constexpr auto & ORDER = LOAD.sourceLanes;
    constexpr i32 BYTES = WORD_BYTES;
    __m256i words =
        _mm256_loadu_si256(reinterpret_cast<const __m256i *>(source + LOAD.firstSourceWord * BYTES));
    if constexpr (LOAD.kind == PERMUTED)
        words = _mm256_permutevar8x32_epi32(words, _mm256_setr_epi32(ORDER[0], ORDER[1], ORDER[2], ORDER[3],
                                                                     ORDER[4], ORDER[5], ORDER[6], ORDER[7]));
    if constexpr (LOAD.zeroLaneMask)
        words = _mm256_blend_epi32(words, _mm256_setzero_si256(), LOAD.zeroLaneMask);
    if constexpr (LOAD.endLane < LANES) {
        const __m256i remainingWords = AssembleVector<Map, FIRST_DEST_WORD, LOAD.endLane>(source);
        words = _mm256_blend_epi32(words, remainingWords, 0xFF & 0xFF << LOAD.endLane);
    }
    return words;
}

template <class Map, i32... VECTOR>
AVX2 void StreamPeriods(u8 * dest, const u8 * source, u32 count, std::integer_sequence<i32, VECTOR...>) {
    for (; count; --count) {
        (_mm256_storeu_si256(reinterpret_cast<__m256i *>(dest) + VECTOR,
                             AssembleVector<Map, VECTOR * LANES>(source)),
         ...);
        dest += Map::VECTORS * VECTOR_BYTES;
        source += Map::VERTICES * Map::SOURCE_WORDS * WORD_BYTES;
    }
}

template <i32 SOURCE_WORD>
u32 LoadWord(const u8 * source) {
    if constexpr (SOURCE_WORD == NO_SOURCE)
        return 0;
    else
        return MemLoad<u32>(source + SOURCE_WORD * WORD_BYTES);
}
template <class Map, i32... WORD>
void CopyVertices(u8 * dest, const u8 * source, u32 count, std::integer_sequence<i32, WORD...>) {
    for (; count; --count) {
        (MemStore(dest + WORD * WORD_BYTES, LoadWord<Map::GetSourceWord(WORD)>(source)), ...);
        dest += Map::DEST_WORDS * WORD_BYTES;
        source += Map::SOURCE_WORDS * WORD_BYTES;
    }
}

// AVX2 loads may read up to seven words before and after the words that they need, so the vertices at both ends are
// copied one by one. More are copied at the start until the destination is aligned.
template <GrFvf DEST_FVF, GrFvf SOURCE_FVF>
void StreamVertices(u8 * dest, const u8 * source, u32 count) {
    using Map = Period<DEST_FVF, SOURCE_FVF>;
    static constexpr u32 DEST_BYTES = GrFvfGetStride(DEST_FVF), SOURCE_BYTES = GrFvfGetStride(SOURCE_FVF);
    static constexpr u32 MARGIN_VERTICES = (VECTOR_BYTES - WORD_BYTES + SOURCE_BYTES - 1) / SOURCE_BYTES;
    const auto copySingly = [&](u32 vertices) {
        CopyVertices<Map>(dest, source, vertices, std::make_integer_sequence<i32, Map::DEST_WORDS>());
        dest += usize{vertices} * DEST_BYTES;
        source += usize{vertices} * SOURCE_BYTES;
        count -= vertices;
    };
    if (!HasAvx2() || count < 2 * (MARGIN_VERTICES + Map::VERTICES)) return copySingly(count);
    copySingly(MARGIN_VERTICES);
    for (u32 i = 1; i < Map::VERTICES && reinterpret_cast<uptr>(dest) % VECTOR_BYTES; ++i) copySingly(1);
    const u32 periodCount = (count - MARGIN_VERTICES) / Map::VERTICES,
              streamedCount = periodCount * Map::VERTICES;
    StreamPeriods<Map>(dest, source, periodCount, std::make_integer_sequence<i32, Map::VECTORS>());
    dest += usize{streamedCount} * DEST_BYTES;
    source += usize{streamedCount} * SOURCE_BYTES;
    count -= streamedCount;
    copySingly(count);
}

struct Streamer {
    GrFvf dest;
    GrFvf source;
    void (*stream)(u8 * dest, const u8 * source, u32 count);
};

template <GrFvf DEST_FVF, GrFvf SOURCE_FVF>
constexpr Streamer STREAM = {DEST_FVF, SOURCE_FVF, StreamVertices<DEST_FVF, SOURCE_FVF>};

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
    CopyAttributes(dest, destFvf, source, sourceFvf, count);
}
