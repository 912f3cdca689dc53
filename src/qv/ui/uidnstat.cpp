#include "qv/ui/uidnstat.h"
#include "base/os/system/netaddr.h"
#include "engine/gr/core/grperf.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <limits>
#include <utility>

static bool s_isAllowed, s_isTracking;

static void Track(bool isOn) {
    if (std::exchange(s_isTracking, isOn) == isOn) return;
    if (isOn)
        DnTrackBegin();
    else
        DnTrackEnd();
}

void DnStatSetAllowed(bool isAllowed) {
    s_isAllowed = isAllowed;
    if (!isAllowed) Track(false);
}

namespace {

constexpr f32 SIDE = 16;

class CDownload : public UiCtlInstance {  // the second sign, within the first
public:
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr SkinArt ART = SkinWhole(8976, {16, 16});
        if (draw.Has(FRAME_LAYER_IMAGE)) UiArtDraw(Id(), draw.client, ART, FRAME_LAYER_IMAGE);
    }
};

class CDnStat : public UiCtlInstance {
public:
    static void OnClassInit() { s_signs.Open(); }
    static void OnClassShutdown() { s_signs.Close(); }

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_HOVER, FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL);
        m_bytes = DnGetBytesLeft();
        FrameSubscribe<FrameMsgTime>(Id());
        const FrameId download = FrameCreate(Id(), FRAME_STYLE_HIDDEN | FRAME_STYLE_FILL_PARENT,
                                             CHILD_DOWNLOAD, UiCtlInstanceProc<CDownload>);
        FrameIgnoreMouse(download);
        FrameSetTipPlacement(Id(), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             {0, -12});
        FrameSetTimer(Id(), 0, 1);
        Tell();
    }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = {SIDE, SIDE}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (m_quality < QUALITIES && draw.Has(FRAME_LAYER_BACKGROUND))
            s_signs.Draw(Id(), draw.client, m_quality, FRAME_LAYER_BACKGROUND);
    }
    void OnTimer(const FrameMsgTimer &) override {
        FrameSetTimer(Id(), 0, 1);
        Tell();
    }
    void OnTime(const FrameMsgTime & time) override;

private:
    static constexpr u32 CHILD_DOWNLOAD = 0;
    enum Quality : u32 {  // images of the list
        GOOD,
        FAIR,
        BAD,
        QUALITIES,  // nobody knows
    };
    static inline UiArtList s_signs{SkinCells(277147, {64, 16}, {16, 16}, QUALITIES)};

    void Tell();

    u32 m_bytes = 0;
    f32 m_idle = std::numeric_limits<f32>::infinity();  // seconds since something came
    Quality m_quality = QUALITIES;
};

void CDnStat::OnTime(const FrameMsgTime & time) {
    constexpr f32 LINGERS = 3;
    m_idle += time.rawSeconds;
    bool isShown = false, hasChanged = false;
    if (const bool isBusy = s_isAllowed && DnIsBusy(); isBusy || (s_isAllowed && s_isTracking)) {
        if (!s_isTracking) m_idle = 0;
        Track(true);
        const u32 bytes = DnGetBytesLeft();
        hasChanged = std::exchange(m_bytes, bytes) != bytes;
        isShown = hasChanged || isBusy || m_idle <= LINGERS;
    }
    if (FrameIsShown(Child(CHILD_DOWNLOAD)) != isShown) {
        FrameShow(Child(CHILD_DOWNLOAD), isShown);
        if (!isShown) Track(false);
    }
    if (hasChanged) {
        m_idle = 0;
        Tell();
    }
}

void CDnStat::Tell() {
    constexpr u32 FAIR_MS = 250, BAD_MS = 750, KILOBYTE = 1024, MEGABYTE = 1024000;
    constexpr TextId TEXT_FRAMES{47357}, TEXT_PING{47339}, TEXT_SERVER{47338}, TEXT_KILOBYTES{47336},
        TEXT_MEGABYTES{47337};
    u32 ping = 0, average = 0;
    GcGetPingStats(&ping, &average);
    const CodedChar * tip =
        TextEncode(TEXT_FRAMES, {{TEXT_NUM1, GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND)}});
    const auto Add = [&](TextId id, TextArgs args) {
        tip = TextAppend(TextAppend(tip, TEXT_PARAGRAPH), id, args);
    };
    const bool isKnown = ping || average;
    if (isKnown) Add(TEXT_PING, {{TEXT_NUM1, ping}, {TEXT_NUM2, average}});
    NetAddr server;
    if (MissionCliGetServerAddress(&server)) {
        char16_t address[32];
        AddrToString(server, address, ArrayLength(address), ADDR_FORMAT_ADDRESS);
        Add(TEXT_SERVER, {{TEXT_STR1, address}});
    }
    if (m_bytes >= MEGABYTE)
        Add(TEXT_MEGABYTES, {{TEXT_NUM1, m_bytes / MEGABYTE}, {TEXT_NUM2, m_bytes / (MEGABYTE / 10) % 10}});
    else if (m_bytes)
        Add(TEXT_KILOBYTES, {{TEXT_NUM1, m_bytes / KILOBYTE}});
    UiTipSet(Id(), tip);

    const Quality quality = !isKnown ? QUALITIES : ping < FAIR_MS ? GOOD : ping < BAD_MS ? FAIR : BAD;
    if (std::exchange(m_quality, quality) != quality) FrameContentClear(Id());
}

}  // namespace

void DnStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CDnStat>(msg); }
