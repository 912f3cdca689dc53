// oswindow.h - small windows that need no graphics device: alerts, downloads, crash reports.
//
// The client area is a picture that the owner paints. A class derives from OsWindow and gets converted input,
// idle time and the picture to paint; OsWindowPump runs the thread's messages until no such window is left.
// All native windows of the process are made, pumped and ended on one thread. osdialog.h puts buttons and
// text fields on top.
//
// Text is UTF-8, one line a call; a paragraph is drawn by calling again with what is left of it.
#pragma once
#include "base/os/input/osinput.h"

struct OsWindowData;

class OsWindow {
public:
    OsWindow() = default;
    virtual ~OsWindow();  // ends the window
    OsWindow(const OsWindow &) = delete;

    virtual void OnIdle() {}                               // no message waits
    virtual void OnInput(const OsInputEvent &) {}          //
    virtual void OnPaint(u8 * /*bits*/, u32 /*width*/) {}  // 3 bytes a pixel, blue first; background filled

    OsWindowData * m_data = nullptr;  // between OsWindowCreate and OsWindowDestroy
};

// In the middle of the screen, its sides rounded up to multiples of 4. Without a screen there is no window:
// the pump then says at once that none is left.
void OsWindowCreate(OsWindow * window, const char * title, u32 width, u32 height, bool closable);
void OsWindowDestroy(OsWindow * window);       // not while it is painted
void OsWindowClose(OsWindow * window);         // what the player sees is gone; fonts and picture stay
HWindow OsWindowGetHandle(OsWindow * window);  // null: not open, or the player has closed it
void OsWindowResize(OsWindow * window, u32 width, u32 height);  // around its middle
bool OsWindowPump(bool wait);            // one message, or idle time; false: no window is open
void OsWindowRedraw(OsWindow * window);  // now
void OsWindowSetTimer(OsWindow * window, u32 milliseconds);  // OS_INPUT_TIMER again and again
void OsWindowKillTimer(OsWindow * window);

// Fonts of a window. A positive height is that of a line, a negative one that of its letters' square.
u32 OsWindowAddFont(OsWindow * window, i32 height, bool bold, bool underline);  // gives its index
u32 OsWindowGetFontHeight(OsWindow * window, u32 font);                         // without the sign
u32 OsWindowGetLineGap(OsWindow * window, u32 font);  // what goes between the lines of a paragraph
u32 OsWindowGetTextWidth(OsWindow * window, u32 font, const char * text);  // 0 outside OnPaint

enum OsTextFlag : u32 {
    OS_TEXT_CENTER = 1,
    OS_TEXT_RIGHT = 2,  // before OS_TEXT_CENTER
    OS_TEXT_MIDDLE = 4,
    OS_TEXT_BOTTOM = 8,   // before OS_TEXT_MIDDLE
    OS_TEXT_WRAP = 0x10,  // breaks between words; else the line is cut at the rectangle
};
// Only inside OnPaint. `next` (may be null) gets the text behind the line.
void OsWindowDrawText(OsWindow * window, u32 font, u32 color, const HostRect & rect, u32 flags,
                      const char * text, const char ** next);

HWindow OsWindowGetActive();  // the newest that is open; null: none

// From now on only this window gets input, also the keys of the others; null: all. Gives the previous one.
OsWindow * OsWindowSetModal(OsWindow * window);
// Asked first by windows with a procedure of their own. True: the message is not for them.
bool OsWindowRouteToModal(const HostMessage & message);

// Any window.
void WindowCenter(HWindow window);
void WindowMinimize(HWindow window);
void WindowRestore(HWindow window);
