// The thread that owns SDL. It runs work for other threads, handles events, and tracks the focus.
#include "host/system/thread.h"
#include "host/window/programname.h"
#include "host/window/windowhost.h"
#include "host/window/windowx11.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <utility>

constexpr int MAX_WAIT_MS = 1000;

namespace {

struct Work {
    std::function<void()> proc;
    bool * isDone;  // null: no thread waits for it
};

// Never destroyed, because other threads may still call while the process ends.
struct WindowThread {
    std::mutex lock;
    std::condition_variable stateChanged;
    std::deque<Work> workQueue;
    bool isStarted = false;
    bool isStartFinished = false;  // SDL has started or failed
    bool isSdlRunning = false;
    std::atomic<HWindow> focus{nullptr};

    // The following members are used by the window thread only.
    u32 wakeEvent = 0;
    bool haveMonitorsChanged = false;  // monitors were added, removed or changed
};

// Not in WindowThread, because a crashing thread may hold its lock.
constinit std::atomic<bool> s_hideFullscreen{false};

WindowThread & GetWindowThread() {
    static WindowThread & s_windowThread = *new WindowThread;
    return s_windowThread;
}

// Focus. When it moves between windows, SDL reports a loss and a gain. The program as a whole has lost the focus only
// if no window has it after both events.

void SetFocus(HWindow focus) {
    WindowThread & thread = GetWindowThread();
    const WindowRef previous = WindowFind(thread.focus);
    const WindowRef current = WindowFind(focus);
    if (thread.focus == focus) return;
    thread.focus = focus;
    if (previous) {
        WindowInputOnFocusLost(*previous);
        previous->Post(WM_ACTIVATE);
        WindowPointerRelease(*previous);
    }
    if (!previous != !current)
        WindowForEach([&](Window & window) { window.Post(WM_ACTIVATEAPP, current != nullptr, 0); });
    if (previous) previous->Post(WM_KILLFOCUS);
    if (current) {
        KeySetToggles(SDL_GetModState());
        constexpr uptr IS_ACTIVE = 1;
        current->Post(WM_ACTIVATE, IS_ACTIVE, 0);
        current->Post(WM_SETFOCUS);
    }
    WindowPointerUpdateConfinement();
}

void OnWindowEvent(Window & window, const SDL_WindowEvent & event) {
    switch (event.event) {
    case SDL_WINDOWEVENT_CLOSE:
        if (window.closable) window.Post(WM_CLOSE);
        break;
    case SDL_WINDOWEVENT_EXPOSED:
        if (window.style == HOST_WINDOW_DIALOG) window.Post(WM_PAINT);
        break;
    case SDL_WINDOWEVENT_MINIMIZED: window.isMinimized = true; break;
    case SDL_WINDOWEVENT_RESTORED: window.isMinimized = window.isMaximized = false; break;
    case SDL_WINDOWEVENT_MAXIMIZED:
        // Maximising switches to full screen instead.
        if (window.style != HOST_WINDOW_FRAMED) break;
        window.isMaximized = true;
        SDL_RestoreWindow(window.sdl);
        window.Post(WM_SYSCOMMAND, SC_MAXIMIZE, 0);
        break;
    case SDL_WINDOWEVENT_ENTER: WindowPointerEnter(window); break;
    case SDL_WINDOWEVENT_LEAVE: WindowPointerLeave(window); break;
    default: break;
    }
    window.needsUpdate = true;
}

constexpr uptr BITS_PER_PIXEL = 32;

void OnMonitorsChanged() {
    const HostMonitor monitor = HostMonitorPrimary();
    const iptr size = MessagePoint(monitor.rect.Width(), monitor.rect.Height());
    WindowForEach([&](Window & window) {
        window.Post(WM_DISPLAYCHANGE, BITS_PER_PIXEL, size);
        // Another monitor may show the window now, even if it has not moved.
        window.Post(WM_MOVE, 0, MessagePoint(window.placement.client.left, window.placement.client.top));
    });
}

void OnEvent(const SDL_Event & event) {
    if (event.type == GetWindowThread().wakeEvent) return;
    switch (event.type) {
    case SDL_DISPLAYEVENT:
        GetWindowThread().haveMonitorsChanged = true;
        // A monitor was attached, moved or removed. SDL could leave one switched off if it switched modes again.
        if (event.display.event != SDL_DISPLAYEVENT_NONE)
            WindowForEach([](Window & window) {
                if (window.refreshRate) HostWindowSetRefreshRate(window.handle, 0);
            });
        return;
    case SDL_KEYMAPCHANGED: WindowForEach([](Window & window) { window.Post(WM_INPUTLANGCHANGE); }); return;
    case SDL_AUDIODEVICEADDED:
    case SDL_AUDIODEVICEREMOVED: {
        const u32 change = event.type == SDL_AUDIODEVICEADDED ? DBT_DEVICEARRIVAL : DBT_DEVICEREMOVECOMPLETE;
        WindowForEach([&](Window & window) { window.Post(WM_DEVICECHANGE, change, 0); });
        return;
    }
    default: break;
    }
    // All other events begin with type, time and window.
    const WindowRef window = WindowFindBySdl(event.window.windowID);
    if (!window) return;
    if (event.type == SDL_WINDOWEVENT) {
        OnWindowEvent(*window, event.window);
    } else {
        WindowHandleInput(*window, event);
    }
}

// Notifies windows of changes after all pending events were handled.
void NotifyChanges() {
    if (std::exchange(GetWindowThread().haveMonitorsChanged, false)) OnMonitorsChanged();
    SDL_Window * focused = SDL_GetKeyboardFocus();
    const WindowRef window = focused ? WindowFindBySdl(SDL_GetWindowID(focused)) : nullptr;
    SetFocus(window ? window->handle : nullptr);
    WindowForEach([](Window & window) {
        if (!window.needsUpdate || !window.sdl || window.isMaximized) return;
        window.needsUpdate = false;
        WindowApplyPendingPosition(window);
        const WindowPlacement oldPlacement = window.placement;
        const WindowPlacement newPlacement = WindowReadPlacement(window);
        if (newPlacement == oldPlacement) return;
        {
            const std::lock_guard guard(WindowLock());
            window.placement = newPlacement;
        }
        WindowNotifyPlacement(window, oldPlacement, newPlacement);
        if (window.confinesMouse) WindowPointerUpdateConfinement();
    });
}

// The thread.

void SetHints() {
    // Good behaviour on the desktop: other windows can cover a full-screen window, the screen saver and the
    // compositor stay enabled, and SDL installs no signal handlers.
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_GRAB_KEYBOARD, "0");
    // In pixels: clicks on two adjacent list rows are no double click.
    SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_RADIUS, "4");
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    // Otherwise SDL draws native windows with OpenGL, and destroys and recreates visible windows for that.
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    // Without a Wayland session, trying Wayland prints errors to the terminal.
    const bool hasWayland = std::getenv("WAYLAND_DISPLAY") || std::getenv("XDG_RUNTIME_DIR");
    if (!hasWayland) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,offscreen");
}

bool StartSdl() {
    SetHints();
    if (SDL_InitSubSystem(SDL_INIT_VIDEO)) return false;
    // On Wayland, SDL can draw native windows only with OpenGL. Without it, they would stay invisible.
    if (WindowWaylandIsUsed()) SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "1");
    WindowX11Start();
    // Depth buffer and samples belong to the device.
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 0);
    SDL_GL_LoadLibrary(nullptr);  // load it once: otherwise each window loads and unloads it
    GetWindowThread().wakeEvent = SDL_RegisterEvents(1);
    return true;
}

void RunPendingWork() {
    WindowThread & thread = GetWindowThread();
    std::unique_lock guard(thread.lock);
    while (!thread.workQueue.empty()) {
        Work work = std::move(thread.workQueue.front());
        thread.workQueue.pop_front();
        guard.unlock();
        work.proc();
        guard.lock();
        if (work.isDone) {
            *work.isDone = true;
            thread.stateChanged.notify_all();
        }
    }
}

bool HasWork() {
    WindowThread & thread = GetWindowThread();
    const std::lock_guard guard(thread.lock);
    return !thread.workQueue.empty();
}

void HideFullscreenWindow() {
    WindowForEach([](const Window & window) {
        const bool hasFocus = window.handle == GetWindowThread().focus;
        if (window.style == HOST_WINDOW_FULLSCREEN && (hasFocus || window.refreshRate))
            SDL_HideWindow(window.sdl);
    });
    g_isRefreshRateSwitched = false;
}

thread_local bool t_isWindowThread;

void RunWindowThread() {
    WindowThread & thread = GetWindowThread();
    t_isWindowThread = true;
    {
        const bool isSdlRunning = StartSdl();
        const std::lock_guard guard(thread.lock);
        thread.isSdlRunning = isSdlRunning;
        thread.isStartFinished = true;
        thread.stateChanged.notify_all();
        if (!isSdlRunning) return;
    }
    const bool hasEvents = WindowThreadHasEvents();
    for (;;) {
        SDL_Event event;
        if (hasEvents) {
            // The wake event may have been consumed already, so check for work before waiting.
            if (SDL_WaitEventTimeout(&event, HasWork() ? 0 : MAX_WAIT_MS)) OnEvent(event);
        } else {
            std::unique_lock guard(thread.lock);
            thread.stateChanged.wait(guard, [&] { return !thread.workQueue.empty(); });
        }
        if (s_hideFullscreen.exchange(false)) HideFullscreenWindow();
        RunPendingWork();
        WindowThreadHandleEvents();
        NotifyChanges();
    }
}

bool EnsureThreadStarted(std::unique_lock<std::mutex> & guard) {
    WindowThread & thread = GetWindowThread();
    if (!thread.isStarted) {
        thread.isStarted = true;
        std::thread(RunWindowThread).detach();
    }
    thread.stateChanged.wait(guard, [&] { return thread.isStartFinished; });
    return thread.isSdlRunning;
}

void WakeWindowThread() {
    SDL_Event event = {};
    event.type = GetWindowThread().wakeEvent;
    SDL_PushEvent(&event);
}

}  // namespace

void WindowThreadHandleEvents() {
    SDL_Event event;
    while (SDL_PollEvent(&event)) OnEvent(event);
}

bool WindowThreadHasEvents() {
    const char * driver = SDL_GetCurrentVideoDriver();
    return std::strcmp(driver, "offscreen") != 0 && std::strcmp(driver, "dummy") != 0;
}

bool WindowWaylandIsUsed() { return !std::strcmp(SDL_GetCurrentVideoDriver(), "wayland"); }

void HostProgramSetName(const char * name) {
    SDL_SetHint(SDL_HINT_APP_NAME, name);
    for (const char * variable : {"SDL_VIDEO_X11_WMCLASS", "SDL_VIDEO_WAYLAND_WMCLASS"})
        SDL_setenv(variable, name, 1);
}

bool HostScreenExists() {
    bool hasScreen = false;
    WindowThreadRun([&] { hasScreen = WindowThreadHasEvents(); });
    return hasScreen;
}

void HostWindowHideFullscreen() {
    constexpr u32 TIMEOUT_MS = MAX_WAIT_MS + 1500;
    s_hideFullscreen = true;
    // The monitor would keep the game's refresh rate after the process has ended.
    for (u32 ms = 0; ms < TIMEOUT_MS && g_isRefreshRateSwitched && !t_isWindowThread; ++ms) HostSleep(1);
}

bool WindowThreadRun(const std::function<void()> & work) {
    WindowThread & thread = GetWindowThread();
    if (t_isWindowThread) {
        work();
        return true;
    }
    std::unique_lock guard(thread.lock);
    if (!EnsureThreadStarted(guard)) return false;
    bool isDone = false;
    thread.workQueue.push_back({work, &isDone});
    thread.stateChanged.notify_all();
    guard.unlock();
    WakeWindowThread();
    guard.lock();
    thread.stateChanged.wait(guard, [&] { return isDone; });
    return true;
}

void WindowThreadPost(std::function<void()> work) {
    WindowThread & thread = GetWindowThread();
    std::unique_lock guard(thread.lock);
    if (!EnsureThreadStarted(guard)) return;
    thread.workQueue.push_back({std::move(work), nullptr});
    thread.stateChanged.notify_all();
    guard.unlock();
    WakeWindowThread();
}

WindowPlacement WindowReadPlacement(const Window & window) {
    int x, y, width, height;
    WindowBorders borders;
    SDL_GetWindowPosition(window.sdl, &x, &y);
    SDL_GetWindowSize(window.sdl, &width, &height);
    // The frame widths are known only after the window manager has drawn the frame of the visible window.
    const bool isKnown =
        WindowHasFrame(window) &&
        !SDL_GetWindowBordersSize(window.sdl, &borders.top, &borders.left, &borders.bottom, &borders.right) &&
        borders.top;
    return {{x, y, x + width, y + height}, window.isMinimized, isKnown ? borders : window.placement.borders};
}

HWindow WindowGetFocus() { return GetWindowThread().focus; }
