// evtplayback.h - sources of events for a playback.
#pragma once
#include "engine/event/event.h"

class EventPlaybackSource {  // owned by its context, which deletes it after its last event
public:
    virtual ~EventPlaybackSource() = default;
    virtual void Attach(EventContext * context) = 0;  // called once, before Feed
    // Called after each step, with the size of the events that are still queued. May add entries by EventPostStream.
    // False: there are no more.
    virtual bool Feed(u32 waitingBytes) = 0;
};

EventPlaybackSource * EventPlaybackFileCreate(const char16_t * path);

// Adds recorded entries; can be called from any thread. Returns the number of bytes consumed. If the last entry is
// incomplete, pass it again when the rest is available.
u32 EventPostStream(EventContext * context, const void * entries, u32 bytes);
void EventSetUnpaced(EventContext * context);  // at full speed, instead of the recorded speed
