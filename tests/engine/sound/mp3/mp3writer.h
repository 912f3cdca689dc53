// mp3writer.h - writes valid MP3 frames that encoders do not produce, with any Huffman table and block type.
#pragma once
#include "engine/sound/mp3/mp3int.h"
#include "testlib/test.h"

struct Mp3BitWriter {
    std::vector<u8> data;
    u32 bits = 0;

    void Write(u32 value, u32 count) {
        for (; count; --count, ++bits) {
            if (bits % 8 == 0) data.push_back(0);
            data.back() = static_cast<u8>(data.back() | (value >> (count - 1) & 1) << (7 - bits % 8));
        }
    }
    void Append(const Mp3BitWriter & other) {
        for (u32 i = 0; i < other.bits; ++i) Write(other.data[i / 8] >> (7 - i % 8) & 1, 1);
    }
};

enum Mp3Blocks {
    MP3_BLOCKS_LONG,
    MP3_BLOCKS_SHORT,
    MP3_BLOCKS_MIXED,
    MP3_BLOCKS_ANY
};

struct Mp3FrameShape {
    u32 version;  // MPEG-1, MPEG-2, MPEG-2.5
    u32 rateIndex;
    u32 mode;
    u32 modeExtension;
    Mp3Blocks blocks;
};

// Writes frames with random values and Huffman tables.
std::vector<u8> Mp3WriteFrames(const Mp3FrameShape & shape, u32 frames, TestRandom * random);

// Writes one frame with the given main data.
struct Mp3Part {
    Mp3Granule info;
    Mp3BitWriter data;
};
std::vector<u8> Mp3WriteFrame(const Mp3FrameShape & shape, const Mp3Part (*parts)[2], u32 mainDataBegin = 0);
