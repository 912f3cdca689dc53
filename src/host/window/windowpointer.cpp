// The mouse pointer: its cursor, capture, lock and confinement. Only the window with the focus can hold the pointer.
#include "host/window/windowhost.h"

struct HostCursorTag {
    SDL_Cursor * sdl;
};

// Used by the window thread only.
static HWindow s_hoveredWindow;  // the window under the pointer
static HWindow s_capturingWindow;
static HCursor s_currentCursor;
static Coord2i s_positionBeforeLock;

// Cursor.

static void UpdateCursor() {
    const WindowRef window = WindowFind(s_hoveredWindow);
    const bool hasOwnCursor = window && window->hasCursor;
    const HCursor cursor = hasOwnCursor ? window->cursor : nullptr;
    if (cursor != s_currentCursor) SDL_SetCursor(cursor ? cursor->sdl : SDL_GetDefaultCursor());
    s_currentCursor = cursor;
    SDL_ShowCursor(!hasOwnCursor || cursor ? SDL_ENABLE : SDL_DISABLE);
}

void WindowPointerEnter(Window & window) {
    s_hoveredWindow = window.handle;
    UpdateCursor();
}

void WindowPointerLeave(Window & window) {
    if (s_hoveredWindow == window.handle) s_hoveredWindow = nullptr;
    window.Post(WM_MOUSELEAVE);
}

HCursor HostCursorCreate(const u32 * argb, u32 width, u32 height, Coord2i hotspot) {
    SDL_Cursor * cursor = nullptr;
    WindowThreadRun([&] {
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
    WindowThreadRun([&] {
        WindowForEach([&](Window & window) {
            if (window.cursor == cursor) window.cursor = nullptr;
        });
        UpdateCursor();
        SDL_FreeCursor(cursor->sdl);
    });
    delete cursor;
}

void HostWindowSetCursor(HWindow handle, HCursor cursor) {
    WindowThreadPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        window->hasCursor = true;
        window->cursor = cursor;
        UpdateCursor();
    });
}

// Capture, lock and confinement.

Coord2i HostMouseGetPosition() {
    Coord2i position = {};
    WindowThreadRun([&] { SDL_GetGlobalMouseState(&position.x, &position.y); });
    return position;
}

// A window that releases the capture itself gets no WM_CAPTURECHANGED: it is queued and could arrive during the next
// drag.
void HostMouseCapture(HWindow window) {
    WindowThreadPost([=] {
        if (s_capturingWindow == window) return;
        // A window that releases the capture itself gets no message.
        if (window) HostMessagePost(s_capturingWindow, WM_CAPTURECHANGED, 0, 0);
        s_capturingWindow = window;
        SDL_CaptureMouse(window ? SDL_TRUE : SDL_FALSE);
    });
}

void WindowPointerRelease(Window & window) {
    if (s_capturingWindow != window.handle) return;
    s_capturingWindow = nullptr;
    SDL_CaptureMouse(SDL_FALSE);  // otherwise SDL captures the mouse again when the focus returns
    window.Post(WM_CAPTURECHANGED);
}

void HostMouseLock(bool isLocked) {
    WindowThreadPost([=] {
        if (isLocked == !!SDL_GetRelativeMouseMode()) return;
        if (isLocked) s_positionBeforeLock = HostMouseGetPosition();
        SDL_SetRelativeMouseMode(isLocked ? SDL_TRUE : SDL_FALSE);
        if (!isLocked) SDL_WarpMouseGlobal(s_positionBeforeLock.x, s_positionBeforeLock.y);
    });
}

void WindowPointerUpdateConfinement() {
    WindowForEach([](Window & window) {
        if (!window.sdl) return;
        const SDL_Rect clientArea = {0, 0, window.placement.client.Width(), window.placement.client.Height()};
        const bool isConfined = window.confinesMouse && window.handle == WindowGetFocus();
        SDL_SetWindowMouseRect(window.sdl, isConfined ? &clientArea : nullptr);
    });
}

void HostWindowConfineMouse(HWindow handle, bool isConfined) {
    WindowThreadPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        window->confinesMouse = isConfined;
        WindowPointerUpdateConfinement();
    });
}
