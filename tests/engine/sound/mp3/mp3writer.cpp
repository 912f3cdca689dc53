#include "mp3writer.h"
#include <algorithm>
#include <cmath>

constexpr u32 PART_BITS = 1750;  // four of them fit into the shortest frame of the highest bit rate

static bool IsIntensity(const Mp3FrameShape & shape, u32 channel) {
    return channel == 1 && shape.mode == 1 && shape.modeExtension & 1;
}

// Position 7 is invalid in MPEG-1. In MPEG-2 the highest value is invalid, and decoders disagree about 7.
static void WriteScale(u32 bits, bool intensity, TestRandom * random, Mp3BitWriter * data) {
    u32 scale = random->Below(1u << bits);
    if (intensity) scale = random->Below(std::min(7u, (1u << bits) - 1));
    data->Write(scale, bits);
}

static void WriteScales(const Mp3FrameShape & shape, u32 channel, TestRandom * random, Mp3Part * part) {
    Mp3Granule & info = part->info;
    const bool intensity = IsIntensity(shape, channel);
    const u32 kind = info.blockType != 2 ? 0 : info.isMixed ? 2 : 1;
    if (shape.version == 0) {
        info.scaleCompress = intensity ? 15 : random->Below(16);
        static constexpr u32 COUNTS[3][2] = {{11, 10}, {18, 18}, {17, 18}};
        for (u32 half = 0; half < 2; ++half)
            for (u32 i = 0; i < COUNTS[kind][half]; ++i)
                WriteScale(MP3_SCALE_BITS[info.scaleCompress][half], intensity, random, &part->data);
        return;
    }
    const u32 a = 1 + random->Below(3), b = 1 + random->Below(2), c = 1 + random->Below(3),
              d = random->Below(4);
    const u32 row = intensity ? 3 : random->Below(3);
    const struct {
        u32 compress;
        u32 bits[4];
    } layouts[] = {
        {(5 * a + b) * 16 + 4 * c + d, {a, b, c, d}},
        {400 + (5 * a + b) * 4 + c, {a, b, c, 0}},
        {500 + 3 * a + b, {a, b, 0, 0}},
        {2 * (36 * a + 6 * b + c) + d % 2, {a, b, c, 0}},
        {2 * (180 + 16 * a + 4 * b + c) + d % 2, {a, b, c, 0}},
        {2 * (244 + 3 * a + b) + d % 2, {a, b, 0, 0}},
    };
    info.scaleCompress = layouts[row].compress;
    for (u32 i = 0; i < 4; ++i)
        for (u32 count = MP3_SCALE_COUNTS[row][kind][i]; count; --count)
            WriteScale(layouts[row].bits[i], intensity && layouts[row].bits[i], random, &part->data);
}

static void WriteCode(u32 book, u32 value, Mp3BitWriter * data) {
    const Mp3CodeBook & codes = MP3_CODE_BOOKS[book];
    const Mp3Code * code = std::find_if(codes.codes, codes.codes + codes.count,
                                        [&](const Mp3Code & c) { return c.value == value; });
    ASSERT_TRUE(code != codes.codes + codes.count);
    data->Write(code->bitPattern, code->bitCount);
}

static u32 GetHighest(const Mp3PairTable & table) {
    if (table.book == MP3_NO_BOOK) return 0;
    const Mp3CodeBook & codes = MP3_CODE_BOOKS[table.book];
    u32 highest = 0;
    for (u32 i = 0; i < codes.count; ++i) highest = std::max<u32>(highest, codes.codes[i].value & 15);
    return highest + (1u << table.extraBits) - 1;
}

static void WritePair(const Mp3PairTable & table, TestRandom * random, Mp3BitWriter * data) {
    if (table.book == MP3_NO_BOOK) return;
    const u32 highest = GetHighest(table);
    u32 values[2];
    for (u32 & value : values)
        value = random->OneIn(3) ? random->Below(std::min(highest, 2u) + 1) : random->Below(highest + 1);
    WriteCode(table.book, std::min(values[0], 15u) << 4 | std::min(values[1], 15u), data);
    for (const u32 value : values) {
        if (value >= 15) data->Write(value - 15, table.extraBits);
        if (value) data->Write(random->Below(2), 1);
    }
}

static void WriteSpectrum(const Mp3FrameShape & shape, u32 channel, TestRandom * random, Mp3Part * part) {
    Mp3Granule & info = part->info;
    const Mp3Bands & bands = MP3_BANDS[shape.version][shape.rateIndex];
    u32 highest = 1;
    for (u32 i = 0; i < (info.hasWindowSwitching ? 2 : 3); ++i) {
        do info.tables[i] = random->Below(32);
        while (info.tables[i] == 4 || info.tables[i] == 14);
        highest = std::max(highest, GetHighest(MP3_PAIR_TABLES[info.tables[i]]));
    }
    info.region0Count = random->Below(13);
    info.region1Count = random->Below(8);
    u32 region1 = bands.longBandStarts[info.region0Count + 1],
        region2 = bands.longBandStarts[info.region0Count + info.region1Count + 2];
    if (info.hasWindowSwitching) {
        region1 =
            info.blockType == 2 && !info.isMixed ? bands.shortBandStarts[3] * 3u : bands.longBandStarts[8];
        region2 = MP3_LINES;
    }
    // Intensity positions start above the last used band of the right channel, so leave space for them.
    const u32 maxPairs =
        IsIntensity(shape, channel) ? 4 + random->Below(60) : 1 + random->Below(MP3_LINES / 2);
    for (; info.pairCount < maxPairs && part->data.bits < PART_BITS - 300; ++info.pairCount) {
        const u32 line = info.pairCount * 2;
        WritePair(MP3_PAIR_TABLES[info.tables[line < region1   ? 0
                                              : line < region2 ? 1
                                                               : 2]],
                  random, &part->data);
    }
    info.quadrupleTable = random->Below(2);
    const u32 maxQuadruples = (MP3_LINES - info.pairCount * 2) / 4;
    // Decoders disagree where positions start when the right channel is silent.
    const bool mustBeAudible = IsIntensity(shape, channel);
    for (u32 i = std::max(random->Below(std::min(maxQuadruples, 30u) + 1), u32{mustBeAudible}); i; --i) {
        const u32 ones = mustBeAudible && i == 1 ? 1 + random->Below(15) : random->Below(16);
        if (info.quadrupleTable)
            part->data.Write(~ones & 15, 4);
        else
            WriteCode(MP3_BOOK_QUADRUPLES, ones, &part->data);
        for (u32 bit = 8; bit; bit >>= 1)
            if (ones & bit) part->data.Write(random->Below(2), 1);
    }
    // Loud enough to show errors, without clipping.
    info.globalGain = 210 - static_cast<u32>(4 * (4 / 3.0 * std::log2(highest) + 5));
}

static Mp3Part MakePart(const Mp3FrameShape & shape, u32 channel, Mp3Blocks blocks, u32 longType,
                        TestRandom * random) {
    Mp3Part part = {};
    part.info.blockType = blocks == MP3_BLOCKS_LONG ? longType : 2;
    part.info.hasWindowSwitching = part.info.blockType != 0;
    part.info.isMixed = blocks == MP3_BLOCKS_MIXED;
    if (part.info.blockType == 2)
        for (u32 & gain : part.info.windowGain) gain = random->Below(3);
    if (shape.version == 0) part.info.hasPreemphasis = part.info.blockType != 2 && random->OneIn(2);
    part.info.scaleShift = random->Below(2);
    WriteScales(shape, channel, random, &part);
    WriteSpectrum(shape, channel, random, &part);
    return part;
}

std::vector<u8> Mp3WriteFrame(const Mp3FrameShape & shape, const Mp3Part (*parts)[2], u32 mainDataBegin) {
    const bool mpeg1 = shape.version == 0, mono = shape.mode == 3;
    const u32 channels = mono ? 1 : 2, granules = mpeg1 ? 2 : 1;
    const u32 rate = MP3_RATES[shape.version][shape.rateIndex];

    Mp3BitWriter frame;
    frame.Write(0x7FF, 11);
    frame.Write(shape.version != 2, 1);
    frame.Write(mpeg1, 1);
    frame.Write(0b01'1, 3);  // layer III without a checksum
    frame.Write(14, 4);
    frame.Write(shape.rateIndex, 2);
    frame.Write(0, 2);
    frame.Write(shape.mode, 2);
    frame.Write(shape.modeExtension, 2);
    frame.Write(0, 4);
    frame.Write(mainDataBegin, mpeg1 ? 9 : 8);
    frame.Write(0, mpeg1 ? mono ? 5 : 3 : mono ? 1 : 2);
    if (mpeg1) frame.Write(0, 4 * channels);
    for (u32 granule = 0; granule < granules; ++granule)
        for (u32 channel = 0; channel < channels; ++channel) {
            const Mp3Granule & info = parts[granule][channel].info;
            frame.Write(info.bitCount ? info.bitCount : parts[granule][channel].data.bits, 12);
            frame.Write(info.pairCount, 9);
            frame.Write(info.globalGain, 8);
            frame.Write(info.scaleCompress, mpeg1 ? 4 : 9);
            frame.Write(info.hasWindowSwitching, 1);
            if (info.hasWindowSwitching) {
                frame.Write(info.blockType, 2);
                frame.Write(info.isMixed, 1);
                for (u32 i = 0; i < 2; ++i) frame.Write(info.tables[i], 5);
                for (const u32 gain : info.windowGain) frame.Write(gain, 3);
            } else {
                for (const u32 table : info.tables) frame.Write(table, 5);
                frame.Write(info.region0Count, 4);
                frame.Write(info.region1Count, 3);
            }
            if (mpeg1) frame.Write(info.hasPreemphasis, 1);
            frame.Write(info.scaleShift, 1);
            frame.Write(info.quadrupleTable, 1);
        }
    for (u32 granule = 0; granule < granules; ++granule)
        for (u32 channel = 0; channel < channels; ++channel) frame.Append(parts[granule][channel].data);
    const usize bytes = MP3_BITRATES[mpeg1][14] * 1000u * (mpeg1 ? 144 : 72) / rate;
    EXPECT_LE(frame.data.size(), bytes);
    frame.data.resize(bytes);
    return frame.data;
}

std::vector<u8> Mp3WriteFrames(const Mp3FrameShape & shape, u32 frames, TestRandom * random) {
    std::vector<u8> stream;
    for (; frames; --frames) {
        Mp3Part parts[2][2];
        for (auto & granule : parts) {
            // Joint stereo needs the same block types in both channels.
            const Mp3Blocks blocks =
                shape.blocks == MP3_BLOCKS_ANY ? static_cast<Mp3Blocks>(random->Below(3)) : shape.blocks;
            static constexpr u32 LONG_TYPES[] = {0, 0, 1, 3};
            const u32 longType = LONG_TYPES[random->Below(4)];
            for (u32 channel = 0; channel < 2; ++channel)
                granule[channel] = MakePart(shape, channel, blocks, longType, random);
        }
        const std::vector<u8> frame = Mp3WriteFrame(shape, parts);
        stream.insert(stream.end(), frame.begin(), frame.end());
    }
    return stream;
}
