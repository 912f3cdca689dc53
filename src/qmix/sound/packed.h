// packed.h - samples of four or eight bits, as other programs write them into WAV files.
//
// They come in blocks that can only be decoded whole, and become 16-bit samples.
#pragma once
#include "qmix/qmix.h"

namespace qmix {

enum PackedKind : u16 {  // as WAV files number them
    PACKED_ADPCM = 2,
    PACKED_ALAW = 6,
    PACKED_MULAW = 7,
    PACKED_IMA_ADPCM = 0x11,
};

struct PackedFormat {
    PackedKind kind;
    u32 channels;
    u32 blockBytes;
    u32 blockSamples;  // of each channel
    i16 coefficients[32][2];
    u32 coefficientCount;
};

// header: a WAV file's format chunk. False: it is of no kind that is known here, or makes no sense.
bool PackedInit(PackedFormat * format, const u8 * header, u32 headerBytes);
u32 PackedGetSamples(const PackedFormat & format, u64 bytes);  // of each channel
// Also a last block that is shorter. Gives the samples of each channel.
u32 PackedDecode(const PackedFormat & format, const u8 * block, u32 bytes, i16 * to);

}  // namespace qmix
