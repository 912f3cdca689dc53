// gmcam.h - the camera: from where the player sees the world, and in which direction.
//
// There is one. The game view asks it once a frame for an eye, a target and a field of view. Modes, set by who knows
// what happens, choose one of ten ways to move (gmcamctl.h); each wants a place, and the solver (gmcamsolve.h) leads the
// eye there smoothly, above the ground and in front of walls.
//
// x and y are level, z points down. The yaw of a direction is atan2(y, x). The eye lies at
// target - distance * (cos yaw * cos pitch, sin yaw * cos pitch, sin pitch): with a positive pitch it looks down.
//
// Event thread.
#pragma once
#include "engine/frame/frame.h"

struct BuffTarget;

struct CamView {
    Coord3f eye;
    Coord3f target;
    f32 fov;  // radians
};

bool CamUpdate(f32 seconds, CamView * view);  // false leaves the view as it was: nobody is followed yet
CamView CamGetView();
// target - eye. isReversible: as it is seen, see CamSetReverse.
Coord3f CamGetLookDir(bool isReversible = false);
void CamReset();
void CamLeaveHisEyes();  // with which somebody looks from map to map

// How the world looks first to somebody who arrives there.
void CamPreviewView(const Coord2f & spawn, f32 facing, Coord3f * eye, Coord3f * target);

// --- Whom it follows

void CamFollowAgent(u32 agent);
void CamFollowMarker(u32 marker);  // of observers: a place in the place of an agent
void CamAgentGone(u32 agent);
void CamSetLookAtAgent(u32 agent);  // turns toward him too; the same one again, or 0: no longer

// --- How it moves. Of several, gmcam.cpp tells which one wins: the free one over all.

enum CamMode : u32 {
    CAM_MODE_SCENE,        // plays a scene's own camera
    CAM_MODE_DEAD,         // circles slowly around him
    CAM_MODE_FREE,         // flies, steered by keys
    CAM_MODE_STEERED,      // he goes where a stick points
    CAM_MODE_KEYS,         // he walks by keys
    CAM_MODE_BUTTON_HELD,  // on the world; moves nothing
    CAM_MODE_CURSOR,       // he goes where the pointer is
    CAM_MODE_OBSERVE,      // a game of others
    CAM_MODE_DIRECTOR,     // ... and chooses by itself what to show
    CAM_MODE_OUTPOST,      // moves nothing
    CAM_MODE_PAIR,         // some effects: he and his enemy are both seen
    CAM_MODES,
};
void CamSetMode(CamMode mode, bool isOn);
bool CamGetMode(CamMode mode);

// --- What the player does with it

constexpr u32 CAM_DRAG_ZOOM = 0x2;  // the buttons that are held
constexpr u32 CAM_DRAG_ROTATE = 0x4;
void CamDrag(u32 buttons, const Coord2f & delta);  // delta.y of a zoom: parts of the screen's height
void CamZoom(i32 steps);                           // positive: nearer
void CamSetRotateRate(const Coord2f & rate);       // goes on until it is 0, 0
void CamSetHold(bool isOn);                        // turning the camera does not turn him
bool CamIsHoldSet();
void CamSetInvertY(bool isOn);
void CamSetReverse(bool isOn);  // sees him from the front
void CamResetMoveTimer();       // these three: when he last turned by keys, clicked to go, chose a target
void CamResetClickTimer();
void CamResetSelectTimer();
void CamSetFov(f32 degrees);         // of the settings
void CamSetRotateSpeed(f32 factor);  // 1: the usual one

// The free camera's keys. True: it was one of them.
void CamRegisterFreeKeys(FrameId frame);
bool CamFreeKeyDown(u32 key);
bool CamFreeKeyUp(u32 key);

// --- What happens to it

void CamShake(f32 magnitude, f32 seconds);
void CamShakeSmooth(f32 magnitude, f32 keySeconds, f32 seconds);  // a new direction every keySeconds
void CamAddEffect(u32 skill, u32 buff);                           // on the player's character
void CamRemoveEffect(u32 buff);
void CamClearEffects();

void CamEventsProc(const FrameMsg & msg);  // a frame without a picture hears of such things
