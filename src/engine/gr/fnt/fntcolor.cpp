#include "engine/gr/fnt/fntcolor.h"
#include "base/rtl/hash.h"
#include "engine/gr/img/imgfmt.h"

namespace {

constexpr u32 MAX_AGE = 6000;  // frames
constexpr u32 CHANNELS = 3;    // blue, green, red

struct RampKey {
    GrFormat format;
    u32 color;
    FontThresholds thresholds;
    bool operator==(const RampKey &) const = default;
};
u32 HashKey(const RampKey & key) { return HashBytes(&key, sizeof(key)); }

struct Ramp {
    RampKey key;
    u32 age = 0;
    THashLink link = {};
    u32 entries[FONT_RAMP_ENTRIES];
};
using RampTable = THash<Ramp, &Ramp::link, &Ramp::key>;

struct Color {  // with its opacity, 0 to 255 each
    u32 channels[CHANNELS];
    u32 alpha;
};

}  // namespace

static RampTable & Ramps() {
    static RampTable s_ramps;
    return s_ramps;
}

// From a at `first` to b at `last`, in whole steps.
static u32 Blend(u32 a, u32 b, u32 value, u32 first, u32 last) {
    const i32 change = static_cast<i32>(b) - static_cast<i32>(a);
    return static_cast<u32>(static_cast<i32>(a) +
                            change * static_cast<i32>(value - first) / static_cast<i32>(last - first));
}

static Color ColorOfGrey(u32 grey, u32 color, const u8 (&t)[4]) {
    const u32 alpha = color >> 24;
    const u32 text[CHANNELS] = {color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF};
    Color result;
    result.alpha = grey <= t[0] ? 0 : grey < t[1] ? alpha * (grey - t[0]) / (t[1] - t[0]) : alpha;
    for (u32 i = 0; i < CHANNELS; ++i) {
        const u32 dark = text[i] * std::min(t[1], t[2]) / std::max<u32>(1, t[2]);
        const u32 others = std::max(text[(i + 1) % CHANNELS], text[(i + 2) % CHANNELS]);
        const u32 light = std::min(255u, (5 * text[i] + others) / 3);
        result.channels[i] = grey <= t[1]   ? dark
                             : grey <= t[2] ? Blend(dark, text[i], grey, t[1], t[2])
                             : grey < t[3]  ? Blend(text[i], light, grey, t[2], t[3])
                                            : light;
    }
    return result;
}

static Color OverBlack(Color color, u32 black) {
    const u32 alpha = 255 - (255 - black) * (255 - color.alpha) / 255;
    for (u32 & channel : color.channels) channel = alpha ? channel * color.alpha / alpha : channel;
    color.alpha = alpha;
    return color;
}

static FontPixelProc s_toPixel = [](GrFormat format, u32 argb) {
    return ImgFmtConvertPixel(format, GR_FORMAT_ARGB8888, argb);
};

FontPixelProc FontSetPixelProc(FontPixelProc proc) { return std::exchange(s_toPixel, proc); }

static u32 ToPixel(GrFormat format, const Color & color) {
    return s_toPixel(format, color.alpha << 24 | color.channels[2] << 16 | color.channels[1] << 8 |
                                 color.channels[0]);
}

static void BuildRamp(Ramp * ramp) {
    const RampKey & key = ramp->key;
    Color greys[FONT_RAMP_GREYS];
    for (u32 i = 0; i < FONT_RAMP_GREYS; ++i) {
        greys[i] = ColorOfGrey(i, key.color, key.thresholds.value);
        ramp->entries[FONT_RAMP_NORMAL + i] = ToPixel(key.format, greys[i]);
    }
    for (u32 black = 0; black < FONT_RAMP_BLACKS; ++black) {
        const u32 strength = greys[black * FONT_RAMP_GREYS / FONT_RAMP_BLACKS].alpha;
        u32 * entries = ramp->entries + FONT_RAMP_BLENDED_BLACK + black * FONT_RAMP_GREYS;
        for (u32 i = 0; i < FONT_RAMP_GREYS; ++i)
            entries[i] = ToPixel(key.format, OverBlack(greys[i], strength));
    }
}

const u32 * FontGetRamp(GrFormat format, u32 color, const FontThresholds & thresholds) {
    const RampKey key = {format, color, thresholds};
    Ramp * ramp = Ramps().Find(key);
    if (!ramp) {
        ramp = new Ramp{key};
        BuildRamp(ramp);
        Ramps().Add(ramp);
    }
    ramp->age = 0;
    return ramp->entries;
}

void FontPurgeRamps() {
    for (Ramp * ramp : Ramps()) {
        if (++ramp->age <= MAX_AGE) continue;
        Ramps().Remove(ramp);
        delete ramp;
    }
}

void FontClearRamps() {
    for (Ramp * ramp : Ramps()) {
        Ramps().Remove(ramp);
        delete ramp;
    }
}

u32 FontRampCount() { return Ramps().Count(); }
