// windowhost.h - between the windows that the program sees and the thread that owns SDL.
//
// All SDL calls run on that thread: other threads hand it work by WindowHostRun and wait. It writes
// a window's state, everybody reads it under the lock. When something happens, the thread compares
// what SDL says with what the owner was told last; only a difference becomes a message. So a change
// that a call has announced already does not come again.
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
    u32 period;
    u64 due;  // SDL's milliseconds
};

struct MessageQueue {  // one a thread
    std::mutex lock;
    std::condition_variable wake;
    std::deque<HostMessage> messages;
    std::vector<MessageTimer> timers;
    std::atomic<u32> waiting{0};  // messages and timers, so that polling costs nothing

    void Post(const HostMessage & message);
};

struct WindowBorders {
    i32 left, top, right, bottom;
    bool operator==(const WindowBorders &) const = default;
};

struct WindowPlace {  // what the owner knows
    HostRect client;
    bool minimized;
    WindowBorders borders;  // of the frame, as it was when there was one
    bool operator==(const WindowPlace &) const = default;
};

struct Window {
    HWindow handle;
    HostWindowProc proc;
    std::shared_ptr<MessageQueue> queue;  // of the owner
    void * data;
    HostWindowStyle style;
    bool closable;
    SDL_Window * sdl;

    // Written by the host's thread under WindowLock.
    WindowPlace place;
    bool visible;
    bool isMinimized;
    bool isMaximized;  // for a moment: the program is asked for full screen instead
    bool isTouched;    // something may have changed
    bool isEnding;
    bool hasCursor;  // false: the system's arrow
    HCursor cursor;
    bool confinesMouse;
    bool isComposing;
    HostComposition composition;

    // Where the client area is to be, asked before the window manager has said how wide the frame is.
    std::optional<Coord2i> wantedPosition;

    // The device that draws on it lets go before the window ends.
    void (*onDestroy)(void * param);
    void * onDestroyParam;

    void Post(u32 message, uptr wparam = 0, iptr lparam = 0) const {
        queue->Post({handle, message, wparam, lparam});
    }
};
using WindowRef = std::shared_ptr<Window>;

std::mutex & WindowLock();
WindowRef WindowFind(HWindow window);  // null: gone
WindowRef WindowFindBySdl(u32 id);     // on the host's thread
void WindowForEach(const std::function<void(Window &)> & proc);

// False when there is no screen at all; then the work has not run.
bool WindowHostRun(const std::function<void()> & work);
void WindowHostPost(std::function<void()> work);  // without waiting

void WindowHostTakeEvents();  // all that have come, on the host's thread
bool WindowHostHasEvents();   // false without a screen: nobody answers, work is all there is to wait for

// Runs on the host's thread: what SDL says of the window's place now.
WindowPlace WindowReadPlace(const Window & window);
void WindowSettle(Window & window);  // goes to its wanted position, once its frame is known

inline bool WindowHasFrame(const Window & window) {
    return window.style == HOST_WINDOW_FRAMED || window.style == HOST_WINDOW_DIALOG;
}

// Tells the owner what differs, at once on its own thread, else through its queue.
void WindowAnnounce(Window & window, const WindowPlace & before, const WindowPlace & now);
void WindowDeliver(Window & window, u32 message, uptr wparam, iptr lparam);

void WindowInput(Window & window, const SDL_Event & event);  // keys, text, mouse
void WindowInputEnd(Window & window);                        // it has lost the focus
HWindow WindowFocus();

// The pointer, on the host's thread.
void WindowPointerEnter(Window & window);
void WindowPointerLeave(Window & window);
void WindowPointerRelease(Window & window);  // it has lost the focus
void WindowPointerConfine();                 // anew: the focus or a window's size has changed

// For the device: called on the owner's thread before the window ends. Null: nobody.
void WindowSetOnDestroy(HWindow window, void (*proc)(void * param), void * param);

// Keys.
struct KeyPlace {
    u8 scanCode;  // of the PC keyboard's first set
    bool extended;
};
KeyPlace KeyPlaceOf(SDL_Scancode code);
SDL_Scancode KeyFromPlace(u32 scanCode);
u32 KeyVirtual(const SDL_Keysym & key);  // VK_...
SDL_Scancode KeyFromVirtual(u32 key);
std::string KeyText(const SDL_Keysym & key);       // what it types while SDL's text input is off
void KeyForgetAccent();                            // that waits for its letter there
char16_t KeyControlCharacter(u32 key, bool ctrl);  // what a key types that types no text; 0: nothing
void KeySetDown(u32 key, bool down);
void KeySetToggles(u32 modifiers);  // KMOD_...
