#include "engine/sound/mp3/mp3int.h"
#include <algorithm>
#include <cmath>

// Huffman codes are looked up in tables: first eight bits, then four bits at a time.
struct CodeEntry {
    u16 nextTable;  // table for the next bits of longer codes, or 0
    u8 usedBits;    // number of bits that this step uses
    u8 value;
};
constexpr u32 ROOT_BITS = 8, STEP_BITS = 4;
constexpr u32 CODE_ENTRY_COUNT = 8304;  // exact size of all tables

constexpr i32 MAX_VALUE = 15 + (1 << 13) - 1;
constexpr i32 GAIN_BIAS = 210;  // subtracted from the stored global gain
constexpr i32 MIN_GAIN = -400;  // in quarters of a power of two, like all gains here

static CodeEntry s_codeEntries[CODE_ENTRY_COUNT];
static u32 s_bookRoots[MP3_BOOKS];       // the first table of each code book
static f32 s_powers[2 * MAX_VALUE + 1];  // value^(4/3), starting at -MAX_VALUE
static f32 s_gains[512];

static u32 AddHuffmanCode(u32 root, const Mp3Code & code, u32 usedEntries) {
    u32 table = root, width = ROOT_BITS, remainingBits = code.bitCount;
    while (remainingBits > width) {
        CodeEntry & entry =
            s_codeEntries[table + (code.bitPattern >> (remainingBits - width) & ((1u << width) - 1))];
        if (!entry.nextTable) {
            entry = {static_cast<u16>(usedEntries), static_cast<u8>(width), 0};
            usedEntries += 1u << STEP_BITS;
        }
        table = entry.nextTable;
        remainingBits -= width;
        width = STEP_BITS;
    }
    const u32 unusedBits = width - remainingBits;  // bits that do not belong to the code
    const u32 index = (code.bitPattern & ((1u << remainingBits) - 1)) << unusedBits;
    std::fill_n(&s_codeEntries[table + index], 1u << unusedBits,
                CodeEntry{0, static_cast<u8>(remainingBits), code.value});
    return usedEntries;
}

void Mp3SpectrumStartup() {
    u32 usedEntries = 0;
    for (u32 book = 0; book < MP3_BOOKS; ++book) {
        s_bookRoots[book] = usedEntries;
        usedEntries += 1u << ROOT_BITS;
        for (u32 i = 0; i < MP3_CODE_BOOKS[book].count; ++i)
            usedEntries = AddHuffmanCode(s_bookRoots[book], MP3_CODE_BOOKS[book].codes[i], usedEntries);
    }
    for (i32 i = -MAX_VALUE; i <= MAX_VALUE; ++i)
        s_powers[i + MAX_VALUE] = static_cast<f32>(i * std::cbrt(std::abs(static_cast<f64>(i))));
    for (u32 i = 0; i < ArrayLength(s_gains); ++i)
        s_gains[i] = static_cast<f32>(std::exp2((static_cast<i32>(i) + MIN_GAIN) / 4.0));
}

// Removes a code from the window, and returns its value. The longest code has 19 bits.
static u32 DecodeHuffmanCode(u32 root, u64 * window, u32 * usedBits) {
    CodeEntry entry = s_codeEntries[root + (*window >> (64 - ROOT_BITS))];
    while (entry.nextTable) {
        *window <<= entry.usedBits;
        *usedBits += entry.usedBits;
        entry = s_codeEntries[entry.nextTable + (*window >> (64 - STEP_BITS))];
    }
    *window <<= entry.usedBits;
    *usedBits += entry.usedBits;
    return entry.value;
}

static i16 DecodeValue(u32 value, u32 extraBits, u64 * window, u32 * usedBits) {
    if (value == 15 && extraBits) {  // larger values store the difference in extra bits
        value += static_cast<u32>(*window >> (64 - extraBits));
        *window <<= extraBits;
        *usedBits += extraBits;
    }
    if (!value) return 0;
    const bool isNegative = *window >> 63;
    *window <<= 1;
    ++*usedBits;
    return static_cast<i16>(isNegative ? -static_cast<i32>(value) : static_cast<i32>(value));
}

static void DecodePairs(const Mp3PairTable & table, Mp3Bits * bits, i16 * values, u32 count) {
    if (table.book == MP3_NO_BOOK) {
        std::fill_n(values, count, i16{0});
        return;
    }
    const u32 root = s_bookRoots[table.book];
    for (u32 i = 0; i < count; i += 2) {
        u64 window = bits->Peek();
        u32 usedBits = 0;
        const u32 pair = DecodeHuffmanCode(root, &window, &usedBits);
        values[i] = DecodeValue(pair >> 4, table.extraBits, &window, &usedBits);
        values[i + 1] = DecodeValue(pair & 15, table.extraBits, &window, &usedBits);
        bits->position += usedBits;
    }
}

// Decodes groups of four values from -1 to 1, up to the end of the granule's bits. Returns the end of the lines.
static u32 DecodeQuadruples(bool usesFixedCodes, Mp3Bits * bits, u32 endBit, i16 * values, u32 line) {
    while (bits->position < endBit && line < MP3_LINES) {
        u64 window = bits->Peek();
        u32 usedBits = 0, nonZeroMask;
        if (usesFixedCodes) {
            nonZeroMask = ~static_cast<u32>(window >> 60) & 15;
            window <<= 4;
            usedBits = 4;
        } else
            nonZeroMask = DecodeHuffmanCode(s_bookRoots[MP3_BOOK_QUADRUPLES], &window, &usedBits);
        for (u32 bit = 8; bit; bit >>= 1)
            values[line++] = DecodeValue((nonZeroMask & bit) != 0, 0, &window, &usedBits);
        bits->position += usedBits;
    }
    return std::min(line, MP3_LINES);
}

static u32 DecodeValues(const Mp3Granule & granuleInfo, const Mp3Bands & bands, Mp3Bits * bits, u32 endBit,
                        i16 values[MP3_LINES + 4]) {
    const u32 pairLines = std::min(granuleInfo.pairCount * 2, MP3_LINES);
    u32 region1Start, region2Start = pairLines;
    if (!granuleInfo.hasWindowSwitching) {
        region1Start = bands.longBandStarts[std::min(granuleInfo.region0Count + 1, MP3_LONG_BANDS)];
        region2Start = bands.longBandStarts[std::min(granuleInfo.region0Count + granuleInfo.region1Count + 2,
                                                     MP3_LONG_BANDS)];
    } else if (granuleInfo.blockType == MP3_SHORT && !granuleInfo.isMixed)
        region1Start = bands.shortBandStarts[3] * 3u;
    else
        region1Start = bands.longBandStarts[8];

    const u32 starts[] = {0, std::min(region1Start, pairLines), std::min(region2Start, pairLines), pairLines};
    for (u32 region = 0; region < 3; ++region)
        DecodePairs(MP3_PAIR_TABLES[granuleInfo.tables[region]], bits, values + starts[region],
                    starts[region + 1] - starts[region]);
    return DecodeQuadruples(granuleInfo.quadrupleTable != 0, bits, endBit, values, pairLines);
}

static void ReadScales(const Mp3Stream & stream, u32 granule, u32 channel, Mp3Bits * bits,
                       Mp3ScaleFactors * scales) {
    const Mp3Granule & granuleInfo = stream.granuleInfos[granule][channel];
    const u8 * const scaleBits = MP3_SCALE_BITS[granuleInfo.scaleCompress];
    constexpr u8 INVALID_POSITION = 7;
    std::memset(scales->longInvalidPosition, INVALID_POSITION, sizeof(scales->longInvalidPosition));
    std::memset(scales->shortInvalidPosition, INVALID_POSITION, sizeof(scales->shortInvalidPosition));

    // The scale factors of lower bands have scaleBits[0] bits, those of higher bands scaleBits[1].
    if (granuleInfo.blockType == MP3_SHORT) {
        if (granuleInfo.isMixed)
            for (u32 band = 0; band < 8; ++band)
                scales->longBand[band] = static_cast<u8>(bits->Read(scaleBits[0]));
        for (u32 band = granuleInfo.isMixed ? MP3_FIRST_MIXED_BAND : 0; band < MP3_SHORT_BANDS - 1; ++band)
            for (u8 & scale : scales->shortBand[band])
                scale = static_cast<u8>(bits->Read(scaleBits[band >= 6]));
        return;
    }
    static constexpr u32 GROUP_STARTS[] = {0, 6, 11, 16, 21};
    for (u32 group = 0; group < 4; ++group)
        for (u32 band = GROUP_STARTS[group]; band < GROUP_STARTS[group + 1]; ++band)
            scales->longBand[band] = granule && stream.sharedScales[channel][group]
                                         ? stream.scales[0][channel].longBand[band]
                                         : static_cast<u8>(bits->Read(scaleBits[group >= 2]));
}

// MPEG-2: size of the scale factors in each of the four groups.
struct ScaleLayout {
    u32 countsRow;  // index in MP3_SCALE_COUNTS
    u32 bits[4];
};

static ScaleLayout GetScaleLayout(u32 scaleCompress) {
    // The code combines the sizes of the four groups as digits of a number. Results: row of MP3_SCALE_COUNTS, sizes.
    if (scaleCompress < 400)
        return {
            0,
            {(scaleCompress >> 4) / 5, (scaleCompress >> 4) % 5, scaleCompress % 16 >> 2, scaleCompress % 4}};
    scaleCompress -= 400;
    if (scaleCompress < 100)
        return {1, {(scaleCompress >> 2) / 5, (scaleCompress >> 2) % 5, scaleCompress % 4, 0}};
    scaleCompress -= 100;
    return {2, {scaleCompress / 3, scaleCompress % 3, 0, 0}};
}

static ScaleLayout GetIntensityLayout(u32 scaleCompress) {
    // The code combines the sizes of the groups as digits of a number. Results: row of MP3_SCALE_COUNTS, sizes.
    if (scaleCompress < 180) return {3, {scaleCompress / 36, scaleCompress % 36 / 6, scaleCompress % 6, 0}};
    scaleCompress -= 180;
    if (scaleCompress < 64) return {4, {scaleCompress >> 4, scaleCompress % 16 >> 2, scaleCompress % 4, 0}};
    scaleCompress -= 64;
    return {5, {scaleCompress / 3, scaleCompress % 3, 0, 0}};
}

static void ReadScalesMpeg2(Mp3Stream * stream, u32 channel, Mp3Bits * bits, Mp3ScaleFactors * scales) {
    Mp3Granule & granuleInfo = stream->granuleInfos[0][channel];
    const bool isIntensity = channel == 1 && stream->header.modeExtension & 1;
    if (isIntensity)
        stream->hasWideIntensity = granuleInfo.scaleCompress & 1;
    else
        granuleInfo.hasPreemphasis = granuleInfo.scaleCompress >= 500;

    const ScaleLayout layout = isIntensity ? GetIntensityLayout(granuleInfo.scaleCompress / 2)
                                           : GetScaleLayout(granuleInfo.scaleCompress);
    const bool isShort = granuleInfo.blockType == MP3_SHORT;
    const u8 * const counts = MP3_SCALE_COUNTS[layout.countsRow][!isShort ? 0 : granuleInfo.isMixed ? 2 : 1];
    u32 longBands = !isShort ? 21 : granuleInfo.isMixed ? 6 : 0, longBand = 0;
    u32 shortBand = granuleInfo.isMixed ? MP3_FIRST_MIXED_BAND : 0, window = 0;
    for (u32 group = 0; group < 4; ++group) {
        const u32 size = layout.bits[group];
        const u8 invalidPosition = static_cast<u8>((1u << size) - 1);
        for (u32 i = 0; i < counts[group]; ++i) {
            const u8 scale = static_cast<u8>(bits->Read(size));
            if (longBand < longBands) {
                scales->longBand[longBand] = scale;
                scales->longInvalidPosition[longBand++] = invalidPosition;
            } else {
                scales->shortBand[shortBand][window] = scale;
                scales->shortInvalidPosition[shortBand] = invalidPosition;
                if (++window == 3) ++shortBand, window = 0;
            }
        }
    }
}

static void Requantize(const i16 * values, u32 start, u32 end, i32 gain, f32 * spectrum) {
    const f32 factor = s_gains[gain - MIN_GAIN];
    for (u32 line = start; line < end; ++line) spectrum[line] = s_powers[values[line] + MAX_VALUE] * factor;
}

static void RequantizeBands(const Mp3Granule & granuleInfo, const Mp3ScaleFactors & scales,
                            const Mp3Bands & bands, const i16 * values, u32 lines, f32 * spectrum) {
    const i32 gain = static_cast<i32>(granuleInfo.globalGain) - GAIN_BIAS,
              gainPerScale = granuleInfo.scaleShift ? 4 : 2;
    const bool isShort = granuleInfo.blockType == MP3_SHORT;
    const u32 longLines = !isShort ? lines : granuleInfo.isMixed ? std::min(lines, MP3_MIXED_LINES) : 0;
    for (u32 band = 0; band < MP3_LONG_BANDS && bands.longBandStarts[band] < longLines; ++band) {
        const i32 scale = scales.longBand[band] + (granuleInfo.hasPreemphasis ? MP3_PREEMPHASIS[band] : 0);
        Requantize(values, bands.longBandStarts[band],
                   std::min<u32>(bands.longBandStarts[band + 1], longLines), gain - gainPerScale * scale,
                   spectrum);
    }
    if (!isShort) return;

    u32 line = longLines;
    for (u32 band = granuleInfo.isMixed ? MP3_FIRST_MIXED_BAND : 0; band < MP3_SHORT_BANDS; ++band)
        for (u32 window = 0; window < 3; ++window) {
            const u32 end =
                std::min<u32>(line + bands.shortBandStarts[band + 1] - bands.shortBandStarts[band], lines);
            Requantize(values, line, end,
                       gain - 8 * static_cast<i32>(granuleInfo.windowGain[window]) -
                           gainPerScale * scales.shortBand[band][window],
                       spectrum);
            line = end;
        }
    std::fill(spectrum + line, spectrum + lines, 0.0f);  // at 8 kHz, the bands of mixed blocks end earlier
}

u32 Mp3ReadSpectrum(Mp3Stream * stream, u32 granule, u32 channel, Mp3Bits * bits, f32 spectrum[MP3_LINES]) {
    const Mp3Granule & granuleInfo = stream->granuleInfos[granule][channel];
    const Mp3Bands & bands = Mp3GetBands(stream->header);
    Mp3ScaleFactors * scales = &stream->scales[granule][channel];
    const u32 endBit = bits->position + granuleInfo.bitCount;

    *scales = {};
    if (stream->header.isMpeg1)
        ReadScales(*stream, granule, channel, bits, scales);
    else
        ReadScalesMpeg2(stream, channel, bits, scales);

    i16 values[MP3_LINES + 4];  // the last group of four may extend past the spectrum
    const u32 lines = DecodeValues(granuleInfo, bands, bits, endBit, values);
    bits->position = endBit;
    RequantizeBands(granuleInfo, *scales, bands, values, lines, spectrum);
    std::fill(spectrum + lines, spectrum + MP3_LINES, 0.0f);
    return lines;
}
