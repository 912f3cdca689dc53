/*
 * Checks how images are encoded, decoded, converted, scaled and given mip levels. Most tests turn
 * generated pixels into some format with Convert(), write them with Encode(), and read them back
 * with Decode() or through ImageMagick. ToArgbImage() then brings both sides to ARGB, where
 * FindMaxDifference() compares them. Other tests feed files that are built byte by byte, cut short
 * or read from the corpus, and a fuzz target takes arbitrary input. ImageMagick's `convert` must
 * be on the search path, and the corpus is opened relative to the working directory.
 */
#include "engine/gr/img/grimage.h"
#include "base/rtl/log.h"
#include "engine/gr/img/imgfile.h"
#include "engine/gr/img/imgpixel.h"
#include "host/system/file.h"
#include "pixels.h"
#include "testlib/fuzz.h"
#include "testlib/memops.h"
#include "testlib/test.h"
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <sys/resource.h>

namespace {

// Rows follow each other from the top without padding. MagickRead() sizes `pixels` by what it has
// read, so the count can disagree with `dims`; FindMaxDifference() reports that.
struct ArgbImage {  // ARGB 8888
    Coord2u dims;
    std::vector<u32> pixels;
};

// Fills an image with runs and noise, so that every kind of compressed packet occurs.
ArgbImage MakeImage(TestRandom & random, Coord2u dims) {
    ArgbImage argb = {dims, std::vector<u32>(dims.x * dims.y)};
    u32 color = 0xFF102030;
    for (u32 & pixel : argb.pixels) {
        // A new colour comes at one pixel in three on average, so short runs alternate with single
        // pixels. Its alpha is random as well. Now and then the colour is made opaque, which lasts
        // until the next change.
        if (random.OneIn(3)) color = static_cast<u32>(random.Next());
        if (random.OneIn(60)) color |= 0xFF000000;
        pixel = color;
    }
    for (u32 x = 0; x < dims.x; x++) argb.pixels[x] = 0xFFFFFFFF;  // the first row is a single run
    return argb;
}

// `dims` is the size of the chosen level, not of the whole image. The conversion to ARGB has to
// succeed in a single pass.
ArgbImage ToArgbImage(const ImgBits image, u32 level, const u32 * palette, GrFormat format, Coord2u dims) {
    ArgbImage argb = {dims, std::vector<u32>(dims.x * dims.y)};
    u8 * pixels = reinterpret_cast<u8 *>(argb.pixels.data());
    u32 passes = ImgBlt({.bits = &pixels, .format = ARGB},
                        {.bits = image + level, .palette = palette, .format = format}, dims);
    EXPECT_EQ(passes, 1u);
    return argb;
}

// A failed assertion leaves only this function. The caller goes on and then fails on the file that
// was not written.
void Shell(const std::string & command) { ASSERT_EQ(std::system(command.c_str()), 0) << command; }

std::string Size(Coord2u dims) { return std::to_string(dims.x) + "x" + std::to_string(dims.y); }

// ImageMagick assumes that the colours of translucent pixels in PSD files are blended with white.
void MakeOpaqueOrClear(ArgbImage * argb) {
    // The top bit of alpha decides: 0x80123456 becomes 0xFF123456, while 0x7F123456 becomes 0.
    for (u32 & pixel : argb->pixels) pixel = pixel >> 31 ? pixel | 0xFF000000 : 0;
}

// Raw RGBA bytes, loaded as little-endian words, have red in the lowest byte, whereas ARGB has
// blue there. 0xFF102030 becomes 0xFF302010. A second swap restores the original, so the same
// function serves for reading and for writing.
void SwapRedAndBlue(ArgbImage * argb) {
    for (u32 & pixel : argb->pixels)
        pixel = (pixel & 0xFF00FF00) | (pixel & 0xFF) << 16 | (pixel >> 16 & 0xFF);
}

// Reads a file with ImageMagick. `page` selects one of several images, such as "[1]".
ArgbImage MagickRead(TestFolder & folder, const std::string & path, Coord2u dims, const char * page = "") {
    std::string raw = folder.File("read.rgba");
    Shell("convert '" + path + page + "' -auto-orient -depth 8 '" + raw + "'");
    std::vector<u8> bytes = TestReadFile(raw);
    // The count comes from the file and not from `dims`. If ImageMagick wrote another size, or
    // several images in a row, the comparison notices it.
    ArgbImage argb = {dims, std::vector<u32>(bytes.size() / 4)};
    std::memcpy(argb.pixels.data(), bytes.data(), bytes.size());
    SwapRedAndBlue(&argb);
    return argb;
}

// `argb` is a copy because its channels are swapped in place. The path is appended directly to
// `options`, which must therefore end with a space or with a format prefix such as "BMP3:".
void MagickWrite(TestFolder & folder, ArgbImage argb, const std::string & options, const std::string & path) {
    std::string raw = folder.File("write.rgba");
    SwapRedAndBlue(&argb);
    TestWriteFile(raw, argb.pixels.data(), argb.pixels.size() * 4);
    Shell("convert -size " + Size(argb.dims) + " -depth 8 '" + raw + "' " + options + path);
}

// Returns 256 for images of different sizes. That is more than two 8-bit channels can differ and
// above every tolerance used here, so such a pair fails each check.
u32 FindMaxDifference(const ArgbImage & a, const ArgbImage & b) {
    if (a.pixels.size() != b.pixels.size()) return 256;
    u32 maxDifference = 0;
    for (usize i = 0; i < a.pixels.size(); i++) {
        // The colour of transparent pixels does not matter.
        if (a.pixels[i] >> 24 == 0 && b.pixels[i] >> 24 == 0) continue;
        maxDifference = std::max(maxDifference, Difference(a.pixels[i], b.pixels[i]));
    }
    return maxDifference;
}

// Must not be copied, since both copies would free the same bits. GR_FORMATS, the number of
// formats, stands for "no format". The palette is not freed on its own.
struct Image {  // a decoded image, freed by its destructor
    ImgBits bits = nullptr;
    u32 * palette = nullptr;
    GrFormat format = GR_FORMATS;
    Coord2u dims = {};
    u32 levels = 0;
    ~Image() { GrImageFree(bits); }
};

// Without a palette the decoder is given a null pointer for it, and palette images then arrive as
// plain colours.
bool Decode(const std::vector<u8> & file, Image * image, bool withPalette = true) {
    return GrImageDecode(file.data(), file.size(), &image->bits, withPalette ? &image->palette : nullptr,
                         &image->format, &image->dims, &image->levels);
}

// Converts an image to `format`. P8 images get a random palette.
void Convert(const ArgbImage & argb, GrFormat format, u32 levels, Image * image) {
    // The fixed seed gives every P8 image the same palette.
    TestRandom random(5);
    image->format = format;
    image->dims = argb.dims;
    image->levels = levels;
    image->bits = GrImageAlloc(format, argb.dims, levels, &image->palette);
    if (image->palette)
        for (u32 i = 0; i < 256; i++) image->palette[i] = 0xFF000000 | static_cast<u32>(random.Next());
    // Smaller levels are not scaled down. Each one takes the first pixels of `argb` and lays them
    // out in its own width: level 1 of a 27 x 10 image is 13 x 5 and holds the first 65 pixels. A
    // level that is mixed up with another one therefore shows.
    for (u32 level = 0; level < levels; level++) {
        Coord2u dims = ImgCalcLevelDims(argb.dims, level);
        const u8 * pixels = reinterpret_cast<const u8 *>(argb.pixels.data());
        ImgBlt({.bits = image->bits + level, .palette = image->palette, .format = format},
               {.bits = &pixels, .format = ARGB}, dims);
    }
}

std::vector<u8> Encode(const Image & image, const char16_t * ending) {
    TArray<u8> file;
    EXPECT_TRUE(
        GrImageEncode(&file, ending, image.bits, image.palette, image.format, image.dims, image.levels));
    return {file.begin(), file.end()};
}

ArgbImage ToArgbImage(const Image & image, u32 level = 0) {
    return ToArgbImage(image.bits, level, image.palette, image.format, ImgCalcLevelDims(image.dims, level));
}

// ImageMagick rounds differently when it expands 5-bit channels and interpolates the colours of a block.
u32 RoundingOf(GrFormat format) { return format >= GR_FORMAT_DXT1 || ImgFmtGetBitCount(format) == 16; }

}  // namespace

TEST(GrImage, ImageMagickReadsWrittenFiles) {
    // `ending` selects the encoder under test, and `path` is the file name that ImageMagick gets
    // to see.
    const struct {
        const char16_t * ending;
        const char * path;
        std::vector<GrFormat> formats;
    } cases[] = {
        {u"bmp",
         "a.bmp",
         {GR_FORMAT_XRGB8888, GR_FORMAT_RGB888, GR_FORMAT_RGB565, GR_FORMAT_RGB555, GR_FORMAT_P8}},
        {u"rle", "rle.bmp", {GR_FORMAT_P8}},
        {u"tga",
         "a.tga",
         {ARGB, GR_FORMAT_ARGB1555, GR_FORMAT_RGB888, GR_FORMAT_RGB555, GR_FORMAT_L8, GR_FORMAT_P8}},
        {u"pcx", "a.pcx", {GR_FORMAT_RGB888, GR_FORMAT_L8, GR_FORMAT_P8}},
        {u"psd", "a.psd", {ARGB, GR_FORMAT_RGB888, GR_FORMAT_L8}},
        {u"dds",
         "a.dds",
         {ARGB, GR_FORMAT_XRGB8888, GR_FORMAT_RGB888, GR_FORMAT_RGB565, GR_FORMAT_L8, GR_FORMAT_DXT1,
          GR_FORMAT_DXT3, GR_FORMAT_DXT5}},
    };
    TestRandom random;
    TestFolder folder;
    for (const auto & c : cases)
        for (GrFormat format : c.formats) {
            SCOPED_TRACE(std::string(c.path) + " of format " + std::to_string(format));
            // The width is 301 or 303. Being odd, it makes formats that align their rows add
            // padding: 301 pixels of 3 bytes are 903 bytes, which BMP stores as 904. It also
            // exceeds the 255 pixels that one BMP run can hold.
            ArgbImage argb = MakeImage(random, {301 + 2 * random.Below(2), 7});
            // The second row has no runs and is longer than a packet.
            for (u32 x = 0; x < argb.dims.x; x++)
                argb.pixels[argb.dims.x + x] = x & 1 ? 0xFFFFFFFF : 0xFF000000;
            // ImageMagick does not treat the fourth channel as transparency.
            if (c.path == std::string("a.psd"))
                for (u32 & pixel : argb.pixels) pixel |= 0xFF000000;
            Image image, back;
            Convert(argb, format, 1, &image);
            const std::vector<u8> file = Encode(image, c.ending);
            TestWriteFile(folder.File(c.path), file.data(), file.size());
            // The reference is the converted image and not `argb`, because a format such as RGB
            // 565 has already lost precision before the file is written.
            EXPECT_LE(
                FindMaxDifference(MagickRead(folder, folder.File(c.path), argb.dims), ToArgbImage(image)),
                RoundingOf(format));

            ASSERT_TRUE(Decode(file, &back));  // the file also decodes to the same image
            EXPECT_EQ(back.format, format);
            EXPECT_EQ(FindMaxDifference(ToArgbImage(back), ToArgbImage(image)), 0u);
        }
}

TEST(GrImage, ReadsFilesOfImageMagick) {
    // Both strings end with a space, because further options or the path follow directly.
    const std::string palette = "-alpha off -type palette -colors 40 ", grey = "-alpha off -colorspace gray ";
    const struct {
        std::string options;
        const char * path;
        u32 width;
        GrFormat format;
    } cases[] = {
        {"BMP:", "a.bmp", 13, ARGB},
        {"-alpha off BMP3:", "a.bmp", 13, GR_FORMAT_RGB888},
        {"-alpha off -define bmp:subtype=RGB565 BMP:", "a.bmp", 13, GR_FORMAT_RGB565},
        {"-alpha off -define bmp:subtype=RGB555 BMP:", "a.bmp", 13, GR_FORMAT_RGB555},
        {palette + "-compress none BMP3:", "a.bmp", 13, GR_FORMAT_P8},
        {palette + "-compress RLE BMP3:", "a.bmp", 15, GR_FORMAT_P8},
        {"-compress none ", "a.tga", 13, ARGB},
        {"-compress RLE ", "a.tga", 13, ARGB},
        {"-alpha off -compress RLE ", "a.tga", 13, GR_FORMAT_RGB888},
        {"-alpha off -depth 5 ", "a.tga", 13, GR_FORMAT_RGB555},
        {palette, "a.tga", 13, GR_FORMAT_P8},
        {grey, "a.tga", 13, GR_FORMAT_L8},
        {"-alpha off ", "a.pcx", 13, GR_FORMAT_RGB888},
        {palette, "a.pcx", 13, GR_FORMAT_P8},
        {"-compress none ", "a.psd", 13, ARGB},
        {"-alpha off -compress RLE ", "a.psd", 13, GR_FORMAT_RGB888},
        {grey + "-compress RLE ", "a.psd", 13, GR_FORMAT_L8},
        {"-define dds:compression=none ", "a.dds", 13, ARGB},
        {"-alpha off -define dds:compression=none ", "a.dds", 13, GR_FORMAT_RGB888},
        {"-alpha off -define dds:compression=dxt1 ", "a.dds", 13, GR_FORMAT_DXT1},
        {"-define dds:compression=dxt5 ", "a.dds", 13, GR_FORMAT_DXT5},
    };
    TestRandom random;
    TestFolder folder;
    for (const auto & c : cases) {
        SCOPED_TRACE(c.options + c.path + " of width " + std::to_string(c.width));
        const std::string path = folder.File(c.path);
        ArgbImage argb = MakeImage(random, {c.width, 9});
        // These are the cases with alpha. With only full or no opacity, blending with white
        // changes no visible colour.
        if (c.format == ARGB) MakeOpaqueOrClear(&argb);
        MagickWrite(folder, argb, c.options, path);
        Image image;
        ASSERT_TRUE(Decode(TestReadFile(path), &image));
        EXPECT_EQ(image.format, c.format);
        EXPECT_EQ(image.dims, argb.dims);
        // The reference is ImageMagick's own reading of the file, so colours that it lost while
        // reducing the palette do not count as errors. "[0]" picks the first image, which in a PSD
        // file is the merged picture and not a layer.
        EXPECT_LE(FindMaxDifference(MagickRead(folder, path, argb.dims, "[0]"), ToArgbImage(image)),
                  RoundingOf(c.format));
    }
}

// ImageMagick writes these files but cannot read them back. The images therefore use few colours, which must survive
// unchanged.
TEST(GrImage, ReadsVariantsThatOnlyImageMagickWrites) {
    const struct {
        const char * options;
        const char16_t * ending;
        u32 width;
    } cases[] = {
        {"PSD:", u"psd", 13},
        // The padding of each row is compressed too, and here as long as the row.
        {"-compress RLE BMP3:", u"rle", 2},
        {"-compress RLE BMP3:", u"rle", 1},
    };
    TestRandom random;
    TestFolder folder;
    for (const auto & c : cases) {
        SCOPED_TRACE(c.options + std::to_string(c.width));
        ArgbImage argb = MakeImage(random, {c.width, 30});
        // Keeps one bit of red, two of green and one of blue. That leaves at most 2 * 4 * 2 = 16
        // colours, which fit into a palette without being approximated, so the test can demand
        // equal pixels.
        for (u32 & pixel : argb.pixels) pixel = (pixel & 0x80C080) | 0xFF000000;
        MagickWrite(folder, argb, std::string("-alpha off -type palette ") + c.options, folder.File("file"));
        Image image, decoded;
        ASSERT_TRUE(Decode(TestReadFile(folder.File("file")), &image));
        EXPECT_EQ(image.format, GR_FORMAT_P8);
        EXPECT_EQ(ToArgbImage(image).pixels, argb.pixels);
        // The same pixels also have to pass through the encoder under test, which `ending`
        // selects.
        ASSERT_TRUE(Decode(Encode(image, c.ending), &decoded));
        EXPECT_EQ(ToArgbImage(decoded).pixels, argb.pixels);
    }
}

TEST(GrImage, LevelsMatchImageMagick) {
    TestRandom random;
    TestFolder folder;
    const std::string ours = folder.File("ours.dcx"), theirs = folder.File("theirs.dcx");
    // One page per mip level, written and read back.
    for (GrFormat format : {GR_FORMAT_RGB888, GR_FORMAT_P8}) {
        Image image, back;
        // The four levels are 27 x 10, 13 x 5, 6 x 2 and 3 x 1.
        Convert(MakeImage(random, {27, 10}), format, 4, &image);
        const std::vector<u8> file = Encode(image, u"dcx");
        TestWriteFile(ours, file.data(), file.size());
        // ImageMagick writes true colours here, so the palette image comes back in another format.
        // Only the ARGB pixels are compared for that reason, not the formats.
        Shell("convert '" + ours + "' -type truecolor '" + theirs + "'");
        ASSERT_TRUE(Decode(TestReadFile(theirs), &back));
        ASSERT_EQ(back.levels, image.levels);
        for (u32 level = 0; level < image.levels; level++) {
            const ArgbImage expected = ToArgbImage(image, level);
            const std::string page = "[" + std::to_string(level) + "]";
            EXPECT_EQ(MagickRead(folder, ours, expected.dims, page.c_str()).pixels, expected.pixels) << level;
            EXPECT_EQ(ToArgbImage(back, level).pixels, expected.pixels) << level;
        }
    }

    // ImageMagick reads only the largest level of a DDS file but writes all of them. A gradient must stay a gradient
    // on each level.
    auto makeGradient = [](Coord2u dims) {
        ArgbImage argb = {dims, std::vector<u32>(dims.x * dims.y)};
        // Each pixel gets the green value at its centre, so a gradient made for a small level
        // matches the average of the large one. At width 64 the first pixel is 128 / 64 = 2; at
        // width 8 it is 128 / 8 = 16, the mean of 2, 6, 10 up to 30.
        for (u32 i = 0; i < argb.pixels.size(); i++)
            argb.pixels[i] = 0xFF000000 | (i % dims.x * 256 + 128) / dims.x << 8;
        return argb;
    };
    constexpr u32 TOLERANCE = 12;  // caused by its filter at the image edges
    for (std::string compression : {"none", "dxt1", "dxt5"}) {
        const std::string path = folder.File("a.dds");
        MagickWrite(folder, makeGradient({64, 32}),
                    "-define dds:mipmaps=3 -define dds:compression=" + compression + " ", path);
        Image image;
        ASSERT_TRUE(Decode(TestReadFile(path), &image));
        // Three mipmaps in addition to the largest level.
        ASSERT_EQ(image.levels, 4u);
        for (u32 level = 0; level < image.levels; level++)
            EXPECT_LE(FindMaxDifference(ToArgbImage(image, level),
                                        makeGradient(ImgCalcLevelDims(image.dims, level))),
                      TOLERANCE)
                << compression << ", level " << level;
        // The decoded levels are encoded once more, and ImageMagick must still be able to read the
        // largest one.
        const std::vector<u8> file = Encode(image, u"dds");
        TestWriteFile(path, file.data(), file.size());
        EXPECT_LE(FindMaxDifference(MagickRead(folder, path, image.dims), ToArgbImage(image)),
                  RoundingOf(image.format));
    }
}

TEST(GrImage, FilesPreserveMipLevels) {
    TestRandom random;
    for (u32 i = 0; i < 200; i++) {
        GrFormat format = static_cast<GrFormat>(random.Below(GR_FORMATS));
        bool blocks = format >= GR_FORMAT_DXT1;
        bool packs = format == GR_FORMAT_RGB888 || format == GR_FORMAT_L8 || format == GR_FORMAT_P8;
        // Dividing by alpha magnifies rounding errors.
        bool premultiplied = format == GR_FORMAT_DXT2 || format == GR_FORMAT_DXT4;
        if (format == GR_FORMAT_R32F) continue;
        // Premultiplied block formats go to DDS, the other block formats to YTEX or DDS. P8 is
        // stored as DCX in every case, RGB 888 and L8 in half of them, and what remains goes to
        // DDS.
        const char16_t * ending = blocks && !premultiplied && random.OneIn(2)            ? u"ytex"
                                  : format == GR_FORMAT_P8 || (packs && random.OneIn(2)) ? u"dcx"
                                                                                         : u"dds";
        Coord2u dims = {1 + random.Below(50), 1 + random.Below(50)};
        // Any length from the largest level alone to the full chain, so incomplete chains are
        // covered too.
        u32 levels = 1 + random.Below(ImgCalcLevelCount(dims));
        Image image, back;
        Convert(MakeImage(random, dims), format, levels, &image);
        TArray<u8> file;
        ASSERT_TRUE(GrImageEncode(&file, ending, image.bits, image.palette, format, dims, levels));
        ASSERT_TRUE(Decode({file.begin(), file.end()}, &back));
        ASSERT_EQ(back.format, format);
        ASSERT_EQ(back.levels, levels);
        for (u32 level = 0; level < levels; level++) {
            Coord2u side = ImgCalcLevelDims(dims, level);
            ASSERT_LE(FindMaxDifference(ToArgbImage(back.bits, level, back.palette, format, side),
                                        ToArgbImage(image.bits, level, image.palette, format, side)),
                      blocks ? 3u : 0u)  // blocks of one colour are encoded again
                << "format " << format << " level " << level << " of " << dims.x << " x " << dims.y;
        }
    }
}

// The expected bytes were worked out by hand. They must not change, because existing files use this format.
TEST(GrImage, YtexFilesMatchReferenceBytes) {
    // Returns the file as 32-bit words for comparison with the expected ones. The list of levels
    // ends with a null pointer.
    auto encode = [](GrFormat format, Coord2u dims, std::vector<u32> blocks) {
        u8 * bits[2] = {reinterpret_cast<u8 *>(blocks.data()), nullptr};
        TArray<u8> file;
        EXPECT_TRUE(GrImageEncode(&file, u"ytex", bits, nullptr, format, dims, 1));
        std::vector<u32> words(file.Count() / 4);
        MemCopy(words.data(), file.Data(), file.Count());
        return words;
    };
    // 64 transparent blocks in runs of 18, 18, 18 and 10, as the bits 01 1, 01 1, 01 1, 00 0111 1.
    std::vector<u32> holes;
    // The first colour of each block, `i`, is not greater than the second, 0xFFFF. In DXT1 that
    // selects the mode in which index 3 is transparent, and every index here is 3. The blocks
    // differ in their bytes but look alike, so they have to end up in common runs.
    for (u32 i = 0; i < 64; i++) holes.insert(holes.end(), {0xFFFF0000 | i, 0xFFFFFFFF});
    // The bits 011 011 011 000 1111 are 0x6D8F, stored at the top of the last word. The fourth
    // word counts the bytes from itself to the end of the file: 24 - 12 = 12.
    EXPECT_EQ(encode(GR_FORMAT_DXT1, {32, 32}, holes),
              (std::vector<u32>{ImgFourCc("YTEX"), ImgFourCc("DXT1"), 32 | 32 << 16, 12, 1, 0x6D8F0000}));

    // Two red blocks with alpha 5. First the alpha: 0101, then a run of two (00 1111) of kind 11. Then the colour: a
    // run of two and the bit 1.
    std::vector<u32> red = {0x55555555, 0x55555555, 0x0000F800, 0,
                            0x55555555, 0x55555555, 0xF8000000, 0x55555555};
    std::vector<u32> file = encode(GR_FORMAT_DXT3, {8, 4}, red);
    EXPECT_EQ(file, (std::vector<u32>{ImgFourCc("YTEX"), ImgFourCc("DXT3"), 8 | 4 << 16, 16, 10, 0x53FFF000,
                                      0x03E00000}));
    Image decoded;  // decoded in four-colour mode, as hardware does for DXT3
    ASSERT_TRUE(
        Decode({reinterpret_cast<u8 *>(file.data()), reinterpret_cast<u8 *>(file.data() + 7)}, &decoded));
    // Words 0, 1, 4 and 5 are the alpha halves of the two blocks, where each pixel takes the 4
    // bits 0101.
    for (u32 word : {0u, 1u, 4u, 5u}) EXPECT_EQ(MemLoad<u32>(decoded.bits[0] + word * 4), 0x55555555u);
    // Colour 0 is 0xF801 and colour 1 is 0xF800, and all indices are 1, which selects the pure
    // red. Colour 0 has to be the greater one, because that order means four colours.
    EXPECT_EQ(MemLoad<u64>(decoded.bits[0] + 8), 0x55555555'F800F801u);
}

// Valid variants of the formats that neither this encoder nor ImageMagick writes.
TEST(GrImage, ReadsRareFileVariants) {
    constexpr u32 BLACK = 0xFF000000, WHITE = 0xFFFFFFFF, RED = 0xFFFF0000, GREEN = 0xFF00FF00,
                  BLUE = 0xFF0000FF, CLEAR_GREEN = 0x0000FF00;
    // Joins the header and the data and decodes them without a palette, so palette files are
    // compared by their final colours.
    auto expect = [](const char * what, std::vector<u8> file, std::vector<u8> rest, ArgbImage expected) {
        SCOPED_TRACE(what);
        file.insert(file.end(), rest.begin(), rest.end());
        // A BMP file holds its own size at byte 2. It is filled in here, when the length of the
        // data is known.
        if (file[0] == 'B') MemStore(file.data() + 2, static_cast<u32>(file.size()));
        Image image;
        ASSERT_TRUE(Decode(file, &image, false));
        ASSERT_EQ(image.dims, expected.dims);
        EXPECT_EQ(ToArgbImage(image.bits, 0, nullptr, image.format, image.dims).pixels, expected.pixels);
    };

    // 5 x 4 pixels, palette of 4. From the bottom: a cut row, an empty row, a position change, literal pixels.
    std::vector<u8> bmp(70);
    MemCopy(bmp.data(), "BM", 2);
    // The fields are little-endian and the buffer is zeroed, so setting the low byte is enough.
    // The pixels start at 54 + 4 * 4 = 70, behind the headers and the palette.
    bmp[10] = 70, bmp[14] = 40, bmp[18] = 5, bmp[22] = 4, bmp[26] = 1, bmp[28] = 8, bmp[30] = 1, bmp[46] = 4;
    for (u32 i = 0; i < 4; i++) MemStore(bmp.data() + 54 + 4 * i, (u32[]){WHITE, RED, GREEN, BLUE}[i]);
    // The bottom row comes first in the file and last in the expected pixels. 2, 1 is a run of two
    // pixels of entry 1, and 0, 0 ends the row early, so its other three pixels become opaque
    // black and not entry 0, which is white. The top row consists of the four literal pixels 1, 2,
    // 3, 1 and a run of one pixel of entry 3.
    expect("bmp", bmp, {2, 1, 0, 0, 0, 0, 0, 2, 0, 1, 0, 0, 0, 4, 1, 2, 3, 1, 1, 3, 0, 1},
           {{5, 4}, {RED,   GREEN, BLUE,  RED,   BLUE,  WHITE, WHITE, WHITE, WHITE, WHITE,
                     BLACK, BLACK, BLACK, BLACK, BLACK, RED,   RED,   BLACK, BLACK, BLACK}});

    bmp.resize(54);  // 2 x 1 pixels of 32 bits, whose fourth byte is unused
    bmp[10] = 54, bmp[18] = 2, bmp[22] = 1, bmp[28] = 32, bmp[30] = 0, bmp[46] = 0;
    // The bytes are in the order blue, green, red and unused. The unused ones are 0 and 7, yet
    // both pixels must come out opaque.
    expect("bmp of 32 bits", bmp, {0, 0, 0xFF, 0, 0xFF, 0, 0, 7}, {{2, 1}, {RED, BLUE}});

    // Run-length encoded, from right to left and top to bottom, with a 16-bit palette that starts at entry 1. The
    // data ends after the fifth pixel, where the extension area starts, as the footer says.
    std::vector<u8> tga = {0, 1, 9, 1, 0, 2, 0, 16, 0, 0, 0, 0, 3, 0, 2, 0, 8, 0x30, 0x00, 0xFC, 0xE0, 0x03};
    // 0x81, 1 is a run of two reds, and 2 announces the three literal pixels 2, 1, 2. The next
    // bytes, 0, 1, would be a sixth pixel, but they are at offset 22 + 6 = 28, where the extension
    // area begins according to the footer. That pixel stays black.
    std::vector<u8> rest = {0x81, 1, 2, 2, 1, 2, 0, 1, 28, 0, 0, 0, 0, 0, 0, 0};
    // The loop also adds the terminating zero of the string, which is the last byte of the
    // signature.
    for (char c : "TRUEVISION-XFILE.") rest.push_back(static_cast<u8>(c));
    expect("tga", tga, rest, {{3, 2}, {CLEAR_GREEN, RED, RED, BLACK, CLEAR_GREEN, RED}});

    std::vector<u8> psd = {'8', 'B', 'P', 'S', 0, 1, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 1, 0, 0, 0, 3, 0, 8, 0,
                           3,   0,   0,   0,   0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 3, 0, 4, 0, 2, 0, 2, 0, 2};
    // Each channel has one row. Red starts with 0x80, a command that does nothing, and then 0xFE
    // repeats the next byte 257 - 254 = 3 times. Green is three literal bytes, and blue and alpha
    // are runs. The fifth channel, filled with 0x55, must not appear in the result.
    expect("psd: an empty command, a fifth channel", psd,
           {0x80, 0xFE, 9, 2, 1, 2, 3, 0xFE, 7, 0xFE, 0xFF, 0xFE, 0x55},
           {{3, 1}, {0xFF090107, 0xFF090207, 0xFF090307}});

    std::vector<u8> pcx(128);
    pcx[0] = 10, pcx[1] = 5, pcx[2] = 1, pcx[3] = 8, pcx[8] = 2, pcx[65] = 1, pcx[66] = 3, pcx[68] = 2;
    // The low six bits of 0xC0 give a run of length 0, so the 5 after it yields no pixel. 0xC3
    // then repeats the 9 three times.
    expect("pcx: an empty run", pcx, {0xC0, 5, 0xC3, 9}, {{3, 1}, {0xFF090909, 0xFF090909, 0xFF090909}});

    std::vector<u8> dds(128);  // luminance, but with masks for all three colours, as many programs write it
    MemCopy(dds.data(), "DDS ", 4);
    dds[4] = 124, dds[8] = 6, dds[9] = 0x10, dds[12] = 1, dds[16] = 2, dds[76] = 32, dds[82] = 2, dds[88] = 8;
    dds[92] = dds[96] = dds[100] = 0xFF;
    expect("dds", dds, {5, 6}, {{2, 1}, {0xFF050505, 0xFF060606}});
}

// The outer 8 pixels of each 128-pixel tile are not stored. Decoding fills them with a mirror image of the next 8.
TEST(GrImage, TerrainTilesMirrorBorders) {
    TestRandom random;
    Image image, decoded;
    Convert(MakeImage(random, {256, 256}), GR_FORMAT_DXT3, 1, &image);
    TArray<u8> terrain, plain;
    ASSERT_TRUE(GrImageEncode(&terrain, u"yttx", image.bits, nullptr, GR_FORMAT_DXT3, {256, 256}, 1));
    ASSERT_TRUE(GrImageEncode(&plain, u"ytex", image.bits, nullptr, GR_FORMAT_DXT3, {256, 256}, 1));
    // Each tile keeps 128 - 16 = 112 pixels per side, which are 28 blocks. Two tiles side by side
    // give 56 blocks of 16 bytes, after a header of 20 bytes.
    EXPECT_LE(terrain.Count(), 20 + 56 * 56 * 16u);
    EXPECT_GT(plain.Count(), terrain.Count());
    ASSERT_TRUE(Decode({terrain.begin(), terrain.end()}, &decoded));
    ArgbImage original = ToArgbImage(image.bits, 0, nullptr, GR_FORMAT_DXT3, image.dims);
    ArgbImage decodedArgb = ToArgbImage(decoded.bits, 0, nullptr, GR_FORMAT_DXT3, image.dims);
    // Maps a coordinate to the one whose pixel should appear there. Within a tile 0 becomes 15, 7
    // becomes 8, 120 becomes 119 and 127 becomes 112; everything from 8 to 119 stays as it is.
    auto mirrorBorder = [](u32 coordinate) {
        u32 inTile = coordinate % 128;
        return coordinate - inTile + (inTile < 8 ? 15 - inTile : inTile >= 120 ? 239 - inTile : inTile);
    };
    for (u32 y = 0; y < 256; y++)
        for (u32 x = 0; x < 256; x++)
            ASSERT_EQ(decodedArgb.pixels[y * 256 + x],
                      original.pixels[mirrorBorder(y) * 256 + mirrorBorder(x)])
                << x << "," << y;
}

TEST(GrImage, PalettesAreKeptOrRemoved) {
    Image image;
    Convert({{2, 2}, std::vector<u32>(4, 0xFF808080)}, GR_FORMAT_P8, 1, &image);
    for (u32 alpha : {0xFFu, 0x80u}) {
        // Convert() makes all palette entries opaque. One translucent entry is enough to turn the
        // result from RGB 888 into ARGB 8888.
        image.palette[9] = alpha << 24;
        TArray<u8> file;
        // The ending may be a whole file name, in capitals as well.
        ASSERT_TRUE(GrImageEncode(&file, u"picture.TGA", image.bits, image.palette, GR_FORMAT_P8, {2, 2}, 1));
        std::vector<u8> data(file.begin(), file.end());
        Image plain;
        GrFormat format;
        ASSERT_TRUE(Decode(data, &plain, false));
        EXPECT_EQ(plain.format, u32{alpha == 0xFF ? GR_FORMAT_RGB888 : GR_FORMAT_ARGB8888});
        // Asking for the format alone must give the same answer as a real decode without a
        // palette.
        EXPECT_TRUE(GrImageDecode(data.data(), data.size(), nullptr, nullptr, &format, nullptr, nullptr));
        EXPECT_EQ(format, plain.format);
    }
    // A palette cannot be requested without the bits. The call reports the misuse and fails.
    EXPECT_VERIFY(EXPECT_FALSE(GrImageDecode("x", 1, nullptr, &image.palette, nullptr, nullptr, nullptr)));
    TArray<u8> file;
    // The ending must match as a whole; starting with "tga" is not enough.
    EXPECT_FALSE(GrImageEncode(&file, u"tga2", image.bits, image.palette, GR_FORMAT_P8, {2, 2}, 1));
}

// A horizontal wave of greys must keep its shape at every size and in every format.
TEST(GrImage, ScalesEveryFormat) {
    auto wave = [](Coord2u dims) {
        ArgbImage argb = {dims, std::vector<u32>(dims.x * dims.y)};
        for (u32 i = 0; i < argb.pixels.size(); i++) {
            // Taken at pixel centres, so waves of different widths agree and can serve as the
            // reference for each level. The greys lie between 68 and 188, and the factor 0x010101
            // copies them into all three channels.
            f64 angle = (i % dims.x + 0.5) / dims.x * 6.283185307;
            argb.pixels[i] = 0xFF000000 | static_cast<u32>(128 + 60 * std::sin(angle)) * 0x010101;
        }
        return argb;
    };
    // Neither 101 nor 33 is a multiple of 4, so the last column and row of DXT1 blocks are only
    // partly covered.
    constexpr Coord2u DIMS = {192, 40}, OTHER = {101, 33};
    constexpr u32 TOLERANCE = 12;  // from block compression and 5-bit channels
    for (GrFormat format : {ARGB, GR_FORMAT_RGB565, GR_FORMAT_L8, GR_FORMAT_DXT5}) {
        SCOPED_TRACE(format);
        Image image;
        image.bits = GrImageAlloc(format, DIMS, 0, nullptr);
        ArgbImage largest = wave(DIMS);
        const u8 * pixels = reinterpret_cast<const u8 *>(largest.pixels.data());
        // Fills only the largest level; GrImageBuildMips() makes the others from it.
        ImgBlt({.bits = image.bits, .format = format}, {.bits = &pixels, .format = ARGB}, DIMS);
        GrImageBuildMips(image.bits, nullptr, format, DIMS, 1, 0, 1);
        for (u32 level = 0; level < 4; level++) {
            Coord2u dims = ImgCalcLevelDims(DIMS, level);
            EXPECT_LE(FindMaxDifference(ToArgbImage(image.bits, level, nullptr, format, dims), wave(dims)),
                      TOLERANCE)
                << "level " << level;
        }
        std::vector<u8> scaled(ImgCalcFormatLevelSize(GR_FORMAT_DXT1, OTHER));
        u8 * bits = scaled.data();
        GrImageScale(bits, nullptr, GR_FORMAT_DXT1, OTHER, image.bits[0], nullptr, format, DIMS, 1);
        EXPECT_LE(FindMaxDifference(ToArgbImage(&bits, 0, nullptr, GR_FORMAT_DXT1, OTHER), wave(OTHER)),
                  TOLERANCE);
        ArgbImage other = {OTHER, std::vector<u32>(OTHER.x * OTHER.y)};
        GrImageScale(reinterpret_cast<u8 *>(other.pixels.data()), nullptr, ARGB, OTHER, image.bits[0],
                     nullptr, format, DIMS, 1);
        EXPECT_LE(FindMaxDifference(other, wave(OTHER)), TOLERANCE);
    }
}

// Copies as many levels as the smaller image has. Source and destination rectangles must be on the destination's
// blocks.
TEST(GrImage, RectangleCopyUpdatesAllLevels) {
    constexpr Coord2u DIMS = {32, 32}, PATCH = {8, 8};
    constexpr u32 RED = 0xFFFF0000;
    Image sheet, patch;
    Convert({DIMS, std::vector<u32>(DIMS.x * DIMS.y, 0xFF0000FF)}, GR_FORMAT_DXT1, 6, &sheet);
    Convert({PATCH, std::vector<u32>(PATCH.x * PATCH.y, RED)}, ARGB, 4, &patch);
    const auto blt = [&](Coord2u destPosition, const GrRectu & rect) {
        GrImageBltRect(sheet.bits, nullptr, sheet.format, destPosition, DIMS, patch.bits, nullptr, ARGB, rect,
                       PATCH, 0, 0);
    };
    // 2 is not on a block boundary of the DXT1 sheet. In the next call it is the source rectangle
    // that starts off the grid.
    EXPECT_VERIFY(blt({2, 0}, {0, 0, 8, 8}));
    EXPECT_VERIFY(blt({0, 0}, {1, 0, 5, 4}));
    blt({16, 8}, {0, 0, 8, 8});
    // The patch has four levels and the sheet six, so four are updated.
    for (u32 level = 0; level < 4; level++) {
        const ArgbImage argb =
            ToArgbImage(sheet.bits, level, nullptr, sheet.format, ImgCalcLevelDims(DIMS, level));
        // Counting the whole level also proves that nothing outside the rectangle turned red. The
        // counts are 64, 16, 4 and 1. On level 2 the patch begins at 4, 2, which is pixel 2 * 8 +
        // 4 = 20.
        EXPECT_EQ(std::count(argb.pixels.begin(), argb.pixels.end(), RED), 64 >> 2 * level) << level;
        EXPECT_EQ(argb.pixels[(8 >> level) * argb.dims.x + (16 >> level)], RED) << level;
    }
}

TEST(GrImage, SlowConversionsAreLogged) {
    // Static, so that the handler can reach it without a capture. Cutting each character down to a
    // char is enough for ASCII text.
    static std::string s_lines;
    LogHandler handler = [](u32, const char16_t * text) {
        for (; *text; text++) s_lines += static_cast<char>(*text);
    };
    LogAddHandler(handler);
    Image thin, fat, blocks;
    Convert({{4, 4}, std::vector<u32>(16, 0xFF808080)}, GR_FORMAT_RGB565, 1, &thin);
    Convert({{4, 4}, std::vector<u32>(16)}, ARGB, 1, &fat);
    Convert({{4, 4}, std::vector<u32>(16)}, GR_FORMAT_DXT5, 1, &blocks);
    // The conversion from RGB 565 to ARGB counts as fast and must not log anything.
    GrImageBlt(fat.bits, nullptr, ARGB, thin.bits, nullptr, GR_FORMAT_RGB565, {4, 4}, 1);
    EXPECT_EQ(s_lines, "");
    GrImageBlt(blocks.bits, nullptr, GR_FORMAT_DXT5, thin.bits, nullptr, GR_FORMAT_RGB565, {4, 4}, 1);
    // Removed before the check, so the handler does not collect lines from later tests.
    LogRemoveHandler(handler);
    EXPECT_NE(s_lines.find("GrImageBlt(): slow conversion from RGB 565 to DXT5"), std::string::npos)
        << s_lines;
}

TEST(GrImage, MissingMipsAreBuiltInSteps) {
    TestRandom random;
    Image image, decoded;
    Convert(MakeImage(random, {64, 32}), GR_FORMAT_DXT5, 1, &image);
    TArray<u8> file, atOnce, inSteps;
    ASSERT_TRUE(GrImageEncode(&file, u"ytex", image.bits, nullptr, GR_FORMAT_DXT5, image.dims, 1));
    ASSERT_TRUE(GrImageCompleteYtexMips(file.Data(), file.Count(), &atOnce, nullptr));
    ImgMipJob * job = nullptr;
    u32 steps = 0;
    // The call keeps its state in `job` and sets it to null when the work is done; a null `job` at
    // the start begins a new run. Passing no job at all, as above, does everything in one call.
    do {
        ASSERT_TRUE(GrImageCompleteYtexMips(file.Data(), file.Count(), &inSteps, &job));
        steps++;
    } while (job);
    // 64 x 32 has seven levels, six of which are missing. Both sixes in the sum stand for them.
    EXPECT_EQ(steps, 1u + 1 + 6 + 6 + 1);
    EXPECT_EQ(std::vector<u8>(atOnce.begin(), atOnce.end()), std::vector<u8>(inSteps.begin(), inSteps.end()));
    ASSERT_TRUE(Decode({atOnce.begin(), atOnce.end()}, &decoded));
    EXPECT_EQ(decoded.levels, 7u);
}

// These files are also seeds of the fuzz target.
TEST(GrImage, MaliciousHeadersAreRejected) {
    for (const char * name : {
             "huge.tga",   // 46341 x 46341 run-length encoded pixels, whose size does not fit into 32 bits
             "wide.tga",   // one pixel wider than the limit
             "heavy.psd",  // valid width and height, but a gigabyte of pixels
             "heavy-palette.tga",  // a quarter of that, until its palette indices are converted to colours
             "no-width.tga",
             "no-rows.bmp",   // 0 bits per pixel, and 4 bytes for each of 3000 rows
             "in-masks.bmp",  // the pixel data starts inside the header
             "zipped.psd",    // an unsupported compression method
             "no-palette.psd",
         }) {
        const std::vector<u8> file = TestReadFile(std::string("tests/corpus/GrImageDecode/") + name);
        Image image;
        ASSERT_FALSE(file.empty()) << name;
        EXPECT_FALSE(Decode(file, &image, false)) << name;
        EXPECT_EQ(image.format, u32{GR_FORMATS}) << name;
    }

    Image pages;  // 40 pages of one pixel each: pages beyond a full mip chain are ignored
    ASSERT_TRUE(Decode(TestReadFile("tests/corpus/GrImageDecode/pages.dcx"), &pages));
    EXPECT_EQ(pages.levels, 1u);

    // A file of 24 bytes that claims 128 MiB of blocks. Filtering them would take eight times as much.
    const u32 blocks[] = {ImgFourCc("YTEX"), ImgFourCc("DXT1"), IMG_MAX_SIDE | IMG_MAX_SIDE << 16, 12, 0, 0};
    TArray<u8> completed;
    ImgMipJob * job = nullptr;
    // Must be refused on the first call, before any work is started. No job may be left behind.
    EXPECT_FALSE(GrImageCompleteYtexMips(blocks, sizeof blocks, &completed, &job));
    EXPECT_EQ(job, nullptr);
}

// The missing part must not show old heap memory, which the sanitizer fills with a pattern in blocks as small as
// these.
TEST(GrImage, TruncatedFilesReadAsZeros) {
    ArgbImage argb = {{24, 24}, std::vector<u32>(24 * 24)};
    // The greys run from 1 to 100 and are never 0, so a missing byte of the uncompressed formats
    // differs from the original and is counted.
    for (u32 i = 0; i < argb.pixels.size(); i++) argb.pixels[i] = ImgGrey(0xFF, 1 + i / 4 % 100);
    const struct {
        const char16_t * ending;
        GrFormat format;
    } cases[] = {{u"tga", GR_FORMAT_RGB888},
                 {u"pcx", GR_FORMAT_RGB888},
                 {u"psd", GR_FORMAT_RGB888},
                 {u"ytex", GR_FORMAT_DXT1}};
    for (const auto & c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.ending));
        Image image, back;
        Convert(argb, c.format, 1, &image);
        std::vector<u8> file = Encode(image, c.ending);
        // Cuts the file roughly in the middle, which leaves the header whole.
        file.resize(file.size() / 2 + 1);
        // The stored size of the level.
        if (c.format == GR_FORMAT_DXT1) MemStore(&file[12], static_cast<u32>(file.size() - 12));
        ASSERT_TRUE(Decode(file, &back));
        const u64 bytes = ImgCalcFormatLevelSize(c.format, argb.dims);
        u64 missing = 0;
        for (u64 i = 0; i < bytes; i++) {
            // Bytes may be right or zero, but nothing else. The count at the end makes sure that
            // the cut really removed something.
            if (back.bits[0][i] == image.bits[0][i]) continue;
            ASSERT_EQ(back.bits[0][i], 0) << "at " << i;
            missing++;
        }
        EXPECT_GT(missing, 0u);
    }
}

TEST(GrImage, OversizedImagesAreNotWritten) {
    for (const char16_t * ending : {u"pcx", u"dcx", u"tga", u"ytex"})
        for (u32 side : {65535u, 65536u})
            for (Coord2u dims : {Coord2u{side, 1}, Coord2u{1, side}}) {
                Image image;
                TArray<u8> file;
                // YTEX stores blocks, so it gets DXT1 while the other formats get L8.
                image.format = ending[0] == 'y' ? GR_FORMAT_DXT1 : GR_FORMAT_L8;
                image.bits = ImgAlloc(image.format, dims, 1, nullptr, MEM_FLAG_ZERO);
                EXPECT_EQ(GrImageEncode(&file, ending, image.bits, nullptr, image.format, dims, 1),
                          side == 65535);
                EXPECT_EQ(file.Count() != 0, side == 65535);
            }
}

// Terrain tiles are passed with the data that follows them in their container file. A chain of 6 pixels ends with two
// levels of one pixel.
TEST(GrImage, DataAfterLastLevelIsIgnored) {
    TestRandom random;
    // The side 6 goes 6, 3, 1 and, with a fourth level, 1 again. Both lengths have to come back
    // exactly as they were written.
    for (auto [side, levels] : {std::pair{8u, 4u}, {6u, 4u}, {6u, 3u}, {4096u, 13u}}) {
        Image image, decoded;
        Convert(MakeImage(random, {side, 1}), GR_FORMAT_DXT3, levels, &image);
        std::vector<u8> file = Encode(image, u"yttx");
        // 40 bytes are more than another level of one 16-byte block would need, so a decoder that
        // went by the remaining bytes could find a level too many.
        file.resize(file.size() + 40, 0xEE);
        ASSERT_TRUE(Decode(file, &decoded)) << side;
        EXPECT_EQ(decoded.levels, levels);
    }
}

TEST(GrImage, CubeMapsNeedSixFaces) {
    TestRandom random;
    Image image;
    Convert(MakeImage(random, {16, 16}), GR_FORMAT_DXT1, 5, &image);
    TArray<u8> face;
    ASSERT_TRUE(GrImageEncode(&face, u"dds", image.bits, nullptr, GR_FORMAT_DXT1, {16, 16}, 5));
    std::vector<u8> file(face.begin(), face.end());
    // Without the header of 128 bytes, a face has 128 + 32 + 8 + 8 + 8 = 184 bytes.
    u32 faceBytes = face.Count() - 128;
    for (u32 i = 1; i < 6; i++) file.insert(file.end(), face.begin() + 128, face.end());
    // The DDS flags for a cube map, 0x200, and for its six faces, 0xFC00.
    MemStore(file.data() + 112, u32{0xFE00});
    file[128 + 3 * faceBytes] ^= 0xFF;  // changes the fourth face

    ImgCubeBits cube;
    u32 levels;
    ASSERT_TRUE(GrImageDecodeCube(file.data(), file.size(), &cube, nullptr, nullptr, &levels));
    EXPECT_EQ(levels, 5u);
    for (u32 i = 0; i < 6; i++) EXPECT_EQ(cube[i][0][0] == image.bits[0][0], i != 3) << "face " << i;
    GrImageFreeCube(cube);

    // The file ends within the smaller levels of the last face: all faces lose these levels.
    ASSERT_TRUE(GrImageDecodeCube(file.data(), file.size() - 20, &cube, nullptr, nullptr, &levels));
    EXPECT_EQ(levels, 2u);
    // Level 1 is 8 x 8 pixels, which are four DXT1 blocks of 8 bytes.
    EXPECT_EQ(MemCmp(cube[5][1], image.bits[1], 32), 0);
    GrImageFreeCube(cube);
    EXPECT_FALSE(GrImageDecodeCube(file.data(), 128 + 5 * faceBytes, &cube, nullptr, nullptr, &levels));
}

TEST(GrImage, ScreenshotsAreJpeg) {
    TestFolder folder;
    ArgbImage argb = {{33, 17}, std::vector<u32>(33 * 17)};
    // Red grows by 7 per column and blue by 15 per row. Such smooth gradients lose little in JPEG,
    // which keeps the tolerance meaningful. Both sides are one pixel longer than a multiple of 16,
    // so the blocks at the edges are incomplete.
    for (u32 i = 0; i < 33 * 17; i++) argb.pixels[i] = 0xFF000000 | (i % 33 * 7) << 16 | (i / 33 * 15);
    Image image;
    Convert(argb, GR_FORMAT_XRGB8888, 1, &image);
    TArray<u8> file;
    ASSERT_TRUE(GrImageEncode(&file, u"a.jpg", image.bits, nullptr, GR_FORMAT_XRGB8888, argb.dims, 1));
    TestWriteFile(folder.File("a.jpg"), file.Data(), file.Count());
    EXPECT_LE(FindMaxDifference(MagickRead(folder, folder.File("a.jpg"), argb.dims), argb), 24u);
    // JPEG has no alpha channel, so a format with alpha is refused.
    EXPECT_FALSE(GrImageEncode(&file, u"a.jpg", image.bits, nullptr, GR_FORMAT_ARGB8888, argb.dims, 1));
}

TEST(GrImage, SavedFilesCanBeLoaded) {
    TestRandom random;
    MemOps disk;
    Image image, loaded;
    Convert(MakeImage(random, {40, 30}), GR_FORMAT_RGB888, 1, &image);
    constexpr const char16_t * PATH = u"C:\\shot.tga";
    ASSERT_TRUE(GrImageSave(PATH, image.bits, nullptr, image.format, image.dims, 1));
    ASSERT_TRUE(GrImageLoad(PATH, &loaded.bits, nullptr, &loaded.format, &loaded.dims, &loaded.levels));
    EXPECT_EQ(loaded.dims, image.dims);
    EXPECT_EQ(MemCmp(loaded.bits[0], image.bits[0], 40 * 30 * 3), 0);

    // The format was RGB 888 after the successful load, so this shows that a failed load resets
    // it.
    EXPECT_FALSE(GrImageLoad(u"C:\\missing.tga", nullptr, nullptr, &loaded.format, nullptr, nullptr));
    EXPECT_EQ(loaded.format, u32{GR_FORMATS});
}

// Uses the real file system, in a separate process whose file size limit is below the size of the image.
TEST(GrImage, IncompleteFileIsRemoved) {
    TestRandom random;
    TestFolder folder;
    Image image;
    Convert(MakeImage(random, {40, 30}), GR_FORMAT_RGB888, 1, &image);
    auto save = [&] {
        const std::string name = folder.File("shot.bmp");
        char16_t path[HOST_PATH_CHARS];
        HostPathFromSystem(path, HOST_PATH_CHARS, name.c_str());
        const rlimit limit = {1000, 1000};
        // Ignored, because the signal would end the process at the limit. The write then fails
        // with an error that GrImageSave() has to handle.
        std::signal(SIGXFSZ, SIG_IGN);
        // The pixels alone take 40 * 30 * 3 = 3600 bytes, so no attempt can write the whole file.
        // The limit holds for the rest of the process, which is why this runs in a child.
        setrlimit(RLIMIT_FSIZE, &limit);
        for (u32 i = 0; i < 100; i++)  // I/O threads close the file at varying times
            if (GrImageSave(path, image.bits, nullptr, image.format, image.dims, 1) ||
                std::filesystem::exists(name))
                std::_Exit(1);
        // Leaves without running destructors or exit handlers, so the child does not clean up what
        // belongs to the parent. 0 means that every save failed and left no file.
        std::_Exit(0);
    };
    EXPECT_EXIT(save(), testing::ExitedWithCode(0), "");
}

FUZZ_TARGET(GrImageDecode) {
    constexpr u64 MAX_DECODED_PIXELS = 1 << 16;  // pixels; larger images are slow and find no further faults
    constexpr u64 MAX_FILTERED_PIXELS = 1 << 10;

    ImgBits bits;
    u32 * palette;
    GrFormat format;
    u32 levels;
    Coord2u dims;
    ImgCubeBits cube;
    // Asks for the size alone first, so that large images are turned away before their pixels are
    // decoded.
    if (!GrImageDecode(data, bytes, nullptr, nullptr, nullptr, &dims, nullptr)) return;
    const u64 pixels = u64{dims.x} * dims.y;
    if (pixels > MAX_DECODED_PIXELS) return;
    // The length of the input decides whether a palette is requested. The choice thus depends on
    // the input alone, and a finding can be repeated.
    if (GrImageDecode(data, bytes, &bits, bytes % 2 ? &palette : nullptr, &format, &dims, &levels)) {
        EXPECT_GE(ImgCalcLevelCount(dims), levels);
        EXPECT_TRUE(ImgValidate(bits, format, dims, 0, bytes % 2));
        GrImageFree(bits);
        TArray<u8> completed;
        // Building the levels costs more than decoding, hence the lower limit. A completed file
        // must decode again and have the full chain of levels.
        if (pixels <= MAX_FILTERED_PIXELS && GrImageCompleteYtexMips(data, bytes, &completed, nullptr)) {
            EXPECT_TRUE(GrImageDecode(completed.Data(), completed.Count(), nullptr, nullptr, nullptr, nullptr,
                                      &levels));
            EXPECT_EQ(levels, ImgCalcLevelCount(dims));
        }
    }
    // Tried even if the plain decode failed. A decoded cube has to be freed, or each input would
    // leak memory.
    if (GrImageDecodeCube(data, bytes, &cube, &format, &dims, &levels)) GrImageFreeCube(cube);
}
