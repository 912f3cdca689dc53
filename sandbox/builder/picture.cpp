/*
 * Paints pictures and turns them into texture files. A Canvas hands out a Cairo context, and
 * CanvasCell confines drawing to one cell of it; converting the canvas to an Image divides the
 * alpha out of the colours and spreads colour into clear texels. ImagePaint makes an Image
 * straight from a function instead. ImageEncode builds the levels and packs an Image as blocks or
 * as plain texels; ImageWrite stores that file under an id, and ImageEncodeCube joins six of them
 * into one.
 */
#include "sandbox/builder/picture.h"
#include "engine/gr/img/grimage.h"
#include <algorithm>
#include <cstring>

// --- canvas

Canvas::Canvas(u32 width, u32 height) : m_width(width), m_height(height) {
    cairo_surface_t * const surface =
        cairo_image_surface_create(CAIRO_FORMAT_ARGB32, static_cast<i32>(width), static_cast<i32>(height));
    m_cairo = cairo_create(surface);
    cairo_surface_destroy(surface);  // the context keeps it
}

Canvas::~Canvas() { cairo_destroy(m_cairo); }

CanvasCell::CanvasCell(Canvas * canvas, u32 index, u32 width, u32 height) : m_cairo(*canvas) {
    // On a canvas 256 wide, cells of 64 by 64 give 4 columns, so index 6 is column 2 of row 1, at
    // 128, 64. A cell wider than the canvas still counts as one column, or the remainder below
    // would divide by zero.
    const u32 columns = std::max(canvas->Width() / width, 1u);
    // The destructor's restore undoes both the shift and the clip. A second cell made while this
    // one lives would be shifted from here, not from the canvas corner.
    cairo_save(m_cairo);
    cairo_translate(m_cairo, index % columns * width, index / columns * height);
    cairo_rectangle(m_cairo, 0, 0, width, height);
    cairo_clip(m_cairo);
}

// Cairo stores colours multiplied by alpha; this divides it out again, rounding to nearest. Alpha
// 128 with a stored 64 gives (64 * 255 + 64) / 128 = 128. The lambda divides by alpha, so a clear
// texel must return 0 without calling it.
static u32 Plain(u32 multiplied) {
    const u32 alpha = multiplied >> 24;
    const auto channel = [=](u32 shift) {
        return std::min(((multiplied >> shift & 0xFF) * 255 + alpha / 2) / alpha, 255u) << shift;
    };
    return alpha ? alpha << 24 | channel(16) | channel(8) | channel(0) : 0;
}

// Gives clear texels beside coloured ones those ones' mean; true when some are left.
static bool SpreadColors(Image * picture, std::vector<bool> * isColored) {
    // Neighbours are judged by this copy, so a texel filled in this pass is no source until the
    // next one, and colour advances exactly one texel a pass in each direction.
    const std::vector<bool> before = *isColored;
    bool isMore = false;
    for (u32 y = 0; y < picture->height; ++y)
        for (u32 x = 0; x < picture->width; ++x) {
            const usize at = usize{y} * picture->width + x;
            if (before[at]) continue;
            u32 sum[3] = {}, count = 0;
            // At the border the index may have wrapped around, so isInside has to be tested before
            // it is used.
            const auto add = [&](bool isInside, usize beside) {
                if (!isInside || !before[beside]) return;
                for (u32 i = 0; i < 3; ++i) sum[i] += picture->argb[beside] >> i * 8 & 0xFF;
                ++count;
            };
            add(x > 0, at - 1);
            add(x + 1 < picture->width, at + 1);
            add(y > 0, at - picture->width);
            add(y + 1 < picture->height, at + picture->width);
            isMore |= !count;
            if (!count) continue;
            // Alpha stays 0: the texel gets a colour for filters to mix in, but remains clear.
            picture->argb[at] = sum[2] / count << 16 | sum[1] / count << 8 | sum[0] / count;
            (*isColored)[at] = true;
        }
    return isMore;
}

Canvas::operator Image() const {
    cairo_surface_t * const surface = cairo_get_target(m_cairo);
    // Cairo may still hold drawing back; the pixels may be read directly only after a flush. Rows
    // are pitch bytes apart, which can be more than the width needs.
    cairo_surface_flush(surface);
    const u8 * const rows = cairo_image_surface_get_data(surface);
    const usize pitch = static_cast<usize>(cairo_image_surface_get_stride(surface));
    Image picture = {m_width, m_height, {}};
    std::vector<bool> isColored;
    for (u32 y = 0; y < m_height; ++y)
        for (u32 x = 0; x < m_width; ++x) {
            u32 texel;
            std::memcpy(&texel, rows + y * pitch + x * sizeof(texel), sizeof(texel));
            picture.argb.push_back(Plain(texel));
            isColored.push_back(texel >> 24);
        }
    constexpr u32 REACH = 16;  // of the filters, in the levels that anybody sees
    // Stops early once a pass finds no clear texel without a coloured neighbour. On a wholly clear
    // canvas there is nothing to spread, and the texels stay 0.
    for (u32 i = 0; i < REACH && SpreadColors(&picture, &isColored); ++i) {
    }
    return picture;
}

// --- painted by a function

static u32 Texel(const Color & paint, f32 noise) {
    u32 argb = 0;
    // Pushing alpha in first leaves it in the top byte. With a noise below 1 the sum stays under
    // 256, so no channel spills into the next; with 0.5, a channel of 1 gives 255.49, cut to 255.
    for (const f32 channel : {paint.a, paint.r, paint.g, paint.b})
        argb = argb << 8 | static_cast<u32>(Clamp(channel) * 254.99f + noise);
    return argb;
}

Image ImagePaint(u32 width, u32 height, const std::function<Color(f32 u, f32 v)> & paint, bool hasNoise) {
    Image picture = {width, height, {}};
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            picture.argb.push_back(Texel(paint((static_cast<f32>(x) + 0.5f) / static_cast<f32>(width),
                                               (static_cast<f32>(y) + 0.5f) / static_cast<f32>(height)),
                                         hasNoise ? HashFraction(x, y, 7) : 0.5f));
    return picture;
}

// --- files

static GrFormat BlockFormat(const Image & picture) {  // the smallest that holds its alpha
    // DXT1 knows just clear or opaque, so a single texel in between calls for DXT5.
    for (const u32 texel : picture.argb)
        if (const u32 alpha = texel >> 24; alpha != 0 && alpha != 0xFF) return GR_FORMAT_DXT5;
    return GR_FORMAT_DXT1;
}

// A texel with an alpha below a half is not drawn, and that is what the mean of most boughs has: trees would be bare from
// afar. As large a share as in the first level stays whole.
static void KeepShareWhole(const Image & picture, ImgBits image, u32 levels) {
    // Called for pictures whose alphas are all 0 or 255, so any alpha but 0 counts as whole.
    const auto whole =
        std::count_if(picture.argb.begin(), picture.argb.end(), [](u32 argb) { return argb >> 24; });
    const f64 share = static_cast<f64>(whole) / static_cast<f64>(picture.argb.size());
    if (share == 1) return;
    for (u32 level = 1; level < levels; ++level) {
        const Coord2u dims = ImgCalcLevelDims({picture.width, picture.height}, level);
        std::vector<std::pair<f32, u32>> texels;  // of equal ones any
        for (u32 i = 0; i < dims.x * dims.y; ++i) {
            u32 argb;
            std::memcpy(&argb, image[level] + i * sizeof(argb), sizeof(argb));
            // The fraction breaks ties among equal alphas by a hash rather than by position, so
            // the kept texels do not bunch up in some rows. The index leads back to the texel
            // after sorting.
            texels.push_back({static_cast<f32>(argb >> 24) + HashFraction(i, level, 3), i});
        }
        std::sort(texels.rbegin(), texels.rend());
        // Rounded up, so that even the last level of one texel stays visible. A share of 0.3 on 16
        // texels gives 4.8, so the 5 with the highest alpha become 255 and the other 11 become 0.
        const f64 kept = std::ceil(share * static_cast<f64>(texels.size()));
        for (usize i = 0; i < texels.size(); ++i)
            image[level][texels[i].second * sizeof(u32) + 3] = static_cast<f64>(i) < kept ? 0xFF : 0;
    }
}

TArray<u8> ImageEncode(const Image & picture, ImageKind kind) {
    constexpr GrFormat PLAIN = GR_FORMAT_ARGB8888;
    const Coord2u dims = {picture.width, picture.height};
    const u32 levels = kind == IMAGE_SINGLE_LEVEL ? 1 : ImgCalcLevelCount(dims);
    const ImgBits image = GrImageAlloc(PLAIN, dims, 0, nullptr);
    TArray<u8> file;
    std::memcpy(image[0], picture.argb.data(), picture.argb.size() * sizeof(u32));
    if (levels > 1) GrImageBuildMips(image, nullptr, PLAIN, dims, 1, 0, 1);
    if (kind == IMAGE_COMPRESSED) {
        const GrFormat format = BlockFormat(picture);
        // Has to come after the levels are built, since it rewrites their alpha, and before they
        // are packed into blocks. DXT5 can keep the means as they are.
        if (format == GR_FORMAT_DXT1) KeepShareWhole(picture, image, levels);
        const ImgBits blocks = GrImageAlloc(format, dims, 0, nullptr);
        GrImageBlt(blocks, nullptr, format, image, nullptr, PLAIN, dims, levels, 0);
        GrImageEncode(&file, u"ytex", blocks, nullptr, format, dims, levels);
        GrImageFree(blocks);
    } else {
        GrImageEncode(&file, u"dds", image, nullptr, PLAIN, dims, levels);
    }
    GrImageFree(image);
    return file;
}

void ImageWrite(u32 fileId, const Image & picture, ImageKind kind, const SourceLocation & place) {
    const TArray<u8> file = ImageEncode(picture, kind);
    // An empty file means that encoding failed; the error then points to the line that asked for
    // the picture.
    if (!file.Count())
        ContentFail(place.file, place.line, "no picture can be %u x %u texels", picture.width,
                    picture.height);
    ContentWrite(fileId, file.Data(), file.Count(), place);
}

// The faces must have equal sizes, because the header of the first describes all six and the other
// headers are dropped. Each face brings its levels along, largest first, as a cube in a DDS file
// wants them.
TArray<u8> ImageEncodeCube(const Image (&faces)[6]) {
    // Six pictures behind the header of the first one, which says so.
    constexpr u32 HEADER_BYTES = 128, CAPS2_AT = 112, CAPS2_CUBE_ALL_FACES = 0xFE00;
    TArray<u8> cube;
    for (const Image & face : faces) {
        const TArray<u8> file = ImageEncode(face, IMAGE_MIPMAPPED);
        const u32 skipped = cube.IsEmpty() ? 0 : HEADER_BYTES;
        cube.AddArray(file.Data() + skipped, file.Count() - skipped);
    }
    // Overwrites a field inside the header already copied, so at least the first face must have
    // been added.
    MemStore(cube.Data() + CAPS2_AT, CAPS2_CUBE_ALL_FACES);
    return cube;
}
