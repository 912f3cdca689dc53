// evtinput.h - the player's input becomes events.
//
// Two states: what is held now decides which events to make; the mirror follows the events as they are
// dispatched and answers the queries of event.h, so that a playback gives the same answers.
#pragma once
#include "engine/event/evtqueue.h"

// Of a release, in the place of a double click: the button may still be down, but the focus went elsewhere.
// Nobody has clicked, and nothing is dropped.
constexpr u32 EVENT_MOUSE_CAPTURE_LOST = 1;

// Pumps the window's messages and the input into the queue. Only what concerns the window itself when a
// run is played back: the player's hands would spoil it.
void EventInputPump(EventQueue * queue, bool isPlayback);
void EventInputMirror(u32 id, const void * data);  // each event, before its handlers
void EventInputCapture(u32 button, EventQueue * queue);
void EventInputReset();  // a new interactive context
