#include "engine/gr/dx9/dx9window.h"
#include "base/os/dialog/oswindow.h"
#include "base/os/input/ime.h"
#include "base/os/input/osinput.h"
#include "base/rtl/str.h"
#include "engine/gr/dx9/dx9context.h"
#include <cmath>
#include <cstring>

const u32 HIDDEN_WINDOW_SIDE = 256;
const u32 CURSOR_SIDE = 32;
const u32 MAX_CURSOR_IMAGE_SIDE = 1024;

static u32 s_visibleWindows;

void WindowAddVisibleCount(i32 change) { s_visibleWindows += static_cast<u32>(change); }

//===== Size and position =====

void WindowReadDesktop(DxDeviceContext * context) {
    const HRESULT result =
        DxGetDirect3D()->GetAdapterDisplayMode(context->desc.adapter, &context->desktopMode);
    if (FAILED(result)) context->desktopMode = {1024, 768, 0, D3DFMT_X8R8G8B8};
    if (result != D3DERR_DEVICELOST) DxCheck(result);
    context->workArea = HostMonitorPrimary().workArea;
    DeviceSetMetric(context, GR_METRIC_DESKTOP_REFRESH_RATE, context->desktopMode.RefreshRate, DDI_NOT_DIRTY);
}

enum EBorderless : u32 {
    BORDER_FRAMED,
    BORDER_WORK_AREA,
    BORDER_MONITOR
};

// Thickness of the window's frame on each side.
static HostRect GetFrameInsets(HWindow window) {
    const HostRect frame = HostWindowGetFrame(window), client = HostWindowGetClient(window);
    return {client.left - frame.left, client.top - frame.top, frame.right - client.right,
            frame.bottom - client.bottom};
}

static HostRect ChooseFramedRect(DxDeviceContext * context, const HostRect & monitorWorkArea, u32 dirtyFlags,
                                 const HostRect & requestedRect) {
    const i32 titleBarHeight = GetFrameInsets(context->devWindow).top;
    const i32 width =
        std::min(requestedRect.Width(), std::max(context->workArea.Width(), monitorWorkArea.Width()));
    const i32 height = std::min(requestedRect.Height(), monitorWorkArea.Height() - titleBarHeight);
    i32 x = monitorWorkArea.left, y = monitorWorkArea.top + titleBarHeight;
    if (!(dirtyFlags & DDI_DIRTY_BORDERLESS)) {
        // Keeps a part of the title bar on the screen, or all of the window if its monitor is no longer connected.
        const bool isOnScreen =
            requestedRect.left < monitorWorkArea.right && requestedRect.right > monitorWorkArea.left &&
            requestedRect.top < monitorWorkArea.bottom && requestedRect.bottom > monitorWorkArea.top;
        const i32 minX = isOnScreen ? monitorWorkArea.left + titleBarHeight - width : monitorWorkArea.left;
        const i32 maxX = isOnScreen ? monitorWorkArea.right - titleBarHeight : monitorWorkArea.right - width;
        x = std::max(std::min(requestedRect.left, maxX), minX);
        y = std::max(std::min(requestedRect.top,
                              isOnScreen ? monitorWorkArea.bottom : monitorWorkArea.bottom - height),
                     monitorWorkArea.top + titleBarHeight);
    }
    return {x, y, x + width, y + height};
}

static HostRect ChooseWindowRect(DxDeviceContext * context, u32 dirtyFlags) {
    u32 width = context->desktopMode.Width, height = context->desktopMode.Height;
    if (context->devMode == GR_MODE_HIDDEN) width = height = HIDDEN_WINDOW_SIDE;
    if (context->devMode == GR_MODE_WINDOWED) {
        const HostRect client = HostWindowGetClient(context->devWindow);
        width = static_cast<u32>(client.Width());
        height = static_cast<u32>(client.Height());
    }
    const u32 maxSize = 1 << 14;  // settings from files may be invalid
    width = std::min(DeviceGetMetric(context, GR_METRIC_CX, width), maxSize);
    height = std::min(DeviceGetMetric(context, GR_METRIC_CY, height), maxSize);
    if (context->devMode != GR_MODE_WINDOWED)
        return {0, 0, static_cast<i32>(width), static_cast<i32>(height)};

    const i32 x = static_cast<i16>(DeviceGetMetric(context, GR_METRIC_WINDOW_X)),
              y = static_cast<i16>(DeviceGetMetric(context, GR_METRIC_WINDOW_Y));
    const HostRect requestedRect = {x, y, x + static_cast<i32>(width), y + static_cast<i32>(height)};
    const HostMonitor monitor = dirtyFlags & DDI_DIRTY_MODE ? HostMonitorFromRect(requestedRect)
                                                            : HostMonitorFromWindow(context->devWindow);
    context->monitor = monitor.id;
    switch (DeviceGetMetric(context, GR_METRIC_BORDERLESS)) {
    case BORDER_WORK_AREA: return monitor.workArea;
    case BORDER_MONITOR: return monitor.rect;
    default: return ChooseFramedRect(context, monitor.workArea, dirtyFlags, requestedRect);
    }
}

void WindowUpdateRect(DxDeviceContext * context, u32 dirtyFlags) {
    const HostRect rect = context->windowRect = ChooseWindowRect(context, dirtyFlags);
    DeviceSetMetric(context, GR_METRIC_WINDOW_X, static_cast<u32>(rect.left), DDI_NOT_DIRTY);
    DeviceSetMetric(context, GR_METRIC_WINDOW_Y, static_cast<u32>(rect.top), DDI_NOT_DIRTY);
    DeviceSetMetric(context, GR_METRIC_CX, static_cast<u32>(rect.Width()), DDI_NOT_DIRTY);
    DeviceSetMetric(context, GR_METRIC_CY, static_cast<u32>(rect.Height()), DDI_NOT_DIRTY);
}

void WindowSetStyle(DxDeviceContext * context) {
    if (context->devMode == GR_MODE_HIDDEN) return;
    const bool isFullScreen = context->devMode == GR_MODE_FULL_SCREEN;
    const bool isFramed = DeviceGetMetric(context, GR_METRIC_BORDERLESS) == BORDER_FRAMED;
    HostWindowSetStyle(context->devWindow, isFullScreen ? HOST_WINDOW_FULLSCREEN
                                           : isFramed   ? HOST_WINDOW_FRAMED
                                                        : HOST_WINDOW_PLAIN);
    HostWindowConfineMouse(context->devWindow, isFullScreen);
}

void WindowMove(DxDeviceContext * context, u32 dirtyFlags) {
    HostRect rect = context->windowRect;
    if (context->devMode == GR_MODE_HIDDEN) return;
    // While the player drags the window, its last reported position is outdated. Moving it there would pull it back.
    const bool isModeChange = dirtyFlags & (DDI_DIRTY_MODE | DDI_DIRTY_BORDERLESS);
    if (context->devMode == GR_MODE_WINDOWED && !isModeChange && rect == context->reportedRect) return;
    if (context->devMode == GR_MODE_FULL_SCREEN) {  // reports the size of the frame, not of the monitor
        HostMessageSend(context->devWindow, WM_SIZE, SIZE_MAXIMIZED,
                        MessagePoint(rect.Width(), rect.Height()));
        return;
    }
    if (DeviceGetMetric(context, GR_METRIC_BORDERLESS) == BORDER_FRAMED) {
        const HostRect insets = GetFrameInsets(context->devWindow);
        rect = {rect.left - insets.left, rect.top - insets.top, rect.right + insets.right,
                rect.bottom + insets.bottom};
    }
    const HostRect previousRect = HostWindowGetClient(context->devWindow);
    HostWindowMove(context->devWindow, rect);
    // If a hidden window already had this size, there was no WM_SIZE, but the game needs one.
    const HostRect currentRect = HostWindowGetClient(context->devWindow);
    if (currentRect.Width() == previousRect.Width() && currentRect.Height() == previousRect.Height())
        HostMessageSend(context->devWindow, WM_SIZE, SIZE_RESTORED,
                        MessagePoint(currentRect.Width(), currentRect.Height()));
}

void WindowSetTitle(DxDeviceContext * context) {
    char16_t title[256];
    StrPrintf(title, ArrayLength(title), u"%S", g_ddi.deviceGetTitle(context->deviceId));
    HostWindowSetTitle(context->devWindow, title);
}

//===== Window messages =====

static bool SwitchMode(DxDeviceContext * context, GrMode mode) {
    g_ddi.deviceSetMode(context->deviceId, mode, DDI_NOT_DIRTY);
    return DeviceApplyParameters(context, DDI_DIRTY_MODE) == DDI_OK;
}

static void EnterFullScreen(DxDeviceContext * context) {
    const GrMode previousMode = context->devMode;
    HostWindowRestore(context->devWindow);
    if (!SwitchMode(context, GR_MODE_FULL_SCREEN)) SwitchMode(context, previousMode);
}

// Alt+Enter. If the monitor does not support the saved refresh rate, tries the default one.
static void ToggleFullScreen(DxDeviceContext * context) {
    const GrMode previousMode = context->devMode;
    if (previousMode == GR_MODE_HIDDEN) return;
    if (SwitchMode(context, previousMode == GR_MODE_WINDOWED ? GR_MODE_FULL_SCREEN : GR_MODE_WINDOWED))
        return;
    if (previousMode == GR_MODE_WINDOWED) {
        // The core is already in full-screen mode, so this is the refresh rate of that mode.
        const u32 refreshRate = DeviceGetMetric(context, GR_METRIC_REFRESH_RATE);
        g_ddi.deviceSetMetric(context->deviceId, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE, 0,
                              DDI_NOT_DIRTY);
        if (SwitchMode(context, GR_MODE_FULL_SCREEN)) return;
        g_ddi.deviceSetMetric(context->deviceId, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE, refreshRate,
                              DDI_NOT_DIRTY);
    }
    SwitchMode(context, previousMode);
}

static void OnMove(DxDeviceContext * context, i32 x, i32 y) {
    const HostRect & reportedRect = context->reportedRect;
    context->reportedRect = {x, y, x + reportedRect.Width(), y + reportedRect.Height()};
    if (DeviceIsUpdating() || context->devMode == GR_MODE_HIDDEN || HostWindowIsMinimized(context->devWindow))
        return;
    DeviceSetMetric(context, GR_METRIC_WINDOW_X, static_cast<u32>(x), DDI_MARK_DIRTY);
    DeviceSetMetric(context, GR_METRIC_WINDOW_Y, static_cast<u32>(y), DDI_MARK_DIRTY);
    if (context->devMode != GR_MODE_WINDOWED ||
        HostMonitorFromWindow(context->devWindow).id == context->monitor)
        return;
    // The window is on another monitor, which requires a reset.
    DeviceSetMetric(context, GR_METRIC_CX, DeviceGetMetric(context, GR_METRIC_CX), DDI_MARK_DIRTY);
}

static void OnSize(DxDeviceContext * context, uptr sizeType, i32 width, i32 height) {
    HostRect & reportedRect = context->reportedRect;
    reportedRect = {reportedRect.left, reportedRect.top, reportedRect.left + width,
                    reportedRect.top + height};
    if (DeviceIsUpdating() || sizeType != SIZE_RESTORED) return;
    if (context->deferredDirtyFlags) {  // settings that changed while the window was minimised
        DeviceApplyParameters(context);
        return;
    }
    if (context->devMode != GR_MODE_WINDOWED) return;
    DeviceSetMetric(context, GR_METRIC_CX, static_cast<u32>(width), DDI_MARK_DIRTY);
    DeviceSetMetric(context, GR_METRIC_CY, static_cast<u32>(height), DDI_MARK_DIRTY);
}

void WindowSyncSize(DxDeviceContext * context, const HostRect & previousRect) {
    if (context->devMode != GR_MODE_WINDOWED || HostWindowIsMinimized(context->devWindow)) return;
    const HostRect client = HostWindowGetClient(context->devWindow);
    const auto isSameSize = [&](const HostRect & other) {
        return client.Width() == other.Width() && client.Height() == other.Height();
    };
    // Unchanged: the window manager has not resized the window yet, or refuses to.
    if (isSameSize(context->windowRect) || isSameSize(previousRect)) return;
    DeviceSetMetric(context, GR_METRIC_CX, static_cast<u32>(client.Width()), DDI_MARK_DIRTY);
    DeviceSetMetric(context, GR_METRIC_CY, static_cast<u32>(client.Height()), DDI_MARK_DIRTY);
    // Send the size again after the update, because the core clears dirty flags that are set during it.
    HostMessagePost(context->devWindow, WM_SIZE, SIZE_RESTORED,
                    MessagePoint(client.Width(), client.Height()));
}

static void OnDestroy(DxDeviceContext * context) {
    if (context->devMode != GR_MODE_HIDDEN) {
        context->devMode = GR_MODE_HIDDEN;
        WindowAddVisibleCount(-1);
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
    const u32 dirtyFlags = DDI_DIRTY_DIMS | DDI_DIRTY_RESET | DDI_DIRTY_COLOR_DEPTH;
    if (context->devMode != GR_MODE_WINDOWED)
        WindowReadDesktop(context);
    else if (DeviceIsUpdating())
        context->deferredDirtyFlags |= dirtyFlags;
    else
        DeviceApplyParameters(context, dirtyFlags);
}

static bool OnSysCommand(DxDeviceContext * context, uptr command, iptr character) {
    if (command == SC_MAXIMIZE)
        EnterFullScreen(context);
    else if (command == SC_KEYMENU && character == VK_RETURN)
        ToggleFullScreen(context);
    return command == SC_MAXIMIZE || command == SC_KEYMENU;
}

// True: the message was handled, with `result`.
static bool HandleMessage(DxDeviceContext * context, u32 message, uptr wparam, iptr lparam, iptr * result) {
    constexpr iptr BACKGROUND_ERASED = 1, CLIENT_AREA = 1;
    switch (message) {
    case WM_CREATE: WindowReadDesktop(context); return false;
    case WM_DESTROY: OnDestroy(context); return false;
    case WM_MOVE: OnMove(context, MessageX(lparam), MessageY(lparam)); return false;
    case WM_SIZE: OnSize(context, wparam, MessageX(lparam), MessageY(lparam)); return false;
    case WM_CLOSE: return true;  // handled by the input queue, which closes the window
    case WM_ERASEBKGND: *result = BACKGROUND_ERASED; return true;
    case WM_ACTIVATEAPP: HostStickyKeysSuspend(wparam); return false;  // players tap Shift a lot
    case WM_SETCURSOR: return context->desc.compatFlags & DX_COMPAT_OWN_CURSOR;
    case WM_DISPLAYCHANGE: OnDisplayChange(context); return false;
    case WM_NCHITTEST: *result = CLIENT_AREA; return context->devMode == GR_MODE_FULL_SCREEN;
    case WM_CHAR:
        if (wparam == VK_TAB && context->perfDisplay) PerfCycleGraph(context, lparam & KEY_SHIFT_HELD);
        return false;
    case WM_SYSCHAR:
        if (context->perfDisplay) PerfToggleByKey(context, static_cast<u32>(wparam));
        return false;
    case WM_SYSCOMMAND: return OnSysCommand(context, wparam, lparam);
    }
    return false;
}

static iptr ScaleToFrame(const DxDeviceContext * context, const HostRect & client, i32 x, i32 y) {
    return MessagePoint(x * context->windowRect.Width() / client.Width(),
                        y * context->windowRect.Height() / client.Height());
}

// Converts coordinates to pixels of the frame, which may have another resolution than the monitor in full screen.
static iptr ToFramePixels(const DxDeviceContext * context, u32 message, uptr wparam, iptr lparam) {
    if (context->devMode != GR_MODE_FULL_SCREEN) return lparam;
    const HostRect client = HostWindowGetClient(context->devWindow);
    const i32 x = MessageX(lparam), y = MessageY(lparam);
    if (client.Width() <= 0 || client.Height() <= 0) return lparam;
    if (message == WM_SIZE && wparam != SIZE_MINIMIZED)
        return MessagePoint(context->windowRect.Width(), context->windowRect.Height());
    if (message == WM_MOUSEWHEEL) {  // has desktop coordinates
        const iptr framePoint = ScaleToFrame(context, client, x - client.left, y - client.top);
        return MessagePoint(client.left + MessageX(framePoint), client.top + MessageY(framePoint));
    }
    const bool isMouse = message >= WM_MOUSEMOVE && message <= WM_XBUTTONDBLCLK;
    return isMouse ? ScaleToFrame(context, client, x, y) : lparam;
}

static iptr WindowProc(HWindow window, u32 message, uptr wparam, iptr lparam) {
    DxDeviceContext * context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
    if (!context) return HostWindowDefaultProc(window, message, wparam, lparam);
    if (message == WM_CREATE) context->devWindow = window;
    if (OsWindowRouteToModal({window, message, wparam, lparam})) return 0;
    iptr result = 0;
    bool isHandled = HandleMessage(context, message, wparam, lparam, &result);
    if (context->devMode != GR_MODE_HIDDEN)
        isHandled |=
            OsInputWindowMessage(window, message, wparam, ToFramePixels(context, message, wparam, lparam));
    return isHandled ? result : HostWindowDefaultProc(window, message, wparam, lparam);
}

bool WindowCreate(DxDeviceContext * context) {
    const HostRect workArea = HostMonitorPrimary().workArea;
    const HostWindowDesc desc = {.title = u"",
                                 .style = HOST_WINDOW_FRAMED,
                                 .frame = workArea,
                                 .visible = false,
                                 .closable = true,
                                 .proc = WindowProc,
                                 .param = context};
    ImeInitialize();
    if (!HostWindowCreate(desc)) return false;
    ImeAttachWindow(context->devWindow);
    WindowSetTitle(context);
    return true;
}

//===== Input method =====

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

//===== Cursor and gamma =====

// Scales an image to the cursor's size. Pixels are either opaque or transparent.
static void MakeCursorPixels(const u32 * image, const Coord2u & dims, u32 side, u32 * pixels) {
    for (u32 y = 0; y < side; y++) {
        for (u32 x = 0; x < side; x++) {
            const u32 argb = image[y * dims.y / side * dims.x + x * dims.x / side];
            pixels[y * side + x] = argb >> 24 < 128 ? 0 : argb | 0xFF000000;
        }
    }
}

// Integer scale, to keep the cursor sharp: 2 from 1800 lines on, as texts are larger on such screens, too.
static u32 GetCursorScale(const DxDeviceContext * context) {
    constexpr i32 LINES_PER_STEP = 1200, MAX_SCALE = 4;
    const i32 lines = HostWindowGetClient(context->devWindow).Height();
    return static_cast<u32>(std::clamp((lines + LINES_PER_STEP / 2) / LINES_PER_STEP, 1, MAX_SCALE));
}

void WindowBuildCursor(DxDeviceContext * context) {
    HostWindowSetCursor(context->devWindow, nullptr);
    HostCursorDestroy(std::exchange(context->cursor, nullptr));
    if (!context->devWindow) return;  // the window was destroyed
    if (context->cursorTexture == DDI_INVALID_ID || !g_ddi.textureIsValid(context->cursorTexture)) return;
    Coord2u dims = {};
    u32 levels = 0, flags = 0;
    g_ddi.textureGetDescription(context->cursorTexture, &dims, &levels, &flags);
    if (!dims.x || !dims.y || dims.x > MAX_CURSOR_IMAGE_SIDE || dims.y > MAX_CURSOR_IMAGE_SIDE) return;
    const u32 scale = GetCursorScale(context), side = CURSOR_SIDE * scale;
    TArray<u32> image, pixels;
    pixels.SetCountZero(side * side);
    image.SetCountZero(dims.x * dims.y);
    g_ddi.textureBlt(context->cursorTexture, image.Data(), GR_FORMAT_ARGB8888, dims.x * 4, 0);
    MakeCursorPixels(image.Data(), dims, side, pixels.Data());
    const Coord2i hotspot = {context->cursorHotspot.x * static_cast<i32>(scale),
                             context->cursorHotspot.y * static_cast<i32>(scale)};
    context->cursor = HostCursorCreate(pixels.Data(), side, side, hotspot);
    HostWindowSetCursor(context->devWindow, context->cursor);
}

void WindowSetGamma(DxDeviceContext * context) {
    const u32 UNSET = ~0u;
    const u32 value = DeviceGetMetric(context, GR_METRIC_GAMMA, UNSET);
    if (value == UNSET || !(context->desc.caps & GR_CAP_GAMMA)) return;
    const f64 gamma = value ? value / 65536.0 : 1.0;
    D3DGAMMARAMP ramp;
    for (u32 i = 0; i < 256; i++)
        ramp.red[i] = ramp.green[i] = ramp.blue[i] = static_cast<u16>(65535 * std::pow(i / 255.0, 1 / gamma));
    // Devices may ignore a ramp that is equal to the current one, so change one value slightly.
    D3DGAMMARAMP current;
    context->device->GetGammaRamp(&current);
    if (!std::memcmp(&current, &ramp, sizeof(ramp))) ramp.red[255] = ramp.green[255] = ramp.blue[255] ^= 1;
    context->device->SetGammaRamp(&ramp);
}
