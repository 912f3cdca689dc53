/*
 * Turns drawings and colour functions into image files. A Canvas converts to an Image by undoing
 * Cairo's premultiplied alpha and spreading colours into transparent texels, while ImagePaint
 * computes each texel from its position. Both give plain ARGB texels, which ImageEncode takes
 * through mipmaps and, if asked, block compression to the bytes of a file. ImageWrite hands these
 * bytes to ContentWrite, and ImageEncodeCube joins six encoded faces.
 */
#include "sandbox/builder/image.h"
#include "engine/gr/img/grimage.h"
#include <algorithm>
#include <cstring>

// --- canvas

Canvas::Canvas(u32 width, u32 height) : m_width(width), m_height(height) {
    cairo_surface_t * const surface =
        cairo_image_surface_create(CAIRO_FORMAT_ARGB32, static_cast<i32>(width), static_cast<i32>(height));
    m_cairo = cairo_create(surface);
    cairo_surface_destroy(surface);  // the context keeps a reference
}

// The surface goes with the context, unless a caller has taken a reference of its own.
Canvas::~Canvas() { cairo_destroy(m_cairo); }

CanvasCell::CanvasCell(Canvas * canvas, u32 index, u32 width, u32 height) : m_cairo(*canvas) {
    // On a canvas 256 texels wide, cells of 64 x 64 make 4 columns, so index 6 starts at x = 128,
    // y = 64. At least one column is assumed, or a cell wider than the canvas would lead to a
    // division by zero.
    const u32 columns = std::max(canvas->Width() / width, 1u);
    // Saved before the origin and clip change, so that the destructor's restore undoes both. Cells
    // that overlap in time must therefore end in reverse order.
    cairo_save(m_cairo);
    cairo_translate(m_cairo, index % columns * width, index / columns * height);
    cairo_rectangle(m_cairo, 0, 0, width, height);
    cairo_clip(m_cairo);
}

// Divides each channel by alpha, rounded to nearest: a channel of 64 with alpha 128 gives (64 *
// 255 + 64) / 128 = 128. A channel above its alpha is capped at 255, so it cannot spill into the
// next one. Alpha 0 is handled apart, as there is nothing to divide by.
static u32 UnmultiplyAlpha(u32 multiplied) {
    const u32 alpha = multiplied >> 24;
    const auto channel = [=](u32 shift) {
        return std::min(((multiplied >> shift & 0xFF) * 255 + alpha / 2) / alpha, 255u) << shift;
    };
    return alpha ? alpha << 24 | channel(16) | channel(8) | channel(0) : 0;
}

// Gives each transparent texel next to coloured ones their mean colour. Returns true if some texels are left.
static bool SpreadColors(Image * image, std::vector<bool> * isColored) {
    // Neighbours are looked up in this copy, so a pass grows the coloured area by one texel in
    // each direction. With the live flags, colours would run right and down within one pass.
    const std::vector<bool> wasColored = *isColored;
    bool hasUncolored = false;
    for (u32 y = 0; y < image->height; ++y)
        for (u32 x = 0; x < image->width; ++x) {
            const usize index = usize{y} * image->width + x;
            if (wasColored[index]) continue;
            u32 sum[3] = {}, count = 0;
            const auto addNeighbour = [&](bool isInside, usize neighbour) {
                if (!isInside || !wasColored[neighbour]) return;
                for (u32 i = 0; i < 3; ++i) sum[i] += image->argb[neighbour] >> i * 8 & 0xFF;
                ++count;
            };
            addNeighbour(x > 0, index - 1);
            addNeighbour(x + 1 < image->width, index + 1);
            // In the top row this index wraps around, which does no harm because isInside is
            // tested before it is used.
            addNeighbour(y > 0, index - image->width);
            addNeighbour(y + 1 < image->height, index + image->width);
            hasUncolored |= !count;
            if (!count) continue;
            // Alpha stays 0: the texel remains invisible and lends its colour to filters alone.
            image->argb[index] = sum[2] / count << 16 | sum[1] / count << 8 | sum[0] / count;
            (*isColored)[index] = true;
        }
    return hasUncolored;
}

Canvas::operator Image() const {
    cairo_surface_t * const surface = cairo_get_target(m_cairo);
    // Cairo may still hold back drawing, so flush before reading the pixels. Rows are then found
    // by the stride, which can exceed width * 4.
    cairo_surface_flush(surface);
    const u8 * const rows = cairo_image_surface_get_data(surface);
    const usize pitch = static_cast<usize>(cairo_image_surface_get_stride(surface));
    Image image = {m_width, m_height, {}};
    std::vector<bool> isColored;
    for (u32 y = 0; y < m_height; ++y)
        for (u32 x = 0; x < m_width; ++x) {
            u32 texel;
            std::memcpy(&texel, rows + y * pitch + x * sizeof(texel), sizeof(texel));
            image.argb.push_back(UnmultiplyAlpha(texel));
            isColored.push_back(texel >> 24);
        }
    constexpr u32 FILTER_RADIUS = 16;  // texels that mipmap filters read around an edge
    // Ends early once a pass finds no texel without a coloured neighbour. A fully transparent
    // image has no colour to spread and runs through all the passes unchanged.
    for (u32 i = 0; i < FILTER_RADIUS && SpreadColors(&image, &isColored); ++i) {
    }
    return image;
}

// --- images computed by a function

static u32 ToTexel(const Color & color, f32 dither) {
    u32 argb = 0;
    // The factor keeps the sum below 256 for a dither below 1, so no channel overflows its byte. A
    // channel of 0.5 gives 127.495, which becomes 127 or 128 depending on the dither. With 0.5 as
    // dither this is plain rounding.
    for (const f32 channel : {color.a, color.r, color.g, color.b})
        argb = argb << 8 | static_cast<u32>(Clamp(channel) * 254.99f + dither);
    return argb;
}

Image ImagePaint(u32 width, u32 height, const std::function<Color(f32 u, f32 v)> & paint, ImageNoise noise) {
    Image image = {width, height, {}};
    // The dither comes from a hash of x and y, not from a random generator, so each run gives the
    // same image.
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            image.argb.push_back(ToTexel(paint((static_cast<f32>(x) + 0.5f) / static_cast<f32>(width),
                                               (static_cast<f32>(y) + 0.5f) / static_cast<f32>(height)),
                                         noise == IMAGE_DITHERED ? HashFraction(x, y, 7) : 0.5f));
    return image;
}

// --- files

static GrFormat ChooseBlockFormat(const Image & image) {  // the smallest format that keeps the alpha channel
    // DXT1 takes half the space of DXT5, but its alpha is either on or off. One texel with an
    // alpha between 0 and 255 is enough to need DXT5.
    for (const u32 texel : image.argb)
        if (const u32 alpha = texel >> 24; alpha != 0 && alpha != 0xFF) return GR_FORMAT_DXT5;
    return GR_FORMAT_DXT1;
}

// The renderer discards texels with an alpha below 0.5. In the mipmaps of foliage nearly all texels would be, and trees
// would look bare at a distance. So each level keeps as large a fraction of opaque texels as the first one.
static void PreserveAlphaCoverage(const Image & image, ImgBits levelPixels, u32 levels) {
    const auto opaqueCount =
        std::count_if(image.argb.begin(), image.argb.end(), [](u32 argb) { return argb >> 24; });
    const f64 opaqueFraction = static_cast<f64>(opaqueCount) / static_cast<f64>(image.argb.size());
    if (opaqueFraction == 1) return;
    for (u32 level = 1; level < levels; ++level) {
        const Coord2u dims = ImgCalcLevelDims({image.width, image.height}, level);
        // alpha with a small hash, to choose among equal ones; index
        std::vector<std::pair<f32, u32>> texels;
        for (u32 i = 0; i < dims.x * dims.y; ++i) {
            u32 argb;
            std::memcpy(&argb, levelPixels[level] + i * sizeof(argb), sizeof(argb));
            texels.push_back({static_cast<f32>(argb >> 24) + HashFraction(i, level, 3), i});
        }
        // Sorts by falling alpha. The hash is below 1, so it decides between equal alphas but
        // cannot lift a texel above one with a higher alpha.
        std::sort(texels.rbegin(), texels.rend());
        // Rounded up, so that small levels keep something: with a fraction of 0.3, a level of 4
        // texels keeps 2 and the last level its single one.
        const f64 opaqueTexels = std::ceil(opaqueFraction * static_cast<f64>(texels.size()));
        for (usize i = 0; i < texels.size(); ++i)
            levelPixels[level][texels[i].second * sizeof(u32) + 3] =
                static_cast<f64>(i) < opaqueTexels ? 0xFF : 0;
    }
}

TArray<u8> ImageEncode(const Image & image, ImageKind kind) {
    constexpr GrFormat UNCOMPRESSED = GR_FORMAT_ARGB8888;
    constexpr u32 PROVIDED_LEVELS = 1, ALL_LEVELS = 0, NO_FLAGS = 0;
    constexpr f32 SHARPNESS = 1;
    const Coord2u dims = {image.width, image.height};
    const u32 levels = kind == IMAGE_SINGLE_LEVEL ? 1 : ImgCalcLevelCount(dims);
    const ImgBits levelPixels = GrImageAlloc(UNCOMPRESSED, dims, ALL_LEVELS);
    TArray<u8> file;
    std::memcpy(levelPixels[0], image.argb.data(), image.argb.size() * sizeof(u32));
    if (levels > 1)
        GrImageBuildMips(levelPixels, IMG_NO_PALETTE, UNCOMPRESSED, dims, PROVIDED_LEVELS, ALL_LEVELS,
                         SHARPNESS);
    if (kind == IMAGE_COMPRESSED) {
        const GrFormat format = ChooseBlockFormat(image);
        // Must come after the mipmaps are built and before the blocks are made from them. With
        // DXT1 chosen, each alpha in the image is 0 or 255, so counting nonzero ones gives the
        // opaque texels.
        if (format == GR_FORMAT_DXT1) PreserveAlphaCoverage(image, levelPixels, levels);
        const ImgBits blocks = GrImageAlloc(format, dims, ALL_LEVELS);
        GrImageBlt(blocks, IMG_NO_PALETTE, format, levelPixels, IMG_NO_PALETTE, UNCOMPRESSED, dims, levels,
                   NO_FLAGS);
        GrImageEncode(&file, u"ytex", blocks, IMG_NO_PALETTE, format, dims, levels);
        GrImageFree(blocks);
    } else {
        GrImageEncode(&file, u"dds", levelPixels, IMG_NO_PALETTE, UNCOMPRESSED, dims, levels);
    }
    GrImageFree(levelPixels);
    return file;
}

void ImageWrite(u32 fileId, const Image & image, ImageKind kind, const SourceLocation & location) {
    const TArray<u8> file = ImageEncode(image, kind);
    // An empty result is taken to mean that the encoder refused the size.
    if (!file.Count())
        ContentFail(location.file, location.line, "an image cannot have %u x %u texels", image.width,
                    image.height);
    ContentWrite(fileId, file.Data(), file.Count(), location);
}

TArray<u8> ImageEncodeCube(const Image (&faces)[6]) {
    // A cube map file is the first face's file, marked as a cube in its header, followed by the pixels of the others.
    constexpr u32 HEADER_BYTES = 128, CAPS2_OFFSET = 112, CAPS2_CUBE_ALL_FACES = 0xFE00;
    TArray<u8> cube;
    for (const Image & face : faces) {
        const TArray<u8> file = ImageEncode(face, IMAGE_MIPMAPPED);
        // The first face keeps its header, which then stands for all six, so the faces must have
        // equal sizes.
        const u32 skipped = cube.IsEmpty() ? 0 : HEADER_BYTES;
        cube.AddArray(file.Data() + skipped, file.Count() - skipped);
    }
    MemStore(cube.Data() + CAPS2_OFFSET, CAPS2_CUBE_ALL_FACES);
    return cube;
}
