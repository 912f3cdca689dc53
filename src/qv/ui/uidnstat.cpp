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

static bool s_isDownloadShown, s_isTracking;

static void SetTracking(bool isTracking) {
    if (std::exchange(s_isTracking, isTracking) == isTracking) return;
    if (isTracking)
        DnTrackBegin();
    else
        DnTrackEnd();
}

void DnStatSetAllowed(bool isAllowed) {
    s_isDownloadShown = isAllowed;
    if (!isAllowed) SetTracking(false);
}

namespace {

constexpr f32 ICON_SIZE = 16;

class CDownloadIcon : public UiCtlInstance {  // covers the connection's icon
public:
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr SkinArt ART = SkinWhole(8976, {16, 16});
        if (draw.Has(FRAME_LAYER_IMAGE)) UiArtDraw(Id(), draw.client, ART, FRAME_LAYER_IMAGE);
    }
};

class CDnStat : public UiCtlInstance {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_HOVER, FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL);
        m_bytesLeft = DnGetBytesLeft();
        FrameSubscribe<FrameMsgTime>(Id());
        const FrameId download = FrameCreate(Id(), FRAME_STYLE_HIDDEN | FRAME_STYLE_FILL_PARENT,
                                             CHILD_DOWNLOAD, UiCtlInstanceProc<CDownloadIcon>);
        FrameIgnoreMouse(download);
        FrameSetTipPlacement(Id(), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             {0, -12});
        FrameSetTimer(Id(), 0, 1);
        UpdateTipAndIcon();
    }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = {ICON_SIZE, ICON_SIZE}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (m_quality < QUALITIES && draw.Has(FRAME_LAYER_BACKGROUND))
            s_icons.Draw(Id(), draw.client, m_quality, FRAME_LAYER_BACKGROUND);
    }
    void OnTimer(const FrameMsgTimer &) override {
        FrameSetTimer(Id(), 0, 1);
        UpdateTipAndIcon();
    }
    void OnTime(const FrameMsgTime & time) override;

private:
    static constexpr u32 CHILD_DOWNLOAD = 0;
    enum Quality : u32 {  // cells of s_icons
        GOOD,
        FAIR,
        BAD,
        QUALITIES,  // also: unknown
    };
    static inline UiArtList s_icons{SkinCells(277147, {64, 16}, {16, 16}, QUALITIES)};

    void UpdateTipAndIcon();

    u32 m_bytesLeft = 0;
    f32 m_idleSeconds = std::numeric_limits<f32>::infinity();  // since the last progress
    Quality m_quality = QUALITIES;
};

void CDnStat::OnTime(const FrameMsgTime & time) {
    constexpr f32 HIDE_AFTER_SECONDS = 3;
    m_idleSeconds += time.rawSeconds;
    bool isShown = false, hasChanged = false;
    if (const bool isBusy = s_isDownloadShown && DnIsBusy(); isBusy || (s_isDownloadShown && s_isTracking)) {
        if (!s_isTracking) m_idleSeconds = 0;
        SetTracking(true);
        const u32 bytes = DnGetBytesLeft();
        hasChanged = std::exchange(m_bytesLeft, bytes) != bytes;
        isShown = hasChanged || isBusy || m_idleSeconds <= HIDE_AFTER_SECONDS;
    }
    if (FrameIsShown(Child(CHILD_DOWNLOAD)) != isShown) {
        FrameShow(Child(CHILD_DOWNLOAD), isShown);
        if (!isShown) SetTracking(false);
    }
    if (hasChanged) {
        m_idleSeconds = 0;
        UpdateTipAndIcon();
    }
}

void CDnStat::UpdateTipAndIcon() {
    constexpr u32 FAIR_PING_MS = 250, BAD_PING_MS = 750, KILOBYTE = 1024, MEGABYTE = 1024000;
    constexpr TextId TEXT_FRAMES{47357}, TEXT_PING{47339}, TEXT_SERVER{47338}, TEXT_KILOBYTES{47336},
        TEXT_MEGABYTES{47337};
    u32 ping = 0, average = 0;
    GcGetPingStats(&ping, &average);
    const CodedChar * tip =
        TextEncode(TEXT_FRAMES, {{TEXT_NUM1, GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND)}});
    const auto AppendLine = [&](TextId id, TextArgs args) {
        tip = TextAppend(TextAppend(tip, TEXT_PARAGRAPH), id, args);
    };
    const bool isPingKnown = ping || average;
    if (isPingKnown) AppendLine(TEXT_PING, {{TEXT_NUM1, ping}, {TEXT_NUM2, average}});
    NetAddr server;
    if (MissionCliGetServerAddress(&server)) {
        char16_t address[32];
        AddrToString(server, address, ArrayLength(address), ADDR_FORMAT_ADDRESS);
        AppendLine(TEXT_SERVER, {{TEXT_STR1, address}});
    }
    if (m_bytesLeft >= MEGABYTE)
        AppendLine(TEXT_MEGABYTES,
                   {{TEXT_NUM1, m_bytesLeft / MEGABYTE}, {TEXT_NUM2, m_bytesLeft / (MEGABYTE / 10) % 10}});
    else if (m_bytesLeft)
        AppendLine(TEXT_KILOBYTES, {{TEXT_NUM1, m_bytesLeft / KILOBYTE}});
    UiTipSet(Id(), tip);

    const Quality quality = !isPingKnown          ? QUALITIES
                            : ping < FAIR_PING_MS ? GOOD
                            : ping < BAD_PING_MS  ? FAIR
                                                  : BAD;
    if (std::exchange(m_quality, quality) != quality) FrameContentClear(Id());
}

}  // namespace

void DnStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CDnStat>(msg); }
