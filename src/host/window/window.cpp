#include "host/window/window.h"
#include "host/media/builtinfont.h"
#include "host/system/text.h"
#include "host/system/thread.h"
#include "host/window/windowhost.h"
#include "host/window/windowx11.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unordered_map>
#include <utility>

// Messages.

static const std::shared_ptr<MessageQueue> & GetThreadQueue() {
    thread_local const std::shared_ptr<MessageQueue> t_queue = std::make_shared<MessageQueue>();
    return t_queue;
}

static u64 GetNowMs() {
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<u64>(std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
}

// Merges mouse movements that wait in the queue: a busy thread needs only the last position, or the total relative
// movement.
static bool MergeMouseMoves(HostMessage & queued, const HostMessage & next) {
    if (queued.message != next.message || queued.window != next.window) return false;
    if (next.message == WM_MOUSEMOVE) {
        queued = next;
        return true;
    }
    const i32 x = MessageX(queued.lparam) + MessageX(next.lparam);
    const i32 y = MessageY(queued.lparam) + MessageY(next.lparam);
    if (next.message != WM_MOTION || std::max(std::abs(x), std::abs(y)) > INT16_MAX) return false;
    queued.lparam = MessagePoint(x, y);
    return true;
}

void MessageQueue::Post(const HostMessage & message) {
    const std::lock_guard guard(lock);
    if (!messages.empty() && MergeMouseMoves(messages.back(), message)) return;
    messages.push_back(message);
    ++pendingCount;
    wake.notify_one();
}

// The timer that is overdue longest, or null. The queue's lock must be held.
static MessageTimer * FindDueTimer(MessageQueue & queue) {
    const u64 now = GetNowMs();
    MessageTimer * dueTimer = nullptr;
    for (MessageTimer & timer : queue.timers) {
        if (timer.dueMs <= now && (!dueTimer || timer.dueMs < dueTimer->dueMs)) dueTimer = &timer;
    }
    return dueTimer;
}

static bool TakeMessage(MessageQueue & queue, HostMessage * message) {
    if (!queue.messages.empty()) {
        *message = queue.messages.front();
        queue.messages.pop_front();
        --queue.pendingCount;
        return true;
    }
    MessageTimer * timer = FindDueTimer(queue);
    if (!timer) return false;
    timer->dueMs = GetNowMs() + timer->periodMs;
    *message = {timer->window, WM_TIMER, timer->id, 0};
    return true;
}

bool HostMessageIsPending() {
    MessageQueue & queue = *GetThreadQueue();
    if (!queue.pendingCount.load(std::memory_order_relaxed)) return false;
    const std::lock_guard guard(queue.lock);
    return !queue.messages.empty() || FindDueTimer(queue);
}

bool HostMessageTake(HostMessage * message) {
    MessageQueue & queue = *GetThreadQueue();
    if (!queue.pendingCount.load(std::memory_order_relaxed)) return false;
    const std::lock_guard guard(queue.lock);
    return TakeMessage(queue, message);
}

void HostMessageWait(HostMessage * message) {
    HostRunDeferred();
    MessageQueue & queue = *GetThreadQueue();
    std::unique_lock guard(queue.lock);
    while (!TakeMessage(queue, message)) {
        u64 nextDueMs = ~u64{0};
        for (const MessageTimer & timer : queue.timers) nextDueMs = std::min(nextDueMs, timer.dueMs);
        if (nextDueMs == ~u64{0}) {
            queue.wake.wait(guard);
        } else {
            const u64 now = GetNowMs();
            queue.wake.wait_for(guard, std::chrono::milliseconds(nextDueMs > now ? nextDueMs - now : 0));
        }
    }
}

// A queued WM_MOVE or WM_SIZE may be older than one that was already delivered directly: pass the current bounds.
static iptr GetCurrentBoundsLParam(const HostMessage & message) {
    const bool isSize = message.message == WM_SIZE && message.wparam == SIZE_RESTORED;
    if (!isSize && message.message != WM_MOVE) return message.lparam;
    const HostRect client = HostWindowGetClient(message.window);
    return isSize ? MessagePoint(client.Width(), client.Height()) : MessagePoint(client.left, client.top);
}

iptr HostMessageDispatch(const HostMessage & message) {
    const WindowRef window = WindowFind(message.window);
    if (!window) return 0;
    return window->proc(message.window, message.message, message.wparam, GetCurrentBoundsLParam(message));
}

void HostMessagePost(HWindow handle, u32 message, uptr wparam, iptr lparam) {
    if (const WindowRef window = WindowFind(handle)) window->Post(message, wparam, lparam);
}

iptr HostMessageSend(HWindow handle, u32 message, uptr wparam, iptr lparam) {
    const WindowRef window = WindowFind(handle);
    if (!window || !VERIFY(window->queue == GetThreadQueue())) return 0;
    return window->proc(handle, message, wparam, lparam);
}

void HostMessagePostQuit(u32 exitCode) { GetThreadQueue()->Post({nullptr, WM_QUIT, exitCode, 0}); }

void HostTimerSet(HWindow handle, u32 id, u32 milliseconds) {
    const WindowRef window = WindowFind(handle);
    if (!window) return;
    MessageQueue & queue = *window->queue;
    const std::lock_guard guard(queue.lock);
    queue.pendingCount -= static_cast<u32>(std::erase_if(
        queue.timers, [&](const MessageTimer & timer) { return timer.window == handle && timer.id == id; }));
    if (!milliseconds) return;
    queue.timers.push_back({handle, id, milliseconds, GetNowMs() + milliseconds});
    ++queue.pendingCount;
    queue.wake.notify_one();
}

// Windows. The table is never destroyed, because the window thread runs until the process ends.

struct WindowTable {
    std::mutex lock;
    std::unordered_map<HWindow, WindowRef> windows;
    uptr lastHandle = 0;
};
static WindowTable & GetWindowTable() {
    static WindowTable & s_table = *new WindowTable;
    return s_table;
}

std::mutex & WindowLock() { return GetWindowTable().lock; }

WindowRef WindowFind(HWindow window) {
    const std::lock_guard guard(WindowLock());
    const auto entry = GetWindowTable().windows.find(window);
    return entry == GetWindowTable().windows.end() ? nullptr : entry->second;
}

WindowRef WindowFindBySdl(u32 id) {
    const std::lock_guard guard(WindowLock());
    for (const auto & [handle, window] : GetWindowTable().windows) {
        if (window->sdl && SDL_GetWindowID(window->sdl) == id) return window;
    }
    return nullptr;
}

void WindowForEach(const std::function<void(Window &)> & proc) {
    std::vector<WindowRef> windows;
    {
        const std::lock_guard guard(WindowLock());
        for (const auto & [handle, window] : GetWindowTable().windows) windows.push_back(window);
    }
    for (const WindowRef & window : windows) proc(*window);
}

void WindowDeliver(Window & window, u32 message, uptr wparam, iptr lparam) {
    if (window.queue == GetThreadQueue()) {
        window.proc(window.handle, message, wparam, lparam);
    } else {
        window.Post(message, wparam, lparam);
    }
}

void WindowNotifyPlacement(Window & window, const WindowPlacement & oldPlacement,
                           const WindowPlacement & newPlacement) {
    const HostRect & client = newPlacement.client;
    const HostRect & previous = oldPlacement.client;
    if (newPlacement.minimized) {
        if (!oldPlacement.minimized) WindowDeliver(window, WM_SIZE, SIZE_MINIMIZED, 0);
        return;
    }
    if (client.left != previous.left || client.top != previous.top) {
        WindowDeliver(window, WM_MOVE, 0, MessagePoint(client.left, client.top));
    }
    const bool hasNewSize = client.Width() != previous.Width() || client.Height() != previous.Height();
    if (hasNewSize || oldPlacement.minimized) {
        WindowDeliver(window, WM_SIZE, SIZE_RESTORED, MessagePoint(client.Width(), client.Height()));
    }
}

// Runs the change on the window thread, and notifies the owner of the result.
template <class Change>
static void ChangeWindow(HWindow handle, Change change) {
    const WindowRef window = WindowFind(handle);
    if (!window) return;
    WindowPlacement oldPlacement = {};
    WindowPlacement newPlacement = {};
    WindowThreadRun([&] {
        oldPlacement = window->placement;
        if (!window->sdl) return;
        change(*window);
        newPlacement = WindowReadPlacement(*window);
        {
            const std::lock_guard guard(WindowLock());
            window->placement = newPlacement;
        }
        if (window->confinesMouse) WindowPointerUpdateConfinement();
    });
    if (window->sdl) WindowNotifyPlacement(*window, oldPlacement, newPlacement);
}

static std::string ToUtf8(const char16_t * text) {
    const usize length = std::char_traits<char16_t>::length(text);
    std::string result(length * 3 + 1, '\0');
    result.resize(TextToUtf8(result.data(), static_cast<u32>(result.size()), text));
    return result;
}

static void ApplyStyle(Window & window) {
    const bool isFullscreen = window.style == HOST_WINDOW_FULLSCREEN;
    SDL_SetWindowFullscreen(window.sdl, isFullscreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    if (!isFullscreen) {
        SDL_SetWindowBordered(window.sdl, window.style == HOST_WINDOW_PLAIN ? SDL_FALSE : SDL_TRUE);
        SDL_SetWindowResizable(window.sdl, window.style == HOST_WINDOW_FRAMED ? SDL_TRUE : SDL_FALSE);
        return;
    }
    if (WindowWaylandIsUsed()) {  // Weston would shift the window by the width of its hidden frame
        SDL_SetWindowBordered(window.sdl, SDL_FALSE);
        return;
    }
    // Without a window manager, SDL does not enlarge the window.
    SDL_Rect monitor;
    int width, height;
    const int display = SDL_GetWindowDisplayIndex(window.sdl);
    SDL_GetWindowSize(window.sdl, &width, &height);
    if (SDL_GetDisplayBounds(std::max(display, 0), &monitor) || (width == monitor.w && height == monitor.h))
        return;
    SDL_SetWindowFullscreen(window.sdl, 0);
    SDL_SetWindowBordered(window.sdl, SDL_FALSE);
    SDL_SetWindowPosition(window.sdl, monitor.x, monitor.y);
    SDL_SetWindowSize(window.sdl, monitor.w, monitor.h);
}

// If the monitor cannot do it, it keeps the desktop's refresh rate.
static void ApplyRefreshRate(Window & window) {
    // Without a window manager, it is no full-screen window for SDL.
    if (!window.refreshRate || !(SDL_GetWindowFlags(window.sdl) & SDL_WINDOW_FULLSCREEN)) return;
    const int display = std::max(SDL_GetWindowDisplayIndex(window.sdl), 0);
    SDL_DisplayMode mode, closest;
    SDL_Rect monitor;
    if (SDL_GetDesktopDisplayMode(display, &mode) || SDL_GetDisplayBounds(display, &monitor)) return;
    mode.refresh_rate = static_cast<int>(window.refreshRate);
    if (!SDL_GetClosestDisplayMode(display, &mode, &closest) || closest.w != mode.w || closest.h != mode.h ||
        closest.refresh_rate != mode.refresh_rate)
        return;
    // SDL shrinks the X server's screen to the monitor's size, and a monitor outside of it stays switched off.
    if (monitor.x || monitor.y) return;
    SDL_SetWindowDisplayMode(window.sdl, &closest);
    if (SDL_SetWindowFullscreen(window.sdl, SDL_WINDOW_FULLSCREEN)) WindowX11RestoreMonitors();
}

static WindowBorders GetBorders(const Window & window) {
    return WindowHasFrame(window) ? window.placement.borders : WindowBorders{};
}

// Requests only differences, because window managers respond slowly. While a window is being restored from its icon,
// they also report a wrong position.
static void ApplyFrame(Window & window, const HostRect & frame) {
    const WindowBorders borders = GetBorders(window);
    const HostRect currentClient = WindowReadPlacement(window).client;
    const HostRect client = {frame.left + borders.left, frame.top + borders.top, frame.right - borders.right,
                             frame.bottom - borders.bottom};
    const int width = std::max(client.Width(), 1);
    int height = std::max(client.Height(), 1);
    // Leaves a tenth of the monitor for panels and the title bar, whose heights Wayland does not report.
    if (window.style == HOST_WINDOW_FRAMED && WindowWaylandIsUsed())
        height = std::min(height, HostMonitorFromWindow(window.handle).rect.Height() * 9 / 10);
    if (window.style == HOST_WINDOW_FRAMED && !borders.top && !window.pendingPosition)
        window.pendingPosition = {client.left, client.top};
    if (currentClient.left != client.left || currentClient.top != client.top)
        SDL_SetWindowPosition(window.sdl, client.left, client.top);
    if (currentClient.Width() != width || currentClient.Height() != height)
        SDL_SetWindowSize(window.sdl, width, height);
}

// When a window gets its frame, the window manager places the corner of the frame where the client area was. Without
// this correction, a window with a saved position would move down with each start.
void WindowApplyPendingPosition(Window & window) {
    if (!window.pendingPosition || !window.visible || window.style != HOST_WINDOW_FRAMED) return;
    const WindowBorders borders = WindowReadPlacement(window).borders;
    if (!borders.top) return;
    const Coord2i requested = *std::exchange(window.pendingPosition, std::nullopt);
    const HostRect workArea = HostMonitorFromWindow(window.handle).workArea;
    SDL_SetWindowPosition(window.sdl, requested.x, std::max(requested.y, workArea.top + borders.top));
}

// Draws the window's icon: the first letter of the program's name.
static void SetIcon(SDL_Window * window) {
    constexpr int ICON_SIZE = 64;
    constexpr u32 BACKGROUND_COLOR = 0xFF1C2B3A, LETTER_COLOR = 0xF2D9A0;
    const char * name = SDL_GetHint(SDL_HINT_APP_NAME);
    if (!name || !*name) return;
    const char16_t letter = static_cast<u8>(*name);
    const HostFont font = HostFontForLine(HOST_FONT_SANS_BOLD, ICON_SIZE);
    const i32 x = (ICON_SIZE - static_cast<i32>(HostFontGetWidth(font, &letter, 1))) / 2;
    u8 coverage[ICON_SIZE * ICON_SIZE] = {};
    HostFontDraw(font, &letter, 1, x, HostFontGetLineMetrics(font).ascent,
                 {coverage, ICON_SIZE, ICON_SIZE, ICON_SIZE});
    u32 pixels[ICON_SIZE * ICON_SIZE];
    std::transform(std::begin(coverage), std::end(coverage), pixels,
                   [](u8 covered) { return u32{covered} << 24 | LETTER_COLOR; });
    SDL_Surface * letterImage = SDL_CreateRGBSurfaceWithFormatFrom(
        pixels, ICON_SIZE, ICON_SIZE, 32, ICON_SIZE * sizeof *pixels, SDL_PIXELFORMAT_ARGB8888);
    SDL_Surface * icon =
        SDL_CreateRGBSurfaceWithFormat(0, ICON_SIZE, ICON_SIZE, 32, SDL_PIXELFORMAT_ARGB8888);
    if (letterImage && icon && !SDL_FillRect(icon, nullptr, BACKGROUND_COLOR) &&
        !SDL_BlitSurface(letterImage, nullptr, icon, nullptr))
        SDL_SetWindowIcon(window, icon);
    SDL_FreeSurface(letterImage);
    SDL_FreeSurface(icon);
}

static SDL_Window * CreateSdlWindow(const HostWindowDesc & desc) {
    const HostRect & frame = desc.frame;
    const std::string title = ToUtf8(desc.title ? desc.title : u"");
    const int width = std::max(frame.Width(), 1);
    const int height = std::max(frame.Height(), 1);
    const u32 openGlFlag = desc.style == HOST_WINDOW_DIALOG ? 0 : SDL_WINDOW_OPENGL;
    SDL_Window * window =
        SDL_CreateWindow(title.c_str(), frame.left, frame.top, width, height, SDL_WINDOW_HIDDEN | openGlFlag);
    // Without OpenGL there is no graphics device, but a window can still show the error.
    if (!window)
        window = SDL_CreateWindow(title.c_str(), frame.left, frame.top, width, height, SDL_WINDOW_HIDDEN);
    if (window) SetIcon(window);
    return window;
}

HWindow HostWindowCreate(const HostWindowDesc & desc) {
    const WindowRef window = std::make_shared<Window>();
    window->proc = desc.proc;
    window->queue = GetThreadQueue();
    window->data = desc.param;
    window->style = desc.style;
    window->closable = desc.closable;
    WindowThreadRun([&] {
        window->sdl = CreateSdlWindow(desc);
        if (!window->sdl) return;
        ApplyStyle(*window);
        window->placement = WindowReadPlacement(*window);
        const std::lock_guard guard(WindowLock());
        window->handle = reinterpret_cast<HWindow>(++GetWindowTable().lastHandle);
        GetWindowTable().windows[window->handle] = window;
    });
    if (!window->sdl) return nullptr;
    const HostRect client = window->placement.client;
    window->proc(window->handle, WM_CREATE, 0, reinterpret_cast<iptr>(desc.param));
    window->proc(window->handle, WM_MOVE, 0, MessagePoint(client.left, client.top));
    window->proc(window->handle, WM_SIZE, SIZE_RESTORED, MessagePoint(client.Width(), client.Height()));
    if (desc.visible) HostWindowShow(window->handle, true);
    return HostWindowExists(window->handle) ? window->handle : nullptr;
}

void HostWindowDestroy(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    if (!window) return;
    if (window->queue != GetThreadQueue()) {  // only the owner's thread can destroy it
        window->Post(WM_SYSCOMMAND, SC_CLOSE);
        return;
    }
    {
        const std::lock_guard guard(WindowLock());
        if (window->isEnding) return;
        window->isEnding = true;
    }
    window->proc(handle, WM_DESTROY, 0, 0);
    if (window->onDestroy) window->onDestroy(window->onDestroyParam);
    {
        MessageQueue & queue = *window->queue;
        const std::lock_guard guard(queue.lock);
        const auto belongsToWindow = [handle](const auto & item) { return item.window == handle; };
        queue.pendingCount -= static_cast<u32>(std::erase_if(queue.timers, belongsToWindow));
        queue.pendingCount -= static_cast<u32>(std::erase_if(queue.messages, belongsToWindow));
    }
    WindowThreadRun([&] {
        {
            const std::lock_guard guard(WindowLock());
            GetWindowTable().windows.erase(handle);
        }
        SDL_DestroyWindow(window->sdl);
        window->sdl = nullptr;
    });
}

bool HostWindowExists(HWindow window) { return WindowFind(window) != nullptr; }

iptr HostWindowDefaultProc(HWindow window, u32 message, uptr wparam, iptr lparam) {
    switch (message) {
    case WM_CLOSE: HostWindowDestroy(window); return 0;
    case WM_SYSCHAR:
        if (lparam & KEY_WAS_DOWN) return 0;  // ignores repeats of a held key
        return HostMessageSend(window, WM_SYSCOMMAND, SC_KEYMENU, static_cast<iptr>(wparam));
    case WM_SYSKEYDOWN:
        if (wparam == VK_F1 + 3)  // Alt+F4
            HostMessageSend(window, WM_SYSCOMMAND, SC_CLOSE, 0);
        return 0;
    case WM_SYSCOMMAND:
        if (wparam == SC_CLOSE) HostMessageSend(window, WM_CLOSE, 0, 0);
        if (wparam == SC_MINIMIZE) HostWindowMinimize(window);
        if (wparam == SC_RESTORE) HostWindowRestore(window);
        return 0;
    default: return 0;
    }
}

void * HostWindowGetData(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    return window ? window->data : nullptr;
}

HostRect HostWindowGetClient(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    const std::lock_guard guard(WindowLock());
    return window ? window->placement.client : HostRect{};
}

HostRect HostWindowGetFrame(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    if (!window) return {};
    const std::lock_guard guard(WindowLock());
    const HostRect & client = window->placement.client;
    const WindowBorders borders = GetBorders(*window);
    return {client.left - borders.left, client.top - borders.top, client.right + borders.right,
            client.bottom + borders.bottom};
}

void HostWindowMove(HWindow handle, const HostRect & frame) {
    ChangeWindow(handle, [&](Window & window) {
        if (window.style != HOST_WINDOW_FULLSCREEN) return ApplyFrame(window, frame);
        // Selects the monitor on which the window will appear.
        if (!window.visible) SDL_SetWindowPosition(window.sdl, frame.left, frame.top);
    });
}

// Waits until the window manager has carried out a request, or the timeout: some never do. The next request must not
// overtake it.
static void WaitForWindowManager(u64 timeoutMs, const std::function<bool()> & isDone) {
    if (!WindowThreadHasEvents()) return;
    for (const u64 end = GetNowMs() + timeoutMs; GetNowMs() < end; SDL_Delay(1)) {
        SDL_PumpEvents();
        if (isDone()) return;
    }
}

// SDL positions a window using the frame widths that were last reported. So wait until a frame that is being added or
// removed has been reported. Window managers without frames never report one.
static void WaitForFrame(const Window & window) {
    constexpr u64 TIMEOUT_MS = 3000;
    if (!window.visible || !window.placement.borders.top || window.style == HOST_WINDOW_FULLSCREEN) return;
    WaitForWindowManager(TIMEOUT_MS, [&] {
        int top = 0;
        SDL_GetWindowBordersSize(window.sdl, &top, nullptr, nullptr, nullptr);
        return (top != 0) == WindowHasFrame(window);
    });
}

void HostWindowSetStyle(HWindow handle, HostWindowStyle style) {
    ChangeWindow(handle, [&](Window & window) {
        // On Wayland, the desktop's panels would cover a plain window, or push its lower edge off the screen.
        if (style == HOST_WINDOW_PLAIN && WindowWaylandIsUsed()) style = HOST_WINDOW_FULLSCREEN;
        if (window.style == style) return;
        window.style = style;
        window.refreshRate = 0;
        g_isRefreshRateSwitched = false;
        window.isMaximized = false;
        ApplyStyle(window);
        WaitForFrame(window);
    });
}

void HostWindowSetRefreshRate(HWindow handle, u32 refreshRate) {
    ChangeWindow(handle, [&](Window & window) {
        if (window.refreshRate == refreshRate || !WindowX11IsUsed())
            return;  // elsewhere, only desktops switch it
        // SDL reports failures only if the monitor has the desktop's mode.
        if (window.refreshRate) SDL_SetWindowFullscreen(window.sdl, SDL_WINDOW_FULLSCREEN_DESKTOP);
        window.refreshRate = refreshRate;
        g_isRefreshRateSwitched = refreshRate != 0;
        if (window.visible) ApplyRefreshRate(window);
    });
}

void HostWindowSetMinSize(HWindow handle, u32 width, u32 height) {
    ChangeWindow(handle, [&](Window & window) {
        SDL_SetWindowMinimumSize(window.sdl, static_cast<int>(width), static_cast<int>(height));
    });
}

void HostWindowSetTitle(HWindow handle, const char16_t * title) {
    const std::string text = ToUtf8(title);
    ChangeWindow(handle, [&](Window & window) { SDL_SetWindowTitle(window.sdl, text.c_str()); });
}

void HostWindowShow(HWindow handle, bool show) {
    ChangeWindow(handle, [&](Window & window) {
        if (window.visible == show) return;
        show ? SDL_ShowWindow(window.sdl) : SDL_HideWindow(window.sdl);
        if (show && window.style == HOST_WINDOW_FULLSCREEN) {
            ApplyStyle(window);
            ApplyRefreshRate(window);
        }
        const std::lock_guard guard(WindowLock());
        window.visible = show;
    });
}

static constexpr u64 MINIMIZE_TIMEOUT_MS = 200;

void HostWindowMinimize(HWindow handle) {
    ChangeWindow(handle, [&](Window & window) {
        SDL_MinimizeWindow(window.sdl);
        WaitForWindowManager(MINIMIZE_TIMEOUT_MS,
                             [&] { return SDL_GetWindowFlags(window.sdl) & SDL_WINDOW_MINIMIZED; });
        // Some window managers cannot minimise. The window then stays visible, and counts as not minimised.
        window.isMinimized =
            !WindowThreadHasEvents() || SDL_GetWindowFlags(window.sdl) & SDL_WINDOW_MINIMIZED;
    });
}

void HostWindowRestore(HWindow handle) {
    ChangeWindow(handle, [&](Window & window) {
        SDL_RestoreWindow(window.sdl);
        // Also cancels a minimise request that the window manager has not handled yet.
        SDL_RaiseWindow(window.sdl);
        // Undoes a minimise request that the window manager has handled before SDL noticed it.
        WaitForWindowManager(MINIMIZE_TIMEOUT_MS, [&] {
            const bool isMinimized = SDL_GetWindowFlags(window.sdl) & SDL_WINDOW_MINIMIZED;
            if (isMinimized) SDL_RestoreWindow(window.sdl);
            return !isMinimized;
        });
        window.isMinimized = false;
    });
    HostWindowShow(handle, true);
}

void HostWindowActivate(HWindow handle) {
    ChangeWindow(handle, [&](Window & window) { SDL_RaiseWindow(window.sdl); });
}

bool HostWindowIsMinimized(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    const std::lock_guard guard(WindowLock());
    return window && window->placement.minimized;
}

void HostWindowDraw(HWindow handle, const u8 * pixels, u32 width, u32 height, u32 pitch) {
    const WindowRef window = WindowFind(handle);
    if (!window) return;
    WindowThreadRun([&] {
        SDL_Surface * image = SDL_CreateRGBSurfaceWithFormatFrom(
            const_cast<u8 *>(pixels), static_cast<int>(width), static_cast<int>(height), 24,
            static_cast<int>(pitch), SDL_PIXELFORMAT_BGR24);
        SDL_Surface * windowSurface = window->sdl ? SDL_GetWindowSurface(window->sdl) : nullptr;
        if (image && windowSurface && !SDL_BlitScaled(image, nullptr, windowSurface, nullptr))
            SDL_UpdateWindowSurface(window->sdl);
        SDL_FreeSurface(image);
    });
}

void WindowSetOnDestroy(HWindow handle, void (*proc)(void * param), void * param) {
    const WindowRef window = WindowFind(handle);
    if (!window) return;
    window->onDestroy = proc;
    window->onDestroyParam = param;
}

// Monitors.

static HostRect ToHostRect(const SDL_Rect & rect) {
    return {rect.x, rect.y, rect.x + rect.w, rect.y + rect.h};
}

constexpr int NO_DISPLAY = -1;
constexpr int PRIMARY_DISPLAY = 0;

static HostMonitor ReadMonitor(int display) {
    constexpr HostRect DEFAULT_AREA = {0, 0, 1024, 768};
    HostMonitor monitor = {.id = 1, .rect = DEFAULT_AREA, .workArea = DEFAULT_AREA, .refreshRate = 0};
    SDL_Rect rect;
    if (display < 0 || SDL_GetDisplayBounds(display, &rect)) return monitor;
    monitor.id = static_cast<u32>(display) + 1;
    monitor.rect = monitor.workArea = ToHostRect(rect);
    if (!SDL_GetDisplayUsableBounds(display, &rect) && rect.w > 0 && rect.h > 0)
        monitor.workArea = ToHostRect(rect);
    SDL_DisplayMode mode;
    if (!SDL_GetCurrentDisplayMode(display, &mode)) monitor.refreshRate = static_cast<u32>(mode.refresh_rate);
    return monitor;
}

HostMonitor HostMonitorPrimary() {
    HostMonitor monitor = ReadMonitor(NO_DISPLAY);
    WindowThreadRun([&] { monitor = ReadMonitor(PRIMARY_DISPLAY); });
    return monitor;
}

HostMonitor HostMonitorFromWindow(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    if (!window) return HostMonitorPrimary();
    HostMonitor monitor = ReadMonitor(NO_DISPLAY);
    WindowThreadRun([&] {
        monitor = ReadMonitor(window->sdl ? std::max(SDL_GetWindowDisplayIndex(window->sdl), 0) : 0);
    });
    return monitor;
}

HostMonitor HostMonitorFromRect(const HostRect & rect) {
    const SDL_Rect area = {rect.left, rect.top, std::max(rect.Width(), 1), std::max(rect.Height(), 1)};
    HostMonitor monitor = ReadMonitor(NO_DISPLAY);
    WindowThreadRun([&] { monitor = ReadMonitor(std::max(SDL_GetRectDisplayIndex(&area), 0)); });
    return monitor;
}

// The clipboard.

static bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }

u32 HostClipboardGetText(char16_t * text, u32 capacity) {
    std::u16string clipboardText;
    WindowThreadRun([&] {
        char * utf8Text = SDL_GetClipboardText();
        const char * cursor = utf8Text ? utf8Text : "";
        const char * end = cursor + std::strlen(cursor);
        while (cursor < end) {
            char16_t units[2];
            clipboardText.append(units, TextWriteCodePoint(units, TextReadCodePoint(&cursor, end)));
        }
        SDL_free(utf8Text);
    });
    if (capacity) {
        usize fitChars = std::min<usize>(clipboardText.size(), capacity - 1);
        // Do not split a surrogate pair.
        if (fitChars < clipboardText.size() && fitChars && IsHighSurrogate(clipboardText[fitChars - 1]))
            --fitChars;
        std::memcpy(text, clipboardText.data(), fitChars * sizeof *text);
        text[fitChars] = 0;
    }
    return static_cast<u32>(clipboardText.size());
}

void HostClipboardSetText(const char16_t * text) {
    const std::string utf8Text = ToUtf8(text);
    WindowThreadRun([&] { SDL_SetClipboardText(utf8Text.c_str()); });
}
