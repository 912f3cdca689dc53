// A line of figures for who started the program with "perf": triangles, frames a second, bytes a second of the network;
// and a graph of what the sounds cost, among the renderer's own.
#include "base/rtl/handle.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/sound/sound.h"
#include "engine/text/text.h"
#include "net/msg/msg.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hud/hudparts.h"
#include <algorithm>

namespace {

constexpr const char16_t * SERIES[] = {u"Sounds", u"Streams", u"Scripts", u"Memory", u"Cache Misses"};
constexpr u32 COLORS[] = {0xFF00FF00, 0xFFFFFF40, 0xFF8080FF, 0xFFFF0000, 0xFFFF00FF};

class CPerformance final : public UiCtlInstance {
    static constexpr u32 CHILD_TEXT = 0;

    void OnCreate(FrameParam) override {
        constexpr u32 WHITE = 0xFFFFFFFF;
        constexpr f32 MOST = 100;
        FrameIgnoreMouse(Id());
        const FrameId text = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_TEXT, CtlTextProc);
        CtlTextSetTextFlags(text, GR_FONT_SHADOW);
        CtlTextSetColor(text, WHITE);
        m_graph = GrPerfGraphCreate({u"Sounds", ArrayLength(SERIES), SERIES, COLORS, 0, MOST, 0, nullptr});
        FrameSubscribe<FrameMsgBeforeRender>(Id());
        ShowFigures();
    }
    void OnDestroy() override { HandleCloseSafe(m_graph); }
    void OnTimer(const FrameMsgTimer &) override { ShowFigures(); }
    void OnBeforeRender(const FrameMsgBeforeRender &) override {
        constexpr f32 MEGABYTE = 1 << 20;
        f32 values[ArrayLength(SERIES)];
        for (u32 i = 0; i < ArrayLength(SERIES); ++i)
            values[i] = static_cast<f32>(SndGetStat(static_cast<SndStat>(i)));
        values[SND_STAT_CACHE_BYTES] /= MEGABYTE;
        if (m_graph) GrPerfGraphSetValues(m_graph, values);
    }
    void ShowFigures() {
        constexpr TextId TEXT_FIGURES{1115}, TEXT_NAMED{1864};  // %str1%: %str2%
        constexpr f32 SECOND = 1;
        const u32 triangles = GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_LAST);
        const u32 frames = GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND);
        const u32 bytes = std::max(MsgPerfGetRate(0), MsgPerfGetRate(1));
        f32 part = 0;
        char16_t load[16];
        GcGetServerCpu(&part);
        StrPrintf(load, ArrayLength(load), u"%.2f%%", 100 * f64{part});
        const CodedChar * const text = TextConcat(
            TextEncode(TEXT_FIGURES, {{TEXT_NUM1, triangles}, {TEXT_NUM2, frames}, {TEXT_NUM3, bytes}}),
            TextEncode(TEXT_NAMED, {{TEXT_STR1, u" SrvCpu"}, {TEXT_STR2, load}}));
        CtlTextSetCodedText(Child(CHILD_TEXT), text);
        FrameSetTimer(Id(), 0, SECOND);
    }

    HGrPerfGraph m_graph = nullptr;
};

}  // namespace

void HudPerformanceProc(const FrameMsg & msg) { UiCtlInstanceProc<CPerformance>(msg); }
