// gmview.h - the world with the player in it, and the windows over it.
//
// The view fills the screen from the moment that the player's character is there until he leaves the map. Each frame it
// moves the camera, lets the world live, and draws it. Keys and the mouse that no window takes are its own: they walk,
// turn the camera, choose targets and open windows. It makes the windows and the head-up display (gmwindows.h), and does
// what events of the game ask of them.
//
// gmview.cpp holds its life, gmviewevents.cpp what it does about events, gmviewinput.cpp keys and the mouse,
// gmviewwindows.cpp windows. What needs little of the view listens for itself: gmtargets.cpp to whom the player means,
// gmthings.cpp to what he does with his things, gmnews.cpp to what he reads of in the chat, gmmaster.cpp to game masters.
// Everything runs on the event thread.
#pragma once
#include "engine/frame/frame.h"
#include "qv/pref/prlist.h"

void GmViewProc(const FrameMsg & msg);  // createParam: const u32 *, the flags of MapLoad

Coord2f GmViewGetSize();  // {0, 0}: there is none

struct GmViewSteer {  // from devices with sticks; both go on until they are 0, 0
    static constexpr u32 ID = FRAME_MSG_EX;
    Coord2f steer;   // x right, y away from the camera
    Coord2f rotate;  // the camera
};

// The windows that the player may place, as the view answers to InterfaceLayoutQuery.
struct InterfaceWindow {
    u32 code;         // child of `parent`
    PrefWindow pref;  // which keeps its place
    bool isAlwaysShown;
};
struct InterfaceLayout {
    FrameId parent;
    u32 count;
    const InterfaceWindow * windows;
    u32 firstHandle;  // code of the first handle to place one by; the others follow
};

// --- Events

struct InterfaceLayoutQuery {
    const InterfaceLayout * layout = nullptr;
};
