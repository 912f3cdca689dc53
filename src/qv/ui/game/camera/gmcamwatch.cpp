// Camera controllers that do not follow the player's living character: cinematics, the orbit around the dead, free
// flight, and the cameras of observers.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclimap.h"
#include "qv/char/chclimove.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/ui/game/camera/gmcamctl.h"
#include <cstdio>

namespace {

constexpr f32 PI = 3.14159265f, DEG_TO_RAD = PI / 180, MIN_DISTANCE = 25, MAX_DISTANCE = 900;

// Pitch by distance, see CamPitchForDistance.
struct PitchCurve {
    f32 nearDistance;
    f32 farDistance;
    f32 nearPitch;
    f32 farPitch;
    f32 initialDistance;
};
void ApplyPitchCurve(CamState * state, const PitchCurve & curve) {
    const f32 yaw = CamGetViewYaw(*state);
    state->flags &= ~u32{CAM_FLAG_PERSIST_VIEW};
    state->isPitchManual = false;
    state->nearDistance = curve.nearDistance;
    state->farDistance = curve.farDistance;
    state->nearPitch = curve.nearPitch;
    state->farPitch = curve.farPitch;
    state->heightGoal = 0;
    state->yawGoal = yaw;
    state->distanceGoal = curve.initialDistance;
    CamUnwrapYaw(state);
}

// --- cinematics

class CamCinematicCtl final : public CamController {
public:
    bool Update(CamState * state, f32 seconds, u32) override {
        CinematicCamera camera;
        if (!CinematicCliGetCamera(&camera) || !VERIFY(camera.fov != 0)) return false;
        const Coord3f &eye = camera.eye, &target = camera.target;
        const Coord3f reverseEye = {2 * target.x - eye.x, 2 * target.y - eye.y, eye.z};
        if (camera.isSmooth) {
            constexpr f32 SMOOTHING_RATE = 10;
            state->eye.OrbitTowards(seconds, eye, target);
            state->reverseEye.OrbitTowards(seconds, reverseEye, target);
            state->target.SmoothTowards(seconds, CAM_NO_SPEED_LIMIT, SMOOTHING_RATE, target, CAM_SNAP_IF_FAR);
            state->fov += (camera.fov - state->fov) * CamLerpWeight(SMOOTHING_RATE, seconds);
        } else {
            state->eye.SnapTo(eye);
            state->reverseEye.SnapTo(reverseEye);
            state->target.SnapTo(target);
            state->fov = camera.fov;
        }
        state->fovGoal = camera.fov;
        if (camera.hasEnded) CamSetMode(CAM_MODE_CINEMATIC, false);  // destroys this controller
        return true;
    }
    void OnDrag(CamState *, u32, const Coord2f &) override {}
    void OnZoom(CamState *, i32) override {}
};

// --- orbit around a dead character

class CamOrbitCtl final : public CamController {
public:
    CamOrbitCtl(CamState * state, u32 agent) {
        constexpr f32 MIN_ORBIT_DISTANCE = 150;
        constexpr PitchCurve PITCH_CURVE = {.nearDistance = MIN_ORBIT_DISTANCE,
                                            .farDistance = 700,
                                            .nearPitch = 15 * DEG_TO_RAD,
                                            .farPitch = 45 * DEG_TO_RAD,
                                            .initialDistance = 700};
        // Turns towards the character's facing, in the shorter direction.
        const f32 viewYaw = CamGetViewYaw(*state), facingYaw = CamDirectionToYaw(AvGetFacing(agent));
        m_turnDirection = (viewYaw < facingYaw) == (std::abs(facingYaw - viewYaw) < PI) ? 1.0f : -1.0f;
        state->minDistance = MIN_ORBIT_DISTANCE;
        ApplyPitchCurve(state, PITCH_CURVE);
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 RADIANS_PER_SECOND = 0.04f, MAX_HEIGHT_SPEED = 100, HEAD_HEIGHT_FRACTION = 0.92f,
                      TENSION = 0.2f;
        if (!AvValidate(agent)) return false;
        if (m_isAutoTurning) CamAddYaw(state, m_turnDirection * seconds * RADIANS_PER_SECOND, CAM_SMOOTH);
        const f32 height =
            AvGetHealth(agent).status & CHAR_STATUS_DEAD ? 0 : -HEAD_HEIGHT_FRACTION * AvGetHeight(agent);
        const f32 maxStep = MAX_HEIGHT_SPEED * seconds;
        m_height += std::fmin(std::fmax(height - m_height, -maxStep), maxStep);
        state->heightGoal = m_height;
        CamSolve(state, seconds, TENSION, AvGetPosition(agent), AvGetFacing(agent), CamGetSettings().fov);
        return true;
    }
    void OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta) override {
        StopAutoTurn(state);
        CamController::OnDrag(state, dragFlags, delta);
    }
    void OnZoom(CamState * state, i32 steps) override {
        StopAutoTurn(state);
        CamController::OnZoom(state, steps);
    }
    void Detach(CamState * state) override {
        state->minDistance = MIN_DISTANCE;
        state->heightGoal = 0;
    }

private:
    void StopAutoTurn(CamState * state) {
        m_isAutoTurning = false;
        state->isPitchManual = true;
    }

    f32 m_turnDirection;  // 1 or -1
    bool m_isAutoTurning = true;
    f32 m_height = 0;
};

// --- free camera

enum FreeCamAction : u32 {
    MOVE_FORWARD = 0x1,
    MOVE_BACK = 0x2,
    MOVE_LEFT = 0x4,
    MOVE_RIGHT = 0x8,
    MOVE_UP = 0x10,
    MOVE_DOWN = 0x20,
    MOVE_MASK = 0x3F,
    REPORT_POSITION = 0x40,
    TURN_LEFT = 0x80,
    TURN_RIGHT = 0x100,
    LOOK_DOWN = 0x200,
    LOOK_UP = 0x400,
    TURN_MASK = 0x780,
};
struct FreeCamKeyBinding {
    u32 key;
    u32 action;
    u32 oppositeAction;  // ends when this key is pressed
    f32 speedFactor;     // applied at each press
};
constexpr u32 KEY_MINUS = 0x07, KEY_EQUALS = 0x08;
constexpr f32 SLOWDOWN_FACTOR = 0.75f;
constexpr FreeCamKeyBinding KEY_BINDINGS[] = {
    {'W', MOVE_FORWARD, MOVE_BACK, 1},
    {'A', MOVE_LEFT, MOVE_RIGHT, 1},
    {'S', MOVE_BACK, MOVE_FORWARD, 1},
    {'D', MOVE_RIGHT, MOVE_LEFT, 1},
    {'Q', TURN_LEFT, TURN_RIGHT, 1},
    {'E', TURN_RIGHT, TURN_LEFT, 1},
    {'2', LOOK_DOWN, LOOK_UP, 1},
    {'Z', LOOK_UP, LOOK_DOWN, 1},
    {OS_KEY_PAGE_UP, MOVE_UP, MOVE_DOWN, 1},
    {OS_KEY_PAGE_DOWN, MOVE_DOWN, MOVE_UP, 1},
    {OS_KEY_ALT, REPORT_POSITION, 0, 1},
    {KEY_MINUS, 0, 0, SLOWDOWN_FACTOR},
    {KEY_EQUALS, 0, 0, 1 / SLOWDOWN_FACTOR},
};
u32 s_activeActionMask = 0;
f32 s_speedFactor = 1;

const FreeCamKeyBinding * FindKeyBinding(u32 key) {
    for (const FreeCamKeyBinding & binding : KEY_BINDINGS)
        if (binding.key == key) return &binding;
    return nullptr;
}

void ReportPosition(const CamState & state) {
    const Coord3f &eye = state.eye.current, &target = state.target.current, lookDir = MathSub3(target, eye);
    const f32 length = std::sqrt(MathDot3(lookDir, lookDir));
    f32 yaw = (CamDirectionToYaw({lookDir.x, lookDir.y}) - PI) / DEG_TO_RAD;
    if (yaw < 0) yaw += 360;
    char text[256];
    std::snprintf(text, sizeof text,
                  "TargetPos: (%.0f, %.0f, %.0f)    CameraPos: (%.0f, %.0f, %.0f)    Angle: (%.0f, %.0f)    "
                  "ViewDistance: (%.0f)    Fov: (%.0f)",
                  target.x, target.y, target.z, eye.x, eye.y, eye.z, yaw,
                  length > 0 ? std::asin(lookDir.z / length) / DEG_TO_RAD : 0, length,
                  state.fov / DEG_TO_RAD);
    char16_t wideText[ArrayLength(text)];
    std::copy(std::begin(text), std::end(text), wideText);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_PLAIN, {{TEXT_STR1, wideText}}));
}

class CamFreeCtl final : public CamController {
public:
    explicit CamFreeCtl(CamState * state) : m_position(state->eye.current) {
        CamRestorePersistentView(state);
        state->heightGoal = 0;
        state->flags |= CAM_FLAG_IGNORE_WALLS | CAM_FLAG_IGNORE_TERRAIN;
        MapSetTerrainBudget(MAP_BUDGET_INCREASED);
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 6, FOV = 75 * DEG_TO_RAD;
        constexpr Coord2f DEFAULT_DIRECTION = {1, 0};
        if (!AvValidate(agent)) return false;
        if (!std::isfinite(m_position.x)) m_position = AvGetPosition(agent);
        TurnCamera(state, seconds);
        MoveCamera(*state, seconds);
        UpdateSpeed(&m_speed, s_activeActionMask & MOVE_MASK, seconds);
        UpdateSpeed(&m_turnSpeed, s_activeActionMask & TURN_MASK, seconds);
        state->minDistance = MIN_DISTANCE;
        state->maxDistance = MAX_DISTANCE;
        const bool isReportRequested = s_activeActionMask & REPORT_POSITION;
        if (isReportRequested && !m_hasReported) ReportPosition(*state);
        m_hasReported = isReportRequested;
        CamSolve(state, seconds, TENSION, m_position, DEFAULT_DIRECTION, FOV);
        return true;
    }
    void OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta) override {
        CamController::OnDrag(state, dragFlags, delta);
        if (!(state->flags & CAM_FLAG_HOLD_FACING)) TurnCharacterToYawGoal(*state);
    }
    void OnZoom(CamState * state, i32 steps) override {
        CamController::OnZoom(state, steps);
        TurnCharacterToYawGoal(*state);
    }
    void Detach(CamState * state) override {
        MapSetTerrainBudget(MAP_BUDGET_NORMAL);
        state->flags &= ~u32{CAM_FLAG_IGNORE_WALLS | CAM_FLAG_IGNORE_TERRAIN};
    }

private:
    static constexpr f32 MIN_SPEED = 50;

    static void UpdateSpeed(f32 * speed, bool isHeld, f32 seconds) {
        constexpr f32 ACCELERATION = 1750, DECELERATION = 3500, MAX_SPEED = 5000;
        *speed = isHeld
                     ? std::fmin(*speed + s_speedFactor * ACCELERATION * seconds, s_speedFactor * MAX_SPEED)
                     : std::fmax(*speed - s_speedFactor * DECELERATION * seconds, s_speedFactor * MIN_SPEED);
    }
    static void TurnCharacterToYawGoal(const CamState & state) {
        CharCliSetFacing({std::cos(state.yawGoal), std::sin(state.yawGoal)});
    }
    static f32 GetAxis(u32 positive, u32 negative) {  // returns -1, 0 or 1
        return static_cast<f32>((s_activeActionMask & positive) != 0) -
               static_cast<f32>((s_activeActionMask & negative) != 0);
    }
    void TurnCamera(CamState * state, f32 seconds) const {
        constexpr f32 RADIANS_PER_UNIT = 0.05f * DEG_TO_RAD;
        const f32 step = seconds * m_turnSpeed * RADIANS_PER_UNIT;
        CamAddYaw(state, GetAxis(TURN_LEFT, TURN_RIGHT) * step, CAM_IMMEDIATE);
        CamAddPitch(state, GetAxis(LOOK_DOWN, LOOK_UP) * step, CAM_IMMEDIATE);
    }
    void MoveCamera(const CamState & state, f32 seconds) {
        constexpr f32 VERTICAL_FACTOR = 0.2f;
        if (!state.HasPosition()) return;
        const Coord3f direction = MathNormalizeCopy(MathSub3(state.target.current, state.eye.current));
        const f32 step = m_speed * seconds, side = GetAxis(MOVE_LEFT, MOVE_RIGHT) * step;
        m_position = CamAddScaled(m_position, direction, GetAxis(MOVE_FORWARD, MOVE_BACK) * step);
        m_position = CamAddScaled(m_position, {-direction.y, direction.x, 0}, side);
        m_position.z -= GetAxis(MOVE_UP, MOVE_DOWN) * step * VERTICAL_FACTOR;
    }

    Coord3f m_position;
    f32 m_speed = MIN_SPEED;
    f32 m_turnSpeed = MIN_SPEED;
    bool m_hasReported = false;
};

// --- observers

constexpr f32 LOOK_AT_HEIGHT = 100;

class CamObserveCtl : public CamController {
public:
    struct Limits {
        f32 minDistance;
        f32 maxDistance;
        PitchCurve curve;
    };
    static constexpr Limits DEFAULT_LIMITS = {.minDistance = 150,
                                              .maxDistance = 1400,
                                              .curve = {.nearDistance = 150,
                                                        .farDistance = 1400,
                                                        .nearPitch = 15 * DEG_TO_RAD,
                                                        .farPitch = 36 * DEG_TO_RAD,
                                                        .initialDistance = 700}};

    CamObserveCtl(CamState * state, const CamSubject & subject, const Limits & limits = DEFAULT_LIMITS) {
        state->minDistance = limits.minDistance;
        state->maxDistance = limits.maxDistance;
        if (state->flags & CAM_FLAG_PERSIST_VIEW) ApplyPitchCurve(state, limits.curve);
        state->flags |= CAM_FLAG_IGNORE_WALLS | CAM_FLAG_GROUND_CLAMP;
        const Coord3f point =
            subject.agent ? GetAgentLookAtPoint(subject.agent) : GetMarkerLookAtPoint(*state, subject.marker);
        m_lookAt.goal = point;
        m_lookAt.current = state->target.current.x == CAM_UNSET ? point : state->target.current;
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 SMOOTHING_RATE = 2.5f;
        m_lookAt.SmoothTowards(seconds, CAM_NO_SPEED_LIMIT, SMOOTHING_RATE, GetLookAtGoal(agent),
                               CAM_NEVER_SNAP);
        return Solve(state, seconds);
    }
    void Detach(CamState * state) override {
        state->flags &= ~u32{CAM_FLAG_IGNORE_WALLS | CAM_FLAG_GROUND_CLAMP};
        state->maxDistance = MAX_DISTANCE;
        state->minDistance = MIN_DISTANCE;
    }

protected:
    // After the agent is destroyed, the camera stays at its last position.
    Coord3f GetLookAtGoal(u32 agent) const {
        return AvValidate(agent) ? GetAgentLookAtPoint(agent) : m_lookAt.goal;
    }
    bool Solve(CamState * state, f32 seconds) const {
        constexpr f32 TENSION = 6;
        constexpr Coord2f DEFAULT_DIRECTION = {0, 1};
        CamSolve(state, seconds, TENSION, m_lookAt.current, DEFAULT_DIRECTION, CamGetSettings().fov);
        return true;
    }

    CamSmoothPoint m_lookAt;

private:
    static Coord3f GetAgentLookAtPoint(u32 agent) {
        Coord3f point = AvGetPosition(agent);
        point.z -= LOOK_AT_HEIGHT;
        return point;
    }
    static Coord3f GetMarkerLookAtPoint(const CamState & state, u32 marker) {
        MapMarker mapMarker = {};
        if (!CharCliMarkerGet(marker, &mapMarker) && state.HasPosition())
            return state.target.current;  // the marker was removed
        return {mapMarker.point.x, mapMarker.point.y,
                MapGetAltitude({mapMarker.point.x, mapMarker.point.y}) - LOOK_AT_HEIGHT};
    }
};

// Frames the agent's group, with its opponents in the background. After a drag or zoom the player has control, and
// the director gradually takes over again.
class CamDirectorCtl final : public CamObserveCtl {
public:
    CamDirectorCtl(CamState * state, const CamSubject & subject)
        : CamObserveCtl(state, subject, GROUP_LIMITS) {}
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 GROUP_RADIUS = 168, MIN_OPPONENT_DISTANCE = 1000, MAX_OPPONENT_DISTANCE = 2000,
                      CLOSE_UP_RANGE = 2000, NO_MIN_DISTANCE = 0;
        constexpr u32 NO_TEAM = 0;
        const Coord2f eye = {state->eye.current.x, state->eye.current.y};
        Coord3f groupCentre = GetAverageFighterPosition(
            AvValidate(agent) ? AvGetPosition(agent) : m_lookAt.goal, NO_MIN_DISTANCE, GROUP_RADIUS, NO_TEAM);
        if (groupCentre != m_lookAt.goal) groupCentre.z -= LOOK_AT_HEIGHT;
        const Coord3f opponentCentre =
            GetAverageFighterPosition(groupCentre, MIN_OPPONENT_DISTANCE, MAX_OPPONENT_DISTANCE,
                                      AvValidate(agent) ? AgentGetTeamToken(agent) : NO_TEAM);
        const Coord2f lookAhead =
            GetLookAheadOffset({opponentCentre.x - groupCentre.x, opponentCentre.y - groupCentre.y});
        const Coord3f cameraToGroup = MathSub3(groupCentre, m_lookAt.current);
        const f32 targetYaw =
            CamDirectionToYaw({groupCentre.x + lookAhead.x - eye.x, groupCentre.y + lookAhead.y - eye.y});
        const f32 targetDistance = MathDot3(cameraToGroup, cameraToGroup) < CLOSE_UP_RANGE * CLOSE_UP_RANGE
                                       ? MIN_GROUP_DISTANCE
                                       : MAX_GROUP_DISTANCE;
        if (state->HasPosition()) TurnAndZoomTowards(state, seconds, targetYaw, targetDistance);
        FollowGroup(state, seconds, groupCentre,
                    MathDot3(cameraToGroup, cameraToGroup) > GROUP_RADIUS * GROUP_RADIUS);
        return Solve(state, seconds);
    }

private:
    static constexpr f32 MIN_GROUP_DISTANCE = 500, MAX_GROUP_DISTANCE = 2250;
    static constexpr Limits GROUP_LIMITS = {.minDistance = MIN_GROUP_DISTANCE,
                                            .maxDistance = MAX_GROUP_DISTANCE,
                                            .curve = {.nearDistance = MIN_GROUP_DISTANCE,
                                                      .farDistance = MAX_GROUP_DISTANCE,
                                                      .nearPitch = 22.5f * DEG_TO_RAD,
                                                      .farPitch = 45 * DEG_TO_RAD,
                                                      .initialDistance = MIN_GROUP_DISTANCE}};

    static Coord2f GetLookAheadOffset(const Coord2f & toOpponents) {
        constexpr f32 MIN_OPPONENT_DISTANCE = 1000, LOOK_AHEAD_DISTANCE = 600, ANGLE_STEP = PI / 4;
        if (toOpponents.x * toOpponents.x + toOpponents.y * toOpponents.y <=
            MIN_OPPONENT_DISTANCE * MIN_OPPONENT_DISTANCE)
            return {0, 0};
        // looks past the group, in one of eight directions
        const f32 angle = MathRound(CamDirectionToYaw(toOpponents) / ANGLE_STEP) * ANGLE_STEP;
        return {LOOK_AHEAD_DISTANCE * std::cos(angle), LOOK_AHEAD_DISTANCE * std::sin(angle)};
    }

    // Average position of enemies and neutrals at this distance from the centre, without members of excludedTeam (0:
    // none). Returns the centre if there are no such agents.
    Coord3f GetAverageFighterPosition(const Coord3f & centre, f32 minDistance, f32 maxDistance,
                                      u32 excludedTeam) {
        constexpr AvMask FIGHTER_MASK = AvAllegianceMask(CHAR_ENEMY) | AvAllegianceMask(CHAR_NEUTRAL);
        m_agents.Clear();
        AvEnumAgentsInRect(
            {centre.x - maxDistance, centre.y - maxDistance, centre.x + maxDistance, centre.y + maxDistance},
            FIGHTER_MASK, &m_agents);
        Coord3f sum = {0, 0, 0};
        f32 fighterCount = 0;
        for (const u32 agent : m_agents) {
            if (excludedTeam && AgentGetTeamToken(agent) == excludedTeam) continue;
            const Coord3f point = AvGetPosition(agent);
            const f32 distance = std::hypot(point.x - centre.x, point.y - centre.y);
            if (distance < minDistance || distance > maxDistance) continue;
            sum = CamAddScaled(sum, point);
            ++fighterCount;
        }
        return fighterCount > 0 ? Coord3f{sum.x / fighterCount, sum.y / fighterCount, sum.z / fighterCount}
                                : centre;
    }

    void TurnAndZoomTowards(CamState * state, f32 seconds, f32 targetYaw, f32 targetDistance) {
        constexpr f32 FAST_TURN_ANGLE = 11.25f * DEG_TO_RAD, PASSIVE_SECONDS = 2, FULL_CONTROL_SECONDS = 7;
        constexpr f32 WEIGHT_PER_SECOND = 0.2f, MAX_TURN_RATE = 2;
        const f32 yawDelta = CamWrapAngle(targetYaw - state->yawGoal);
        m_turnRate = std::abs(yawDelta) > FAST_TURN_ANGLE ? std::fmin(m_turnRate + seconds, MAX_TURN_RATE)
                                                          : std::fmax(m_turnRate - seconds, 0);
        const f32 directorWeight =
            state->inputTimer >= FULL_CONTROL_SECONDS
                ? 1
                : std::fmax(state->inputTimer - PASSIVE_SECONDS, 0) * WEIGHT_PER_SECOND;
        const f32 lerpWeight = CamLerpWeight(directorWeight, seconds);
        CamAddYaw(state, CamLerpWeight(m_turnRate * directorWeight, seconds) * yawDelta, CAM_SMOOTH);
        CamAddPitch(state, lerpWeight * (CamPitchForDistance(*state, targetDistance) - state->pitchGoal),
                    CAM_SMOOTH);
        CamAddDistance(state, lerpWeight * (targetDistance - state->distanceGoal), CAM_SMOOTH);
    }

    void FollowGroup(CamState * state, f32 seconds, const Coord3f & groupCentre, bool isOutsideGroup) {
        constexpr f32 MAX_FOLLOW_RATE = 2, BASE_SPEED = 300, MAX_SPEED_FACTOR = 6, BASE_RATE = 0.8f;
        m_followRate = isOutsideGroup ? std::fmin(m_followRate + seconds, MAX_FOLLOW_RATE)
                                      : std::fmax(m_followRate - seconds, 0);
        const f32 zoomFactor = state->distanceGoal / MIN_GROUP_DISTANCE;
        m_lookAt.SmoothTowards(seconds, std::fmin(zoomFactor * zoomFactor, MAX_SPEED_FACTOR) * BASE_SPEED,
                               m_followRate * BASE_RATE, groupCentre, CAM_NEVER_SNAP);
    }

    // Rates that grow while the camera is off target, so that it starts and stops smoothly.
    f32 m_turnRate = 1;
    f32 m_followRate = 1;
    TArray<u32> m_agents;
};

}  // namespace

void CamRegisterFreeKeys(FrameId frame) {
    for (const FreeCamKeyBinding & binding : KEY_BINDINGS)
        FrameRegisterKey(frame, binding.key, FRAME_KEY_ANY_MODIFIERS);
}

bool CamFreeKeyDown(u32 key) {
    constexpr f32 MIN_FACTOR = 1e-3f, MAX_FACTOR = 1e3f;
    const FreeCamKeyBinding * binding = FindKeyBinding(key);
    if (!binding) return false;
    s_activeActionMask = (s_activeActionMask | binding->action) & ~binding->oppositeAction;
    s_speedFactor = std::fmin(std::fmax(s_speedFactor * binding->speedFactor, MIN_FACTOR), MAX_FACTOR);
    return binding->action != REPORT_POSITION;
}

bool CamFreeKeyUp(u32 key) {
    const FreeCamKeyBinding * binding = FindKeyBinding(key);
    if (!binding || !binding->action) return false;
    s_activeActionMask &= ~binding->action;
    return binding->action != REPORT_POSITION;
}

std::unique_ptr<CamController> CamCreateSpectatorController(CamControllerType type, CamState * state,
                                                            const CamSubject & subject) {
    switch (type) {
    case CAM_CONTROLLER_CINEMATIC: return std::make_unique<CamCinematicCtl>();
    case CAM_CONTROLLER_ORBIT: return std::make_unique<CamOrbitCtl>(state, subject.agent);
    case CAM_CONTROLLER_FREE: return std::make_unique<CamFreeCtl>(state);
    case CAM_CONTROLLER_DIRECTOR: return std::make_unique<CamDirectorCtl>(state, subject);
    default: return std::make_unique<CamObserveCtl>(state, subject);
    }
}
