// Run-length encoded glyphs: encoded glyphs decode unchanged, and damaged data is rejected.
#include "engine/gr/fnt/fntrle.h"
#include "testlib/fuzz.h"

// Encodes random glyphs into one buffer and decodes them again, compares fixed bytes with known
// pixels, and feeds arbitrary bytes to the parser. FontRleParse has to come first: it returns the
// offset behind the glyph, or 0 if the data is rejected, and fills the FontGlyph that
// FontRleDecode works from. Both buffers of the decoder are made longer than their contents, the
// input by FONT_GLYPH_DATA_PAD and the output by FONT_GLYPH_SLACK.
static constexpr u8 GREYS[] = {0x00, 0x66, 0x79, 0x8D, 0x97, 0xA5, 0xAF, 0xBD,
                               0xC6, 0xCE, 0xD6, 0xDE, 0xE7, 0xEF, 0xF7, 0xFF};

struct GlyphImage {
    u32 top, width, height;
    std::vector<u8> pixels;
};

static GlyphImage MakeRandomGlyph(TestRandom & random) {
    GlyphImage image = {random.Below(128),
                        1 + random.Below(random.OneIn(20) ? 128 : 24),
                        1 + random.Below(random.OneIn(20) ? 128 : 24),
                        {}};
    const bool isGrey = random.OneIn(2);
    while (image.pixels.size() < image.width * image.height) {
        const u8 grey = isGrey && random.OneIn(2) ? GREYS[random.Below(16)] : random.OneIn(2) ? 0 : 255;
        // Runs are mostly 1 to 3 pixels, but one in four can reach 70, so both short and long run
        // lengths are encoded. The last run may pass the end of the image and is cut below.
        image.pixels.resize(image.pixels.size() + 1 + random.Below(random.OneIn(4) ? 70 : 3), grey);
    }
    image.pixels.resize(image.width * image.height);
    return image;
}

TEST(FontRle, RoundTrip) {
    TestRandom random;
    std::vector<GlyphImage> images;
    TArray<u8> data;
    for (u32 i = 0; i < 3000; ++i) {
        images.push_back(MakeRandomGlyph(random));
        const GlyphImage & image = images.back();
        FontRleEncode(image.top, image.width, image.height, image.pixels.data(), &data);
    }
    // Taken before the padding is added, because the parser must be told the size of the real data
    // only.
    const u32 bytes = data.Count();
    data.SetCountZero(bytes + FONT_GLYPH_DATA_PAD);
    u32 offset = 0;
    for (const GlyphImage & image : images) {
        FontGlyph glyph;
        offset = FontRleParse(data.Data(), bytes, offset, &glyph);
        ASSERT_NE(offset, 0u);
        ASSERT_EQ(glyph.top, image.top);
        ASSERT_EQ(glyph.width, image.width);
        ASSERT_EQ(glyph.height, image.height);
        std::vector<u8> pixels(image.pixels.size() + FONT_GLYPH_SLACK);
        FontRleDecode(data.Data(), glyph, pixels.data());
        pixels.resize(image.pixels.size());
        ASSERT_EQ(pixels, image.pixels);
    }
    EXPECT_EQ(offset, bytes);
}

TEST(FontRle, MatchesStoredBytes) {
    std::vector<u8> blackAndWhite(17, 0);
    blackAndWhite.resize(20, 255);
    const struct {
        std::vector<u8> data;
        u32 top;
        std::vector<u8> pixels;  // empty: the data must be rejected
    } cases[] = {
        {{0x00, 0x10, 0x0F}, 0, {255}},                         // one white pixel
        {{0x1A, 0x2B, 0x00, 0x1F, 0x02}, 10, {blackAndWhite}},  // values from 8 on take two nibbles
        {{0x00, 0x20, 0x00}, 0, {}},                            // an invalid run type
        {{0x00, 0x00, 0x01}, 0, {}},                            // a run longer than the glyph
        {{0x07, 0x10}, 0, {}},                                  // truncated
    };
    for (const auto & test : cases) {
        std::vector<u8> data = test.data;
        const u32 bytes = static_cast<u32>(data.size());
        data.resize(bytes + FONT_GLYPH_DATA_PAD);
        FontGlyph glyph;
        // Each case holds a single glyph, so an accepted one ends exactly at the size of the data.
        ASSERT_EQ(FontRleParse(data.data(), bytes, 0, &glyph), test.pixels.empty() ? 0 : bytes);
        if (test.pixels.empty()) continue;
        EXPECT_EQ(glyph.top, test.top);
        std::vector<u8> pixels(u32{glyph.width} * glyph.height + FONT_GLYPH_SLACK);
        FontRleDecode(data.data(), glyph, pixels.data());
        pixels.resize(u32{glyph.width} * glyph.height);
        EXPECT_EQ(pixels, test.pixels);
    }
}

FUZZ_TARGET(FontRange) {
    const u32 size = static_cast<u32>(bytes);
    TArray<u8> padded;
    padded.AddArray(data, size);
    padded.SetCountZero(size + FONT_GLYPH_DATA_PAD);
    // Without spare capacity, a read past the padding leaves the allocation, where a memory
    // checker can notice it.
    padded.SetCapacity(padded.Count());
    FontGlyph glyph;
    for (u32 offset = 0; offset < size;) {
        // The parser gets the unpadded input, so it may not rely on the padding, unlike the
        // decoder.
        const u32 nextOffset = FontRleParse(data, size, offset, &glyph);
        if (!nextOffset) break;
        // An offset that did not grow would keep this loop running forever.
        ASSERT_GT(nextOffset, offset);
        std::vector<u8> pixels(u32{glyph.width} * glyph.height + FONT_GLYPH_SLACK);
        FontRleDecode(padded.Data(), glyph, pixels.data());
        offset = nextOffset;
    }
}
