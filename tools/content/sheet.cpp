// A contact sheet: all pictures of a folder of streams on one page, as the client reads them.
#include "content.h"
#include "engine/gr/img/grimage.h"
#include <algorithm>
#include <cairo.h>
#include <cstring>
#include <filesystem>

struct SheetPicture {
    std::string name;
    Coord2u dims = {};
    cairo_surface_t * surface = nullptr;  // multiplied by alpha, as Cairo wants it
    f64 scale = 1;
    f64 x = 0;
    f64 y = 0;
};

constexpr f64 PAGE_WIDTH = 1400, PAGE_MOST = 32767, GAP = 14, LABEL_HEIGHT = 15, LABEL_WIDTH = 96;
constexpr u32 SMALL = 64, LARGE = 512;  // smaller ones are shown larger, and the other way round

static bool ReadPicture(const std::filesystem::path & path, SheetPicture * picture) {
    std::vector<u8> data;
    ImgBits bits;
    GrFormat format;
    u32 levels;
    u32 * palette = nullptr;
    if (!ContentReadFile(ContentPath(path), &data) ||
        !GrImageDecode(data.data(), data.size(), &bits, &palette, &format, &picture->dims, &levels))
        return false;
    picture->name = path.filename();
    picture->surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, static_cast<i32>(picture->dims.x),
                                                  static_cast<i32>(picture->dims.y));
    const ImgBits pixels = GrImageAlloc(GR_FORMAT_ARGB8888, picture->dims, 0, nullptr);
    GrImageBlt(pixels, nullptr, GR_FORMAT_ARGB8888, bits, palette, format, picture->dims, 1, 0);
    const usize count = usize{picture->dims.x} * picture->dims.y;
    for (usize i = 0; i < count; ++i) {
        u8 * const pixel = pixels[0] + i * 4;
        for (u32 k = 0; k < 3; ++k) pixel[k] = static_cast<u8>((pixel[k] * pixel[3] + 127) / 255);
    }
    std::memcpy(cairo_image_surface_get_data(picture->surface), pixels[0], count * 4);
    cairo_surface_mark_dirty(picture->surface);
    GrImageFree(pixels);
    GrImageFree(bits);
    const u32 side = std::max(picture->dims.x, picture->dims.y);
    picture->scale = side <= SMALL / 2 ? 4 : side <= SMALL ? 2 : side > LARGE ? f64{LARGE} / side : 1;
    return true;
}

// In rows, in the order of their ids; gives the page's height.
static f64 Place(std::vector<SheetPicture> * pictures, f64 pageWidth) {
    f64 x = GAP, y = GAP, rowHeight = 0;
    for (SheetPicture & picture : *pictures) {
        const f64 width = std::max(picture.dims.x * picture.scale, LABEL_WIDTH);
        if (x > GAP && x + width + GAP > pageWidth) {
            x = GAP;
            y += rowHeight + LABEL_HEIGHT + GAP;
            rowHeight = 0;
        }
        picture.x = x;
        picture.y = y;
        x += width + GAP;
        rowHeight = std::max(rowHeight, picture.dims.y * picture.scale);
    }
    return y + rowHeight + LABEL_HEIGHT + GAP;
}

static void DrawChecks(cairo_t * page, f64 width, f64 height) {  // they show where a picture is clear
    constexpr f64 SIDE = 8;
    for (f64 y = 0; y < height; y += SIDE)
        for (f64 x = 0; x < width; x += SIDE) {
            const f64 grey = static_cast<i32>((x + y) / SIDE) % 2 ? 0.45 : 0.35;
            cairo_set_source_rgb(page, grey, grey, grey);
            cairo_rectangle(page, x, y, std::min(SIDE, width - x), std::min(SIDE, height - y));
            cairo_fill(page);
        }
}

static void Draw(cairo_t * page, const SheetPicture & picture) {
    cairo_save(page);
    cairo_translate(page, picture.x, picture.y);
    DrawChecks(page, picture.dims.x * picture.scale, picture.dims.y * picture.scale);
    cairo_save(page);
    cairo_scale(page, picture.scale, picture.scale);
    cairo_set_source_surface(page, picture.surface, 0, 0);
    cairo_pattern_set_filter(cairo_get_source(page),
                             picture.scale > 1 ? CAIRO_FILTER_NEAREST : CAIRO_FILTER_GOOD);
    cairo_paint(page);
    cairo_restore(page);
    const std::string label =
        picture.name + "  " + std::to_string(picture.dims.x) + "x" + std::to_string(picture.dims.y);
    cairo_set_source_rgb(page, 0.9, 0.9, 0.9);
    cairo_move_to(page, 0, picture.dims.y * picture.scale + LABEL_HEIGHT - 4);
    cairo_show_text(page, label.c_str());
    cairo_restore(page);
}

CONTENT_COMMAND(sheet, "FOLDER OUT.png", "shows all pictures of a folder of streams on one page") {
    std::vector<std::filesystem::path> paths;
    std::error_code error;
    for (const auto & entry : std::filesystem::directory_iterator(args[0], error))
        if (entry.is_regular_file()) paths.push_back(entry.path());
    if (error) return ContentFail("%s: %s", args[0].c_str(), error.message().c_str());
    std::sort(paths.begin(), paths.end(), [](const auto & a, const auto & b) {
        const std::string first = a.filename(), second = b.filename();
        return std::pair(first.size(), first) < std::pair(second.size(), second);
    });
    std::vector<SheetPicture> pictures;
    for (const std::filesystem::path & path : paths)
        if (SheetPicture picture; ReadPicture(path, &picture)) pictures.push_back(picture);
    if (pictures.empty()) return ContentFail("%s: holds no picture", args[0].c_str());

    f64 width = PAGE_WIDTH, height;
    while ((height = Place(&pictures, width)) > PAGE_MOST && width < PAGE_MOST / 2) width *= 2;
    cairo_surface_t * const surface =
        cairo_image_surface_create(CAIRO_FORMAT_RGB24, static_cast<i32>(width), static_cast<i32>(height));
    cairo_t * const page = cairo_create(surface);
    cairo_set_source_rgb(page, 0.12, 0.12, 0.13);
    cairo_paint(page);
    cairo_select_font_face(page, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(page, 10);
    for (const SheetPicture & picture : pictures) {
        Draw(page, picture);
        cairo_surface_destroy(picture.surface);
    }
    const cairo_status_t status = cairo_surface_write_to_png(surface, args[1].c_str());
    cairo_destroy(page);
    cairo_surface_destroy(surface);
    return status == CAIRO_STATUS_SUCCESS ||
           ContentFail("%s: %s", args[1].c_str(), cairo_status_to_string(status));
}
