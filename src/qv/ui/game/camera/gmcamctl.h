// gmcamctl.h - the ways in which the camera moves. Each frame the one in charge says where to look, from which side and how
// far away, and lets the solver lead the eye there.
#pragma once
#include "qv/ui/game/camera/gmcamsolve.h"
#include <memory>

enum CamKind : u32 {
    CAM_KIND_FOLLOW,   // the usual one: behind him while he turns by keys, else wherever the player turned it
    CAM_KIND_SCENE,    // plays the scene's camera
    CAM_KIND_ORBIT,    // slowly around him
    CAM_KIND_FREE,     // flies
    CAM_KIND_FACING,   // behind him, unless the player turns it
    CAM_KIND_HEADING,  // turns where he will go
    CAM_KIND_TRAIL,    // trails behind him
    CAM_KIND_OBSERVE,  // an agent or a place, from above
    CAM_KIND_DIRECTOR,  // ... with those around, and those whom they meet
    CAM_KIND_PAIR,      // he and his enemy
};

struct CamSubject {
    u32 agent;
    u32 lookAtAgent;  // another one towards whom it turns; 0: none
    u32 marker;
};
struct CamSettings {
    f32 fov = 1.3089970f;  // 75 degrees
    f32 rotateSpeed = 1;
};
const CamSettings & CamGetSettings();

class CamController {
public:
    virtual ~CamController() = default;
    virtual bool Update(CamState * state, f32 seconds, u32 agent) = 0;  // false: there is nothing to see
    virtual void OnEffect(u32 /*skill*/, bool /*isOn*/) {}              // on the player's character
    virtual void Detach(CamState *) {}                                  // another one comes: its limits go
    virtual void OnDrag(CamState * state, u32 buttons, const Coord2f & delta);
    virtual void OnZoom(CamState * state, i32 steps);
};

// gmcamfollow.cpp: the player's own character. gmcamwatch.cpp: the others.
std::unique_ptr<CamController> CamMakeFollow(CamKind kind, CamState * state, const CamSubject & subject);
std::unique_ptr<CamController> CamMakeWatch(CamKind kind, CamState * state, const CamSubject & subject);

constexpr u32 CAM_SKILL_FAR = 2504;  // these two change how his character is followed
constexpr u32 CAM_SKILL_RAISED = 3401;

// --- What several of them do with the goals. isNow: without a way there.
void CamStartOwnView(CamState * state);  // from where the player looked last
void CamSetYawGoal(CamState * state, f32 yaw);
void CamAddYaw(CamState * state, f32 delta, bool isNow);
void CamAddPitch(CamState * state, f32 delta, bool isNow);
void CamAddDistance(CamState * state, f32 delta, bool isNow);
f32 CamClampPitch(f32 pitch);
f32 CamGetShownYaw(const CamState & state);  // in which it is seen now
