// windowx11.cpp - what SDL leaves to be asked of an X server.
#include "host/window.h"
#include <SDL.h>
#include <X11/XKBlib.h>
#include <cstring>
#include <mutex>
#include <utility>

static bool ShortcutIsOn(Display * display) {
    const XkbDescPtr keyboard = XkbAllocKeyboard();
    if (!keyboard) return false;
    const bool on = XkbGetControls(display, XkbAllControlsMask, keyboard) == Success &&
                    keyboard->ctrls->enabled_ctrls & XkbAccessXKeysMask;
    XkbFreeKeyboard(keyboard, 0, True);
    return on;
}

// A connection of its own holds the change: the server undoes it when that ends, also with a crash.
void HostStickyKeysRest(bool rest) {
    static std::mutex     s_lock;
    static Display *      s_holder;
    const std::lock_guard guard(s_lock);
    if (rest == !!s_holder) return;
    if (!rest) {
        XCloseDisplay(std::exchange(s_holder, nullptr));
        return;
    }
    const char * driver = SDL_GetCurrentVideoDriver();
    if (!driver || std::strcmp(driver, "x11") != 0) return;
    Display * display = XOpenDisplay(nullptr);
    if (!display) return;
    u32 reset = XkbAccessXKeysMask, values = XkbAccessXKeysMask;
    if (ShortcutIsOn(display) && XkbSetAutoResetControls(display, XkbAccessXKeysMask, &reset, &values)) {
        XkbChangeEnabledControls(display, XkbUseCoreKbd, XkbAccessXKeysMask, 0);
        XSync(display, False);
        s_holder = display;
    } else {
        XCloseDisplay(display);
    }
}
