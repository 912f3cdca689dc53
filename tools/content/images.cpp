// Converts textures and other image files to PNG and back.
#include "content.h"
#include "engine/gr/img/grimage.h"
#include <algorithm>
#include <cstdio>
#include <png.h>

namespace {

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

// Owns `bits` and frees them at the end of its scope, on error paths too. Copies are forbidden
// because two owners would free the same memory.
struct Image {
    ImgBits bits = nullptr;
    u32 * palette = nullptr;
    GrFormat format = GR_FORMATS;
    Coord2u dims = {};
    u32 levels = 0;
    Image() = default;
    Image(const Image &) = delete;
    Image & operator=(const Image &) = delete;
    ~Image() { GrImageFree(bits); }
};

bool ReadImage(const std::string & name, Image * image) {
    std::vector<u8> file;
    if (!ContentReadFile(ContentPath(name), &file)) return false;
    if (GrImageDecode(file.data(), file.size(), &image->bits, &image->palette, &image->format, &image->dims,
                      &image->levels))
        return true;
    return ContentFail("'%s' is not an image in a supported format", name.c_str());
}

// Copies as many levels as `from.levels` says, so callers set that first: topng lowers it to 1,
// frompng raises it for textures. `to` must be empty, as its old `bits` would be overwritten
// without being freed. False means that the allocation failed.
bool Convert(const Image & from, GrFormat format, Image * to) {
    to->format = format;
    to->dims = from.dims;
    to->levels = from.levels;
    to->bits = GrImageAlloc(format, from.dims, 0, nullptr);
    if (!to->bits) return false;
    GrImageBlt(to->bits, nullptr, format, from.bits, from.palette, from.format, from.dims, from.levels);
    return true;
}

bool IsOneOf(const std::string & ending, std::initializer_list<const char *> endings) {
    return std::find(endings.begin(), endings.end(), ending) != endings.end();
}

// Chooses the smallest format that keeps the image's transparency, as far as the file type supports it.
GrFormat ChooseFormat(const Image & image, const std::string & ending) {
    // Expects ARGB8888, whose alpha is the top byte of each word: 0x80FF0000 >> 24 is 128, which
    // is neither opaque nor one-bit. Only the largest level is examined.
    const u32 * pixels = reinterpret_cast<const u32 *>(image.bits[0]);
    const u32 * end = pixels + usize{image.dims.x} * image.dims.y;
    bool isOpaque = std::all_of(pixels, end, [](u32 pixel) { return pixel >> 24 == 255; });
    bool hasOneBitAlpha =
        std::all_of(pixels, end, [](u32 pixel) { return pixel >> 24 == 255 || pixel >> 24 == 0; });
    if (ending == "yttx") return GR_FORMAT_DXT3;  // for terrain, whose tile borders this format omits
    // DXT1 can mark a pixel only as opaque or transparent, so a single pixel with alpha 128 is
    // enough to select DXT5.
    if (IsOneOf(ending, {"ytex", "dds"})) return hasOneBitAlpha ? GR_FORMAT_DXT1 : GR_FORMAT_DXT5;
    if (ending == "jpg") return GR_FORMAT_XRGB8888;
    // The listed endings drop transparency even if the image has it. For other endings, one pixel
    // that is not opaque selects the format with alpha.
    return isOpaque || IsOneOf(ending, {"bmp", "rle", "pcx", "dcx"}) ? GR_FORMAT_RGB888 : GR_FORMAT_ARGB8888;
}

}  // namespace

CONTENT_COMMAND(info, "FILE", "prints format, size and mipmap levels of an image") {
    Image image;
    if (!ReadImage(args[0], &image)) return false;
    std::u16string name = ImgFmtGetName(image.format);
    std::printf("%s, %u x %u pixels, %u of %u levels\n", ContentText(name).c_str(), image.dims.x,
                image.dims.y, image.levels, ImgCalcLevelCount(image.dims));
    return true;
}

CONTENT_COMMAND(topng, "FILE OUT.png", "converts an image to PNG, without its smaller levels") {
    Image image, pixels;
    if (!ReadImage(args[0], &image)) return false;
    image.levels = 1;
    if (!Convert(image, ARGB, &pixels)) return ContentFail("'%s' is too large", args[0].c_str());
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    png.width = image.dims.x;
    png.height = image.dims.y;
    // In a little-endian word with alpha on top, the bytes lie in memory as blue, green, red,
    // alpha, hence BGRA for ARGB8888.
    png.format = PNG_FORMAT_BGRA;
    // Not written by libpng: if it fails, it deletes any existing file of this name.
    png_alloc_size_t bytes = PNG_IMAGE_PNG_SIZE_MAX(png);
    std::vector<u8> file(bytes);
    // `bytes` goes in as the buffer's capacity and comes back as the size of the PNG. The vector
    // keeps its upper-bound size, so only `bytes` tells how much to write.
    if (!png_image_write_to_memory(&png, file.data(), &bytes, 0, pixels.bits[0], 0, nullptr))
        return ContentFail("cannot write '%s': %s", args[1].c_str(), png.message);
    return ContentWriteFile(ContentPath(args[1]), file.data(), bytes);
}

CONTENT_COMMAND(frompng, "IN.png FILE",
                "converts PNG to a texture with all levels, or to the format of FILE's extension") {
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&png, args[0].c_str()))
        return ContentFail("cannot read '%s': %s", args[0].c_str(), png.message);
    // Set after the header is read, because that call fills in the file's own format. The new
    // value makes libpng convert any PNG to the layout of ARGB8888.
    png.format = PNG_FORMAT_BGRA;
    Image pixels, image;
    // Only the header has been read so far, so the limit applies before memory is allocated. An
    // oversized image leaves `bits` null and takes the same error path as a failed allocation.
    if (png.width <= IMG_MAX_SIDE && png.height <= IMG_MAX_SIDE) {
        pixels.format = ARGB;
        pixels.dims = {png.width, png.height};
        pixels.levels = 1;
        pixels.bits = GrImageAlloc(ARGB, pixels.dims, 0, nullptr);
    }
    if (!pixels.bits) {
        // Finishing the read would release libpng's state; leaving before that has to do it here.
        png_image_free(&png);
        return ContentFail("'%s' is too large", args[0].c_str());
    }
    if (!png_image_finish_read(&png, nullptr, pixels.bits[0], 0, nullptr))
        return ContentFail("cannot read '%s': %s", args[0].c_str(), png.message);

    // Without a dot, npos + 1 wraps to 0 and the whole argument counts as the ending. "unit.DDS"
    // gives "DDS", which the next step makes "dds" for the comparisons in ChooseFormat.
    std::string ending = args[1].substr(args[1].rfind('.') + 1);
    std::transform(ending.begin(), ending.end(), ending.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
    GrFormat format = ChooseFormat(pixels, ending);
    if (ImgFmtClassify(format) & IMG_FMT_COMPRESSED) {  // textures have all levels, other files only one
        constexpr f32 SHARPNESS = 1;
        pixels.levels = ImgCalcLevelCount(pixels.dims);
        // The smaller levels are made from the uncompressed pixels, before Convert compresses each
        // level.
        GrImageBuildMips(pixels.bits, nullptr, ARGB, pixels.dims, 1, 0, SHARPNESS);
    }
    TArray<u8> file;
    std::u16string path = ContentPath(args[1]);
    // None of the formats from ChooseFormat has a palette, so the encoder gets null for it.
    if (!Convert(pixels, format, &image) ||
        !GrImageEncode(&file, path.c_str(), image.bits, nullptr, format, image.dims, image.levels))
        return ContentFail("'%s': unsupported image format", args[1].c_str());
    return ContentWriteFile(path, file.Data(), file.Count());
}
