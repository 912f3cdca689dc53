// uicontext.h - what the interface remembers from one screen to the next, as long as one account plays.
#pragma once
#include "net/const/loginmsg.h"

struct UiContext {
    NetKey account = {};
    // By a clock that stands while the machine sleeps, and while nobody plays:
    u32 startMs = 0;   // when it logged in
    u32 noticeMs = 0;  // when the player was last told how long he has been playing
    u32 restMs = 0;    // since when nobody plays
};

void UiContextCreate();
void UiContextDestroy();
UiContext * UiContextGet();                        // null while the interface does not run
void UiContextSetSession(const NetKey & account);  // another one begins anew
