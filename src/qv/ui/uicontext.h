// uicontext.h - what the interface remembers from one screen to the next, as long as one account plays.
#pragma once
#include "net/const/loginmsg.h"

struct UiContext {
    NetKey account = {};
    // By a clock that stands while the machine sleeps. What lies between two characters does not count: both move on then.
    u32 startMs = 0;    // when he began to play
    u32 noticeMs = 0;   // when he was last told how long he has been playing
    u32 stoppedMs = 0;  // when he last stopped, or logged in
};

void UiContextCreate();
void UiContextDestroy();
UiContext * UiContextGet();                        // null while the interface does not run
void UiContextSetSession(const NetKey & account);  // another one begins anew
