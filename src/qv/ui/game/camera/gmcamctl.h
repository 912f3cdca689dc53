// gmcamctl.h - camera controllers. Each frame, the active controller decides the look-at point, yaw, pitch and
// distance, and calls the solver (gmcamsolve.h), which moves the eye there.
#pragma once
#include "qv/ui/game/camera/gmcamsolve.h"
#include <memory>

enum CamControllerType : u32 {
    CAM_CONTROLLER_FOLLOW,  // default: turned by the player; swings behind the character while keys turn it
    CAM_CONTROLLER_CINEMATIC,  // plays the camera track of a cinematic
    CAM_CONTROLLER_ORBIT,      // circles slowly around the character
    CAM_CONTROLLER_FREE,       // flies, steered by keys
    CAM_CONTROLLER_FACING,     // stays behind the character unless the player turns the camera
    CAM_CONTROLLER_HEADING,    // turns to where the character is about to go
    CAM_CONTROLLER_TRAIL,      // trails behind the character; the player cannot turn it
    CAM_CONTROLLER_OBSERVE,    // shows an agent or a marker from above
    CAM_CONTROLLER_DIRECTOR,   // frames a group and its opponents
    CAM_CONTROLLER_PAIR,       // frames the character and an enemy
};

struct CamSubject {
    u32 agent;
    u32 lookAtAgent;  // the camera turns towards this second agent; 0: none
    u32 marker;       // map marker that observers see when there is no agent; 0: none
};
struct CamSettings {
    f32 fov = 1.3089970f;  // 75 degrees
    f32 rotateSpeed = 1;
};
const CamSettings & CamGetSettings();

enum CamEffectChange : u32 {
    CAM_EFFECT_ADDED,
    CAM_EFFECT_REMOVED
};

class CamController {
public:
    virtual ~CamController() = default;
    virtual bool Update(CamState * state, f32 seconds, u32 agent) = 0;  // returns false if nothing is shown
    virtual void OnEffectChanged(u32 /*skill*/, CamEffectChange) {}     // a buff of the player's character
    virtual void Detach(CamState *) {}  // restores limits and flags before the next controller starts
    virtual void OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta);
    virtual void OnZoom(CamState * state, i32 steps);
};

// gmcamfollow.cpp: controllers for the player's own character. gmcamwatch.cpp: all others.
std::unique_ptr<CamController> CamCreateFollowController(CamControllerType type, CamState * state,
                                                         const CamSubject & subject);
std::unique_ptr<CamController> CamCreateSpectatorController(CamControllerType type, CamState * state,
                                                            const CamSubject & subject);

// Effects of these skills change how the camera follows the character.
constexpr u32 CAM_SKILL_FAR_VIEW = 2504;
constexpr u32 CAM_SKILL_RAISED_VIEW = 3401;

// --- Goals, shared by the controllers. smoothing: CAM_IMMEDIATE changes the current value, too.
enum CamSmoothing : bool {
    CAM_SMOOTH,
    CAM_IMMEDIATE,
};
void CamRestorePersistentView(CamState * state);  // continues with the view that the player chose last
void CamSetYawGoal(CamState * state, f32 yaw);
void CamAddYaw(CamState * state, f32 delta, CamSmoothing smoothing);
void CamAddPitch(CamState * state, f32 delta, CamSmoothing smoothing);
void CamAddDistance(CamState * state, f32 delta, CamSmoothing smoothing);
f32 CamClampPitch(f32 pitch);
f32 CamGetViewYaw(const CamState & state);  // yaw of the view as last shown, with smoothing
