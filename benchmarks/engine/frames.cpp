/*
 * Measures what a full interface costs when one text changes or when everything is laid out again,
 * and how fast text is broken into lines. A BenchInterface builds the tree of frames and runs one
 * complete tick, so that the measurements start from frames that have been laid out and drawn
 * once. The benchmarks then cause one kind of change, time the steps that answer it and report the
 * fastest round as a rate. The frames are reached through global functions, so the object has to
 * be constructed before any of these are called.
 */
#include "bench.h"
#include "benchframes.h"
#include "benchpango.h"
#include "engine/gr/fnt/grfont.h"
#include <chrono>
#include <string>

// An interface of windows, rows and cells: 2000 frames with three models each, on a device that draws nothing.
class BenchInterface {
public:
    // Makes 20 windows, 20 * 9 = 180 rows and 180 * 10 = 1800 cells, which gives the 2000 frames.
    // The rows fill 810 of a window's 900 units and the cells 80 of a row's 90, so children stay
    // inside their parents.
    BenchInterface() {
        BenchFramesStart();
        for (u32 window = 0; window < 20; ++window) {
            const FrameId top = Add(FRAME_ROOT, static_cast<f32>(window) * 5, 900);
            for (u32 row = 0; row < 9; ++row) {
                const FrameId list = Add(top, static_cast<f32>(row) * 90, 90);
                for (u32 cell = 0; cell < 10; ++cell) m_last = Add(list, static_cast<f32>(cell) * 8, 8);
            }
        }
        // Builds layout and content once, so that this first cost stays out of the measurements.
        Tick();
    }

    void Tick() {
        FrameLayoutPass();
        FrameContentUpdate(0.016f);
        FrameCacheDraw(0);
        GrDeviceEndFrame(nullptr);
    }
    FrameId Last() const { return m_last; }

private:
    // Adds content just for the layers that the message asks for. After a benchmark clears the
    // text layer, the two colour layers need not be added again.
    static void Paint(const FrameMsg & msg) {
        if (msg.id != FrameMsgDraw::ID) return;
        const auto & draw = msg.Data<FrameMsgDraw>();
        for (const FrameLayer layer : {FRAME_LAYER_BACKGROUND, FRAME_LAYER_IMAGE})
            if (draw.Has(layer)) FrameContentAddColor(msg.frame, draw.clientRect, 0xFF203040, layer);
        if (draw.Has(FRAME_LAYER_TEXT))
            FrameContentAddText(msg.frame, {.text = u"Row", .rect = draw.clientRect});
    }
    static FrameId Add(FrameId parent, f32 y, f32 height) {
        const FrameId frame = FrameCreate(parent, 0, 0, Paint);
        FrameSetRect(frame, {0, y}, {300, height});
        return frame;
    }

    FrameId m_last = FRAME_NONE;
};

// Takes the fastest round, since interruptions can only add time. The clock is checked between
// rounds, so the last one may run past the limit, and with a limit of zero the result stays 1e9.
static f64 MeasureBest(const std::function<void()> & work) {  // seconds
    f64 best = 1e9;
    for (const auto end = std::chrono::steady_clock::now() + std::chrono::duration<f64>(BenchMaxSeconds());
         std::chrono::steady_clock::now() < end;) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

BENCH(FrameTextChanges) {
    constexpr f64 TARGET = 1e-3;
    BenchInterface interface;
    f64 best = 1e9;
    for (u32 i = 0; i < 200; ++i) {
        // Clearing happens before the clock starts. The timed part is the work that follows from
        // one missing text among 2000 frames.
        FrameContentClearLayers(interface.Last(), FrameLayerBit(FRAME_LAYER_TEXT));
        const auto start = std::chrono::steady_clock::now();
        FrameLayoutPass();
        FrameContentUpdate(0.016f);
        FrameCacheBuild();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
        // Drawing and ending the frame are not timed, but they complete the frame before the next
        // text is cleared.
        FrameCacheDraw(0);
        GrDeviceEndFrame(nullptr);
    }
    BenchReport("frames_text_changes_per_second", 1 / best, 1 / TARGET, 1);
}

BENCH(FrameLayoutAll) {
    constexpr f64 TARGET = 3e-3;
    BenchInterface interface;
    const f64 best = MeasureBest([] {
        // The request to lay out everything is part of the timed work here, together with the pass
        // that carries it out.
        FrameRelayoutAll();
        FrameLayoutPass();
    });
    BenchReport("frames_layouts_per_second", 1 / best, 1 / TARGET, 1);
}

// Breaks a page of text into lines. Reference: Pango.
BENCH(FrameTextLines) {
    static constexpr u32 CHARS = 2000;
    static constexpr char WORDS[] =
        "The quick brown fox jumps over the lazy dog; so it was told, and so it is. ";
    std::string narrow;
    while (narrow.size() < CHARS) narrow += WORDS;
    // Whole repeats of 75 characters overshoot to 27 * 75 = 2025, so the end is cut to give
    // exactly 2000.
    narrow.resize(CHARS);
    // Widening char by char is correct because the words are plain ASCII, where one byte becomes
    // one UTF-16 unit.
    const std::u16string text(narrow.begin(), narrow.end());
    BenchInterface interface;
    const FrameId frame = interface.Last();

    const BenchPango pango;
    // The target is the reference's time divided by ours, so 3 asks for at most a third of Pango's
    // time. Both sides break the same characters at a width of 400.
    BenchCompare(
        "frame_text_lines_2000", 3,
        [&] { DoNotOptimize(FrameMeasureText(frame, {.text = text.c_str(), .rect = {0, 0, 400, 9999}})); },
        [&] { DoNotOptimize(pango.Height(narrow.c_str(), 400, false)); });
}
