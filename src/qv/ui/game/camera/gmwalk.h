// gmwalk.h - walking: what keys, the mouse and sticks make of the player's character.
//
// Keys walk and turn him; a click goes to a place, a held one follows the pointer, both buttons run straight on. Each
// frame the module makes one direction of all that, which the character's client (chclimove.h) walks and tells to the
// server; it is told no more often than needed. The camera learns how he is steered.
//
// While an order leads him, the keys that are down mean nothing: they count again when the player touches one.
//
// Points are the view's: -1 to 1 each way. Event thread.
#pragma once
#include "engine/frame/frame.h"
#include "qv/state/topictypes.h"

void GmWalkRegisterKeys(FrameId frame);
void GmWalkSetPlayer(PlayerId player);  // whom he steers; 0: nobody
void GmWalkShutdown();
void GmWalkSetDoubleTap(bool isOn);  // forward twice runs on, backward twice turns around
void GmWalkUpdate(f32 seconds);      // each frame

bool GmWalkKeyDown(u32 action);  // true: it was a key of his
void GmWalkKeyUp(u32 action);
// What went down while he could not walk. Who has just arrived does not go back out of the gate behind him.
void GmWalkTakeHeldKeys(bool hasArrived = false);
void GmWalkSetSteer(const Coord2f & direction);  // x right, y away from the camera
void GmWalkMouseDown(const Coord2f & point);     // the left button, on open ground
void GmWalkMouseMove(const Coord2f & point);
void GmWalkMouseButtons(u32 buttons);  // that are down now, on whatever
void GmWalkMouseUp();

void GmWalkSuspend();
void GmWalkStopAutoRun();
void GmWalkApproach(const MapPoint & point);          // goes to a target
void GmWalkMoveToScreenPoint(const Coord2f & point);  // these two are there at once: game masters
void GmWalkMoveToLocation(u32 index);                 // a place where one begins
