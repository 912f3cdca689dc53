/*
 * Translates window messages into the program's input events, with a queue between their arrival
 * and their reading. Messages enter through OsInputWindowMessage, which shows them to the input
 * method first, and leave in the same order through OsInputGetEvent, which skips those that
 * OsInputConvert ignores. State such as the pressed buttons changes during this translation, not
 * on arrival. Posted events travel through the same queue as heap copies, so they keep their place
 * among the messages. OsInputCompact has to run once per frame, because it decides by frames which
 * unread records have expired.
 */
#include "base/os/input/osinput.h"
#include "base/os/system/fpu.h"
#include "base/rtl/array.h"
#include <optional>

// --- keys ---

static constexpr u32 EXTENDED_KEY = 0x80000000;

namespace {
struct KeyRow {
    // A VK_ value, combined with EXTENDED_KEY if the row is for the key that Windows reports as
    // extended. VK_HOME alone is the 7 of the number pad without Num Lock; with the flag it is the
    // separate Home key.
    u32 virtualKey;
    u8 code;
};
}  // namespace

// The program's key codes. Letters and digits are not listed: their codes are their ASCII values. Keys of the number
// pad have two rows, with and without Num Lock; the first one is used to convert a code back.
static constexpr KeyRow KEY_TABLE[] = {
    {VK_MENU, 0x00},
    {VK_CONTROL, 0x01},
    {VK_SHIFT, 0x02},
    {VK_OEM_7, 0x03},
    {VK_OEM_5, 0x04},
    {VK_CAPITAL, 0x05},
    {VK_OEM_COMMA, 0x06},
    {VK_OEM_MINUS, 0x07},
    {VK_OEM_PLUS, 0x08},
    {VK_ESCAPE, 0x09},
    {VK_OEM_4, 0x0A},
    {VK_NUMLOCK | EXTENDED_KEY, 0x0B},
    {VK_OEM_PERIOD, 0x0C},
    {VK_OEM_6, 0x0D},
    {VK_OEM_1, 0x0E},
    {VK_OEM_2, 0x0F},
    {VK_OEM_3, 0x11},
    {VK_BACK, 0x12},
    {VK_DELETE | EXTENDED_KEY, 0x13},
    {VK_RETURN, 0x14},
    {VK_SPACE, 0x15},
    {VK_TAB, 0x16},
    {VK_END | EXTENDED_KEY, 0x17},
    {VK_HOME | EXTENDED_KEY, 0x18},
    {VK_INSERT | EXTENDED_KEY, 0x19},
    {VK_NEXT | EXTENDED_KEY, 0x1A},
    {VK_PRIOR | EXTENDED_KEY, 0x1B},
    {VK_DOWN | EXTENDED_KEY, 0x1C},
    {VK_LEFT | EXTENDED_KEY, 0x1D},
    {VK_RIGHT | EXTENDED_KEY, 0x1E},
    {VK_UP | EXTENDED_KEY, 0x1F},
    {VK_F1, 0x20},
    {VK_F1 + 1, 0x21},
    {VK_F1 + 2, 0x22},
    {VK_F1 + 3, 0x23},
    {VK_F1 + 4, 0x24},
    {VK_F1 + 5, 0x25},
    {VK_F1 + 6, 0x26},
    {VK_F1 + 7, 0x27},
    {VK_F1 + 8, 0x28},
    {VK_F1 + 9, 0x29},
    {VK_F1 + 10, 0x2A},
    {VK_F1 + 11, 0x2B},
    {VK_ADD, 0x5B},
    {VK_DECIMAL, 0x5C},
    {VK_DELETE, 0x5C},
    {VK_DIVIDE, 0x5D},
    {VK_OEM_2 | EXTENDED_KEY, 0x5D},
    {VK_MULTIPLY, 0x5E},
    {VK_NUMPAD0, 0x5F},
    {VK_INSERT, 0x5F},
    {VK_NUMPAD0 + 1, 0x60},
    {VK_END, 0x60},
    {VK_NUMPAD0 + 2, 0x61},
    {VK_DOWN, 0x61},
    {VK_NUMPAD0 + 3, 0x62},
    {VK_NEXT, 0x62},
    {VK_NUMPAD0 + 4, 0x63},
    {VK_LEFT, 0x63},
    {VK_NUMPAD0 + 5, 0x64},
    {VK_CLEAR, 0x64},
    {VK_NUMPAD0 + 6, 0x65},
    {VK_RIGHT, 0x65},
    {VK_NUMPAD0 + 7, 0x66},
    {VK_HOME, 0x66},
    {VK_NUMPAD0 + 8, 0x67},
    {VK_UP, 0x67},
    {VK_NUMPAD0 + 9, 0x68},
    {VK_PRIOR, 0x68},
    {VK_RETURN | EXTENDED_KEY, 0x69},
    {VK_SUBTRACT, 0x6A},
    {0x15, 0x70},  // the two keys next to the space bar of Korean keyboards
    {0x19, 0x71},
    {VK_MENU | EXTENDED_KEY, 0x72},
    {VK_CONTROL | EXTENDED_KEY, 0x73},
};

// The virtual key of each scan code on the US layout.
static constexpr u8 US_LAYOUT[] = {
    0,         VK_ESCAPE,  '1',          '2',           '3',         '4',          '5',
    '6',       '7',        '8',          '9',           '0',         VK_OEM_MINUS, VK_OEM_PLUS,
    VK_BACK,   VK_TAB,     'Q',          'W',           'E',         'R',          'T',
    'Y',       'U',        'I',          'O',           'P',         VK_OEM_4,     VK_OEM_6,
    VK_RETURN, VK_CONTROL, 'A',          'S',           'D',         'F',          'G',
    'H',       'J',        'K',          'L',           VK_OEM_1,    VK_OEM_7,     VK_OEM_3,
    VK_SHIFT,  VK_OEM_5,   'Z',          'X',           'C',         'V',          'B',
    'N',       'M',        VK_OEM_COMMA, VK_OEM_PERIOD, VK_OEM_2,    VK_SHIFT,     VK_MULTIPLY,
    VK_MENU,   VK_SPACE,   VK_CAPITAL,   VK_F1,         VK_F1 + 1,   VK_F1 + 2,    VK_F1 + 3,
    VK_F1 + 4, VK_F1 + 5,  VK_F1 + 6,    VK_F1 + 7,     VK_F1 + 8,   VK_F1 + 9,    VK_NUMLOCK,
    VK_SCROLL, VK_HOME,    VK_UP,        VK_PRIOR,      VK_SUBTRACT, VK_LEFT,      VK_CLEAR,
    VK_RIGHT,  VK_ADD,     VK_END,       VK_DOWN,       VK_NEXT,     VK_INSERT,    VK_DELETE,
    0,         0,          VK_OEM_102,   VK_F1 + 10,    VK_F1 + 11,
};

// Works for virtual keys and for the program's codes, since both use ASCII here. The codes in
// KEY_TABLE stay outside these two ranges; OsKeyToChar would take one inside them for a letter or
// digit.
static bool IsLetterOrDigit(u32 key) { return (key >= 'A' && key <= 'Z') || (key >= '0' && key <= '9'); }

// The value is compared as a whole, so it must include EXTENDED_KEY where that applies. A letter
// with the flag matches nothing and becomes OS_KEY_UNKNOWN. This matters because some media keys
// share their scan code with a letter, such as 0x19 with P, and must not act as that letter.
static u32 KeyFromVirtualKey(u32 virtualKey) {
    if (IsLetterOrDigit(virtualKey)) return virtualKey;
    for (const KeyRow & row : KEY_TABLE)
        if (row.virtualKey == virtualKey) return row.code;
    return OS_KEY_UNKNOWN;
}

// Goes by the scan code, so the player's layout has no influence. The key to the right of T has
// scan code 0x15: a German layout reports it as 'Z', but US_LAYOUT[0x15] gives 'Y'. The extended
// flag separates keys with equal scan codes: 0x1D is the left Ctrl (0x01) without it and the right
// Ctrl (0x73) with it.
static u32 KeyFromMessage(const HostMessage & message) {
    // Print Screen shares scan code 0x37 with the multiply key of the number pad. Without this
    // test it would be looked up as an extended VK_MULTIPLY, which has no row.
    if (message.wparam == VK_SNAPSHOT) return OS_KEY_PRINT_SCREEN;
    const u32 scanCode = static_cast<u32>(message.lparam >> KEY_SCAN_SHIFT) & 0xFF;
    const u32 extendedFlag = message.lparam & KEY_EXTENDED ? EXTENDED_KEY : 0;
    // Scan codes past the end of the table, and entries that are 0, leave the choice to wparam.
    const u32 virtualKey = scanCode < ArrayLength(US_LAYOUT) ? US_LAYOUT[scanCode] : 0;
    // The Korean keys do not exist on the US layout.
    return KeyFromVirtualKey((virtualKey ? virtualKey : static_cast<u32>(message.wparam)) | extendedFlag);
}

// Goes the opposite way: from the code to a virtual key, to its scan code on the US layout, to the
// character that the player's layout has there. Code 0x0F gives VK_OEM_2, which is entry 0x35 of
// US_LAYOUT. The result is 0 if either table has no match.
char16_t OsKeyToChar(u32 key) {
    u32 virtualKey = IsLetterOrDigit(key) ? key : 0;
    for (u32 i = 0; !virtualKey && i < ArrayLength(KEY_TABLE); ++i)
        if (KEY_TABLE[i].code == key) virtualKey = KEY_TABLE[i].virtualKey & ~EXTENDED_KEY;
    if (virtualKey == VK_DIVIDE) virtualKey = VK_OEM_2;  // both keys have the same scan code
    for (u32 scanCode = 1; virtualKey && scanCode < ArrayLength(US_LAYOUT); ++scanCode)
        if (US_LAYOUT[scanCode] == virtualKey) return HostKeyChar(scanCode);
    return 0;
}

// Asks the host and not the queue, so the answer can be ahead of key events that are still unread.
// Codes other than these five end in the assertion.
bool OsIsKeyDown(u32 key) {
    switch (key) {
    case OS_KEY_ALT: return HostKeyIsDown(VK_MENU);
    case OS_KEY_CTRL: return HostKeyIsDown(VK_CONTROL);
    case OS_KEY_SHIFT: return HostKeyIsDown(VK_SHIFT);
    case OS_KEY_SPACE: return HostKeyIsDown(VK_SPACE);
    case OS_KEY_RIGHT: return HostKeyIsDown(VK_RIGHT);
    default: ASSERT_NO_CASE(key);
    }
}

bool OsIsShiftDown() { return OsIsKeyDown(OS_KEY_SHIFT); }
bool OsIsCapsLockOn() { return HostKeyIsToggled(VK_CAPITAL); }

void OsSendPageDown() { HostKeyPress(VK_NEXT); }
void OsSendPageUp() { HostKeyPress(VK_PRIOR); }

// --- the queue ---

static constexpr u32 CLOSE_NONE = ~0u;

// Records before readIndex have been read, but stay in the array until the queue runs empty or
// OsInputCompact deletes them. The three positions count from the start of the array, so code that
// removes records must adjust them all.
struct InputQueue {
    TArray<HostMessage> records;
    u32 readIndex = 0;
    u32 closeIndex = CLOSE_NONE;  // index of a WM_CLOSE message
    u32 previousFrameEnd = 0;     // number of records at the end of the previous frame
};

static InputQueue & GetInputQueue() {
    static InputQueue s_queue;
    return s_queue;
}

// Only the pointer is kept, so the structure must stay valid while it is set.
static const OsInputMethod * s_method;

void OsInputSetMethod(const OsInputMethod * method) { s_method = method; }

void OsImeSetText(const char16_t * text, u32 chars) {
    if (s_method) s_method->setText(text, chars);
}
void OsImeSetRect(const HostRect & rect) {
    if (s_method) s_method->setRect(rect);
}
void OsImeSetSelection(u32 caret, u32 start, u32 end) {
    if (s_method) s_method->setSelection(caret, start, end);
}

void OsInputPost(const HostMessage & record) { GetInputQueue().records.Add(record); }

// The record has no room for an event, so lparam carries the address of a heap copy. The block in
// extra is not duplicated, only its address.
void OsInputPostEvent(const OsInputEvent & event) {
    OsInputPost({nullptr, OS_MSG_EVENT, 0, reinterpret_cast<iptr>(MemDup(&event, sizeof(event)))});
}

// Frees the copy made by OsInputPostEvent, but not the block in extra, which passes to the caller.
// Call it once per record, since the record keeps the old address afterwards.
static OsInputEvent TakePostedEvent(const HostMessage & message) {
    auto * posted = reinterpret_cast<OsInputEvent *>(message.lparam);
    const OsInputEvent event = *posted;
    MemFree(posted);
    return event;
}

// A message is queued even if the input method has handled it, in the form that filter leaves it.
// The result only tells the window procedure whether to go on with it.
bool OsInputWindowMessage(HWindow window, u32 message, uptr wparam, iptr lparam) {
    HostMessage record = {window, message, wparam, lparam};
    const bool isConsumed = s_method && s_method->filter(&record);
    InputQueue & queue = GetInputQueue();
    // The index is taken after filter has run, because events that filter posts are queued ahead
    // of this message.
    if (message == WM_CLOSE) queue.closeIndex = queue.records.Count();
    queue.records.Add(record);
    return isConsumed;
}

static bool QueuePop(HostMessage * message) {
    InputQueue & queue = GetInputQueue();
    if (queue.readIndex >= queue.records.Count()) return false;
    *message = queue.records[queue.readIndex++];
    // After the last record the array is emptied and the positions start again; they would
    // otherwise point past its end. A noted WM_CLOSE has been read by then and is forgotten too.
    if (queue.readIndex == queue.records.Count()) {
        queue.records.Clear();
        queue.readIndex = queue.previousFrameEnd = 0;
        queue.closeIndex = CLOSE_NONE;
    }
    return true;
}

// Deletes the records that were read and those that were already there at the end of the previous
// frame. With 5 records, 2 of them read and previousFrameEnd at 3, the first 3 go. The other 2
// move to the front and expire at the next call.
void OsInputCompact(HWindow window) {
    InputQueue & queue = GetInputQueue();
    const u32 expiredCount = std::max(queue.readIndex, queue.previousFrameEnd);
    // Starts at readIndex, because the blocks of events read earlier belong to whoever took them.
    // Nobody else can free those of the unread ones.
    for (u32 i = queue.readIndex; i < expiredCount; ++i)
        if (queue.records[i].message == OS_MSG_EVENT) MemFree(TakePostedEvent(queue.records[i]).extra);
    queue.records.Delete(0, expiredCount);
    queue.readIndex = 0;
    queue.previousFrameEnd = queue.records.Count();
    // Whoever reads WM_CLOSE closes the window. If nobody reads it within a frame, it is closed here.
    const bool isClosing = queue.closeIndex < expiredCount;
    // A WM_CLOSE that remains moves with its record: from index 5 to 2 if 3 records expire.
    if (queue.closeIndex != CLOSE_NONE)
        queue.closeIndex = isClosing ? CLOSE_NONE : queue.closeIndex - expiredCount;
    if (isClosing) HostWindowDestroy(window);
}

// A composition is inserted into the text that the field has last reported. If typed characters are still in the
// queue, the field must process them first and report its new text.
static bool MustDeferMessage(const HostMessage & message) {
    if (message.message != WM_IME_STARTCOMPOSITION) return false;
    const InputQueue & queue = GetInputQueue();
    return std::any_of(
        queue.records.begin() + queue.readIndex, queue.records.end(), [](const HostMessage & record) {
            // A WM_CHAR with a wparam of 0 does not hold the composition back.
            return record.message == WM_KEYDOWN || (record.message == WM_CHAR && record.wparam);
        });
}

// Handles one message per call. Deferring a message returns false, which ends pumping for this
// frame and lets the queue be read. The next call delivers that message without testing it again,
// so it waits only once. quit is not written when the result is false.
bool OsPumpMessage(bool * quit) {
    static std::optional<HostMessage> s_deferredMessage;  // delivered by the next call
    HostMessage message;
    if (s_deferredMessage) {
        message = *std::exchange(s_deferredMessage, std::nullopt);
    } else if (!HostMessageTake(&message)) {
        return false;
    } else if (MustDeferMessage(message)) {
        s_deferredMessage = message;
        return false;
    }
    *quit = message.message == WM_QUIT;
    // WM_QUIT belongs to no window, and a key that the input method takes must not reach the
    // window, so neither is dispatched.
    if (*quit || (s_method && s_method->consumeKey(message))) return true;
    // Code that runs during the dispatch may change the precision of the floating-point unit, so
    // the caller's setting is put back.
    const u32 precision = FpuGetPrecision();
    HostMessageDispatch(message);
    FpuSetPrecision(precision);
    return true;
}

// --- the mouse ---

static bool s_isMouseLocked;
// One bit per button code. Changes when button messages are converted, and decides when the
// capture begins and ends.
static u32 s_pressedButtons;

bool OsMouseLock() {
    HostMouseLock(true);
    return s_isMouseLocked = true;
}

void OsMouseUnlock() {
    if (std::exchange(s_isMouseLocked, false)) HostMouseLock(false);
}

static bool TranslateButton(const HostMessage & message, OsInputEvent * event) {
    // The high word of wparam tells the two extra buttons apart: 2 gives code 4, anything else
    // code 3. It is used only if the message is for none of the three main buttons.
    const u32 extraButton = message.wparam >> 16 == 2 ? 4 : 3;
    bool isDown = false;
    switch (message.message) {
    case WM_LBUTTONDBLCLK:
    case WM_MBUTTONDBLCLK:
    case WM_RBUTTONDBLCLK:
    // Windows sends the double click in place of the second down message, so it must count as a
    // press as well.
    case WM_XBUTTONDBLCLK: event->flag = 1; [[fallthrough]];
    case WM_LBUTTONDOWN:
    case WM_MBUTTONDOWN:
    case WM_RBUTTONDOWN:
    case WM_XBUTTONDOWN: isDown = true; break;
    default: break;
    }
    switch (message.message) {
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
    case WM_LBUTTONUP: event->code = 0; break;
    case WM_MBUTTONDOWN:
    case WM_MBUTTONDBLCLK:
    case WM_MBUTTONUP: event->code = 1; break;
    case WM_RBUTTONDOWN:
    case WM_RBUTTONDBLCLK:
    case WM_RBUTTONUP: event->code = 2; break;
    default: event->code = extraButton; break;
    }
    event->type = isDown ? OS_INPUT_BUTTON_DOWN : OS_INPUT_BUTTON_UP;
    event->x = MessageX(message.lparam);
    event->y = MessageY(message.lparam);

    const u32 previousButtons = s_pressedButtons;
    // Left pressed gives 1, right added gives 5, left released leaves 4. The capture lasts from
    // the first press to the last release, so that a release outside the window is still received.
    s_pressedButtons = isDown ? previousButtons | 1u << event->code : previousButtons & ~(1u << event->code);
    if (isDown && !previousButtons) HostMouseCapture(message.window);
    // The bits are already 0 here, so the WM_CAPTURECHANGED that this causes is not reported as a
    // lost capture.
    if (previousButtons && !s_pressedButtons) HostMouseCapture(nullptr);
    return true;
}

// --- messages to events ---

static bool TranslateKey(const HostMessage & message, OsInputEvent * event) {
    // The key comes from the scan code, which can name the real key even if the input method has
    // taken it. The test for VK_PROCESSKEY therefore needs wparam.
    const u32 key = KeyFromMessage(message);
    // Alt+Enter and Alt+F4 are handled by the window itself.
    if (message.message == WM_SYSKEYDOWN && (key == OS_KEY_ENTER || key == OS_KEY_F4)) return false;
    if (message.wparam == VK_PROCESSKEY) return false;  // handled by the input method
    const bool isDown = message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN;
    event->type = isDown ? OS_INPUT_KEY_DOWN : OS_INPUT_KEY_UP;
    event->code = key;
    event->flag = message.lparam & KEY_WAS_DOWN ? OS_INPUT_REPEAT : 0;
    return true;
}

// Rejects control characters, such as 8 from Backspace and 13 from Enter; those keys arrive as key
// events. The event is filled in even then, so use it only if the result is true.
static bool TranslateChar(const HostMessage & message, OsInputEvent * event) {
    constexpr u32 DELETE_CHARACTER = 0x7F;
    event->type = OS_INPUT_CHAR;
    event->code = static_cast<u16>(message.wparam);
    event->flag = message.lparam & KEY_WAS_DOWN ? OS_INPUT_REPEAT : 0;
    return event->code >= ' ' && event->code != DELETE_CHARACTER;
}

// The input method hears of the change when the message is read, and so after the input that was
// queued before it.
static bool TranslateFocus(const HostMessage & message, OsInputEvent * event) {
    const bool hasFocus = message.message == WM_SETFOCUS;
    if (s_method) s_method->focus(message.window, hasFocus);
    event->type = hasFocus ? OS_INPUT_FOCUS_GAINED : OS_INPUT_FOCUS_LOST;
    return true;
}

static bool TranslatePosition(const HostMessage & message, OsInputType type, OsInputEvent * event) {
    event->type = type;
    event->x = MessageX(message.lparam);
    event->y = MessageY(message.lparam);
    return true;
}

// Returns true so that callers can put it behind a condition with &&.
static bool FillEvent(OsInputType type, u32 code, OsInputEvent * event) {
    event->type = type;
    event->code = code;
    return true;
}

// Convert each message only once, since this has side effects: it updates the pressed buttons,
// informs the input method about the focus and frees the copy of a posted event. Fields that a
// type does not use are 0.
bool OsInputConvert(const HostMessage & message, OsInputEvent * event) {
    *event = {};
    switch (message.message) {
    case WM_CHAR: return TranslateChar(message, event);
    case WM_KEYDOWN:
    case WM_KEYUP:
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP: return TranslateKey(message, event);
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_LBUTTONDBLCLK:
    case WM_MBUTTONDOWN:
    case WM_MBUTTONUP:
    case WM_MBUTTONDBLCLK:
    case WM_RBUTTONDOWN:
    case WM_RBUTTONUP:
    case WM_RBUTTONDBLCLK:
    case WM_XBUTTONDOWN:
    case WM_XBUTTONUP:
    case WM_XBUTTONDBLCLK: return TranslateButton(message, event);
    // Shortly after locking or unlocking the mouse, messages of the other kind may still arrive.
    case WM_MOUSEMOVE: return !s_isMouseLocked && TranslatePosition(message, OS_INPUT_MOUSE_MOVE, event);
    case WM_MOTION: return s_isMouseLocked && TranslatePosition(message, OS_INPUT_MOUSE_MOVE, event);
    case WM_MOUSELEAVE: return FillEvent(OS_INPUT_MOUSE_LEAVE, 0, event);
    case WM_MOUSEWHEEL: {
        // Wheel messages have screen coordinates, unlike the button messages. With the client area
        // at 300, 200, the position 350, 260 becomes 50, 60.
        const HostRect client = HostWindowGetClient(message.window);
        TranslatePosition(message, OS_INPUT_WHEEL, event);
        event->x -= client.left;
        event->y -= client.top;
        // The high word is signed: 0xFF88 is -120 and is stored as 0xFFFFFF88, so readers must
        // convert the code back to a signed number.
        event->code = static_cast<u32>(static_cast<i16>(message.wparam >> 16));
        return true;
    }
    case WM_CAPTURECHANGED: {
        // If buttons are still held, the capture was taken away and their releases may not arrive.
        // Clearing the bits lets the next press capture the mouse again.
        const u32 heldButtons = std::exchange(s_pressedButtons, 0);
        return heldButtons && FillEvent(OS_INPUT_CAPTURE_LOST, 0, event);
    }
    case WM_SETFOCUS:
    case WM_KILLFOCUS: return TranslateFocus(message, event);
    case WM_MOVE: return TranslatePosition(message, OS_INPUT_WINDOW_MOVED, event);
    case WM_SIZE: return TranslatePosition(message, OS_INPUT_WINDOW_SIZE, event);
    case WM_ACTIVATEAPP: return FillEvent(OS_INPUT_ACTIVATE_APP, static_cast<u32>(message.wparam), event);
    // The high word tells whether the window is minimized and must not count. Activation by a
    // click has the value 2 and is reported as 1.
    case WM_ACTIVATE: return FillEvent(OS_INPUT_ACTIVATE, (message.wparam & 0xFFFF) != 0, event);
    case WM_TIMER: return FillEvent(OS_INPUT_TIMER, 0, event);
    case WM_DEVICECHANGE:
        return (message.wparam == DBT_DEVICEARRIVAL || message.wparam == DBT_DEVICEREMOVECOMPLETE) &&
               FillEvent(OS_INPUT_DEVICE_CHANGE, message.wparam == DBT_DEVICEARRIVAL, event);
    case OS_MSG_DEVICE_RESET_REQUESTED: return FillEvent(OS_INPUT_DEVICE_RESET_REQUESTED, 0, event);
    case OS_MSG_DEVICE_WAS_RESET: return FillEvent(OS_INPUT_DEVICE_WAS_RESET, 0, event);
    case WM_CLOSE: HostWindowDestroy(message.window); return false;
    case OS_MSG_EVENT: *event = TakePostedEvent(message); return true;
    default: return false;
    }
}

// Passes over messages that give no event, so false means that the queue has been read to its end.
bool OsInputGetEvent(OsInputEvent * event) {
    ASSERT(event);
    HostMessage message;
    while (QueuePop(&message))
        if (OsInputConvert(message, event)) return true;
    return false;
}
