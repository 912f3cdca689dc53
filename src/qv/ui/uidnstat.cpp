/*
 * Shows the quality of the connection as an icon with a tip, and lays a second icon over it during
 * downloads. A timer refreshes ping, tip and quality each second, while OnTime watches the
 * download and refreshes the tip as soon as the bytes left have changed. Whether downloads are
 * tracked is state of the whole file: OnTime begins it, and it ends when the download icon
 * disappears or DnStatSetAllowed forbids the icon.
 */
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

static bool s_isIconAllowed, s_isTrackingDownloads;

static void TrackDownloads(bool isTracking) {
    // The exchange yields the previous state, so repeated calls do nothing and DnTrackBegin and
    // DnTrackEnd alternate strictly.
    if (std::exchange(s_isTrackingDownloads, isTracking) == isTracking) return;
    if (isTracking)
        DnTrackBegin();
    else
        DnTrackEnd();
}

void DnStatSetAllowed(bool isAllowed) {
    s_isIconAllowed = isAllowed;
    // Allowing the icon does not begin tracking; OnTime does that once a download is busy.
    if (!isAllowed) TrackDownloads(false);
}

namespace {

constexpr f32 ICON_SIZE = 16, UPDATE_SECONDS = 1;

class CDownloadIcon : public UiCtlInstance {  // covers the connection's icon
public:
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr SkinArt ART = SkinStretched(8976, {16, 16});
        if (draw.Has(FRAME_LAYER_IMAGE)) UiArtDraw(Id(), draw.clientRect, ART, FRAME_LAYER_IMAGE);
    }
};

class CDnStat : public UiCtlInstance {
public:
    static void OnClassInit() { s_qualityIcons.Open(); }
    static void OnClassShutdown() { s_qualityIcons.Close(); }

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_HOVER, FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL);
        // Read before the first OnTime, so that bytes already outstanding do not count as
        // progress.
        m_bytesLeft = DnGetBytesLeft();
        FrameSubscribe<FrameMsgTime>(Id());
        const FrameId download = FrameCreate(Id(), FRAME_STYLE_HIDDEN | FRAME_STYLE_FILL_PARENT,
                                             CHILD_DOWNLOAD, UiCtlInstanceProc<CDownloadIcon>);
        // The child covers the whole control and would otherwise take the mouse from the frame
        // that owns the tip.
        FrameIgnoreMouse(download);
        FrameSetTipPlacement(Id(), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             {0, -12});  // the owner's corner, the tip's, and the offset between them
        FrameSetTimer(Id(), TIMER_UPDATE, UPDATE_SECONDS);
        UpdateTipAndIcon();
    }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = {ICON_SIZE, ICON_SIZE}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        // UNKNOWN has no cell, so nothing is drawn until a ping has been measured.
        if (m_quality < UNKNOWN && draw.Has(FRAME_LAYER_BACKGROUND))
            s_qualityIcons.Draw(Id(), draw.clientRect, m_quality, FRAME_LAYER_BACKGROUND);
    }
    void OnTimer(const FrameMsgTimer &) override {
        FrameSetTimer(Id(), TIMER_UPDATE, UPDATE_SECONDS);
        UpdateTipAndIcon();
    }
    void OnTime(const FrameMsgTime & time) override;

private:
    static constexpr u32 CHILD_DOWNLOAD = 0, TIMER_UPDATE = 0;
    enum Quality : u32 {  // cells of s_qualityIcons
        GOOD,
        FAIR,
        BAD,
        UNKNOWN,  // also the number of cells
    };
    static inline UiArtList s_qualityIcons{SkinCells(277147, {64, 16}, {16, 16}, UNKNOWN)};

    void UpdateTipAndIcon();

    u32 m_bytesLeft = 0;
    // Infinite until a download starts or progresses, so it exceeds any limit before then.
    f32 m_idleSeconds = std::numeric_limits<f32>::infinity();  // since the last progress
    Quality m_quality = UNKNOWN;
};

void CDnStat::OnTime(const FrameMsgTime & time) {
    constexpr f32 HIDE_AFTER_SECONDS = 3;
    m_idleSeconds += time.rawSeconds;
    bool needsIcon = false, hasProgressed = false;
    if (const bool isDownloading = s_isIconAllowed && DnIsBusy();
        isDownloading || (s_isIconAllowed && s_isTrackingDownloads)) {
        // Tracking starts now: from zero, even a download that is busy for a single message keeps
        // its icon for three seconds.
        if (!s_isTrackingDownloads) m_idleSeconds = 0;
        TrackDownloads(true);
        const u32 bytesLeft = DnGetBytesLeft();
        hasProgressed = std::exchange(m_bytesLeft, bytesLeft) != bytesLeft;
        // After the download stops being busy, the icon stays until more than three seconds have
        // passed since the last progress. This bridges short gaps between downloads without
        // flicker.
        needsIcon = hasProgressed || isDownloading || m_idleSeconds <= HIDE_AFTER_SECONDS;
    }
    if (FrameIsShown(Child(CHILD_DOWNLOAD)) != needsIcon) {
        FrameShow(Child(CHILD_DOWNLOAD), needsIcon);
        if (!needsIcon) TrackDownloads(false);
    }
    if (hasProgressed) {
        m_idleSeconds = 0;
        UpdateTipAndIcon();
    }
}

void CDnStat::UpdateTipAndIcon() {
    // A megabyte here is 1000 kilobytes of 1024 bytes, so the kilobyte text ends at 999.
    constexpr u32 FAIR_PING_MS = 250, BAD_PING_MS = 750, KILOBYTE = 1024, MEGABYTE = 1024000;
    constexpr TextId TEXT_FRAMES{47357}, TEXT_PING{47339}, TEXT_SERVER{47338}, TEXT_KILOBYTES{47336},
        TEXT_MEGABYTES{47337};
    u32 pingMs = 0, averagePingMs = 0;
    GcGetPingStats(&pingMs, &averagePingMs);
    const CodedChar * tip =
        TextEncode(TEXT_FRAMES, {{TEXT_NUM1, GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND)}});
    // Extends the tip by a paragraph break and one more text; lines whose value is unknown are
    // simply left out.
    const auto AppendLine = [&](TextId id, TextArgs args) {
        tip = TextAppend(TextAppend(tip, TEXT_PARAGRAPH), id, args);
    };
    // Two zeros mean that there is no measurement yet, not a perfect connection.
    const bool isPingKnown = pingMs || averagePingMs;
    if (isPingKnown) AppendLine(TEXT_PING, {{TEXT_NUM1, pingMs}, {TEXT_NUM2, averagePingMs}});
    NetAddr server;
    if (MissionCliGetServerAddress(&server)) {
        char16_t address[32];
        AddrToString(server, address, ArrayLength(address), ADDR_FORMAT_ADDRESS);
        AppendLine(TEXT_SERVER, {{TEXT_STR1, address}});
    }
    // TEXT_NUM2 is the first decimal, cut off and not rounded: 2560000 bytes give 2 and 25 % 10 =
    // 5.
    if (m_bytesLeft >= MEGABYTE)
        AppendLine(TEXT_MEGABYTES,
                   {{TEXT_NUM1, m_bytesLeft / MEGABYTE}, {TEXT_NUM2, m_bytesLeft / (MEGABYTE / 10) % 10}});
    else if (m_bytesLeft)
        AppendLine(TEXT_KILOBYTES, {{TEXT_NUM1, m_bytesLeft / KILOBYTE}});
    UiTipSet(Id(), tip);

    // Judged by the current ping, not the average: 249 ms is GOOD, 250 FAIR and 750 BAD.
    const Quality quality = !isPingKnown            ? UNKNOWN
                            : pingMs < FAIR_PING_MS ? GOOD
                            : pingMs < BAD_PING_MS  ? FAIR
                                                    : BAD;
    // Clears the drawn content only when another cell is needed, not on every update.
    if (std::exchange(m_quality, quality) != quality) FrameContentClear(Id());
}

}  // namespace

void DnStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CDnStat>(msg); }
