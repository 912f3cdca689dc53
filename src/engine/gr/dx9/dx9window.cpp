#include "engine/gr/dx9/dx9window.h"
#include "base/os/dialog/oswindow.h"
#include "base/os/input/ime.h"
#include "base/os/input/osinput.h"
#include "base/rtl/str.h"
#include "engine/gr/dx9/dx9context.h"
#include <cmath>
#include <cstring>

const u32 HIDDEN_SIZE = 256;
const u32 CURSOR_SIZE = 32;
const u32 MAX_CURSOR_ART = 1024;

static u32 s_visibleWindows;

void WindowCountVisible(i32 change) { s_visibleWindows += static_cast<u32>(change); }

//===== where it stands =====

void WindowReadDesktop(DxDeviceContext * context) {
    const HRESULT result =
        DxBindingGet()->GetAdapterDisplayMode(context->desc.adapter, &context->desktopMode);
    if (FAILED(result)) context->desktopMode = {1024, 768, 0, D3DFMT_X8R8G8B8};
    if (result != D3DERR_DEVICELOST) DxReport(result);
    context->workArea = HostMonitorPrimary().work;
    DeviceSetMetric(context, GR_METRIC_DESKTOP_REFRESH_RATE, context->desktopMode.RefreshRate, false);
}

enum EBorderless : u32 {
    BORDER_FRAMED,
    BORDER_WORK_AREA,
    BORDER_MONITOR
};

// How far the frame reaches beyond the client area, on each side.
static HostRect Insets(HWindow window) {
    const HostRect frame = HostWindowGetFrame(window), client = HostWindowGetClient(window);
    return {client.left - frame.left, client.top - frame.top, frame.right - client.right,
            frame.bottom - client.bottom};
}

static HostRect PlaceFramed(DxDeviceContext * context, const HostRect & work, u32 dirty,
                            const HostRect & wanted) {
    const i32 inset = Insets(context->devWindow).top;
    const i32 width = std::min(wanted.Width(), std::max(context->workArea.Width(), work.Width()));
    const i32 height = std::min(wanted.Height(), work.Height() - inset);
    i32 x = work.left, y = work.top + inset;
    if (!(dirty & DDI_DIRTY_BORDERLESS)) {
        // Some of the title stays within reach. One from a monitor that has gone is seen whole.
        const bool isSeen = wanted.left < work.right && wanted.right > work.left &&
                            wanted.top < work.bottom && wanted.bottom > work.top;
        const i32 left = isSeen ? work.left + inset - width : work.left;
        const i32 right = isSeen ? work.right - inset : work.right - width;
        x = std::max(std::min(wanted.left, right), left);
        y = std::max(std::min(wanted.top, isSeen ? work.bottom : work.bottom - height), work.top + inset);
    }
    return {x, y, x + width, y + height};
}

static HostRect ChooseRect(DxDeviceContext * context, u32 dirty) {
    u32 width = context->desktopMode.Width, height = context->desktopMode.Height;
    if (context->devMode == GR_MODE_HIDDEN) width = height = HIDDEN_SIZE;
    if (context->devMode == GR_MODE_WINDOWED) {
        const HostRect client = HostWindowGetClient(context->devWindow);
        width = static_cast<u32>(client.Width());
        height = static_cast<u32>(client.Height());
    }
    const u32 maxSize = 1 << 14;  // settings come from a file
    width = std::min(DeviceGetMetric(context, GR_METRIC_CX, width), maxSize);
    height = std::min(DeviceGetMetric(context, GR_METRIC_CY, height), maxSize);
    if (context->devMode != GR_MODE_WINDOWED)
        return {0, 0, static_cast<i32>(width), static_cast<i32>(height)};

    const i32 x = static_cast<i16>(DeviceGetMetric(context, GR_METRIC_WINDOW_X)),
              y = static_cast<i16>(DeviceGetMetric(context, GR_METRIC_WINDOW_Y));
    const HostRect wanted = {x, y, x + static_cast<i32>(width), y + static_cast<i32>(height)};
    const HostMonitor monitor =
        dirty & DDI_DIRTY_MODE ? HostMonitorFromRect(wanted) : HostMonitorFromWindow(context->devWindow);
    context->monitor = monitor.id;
    switch (DeviceGetMetric(context, GR_METRIC_BORDERLESS)) {
    case BORDER_WORK_AREA: return monitor.work;
    case BORDER_MONITOR: return monitor.rect;
    default: return PlaceFramed(context, monitor.work, dirty, wanted);
    }
}

void WindowPlace(DxDeviceContext * context, u32 dirty) {
    const HostRect rect = context->windowRect = ChooseRect(context, dirty);
    DeviceSetMetric(context, GR_METRIC_WINDOW_X, static_cast<u32>(rect.left), false);
    DeviceSetMetric(context, GR_METRIC_WINDOW_Y, static_cast<u32>(rect.top), false);
    DeviceSetMetric(context, GR_METRIC_CX, static_cast<u32>(rect.Width()), false);
    DeviceSetMetric(context, GR_METRIC_CY, static_cast<u32>(rect.Height()), false);
}

void WindowSetStyle(DxDeviceContext * context) {
    if (context->devMode == GR_MODE_HIDDEN) return;
    const bool full = context->devMode == GR_MODE_FULL_SCREEN;
    const bool framed = DeviceGetMetric(context, GR_METRIC_BORDERLESS) == BORDER_FRAMED;
    HostWindowSetStyle(context->devWindow, full     ? HOST_WINDOW_FULLSCREEN
                                           : framed ? HOST_WINDOW_FRAMED
                                                    : HOST_WINDOW_PLAIN);
    HostWindowConfineMouse(context->devWindow, full);
}

void WindowMove(DxDeviceContext * context, u32 dirty) {
    HostRect rect = context->windowRect;
    if (context->devMode == GR_MODE_HIDDEN) return;
    // While the player drags at the window, it is ahead of what it has said, and must not be called back.
    const bool isOther = dirty & (DDI_DIRTY_MODE | DDI_DIRTY_BORDERLESS);
    if (context->devMode == GR_MODE_WINDOWED && !isOther && rect == context->toldRect) return;
    if (context->devMode == GR_MODE_FULL_SCREEN) {  // the picture's size, whatever the monitor's is
        HostMessageSend(context->devWindow, WM_SIZE, SIZE_MAXIMIZED,
                        MessagePoint(rect.Width(), rect.Height()));
        return;
    }
    if (DeviceGetMetric(context, GR_METRIC_BORDERLESS) == BORDER_FRAMED) {
        const HostRect insets = Insets(context->devWindow);
        rect = {rect.left - insets.left, rect.top - insets.top, rect.right + insets.right,
                rect.bottom + insets.bottom};
    }
    const HostRect previous = HostWindowGetClient(context->devWindow);
    HostWindowMove(context->devWindow, rect);
    // A hidden window may have been as large already. The game has heard nothing of it, and must know the size.
    const HostRect now = HostWindowGetClient(context->devWindow);
    if (now.Width() == previous.Width() && now.Height() == previous.Height())
        HostMessageSend(context->devWindow, WM_SIZE, SIZE_RESTORED, MessagePoint(now.Width(), now.Height()));
}

void WindowSetTitle(DxDeviceContext * context) {
    char16_t title[256];
    StrPrintf(title, ArrayLength(title), u"%S", g_ddi.deviceGetTitle(context->index));
    HostWindowSetTitle(context->devWindow, title);
}

//===== what the player does to it =====

static bool SwitchMode(DxDeviceContext * context, GrMode mode) {
    g_ddi.deviceSetMode(context->index, mode, false);
    return DeviceApplyParameters(context, DDI_DIRTY_MODE) == DDI_OK;
}

static void Maximize(DxDeviceContext * context) {
    const GrMode previous = context->devMode;
    HostWindowRestore(context->devWindow);
    if (!SwitchMode(context, GR_MODE_FULL_SCREEN)) SwitchMode(context, previous);
}

// Alt+Enter. A refresh rate that the monitor refuses must not keep the player out of full screen.
static void ToggleFullScreen(DxDeviceContext * context) {
    const GrMode previous = context->devMode;
    if (previous == GR_MODE_HIDDEN) return;
    if (SwitchMode(context, previous == GR_MODE_WINDOWED ? GR_MODE_FULL_SCREEN : GR_MODE_WINDOWED)) return;
    if (previous == GR_MODE_WINDOWED) {
        // Of full screen, the mode it is in.
        const u32 refresh = DeviceGetMetric(context, GR_METRIC_REFRESH_RATE);
        g_ddi.deviceSetMetric(context->index, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE, 0, false);
        if (SwitchMode(context, GR_MODE_FULL_SCREEN)) return;
        g_ddi.deviceSetMetric(context->index, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE, refresh, false);
    }
    SwitchMode(context, previous);
}

static void OnMove(DxDeviceContext * context, i32 x, i32 y) {
    const HostRect & told = context->toldRect;
    context->toldRect = {x, y, x + told.Width(), y + told.Height()};
    if (DeviceIsUpdating() || context->devMode == GR_MODE_HIDDEN || HostWindowIsMinimized(context->devWindow))
        return;
    DeviceSetMetric(context, GR_METRIC_WINDOW_X, static_cast<u32>(x), true);
    DeviceSetMetric(context, GR_METRIC_WINDOW_Y, static_cast<u32>(y), true);
    if (context->devMode != GR_MODE_WINDOWED ||
        HostMonitorFromWindow(context->devWindow).id == context->monitor)
        return;
    DeviceSetMetric(context, GR_METRIC_CX, DeviceGetMetric(context, GR_METRIC_CX),
                    true);  // a reset, for the other monitor
}

static void OnSize(DxDeviceContext * context, uptr how, i32 width, i32 height) {
    HostRect & told = context->toldRect;
    told = {told.left, told.top, told.left + width, told.top + height};
    if (DeviceIsUpdating() || how != SIZE_RESTORED) return;
    if (context->windowUpdates) {  // settings that had to wait while it was minimised
        DeviceApplyParameters(context, 0);
        return;
    }
    if (context->devMode != GR_MODE_WINDOWED) return;
    DeviceSetMetric(context, GR_METRIC_CX, static_cast<u32>(width), true);
    DeviceSetMetric(context, GR_METRIC_CY, static_cast<u32>(height), true);
}

void WindowFollow(DxDeviceContext * context, const HostRect & previous) {
    if (context->devMode != GR_MODE_WINDOWED || HostWindowIsMinimized(context->devWindow)) return;
    const HostRect client = HostWindowGetClient(context->devWindow);
    const auto isAsLarge = [&](const HostRect & other) {
        return client.Width() == other.Width() && client.Height() == other.Height();
    };
    // As large as before: the window manager is slow, or refuses.
    if (isAsLarge(context->windowRect) || isAsLarge(previous)) return;
    DeviceSetMetric(context, GR_METRIC_CX, static_cast<u32>(client.Width()), true);
    DeviceSetMetric(context, GR_METRIC_CY, static_cast<u32>(client.Height()), true);
    // Once more behind the update: the core forgets what is raised within it.
    HostMessagePost(context->devWindow, WM_SIZE, SIZE_RESTORED,
                    MessagePoint(client.Width(), client.Height()));
}

static void OnDestroy(DxDeviceContext * context) {
    if (context->devMode != GR_MODE_HIDDEN) {
        context->devMode = GR_MODE_HIDDEN;
        WindowCountVisible(-1);
        if (!s_visibleWindows) HostMessagePostQuit(0);
    }
    HostStickyKeysSuspend(false);
    OsMouseUnlock();
    HostCursorDestroy(std::exchange(context->cursor, nullptr));
    ImeShutdown(context->devWindow);
    context->devWindow = nullptr;
    context->monitor = 0;
}

static void OnDisplayChange(DxDeviceContext * context) {
    const u32 dirty = DDI_DIRTY_DIMS | DDI_DIRTY_RESET | DDI_DIRTY_COLOR_DEPTH;
    if (context->devMode != GR_MODE_WINDOWED)
        WindowReadDesktop(context);
    else if (DeviceIsUpdating())
        context->windowUpdates |= dirty;
    else
        DeviceApplyParameters(context, dirty);
}

static bool OnSysCommand(DxDeviceContext * context, uptr command, iptr character) {
    if (command == SC_MAXIMIZE)
        Maximize(context);
    else if (command == SC_KEYMENU && character == VK_RETURN)
        ToggleFullScreen(context);
    return command == SC_MAXIMIZE || command == SC_KEYMENU;
}

// True when the message ends here, with `result`.
static bool HandleMessage(DxDeviceContext * context, u32 message, uptr wparam, iptr lparam, iptr * result) {
    switch (message) {
    case WM_CREATE: WindowReadDesktop(context); return false;
    case WM_DESTROY: OnDestroy(context); return false;
    case WM_MOVE: OnMove(context, MessageX(lparam), MessageY(lparam)); return false;
    case WM_SIZE: OnSize(context, wparam, MessageX(lparam), MessageY(lparam)); return false;
    case WM_CLOSE: return true;  // it goes the way of all input, which closes the window
    case WM_ERASEBKGND: *result = 1; return true;
    case WM_ACTIVATEAPP: HostStickyKeysSuspend(wparam); return false;  // players tap Shift a lot
    case WM_SETCURSOR: return context->desc.compatFlags & DX_COMPAT_OWN_CURSOR;
    case WM_DISPLAYCHANGE: OnDisplayChange(context); return false;
    case WM_NCHITTEST: *result = 1; return context->devMode == GR_MODE_FULL_SCREEN;
    case WM_CHAR:
        if (wparam == VK_TAB && context->perfDisplay) PerfShowNext(context, lparam & KEY_SHIFT_HELD);
        return false;
    case WM_SYSCHAR:
        if (context->perfDisplay) PerfToggle(context, static_cast<u32>(wparam));
        return false;
    case WM_SYSCOMMAND: return OnSysCommand(context, wparam, lparam);
    }
    return false;
}

static iptr ToPicture(const DxDeviceContext * context, const HostRect & client, i32 x, i32 y) {
    return MessagePoint(x * context->windowRect.Width() / client.Width(),
                        y * context->windowRect.Height() / client.Height());
}

// In full screen the picture may have another size than the monitor. The game knows only the picture.
static iptr InPicturePixels(const DxDeviceContext * context, u32 message, uptr wparam, iptr lparam) {
    if (context->devMode != GR_MODE_FULL_SCREEN) return lparam;
    const HostRect client = HostWindowGetClient(context->devWindow);
    const i32 x = MessageX(lparam), y = MessageY(lparam);
    if (client.Width() <= 0 || client.Height() <= 0) return lparam;
    if (message == WM_SIZE && wparam != SIZE_MINIMIZED)
        return MessagePoint(context->windowRect.Width(), context->windowRect.Height());
    if (message == WM_MOUSEWHEEL) {  // counts from the desktop's corner
        const iptr inside = ToPicture(context, client, x - client.left, y - client.top);
        return MessagePoint(client.left + MessageX(inside), client.top + MessageY(inside));
    }
    const bool isMouse = message >= WM_MOUSEMOVE && message <= WM_XBUTTONDBLCLK;
    return isMouse ? ToPicture(context, client, x, y) : lparam;
}

static iptr WindowProc(HWindow window, u32 message, uptr wparam, iptr lparam) {
    DxDeviceContext * context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
    if (!context) return HostWindowDefaultProc(window, message, wparam, lparam);
    if (message == WM_CREATE) context->devWindow = window;
    if (OsWindowRouteToModal({window, message, wparam, lparam})) return 0;
    iptr result = 0;
    bool taken = HandleMessage(context, message, wparam, lparam, &result);
    if (context->devMode != GR_MODE_HIDDEN)
        taken |=
            OsInputWindowMessage(window, message, wparam, InPicturePixels(context, message, wparam, lparam));
    return taken ? result : HostWindowDefaultProc(window, message, wparam, lparam);
}

bool WindowCreate(DxDeviceContext * context) {
    const HostRect work = HostMonitorPrimary().work;
    const HostWindowDesc desc = {u"", HOST_WINDOW_FRAMED, work, false, true, WindowProc, context};
    ImeInitialize();
    if (!HostWindowCreate(desc)) return false;
    ImeAttachWindow(context->devWindow);
    WindowSetTitle(context);
    return true;
}

//===== input method =====

DdiResult WindowControlIme(DxDeviceContext * context, const DdiCmdIme & command) {
    if (!context->devWindow) return DDI_OK;
    switch (command.command) {
    case GR_IME_DISABLE: ImeDisable(context->devWindow); break;
    case GR_IME_ENABLE: ImeEnable(context->devWindow); break;
    case GR_IME_CLOSE_CANDIDATES: ImeCloseCandidates(command.argument1); break;
    case GR_IME_SELECT_CANDIDATE: ImeSelectCandidate(command.argument1, command.argument2); break;
    case GR_IME_SELECT_PAGE: ImeSelectCandidatePage(command.argument1, command.argument2); break;
    case GR_IME_CANCEL: ImeCancelComposition(); break;
    case GR_IME_COMPLETE: ImeCompleteComposition(); break;
    default: VERIFY(!"No valid case for switch variable 'command'");
    }
    return DDI_OK;
}

//===== pointer and gamma =====

// Art of any size becomes a pointer of one size; its edge is hard.
static void MakeCursorPixels(const u32 * art, const Coord2u & dims, u32 side, u32 * pixels) {
    for (u32 y = 0; y < side; y++) {
        for (u32 x = 0; x < side; x++) {
            const u32 argb = art[y * dims.y / side * dims.x + x * dims.x / side];
            pixels[y * side + x] = argb >> 24 < 128 ? 0 : argb | 0xFF000000;
        }
    }
}

// Whole pixels stay sharp: twice the size fits the larger texts of a screen with 1800 lines and more.
static u32 CursorScale(const DxDeviceContext * context) {
    constexpr i32 USUAL_LINES = 1200, MOST = 4;
    const i32 lines = HostWindowGetClient(context->devWindow).Height();
    return static_cast<u32>(std::clamp((lines + USUAL_LINES / 2) / USUAL_LINES, 1, MOST));
}

void WindowBuildCursor(DxDeviceContext * context) {
    HostWindowSetCursor(context->devWindow, nullptr);
    HostCursorDestroy(std::exchange(context->cursor, nullptr));
    if (!context->devWindow) return;  // it has gone, and takes no cursor any more
    if (context->cursorTexture == DDI_INVALID_ID || !g_ddi.textureIsValid(context->cursorTexture)) return;
    Coord2u dims = {};
    u32 levels = 0, flags = 0;
    g_ddi.textureGetDescription(context->cursorTexture, &dims, &levels, &flags);
    if (!dims.x || !dims.y || dims.x > MAX_CURSOR_ART || dims.y > MAX_CURSOR_ART) return;
    const u32 scale = CursorScale(context), side = CURSOR_SIZE * scale;
    TArray<u32> art, pixels;
    pixels.SetCountZero(side * side);
    art.SetCountZero(dims.x * dims.y);
    g_ddi.textureBlt(context->cursorTexture, art.Data(), GR_FORMAT_ARGB8888, dims.x * 4, 0);
    MakeCursorPixels(art.Data(), dims, side, pixels.Data());
    const Coord2i hotspot = {context->cursorHotspot.x * static_cast<i32>(scale),
                             context->cursorHotspot.y * static_cast<i32>(scale)};
    context->cursor = HostCursorCreate(pixels.Data(), side, side, hotspot);
    HostWindowSetCursor(context->devWindow, context->cursor);
}

void WindowSetGamma(DxDeviceContext * context) {
    const u32 unset = ~0u;
    const u32 value = DeviceGetMetric(context, GR_METRIC_GAMMA, unset);
    if (value == unset || !(context->desc.caps & DX_CAP_GAMMA)) return;
    const f64 gamma = value ? value / 65536.0 : 1.0;
    D3DGAMMARAMP ramp;
    for (u32 i = 0; i < 256; i++)
        ramp.red[i] = ramp.green[i] = ramp.blue[i] = static_cast<u16>(65535 * std::pow(i / 255.0, 1 / gamma));
    // A device may pass over a ramp that it believes to have.
    D3DGAMMARAMP current;
    context->device->GetGammaRamp(&current);
    if (!std::memcmp(&current, &ramp, sizeof(ramp))) ramp.red[255] = ramp.green[255] = ramp.blue[255] ^= 1;
    context->device->SetGammaRamp(&ramp);
}
