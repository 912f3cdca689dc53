#include "engine/gr/img/grimage.h"
#include "base/rtl/log.h"
#include "engine/gr/img/imgfile.h"
#include "testlib/fuzz.h"
#include "testlib/memops.h"
#include "testlib/test.h"
#include <cmath>
#include <cstdlib>

namespace {

constexpr u32 ARGB = GR_FORMAT_ARGB8888;

struct Picture {  // ARGB 8888
    Coord2u          dims;
    std::vector<u32> pixels;
};

// Runs, ramps and noise, so that every way of packing is met.
Picture MakePicture(TestRandom & random, Coord2u dims) {
    Picture picture = {dims, std::vector<u32>(dims.x * dims.y)};
    u32     color = 0xFF102030;
    for (u32 & pixel : picture.pixels) {
        if (random.OneIn(3)) color = static_cast<u32>(random.Next());
        if (random.OneIn(60)) color |= 0xFF000000;
        pixel = color;
    }
    for (u32 x = 0; x < dims.x; x++) picture.pixels[x] = 0xFFFFFFFF;  // a long run over a whole row
    return picture;
}

Picture ToPicture(const ImgBits image, u32 level, const u32 * palette, u32 format, Coord2u dims) {
    Picture picture = {dims, std::vector<u32>(dims.x * dims.y)};
    u8 *    pixels = reinterpret_cast<u8 *>(picture.pixels.data());
    u32     passes =
        ImgBlt({&pixels, nullptr, ARGB, nullptr}, {image + level, palette, format, nullptr}, dims, 1, 0);
    EXPECT_EQ(passes, 1u);
    return picture;
}

void Run(const std::string & command) { ASSERT_EQ(std::system(command.c_str()), 0) << command; }

std::string Size(Coord2u dims) { return std::to_string(dims.x) + "x" + std::to_string(dims.y); }

// ImageMagick takes the colours of half transparent pixels in documents for mixed with white.
void MakeOpaqueOrClear(Picture * picture) {
    for (u32 & pixel : picture->pixels) pixel = pixel >> 31 ? pixel | 0xFF000000 : 0;
}

void SwapRedAndBlue(Picture * picture) {
    for (u32 & pixel : picture->pixels)
        pixel = (pixel & 0xFF00FF00) | (pixel & 0xFF) << 16 | (pixel >> 16 & 0xFF);
}

// What ImageMagick sees in a file. `page` is a number behind the name where there are several.
Picture MagickRead(TestFolder & folder, const std::string & path, Coord2u dims, const char * page = "") {
    std::string raw = folder.File("read.rgba");
    Run("convert '" + path + page + "' -auto-orient -depth 8 '" + raw + "'");
    std::vector<u8> bytes = TestReadFile(raw);
    Picture         picture = {dims, std::vector<u32>(bytes.size() / 4)};
    std::memcpy(picture.pixels.data(), bytes.data(), bytes.size());
    SwapRedAndBlue(&picture);
    return picture;
}

void MagickWrite(TestFolder & folder, Picture picture, const std::string & options,
                 const std::string & path) {
    std::string raw = folder.File("write.rgba");
    SwapRedAndBlue(&picture);
    TestWriteFile(raw, picture.pixels.data(), picture.pixels.size() * 4);
    Run("convert -size " + Size(picture.dims) + " -depth 8 '" + raw + "' " + options + path);
}

u32 WorstDifference(const Picture & a, const Picture & b) {
    if (a.pixels.size() != b.pixels.size()) return 256;
    u32 worst = 0;
    for (usize i = 0; i < a.pixels.size(); i++) {
        if (a.pixels[i] >> 24 == 0 && b.pixels[i] >> 24 == 0) continue;  // nobody sees the colour
        for (u32 c = 0; c < 32; c += 8)
            worst = std::max(worst, static_cast<u32>(std::abs(static_cast<i32>(a.pixels[i] >> c & 0xFF) -
                                                              static_cast<i32>(b.pixels[i] >> c & 0xFF))));
    }
    return worst;
}

struct Image {  // frees itself
    ImgBits bits = nullptr;
    u32 *   palette = nullptr;
    u32     format = GR_FORMATS;
    Coord2u dims = {};
    u32     levels = 0;
    ~Image() { GrImageFree(bits); }
};

bool Decode(const std::vector<u8> & file, Image * image, bool withPalette = true) {
    return GrImageDecode(file.data(), file.size(), &image->bits, withPalette ? &image->palette : nullptr,
                         &image->format, &image->dims, &image->levels);
}

// A picture in any format, with a palette of its own colours for P 8.
void Convert(const Picture & picture, u32 format, u32 levels, Image * image) {
    TestRandom random(5);
    image->format = format;
    image->dims = picture.dims;
    image->levels = levels;
    image->bits = GrImageAlloc(format, picture.dims, levels, &image->palette);
    if (image->palette)
        for (u32 i = 0; i < 256; i++) image->palette[i] = 0xFF000000 | static_cast<u32>(random.Next());
    for (u32 level = 0; level < levels; level++) {
        Coord2u    dims = ImgCalcLevelDims(picture.dims, level);
        const u8 * pixels = reinterpret_cast<const u8 *>(picture.pixels.data());
        ImgBlt({image->bits + level, image->palette, format, nullptr}, {&pixels, nullptr, ARGB, nullptr},
               dims, 1, 0);
    }
}

}  // namespace

TEST(GrImage, ImageMagickReadsWhatWeWrite) {
    struct {
        const char16_t * ending;
        const char *     path;
        u32              format;
    } cases[] = {
        {u"bmp", "a.bmp", GR_FORMAT_XRGB8888},
        {u"bmp", "a.bmp", GR_FORMAT_RGB888},
        {u"bmp", "a.bmp", GR_FORMAT_RGB565},
        {u"bmp", "a.bmp", GR_FORMAT_RGB555},
        {u"bmp", "a.bmp", GR_FORMAT_P8},
        {u"rle", "a.bmp", GR_FORMAT_P8},
        {u"tga", "a.tga", ARGB},
        {u"tga", "a.tga", GR_FORMAT_RGB888},
        {u"tga", "a.tga", GR_FORMAT_L8},
        {u"tga", "a.tga", GR_FORMAT_P8},
        {u"pcx", "a.pcx", GR_FORMAT_RGB888},
        {u"pcx", "a.pcx", GR_FORMAT_L8},
        {u"pcx", "a.pcx", GR_FORMAT_P8},
        {u"dcx", "a.dcx", GR_FORMAT_RGB888},
        {u"psd", "a.psd", ARGB},
        {u"psd", "a.psd", GR_FORMAT_RGB888},
        {u"psd", "a.psd", GR_FORMAT_L8},
        {u"psd", "a.psd", GR_FORMAT_P8},
        {u"dds", "a.dds", ARGB},
        {u"dds", "a.dds", GR_FORMAT_RGB888},
        {u"dds", "a.dds", GR_FORMAT_DXT1},
        {u"dds", "a.dds", GR_FORMAT_DXT5},
    };
    TestRandom random;
    TestFolder folder;
    for (const auto & c : cases) {
        SCOPED_TRACE(std::string(c.path) + " of format " + std::to_string(c.format) +
                     (c.ending[0] == 'r' ? ", packed" : ""));
        Picture picture = MakePicture(random, {13 + random.Below(3), 7});
        if (c.format >= GR_FORMAT_DXT1) picture = MakePicture(random, {16, 8});
        if (c.path == std::string("a.psd"))  // its fourth channel is no transparency to ImageMagick
            for (u32 & pixel : picture.pixels) pixel |= 0xFF000000;
        Image image;
        Convert(picture, c.format, 1, &image);
        TArray<u8> file;
        ASSERT_TRUE(GrImageEncode(&file, c.ending, image.bits, image.palette, c.format, picture.dims, 1));
        std::string path = folder.File(c.path);
        TestWriteFile(path, file.Data(), file.Count());
        Picture expected = ToPicture(image.bits, 0, image.palette, c.format, picture.dims);
        bool    magickKnows = c.path != std::string("a.psd") || c.format != GR_FORMAT_P8;
        Picture seen = magickKnows ? MagickRead(folder, path, picture.dims) : expected;
        EXPECT_LE(WorstDifference(seen, expected), c.format >= GR_FORMAT_DXT1 ? 1 : 0);

        Image back;  // and so do we
        ASSERT_TRUE(Decode({file.begin(), file.end()}, &back));
        EXPECT_EQ(back.format, c.format == GR_FORMAT_XRGB8888 ? back.format : c.format);
        EXPECT_EQ(WorstDifference(ToPicture(back.bits, 0, back.palette, back.format, back.dims), expected),
                  0u);
    }
}

TEST(GrImage, ReadsWhatImageMagickWrites) {
    struct {
        const char * options;
        const char * path;
        Coord2u      dims;
        u32          format;
    } cases[] = {
        {"-alpha off BMP3:", "a.bmp", {13, 7}, GR_FORMAT_RGB888},
        {"-alpha off -type palette -colors 40 -compress none BMP3:", "a.bmp", {13, 7}, GR_FORMAT_P8},
        {"-alpha off -type palette -colors 40 -compress RLE BMP3:", "a.bmp", {15, 9}, GR_FORMAT_P8},
        {"-compress none ", "a.tga", {13, 7}, ARGB},
        {"-compress RLE ", "a.tga", {13, 7}, ARGB},
        {"-alpha off -compress RLE ", "a.tga", {13, 7}, GR_FORMAT_RGB888},
        {"-alpha off -type palette -colors 40 ", "a.tga", {13, 7}, GR_FORMAT_P8},
        {"-alpha off -colorspace gray ", "a.tga", {13, 7}, GR_FORMAT_L8},
        {"-alpha off ", "a.pcx", {14, 7}, GR_FORMAT_RGB888},
        {"-alpha off -type palette -colors 40 ", "a.pcx", {14, 7}, GR_FORMAT_P8},
        {"-compress none ", "a.psd", {13, 7}, ARGB},
        {"-alpha off -compress RLE ", "a.psd", {13, 7}, GR_FORMAT_RGB888},
        {"-alpha off -define dds:compression=dxt1 -define dds:mipmaps=0 ", "a.dds", {16, 16}, GR_FORMAT_DXT1},
        {"-define dds:compression=dxt5 -define dds:mipmaps=3 ", "a.dds", {32, 16}, GR_FORMAT_DXT5},
    };
    TestRandom random;
    TestFolder folder;
    for (const auto & c : cases) {
        SCOPED_TRACE(std::string(c.options) + c.path);
        std::string path = folder.File(c.path);
        Picture     picture = MakePicture(random, c.dims);
        if (c.format == ARGB) MakeOpaqueOrClear(&picture);
        MagickWrite(folder, picture, c.options, path);
        Image image;
        ASSERT_TRUE(Decode(TestReadFile(path), &image));
        EXPECT_EQ(image.format, c.format);
        EXPECT_EQ(image.dims, c.dims);
        Picture ours = ToPicture(image.bits, 0, image.palette, image.format, image.dims);
        EXPECT_LE(WorstDifference(MagickRead(folder, path, c.dims, "[0]"), ours),
                  c.format >= GR_FORMAT_DXT1 ? 1 : 0);
    }
}

TEST(GrImage, LevelsSurviveTheirFiles) {
    TestRandom random;
    for (u32 i = 0; i < 200; i++) {
        u32  format = random.Below(GR_FORMATS);
        bool blocks = format >= GR_FORMAT_DXT1;
        bool packs = format == GR_FORMAT_RGB888 || format == GR_FORMAT_L8 || format == GR_FORMAT_P8;
        bool premultiplied = format == GR_FORMAT_DXT2 || format == GR_FORMAT_DXT4;  // small changes grow
        if (format == GR_FORMAT_R32F) continue;
        const char16_t * ending = blocks && !premultiplied && random.OneIn(2)            ? u"ytex"
                                  : format == GR_FORMAT_P8 || (packs && random.OneIn(2)) ? u"dcx"
                                                                                         : u"dds";
        Coord2u          dims = {1 + random.Below(50), 1 + random.Below(50)};
        u32              levels = 1 + random.Below(ImgCalcLevelCount(dims));
        Image            image, back;
        Convert(MakePicture(random, dims), format, levels, &image);
        TArray<u8> file;
        ASSERT_TRUE(GrImageEncode(&file, ending, image.bits, image.palette, format, dims, levels));
        ASSERT_TRUE(Decode({file.begin(), file.end()}, &back));
        ASSERT_EQ(back.format, format);
        ASSERT_EQ(back.levels, levels);
        for (u32 level = 0; level < levels; level++) {
            Coord2u side = ImgCalcLevelDims(dims, level);
            ASSERT_LE(WorstDifference(ToPicture(back.bits, level, back.palette, format, side),
                                      ToPicture(image.bits, level, image.palette, format, side)),
                      blocks ? 3u : 0u)  // solid blocks become those of their colour
                << "format " << format << " level " << level << " of " << dims.x << " x " << dims.y;
        }
    }
}

// Two files written out by hand: stored textures must stay readable.
TEST(GrImage, TextureFilesBitByBit) {
    auto encode = [](u32 format, Coord2u dims, std::vector<u32> blocks) {
        u8 *       bits[2] = {reinterpret_cast<u8 *>(blocks.data()), nullptr};
        TArray<u8> file;
        EXPECT_TRUE(GrImageEncode(&file, u"ytex", bits, nullptr, format, dims, 1));
        std::vector<u32> words(file.Count() / 4);
        MemCopy(words.data(), file.Data(), file.Count());
        return words;
    };
    // 64 transparent blocks in runs of 18, 18, 18 and 10: 01 1, 01 1, 01 1, 00 0111 1.
    std::vector<u32> holes;
    for (u32 i = 0; i < 64; i++) holes.insert(holes.end(), {0xFFFF0000 | i, 0xFFFFFFFF});
    EXPECT_EQ(encode(GR_FORMAT_DXT1, {32, 32}, holes),
              (std::vector<u32>{ImgFourCc("YTEX"), ImgFourCc("DXT1"), 32 | 32 << 16, 12, 1, 0x6D8F0000}));

    // Two red blocks of alpha 5: the alpha 0101, a run of two 00 1111 of the second kind 11; then the colour,
    // a run of two and a hit 1.
    std::vector<u32> red = {0x55555555, 0x55555555, 0x0000F800, 0,
                            0x55555555, 0x55555555, 0xF8000000, 0x55555555};
    std::vector<u32> file = encode(GR_FORMAT_DXT3, {8, 4}, red);
    EXPECT_EQ(file, (std::vector<u32>{ImgFourCc("YTEX"), ImgFourCc("DXT3"), 8 | 4 << 16, 16, 10, 0x53FFF000,
                                      0x03E00000}));
    Image back;  // in four-colour mode: hardware knows no other here
    ASSERT_TRUE(
        Decode({reinterpret_cast<u8 *>(file.data()), reinterpret_cast<u8 *>(file.data() + 7)}, &back));
    for (u32 word : {0u, 1u, 4u, 5u}) EXPECT_EQ(MemLoad<u32>(back.bits[0] + word * 4), 0x55555555u);
    EXPECT_EQ(MemLoad<u64>(back.bits[0] + 8), 0x55555555'F800F801u);
}

// What these files may hold and neither we nor ImageMagick write.
TEST(GrImage, RareKindsOfFiles) {
    constexpr u32 BLACK = 0xFF000000, WHITE = 0xFFFFFFFF, RED = 0xFFFF0000, GREEN = 0xFF00FF00,
                  BLUE = 0xFF0000FF, CLEAR_GREEN = 0x0000FF00;
    auto expect = [](const char * what, std::vector<u8> file, std::vector<u8> rest, Picture expected) {
        SCOPED_TRACE(what);
        file.insert(file.end(), rest.begin(), rest.end());
        if (file[0] == 'B') MemStore(file.data() + 2, static_cast<u32>(file.size()));
        Image image;
        ASSERT_TRUE(Decode(file, &image, false));
        ASSERT_EQ(image.dims, expected.dims);
        EXPECT_EQ(ToPicture(image.bits, 0, nullptr, image.format, image.dims).pixels, expected.pixels);
    };

    std::vector<u8> bmp(70);  // 5 x 4 with a palette of 4; from the bottom: cut, empty, jumped over, literals
    MemCopy(bmp.data(), "BM", 2);
    bmp[10] = 70, bmp[14] = 40, bmp[18] = 5, bmp[22] = 4, bmp[26] = 1, bmp[28] = 8, bmp[30] = 1, bmp[46] = 4;
    for (u32 i = 0; i < 4; i++) MemStore(bmp.data() + 54 + 4 * i, (u32[]){WHITE, RED, GREEN, BLUE}[i]);
    expect("bmp", bmp, {2, 1, 0, 0, 0, 0, 0, 2, 0, 1, 0, 0, 0, 4, 1, 2, 3, 1, 1, 3, 0, 1},
           {{5, 4}, {RED,   GREEN, BLUE,  RED,   BLUE,  WHITE, WHITE, WHITE, WHITE, WHITE,
                     BLACK, BLACK, BLACK, BLACK, BLACK, RED,   RED,   BLACK, BLACK, BLACK}});

    // Run lengths, from right to left and from the top, a palette of 16 bits from entry 1 on. The fifth pixel is
    // the last: behind it the extension begins, which the footer tells.
    std::vector<u8> tga = {0, 1, 9, 1, 0, 2, 0, 16, 0, 0, 0, 0, 3, 0, 2, 0, 8, 0x30, 0x00, 0xFC, 0xE0, 0x03};
    std::vector<u8> rest = {0x81, 1, 2, 2, 1, 2, 0, 1, 28, 0, 0, 0, 0, 0, 0, 0};
    for (char c : "TRUEVISION-XFILE.") rest.push_back(static_cast<u8>(c));
    expect("tga", tga, rest, {{3, 2}, {CLEAR_GREEN, RED, RED, BLACK, CLEAR_GREEN, RED}});

    std::vector<u8> psd = {'8', 'B', 'P', 'S', 0, 1, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 1, 0, 0, 0, 3, 0, 8, 0,
                           3,   0,   0,   0,   0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 3, 0, 4, 0, 2, 0, 2, 0, 2};
    expect("psd: an empty command, a fifth channel", psd,
           {0x80, 0xFE, 9, 2, 1, 2, 3, 0xFE, 7, 0xFE, 0xFF, 0xFE, 0x55},
           {{3, 1}, {0xFF090107, 0xFF090207, 0xFF090307}});

    std::vector<u8> pcx(128);
    pcx[0] = 10, pcx[1] = 5, pcx[2] = 1, pcx[3] = 8, pcx[8] = 2, pcx[65] = 1, pcx[66] = 3, pcx[68] = 2;
    expect("pcx: an empty run", pcx, {0xC0, 5, 0xC3, 9}, {{3, 1}, {0xFF090909, 0xFF090909, 0xFF090909}});

    std::vector<u8> dds(128);  // luminance, with masks for all colours as many write them
    MemCopy(dds.data(), "DDS ", 4);
    dds[4] = 124, dds[8] = 6, dds[9] = 0x10, dds[12] = 1, dds[16] = 2, dds[76] = 32, dds[82] = 2, dds[88] = 8;
    dds[92] = dds[96] = dds[100] = 0xFF;
    expect("dds", dds, {5, 6}, {{2, 1}, {0xFF050505, 0xFF060606}});
}

// Tiles of 128 pixels whose outer 8 are not stored: they mirror the next 8.
TEST(GrImage, TerrainMirrorsItsTileBorders) {
    TestRandom random;
    Image      image, back;
    Convert(MakePicture(random, {256, 256}), GR_FORMAT_DXT3, 1, &image);
    TArray<u8> terrain, plain;
    ASSERT_TRUE(GrImageEncode(&terrain, u"yttx", image.bits, nullptr, GR_FORMAT_DXT3, {256, 256}, 1));
    ASSERT_TRUE(GrImageEncode(&plain, u"ytex", image.bits, nullptr, GR_FORMAT_DXT3, {256, 256}, 1));
    EXPECT_LE(terrain.Count(), 20 + 56 * 56 * 16u);
    EXPECT_GT(plain.Count(), terrain.Count());
    ASSERT_TRUE(Decode({terrain.begin(), terrain.end()}, &back));
    Picture before = ToPicture(image.bits, 0, nullptr, GR_FORMAT_DXT3, image.dims);
    Picture after = ToPicture(back.bits, 0, nullptr, GR_FORMAT_DXT3, image.dims);
    auto    inside = [](u32 place) {
        u32 inTile = place % 128;
        return place - inTile + (inTile < 8 ? 15 - inTile : inTile >= 120 ? 239 - inTile : inTile);
    };
    for (u32 y = 0; y < 256; y++)
        for (u32 x = 0; x < 256; x++)
            ASSERT_EQ(after.pixels[y * 256 + x], before.pixels[inside(y) * 256 + inside(x)]) << x << "," << y;
}

TEST(GrImage, PalettesAreKeptOrDissolved) {
    Image image;
    Convert({{2, 2}, std::vector<u32>(4, 0xFF808080)}, GR_FORMAT_P8, 1, &image);
    for (u32 alpha : {0xFFu, 0x80u}) {
        image.palette[9] = alpha << 24;
        TArray<u8> file;
        ASSERT_TRUE(GrImageEncode(&file, u"picture.TGA", image.bits, image.palette, GR_FORMAT_P8, {2, 2}, 1));
        std::vector<u8> data(file.begin(), file.end());
        Image           plain;
        u32             format;
        ASSERT_TRUE(Decode(data, &plain, false));
        EXPECT_EQ(plain.format, u32{alpha == 0xFF ? GR_FORMAT_RGB888 : GR_FORMAT_ARGB8888});
        EXPECT_TRUE(GrImageDecode(data.data(), data.size(), nullptr, nullptr, &format, nullptr, nullptr));
        EXPECT_EQ(format, plain.format);
    }
    EXPECT_VERIFY(EXPECT_FALSE(GrImageDecode("x", 1, nullptr, &image.palette, nullptr, nullptr, nullptr)));
    TArray<u8> file;
    EXPECT_FALSE(GrImageEncode(&file, u"tga2", image.bits, image.palette, GR_FORMAT_P8, {2, 2}, 1));
}

// A ring of greys stays one at every size, in whatever format it lies.
TEST(GrImage, ScalesEveryFormat) {
    auto ring = [](Coord2u dims) {
        Picture picture = {dims, std::vector<u32>(dims.x * dims.y)};
        for (u32 i = 0; i < picture.pixels.size(); i++) {
            f64 angle = (i % dims.x + 0.5) / dims.x * 6.283185307;
            picture.pixels[i] = 0xFF000000 | static_cast<u32>(128 + 60 * std::sin(angle)) * 0x010101;
        }
        return picture;
    };
    constexpr Coord2u DIMS = {192, 40}, OTHER = {101, 33};
    constexpr u32     TOLERANCE = 12;  // of blocks and 5 bits
    for (u32 format : {u32{ARGB}, u32{GR_FORMAT_RGB565}, u32{GR_FORMAT_L8}, u32{GR_FORMAT_DXT5}}) {
        SCOPED_TRACE(format);
        Image image;
        image.bits = GrImageAlloc(format, DIMS, 0, nullptr);
        Picture    largest = ring(DIMS);
        const u8 * pixels = reinterpret_cast<const u8 *>(largest.pixels.data());
        ImgBlt({image.bits, nullptr, format, nullptr}, {&pixels, nullptr, ARGB, nullptr}, DIMS, 1, 0);
        GrImageBuildMips(image.bits, nullptr, format, DIMS, 1, 0, 1);
        for (u32 level = 0; level < 4; level++) {
            Coord2u dims = ImgCalcLevelDims(DIMS, level);
            EXPECT_LE(WorstDifference(ToPicture(image.bits, level, nullptr, format, dims), ring(dims)),
                      TOLERANCE)
                << "level " << level;
        }
        std::vector<u8> scaled(ImgCalcFormatLevelSize(GR_FORMAT_DXT1, OTHER, 0));
        u8 *            bits = scaled.data();
        GrImageScale(bits, nullptr, GR_FORMAT_DXT1, OTHER, image.bits[0], nullptr, format, DIMS, 1);
        EXPECT_LE(WorstDifference(ToPicture(&bits, 0, nullptr, GR_FORMAT_DXT1, OTHER), ring(OTHER)),
                  TOLERANCE);
    }
}

TEST(GrImage, SlowConversionsAreNamedInTheLog) {
    static std::string s_lines;
    LogHandler         handler = [](u32, const char16_t * text) {
        for (; *text; text++) s_lines += static_cast<char>(*text);
    };
    LogAddHandler(handler);
    Image thin, fat, blocks;
    Convert({{4, 4}, std::vector<u32>(16, 0xFF808080)}, GR_FORMAT_RGB565, 1, &thin);
    Convert({{4, 4}, std::vector<u32>(16)}, ARGB, 1, &fat);
    Convert({{4, 4}, std::vector<u32>(16)}, GR_FORMAT_DXT5, 1, &blocks);
    GrImageBlt(fat.bits, nullptr, ARGB, thin.bits, nullptr, GR_FORMAT_RGB565, {4, 4}, 1, 0);
    EXPECT_EQ(s_lines, "");
    GrImageBlt(blocks.bits, nullptr, GR_FORMAT_DXT5, thin.bits, nullptr, GR_FORMAT_RGB565, {4, 4}, 1, 0);
    LogRemoveHandler(handler);
    EXPECT_NE(s_lines.find("GrImageBlt(): slow conversion from RGB 565 to DXT5"), std::string::npos)
        << s_lines;
}

TEST(GrImage, ChainsAreCompletedInSteps) {
    TestRandom random;
    Image      image, back;
    Convert(MakePicture(random, {64, 32}), GR_FORMAT_DXT5, 1, &image);
    TArray<u8> file, atOnce, inSteps;
    ASSERT_TRUE(GrImageEncode(&file, u"ytex", image.bits, nullptr, GR_FORMAT_DXT5, image.dims, 1));
    ASSERT_TRUE(GrImageCompleteYtexMips(file.Data(), file.Count(), &atOnce, nullptr));
    ImgMipJob * job = nullptr;
    u32         steps = 0;
    do {
        ASSERT_TRUE(GrImageCompleteYtexMips(file.Data(), file.Count(), &inSteps, &job));
        steps++;
    } while (job);
    EXPECT_EQ(steps, 1u + 1 + 6 + 6 + 1);
    EXPECT_EQ(std::vector<u8>(atOnce.begin(), atOnce.end()), std::vector<u8>(inSteps.begin(), inSteps.end()));
    ASSERT_TRUE(Decode({atOnce.begin(), atOnce.end()}, &back));
    EXPECT_EQ(back.levels, 7u);
}

// Files that once made readers allocate too much or leave their data.
TEST(GrImage, HostileHeaders) {
    auto expectRefused = [](std::vector<u8> file) {
        Image image;
        EXPECT_FALSE(Decode(file, &image));
        EXPECT_EQ(image.format, u32{GR_FORMATS});
    };
    std::vector<u8> tga(18);  // 46341 x 46341 pixels of run lengths: their bytes do not fit into 32 bits
    tga[2] = 10;
    tga[12] = tga[14] = 0x05;
    tga[13] = tga[15] = 0xB5;
    tga[16] = 32;
    expectRefused(tga);
    tga[13] = tga[15] = 0x40;  // 16389: just too wide
    expectRefused(tga);
    tga[12] = tga[13] = 0;  // no width
    expectRefused(tga);

    // More pages than levels: those behind the full chain are ignored.
    Image dot;
    Convert({{1, 1}, {0xFF123456}}, GR_FORMAT_RGB888, 1, &dot);
    TArray<u8> page;
    ASSERT_TRUE(GrImageEncode(&page, u"pcx", dot.bits, nullptr, GR_FORMAT_RGB888, {1, 1}, 1));
    constexpr u32   PAGES = 1024;
    std::vector<u8> dcx(4 + 4 * PAGES);
    MemStore(dcx.data(), u32{0x3ADE68B1});
    for (u32 i = 0; i < PAGES; i++) {
        MemStore(dcx.data() + 4 + 4 * i, static_cast<u32>(dcx.size()));
        dcx.insert(dcx.end(), page.begin(), page.end());
    }
    Image image;
    ASSERT_TRUE(Decode(dcx, &image));
    EXPECT_EQ(image.levels, 1u);
}

TEST(GrImage, CubesNeedSixFaces) {
    TestRandom random;
    Image      image;
    Convert(MakePicture(random, {16, 16}), GR_FORMAT_DXT1, 5, &image);
    TArray<u8> face;
    ASSERT_TRUE(GrImageEncode(&face, u"dds", image.bits, nullptr, GR_FORMAT_DXT1, {16, 16}, 5));
    std::vector<u8> file(face.begin(), face.end());
    u32             faceBytes = face.Count() - 128;
    for (u32 i = 1; i < 6; i++) file.insert(file.end(), face.begin() + 128, face.end());
    MemStore(file.data() + 112, u32{0xFE00});
    file[128 + 3 * faceBytes] ^= 0xFF;  // the fourth face differs

    ImgCubeBits cube;
    u32         levels;
    ASSERT_TRUE(GrImageDecodeCube(file.data(), file.size(), &cube, nullptr, nullptr, &levels));
    EXPECT_EQ(levels, 5u);
    for (u32 i = 0; i < 6; i++) EXPECT_EQ(cube[i][0][0] == image.bits[0][0], i != 3) << "face " << i;
    GrImageFreeCube(cube);

    // Cut inside the last face's smaller levels: fewer levels, but every face at its place.
    ASSERT_TRUE(GrImageDecodeCube(file.data(), file.size() - 20, &cube, nullptr, nullptr, &levels));
    EXPECT_EQ(levels, 2u);
    EXPECT_EQ(MemCmp(cube[5][1], image.bits[1], 32), 0);
    GrImageFreeCube(cube);
    EXPECT_FALSE(GrImageDecodeCube(file.data(), 128 + 5 * faceBytes, &cube, nullptr, nullptr, &levels));
}

TEST(GrImage, ScreenshotsAreJpeg) {
    TestFolder folder;
    Picture    picture = {{33, 17}, std::vector<u32>(33 * 17)};
    for (u32 i = 0; i < 33 * 17; i++) picture.pixels[i] = 0xFF000000 | (i % 33 * 7) << 16 | (i / 33 * 15);
    Image image;
    Convert(picture, GR_FORMAT_XRGB8888, 1, &image);
    TArray<u8> file;
    ASSERT_TRUE(GrImageEncode(&file, u"a.jpg", image.bits, nullptr, GR_FORMAT_XRGB8888, picture.dims, 1));
    TestWriteFile(folder.File("a.jpg"), file.Data(), file.Count());
    EXPECT_LE(WorstDifference(MagickRead(folder, folder.File("a.jpg"), picture.dims), picture), 24u);
    EXPECT_FALSE(GrImageEncode(&file, u"a.jpg", image.bits, nullptr, GR_FORMAT_ARGB8888, picture.dims, 1));
}

TEST(GrImage, SavesWholeFilesOrNone) {
    TestRandom random;
    MemOps     disk;
    Image      image, back;
    Convert(MakePicture(random, {40, 30}), GR_FORMAT_RGB888, 1, &image);
    constexpr const char16_t * PATH = u"C:\\shot.tga";
    ASSERT_TRUE(GrImageSave(PATH, image.bits, nullptr, image.format, image.dims, 1));
    ASSERT_TRUE(GrImageLoad(PATH, &back.bits, nullptr, &back.format, &back.dims, &back.levels));
    EXPECT_EQ(back.dims, image.dims);
    EXPECT_EQ(MemCmp(back.bits[0], image.bits[0], 40 * 30 * 3), 0);

    disk.FailFrom(disk.operations + 1, 1000);  // a full disk
    EXPECT_FALSE(GrImageSave(u"C:\\full.tga", image.bits, nullptr, image.format, image.dims, 1));
    disk.FailFrom(0);
    EXPECT_FALSE(GrImageLoad(u"C:\\missing.tga", nullptr, nullptr, &back.format, nullptr, nullptr));
    EXPECT_EQ(back.format, u32{GR_FORMATS});
}

FUZZ_TARGET(GrImageDecode) {
    ImgBits     bits;
    u32 *       palette;
    u32         format, levels;
    Coord2u     dims;
    ImgCubeBits cube;
    if (GrImageDecode(data, bytes, &bits, bytes % 2 ? &palette : nullptr, &format, &dims, &levels)) {
        EXPECT_GE(ImgCalcLevelCount(dims), levels);
        EXPECT_TRUE(ImgValidate(bits, format, dims, 0, bytes % 2));
        GrImageFree(bits);
    }
    if (GrImageDecodeCube(data, bytes, &cube, &format, &dims, &levels)) GrImageFreeCube(cube);
}
