// osinput.h - keyboard, mouse and window input of the device window, as events with the program's own codes.
//
// The window procedure passes each message to OsInputWindowMessage, which queues it. The event loop first processes
// the thread's messages (OsPumpMessage), and then reads the events (OsInputGetEvent). Unread messages are deleted at
// the end of the second frame after their arrival; an unread WM_CLOSE then still closes the window.
//
// Key codes identify the position of a key: a key has the code of the character on the US layout, independent of the
// player's layout. OsKeyToChar returns the character on the player's layout.
//
// Call all functions on the device window's thread, except OsIsKeyDown, which is thread-safe.
#pragma once
#include "host/window/window.h"

constexpr u32 OS_KEYS = 117;  // number of key codes; those of letters and digits are their ASCII values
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

enum OsInputType : u32 {                  // each comment lists the contents of: x, y; code; flag
    OS_INPUT_CHAR = 0,                    // -; UTF-16 unit; OS_INPUT_REPEAT
    OS_INPUT_DEVICE_CHANGE = 1,           // -; 1: connected, 0: removed
    OS_INPUT_DEVICE_RESET_REQUESTED = 2,  // the graphics device requests a reset
    OS_INPUT_DEVICE_WAS_RESET = 3,        //
    OS_INPUT_IME_CANDIDATES_CHANGE = 4,   // extra: ImeCandidateList
    OS_INPUT_IME_CANDIDATES_OPEN = 5,     // extra: ImeCandidateList
    OS_INPUT_IME_CANDIDATES_CLOSE = 6,    //
    OS_INPUT_IME_CHAR = 7,                // like OS_INPUT_CHAR
    OS_INPUT_IME_STATUS = 8,              // -; 0 closed, else 1 | indicator << 16; language
    OS_INPUT_IME_READING = 9,             // extra: ImeReadingString
    OS_INPUT_IME_READING_CLOSE = 10,      //
    OS_INPUT_IME_SELECTION = 11,          // caret; start; end: text services have changed the selection
    OS_INPUT_IME_COMPOSITION = 12,        // extra: ImeComposition
    OS_INPUT_KEY_DOWN = 13,               // -; key code; OS_INPUT_REPEAT
    OS_INPUT_KEY_UP = 14,                 //
    OS_INPUT_FOCUS_LOST = 15,             //
    OS_INPUT_BUTTON_DOWN = 16,            // position; 0 left, 1 middle, 2 right, 3, 4; 1 for a double click
    OS_INPUT_MOUSE_LEAVE = 17,            //
    OS_INPUT_MOUSE_MOVE = 18,             // position; or the movement, while the mouse is locked
    OS_INPUT_BUTTON_UP = 19,              // position; button
    OS_INPUT_CAPTURE_LOST = 20,           //
    OS_INPUT_WHEEL = 21,                  // position; signed, 120 per step
    OS_INPUT_WINDOW_MOVED = 22,           // position
    OS_INPUT_ACTIVATE_APP = 23,           // -; 1 or 0
    OS_INPUT_ACTIVATE = 24,               // -; 1 or 0
    OS_INPUT_FOCUS_GAINED = 25,           //
    OS_INPUT_WINDOW_SIZE = 26,            // width, height
    OS_INPUT_TIMER = 27,                  //
};
constexpr u32 OS_INPUT_REPEAT = 0x4000;  // the key was already pressed

struct OsInputEvent {
    u32 type;
    i32 x;
    i32 y;
    u32 code;
    u32 flag;
    void * extra;  // a heap block, which the receiver of the event must free
};

// Records at the start of `extra` in events of the input method. The texts and arrays follow each record.
struct ImeCandidateList {
    u32 isVertical;
    u32 total;
    u32 layout;
    i32 selected;  // -1: no selection
    u32 first;     // index of the first candidate on the page
    u32 pageSize;
    u32 strings;  // number of strings that follow: the candidates on the page, zero-terminated
    u32 bytes;
};
struct ImeReadingString {
    u32 isHorizontal;
    u32 characters;
    i32 error;  // index of the first invalid character; -1: none
    u32 bytes;  // 4 per character, since each has a terminator
};
struct ImeComposition {  // followed by the field's text including the composition, then by its runs
    u32 start;
    u32 end;
    u32 caret;
    u32 isComposing;
    u32 isInterim;
    u32 runs;
    u32 textBytes;
    u32 runBytes;
};

// Messages defined by the program, which are also stored in the queue.
constexpr u32 OS_MSG_DEVICE_RESET_REQUESTED = 0x8000;
constexpr u32 OS_MSG_DEVICE_WAS_RESET = 0x8001;
constexpr u32 OS_MSG_EVENT = 0x8004;  // contains an event from OsInputPostEvent

bool OsPumpMessage(bool * quit);  // false: no more messages in this frame
// Queues a message. True: the input method has handled it, so the window must not.
bool OsInputWindowMessage(HWindow window, u32 message, uptr wparam, iptr lparam);
void OsInputPost(const HostMessage & record);
void OsInputPostEvent(const OsInputEvent & event);  // the queue takes ownership of the event's block
bool OsInputGetEvent(OsInputEvent * event);         // false: the queue is empty
bool OsInputConvert(const HostMessage & message, OsInputEvent * event);  // false: the message is ignored
void OsInputCompact(HWindow window);                                     // call it at the end of each frame

bool OsIsKeyDown(u32 key);  // only for Alt, Ctrl, Shift, Space and Right
bool OsIsShiftDown();
bool OsIsCapsLockOn();
char16_t OsKeyToChar(u32 key);  // the character on the player's keyboard layout; 0: none

// Simulate a key press, so that the input method shows the next or previous page of candidates.
void OsSendPageDown();
void OsSendPageUp();

// While the mouse is locked, the pointer is hidden, and move events contain the relative movement. Unlocking restores
// the pointer's position.
bool OsMouseLock();
void OsMouseUnlock();

// Callbacks of the input method layer. It can handle or change messages, and posts its results as events.
struct OsInputMethod {
    // Called before the window receives the key; true: it does not receive it.
    bool (*consumeKey)(const HostMessage & message);
    // Called before a message is queued, and can change it. True: the window must not handle the message.
    bool (*filter)(HostMessage * message);
    void (*focus)(HWindow window, bool hasFocus);
    // Content of the focused edit field, see ime.h.
    void (*setText)(const char16_t * text, u32 chars);
    void (*setRect)(const HostRect & rect);
    u32 (*setSelection)(u32 caret, u32 start, u32 end);
};
void OsInputSetMethod(const OsInputMethod * method);  // null: none

// For edit fields: forwarded to the input method, if there is one.
void OsImeSetText(const char16_t * text, u32 chars);
void OsImeSetRect(const HostRect & rect);
void OsImeSetSelection(u32 caret, u32 start, u32 end);
