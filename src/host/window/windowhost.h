// windowhost.h - connects the windows of the program to the thread that owns SDL.
//
// All SDL calls run on that thread: other threads pass work to it by WindowThreadRun, and wait. It writes the state of
// windows; all threads read it under WindowLock. After an event, the thread compares SDL's state with the state that
// the owner was last notified of, and sends messages only for differences. So changes that a call has already
// reported are not sent again.
#pragma once
#include "host/window/window.h"
#include <SDL.h>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

struct MessageTimer {
    HWindow window;
    u32 id;
    u32 periodMs;
    u64 dueMs;  // on the monotonic clock
};

struct MessageQueue {  // one per thread
    std::mutex lock;
    std::condition_variable wake;
    std::deque<HostMessage> messages;
    std::vector<MessageTimer> timers;
    std::atomic<u32> pendingCount{0};  // number of messages and timers, to poll without the lock

    void Post(const HostMessage & message);
};

struct WindowBorders {
    i32 left, top, right, bottom;
    bool operator==(const WindowBorders &) const = default;
};

struct WindowPlacement {  // position and state that the owner was last notified of
    HostRect client;
    bool minimized;
    WindowBorders borders;  // widths of the frame; kept while the window has none
    bool operator==(const WindowPlacement &) const = default;
};

struct Window {
    HWindow handle;
    HostWindowProc proc;
    std::shared_ptr<MessageQueue> queue;  // queue of the owner's thread
    void * data;
    HostWindowStyle style;
    u32 refreshRate;  // of the monitor in full screen; 0: the desktop's
    bool closable;
    SDL_Window * sdl;

    // Written by the window thread under WindowLock.
    WindowPlacement placement;
    bool visible;
    bool isMinimized;
    bool isMaximized;  // only until the program switches to full screen instead
    bool needsUpdate;  // its state must be compared with `placement`
    bool isEnding;
    bool hasCursor;  // false: use the system's arrow
    HCursor cursor;
    bool confinesMouse;
    bool isComposing;
    HostComposition composition;

    // Requested position of the client area, until the window manager has reported the widths of the frame.
    std::optional<Coord2i> pendingPosition;

    // Called before the window is destroyed, so that the graphics device can release it.
    void (*onDestroy)(void * param);
    void * onDestroyParam;

    void Post(u32 message, uptr wparam = 0, iptr lparam = 0) const {
        queue->Post({handle, message, wparam, lparam});
    }
};
using WindowRef = std::shared_ptr<Window>;

// Whether a monitor may have another refresh rate than the desktop's. Without a lock, because crash handlers read it.
inline std::atomic<bool> g_isRefreshRateSwitched{false};

std::mutex & WindowLock();
WindowRef WindowFind(HWindow window);  // null: destroyed
WindowRef WindowFindBySdl(u32 id);     // window thread only
void WindowForEach(const std::function<void(Window &)> & proc);

// Runs the work on the window thread, and waits for it. False: there is no screen, and the work was not run.
bool WindowThreadRun(const std::function<void()> & work);
void WindowThreadPost(std::function<void()> work);  // does not wait

void WindowThreadHandleEvents();  // handles all pending events; window thread only
bool WindowThreadHasEvents();     // false: there is no screen, so no events will arrive
bool WindowWaylandIsUsed();       // without an X server in between; window thread only

// Reads the current placement from SDL. Host thread only.
WindowPlacement WindowReadPlacement(const Window & window);
void WindowApplyPendingPosition(Window & window);  // once the widths of the frame are known

inline bool WindowHasFrame(const Window & window) {
    return window.style == HOST_WINDOW_FRAMED || window.style == HOST_WINDOW_DIALOG;
}

// Notifies the owner of differences: directly on the owner's thread, otherwise through its queue.
void WindowNotifyPlacement(Window & window, const WindowPlacement & oldPlacement,
                           const WindowPlacement & newPlacement);
void WindowDeliver(Window & window, u32 message, uptr wparam, iptr lparam);

// Handles events of keyboard, text and mouse.
void WindowHandleInput(Window & window, const SDL_Event & event);
void WindowInputOnFocusLost(Window & window);  // ends the input when the window has lost the focus
HWindow WindowGetFocus();

// The pointer; window thread only.
void WindowPointerEnter(Window & window);
void WindowPointerLeave(Window & window);
void WindowPointerRelease(Window & window);  // releases the capture when the window has lost the focus
void WindowPointerUpdateConfinement();       // updates the confinement after a change of focus or size

// The procedure is called on the owner's thread before the window is destroyed. Null: none.
void WindowSetOnDestroy(HWindow window, void (*proc)(void * param), void * param);

// Keys.
struct KeyScanCode {
    u8 scanCode;  // scan code set 1 of the PC keyboard
    bool extended;
};
KeyScanCode ToKeyScanCode(SDL_Scancode code);
SDL_Scancode KeyFromScanCode(u32 scanCode);
u32 KeyGetVirtualKey(const SDL_Keysym & key);  // VK_...
SDL_Scancode KeyFromVirtualKey(u32 key);
std::string KeyGetTypedText(const SDL_Keysym & key);  // text typed by the key while SDL's text input is off
void KeyClearDeadKey();                               // discards a dead key that waits for its letter
char16_t KeyGetControlCharacter(u32 key, bool ctrl);  // control character typed by the key; 0: none
void KeySetDown(u32 key, bool down);
void KeySetToggles(u32 modifiers);  // KMOD_...
