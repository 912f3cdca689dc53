// Cameras that do not simply follow the player's character: of scenes, around the dead, the free one, and those of
// observers.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclimap.h"
#include "qv/char/chclimove.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/ui/game/camera/gmcamctl.h"
#include <cstdio>

namespace {

constexpr f32 PI = 3.14159265f, DEGREE = PI / 180, NEAREST = 25, FARTHEST = 900;

struct Curve {  // pitches by distance, for cameras that choose their pitch themselves
    f32 nearDistance;
    f32 farDistance;
    f32 nearPitch;
    f32 farPitch;
    f32 distance;
};
void StartCurve(CamState * state, const Curve & curve) {
    const f32 yaw = CamGetShownYaw(*state);
    state->flags &= ~u32{CAM_FLAG_PERSISTS};
    state->isPitchFree = false;
    state->nearDistance = curve.nearDistance;
    state->farDistance = curve.farDistance;
    state->nearPitch = curve.nearPitch;
    state->farPitch = curve.farPitch;
    state->heightGoal = 0;
    state->yawGoal = yaw;
    state->distanceGoal = curve.distance;
    CamUnwrapYaw(state);
}

// --- scenes

class Scene final : public CamController {
public:
    bool Update(CamState * state, f32 seconds, u32) override {
        SceneCamera camera;
        if (!CinematicCliGetCamera(&camera) || !VERIFY(camera.fov != 0)) return false;
        const Coord3f &eye = camera.eye, &target = camera.target;
        const Coord3f reverse = {2 * target.x - eye.x, 2 * target.y - eye.y, eye.z};
        if (camera.glides) {
            constexpr f32 RATE = 10;
            state->eye.FollowAround(seconds, eye, target);
            state->reverseEye.FollowAround(seconds, reverse, target);
            state->target.Follow(seconds, INFINITY, RATE, target, true);
            state->fov += (camera.fov - state->fov) * CamShare(RATE, seconds);
        } else {
            state->eye.Set(eye);
            state->reverseEye.Set(reverse);
            state->target.Set(target);
            state->fov = camera.fov;
        }
        state->fovGoal = camera.fov;
        if (camera.hasEnded) CamSetMode(CAM_MODE_SCENE, false);  // this object is gone now
        return true;
    }
    void OnDrag(CamState *, u32, const Coord2f &) override {}
    void OnZoom(CamState *, i32) override {}
};

// --- around the dead

class Orbit final : public CamController {
public:
    Orbit(CamState * state, u32 agent) {
        constexpr f32 NEAR = 150;
        constexpr Curve CURVE = {NEAR, 700, 15 * DEGREE, 45 * DEGREE, 700};
        // Towards where he looks, the shorter way.
        const f32 yaw = CamGetShownYaw(*state), facing = CamYawOf(AvGetFacing(agent));
        m_direction = (yaw < facing) == (std::abs(facing - yaw) < PI) ? 1.0f : -1.0f;
        state->minDistance = NEAR;
        StartCurve(state, CURVE);
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TURN = 0.04f, SINKING = 100, HEAD = 0.92f, TENSION = 0.2f;
        if (!AvValidate(agent)) return false;
        if (m_turns) CamAddYaw(state, m_direction * seconds * TURN, false);
        const f32 height = AvGetHealth(agent).status & CHAR_STATUS_DEAD ? 0 : -HEAD * AvGetHeight(agent);
        const f32 most = SINKING * seconds;
        m_height += std::fmin(std::fmax(height - m_height, -most), most);
        state->heightGoal = m_height;
        CamSolve(state, seconds, TENSION, AvGetPosition(agent), AvGetFacing(agent), CamGetSettings().fov);
        return true;
    }
    void OnDrag(CamState * state, u32 buttons, const Coord2f & delta) override {
        Touch(state);
        CamController::OnDrag(state, buttons, delta);
    }
    void OnZoom(CamState * state, i32 steps) override {
        Touch(state);
        CamController::OnZoom(state, steps);
    }
    void Detach(CamState * state) override {
        state->minDistance = NEAREST;
        state->heightGoal = 0;
    }

private:
    void Touch(CamState * state) {
        m_turns = false;
        state->isPitchFree = true;
    }

    f32 m_direction;
    bool m_turns = true;
    f32 m_height = 0;
};

// --- the free one

enum FreeKey : u32 {
    FREE_FORWARD = 0x1,
    FREE_BACK = 0x2,
    FREE_LEFT = 0x4,
    FREE_RIGHT = 0x8,
    FREE_UP = 0x10,
    FREE_DOWN = 0x20,
    FREE_MOVES = 0x3F,
    FREE_REPORT = 0x40,
    FREE_YAW_UP = 0x80,
    FREE_YAW_DOWN = 0x100,
    FREE_PITCH_UP = 0x200,
    FREE_PITCH_DOWN = 0x400,
    FREE_TURNS = 0x780,
};
struct FreeKeyRow {
    u32 key;
    u32 sets;
    u32 clears;  // its opposite
    f32 speed;   // times this
};
constexpr u32 KEY_MINUS = 0x07, KEY_EQUALS = 0x08;
constexpr f32 FREE_SLOWER = 0.75f;
constexpr FreeKeyRow FREE_KEYS[] = {
    {'W', FREE_FORWARD, FREE_BACK, 1},        {'A', FREE_LEFT, FREE_RIGHT, 1},
    {'S', FREE_BACK, FREE_FORWARD, 1},        {'D', FREE_RIGHT, FREE_LEFT, 1},
    {'Q', FREE_YAW_UP, FREE_YAW_DOWN, 1},     {'E', FREE_YAW_DOWN, FREE_YAW_UP, 1},
    {'2', FREE_PITCH_UP, FREE_PITCH_DOWN, 1}, {'Z', FREE_PITCH_DOWN, FREE_PITCH_UP, 1},
    {OS_KEY_PAGE_UP, FREE_UP, FREE_DOWN, 1},  {OS_KEY_PAGE_DOWN, FREE_DOWN, FREE_UP, 1},
    {OS_KEY_ALT, FREE_REPORT, 0, 1},          {KEY_MINUS, 0, 0, FREE_SLOWER},
    {KEY_EQUALS, 0, 0, 1 / FREE_SLOWER},
};
u32 s_freeKeys = 0;
f32 s_freeSpeed = 1;

const FreeKeyRow * FindFreeKey(u32 key) {
    for (const FreeKeyRow & row : FREE_KEYS)
        if (row.key == key) return &row;
    return nullptr;
}

void ReportPosition(const CamState & state) {
    const Coord3f &eye = state.eye.current, &target = state.target.current, d = MathSub3(target, eye);
    const f32 length = std::sqrt(MathDot3(d, d));
    f32 yaw = (CamYawOf({d.x, d.y}) - PI) / DEGREE;
    if (yaw < 0) yaw += 360;
    char text[256];
    std::snprintf(text, sizeof text,
                  "TargetPos: (%.0f, %.0f, %.0f)    CameraPos: (%.0f, %.0f, %.0f)    Angle: (%.0f, %.0f)    "
                  "ViewDistance: (%.0f)    Fov: (%.0f)",
                  target.x, target.y, target.z, eye.x, eye.y, eye.z, yaw,
                  length > 0 ? std::asin(d.z / length) / DEGREE : 0, length, state.fov / DEGREE);
    char16_t wide[ArrayLength(text)];
    std::copy(std::begin(text), std::end(text), wide);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_PLAIN, {{TEXT_STR1, wide}}));
}

class Free final : public CamController {
public:
    explicit Free(CamState * state) : m_position(state->eye.current) {
        CamStartOwnView(state);
        state->heightGoal = 0;
        state->flags |= CAM_FLAG_NO_PULL | CAM_FLAG_NO_GROUND;
        MapSetTerrainBudget(1);
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 TENSION = 6, FOV = 75 * DEGREE;
        if (!AvValidate(agent)) return false;
        if (!std::isfinite(m_position.x)) m_position = AvGetPosition(agent);
        Turn(state, seconds);
        Move(*state, seconds);
        Accelerate(&m_speed, s_freeKeys & FREE_MOVES, seconds);
        Accelerate(&m_turnSpeed, s_freeKeys & FREE_TURNS, seconds);
        state->minDistance = NEAREST;
        state->maxDistance = FARTHEST;
        const bool isAsked = s_freeKeys & FREE_REPORT;
        if (isAsked && !m_hasReported) ReportPosition(*state);
        m_hasReported = isAsked;
        CamSolve(state, seconds, TENSION, m_position, {1, 0}, FOV);
        return true;
    }
    void OnDrag(CamState * state, u32 buttons, const Coord2f & delta) override {
        CamController::OnDrag(state, buttons, delta);
        if (!(state->flags & CAM_FLAG_HOLD)) FaceYaw(*state);
    }
    void OnZoom(CamState * state, i32 steps) override {
        CamController::OnZoom(state, steps);
        FaceYaw(*state);
    }
    void Detach(CamState * state) override {
        MapSetTerrainBudget(0);
        state->flags &= ~u32{CAM_FLAG_NO_PULL | CAM_FLAG_NO_GROUND};
    }

private:
    static constexpr f32 SLOWEST = 50;

    static void Accelerate(f32 * speed, bool isHeld, f32 seconds) {
        constexpr f32 UP = 1750, DOWN = 3500, FASTEST = 5000;
        *speed = isHeld ? std::fmin(*speed + s_freeSpeed * UP * seconds, s_freeSpeed * FASTEST)
                        : std::fmax(*speed - s_freeSpeed * DOWN * seconds, s_freeSpeed * SLOWEST);
    }
    static void FaceYaw(const CamState & state) {
        CharCliSetFacing({std::cos(state.yawGoal), std::sin(state.yawGoal)});
    }
    static f32 Way(u32 forth, u32 back) {  // -1, 0 or 1
        return static_cast<f32>((s_freeKeys & forth) != 0) - static_cast<f32>((s_freeKeys & back) != 0);
    }
    void Turn(CamState * state, f32 seconds) const {
        constexpr f32 PER_UNIT = 0.05f * DEGREE;
        const f32 step = seconds * m_turnSpeed * PER_UNIT;
        CamAddYaw(state, Way(FREE_YAW_UP, FREE_YAW_DOWN) * step, true);
        CamAddPitch(state, Way(FREE_PITCH_UP, FREE_PITCH_DOWN) * step, true);
    }
    void Move(const CamState & state, f32 seconds) {
        constexpr f32 CLIMB = 0.2f;
        if (!state.IsPlaced()) return;
        const Coord3f look = MathNormalizeCopy(MathSub3(state.target.current, state.eye.current));
        const f32 step = m_speed * seconds, side = Way(FREE_LEFT, FREE_RIGHT) * step;
        m_position = CamAdd(m_position, look, Way(FREE_FORWARD, FREE_BACK) * step);
        m_position = CamAdd(m_position, {-look.y, look.x, 0}, side);
        m_position.z -= Way(FREE_UP, FREE_DOWN) * step * CLIMB;
    }

    Coord3f m_position;
    f32 m_speed = SLOWEST;
    f32 m_turnSpeed = SLOWEST;
    bool m_hasReported = false;
};

// --- observers

constexpr f32 ABOVE_GROUND = 100;

class Observe : public CamController {
public:
    struct Limits {
        f32 nearest;
        f32 farthest;
        Curve curve;
    };
    static constexpr Limits LIMITS = {150, 1400, {150, 1400, 15 * DEGREE, 36 * DEGREE, 700}};

    Observe(CamState * state, const CamSubject & subject, const Limits & limits = LIMITS) {
        state->minDistance = limits.nearest;
        state->maxDistance = limits.farthest;
        if (state->flags & CAM_FLAG_PERSISTS) StartCurve(state, limits.curve);
        state->flags |= CAM_FLAG_NO_PULL | CAM_FLAG_GROUND_CLAMP;
        const Coord3f point = subject.agent ? GetPoint(subject.agent) : GetMarker(*state, subject.marker);
        m_lookAt.goal = point;
        m_lookAt.current = state->target.current.x == CAM_NOWHERE ? point : state->target.current;
    }
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 RATE = 2.5f;
        m_lookAt.Follow(seconds, INFINITY, RATE, GetGoal(agent), false);
        return Solve(state, seconds);
    }
    void Detach(CamState * state) override {
        state->flags &= ~u32{CAM_FLAG_NO_PULL | CAM_FLAG_GROUND_CLAMP};
        state->maxDistance = FARTHEST;
        state->minDistance = NEAREST;
    }

protected:
    // Whom it watches may have gone: it stays there.
    Coord3f GetGoal(u32 agent) const { return AvValidate(agent) ? GetPoint(agent) : m_lookAt.goal; }
    bool Solve(CamState * state, f32 seconds) const {
        constexpr f32 TENSION = 6;
        CamSolve(state, seconds, TENSION, m_lookAt.current, {0, 1}, CamGetSettings().fov);
        return true;
    }

    CamSmoothPoint m_lookAt;

private:
    static Coord3f GetPoint(u32 agent) {
        Coord3f point = AvGetPosition(agent);
        point.z -= ABOVE_GROUND;
        return point;
    }
    static Coord3f GetMarker(const CamState & state, u32 marker) {
        MapMarker found = {};
        if (!CharCliMarkerGet(marker, &found) && state.IsPlaced())
            return state.target.current;  // it has gone
        return {found.point.x, found.point.y, MapGetAltitude({found.point.x, found.point.y}) - ABOVE_GROUND};
    }
};

// Shows a group, and beyond it those whom they are about to meet. When the player touches the camera it leaves it to him,
// and takes over again little by little.
class Director final : public Observe {
public:
    Director(CamState * state, const CamSubject & subject) : Observe(state, subject, LIMITS_OF_GROUPS) {}
    bool Update(CamState * state, f32 seconds, u32 agent) override {
        constexpr f32 GROUP = 168, OTHERS_FROM = 1000, OTHERS_TO = 2000, FAR_AWAY = 2000;
        const Coord2f eye = {state->eye.current.x, state->eye.current.y};
        Coord3f centre = Average(AvValidate(agent) ? AvGetPosition(agent) : m_lookAt.goal, 0, GROUP, 0);
        if (centre != m_lookAt.goal) centre.z -= ABOVE_GROUND;
        const Coord3f others =
            Average(centre, OTHERS_FROM, OTHERS_TO, AvValidate(agent) ? AgentGetTeamToken(agent) : 0);
        const Coord2f lead = LeadTo({others.x - centre.x, others.y - centre.y});
        const Coord3f away = MathSub3(centre, m_lookAt.current);
        const f32 wantedYaw = CamYawOf({centre.x + lead.x - eye.x, centre.y + lead.y - eye.y});
        const f32 wantedDistance = MathDot3(away, away) < FAR_AWAY * FAR_AWAY ? NEAR : FAR;
        if (state->IsPlaced()) Steer(state, seconds, wantedYaw, wantedDistance);
        Follow(state, seconds, centre, MathDot3(away, away) > GROUP * GROUP);
        return Solve(state, seconds);
    }

private:
    static constexpr f32 NEAR = 500, FAR = 2250;
    static constexpr Limits LIMITS_OF_GROUPS = {NEAR, FAR, {NEAR, FAR, 22.5f * DEGREE, 45 * DEGREE, NEAR}};

    static Coord2f LeadTo(const Coord2f & d) {  // in one of eight directions
        constexpr f32 FROM = 1000, LENGTH = 600, EIGHTH = PI / 4;
        if (d.x * d.x + d.y * d.y <= FROM * FROM) return {0, 0};
        const f32 angle = MathRound(CamYawOf(d) / EIGHTH) * EIGHTH;
        return {LENGTH * std::cos(angle), LENGTH * std::sin(angle)};
    }

    // Of all in a ring who are not of the team.
    Coord3f Average(const Coord3f & centre, f32 inner, f32 outer, u32 team) {
        constexpr AvMask FIGHTERS = AvMaskOf(CHAR_ENEMY) | AvMaskOf(CHAR_NEUTRAL);
        m_found.Clear();
        AvEnumAgentsInRect({centre.x - outer, centre.y - outer, centre.x + outer, centre.y + outer}, FIGHTERS,
                           &m_found);
        Coord3f sum = {0, 0, 0};
        f32 count = 0;
        for (const u32 agent : m_found) {
            if (team && AgentGetTeamToken(agent) == team) continue;
            const Coord3f point = AvGetPosition(agent);
            const f32 distance = std::hypot(point.x - centre.x, point.y - centre.y);
            if (distance < inner || distance > outer) continue;
            sum = CamAdd(sum, point);
            ++count;
        }
        return count > 0 ? Coord3f{sum.x / count, sum.y / count, sum.z / count} : centre;
    }

    void Steer(CamState * state, f32 seconds, f32 wantedYaw, f32 wantedDistance) {
        constexpr f32 SMALL_TURN = 11.25f * DEGREE, PASSIVE = 2, ALONE = 7, GROWTH = 0.2f, FASTEST = 2;
        const f32 yaw = CamWrapAngle(wantedYaw - state->yawGoal);
        m_turn = std::abs(yaw) > SMALL_TURN ? std::fmin(m_turn + seconds, FASTEST)
                                            : std::fmax(m_turn - seconds, 0);
        const f32 say = state->sinceInput >= ALONE ? 1 : std::fmax(state->sinceInput - PASSIVE, 0) * GROWTH;
        const f32 share = CamShare(say, seconds);
        CamAddYaw(state, CamShare(m_turn * say, seconds) * yaw, false);
        CamAddPitch(state, share * (CamPitchForDistance(*state, wantedDistance) - state->pitchGoal), false);
        CamAddDistance(state, share * (wantedDistance - state->distanceGoal), false);
    }

    void Follow(CamState * state, f32 seconds, const Coord3f & centre, bool isBehind) {
        constexpr f32 FASTEST = 2, SPEED = 300, MOST = 6, RATE = 0.8f;
        m_follow = isBehind ? std::fmin(m_follow + seconds, FASTEST) : std::fmax(m_follow - seconds, 0);
        const f32 far = state->distanceGoal / NEAR;
        m_lookAt.Follow(seconds, std::fmin(far * far, MOST) * SPEED, m_follow * RATE, centre, false);
    }

    f32 m_turn = 1;
    f32 m_follow = 1;
    TArray<u32> m_found;
};

}  // namespace

void CamRegisterFreeKeys(FrameId frame) {
    for (const FreeKeyRow & row : FREE_KEYS) FrameRegisterKey(frame, row.key, FRAME_KEY_ANY_MODIFIERS);
}

bool CamFreeKeyDown(u32 key) {
    const FreeKeyRow * row = FindFreeKey(key);
    if (!row) return false;
    s_freeKeys = (s_freeKeys | row->sets) & ~row->clears;
    s_freeSpeed = std::fmin(std::fmax(s_freeSpeed * row->speed, 1e-3f), 1e3f);
    return row->sets != FREE_REPORT;
}

bool CamFreeKeyUp(u32 key) {
    const FreeKeyRow * row = FindFreeKey(key);
    if (!row || !row->sets) return false;
    s_freeKeys &= ~row->sets;
    return row->sets != FREE_REPORT;
}

std::unique_ptr<CamController> CamMakeWatch(CamKind kind, CamState * state, const CamSubject & subject) {
    switch (kind) {
    case CAM_KIND_SCENE: return std::make_unique<Scene>();
    case CAM_KIND_ORBIT: return std::make_unique<Orbit>(state, subject.agent);
    case CAM_KIND_FREE: return std::make_unique<Free>(state);
    case CAM_KIND_DIRECTOR: return std::make_unique<Director>(state, subject);
    default: return std::make_unique<Observe>(state, subject);
    }
}
