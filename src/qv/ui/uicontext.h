// uicontext.h - data that the interface keeps across all screens until another account logs in.
#pragma once
#include "net/const/loginmsg.h"

struct UiContext {
    NetKey account = {};
    // TimeGetMs, which does not run while the machine sleeps. Time outside of the game does not count as played: it
    // is added to the first two.
    u32 playStartMs = 0;
    u32 lastPlayNoticeMs = 0;  // last notice about the play time
    u32 lastPlayEndMs = 0;     // when the player last left the game, or logged in
};

void UiContextCreate();
void UiContextDestroy();
UiContext * UiContextGet();                        // null before the start and after the end of the interface
void UiContextSetSession(const NetKey & account);  // resets everything if the account is another one
