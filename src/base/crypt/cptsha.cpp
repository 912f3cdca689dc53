/*
 * Computes SHA-1 and SHA-256 over messages that arrive in pieces of any length. For both, the Init
 * function resets the state and length, Update goes through ShaUpdate, which collects partial
 * blocks and passes whole ones to a block procedure, and Final adds the padding with ShaFinish.
 * The block procedure is chosen again on each Update and Final, so the software and hardware
 * versions must read and write the state in the same layout. Sha1MixKey is separate from this path
 * and shares only the round function and initial state.
 */
#include "base/crypt/cptsha.h"
#include "base/rtl/mem.h"
#include <algorithm>
#include <atomic>
#include <bit>
#include <cpuid.h>
#include <immintrin.h>

// Both hashes process whole blocks, and differ in their state and rounds. Each has a second implementation for CPUs
// with SHA instructions.
using ShaBlocksProc = void (*)(u32 * state, const u8 * data, usize blocks);

// __get_cpuid_count returns 0 and leaves the registers unset if the CPU lacks the leaf, so its
// result must be tested before ebx.
static bool HasShaInstructions() {
    constexpr u32 LEAF_FEATURES = 7, EBX_SHA = 1u << 29;
    u32 eax, ebx, ecx, edx;
    return __get_cpuid_count(LEAF_FEATURES, 0, &eax, &ebx, &ecx, &edx) && ebx & EBX_SHA;
}

// The swap is its own inverse, so it serves both to load message words and to write the SHA-256
// digest. It assumes a little-endian CPU.
static u32 ToBigEndian(u32 word) { return __builtin_bswap32(word); }

// --- SHA-1

static constexpr u32 SHA1_INITIAL_STATE[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
static constexpr u32 SHA1_ROUND_CONSTANTS[4] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};

// The names are bound to the caller's array, so the assignments update it in place. `next` needs
// the old values and is computed first; the shift then runs from e to a, so that nothing is
// overwritten before it is copied. Rounds 0-19 use choice, 40-59 majority, and the other two
// groups parity.
static inline void Sha1Round(u32 round, u32 word, u32 (&state)[5]) {
    auto & [a, b, c, d, e] = state;
    const u32 choice = (b & c) | (~b & d), parity = b ^ c ^ d, majority = (b & c) | (b & d) | (c & d);
    const u32 functionValue = round < 20 ? choice : round >= 40 && round < 60 ? majority : parity;
    const u32 next = std::rotl(a, 5) + functionValue + e + SHA1_ROUND_CONSTANTS[round / 20] + word;
    e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
}

// Unlike the block functions, this loads the words without swapping their bytes, and adds the
// result to the input words instead of the initial state. Changing either would change every
// derived key.
void Sha1MixKey(u8 (&bytes)[SHA1_DIGEST_BYTES]) {
    u32 words[5], state[5];
    MemCopy(words, bytes, sizeof(words));
    MemCopy(state, SHA1_INITIAL_STATE, sizeof(state));
    for (u32 i = 0; i < 5; ++i) Sha1Round(i, words[i], state);
    for (u32 i = 0; i < 5; ++i) words[i] += state[i];
    MemCopy(bytes, words, sizeof(words));
}

static void Sha1BlocksSoftware(u32 * state, const u8 * data, usize blocks) {
    for (; blocks; --blocks, data += SHA_BLOCK_BYTES) {
        u32 words[80];
        for (u32 i = 0; i < 16; ++i) words[i] = ToBigEndian(MemLoad<u32>(data + 4 * i));
        // Extends the 16 message words to 80, one for each round.
        for (u32 i = 16; i < 80; ++i)
            words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);

        u32 work[5];  // the working variables
        MemCopy(work, state, sizeof(work));
        for (u32 i = 0; i < 80; ++i) Sha1Round(i, words[i], work);
        for (u32 i = 0; i < 5; ++i) state[i] += work[i];
    }
}

// Lets the compiler use these instructions in the marked functions only, so the rest of the
// program still runs on CPUs without them. Call such functions only after HasShaInstructions has
// returned true.
#define TARGET_SHA __attribute__((target("sha,sse4.1")))

// The lowest two bits select the source of the lowest word: 0x1B is 00 01 10 11 in binary, so
// words 0, 1, 2, 3 come from 3, 2, 1, 0.
static constexpr int REVERSE_WORDS = 0x1B;  // for _mm_shuffle_epi32

// Performs twenty rounds, four at a time. The message words of each four rounds are computed from the previous
// sixteen.
struct Sha1Lanes {
    __m128i abcd;
    __m128i previousAbcd;  // from four rounds ago: its first word becomes e
    // A ring of the last sixteen message words, with the earliest word of each vector in the
    // highest position.
    __m128i words[4];
};
// The group is a template parameter because _mm_sha1rnds4_epu32 needs a compile-time constant,
// which selects the function and constant of the rounds. Group 1 runs i from 5 to 9, which is
// rounds 20 to 39. The groups must run in order, since each continues from the lanes of the
// previous one.
template <u32 ROUND_GROUP>
TARGET_SHA static inline void Sha1Rounds(Sha1Lanes * lanes) {
    __m128i * words = lanes->words;
#pragma GCC unroll 5
    for (u32 i = 5 * ROUND_GROUP; i < 5 * ROUND_GROUP + 5; ++i) {
        // The first four steps use the block's own words. After that, slot i % 4 holds the oldest
        // four and is replaced: step 4 computes words 16-19 from words 0-15.
        if (i >= 4)
            words[i % 4] = _mm_sha1msg2_epu32(
                _mm_xor_si128(_mm_sha1msg1_epu32(words[i % 4], words[(i + 1) % 4]), words[(i + 2) % 4]),
                words[(i + 3) % 4]);
        // _mm_sha1nexte_epu32 rotates the old a by 30 bits to get e, then adds it to the message
        // words. At step 0, previousAbcd already holds the real e, so it must be added without
        // rotation.
        const __m128i e = i ? _mm_sha1nexte_epu32(lanes->previousAbcd, words[i % 4])
                            : _mm_add_epi32(lanes->previousAbcd, words[0]);
        lanes->previousAbcd = lanes->abcd;
        lanes->abcd = _mm_sha1rnds4_epu32(lanes->abcd, e, ROUND_GROUP);
    }
}

TARGET_SHA static void Sha1BlocksHardware(u32 * state, const u8 * data, usize blocks) {
    // Reverses all 16 bytes, which both converts each word from big-endian and puts the first word
    // in the highest position.
    const __m128i reverseBytes = _mm_set_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F);
    __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<__m128i *>(state)), REVERSE_WORDS);
    // e belongs in the highest word. The other three must be 0, because step 0 adds the whole
    // vector to the message words.
    __m128i e = _mm_set_epi32(static_cast<i32>(state[4]), 0, 0, 0);
    for (; blocks; --blocks, data += SHA_BLOCK_BYTES) {
        Sha1Lanes lanes = {abcd, e, {}};
        for (u32 i = 0; i < 4; ++i)
            lanes.words[i] = _mm_shuffle_epi8(
                _mm_loadu_si128(reinterpret_cast<const __m128i *>(data + 16 * i)), reverseBytes);
        Sha1Rounds<0>(&lanes);
        Sha1Rounds<1>(&lanes);
        Sha1Rounds<2>(&lanes);
        Sha1Rounds<3>(&lanes);
        abcd = _mm_add_epi32(abcd, lanes.abcd);
        // previousAbcd is the state after round 76, so its rotated a is the final e. The
        // instruction adds the block's starting e and keeps the three low zeros.
        e = _mm_sha1nexte_epu32(lanes.previousAbcd, e);
    }
    _mm_storeu_si128(reinterpret_cast<__m128i *>(state), _mm_shuffle_epi32(abcd, REVERSE_WORDS));
    state[4] = static_cast<u32>(_mm_extract_epi32(e, 3));
}

// --- SHA-256

static constexpr u32 SHA256_INITIAL_STATE[8] = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                                0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
alignas(16) static constexpr u32 SHA256_ROUND_CONSTANTS[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

static void Sha256BlocksSoftware(u32 * state, const u8 * data, usize blocks) {
    for (; blocks; --blocks, data += SHA_BLOCK_BYTES) {
        u32 words[64];
        for (u32 i = 0; i < 16; ++i) words[i] = ToBigEndian(MemLoad<u32>(data + 4 * i));
        for (u32 i = 16; i < 64; ++i) {
            const u32 early = words[i - 15], late = words[i - 2];
            words[i] = words[i - 16] + (std::rotr(early, 7) ^ std::rotr(early, 18) ^ early >> 3) +
                       words[i - 7] + (std::rotr(late, 17) ^ std::rotr(late, 19) ^ late >> 10);
        }
        u32 work[8];  // the working variables
        MemCopy(work, state, sizeof(work));
        for (u32 i = 0; i < 64; ++i) {
            const u32 choice = (work[4] & work[5]) ^ (~work[4] & work[6]);
            const u32 majority = (work[0] & work[1]) ^ (work[0] & work[2]) ^ (work[1] & work[2]);
            const u32 firstSum = work[7] +
                                 (std::rotr(work[4], 6) ^ std::rotr(work[4], 11) ^ std::rotr(work[4], 25)) +
                                 choice + SHA256_ROUND_CONSTANTS[i] + words[i];
            const u32 secondSum =
                (std::rotr(work[0], 2) ^ std::rotr(work[0], 13) ^ std::rotr(work[0], 22)) + majority;
            // The ranges overlap, so this must be a move. It shifts a-g to b-h; h is already
            // included in firstSum. work[4] now holds the old d, to which firstSum is added to
            // make the new e.
            MemMove(work + 1, work, 7 * sizeof(*work));
            work[4] += firstSum;
            work[0] = firstSum + secondSum;
        }
        for (u32 i = 0; i < 8; ++i) state[i] += work[i];
    }
}

TARGET_SHA static void Sha256BlocksHardware(u32 * state, const u8 * data, usize blocks) {
    // Reverses the bytes within each word but keeps the word order, unlike the SHA-1 mask.
    const __m128i swap = _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203);
    const auto load = [](const void * source) {
        return _mm_loadu_si128(static_cast<const __m128i *>(source));
    };

    // The instructions need the state as {a, b, e, f} and {c, d, g, h}, with the first word in the highest position.
    const __m128i badc = _mm_shuffle_epi32(load(state), 0xB1),
                  hgfe = _mm_shuffle_epi32(load(state + 4), REVERSE_WORDS);
    // From the lowest word up, the inputs hold b, a, d, c and h, g, f, e. The alignment joins f, e
    // with b, a; the blend joins h, g with d, c.
    __m128i abef = _mm_alignr_epi8(badc, hgfe, 8), cdgh = _mm_blend_epi16(hgfe, badc, 0xF0);
    for (; blocks; --blocks, data += SHA_BLOCK_BYTES) {
        const __m128i previousAbef = abef, previousCdgh = cdgh;
        __m128i words[4];
        for (u32 i = 0; i < 4; ++i) words[i] = _mm_shuffle_epi8(load(data + 16 * i), swap);
#pragma GCC unroll 16
        for (u32 i = 0; i < 16; ++i) {
            // The alignment picks the words seven places back: for words 16-19 at step 4, these
            // are 9-12, which straddle two vectors.
            if (i >= 4)
                words[i % 4] = _mm_sha256msg2_epu32(
                    _mm_add_epi32(_mm_sha256msg1_epu32(words[i % 4], words[(i + 1) % 4]),
                                  _mm_alignr_epi8(words[(i + 3) % 4], words[(i + 2) % 4], 4)),
                    words[(i + 3) % 4]);
            const __m128i sum = _mm_add_epi32(words[i % 4], load(SHA256_ROUND_CONSTANTS + 4 * i));
            // Each instruction does two rounds with the two low words of sum and returns the new
            // a, b, e, f; the old ones become c, d, g, h. The variables therefore swap roles after
            // the first and are right again after the second, for which the shuffle brings down
            // the two high words.
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
        }
        abef = _mm_add_epi32(abef, previousAbef);
        cdgh = _mm_add_epi32(cdgh, previousCdgh);
    }
    // Undoes the initial rearrangement, so that state again holds a to h in memory order.
    const __m128i feba = _mm_shuffle_epi32(abef, REVERSE_WORDS), dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    _mm_storeu_si128(reinterpret_cast<__m128i *>(state), _mm_blend_epi16(feba, dchg, 0xF0));
    _mm_storeu_si128(reinterpret_cast<__m128i *>(state + 4), _mm_alignr_epi8(dchg, feba, 8));
}

// --- Incremental hashing

static void ShaUpdate(ShaBuffer * buffer, u32 * state, ShaBlocksProc hashBlocks, u32 bytes, const u8 * data) {
    // The fill level of the block follows from the total length, so it must be read before the
    // length grows. With 50 bytes buffered and 100 more arriving, 14 complete the block, 64 are
    // hashed directly from data and 22 are stored.
    const u32 bufferedBytes = buffer->bytes % SHA_BLOCK_BYTES;
    buffer->bytes += bytes;
    if (bufferedBytes) {
        const u32 copiedBytes = std::min(bytes, SHA_BLOCK_BYTES - bufferedBytes);
        MemCopy(buffer->block + bufferedBytes, data, copiedBytes);
        if (bufferedBytes + copiedBytes < SHA_BLOCK_BYTES) return;
        hashBlocks(state, buffer->block, 1);
        data += copiedBytes, bytes -= copiedBytes;
    }
    hashBlocks(state, data, bytes / SHA_BLOCK_BYTES);
    MemCopy(buffer->block, data + bytes / SHA_BLOCK_BYTES * SHA_BLOCK_BYTES, bytes % SHA_BLOCK_BYTES);
}

// Appends the padding: a set bit, zeros, and the message length in bits at the end of a block.
static void ShaFinish(ShaBuffer * buffer, u32 * state, ShaBlocksProc hashBlocks) {
    // Must be computed before ShaUpdate, which adds the padding to buffer->bytes.
    const u64 bigEndianBitCount = __builtin_bswap64(buffer->bytes * 8);
    const u32 bufferedBytes = buffer->bytes % SHA_BLOCK_BYTES;
    u8 padding[SHA_BLOCK_BYTES + sizeof(bigEndianBitCount)] = {0x80};
    // Twice the block size keeps the subtraction from going below 0. With 55 bytes buffered there
    // are no zeros and the message ends in this block; with 56 there are 63, and it takes one more
    // block. The padding is then 72 bytes, the size of the array.
    const u32 zeros = (2 * SHA_BLOCK_BYTES - 1 - sizeof(bigEndianBitCount) - bufferedBytes) % SHA_BLOCK_BYTES;
    MemCopy(padding + 1 + zeros, &bigEndianBitCount, sizeof(bigEndianBitCount));
    ShaUpdate(buffer, state, hashBlocks, 1 + zeros + sizeof(bigEndianBitCount), padding);
}

static std::atomic<bool> s_softwareOnly = false;

bool ShaSetSoftwareOnly(bool softwareOnly) { return s_softwareOnly.exchange(softwareOnly); }

// The CPU is queried once, on the first call, while the software setting is read every time. Both
// parameters have the same type, so the compiler does not notice if they are exchanged.
static ShaBlocksProc ChooseImplementation(ShaBlocksProc hardware, ShaBlocksProc software) {
    static const bool s_hasInstructions = HasShaInstructions();
    return s_hasInstructions && !s_softwareOnly.load(std::memory_order_relaxed) ? hardware : software;
}
static ShaBlocksProc GetSha1Implementation() {
    return ChooseImplementation(Sha1BlocksHardware, Sha1BlocksSoftware);
}
static ShaBlocksProc GetSha256Implementation() {
    return ChooseImplementation(Sha256BlocksHardware, Sha256BlocksSoftware);
}

// Sha1Info has no room for the state, so pass the same digest buffer to every later call and leave
// it untouched in between.
void Sha1Init(Sha1Info * info, void * digest) {
    ASSERT(info);
    ASSERT(digest);
    info->buffer.bytes = 0;
    MemCopy(digest, SHA1_INITIAL_STATE, sizeof(SHA1_INITIAL_STATE));
}

void Sha1Update(Sha1Info * info, void * digest, u32 bytes, const void * data) {
    ASSERT(info);
    ASSERT(digest);
    ASSERT(data || !bytes);
    u32 state[5];  // the digest may be unaligned
    MemCopy(state, digest, sizeof(state));
    ShaUpdate(&info->buffer, state, GetSha1Implementation(), bytes, static_cast<const u8 *>(data));
    MemCopy(digest, state, sizeof(state));
}

// The words are stored without a swap: the digest of "abc", whose first word is 0xA9993E36, starts
// with the bytes 36 3E 99 A9.
void Sha1Final(Sha1Info * info, void * digest) {
    ASSERT(info);
    ASSERT(digest);
    u32 state[5];
    MemCopy(state, digest, sizeof(state));
    ShaFinish(&info->buffer, state, GetSha1Implementation());
    MemCopy(digest, state, sizeof(state));
}

void Sha256Init(Sha256Info * info) {
    ASSERT(info);
    info->buffer.bytes = 0;
    MemCopy(info->state, SHA256_INITIAL_STATE, sizeof(SHA256_INITIAL_STATE));
}

void Sha256Update(Sha256Info * info, u32 bytes, const void * data) {
    ASSERT(info);
    ASSERT(data || !bytes);
    ShaUpdate(&info->buffer, info->state, GetSha256Implementation(), bytes, static_cast<const u8 *>(data));
}

// The words are swapped in place, so info no longer holds a usable state afterwards: call
// Sha256Init before hashing another message.
void Sha256Final(Sha256Info * info, void * digest) {
    ASSERT(info);
    ASSERT(digest);
    ShaFinish(&info->buffer, info->state, GetSha256Implementation());
    for (u32 & word : info->state) word = ToBigEndian(word);
    MemCopy(digest, info->state, sizeof(info->state));
}
