#include "engine/sound/mp3/mp3int.h"
#include <algorithm>
#include <cmath>
#include <numbers>

// Intensity stereo stores one spectrum for both channels and, for each band, a position between left and right. The
// positions are stored instead of the right channel's scale factors, in the bands where that channel is silent.
constexpr u8 NO_INTENSITY_POSITION = 0xFF;
constexpr u32 POSITIONS_MPEG1 = 7, POSITIONS_MPEG2 = 32;

enum FirstBandUse : bool {
    SKIP_FIRST_BAND,
    USE_FIRST_BAND,
};
struct Gains {
    f32 left;
    f32 right;
};

static Gains GetIntensityGains(const Mp3Stream & stream, u32 position) {
    if (stream.header.isMpeg1) {
        const f32 ratio = std::tan(static_cast<f32>(position) * (std::numbers::pi_v<f32> / 12));
        return {ratio / (1 + ratio), 1 / (1 + ratio)};
    }
    const f32 exponentQuarters = stream.hasWideIntensity ? 2.0f : 1.0f;
    const f32 gain = std::exp2(-exponentQuarters / 4 * static_cast<f32>((position + 1) / 2));
    return position & 1 ? Gains{gain, 1} : Gains{1, gain};
}

static bool IsSilent(const f32 * spectrum, u32 start, u32 end) {
    return std::all_of(spectrum + start, spectrum + end, [](f32 value) { return value == 0; });
}

// Sets the positions of the long bands after the last line of the right channel that is not silent.
static void SetLongIntensityPositions(const Mp3ScaleFactors & scales, const Mp3Bands & bands,
                                      const f32 * right, u32 end, FirstBandUse firstBandUse, u8 * positions) {
    // The positions begin in the band after the last audible line of the right channel.
    u32 lastLine = end - 1;
    while (lastLine && right[lastLine] == 0) --lastLine;
    u32 band = 0;
    if (firstBandUse == SKIP_FIRST_BAND || right[lastLine] != 0)
        while (bands.longBandStarts[band] <= lastLine) ++band;
    for (; band < MP3_LONG_BANDS && bands.longBandStarts[band] < end; ++band) {
        const u32 start = bands.longBandStarts[band],
                  bandEnd = std::min<u32>(bands.longBandStarts[band + 1], end);
        u8 position = scales.longBand[band];
        if (band == MP3_LONG_BANDS - 1)
            position = positions[start - 1];  // it has no scale factor, so the previous position applies
        else if (position >= scales.longInvalidPosition[band])
            position = NO_INTENSITY_POSITION;
        std::fill(positions + start, positions + bandEnd, position);
    }
}

// The same for short bands, separately for each window. Returns whether all windows are silent.
static bool SetShortIntensityPositions(const Mp3ScaleFactors & scales, const Mp3Bands & bands,
                                       const f32 * right, u32 firstBand, u8 * positions) {
    bool isSilent = true;
    for (u32 window = 0; window < 3; ++window) {
        const auto getStart = [&](u32 band) {
            const u32 width = bands.shortBandStarts[band + 1] - bands.shortBandStarts[band];
            return bands.shortBandStarts[band] * 3 + width * window;
        };
        const auto getEnd = [&](u32 band) {
            return getStart(band) + bands.shortBandStarts[band + 1] - bands.shortBandStarts[band];
        };
        // The positions begin in the band after the last audible one of the right channel.
        u32 band = MP3_SHORT_BANDS;
        while (band > firstBand && IsSilent(right, getStart(band - 1), getEnd(band - 1))) --band;
        isSilent &= band == firstBand;
        for (; band < MP3_SHORT_BANDS; ++band) {
            u8 position = scales.shortBand[band][window];
            if (band == MP3_SHORT_BANDS - 1)
                position = positions[getStart(MP3_SHORT_BANDS - 2)];
            else if (position >= scales.shortInvalidPosition[band])
                position = NO_INTENSITY_POSITION;
            std::fill(positions + getStart(band), positions + getEnd(band), position);
        }
    }
    return isSilent;
}

static void FindIntensityPositions(const Mp3Stream & stream, u32 granule, const f32 * right, u8 * positions) {
    std::fill_n(positions, MP3_LINES, NO_INTENSITY_POSITION);
    const Mp3Granule & leftGranule = stream.granuleInfos[granule][0];
    const Mp3ScaleFactors & scales = stream.scales[granule][1];
    const Mp3Bands & bands = Mp3GetBands(stream.header);
    if (leftGranule.blockType != MP3_SHORT)
        SetLongIntensityPositions(scales, bands, right, MP3_LINES, SKIP_FIRST_BAND, positions);
    else if (!leftGranule.isMixed)
        SetShortIntensityPositions(scales, bands, right, 0, positions);
    else if (SetShortIntensityPositions(scales, bands, right, MP3_FIRST_MIXED_BAND, positions))
        SetLongIntensityPositions(scales, bands, right, MP3_MIXED_LINES, USE_FIRST_BAND, positions);
}

void Mp3Stereo(const Mp3Stream & stream, u32 granule, f32 left[MP3_LINES], f32 right[MP3_LINES]) {
    constexpr u32 JOINT = 1, INTENSITY = 1, MIDDLE_AND_SIDE = 2;
    const u32 jointFlags = stream.header.mode == JOINT ? stream.header.modeExtension : 0;
    u8 positions[MP3_LINES];
    f32 intensitySignal[MP3_LINES];
    if (jointFlags & INTENSITY) {
        FindIntensityPositions(stream, granule, right, positions);
        std::copy_n(left, MP3_LINES, intensitySignal);
    }
    if (jointFlags & MIDDLE_AND_SIDE)
        for (u32 line = 0; line < MP3_LINES; ++line) {
            const f32 sum = left[line] + right[line], difference = left[line] - right[line];
            left[line] = sum * (std::numbers::sqrt2_v<f32> / 2);
            right[line] = difference * (std::numbers::sqrt2_v<f32> / 2);
        }
    if (jointFlags & INTENSITY) {
        Gains gains[POSITIONS_MPEG2];
        const u32 count = stream.header.isMpeg1 ? POSITIONS_MPEG1 : POSITIONS_MPEG2;
        for (u32 position = 0; position < count; ++position)
            gains[position] = GetIntensityGains(stream, position);
        for (u32 line = 0; line < MP3_LINES; ++line)
            if (positions[line] != NO_INTENSITY_POSITION) {
                left[line] = intensitySignal[line] * gains[positions[line]].left;
                right[line] = intensitySignal[line] * gains[positions[line]].right;
            }
    }
}
