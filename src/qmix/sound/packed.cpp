/*
 * Decodes the compressed formats of WAV files, A-law, mu-law and two kinds of ADPCM, to 16-bit
 * samples. PackedInit must succeed first: it checks the format chunk and fills the PackedFormat
 * that the other functions rely on without checking again. PackedDecode then handles one block at
 * a time, and each block can be decoded without the one before it. Sample counts are per channel,
 * while the output is interleaved.
 */
#include "qmix/sound/packed.h"
#include <algorithm>
#include <cstring>
#include <iterator>

namespace qmix {

static u32 ReadU16(const u8 * from) { return from[0] | u32{from[1]} << 8; }
// The cast to 16 bits restores the sign: 0xFFFF becomes -1.
static i32 ReadI16(const u8 * from) { return static_cast<i16>(ReadU16(from)); }
static i16 ClampToI16(i32 value) { return static_cast<i16>(std::clamp(value, -32768, 32767)); }

// Size of a block's header per channel, and the number of samples in it.
struct BlockHeader {
    u32 bytes;
    u32 samples;
};
// ADPCM stores a coefficient index, a step and two samples per channel, IMA ADPCM a sample and a
// step index. Zero bytes mean that the format has no header.
static BlockHeader GetBlockHeader(PackedKind kind) {
    // Bytes and samples per channel.
    return kind == PACKED_ADPCM       ? BlockHeader{7, 2}
           : kind == PACKED_IMA_ADPCM ? BlockHeader{4, 1}
                                      : BlockHeader{};
}

// Also takes a block that is cut short. 256 bytes of mono ADPCM give 2 + 249 * 2 = 500 samples;
// 1024 bytes of mono IMA ADPCM give 1 + 1020 / 4 * 8 = 2041. An incomplete IMA group is dropped,
// and a block shorter than its header has no samples.
static u32 GetBlockSamples(const PackedFormat & format, u32 bytes) {
    const BlockHeader header = GetBlockHeader(format.kind);
    if (!header.bytes) return bytes / format.channels;
    if (bytes < header.bytes * format.channels) return 0;
    const u32 remainder = bytes - header.bytes * format.channels;
    // Both have four bits per sample. IMA ADPCM stores eight samples of one channel, then eight of the next.
    const u32 samples = format.kind == PACKED_IMA_ADPCM ? remainder / (4 * format.channels) * 8
                                                        : remainder * 2 / format.channels;
    return header.samples + samples;
}

bool PackedInit(PackedFormat * format, const u8 * header, u32 headerBytes) {
    // The header is the format chunk of a WAV file.
    constexpr u32 SAMPLES_PER_BLOCK = 256;
    if (headerBytes < 16) return false;
    *format = {};
    format->kind = static_cast<PackedKind>(ReadU16(header));
    format->channels = ReadU16(header + 2);
    format->blockBytes = ReadU16(header + 12);
    // Zero channels would cause a division by zero, and DecodeAdpcm has room for the state of 16.
    if (!format->channels || format->channels > 16) return false;
    switch (format->kind) {
    case PACKED_ALAW:
    // These formats have one byte per sample and no real blocks, so the size from the header is
    // replaced by a handy one.
    case PACKED_MULAW: format->blockBytes = SAMPLES_PER_BLOCK * format->channels; break;
    case PACKED_IMA_ADPCM: break;
    case PACKED_ADPCM:
        if (headerBytes < 22) return false;
        format->coefficientCount = ReadU16(header + 20);
        // The table must fit both the array and the header. Each pair takes 4 bytes, so 7 pairs
        // need 50 bytes of header.
        if (!format->coefficientCount || format->coefficientCount > std::size(format->coefficients) ||
            headerBytes < 22 + format->coefficientCount * 4)
            return false;
        for (u32 i = 0; i < format->coefficientCount * 2; ++i)
            format->coefficients[i / 2][i % 2] = static_cast<i16>(ReadI16(header + 22 + i * 2));
        break;
    default: return false;
    }
    format->blockSamples = GetBlockSamples(*format, format->blockBytes);
    const u32 headerSamples =
        headerBytes >= 20 && GetBlockHeader(format->kind).bytes ? ReadU16(header + 18) : 0;
    // The header may shorten a block but not lengthen it, or the decoder would read past the end
    // of the block.
    if (headerSamples) format->blockSamples = std::min(format->blockSamples, headerSamples);
    // Fails if a block holds no samples. This also rejects a block size of 0, by which
    // PackedGetSamples would divide.
    return format->blockSamples;
}

u32 PackedGetSamples(const PackedFormat & format, u64 bytes) {
    const u64 blocks = bytes / format.blockBytes;
    // The last block may be incomplete and counts with the samples it still holds.
    const u32 remainder = GetBlockSamples(format, static_cast<u32>(bytes % format.blockBytes));
    return static_cast<u32>(
        std::min<u64>(blocks * format.blockSamples + std::min(remainder, format.blockSamples), 0x7FFFFFFF));
}

static i16 DecodeAlaw(u32 code) {
    // Sign, three bits of exponent and four of mantissa; every other bit is inverted.
    code ^= 0x55;
    const u32 exponent = code >> 4 & 7;
    // The 8 is half a step and puts the value in the middle of its range. From exponent 1 on,
    // 0x100 adds the leading one that is not stored.
    i32 value = static_cast<i32>((code & 15) << 4) + (exponent ? 0x108 : 8);
    // Exponents 0 and 1 have the same step size, so shifting starts at 2. Code 0xD5 gives 8, and
    // 0xAA gives 504 << 6 = 32256.
    if (exponent > 1) value <<= exponent - 1;
    return static_cast<i16>(code & 0x80 ? value : -value);
}

static i16 DecodeMulaw(u32 code) {
    constexpr i32 BIAS = 0x84;
    code = ~code;  // sign, three bits of exponent and four of mantissa
    // The bias is added before the shift and removed after it, so code 0xFF gives 0 and code 0x00
    // gives 132 - 32256 = -32124.
    const i32 value = ((static_cast<i32>(code & 15) << 3) + BIAS) << (code >> 4 & 7);
    return static_cast<i16>(code & 0x80 ? BIAS - value : value - BIAS);
}

static u32 DecodeAdpcm(const PackedFormat & format, const u8 * block, i16 * dest, u32 samples) {
    // Factors in 1/256: small codes shrink the step to about 0.9, large ones raise it up to three
    // times.
    static constexpr i32 STEPS[] = {230, 230, 230, 230, 307, 409, 512, 614,
                                    768, 614, 512, 409, 307, 230, 230, 230};
    struct State {
        const i16 * coefficients;
        i32 step;
        i32 previous;
        i32 beforePrevious;
    } states[16];
    const u32 channels = format.channels;
    for (u32 i = 0; i < channels; ++i) {
        // The index comes from the file and must not reach past the coefficients. Returning 0
        // drops the whole block.
        if (block[i] >= format.coefficientCount) return 0;
        // The header is grouped by field, not by channel: all indexes, then all steps, then the
        // newer samples, then the older ones. The older sample is played first.
        states[i] = {format.coefficients[block[i]], ReadI16(block + channels + i * 2),
                     ReadI16(block + channels * 3 + i * 2), ReadI16(block + channels * 5 + i * 2)};
        dest[i] = static_cast<i16>(states[i].beforePrevious);
        if (samples > 1) dest[channels + i] = static_cast<i16>(states[i].previous);
    }
    const u8 * const codes = block + channels * 7;
    for (u32 i = 2 * channels; i < samples * channels; ++i) {
        const u32 codeIndex = i - 2 * channels;
        // Codes alternate between the channels, high half first. In stereo the first byte holds a
        // code for channel 0 and then one for channel 1.
        const i32 code = codeIndex & 1 ? codes[codeIndex / 2] & 15 : codes[codeIndex / 2] >> 4;
        State & state = states[i % channels];
        // The coefficients are in 1/256, so 256 and 0 predict the previous sample again. Two
        // products of 16-bit values can add up to 2^31, which needs 64 bits.
        const i64 predicted = (i64{state.previous} * state.coefficients[0] +
                               i64{state.beforePrevious} * state.coefficients[1]) >>
                              8;
        // The code is a signed four-bit number: 15 means -1.
        const i64 value = predicted + i64{code & 8 ? code - 16 : code} * state.step;
        state.beforePrevious = state.previous;
        state.previous = ClampToI16(static_cast<i32>(std::clamp<i64>(value, -32768, 32767)));
        // The table is indexed by the unsigned code. A step of 100 becomes 300 after code 8 and 89
        // after code 0. The lower limit keeps the step from shrinking to 0, where it would stay.
        state.step = static_cast<i32>(std::clamp<i64>(i64{state.step} * STEPS[code] >> 8, 16, 0x7FFFFF));
        dest[i] = static_cast<i16>(state.previous);
    }
    return samples;
}

static u32 DecodeImaAdpcm(const PackedFormat & format, const u8 * block, i16 * dest, u32 samples) {
    static constexpr u16 STEPS[] = {
        7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
        31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
        130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
        544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
        2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
        9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
    static constexpr i32 INDEX_CHANGES[] = {-1, -1, -1, -1, 2, 4, 6, 8};
    const u32 channels = format.channels;
    for (u32 channel = 0; channel < channels; ++channel) {
        i32 value = ReadI16(block + channel * 4);
        // The index comes from the file; 88 is the last entry of STEPS.
        i32 index = std::min<i32>(block[channel * 4 + 2], 88);
        dest[channel] = static_cast<i16>(value);
        for (u32 i = 1; i < samples; ++i) {  // each channel has groups of eight samples
            const u32 codeIndex = i - 1;
            // Each channel has four bytes in turn, low half first. In stereo, sample 10 of channel
            // 1 has code index 9 and is the high half of byte 8 + 8 + 4 + 0 = 20.
            const u32 byte =
                block[channels * 4 + codeIndex / 8 * channels * 4 + channel * 4 + codeIndex % 8 / 2];
            const u32 code = codeIndex & 1 ? byte >> 4 : byte & 15;
            const i32 step = STEPS[index];
            // Adds up step * (code + 0.5) / 4 for the lower three bits, with each part rounded
            // down. The parts must stay separate to match the encoder: step 7 with code 5 gives 0
            // + 7 + 1 = 8.
            i32 change = step >> 3;
            if (code & 4) change += step;
            if (code & 2) change += step >> 1;
            if (code & 1) change += step >> 2;
            value = ClampToI16(code & 8 ? value - change : value + change);
            index = std::clamp(index + INDEX_CHANGES[code & 7], 0, 88);
            dest[i * channels + channel] = static_cast<i16>(value);
        }
    }
    return samples;
}

// Returns the samples per channel, or 0 for a block that is too short or invalid. dest needs room
// for blockSamples times the channels; bytes may be less than a whole block at the end of the
// data.
u32 PackedDecode(const PackedFormat & format, const u8 * block, u32 bytes, i16 * dest) {
    const u32 samples = std::min(GetBlockSamples(format, bytes), format.blockSamples);
    if (!samples) return 0;
    switch (format.kind) {
    case PACKED_ADPCM: return DecodeAdpcm(format, block, dest, samples);
    case PACKED_IMA_ADPCM: return DecodeImaAdpcm(format, block, dest, samples);
    case PACKED_ALAW: std::transform(block, block + samples * format.channels, dest, DecodeAlaw); break;
    case PACKED_MULAW: std::transform(block, block + samples * format.channels, dest, DecodeMulaw); break;
    }
    return samples;
}

}  // namespace qmix
