// fakes.h - the services that preferences call, as the tests want them: a clock that stands still, timers that
// fire by hand, and everything that was sent.
#pragma once
#include "qv/pref/prapi.h"
#include "testlib/test.h"

struct PrefFakes {
    bool isPlayback = false;
    i32 territory = 0;
    u32 userLanguage = 0;
    u32 messages = 0;
    const void * lastMessage = nullptr;  // FRAME_MSG_TYPE
    u32 lastValue = 0;
    PrefPlacement lastPlace = {};
    std::vector<u8> accountRecord;  // empty: none sent since it was taken
    std::vector<u8> characterRecord;
    bool isInWorld = true;  // the character
    bool isLoggedIn = true;
    struct Device {
        u32 caps, vertexClass, pixelClass, videoBytes;
    } device = {};
};
extern PrefFakes g_fakes;
extern const PrefCallbacks KEEPER;

void FakeClockStart(u32 ms);
void FakeClockAdvance(u32 ms);  // fires the timers on the way
