// The frame system as a whole: how it starts and ends, what drives it, and what holds for all frames.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <utility>

static bool s_isInitialized;

// --- time. What is shown moves evenly, though steps come unevenly: the elapsed time follows its own average, and what
// it owes the clock is made good bit by bit.

struct Clock {
    f32 average = 0;
    f32 carry = 0;
    f32 raw = 0;
    f32 smoothed = 0;
    f32 unseen = 0;  // since the last picture, while there is no screen to draw on

    void Advance(f32 seconds);
};
static Clock s_clock;
static bool s_hasScreen;
static bool s_isSizeNew;

void Clock::Advance(f32 seconds) {
    constexpr f32 LONG_STEP = 0.25f, FOLLOW = 0.125f, LEAST = 0.25f;
    raw = seconds;
    if (seconds < LONG_STEP) {
        average += (seconds - average) * FOLLOW;
        smoothed = average + carry * FOLLOW;
    } else {
        smoothed = seconds + carry;
        carry = 0;
        seconds = smoothed;
    }
    // After slow steps much was given in advance: time goes on slowly then, but does not stand.
    smoothed = std::max(smoothed, raw * LEAST);
    carry += seconds - smoothed;
}

static void OnTime(const EventHdr * hdr, const void * data) {
    if (!VERIFY(hdr->bytes == sizeof(u32))) return;
    s_clock.Advance(static_cast<f32>(*static_cast<const u32 *>(data)) / 1000);
    if (s_clock.smoothed <= 0) return;
    FrameRecycleIds();
    FrameTimersBeginTick(s_clock.raw);
    FrameBroadcastSystem<FrameMsgTime>({s_clock.smoothed, s_clock.raw});
}

// --- a picture

static void Draw(f32 seconds) {
    static u32 s_lateRanges;  // of the fonts: texts have holes where their letters belong
    const u32 lateRanges = GrFontCountLateRanges();
    if (std::exchange(s_lateRanges, lateRanges) != lateRanges) FrameRelayoutAll();
    FrameLayoutPass();
    FrameMouseUpdateHover();
    const bool canDraw = GrDeviceValidate(nullptr);
    FrameBroadcastSystem<FrameMsgBeforeRender>({seconds});
    FrameContentUpdate(seconds);
    if (canDraw) {
        FrameCursorUpdate();
        if (std::exchange(s_isSizeNew, false)) GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
        FrameCacheDraw(seconds);
        FrameCursorDraw();
        FrameCaptureTake();
    }
    FrameBroadcastSystem<FrameMsgAfterRender>();
    if (canDraw) GrDeviceEndFrame(nullptr);
}

static void OnTick(const EventHdr * hdr, const void *) {
    constexpr f32 LONGEST = 1;
    if (s_clock.smoothed <= 0 || !VERIFY(hdr->param)) return;
    FrameBroadcastSystem<FrameMsgTick>(
        {s_clock.smoothed, s_clock.raw, static_cast<EventTickResult *>(hdr->param)});
    FrameTimersUpdate(s_clock.raw);
    if (!s_hasScreen) {
        s_clock.unseen += s_clock.smoothed;
        return;
    }
    const f32 unseen = std::exchange(s_clock.unseen, 0.0f);
    Draw(std::min(unseen > 0 ? unseen : s_clock.smoothed, LONGEST));
}

// --- the screen

static void FitToScreen() {
    constexpr Coord2u UNKNOWN = {1024, 768};
    const Coord2u size = EventGetClientSize();
    FrameSetScreenSize(size.x && size.y ? size : UNKNOWN);
}

static void RelayoutForScreen() {
    FitToScreen();
    FrameRelayoutAll();
    FrameCursorOnScreenSize();
}

static void OnWindowSize(const EventHdr * hdr, const void * data) {
    if (!VERIFY(hdr->bytes == sizeof(Coord2u))) return;
    const auto * size = static_cast<const Coord2u *>(data);
    const bool hadScreen = std::exchange(s_hasScreen, size->x && size->y);
    if (hadScreen && !s_hasScreen) s_clock.unseen = 0;
    if (!s_hasScreen) return;
    RelayoutForScreen();
    FrameLayoutPass();  // what is placed before the next picture goes by these sizes
    s_isSizeNew = true;
}

// --- other events

static void OnMouseCapture(const EventHdr *, const void * data) {
    FrameShowCursor(*static_cast<const u32 *>(data) != 0);
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    FrameBroadcastSystem<FrameMsgAppEvent>({event->code, event->always != 0, event->bytes, event + 1});
}

static constexpr struct {
    u32 id;
    EventHandlerProc handler;
} HANDLERS[] = {
    {EVENT_TIME, OnTime},
    {EVENT_TICK, OnTick},
    {EVENT_MOUSE_CAPTURE, OnMouseCapture},
    {EVENT_APP, OnAppEvent},
    {EVENT_WINDOW_SIZE, OnWindowSize},
};

// --- start and end

void FrameInit(HGrDevice device) {
    if (!VERIFY(!s_isInitialized && device)) return;
    if (EventIsPlayback()) FrameShowCursor(false);
    FrameCaptureBegin(device);
    EvtSetGrDevice(device);
    for (const auto & entry : HANDLERS) EventSetHandler(entry.id, entry.handler);
    FrameInputInit();
    const Coord2u size = EventGetClientSize();
    s_hasScreen = size.x && size.y;
    s_clock = {};
    FitToScreen();
    FrameMakeRoot();
    s_isInitialized = true;
}

void FrameShutdown() {
    if (!s_isInitialized) return;
    FrameDestroyRecord(FrameRoot());
    FrameRecycleIds();
    for (const auto & entry : HANDLERS) EventRemoveHandler(entry.id, entry.handler);
    FrameCaptureEnd();
    FrameInputShutdown();
    FrameFontFlush();
    FrameDrawShutdown();
    s_isInitialized = false;
}

// --- what holds for all

static i32 s_uiShown;  // below 0: hidden

bool FrameIsUiShown() { return s_uiShown >= 0; }

bool FrameShowUi(bool show) {
    const bool wasShown = FrameIsUiShown();
    s_uiShown += show ? 1 : -1;
    if (FrameIsUiShown() != wasShown) FrameCacheInvalidate();
    return FrameIsUiShown();
}

void FrameSetLanguage(u32 language, u32 flags) {
    if (!(flags & FRAME_LANGUAGE_KEEP_FONTS)) {
        FrameFontSetLanguageSet(language);
        RelayoutForScreen();
    }
    FrameTitlesOnLanguage();
    FrameBroadcastSystem<FrameMsgLanguage>({language, (flags & FRAME_LANGUAGE_TEMPORARY) != 0});
}

void FrameSetTextSize(i32 sizeClass) {
    FrameFontSetScale(sizeClass);
    RelayoutForScreen();
}

i32 FrameGetTextSize() { return FrameFontGetSizeClass(); }
