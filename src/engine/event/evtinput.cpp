/*
 * Converts the input of the window to queue entries, and answers queries about keys, buttons,
 * window size and input method. EventInputPump drains the window's messages, then passes each
 * buffered input through TranslateInput, whose helpers update the InputState first and then post
 * events built from it. The InputMirror lags behind: EventInputUpdateMirror changes it as events
 * are handled. EventInputCapture joins the two, as it is asked from the handled side but must
 * agree with the current buttons. Both states are plain statics without a lock, so all of this
 * belongs to one thread.
 */
#include "engine/event/evtinput.h"
#include "base/rtl/bitarray.h"
#include <limits>
#include <utility>

static constexpr u32 MODIFIER_KEYS = 3;  // Alt, Ctrl and Shift are keys 0, 1 and 2
static constexpr u32 NO_BUTTON = OS_BUTTONS;
static constexpr u32 CAPTURE_STARTED = 0, CAPTURE_RELEASED = 1;  // data of EVENT_MOUSE_CAPTURE

struct InputState {  // the current state
    // Set by each pump and copied to every event posted here; false during a playback.
    bool isExternal = true;
    BitArray keys;
    u32 modifiers = 0;
    u32 buttons = 0;
    // A subset of buttons. While it is not 0, moves are posted as drags and the wheel is ignored.
    u32 capturingButtons = 0;  // the buttons that capture the mouse
    // The last stored pointer position. x is infinite after a press during a capture, so the next
    // free move differs from it and is posted.
    f32 x = 0;
    f32 y = 0;
    Coord2u size = {};
};

struct InputMirror {  // the state according to the handled events
    BitArray keys;
    u32 buttons = 0;
    Coord2u size = {};
    // Changed by handled EVENT_IME_STATUS events and by EventSetInputLanguage; the later one wins.
    EventInputLanguage language = {};
};

// There is only one interactive context, on one thread.
static InputState & GetInputState() {
    static InputState s_state;
    return s_state;
}
static InputMirror & GetInputMirror() {
    static InputMirror s_mirror;
    return s_mirror;
}

// Forgets keys and buttons in both states. The mirror takes over the current size, so
// EventGetClientSize has a value before the new context handles its first EVENT_WINDOW_SIZE.
void EventInputReset() {
    GetInputState().keys.Clear();
    GetInputMirror().keys.Clear();
    const Coord2u size = GetInputState().size;  // the window still exists
    GetInputState().modifiers = GetInputState().buttons = GetInputState().capturingButtons =
        GetInputMirror().buttons = 0;
    GetInputMirror().size = size;
}

// The data of the event is `data`, followed by `extraData`.
template <class T>
static void PostEvent(EventQueue * queue, u32 id, const T & data, const void * extraData = nullptr,
                      u32 extraBytes = 0) {
    // Append copies both parts into the queue, so temporaries and buffers that are freed right
    // after the call can be passed.
    queue->Append({.id = id, .bytes = sizeof(data), .isExternal = GetInputState().isExternal, .data = &data},
                  extraData, extraBytes);
}
static void PostEvent(EventQueue * queue, u32 id) {
    queue->Append({.id = id, .isExternal = GetInputState().isExternal});
}

// 0..1 within the client area, y upwards; 0 while the size is unknown.
static Coord2f ToRelativePosition(const OsInputEvent & input) {
    const Coord2u size = GetInputState().size;
    // The + 1 puts the bottom row at exactly 0. With a size of 800 x 600, the pixel (400, 599)
    // gives x = 0.5 and y = 1 - 600/600 = 0; the top row gives y = 1 - 1/600.
    return {size.x ? static_cast<f32>(input.x) / static_cast<f32>(size.x) : 0,
            size.y ? 1 - static_cast<f32>(input.y + 1) / static_cast<f32>(size.y) : 0};
}

// Buttons and modifiers are read from the state at the time of the call. Callers therefore change
// the state first: a press includes its own button, a release no longer does.
static void PostMouse(EventQueue * queue, u32 id, u32 button, f32 x, f32 y, u32 clickState = 0) {
    PostEvent(queue, id,
              EventMouse{button, clickState, x, y, GetInputState().buttons, GetInputState().modifiers});
}

static void StorePointerPosition(const OsInputEvent & input) {
    const Coord2f position = ToRelativePosition(input);
    GetInputState().x = position.x;
    GetInputState().y = position.y;
}

static void HandleButtonDown(const OsInputEvent & input, EventQueue * queue) {
    InputState & state = GetInputState();
    // A second press without a release between them is dropped. The range test comes first, as it
    // also keeps the shift valid.
    if (input.code >= OS_BUTTONS || state.buttons & 1u << input.code) return;
    if (state.capturingButtons)
        state.x = std::numeric_limits<f32>::infinity();  // a position outside of all controls
    else
        StorePointerPosition(input);
    state.buttons |= 1u << input.code;
    PostMouse(queue, EVENT_MOUSE_DOWN, input.code, state.x, state.y, input.flag);  // flag: double click
}

static void HandleButtonUp(const OsInputEvent & input, EventQueue * queue) {
    InputState & state = GetInputState();
    const u32 bit = 1u << (input.code & 31);
    // Drops releases of buttons that are not known as pressed, such as the real release after
    // HandleCaptureLost has already posted one.
    if (!(state.buttons & bit)) return;
    // The end of a capture is posted before the release of its button. The release has the stored
    // position, because drags do not change it.
    if (state.capturingButtons & bit) {
        state.capturingButtons &= ~bit;
        // Several buttons can hold the capture. If buttons 0 and 2 do (binary 101), the release of
        // 2 leaves 001 and the mouse stays locked until 0 is released.
        if (!state.capturingButtons) OsMouseUnlock();
        PostEvent(queue, EVENT_MOUSE_CAPTURE, u32{CAPTURE_RELEASED});
    } else {
        StorePointerPosition(input);
    }
    state.buttons &= ~bit;
    PostMouse(queue, EVENT_MOUSE_UP, input.code, state.x, state.y);
}

static void HandleMouseMove(const OsInputEvent & input, EventQueue * queue) {
    InputState & state = GetInputState();
    if (state.capturingButtons) {
        // During a capture the input is a distance, not a position. At 800 x 600, a motion of (80,
        // 60) gives dx = 0.1 and dy = -0.1, as y goes upwards. Nothing is stored, so the position
        // from before the drag is kept.
        const f32 dx = state.size.x ? static_cast<f32>(input.x) / static_cast<f32>(state.size.x) : 0;
        const f32 dy = state.size.y ? -static_cast<f32>(input.y) / static_cast<f32>(state.size.y) : 0;
        PostMouse(queue, EVENT_MOUSE_DRAG, NO_BUTTON, dx, dy);
        return;
    }
    const Coord2f position = ToRelativePosition(input);
    // Motion to the same position posts nothing. The relative values are compared, so the same
    // pixel counts as a move after the window has changed its size.
    if (position.x == state.x && position.y == state.y) return;
    state.x = position.x;
    state.y = position.y;
    PostMouse(queue, EVENT_MOUSE_MOVE, NO_BUTTON, position.x, position.y);
}

static void HandleWheel(const OsInputEvent & input, EventQueue * queue) {
    if (GetInputState().capturingButtons) return;
    StorePointerPosition(input);
    PostMouse(queue, EVENT_MOUSE_WHEEL, input.code, GetInputState().x, GetInputState().y);
}

// Ends all captures and presses at once. The capture events come first, then a release for each
// pressed button, marked so that handlers can tell it from a real one.
static void HandleCaptureLost(EventQueue * queue) {
    InputState & state = GetInputState();
    if (state.capturingButtons) OsMouseUnlock();
    // One event per capturing button, as receivers count them.
    for (u32 remainingButtons = std::exchange(state.capturingButtons, 0); remainingButtons;
         remainingButtons &= remainingButtons - 1)
        PostEvent(queue, EVENT_MOUSE_CAPTURE, u32{CAPTURE_RELEASED});
    const u32 buttons = state.buttons;
    // Cleared before the loop, so that each of the releases reports no pressed buttons, and a real
    // release that follows is ignored.
    state.buttons = 0;
    for (u32 button = 0; button < OS_BUTTONS; ++button)
        if (buttons & 1u << button)
            PostMouse(queue, EVENT_MOUSE_UP, button, state.x, state.y, EVENT_MOUSE_CAPTURE_LOST);
}

// Rebuilds the modifiers from the keys instead of changing single bits. So Ctrl stays set when the
// left key is released while the right one is still down. Shift with the right Ctrl gives 4 | 2 =
// 6.
static void StoreKeyState(u32 key, bool isDown) {
    InputState & state = GetInputState();
    state.keys.Set(key, isDown);
    state.modifiers = 0;
    for (u32 modifier = 0; modifier < MODIFIER_KEYS; ++modifier)
        if (state.keys.Test(modifier)) state.modifiers |= 1u << modifier;
    // The right Alt key does not count, as it types characters.
    if (state.keys.Test(OS_KEY_RIGHT_CTRL)) state.modifiers |= 1u << OS_KEY_CTRL;
}

// The key is stored first, so a modifier key counts in its own event: Shift alone is posted with
// modifiers 4. Repeated presses of a held key are posted too.
static void PressKey(EventQueue * queue, u32 key, u32 repeatCount = 0) {
    InputState & state = GetInputState();
    StoreKeyState(key, true);
    PostEvent(queue, EVENT_KEY_DOWN, EventKey{key, repeatCount, state.modifiers});
}

static void ReleaseKey(EventQueue * queue, u32 key, u32 repeatCount) {
    InputState & state = GetInputState();
    // A release without a press is dropped, for example after ReleaseAllKeys. Print Screen gets a
    // press in front of it, so that handlers see the usual pair.
    if (!state.keys.Test(key)) {
        if (key != OS_KEY_PRINT_SCREEN) return;  // only its release is reported
        PressKey(queue, key);
    }
    StoreKeyState(key, false);
    PostEvent(queue, EVENT_KEY_UP, EventKey{key, repeatCount, state.modifiers});
}

static void ReleaseAllKeys(EventQueue * queue) {
    InputState & state = GetInputState();
    // The loop reads the key bits, so they are cleared only after it. The posted releases also
    // bring the mirror up to date once they are handled.
    for (u32 key = 0; (key = state.keys.FindSet(key)) != BIT_NONE; ++key)
        PostEvent(queue, EVENT_KEY_UP, EventKey{.key = key, .repeat = 0, .modifiers = 0});
    state.keys.Clear();
    state.modifiers = 0;
}

// Posts a record of the input method, with the data that follows it.
template <class T>
static void PostImeRecord(const OsInputEvent & input, u32 id, EventQueue * queue) {
    // The fixed part of the record tells in its bytes member how much data follows it directly in
    // memory. Without a record no event is posted.
    if (!input.extra) return;
    const auto * record = static_cast<const T *>(input.extra);
    PostEvent(queue, id, *record, record + 1, record->bytes);
}

static void PostComposition(const OsInputEvent & input, EventQueue * queue) {
    if (!input.extra) return;
    const auto * record = static_cast<const ImeComposition *>(input.extra);
    // Text and runs lie one after the other behind the record, so one size covers both and they
    // are copied as one piece.
    const EventComposition event = {*record, record->textBytes + record->runBytes};
    PostEvent(queue, EVENT_IME_COMPOSITION, event, record + 1, event.bytes);
}

static void TranslateInput(const OsInputEvent & input, EventQueue * queue) {
    const u32 modifiers = GetInputState().modifiers;
    const u32 x = static_cast<u32>(input.x);
    switch (input.type) {
    case OS_INPUT_CHAR: return PostEvent(queue, EVENT_CHAR, EventChar{input.code, input.flag, modifiers});
    case OS_INPUT_IME_CHAR:
        return PostEvent(queue, EVENT_IME_CHAR, EventChar{input.code, input.flag, modifiers});
    case OS_INPUT_DEVICE_RESET_REQUESTED: return PostEvent(queue, EVENT_DEVICE_RESET_REQUESTED);
    case OS_INPUT_DEVICE_WAS_RESET: return PostEvent(queue, EVENT_DEVICE_WAS_RESET);
    case OS_INPUT_IME_CANDIDATES_CHANGE:
        return PostImeRecord<ImeCandidateList>(input, EVENT_IME_CANDIDATES_CHANGE, queue);
    case OS_INPUT_IME_CANDIDATES_OPEN:
        return PostImeRecord<ImeCandidateList>(input, EVENT_IME_CANDIDATES_OPEN, queue);
    case OS_INPUT_IME_CANDIDATES_CLOSE: return PostEvent(queue, EVENT_IME_CANDIDATES_CLOSE);
    case OS_INPUT_IME_STATUS:
        // The order matters: EventInputUpdateMirror takes the second word as the status and the
        // third as the language.
        return PostEvent(queue, EVENT_IME_STATUS, EventWords{{x, input.code, input.flag}});
    case OS_INPUT_IME_READING: return PostImeRecord<ImeReadingString>(input, EVENT_IME_READING, queue);
    case OS_INPUT_IME_READING_CLOSE: return PostEvent(queue, EVENT_IME_READING_CLOSE);
    case OS_INPUT_IME_SELECTION:
        return PostEvent(queue, EVENT_IME_RESERVED, EventWords{{x, input.code, input.flag}});
    case OS_INPUT_IME_COMPOSITION: return PostComposition(input, queue);
    case OS_INPUT_KEY_DOWN: return PressKey(queue, input.code, input.flag);
    case OS_INPUT_KEY_UP: return ReleaseKey(queue, input.code, input.flag);
    case OS_INPUT_FOCUS_LOST: return PostEvent(queue, EVENT_FOCUS_LOST);
    case OS_INPUT_BUTTON_DOWN: return HandleButtonDown(input, queue);
    case OS_INPUT_MOUSE_LEAVE: return PostEvent(queue, EVENT_MOUSE_LEAVE);
    case OS_INPUT_MOUSE_MOVE: return HandleMouseMove(input, queue);
    case OS_INPUT_BUTTON_UP: return HandleButtonUp(input, queue);
    case OS_INPUT_CAPTURE_LOST: return HandleCaptureLost(queue);
    case OS_INPUT_WHEEL: return HandleWheel(input, queue);
    case OS_INPUT_WINDOW_MOVED: return PostEvent(queue, EVENT_WINDOW_MOVED, Coord2i{input.x, input.y});
    case OS_INPUT_ACTIVATE_APP: return PostEvent(queue, EVENT_ACTIVATE_APP, u32{input.code != 0});
    case OS_INPUT_ACTIVATE:
        // The activation itself posts no event. Keys are released here because their release may
        // go to another window, and they would seem to be held forever.
        if (!input.code) ReleaseAllKeys(queue);
        return;
    case OS_INPUT_FOCUS_GAINED: return PostEvent(queue, EVENT_FOCUS_GAINED);
    case OS_INPUT_WINDOW_SIZE:
        // Stored at once, not when the event is handled, because the positions of the following
        // inputs are already relative to the new size.
        GetInputState().size = {x, static_cast<u32>(input.y)};
        return PostEvent(queue, EVENT_WINDOW_SIZE, GetInputState().size);
    default: return;
    }
}

static bool IsWindowEvent(u32 type) {
    switch (type) {
    case OS_INPUT_DEVICE_RESET_REQUESTED:
    case OS_INPUT_DEVICE_WAS_RESET:
    case OS_INPUT_WINDOW_MOVED:
    case OS_INPUT_FOCUS_GAINED:
    case OS_INPUT_WINDOW_SIZE: return true;
    default: return false;
    }
}

// All messages are processed before the buffered inputs are translated. In a playback the other
// inputs are still taken out, but dropped.
void EventInputPump(EventQueue * queue, bool isPlayback) {
    bool isQuit = false;
    GetInputState().isExternal = !isPlayback;
    while (!isQuit && OsPumpMessage(&isQuit)) {
    }
    OsInputEvent input;
    while (OsInputGetEvent(&input)) {
        if (!isPlayback || IsWindowEvent(input.type)) TranslateInput(input, queue);
        // Frees the extra data of dropped inputs as well. The queue has its own copy by now.
        MemFree(input.extra);
    }
    // Must be last: Append closes the queue with EVENT_QUIT, and would refuse the inputs of this
    // pump after it.
    if (isQuit) PostEvent(queue, EVENT_QUIT);
}

void EventInputUpdateMirror(u32 id, const void * data) {
    InputMirror & mirror = GetInputMirror();
    switch (id) {
    case EVENT_KEY_DOWN:
    case EVENT_KEY_UP: {
        const auto event = MemLoad<EventKey>(data);
        mirror.keys.Set(event.key, id == EVENT_KEY_DOWN);
        return;
    }
    // Drags are not needed here, as each change of a button posts its own press or release.
    case EVENT_MOUSE_DOWN:
    case EVENT_MOUSE_MOVE:
    case EVENT_MOUSE_UP:
    case EVENT_MOUSE_WHEEL: mirror.buttons = MemLoad<EventMouse>(data).buttons; return;
    case EVENT_WINDOW_SIZE: mirror.size = MemLoad<Coord2u>(data); return;
    case EVENT_IME_STATUS: {
        const auto event = MemLoad<EventWords>(data);
        mirror.language = {event.words[1], event.words[2]};
        return;
    }
    default: return;
    }
}

void EventInputCapture(u32 button, EventQueue * queue) {
    if (!VERIFY(GetInputMirror().buttons && button < OS_BUTTONS)) return;
    InputState & state = GetInputState();
    const u32 bit = 1u << button;
    // After a long frame, two presses may be handled in a row: the first one keeps the capture.
    if (!(state.buttons & bit) || state.capturingButtons & bit || !OsMouseLock()) return;
    state.capturingButtons |= bit;
    PostEvent(queue, EVENT_MOUSE_CAPTURE, u32{CAPTURE_STARTED});
}

// An invalid key fails the check and counts as not pressed.
bool EventIsKeyDown(u32 key) { return VERIFY(key < OS_KEYS) && GetInputMirror().keys.Test(key); }
bool EventIsKeyToggled(u32 key) {
    return VERIFY(key < OS_KEYS) && key == OS_KEY_CAPS_LOCK && OsIsCapsLockOn();
}
bool EventIsButtonDown(u32 button) {
    return VERIFY(button < OS_BUTTONS) && (GetInputMirror().buttons >> button & 1);
}
Coord2u EventGetClientSize() { return GetInputMirror().size; }

EventInputLanguage EventGetInputLanguage() { return GetInputMirror().language; }
void EventSetInputLanguage(const EventInputLanguage & language) { GetInputMirror().language = language; }
