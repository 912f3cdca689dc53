#include "engine/gr/fnt/fntcolor.h"
#include "base/rtl/hash.h"
#include "engine/gr/img/imgfmt.h"

namespace {

constexpr u32 MAX_UNUSED_FRAMES = 6000;
constexpr u32 CHANNELS = 3;  // colour channels: blue, green, red

struct RampKey {
    GrFormat format;
    u32 color;
    FontThresholds thresholds;
    bool operator==(const RampKey &) const = default;
};
u32 HashKey(const RampKey & key) { return HashBytes(&key, sizeof(key)); }

struct Ramp {
    RampKey key;
    u32 unusedFrames = 0;
    THashLink link = {};
    u32 entries[FONT_RAMP_ENTRIES];
};
using RampTable = THash<Ramp, &Ramp::link, &Ramp::key>;

// A colour and its opacity; all values from 0 to 255.
struct Color {
    u32 channels[CHANNELS];
    u32 alpha;
};

}  // namespace

static RampTable & GetRamps() {
    static RampTable s_ramps;
    return s_ramps;
}

// Interpolates linearly: a at `first`, b at `last`. Integer arithmetic.
static u32 Interpolate(u32 firstColor, u32 lastColor, u32 grey, u32 firstGrey, u32 lastGrey) {
    const i32 difference = static_cast<i32>(lastColor) - static_cast<i32>(firstColor);
    return static_cast<u32>(static_cast<i32>(firstColor) + difference * static_cast<i32>(grey - firstGrey) /
                                                               static_cast<i32>(lastGrey - firstGrey));
}

static Color ShadeGrey(u32 grey, u32 color, const u8 (&thresholds)[4]) {
    // Greys up to the first threshold are transparent. The others are the greys of the edge, of the body, and of the
    // highlight.
    const u32 alpha = color >> 24;
    const u32 textColor[CHANNELS] = {color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF};
    Color result;
    result.alpha = grey <= thresholds[0]  ? 0
                   : grey < thresholds[1] ? alpha * (grey - thresholds[0]) / (thresholds[1] - thresholds[0])
                                          : alpha;
    for (u32 i = 0; i < CHANNELS; ++i) {
        const u32 edgeColor =
            textColor[i] * std::min(thresholds[1], thresholds[2]) / std::max<u32>(1, thresholds[2]);
        const u32 brightestOther = std::max(textColor[(i + 1) % CHANNELS], textColor[(i + 2) % CHANNELS]);
        const u32 highlight = std::min(255u, (5 * textColor[i] + brightestOther) / 3);
        result.channels[i] =
            grey <= thresholds[1]   ? edgeColor
            : grey <= thresholds[2] ? Interpolate(edgeColor, textColor[i], grey, thresholds[1], thresholds[2])
            : grey < thresholds[3]  ? Interpolate(textColor[i], highlight, grey, thresholds[2], thresholds[3])
                                    : highlight;
    }
    return result;
}

static Color BlendOverBlack(Color color, u32 blackAlpha) {
    const u32 alpha = 255 - (255 - blackAlpha) * (255 - color.alpha) / 255;
    for (u32 & channel : color.channels) channel = alpha ? channel * color.alpha / alpha : channel;
    color.alpha = alpha;
    return color;
}

static FontPixelProc s_pixelProc = [](GrFormat format, u32 argb) {
    return ImgFmtConvertPixel(format, GR_FORMAT_ARGB8888, argb);
};

FontPixelProc FontSetPixelProc(FontPixelProc proc) { return std::exchange(s_pixelProc, proc); }

static u32 ToPixel(GrFormat format, const Color & color) {
    return s_pixelProc(format, color.alpha << 24 | color.channels[2] << 16 | color.channels[1] << 8 |
                                   color.channels[0]);
}

static void BuildRamp(Ramp * ramp) {
    const RampKey & key = ramp->key;
    Color shades[FONT_RAMP_GREYS];
    for (u32 i = 0; i < FONT_RAMP_GREYS; ++i) {
        shades[i] = ShadeGrey(i, key.color, key.thresholds.value);
        ramp->entries[FONT_RAMP_NORMAL + i] = ToPixel(key.format, shades[i]);
    }
    for (u32 blackLevel = 0; blackLevel < FONT_RAMP_BLACKS; ++blackLevel) {
        const u32 blackAlpha = shades[blackLevel * FONT_RAMP_GREYS / FONT_RAMP_BLACKS].alpha;
        u32 * entries = ramp->entries + FONT_RAMP_BLENDED_BLACK + blackLevel * FONT_RAMP_GREYS;
        for (u32 i = 0; i < FONT_RAMP_GREYS; ++i)
            entries[i] = ToPixel(key.format, BlendOverBlack(shades[i], blackAlpha));
    }
}

const u32 * FontGetRamp(GrFormat format, u32 color, const FontThresholds & thresholds) {
    const RampKey key = {format, color, thresholds};
    Ramp * ramp = GetRamps().Find(key);
    if (!ramp) {
        ramp = new Ramp{key};
        BuildRamp(ramp);
        GetRamps().Add(ramp);
    }
    ramp->unusedFrames = 0;
    return ramp->entries;
}

void FontPurgeRamps() {
    for (Ramp * ramp : GetRamps()) {
        if (++ramp->unusedFrames <= MAX_UNUSED_FRAMES) continue;
        GetRamps().Remove(ramp);
        delete ramp;
    }
}

void FontClearRamps() {
    for (Ramp * ramp : GetRamps()) {
        GetRamps().Remove(ramp);
        delete ramp;
    }
}

u32 FontRampCount() { return GetRamps().Count(); }
