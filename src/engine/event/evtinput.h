// evtinput.h - converts the player's input to events.
//
// It has two states: the current state of keys and buttons determines which events are created. The mirror is updated
// when events are handled, and answers the queries of event.h, so that a playback gets the same results.
#pragma once
#include "engine/event/evtqueue.h"

// EventMouse::doubleClick of a release that is caused by a loss of the focus. The button may still be down: such a
// release is neither a click nor a drop.
constexpr u32 EVENT_MOUSE_CAPTURE_LOST = 1;

// Processes the window's messages, and adds the input to the queue. During a playback, only events of the window
// itself: live input would interfere.
void EventInputPump(EventQueue * queue, bool isPlayback);
void EventInputUpdateMirror(u32 id, const void * data);  // call with each event, before its handlers
void EventInputCapture(u32 button, EventQueue * queue);
void EventInputReset();  // call for a new interactive context
