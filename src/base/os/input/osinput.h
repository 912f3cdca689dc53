// osinput.h - what the player does with keys and mouse, in the program's own terms.
//
// The device window's procedure hands every message to OsInputWindowMessage, which keeps it in a queue.
// The event loop pumps the thread's messages (OsPumpMessage), then takes the input (OsInputGetEvent).
// Records that nobody takes go at the second frame's end after they came; a WM_CLOSE that nobody takes
// then closes the window all the same.
//
// Keys are known by their place on the keyboard: a key has the code of what the US layout prints on it,
// whatever layout the player uses. OsKeyToChar tells what he reads on it.
//
// Everything here runs on the device window's thread; OsIsKeyDown may be asked from any thread.
#pragma once
#include "host/window/window.h"

constexpr u32 OS_KEYS = 117;  // key codes are below; letters and digits are their ASCII values
constexpr u32 OS_BUTTONS = 5;

enum OsKey : u32 {
    OS_KEY_ALT = 0x00,
    OS_KEY_CTRL = 0x01,
    OS_KEY_SHIFT = 0x02,
    OS_KEY_CAPS_LOCK = 0x05,
    OS_KEY_ESCAPE = 0x09,
    OS_KEY_PRINT_SCREEN = 0x10,  // often only its release is reported
    OS_KEY_BACKSPACE = 0x12,
    OS_KEY_DELETE = 0x13,
    OS_KEY_ENTER = 0x14,
    OS_KEY_SPACE = 0x15,
    OS_KEY_TAB = 0x16,
    OS_KEY_END = 0x17,
    OS_KEY_HOME = 0x18,
    OS_KEY_INSERT = 0x19,
    OS_KEY_PAGE_DOWN = 0x1A,
    OS_KEY_PAGE_UP = 0x1B,
    OS_KEY_DOWN = 0x1C,
    OS_KEY_LEFT = 0x1D,
    OS_KEY_RIGHT = 0x1E,
    OS_KEY_UP = 0x1F,
    OS_KEY_F4 = 0x23,
    OS_KEY_PAD_ENTER = 0x69,
    OS_KEY_RIGHT_ALT = 0x72,
    OS_KEY_RIGHT_CTRL = 0x73,
    OS_KEY_UNKNOWN = 0x74,
};

enum OsInputType : u32 {                  // x, y; code; flag
    OS_INPUT_CHAR = 0,                    // -; UTF-16 unit; OS_INPUT_REPEAT
    OS_INPUT_DEVICE_CHANGE = 1,           // -; 1 arrived, 0 gone
    OS_INPUT_DEVICE_RESET_REQUESTED = 2,  // the graphics device asks for a reset
    OS_INPUT_DEVICE_WAS_RESET = 3,        //
    OS_INPUT_IME_CANDIDATES_CHANGE = 4,   // extra: ImeCandidateList
    OS_INPUT_IME_CANDIDATES_OPEN = 5,     // extra: ImeCandidateList
    OS_INPUT_IME_CANDIDATES_CLOSE = 6,    //
    OS_INPUT_IME_CHAR = 7,                // as a character
    OS_INPUT_IME_STATUS = 8,              // -; 0 closed, else 1 | indicator << 16; language
    OS_INPUT_IME_READING = 9,             // extra: ImeReadingString
    OS_INPUT_IME_READING_CLOSE = 10,      //
    OS_INPUT_IME_SELECTION = 11,          // caret; start; end: text services have moved the selection
    OS_INPUT_IME_COMPOSITION = 12,        // extra: ImeComposition
    OS_INPUT_KEY_DOWN = 13,               // -; key code; OS_INPUT_REPEAT
    OS_INPUT_KEY_UP = 14,                 //
    OS_INPUT_FOCUS_LOST = 15,             //
    OS_INPUT_BUTTON_DOWN = 16,            // position; 0 left, 1 middle, 2 right, 3, 4; 1 for a double click
    OS_INPUT_MOUSE_LEAVE = 17,            //
    OS_INPUT_MOUSE_MOVE = 18,             // position, or the motion while the mouse is locked
    OS_INPUT_BUTTON_UP = 19,              // position; button
    OS_INPUT_CAPTURE_LOST = 20,           //
    OS_INPUT_WHEEL = 21,                  // position; steps of 120, signed
    OS_INPUT_WINDOW_MOVED = 22,           // position
    OS_INPUT_ACTIVATE_APP = 23,           // -; 1 or 0
    OS_INPUT_ACTIVATE = 24,               // -; 1 or 0
    OS_INPUT_FOCUS_GAINED = 25,           //
    OS_INPUT_WINDOW_SIZE = 26,            // width, height
    OS_INPUT_TIMER = 27,                  //
};
constexpr u32 OS_INPUT_REPEAT = 0x4000;  // the key was down already

struct OsInputEvent {
    u32 type;
    i32 x;
    i32 y;
    u32 code;
    u32 flag;
    void * extra;  // a heap block that whoever took the event frees
};

// Blocks of the input method's events. What they count lies behind them.
struct ImeCandidateList {
    u32 isVertical;
    u32 total;
    u32 layout;
    i32 selected;  // -1: none shown
    u32 first;     // index of the page's first
    u32 pageSize;
    u32 strings;  // of the page, zero-terminated, one behind the other
    u32 bytes;
};
struct ImeReadingString {
    u32 isHorizontal;
    u32 characters;
    i32 error;  // the first wrong character, or -1
    u32 bytes;  // 4 a character: it and a zero
};
struct ImeComposition {  // the focused text with the composition in it, then its runs
    u32 start;
    u32 end;
    u32 caret;
    u32 isComposing;
    u32 isInterim;
    u32 runs;
    u32 textBytes;
    u32 runBytes;
};

// Messages of the program's own that travel in the queue.
constexpr u32 OS_MSG_DEVICE_RESET_REQUESTED = 0x8000;
constexpr u32 OS_MSG_DEVICE_WAS_RESET = 0x8001;
constexpr u32 OS_MSG_EVENT = 0x8004;  // carries an event: OsInputPostEvent

bool OsPumpMessage(bool * quit);  // false: no more for this frame
// True: the input method took it.
bool OsInputWindowMessage(HWindow window, u32 message, uptr wparam, iptr lparam);
void OsInputPost(const HostMessage & record);
void OsInputPostEvent(const OsInputEvent & event);                       // its block goes with it
bool OsInputGetEvent(OsInputEvent * event);                              // false: none is left
bool OsInputConvert(const HostMessage & message, OsInputEvent * event);  // false: it says nothing to us
void OsInputCompact(HWindow window);                                     // at the end of each frame

bool OsIsKeyDown(u32 key);  // Alt, Ctrl, Shift, Space or Right
bool OsIsShiftDown();
bool OsIsCapsLockOn();
char16_t OsKeyToChar(u32 key);  // what the player's layout types there; 0: nothing

// As if the player had pressed the key: the input method turns the page of its candidates.
void OsSendPageDown();
void OsSendPageUp();

// While the mouse is locked the pointer is hidden and moves bring their difference; then it is back where
// it was.
bool OsMouseLock();
void OsMouseUnlock();

// The input method layer sits in the stream. What it makes of the messages it posts as events.
struct OsInputMethod {
    bool (*consumeKey)(const HostMessage & message);  // before its window gets it; true: it never does
    // Before the record is queued, and may change it; true: the window needs to do nothing more.
    bool (*filter)(HostMessage * message);
    void (*focus)(HWindow window, bool hasFocus);
    // What the focused edit field holds: ime.h.
    void (*setText)(const char16_t * text, u32 chars);
    void (*setRect)(const HostRect & rect);
    u32 (*setSelection)(u32 caret, u32 start, u32 end);
};
void OsInputSetMethod(const OsInputMethod * method);  // null: none

// The edit field's way to the input method; without one nobody listens.
void OsImeSetText(const char16_t * text, u32 chars);
void OsImeSetRect(const HostRect & rect);
void OsImeSetSelection(u32 caret, u32 start, u32 end);
