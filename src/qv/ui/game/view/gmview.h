// gmview.h - the game view: the screen in which the player sees and plays the world.
//
// The view fills the screen from the character's arrival on a map until the player leaves it. Each frame it updates
// the camera and the world, and draws them. It handles keys and mouse input that no window consumes: walking, camera,
// targets, opening windows. It also creates the head-up display and the game windows (gmwindows.h), and updates them
// on events of the game.
//
// gmview.cpp: creation, frame loop. gmviewevents.cpp: events. gmviewinput.cpp: keys and mouse. gmviewwindows.cpp:
// windows. Invisible child frames handle what hardly depends on the view: gmtargets.cpp targets and interaction,
// gmitemactions.cpp the player's items, gmchatnotices.cpp notices in the chat, gmmaster.cpp tools of game masters.
// Everything runs on the event thread.
#pragma once
#include "engine/frame/frame.h"
#include "qv/pref/prlist.h"

struct CamView;

void GmViewProc(const FrameMsg & msg);  // createParam: const u32 *, the flags of MapLoad

Coord2f GmViewGetSize();  // {0, 0}: there is no view
// Sets the camera and view transforms to draw the world in this frame.
void GmViewSetTransforms(FrameId frame, const CamView & view);

// message from devices with analog sticks; each motion continues until its value is 0, 0
struct GmViewSteer {
    static constexpr u32 ID = FRAME_MSG_EX;
    Coord2f steer;   // walking direction: x right, y away from the camera
    Coord2f rotate;  // rotation rate of the camera
};

// Windows that the player can move and hide in the layout mode. The view returns them for InterfaceLayoutQuery.
struct InterfaceWindow {
    u32 childCode;    // child code in InterfaceLayout::parent
    PrefWindow pref;  // stores placement and visibility
    bool isAlwaysShown;
};
struct InterfaceLayout {
    FrameId parent;
    u32 windowCount;
    const InterfaceWindow * windows;
    u32 firstDragHandle;  // child code of the first window's drag handle; the others follow
};

// --- Events

struct InterfaceLayoutQuery {
    const InterfaceLayout * layout = nullptr;
};
