// session.h - the scene without the program around it, one step at a time: for tests and measurements.
//
// The clock is the session's own: every step passes as many milliseconds as it is told. A process can hold
// one session, since the end of the interactive context ends the event loop for good.
#pragma once
#include "base/archive/file.h"
#include "engine/event/event.h"

struct SessionFiles {
    const char16_t * archive = nullptr;
    const char16_t * record = nullptr;    // where to write the run
    const char16_t * playback = nullptr;  // a run to repeat
    void (*listen)() = nullptr;           // may set handlers; called before anything else happens
};

class Session {
public:
    explicit Session(const SessionFiles & files);
    ~Session();  // ends the run, if it has not ended

    bool Step(u32 milliseconds);  // false: the run has ended
    void Load();                  // until all files are there; no time passes
};
