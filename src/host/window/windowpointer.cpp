// The pointer: how it looks, and who may hold it. Only the window with the focus ever does.
#include "host/window/windowhost.h"

struct HostCursorTag {
    SDL_Cursor * sdl;
};

// Only the host's thread uses these.
static HWindow s_below;  // the window below the pointer
static HWindow s_capture;
static HCursor s_shown;
static Coord2i s_beforeLock;

// Its look.

static void ShowPointer() {
    const WindowRef window = WindowFind(s_below);
    const bool isOwn = window && window->hasCursor;
    const HCursor wanted = isOwn ? window->cursor : nullptr;
    if (wanted != s_shown) SDL_SetCursor(wanted ? wanted->sdl : SDL_GetDefaultCursor());
    s_shown = wanted;
    SDL_ShowCursor(!isOwn || wanted ? SDL_ENABLE : SDL_DISABLE);
}

void WindowPointerEnter(Window & window) {
    s_below = window.handle;
    ShowPointer();
}

void WindowPointerLeave(Window & window) {
    if (s_below == window.handle) s_below = nullptr;
    window.Post(WM_MOUSELEAVE);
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
        WindowForEach([&](Window & window) {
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

// Who holds it.

Coord2i HostMouseGetPosition() {
    Coord2i position = {};
    WindowHostRun([&] { SDL_GetGlobalMouseState(&position.x, &position.y); });
    return position;
}

// Who lets go himself is not told: the message would come late, maybe in the middle of his next drag.
void HostMouseCapture(HWindow window) {
    WindowHostPost([=] {
        if (s_capture == window) return;
        if (window) HostMessagePost(s_capture, WM_CAPTURECHANGED, 0, 0);
        s_capture = window;
        SDL_CaptureMouse(window ? SDL_TRUE : SDL_FALSE);
    });
}

void WindowPointerRelease(Window & window) {
    if (s_capture != window.handle) return;
    s_capture = nullptr;
    SDL_CaptureMouse(SDL_FALSE);  // else SDL takes it again when the focus is back
    window.Post(WM_CAPTURECHANGED);
}

void HostMouseLock(bool lock) {
    WindowHostPost([=] {
        if (lock == !!SDL_GetRelativeMouseMode()) return;
        if (lock) s_beforeLock = HostMouseGetPosition();
        SDL_SetRelativeMouseMode(lock ? SDL_TRUE : SDL_FALSE);
        if (!lock) SDL_WarpMouseGlobal(s_beforeLock.x, s_beforeLock.y);
    });
}

void WindowPointerConfine() {
    WindowForEach([](Window & window) {
        if (!window.sdl) return;
        const SDL_Rect all = {0, 0, window.place.client.Width(), window.place.client.Height()};
        const bool holds = window.confinesMouse && window.handle == WindowFocus();
        SDL_SetWindowMouseRect(window.sdl, holds ? &all : nullptr);
    });
}

void HostWindowConfineMouse(HWindow handle, bool confine) {
    WindowHostPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        window->confinesMouse = confine;
        WindowPointerConfine();
    });
}
