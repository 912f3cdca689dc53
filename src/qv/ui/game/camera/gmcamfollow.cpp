// Camera controllers for the player's own character: the default one, and one for each way to steer the character.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclimove.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcamctl.h"
#include <utility>

namespace {

constexpr f32 RADIANS_PER_PIXEL = 0.0013962634f, DISTANCE_PER_ZOOM_STEP = 93.75f;
constexpr f32 MIN_DISTANCE = 25, MAX_DISTANCE = 900;
constexpr f32 HEAD_HEIGHT_FRACTION = 0.92f;  // of the character's height
constexpr f32 RECENT_INPUT_SECONDS = 0.25f;

// First-person view: starts when the player zooms in to the minimum distance, ends after three quick steps out.
struct FirstPerson {
    bool isActive = false;
    f32 zoomOutSteps = 0;  // decays over time
} s_firstPerson;

void TurnCharacterToYawGoal(const CamState & state) {
    CharCliSetFacing({std::cos(state.yawGoal), std::sin(state.yawGoal)});
}

bool HasNoRecentInput(const CamState & state) {
    return state.inputTimer >= RECENT_INPUT_SECONDS && state.ageTimer >= RECENT_INPUT_SECONDS;
}

// The player turns the camera, or has just done so.
bool IsCameraManual(const CamState & state) {
    return PrefGetFlag(PREF_FLAG_CAMERA_MANUAL_ONLY) || state.inputTimer < 1 || state.ageTimer < 1;
}

// The player's last input was to turn the character by keys, not to move the camera or to click.
bool IsTurningByKeys(const CamState & state) {
    return state.inputTimer > state.moveTimer && state.clickTimer > state.moveTimer;
}

bool IsBehindCharacter(const CamState & state) {
    constexpr f32 MAX_ANGLE = 0.017453292f;  // 1 degree
    return std::abs(CamWrapAngle(state.yawGoal - CamDirectionToYaw(CharCliGetControlledFacing()))) <=
           MAX_ANGLE;
}

}  // namespace

static bool s_isDistanceResetPending = false;

void CamLeaveFirstPerson() {
    s_firstPerson = {};
    s_isDistanceResetPending = true;
}

// --- goals --------------------------------------------------------------------------------------------

void CamRestorePersistentView(CamState * state) {
    constexpr f32 MIN_VISIBLE_DISTANCE = 65, DEFAULT_DISTANCE = 400;
    // A new character must be visible, even if the player looked through the eyes of the previous one.
    if (std::exchange(s_isDistanceResetPending, false) && state->persistentDistance < MIN_VISIBLE_DISTANCE)
        state->persistentDistance = DEFAULT_DISTANCE;
    state->flags |= CAM_FLAG_PERSIST_VIEW;
    state->yawGoal = state->persistentYaw;
    state->distanceGoal = state->persistentDistance;
    state->pitchGoal = state->persistentPitch;  // other controllers change it: the orbit looks down
    state->isPitchManual = true;
    CamUnwrapYaw(state);
}

void CamSetYawGoal(CamState * state, f32 yaw) {
    state->yawGoal = yaw;
    if (state->flags & CAM_FLAG_PERSIST_VIEW) state->persistentYaw = yaw;
    CamUnwrapYaw(state);
}

void CamAddYaw(CamState * state, f32 delta, CamSmoothing smoothing) {
    CamSetYawGoal(state, CamWrapAngle(state->yawGoal + delta));
    if (smoothing == CAM_IMMEDIATE) state->yaw = state->yawGoal;
}

f32 CamClampPitch(f32 pitch) {
    constexpr f32 MAX_PITCH = 0.9424779f;  // 54 degrees
    return std::fmin(std::fmax(pitch, -MAX_PITCH), MAX_PITCH);
}

void CamAddPitch(CamState * state, f32 delta, CamSmoothing smoothing) {
    state->isPitchManual = true;
    state->pitchGoal = CamClampPitch(state->pitchGoal + delta);
    if (state->flags & CAM_FLAG_PERSIST_VIEW) state->persistentPitch = state->pitchGoal;
    if (smoothing == CAM_IMMEDIATE) state->pitch = state->pitchGoal;
}

void CamAddDistance(CamState * state, f32 delta, CamSmoothing smoothing) {
    state->distanceGoal =
        std::fmin(std::fmax(state->distanceGoal + delta, state->minDistance), state->maxDistance);
    if (state->flags & CAM_FLAG_PERSIST_VIEW) state->persistentDistance = state->distanceGoal;
    if (smoothing == CAM_IMMEDIATE) state->distance = state->distanceGoal;
}

f32 CamGetViewYaw(const CamState & state) {
    const Coord3f viewDirection = MathSub3(state.target.current, state.eye.current);
    return std::isfinite(viewDirection.x) && std::isfinite(viewDirection.y)
               ? CamDirectionToYaw({viewDirection.x, viewDirection.y})
               : 0;
}

static void RotateByDrag(CamState * state, const Coord2f & delta, CamSmoothing smoothing) {
    const f32 radiansPerPixel = -CamGetSettings().rotateSpeed * RADIANS_PER_PIXEL;
    if (delta.x != 0) CamAddYaw(state, radiansPerPixel * delta.x, smoothing);
    if (delta.y != 0) CamAddPitch(state, radiansPerPixel * delta.y, smoothing);
}

void CamController::OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta) {
    constexpr f32 DISTANCE_PER_SCREEN = 750, MIN_SPEED_FACTOR = 0.2f, SLOWDOWN_RANGE = 375;
    if (dragFlags & CAM_DRAG_ROTATE) return RotateByDrag(state, delta, CAM_IMMEDIATE);
    if (!(dragFlags & CAM_DRAG_ZOOM) || delta.y == 0) return;
    // Zooming in slows down near the character.
    const f32 speedFactor =
        std::fmax(MIN_SPEED_FACTOR, std::fmin(1, (state->distanceGoal - MIN_DISTANCE) / SLOWDOWN_RANGE));
    CamAddDistance(state, -delta.y * DISTANCE_PER_SCREEN * (delta.y > 0 ? speedFactor : 1), CAM_IMMEDIATE);
    state->zoomTimer = 0;
}

void CamController::OnZoom(CamState * state, i32 steps) {
    if (!steps) return;
    CamAddDistance(state, -static_cast<f32>(steps) * DISTANCE_PER_ZOOM_STEP, CAM_IMMEDIATE);
    state->zoomTimer = 0;
}

// --- base of the controllers that follow the character ------------------------------------------------

namespace {

class FollowControllerBase : public CamController {
public:
    void OnEffectChanged(u32 skill, CamEffectChange change) override {
        if (skill == CAM_SKILL_FAR_VIEW) m_isFarView = change == CAM_EFFECT_ADDED;
        if (skill == CAM_SKILL_RAISED_VIEW) m_isRaisedView = change == CAM_EFFECT_ADDED;
    }
    void Detach(CamState * state) override { SetDistanceLimits(state); }

protected:
    void SetDistanceLimits(CamState * state, bool isFirstPerson = false) const {
        constexpr f32 FIRST_PERSON_MIN = 1, FIRST_PERSON_MAX = 2, FAR_VIEW_MIN = 400, FAR_VIEW_MAX = 550;
        state->minDistance = isFirstPerson ? FIRST_PERSON_MIN : m_isFarView ? FAR_VIEW_MIN : MIN_DISTANCE;
        state->maxDistance = isFirstPerson ? FIRST_PERSON_MAX : m_isFarView ? FAR_VIEW_MAX : MAX_DISTANCE;
    }

    Coord3f GetLookAtPoint(u32 agent, f32 heightFraction = HEAD_HEIGHT_FRACTION) const {
        constexpr f32 FAR_VIEW_FORWARD_OFFSET = 150, FAR_VIEW_HEIGHT = 180, RAISED_VIEW_HEIGHT = 80;
        Coord3f point = AvGetPosition(agent);
        if (m_isFarView) {
            const Coord2f facing = AvGetFacing(agent);
            return {point.x + facing.x * FAR_VIEW_FORWARD_OFFSET,
                    point.y + facing.y * FAR_VIEW_FORWARD_OFFSET, point.z - FAR_VIEW_HEIGHT};
        }
        point.z -= m_isRaisedView ? RAISED_VIEW_HEIGHT : heightFraction * AvGetHeight(agent);
        return point;
    }

    bool Solve(CamState * state, f32 seconds, f32 tension, const Coord3f & lookAt,
               const Coord2f & direction) const {
        SetDistanceLimits(state, s_firstPerson.isActive);
        CamSolve(state, seconds, tension, lookAt, direction, CamGetSettings().fov);
        return true;
    }

    // Returns true in first person, where zooming does not change the distance.
    bool HandleFirstPersonZoom(i32 steps) const {
        if (s_firstPerson.isActive && steps < 0) s_firstPerson.zoomOutSteps -= static_cast<f32>(steps);
        return s_firstPerson.isActive;
    }
    void UpdateFirstPerson(CamState * state, f32 seconds) {
        constexpr f32 MAX_ZOOM_OUT_STEPS = 2, DECAY_PER_SECOND = 0.5f;
        if (!s_firstPerson.isActive) return;
        if (s_firstPerson.zoomOutSteps > MAX_ZOOM_OUT_STEPS) {
            s_firstPerson = {};
            SetDistanceLimits(state);
            OnZoom(state, -1);
        } else {
            s_firstPerson.zoomOutSteps =
                std::fmax(s_firstPerson.zoomOutSteps - seconds * DECAY_PER_SECOND, 0);
        }
    }

    // Moves slowly closer after a minute without clicks, unless the player has ever zoomed.
    static void ZoomInWhenIdle(CamState * state, f32 seconds) {
        constexpr f32 IDLE_SECONDS = 60, IDLE_DISTANCE = 275, DISTANCE_PER_SECOND = 5;
        if (state->selectTimer >= IDLE_SECONDS && state->clickTimer >= IDLE_SECONDS &&
            state->zoomTimer == CAM_UNSET && state->distanceGoal > IDLE_DISTANCE)
            CamAddDistance(state,
                           std::fmax(-DISTANCE_PER_SECOND * seconds, IDLE_DISTANCE - state->distanceGoal),
                           CAM_SMOOTH);
    }

    static bool TurnToAgent(CamState * state, u32 agent, u32 targetAgent, f32 * tension) {
        constexpr f32 TURN_TENSION = 3;
        if (!targetAgent || !AvValidate(targetAgent)) return false;
        const Coord3f position = AvGetPosition(agent), targetPosition = AvGetPosition(targetAgent);
        CamSetYawGoal(state,
                      CamDirectionToYaw({targetPosition.x - position.x, targetPosition.y - position.y}));
        *tension = TURN_TENSION;
        return true;
    }

    // Stops turning at the yaw that is shown, so that whatever turns the camera next starts there.
    static void SnapYawToView(CamState * state) {
        CamSetYawGoal(state, CamGetViewYaw(*state));
        state->yaw = state->yawGoal;
    }

private:
    bool m_isFarView = false;
    bool m_isRaisedView = false;
};

// --- default

class CamFollowCtl final : public FollowControllerBase {
public:
    CamFollowCtl(CamState * state, u32 lookAtAgent) : m_lookAtAgent(lookAtAgent) {
        CamRestorePersistentView(state);
        if (HasNoRecentInput(*state) && state->HasPosition() && !CharCliIsAutoMoving())
            CamSetYawGoal(state, CamDirectionToYaw(CharCliGetControlledFacing()));
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr u32 SITTING = CHAR_STATUS_SITTING;
        constexpr f32 TENSION = 6, SITTING_HEIGHT_FRACTION = 0.33f, MAX_REST_SECONDS = 2.5f;
        if (!AvValidate(agent)) return false;
        UpdateFirstPerson(state, seconds);
        const Coord3f lookAt = GetLookAtPoint(agent, AvGetCharFlags(agent) & SITTING ? SITTING_HEIGHT_FRACTION
                                                                                     : HEAD_HEIGHT_FRACTION);
        const Coord2f facing = AvGetFacing(agent);
        f32 tension = TENSION;
        if (!TurnToAgent(state, agent, m_lookAtAgent, &tension)) {
            const bool isTurningByKeys = IsTurningByKeys(*state);
            m_isBehindCharacter = (isTurningByKeys && m_isBehindCharacter) || IsBehindCharacter(*state);
            // In first person, a foe beside or behind the camera would be invisible, so it follows every turn.
            if ((s_firstPerson.isActive && !IsPlayerLookingAround(*state)) ||
                (isTurningByKeys && m_isBehindCharacter && state->restTimer < MAX_REST_SECONDS))
                CamSetYawGoal(state, CamDirectionToYaw(CharCliGetControlledFacing()));
        }
        return Solve(state, seconds, tension, lookAt, facing);
    }
    void OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta) override {
        CamController::OnDrag(state, dragFlags, delta);
        if (!(state->flags & CAM_FLAG_HOLD_FACING)) TurnCharacterToYawGoal(*state);
    }
    void OnZoom(CamState * state, i32 steps) override {
        if (HandleFirstPersonZoom(steps)) return;
        CamController::OnZoom(state, steps);
        TurnCharacterToYawGoal(*state);
        if (state->distanceGoal == MIN_DISTANCE && steps > 0) s_firstPerson.isActive = true;
    }

private:
    static bool IsPlayerLookingAround(const CamState & state) {
        return IsCameraManual(state) || state.flags & CAM_FLAG_HOLD_FACING ||
               CamGetMode(CAM_MODE_BUTTON_HELD);
    }

    u32 m_lookAtAgent;
    bool m_isBehindCharacter = true;
};

// --- while a stick steers the character

class CamFacingCtl final : public FollowControllerBase {
public:
    CamFacingCtl(CamState * state, u32 lookAtAgent) : m_lookAtAgent(lookAtAgent) {
        CamRestorePersistentView(state);
        m_wasManual = IsCameraManual(*state);
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 AUTO_TENSION = 0.7f, MANUAL_TENSION = 8;
        if (!AvValidate(agent)) return false;
        const Coord2f facing = AvGetFacing(agent);
        f32 tension = AUTO_TENSION;
        if (!TurnToAgent(state, agent, m_lookAtAgent, &tension)) {
            const bool isManual = IsCameraManual(*state);
            if (isManual) {
                if (!m_wasManual) SnapYawToView(state);
                tension = MANUAL_TENSION;
            } else {
                CamSetYawGoal(state, CamDirectionToYaw(facing));
            }
            m_wasManual = isManual;
        }
        return Solve(state, seconds, tension, GetLookAtPoint(agent), facing);
    }
    void OnDrag(CamState * state, u32, const Coord2f & delta) override {
        if (!m_lookAtAgent) RotateByDrag(state, delta, CAM_SMOOTH);
    }
    void OnZoom(CamState *, i32) override {}
    void Detach(CamState * state) override {
        SnapYawToView(state);
        FollowControllerBase::Detach(state);
    }

private:
    u32 m_lookAtAgent;
    bool m_wasManual = false;
};

// --- while keys move the character

class CamHeadingCtl final : public FollowControllerBase {
public:
    explicit CamHeadingCtl(CamState * state) { CamRestorePersistentView(state); }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 8;
        if (!AvValidate(agent)) return false;
        UpdateFirstPerson(state, seconds);
        const Coord2f heading = CharCliGetControlledFacing();
        // The camera stays while the character is moved by something else, such as the pursuit of a target.
        if (HasNoRecentInput(*state) && !(state->flags & CAM_FLAG_HOLD_FACING) && !CharCliIsAutoMoving())
            CamSetYawGoal(state, CamDirectionToYaw(heading));
        ZoomInWhenIdle(state, seconds);
        return Solve(state, seconds, TENSION, GetLookAtPoint(agent), heading);
    }
    void OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta) override {
        CamController::OnDrag(state, dragFlags, delta);
        if (!(state->flags & CAM_FLAG_HOLD_FACING)) TurnCharacterToYawGoal(*state);
    }
    void OnZoom(CamState * state, i32 steps) override {
        if (!HandleFirstPersonZoom(steps)) CamController::OnZoom(state, steps);
    }
};

// --- while the character follows the cursor

class CamTrailCtl final : public FollowControllerBase {
public:
    explicit CamTrailCtl(CamState * state) { CamRestorePersistentView(state); }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 0.8f;
        if (!AvValidate(agent)) return false;
        const Coord2f facing = AvGetFacing(agent);
        if (HasNoRecentInput(*state)) CamSetYawGoal(state, CamDirectionToYaw(facing));
        ZoomInWhenIdle(state, seconds);
        return Solve(state, seconds, TENSION, GetLookAtPoint(agent), facing);
    }
    void OnDrag(CamState *, u32, const Coord2f &) override {}
    void OnZoom(CamState *, i32) override {}
    void Detach(CamState * state) override {
        SnapYawToView(state);
        FollowControllerBase::Detach(state);
    }
};

// --- the character and an enemy

class CamPairCtl final : public CamController {
public:
    explicit CamPairCtl(CamState * state) {
        CamRestorePersistentView(state);
        state->minDistance = MIN_DISTANCE;
        state->maxDistance = MAX_DISTANCE;
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 6, YAW_OFFSET = -0.20071286f, PAIR_MIN_DISTANCE = 600,
                      PAIR_MAX_DISTANCE = 800;
        if (!AvValidate(agent)) return false;
        const f32 headHeight = HEAD_HEIGHT_FRACTION * AvGetHeight(agent);
        const Coord2f facing = AvGetFacing(agent);
        Coord3f lookAt = AvGetPosition(agent);
        lookAt.z -= headHeight;
        const u32 enemy = FindEnemy();
        if (!enemy) {
            state->minDistance = MIN_DISTANCE;
            state->maxDistance = MAX_DISTANCE;
            CamSolve(state, seconds, TENSION, lookAt, facing, CamGetSettings().fov);
            return true;
        }
        state->minDistance = PAIR_MIN_DISTANCE;
        state->maxDistance = PAIR_MAX_DISTANCE;
        Coord3f enemyHead = AvGetPosition(enemy);
        enemyHead.z -= headHeight;
        const Coord3f toEnemy = MathSub3(enemyHead, lookAt);
        const Coord2f direction = {toEnemy.x * std::cos(YAW_OFFSET) - toEnemy.y * std::sin(YAW_OFFSET),
                                   toEnemy.x * std::sin(YAW_OFFSET) + toEnemy.y * std::cos(YAW_OFFSET)};
        if (IsTurningByKeys(*state) && HasNoRecentInput(*state))
            CamSetYawGoal(state, CamDirectionToYaw(direction));
        // looks at the point halfway between them
        CamSolve(state, seconds, TENSION, CamAddScaled(lookAt, toEnemy, 0.5f), direction,
                 CamGetSettings().fov);
        return true;
    }
    void OnDrag(CamState * state, u32 dragFlags, const Coord2f & delta) override {
        state->isPitchManual = true;
        CamController::OnDrag(state, dragFlags, delta);
    }
    void OnZoom(CamState * state, i32 steps) override {
        state->isPitchManual = true;
        CamController::OnZoom(state, steps);
    }

private:
    // Prefers a neutral agent without a team.
    u32 FindEnemy() {
        m_agents.Clear();
        AvEnumAgents(AvAllegianceMask(CHAR_NEUTRAL), &m_agents);
        for (const u32 agent : m_agents)
            if (TeamTokenIsNonTeam(AgentGetTeamToken(agent))) return agent;
        m_agents.Clear();
        AvEnumAgents(AvAllegianceMask(CHAR_ENEMY), &m_agents);
        return m_agents.IsEmpty() ? 0 : m_agents[0];
    }

    TArray<u32> m_agents;
};

}  // namespace

std::unique_ptr<CamController> CamCreateFollowController(CamControllerType type, CamState * state,
                                                         const CamSubject & subject) {
    switch (type) {
    case CAM_CONTROLLER_FACING: return std::make_unique<CamFacingCtl>(state, subject.lookAtAgent);
    case CAM_CONTROLLER_HEADING: return std::make_unique<CamHeadingCtl>(state);
    case CAM_CONTROLLER_TRAIL: return std::make_unique<CamTrailCtl>(state);
    case CAM_CONTROLLER_PAIR: return std::make_unique<CamPairCtl>(state);
    default: return std::make_unique<CamFollowCtl>(state, subject.lookAtAgent);
    }
}
