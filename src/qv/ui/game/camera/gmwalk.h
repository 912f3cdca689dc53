// gmwalk.h - movement input: keys, mouse and analog sticks move the player's character.
//
// Keys walk and turn. A click goes to a point on the ground, a held click follows the cursor, and both mouse buttons
// run straight ahead. Each frame, the module combines all input into one direction for the character client
// (chclimove.h), which walks there. The server is notified only if the direction has changed enough. The module also
// sets the camera mode for the kind of steering.
//
// While an order moves the character, held keys have no effect until the player presses one again.
//
// Points are view coordinates: -1 to 1 on both axes. All functions run on the event thread.
#pragma once
#include "engine/frame/frame.h"
#include "qv/state/topictypes.h"

void GmWalkRegisterKeys(FrameId frame);
void GmWalkSetPlayer(PlayerId player);  // the player whose character is moved; 0: none
void GmWalkShutdown();
void GmWalkSetDoubleTap(bool isOn);  // a double tap of forward starts auto-run, one of backward turns around
void GmWalkUpdate(f32 seconds);      // must be called each frame

bool GmWalkKeyDown(u32 action);  // returns true for movement keys
void GmWalkKeyUp(u32 action);
// Applies keys that were pressed while the character could not walk.
enum GmHeldKeys : u32 {
    GM_ALL_HELD_KEYS,
    GM_ALL_BUT_BACKWARD  // after a map change: the backward key would lead back through the portal
};
void GmWalkApplyHeldKeys(GmHeldKeys keys = GM_ALL_HELD_KEYS);
void GmWalkSetSteer(const Coord2f & direction);  // x is right, y is away from the camera
void GmWalkMouseDown(const Coord2f & point);     // left button, on open ground
void GmWalkMouseMove(const Coord2f & point);
void GmWalkMouseButtons(u32 buttons);  // all buttons that are held, as bit flags
void GmWalkMouseUp();

void GmWalkSuspend();  // ends the movement by keys
void GmWalkStopAutoRun();
void GmWalkApproach(const MapPoint & point);  // walks to a target

// --- Game master commands: these teleport the character.

void GmWalkMoveToScreenPoint(const Coord2f & point);
void GmWalkMoveToLocation(u32 index);  // one of the map's start points
