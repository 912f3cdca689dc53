/*
 * Builds the missing mip levels of an image, each from the next larger one, so the levels must be
 * made in descending size. ImgMipGenerate finds the format's functions in SHRINKERS and picks one
 * by which sides get smaller. Packed pixels are averaged field by field with a Filter. Blocks are
 * decoded, averaged as ARGB 8888 and encoded again, which means that compression losses add up
 * from level to level. SIMD handles whole groups where it can, and the scalar templates finish
 * what is left.
 */
#include "engine/gr/img/imgmip.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/img.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgsimd.h"
#include <algorithm>

namespace {

// A mip level, and the next larger one that it is built from.
struct LevelStep {
    u8 * dest;
    // Bytes from one row to the next. In block formats, a row is a row of blocks.
    usize destPitch;
    Coord2u destDims;
    const u8 * source;
    usize sourcePitch;
};

using ShrinkProc = void (*)(const LevelStep & step);

// Functions for levels that shrink in both directions, or only in one. Null if a format has no filter.
struct Shrinkers {
    ShrinkProc shrinkXY;
    ShrinkProc shrinkX;
    ShrinkProc shrinkY;
};

// --- Filters -----------------------------------------------------------------------------------------

struct Field {
    u32 shift;
    u32 width;
    // A width of 0 gives 0. The width must be below 32 for the shift to be valid.
    constexpr u32 Get(u32 pixel) const { return pixel >> shift & ((1u << width) - 1); }
};

// The width of 0 removes the alpha code from Average, and the alpha term of its result is then 0.
constexpr Field NO_ALPHA = {0, 0};

// Averages the fields of several pixels. If their alphas differ, the colours are weighted by alpha. A 1-bit alpha is
// set if at least half of the pixels have it.
template <u32 PIXEL_BYTES, Field ALPHA, Field... COLORS>
struct Filter {
    static constexpr u32 BYTES = PIXEL_BYTES;

    static u32 LoadPixel(const u8 * bits) {
        u32 pixel = 0;
        // Copies exactly BYTES bytes, so the last 3-byte pixel of a buffer does not touch the byte
        // behind it. The unused upper bytes stay 0.
        std::memcpy(&pixel, bits, BYTES);
        return pixel;
    }
    static void StorePixel(u8 * bits, u32 pixel) { std::memcpy(bits, &pixel, BYTES); }

    template <u32 COUNT>
    static u32 Average(const u32 (&pixels)[COUNT]) {
        u32 alpha = 0;  // the sum, then the mean
        if constexpr (ALPHA.width != 0) {
            bool isEqualAlpha = true;
            for (u32 pixel : pixels) {
                alpha += ALPHA.Get(pixel);
                isEqualAlpha &= ALPHA.Get(pixel) == ALPHA.Get(pixels[0]);
            }
            // Weighting keeps the colour of transparent pixels from bleeding in: red 200 with
            // alpha 255 and red 0 with alpha 0 average to 200, not 100. Alphas that differ cannot
            // all be 0, so the sum that WeightedMean divides by is at least 1.
            if (!isEqualAlpha) {
                // Two set bits of four give 1. Wider alphas are rounded down: 255, 255, 255 and 0
                // give 765 / 4 = 191.
                u32 mean = ALPHA.width == 1 ? alpha * 2 >= COUNT : alpha / COUNT;
                return mean << ALPHA.shift | (... | (WeightedMean(pixels, COLORS, alpha) << COLORS.shift));
            }
            // With equal alphas the weights would cancel out. This path also takes fully
            // transparent groups, whose alpha sum of 0 could not be a divisor.
            alpha = ALPHA.Get(pixels[0]);
        }
        return alpha << ALPHA.shift | (... | (CalcMean(pixels, COLORS) << COLORS.shift));
    }

private:
    template <u32 COUNT>
    static u32 CalcMean(const u32 (&pixels)[COUNT], Field field) {
        // For the values 1 and 2 this gives (1 + 1 + 2) / 2 = 2.
        u32 sum = COUNT / 2;  // rounds the result
        for (u32 pixel : pixels) sum += field.Get(pixel);
        return sum / COUNT;
    }
    template <u32 COUNT>
    static u32 WeightedMean(const u32 (&pixels)[COUNT], Field field, u32 alphaSum) {
        u32 sum = 0;
        // The largest sum, 4 * 255 * 255 = 260100, is far within 32 bits. Unlike CalcMean, the
        // result is rounded down.
        for (u32 pixel : pixels) sum += field.Get(pixel) * ALPHA.Get(pixel);
        return sum / alphaSum;
    }
};

using FilterArgb8888 = Filter<4, Field{24, 8}, Field{0, 8}, Field{8, 8}, Field{16, 8}>;
using FilterArgb4444 = Filter<2, Field{12, 4}, Field{0, 4}, Field{4, 4}, Field{8, 4}>;
using FilterArgb1555 = Filter<2, Field{15, 1}, Field{0, 5}, Field{5, 5}, Field{10, 5}>;
using FilterRgb888 = Filter<3, NO_ALPHA, Field{0, 8}, Field{8, 8}, Field{16, 8}>;
using FilterRgb565 = Filter<2, NO_ALPHA, Field{0, 5}, Field{5, 6}, Field{11, 5}>;
using FilterRgb555 = Filter<2, NO_ALPHA, Field{0, 5}, Field{5, 5}, Field{10, 5}>;
using FilterAl88 = Filter<2, Field{8, 8}, Field{0, 8}>;
using FilterAl44 = Filter<1, Field{4, 4}, Field{0, 4}>;
using Filter8Bit = Filter<1, NO_ALPHA, Field{0, 8}>;

// --- Packed formats ----------------------------------------------------------------------------------

template <class FILTER, u32 STEP_X, u32 STEP_Y>
void ShrinkPixels(const LevelStep & step) {
    for (u32 y = 0; y < step.destDims.y; y++) {
        u8 * dest = step.dest + y * step.destPitch;
        const u8 * source = step.source + y * STEP_Y * step.sourcePitch;
        // The SIMD routine returns the number of finished destination pixels, and the scalar loop
        // continues from there. It only exists here for ARGB 8888 halved in both directions.
        u32 x = 0;
        if constexpr (std::is_same_v<FILTER, FilterArgb8888> && STEP_X * STEP_Y == 4)
            x = ImgSimdHalveArgb(dest, source, source + step.sourcePitch, step.destDims.x);
        for (; x < step.destDims.x; x++) {
            u32 pixels[STEP_X * STEP_Y];
            // Walks through the group row by row: i / STEP_X is its row and i % STEP_X its column.
            // With steps 1 and 2, the second pixel is the one below the first.
            for (u32 i = 0; i < STEP_X * STEP_Y; i++)
                pixels[i] = FILTER::LoadPixel(source + i / STEP_X * step.sourcePitch +
                                              (x * STEP_X + i % STEP_X) * FILTER::BYTES);
            FILTER::StorePixel(dest + x * FILTER::BYTES, FILTER::Average(pixels));
        }
    }
}

template <class FILTER>
constexpr Shrinkers PACKED = {ShrinkPixels<FILTER, 2, 2>, ShrinkPixels<FILTER, 2, 1>,
                              ShrinkPixels<FILTER, 1, 2>};

// --- Block formats -----------------------------------------------------------------------------------

u32 Unpremultiply(u32 texel) {
    u32 alpha = texel >> 24;
    // An alpha of 0 leaves no colour to recover and would be a zero divisor; at 255 nothing
    // changes.
    if (alpha == 0 || alpha == 255) return texel;
    // The limit is needed because lossy endpoints can make a colour larger than its alpha. With
    // alpha 128, a colour of 64 becomes 127, but 130 would become 258.
    auto divide = [=](u32 shift) { return std::min((texel >> shift & 0xFF) * 255 / alpha, 255u) << shift; };
    return alpha << 24 | divide(16) | divide(8) | divide(0);
}

// Averages texels as ARGB 8888, with the filter that suits the format's meaning of alpha.
template <GrFormat FORMAT, u32 COUNT>
u32 AverageTexels(u32 (&texels)[COUNT]) {
    using Transparent1Bit = Filter<4, Field{31, 1}, Field{0, 8}, Field{8, 8}, Field{16, 8}>;
    using FourChannels = Filter<4, NO_ALPHA, Field{0, 8}, Field{8, 8}, Field{16, 8}, Field{24, 8}>;
    // Decoded alphas are 0 or 255, so the top bit alone is averaged as a 1-bit alpha. The result
    // is then spread over the whole alpha byte again.
    if constexpr (FORMAT == GR_FORMAT_DXT1) {
        u32 average = Transparent1Bit::Average(texels);
        return (average & 0xFFFFFF) | (average >> 31) * 0xFF000000;
    }
    // The alpha byte is no opacity to weight by in these two: DXTL keeps its brightness there. All
    // four channels are averaged independently.
    if constexpr (FORMAT == GR_FORMAT_DXTA || FORMAT == GR_FORMAT_DXTL) return FourChannels::Average(texels);
    // These texels were decoded as plain, so their colours still contain alpha. It is divided out
    // first, or the filter's weighting would apply it twice. The array is changed in place, so
    // callers pass a scratch copy.
    if constexpr (FORMAT == GR_FORMAT_DXT2 || FORMAT == GR_FORMAT_DXT4)
        for (u32 & texel : texels) texel = Unpremultiply(texel);
    return FilterArgb8888::Average(texels);
}

template <GrFormat FORMAT>
constexpr ImgDxtCoding GetEncoding() {
    // This is the coding for writing a level. DXTL is treated as plain, so that the averaged
    // brightness and scaled colour are stored as they are, without being scaled anew.
    constexpr ImgDxtAlpha ALPHA = FORMAT == GR_FORMAT_DXT1 ? IMG_DXT_ALPHA_1BIT
                                  : FORMAT == GR_FORMAT_DXT2 || FORMAT == GR_FORMAT_DXT3
                                      ? IMG_DXT_ALPHA_EXPLICIT
                                      : IMG_DXT_ALPHA_INTERPOLATED;
    if (FORMAT == GR_FORMAT_DXT2 || FORMAT == GR_FORMAT_DXT4) return {ALPHA, IMG_DXT_COLOR_PREMULTIPLIED};
    return {ALPHA, FORMAT == GR_FORMAT_DXTA ? IMG_DXT_COLOR_NONE : IMG_DXT_COLOR_PLAIN};
}

// Each block is built from the 1, 2 or 4 source blocks that it covers; each of them yields one part of it. Parts
// beyond the edge of the level repeat the texels that were decoded last.
template <GrFormat FORMAT, u32 STEP_X, u32 STEP_Y>
void ShrinkBlocks(const LevelStep & step) {
    constexpr u32 BLOCK_BYTES = FORMAT == GR_FORMAT_DXT1 || FORMAT == GR_FORMAT_DXTA ? 8 : 16;
    // The part of the new block that one source block yields: 2 x 2 texels when both directions
    // are halved, 2 x 4 when only x is.
    constexpr u32 PART_COLUMNS = 4 / STEP_X;
    constexpr u32 PART_ROWS = 4 / STEP_Y;
    constexpr ImgDxtCoding ENCODE_CODING = GetEncoding<FORMAT>();
    // Decoding leaves the stored colours untouched, even for premultiplied formats; AverageTexels
    // deals with those.
    constexpr ImgDxtCoding DECODE_CODING = {
        ENCODE_CODING.alpha, FORMAT == GR_FORMAT_DXTA ? IMG_DXT_COLOR_NONE : IMG_DXT_COLOR_PLAIN};

    for (u32 y = 0; y < step.destDims.y; y += 4)
        for (u32 x = 0; x < step.destDims.x; x += 4) {
            // Each step of one destination block moves STEP_X blocks in the source: with a step of
            // 2, x = 8 starts at source block 4.
            const u8 * source =
                step.source + y / 4 * STEP_Y * step.sourcePitch + x / 4 * STEP_X * BLOCK_BYTES;
            u32 sourceTexels[16];
            u32 texels[16];
            for (u32 partY = 0; partY < 4; partY += PART_ROWS)
                for (u32 partX = 0; partX < 4; partX += PART_COLUMNS) {
                    // The first part always lies within the level, so sourceTexels is filled
                    // before it is used. A 2 x 2 level decodes a single block, and all four parts
                    // are made from it.
                    if (x + partX < step.destDims.x && y + partY < step.destDims.y)
                        ImgDxtDecodeBlock(sourceTexels,
                                          source + partY / PART_ROWS * step.sourcePitch +
                                              partX / PART_COLUMNS * BLOCK_BYTES,
                                          DECODE_CODING);
                    for (u32 i = 0; i < PART_COLUMNS * PART_ROWS; i++) {
                        u32 column = i % PART_COLUMNS;
                        u32 row = i / PART_COLUMNS;
                        u32 texelGroup[STEP_X * STEP_Y];
                        // When both directions are halved, row 1 and column 1 of a part take
                        // source texels 10, 11, 14 and 15.
                        for (u32 k = 0; k < STEP_X * STEP_Y; k++)
                            texelGroup[k] =
                                sourceTexels[4 * (row * STEP_Y + k / STEP_X) + column * STEP_X + k % STEP_X];
                        texels[4 * (partY + row) + partX + column] = AverageTexels<FORMAT>(texelGroup);
                    }
                }
            ImgDxtEncodeBlock(step.dest + y / 4 * step.destPitch + x / 4 * BLOCK_BYTES, texels,
                              ENCODE_CODING);
        }
}

// Halves both directions. Complete groups of blocks use SIMD.
template <GrFormat FORMAT>
void ShrinkBlocksSimd(const LevelStep & step) {
    constexpr u32 BLOCK_BYTES = FORMAT == GR_FORMAT_DXT1 ? 8 : 16;
    constexpr u32 GROUP_BLOCKS = 4;  // blocks built at once, from two rows of twice as many
    constexpr ImgDxtCoding ENCODE_CODING = GetEncoding<FORMAT>();

    // A group covers 16 destination pixels. A width of 40 has two groups, and 8 pixels are left
    // for ShrinkBlocks.
    u32 groupCount = step.destDims.x / (4 * GROUP_BLOCKS);
    for (u32 y = 0; y < step.destDims.y; y += 4) {
        // A copy of the step for one row of blocks. Its pointers and width advance with each
        // finished group, so it always describes exactly the part still to be done.
        LevelStep row = step;
        row.dest += y / 4 * step.destPitch;
        // y is a multiple of 4, so y / 2 counts two source block rows for each destination block
        // row.
        row.source += y / 2 * step.sourcePitch;
        row.destDims.y = std::min(step.destDims.y - y, 4u);
        // A last row with fewer than 4 pixel rows goes to the scalar code, which knows how to fill
        // the parts beyond the edge.
        for (u32 group = 0; group < groupCount && row.destDims.y == 4; group++) {
            u8 sourceTexels[8][2 * GROUP_BLOCKS * 16];
            // If the decoder declines, row has not moved yet for this group, so the scalar code
            // takes over from here.
            if (!ImgSimdDecodeDxt(FORMAT, sourceTexels[0], sizeof sourceTexels[0], row.source,
                                  2 * GROUP_BLOCKS))
                break;
            // The second row of source blocks fills pixel rows 4 to 7 of the buffer.
            ImgSimdDecodeDxt(FORMAT, sourceTexels[4], sizeof sourceTexels[0], row.source + step.sourcePitch,
                             2 * GROUP_BLOCKS);
            u32 texels[4][GROUP_BLOCKS * 4];
            // Source rows 2i and 2i + 1, each 32 pixels wide, become row i with 16 pixels.
            for (u32 i = 0; i < 4; i++)
                ImgSimdHalveArgb(reinterpret_cast<u8 *>(texels[i]), sourceTexels[2 * i],
                                 sourceTexels[2 * i + 1], GROUP_BLOCKS * 4);
            for (u32 block = 0; block < GROUP_BLOCKS; block++, row.dest += BLOCK_BYTES) {
                u32 blockTexels[16];
                for (u32 i = 0; i < 16; i++) blockTexels[i] = texels[i / 4][block * 4 + i % 4];
                // Opaque if at least two of the four source texels are.
                if constexpr (FORMAT == GR_FORMAT_DXT1)
                    for (u32 & texel : blockTexels) texel |= texel >> 24 >= 127 ? 0xFF000000 : 0;
                ImgDxtEncodeBlock(row.dest, blockTexels, ENCODE_CODING);
            }
            row.source += 2 * GROUP_BLOCKS * BLOCK_BYTES;
            row.destDims.x -= 4 * GROUP_BLOCKS;
        }
        // Does everything that the groups did not. The width is 0 if they covered the whole row.
        if (row.destDims.x) ShrinkBlocks<FORMAT, 2, 2>(row);
    }
}

template <GrFormat FORMAT>
constexpr Shrinkers SIMD_BLOCKS = {ShrinkBlocksSimd<FORMAT>, ShrinkBlocks<FORMAT, 2, 1>,
                                   ShrinkBlocks<FORMAT, 1, 2>};
template <GrFormat FORMAT>
constexpr Shrinkers BLOCKS = {ShrinkBlocks<FORMAT, 2, 2>, ShrinkBlocks<FORMAT, 2, 1>,
                              ShrinkBlocks<FORMAT, 1, 2>};

// Indexed by GrFormat, so the order must match the enum. An empty entry makes ImgMipHasFilter
// return false.
constexpr Shrinkers SHRINKERS[GR_FORMATS] = {
    PACKED<FilterArgb8888>,
    PACKED<FilterArgb8888>,  // XRGB 8888: the unused byte counts as alpha
    PACKED<FilterArgb4444>,
    PACKED<FilterArgb1555>,
    PACKED<FilterRgb888>,
    PACKED<FilterRgb565>,
    PACKED<FilterRgb555>,
    {},  // R 32F
    PACKED<FilterAl88>,
    PACKED<FilterAl44>,
    PACKED<Filter8Bit>,
    PACKED<Filter8Bit>,
    PACKED<Filter8Bit>,
    {},  // P 8
    {},  // VU 88
    SIMD_BLOCKS<GR_FORMAT_DXT1>,
    BLOCKS<GR_FORMAT_DXT2>,
    SIMD_BLOCKS<GR_FORMAT_DXT3>,
    BLOCKS<GR_FORMAT_DXT4>,
    SIMD_BLOCKS<GR_FORMAT_DXT5>,
    BLOCKS<GR_FORMAT_DXTA>,
    BLOCKS<GR_FORMAT_DXTL>,
    {},  // DXTN
};

// An odd side above 1 would leave its last pixel without a partner. A side of 1 is fine, since it
// is not halved any more.
constexpr bool CanHalve(u32 side) { return side == 1 || side % 2 == 0; }

}  // namespace

// An entry has either all three functions or none, so testing one is enough.
bool ImgMipHasFilter(GrFormat format) { return VERIFY(format < GR_FORMATS) && SHRINKERS[format].shrinkXY; }

void ImgMipGenerate(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelsProvided,
                    u32 levelsRequested, const u32 * pitches) {
    // At least one level must exist, because the loop reads level - 1.
    if (!VERIFY(levelsProvided) || !VERIFY(levelsProvided <= levelsRequested)) return;
    if (!VERIFY(ImgMipHasFilter(format))) return;
    const Shrinkers & shrinkers = SHRINKERS[format];

    // Without explicit pitches, rows are taken as tightly packed: the pitch is the size of a level
    // with the same width and a height of 1. In block formats, that serves as the pitch of a row
    // of blocks.
    auto getPitch = [&](u32 level) -> usize {
        const u32 width = ImgCalcLevelDims(dims, level).x;
        return pitches ? pitches[level] : ImgCalcFormatLevelSize(format, {width, 1});
    };
    for (u32 level = levelsProvided; level < levelsRequested; level++) {
        Coord2u sourceDims = ImgCalcLevelDims(dims, level - 1);
        Coord2u destDims = ImgCalcLevelDims(dims, level);
        // Stops at the first level that cannot be halved; levels built before it remain. Equal
        // sizes mean that there is nothing left to shrink, as after 1 x 1.
        if (!VERIFY(CanHalve(sourceDims.x)) || !VERIFY(CanHalve(sourceDims.y)) ||
            !VERIFY(sourceDims != destDims))
            return;
        // A side that is already 1 must not be filtered, as there is no second row or column to
        // read. So 8 x 1 to 4 x 1 uses shrinkX, and 1 x 8 to 1 x 4 uses shrinkY.
        LevelStep step = {.dest = levels[level],
                          .destPitch = getPitch(level),
                          .destDims = destDims,
                          .source = levels[level - 1],
                          .sourcePitch = getPitch(level - 1)};
        (destDims.y == sourceDims.y   ? shrinkers.shrinkX
         : destDims.x == sourceDims.x ? shrinkers.shrinkY
                                      : shrinkers.shrinkXY)(step);
    }
}
