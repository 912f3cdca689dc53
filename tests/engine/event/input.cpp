// Window messages for keyboard and mouse, and the events that handlers receive for them.
#include "engine/event/event.h"
#include "testlib/manualpump.h"
#include "testlib/screen.h"
#include <cmath>
#include <cstdarg>

// Holds the notes of the current step, joined by ", ". The handlers add to it, and the test clears
// it before it posts the messages of a step.
static std::string s_seen;

// vsnprintf cuts a note off after 99 characters. The separator goes in front of a note, so the
// first one after a clear has none.
static void Note(const char * format, ...) {
    char text[100];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    s_seen += (s_seen.empty() ? "" : ", ") + std::string(text);
}

// A modifier mask that is not zero adds a note of its own, so one key event can give two, as in
// "press 2, with 4". The last check needs the key state to be updated before the handler runs: a
// released key already counts as up here.
static void OnKey(const EventHdr * hdr, const void * data) {
    const auto * key = static_cast<const EventKey *>(data);
    Note("%s %u%s", hdr->id == EVENT_KEY_DOWN ? "press" : "release", key->key, key->repeat ? " again" : "");
    if (key->modifiers) Note("with %u", key->modifiers);
    EXPECT_EQ(EventIsKeyDown(key->key), hdr->id == EVENT_KEY_DOWN);
}

static void OnMouse(const EventHdr * hdr, const void * data) {
    // Indexed by the distance from EVENT_MOUSE_DRAG, so the order must follow the event ids. The
    // empty place is for an id that OnCreate does not register for this handler.
    static constexpr const char * NAMES[] = {"drag", "down", "", "move", "up", "wheel"};
    const auto * mouse = static_cast<const EventMouse *>(data);
    // The button is printed as a signed number because a wheel event carries its turn there, such
    // as -120.
    Note("%s %d at %.2f %.2f holding %u", NAMES[hdr->id - EVENT_MOUSE_DRAG], static_cast<i32>(mouse->button),
         static_cast<f64>(mouse->x), static_cast<f64>(mouse->y), mouse->buttons);
    // Button 0 does not ask for the capture, so pressing the left button alone leads to no
    // "captured" in the expected texts.
    if (hdr->id == EVENT_MOUSE_DOWN && mouse->button) EventCaptureMouse(mouse->button);
}

static void OnCreate(const EventHdr *, const void *) {
    for (const u32 id : {EVENT_KEY_DOWN, EVENT_KEY_UP}) EventSetHandler(id, OnKey);
    for (const u32 id :
         {EVENT_MOUSE_DRAG, EVENT_MOUSE_DOWN, EVENT_MOUSE_MOVE, EVENT_MOUSE_UP, EVENT_MOUSE_WHEEL})
        EventSetHandler(id, OnMouse);
    // The value tells the two cases apart: zero when the capture begins, anything else when it
    // ends.
    EventSetHandler(EVENT_MOUSE_CAPTURE, [](const EventHdr *, const void * data) {
        Note(*static_cast<const u32 *>(data) ? "freed" : "captured");
    });
    // Notes the width alone; the height shows in the y of the mouse steps that follow.
    EventSetHandler(EVENT_WINDOW_SIZE,
                    [](const EventHdr *, const void *) { Note("size %u", EventGetClientSize().x); });
}

// Builds the lParam of a key message. The shift binds tighter than the |, so flags must already be
// in their final bits. KEY_WAS_DOWN is what turns "press 87" into "press 87 again".
static constexpr iptr Key(u32 scanCode, u32 flags = 0) { return scanCode << KEY_SCAN_SHIFT | flags; }

TEST(EventInput, WindowMessagesBecomeInputEvents) {
    static constexpr u32 SHIFT = 0x2A, CTRL = 0x1D, W = 0x11;
    // The steps build on each other: the window size and the held buttons and keys carry over, so
    // they cannot be reordered or run alone. At 100 by 50 pixels, the point (10, 9) becomes x = 10
    // / 100 = 0.10 and y = (49 - 9) / 50 = 0.80, counted from the bottom row.
    static constexpr struct {
        HostMessage messages[3];
        // "holding" is a mask with 1 for the left, 2 for the middle and 4 for the right button, so
        // middle and right give 6. Losing the capture or the activation releases what is held,
        // lowest number first, and a real release that comes later adds nothing.
        const char * events;
    } STEPS[] = {
        {{{nullptr, WM_MOUSEMOVE, 0, MessagePoint(10, 9)}}, ""},  // ignored while the window has no size
        {{{nullptr, WM_SIZE, 0, MessagePoint(100, 50)}}, "size 100"},
        {{{nullptr, WM_MOUSEMOVE, 0, MessagePoint(10, 9)}, {nullptr, WM_MOUSEMOVE, 0, MessagePoint(10, 9)}},
         "move 5 at 0.10 0.80 holding 0"},
        {{{nullptr, WM_LBUTTONDOWN, 0, MessagePoint(50, 24)},
          {nullptr, WM_LBUTTONDOWN, 0, MessagePoint(50, 24)}},
         "down 0 at 0.50 0.50 holding 1"},
        {{{nullptr, WM_MBUTTONDOWN, 0, MessagePoint(50, 24)}, {nullptr, WM_CAPTURECHANGED, 0, 0}},
         "down 1 at 0.50 0.50 holding 3, up 0 at 0.50 0.50 holding 0, up 1 at 0.50 0.50 holding 0"},
        {{{nullptr, WM_LBUTTONUP, 0, 0}}, ""},
        {{{nullptr, WM_MOUSEWHEEL, static_cast<uptr>(-120) << 16, MessagePoint(25, 49)}},
         "wheel -120 at 0.25 0.00 holding 0"},
        // The right button captures the mouse: buttons pressed meanwhile have no valid position.
        {{{nullptr, WM_RBUTTONDOWN, 0, MessagePoint(50, 24)}}, "down 2 at 0.50 0.50 holding 4"},
        {{{nullptr, WM_LBUTTONDOWN, 0, MessagePoint(1, 1)}, {nullptr, WM_LBUTTONUP, 0, MessagePoint(50, 24)}},
         "captured, down 0 at inf 0.50 holding 5, up 0 at 0.50 0.50 holding 4"},
        // The capture ends when its last button is released.
        {{{nullptr, WM_MBUTTONDOWN, 0, MessagePoint(1, 1)}}, "down 1 at inf 0.50 holding 6"},
        {{{nullptr, WM_RBUTTONUP, 0, MessagePoint(1, 1)}, {nullptr, WM_MOUSEWHEEL, 120 << 16, 0}},
         "captured, freed, up 2 at inf 0.50 holding 2"},
        {{{nullptr, WM_MBUTTONUP, 0, MessagePoint(1, 1)}}, "freed, up 1 at inf 0.50 holding 0"},
        // Each capture is released once, also with two buttons at once or one button pressed twice.
        {{{nullptr, WM_RBUTTONDOWN, 0, MessagePoint(50, 24)},
          {nullptr, WM_MBUTTONDOWN, 0, MessagePoint(50, 24)}},
         "down 2 at 0.50 0.50 holding 4, down 1 at 0.50 0.50 holding 6"},
        {{{nullptr, WM_CAPTURECHANGED, 0, 0}},
         "captured, captured, freed, freed, up 1 at 0.50 0.50 holding 0, up 2 at 0.50 0.50 holding 0"},
        {{{nullptr, WM_RBUTTONDOWN, 0, MessagePoint(50, 24)},
          {nullptr, WM_RBUTTONUP, 0, MessagePoint(50, 24)},
          {nullptr, WM_RBUTTONDOWN, 0, MessagePoint(50, 24)}},
         "down 2 at 0.50 0.50 holding 4, up 2 at 0.50 0.50 holding 0, down 2 at 0.50 0.50 holding 4"},
        {{{nullptr, WM_RBUTTONUP, 0, MessagePoint(50, 24)}}, "captured, freed, up 2 at 0.50 0.50 holding 0"},

        {{{nullptr, WM_KEYDOWN, VK_SHIFT, Key(SHIFT)},
          {nullptr, WM_KEYDOWN, 'W', Key(W)},
          {nullptr, WM_KEYDOWN, 'W', Key(W, KEY_WAS_DOWN)}},
         "press 2, with 4, press 87, with 4, press 87 again, with 4"},
        {{{nullptr, WM_ACTIVATE, 0, 0}, {nullptr, WM_KEYUP, 'W', Key(W)}}, "release 2, release 87"},
        {{{nullptr, WM_KEYDOWN, VK_CONTROL, Key(CTRL, KEY_EXTENDED)},  // the right control key
          {nullptr, WM_KEYDOWN, 'W', Key(W)},
          {nullptr, WM_ACTIVATE, 0, 0}},
         "press 115, with 2, press 87, with 2, release 87, release 115"},
        {{{nullptr, WM_KEYUP, VK_SNAPSHOT, 0}}, "press 16, release 16"},  // only its release is reported
    };
    TestUseOffscreenDriver();
    BlockWorkers();
    ASSERT_TRUE(EventContextCreateInteractive(OnCreate, 0, nullptr));
    // Handles what creating the context has queued, so that it cannot mix with the first step.
    PumpEvents();
    for (const auto & step : STEPS) {
        s_seen.clear();
        // Steps with fewer than three messages end in zeroed entries, and message number 0 marks
        // those as unused.
        for (const HostMessage & message : step.messages)
            if (message.message) OsInputPost(message);
        // One pump serves the whole step, so its messages are all waiting by then. A capture that
        // a handler asks for here is noted in the next step.
        PumpEvents();
        EXPECT_EQ(s_seen, step.events);
    }
    EventQuit();
    PumpEvents();
}
