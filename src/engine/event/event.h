// event.h - the heart of the client: what happens reaches its handlers here.
//
// An event context owns a queue of incoming events, a list of handlers for each event id, one-shot
// timers, and the thread's property context. All game logic, interface, drawing and server messages
// run inside handlers of one interactive context. Contexts have no thread of their own: the workers'
// idle procedure runs each context that is due, one step at a time. The interactive context stays with
// the first worker that ran it.
//
// One step: window messages and input become events; event TIME advances the context's clock; queued
// events are handled in order; due timers fire; event TICK drives everything that moves.
//
// Time inside a context comes from its events alone. A context that records writes every event it
// handles to a file; played back, the same events meet the same times, so the whole run repeats. The
// file holds what the player typed.
//
// Handlers, timers and steps of a context run on its thread. EventPost, EventSignal and EventQuit may
// be called from any thread.
#pragma once
#include "base/os/input/osinput.h"
#include "engine/gr/grhandle.h"

struct EventContext;
class EventPlaybackSource;  // evtplayback.h

enum EventId : u32 {
    EVENT_ACTIVATE_APP = 0,            // u32: 1 when a window of the program has the focus
    EVENT_TIME = 1,                    // u32 milliseconds since the last step
    EVENT_TICK = 2,                    // u32 milliseconds; hdr.param: EventTickResult
    EVENT_CHAR = 3,                    // EventChar
    EVENT_CREATE = 4,                  // EventCreate, then the data given to the creation
    EVENT_MOUSE_CAPTURE = 5,           // u32: 0 captured, 1 released
    EVENT_QUIT = 6,                    //
    EVENT_OUT_OF_SYNC = 7,             // EventOutOfSync: a playback drifts from its recording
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
    EVENT_CLOCK_SET = 38,     // u64: the real time, when the machine has slept or its clock was set
    EVENT_TIMER = 39,         // EventTimerData; reaches only the timer's own handler
    EVENTS = 40,              // ids below have handlers

    EVENT_SIGNAL = 40,       // recorded: the work with this number was done
    EVENT_TICK_RESULT = 41,  // recorded: the first two words of the tick's result
    EVENT_IDS = 42,
};

struct EventTickResult {  // handlers of the tick fill it
    u32 check0;           // recorded, and compared when the run is played back
    u32 check1;
    u32 waitMs;  // how long a context without input may rest
};
struct EventChar {
    u32 character;
    u32 repeat;
    u32 modifiers;  // bit k: key k is down (0 Alt, 1 Ctrl, 2 Shift)
};
struct EventCreate {
    u64 realTime;
    u32 ms;
    u32 bytes;  // of the data behind it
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
    u32 bytes;  // of text and runs together
};
struct EventKey {
    u32 key;
    u32 repeat;
    u32 modifiers;
};
struct EventMouse {
    u32 button;       // 0 left, 1 middle, 2 right, 3, 4; 5 for motion; the wheel's steps of 120
    u32 doubleClick;  //
    f32 x;            // 0..1 over the client area, from the left
    f32 y;            // 0..1, from the bottom; motion while captured: the difference
    u32 buttons;      // what is down, a bit each
    u32 modifiers;
};
struct EventApp {
    u32 code;
    u32 always;
    u32 bytes;  // of the data behind it; no pointers: a recording outlives them
};
struct EventTimerData {
    void * param;
    f32 seconds;  // since the timer was set
};

struct EventHdr {
    bool isReplayed;
    bool isSource;  // came from outside the program
    u32 id;
    u32 bytes;
    bool * stop;  // set: later handlers do not get this event. Null for timers
    void * param;
};
using EventHandlerProc = void (*)(const EventHdr * hdr, const void * data);

// --- contexts ---

// The start data comes with EVENT_CREATE, whose handler builds the application. recordFile: null or a
// path; the run is written there when it ends, with the start data as hideSecrets leaves it.
using EventHideProc = void (*)(void * startData, u32 bytes);
EventContext * EventContextCreateInteractive(EventHandlerProc createHandler, u32 bytes, const void * data,
                                             const char16_t * recordFile = nullptr,
                                             EventHideProc hideSecrets = nullptr);
EventContext * EventContextCreatePlayback(EventHandlerProc createHandler, const char16_t * recordFile);

// What both are made by. A context without a window runs on any worker: it rests until something is posted to
// it, a timer is due, or the wait that its last tick asked for is over.
enum EventContextKind : u32 {
    EVENT_CONTEXT_INTERACTIVE = 0x1,  // takes the player's input; the program ends with it
    EVENT_CONTEXT_PLAYBACK = 0x4,     // repeats what its stream brings, then ends
};
struct EventContextParams {
    u32 kind = 0;                              // EventContextKind
    EventHandlerProc createHandler = nullptr;  // these six may be left out
    u32 bytes = 0;
    const void * data = nullptr;
    const char16_t * recordFile = nullptr;
    EventHideProc hideSecrets = nullptr;
    EventPlaybackSource * source = nullptr;  // then belongs to the context
};
EventContext * EventContextCreate(const EventContextParams & params);  // null: the program ends

EventContext * EventContextGetActive();  // of the calling thread

// --- for handlers, on the context's thread ---

void EventSetHandler(u32 id, EventHandlerProc handler, i32 priority = 0);  // higher ones come first
void EventRemoveHandler(u32 id, EventHandlerProc handler);
void EventSetTimer(f32 seconds, EventHandlerProc handler, void * param);  // fires once
void EventKillTimer(EventHandlerProc handler, void * param);
void EventPostQuit();                // ends this context
void EventCaptureMouse(u32 button);  // until the pressed button is up
bool EventIsPlayback();
void EventSetMapId(u32 mapId);  // for the crash report

// What the events so far say of keys and mouse: the same answers in a playback.
bool EventIsKeyDown(u32 key);
bool EventIsKeyToggled(u32 key);  // Caps Lock alone
bool EventIsButtonDown(u32 button);
Coord2u EventGetClientSize();

// What the input method last said of itself; an edit that takes or leaves the input method says so too.
struct EventInputLanguage {
    u32 status;    // as the second word of EVENT_IME_STATUS
    u32 language;  // as the third
};
EventInputLanguage EventGetInputLanguage();
void EventSetInputLanguage(const EventInputLanguage & language);

// --- from any thread ---

// False: the context takes no more, or has ended. A playback takes only what is posted with `always`: the rest comes
// out of its recording.
bool EventPost(EventContext * context, bool always, u32 code, const void * data, u32 bytes);
void EventSignal(EventContext * context, u32 signal);  // asynchronous work number `signal` is done
void EventQuit();                                      // ends all contexts, and with them the program

void EventSetFrameRateLimit(u32 framesPerSecond);  // of the interactive context; 0: none
void EventSetEndHook(void (*proc)());              // called once, when the interactive context ends

// Keeps the device that the interface draws on until the interactive context ends; takes the end hook.
void EvtSetGrDevice(HGrDevice device);
