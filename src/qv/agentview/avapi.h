// avapi.h - what the agents of the world look like: what the rest of the game asks of the views.
#pragma once
#include "host/types.h"

void AvInit();  // when a map is there; AvShutdown before it goes
void AvShutdown();

void AvHide();  // counts: who hides them shows them again
void AvShow();
bool AvIsShown();

enum AvPref : u32 {
    AV_PREF_SHADOWS,  // 0 to 4
};
u32  AvPrefGet(AvPref pref);
void AvPrefSet(AvPref pref, u32 value);
