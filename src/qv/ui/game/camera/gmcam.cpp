#include "qv/ui/game/camera/gmcam.h"
#include "base/rtl/random.h"
#include "engine/agent/agent.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimove.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/camera/gmcamctl.h"
#include <algorithm>
#include <map>

namespace {

constexpr f32 DEG_TO_RAD = 0.017453292f;
constexpr u32 OPAQUE_ALPHA = 255;

struct Shake {
    f32 remainingSeconds = 0;
    f32 magnitude = 0;
    f32 keyframeSeconds = 0;  // 0: no keyframes, but a random offset in each frame
    Coord3f randomOffset = {0, 0, 0};
    f32 phase = 0;  // elapsed fraction of the interval
    Coord3f keyframes[3] = {};
};

struct Camera {
    CamState state;
    CamSettings settings;
    std::unique_ptr<CamController> controller;
    CamControllerType controllerType = CAM_CONTROLLER_FOLLOW;
    bool modes[CAM_MODE_COUNT] = {};
    CamSubject subject = {};
    Coord2f rotateRate = {0, 0};
    bool isReverseView = false;
    Shake shake;
    std::map<u32, u32> effects;  // buff id -> skill
    u32 fadedAgent = 0;          // the agent that is transparent because the eye is too close
    u32 fadedAlpha = OPAQUE_ALPHA;

    // The last view with a horizontal direction. It replaces views straight up or down.
    Coord3f lastEye = {1, 1, 1};
    Coord3f lastTarget = {0, 0, 0};
};

Camera & GetCamera() {
    static Camera camera;
    return camera;
}

// --- controller

CamControllerType SelectControllerType(const bool (&modes)[CAM_MODE_COUNT]) {
    static constexpr struct {
        CamMode mode;
        CamControllerType controllerType;
    } PRIORITIES[] = {{CAM_MODE_FREE, CAM_CONTROLLER_FREE},
                      {CAM_MODE_DIRECTOR, CAM_CONTROLLER_DIRECTOR},
                      {CAM_MODE_OBSERVE, CAM_CONTROLLER_OBSERVE},
                      {CAM_MODE_CINEMATIC, CAM_CONTROLLER_CINEMATIC},
                      {CAM_MODE_DEAD, CAM_CONTROLLER_ORBIT},
                      {CAM_MODE_PAIR, CAM_CONTROLLER_PAIR},
                      {CAM_MODE_CURSOR_MOVE, CAM_CONTROLLER_TRAIL},
                      {CAM_MODE_STICK_MOVE, CAM_CONTROLLER_FACING},
                      {CAM_MODE_KEYBOARD_MOVE, CAM_CONTROLLER_HEADING}};
    for (const auto & entry : PRIORITIES)
        if (modes[entry.mode]) return entry.controllerType;
    return CAM_CONTROLLER_FOLLOW;
}

void DestroyController(Camera * camera) {
    if (!camera->controller) return;
    camera->controller->Detach(&camera->state);
    camera->controller.reset();
}

void RebuildController() {
    Camera & camera = GetCamera();
    DestroyController(&camera);
    const bool hasAgent = AvValidate(camera.subject.agent);
    switch (camera.controllerType) {
    case CAM_CONTROLLER_OBSERVE:
    case CAM_CONTROLLER_DIRECTOR:
        if (!hasAgent && !camera.subject.marker) return;
        [[fallthrough]];
    case CAM_CONTROLLER_FREE:
        camera.controller =
            CamCreateSpectatorController(camera.controllerType, &camera.state, camera.subject);
        return;
    case CAM_CONTROLLER_CINEMATIC:
    case CAM_CONTROLLER_ORBIT:
        if (!hasAgent && camera.controllerType == CAM_CONTROLLER_ORBIT) break;
        camera.controller =
            CamCreateSpectatorController(camera.controllerType, &camera.state, camera.subject);
        return;
    default: break;
    }
    const CamControllerType controllerType = hasAgent && camera.controllerType != CAM_CONTROLLER_ORBIT
                                                 ? camera.controllerType
                                                 : CAM_CONTROLLER_FOLLOW;
    camera.controller = CamCreateFollowController(controllerType, &camera.state, camera.subject);
    for (const auto & [buff, skill] : camera.effects)
        camera.controller->OnEffectChanged(skill, CAM_EFFECT_ADDED);
}

// --- shake

Coord3f RandomOffset(f32 magnitude) {
    const auto randomAxis = [&] { return (RandomFloat() - 0.5f) * magnitude; };
    const f32 x = randomAxis(), y = randomAxis();
    return {x, y, randomAxis()};
}

void AdvanceKeyframes(Shake * shake) {
    shake->keyframes[0] = shake->keyframes[1];
    shake->keyframes[1] = shake->keyframes[2];
    shake->keyframes[2] = RandomOffset(shake->magnitude);
}

void UpdateShake(Shake * shake, f32 seconds) {
    if (shake->remainingSeconds <= 0) {
        *shake = {};
        return;
    }
    shake->remainingSeconds = std::fmax(shake->remainingSeconds - seconds, 0);
    if (shake->keyframeSeconds <= 0) {
        shake->randomOffset = RandomOffset(shake->magnitude);
        return;
    }
    constexpr f32 MAX_KEYFRAMES = 8;  // bounds the loop after a long frame
    shake->phase += std::fmin(seconds / shake->keyframeSeconds, MAX_KEYFRAMES);
    for (; shake->phase >= 1; --shake->phase) AdvanceKeyframes(shake);
}

Coord3f CalcShakeOffset(const Shake & shake) {
    if (shake.remainingSeconds <= 0) return {0, 0, 0};
    if (shake.keyframeSeconds <= 0) return shake.randomOffset;
    // Cubic curve from keyframes[1] to keyframes[2].
    const f32 t = shake.phase, blend = 0.75f * t * t - 0.25f * t * t * t;
    Coord3f offset = CamAddScaled({0, 0, 0}, shake.keyframes[2], 0.5f * t + blend);
    offset = CamAddScaled(offset, shake.keyframes[1], 1 - 2 * blend);
    return CamAddScaled(offset, shake.keyframes[0], blend - 0.5f * t);
}

// --- view

CamView UpdateView(bool allowReverse = true) {
    Camera & camera = GetCamera();
    const bool isReverseView = allowReverse && camera.isReverseView;
    const Coord3f offset = CalcShakeOffset(camera.shake);
    const Coord3f eye = isReverseView ? camera.state.reverseEye.current : camera.state.eye.current;
    CamView view = {CamAddScaled(eye, offset), CamAddScaled(camera.state.target.current, offset),
                    camera.state.fov};
    const bool hasHorizontalDirection = std::isfinite(view.eye.x) && std::isfinite(view.target.x) &&
                                        !(view.eye.x == view.target.x && view.eye.y == view.target.y);
    if (!hasHorizontalDirection) return {camera.lastEye, camera.lastTarget, view.fov};
    camera.lastEye = view.eye;
    camera.lastTarget = view.target;
    return view;
}

void SetAgentAlpha(u32 agent, u32 alpha) {
    if (!AvValidate(agent)) return;
    AvSetBaseAlpha(agent, alpha);
    CharCliSetCameraHidden(alpha == 0);
}

// Fades out the character while the eye is close, because it would block the view.
void FadeAgentNearCamera(const CamView & view) {
    constexpr f32 FADE_END = 55, FADE_START = 65;  // distances from the eye
    Camera & camera = GetCamera();
    const Coord3f eyeToTarget = MathSub3(view.target, view.eye);
    const f32 distance = std::sqrt(MathDot3(eyeToTarget, eyeToTarget));
    const bool isNear = distance < FADE_START;
    const u32 agent = isNear ? AvGetFocusAgent() : 0;
    const u32 alpha = isNear ? std::min(MathRoundToUnsigned((distance - FADE_END) / (FADE_START - FADE_END) *
                                                            f32{OPAQUE_ALPHA}),
                                        OPAQUE_ALPHA)
                             : OPAQUE_ALPHA;
    if (agent == camera.fadedAgent && alpha == camera.fadedAlpha) return;
    if (camera.fadedAgent && camera.fadedAgent != agent) SetAgentAlpha(camera.fadedAgent, OPAQUE_ALPHA);
    if (agent) SetAgentAlpha(agent, alpha);
    camera.fadedAgent = agent;
    camera.fadedAlpha = alpha;
}

bool HasEffect(u32 skill) {
    for (const auto & [buff, activeSkill] : GetCamera().effects)
        if (activeSkill == skill) return true;
    return false;
}

// Effects on three maps with a huge enemy: the camera frames both.
bool IsPairViewEffect(u32 skill) {
    constexpr u32 FIRST_MAP = 686, LAST_MAP = 688, FIRST_SKILL = 2310, LAST_SKILL = 2327,
                  FIRST_LATER_SKILL = 2401, LAST_LATER_SKILL = 2408, SINGLE_SKILL = 2410;
    const u32 map = MissionCliGetMapId();
    return map >= FIRST_MAP && map <= LAST_MAP &&
           ((skill >= FIRST_SKILL && skill <= LAST_SKILL) ||
            (skill >= FIRST_LATER_SKILL && skill <= LAST_LATER_SKILL) || skill == SINGLE_SKILL);
}

}  // namespace

const CamSettings & CamGetSettings() { return GetCamera().settings; }

// --- update -------------------------------------------------------------------------------------------

bool CamUpdate(f32 seconds, CamView * view) {
    constexpr f32 PIXELS_PER_SECOND = 1600;  // a rotate rate of 1 is like dragging the mouse at this speed
    Camera & camera = GetCamera();
    UpdateShake(&camera.shake, seconds);
    if (!camera.controller) return false;
    if (camera.rotateRate.x != 0 || camera.rotateRate.y != 0) {
        const f32 pixels = seconds * PIXELS_PER_SECOND;
        const Coord2f delta = {camera.rotateRate.x * pixels, camera.rotateRate.y * pixels};
        if (camera.state.HasPosition()) camera.controller->OnDrag(&camera.state, CAM_DRAG_ROTATE, delta);
        camera.state.inputTimer = 0;
    }
    if (AgentGetVelocity(camera.subject.agent) != Coord2f{0, 0}) camera.state.restTimer = 0;
    if (!camera.controller->Update(&camera.state, seconds, camera.subject.agent)) return false;
    *view = UpdateView();
    // The far view never fades the character, but one that faded before must become opaque again.
    if (!HasEffect(CAM_SKILL_FAR_VIEW) || camera.fadedAgent) FadeAgentNearCamera(*view);
    return true;
}

CamView CamGetView() { return UpdateView(); }
Coord3f CamGetLookDir(bool allowReverse) {
    const CamView view = UpdateView(allowReverse);
    return MathSub3(view.target, view.eye);
}

CamView CamPreviewView(const Coord2f & spawn, f32 facing) {
    constexpr f32 HEIGHT = 80, DISTANCE = 400, PITCH = 0.224f;
    const f32 horizontal = DISTANCE * std::cos(PITCH);
    const Coord3f target = {spawn.x, spawn.y, MapQueryTerrainAltitude(spawn) - HEIGHT};
    const Coord3f eye = {target.x - horizontal * std::cos(facing), target.y - horizontal * std::sin(facing),
                         target.z - DISTANCE * std::sin(PITCH)};
    return {eye, target, GetCamera().settings.fov};
}

void CamReset() {
    Camera & camera = GetCamera();
    DestroyController(&camera);
    if (camera.fadedAgent) SetAgentAlpha(camera.fadedAgent, OPAQUE_ALPHA);
    std::fill(std::begin(camera.modes), std::end(camera.modes), false);
    camera.controllerType = CAM_CONTROLLER_FOLLOW;
    camera.subject = {};
    camera.rotateRate = {0, 0};
    camera.isReverseView = false;
    camera.shake = {};
    camera.effects.clear();
    camera.fadedAgent = 0;
    camera.fadedAlpha = OPAQUE_ALPHA;
    // any view with a horizontal direction
    camera.lastEye = {1, 1, 1};
    camera.lastTarget = {0, 0, 0};
    CamStateReset(&camera.state, camera.settings.fov);
}

// --- subject and modes --------------------------------------------------------------------------------

void CamFollowAgent(u32 agent) {
    GetCamera().subject.agent = agent;
    GetCamera().subject.marker = 0;
    RebuildController();
}

void CamFollowMarker(u32 marker) {
    GetCamera().subject.agent = 0;
    GetCamera().subject.marker = marker;
    RebuildController();
}

void CamOnAgentDestroyed(u32 agent) {
    Camera & camera = GetCamera();
    if (camera.fadedAgent == agent) camera.fadedAgent = 0;
    if (!agent || camera.subject.agent != agent) return;
    camera.subject.agent = 0;
    if (camera.controllerType != CAM_CONTROLLER_CINEMATIC) RebuildController();
}

void CamSetLookAtAgent(u32 agent) {
    u32 & lookAtAgent = GetCamera().subject.lookAtAgent;
    if (agent == GetCamera().subject.agent || agent == lookAtAgent) agent = 0;
    if (!agent && !lookAtAgent) return;
    lookAtAgent = agent;
    RebuildController();
}

void CamSetMode(CamMode mode, bool isOn) {
    Camera & camera = GetCamera();
    if (!VERIFY(mode < CAM_MODE_COUNT)) return;
    camera.modes[mode] = isOn;
    const CamControllerType controllerType = SelectControllerType(camera.modes);
    if (controllerType == camera.controllerType) return;
    camera.controllerType = controllerType;
    RebuildController();
}

bool CamGetMode(CamMode mode) { return VERIFY(mode < CAM_MODE_COUNT) && GetCamera().modes[mode]; }

// --- player input -------------------------------------------------------------------------------------

void CamDrag(u32 dragFlags, const Coord2f & delta) {
    Camera & camera = GetCamera();
    const f32 signY = camera.state.flags & CAM_FLAG_INVERT_Y ? -1.0f : 1.0f;
    const bool isValid = std::isfinite(delta.x) && std::isfinite(delta.y);
    if (camera.controller && camera.state.HasPosition() && isValid)
        camera.controller->OnDrag(&camera.state, dragFlags, {delta.x, delta.y * signY});
    camera.state.inputTimer = 0;
}

void CamZoom(i32 steps) {
    Camera & camera = GetCamera();
    if (camera.controller && camera.state.HasPosition()) camera.controller->OnZoom(&camera.state, steps);
    camera.state.inputTimer = 0;
}

void CamSetRotateRate(const Coord2f & rate) {
    if (!std::isfinite(rate.x) || !std::isfinite(rate.y)) return;
    GetCamera().rotateRate = {rate.x, GetCamera().state.flags & CAM_FLAG_INVERT_Y ? -rate.y : rate.y};
}

static void SetFlag(CamFlag flag, bool isOn) {
    u32 & flags = GetCamera().state.flags;
    flags = isOn ? flags | flag : flags & ~u32{flag};
}
void CamSetHoldFacing(bool isOn) { SetFlag(CAM_FLAG_HOLD_FACING, isOn); }
bool CamIsHoldingFacing() { return (GetCamera().state.flags & CAM_FLAG_HOLD_FACING) != 0; }
void CamSetInvertY(bool isOn) { SetFlag(CAM_FLAG_INVERT_Y, isOn); }
void CamSetReverse(bool isOn) { GetCamera().isReverseView = isOn && !CamGetMode(CAM_MODE_FREE); }
void CamResetMoveTimer() { GetCamera().state.moveTimer = 0; }
void CamResetClickTimer() { GetCamera().state.clickTimer = 0; }
void CamResetSelectTimer() { GetCamera().state.selectTimer = 0; }

void CamSetFov(f32 degrees) {
    constexpr f32 MIN_DEGREES = 10, MAX_DEGREES = 150;  // a preference file can hold any value
    GetCamera().settings.fov = std::fmin(std::fmax(degrees, MIN_DEGREES), MAX_DEGREES) * DEG_TO_RAD;
}
void CamSetRotateSpeed(f32 factor) {
    constexpr f32 MIN_SPEED = 0.001f;
    GetCamera().settings.rotateSpeed = std::fmax(factor, MIN_SPEED);
}

// --- shakes and effects -------------------------------------------------------------------------------

void CamShake(f32 magnitude, f32 seconds) {
    if (!std::isfinite(magnitude) || !std::isfinite(seconds)) return;
    Shake & shake = GetCamera().shake;
    shake.remainingSeconds = seconds;
    if (shake.keyframeSeconds <= 0) shake.magnitude = magnitude;  // a smooth shake keeps its own
}

void CamShakeSmooth(f32 magnitude, f32 keyframeSeconds, f32 seconds) {
    if (!std::isfinite(magnitude) || !std::isfinite(seconds) || !(keyframeSeconds > 0)) return;
    Shake & shake = GetCamera().shake;
    shake = {.remainingSeconds = seconds, .magnitude = magnitude, .keyframeSeconds = keyframeSeconds};
    for (u32 i = 0; i < ArrayLength(shake.keyframes); ++i) AdvanceKeyframes(&shake);
}

void CamAddEffect(u32 skill, u32 buff) {
    constexpr usize MAX_EFFECTS = 1024;  // limits the memory that a server can make us use
    Camera & camera = GetCamera();
    if (camera.effects.size() >= MAX_EFFECTS) return;
    if (IsPairViewEffect(skill)) CamSetMode(CAM_MODE_PAIR, true);
    camera.effects[buff] = skill;
    if (camera.controller) camera.controller->OnEffectChanged(skill, CAM_EFFECT_ADDED);
}

void CamRemoveEffect(u32 buff) {
    Camera & camera = GetCamera();
    const auto effect = camera.effects.find(buff);
    if (effect == camera.effects.end()) return;
    const u32 skill = effect->second;
    camera.effects.erase(effect);
    if (camera.controller) camera.controller->OnEffectChanged(skill, CAM_EFFECT_REMOVED);
    if (IsPairViewEffect(skill)) CamSetMode(CAM_MODE_PAIR, false);
}

void CamClearEffects() {
    while (!GetCamera().effects.empty()) CamRemoveEffect(GetCamera().effects.begin()->first);
}
