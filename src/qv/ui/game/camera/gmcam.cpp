#include "qv/ui/game/camera/gmcam.h"
#include "base/rtl/random.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimove.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/camera/gmcamctl.h"
#include <algorithm>
#include <map>

namespace {

constexpr f32 DEGREE = 0.017453292f;

struct Shake {
    f32 seconds = 0;  // left
    f32 magnitude = 0;
    f32 period = 0;  // 0: a new direction each frame, else smoothly from one key to the next
    f32 phase = 0;   // 0 to 1, between the second key and the third
    Coord3f keys[3] = {};
};

struct Camera {
    CamState state;
    CamSettings settings;
    std::unique_ptr<CamController> controller;
    CamKind kind = CAM_KIND_FOLLOW;
    bool modes[CAM_MODES] = {};
    CamSubject subject = {};
    Coord2f rotateRate = {0, 0};
    bool isReversed = false;
    Shake shake;
    std::map<u32, u32> effects;  // skills by their buffs
    u32 fadedAgent = 0;          // the one who is too near to be seen whole
    u32 fadedAlpha = 255;
    Coord3f lastEye = {1, 1, 1};  // that had a direction
    Coord3f lastTarget = {0, 0, 0};
};

Camera & Get() {
    static Camera camera;
    return camera;
}

// --- who is in charge

CamKind ChooseKind(const bool (&modes)[CAM_MODES]) {
    static constexpr struct {
        CamMode mode;
        CamKind kind;
    } ORDER[] = {{CAM_MODE_FREE, CAM_KIND_FREE},       {CAM_MODE_DIRECTOR, CAM_KIND_DIRECTOR},
                 {CAM_MODE_OBSERVE, CAM_KIND_OBSERVE}, {CAM_MODE_SCENE, CAM_KIND_SCENE},
                 {CAM_MODE_DEAD, CAM_KIND_ORBIT},      {CAM_MODE_PAIR, CAM_KIND_PAIR},
                 {CAM_MODE_CURSOR, CAM_KIND_TRAIL},    {CAM_MODE_STEERED, CAM_KIND_FACING},
                 {CAM_MODE_KEYS, CAM_KIND_HEADING}};
    for (const auto & row : ORDER)
        if (modes[row.mode]) return row.kind;
    return CAM_KIND_FOLLOW;
}

void Drop(Camera * camera) {
    if (!camera->controller) return;
    camera->controller->Detach(&camera->state);
    camera->controller.reset();
}

void Rebuild() {
    Camera & camera = Get();
    Drop(&camera);
    const bool hasAgent = AvValidate(camera.subject.agent);
    switch (camera.kind) {
    case CAM_KIND_OBSERVE:
    case CAM_KIND_DIRECTOR:
        if (!hasAgent && !camera.subject.marker) return;
        [[fallthrough]];
    case CAM_KIND_FREE: camera.controller = CamMakeWatch(camera.kind, &camera.state, camera.subject); return;
    case CAM_KIND_SCENE:
    case CAM_KIND_ORBIT:
        if (!hasAgent && camera.kind == CAM_KIND_ORBIT) break;
        camera.controller = CamMakeWatch(camera.kind, &camera.state, camera.subject);
        return;
    default: break;
    }
    const CamKind kind = hasAgent && camera.kind != CAM_KIND_ORBIT ? camera.kind : CAM_KIND_FOLLOW;
    camera.controller = CamMakeFollow(kind, &camera.state, camera.subject);
    for (const auto & effect : camera.effects) camera.controller->OnEffect(effect.second, true);
}

// --- shaking

Coord3f RandomOffset(f32 magnitude) {
    const auto Part = [&] { return (RandomFloat() - 0.5f) * magnitude; };
    const f32 x = Part(), y = Part();
    return {x, y, Part()};
}

void NextKey(Shake * shake) {
    shake->keys[0] = shake->keys[1];
    shake->keys[1] = shake->keys[2];
    shake->keys[2] = RandomOffset(shake->magnitude);
}

void UpdateShake(Shake * shake, f32 seconds) {
    if (shake->seconds <= 0) {
        *shake = {};
        return;
    }
    shake->seconds = std::fmax(shake->seconds - seconds, 0);
    if (shake->period <= 0) return;
    constexpr f32 MOST_KEYS = 8;  // after a long frame
    shake->phase += std::fmin(seconds / shake->period, MOST_KEYS);
    for (; shake->phase >= 1; --shake->phase) NextKey(shake);
}

// From the middle between the first two keys to the middle between the last two.
Coord3f ShakeOffset(const Shake & shake) {
    if (shake.seconds <= 0) return {0, 0, 0};
    if (shake.period <= 0) return RandomOffset(shake.magnitude);
    const f32 t = shake.phase, bend = 0.75f * t * t - 0.25f * t * t * t;
    Coord3f offset = CamAdd({0, 0, 0}, shake.keys[2], 0.5f * t + bend);
    offset = CamAdd(offset, shake.keys[1], 1 - 2 * bend);
    return CamAdd(offset, shake.keys[0], bend - 0.5f * t);
}

// --- what is shown

CamView GetOutputs(bool isReversible) {
    Camera & camera = Get();
    const bool isReversed = isReversible && camera.isReversed;
    const Coord3f offset = ShakeOffset(camera.shake);
    const Coord3f eye = isReversed ? camera.state.reverseEye.current : camera.state.eye.current;
    CamView view = {CamAdd(eye, offset), CamAdd(camera.state.target.current, offset), camera.state.fov};
    const bool hasDirection = std::isfinite(view.eye.x) && std::isfinite(view.target.x) &&
                              !(view.eye.x == view.target.x && view.eye.y == view.target.y);
    if (!hasDirection) return {camera.lastEye, camera.lastTarget, view.fov};
    camera.lastEye = view.eye;
    camera.lastTarget = view.target;
    return view;
}

void FadeAgent(u32 agent, u32 alpha) {
    if (!AvValidate(agent)) return;
    AvSetBaseAlpha(agent, alpha);
    CharCliSetCameraHidden(alpha == 0);
}

// Who stands before the lens vanishes, so that one sees past him.
void FadeNear(const CamView & view) {
    constexpr f32 GONE = 55, WHOLE = 65, OPAQUE = 255;
    Camera & camera = Get();
    const Coord3f d = MathSub3(view.target, view.eye);
    const f32 distance = std::sqrt(MathDot3(d, d));
    const bool isNear = distance < WHOLE;
    const u32 agent = isNear ? AvGetFocusAgent() : 0;
    const u32 alpha =
        isNear ? std::min(MathRoundToUnsigned((distance - GONE) / (WHOLE - GONE) * OPAQUE), 255u) : 255;
    if (agent == camera.fadedAgent && alpha == camera.fadedAlpha) return;
    if (camera.fadedAgent && camera.fadedAgent != agent) FadeAgent(camera.fadedAgent, 255);
    if (agent) FadeAgent(agent, alpha);
    camera.fadedAgent = agent;
    camera.fadedAlpha = alpha;
}

bool HasEffect(u32 skill) {
    for (const auto & effect : Get().effects)
        if (effect.second == skill) return true;
    return false;
}

// Of three maps where one fights against somebody huge.
bool IsPairEffect(u32 skill) {
    const u32 map = MissionCliGetMapId();
    return map >= 686 && map <= 688 &&
           ((skill >= 2310 && skill <= 2327) || (skill >= 2401 && skill <= 2408) || skill == 2410);
}

}  // namespace

const CamSettings & CamGetSettings() { return Get().settings; }

// --- a frame ------------------------------------------------------------------------------------------

bool CamUpdate(f32 seconds, CamView * view) {
    constexpr f32 PIXELS_A_SECOND = 1600;  // a full stick turns as this much of a drag
    Camera & camera = Get();
    UpdateShake(&camera.shake, seconds);
    if (!camera.controller) return false;
    if (camera.rotateRate.x != 0 || camera.rotateRate.y != 0) {
        const f32 way = seconds * PIXELS_A_SECOND;
        const Coord2f delta = {camera.rotateRate.x * way, camera.rotateRate.y * way};
        if (camera.state.IsPlaced()) camera.controller->OnDrag(&camera.state, CAM_DRAG_ROTATE, delta);
        camera.state.sinceInput = 0;
    }
    if (!camera.controller->Update(&camera.state, seconds, camera.subject.agent)) return false;
    *view = GetOutputs(true);
    // Who had faded when the effect began comes back all the same.
    if (!HasEffect(CAM_SKILL_FAR) || camera.fadedAgent) FadeNear(*view);
    return true;
}

CamView CamGetView() { return GetOutputs(true); }
Coord3f CamGetLookDir(bool isReversible) {
    const CamView view = GetOutputs(isReversible);
    return MathSub3(view.target, view.eye);
}

void CamPreviewView(const Coord2f & spawn, f32 facing, Coord3f * eye, Coord3f * target) {
    constexpr f32 LIFT = 80, DISTANCE = 400, PITCH = 0.224f;
    const f32 level = DISTANCE * std::cos(PITCH);
    *target = {spawn.x, spawn.y, MapQueryTerrainAltitude(spawn) - LIFT};
    *eye = {target->x - level * std::cos(facing), target->y - level * std::sin(facing),
            target->z - DISTANCE * std::sin(PITCH)};
}

void CamReset() {
    Camera & camera = Get();
    Drop(&camera);
    if (camera.fadedAgent) FadeAgent(camera.fadedAgent, 255);
    std::fill(std::begin(camera.modes), std::end(camera.modes), false);
    camera.kind = CAM_KIND_FOLLOW;
    camera.subject = {};
    camera.rotateRate = {0, 0};
    camera.isReversed = false;
    camera.shake = {};
    camera.effects.clear();
    camera.fadedAgent = 0;
    camera.fadedAlpha = 255;
    camera.lastEye = {1, 1, 1};
    camera.lastTarget = {0, 0, 0};
    CamStateReset(&camera.state, camera.settings.fov);
}

// --- whom it follows ----------------------------------------------------------------------------------

void CamFollowAgent(u32 agent) {
    Get().subject.agent = agent;
    Get().subject.marker = 0;
    Rebuild();
}

void CamFollowMarker(u32 marker) {
    Get().subject.agent = 0;
    Get().subject.marker = marker;
    Rebuild();
}

void CamAgentGone(u32 agent) {
    Camera & camera = Get();
    if (camera.fadedAgent == agent) camera.fadedAgent = 0;
    if (!agent || camera.subject.agent != agent) return;
    camera.subject.agent = 0;
    if (camera.kind != CAM_KIND_SCENE) Rebuild();
}

void CamSetLookAtAgent(u32 agent) {
    u32 & lookAt = Get().subject.lookAtAgent;
    if (agent == Get().subject.agent || agent == lookAt) agent = 0;
    if (!agent && !lookAt) return;
    lookAt = agent;
    Rebuild();
}

void CamSetMode(CamMode mode, bool isOn) {
    Camera & camera = Get();
    if (!VERIFY(mode < CAM_MODES)) return;
    camera.modes[mode] = isOn;
    const CamKind kind = ChooseKind(camera.modes);
    if (kind == camera.kind) return;
    camera.kind = kind;
    Rebuild();
}

bool CamGetMode(CamMode mode) { return VERIFY(mode < CAM_MODES) && Get().modes[mode]; }

// --- what the player does with it ---------------------------------------------------------------------

void CamDrag(u32 buttons, const Coord2f & delta) {
    Camera & camera = Get();
    const f32 sign = camera.state.flags & CAM_FLAG_INVERT_Y ? -1.0f : 1.0f;
    const bool isMotion = std::isfinite(delta.x) && std::isfinite(delta.y);
    if (camera.controller && camera.state.IsPlaced() && isMotion)
        camera.controller->OnDrag(&camera.state, buttons, {delta.x, delta.y * sign});
    camera.state.sinceInput = 0;
}

void CamZoom(i32 steps) {
    Camera & camera = Get();
    if (camera.controller && camera.state.IsPlaced()) camera.controller->OnZoom(&camera.state, steps);
    camera.state.sinceInput = 0;
}

void CamSetRotateRate(const Coord2f & rate) {
    if (!std::isfinite(rate.x) || !std::isfinite(rate.y)) return;
    Get().rotateRate = {rate.x, Get().state.flags & CAM_FLAG_INVERT_Y ? -rate.y : rate.y};
}

static void SetFlag(CamFlag flag, bool isOn) {
    u32 & flags = Get().state.flags;
    flags = isOn ? flags | flag : flags & ~u32{flag};
}
void CamSetHold(bool isOn) { SetFlag(CAM_FLAG_HOLD, isOn); }
bool CamIsHoldSet() { return (Get().state.flags & CAM_FLAG_HOLD) != 0; }
void CamSetInvertY(bool isOn) { SetFlag(CAM_FLAG_INVERT_Y, isOn); }
void CamSetReverse(bool isOn) { Get().isReversed = isOn && !CamGetMode(CAM_MODE_FREE); }
void CamResetMoveTimer() { Get().state.sinceMove = 0; }
void CamResetClickTimer() { Get().state.sinceClick = 0; }
void CamResetSelectTimer() { Get().state.sinceSelect = 0; }

void CamSetFov(f32 degrees) {
    constexpr f32 LEAST = 10, MOST = 150;  // whatever a preference holds
    Get().settings.fov = std::fmin(std::fmax(degrees, LEAST), MOST) * DEGREE;
}
void CamSetRotateSpeed(f32 factor) {
    constexpr f32 LEAST = 0.001f;
    Get().settings.rotateSpeed = std::fmax(factor, LEAST);
}

// --- what happens to it -------------------------------------------------------------------------------

void CamShake(f32 magnitude, f32 seconds) {
    if (!std::isfinite(magnitude) || !std::isfinite(seconds)) return;
    Shake & shake = Get().shake;
    shake.seconds = seconds;
    if (shake.period <= 0) shake.magnitude = magnitude;  // a smooth one goes on as it is
}

void CamShakeSmooth(f32 magnitude, f32 keySeconds, f32 seconds) {
    if (!std::isfinite(magnitude) || !std::isfinite(seconds) || !(keySeconds > 0)) return;
    Shake & shake = Get().shake;
    shake = {.seconds = seconds, .magnitude = magnitude, .period = keySeconds};
    for (u32 i = 0; i < ArrayLength(shake.keys); ++i) NextKey(&shake);
}

void CamAddEffect(u32 skill, u32 buff) {
    constexpr usize MOST = 1024;  // whatever a server sends
    Camera & camera = Get();
    if (camera.effects.size() >= MOST) return;
    if (IsPairEffect(skill)) CamSetMode(CAM_MODE_PAIR, true);
    camera.effects[buff] = skill;
    if (camera.controller) camera.controller->OnEffect(skill, true);
}

void CamRemoveEffect(u32 buff) {
    Camera & camera = Get();
    const auto found = camera.effects.find(buff);
    if (found == camera.effects.end()) return;
    const u32 skill = found->second;
    camera.effects.erase(found);
    if (camera.controller) camera.controller->OnEffect(skill, false);
    if (IsPairEffect(skill)) CamSetMode(CAM_MODE_PAIR, false);
}

void CamClearEffects() {
    while (!Get().effects.empty()) CamRemoveEffect(Get().effects.begin()->first);
}
