/*
 * Measures the image routines against established libraries or plain copies: format conversion,
 * blending, mipmaps, palettes, flips, block compression, a compressed file format and scaling.
 * Most benchmarks make repeatable pixels with MakeTestPixels, hold them in Level objects and
 * convert them with Blt, which also prepares the inputs before timing starts. A target is the time
 * of the reference divided by ours, so values above 1 demand that we are faster. Compare can
 * repeat a measurement with both sides held to AVX2. References often work in the same buffers as
 * our code, so the order of preparation and measurement matters.
 */
#include "bench.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgcpu.h"
#include "engine/gr/img/imgflip.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgpal.h"
#include "engine/gr/img/imgscale.h"
#include <chrono>
#include <cmath>
#include <cstring>
#include <libyuv.h>
#include <lz4.h>
#include <pixman.h>
#include <squish.h>
#include <string>
#include <vector>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>
#pragma GCC diagnostic pop

namespace {

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

// Smooth areas, edges and noise, as in painted textures.
std::vector<u32> MakeTestPixels(Coord2u dims, bool opaque = true) {
    std::vector<u32> pixels(dims.x * dims.y);
    u32 randomState = 1;
    for (u32 y = 0; y < dims.y; y++)
        for (u32 x = 0; x < dims.x; x++) {
            randomState = randomState * 1664525 + 1013904223;
            f32 hill = std::sin(static_cast<f32>(x) * 0.05f) * std::cos(static_cast<f32>(y) * 0.07f);
            // Cells of 23 by 17 pixels, of which every third along a row is brighter. Pixel (0, 0)
            // gets 40 and pixel (23, 0) gets 0.
            f32 edge = (x / 23 + y / 17) % 3 == 0 ? 40.0f : 0.0f;
            // Takes the top four bits, 0 to 15, because the low bits of such a generator repeat
            // after short periods.
            f32 noise = static_cast<f32>(randomState >> 28);
            // The sums have to stay within 0 to 255, or they would spill into the next channel
            // when packed. Red, the widest, runs from 30 to 110 + 80 + 40 + 15 = 245.
            u32 red = static_cast<u32>(110 + 80 * hill + edge + noise);
            u32 green = static_cast<u32>(100 + 60 * hill + noise);
            u32 blue = static_cast<u32>(80 + 30 * hill + edge);
            u32 alpha = opaque ? 255 : (x + y) & 255;
            pixels[y * dims.x + x] = alpha << 24 | red << 16 | green << 8 | blue;
        }
    return pixels;
}

// One image with the storage that its format needs. The bytes start at zero.
struct Level {
    GrFormat format;
    Coord2u dims;
    std::vector<u8> bytes;
    Level(GrFormat format_, Coord2u dims_)
        : format(format_), dims(dims_), bytes(ImgCalcFormatLevelSize(format_, dims_)) {}
    // Copies as many bytes as the level holds, so `pixels` must have at least dims.x * dims.y
    // entries.
    Level(const std::vector<u32> & pixels, Coord2u dims_) : Level(ARGB, dims_) {
        std::memcpy(bytes.data(), pixels.data(), bytes.size());
    }
};

// Converts, or with flags blends, the whole of `dest`. The source must cover the same dimensions,
// which are not compared here. The same palette goes to both sides, and without a paletted format
// it can stay null.
void Blt(Level & dest, const Level & source, u32 flags = 0, const u32 * palette = nullptr) {
    u8 * to = dest.bytes.data();
    const u8 * from = source.bytes.data();
    // ImgBlt takes an array of level pointers, so the address of one local pointer is an array
    // with a single level.
    ImgBlt({.bits = &to, .palette = palette, .format = dest.format},
           {.bits = &from, .palette = palette, .format = source.format}, dest.dims, 1, flags);
}

// Paths with an AVX-512 version are measured a second time without it, since most players' CPUs have only AVX2.
void Compare(const std::string & name, bool hasAvx512Version, f64 target, const std::function<void()> & ours,
             const std::function<void()> & reference) {
    BenchCompare(name.c_str(), target, ours, reference);
    if (!hasAvx512Version) return;
    using namespace libyuv;
    constexpr int YUV_ALL = -1, YUV_UP_TO_AVX2 = kCpuHasSSE2 | kCpuHasSSSE3 | kCpuHasSSE41 | kCpuHasSSE42 |
                                                 kCpuHasAVX | kCpuHasAVX2 | kCpuHasERMS | kCpuHasFMA3 |
                                                 kCpuHasF16C | kCpuHasX86;
    // Our code and libyuv have separate switches, and both must be limited for the second
    // comparison to be fair. A reference such as memcpy is not affected by either.
    ImgCpuSetLimit(IMG_CPU_AVX2);
    MaskCpuFlags(YUV_UP_TO_AVX2);
    BenchCompare((name + "_avx2").c_str(), target, ours, reference);
    // Both limits are global and would slow down later benchmarks if they were not lifted here.
    MaskCpuFlags(YUV_ALL);
    ImgCpuSetLimit(IMG_CPU_AVX512);
}

}  // namespace

BENCH(ImgPacked) {
    // The small image takes 32 KiB as ARGB, so it measures computation. The big one takes 32 MiB,
    // more than typical processor caches hold for one core.
    constexpr Coord2u CACHED = {256, 32}, BIG = {4096, 2048};
    using Yuv = int (*)(const u8 *, int, u8 *, int, int, int);
    struct {
        const char * name;
        GrFormat dest, source;
        Yuv yuv;
    } cases[] = {
        {"img_argb_to_565", GR_FORMAT_RGB565, ARGB, libyuv::ARGBToRGB565},
        {"img_argb_to_1555", GR_FORMAT_ARGB1555, ARGB, libyuv::ARGBToARGB1555},
        {"img_argb_to_4444", GR_FORMAT_ARGB4444, ARGB, libyuv::ARGBToARGB4444},
        {"img_argb_to_888", GR_FORMAT_RGB888, ARGB, libyuv::ARGBToRGB24},
        {"img_565_to_argb", ARGB, GR_FORMAT_RGB565, libyuv::RGB565ToARGB},
        {"img_1555_to_argb", ARGB, GR_FORMAT_ARGB1555, libyuv::ARGB1555ToARGB},
        {"img_4444_to_argb", ARGB, GR_FORMAT_ARGB4444, libyuv::ARGB4444ToARGB},
        {"img_888_to_argb", ARGB, GR_FORMAT_RGB888, libyuv::RGB24ToARGB},
    };
    for (const auto & c : cases) {
        Level source(c.source, CACHED), dest(c.dest, CACHED);
        // Converts the test pixels into the source format first, so that both sides read valid
        // pixels of that format.
        Blt(source, Level(MakeTestPixels(CACHED), CACHED));
        // Rows are packed, so the pitch is the size divided by the height: 16384 / 32 = 512 bytes
        // for a 16-bit format.
        int sourcePitch = static_cast<int>(source.bytes.size() / CACHED.y),
            destPitch = static_cast<int>(dest.bytes.size() / CACHED.y);
        Compare(
            c.name, c.dest == GR_FORMAT_RGB888, 1.0, [&] { Blt(dest, source); },
            [&] {
                c.yuv(source.bytes.data(), sourcePitch, dest.bytes.data(), destPitch, CACHED.x, CACHED.y);
            });
    }
    // Limited by memory bandwidth. Reference: copying as many bytes.
    for (GrFormat format : {GR_FORMAT_RGB565, GR_FORMAT_RGB888}) {
        Level source(MakeTestPixels(BIG), BIG), dest(format, BIG);
        // A copy reads and writes the same amount, so half the sum moves as many bytes as the
        // conversion. From ARGB to 565 that is (32 + 16) / 2 = 24 MiB, read once and written once.
        usize bytes = (source.bytes.size() + dest.bytes.size()) / 2;
        std::vector<u8> from(bytes), to(bytes);
        Compare(
            format == GR_FORMAT_RGB565 ? "img_argb_to_565_big" : "img_argb_to_888_big",
            format == GR_FORMAT_RGB888, 0.8, [&] { Blt(dest, source); },
            [&] { std::memcpy(to.data(), from.data(), bytes); });
    }
}

BENCH(ImgBlend) {
    constexpr Coord2u DIMS = {256, 64};
    Level source(MakeTestPixels(DIMS, false), DIMS), dest(MakeTestPixels(DIMS), DIMS);
    // Both pixman images use the memory of the levels without copying it. The levels must outlive
    // them, and both sides blend onto the same `dest`, whose contents carry over from round to
    // round.
    pixman_image_t * over = pixman_image_create_bits(
        PIXMAN_a8r8g8b8, DIMS.x, DIMS.y, reinterpret_cast<u32 *>(source.bytes.data()), DIMS.x * 4);
    pixman_image_t * under = pixman_image_create_bits(PIXMAN_a8r8g8b8, DIMS.x, DIMS.y,
                                                      reinterpret_cast<u32 *>(dest.bytes.data()), DIMS.x * 4);
    BenchCompare(
        "img_blend_argb", 0.7, [&] { Blt(dest, source, GR_BLT_ALPHA_BLEND); },
        [&] {
            pixman_image_composite32(PIXMAN_OP_OVER, over, nullptr, under, 0, 0, 0, 0, 0, 0, DIMS.x, DIMS.y);
        });
    pixman_image_unref(over);
    pixman_image_unref(under);
}

BENCH(ImgMips) {
    constexpr Coord2u SOURCE_DIMS = {1024, 1024}, DEST_DIMS = {512, 512};  // typical texture sizes
    for (bool opaque : {true, false}) {
        Level source(MakeTestPixels(SOURCE_DIMS, opaque), SOURCE_DIMS), dest(ARGB, DEST_DIMS);
        // Level 0 is the input and level 1 receives the halved image.
        u8 * levels[2] = {source.bytes.data(), dest.bytes.data()};
        // The weighted case may take 2.5 times as long as libyuv's box filter, the opaque one 1.25
        // times.
        Compare(
            opaque ? "img_mip_argb_opaque" : "img_mip_argb_weighted", !opaque, opaque ? 0.8 : 0.4,
            [&] { ImgMipGenerate(levels, ARGB, SOURCE_DIMS, 1, 2); },
            [&] {
                libyuv::ARGBScale(source.bytes.data(), SOURCE_DIMS.x * 4, SOURCE_DIMS.x, SOURCE_DIMS.y,
                                  dest.bytes.data(), DEST_DIMS.x * 4, DEST_DIMS.x, DEST_DIMS.y,
                                  libyuv::kFilterBox);
            });
    }
}

// Decodes, filters and encodes. Reference: the encoder alone. A ratio of 0.87 means 15 % more time.
BENCH(ImgBlockMipsAndBlends) {
    constexpr Coord2u DIMS = {256, 128}, HALF_DIMS = {128, 64};
    for (GrFormat format : {GR_FORMAT_DXT1, GR_FORMAT_DXT5}) {
        Level image(format, DIMS), mip(format, HALF_DIMS), decoded(ARGB, DIMS), pixels(ARGB, HALF_DIMS);
        Blt(image, Level(MakeTestPixels(DIMS), DIMS));
        // Decodes and filters ahead of time, so that the reference encodes such pixels without
        // paying for the steps before.
        Blt(decoded, image);
        u8 * pixelLevels[2] = {decoded.bytes.data(), pixels.bytes.data()};
        ImgMipGenerate(pixelLevels, ARGB, DIMS, 1, 2);
        u8 * levels[2] = {image.bytes.data(), mip.bytes.data()};
        BenchCompare(
            format == GR_FORMAT_DXT1 ? "img_mip_dxt1" : "img_mip_dxt5", 0.87,
            [&] { ImgMipGenerate(levels, format, DIMS, 1, 2); }, [&] { Blt(mip, pixels); });
    }
    Level dest(GR_FORMAT_DXT5, DIMS), source(MakeTestPixels(DIMS, false), DIMS), blended(ARGB, DIMS),
        encoded(GR_FORMAT_DXT5, DIMS);
    Blt(dest, Level(MakeTestPixels(DIMS), DIMS));
    // Blending changes `dest`, so its first state is kept and restored each round. Otherwise the
    // source would be blended onto its own earlier result. Restoring copies 32 KiB and counts as
    // part of our time.
    const Level original = dest;
    // The same steps as in the measured path, carried out on plain pixels: decode first, then
    // blend. What remains for the reference is the encoding.
    Blt(blended, dest);
    Blt(blended, source, GR_BLT_ALPHA_BLEND);
    BenchCompare(
        "img_blend_dxt5", 0.87,
        [&] {
            dest.bytes = original.bytes;
            Blt(dest, source, GR_BLT_ALPHA_BLEND);
        },
        [&] { Blt(encoded, blended); });
}

BENCH(ImgPalette) {
    u32 palettes[2][256];
    // Multiplying scatters the colours over both palettes, and the upper 24 bits of the product
    // become the colour under an alpha of 255. Entry 0 is 0xFF000000 and entry 1 is 0xFF9E3779.
    for (u32 i = 0; i < 512; i++) palettes[i / 256][i % 256] = 0xFF000000 | (i * 2654435761u >> 8);
    constexpr Coord2u SMALL = {16, 16};
    const std::vector<u32> image = MakeTestPixels(SMALL);
    Level source(image, SMALL), dest(GR_FORMAT_P8, SMALL);
    std::vector<u8> nearest(image.size());
    BenchCompare(
        "img_to_p8_small", 50, [&] { Blt(dest, source, 0, palettes[0]); },
        [&] {  // without vector instructions
            // Tries all 256 entries for each of the 256 pixels. A target of 50 cannot be met by
            // such a search with somewhat faster arithmetic.
            for (u32 pixel = 0; pixel < image.size(); pixel++) {
                // `bestSeconds` holds the least squared distance so far, not a time. It starts at
                // the largest value so that entry 0 is accepted.
                u32 color = image[pixel], bestSeconds = ~0u;
                for (u32 i = 0; i < 256; i++) {
                    i32 b = static_cast<i32>(color & 255) - static_cast<i32>(palettes[0][i] & 255);
                    i32 g = static_cast<i32>(color >> 8 & 255) - static_cast<i32>(palettes[0][i] >> 8 & 255);
                    i32 r =
                        static_cast<i32>(color >> 16 & 255) - static_cast<i32>(palettes[0][i] >> 16 & 255);
                    u32 distance = static_cast<u32>(r * r + g * g + b * b);
                    // On equal distances the lower index stays, because the comparison is strict.
                    // Alpha takes no part in the distance.
                    if (distance < bestSeconds) bestSeconds = distance, nearest[pixel] = static_cast<u8>(i);
                }
            }
            DoNotOptimize(nearest.data());
        });

    constexpr f64 TARGET = 1000;  // at most 1 ms per image with its own palette
    u32 count = 0;
    f64 seconds = 0;
    // Reports the average over the whole run and not the fastest round, because the clock is read
    // from one common start.
    for (const auto start = std::chrono::steady_clock::now(); seconds < BenchMaxSeconds(); ++count) {
        // Alternates between two palettes, so that no round gets the palette of the round before.
        ImgPalDestroyInverse(ImgPalCreateInverse(palettes[count % 2]));
        seconds = std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    }
    BenchReport("img_inverse_palettes_per_s", count / seconds, TARGET, 1);
}

BENCH(ImgFlips) {
    constexpr Coord2u DIMS = {2048, 2048};
    struct {
        const char * name;
        GrFormat format;
        bool x, y;
    } cases[] = {{"img_flip_x_argb", ARGB, true, false},
                 {"img_flip_y_argb", ARGB, false, true},
                 {"img_flip_x_888", GR_FORMAT_RGB888, true, false},
                 {"img_flip_x_dxt1", GR_FORMAT_DXT1, true, false},
                 {"img_flip_x_dxt5", GR_FORMAT_DXT5, true, false},
                 {"img_flip_y_dxt5", GR_FORMAT_DXT5, false, true}};
    for (const auto & test : cases) {
        Level level(test.format, DIMS);
        std::vector<u8> copy(level.bytes.size());
        u8 * bits = level.bytes.data();
        // The flip works in place and the copy writes elsewhere, so one buffer serves both.
        // Flipping again in the next round restores the order and costs the same work. At 0.6, a
        // flip may take about 1.67 times as long as copying its bytes.
        Compare(
            test.name, test.format == GR_FORMAT_RGB888, 0.6,
            [&] { ImgFlip(&bits, test.format, DIMS, 1, test.x, test.y); },
            [&] {
                std::memcpy(copy.data(), bits, copy.size());
                DoNotOptimize(copy.data());
            });
    }
}

// The references read and write blocks of adjacent pixels. Our time includes collecting each block from the image's rows.
BENCH(ImgDxt) {
    constexpr Coord2u DIMS = {256, 256};
    // 64 tiles across and 64 down make 4096. A tile has four rows of four pixels with four bytes
    // each, hence 16 and 64 bytes.
    constexpr u32 ACROSS = DIMS.x / 4, TILES = ACROSS * DIMS.y / 4, ROW_BYTES = 16, TILE_BYTES = 64;
    for (GrFormat format : {GR_FORMAT_DXT1, GR_FORMAT_DXT5}) {
        const bool hasAlpha = format == GR_FORMAT_DXT5;
        const u32 blockBytes = hasAlpha ? 16 : 8;
        Level pixels(MakeTestPixels(DIMS, !hasAlpha), DIMS), blocks(format, DIMS);
        std::vector<u8> tiles(pixels.bytes.size());
        // Collects each tile into 64 adjacent bytes and swaps red and blue, since stb and squish
        // expect red first while ARGB is stored with blue first. Tile 65 starts at (1 * 256 + 1) *
        // 16 = 4112, which is the fifth pixel of row 4.
        for (u32 tile = 0; tile < TILES; tile++)
            libyuv::ARGBToABGR(&pixels.bytes[(tile / ACROSS * 4 * ACROSS + tile % ACROSS) * ROW_BYTES],
                               DIMS.x * 4, &tiles[tile * TILE_BYTES], ROW_BYTES, 4, 4);
        BenchCompare(
            hasAlpha ? "img_dxt5_encode" : "img_dxt1_encode", 0.5, [&] { Blt(blocks, pixels); },
            [&] {
                for (u32 tile = 0; tile < TILES; tile++)
                    stb_compress_dxt_block(&blocks.bytes[tile * blockBytes], &tiles[tile * TILE_BYTES],
                                           hasAlpha, STB_DXT_NORMAL);
            });
        // The encoder's reference has left its own blocks in the shared buffer, so ours are
        // written again before decoding is measured.
        Blt(blocks, pixels);
        // Our decoder writes to rows of `pixels` and the reference to `tiles`. Both only read the
        // blocks, so they see the same input in every round.
        BenchCompare(
            hasAlpha ? "img_dxt5_decode" : "img_dxt1_decode", 3, [&] { Blt(pixels, blocks); },
            [&] {
                for (u32 tile = 0; tile < TILES; tile++)
                    squish::Decompress(&tiles[tile * TILE_BYTES], &blocks.bytes[tile * blockBytes],
                                       hasAlpha ? squish::kDxt5 : squish::kDxt1);
            });
    }
}

BENCH(ImgYtex) {
    constexpr Coord2u DIMS = {1024, 1024};
    std::vector<u32> image = MakeTestPixels(DIMS, false);
    // Clears the left 300 columns and the rows from 801 on. Large equal areas like these are what
    // a compressed file format can make use of.
    for (u32 i = 0; i < image.size(); i++)  // a leaf on a transparent background
        if (i % 1024 < 300 || i / 1024 > 800) image[i] = 0;
    Level blocks(GR_FORMAT_DXT5, DIMS);
    Blt(blocks, Level(image, DIMS));
    u8 * bits[2] = {blocks.bytes.data(), nullptr};
    TArray<u8> file;
    // Encodes the finished blocks, so decoding the file has to bring back DXT5 data and no pixels
    // need to be compressed.
    GrImageEncode(&file, u"ytex", bits, nullptr, GR_FORMAT_DXT5, DIMS, 1);

    int bytes = static_cast<int>(blocks.bytes.size());
    std::vector<char> packed(LZ4_compressBound(bytes)), unpacked(blocks.bytes.size());
    // LZ4 packs the same blocks, and its packed size is needed later because the buffer itself is
    // as large as the worst case.
    int packedBytes = LZ4_compress_default(reinterpret_cast<char *>(bits[0]), packed.data(), bytes,
                                           LZ4_compressBound(bytes));
    auto decode = [&] {
        ImgBits image;
        GrImageDecode(file.Data(), file.Count(), &image, nullptr, nullptr, nullptr, nullptr);
        // Decoding allocates the image, so it is freed in the same round and the time includes
        // both.
        GrImageFree(image);
    };
    BenchCompare("img_ytex_decode", 0.5, decode,
                 [&] { LZ4_decompress_safe(packed.data(), unpacked.data(), packedBytes, bytes); });
    f64 best = 1e9;
    for (u32 i = 0; i < 20; i++) {
        auto start = std::chrono::steady_clock::now();
        decode();
        // Bytes per nanosecond are the same number as gigabytes per second: 1048576 bytes in
        // 500000 ns would be about 2.1.
        best = std::min(
            best, std::chrono::duration<f64, std::nano>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("img_ytex_gb_per_s", bytes / best, 1, 1);
}

BENCH(ImgScale) {
    constexpr Coord2u FROM = {256, 256}, TO = {128, 128};
    std::vector<u32> source = MakeTestPixels(FROM, false), dest(TO.x * TO.y);
    BenchCompare(
        "img_bicubic_half", 4, [&] { ImgScale(dest.data(), TO, source.data(), FROM, 1); },
        [&] {  // without vector instructions
            // The weights add up to 1, so an even area keeps its colour. The outer ones are
            // negative, which sharpens edges but can push results below 0 or above 255.
            constexpr f32 W[4] = {-0.125f, 0.625f, 0.625f, -0.125f};
            for (u32 y = 0; y < TO.y; y++)
                for (u32 x = 0; x < TO.x; x++) {
                    f32 plain[4] = {}, weighted[3] = {};
                    for (u32 k = 0; k < 16; k++) {
                        u32 pixel =
                            source[((2 * y + k / 4 - 1) & 255) * FROM.x + ((2 * x + k % 4 - 1) & 255)];
                        f32 w = W[k % 4] * W[k / 4], alpha = static_cast<f32>(pixel >> 24);
                        plain[3] += w * alpha;
                        for (u32 c = 0; c < 3; c++) {
                            f32 channel = static_cast<f32>(pixel >> 8 * c & 255);
                            plain[c] += w * channel;
                            weighted[c] += w * channel * alpha;
                        }
                    }
                    f32 alpha = std::min(std::max(plain[3], 0.0f), 255.0f);
                    u32 rounded = static_cast<u32>(alpha + 0.5f), result = rounded << 24;
                    for (u32 c = 0; c < 3; c++) {
                        // Colours are weighted by alpha, so that hidden colours of transparent
                        // pixels do not bleed into visible ones. At a rounded alpha of 0 or 255
                        // the plain sum is used, which also prevents a division by zero, since any
                        // other value means an alpha of at least 0.5.
                        f32 channel = rounded == 0 || rounded == 255 ? plain[c] : weighted[c] / alpha;
                        result |= static_cast<u32>(std::min(std::max(channel, 0.0f), 255.0f) + 0.5f) << 8 * c;
                    }
                    dest[y * TO.x + x] = result;
                }
        });
}
