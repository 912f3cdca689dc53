// The thread that owns SDL: its work, the windows' events, and what depends on the moment: which window
// has the focus, and the pointer.
#include "host/windowhost.h"
#include "host/windowx11.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <utility>

constexpr int IDLE_MILLISECONDS = 1000;

struct HostCursorTag {
    SDL_Cursor * sdl;
};

namespace {

struct Work {
    std::function<void()> proc;
    bool *                done;  // null: nobody waits
};

// Never destroyed: threads may call while the process ends.
struct Host {
    std::mutex              lock;
    std::condition_variable changed;
    std::deque<Work>        work;
    bool                    started = false;
    bool                    ready = false;  // or it has failed
    bool                    works = false;
    HostRect                desktop = {0, 0, 1024, 768};
    HostRect                clip = {};  // empty: the pointer is free
    std::atomic<HWindow>    focus{nullptr};

    // Only the thread itself uses what follows.
    u32     wakeEvent = 0;
    HWindow pointer = nullptr;  // the window below it
    HWindow capture = nullptr;
    bool    isPointerHidden = false;
    bool    isDesktopTouched = false;  // monitors have come, gone or changed
    HCursor shown = nullptr;
};

// Apart from the rest, whose locks a failing thread may hold.
constinit std::atomic<bool> s_hidesTop{false};

Host & TheHost() {
    static Host & s_host = *new Host;
    return s_host;
}

// Events.

void Post(Window & window, u32 message, uptr wparam, iptr lparam) {
    window.queue->Post({window.handle, message, wparam, lparam});
}

// The pointer.

void ShowPointer() {
    Host &          host = TheHost();
    const WindowRef window = WindowFind(host.pointer);
    const HCursor   wanted = window && window->hasCursor ? window->cursor : nullptr;
    const bool      visible = !host.isPointerHidden && (!window || !window->hasCursor || wanted);
    if (wanted != host.shown) SDL_SetCursor(wanted ? wanted->sdl : SDL_GetDefaultCursor());
    host.shown = wanted;
    SDL_ShowCursor(visible ? SDL_ENABLE : SDL_DISABLE);
}

HostRect Clip() {
    Host &                host = TheHost();
    const std::lock_guard guard(host.lock);
    return host.clip;
}

// The pointer is held only by the window that has the focus.
void ApplyClip() {
    const HostRect clip = Clip();
    const HWindow  focus = TheHost().focus;
    WindowForAll([&](Window & window) {
        if (!window.sdl) return;
        const HostRect & client = window.place.client;
        const SDL_Rect   rect = {clip.left - client.left, clip.top - client.top, clip.Width(), clip.Height()};
        SDL_SetWindowMouseRect(window.sdl, clip.Width() && window.handle == focus ? &rect : nullptr);
    });
}

// Focus. One window's loss and another's gain come as two events; the program as a whole has lost the
// focus only when no window has it after both.

void SetFocus(HWindow focus) {
    Host &          host = TheHost();
    const WindowRef before = WindowFind(host.focus);
    const WindowRef now = WindowFind(focus);
    if (host.focus == focus) return;
    host.focus = focus;
    if (before) {
        WindowEndComposition(*before);
        Post(*before, WM_ACTIVATE, 0, 0);
        if (host.capture == before->handle) {
            host.capture = nullptr;
            Post(*before, WM_CAPTURECHANGED, 0, 0);
        }
    }
    if (!before != !now)
        WindowForAll([&](Window & window) { Post(window, WM_ACTIVATEAPP, now != nullptr, 0); });
    if (before) Post(*before, WM_KILLFOCUS, 0, 0);
    if (now) {
        KeySetToggles(SDL_GetModState());
        Post(*now, WM_ACTIVATE, 1, 0);
        Post(*now, WM_SETFOCUS, 0, 0);
    }
    ApplyClip();
}

void OnWindow(Window & window, const SDL_WindowEvent & event) {
    Host & host = TheHost();
    switch (event.event) {
    case SDL_WINDOWEVENT_CLOSE:
        if (window.closable) Post(window, WM_CLOSE, 0, 0);
        break;
    case SDL_WINDOWEVENT_EXPOSED:
        if (window.style == HOST_WINDOW_DIALOG) Post(window, WM_PAINT, 0, 0);
        break;
    case SDL_WINDOWEVENT_MINIMIZED: window.isMinimized = true; break;
    case SDL_WINDOWEVENT_RESTORED: window.isMinimized = window.isMaximized = false; break;
    case SDL_WINDOWEVENT_MAXIMIZED:
        // A maximised window of this program is a full-screen one.
        if (window.style != HOST_WINDOW_FRAMED) break;
        window.isMaximized = true;
        SDL_RestoreWindow(window.sdl);
        Post(window, WM_SYSCOMMAND, SC_MAXIMIZE, 0);
        break;
    case SDL_WINDOWEVENT_ENTER:
        host.pointer = window.handle;
        ShowPointer();
        break;
    case SDL_WINDOWEVENT_LEAVE:
        if (host.pointer == window.handle) host.pointer = nullptr;
        Post(window, WM_MOUSELEAVE, 0, 0);
        break;
    default: break;
    }
    window.isTouched = true;
}

void ReadDesktop() {
    SDL_Rect all = {};
    for (int i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_Rect rect;
        if (!SDL_GetDisplayBounds(i, &rect)) SDL_UnionRect(&all, &rect, &all);
    }
    Host &                host = TheHost();
    const std::lock_guard guard(host.lock);
    if (all.w) host.desktop = {all.x, all.y, all.x + all.w, all.y + all.h};
}

void OnDisplayChange() {
    ReadDesktop();
    const HostMonitor monitor = HostMonitorPrimary();
    const iptr        size = MessagePoint(monitor.rect.Width(), monitor.rect.Height());
    WindowForAll([&](Window & window) { Post(window, WM_DISPLAYCHANGE, 32, size); });
}

void OnEvent(const SDL_Event & event) {
    if (event.type == TheHost().wakeEvent) return;
    switch (event.type) {
    case SDL_DISPLAYEVENT: TheHost().isDesktopTouched = true; return;
    case SDL_KEYMAPCHANGED:
        WindowForAll([](Window & window) { Post(window, WM_INPUTLANGCHANGE, 0, 0); });
        return;
    case SDL_AUDIODEVICEADDED:
    case SDL_AUDIODEVICEREMOVED: {
        const u32 change = event.type == SDL_AUDIODEVICEADDED ? DBT_DEVICEARRIVAL : DBT_DEVICEREMOVECOMPLETE;
        WindowForAll([&](Window & window) { Post(window, WM_DEVICECHANGE, change, 0); });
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
    SDL_Window *    focused = SDL_GetKeyboardFocus();
    const WindowRef window = focused ? WindowFindBySdl(SDL_GetWindowID(focused)) : nullptr;
    SetFocus(window ? window->handle : nullptr);
    WindowForAll([](Window & window) {
        if (!window.isTouched || !window.sdl || window.isMaximized) return;
        window.isTouched = false;
        const WindowPlace before = window.place;
        const WindowPlace now = WindowReadPlace(window);
        if (now == before) return;
        {
            const std::lock_guard guard(WindowLock());
            window.place = now;
        }
        WindowAnnounce(window, before, now);
        if (Clip().Width()) ApplyClip();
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
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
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
    WindowInputStart();
    ReadDesktop();
    return true;
}

void DoWork() {
    Host &           host = TheHost();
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

void HideTop() {
    const WindowRef window = WindowFind(TheHost().focus);
    if (window && window->style == HOST_WINDOW_FULLSCREEN) SDL_HideWindow(window->sdl);
}

thread_local bool t_isHost;

void HostLoop() {
    Host & host = TheHost();
    t_isHost = true;
    {
        const bool            works = StartSdl();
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
            if (SDL_WaitEventTimeout(&event, IDLE_MILLISECONDS)) OnEvent(event);
        } else {
            std::unique_lock guard(host.lock);
            host.changed.wait(guard, [&] { return !host.work.empty(); });
        }
        if (s_hidesTop.exchange(false)) HideTop();
        DoWork();
        while (SDL_PollEvent(&event)) OnEvent(event);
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

bool WindowHostHasEvents() {
    const char * driver = SDL_GetCurrentVideoDriver();
    return std::strcmp(driver, "offscreen") != 0 && std::strcmp(driver, "dummy") != 0;
}

bool HostScreenExists() {
    bool exists = false;
    WindowHostRun([&] { exists = WindowHostHasEvents(); });
    return exists;
}

void HostWindowHideTop() { s_hidesTop = true; }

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
    Host &           host = TheHost();
    std::unique_lock guard(host.lock);
    if (!Start(guard)) return;
    host.work.push_back({std::move(work), nullptr});
    host.changed.notify_all();
    guard.unlock();
    Wake();
}

WindowPlace WindowReadPlace(const Window & window) {
    int           x, y, width, height;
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

// The mouse.

Coord2i HostMouseGetPosition() {
    Coord2i position = {};
    WindowHostRun([&] { SDL_GetGlobalMouseState(&position.x, &position.y); });
    return position;
}

void HostMouseSetPosition(Coord2i position) {
    WindowHostPost([=] { SDL_WarpMouseGlobal(position.x, position.y); });
}

void HostMouseShow(bool show) {
    WindowHostPost([=] {
        TheHost().isPointerHidden = !show;
        ShowPointer();
    });
}

void HostMouseCapture(HWindow window) {
    WindowHostPost([=] {
        Host & host = TheHost();
        if (host.capture == window) return;
        const WindowRef before = WindowFind(host.capture);
        host.capture = window;
        SDL_CaptureMouse(window ? SDL_TRUE : SDL_FALSE);
        if (before) Post(*before, WM_CAPTURECHANGED, 0, 0);
    });
}

void HostMouseClip(const HostRect * rect) {
    {
        Host &                host = TheHost();
        const std::lock_guard guard(host.lock);
        host.clip = rect ? *rect : HostRect{};
    }
    WindowHostPost(ApplyClip);
}

HostRect HostMouseGetClip() {
    Host &                host = TheHost();
    const std::lock_guard guard(host.lock);
    return host.clip.Width() ? host.clip : host.desktop;
}

HCursor HostCursorCreate(const u32 * argb, u32 width, u32 height, Coord2i hotspot) {
    SDL_Cursor * cursor = nullptr;
    WindowHostRun([&] {
        SDL_Surface * surface = SDL_CreateRGBSurfaceWithFormatFrom(
            const_cast<u32 *>(argb), static_cast<int>(width), static_cast<int>(height), 32,
            static_cast<int>(width * sizeof(u32)), SDL_PIXELFORMAT_ARGB8888);
        if (surface) cursor = SDL_CreateColorCursor(surface, hotspot.x, hotspot.y);
        SDL_FreeSurface(surface);
    });
    return cursor ? new HostCursorTag{cursor} : nullptr;
}

void HostCursorDestroy(HCursor cursor) {
    if (!cursor) return;
    WindowHostRun([&] {
        WindowForAll([&](Window & window) {
            if (window.cursor == cursor) window.cursor = nullptr;
        });
        ShowPointer();
        SDL_FreeCursor(cursor->sdl);
    });
    delete cursor;
}

void HostWindowSetCursor(HWindow handle, HCursor cursor) {
    WindowHostPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        window->hasCursor = true;
        window->cursor = cursor;
        ShowPointer();
    });
}

HWindow WindowFocus() { return TheHost().focus; }

bool HostWindowHasFocus(HWindow window) { return window && TheHost().focus == window; }
