// Draws a contact sheet of all images in a folder of streams.
#include "content.h"
#include "engine/gr/img/grimage.h"
#include <algorithm>
#include <cairo.h>
#include <cstring>
#include <filesystem>

// The pointer is plain, so copies share one surface. The sheet command destroys each surface once,
// after drawing it.
struct SheetImage {
    std::string name;
    Coord2u dims = {};
    cairo_surface_t * surface = nullptr;  // premultiplied alpha, as Cairo requires
    f64 scale = 1;
    f64 x = 0;
    f64 y = 0;
};

// Cairo's image surfaces have at most 32767 pixels per side. The other lengths are in pixels of
// the page.
constexpr f64 PAGE_WIDTH = 1400, MAX_PAGE_SIDE = 32767, GAP = 14, LABEL_HEIGHT = 15, LABEL_WIDTH = 96;
constexpr u32 MAX_ENLARGED_SIDE = 64, MAX_UNSCALED_SIDE = 512;  // pixels

// Returns false without a message if the data is not a supported image, so that the sheet skips
// other files in the folder. On success the caller owns the surface.
static bool ReadImage(const std::filesystem::path & path, SheetImage * image) {
    std::vector<u8> data;
    ImgBits bits;
    GrFormat format;
    u32 levels;
    u32 * palette = nullptr;
    if (!ContentReadFile(ContentPath(path), &data) ||
        !GrImageDecode(data.data(), data.size(), &bits, &palette, &format, &image->dims, &levels))
        return false;
    image->name = path.filename();
    image->surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, static_cast<i32>(image->dims.x),
                                                static_cast<i32>(image->dims.y));
    const ImgBits pixels = GrImageAlloc(GR_FORMAT_ARGB8888, image->dims, 0, nullptr);
    GrImageBlt(pixels, nullptr, GR_FORMAT_ARGB8888, bits, palette, format, image->dims, 1);
    const usize count = usize{image->dims.x} * image->dims.y;
    for (usize i = 0; i < count; ++i) {
        u8 * const pixel = pixels[0] + i * 4;
        // Multiplies by alpha / 255 with rounding: colour 200 at alpha 128 becomes (25600 + 127) /
        // 255 = 100. Alpha 255 keeps the colour, and alpha 0 makes it 0.
        for (u32 k = 0; k < 3; ++k) pixel[k] = static_cast<u8>((pixel[k] * pixel[3] + 127) / 255);
    }
    // One copy suffices because Cairo's rows of 4-byte pixels have no padding. Cairo must then be
    // told that its memory was changed directly.
    std::memcpy(cairo_image_surface_get_data(image->surface), pixels[0], count * 4);
    cairo_surface_mark_dirty(image->surface);
    GrImageFree(pixels);
    GrImageFree(bits);
    const u32 side = std::max(image->dims.x, image->dims.y);
    // By the longer side: 32 pixels are drawn as 128, 64 also as 128, 65 to 512 unchanged, and
    // 1024 is halved to 512.
    image->scale = side <= MAX_ENLARGED_SIDE / 2 ? 4
                   : side <= MAX_ENLARGED_SIDE   ? 2
                   : side > MAX_UNSCALED_SIDE    ? f64{MAX_UNSCALED_SIDE} / side
                                                 : 1;
    return true;
}

// Arranges the images in rows. Returns the page's height.
static f64 LayOutImages(std::vector<SheetImage> * images, f64 pageWidth) {
    f64 x = GAP, y = GAP, rowHeight = 0;
    for (SheetImage & image : *images) {
        // Small images still get room for a label: a 16-pixel icon is drawn 64 wide but takes 96.
        const f64 width = std::max(image.dims.x * image.scale, LABEL_WIDTH);
        // The first image of a row is placed even if it is wider than the page; otherwise it would
        // leave an empty row behind.
        if (x > GAP && x + width + GAP > pageWidth) {
            x = GAP;
            y += rowHeight + LABEL_HEIGHT + GAP;
            rowHeight = 0;
        }
        image.x = x;
        image.y = y;
        x += width + GAP;
        rowHeight = std::max(rowHeight, image.dims.y * image.scale);
    }
    // The loop adds a row's height only when the next row starts, so the last row is added here.
    return y + rowHeight + LABEL_HEIGHT + GAP;
}

static void DrawCheckerboard(cairo_t * page, f64 width,
                             f64 height) {  // the background, visible where the image is transparent
    constexpr f64 SIDE = 8;
    for (f64 y = 0; y < height; y += SIDE)
        for (f64 x = 0; x < width; x += SIDE) {
            // Neighbouring squares differ by one in (x + y) / SIDE, so the shades alternate: (8,
            // 0) gives 1 and the lighter grey, (8, 8) gives 2 and the darker.
            const f64 grey = static_cast<i32>((x + y) / SIDE) % 2 ? 0.45 : 0.35;
            cairo_set_source_rgb(page, grey, grey, grey);
            // Squares at the edge are cut to the image: a width of 20 is filled as 8, 8 and 4.
            cairo_rectangle(page, x, y, std::min(SIDE, width - x), std::min(SIDE, height - y));
            cairo_fill(page);
        }
}

static void DrawImage(cairo_t * page, const SheetImage & image) {
    cairo_save(page);
    cairo_translate(page, image.x, image.y);
    DrawCheckerboard(page, image.dims.x * image.scale, image.dims.y * image.scale);
    // The inner save limits the scale to the picture, so that all labels have the same text size.
    cairo_save(page);
    cairo_scale(page, image.scale, image.scale);
    cairo_set_source_surface(page, image.surface, 0, 0);
    // The filter belongs to the current source, so it must be set after the surface. Enlarged
    // images keep hard pixel edges.
    cairo_pattern_set_filter(cairo_get_source(page),
                             image.scale > 1 ? CAIRO_FILTER_NEAREST : CAIRO_FILTER_GOOD);
    cairo_paint(page);
    cairo_restore(page);
    const std::string label =
        image.name + "  " + std::to_string(image.dims.x) + "x" + std::to_string(image.dims.y);
    cairo_set_source_rgb(page, 0.9, 0.9, 0.9);
    cairo_move_to(page, 0, image.dims.y * image.scale + LABEL_HEIGHT - 4);
    cairo_show_text(page, label.c_str());
    cairo_restore(page);
}

CONTENT_COMMAND(sheet, "FOLDER OUT.png", "draws all images in a folder of streams on one page") {
    std::vector<std::filesystem::path> paths;
    std::error_code error;
    // With an error code, a folder that cannot be opened gives an empty loop instead of an
    // exception, and is reported below.
    for (const auto & entry : std::filesystem::directory_iterator(args[0], error))
        if (entry.is_regular_file()) paths.push_back(entry.path());
    if (error) return ContentFail("%s: %s", args[0].c_str(), error.message().c_str());
    std::sort(paths.begin(), paths.end(), [](const auto & a, const auto & b) {
        const std::string first = a.filename(), second = b.filename();
        // Shorter names come first, which puts numbered files in numeric order: "9.dds" before
        // "10.dds".
        return std::pair(first.size(), first) < std::pair(second.size(), second);
    });
    std::vector<SheetImage> images;
    for (const std::filesystem::path & path : paths)
        if (SheetImage image; ReadImage(path, &image)) images.push_back(image);
    if (images.empty()) return ContentFail("%s: contains no images", args[0].c_str());

    // The width doubles until the height fits: 1400, 2800, 5600, 11200, 22400. It stops there, as
    // another doubling would exceed the limit. Each round places all images anew, so their
    // positions match the final width.
    f64 width = PAGE_WIDTH, height;
    while ((height = LayOutImages(&images, width)) > MAX_PAGE_SIDE && width < MAX_PAGE_SIDE / 2) width *= 2;
    cairo_surface_t * const surface =
        cairo_image_surface_create(CAIRO_FORMAT_RGB24, static_cast<i32>(width), static_cast<i32>(height));
    cairo_t * const page = cairo_create(surface);
    cairo_set_source_rgb(page, 0.12, 0.12, 0.13);
    cairo_paint(page);
    cairo_select_font_face(page, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(page, 10);
    for (const SheetImage & image : images) {
        DrawImage(page, image);
        cairo_surface_destroy(image.surface);
    }
    // Cairo keeps the first error of a surface, so a page that could not be created is also
    // reported here.
    const cairo_status_t status = cairo_surface_write_to_png(surface, args[1].c_str());
    cairo_destroy(page);
    cairo_surface_destroy(surface);
    return status == CAIRO_STATUS_SUCCESS ||
           ContentFail("%s: %s", args[1].c_str(), cairo_status_to_string(status));
}
