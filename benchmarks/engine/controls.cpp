/*
 * Measures three text tasks of the user interface: laying out markup, adding a chat line and
 * typing into an edit field. Each starts the frame system on a device that draws nothing, so only
 * the CPU's work counts. Markup is compared with Pango, while the other two report their fastest
 * round against a fixed time.
 */
#include "bench.h"
#include "benchframes.h"
#include "benchpango.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/controls/view/ctltextml.h"
#include <chrono>
#include <string>

// Parses a page of marked-up text and breaks it into lines. Reference: Pango.
BENCH(Markup) {
    static constexpr char MARKUP[] =
        "The <b>quick</b> brown fox <c=#FF8000>jumps</c> over the <u>lazy dog</u>; so it was told. ";
    static constexpr char PANGO_MARKUP[] =
        "The <b>quick</b> brown fox <span foreground=\"#FF8000\">jumps</span> over the "
        "<u>lazy dog</u>; so it was told. ";
    std::string markupText, pangoText;
    for (u32 i = 0; i < 25; ++i) {
        markupText += MARKUP;
        pangoText += PANGO_MARKUP;
    }
    const std::u16string text(markupText.begin(), markupText.end());
    BenchFramesStart();
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg &) {});
    CtlMarkup markup;
    CtlMarkupLayout positions;

    const BenchPango pango;
    BenchCompare(
        "markup_2000", 2,
        [&] {
            // Parsing and line breaking are both timed, as Height does both for Pango. The width
            // of 400 is the same, and the height of 1e5 leaves room for all lines.
            markup.Read(text, {}, {});
            CtlMarkupCalcLayout(markup, frame, {400, 1e5f}, {}, &positions);
            DoNotOptimize(positions.size);
        },
        [&] { DoNotOptimize(pango.Height(pangoText.c_str(), 400, true)); });
}

// Adds a line to a full chat, which drops its oldest one.
BENCH(ChatLine) {
    constexpr u32 LINES = 512;
    constexpr f64 TARGET = 2e-3;
    constexpr char16_t TEXT[] =
        u"<a=1>Maren</a>: <quote>who comes along to the salt pans, and brings a rope that holds?";
    BenchFramesStart();
    const FrameId list = FrameCreate(FRAME_ROOT, 0, 0, CtlFrameListProc);
    FrameSetRect(list, {0, 0}, {300, 0});
    // Codes count up from 1 and are never reused, so the oldest line's code can be calculated from
    // the newest.
    u32 code = 0;
    const auto add = [&] {
        const FrameId line = CtlFrameListAddItem(list, 0, ++code, CtlTextMlProc);
        FrameSend<FrameMsgDecodedText>(FrameFind(line), {0, TEXT});
    };
    while (code < LINES) add();
    f64 best = 1e9;
    for (u32 i = 0; i < 300; ++i) {
        // Finishes what the previous round left behind, outside the measured time.
        FrameLayoutPass();
        FrameContentUpdate(0.016f);
        FrameRecycleIds();
        const auto start = std::chrono::steady_clock::now();
        // With 512 lines, the first round removes code 1 and adds 513, the next removes 2 and adds
        // 514. The list is therefore full again after each round.
        CtlFrameListRemoveItem(list, code - LINES + 1);
        add();
        FrameLayoutPass();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("chat_lines_per_second", 1 / best, 1 / TARGET, 1);
}

// Types a character into the middle of a long text, including the new models of the visible part.
BENCH(EditKey) {
    constexpr f64 TARGET = 2e-3;
    BenchFramesStart();
    const FrameId edit = FrameCreate(FRAME_ROOT, CTL_EDIT_STYLE_MULTILINE, 0, CtlEditProc);
    FrameSetRect(edit, {0, 0}, {300, 200});
    std::u16string text;
    while (text.size() < 4000) text += u"The quick brown fox jumps over the lazy dog; so it was told. ";
    CtlEditSetText(edit, text.c_str());
    // Equal start and end place a caret without selecting text, so the key replaces nothing. The
    // text has 66 sentences of 61 characters, 4026 in all.
    CtlEditSetSelection(edit, 2000, 2000);
    f64 best = 1e9;
    for (u32 i = 0; i < 300; ++i) {
        const auto start = std::chrono::steady_clock::now();
        FrameSend<FrameMsgChar>(FrameFind(edit), {'x', false, 0});
        FrameLayoutPass();
        // Unlike in ChatLine, the content update is inside the measured time.
        FrameContentUpdate(0.016f);
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    // The target of 2 ms equals 500 keys per second, so a fastest round of 1 ms gives a ratio of
    // 2.
    BenchReport("edit_keys_per_second", 1 / best, 1 / TARGET, 1);
}
