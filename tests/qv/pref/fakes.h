// fakes.h - fakes of the services that preferences call: a clock and timers that only the test advances, and the
// events and records that were sent.
#pragma once
#include "qv/pref/prapi.h"
#include "testlib/test.h"

struct PrefFakes {
    bool isPlayback = false;
    i32 territory = 0;
    u32 userLanguage = 0;
    u32 messageCount = 0;
    const void * lastMessage = nullptr;  // FRAME_MSG_TYPE
    u32 lastValue = 0;
    PrefPlacement lastPlacement = {};
    std::vector<u8> accountRecord;  // empty: none sent since the test cleared it
    std::vector<u8> characterRecord;
    bool isInWorld = true;  // false: the character cannot be saved
    bool isLoggedIn = true;
    struct Device {
        u32 caps, vertexClass, pixelClass, videoBytes;
    } device = {};
};
extern PrefFakes g_fakes;
extern const PrefCallbacks PREF_CALLBACKS;

void FakeClockStart(u32 ms);
void FakeClockAdvance(u32 ms);  // also fires due timers
