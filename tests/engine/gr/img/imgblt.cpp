/*
 * Checks pixel conversion, blending, palettes, mip chains and block compression by comparing a
 * call on a whole image with the same result worked out in smaller or slower steps. Levels owns
 * the buffers, Convert runs one plain conversion on them, and TableEntry and MixByFlags model the
 * blending arithmetic in scalar code. The block tests decode to ARGB and compare pixels where
 * several encodings can show the same colours. Where a call overwrites its destination, the
 * starting bytes are copied or decoded first, because the expected result depends on them.
 */
#include "engine/gr/img/imgblt.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgpal.h"
#include "pixels.h"
#include "testlib/test.h"
#include <cmath>

namespace {

// An image whose levels are allocated separately, so that the address sanitizer catches any access outside them.
struct Levels {
    GrFormat format;
    Coord2u dims;
    std::vector<std::vector<u8>> bytes;
    // Points into the buffers of bytes, one pointer per level, in the form that ImgBlt takes.
    // Copying the struct copies these pointers too, so the copy's bits still lead to the
    // original's buffers until they are set again.
    std::vector<u8 *> bits;

    // Level i gets exactly the size that ImgCalcFormatLevelSize gives for it. The inner vectors
    // must not be resized afterwards, or the pointers in bits would dangle.
    Levels(GrFormat format_, Coord2u dims_, u32 count)
        : format(format_), dims(dims_), bytes(count), bits(count) {
        for (u32 i = 0; i < count; i++) {
            bytes[i].resize(ImgCalcFormatLevelSize(format, dims, i));
            bits[i] = bytes[i].data();
        }
    }
    // Only level 0 is random. The smaller levels are derived from it, so the chain is consistent,
    // which the rectangle tests need when they compare it with a rebuilt one.
    void FillWithMips(TestRandom & random) {
        random.Fill(bits[0], bytes[0].size());
        ImgMipGenerate(bits.data(), format, dims, 1, static_cast<u32>(bits.size()));
    }
};

// Converts level 0 only and requires a result of 1, which rules out conversions that report 2. The
// fatal assertion leaves just this helper, so the calling test runs on after a failure.
void Convert(Levels & dest, const Levels & source, u32 flags = 0) {
    ASSERT_EQ(ImgBlt({.bits = dest.bits.data(), .format = dest.format},
                     {.bits = source.bits.data(), .format = source.format}, dest.dims, 1, flags),
              1u);
}

// Share of an 8-bit value at a weight from 0 to 15. From weight 8 up it is the value minus the
// share of the opposite weight, so TableEntry(w, v) + TableEntry(15 - w, v) is v again in spite of
// rounding. For v = 100, weight 3 gives 308 / 15 = 20 and weight 12 gives 100 - 20 = 80. Blending
// two equal colours therefore leaves them unchanged, and the two shares of a blend add up to at
// most 255.
u32 TableEntry(u32 weight, u32 value) {
    return weight < 8 ? (value * weight + 8) / 15 : value - (value * (15 - weight) + 8) / 15;
}

}  // namespace

TEST(ImgBlt, WideningIsReversible) {
    for (GrFormat format : {GR_FORMAT_ARGB4444, GR_FORMAT_ARGB1555, GR_FORMAT_RGB565, GR_FORMAT_RGB555}) {
        // 256 x 256 pixels have room for each of the 65536 values of a 16-bit format, so the round
        // trip is exhaustive.
        Levels all(format, {256, 256}, 1), wide(ARGB, {256, 256}, 1), back(format, {256, 256}, 1);
        u16 * values = reinterpret_cast<u16 *>(all.bits[0]);
        // RGB555 stores nothing in bit 15, so the way back through ARGB could not restore it. With
        // the bit cleared, the image holds the 32768 remaining values twice.
        for (u32 i = 0; i < 65536; i++)
            values[i] = static_cast<u16>(format == GR_FORMAT_RGB555 ? i & 0x7FFF : i);
        Convert(wide, all);
        Convert(back, wide);
        EXPECT_EQ(all.bytes, back.bytes) << format;
        // Two errors that cancel out would pass the round trip, so the wide pixels are also
        // sampled against the single-pixel function.
        for (u32 i = 0; i < 65536; i += 77)
            ASSERT_EQ(reinterpret_cast<u32 *>(wide.bits[0])[i], ImgFmtConvertPixel(ARGB, format, values[i]));
    }
}

// Whole rows are converted with SIMD instructions, single pixels with scalar code. Rows may start unaligned and have
// padding.
TEST(ImgBlt, RowConversionMatchesSinglePixels) {
    TestRandom random;
    u32 palette[256];
    random.Fill(palette, sizeof palette);
    // Tells which pairs the loop below tests. A pair needs ARGB on one side or equal formats; R32F
    // on either side is skipped, and so is blending ARGB into VU88.
    auto hasConverter = [](GrFormat dest, GrFormat source, u32 flags) {
        if (dest == GR_FORMAT_R32F || source == GR_FORMAT_R32F) return false;
        if (flags && source == ARGB && dest == GR_FORMAT_VU88) return false;
        return dest == ARGB || source == ARGB || dest == source;
    };
    // The remainder picks the destination and the quotient the source, so each pair comes up 20
    // times with new sizes and offsets. This relies on the uncompressed formats being numbered
    // from 0 up to GR_FORMAT_DXT1.
    for (u32 i = 0; i < 20 * GR_FORMAT_DXT1 * GR_FORMAT_DXT1; i++) {
        const auto dest = static_cast<GrFormat>(i % GR_FORMAT_DXT1),
                   source = static_cast<GrFormat>(i / GR_FORMAT_DXT1 % GR_FORMAT_DXT1);
        u32 flags = random.OneIn(2) ? GR_BLT_ALPHA_BLEND : 0;
        if (!hasConverter(dest, source, flags)) continue;
        Coord2u dims = {1 + random.Below(150), 1 + random.Below(3)};
        // Padding is counted in bytes and need not be a multiple of the pixel size, so later rows
        // can be aligned differently from the first. With 5 pixels of 2 bytes and padding 3, the
        // pitch is 13 and the second row starts 13 bytes after the first.
        u32 lead = random.Below(32), padding = random.OneIn(2) ? 1 + random.Below(9) : 0;
        u32 destBytes = ImgFmtGetBitCount(dest) / 8, sourceBytes = ImgFmtGetBitCount(source) / 8;
        u32 destPitch = dims.x * destBytes + padding, sourcePitch = dims.x * sourceBytes + padding;
        std::vector<u8> from(lead + sourcePitch * dims.y), rows(lead + destPitch * dims.y);
        random.Fill(from.data(), from.size());
        random.Fill(rows.data(), rows.size());
        // Both results start from the same random bytes. Blending reads the old destination, and
        // the final comparison includes the lead and the padding, so a conversion that changes
        // bytes between its rows is caught.
        std::vector<u8> pixels = rows;
        u8 * to = &rows[lead];
        const u8 * sourceBits = &from[lead];
        ImgBlt({.bits = &to, .palette = palette, .format = dest, .pitches = &destPitch},
               {.bits = &sourceBits, .palette = palette, .format = source, .pitches = &sourcePitch}, dims, 1,
               flags);
        // Repeats the work as 1 x 1 images, which need no pitch. The pointers used for the whole
        // image are moved to one pixel after another, with the destination now in the untouched
        // copy.
        for (u32 pixel = 0; pixel < dims.x * dims.y; pixel++) {
            u32 x = pixel % dims.x, y = pixel / dims.x;
            to = &pixels[lead + y * destPitch + x * destBytes];
            sourceBits = &from[lead + y * sourcePitch + x * sourceBytes];
            ImgBlt({.bits = &to, .palette = palette, .format = dest},
                   {.bits = &sourceBits, .palette = palette, .format = source}, {1, 1}, 1, flags);
        }
        ASSERT_EQ(rows, pixels) << dest << " <- " << source << " flags " << flags << ", " << dims.x << " x "
                                << dims.y << " at " << lead << ", padding " << padding;
    }
}

TEST(ImgBlt, BlendsWithFourBitAlpha) {
    // The 65536 pixels combine all 256 source greys, taken from the low byte of i, with all 256
    // destination greys, taken from its high byte.
    Levels source(ARGB, {256, 256}, 1), dest(ARGB, {256, 256}, 1);
    u32 * over = reinterpret_cast<u32 *>(source.bits[0]);
    u32 * under = reinterpret_cast<u32 *>(dest.bits[0]);
    for (u32 weight = 0; weight < 16; weight++) {
        for (u32 i = 0; i < 65536; i++) {
            // A 4-bit weight times 17 is an alpha with two equal hex digits, such as 0xCC for 12,
            // so reducing it to 4 bits loses nothing.
            over[i] = weight * 17 << 24 | (i & 255) * 0x010101;
            // The destination has to be filled again for each weight because the previous blend
            // overwrote it.
            under[i] = 0x80000000 | (i >> 8) * 0x010101;
        }
        Convert(dest, source, GR_BLT_ALPHA_BLEND);
        // The result has the greater of the two alphas: 0x80 stays up to weight 7 (0x77) and gives
        // way from weight 8 (0x88). For the colour, weight 3 with source 100 over 200 gives 20 +
        // 160 = 180.
        for (u32 i = 0; i < 65536; i++)
            ASSERT_EQ(under[i],
                      std::max(weight * 17, 0x80u) << 24 |
                          (TableEntry(weight, i & 255) + TableEntry(15 - weight, i >> 8)) * 0x010101)
                << weight << " " << i;
    }
}

TEST(ImgBlt, ConvertsKnownPixels) {
    struct {
        GrFormat dest, source;
        // Both hold a pixel in their low bytes and are accessed through byte pointers, which needs
        // a little-endian machine. Widening repeats the high bits, so 5-bit 16 becomes 0x84 and
        // 6-bit 32 becomes 0x82. Narrowing rounds: in 0xFF030104, red 3 falls to 0 and blue 4
        // rises to 1. The floats 0.5, -1 and NaN give 0x7F, 0 and 0, so 127.5 is cut off, not
        // rounded up.
        u32 in, out;
    } cases[] = {
        {ARGB, GR_FORMAT_ARGB4444, 0xF8C4, 0xFF88CC44}, {ARGB, GR_FORMAT_RGB565, 0x8410, 0xFF848284},
        {ARGB, GR_FORMAT_VU88, 0x7F80, 0xFF00FFFF},     {GR_FORMAT_VU88, ARGB, 0xFF00FFFF, 0x7F80},
        {GR_FORMAT_RGB565, ARGB, 0xFF030104, 0x0001},   {GR_FORMAT_ARGB1555, ARGB, 0x7FFFFFFF, 0x7FFF},
        {GR_FORMAT_L8, ARGB, 0x00FFFFFF, 0xFF},         {GR_FORMAT_AL88, ARGB, 0x12777777, 0x1277},
        {ARGB, GR_FORMAT_R32F, 0x3F000000, 0xFF7F7F7F}, {ARGB, GR_FORMAT_R32F, 0xBF800000, 0xFF000000},
        {ARGB, GR_FORMAT_R32F, 0x7FC00000, 0xFF000000},
    };
    for (const auto & c : cases) {
        // Cleared because narrow formats store only one or two bytes, while the comparison takes
        // all four.
        u32 out = 0;
        u8 * to = reinterpret_cast<u8 *>(&out);
        const u8 * from = reinterpret_cast<const u8 *>(&c.in);
        ImgBlt({.bits = &to, .format = c.dest}, {.bits = &from, .format = c.source}, {1, 1});
        EXPECT_EQ(out, c.out) << c.dest << " <- " << c.source;
    }
    // The refused conversion must return 0 without touching a pixel, as there is no memory behind
    // these null levels.
    u8 * nothing = nullptr;
    EXPECT_VERIFY(EXPECT_EQ(
        ImgBlt({.bits = &nothing, .format = GR_FORMAT_R32F}, {.bits = &nothing, .format = ARGB}, {1, 1}),
        0u));
}

TEST(ImgBlt, LongestMipChainIsConverted) {
    constexpr Coord2u DIMS = {32768, 1};
    // MAX_LEVEL_COUNT levels are allocated, but the call converts ImgCalcLevelCount(DIMS) of them.
    // The marked last level is reached only if the two counts agree. Halving 32768 down to 1 makes
    // 16 levels.
    Levels source(GR_FORMAT_L8, DIMS, MAX_LEVEL_COUNT), dest(GR_FORMAT_RGB888, DIMS, MAX_LEVEL_COUNT);
    source.bytes.back()[0] = 77;
    // Neither side is ARGB, and the call is expected to report 2, unlike the conversions done with
    // Convert.
    EXPECT_EQ(ImgBlt({.bits = dest.bits.data(), .format = dest.format},
                     {.bits = source.bits.data(), .format = source.format}, DIMS, ImgCalcLevelCount(DIMS)),
              2u);
    EXPECT_EQ(dest.bytes.back(), (std::vector<u8>{77, 77, 77}));
}

TEST(ImgBlt, LargeImagesAreConvertedInBands) {
    TestRandom random;
    // A height of 130 is 32 rows of blocks and 2 pixel rows, so the last row of blocks is only
    // half covered by the image.
    Levels source(GR_FORMAT_RGB565, {1000, 130}, 1), blocks(GR_FORMAT_DXT5, {1000, 130}, 1),
        direct(GR_FORMAT_DXT5, {1000, 130}, 1), wide(ARGB, {1000, 130}, 1);
    random.Fill(source.bits[0], source.bytes[0].size());
    EXPECT_EQ(ImgBlt({.bits = blocks.bits.data(), .format = GR_FORMAT_DXT5},
                     {.bits = source.bits.data(), .format = GR_FORMAT_RGB565}, source.dims),
              2u);
    // The reference goes through a complete ARGB image in two separate calls. Equal bytes mean
    // that the single call leaves no trace of how it divides the work.
    Convert(wide, source);
    Convert(direct, wide);
    EXPECT_EQ(blocks.bytes, direct.bytes);
}

TEST(ImgBlt, InversePaletteFindsNearestEntry) {
    // An empty colour cell uses the entry nearest to its centre, which may be this much farther away.
    constexpr f64 CELL = 56;
    TestRandom random;
    u32 palette[256];
    // Squared distance over red, green and blue; the loop stops before alpha at bit 24. Channels
    // are subtracted as signed numbers because the difference can be negative.
    auto distanceTo = [&](u32 i, u32 color) {
        u32 distance = 0;
        for (u32 c = 0; c < 24; c += 8) {
            i32 d = static_cast<i32>(palette[i] >> c & 0xFF) - static_cast<i32>(color >> c & 0xFF);
            distance += static_cast<u32>(d * d);
        }
        return distance;
    };
    // With few clusters the same colours repeat, and large parts of the colour space have no entry
    // near them. With 256 the random palette stays as it is.
    for (u32 clusters : {1u, 5u, 40u, 256u}) {
        for (u32 i = 0; i < 256; i++) palette[i] = 0xFF000000 | static_cast<u32>(random.Next() & 0xFFFFFF);
        for (u32 i = clusters; i < 256; i++) palette[i] = palette[i % clusters];
        // From 7 on, odd entries get alpha 0x11. Their top bit is clear, which excludes them from
        // the search below. Entries 0 to 6 stay opaque, so there is a nearest entry to find in
        // each round.
        for (u32 i = 7; i < 256; i += 2) palette[i] = (palette[i] & 0xFFFFFF) | 0x11000000;
        // Turns alpha 0x11 into 0x10, which makes entry 7 the only one with the lowest alpha, and
        // the inverse palette must choose it as its transparent entry.
        palette[7] &= 0x10FFFFFF;
        const ImgInversePalette * inverse = ImgPalCreateInverse(palette);
        EXPECT_EQ(inverse->transparent, 7);
        for (u32 code = 0; code < 65536; code += 13) {
            u32 color = ImgFmtConvertPixel(ARGB, GR_FORMAT_RGB565, code);
            u32 nearest = 0, minDistance = ~0u;
            // The strict comparison keeps the first of several equal entries. Since colours repeat
            // here, the inverse palette has to prefer the lowest index too, or the equality below
            // would fail.
            for (u32 i = 0; i < 256; i++)
                if (palette[i] >> 31 && distanceTo(i, color) < minDistance) {
                    minDistance = distanceTo(i, color);
                    nearest = i;
                }
            ASSERT_TRUE(palette[inverse->entries[code]] >> 31);
            // 64 is a squared distance, so this covers colours at most 8 units away from an opaque
            // entry.
            if (minDistance <= 64)
                // The nearest entry is in the colour's own cell.
                ASSERT_EQ(inverse->entries[code], nearest) << std::hex << code;
            // Roots are taken because CELL is a length and cannot be added to squared distances.
            ASSERT_LE(std::sqrt(distanceTo(inverse->entries[code], color)), std::sqrt(minDistance) + CELL)
                << std::hex << code;
        }
        ImgPalDestroyInverse(inverse);
    }
}

TEST(ImgBlt, ConvertsBetweenPalettes) {
    // Entry i has red i in the first palette and red 255 - i in the second. Index 8 thus stands
    // for red 8, which the second palette holds at 247.
    u32 palettes[2][256];
    for (u32 i = 0; i < 256; i++) {
        palettes[0][i] = 0xFF000000 | i * 0x010000;
        palettes[1][i] = 0xFF000000 | (255 - i) * 0x010000;
    }
    u8 sourceIndex = 8, destIndex = 0;
    u8 * destBits = &destIndex;
    const u8 * sourceBits = &sourceIndex;
    auto convert = [&](const u32 * dest, const u32 * source) {
        return ImgBlt({.bits = &destBits, .palette = dest, .format = GR_FORMAT_P8},
                      {.bits = &sourceBits, .palette = source, .format = GR_FORMAT_P8}, {1, 1});
    };
    EXPECT_EQ(convert(palettes[1], palettes[0]), 2u);
    EXPECT_EQ(destIndex, 247);
    // With the same palette on both sides the index keeps its meaning, so it arrives unchanged and
    // the call reports 1 instead of 2.
    EXPECT_EQ(convert(palettes[0], palettes[0]), 1u);
    EXPECT_EQ(destIndex, 8);
}

// Copying a rectangle between complete mip chains must give the same levels as rebuilding the chain from level 0.
TEST(ImgBltRect, MatchesRebuiltMipChain) {
    TestRandom random;
    for (u32 i = 0; i < 400; i++) {
        GrFormat format = (GrFormat[]){ARGB, GR_FORMAT_RGB565, GR_FORMAT_L8, GR_FORMAT_DXT1,
                                       GR_FORMAT_DXT5}[random.Below(5)];
        u32 block = ImgFmtGetBlockSize(format).x;
        // Sides are 1 to 32 blocks long and a power of two, so the levels halve evenly until a
        // single block is left.
        Coord2u destDims = {block << random.Below(6), block << random.Below(6)};
        Coord2u sourceDims = {block << random.Below(6), block << random.Below(6)};
        u32 levels = std::min(ImgCalcLevelCount(destDims), ImgCalcLevelCount(sourceDims));
        // The copy also takes over the pointers: expected.bits lead into dest's buffers until they
        // are set again below, and nothing may be written through them before that.
        Levels dest(format, destDims, levels), source(format, sourceDims, levels), expected = dest;
        dest.FillWithMips(random);
        source.FillWithMips(random);

        // Returns a whole number of blocks from 0 to the full side, both included. A side of 16
        // with blocks of 4 gives 0, 4, 8, 12 or 16, so positions at the far edge and empty
        // rectangles occur as well.
        auto randomOffset = [&](u32 side) { return random.Below(side / block + 1) * block; };
        Coord2u pos = {randomOffset(destDims.x), randomOffset(destDims.y)};
        GrRectu rect = {randomOffset(sourceDims.x), randomOffset(sourceDims.y), 0, 0};
        rect.x1 = rect.x0 + randomOffset(2 * sourceDims.x);  // may extend past the source
        rect.y1 = rect.y0 + randomOffset(2 * sourceDims.y);
        // The source may lack a level.
        if (levels > 1 && random.OneIn(3)) source.bits[1 + random.Below(levels - 1)] = nullptr;
        // Even with a null source level, the call has to report 1 and leave the destination level
        // equal to the rebuilt one.
        EXPECT_EQ(ImgBltRect({.bits = dest.bits.data(), .format = format}, pos, destDims,
                             {.bits = source.bits.data(), .format = format}, rect, sourceDims, levels),
                  1u);

        // Level 0 is taken after the copy, so the rebuilt chain starts from the pixels that the
        // call produced. Whether these are the right ones is checked separately at the end.
        expected.bytes[0] = dest.bytes[0];
        for (u32 level = 0; level < levels; level++) expected.bits[level] = expected.bytes[level].data();
        ImgMipGenerate(expected.bits.data(), format, destDims, 1, levels);
        for (u32 level = 1; level < levels; level++) {
            Coord2u side = ImgCalcLevelDims(destDims, level);
            // In partial blocks, texels outside of the image may differ.
            if (side.x < block || side.y < block) break;
            ASSERT_EQ(dest.bytes[level], expected.bytes[level])
                << "format " << format << " level " << level << " pos " << pos.x << "," << pos.y << " rect "
                << rect.x0 << "," << rect.y0 << "-" << rect.x1 << "," << rect.y1;
        }
        u32 bytes = ImgFmtGetBitCount(format) * block * block / 8;  // size of one block
        // The loops visit what is left after clipping to the rectangle, to the source and to the
        // room beyond pos. As pos is at most the destination size, the unsigned subtraction cannot
        // wrap.
        for (u32 y = rect.y0; y < std::min({rect.y1, sourceDims.y, rect.y0 + destDims.y - pos.y}); y += block)
            for (u32 x = rect.x0; x < std::min({rect.x1, sourceDims.x, rect.x0 + destDims.x - pos.x});
                 x += block) {
                // Byte offset of the block, counted row by row. With 8-byte blocks and a source 16
                // pixels wide, x = 8 and y = 4 give (1 * 4 + 2) * 8 = 48.
                u32 from = (y / block * (sourceDims.x / block) + x / block) * bytes;
                u32 to =
                    ((pos.y + y - rect.y0) / block * (destDims.x / block) + (pos.x + x - rect.x0) / block) *
                    bytes;
                ASSERT_EQ(MemCmp(&source.bytes[0][from], &dest.bytes[0][to], bytes), 0);
            }
    }
}

// When pixels are copied to blocks or back, smaller levels are clipped to whole blocks. The alpha values show where
// each pixel ended up.
TEST(ImgBltRect, MatchesRebuiltMipChainOfBlocks) {
    // Level 3 measures 8 x 4, the last level that still consists of whole 4 x 4 blocks.
    constexpr Coord2u DIMS = {64, 32};
    constexpr u32 LEVELS = 4, ROUNDING = 10;  // from 4-bit alpha, on each level
    TestRandom random;
    for (u32 i = 0; i < 100; i++) {
        // The direction alternates, so both encoding to DXT3 and decoding from it are covered.
        Levels dest(i % 2 ? ARGB : GR_FORMAT_DXT3, DIMS, LEVELS),
            source(i % 2 ? GR_FORMAT_DXT3 : ARGB, DIMS, LEVELS);
        dest.FillWithMips(random);
        source.FillWithMips(random);
        // Corners and sizes are multiples of 4. A corner at x = 28 with a width of 60 reaches 88,
        // past the 64 pixels of either image, so clipping is needed. A size of 0 occurs too.
        const Coord2u pos = {4 * random.Below(8), 4 * random.Below(4)},
                      from = {4 * random.Below(8), 4 * random.Below(4)};
        const GrRectu rect = {from.x, from.y, from.x + 4 * random.Below(16), from.y + 4 * random.Below(8)};
        ImgBltRect({.bits = dest.bits.data(), .format = dest.format}, pos, DIMS,
                   {.bits = source.bits.data(), .format = source.format}, rect, DIMS, LEVELS);

        // Only alpha is compared. seen receives it from the levels that the call left behind;
        // expected copies level 0 from seen and derives the others from it.
        Levels seen(GR_FORMAT_A8, DIMS, LEVELS), expected(GR_FORMAT_A8, DIMS, LEVELS);
        ImgBlt({.bits = seen.bits.data(), .format = seen.format},
               {.bits = dest.bits.data(), .format = dest.format}, DIMS, LEVELS);
        Convert(expected, seen);
        ImgMipGenerate(expected.bits.data(), expected.format, DIMS, 1, LEVELS);
        // Level 0 is the common starting point and is skipped. The allowance grows from 20 on
        // level 1 to 40 on level 3, since rounding can add up along the chain.
        for (u32 level = 1; level < LEVELS; level++)
            for (usize k = 0; k < seen.bytes[level].size(); k++)
                ASSERT_NEAR(seen.bytes[level][k], expected.bytes[level][k], ROUNDING * (level + 1))
                    << "case " << i << " level " << level;
    }
}

// Palette indices cannot be averaged: smaller levels are filtered as the colours that the indices stand for.
TEST(ImgBltRect, PalettedMipsMatchTheirColours) {
    constexpr Coord2u DIMS = {32, 32};
    constexpr u32 LEVELS = 6;
    TestRandom random;
    u32 greys[256];  // in reverse order, so that no index equals its grey value
    for (u32 i = 0; i < 256; i++) greys[i] = 0xFF000000 | (255 - i) * 0x010101;
    for (u32 i = 0; i < 40; i++) {
        // These grey images are the reference: the same rectangle is copied between them and
        // between index images that stand for the same greys.
        Levels dest(GR_FORMAT_L8, DIMS, LEVELS), source(GR_FORMAT_L8, DIMS, LEVELS);
        dest.FillWithMips(random);
        source.FillWithMips(random);
        Levels indices(GR_FORMAT_P8, DIMS, LEVELS), sourceIndices(GR_FORMAT_P8, DIMS, LEVELS);
        for (u32 level = 0; level < LEVELS; level++)
            for (usize k = 0; k < dest.bytes[level].size(); k++) {
                // Grey 10 becomes index 245, whose palette entry has the grey 255 - 245 = 10.
                indices.bits[level][k] = static_cast<u8>(255 - dest.bits[level][k]);
                sourceIndices.bits[level][k] = static_cast<u8>(255 - source.bits[level][k]);
            }

        // There is no block grid here, so positions are arbitrary. The rectangle is 2 to 32 pixels
        // wide and lies within the source, but it may extend past the destination.
        Coord2u pos = {random.Below(32), random.Below(32)};
        GrRectu rect = {random.Below(16), random.Below(16), 17 + random.Below(16), 17 + random.Below(16)};
        ImgBltRect({.bits = dest.bits.data(), .format = GR_FORMAT_L8}, pos, DIMS,
                   {.bits = source.bits.data(), .format = GR_FORMAT_L8}, rect, DIMS, LEVELS);
        ImgBltRect({.bits = indices.bits.data(), .palette = greys, .format = GR_FORMAT_P8}, pos, DIMS,
                   {.bits = sourceIndices.bits.data(), .palette = greys, .format = GR_FORMAT_P8}, rect, DIMS,
                   LEVELS);
        // The tolerance is 0 on level 0, where indices are only copied, and reaches 20 on level 5.
        for (u32 level = 0; level < LEVELS; level++)
            for (usize k = 0; k < dest.bytes[level].size(); k++)
                // Rounding to 5 bits.
                ASSERT_NEAR(255 - indices.bytes[level][k], dest.bytes[level][k], 4 * level)
                    << "level " << level << " pixel " << k;
    }
}

TEST(ImgBltRect, RejectsUnalignedRectangles) {
    Levels blocks(GR_FORMAT_DXT1, {16, 16}, 1), pixels(ARGB, {16, 16}, 1);
    auto blt = [&](Coord2u pos, GrRectu rect) {
        return ImgBltRect({.bits = blocks.bits.data(), .format = GR_FORMAT_DXT1}, pos, {16, 16},
                          {.bits = pixels.bits.data(), .format = ARGB}, rect, {16, 16});
    };
    // The source consists of pixels, so its corner may be anywhere, while the destination corner
    // and the size of 8 x 4 are whole blocks. The rejected calls break this with a destination x
    // of 2 and a width of 5.
    EXPECT_EQ(blt({4, 8}, {3, 1, 11, 5}), 1u);
    EXPECT_VERIFY(EXPECT_EQ(blt({2, 0}, {0, 0, 4, 4}), 0u));
    EXPECT_VERIFY(EXPECT_EQ(blt({0, 0}, {0, 0, 5, 4}), 0u));
}

// --- Blocks ------------------------------------------------------------------------------------------

namespace {

std::vector<u8> MakeRandomBlock(TestRandom & random, GrFormat format) {
    // Sixteen pixels of n bits take 16 * n / 8 = 2 * n bytes, which is 8 for DXT1 and 16 for DXT5.
    std::vector<u8> block(ImgFmtGetBitCount(format) * 2);
    random.Fill(block.data(), block.size());
    // In blocks that end in a colour half, the last four bytes are its indices, so all pixels use
    // palette entry 3 or all use entry 0. Purely random bytes would hardly ever produce this.
    if (random.OneIn(2)) std::fill_n(block.data() + block.size() - 4, 4, random.OneIn(2) ? 0xFF : 0);
    // The first 8 of 16 bytes are the alpha half, which becomes fully opaque or fully transparent
    // this way.
    if (block.size() == 16 && random.OneIn(2)) std::fill_n(block.data(), 8, random.OneIn(2) ? 0xFF : 0);
    return block;
}

// Colour counts only where both pixels have some alpha, because a fully transparent pixel shows
// none. Alpha itself is compared in any case, so a pixel that vanishes is still noticed.
u32 FindMaxDifference(const std::vector<u32> & a, const std::vector<u32> & b, bool alphaOnly) {
    u32 maxDifference = 0;
    for (u32 i = 0; i < 16; i++) {
        const u32 visibleMask = !alphaOnly && a[i] >> 24 && b[i] >> 24 ? ~0u : 0xFF000000;
        maxDifference = std::max(maxDifference, Difference(a[i] & visibleMask, b[i] & visibleMask));
    }
    return maxDifference;
}

}  // namespace

// Conversions that can keep a block's endpoint colours are lossless.
TEST(ImgBlocks, ConversionsPreservePixels) {
    TestRandom random;
    for (u32 i = 0; i < 3000; i++) {
        struct {
            GrFormat dest, source;
            u32 tolerance;
        } cases[] = {{GR_FORMAT_DXT3, GR_FORMAT_DXT5, 9}, {GR_FORMAT_DXT5, GR_FORMAT_DXTA, 0},
                     {GR_FORMAT_DXT3, GR_FORMAT_DXT1, 0}, {GR_FORMAT_DXT5, GR_FORMAT_DXT1, 0},
                     {GR_FORMAT_DXT1, GR_FORMAT_DXT3, 0}, {GR_FORMAT_DXT1, GR_FORMAT_DXTL, 0}};
        const auto & c = cases[i % ArrayLength(cases)];
        std::vector<u8> source = MakeRandomBlock(random, c.source);
        // DXT1 has at most one bit of alpha per pixel, so the source's alpha half is made fully
        // opaque or fully transparent.
        if (c.dest == GR_FORMAT_DXT1) std::fill_n(source.data(), 8, random.OneIn(2) ? 0xFF : 0);
        std::vector<u8> dest(ImgFmtGetBitCount(c.dest) * 2);
        u8 * to = dest.data();
        const u8 * from = source.data();
        ImgBlt({.bits = &to, .format = c.dest}, {.bits = &from, .format = c.source}, {4, 4});

        ImgDxtColorHalf half = MemLoad<ImgDxtColorHalf>(source.data() + source.size() - 8);
        // In DXT1, color0 <= color1 selects three-colour mode, where index 2 is the mean of the
        // endpoints and index 3 is transparent. A DXTA block has no colour half, so its bytes say
        // nothing about a mode.
        bool threeColors = c.source != GR_FORMAT_DXTA && half.color0 <= half.color1;
        bool showsMiddle = false;
        for (u32 k = 0; k < 16; k++) showsMiddle |= (half.indices >> (2 * k) & 3) == 2;
        // Four-colour mode offers thirds between the endpoints but not their mean, so a block that
        // shows the mean cannot keep its endpoints, and only its alpha is compared. With equal
        // endpoints the mean is the same colour and nothing is lost.
        bool encodedAgain =
            threeColors && showsMiddle && c.source == GR_FORMAT_DXT1 && half.color0 != half.color1;
        ASSERT_LE(FindMaxDifference(ToArgb(dest, c.dest), ToArgb(source, c.source), encodedAgain),
                  c.tolerance)
            << c.dest << " <- " << c.source;
        if (c.source == GR_FORMAT_DXT1) {  // hardware always decodes these blocks in four-colour mode
            half = MemLoad<ImgDxtColorHalf>(dest.data() + 8);
            ASSERT_TRUE(half.color0 > half.color1 || half.indices == 0);
        }
    }
}

TEST(ImgBlocks, MasksPreserveTheOtherHalf) {
    TestRandom random;
    for (u32 i = 0; i < 3000; i++) {
        GrFormat format = random.OneIn(2)   ? GR_FORMAT_DXT1
                          : random.OneIn(2) ? GR_FORMAT_DXT3
                                            : GR_FORMAT_DXT5;
        std::vector<u8> source = MakeRandomBlock(random, format), dest = MakeRandomBlock(random, format),
                        original = dest;
        u32 flags =
            random.OneIn(2) ? GR_BLT_PRESERVE_DEST_RGB : GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_ALPHA;
        if (format == GR_FORMAT_DXT5 && random.OneIn(3))
            flags = GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_RGB;
        u8 * to = dest.data();
        const u8 * from = source.data();
        ASSERT_EQ(
            ImgBlt({.bits = &to, .format = format}, {.bits = &from, .format = format}, {4, 4}, 1, flags), 1u);

        std::vector<u32> was = ToArgb(original, format), is = ToArgb(dest, format),
                         over = ToArgb(source, format);
        for (u32 k = 0; k < 16; k++) {
            // Alpha comes from the source only under the plain RGB mask. Otherwise the
            // destination's alpha stays, raised to the source's where alpha is blended.
            u32 alpha = (flags == GR_BLT_PRESERVE_DEST_RGB ? over : was)[k] >> 24;
            if (flags == (GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_RGB))
                alpha = std::max(alpha, over[k] >> 24);
            ASSERT_NEAR(is[k] >> 24, alpha, format == GR_FORMAT_DXT5 ? 30 : 0)
                << format << " flags " << flags;
        }
        // A 16-byte block has its colours in bytes 8 to 15, which must stay as they were. A DXT1
        // block is only 8 bytes long and expresses alpha through its colour indices.
        if (flags == GR_BLT_PRESERVE_DEST_RGB && format != GR_FORMAT_DXT1)
            ASSERT_EQ(MemCmp(&dest[8], &original[8], 8), 0);
    }
}

// Alpha masks, as used for emblems, may be stored as pixels or as alpha blocks.
TEST(ImgBlocks, AlphaMaskOnlyChangesAlphaHalf) {
    // Two blocks of 16 bytes, with their colour halves at bytes 8 and 24.
    constexpr Coord2u DIMS = {8, 4};
    TestRandom random;
    for (u32 i = 0; i < 400; i++) {
        // The two low bits of i run through the four pairs of destination and mask formats.
        Levels dest(i & 1 ? GR_FORMAT_DXT3 : GR_FORMAT_DXT5, DIMS, 1),
            mask(i & 2 ? ARGB : GR_FORMAT_DXTA, DIMS, 1);
        dest.FillWithMips(random);
        mask.FillWithMips(random);
        const std::vector<u8> original = dest.bytes[0];
        Convert(dest, mask, GR_BLT_PRESERVE_DEST_RGB);
        for (u32 half : {8u, 24u}) ASSERT_EQ(MemCmp(dest.bits[0] + half, &original[half], 8), 0);
        Levels decoded(ARGB, DIMS, 1), expected(ARGB, DIMS, 1);
        Convert(decoded, dest);
        Convert(expected, mask);
        for (u32 alpha = 3; alpha < decoded.bytes[0].size(); alpha += 4)
            // Half of the largest step between two of the block's alphas.
            ASSERT_NEAR(decoded.bytes[0][alpha], expected.bytes[0][alpha], 26) << i;
    }
}

namespace {

u32 MixByFlags(u32 over, u32 under, u32 flags) {
    const bool blends = flags & GR_BLT_ALPHA_BLEND;
    // Rounds alpha to 4 bits: 128 gives 2048 / 255 = 8 and 255 gives 15. Without blending the
    // weight is 15, for which TableEntry returns the source value unchanged and 0 for the
    // destination.
    const u32 weight = blends ? ((over >> 24) * 15 + 128) / 255 : 15;
    // Alpha is the top byte, so the greater of the two whole numbers also has the greater alpha;
    // the mask drops the rest.
    u32 mixed = (blends ? std::max(over, under) : over) & 0xFF000000;
    for (u32 c = 0; c < 24; c += 8)
        mixed |= (TableEntry(weight, over >> c & 0xFF) + TableEntry(15 - weight, under >> c & 0xFF)) << c;
    const u32 kept = flags & GR_BLT_PRESERVE_DEST_ALPHA ? 0xFF000000
                     : flags & GR_BLT_PRESERVE_DEST_RGB ? 0xFFFFFF
                                                        : 0;
    return (mixed & ~kept) | (under & kept);
}

}  // namespace

// A blended block is either the encoder's result for the blended pixels, or a shortcut that decodes to exactly these
// pixels.
TEST(ImgBlocks, BlendingMatchesSinglePixels) {
    constexpr u32 BLEND = GR_BLT_ALPHA_BLEND, BLEND_COLOR = BLEND | GR_BLT_PRESERVE_DEST_ALPHA;
    constexpr GrFormat DXT1 = GR_FORMAT_DXT1, DXT2 = GR_FORMAT_DXT2, DXT3 = GR_FORMAT_DXT3,
                       DXT5 = GR_FORMAT_DXT5;
    struct Case {
        GrFormat dest, source;
        u32 flags;
    };
    std::vector<Case> cases = {
        {DXT1, DXT2, BLEND},
        {DXT1, DXT3, BLEND},
        {DXT3, DXT2, BLEND},
        {DXT5, GR_FORMAT_ARGB4444, BLEND},
        {DXT1, DXT5, BLEND_COLOR},
        {DXT3, DXT2, BLEND_COLOR},
        {DXT5, DXT5, BLEND | GR_BLT_PRESERVE_DEST_RGB},
        {DXT1, ARGB, GR_BLT_PRESERVE_DEST_ALPHA},
        {DXT1, ARGB, GR_BLT_PRESERVE_DEST_RGB},
        {DXT1, DXT1, GR_BLT_PRESERVE_DEST_RGB},
        {DXT1, DXT3, 0},
        {DXT1, GR_FORMAT_DXTL, 0},
    };
    for (const GrFormat format : {DXT1, DXT2, DXT3, GR_FORMAT_DXT4, DXT5, GR_FORMAT_DXTA, GR_FORMAT_DXTL})
        for (u32 flags : {BLEND, BLEND_COLOR}) {
            cases.push_back({format, ARGB, flags});
            if (format <= DXT5) cases.push_back({format, format, flags});
        }

    TestRandom random;
    for (u32 i = 0; i < 200 * cases.size(); i++) {
        const Case & c = cases[i % cases.size()];
        Levels source(c.source, {4, 4}, 1), dest(c.dest, {4, 4}, 1), mixed(ARGB, {4, 4}, 1),
            encoded(c.dest, {4, 4}, 1);
        std::ranges::copy(MakeRandomBlock(random, c.source), source.bits[0]);
        std::ranges::copy(MakeRandomBlock(random, c.dest), dest.bits[0]);
        // Both blocks are decoded before the blend overwrites dest. The destination's pixels are
        // then mixed in place.
        std::vector<u32> over = ToArgb(source.bytes[0], c.source), expected = ToArgb(dest.bytes[0], c.dest);
        for (u32 k = 0; k < 16; k++) expected[k] = MixByFlags(over[k], expected[k], c.flags);
        MemCopy(mixed.bits[0], expected.data(), mixed.bytes[0].size());
        // Encodes the expected pixels without flags, which shows the blocks that the encoder
        // chooses when no blending is involved.
        Convert(encoded, mixed);

        Convert(dest, source, c.flags);
        ASSERT_TRUE(dest.bytes == encoded.bytes ||
                    FindMaxDifference(ToArgb(dest.bytes[0], c.dest), expected, false) == 0)
            << c.dest << " <- " << c.source << " flags " << c.flags;
    }
}

// Wide images are blended in groups of blocks, narrow ones block by block.
TEST(ImgBlocks, BlockGroupsBlendLikeSingleBlocks) {
    TestRandom random;
    for (GrFormat format : {GR_FORMAT_DXT1, GR_FORMAT_DXT3, GR_FORMAT_DXT5}) {
        // The image has 2 rows of 19 blocks. An odd number per row leaves blocks over after groups
        // of an even size.
        Levels source(ARGB, {76, 8}, 1), complete(format, {76, 8}, 1);
        random.Fill(source.bits[0], source.bytes[0].size());
        random.Fill(complete.bits[0], complete.bytes[0].size());
        std::vector<u8> single = complete.bytes[0];
        Convert(complete, source, GR_BLT_ALPHA_BLEND);
        u32 bytes = format == GR_FORMAT_DXT1 ? 8 : 16, pitch = 76 * 4;
        for (u32 i = 0; i < 2 * 19; i++) {
            u8 * to = &single[i * bytes];
            // Start of the block's pixels: 4 pixel rows for each row of blocks and 16 bytes for
            // each block across. Block 20 starts at 1 * 4 * 304 + 1 * 16 = 1232. The pitch is
            // needed because the 4 x 4 piece is cut out of longer rows.
            const u8 * from = source.bits[0] + i / 19 * 4 * pitch + i % 19 * 16;
            ImgBlt({.bits = &to, .format = format}, {.bits = &from, .format = ARGB, .pitches = &pitch},
                   {4, 4}, 1, GR_BLT_ALPHA_BLEND);
        }
        EXPECT_EQ(complete.bytes[0], single) << format;
    }
}
