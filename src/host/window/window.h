// window.h - windows, their messages, and input from keyboard and mouse.
//
// One thread of the host owns the windowing system, and hides it from all other code.
//
// A window belongs to the thread that created it: its messages wait in that thread's queue until the thread takes them
// (HostMessageTake) and passes them to the window's procedure (HostMessageDispatch).
//
// A call that creates, moves, sizes, shows or destroys a window delivers the resulting messages on the calling thread
// before it returns. They are not queued again. If another thread than the owner calls, the messages are queued.
//
// Messages, their numbers and the layout of their two parameters are those that the input queue records: signed
// 16-bit halves for positions and sizes, scan codes for keys. Text arrives as WM_CHAR after its key, and needs no
// translation.
//
// Full screen is a borderless window over the whole monitor. The host never changes the resolution, and never blocks
// keys or pointer for other programs: the pointer is confined only while the window has the focus, and the player can
// always switch to other programs.
//
// All positions are desktop pixels, relative to the top left corner of the primary monitor.
#pragma once
#include "host/types.h"

using HWindow = struct HostWindowTag *;  // null: none. Handles are never reused.
using HCursor = struct HostCursorTag *;

struct HostRect {
    i32 left;
    i32 top;
    i32 right;   // exclusive
    i32 bottom;  // exclusive
    i32 Width() const { return right - left; }
    i32 Height() const { return bottom - top; }
    bool operator==(const HostRect &) const = default;
};

enum : u32 {            // wparam; lparam
    WM_CREATE = 0x1,    // -; the creation parameter
    WM_DESTROY = 0x2,   // the last message of a window
    WM_MOVE = 0x3,      // -; x, y of the client area
    WM_SIZE = 0x5,      // SIZE_...; width, height of the client area
    WM_ACTIVATE = 0x6,  // 1 or 0
    WM_SETFOCUS = 0x7,
    WM_KILLFOCUS = 0x8,
    WM_PAINT = 0xF,   // only for windows drawn by HostWindowDraw
    WM_CLOSE = 0x10,  // the player closes the window; the default procedure destroys it
    WM_QUIT = 0x12,   // exit code. Has no window; ends the thread's message loop
    WM_ERASEBKGND = 0x14,
    WM_ACTIVATEAPP = 0x1C,  // 1: a window of the program has received the focus; 0: no window has it any more
    WM_SETCURSOR = 0x20,
    WM_INPUTLANGCHANGE = 0x51,
    WM_DISPLAYCHANGE = 0x7E,  // bits per pixel; width, height of the desktop
    WM_NCDESTROY = 0x82,
    WM_NCHITTEST = 0x84,
    WM_MOTION = 0xFF,    // -; x, y: relative movement while the mouse is locked
    WM_KEYDOWN = 0x100,  // VK_...; KEY_... and the scan code in bits 16 to 23
    WM_KEYUP = 0x101,
    WM_CHAR = 0x102,        // a UTF-16 unit; the lparam of its key
    WM_SYSKEYDOWN = 0x104,  // like WM_KEYDOWN, while Alt is held
    WM_SYSKEYUP = 0x105,
    WM_SYSCHAR = 0x106,
    WM_IME_STARTCOMPOSITION = 0x10D,
    WM_IME_ENDCOMPOSITION = 0x10E,
    WM_IME_COMPOSITION = 0x10F,  // -; GCS_... of the changed parts
    WM_COMMAND = 0x111,
    WM_SYSCOMMAND = 0x112,  // SC_...; for SC_KEYMENU the character
    WM_TIMER = 0x113,       // the timer's id
    WM_MOUSEMOVE = 0x200,   // MK_...; x, y in the client area, as for the buttons
    WM_LBUTTONDOWN = 0x201,
    WM_LBUTTONUP = 0x202,
    WM_LBUTTONDBLCLK = 0x203,  // replaces the second WM_LBUTTONDOWN
    WM_RBUTTONDOWN = 0x204,
    WM_RBUTTONUP = 0x205,
    WM_RBUTTONDBLCLK = 0x206,
    WM_MBUTTONDOWN = 0x207,
    WM_MBUTTONUP = 0x208,
    WM_MBUTTONDBLCLK = 0x209,
    WM_MOUSEWHEEL = 0x20A,   // high half: steps of 120, away from the player is positive; x, y on the desktop
    WM_XBUTTONDOWN = 0x20B,  // high half: 1 or 2, the extra button
    WM_XBUTTONUP = 0x20C,
    WM_XBUTTONDBLCLK = 0x20D,
    WM_CAPTURECHANGED = 0x215,  // the window has lost the mouse capture
    WM_DEVICECHANGE = 0x219,    // DBT_...
    WM_IME_SETCONTEXT = 0x281,
    WM_IME_NOTIFY = 0x282,
    WM_MOUSELEAVE = 0x2A3,
    WM_USER = 0x400,
    WM_APP = 0x8000,  // first number for the program's own messages
};

enum : u32 {
    SIZE_RESTORED = 0,
    SIZE_MINIMIZED = 1,
    SIZE_MAXIMIZED = 2
};
enum : u32 {
    SC_MINIMIZE = 0xF020,
    SC_MAXIMIZE = 0xF030,
    SC_CLOSE = 0xF060,
    SC_KEYMENU = 0xF100,
    SC_RESTORE = 0xF120
};
enum : u32 {
    MK_LBUTTON = 1,
    MK_RBUTTON = 2,
    MK_SHIFT = 4,
    MK_CONTROL = 8,
    MK_MBUTTON = 0x10,
    MK_XBUTTON1 = 0x20,
    MK_XBUTTON2 = 0x40
};
enum : u32 {
    DBT_DEVICEARRIVAL = 0x8000,
    DBT_DEVICEREMOVECOMPLETE = 0x8004
};
enum : u32 {
    GCS_COMPSTR = 0x8,
    GCS_COMPATTR = 0x10,
    GCS_COMPCLAUSE = 0x20,
    GCS_CURSORPOS = 0x80,
    GCS_RESULTSTR = 0x800
};

enum : u32 {  // flags in the lparam of key messages
    KEY_SCAN_SHIFT = 16,
    KEY_EXTENDED = 1u << 24,  // right Ctrl and Alt, arrows, navigation keys, Enter and / of the number pad
    KEY_SHIFT_HELD = 1u << 28,
    KEY_ALT_HELD = 1u << 29,
    KEY_WAS_DOWN = 1u << 30,  // set for repeated keys
    KEY_RELEASED = 1u << 31,
};

enum : u32 {  // virtual keys; letters and digits are their ASCII values
    VK_BACK = 0x08,
    VK_TAB = 0x09,
    VK_CLEAR = 0x0C,
    VK_RETURN = 0x0D,
    VK_SHIFT = 0x10,
    VK_CONTROL = 0x11,
    VK_MENU = 0x12,
    VK_PAUSE = 0x13,
    VK_CAPITAL = 0x14,
    VK_ESCAPE = 0x1B,
    VK_SPACE = 0x20,
    VK_PRIOR = 0x21,
    VK_NEXT = 0x22,
    VK_END = 0x23,
    VK_HOME = 0x24,
    VK_LEFT = 0x25,
    VK_UP = 0x26,
    VK_RIGHT = 0x27,
    VK_DOWN = 0x28,
    VK_SNAPSHOT = 0x2C,
    VK_INSERT = 0x2D,
    VK_DELETE = 0x2E,
    VK_LWIN = 0x5B,
    VK_RWIN = 0x5C,
    VK_APPS = 0x5D,
    VK_NUMPAD0 = 0x60,  // the others follow, up to VK_NUMPAD0 + 9
    VK_MULTIPLY = 0x6A,
    VK_ADD = 0x6B,
    VK_SUBTRACT = 0x6D,
    VK_DECIMAL = 0x6E,
    VK_DIVIDE = 0x6F,
    VK_F1 = 0x70,  // the others follow, up to VK_F1 + 23
    VK_NUMLOCK = 0x90,
    VK_SCROLL = 0x91,
    VK_OEM_1 = 0xBA,       // ;
    VK_OEM_PLUS = 0xBB,    // =
    VK_OEM_COMMA = 0xBC,   // ,
    VK_OEM_MINUS = 0xBD,   // -
    VK_OEM_PERIOD = 0xBE,  // .
    VK_OEM_2 = 0xBF,       // /
    VK_OEM_3 = 0xC0,       // `
    VK_OEM_4 = 0xDB,       // [
    VK_OEM_5 = 0xDC,       // backslash
    VK_OEM_6 = 0xDD,       // ]
    VK_OEM_7 = 0xDE,       // '
    VK_OEM_102 = 0xE2,     // between left Shift and Z on European keyboards
    VK_PROCESSKEY = 0xE5,  // the input method has processed the key
};

// Messages.
struct HostMessage {
    HWindow window;
    u32 message;
    uptr wparam;
    iptr lparam;
};

constexpr i32 MessageX(iptr lparam) { return static_cast<i16>(lparam & 0xFFFF); }
constexpr i32 MessageY(iptr lparam) { return static_cast<i16>(lparam >> 16 & 0xFFFF); }
constexpr iptr MessagePoint(i32 x, i32 y) {
    return static_cast<iptr>((static_cast<u32>(y) & 0xFFFF) << 16 | (static_cast<u32>(x) & 0xFFFF));
}

bool HostMessageIsPending();                            // whether the calling thread's queue has messages
bool HostMessageTake(HostMessage * message);            // false: the queue is empty
void HostMessageWait(HostMessage * message);            // waits for the next message
iptr HostMessageDispatch(const HostMessage & message);  // calls the window's procedure
void HostMessagePost(HWindow window, u32 message, uptr wparam, iptr lparam);  // may be called on any thread
iptr HostMessageSend(HWindow window, u32 message, uptr wparam, iptr lparam);  // direct call; owner's thread
void HostMessagePostQuit(u32 exitCode);  // ends the calling thread's message loop

// Windows.
using HostWindowProc = iptr (*)(HWindow window, u32 message, uptr wparam, iptr lparam);

enum HostWindowStyle : u32 {
    HOST_WINDOW_FRAMED,      // title and resizable border
    HOST_WINDOW_DIALOG,      // title and border, fixed size
    HOST_WINDOW_PLAIN,       // no title, no border
    HOST_WINDOW_FULLSCREEN,  // covers its monitor; the rectangle only selects the monitor
};

struct HostWindowDesc {
    const char16_t * title;
    HostWindowStyle style;
    HostRect frame;  // outer rectangle, with title and border
    bool visible;
    bool closable;  // false: the player cannot close it
    HostWindowProc proc;
    void * param;  // passed with WM_CREATE, and returned by HostWindowGetData
};

HWindow HostWindowCreate(const HostWindowDesc & desc);  // null: no screen, or creation failed
void HostWindowDestroy(HWindow window);
bool HostWindowExists(HWindow window);
iptr HostWindowDefaultProc(HWindow window, u32 message, uptr wparam, iptr lparam);  // unhandled messages

void * HostWindowGetData(HWindow window);

HostRect HostWindowGetFrame(HWindow window);   // with title and border; empty if there is no window
HostRect HostWindowGetClient(HWindow window);  // client area
void HostWindowMove(HWindow window, const HostRect & frame);
void HostWindowSetStyle(HWindow window, HostWindowStyle style);
// The refresh rate of the monitor while it shows this full-screen window, until monitors are attached, moved or removed.
// 0, or a rate that the monitor lacks in the desktop's resolution: the desktop's. HostMonitorFromWindow returns the result.
void HostWindowSetRefreshRate(HWindow window, u32 refreshRate);
void HostWindowSetMinSize(HWindow window, u32 width, u32 height);  // when the player resizes it
void HostWindowSetTitle(HWindow window, const char16_t * title);
void HostWindowShow(HWindow window, bool show);
void HostWindowMinimize(HWindow window);
void HostWindowRestore(HWindow window);   // also shows the window
void HostWindowActivate(HWindow window);  // requests the focus
// If it has the focus, or has switched the refresh rate. For crash handlers: no allocation, and waits only for the
// desktop's refresh rate.
void HostWindowHideFullscreen();
bool HostWindowIsMinimized(HWindow window);

// Scales an image to the client area: three bytes per pixel, blue first, top row first.
void HostWindowDraw(HWindow window, const u8 * pixels, u32 width, u32 height, u32 pitch);

void HostTimerSet(HWindow window, u32 id, u32 milliseconds);  // periodic WM_TIMER; 0: stops the timer

bool HostScreenExists();  // false: there is no screen that a player could see

// Monitors.
struct HostMonitor {
    u32 id;             // never 0
    HostRect rect;      // the whole monitor
    HostRect workArea;  // the area without panels
    u32 refreshRate;    // 0: unknown
};

HostMonitor HostMonitorPrimary();                   // 1024 x 768 without a screen
HostMonitor HostMonitorFromWindow(HWindow window);  // the monitor that shows most of the window
HostMonitor
HostMonitorFromRect(const HostRect & rect);  // monitor that contains the rectangle, or the nearest one

// Keys. While no window of the program has the focus, only Shift, Ctrl and Alt are reported as down: keys typed into
// other programs are private.
bool HostKeyIsDown(u32 key);         // key: VK_...; any thread
bool HostKeyIsToggled(u32 key);      // VK_CAPITAL, VK_NUMLOCK, VK_SCROLL
char16_t HostKeyChar(u32 scanCode);  // the character on this key in the player's layout; 0: none
void HostKeyPress(u32 key);          // simulates a key press; for VK_PRIOR and VK_NEXT
// Disables the desktop's shortcut that turns on sticky keys after five taps of Shift. The shortcut is restored when
// the program ends. Does nothing on desktops without it.
void HostStickyKeysSuspend(bool suspend);

// The mouse.
Coord2i HostMouseGetPosition();
void HostMouseCapture(HWindow window);  // the window also receives movements outside; null ends the capture
// Hides the pointer, and reports relative movement by WM_MOTION. Unlocking restores the pointer's position.
void HostMouseLock(bool lock);
void HostWindowConfineMouse(HWindow window, bool confine);  // to the client area, while it has the focus

HCursor HostCursorCreate(const u32 * argb, u32 width, u32 height, Coord2i hotspot);
void HostCursorDestroy(HCursor cursor);
void HostWindowSetCursor(HWindow window, HCursor cursor);  // null: hides the pointer over the window

// The clipboard: UTF-16 text of any length from any program. Get returns the full length, and writes as much as fits,
// with a terminator.
u32 HostClipboardGetText(char16_t * text, u32 capacity);
void HostClipboardSetText(const char16_t * text);

// The input method: text that is being composed. WM_IME_COMPOSITION reports changes of the composition. The result is
// also sent as WM_CHAR.
struct HostComposition {
    char16_t text[256];
    u32 length;
    u32 cursor;       // index in text
    u32 targetStart;  // start of the clause being converted
    u32 targetLength;
};

void HostImeEnable(HWindow window, bool enable);
void HostImeSetCaret(HWindow window, const HostRect & rect);  // client area; candidates appear next to it
void HostImeGetComposition(HWindow window, HostComposition * composition);
enum HostImeText : bool {
    HOST_IME_DISCARD_TEXT,
    HOST_IME_COMMIT_TEXT
};
void HostImeFinish(HWindow window, HostImeText text);  // ends the composition
