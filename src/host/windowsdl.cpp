// The thread that owns SDL: its work, its events, and what depends on the moment: focus, pointer,
// text that is being composed.
#include "host/text.h"
#include "host/windowhost.h"
#include <algorithm>
#include <cstring>
#include <thread>

constexpr i32 WHEEL_STEP = 120;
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
    HCursor shown = nullptr;
    bool    isEditing = true;
};

Host & TheHost() {
    static Host & s_host = *new Host;
    return s_host;
}

// Events.

iptr PointIn(i32 x, i32 y) { return MessagePoint(x, y); }

void Post(Window & window, u32 message, uptr wparam, iptr lparam) {
    window.queue->Post({window.handle, message, wparam, lparam});
}

u32 HeldButtons() {
    const u32 buttons = SDL_GetMouseState(nullptr, nullptr);
    const u32 keys = SDL_GetModState();
    return (buttons & SDL_BUTTON_LMASK ? MK_LBUTTON : 0) | (buttons & SDL_BUTTON_RMASK ? MK_RBUTTON : 0) |
           (buttons & SDL_BUTTON_MMASK ? MK_MBUTTON : 0) | (buttons & SDL_BUTTON_X1MASK ? MK_XBUTTON1 : 0) |
           (buttons & SDL_BUTTON_X2MASK ? MK_XBUTTON2 : 0) | (keys & KMOD_SHIFT ? MK_SHIFT : 0) |
           (keys & KMOD_CTRL ? MK_CONTROL : 0);
}

// Alt alone makes a system key. The right one types characters on many layouts.
bool IsSystemKey(u32 modifiers) { return (modifiers & KMOD_LALT) && !(modifiers & KMOD_CTRL); }

void OnKey(Window & window, const SDL_KeyboardEvent & event) {
    const bool     down = event.type == SDL_KEYDOWN;
    const u32      key = KeyVirtual(event.keysym);
    const KeyPlace place = KeyPlaceOf(event.keysym.scancode);
    const u32      modifiers = event.keysym.mod;
    KeySetToggles(modifiers);
    if (!key) return;
    KeySetDown(key, down);
    const bool system =
        IsSystemKey(modifiers) || key == VK_F1 + 9 || (key == VK_MENU && !(modifiers & KMOD_CTRL));
    iptr lparam = 1 | iptr{place.scanCode} << KEY_SCAN_SHIFT;
    if (place.extended) lparam |= KEY_EXTENDED;
    if (modifiers & KMOD_ALT) lparam |= KEY_ALT_HELD;
    if (event.repeat || !down) lparam |= KEY_WAS_DOWN;
    if (!down) lparam |= KEY_RELEASED;
    const u32 message = down ? (system ? WM_SYSKEYDOWN : WM_KEYDOWN) : (system ? WM_SYSKEYUP : WM_KEYUP);
    Post(window, message, key, lparam);
    if (!down) return;

    // Characters that the text events leave out.
    char16_t character = KeyControlCharacter(key, modifiers & KMOD_CTRL);
    if (!character && IsSystemKey(modifiers) && event.keysym.sym >= ' ' && event.keysym.sym < 0x10000) {
        character = static_cast<char16_t>(event.keysym.sym);
    }
    const bool typed = !TheHost().isEditing && !(modifiers & (KMOD_CTRL | KMOD_ALT));
    if (!character && typed && event.keysym.sym >= ' ' && event.keysym.sym < 0x7F) {
        const bool upper = !(modifiers & KMOD_SHIFT) != !(modifiers & KMOD_CAPS);
        const bool letter = event.keysym.sym >= 'a' && event.keysym.sym <= 'z';
        character = static_cast<char16_t>(event.keysym.sym - (letter && upper ? 'a' - 'A' : 0));
    }
    if (character) Post(window, IsSystemKey(modifiers) ? WM_SYSCHAR : WM_CHAR, character, lparam);
}

void EndComposition(Window & window) {
    {
        const std::lock_guard guard(WindowLock());
        if (!window.isComposing) return;
        window.isComposing = false;
        window.composition = {};
    }
    Post(window, WM_IME_ENDCOMPOSITION, 0, 0);
}

void OnText(Window & window, const char * text) {
    if (IsSystemKey(SDL_GetModState())) return;  // came as WM_SYSCHAR with its key
    bool composed;
    {
        const std::lock_guard guard(WindowLock());
        composed = window.isComposing;
    }
    if (composed) Post(window, WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
    const char * end = text + std::strlen(text);
    while (text < end) {
        char16_t  units[2];
        const u32 count = TextPut(units, TextNext(&text, end));
        for (u32 i = 0; i < count; ++i) Post(window, WM_CHAR, units[i], 1);
    }
    EndComposition(window);
}

// SDL counts in code points, the program in UTF-16 units.
u32 UnitsOf(const char * text, i32 points) {
    const char * end = text + std::strlen(text);
    u32          units = 0;
    for (; points > 0 && text < end; --points) units += TextNext(&text, end) >= 0x10000 ? 2 : 1;
    return units;
}

void OnComposition(Window & window, const char * text, i32 start, i32 length) {
    if (!*text) {
        EndComposition(window);
        return;
    }
    bool begins;
    {
        const std::lock_guard guard(WindowLock());
        HostComposition &     composition = window.composition;
        begins = !window.isComposing;
        window.isComposing = true;
        composition.length = TextFromUtf8(composition.text, ArrayLength(composition.text), text);
        composition.targetStart = std::min(UnitsOf(text, start), composition.length);
        composition.cursor = std::min(UnitsOf(text, start + length), composition.length);
        composition.targetLength = composition.cursor - composition.targetStart;
    }
    if (begins) Post(window, WM_IME_STARTCOMPOSITION, 0, 0);
    Post(window, WM_IME_COMPOSITION, 0, GCS_COMPSTR | GCS_COMPATTR | GCS_COMPCLAUSE | GCS_CURSORPOS);
}

struct ButtonMessages {
    u32 down;
    u32 wparam;
};

void OnButton(Window & window, const SDL_MouseButtonEvent & event) {
    static constexpr ButtonMessages BUTTONS[] = {
        {WM_LBUTTONDOWN, 0}, {WM_MBUTTONDOWN, 0}, {WM_RBUTTONDOWN, 0},
        {WM_XBUTTONDOWN, 1}, {WM_XBUTTONDOWN, 2},
    };
    const u32 index = event.button - SDL_BUTTON_LEFT;
    if (index >= ArrayLength(BUTTONS)) return;
    const bool again = event.state == SDL_PRESSED && event.clicks && event.clicks % 2 == 0;
    const u32  message = BUTTONS[index].down + (event.state == SDL_RELEASED ? 1 : again ? 2 : 0);
    Post(window, message, BUTTONS[index].wparam << 16 | HeldButtons(), PointIn(event.x, event.y));
}

void OnMotion(Window & window, const SDL_MouseMotionEvent & event) {
    Post(window, WM_MOUSEMOVE, HeldButtons(), PointIn(event.x, event.y));
}

void OnWheel(Window & window, const SDL_MouseWheelEvent & event) {
    static f32 s_rest;  // fine wheels turn by parts of a step
    s_rest += event.preciseY * (event.direction == SDL_MOUSEWHEEL_FLIPPED ? -1.0f : 1.0f) * WHEEL_STEP;
    const i32 delta = static_cast<i32>(s_rest);
    s_rest -= static_cast<f32>(delta);
    if (!delta) return;
    int x, y;
    SDL_GetGlobalMouseState(&x, &y);
    const u32 turned = static_cast<u32>(delta & 0xFFFF) << 16;
    Post(window, WM_MOUSEWHEEL, turned | HeldButtons(), PointIn(x, y));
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
        EndComposition(*before);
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
    case SDL_DISPLAYEVENT: OnDisplayChange(); return;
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
    switch (event.type) {
    case SDL_WINDOWEVENT: OnWindow(*window, event.window); break;
    case SDL_KEYDOWN:
    case SDL_KEYUP: OnKey(*window, event.key); break;
    case SDL_TEXTINPUT: OnText(*window, event.text.text); break;
    case SDL_TEXTEDITING: OnComposition(*window, event.edit.text, event.edit.start, event.edit.length); break;
    case SDL_TEXTEDITING_EXT:
        OnComposition(*window, event.editExt.text, event.editExt.start, event.editExt.length);
        SDL_free(event.editExt.text);
        break;
    case SDL_MOUSEMOTION: OnMotion(*window, event.motion); break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP: OnButton(*window, event.button); break;
    case SDL_MOUSEWHEEL: OnWheel(*window, event.wheel); break;
    default: break;
    }
}

// After all events that have come: what is different now.
void AnnounceChanges() {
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
}

bool StartSdl() {
    SetHints();
    if (SDL_InitSubSystem(SDL_INIT_VIDEO)) return false;
    // What a window needs to be drawn by OpenGL later; depth and samples are the device's own.
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 0);
    SDL_GL_LoadLibrary(nullptr);  // once: else it goes and comes with each window
    TheHost().wakeEvent = SDL_RegisterEvents(1);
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

bool WindowHostHasEvents() { return std::strcmp(SDL_GetCurrentVideoDriver(), "offscreen") != 0; }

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
    int x, y, width, height;
    SDL_GetWindowPosition(window.sdl, &x, &y);
    SDL_GetWindowSize(window.sdl, &width, &height);
    return {{x, y, x + width, y + height}, window.isMinimized};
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

bool HostWindowHasFocus(HWindow window) { return window && TheHost().focus == window; }

// Keys.

void HostKeyPress(u32 key) {
    WindowHostPost([=] {
        const WindowRef window = WindowFind(TheHost().focus);
        const KeyPlace  place = KeyPlaceOf(KeyFromVirtual(key));
        const iptr lparam = 1 | iptr{place.scanCode} << KEY_SCAN_SHIFT | (place.extended ? KEY_EXTENDED : 0);
        if (window) Post(*window, WM_KEYDOWN, key, lparam);
    });
}

// The input method.

void HostImeEnable(HWindow, bool enable) {
    WindowHostPost([=] {
        TheHost().isEditing = enable;
        enable ? SDL_StartTextInput() : SDL_StopTextInput();
    });
}

void HostImeSetCaret(HWindow, const HostRect & rect) {
    WindowHostPost([=] {
        const SDL_Rect area = {rect.left, rect.top, rect.Width(), rect.Height()};
        SDL_SetTextInputRect(&area);
    });
}

void HostImeGetComposition(HWindow handle, HostComposition * composition) {
    const WindowRef       window = WindowFind(handle);
    const std::lock_guard guard(WindowLock());
    *composition = window ? window->composition : HostComposition{};
}

void HostImeFinish(HWindow handle, bool keep) {
    WindowHostPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        HostComposition composition;
        HostImeGetComposition(handle, &composition);
        SDL_ClearComposition();
        if (keep && composition.length) {
            Post(*window, WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
            for (u32 i = 0; i < composition.length; ++i) Post(*window, WM_CHAR, composition.text[i], 1);
        }
        EndComposition(*window);
    });
}
