#include "engine/sound/mp3/mp3int.h"
#include <algorithm>
#include <cmath>
#include <numbers>

// Intensity stereo stores one spectrum for both channels and, for each band, the position between them. The
// positions stand in place of the right channel's scale factors, where that channel has nothing but zeros.
constexpr u8 NO_POSITION = 0xFF;
constexpr u32 POSITIONS_MPEG1 = 7, POSITIONS = 32;

struct Gains {
    f32 left;
    f32 right;
};

static Gains GetGains(const Mp3Stream & stream, u32 position) {
    if (stream.header.mpeg1) {
        const f32 ratio = std::tan(static_cast<f32>(position) * (std::numbers::pi_v<f32> / 12));
        return {ratio / (1 + ratio), 1 / (1 + ratio)};
    }
    const f32 quarters = stream.wideIntensity ? 2.0f : 1.0f;
    const f32 gain = std::exp2(-quarters / 4 * static_cast<f32>((position + 1) / 2));
    return position & 1 ? Gains{gain, 1} : Gains{1, gain};
}

static bool IsSilent(const f32 * spectrum, u32 start, u32 end) {
    return std::all_of(spectrum + start, spectrum + end, [](f32 value) { return value == 0; });
}

// The bands behind the right channel's last sound, up to the line where the long part ends.
static void MarkLongBands(const Mp3ScaleFactors & scales, const Mp3Bands & bands, const f32 * right, u32 end,
                          bool silentFromStart, u8 * positions) {
    u32 last = end - 1;
    while (last && right[last] == 0) --last;
    u32 band = 0;
    if (!silentFromStart || right[last] != 0)
        while (bands.longBand[band] <= last) ++band;
    for (; band < 22 && bands.longBand[band] < end; ++band) {
        const u32 start = bands.longBand[band], bandEnd = std::min<u32>(bands.longBand[band + 1], end);
        u8 position = scales.longBand[band];
        if (band == 21)
            position = positions[start - 1];  // it has no scale factor of its own
        else if (position >= scales.longNone[band])
            position = NO_POSITION;
        std::fill(positions + start, positions + bandEnd, position);
    }
}

// Each window has its own last sound. Gives whether all windows are silent.
static bool MarkShortBands(const Mp3ScaleFactors & scales, const Mp3Bands & bands, const f32 * right,
                           u32 firstBand, u8 * positions) {
    bool silent = true;
    for (u32 window = 0; window < 3; ++window) {
        const auto start = [&](u32 band) {
            const u32 width = bands.shortBand[band + 1] - bands.shortBand[band];
            return bands.shortBand[band] * 3 + width * window;
        };
        const auto end = [&](u32 band) {
            return start(band) + bands.shortBand[band + 1] - bands.shortBand[band];
        };
        u32 band = 13;
        while (band > firstBand && IsSilent(right, start(band - 1), end(band - 1))) --band;
        silent &= band == firstBand;
        for (; band < 13; ++band) {
            u8 position = scales.shortBand[band][window];
            if (band == 12)
                position = positions[start(11)];
            else if (position >= scales.shortNone[band])
                position = NO_POSITION;
            std::fill(positions + start(band), positions + end(band), position);
        }
    }
    return silent;
}

static void FindPositions(const Mp3Stream & stream, u32 granule, const f32 * right, u8 * positions) {
    std::fill_n(positions, MP3_LINES, NO_POSITION);
    const Mp3Granule & left = stream.granule[granule][0];
    const Mp3ScaleFactors & scales = stream.scales[granule][1];
    const Mp3Bands & bands = Mp3GetBands(stream.header);
    if (left.blockType != MP3_SHORT)
        MarkLongBands(scales, bands, right, MP3_LINES, false, positions);
    else if (!left.mixed)
        MarkShortBands(scales, bands, right, 0, positions);
    else if (MarkShortBands(scales, bands, right, MP3_FIRST_MIXED_BAND, positions))
        MarkLongBands(scales, bands, right, MP3_MIXED_LINES, true, positions);
}

void Mp3Stereo(const Mp3Stream & stream, u32 granule, f32 left[MP3_LINES], f32 right[MP3_LINES]) {
    constexpr u32 JOINT = 1, INTENSITY = 1, MIDDLE_AND_SIDE = 2;
    const u32 joint = stream.header.mode == JOINT ? stream.header.modeExtension : 0;
    u8 positions[MP3_LINES];
    f32 middle[MP3_LINES];
    if (joint & INTENSITY) {
        FindPositions(stream, granule, right, positions);
        std::copy_n(left, MP3_LINES, middle);
    }
    if (joint & MIDDLE_AND_SIDE)
        for (u32 line = 0; line < MP3_LINES; ++line) {
            const f32 sum = left[line] + right[line], difference = left[line] - right[line];
            left[line] = sum * (std::numbers::sqrt2_v<f32> / 2);
            right[line] = difference * (std::numbers::sqrt2_v<f32> / 2);
        }
    if (joint & INTENSITY) {
        Gains gains[POSITIONS];
        const u32 count = stream.header.mpeg1 ? POSITIONS_MPEG1 : POSITIONS;
        for (u32 position = 0; position < count; ++position) gains[position] = GetGains(stream, position);
        for (u32 line = 0; line < MP3_LINES; ++line)
            if (positions[line] != NO_POSITION) {
                left[line] = middle[line] * gains[positions[line]].left;
                right[line] = middle[line] * gains[positions[line]].right;
            }
    }
}
