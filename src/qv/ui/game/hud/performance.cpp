// The performance display of the start parameter "perf": triangles, frames per second, network bytes per second and
// server load, and a graph of the sound system.
#include "base/rtl/handle.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/sound/sound.h"
#include "engine/text/text.h"
#include "net/msg/msg.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hud/hudparts.h"
#include <algorithm>

namespace {

// The index is also the SndStat value that OnBeforeRender reads, so the order here must follow
// that enum. The colours below belong to the names by index, and need as many entries.
constexpr const char16_t * SERIES_NAMES[] = {u"Sounds", u"Streams", u"Scripts", u"Memory", u"Cache Misses"};
constexpr u32 SERIES_COLORS[] = {0xFF00FF00, 0xFFFFFF40, 0xFF8080FF, 0xFFFF0000, 0xFFFF00FF};

// Refreshes at two rates: the graph gets new values before each rendered frame, the text gets new
// numbers once a second.
class CPerformanceText final : public UiCtlInstance {
    static constexpr u32 CHILD_TEXT = 0;

    void OnCreate(FrameParam) override {
        constexpr f32 MAX_VALUE = 100;
        FrameIgnoreMouse(Id());
        const FrameId text = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_TEXT, CtlTextProc);
        CtlTextSetTextFlags(text, GR_FONT_SHADOW);
        CtlTextSetColor(text, UI_WHITE);
        m_graph = GrPerfGraphCreate({.title = u"Sounds",
                                     .seriesCount = ArrayLength(SERIES_NAMES),
                                     .seriesNames = SERIES_NAMES,
                                     .seriesColors = SERIES_COLORS,
                                     .minimum = 0,
                                     .maximum = MAX_VALUE,
                                     .toggleCount = 0,
                                     .toggleNames = nullptr});
        FrameSubscribe<FrameMsgBeforeRender>(Id());
        // Fills the text at once and starts the timer that repeats this.
        RefreshText();
    }
    void OnDestroy() override { HandleCloseSafe(m_graph); }
    void OnTimer(const FrameMsgTimer &) override { RefreshText(); }
    void OnBeforeRender(const FrameMsgBeforeRender &) override {
        constexpr f32 BYTES_PER_MB = 1 << 20;
        f32 values[ArrayLength(SERIES_NAMES)];
        for (u32 i = 0; i < ArrayLength(SERIES_NAMES); ++i)
            values[i] = static_cast<f32>(SndGetStat(static_cast<SndStat>(i)));
        // Bytes would go far beyond the graph's maximum of 100. In megabytes they fit: 52428800
        // becomes 50.
        values[SND_STAT_CACHE_BYTES] /= BYTES_PER_MB;
        // Without a graph the values are dropped, and the text goes on working.
        if (m_graph) GrPerfGraphSetValues(m_graph, values);
    }
    void RefreshText() {
        constexpr TextId TEXT_STATISTICS{1115}, TEXT_NAME_AND_VALUE{1864};  // %str1%: %str2%
        constexpr f32 REFRESH_SECONDS = 1;
        constexpr u32 RECEIVED = 0, SENT = 1;
        const u32 triangles = GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_LAST);
        const u32 framesPerSecond = GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND);
        // The busier direction is shown, not the sum: 3000 bytes received and 800 sent give 3000.
        const u32 bytesPerSecond = std::max(MsgPerfGetRate(RECEIVED), MsgPerfGetRate(SENT));
        f32 cpuFraction = 0;
        char16_t cpuText[16];
        GcGetServerCpu(&cpuFraction);
        // Turns the fraction into a percentage with two decimals, so 0.125 becomes "12.50%". The
        // doubled sign in the format prints a single one.
        StrPrintf(cpuText, ArrayLength(cpuText), u"%.2f%%", 100 * f64{cpuFraction});
        const CodedChar * const text = TextConcat(
            TextEncode(TEXT_STATISTICS,
                       {{TEXT_NUM1, triangles}, {TEXT_NUM2, framesPerSecond}, {TEXT_NUM3, bytesPerSecond}}),
            TextEncode(TEXT_NAME_AND_VALUE, {{TEXT_STR1, u" SrvCpu"}, {TEXT_STR2, cpuText}}));
        CtlTextSetCodedText(Child(CHILD_TEXT), text);
        constexpr u32 TIMER_REFRESH = 0;
        // Each refresh sets the timer for the next one: OnTimer calls RefreshText, which comes
        // back to this line. If this call is skipped, the text stops changing.
        FrameSetTimer(Id(), TIMER_REFRESH, REFRESH_SECONDS);
    }

    HGrPerfGraph m_graph = nullptr;
};

}  // namespace

void HudPerformanceProc(const FrameMsg & msg) { UiCtlInstanceProc<CPerformanceText>(msg); }
