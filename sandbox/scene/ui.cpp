// Stands in for the start of the user interface: opens the window and shows the island.
#include "base/os/dialog/osdialog.h"
#include "base/rtl/hash.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/main/maincli.h"
#include "qv/ui/uiapi.h"
#include "sandbox/scene/camera.h"
#include "sandbox/scene/effects.h"
#include "sandbox/scene/hud.h"
#include "sandbox/scene/island.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

static constexpr Coord2u WINDOW = {1024, 640};
static constexpr f32     FAR = 400;
static constexpr u32     KEY_F1 = 0x20, KEY_F11 = 0x2A;

struct Scene {
    Island  island;
    Effects effects;
    Camera  camera;
    Hud     hud;
    bool    isMinimized = false;
    bool    wantsOtherMode = false;
};
// Lives from UiCreateRoot to UiShutdown. The handlers use it unchecked, so it has to be made
// before they are set.
static std::unique_ptr<Scene> s_scene;

// --- one picture

template <class T>
static void Draw(const T & models) {
    const u32 count = static_cast<u32>(models.size());
    // Captured anew at each call, as the same models are drawn under the mirrored view and then
    // under the plain one.
    GrModelsCaptureTransform(count, models.data());
    GrDeviceDrawModels(nullptr, count, models.data(), 0);
}

static void DrawMirror() {  // what the lake shows: all above the water, seen from below
    // Keeps what has z + 0.05 >= 0: ground at -0.03 stays, ground at -1 is cut. The small overlap
    // leaves no gap along the shore.
    const GrFloat4 water = {{0, 0, 1, 0.05f}};
    s_scene->camera.LoadView(true);
    GrDeviceSetRenderTarget(nullptr, s_scene->island.Mirror(), true);
    GrDeviceSetClipPlanes(nullptr, 1, &water);
    GrDeviceClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, DUSK_COLOR);
    Draw(s_scene->island.Models());
    Draw(s_scene->effects.Models());
    // Both are put back, or DrawPicture would go on clipping at the water and drawing into the
    // mirror.
    GrDeviceSetClipPlanes(nullptr, 0, nullptr);
    GrDeviceSetRenderTarget(nullptr, nullptr, true);
}

static void DrawPicture() {
    s_scene->camera.LoadView(false);
    GrDeviceClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, DUSK_COLOR);
    Draw(s_scene->island.Models());
    // Needs the mirror filled by DrawMirror in the same frame, or the lake would show the view of
    // an earlier one.
    Draw(std::vector<HGrModel>{s_scene->island.Water()});
    Draw(s_scene->effects.Models());
    GrDeviceEndSubFrame(nullptr);
}

static void DrawHud(const Coord2u & screen) {
    GrTransformPush(GR_TRANSFORM_CAMERA);
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    // One unit is now one pixel; the pops below bring the scene's transforms back.
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, static_cast<f32>(screen.x), static_cast<f32>(screen.y)}, 1);
    // Only the depth goes: the picture stays, but nothing in it can hide the HUD.
    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
    Draw(s_scene->hud.Models());
    GrDeviceEndSubFrame(nullptr);
    GrTransformPop(GR_TRANSFORM_VIEW);
    GrTransformPop(GR_TRANSFORM_CAMERA);
}

// --- events

static u32 Check() {  // where the eye is; a run that is played back must agree
    const Coord3f eye = s_scene->camera.Eye();
    // The raw bits are hashed, so a difference in the last bit of one coordinate already counts as
    // another run.
    return HashBytes(&eye, sizeof(eye));
}

// Nobody sees a minimised window, and nothing but the loop's own clock then paces it.
static bool IsSeen() {
    const bool isMinimized = HostWindowIsMinimized(GrDeviceGetWindow(nullptr));
    if (isMinimized != s_scene->isMinimized) UiSetFrameRateLimit(isMinimized ? 1 : 0);
    s_scene->isMinimized = isMinimized;
    return !isMinimized;
}

// Once a frame: a change takes its time, and those of an impatient player would queue up.
static void ChangeMode() {
    // Takes the wish and clears it in one go, so that one wish leads to one change.
    if (!std::exchange(s_scene->wantsOtherMode, false)) return;
    const bool isFull = GrDeviceGetMode(nullptr) == GR_MODE_FULL_SCREEN;
    GrDeviceSetMode(nullptr, isFull ? GR_MODE_WINDOWED : GR_MODE_FULL_SCREEN);
}

static void OnTick(const EventHdr * hdr, const void * data) {
    constexpr f32 LONGEST = 0.1f;  // that things move at once
    const f32     passed = static_cast<f32>(*static_cast<const u32 *>(data)) / 1000;
    // After a tick of 250 ms the scene moves by 0.1 s, while the HUD is told the full 0.25 s.
    const f32     seconds = std::min(passed, LONGEST);
    // Comes before the size is read, since the new mode may have another.
    ChangeMode();
    const Coord2u screen = {GrDeviceGetMetric(nullptr, GR_METRIC_CX),
                            GrDeviceGetMetric(nullptr, GR_METRIC_CY)};
    s_scene->camera.Update(seconds);
    // Stands after the camera's move and before the first return, so that a tick gives its check
    // even when nothing is drawn.
    static_cast<EventTickResult *>(hdr->param)->check0 = Check();
    if (!IsSeen()) return;
    s_scene->island.Move(s_scene->camera.Eye(), seconds);
    s_scene->effects.Update(seconds);
    s_scene->hud.Update(passed, screen);
    // Without a height, the aspect below would be a division by zero.
    if (!screen.x || !screen.y || !GrDeviceValidate(nullptr)) return;
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 0.85f, FAR,
                           static_cast<f32>(screen.x) / static_cast<f32>(screen.y), GR_PERSPECTIVE_VERTICAL);
    DrawMirror();
    DrawPicture();
    DrawHud(screen);
    GrDeviceEndFrame(nullptr);
}

static void OnKey(const EventHdr *, const void * data) {
    const auto * key = static_cast<const EventKey *>(data);
    if (key->repeat) return;
    if (key->key == KEY_F1) GrDeviceSetDebugMode(nullptr, !GrDeviceGetDebugMode(nullptr));
    // Two presses between two ticks cancel each other out; the change itself waits for ChangeMode.
    if (key->key == KEY_F11) s_scene->wantsOtherMode = !s_scene->wantsOtherMode;
}

// --- what start-up calls

// Without a display the host draws unseen; that is only right for whoever asked for it.
static bool HasDisplay() {
    const char * driver = std::getenv("SDL_VIDEODRIVER");
    return (driver && *driver) || HostScreenExists();
}

static bool OpenWindow() {
    constexpr u32   USUAL_REFRESH = 60;
    const HGrDevice device = GrDeviceCreate(0, 0, nullptr);
    if (!device) return false;
    GrDeviceSetTitle(device, u"Thalvenar");
    const HostMonitor monitor = HostMonitorPrimary();
    const HostRect &  work = monitor.work;
    const u32         refresh = monitor.refreshRate ? monitor.refreshRate : USUAL_REFRESH;
    // The window goes to the middle of the work area: if that is 1920 wide from 0, the left edge
    // is at (0 + 1920 - 1024) / 2 = 448. In one only 800 wide the result would be -112, and max
    // keeps the window at the left border instead.
    const struct {
        u32 metric;
        u32 value;
    } PARAMS[] = {
        {GR_METRIC_CX, WINDOW.x},
        {GR_METRIC_CY, WINDOW.y},
        {GR_METRIC_WINDOW_X,
         static_cast<u32>(std::max(work.left, (work.left + work.right - static_cast<i32>(WINDOW.x)) / 2))},
        {GR_METRIC_WINDOW_Y,
         static_cast<u32>(std::max(work.top, (work.top + work.bottom - static_cast<i32>(WINDOW.y)) / 2))}};
    for (const auto & param : PARAMS) GrDeviceSetParam(device, GR_MODE_WINDOWED, param.metric, param.value);
    // A software renderer would otherwise take the whole machine.
    for (const u32 mode : {GR_MODE_WINDOWED, GR_MODE_FULL_SCREEN})
        GrDeviceSetParam(device, mode, GR_METRIC_FRAME_RATE_CAP, refresh);
    GrDeviceSetMode(device, GR_MODE_WINDOWED);
    const bool isOpen = GrDeviceValidate(device);
    // The other functions here reach the device as null, so it is made known before this function
    // closes its own handle.
    if (isOpen) EvtSetGrDevice(device);
    HandleClose(device);
    return isOpen;
}

static bool FindContent() {
    if (AssetsAreWhole()) return true;
    OsMessageBox("Thalvenar",
                 "Some of the game's content is missing or damaged.\n\nDelete Qv.dat and sandbox.dat "
                 "beside the program; ./run then makes them anew.\n");
    return false;
}

static bool FindDisplay() {
    if (HasDisplay()) return true;
    std::fputs("Thalvenar needs a display: start it in a desktop session or with DISPLAY set, or unseen with "
               "SDL_VIDEODRIVER=offscreen.\n",
               stderr);
    return false;
}

static bool FindDevice() {
    if (OpenWindow()) return true;
    OsMessageBox("Thalvenar",
                 "The game cannot draw here: it needs a graphics driver with OpenGL 3.3 or later.");
    return false;
}

bool UiInitialize(const StartRecord &) {
    // The first failure ends the search and is the only one reported. FindDisplay has to come
    // before FindDevice, which would otherwise open a window that nobody sees.
    if (FindContent() && FindDisplay() && FindDevice()) return true;
    MainSetExitCode(1);
    EventQuit();
    return false;
}

void UiCreateRoot() {
    s_scene = std::make_unique<Scene>();
    s_scene->camera.Listen();
    // Fog has the colour that both views are cleared to. It is full at 330, short of FAR at 400,
    // so fogged things have faded out before the far plane cuts them off.
    GrDeviceSetFog(nullptr, DUSK_COLOR, 45, 330);
    EventSetHandler(EVENT_TICK, OnTick);
    EventSetHandler(EVENT_KEY_DOWN, OnKey);
}

// May run without UiCreateRoot, after a failed UiInitialize; the pointer is null then and reset
// does nothing.
void UiShutdown() { s_scene.reset(); }
