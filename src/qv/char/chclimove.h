// chclimove.h - movement of the player's character, by keys and clicks.
//
// The character starts to move immediately, along a path that the client finds, while the server is notified. Without
// a path it stops.
//
// An order, a skill, or walking to an object takes control from the player: keys that are already held are ignored
// until the player presses or releases one.
#pragma once
#include "qv/state/topictypes.h"

// direction: a unit vector; forward and strafe: -1, 0 or 1, which determine the speed.
void CharCliMoveDirection(const Coord2f & direction, f32 length, i32 forward, i32 strafe, bool sendsToServer);
void CharCliGoToPoint(const MapPoint & point);    // along a path
void CharCliMoveToPoint(const MapPoint & point);  // teleports; for game masters
void CharCliSetRotation(f32 rotation);            // -1 to 1; 0 stops turning
void CharCliReportPosition();
void CharCliSetFacing(const Coord2f & facing);  // sent to the server after a short delay
// The direction of the input, also along a wall; 0, 0 without a character.
Coord2f CharCliGetControlledFacing();
bool CharCliControlledIsLocked();            // cannot move at the moment
bool CharCliIsAutoMoving();                  // moves, but not by the player's keys
bool CharCliAcceptsMoveInput();              // true while the player's keys control the character
void CharCliResumeMoveInput();               // the player has pressed or released a key
bool CharCliIsSkillPending();                // a skill was requested, and no key touched since
void CharCliSetCameraHidden(bool isHidden);  // the camera is so close that the character is not drawn

// --- events ---

struct MoveInputSuspended {};  // the server moves the character from now on, or it cannot move
