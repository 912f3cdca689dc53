/*
 * Measures how fast a line of 60 characters with a shadow becomes a model. The same build step is
 * used twice: first against Cairo drawing the same words into an image, then alone against a fixed
 * time. The font is created once before both, so the timed part is the line and not the loading of
 * the font.
 */
#include "engine/gr/fnt/grfont.h"
#include "base/rtl/prop.h"
#include "bench.h"
#include <algorithm>
#include <cairo.h>
#include <chrono>
#include <cstring>
#include <iterator>

static constexpr char16_t TEXT[] = u"The quick brown fox jumps over the lazy dog; so it was told.";
static constexpr char THEIRS[] = "The quick brown fox jumps over the lazy dog; so it was told.";
// Leaves out the terminating zero, which gives 60.
static constexpr u32 CHARS = std::size(TEXT) - 1;
static constexpr i32 WIDTH = 1024, HEIGHT = 21;

// Creates the model of a text line, whose pixels and shadow are in a texture. Reference: the same pixels drawn by Cairo, which also
// caches its glyphs.
BENCH(TextLine) {
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    const HGrFont font = GrFontCreateDefault();
    const auto build = [&] {
        // Closes the model at once, so that thousands of rounds do not pile up models and their
        // textures.
        HandleClose(GrFontBuildModel(font, TEXT, CHARS, HEIGHT, {0, 0, 0.5f}, {0, 0, WIDTH, HEIGHT},
                                     0xFFFFFFFF, GR_FONT_SHADOW));
    };

    constexpr f64 SIZE = 17, BASE_LINE = 16;
    cairo_surface_t * line = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, WIDTH, HEIGHT);
    cairo_t * cairo = cairo_create(line);
    cairo_select_font_face(cairo, "DejaVu Serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(cairo, SIZE);
    BenchCompare("text_line_60", 1, build, [&] {
        // Cairo requires a flush before its pixels are touched directly and a dirty mark
        // afterwards. Without these it could draw from outdated contents.
        cairo_surface_flush(line);
        std::memset(cairo_image_surface_get_data(line), 0,
                    static_cast<usize>(cairo_image_surface_get_stride(line) * HEIGHT));
        cairo_surface_mark_dirty(line);
        // The shadow goes first so that the text covers it: black at (1, 17), then white at (0,
        // 16).
        for (const f64 shadow : {1.0, 0.0}) {
            cairo_set_source_rgb(cairo, 1 - shadow, 1 - shadow, 1 - shadow);
            cairo_move_to(cairo, shadow, BASE_LINE + shadow);
            cairo_show_text(cairo, THEIRS);
        }
        cairo_surface_flush(line);
    });
    cairo_destroy(cairo);
    cairo_surface_destroy(line);

    // One line in 20 us, or 50000 lines per second.
    static constexpr f64 TARGET = 1 / 20e-6;
    f64 best = 1e9;
    for (u32 i = 0; i < 2000; ++i) {
        const auto start = std::chrono::steady_clock::now();
        build();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("text_lines_per_second", 1 / best, TARGET, 1);
    HandleClose(font);
}
