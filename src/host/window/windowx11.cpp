#include "host/window/windowx11.h"
#include "host/system/process.h"
#include "host/system/terminationsignal.h"
#include "host/window/window.h"
#include <SDL.h>
#include <SDL_syswm.h>
#include <X11/XKBlib.h>
#include <X11/extensions/Xrandr.h>
#include <X11/keysym.h>
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <iterator>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

bool WindowX11IsUsed() {
    const char * driver = SDL_GetCurrentVideoDriver();
    return driver && !std::strcmp(driver, "x11");
}

// Monitors. SDL notices monitors that are plugged in or out, but no new resolution and none that goes dark while
// connected (laptop lid), and it fails when none is left. So it gets its monitor events from WatchMonitors only.

namespace {
struct Output {
    RROutput id;
    RRCrtc crtc;
    RRMode mode;
    Rotation rotation;
    int x, y;
    u32 width, height;
    bool operator==(const Output & other) const {  // SDL needs neither crtc nor rotation
        return id == other.id && mode == other.mode && x == other.x && y == other.y && width == other.width &&
               height == other.height;
    }
};
}  // namespace

// The active monitors, in SDL's order: the primary one first.
static std::vector<Output> ReadOutputs(Display * display) {
    std::vector<Output> outputs;
    const RROutput primaryOutput = XRRGetOutputPrimary(display, DefaultRootWindow(display));
    XRRScreenResources * resources = XRRGetScreenResourcesCurrent(display, DefaultRootWindow(display));
    for (int i = 0; resources && i < resources->noutput; ++i) {
        const RROutput id = resources->outputs[i];
        XRROutputInfo * output = XRRGetOutputInfo(display, resources, id);
        XRRCrtcInfo * crtc = output && output->crtc && output->connection != RR_Disconnected
                                 ? XRRGetCrtcInfo(display, resources, output->crtc)
                                 : nullptr;
        if (crtc) {
            outputs.insert(
                id == primaryOutput ? outputs.begin() : outputs.end(),
                {id, output->crtc, crtc->mode, crtc->rotation, crtc->x, crtc->y, crtc->width, crtc->height});
            XRRFreeCrtcInfo(crtc);
        }
        if (output) XRRFreeOutputInfo(output);
    }
    if (resources) XRRFreeScreenResources(resources);
    return outputs;
}

// Puts an event in front of SDL's queue, so SDL handles events in reverse order of the calls.
static void SendOutputEvent(Display * display, int eventType, RROutput output, Connection connection) {
    XEvent xEvent = {};
    XRROutputChangeNotifyEvent change = {};
    change.type = eventType;
    change.display = display;
    change.window = DefaultRootWindow(display);
    change.subtype = RRNotify_OutputChange;
    change.output = output;
    change.connection = connection;
    std::memcpy(&xEvent, &change, sizeof change);
    XPutBackEvent(display, &xEvent);
}

static Display * s_display;                 // SDL's connection
static std::vector<Output> s_knownOutputs;  // the monitors that SDL knows, with the desktop's modes

// Returns the first event number of the extension. Selects screen changes instead of the events that SDL has
// selected.
static int StartWatching(Display * display) {
    int firstEvent, errors;
    if (!XRRQueryExtension(display, &firstEvent, &errors)) return -1;
    // The server ignores a new selection unless the old one is cleared first.
    constexpr int NO_EVENTS = 0;
    XRRSelectInput(display, DefaultRootWindow(display), NO_EVENTS);
    XRRSelectInput(display, DefaultRootWindow(display), RRScreenChangeNotifyMask);
    s_display = display;
    s_knownOutputs = ReadOutputs(display);
    return firstEvent;
}

// Whether the program itself has switched the refresh rate of a monitor.
static bool IsRefreshRateSwitched() {
    for (int i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_DisplayMode desktop, current;
        if (!SDL_GetDesktopDisplayMode(i, &desktop) && !SDL_GetCurrentDisplayMode(i, &current) &&
            desktop.refresh_rate != current.refresh_rate)
            return true;
    }
    return false;
}

static void WatchMonitors(const XEvent & event) {
    Display * display = event.xany.display;
    static const int s_firstEvent = StartWatching(display);
    if (s_firstEvent < 0) return;
    if (event.type != s_firstEvent + RRScreenChangeNotify) return;
    static bool s_wasSwitched;
    const bool isSwitched = IsRefreshRateSwitched();
    if (std::exchange(s_wasSwitched, isSwitched) || isSwitched) {
        SDL_Event change = {};
        change.type = SDL_DISPLAYEVENT;
        SDL_PushEvent(&change);
    }
    std::vector<Output> outputs = ReadOutputs(display);
    if (outputs.empty()) return;  // SDL keeps the last monitors
    if (isSwitched) {             // SDL must not take the game's mode for the desktop's
        for (Output & output : outputs) {
            for (const Output & known : s_knownOutputs)
                if (output.id == known.id && output.width == known.width && output.height == known.height)
                    output.mode = known.mode;
        }
    }
    const std::vector<Output> previousOutputs = std::exchange(s_knownOutputs, outputs);
    if (outputs == previousOutputs) return;
    if (isSwitched) WindowX11RestoreMonitors();  // SDL only knows the previous positions
    for (usize i = outputs.size(); i--;)
        SendOutputEvent(display, s_firstEvent + RRNotify, outputs[i].id, RR_Connected);
    for (const Output & output : previousOutputs)
        SendOutputEvent(display, s_firstEvent + RRNotify, output.id, RR_Disconnected);
}

void WindowX11RestoreMonitors() {
    if (s_knownOutputs.empty()) return;
    const int screen = DefaultScreen(s_display);
    int width = 0, height = 0;
    for (const Output & output : s_knownOutputs) {
        width = std::max(width, output.x + static_cast<int>(output.width));
        height = std::max(height, output.y + static_cast<int>(output.height));
    }
    XRRSetScreenSize(s_display, DefaultRootWindow(s_display), width, height,
                     width * DisplayWidthMM(s_display, screen) / DisplayWidth(s_display, screen),
                     height * DisplayHeightMM(s_display, screen) / DisplayHeight(s_display, screen));
    XRRScreenResources * resources = XRRGetScreenResourcesCurrent(s_display, DefaultRootWindow(s_display));
    if (!resources) return;
    for (Output & output : s_knownOutputs)
        XRRSetCrtcConfig(s_display, resources, output.crtc, CurrentTime, output.x, output.y, output.mode,
                         output.rotation, &output.id, 1);
    XRRFreeScreenResources(resources);
}

// If a key is released and pressed again immediately, as by password managers, SDL sees one held key, and would apply
// Shift to the characters in between. The server reports the modifiers that are really held with each key press.
static void ClearReleasedModifiers(u32 state) {
    const u32 releasedModifiers = (state & ShiftMask ? 0 : u32{KMOD_SHIFT}) |
                                  (state & ControlMask ? 0 : u32{KMOD_CTRL}) |
                                  (state & (Mod1Mask | Mod3Mask | Mod5Mask) ? 0 : u32{KMOD_ALT | KMOD_MODE});
    SDL_SetModState(static_cast<SDL_Keymod>(SDL_GetModState() & ~releasedModifiers));
}

// SDL calls this with each event of the X server before it converts it.
static int OnSystemEvent(void *, SDL_Event * event) {
    // Returns 1 if SDL should add the event to its queue.
    if (event->type != SDL_SYSWMEVENT) return 1;
    const XEvent & xEvent = event->syswm.msg->msg.x11.event;
    WatchMonitors(xEvent);
    if (xEvent.type == KeyPress) ClearReleasedModifiers(xEvent.xkey.state);
    return 0;
}

// Desktop settings for all programs. Desktops store them in a property of a window: a header of 12 bytes, and records
// with type, name, serial number and value, each padded to whole words.

static u32 FindSetting(std::string_view settings, std::string_view settingName) {  // 0: no such setting
    constexpr usize HEADER_BYTES = 12, RECORD_HEADER_BYTES = 4, SERIAL_BYTES = 4;
    enum : char {
        SETTING_NUMBER,
        SETTING_TEXT,
        SETTING_COLOR
    };
    const auto readValue = [&](usize offset, auto value) {  // 0 after the end
        if (offset + sizeof(value) <= settings.size())
            std::memcpy(&value, settings.data() + offset, sizeof(value));
        return value;
    };
    const auto padToWord = [](usize bytes) { return (bytes + 3) & ~usize{3}; };
    for (usize offset = HEADER_BYTES; offset + RECORD_HEADER_BYTES <= settings.size();) {
        const char type = settings[offset];
        const usize length = readValue(offset + 2, u16{});
        const std::string_view name = settings.substr(offset + RECORD_HEADER_BYTES, length);
        offset += RECORD_HEADER_BYTES + padToWord(length) + SERIAL_BYTES;
        if (name == settingName && type == SETTING_NUMBER) return readValue(offset, u32{});
        offset += type == SETTING_TEXT    ? sizeof(u32) + padToWord(readValue(offset, u32{}))
                  : type == SETTING_COLOR ? 8
                                          : sizeof(u32);
    }
    return 0;
}

static u32 ReadDesktopSetting(const char * name) {
    constexpr long MAX_WORDS = 1 << 18;
    Display * display = XOpenDisplay(nullptr);
    if (!display) return 0;
    const std::string selection = "_XSETTINGS_S" + std::to_string(DefaultScreen(display));
    const Window owner = XGetSelectionOwner(display, XInternAtom(display, selection.c_str(), False));
    const Atom property = XInternAtom(display, "_XSETTINGS_SETTINGS", False);
    Atom type = 0;
    int format = 0;
    unsigned long count = 0, remainingBytes;
    unsigned char * data = nullptr;
    if (owner)
        XGetWindowProperty(display, owner, property, 0, MAX_WORDS, False, property, &type, &format, &count,
                           &remainingBytes, &data);
    const u32 number = data && format == 8 ? FindSetting({reinterpret_cast<char *>(data), count}, name) : 0;
    if (data) XFree(data);
    XCloseDisplay(display);
    return number;
}

// Xlib would call exit() while other threads are running. This function must not return.
static int OnConnectionLost(Display *) {
    static std::once_flag s_isReported;
    std::call_once(s_isReported, HostProcessWriteError, "The connection to the display was lost.");
    HostTerminateGracefully();
}

void WindowX11Start() {
    if (!WindowX11IsUsed()) return;
    // By default, an X error ends the program. SDL wakes its thread by messages to one of its windows over another
    // connection: the window may be destroyed before the message arrives.
    XSetErrorHandler([](Display *, XErrorEvent *) { return 0; });
    XSetIOErrorHandler(OnConnectionLost);
    SDL_SetEventFilter(OnSystemEvent, nullptr);
    SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);
    if (const u32 ms = ReadDesktopSetting("Net/DoubleClickTime"))
        SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_TIME, std::to_string(ms).c_str());
}

// Keys.

// Uses its own connection: start-up reads keys before SDL runs, and the watchdog while the window thread may hang.
static Display * OpenKeyConnection() {
    const char * driver = std::getenv("SDL_VIDEODRIVER");
    XSetIOErrorHandler(OnConnectionLost);
    return !driver || !*driver || std::strstr(driver, "x11") ? XOpenDisplay(nullptr) : nullptr;
}

using KeyboardProc = std::function<u32(Display * display, const XkbStateRec & state)>;

static u32 ReadKeyboard(const KeyboardProc & readProc) {  // 0 without an X server
    static std::mutex s_lock;
    static Display * const s_display = OpenKeyConnection();
    const std::lock_guard guard(s_lock);
    XkbStateRec state;
    return s_display && XkbGetState(s_display, XkbUseCoreKbd, &state) == Success ? readProc(s_display, state)
                                                                                 : 0;
}

bool WindowX11IsModifierDown(u32 key) {
    const u32 mask = key == VK_SHIFT     ? ShiftMask
                     : key == VK_CONTROL ? ControlMask
                     : key == VK_MENU    ? Mod1Mask
                                         : 0;
    return mask && ReadKeyboard([&](Display *, const XkbStateRec & state) { return state.base_mods & mask; });
}

u32 WindowX11GetSticky() {
    if (!WindowX11IsUsed()) return 0;
    return ReadKeyboard([](Display *, const XkbStateRec & state) {
        const u32 heldModifiers = state.latched_mods | state.locked_mods;
        return (heldModifiers & ShiftMask ? u32{KMOD_LSHIFT} : 0) |
               (heldModifiers & ControlMask ? u32{KMOD_LCTRL} : 0) |
               (heldModifiers & Mod1Mask ? u32{KMOD_LALT} : 0);
    });
}

u32 WindowX11GetSymbol(u32 scanCode, u32 modifiers) {
    constexpr u32 FIRST_KEY = 8;  // the server's key numbers are the scan codes plus 8
    const u32 key = scanCode + FIRST_KEY;
    const u32 heldModifiers = (modifiers & KMOD_SHIFT ? ShiftMask : 0) |
                              (modifiers & KMOD_CAPS ? LockMask : 0) | (modifiers & KMOD_NUM ? Mod2Mask : 0) |
                              (modifiers & (KMOD_RALT | KMOD_MODE) ? Mod5Mask : 0);
    return ReadKeyboard([=](Display * display, const XkbStateRec & state) {
        // Read again each time, because this connection is not notified of layout changes.
        const XkbDescPtr map = XkbGetMap(display, XkbAllClientInfoMask, XkbUseCoreKbd);
        if (!map) return u32{0};
        KeySym symbol = NoSymbol;
        u32 consumed;
        // Locked Shift applies without a held key.
        const u32 allModifiers = heldModifiers | (state.locked_mods & ShiftMask);
        if (key >= map->min_key_code && key <= map->max_key_code)
            XkbTranslateKeyCode(map, static_cast<KeyCode>(key), XkbBuildCoreState(allModifiers, state.group),
                                &consumed, &symbol);
        XkbFreeKeyboard(map, XkbAllComponentsMask, True);
        return static_cast<u32>(symbol);
    });
}

char16_t WindowX11GetDeadKey(u32 scanCode) {
    // Accents from XK_dead_grave on, except those that the game's fonts lack.
    constexpr char16_t ACCENTS[] = u"`\u00B4^~\u00AF\0\0\u00A8\u00B0\0\0\u00B8";
    const u32 accent = WindowX11GetSymbol(scanCode) - XK_dead_grave;
    return accent < std::size(ACCENTS) ? ACCENTS[accent] : u'\0';
}

static bool IsStickyShortcutEnabled(Display * display) {
    const XkbDescPtr keyboard = XkbAllocKeyboard();
    if (!keyboard) return false;
    const bool isEnabled = XkbGetControls(display, XkbAllControlsMask, keyboard) == Success &&
                           keyboard->ctrls->enabled_ctrls & XkbAccessXKeysMask;
    XkbFreeKeyboard(keyboard, 0, True);
    return isEnabled;
}

// The change belongs to its own connection: the server reverts it when the connection ends, even after a crash.
void HostStickyKeysSuspend(bool suspend) {
    static std::mutex s_lock;
    static Display * s_suspendingConnection;
    const std::lock_guard guard(s_lock);
    if (suspend == !!s_suspendingConnection) return;
    if (!suspend) {
        XCloseDisplay(std::exchange(s_suspendingConnection, nullptr));
        return;
    }
    Display * display = WindowX11IsUsed() ? XOpenDisplay(nullptr) : nullptr;
    if (!display) return;
    u32 resetControls = XkbAccessXKeysMask, resetValues = XkbAccessXKeysMask;
    if (IsStickyShortcutEnabled(display) &&
        XkbSetAutoResetControls(display, XkbAccessXKeysMask, &resetControls, &resetValues)) {
        XkbChangeEnabledControls(display, XkbUseCoreKbd, XkbAccessXKeysMask, 0);
        XSync(display, False);
        s_suspendingConnection = display;
    } else {
        XCloseDisplay(display);
    }
}
