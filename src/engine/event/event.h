// event.h - the event loop of the client.
//
// An event context owns a queue of incoming events, a list of handlers for each event id, one-shot timers, and a
// property context. All game logic, interface, rendering and server messages run in handlers of one interactive
// context. Contexts have no threads of their own: the idle procedure of the worker threads runs each context that is
// due, one step at a time. The interactive context always runs on the same worker.
//
// A step: window messages and input become events; EVENT_TIME advances the context's clock; queued events are handled
// in order; due timers fire; EVENT_TICK drives all animation.
//
// Inside a context, time only advances by events. A context that records writes every event that it handles to a
// file. A playback handles the same events at the same times, and so repeats the complete run. The file contains
// everything that the player has typed.
//
// Handlers, timers and steps run on the context's thread. EventPost, EventSignal and EventQuit can be called from any
// thread.
#pragma once
#include "base/os/input/osinput.h"
#include "engine/gr/grhandle.h"

struct EventContext;
class EventPlaybackSource;  // evtplayback.h

enum EventId : u32 {
    EVENT_ACTIVATE_APP = 0,            // u32: 1 if a window of the program has the focus
    EVENT_TIME = 1,                    // u32 milliseconds since the last step
    EVENT_TICK = 2,                    // u32 milliseconds; hdr.param: EventTickResult
    EVENT_CHAR = 3,                    // EventChar
    EVENT_CREATE = 4,                  // EventCreate, then the data given to the creation
    EVENT_MOUSE_CAPTURE = 5,           // u32: 0 captured, 1 released
    EVENT_QUIT = 6,                    //
    EVENT_OUT_OF_SYNC = 7,             // EventOutOfSync: a playback deviates from its recording
    EVENT_DEVICE_RESET_REQUESTED = 8,  //
    EVENT_DEVICE_WAS_RESET = 9,        //
    EVENT_IME_CANDIDATES_CHANGE = 15,  // ImeCandidateList, see base/os/input/osinput.h
    EVENT_IME_CANDIDATES_CLOSE = 16,   //
    EVENT_IME_CANDIDATES_OPEN = 17,    // ImeCandidateList
    EVENT_IME_CHAR = 18,               // EventChar
    EVENT_IME_STATUS = 19,             // EventWords: 0, open and indicator, language
    EVENT_IME_READING = 20,            // ImeReadingString
    EVENT_IME_READING_CLOSE = 21,      //
    EVENT_IME_RESERVED = 22,           // EventWords
    EVENT_IME_COMPOSITION = 23,        // EventComposition, then text and runs
    EVENT_RESERVED_24 = 24,
    EVENT_KEY_DOWN = 25,      // EventKey
    EVENT_KEY_UP = 26,        // EventKey
    EVENT_FOCUS_LOST = 27,    //
    EVENT_MOUSE_DRAG = 28,    // EventMouse: motion while captured
    EVENT_MOUSE_DOWN = 29,    // EventMouse
    EVENT_MOUSE_LEAVE = 30,   //
    EVENT_MOUSE_MOVE = 31,    // EventMouse
    EVENT_MOUSE_UP = 32,      // EventMouse
    EVENT_MOUSE_WHEEL = 33,   // EventMouse
    EVENT_WINDOW_MOVED = 34,  // Coord2i
    EVENT_APP = 35,           // EventApp, then its data
    EVENT_FOCUS_GAINED = 36,  //
    EVENT_WINDOW_SIZE = 37,   // Coord2u
    EVENT_CLOCK_SET = 38,     // u64: the real time, after a suspend or a change of the system clock
    EVENT_TIMER = 39,         // EventTimerData; reaches only the timer's own handler
    EVENTS = 40,              // ids below have handlers

    EVENT_SIGNAL = 40,       // only recorded: asynchronous work with this number has finished
    EVENT_TICK_RESULT = 41,  // only recorded: check0 and check1 of EventTickResult
    EVENT_IDS = 42,
};

struct EventTickResult {  // filled in by handlers of EVENT_TICK
    u32 check0;           // recorded, and compared by a playback
    u32 check1;
    u32 waitMs;  // maximum delay until the next step of a context without input
};
struct EventChar {
    u32 character;
    u32 repeat;
    u32 modifiers;  // bit k: key k is down (0 Alt, 1 Ctrl, 2 Shift)
};
struct EventCreate {
    u64 realTime;
    u32 ms;
    u32 bytes;  // size of the data that follows
};
struct EventOutOfSync {
    u32 recorded[2];
    u32 live[2];
};
struct EventWords {
    u32 words[3];
};
struct EventComposition {
    ImeComposition composition;
    u32 bytes;  // size of the text and runs that follow
};
struct EventKey {
    u32 key;
    u32 repeat;
    u32 modifiers;
};
struct EventMouse {
    u32 button;       // 0 left, 1 middle, 2 right, 3, 4; 5: motion; wheel: rotation, 120 per step
    u32 doubleClick;  //
    f32 x;            // 0..1 over the client area, from the left
    f32 y;            // 0..1, from the bottom; EVENT_MOUSE_DRAG: distance moved
    u32 buttons;      // pressed buttons, one bit each
    u32 modifiers;
};
struct EventApp {
    u32 code;
    u32 duringPlayback;
    u32 bytes;  // size of the data that follows; it is recorded, so it must not contain pointers
};
struct EventTimerData {
    void * param;
    f32 seconds;  // since the timer was set
};

struct EventHdr {
    bool isReplayed;
    bool isExternal;  // comes from outside the program
    u32 id;
    u32 bytes;
    bool * stop;  // if set to true, later handlers do not get the event; null for timers
    void * param;
};
using EventHandlerProc = void (*)(const EventHdr * hdr, const void * data);

// --- contexts ---

// EVENT_CREATE contains the start data; its handler builds the application. recordFile: null, or the file to which
// the run is written at its end. hideSecrets removes passwords from the recorded start data.
using EventHideProc = void (*)(void * startData, u32 bytes);
EventContext * EventContextCreateInteractive(EventHandlerProc createHandler, u32 bytes, const void * data,
                                             const char16_t * recordFile = nullptr,
                                             EventHideProc hideSecrets = nullptr);
EventContext * EventContextCreatePlayback(EventHandlerProc createHandler, const char16_t * recordFile);

// Creates any kind of context. One without a window runs on any worker. It sleeps until an event is posted, a timer
// is due, or the delay that its last tick requested is over.
enum EventContextKind : u32 {
    EVENT_CONTEXT_INTERACTIVE = 0x1,  // receives the player's input; the program ends with it
    EVENT_CONTEXT_PLAYBACK = 0x4,     // handles the events of its source, then ends
};
struct EventContextParams {
    u32 kind = 0;                              // EventContextKind
    EventHandlerProc createHandler = nullptr;  // this and all following members are optional
    u32 bytes = 0;
    const void * data = nullptr;
    const char16_t * recordFile = nullptr;
    EventHideProc hideSecrets = nullptr;
    EventPlaybackSource * source = nullptr;  // owned by the context
};
EventContext * EventContextCreate(const EventContextParams & params);  // null: the program is ending

EventContext * EventContextGetActive();  // context of the calling thread

// --- for handlers, on the context's thread ---

void EventSetHandler(u32 id, EventHandlerProc handler, i32 priority = 0);  // higher priorities come first
void EventRemoveHandler(u32 id, EventHandlerProc handler);
void EventSetTimer(f32 seconds, EventHandlerProc handler, void * param);  // fires once
void EventKillTimer(EventHandlerProc handler, void * param);
void EventPostQuit();                // ends this context
void EventCaptureMouse(u32 button);  // ends when the button is released
bool EventIsPlayback();
void EventSetMapId(u32 mapId);  // for the crash report

// State of keys and mouse according to the handled events, so a playback gets the same results.
bool EventIsKeyDown(u32 key);
bool EventIsKeyToggled(u32 key);  // only for Caps Lock
bool EventIsButtonDown(u32 button);
Coord2u EventGetClientSize();

// The last reported state of the input method. Text fields that enable or disable it also set this.
struct EventInputLanguage {
    u32 status;    // the second word of EVENT_IME_STATUS
    u32 language;  // the third word
};
EventInputLanguage EventGetInputLanguage();
void EventSetInputLanguage(const EventInputLanguage & language);

// --- from any thread ---

// A playback ignores recorded events, because its recording contains them.
enum EventPlayback : bool {
    EVENT_IS_RECORDED,
    EVENT_ALSO_IN_PLAYBACK
};
// False: the context has ended.
bool EventPost(EventContext * context, EventPlayback playback, u32 code, const void * data, u32 bytes);
void EventSignal(EventContext * context, u32 signal);  // asynchronous work number `signal` has finished
void EventQuit();                                      // ends all contexts, and then the program

void EventSetFrameRateLimit(u32 framesPerSecond);  // applies to the interactive context; 0: no limit
void EventSetEndHook(void (*proc)());              // called once, when the interactive context ends

// Keeps the interface's device open until the interactive context has ended. Uses the end hook.
void EvtSetGrDevice(HGrDevice device);
