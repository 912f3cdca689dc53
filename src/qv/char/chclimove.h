// chclimove.h - walking: what the player's keys and clicks make of his character.
//
// The character walks at once, along a path of the client's own, and the server is told. It is stopped when
// there is no path.
//
// An order or a skill takes the lead from the player, and a way to a thing does: the keys that he holds mean nothing then,
// until he touches one.
#pragma once
#include "qv/state/topictypes.h"

// direction is a unit vector; forward and strafe are -1, 0 or 1 and say how fast he goes that way.
void CharCliMoveDirection(const Coord2f & direction, f32 length, i32 forward, i32 strafe, bool sends);
void CharCliGoToPoint(const MapPoint & point);    // along a path
void CharCliMoveToPoint(const MapPoint & point);  // at once: game masters
void CharCliSetRotation(f32 rotation);            // -1 to 1; 0 stops
void CharCliReportPosition();
void CharCliSetFacing(const Coord2f & facing);  // the server hears of it a little later
Coord2f CharCliGetControlledFacing();        // where he is led, also along a wall; 0, 0 without a character
bool CharCliControlledIsLocked();            // he cannot walk now
bool CharCliIsAutoMoving();                  // he moves, and not by the player's keys
bool CharCliAcceptsMoveInput();              // and may walk
void CharCliResumeMoveInput();               // the player touches a key
bool CharCliIsSkillPending();                // that he has asked for, and has touched no key since
void CharCliSetCameraHidden(bool isHidden);  // the camera is so near that he is not drawn

// --- Events

struct MoveInputSuspended {};  // an order leads him from here on, or he cannot walk now
