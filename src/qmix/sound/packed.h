// packed.h - decodes compressed WAV formats with four or eight bits per sample.
//
// The data consists of blocks that can only be decoded as a whole, into 16-bit samples.
#pragma once
#include "qmix/qmix.h"

namespace qmix {

enum PackedKind : u16 {  // format tags of WAV files
    PACKED_ADPCM = 2,
    PACKED_ALAW = 6,
    PACKED_MULAW = 7,
    PACKED_IMA_ADPCM = 0x11,
};

struct PackedFormat {
    PackedKind kind;
    u32 channels;
    u32 blockBytes;
    u32 blockSamples;  // samples per channel
    i16 coefficients[32][2];
    u32 coefficientCount;
};

// header: the format chunk of a WAV file. False: unknown or invalid format.
bool PackedInit(PackedFormat * format, const u8 * header, u32 headerBytes);
u32 PackedGetSamples(const PackedFormat & format, u64 bytes);  // samples per channel
// Returns the number of samples per channel. The last block may be shorter.
u32 PackedDecode(const PackedFormat & format, const u8 * block, u32 bytes, i16 * to);

}  // namespace qmix
