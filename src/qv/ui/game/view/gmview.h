// gmview.h - the world with the player in it, and the windows over it.
#pragma once
#include "engine/frame/frame.h"

void GmViewProc(const FrameMsg & msg);  // createParam: const u32 *, the flags of MapLoad

// What windows keep from one map to the next, as long as one account plays.
void GmContextCreate();
void GmContextDestroy();
void GmContextReset();

// The windows that the player may place, as the view answers to InterfaceLayoutAsk (gameevents.h).
struct InterfaceWindow {
    u32  code;  // child of `parent`
    u32  pref;  // its row among the preferences of windows
    bool isAlwaysShown;
};
struct InterfaceLayout {
    FrameId                 parent;
    u32                     count;
    const InterfaceWindow * windows;
    u32                     firstHandle;  // code of the first handle to place one by; the others follow
};
