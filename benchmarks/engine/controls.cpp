#include "bench.h"
#include "benchframes.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/controls/view/ctltextml.h"
#include <chrono>
#include <pango/pangocairo.h>
#include <string>

// A page of marked-up text, read and broken into lines, beside Pango.
BENCH(Markup) {
    static constexpr char OURS[] =
        "The <b>quick</b> brown fox <c=#FF8000>jumps</c> over the <u>lazy dog</u>; so it was told. ";
    static constexpr char THEIRS[] =
        "The <b>quick</b> brown fox <span foreground=\"#FF8000\">jumps</span> over the "
        "<u>lazy dog</u>; so it was told. ";
    std::string ours, theirs;
    for (u32 i = 0; i < 25; ++i) {
        ours += OURS;
        theirs += THEIRS;
    }
    const std::u16string text(ours.begin(), ours.end());
    BenchFramesStart();
    const FrameId   frame = FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg &) {});
    CtlMarkup       markup;
    CtlMarkupPlaces places;

    PangoContext *         context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoLayout *          layout = pango_layout_new(context);
    PangoFontDescription * font = pango_font_description_from_string("DejaVu Serif 10");
    pango_layout_set_font_description(layout, font);
    BenchCompare(
        "markup_2000", 2,
        [&] {
            markup.Read(text, {}, {});
            CtlMarkupPlace(markup, frame, {400, 1e5f}, {}, &places);
            BenchKeep(places.size);
        },
        [&] {
            int width, height;
            pango_layout_set_markup(layout, theirs.c_str(), -1);
            pango_layout_set_width(layout, 400 * PANGO_SCALE);
            pango_layout_get_pixel_size(layout, &width, &height);
            BenchKeep(height);
        });
    pango_font_description_free(font);
    g_object_unref(layout);
    g_object_unref(context);
}

// A chat gets a line more, and loses its oldest.
BENCH(ChatLine) {
    constexpr u32      LINES = 512;
    constexpr f64      WANTED = 2e-3;
    constexpr char16_t TEXT[] =
        u"<a=1>Maren</a>: <quote>who comes along to the salt pans, and brings a rope that holds?";
    BenchFramesStart();
    const FrameId list = FrameCreate(FRAME_ROOT, 0, 0, CtlFrameListProc);
    FrameSetRect(list, {0, 0}, {300, 0});
    u32        code = 0;
    const auto add = [&] {
        const FrameId line = CtlFrameListAddItem(list, 0, ++code, CtlTextMlProc);
        FrameTell<FrameMsgText>(FrameFind(line), {0, TEXT});
    };
    while (code < LINES) add();
    f64 best = 1e9;
    for (u32 i = 0; i < 300; ++i) {
        FrameLayoutPass();
        FrameContentUpdate(0.016f);
        FrameRecycleIds();
        const auto start = std::chrono::steady_clock::now();
        CtlFrameListRemoveItem(list, code - LINES + 1);
        add();
        FrameLayoutPass();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("chat_lines_per_second", 1 / best, 1 / WANTED, 1);
}

// A letter typed into the middle of a long text, up to the models of what is seen.
BENCH(EditKey) {
    constexpr f64 WANTED = 2e-3;
    BenchFramesStart();
    const FrameId edit = FrameCreate(FRAME_ROOT, CTL_EDIT_STYLE_MULTILINE, 0, CtlEditProc);
    FrameSetRect(edit, {0, 0}, {300, 200});
    std::u16string text;
    while (text.size() < 4000) text += u"The quick brown fox jumps over the lazy dog; so it was told. ";
    CtlEditSetText(edit, text.c_str());
    CtlEditSetSelection(edit, 2000, 2000);
    f64 best = 1e9;
    for (u32 i = 0; i < 300; ++i) {
        const auto start = std::chrono::steady_clock::now();
        FrameTell<FrameMsgChar>(FrameFind(edit), {'x', false, 0});
        FrameLayoutPass();
        FrameContentUpdate(0.016f);
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("edit_keys_per_second", 1 / best, 1 / WANTED, 1);
}
