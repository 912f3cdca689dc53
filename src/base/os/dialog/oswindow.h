// oswindow.h - native windows that need no graphics device: alerts, downloads, crash reports.
//
// A class derived from OsWindow paints the client area into a bitmap, and receives input events and idle calls.
// OsWindowPump processes the thread's messages until no window is open. Use all native windows of the process on one
// thread. osdialog.h adds buttons, text fields and other controls.
//
// Text is UTF-8. Each call draws one line; for a paragraph, repeat the call with the remaining text.
#pragma once
#include "base/os/input/osinput.h"

struct OsWindowData;

class OsWindow {
public:
    OsWindow() = default;
    virtual ~OsWindow();  // destroys the window
    OsWindow(const OsWindow &) = delete;

    virtual void OnIdle() {}  // no messages are pending
    virtual void OnInput(const OsInputEvent &) {}
    // 3 bytes per pixel, blue first. The background is already filled.
    virtual void OnPaint(u8 * /*bits*/, u32 /*width*/) {}

    OsWindowData * m_data = nullptr;  // null before OsWindowCreate and after OsWindowDestroy
};

// Opens the window in the centre of the screen, with its size rounded up to multiples of 4. Without a screen no window
// is opened, and OsWindowPump returns false.
void OsWindowCreate(OsWindow * window, const char * title, u32 width, u32 height, bool closable = true);
void OsWindowDestroy(OsWindow * window);       // not during OnPaint
void OsWindowClose(OsWindow * window);         // closes the window, but keeps its fonts and bitmap
HWindow OsWindowGetHandle(OsWindow * window);  // null: not open, or closed by the player
void OsWindowResize(OsWindow * window, u32 width, u32 height);  // keeps the centre
enum OsPumpMode : u32 {
    OS_PUMP_WAIT,
    OS_PUMP_POLL
};
// Processes one message, or calls OnIdle. False: no window is open.
bool OsWindowPump(OsPumpMode mode = OS_PUMP_WAIT);
void OsWindowRedraw(OsWindow * window);                      // immediately
void OsWindowSetTimer(OsWindow * window, u32 milliseconds);  // sends OS_INPUT_TIMER repeatedly
void OsWindowKillTimer(OsWindow * window);

// Fonts of a window. A positive height is the line height, a negative one the em size.
u32 OsWindowAddFont(OsWindow * window, i32 height, bool bold = false,
                    bool underline = false);             // returns its index
u32 OsWindowGetFontHeight(OsWindow * window, u32 font);  // the absolute value of `height`
u32 OsWindowGetLineGap(OsWindow * window, u32 font);     // space between the lines of a paragraph
u32 OsWindowGetTextWidth(OsWindow * window, u32 font, const char * text);  // 0 outside OnPaint

enum OsTextFlag : u32 {
    OS_TEXT_CENTER = 1,
    OS_TEXT_RIGHT = 2,  // takes precedence over OS_TEXT_CENTER
    OS_TEXT_MIDDLE = 4,
    OS_TEXT_BOTTOM = 8,   // takes precedence over OS_TEXT_MIDDLE
    OS_TEXT_WRAP = 0x10,  // breaks between words; without it, the line is clipped at the rectangle
};
// Only valid during OnPaint. `next` (may be null) receives the text after this line.
void OsWindowDrawText(OsWindow * window, u32 font, u32 color, const HostRect & rect, u32 flags,
                      const char * text, const char ** next);

HWindow OsWindowGetActive();  // the most recently created open window; null: none

// Only the modal window receives input, including keys sent to other windows. Null: none is modal. Returns the previous
// one.
OsWindow * OsWindowSetModal(OsWindow * window);
// Windows with their own procedure pass each message here first. True: they must not process it.
bool OsWindowRouteToModal(const HostMessage & message);

// For any window, not only an OsWindow.
void WindowCenter(HWindow window);
void WindowMinimize(HWindow window);
void WindowRestore(HWindow window);
