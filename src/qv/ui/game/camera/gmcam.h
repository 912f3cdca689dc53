// gmcam.h - the game camera: from where and in which direction the player sees the world.
//
// There is a single camera. The game view reads its eye, target and field of view once per frame. Modes, which other
// modules set, select one of ten controllers (gmcamctl.h). The controller decides what to show, and the solver
// (gmcamsolve.h) moves the eye there smoothly, above the ground and in front of walls.
//
// x and y are horizontal, z points down. The yaw of a direction is atan2(y, x). The eye is at
// target - distance * (cos yaw * cos pitch, sin yaw * cos pitch, sin pitch): with a positive pitch it looks down.
//
// All functions run on the event thread.
#pragma once
#include "engine/frame/frame.h"

struct ActiveBuff;

struct CamView {
    Coord3f eye;
    Coord3f target;
    f32 fov;  // radians
};

bool CamUpdate(f32 seconds, CamView * view);  // returns false and keeps view if there is nothing to show
CamView CamGetView();
// Returns target - eye. allowReverse: from the reverse eye while the reverse view is on (CamSetReverse).
Coord3f CamGetLookDir(bool allowReverse = false);
void CamReset();
void CamLeaveFirstPerson();  // must be called when the character changes; first person persists across maps

// The view on arrival at a spawn point, before there is a character. Used to load what will be visible first.
CamView CamPreviewView(const Coord2f & spawn, f32 facing);

// --- Subject

void CamFollowAgent(u32 agent);
void CamFollowMarker(u32 marker);  // observers can follow a map marker instead of an agent
void CamOnAgentDestroyed(u32 agent);
// Turns the camera towards a second agent. 0 or the same agent again ends that.
void CamSetLookAtAgent(u32 agent);

// --- Modes. Several can be on: SelectControllerType in gmcam.cpp has their priorities.

enum CamMode : u32 {
    CAM_MODE_CINEMATIC,      // a cinematic controls the camera
    CAM_MODE_DEAD,           // slow orbit around the dead character
    CAM_MODE_FREE,           // free flight, steered by keys
    CAM_MODE_STICK_MOVE,     // an analog stick steers the character
    CAM_MODE_KEYBOARD_MOVE,  // keys move the character
    CAM_MODE_BUTTON_HELD,    // a mouse button is held over the world; selects no controller
    CAM_MODE_CURSOR_MOVE,    // the character follows the cursor
    CAM_MODE_OBSERVE,        // the player observes a match
    CAM_MODE_DIRECTOR,       // the player observes a match, and the camera chooses what to show
    CAM_MODE_OUTPOST,        // the map is an outpost; selects no controller
    CAM_MODE_PAIR,           // an effect requests a view of both the character and an enemy
    CAM_MODE_COUNT,
};
void CamSetMode(CamMode mode, bool isOn);
bool CamGetMode(CamMode mode);

// --- Player input

// Mouse buttons held during a drag, as bit flags.
constexpr u32 CAM_DRAG_ZOOM = 0x2;
constexpr u32 CAM_DRAG_ROTATE = 0x4;
void CamDrag(u32 dragFlags, const Coord2f & delta);  // zoom: delta.y is a fraction of the screen height
void CamZoom(i32 steps);                             // positive: closer
void CamSetRotateRate(const Coord2f & rate);         // rotates continuously until the rate is 0, 0
void CamSetHoldFacing(bool isOn);                    // on: turning the camera does not turn the character
bool CamIsHoldingFacing();
void CamSetInvertY(bool isOn);
void CamSetReverse(bool isOn);       // shows the character from the front
void CamResetMoveTimer();            // the player began to turn the character by keys
void CamResetClickTimer();           // the player clicked to walk or interact
void CamResetSelectTimer();          // the player selected a target
void CamSetFov(f32 degrees);         // player preference
void CamSetRotateSpeed(f32 factor);  // player preference; default 1

// Keys of the free camera. CamFreeKeyDown and CamFreeKeyUp return true if the key is consumed.
void CamRegisterFreeKeys(FrameId frame);
bool CamFreeKeyDown(u32 key);
bool CamFreeKeyUp(u32 key);

// --- Shakes and effects

void CamShake(f32 magnitude, f32 seconds);
void CamShakeSmooth(f32 magnitude, f32 keyframeSeconds, f32 seconds);  // changes direction at each keyframe
void CamAddEffect(u32 skill, u32 buff);  // the player's character received this buff
void CamRemoveEffect(u32 buff);
void CamClearEffects();

void CamEventsProc(const FrameMsg & msg);  // an invisible frame that forwards game events to the camera
