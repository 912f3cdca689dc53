// The thread that owns SDL: its work, the windows' events, and which window has the focus.
#include "host/window/programname.h"
#include "host/window/windowhost.h"
#include "host/window/windowx11.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <utility>

constexpr int IDLE_MILLISECONDS = 1000;

namespace {

struct Work {
    std::function<void()> proc;
    bool * done;  // null: nobody waits
};

// Never destroyed: threads may call while the process ends.
struct Host {
    std::mutex lock;
    std::condition_variable changed;
    std::deque<Work> work;
    bool started = false;
    bool ready = false;  // or it has failed
    bool works = false;
    std::atomic<HWindow> focus{nullptr};

    // Only the thread itself uses what follows.
    u32 wakeEvent = 0;
    bool isDesktopTouched = false;  // monitors have come, gone or changed
};

// Apart from the rest, whose locks a failing thread may hold.
constinit std::atomic<bool> s_hidesTop{false};

Host & TheHost() {
    static Host & s_host = *new Host;
    return s_host;
}

// Focus. One window's loss and another's gain come as two events; the program as a whole has lost the
// focus only when no window has it after both.

void SetFocus(HWindow focus) {
    Host & host = TheHost();
    const WindowRef before = WindowFind(host.focus);
    const WindowRef now = WindowFind(focus);
    if (host.focus == focus) return;
    host.focus = focus;
    if (before) {
        WindowInputEnd(*before);
        before->Post(WM_ACTIVATE);
        WindowPointerRelease(*before);
    }
    if (!before != !now)
        WindowForEach([&](Window & window) { window.Post(WM_ACTIVATEAPP, now != nullptr, 0); });
    if (before) before->Post(WM_KILLFOCUS);
    if (now) {
        KeySetToggles(SDL_GetModState());
        now->Post(WM_ACTIVATE, 1, 0);
        now->Post(WM_SETFOCUS);
    }
    WindowPointerConfine();
}

void OnWindow(Window & window, const SDL_WindowEvent & event) {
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
        // A maximised window of this program is a full-screen one.
        if (window.style != HOST_WINDOW_FRAMED) break;
        window.isMaximized = true;
        SDL_RestoreWindow(window.sdl);
        window.Post(WM_SYSCOMMAND, SC_MAXIMIZE, 0);
        break;
    case SDL_WINDOWEVENT_ENTER: WindowPointerEnter(window); break;
    case SDL_WINDOWEVENT_LEAVE: WindowPointerLeave(window); break;
    default: break;
    }
    window.isTouched = true;
}

void OnDisplayChange() {
    const HostMonitor monitor = HostMonitorPrimary();
    const iptr size = MessagePoint(monitor.rect.Width(), monitor.rect.Height());
    WindowForEach([&](Window & window) {
        window.Post(WM_DISPLAYCHANGE, 32, size);
        // Where it has not moved, another monitor may show it now.
        window.Post(WM_MOVE, 0, MessagePoint(window.place.client.left, window.place.client.top));
    });
}

void OnEvent(const SDL_Event & event) {
    if (event.type == TheHost().wakeEvent) return;
    switch (event.type) {
    case SDL_DISPLAYEVENT: TheHost().isDesktopTouched = true; return;
    case SDL_KEYMAPCHANGED: WindowForEach([](Window & window) { window.Post(WM_INPUTLANGCHANGE); }); return;
    case SDL_AUDIODEVICEADDED:
    case SDL_AUDIODEVICEREMOVED: {
        const u32 change = event.type == SDL_AUDIODEVICEADDED ? DBT_DEVICEARRIVAL : DBT_DEVICEREMOVECOMPLETE;
        WindowForEach([&](Window & window) { window.Post(WM_DEVICECHANGE, change, 0); });
        return;
    }
    default: break;
    }
    // The other events begin alike: type, time, window.
    const WindowRef window = WindowFindBySdl(event.window.windowID);
    if (!window) return;
    if (event.type == SDL_WINDOWEVENT) {
        OnWindow(*window, event.window);
    } else {
        WindowInput(*window, event);
    }
}

// After all events that have come: what is different now.
void AnnounceChanges() {
    if (std::exchange(TheHost().isDesktopTouched, false)) OnDisplayChange();
    SDL_Window * focused = SDL_GetKeyboardFocus();
    const WindowRef window = focused ? WindowFindBySdl(SDL_GetWindowID(focused)) : nullptr;
    SetFocus(window ? window->handle : nullptr);
    WindowForEach([](Window & window) {
        if (!window.isTouched || !window.sdl || window.isMaximized) return;
        window.isTouched = false;
        WindowSettle(window);
        const WindowPlace before = window.place;
        const WindowPlace now = WindowReadPlace(window);
        if (now == before) return;
        {
            const std::lock_guard guard(WindowLock());
            window.place = now;
        }
        WindowAnnounce(window, before, now);
        if (window.confinesMouse) WindowPointerConfine();
    });
}

// The thread.

void SetHints() {
    // Nothing that annoys: other programs' windows come to the front, the screen saver comes, the
    // compositor goes on, and signals are the program's own.
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_GRAB_KEYBOARD, "0");
    SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_RADIUS, "4");  // two clicks on two rows are two clicks
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    // Else SDL draws native windows by OpenGL, and for that ends and makes again one that is shown already.
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    // Where Wayland cannot be, its library complains to the terminal when it is tried.
    const bool hasWayland = std::getenv("WAYLAND_DISPLAY") || std::getenv("XDG_RUNTIME_DIR");
    if (!hasWayland) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,offscreen");
}

bool StartSdl() {
    SetHints();
    if (SDL_InitSubSystem(SDL_INIT_VIDEO)) return false;
    WindowX11Start();
    // What a window needs to be drawn by OpenGL later; depth and samples are the device's own.
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 0);
    SDL_GL_LoadLibrary(nullptr);  // once: else it goes and comes with each window
    TheHost().wakeEvent = SDL_RegisterEvents(1);
    return true;
}

void DoWork() {
    Host & host = TheHost();
    std::unique_lock guard(host.lock);
    while (!host.work.empty()) {
        Work work = std::move(host.work.front());
        host.work.pop_front();
        guard.unlock();
        work.proc();
        guard.lock();
        if (work.done) {
            *work.done = true;
            host.changed.notify_all();
        }
    }
}

bool HasWork() {
    Host & host = TheHost();
    const std::lock_guard guard(host.lock);
    return !host.work.empty();
}

void HideTop() {
    const WindowRef window = WindowFind(TheHost().focus);
    if (window && window->style == HOST_WINDOW_FULLSCREEN) SDL_HideWindow(window->sdl);
}

thread_local bool t_isHost;

void HostLoop() {
    Host & host = TheHost();
    t_isHost = true;
    {
        const bool works = StartSdl();
        const std::lock_guard guard(host.lock);
        host.works = works;
        host.ready = true;
        host.changed.notify_all();
        if (!works) return;
    }
    const bool hasEvents = WindowHostHasEvents();
    for (;;) {
        SDL_Event event;
        if (hasEvents) {
            // The event that tells of work may have been taken with the others, after the last look for work.
            if (SDL_WaitEventTimeout(&event, HasWork() ? 0 : IDLE_MILLISECONDS)) OnEvent(event);
        } else {
            std::unique_lock guard(host.lock);
            host.changed.wait(guard, [&] { return !host.work.empty(); });
        }
        if (s_hidesTop.exchange(false)) HideTop();
        DoWork();
        WindowHostTakeEvents();
        AnnounceChanges();
    }
}

bool Start(std::unique_lock<std::mutex> & guard) {
    Host & host = TheHost();
    if (!host.started) {
        host.started = true;
        std::thread(HostLoop).detach();
    }
    host.changed.wait(guard, [&] { return host.ready; });
    return host.works;
}

void Wake() {
    SDL_Event event = {};
    event.type = TheHost().wakeEvent;
    SDL_PushEvent(&event);
}

}  // namespace

void WindowHostTakeEvents() {
    SDL_Event event;
    while (SDL_PollEvent(&event)) OnEvent(event);
}

bool WindowHostHasEvents() {
    const char * driver = SDL_GetCurrentVideoDriver();
    return std::strcmp(driver, "offscreen") != 0 && std::strcmp(driver, "dummy") != 0;
}

void HostProgramSetName(const char * name) {
    SDL_SetHint(SDL_HINT_APP_NAME, name);
    for (const char * variable : {"SDL_VIDEO_X11_WMCLASS", "SDL_VIDEO_WAYLAND_WMCLASS"})
        SDL_setenv(variable, name, 1);
}

bool HostScreenExists() {
    bool exists = false;
    WindowHostRun([&] { exists = WindowHostHasEvents(); });
    return exists;
}

void HostWindowHideFullscreen() { s_hidesTop = true; }

bool WindowHostRun(const std::function<void()> & work) {
    Host & host = TheHost();
    if (t_isHost) {
        work();
        return true;
    }
    std::unique_lock guard(host.lock);
    if (!Start(guard)) return false;
    bool done = false;
    host.work.push_back({work, &done});
    host.changed.notify_all();
    guard.unlock();
    Wake();
    guard.lock();
    host.changed.wait(guard, [&] { return done; });
    return true;
}

void WindowHostPost(std::function<void()> work) {
    Host & host = TheHost();
    std::unique_lock guard(host.lock);
    if (!Start(guard)) return;
    host.work.push_back({std::move(work), nullptr});
    host.changed.notify_all();
    guard.unlock();
    Wake();
}

WindowPlace WindowReadPlace(const Window & window) {
    int x, y, width, height;
    WindowBorders borders;
    SDL_GetWindowPosition(window.sdl, &x, &y);
    SDL_GetWindowSize(window.sdl, &width, &height);
    // A window manager draws the frame when the window is shown, and says then how wide it is.
    const bool isKnown =
        WindowHasFrame(window) &&
        !SDL_GetWindowBordersSize(window.sdl, &borders.top, &borders.left, &borders.bottom, &borders.right) &&
        borders.top;
    return {{x, y, x + width, y + height}, window.isMinimized, isKnown ? borders : window.place.borders};
}

HWindow WindowFocus() { return TheHost().focus; }
