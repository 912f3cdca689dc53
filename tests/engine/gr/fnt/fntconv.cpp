// Conversion of grey glyph images to coloured pixels: text effects and colour ramps.
#include "engine/gr/fnt/fntconv.h"
#include "engine/gr/fnt/fntcolor.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/img/imgfmt.h"
#include "testlib/test.h"

// Compares FontConvert with a slow reference that works out each pixel by itself, and checks the
// colour ramps that turn its results into pixels. CalcExpected builds a ramp index from a grey and
// its neighbours, which At reads as 0 outside the image, so effects need no special case at the
// edges. The ramp tests share the cache behind FontGetRamp and therefore empty it with
// FontClearRamps when they end; the test that counts ramps relies on that.
static u32 At(const FontGreyImage & greys, i32 x, i32 y) {
    return x < 0 || y < 0 || x >= greys.Width() || y >= greys.Height() ? 0 : *greys.At(x, y);
}

// Adds up a square that includes the pixel itself: 9 pixels for radius 1, 25 for radius 2.
static u32 SumAround(const FontGreyImage & greys, i32 x, i32 y, i32 radius) {
    u32 sum = 0;
    for (i32 dy = -radius; dy <= radius; ++dy) {
        for (i32 dx = -radius; dx <= radius; ++dx) sum += At(greys, x + dx, y + dy);
    }
    return sum;
}

// Returns an index into the ramp: the grey of the text in the low 8 bits and above them the
// strength of the black behind it, from 0 for none to 16. Any black at all gives at least 1. An
// outline pixel with a single neighbour of 255 has 255 / 2 = 127, so its level is 1 + 127 / 16 = 8
// and its index 8 * 256 + grey.
static u32 CalcExpected(const FontGreyImage & greys, i32 x, i32 y, u32 effect) {
    const u32 grey = At(greys, x, y);
    const auto overBlack = [=](u32 black) {
        return (black ? 1 + std::min(255u, black) / 16 : 0) * 256 + grey;
    };
    switch (effect) {
    case GR_FONT_BOLD: return std::max(grey, At(greys, x - 1, y));
    case GR_FONT_INVERSE: return 255 - grey;
    case GR_FONT_OUTLINE: return overBlack(SumAround(greys, x, y, 1) / 2);
    case GR_FONT_SHADOW: return overBlack(At(greys, x - 1, y - 1));
    case GR_FONT_SHADOW_ABOVE: return overBlack(At(greys, x + 1, y + 1));
    case GR_FONT_GLOW: return overBlack(SumAround(greys, x, y, 2) / 12);
    default: return grey;
    }
}

TEST(FontConvert, EffectsMatchReference) {
    static constexpr u32 effects[] = {0,
                                      GR_FONT_BOLD,
                                      GR_FONT_INVERSE,
                                      GR_FONT_OUTLINE,
                                      GR_FONT_SHADOW,
                                      GR_FONT_SHADOW_ABOVE,
                                      GR_FONT_GLOW,
                                      GR_FONT_BOLD | GR_FONT_OUTLINE};
    u32 ramp[FONT_RAMP_ENTRIES];
    // Entries differ in their low 16 bits, so pixels of 2 or 4 bytes reveal a wrong index. In one
    // byte, entries 256 apart look the same (5 and 261 both end in 12), so there only the grey is
    // checked.
    for (u32 i = 0; i < FONT_RAMP_ENTRIES; ++i) ramp[i] = i * 0x01010101 + 7;
    TestRandom random;
    for (u32 round = 0; round < 300; ++round) {
        const i32 width = 1 + static_cast<i32>(random.Below(100)),
                  height = 1 + static_cast<i32>(random.Below(20));
        FontGreyImage greys[2] = {{width, height}, {width / 2 + 1, height / 2 + 1}};
        for (FontGreyImage & level : greys) {
            for (i32 i = 0; i < level.Width() * level.Height(); ++i) {
                // Most pixels stay 0, so that effects meet empty surroundings as well as text.
                if (random.OneIn(12))
                    *level.At(i % level.Width(), i / level.Width()) = static_cast<u8>(random.Next());
            }
        }
        // Formats of 1 or 4 bytes per pixel support only some effects and ignore the others.
        const u32 bytes = 1u << random.Below(3), effect = effects[random.Below(ArrayLength(effects))];
        // Two effects at once are not a power of two, so bold with outline is expected to come out
        // as plain text even at 2 bytes per pixel.
        const bool isKnown = effect == 0 || effect == GR_FONT_INVERSE || effect == GR_FONT_SHADOW ||
                             (bytes == 2 && MathIsPow2(effect));
        // Starts at any column and converts up to the right edge, at least one column.
        const i32 left = static_cast<i32>(random.Below(static_cast<u32>(width))), columns = width - left;
        // A random position in a page of two levels.
        const Coord2u destPosition = {random.Below(9), random.Below(9)};
        const u32 pageWidth = destPosition.x + static_cast<u32>(columns) + 1 + random.Below(9);
        std::vector<u8> pixels[2];
        u8 * levels[2];
        for (u32 i = 0; i < 2; ++i) {
            pixels[i].resize(usize{std::max(1u, pageWidth >> i)} * (destPosition.y + 22) * bytes);
            levels[i] = pixels[i].data();
        }
        // The accelerator flag is added to each effect but left out of the expected value: it must
        // not change any pixel.
        FontConvert(greys, left, columns, effect | GR_FONT_ACCELERATOR, ramp, {levels, 2, pageWidth, bytes},
                    destPosition);
        for (u32 i = 0; i < 2; ++i) {
            const u32 pitch = std::max(1u, pageWidth >> i);
            for (i32 y = 0; y < greys[i].Height(); ++y) {
                // The smaller level halves position and size, but a single column stays one column
                // instead of vanishing.
                for (i32 x = 0; x < std::max(1, columns >> i); ++x) {
                    const u32 expected =
                        ramp[CalcExpected(greys[i], (left >> i) + x, y, isKnown ? effect : 0)];
                    const auto pixel = ((destPosition.y >> i) + static_cast<u32>(y)) * pitch +
                                       (destPosition.x >> i) + static_cast<u32>(x);
                    ASSERT_EQ(memcmp(levels[i] + pixel * bytes, &expected, bytes), 0)
                        << effect << ' ' << bytes << ' ' << x << ' ' << y << ' ' << i;
                }
            }
        }
    }
}

TEST(FontRamp, LinearFontUsesTextColor) {
    static constexpr u32 COLOR = 0xC0FF8020;
    const u32 * ramp = FontGetRamp(GR_FORMAT_ARGB8888, COLOR, {{0, 255, 255, 255}});
    for (u32 i = 0; i < 256; ++i) {
        ASSERT_EQ(ramp[i], (0xC0 * i / 255) << 24 | (COLOR & 0xFFFFFF));
        ASSERT_EQ(ramp[FONT_RAMP_BLENDED_BLACK + i], ramp[i]);  // text without any black behind it
    }
    // No text over the darkest shadow, which is as opaque as grey 240 of the text.
    EXPECT_EQ(ramp[16 * 256], (0xC0u * 240 / 255) << 24);
    // Asking again with the same arguments has to return the same ramp, not a second copy.
    EXPECT_EQ(FontGetRamp(GR_FORMAT_ARGB8888, COLOR, {{0, 255, 255, 255}}), ramp);
    FontClearRamps();
}

TEST(FontRamp, PixelConversionCanBeReplaced) {
    // Mixing format and colour into the result shows with one entry that both reach the procedure.
    const FontPixelProc previous = FontSetPixelProc([](GrFormat format, u32 argb) { return format ^ argb; });
    EXPECT_EQ(FontGetRamp(GR_FORMAT_RGB565, 0xFF102030, FONT_LINEAR_THRESHOLDS)[255], 0xFF102030 ^ 5u);
    // The ramps have to go as well, or later calls could get one made with the replaced procedure.
    FontSetPixelProc(previous);
    FontClearRamps();
}

TEST(FontRamp, ShadingIsDarkAtEdgeAndLightInHighlight) {
    const u32 * ramp = FontGetRamp(GR_FORMAT_ARGB8888, 0xFF804020, {{20, 100, 200, 250}});
    EXPECT_EQ(ramp[20] >> 24, 0u);
    // Opacity rises between the first two thresholds: (60 - 20) / (100 - 20) * 255 is 127.5, cut
    // to 127.
    EXPECT_EQ(ramp[60] >> 24, 127u);
    EXPECT_EQ(ramp[100], 0xFF402010);  // half as bright, as 100 is half of 200
    EXPECT_EQ(ramp[200], 0xFF804020);
    EXPECT_EQ(ramp[250], 0xFFEA9560);
    FontClearRamps();
}

TEST(FontRamp, UnusedRampsAreFreed) {
    FontGetRamp(GR_FORMAT_ARGB4444, 0xFFFFFFFF, {{0, 255, 255, 255}});
    FontGetRamp(GR_FORMAT_ARGB4444, 0xFF000000, {{0, 255, 255, 255}});
    // Neither ramp is old enough to be freed after 6000 purges. Asking for the white one renews
    // it, so the next purge removes only the black one.
    for (u32 frame = 0; frame < 6000; ++frame) FontPurgeRamps();
    FontGetRamp(GR_FORMAT_ARGB4444, 0xFFFFFFFF, {{0, 255, 255, 255}});
    EXPECT_EQ(FontRampCount(), 2u);
    FontPurgeRamps();
    EXPECT_EQ(FontRampCount(), 1u);
    FontClearRamps();
    EXPECT_EQ(FontRampCount(), 0u);
}
