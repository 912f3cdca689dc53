// Start-up and shutdown of the frame system, its tick, and global settings.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <utility>

static bool s_isInitialized;

// --- time

// Steps have uneven lengths, but animations should run evenly. So the smoothed time follows the average step, and the
// difference to the real time is carried over and corrected gradually.
struct FrameClock {
    f32 averageSeconds = 0;
    f32 carriedSeconds = 0;
    f32 rawSeconds = 0;
    f32 smoothedSeconds = 0;
    f32 notRenderedSeconds = 0;  // elapsed since the last rendered frame, while the window has no size

    void Advance(f32 seconds);
};
static FrameClock s_clock;
static bool s_isWindowVisible;
static bool s_isSizeChanged;

void FrameClock::Advance(f32 seconds) {
    constexpr f32 LONG_STEP_SECONDS = 0.25f, SMOOTHING = 0.125f, MIN_SPEED = 0.25f;
    rawSeconds = seconds;
    if (seconds < LONG_STEP_SECONDS) {
        averageSeconds += (seconds - averageSeconds) * SMOOTHING;
        smoothedSeconds = averageSeconds + carriedSeconds * SMOOTHING;
    } else {
        smoothedSeconds = seconds + carriedSeconds;
        carriedSeconds = 0;
        seconds = smoothedSeconds;
    }
    // After slow steps, the smoothed time is ahead of the real time. It then runs slower, but never stops.
    smoothedSeconds = std::max(smoothedSeconds, rawSeconds * MIN_SPEED);
    carriedSeconds += seconds - smoothedSeconds;
}

static void OnTime(const EventHdr * hdr, const void * data) {
    if (!VERIFY(hdr->bytes == sizeof(u32))) return;
    s_clock.Advance(static_cast<f32>(*static_cast<const u32 *>(data)) / 1000);
    if (s_clock.smoothedSeconds <= 0) return;
    FrameRecycleIds();
    FrameTimersBeginTick(s_clock.rawSeconds);
    FrameBroadcastSystem<FrameMsgTime>({s_clock.smoothedSeconds, s_clock.rawSeconds});
}

// --- rendering

static void RenderInterface(f32 seconds) {
    // When a font file has been loaded, texts that lack its glyphs must be rebuilt.
    static u32 s_loadedRangeCount;
    const u32 loadedRangeCount = GrFontCountLateRanges();
    if (std::exchange(s_loadedRangeCount, loadedRangeCount) != loadedRangeCount) FrameRelayoutAll();
    FrameLayoutPass();
    FrameMouseUpdateHover();
    const bool canDraw = GrDeviceValidate(GR_DEFAULT_DEVICE);
    FrameBroadcastSystem<FrameMsgBeforeRender>({seconds});
    FrameContentUpdate(seconds);
    if (canDraw) {
        FrameCursorUpdate();
        if (std::exchange(s_isSizeChanged, false)) GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
        FrameCacheDraw(seconds);
        FrameCursorDraw();
        FrameCaptureSaveImage();
    }
    FrameBroadcastSystem<FrameMsgAfterRender>();
    if (canDraw) GrDeviceEndFrame(GR_DEFAULT_DEVICE);
}

static void OnTick(const EventHdr * hdr, const void *) {
    constexpr f32 MAX_RENDERED_SECONDS = 1;
    if (s_clock.smoothedSeconds <= 0 || !VERIFY(hdr->param)) return;
    FrameBroadcastSystem<FrameMsgTick>(
        {s_clock.smoothedSeconds, s_clock.rawSeconds, static_cast<EventTickResult *>(hdr->param)});
    FrameTimersUpdate(s_clock.rawSeconds);
    if (!s_isWindowVisible) {
        s_clock.notRenderedSeconds += s_clock.smoothedSeconds;
        return;
    }
    const f32 notRenderedSeconds = std::exchange(s_clock.notRenderedSeconds, 0.0f);
    RenderInterface(std::min(notRenderedSeconds > 0 ? notRenderedSeconds : s_clock.smoothedSeconds,
                             MAX_RENDERED_SECONDS));
}

// --- screen size

static void UpdateScreenSize() {
    constexpr Coord2u DEFAULT_SIZE = {1024, 768};
    const Coord2u size = EventGetClientSize();
    FrameSetScreenSize(size.x && size.y ? size : DEFAULT_SIZE);
}

static void RelayoutForScreen() {
    UpdateScreenSize();
    FrameRelayoutAll();
    FrameCursorOnScreenSizeChange();
}

static void OnWindowSize(const EventHdr * hdr, const void * data) {
    if (!VERIFY(hdr->bytes == sizeof(Coord2u))) return;
    const auto * size = static_cast<const Coord2u *>(data);
    const bool wasWindowVisible = std::exchange(s_isWindowVisible, size->x && size->y);
    if (wasWindowVisible && !s_isWindowVisible) s_clock.notRenderedSeconds = 0;
    if (!s_isWindowVisible) return;
    RelayoutForScreen();
    FrameLayoutPass();  // handlers of this event may already need the new sizes
    s_isSizeChanged = true;
}

// --- other events

static void OnMouseCapture(const EventHdr *, const void * data) {
    FrameShowCursor(*static_cast<const u32 *>(data) != 0);
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    FrameBroadcastSystem<FrameMsgAppEvent>(
        {event->code, event->duringPlayback != 0, event->bytes, event + 1});
}

static constexpr struct {
    u32 id;
    EventHandlerProc handler;
} EVENT_HANDLERS[] = {
    {EVENT_TIME, OnTime},
    {EVENT_TICK, OnTick},
    {EVENT_MOUSE_CAPTURE, OnMouseCapture},
    {EVENT_APP, OnAppEvent},
    {EVENT_WINDOW_SIZE, OnWindowSize},
};

// --- start-up and shutdown

void FrameInit(HGrDevice device) {
    if (!VERIFY(!s_isInitialized && device)) return;
    if (EventIsPlayback()) FrameShowCursor(false);
    FrameCaptureBegin(device);
    EvtSetGrDevice(device);
    for (const auto & event : EVENT_HANDLERS) EventSetHandler(event.id, event.handler);
    FrameInputInit();
    const Coord2u size = EventGetClientSize();
    s_isWindowVisible = size.x && size.y;
    s_clock = {};
    UpdateScreenSize();
    FrameMakeRoot();
    s_isInitialized = true;
}

void FrameShutdown() {
    if (!s_isInitialized) return;
    FrameDestroy(FrameRoot());
    FrameRecycleIds();
    for (const auto & event : EVENT_HANDLERS) EventRemoveHandler(event.id, event.handler);
    FrameCaptureEnd();
    FrameInputShutdown();
    FrameFontFlush();
    FrameDrawShutdown();
    s_isInitialized = false;
}

// --- global settings

static i32 s_uiShowCount;  // the interface is hidden while this is negative

bool FrameIsUiShown() { return s_uiShowCount >= 0; }

bool FrameShowUi(bool show) {
    const bool wasShown = FrameIsUiShown();
    s_uiShowCount += show ? 1 : -1;
    if (FrameIsUiShown() != wasShown) FrameCacheInvalidate();
    return FrameIsUiShown();
}

void FrameSetLanguage(u32 language, u32 flags) {
    if (!(flags & FRAME_LANGUAGE_KEEP_FONTS)) {
        FrameFontSetLanguageSet(language);
        RelayoutForScreen();
    }
    FrameTitlesOnLanguageChange();
    FrameBroadcastSystem<FrameMsgLanguage>({language, (flags & FRAME_LANGUAGE_TEMPORARY) != 0});
}

void FrameSetTextSize(i32 sizeClass) {
    FrameFontSetScale(sizeClass);
    RelayoutForScreen();
}

i32 FrameGetTextSize() { return FrameFontGetSizeClass(); }
