// The player's own character: the usual camera, and those for each way of steering him.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclimove.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcamctl.h"
#include <utility>

namespace {

constexpr f32 TURN_PER_UNIT = 0.0013962634f, ZOOM_STEP = 93.75f, NEAREST = 25, FARTHEST = 900;
constexpr f32 HEAD = 0.92f;  // of his height
constexpr f32 TOUCHED_SECONDS = 0.25f;
constexpr f32 TRAILING = 0.8f;  // a tension: slowly behind him

// Looking with his eyes. Whoever zooms as near as it goes gets there, and leaves by three quick steps back.
struct FirstPerson {
    bool isOn = false;
    f32 stepsBack = 0;
} s_firstPerson;

void FaceYaw(const CamState & state) { CharCliSetFacing({std::cos(state.yawGoal), std::sin(state.yawGoal)}); }

bool IsUntouched(const CamState & state) {
    return state.sinceInput >= TOUCHED_SECONDS && state.age >= TOUCHED_SECONDS;
}

// He was turned by keys after the player last touched the camera or clicked somewhere.
bool IsLedByKeys(const CamState & state) {
    return state.sinceInput > state.sinceMove && state.sinceClick > state.sinceMove;
}

bool IsBehindHim(const CamState & state) {
    constexpr f32 DEGREE = 0.017453292f;
    return std::abs(CamWrapAngle(state.yawGoal - CamYawOf(CharCliGetControlledFacing()))) <= DEGREE;
}

}  // namespace

static bool s_isAnotherOne = false;  // who has not come so near to himself

void CamLeaveHisEyes() {
    s_firstPerson = {};
    s_isAnotherOne = true;
}

// --- goals --------------------------------------------------------------------------------------------

void CamStartOwnView(CamState * state) {
    constexpr f32 IS_SEEN = 65, USUAL = 400;
    if (std::exchange(s_isAnotherOne, false) && state->ownDistance < IS_SEEN) state->ownDistance = USUAL;
    state->flags |= CAM_FLAG_PERSISTS;
    state->yawGoal = state->ownYaw;
    state->distanceGoal = state->ownDistance;
    state->pitchGoal = state->ownPitch;  // whoever has lain dead was seen from above
    state->isPitchFree = true;
    CamUnwrapYaw(state);
}

void CamSetYawGoal(CamState * state, f32 yaw) {
    state->yawGoal = yaw;
    if (state->flags & CAM_FLAG_PERSISTS) state->ownYaw = yaw;
    CamUnwrapYaw(state);
}

void CamAddYaw(CamState * state, f32 delta, bool isNow) {
    CamSetYawGoal(state, CamWrapAngle(state->yawGoal + delta));
    if (isNow) state->yaw = state->yawGoal;
}

f32 CamClampPitch(f32 pitch) {
    constexpr f32 MOST = 0.9424779f;  // 54 degrees
    return std::fmin(std::fmax(pitch, -MOST), MOST);
}

void CamAddPitch(CamState * state, f32 delta, bool isNow) {
    state->isPitchFree = true;
    state->pitchGoal = CamClampPitch(state->pitchGoal + delta);
    if (state->flags & CAM_FLAG_PERSISTS) state->ownPitch = state->pitchGoal;
    if (isNow) state->pitch = state->pitchGoal;
}

void CamAddDistance(CamState * state, f32 delta, bool isNow) {
    state->distanceGoal =
        std::fmin(std::fmax(state->distanceGoal + delta, state->minDistance), state->maxDistance);
    if (state->flags & CAM_FLAG_PERSISTS) state->ownDistance = state->distanceGoal;
    if (isNow) state->distance = state->distanceGoal;
}

f32 CamGetShownYaw(const CamState & state) {
    const Coord3f look = MathSub3(state.target.current, state.eye.current);
    return std::isfinite(look.x) && std::isfinite(look.y) ? CamYawOf({look.x, look.y}) : 0;
}

static void TurnByDrag(CamState * state, const Coord2f & delta, bool isNow) {
    const f32 turn = -CamGetSettings().rotateSpeed * TURN_PER_UNIT;
    if (delta.x != 0) CamAddYaw(state, turn * delta.x, isNow);
    if (delta.y != 0) CamAddPitch(state, turn * delta.y, isNow);
}

void CamController::OnDrag(CamState * state, u32 buttons, const Coord2f & delta) {
    constexpr f32 PER_SCREEN = 750, LEAST = 0.2f, SLOWS_AT = 375;
    if (buttons & CAM_DRAG_ROTATE) return TurnByDrag(state, delta, true);
    if (!(buttons & CAM_DRAG_ZOOM) || delta.y == 0) return;
    // Slower as it comes near.
    const f32 near = std::fmax(LEAST, std::fmin(1, (state->distanceGoal - NEAREST) / SLOWS_AT));
    CamAddDistance(state, -delta.y * PER_SCREEN * (delta.y > 0 ? near : 1), true);
    state->sinceZoom = 0;
}

void CamController::OnZoom(CamState * state, i32 steps) {
    if (!steps) return;
    CamAddDistance(state, -static_cast<f32>(steps) * ZOOM_STEP, true);
    state->sinceZoom = 0;
}

// --- what the four that follow him share --------------------------------------------------------------

namespace {

class Follower : public CamController {
public:
    void OnEffect(u32 skill, bool isOn) override {
        if (skill == CAM_SKILL_FAR) m_isFar = isOn;
        if (skill == CAM_SKILL_RAISED) m_isRaised = isOn;
    }
    void Detach(CamState * state) override { SetLimits(state, false); }

protected:
    void SetLimits(CamState * state, bool isFirstPerson) const {
        constexpr f32 EYES_NEAR = 1, EYES_FAR = 2, FAR_VIEW_NEAR = 400, FAR_VIEW_FAR = 550;
        state->minDistance = isFirstPerson ? EYES_NEAR : m_isFar ? FAR_VIEW_NEAR : NEAREST;
        state->maxDistance = isFirstPerson ? EYES_FAR : m_isFar ? FAR_VIEW_FAR : FARTHEST;
    }

    Coord3f LookAt(u32 agent, f32 share = HEAD) const {
        constexpr f32 AHEAD = 150, FAR_LIFT = 180, RAISED_LIFT = 80;
        Coord3f point = AvGetPosition(agent);
        if (m_isFar) {
            const Coord2f facing = AvGetFacing(agent);
            return {point.x + facing.x * AHEAD, point.y + facing.y * AHEAD, point.z - FAR_LIFT};
        }
        point.z -= m_isRaised ? RAISED_LIFT : share * AvGetHeight(agent);
        return point;
    }

    bool Solve(CamState * state, f32 seconds, f32 tension, const Coord3f & lookAt,
               const Coord2f & direction) const {
        SetLimits(state, s_firstPerson.isOn);
        CamSolve(state, seconds, tension, lookAt, direction, CamGetSettings().fov);
        return true;
    }

    // True: the step belongs to the first person.
    bool TakesStepBack(i32 steps) const {
        if (s_firstPerson.isOn && steps < 0) s_firstPerson.stepsBack -= static_cast<f32>(steps);
        return s_firstPerson.isOn;
    }
    void UpdateFirstPerson(CamState * state, f32 seconds) {
        constexpr f32 STEPS_OUT = 2, FORGOTTEN_A_SECOND = 0.5f;
        if (!s_firstPerson.isOn) return;
        if (s_firstPerson.stepsBack > STEPS_OUT) {
            s_firstPerson = {};
            SetLimits(state, false);
            OnZoom(state, -1);
        } else {
            s_firstPerson.stepsBack = std::fmax(s_firstPerson.stepsBack - seconds * FORGOTTEN_A_SECOND, 0);
        }
    }

    // After a minute without a touch it comes nearer, for who never chose a distance.
    static void CreepNear(CamState * state, f32 seconds) {
        constexpr f32 MINUTE = 60, COZY = 275, SPEED = 5;
        if (state->sinceSelect >= MINUTE && state->sinceClick >= MINUTE && state->sinceZoom == CAM_NOWHERE &&
            state->distanceGoal > COZY)
            CamAddDistance(state, std::fmax(-SPEED * seconds, COZY - state->distanceGoal), false);
    }

    static bool TurnToAgent(CamState * state, u32 agent, u32 other, f32 * tension) {
        constexpr f32 TURNING = 3;
        if (!other || !AvValidate(other)) return false;
        const Coord3f from = AvGetPosition(agent), to = AvGetPosition(other);
        CamSetYawGoal(state, CamYawOf({to.x - from.x, to.y - from.y}));
        *tension = TURNING;
        return true;
    }

    // So that the next one begins where the player looks.
    static void TakeShownYaw(CamState * state) {
        CamSetYawGoal(state, CamGetShownYaw(*state));
        state->yaw = state->yawGoal;
    }

private:
    bool m_isFar = false;
    bool m_isRaised = false;
};

// --- the usual one

class Follow final : public Follower {
public:
    Follow(CamState * state, u32 lookAtAgent) : m_lookAtAgent(lookAtAgent) {
        CamStartOwnView(state);
        if (IsUntouched(*state) && state->IsPlaced() && !CharCliIsCarried())
            CamSetYawGoal(state, CamYawOf(CharCliGetControlledFacing()));
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr u32 IS_LOW = 0x2000;
        constexpr f32 TENSION = 6, LOW = 0.33f;
        if (!AvValidate(agent)) return false;
        UpdateFirstPerson(state, seconds);
        const Coord3f lookAt = LookAt(agent, AvGetCharFlags(agent) & IS_LOW ? LOW : HEAD);
        const Coord2f facing = AvGetFacing(agent);
        f32 tension = TENSION;
        if (!TurnToAgent(state, agent, m_lookAtAgent, &tension)) {
            const bool isLed = IsLedByKeys(*state);
            m_isBehind = (isLed && m_isBehind) || IsBehindHim(*state);
            // It comes round behind while he runs; for a blow he turns alone.
            if (isLed && m_isBehind && Runs(agent)) {
                CamSetYawGoal(state, CamYawOf(CharCliGetControlledFacing()));
                tension = TRAILING;
            }
        }
        return Solve(state, seconds, tension, lookAt, facing);
    }
    void OnDrag(CamState * state, u32 buttons, const Coord2f & delta) override {
        CamController::OnDrag(state, buttons, delta);
        if (!(state->flags & CAM_FLAG_HOLD)) FaceYaw(*state);
    }
    void OnZoom(CamState * state, i32 steps) override {
        if (TakesStepBack(steps)) return;
        CamController::OnZoom(state, steps);
        FaceYaw(*state);
        if (state->distanceGoal == NEAREST && steps > 0) s_firstPerson.isOn = true;
    }

private:
    static bool Runs(u32 agent) {  // and does not only step aside
        constexpr f32 SLOWEST = 100;
        const Coord2f way = AgentGetVelocity(agent);
        return std::hypot(way.x, way.y) >= SLOWEST;
    }

    u32 m_lookAtAgent;
    bool m_isBehind = true;
};

// --- while a stick steers him

class Facing final : public Follower {
public:
    Facing(CamState * state, u32 lookAtAgent) : m_lookAtAgent(lookAtAgent) {
        CamStartOwnView(state);
        m_isSteered = IsSteered(*state);
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 BEHIND = 0.7f, STEERED = 8;
        if (!AvValidate(agent)) return false;
        const Coord2f facing = AvGetFacing(agent);
        f32 tension = BEHIND;
        if (!TurnToAgent(state, agent, m_lookAtAgent, &tension)) {
            const bool isSteered = IsSteered(*state);
            if (isSteered) {
                if (!m_isSteered) TakeShownYaw(state);
                tension = STEERED;
            } else {
                CamSetYawGoal(state, CamYawOf(facing));
            }
            m_isSteered = isSteered;
        }
        return Solve(state, seconds, tension, LookAt(agent), facing);
    }
    void OnDrag(CamState * state, u32, const Coord2f & delta) override {
        if (!m_lookAtAgent) TurnByDrag(state, delta, false);
    }
    void OnZoom(CamState *, i32) override {}
    void Detach(CamState * state) override {
        TakeShownYaw(state);
        Follower::Detach(state);
    }

private:
    static bool IsSteered(const CamState & state) {
        return PrefGetFlag(PREF_FLAG_CAMERA_STAYS) || state.sinceInput < 1 || state.age < 1;
    }

    u32 m_lookAtAgent;
    bool m_isSteered = false;
};

// --- while keys move him

class Heading final : public Follower {
public:
    explicit Heading(CamState * state) { CamStartOwnView(state); }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 8;
        if (!AvValidate(agent)) return false;
        UpdateFirstPerson(state, seconds);
        const Coord2f heading = CharCliGetControlledFacing();
        // Whom he turned to look round may run after his foe meanwhile: the view is not thrown there.
        if (IsUntouched(*state) && !(state->flags & CAM_FLAG_HOLD) && !CharCliIsCarried())
            CamSetYawGoal(state, CamYawOf(heading));
        CreepNear(state, seconds);
        return Solve(state, seconds, TENSION, LookAt(agent), heading);
    }
    void OnDrag(CamState * state, u32 buttons, const Coord2f & delta) override {
        CamController::OnDrag(state, buttons, delta);
        if (!(state->flags & CAM_FLAG_HOLD)) FaceYaw(*state);
    }
    void OnZoom(CamState * state, i32 steps) override {
        if (!TakesStepBack(steps)) CamController::OnZoom(state, steps);
    }
};

// --- while he goes where the pointer is

class Trail final : public Follower {
public:
    explicit Trail(CamState * state) { CamStartOwnView(state); }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        if (!AvValidate(agent)) return false;
        const Coord2f facing = AvGetFacing(agent);
        if (IsUntouched(*state)) CamSetYawGoal(state, CamYawOf(facing));
        CreepNear(state, seconds);
        return Solve(state, seconds, TRAILING, LookAt(agent), facing);
    }
    void OnDrag(CamState *, u32, const Coord2f &) override {}
    void OnZoom(CamState *, i32) override {}
    void Detach(CamState * state) override {
        TakeShownYaw(state);
        Follower::Detach(state);
    }
};

// --- he and his enemy

class Pair final : public CamController {
public:
    explicit Pair(CamState * state) {
        CamStartOwnView(state);
        state->minDistance = NEAREST;
        state->maxDistance = FARTHEST;
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 6, ANGLE = -0.20071286f, NEAR = 600, FAR = 800;
        if (!AvValidate(agent)) return false;
        const f32 lift = HEAD * AvGetHeight(agent);
        const Coord2f facing = AvGetFacing(agent);
        Coord3f lookAt = AvGetPosition(agent);
        lookAt.z -= lift;
        const u32 other = FindOther();
        if (!other) {
            state->minDistance = NEAREST;
            state->maxDistance = FARTHEST;
            CamSolve(state, seconds, TENSION, lookAt, facing, CamGetSettings().fov);
            return true;
        }
        state->minDistance = NEAR;
        state->maxDistance = FAR;
        Coord3f to = AvGetPosition(other);
        to.z -= lift;
        const Coord3f d = MathSub3(to, lookAt);
        const Coord2f across = {d.x * std::cos(ANGLE) - d.y * std::sin(ANGLE),
                                d.x * std::sin(ANGLE) + d.y * std::cos(ANGLE)};
        if (IsLedByKeys(*state) && IsUntouched(*state)) CamSetYawGoal(state, CamYawOf(across));
        CamSolve(state, seconds, TENSION, CamAdd(lookAt, d, 0.5f), across, CamGetSettings().fov);
        return true;
    }
    void OnDrag(CamState * state, u32 buttons, const Coord2f & delta) override {
        state->isPitchFree = true;
        CamController::OnDrag(state, buttons, delta);
    }
    void OnZoom(CamState * state, i32 steps) override {
        state->isPitchFree = true;
        CamController::OnZoom(state, steps);
    }

private:
    // One of nobody's team comes first.
    u32 FindOther() {
        m_found.Clear();
        AvEnumAgents(AvMaskOf(CHAR_NEUTRAL), &m_found);
        for (const u32 agent : m_found)
            if (TeamTokenIsNonTeam(AgentGetTeamToken(agent))) return agent;
        m_found.Clear();
        AvEnumAgents(AvMaskOf(CHAR_ENEMY), &m_found);
        return m_found.IsEmpty() ? 0 : m_found[0];
    }

    TArray<u32> m_found;
};

}  // namespace

std::unique_ptr<CamController> CamMakeFollow(CamKind kind, CamState * state, const CamSubject & subject) {
    switch (kind) {
    case CAM_KIND_FACING: return std::make_unique<Facing>(state, subject.lookAtAgent);
    case CAM_KIND_HEADING: return std::make_unique<Heading>(state);
    case CAM_KIND_TRAIL: return std::make_unique<Trail>(state);
    case CAM_KIND_PAIR: return std::make_unique<Pair>(state);
    default: return std::make_unique<Follow>(state, subject.lookAtAgent);
    }
}
