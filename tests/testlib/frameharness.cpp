#include "testlib/frameharness.h"
#include "base/os/input/osinput.h"
#include "base/os/system/exetime.h"
#include "base/rtl/prop.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "testlib/manualpump.h"
#include "testlib/reads.h"
#include "testlib/screen.h"
#include <cmath>

static std::atomic<u64> s_clockMs = 1000;
static const ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_clockMs); },
                                    [] { return TIME_EPOCH + s_clockMs * TIME_UNITS_PER_MS; },
                                    [] { return s_clockMs * 1000000; }, 1000000000};

static Coord2u s_screen;
static PropContext * s_context;  // the event context's properties, which the test also uses between steps

static void OnCreate(const EventHdr *, const void *) {
    s_context = PropContextGet();
    const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CX, s_screen.x);
    GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CY, s_screen.y);
    GrDeviceSetMode(device, GR_MODE_HIDDEN);
    FrameInit(device);
    HandleClose(device);
    EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) { FrameShutdown(); });
}

FrameHarness::FrameHarness(Coord2u screen, Device device) : m_screen(screen) {
    TestUseOffscreenDriver();
    BlockWorkers();
    ExeTimeSetSource(&CLOCK);
    if (device == RECORDS) DeviceRecordStart();
    s_screen = screen;
    EXPECT_TRUE(EventContextCreateInteractive(OnCreate, 0, nullptr));
    Step();
    Resize(screen);
}

FrameHarness::~FrameHarness() {
    PropContextSet(nullptr);
    EventQuit();
    PumpEvents();
    DeviceRecordStop();
}

void FrameHarness::Step(u32 milliseconds) {
    s_clockMs += milliseconds;
    PropContextSet(nullptr);
    PumpEvents();
    WaitForReads();
    PropContextSet(s_context);
}

void FrameHarness::Resize(Coord2u screen) {
    m_screen = screen;
    Post(OS_INPUT_WINDOW_SIZE, {static_cast<i32>(screen.x), static_cast<i32>(screen.y)}, 0, 0);
}

void FrameHarness::Post(u32 type, Coord2i point, u32 code, u32 flag) {
    OsInputPostEvent({type, point.x, point.y, code, flag, nullptr});
    Step();
}

void FrameHarness::MoveMouse(const Coord2f & point) {
    const FrameGeometry root = FrameGetGeometry(FRAME_ROOT);
    const f32 x = point.x / root.size.x * static_cast<f32>(m_screen.x);
    const f32 y = (1 - point.y / root.size.y) * static_cast<f32>(m_screen.y) - 1;
    m_mouse = {static_cast<i32>(std::lround(x)), static_cast<i32>(std::lround(y))};
    Post(OS_INPUT_MOUSE_MOVE, m_mouse, 0, 0);
}

void FrameHarness::PressMouse(FrameButton button) { Post(OS_INPUT_BUTTON_DOWN, m_mouse, button, 0); }
void FrameHarness::ReleaseMouse(FrameButton button) { Post(OS_INPUT_BUTTON_UP, m_mouse, button, 0); }
void FrameHarness::Click(const Coord2f & point, FrameButton button) {
    MoveMouse(point);
    PressMouse(button);
    ReleaseMouse(button);
}
void FrameHarness::DoubleClick(const Coord2f & point) {
    Click(point);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, FRAME_BUTTON_LEFT, 1);
    ReleaseMouse();
}
void FrameHarness::Wheel(i32 steps) { Post(OS_INPUT_WHEEL, m_mouse, static_cast<u32>(steps * 120), 0); }

void FrameHarness::KeyDown(OsKey key, bool isRepeat) {
    Post(OS_INPUT_KEY_DOWN, {}, key, isRepeat ? OS_INPUT_REPEAT : 0);
}
void FrameHarness::KeyUp(OsKey key) { Post(OS_INPUT_KEY_UP, {}, key, 0); }
void FrameHarness::PressKey(OsKey key) {
    KeyDown(key);
    KeyUp(key);
}

void FrameHarness::Type(const char16_t * text) {  // characters without key events, as from an input method
    for (; *text; ++text) Post(OS_INPUT_CHAR, {}, *text, 0);
}

std::vector<u32> FrameHarness::TakeScreenshot(const char * name) {
    std::vector<u32> pixels(usize{m_screen.x} * m_screen.y);
    EXPECT_TRUE(GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, m_screen, pixels.data()));
    for (u32 & pixel : pixels) pixel |= 0xFF000000;
    TestWriteImage(name, pixels.data(), m_screen.x, m_screen.y);
    return pixels;
}
