// uicontext.h - what the interface remembers from one screen to the next, as long as one account plays.
#pragma once
#include "net/const/loginmsg.h"

struct UiContext {
    NetKey account = {};
    u32 startMs = 0;   // when it logged in, by a clock that stands while the machine sleeps
    u32 noticeMs = 0;  // when the player was last told how long he has been playing
};

void UiContextCreate();
void UiContextDestroy();
UiContext * UiContextGet();                        // null while the interface does not run
void UiContextSetSession(const NetKey & account);  // another one begins anew
