// evtplayback.h - where a playback context gets its events from.
#pragma once
#include "engine/event/event.h"

class EventPlaybackSource {  // belongs to its context, which destroys it when it has no more
public:
    virtual ~EventPlaybackSource() = default;
    virtual void Attach(EventContext * context) = 0;  // once, before anything else
    // Asked after each step that replayed, with how much still waits: may add entries with
    // EventPostStream. False: finished.
    virtual bool Feed(u32 waitingBytes) = 0;
};

EventPlaybackSource * EventPlaybackFileCreate(const char16_t * path);

// Adds recorded entries from any thread; what the last one lacks may come with the next call. Gives how
// many bytes were used.
u32 EventPostStream(EventContext * context, const void * entries, u32 bytes);
void EventSetUnpaced(EventContext * context);  // as fast as the program can, not as fast as it was recorded
