/*
 * Implements windows whose content is a 24-bit bitmap that the owner paints. WindowProc receives
 * system messages, paints or converts them to input events, and passes these to the owner, or to
 * the modal window if there is another one. OsWindowPump handles one message per call and lets the
 * owners do idle work when the queue is empty. Text functions draw into the bitmap and work only
 * while PaintWindow runs. Closing a window keeps its OsWindowData, which lives until
 * OsWindowDestroy or the destructor.
 */
#include "base/os/dialog/oswindow.h"
#include "base/os/dialog/osdraw.h"
#include "base/os/system/ansi.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "base/rtl/str.h"
#include "host/system/text.h"
#include <cstdlib>

static constexpr u32 BACKGROUND = 0xF0F0F0;
static constexpr u32 PIXEL_BYTES = 3;
static constexpr u32 TIMER_ID = 1;

struct WindowFont {
    HostFont font;
    u32 height;
    bool isUnderlined;
};

struct OsWindowData {
    OsWindow * owner;
    HWindow window = nullptr;  // null: closed
    // Both sizes are in bitmap pixels and multiples of 4, see RoundUp4.
    u32 width;
    u32 height;
    i32 scale;  // pixels of the screen per pixel of the bitmap, for high-resolution screens
    // Prevents nested painting, and tells the text functions that `pixels` may be drawn to.
    bool isPainting = false;
    TArray<u8> pixels;
    TArray<WindowFont> fonts;
    TLink link;
};

static TList<OsWindowData, &OsWindowData::link> & GetWindows() {
    // Constructed on first use, so it does not depend on the order in which static objects are
    // initialised.
    static TList<OsWindowData, &OsWindowData::link> s_windows;
    return s_windows;
}

static OsWindow * s_modal;

HWindow OsWindowGetActive() {
    // Closed windows stay in the list until their data is deleted, so they are passed over.
    const OsWindowData * data = GetWindows().Tail();
    while (data && !data->window) data = GetWindows().Prev(data);
    return data ? data->window : nullptr;
}

OsWindow * OsWindowSetModal(OsWindow * window) { return std::exchange(s_modal, window); }

static OsWindowData * GetData(OsWindow * window) {
    ASSERT(window->m_data);
    return window->m_data;
}

// --- painting ---

static void PaintWindow(OsWindowData * data) {
    // A repaint requested from within OnPaint is ignored, as it would overwrite the bitmap that is
    // being drawn.
    if (data->isPainting || !data->window) return;
    data->isPainting = true;
    data->pixels.SetCount(data->width * data->height * PIXEL_BYTES);
    MemSet(data->pixels.Data(), BACKGROUND & 0xFF, data->pixels.Count());  // grey: all channels are equal
    data->owner->OnPaint(data->pixels.Data(), data->width);
    HostWindowDraw(data->window, data->pixels.Data(), data->width, data->height, data->width * PIXEL_BYTES);
    data->isPainting = false;
}

void OsWindowRedraw(OsWindow * window) { PaintWindow(GetData(window)); }

// --- the window ---

static bool IsKeyMessage(u32 message) {
    switch (message) {
    case WM_KEYDOWN:
    case WM_KEYUP:
    case WM_CHAR:
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP:
    case WM_SYSCHAR: return true;
    default: return false;
    }
}

static bool IsMousePress(u32 message) {
    switch (message) {
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
    case WM_RBUTTONDOWN:
    case WM_RBUTTONDBLCLK:
    case WM_MBUTTONDOWN:
    case WM_MBUTTONDBLCLK:
    case WM_XBUTTONDOWN:
    case WM_XBUTTONDBLCLK:
    case WM_MOUSEWHEEL: return true;
    default: return false;
    }
}

static void SendInput(OsWindowData * data, const HostMessage & message) {
    OsInputEvent event;
    if (!OsInputConvert(message, &event)) return;
    // Converts screen pixels to bitmap pixels: at scale 2, x = 301 becomes 150. The range of
    // message numbers includes WM_MOUSEWHEEL, whose position the dialog needs for its hit test.
    if (message.message >= WM_MOUSEMOVE && message.message <= WM_XBUTTONDBLCLK)
        event.x /= data->scale, event.y /= data->scale;
    data->owner->OnInput(event);
    // The event is a local copy, so this works even if OnInput has destroyed the window. An owner
    // must not keep `extra` after OnInput returns.
    MemFree(event.extra);
}

bool OsWindowRouteToModal(const HostMessage & message) {
    // Returns true if the caller should drop the message. The modal window must have been created
    // already, as GetData asserts.
    if (!s_modal) return false;
    // Keeps the modal window in front of the window that it blocks.
    if (message.message == WM_SETFOCUS) HostWindowActivate(OsWindowGetHandle(s_modal));
    // The window manager may give the focus to another window. Keys are then still sent to the modal window.
    const bool isKeyMessage = IsKeyMessage(message.message);
    if (isKeyMessage) SendInput(GetData(s_modal), message);
    // Releases pass: the button may have been pressed before the modal window opened.
    return isKeyMessage || IsMousePress(message.message);
}

static iptr WindowProc(HWindow window, u32 message, uptr wparam, iptr lparam) {
    auto * data = static_cast<OsWindowData *>(HostWindowGetData(window));
    bool isHandled = false;
    switch (message) {
    // Stored here rather than after HostWindowCreate, so that handlers already find the handle
    // during creation.
    case WM_CREATE: data->window = window; break;
    case WM_DESTROY: data->window = nullptr; break;
    // Composition messages repaint as well, because the owner draws the unfinished text itself.
    case WM_PAINT:
    case WM_IME_COMPOSITION:
    case WM_IME_ENDCOMPOSITION:
        PaintWindow(data);
        isHandled = true;
        break;
    case WM_SYSCOMMAND: isHandled = wparam == SC_KEYMENU; break;  // Alt must not open the window menu
    case WM_CLOSE: isHandled = true; break;                       // OsInputConvert closes the window
    default: break;
    }
    // The owner of a blocked window gets no input except timer messages, so its periodic work goes
    // on behind a modal window. `data` must not be used after these calls: a handler may have
    // destroyed the window.
    if (s_modal && s_modal != data->owner && message != WM_TIMER)
        OsWindowRouteToModal({window, message, wparam, lparam});
    else
        SendInput(data, {window, message, wparam, lparam});
    return isHandled ? 0 : HostWindowDefaultProc(window, message, wparam, lparam);
}

// Makes the bytes of a row a multiple of 4, as Windows expects of 24-bit bitmaps: 437 pixels would
// take 1311 bytes, 440 take 1320.
static constexpr u32 RoundUp4(u32 value) { return (value + 3) & ~3u; }

// An integer factor keeps the pixels sharp.
static i32 ComputeScale(const HostRect & screen) {
    constexpr i32 LINES_PER_SCALE = 1200, MAX_SCALE = 4;
    // Rounds to the nearest factor: 1080 lines give 1, 1800 and 2160 give 2. The clamp turns the 0
    // of a very low screen into 1.
    return std::clamp((screen.Height() + LINES_PER_SCALE / 2) / LINES_PER_SCALE, 1, MAX_SCALE);
}

void OsWindowCreate(OsWindow * window, const char * title, u32 width, u32 height, bool closable) {
    ASSERT(!window->m_data);
    auto * data = new OsWindowData;
    data->owner = window;
    data->width = RoundUp4(width);
    data->height = RoundUp4(height);
    // The data must be linked to its owner, and the scale set below, before HostWindowCreate:
    // WindowProc can run during that call and uses both.
    window->m_data = data;
    GetWindows().Link(data, LIST_LINK_BEFORE);

    char16_t wideTitle[256];
    StrAnsiToWide(wideTitle, title, ArrayLength(wideTitle));
    const HostRect screen = HostMonitorPrimary().rect;
    data->scale = ComputeScale(screen);
    const i32 clientWidth = static_cast<i32>(data->width) * data->scale,
              clientHeight = static_cast<i32>(data->height) * data->scale;
    const i32 left = screen.left + (screen.Width() - clientWidth) / 2;
    const i32 top = screen.top + (screen.Height() - clientHeight) / 2;
    HostWindowCreate({.title = wideTitle,
                      .style = HOST_WINDOW_DIALOG,
                      .frame = {left, top, left + clientWidth, top + clientHeight},
                      .visible = true,
                      .closable = closable,
                      .proc = WindowProc,
                      .param = data});
}

static void DestroyData(OsWindow * window) {
    OsWindowData * data = window->m_data;
    // Null if OsWindowDestroy was called before the destructor, or if no window was ever created.
    if (!data) return;
    // The window goes first, since WindowProc still needs the data to handle WM_DESTROY.
    HostWindowDestroy(data->window);
    window->m_data = nullptr;
    delete data;
}

void OsWindowDestroy(OsWindow * window) {
    ASSERT(!GetData(window)->isPainting);
    DestroyData(window);
}

OsWindow::~OsWindow() { DestroyData(this); }

// Keeps the data, so OsWindowGetHandle can still be called and returns null, which is how
// OsDialog::Run notices a closed window.
void OsWindowClose(OsWindow * window) { HostWindowDestroy(GetData(window)->window); }

HWindow OsWindowGetHandle(OsWindow * window) { return GetData(window)->window; }

void OsWindowResize(OsWindow * window, u32 width, u32 height) {
    OsWindowData * data = GetData(window);
    // The differences must be taken before the new size is stored. The unsigned subtraction wraps
    // when shrinking, and the cast restores the sign: from 300 to 200 gives -100.
    const i32 addedWidth = static_cast<i32>(RoundUp4(width) - data->width) * data->scale;
    const i32 addedHeight = static_cast<i32>(RoundUp4(height) - data->height) * data->scale;
    data->width = RoundUp4(width);
    data->height = RoundUp4(height);
    const HostRect frame = HostWindowGetFrame(data->window);
    // Grows around the centre: 40 more rows at scale 2 add 80 screen pixels and move the top up by
    // 40, but not above 0, where the title bar would be out of reach.
    const i32 left = frame.left - addedWidth / 2, top = std::max(0, frame.top - addedHeight / 2);
    HostWindowMove(data->window,
                   {left, top, left + frame.Width() + addedWidth, top + frame.Height() + addedHeight});
    PaintWindow(data);
}

void OsWindowSetTimer(OsWindow * window, u32 milliseconds) {
    // There is one timer ID per window, so a new interval replaces the previous one;
    // OsWindowKillTimer relies on 0 stopping it.
    HostTimerSet(GetData(window)->window, TIMER_ID, milliseconds);
}
void OsWindowKillTimer(OsWindow * window) { OsWindowSetTimer(window, 0); }

// --- message loop ---

static bool IsAnyOpen() { return OsWindowGetActive(); }

static void NotifyIdle() {
    for (OsWindowData *data = GetWindows().Head(), *next; data; data = next) {
        // Read in advance, because OnIdle may destroy this window and its data.
        next = GetWindows().Next(data);
        if (data->window) data->owner->OnIdle();
    }
}

bool OsWindowPump(OsPumpMode mode) {
    if (!IsAnyOpen()) return false;
    // Idle work waits until the queue is empty, so a burst of input leads to one repaint. Modes
    // other than OS_PUMP_WAIT then return true without blocking.
    if (!HostMessageIsPending()) {
        NotifyIdle();
        if (mode != OS_PUMP_WAIT) return true;
        if (!IsAnyOpen()) return false;  // OnIdle has closed the last window: no further message would arrive
    }
    HostMessage message;
    HostMessageWait(&message);
    if (message.message == WM_QUIT) {  // posted again for the program's own message loop
        HostMessagePostQuit(static_cast<u32>(message.wparam));
        return false;
    }
    HostMessageDispatch(message);
    return true;
}

// --- text ---

u32 OsWindowAddFont(OsWindow * window, i32 height, bool bold, bool underline) {
    const HostFontFace face = bold ? HOST_FONT_SANS_BOLD : HOST_FONT_SANS;
    // A positive height is the line height, a negative one the em size.
    const u32 size = static_cast<u32>(std::abs(height));
    const HostFont font = height < 0 ? HostFont{face, size} : HostFontForLine(face, size);
    // The returned index is the `font` that the text functions expect.
    return GetData(window)->fonts.Add({font, size, underline});
}

u32 OsWindowGetFontHeight(OsWindow * window, u32 font) { return GetData(window)->fonts[font].height; }

u32 OsWindowGetLineGap(OsWindow * window, u32 font) {
    constexpr u32 SMALL_FONT_HEIGHT = 12, MEDIUM_FONT_HEIGHT = 18;
    const u32 height = OsWindowGetFontHeight(window, font);
    if (!OsGetCodePageId()) return 0;
    return height < SMALL_FONT_HEIGHT ? 1 : height < MEDIUM_FONT_HEIGHT ? 2 : 3;
}

// Returns the position in the UTF-8 text after the code points that `wideText` contains.
static const char * SkipCodePoints(const char * text, const char16_t * wideText, u32 chars) {
    const char * end = text + StrLenA(text);
    const char16_t * const wideEnd = wideText + chars;
    // Both texts advance by code points because their lengths differ: "é" is one UTF-16 unit but
    // two bytes, an emoji two units and four bytes. `wideText` must be the conversion of `text`.
    while (wideText < wideEnd) {
        TextReadCodePoint(&wideText, wideEnd);
        TextReadCodePoint(&text, end);
    }
    return text;
}

u32 OsWindowGetTextWidth(OsWindow * window, u32 font, const char * text) {
    const OsWindowData * data = GetData(window);
    if (!data->isPainting || font >= data->fonts.Count()) return 0;
    const TArray<char16_t> wideText = StrAnsiToWide(text);
    return HostFontGetWidth(data->fonts[font].font, wideText.Data(), wideText.Count() - 1);
}

static Coord2i AlignText(const WindowFont & font, const HostRect & rect, u32 flags, i32 width) {
    Coord2i position = {rect.left, rect.top};
    if (flags & OS_TEXT_RIGHT)
        position.x = rect.right - width;
    else if (flags & OS_TEXT_CENTER)
        position.x = (rect.left + rect.right - width) / 2;
    if (flags & OS_TEXT_BOTTOM)
        position.y = rect.bottom - HostFontGetLineMetrics(font.font).height;
    else if (flags & OS_TEXT_MIDDLE)
        position.y += std::max(0, (rect.Height() - static_cast<i32>(font.height)) / 2);
    return position;
}

void OsWindowDrawText(OsWindow * window, u32 font, u32 color, const HostRect & rect, u32 flags,
                      const char * text, const char ** next) {
    OsWindowData * data = GetData(window);
    // Gives `next` a defined value even if nothing can be drawn.
    if (next) *next = text;
    if (!data->isPainting || font >= data->fonts.Count()) return;
    const WindowFont & windowFont = data->fonts[font];
    const bool isWrapped = flags & OS_TEXT_WRAP;

    const TArray<char16_t> wideText = StrAnsiToWide(text);
    const u32 length = wideText.Count() - 1;
    // Without wrapping, the huge width means that just a line break ends the line.
    const u32 chars =
        OsTextCountFitting(windowFont.font, wideText.Data(), length, isWrapped ? rect.Width() : INT32_MAX);
    const i32 width = static_cast<i32>(HostFontGetWidth(windowFont.font, wideText.Data(), chars));
    const Coord2i position = AlignText(windowFont, rect, flags, width);
    const HostRect clientRect = {0, 0, static_cast<i32>(data->width), static_cast<i32>(data->height)};
    // Wrapped text may continue below `rect`, so it is clipped to the window alone; a single line
    // is cut at `rect`.
    const OsBitmap bitmap = {data->pixels.Data(), data->width,
                             isWrapped ? clientRect : RectIntersect(clientRect, rect)};
    OsDrawText(bitmap, windowFont.font, position.x, position.y, wideText.Data(), chars, color);
    if (windowFont.isUnderlined) {
        const i32 underlineY = position.y + HostFontGetLineMetrics(windowFont.font).ascent + 1;
        OsDrawFill(bitmap, {position.x, underlineY, position.x + width, underlineY + 1}, color);
    }
    if (next) {
        // Spaces and a break at the end of the line are consumed too, so the next call starts with
        // the following line's first word.
        const u32 consumedChars = chars + OsTextCountBreakChars(wideText.Data() + chars, length - chars);
        *next = SkipCodePoints(text, wideText.Data(), consumedChars);
    }
}

// --- functions for any window ---

static i32 GetCenteredStart(i32 start, i32 size, i32 innerSize) {
    // A window larger than the screen starts at the screen's edge: (1000 - 1200) / 2 = -100
    // becomes 0, which keeps its upper left corner visible.
    return start + std::max(0, (size - innerSize) / 2);
}

void WindowCenter(HWindow window) {
    const HostRect screen = HostMonitorPrimary().rect;
    const HostRect frame = HostWindowGetFrame(window);
    const i32 left = GetCenteredStart(screen.left, screen.Width(), frame.Width());
    const i32 top = GetCenteredStart(screen.top, screen.Height(), frame.Height());
    HostWindowMove(window, {left, top, left + frame.Width(), top + frame.Height()});
}

void WindowMinimize(HWindow window) {
    if (!HostWindowIsMinimized(window)) HostWindowMinimize(window);
}

void WindowRestore(HWindow window) { HostWindowRestore(window); }
