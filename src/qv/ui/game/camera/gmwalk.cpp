#include "qv/ui/game/camera/gmwalk.h"
#include "base/rtl/time.h"
#include "engine/agent/agent.h"
#include "engine/frame/input/frheld.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimove.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/constkey.h"
#include "qv/ui/game/camera/gmcam.h"
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

namespace {

constexpr f32 INF = INFINITY, PI = 3.14159265f;
constexpr f32 FAR_AHEAD = 768;  // a direction is a walk to a point there
constexpr u32 BUTTON_LEFT = 1u << FRAME_BUTTON_LEFT, BUTTON_RIGHT = 1u << FRAME_BUTTON_RIGHT;
constexpr u32 BUTTONS = 7, BOTH = BUTTON_LEFT | BUTTON_RIGHT;

enum Tap : u32 {  // keys that mean something else when they are pressed twice
    TAP_FORWARD,
    TAP_BACKWARD,
    TAPS,
};

struct Keys {
    bool runsOn = false;
    bool forward = false;
    bool backward = false;
    bool strafeLeft = false;
    bool strafeRight = false;
    bool turnLeft = false;
    bool turnRight = false;
};

struct Cursor {  // he goes where the pointer is
    Coord2f point = {0, 0};
    u32 since = 0;  // ms; 0: no time runs
    bool isSteering = false;
};

struct Steps {  // what the keys asked for in the last frame
    i32 forward = 0;
    i32 strafe = 0;
    f32 turn = 0;
    bool IsNone() const { return !forward && !strafe && turn == 0; }
};

constexpr MapPoint NO_DEST = {INF, INF, 0};
constexpr u32 PLANE_OF_DIRECTIONS = ~0u;

struct Walk {
    PlayerId player = {};
    bool hasDoubleTap = false;

    Keys keys;
    bool isTapped[TAPS] = {};
    Cursor cursor;
    u32 buttons = 0;      // the left one only when it walks
    u32 held = 0;         // all that are down on the world
    u32 joined = 0;       // ms: when the right one came to the left one
    bool isBoth = false;  // he runs by them
    Coord2f steer = {0, 0};
    u32 steerSent = 0;  // ms; 0: not yet
    bool isTurnAsked = false;
    u32 turnAsked = 0;  // ms; 0: long ago

    MapPoint dest = NO_DEST;  // these three: as the character's client was told
    f32 rotation = 0;
    u32 sent = 0;                        // ms
    std::optional<MapPoint> later = {};  // where who lies on the ground goes once he is up
    MapPoint clicked = NO_DEST;          // the last one,
    u32 clickedMs = 0;                   // and when; 0: long ago

    Steps last;
    f32 turnHeld = 0;  // seconds; infinite when he stood as he began to turn

    bool isCamKeys = false;  // these two: modes of the camera that stand
    bool isCamSteered = false;

    // Keys that went down since the last update: a tap within one picture counts, too.
    std::vector<u32> unseen;
    std::vector<u32> over;  // ... and up again
} s_walk;
FrameId s_view;  // that hears the keys

u32 Now() {  // never 0
    const u32 now = TimeGetMs();
    return now ? now : 1;
}

Coord2f CameraDir() {
    const Coord3f look = CamGetLookDir();
    return MathNormalizeCopy2({look.x, look.y});
}

// --- taps

void OnTapTimer(const EventHdr *, const void * data) {
    const uptr tap = reinterpret_cast<uptr>(static_cast<const EventTimerData *>(data)->param);
    if (VERIFY(tap < TAPS)) s_walk.isTapped[tap] = false;
}
void StopTapTimer(Tap tap) { EventKillTimer(OnTapTimer, reinterpret_cast<void *>(uptr{tap})); }

// True: it is the second press.
bool IsTappedTwice(Tap tap) {
    constexpr f32 WINDOW = 0.2f;
    if (!s_walk.hasDoubleTap) return false;
    const bool isSecond = s_walk.isTapped[tap];
    s_walk.isTapped[tap] = !isSecond;
    if (isSecond)
        StopTapTimer(tap);
    else
        EventSetTimer(WINDOW, OnTapTimer, reinterpret_cast<void *>(uptr{tap}));
    return isSecond;
}

void AskTurnAround() {
    if (s_walk.buttons & BUTTONS) return;
    s_walk.isTurnAsked = true;
    s_walk.turnAsked = Now();
}

// --- what he is told

void SendDirection(const Coord2f & from, const Coord2f & towards, f32 length, i32 forward, i32 strafe,
                   bool sends) {
    if (CharCliAwaitsSkill()) sends = false;  // it would end the skill, and nobody has wished for it since
    const Coord2f direction = MathNormalizeCopy2(towards);
    if (!(direction.x != 0 || direction.y != 0) || !std::isfinite(direction.x))
        return;  // the pointer is on his feet
    const MapPoint dest = {from.x + direction.x * length, from.y + direction.y * length, PLANE_OF_DIRECTIONS};
    if (dest.x == s_walk.dest.x && dest.y == s_walk.dest.y && s_walk.dest.plane == PLANE_OF_DIRECTIONS)
        return;
    if (sends) s_walk.dest = dest;
    CharCliMoveDirection(direction, length, forward, strafe, sends);
}

void GoTo(const MapPoint & point) {
    if (point.x == s_walk.dest.x && point.y == s_walk.dest.y && point.plane == s_walk.dest.plane) return;
    const bool lies = CharCliControlledIsLocked();
    s_walk.dest = lies ? NO_DEST : point;
    if (lies) s_walk.later = point;
    CharCliGoToPoint(point);
}

void SetRotation(f32 rotation) {
    if (rotation == s_walk.rotation) return;
    s_walk.rotation = rotation;
    CharCliSetRotation(rotation);
}

void Stop() {
    s_walk.dest = NO_DEST;
    CharCliReportPosition();
}

bool FindGround(const Coord2f & point, Coord3f * hit, u32 * plane) {
    if (!std::isfinite(point.x) || !std::isfinite(point.y)) return false;
    const Coord3f near = GrTransformViewToWorldPoint(point.x, point.y, false);
    const Coord3f far = GrTransformViewToWorldPoint(point.x, point.y, true);
    return MapQueryRayHit(near, MathNormalizeCopy(MathSub3(far, near)), hit, plane);
}

// --- a frame: who steers him ----------------------------------------------------------------------------

bool UpdateCursor(const Coord2f & from, f32 seconds) {
    constexpr i32 HELD_MS = 750, AGAIN_MS = 100;
    constexpr f32 LONG_PICTURE = 0.25f;  // he may have let go in it: that comes after this
    Cursor & cursor = s_walk.cursor;
    if ((s_walk.buttons & BUTTONS) != BUTTON_LEFT || !cursor.since) return false;
    const i32 held = static_cast<i32>(Now() - cursor.since);
    if (held < (cursor.isSteering ? AGAIN_MS : HELD_MS) || seconds > LONG_PICTURE)
        return s_walk.last.IsNone();  // what the keys have begun comes to its end first
    Coord3f hit;
    u32 plane;
    if (CharCliIsPlayerLeading() && FindGround(cursor.point, &hit, &plane))
        SendDirection(from, {hit.x - from.x, hit.y - from.y}, FAR_AHEAD, 1, 0, true);
    if (!cursor.isSteering) CamSetMode(CAM_MODE_CURSOR, true);
    cursor.isSteering = true;
    cursor.since = Now();
    return true;
}

bool UpdateTurnAround(const Coord2f & from) {
    constexpr f32 STEP = 2;
    if (!s_walk.isTurnAsked) return false;
    s_walk.isTurnAsked = false;
    const Coord2f look = CameraDir(), face = {-look.x, -look.y};
    SetRotation(0);
    SendDirection(from, face, STEP, 1, 0, true);
    CharCliSetFacing(face);
    return true;
}

bool UpdateSteer(const Coord2f & from) {
    constexpr i32 LEAST_MS = 16;
    const Coord2f & steer = s_walk.steer;
    const bool isNone = steer.x == 0 && steer.y == 0;
    if (isNone && !s_walk.isCamSteered) return false;
    const bool isDue = !s_walk.steerSent || static_cast<i32>(Now() - s_walk.steerSent) >= LEAST_MS;
    if (CharCliIsPlayerLeading() && isDue && !isNone) {
        const Coord2f look = CameraDir();
        const f32 angle = std::atan2(look.y, look.x) + std::atan2(steer.y, steer.x) - PI / 2;
        SendDirection(from, {std::cos(angle), std::sin(angle)}, FAR_AHEAD, 1, 0, true);
        s_walk.steerSent = Now();
    }
    if (!s_walk.isCamSteered) {
        CamSetMode(CAM_MODE_STEERED, true);
        s_walk.isCamSteered = true;
    } else if (isNone) {
        CharCliSetFacing(CameraDir());
        CamSetMode(CAM_MODE_STEERED, false);
        Stop();
        s_walk.isCamSteered = false;
        s_walk.steerSent = 0;
    }
    return true;
}

// --- ... the keys, and both buttons

// Whichever of them came first. Only a click that the next press overlaps is still a click.
void UpdateButtons() {
    constexpr u32 CLICK_MS = 100;
    if ((s_walk.held & BOTH) != BOTH) s_walk.isBoth = false;
    if ((s_walk.held & BOTH) != BOTH || s_walk.isBoth || Now() - s_walk.joined < CLICK_MS) return;
    s_walk.isBoth = true;
    s_walk.buttons |= BUTTON_LEFT;
    s_walk.cursor = {};
    s_walk.clickedMs = 0;
    s_walk.isTurnAsked = false;
    s_walk.turnAsked = 0;
    s_walk.keys.runsOn = false;
    CharCliTakeLead();
}

Steps ReadKeys(u32 agent) {
    if (CinematicCliIsRunning()) return {};  // he does not run out of a film
    const Keys & keys = s_walk.keys;
    const bool turnsStrafe = (s_walk.buttons & BUTTON_RIGHT) && !CamIsHoldSet();
    const i32 turn = i32{keys.turnLeft} - i32{keys.turnRight};
    Steps steps;
    steps.forward = i32{keys.runsOn || keys.forward || s_walk.isBoth} - i32{keys.backward};
    steps.strafe = i32{keys.strafeRight} - i32{keys.strafeLeft} - (turnsStrafe ? turn : 0);
    if (turnsStrafe || !turn) return steps;
    // While something else carries him he does not turn on the spot.
    const bool isStanding = !steps.forward && !steps.strafe;
    const bool isCarried =
        isStanding && (AvGetVelocity(agent) != Coord3f{0, 0, 0} || CharCliControlledIsLocked());
    steps.turn = isCarried ? 0 : static_cast<f32>(turn);
    return steps;
}

// Slowly at first while he runs, so that a short press corrects his way.
f32 ScaleTurn(const Steps & steps, f32 seconds) {
    static constexpr struct {
        f32 until, rate;
    } RATES[] = {{0.5f, 0.425f}, {0.75f, 0.565f}, {1, 0.752f}};
    if (steps.turn == 0) {
        s_walk.turnHeld = 0;
        return 0;
    }
    if (!steps.forward && !steps.strafe) {
        s_walk.turnHeld = INF;
        return steps.turn;
    }
    f32 rate = 1;
    for (u32 i = ArrayLength(RATES); i--;)
        if (s_walk.turnHeld < RATES[i].until) rate = RATES[i].rate;
    s_walk.turnHeld += seconds;
    return steps.turn * rate;
}

Coord2f DirectionOf(const Steps & steps, const Coord2f & facing) {
    const f32 forward = static_cast<f32>(steps.forward), strafe = static_cast<f32>(steps.strafe);
    const Coord2f ahead = {facing.x * forward, facing.y * forward},
                  aside = {facing.y * strafe, -facing.x * strafe};
    if (!steps.forward) return MathNormalizeCopy2(aside);
    if (!steps.strafe) return ahead;
    const f32 lean = steps.forward > 0 ? 2.0f : 1.0f;  // forward counts more than the side
    return MathNormalizeCopy2({ahead.x * lean + aside.x, ahead.y * lean + aside.y});
}

f32 MissOf(const Coord2f & direction, const Coord2f & from) {  // how far he has left the way that was told
    if (!std::isfinite(s_walk.dest.x) || !std::isfinite(s_walk.dest.y)) return INF;
    const Coord2f told = MathNormalizeCopy2({s_walk.dest.x - from.x, s_walk.dest.y - from.y});
    const f32 x = direction.x - told.x, y = direction.y - told.y;
    return x * x + y * y;
}
constexpr f32 SMALL_MISS = 0.0003f;

bool MustSend(const Steps & steps, const Coord2f & direction, const Coord2f & from) {
    constexpr f32 ARRIVING = 256, LARGE_MISS = 0.268f;
    constexpr u32 SOON_MS = 250, LATER_MS = 500;
    const Steps & last = s_walk.last;
    if (steps.forward != last.forward || steps.strafe != last.strafe || (last.turn != 0 && steps.turn == 0))
        return true;
    if (!steps.forward && !steps.strafe) return false;
    if (steps.turn != s_walk.rotation) return true;
    const f32 x = s_walk.dest.x - from.x, y = s_walk.dest.y - from.y;
    if (!(x * x + y * y >= ARRIVING * ARRIVING)) return true;
    const u32 passed = Now() - s_walk.sent;
    const f32 miss = MissOf(direction, from);
    return miss == INF || (passed >= LATER_MS && miss >= SMALL_MISS) ||
           (passed >= SOON_MS && miss >= LARGE_MISS);
}

void TellSteps(const Steps & steps, const Coord2f & direction, const Coord2f & from) {
    constexpr u32 CORRECT_MS = 50, HAND_OVER_MS = 300;
    const bool mustSend = MustSend(steps, direction, from), isTurnNew = steps.turn != s_walk.rotation;
    const bool isMoving = steps.forward || steps.strafe, hasMoved = s_walk.last.forward || s_walk.last.strafe;
    if (mustSend && !isMoving && hasMoved) {  // who has only looked round goes on with what he does
        Stop();
        // Hands that change from the keys to the mouse click before they let go.
        const bool isClicked = s_walk.clickedMs && Now() - s_walk.clickedMs < HAND_OVER_MS;
        if (isClicked && !CharCliAwaitsSkill()) {
            GoTo(s_walk.clicked);
            CharCliTakeLead();
        }
        if (steps.turn != 0) s_walk.rotation = 0;  // the walk has ended his turn
    }
    SetRotation(steps.turn);
    if (mustSend && isMoving)
        SendDirection(from, direction, FAR_AHEAD, steps.forward, steps.strafe, true);
    else if (isMoving && Now() - s_walk.sent >= CORRECT_MS && MissOf(direction, from) >= SMALL_MISS)
        SendDirection(from, direction, FAR_AHEAD, steps.forward, steps.strafe, false);
    if (mustSend || isTurnNew) s_walk.sent = Now();
}

// False: the keys did nothing, and did nothing before.
bool UpdateKeys(u32 agent, const Coord2f & from, f32 seconds, bool * isMoving) {
    constexpr f32 TURN_A_SECOND = 2.0943952f;  // 120 degrees
    constexpr u32 AGAIN_MS = 500;
    Steps steps = ReadKeys(agent);
    if (steps.IsNone() && s_walk.last.IsNone()) return false;
    if (steps.turn != 0 && s_walk.last.turn == 0) CamResetMoveTimer();
    const bool leads = CharCliIsPlayerLeading();
    *isMoving = leads && !steps.IsNone();
    Coord2f facing = CharCliGetControlledFacing();
    // He may have turned to his foe by himself: the keys begin where the player looks.
    const bool begins = *isMoving && !s_walk.isCamKeys && !CamIsHoldSet();
    if (begins) {
        facing = CameraDir();
        CharCliSetFacing(facing);
    }
    steps.turn = ScaleTurn(steps, seconds);
    if (leads && steps.turn != 0 && (steps.forward || steps.strafe)) {
        const f32 angle = std::atan2(facing.y, facing.x) + steps.turn * seconds * TURN_A_SECOND;
        facing = {std::cos(angle), std::sin(angle)};
        CharCliSetFacing(facing);
    }
    // Somebody or something has stopped him, and the key is still down.
    const bool isHeldUp = (steps.forward || steps.strafe) && AgentGetVelocity(agent) == Coord2f{0, 0};
    if (isHeldUp && Now() - s_walk.sent >= AGAIN_MS) s_walk.dest = NO_DEST;
    if (leads) TellSteps(steps, DirectionOf(steps, facing), from);
    if (begins)
        CharCliSetFacing(facing);  // whom the server led until now looks there only as he goes his own way
    s_walk.last = steps;
    return true;
}

void FollowWithCamera(bool isMoving) {
    constexpr u32 TURNING_MS = 500;
    if (s_walk.turnAsked) {  // until an order turns him to somebody else
        if (CharCliIsPlayerLeading() && Now() - s_walk.turnAsked < TURNING_MS)
            isMoving = true;
        else
            s_walk.turnAsked = 0;
    }
    if (isMoving != s_walk.isCamKeys) CamSetMode(CAM_MODE_KEYS, isMoving);
    s_walk.isCamKeys = isMoving;
}

void EndCursor() {
    if (!s_walk.cursor.isSteering) return;
    s_walk.cursor.isSteering = false;
    CamSetMode(CAM_MODE_CURSOR, false);
    if (!CharCliIsPlayerLeading()) return;
    CharCliSetFacing(CameraDir());
    Stop();
}

void Reset() {
    if (s_walk.isCamKeys) CamSetMode(CAM_MODE_KEYS, false);
    if (s_walk.cursor.isSteering) CamSetMode(CAM_MODE_CURSOR, false);
    if (s_walk.isCamSteered) CamSetMode(CAM_MODE_STEERED, false);
    for (u32 tap = 0; tap < TAPS; ++tap)
        if (s_walk.isTapped[tap]) StopTapTimer(static_cast<Tap>(tap));
    s_walk = {.player = s_walk.player,
              .hasDoubleTap = s_walk.hasDoubleTap,
              .rotation = s_walk.rotation,
              .last = s_walk.last};
}

}  // namespace

static void Update(f32 seconds) {
    if (!s_walk.player) return;
    const u32 agent = CharCliPlayerGetAgent(s_walk.player);
    if (!AvValidate(agent)) return;
    const Coord2f from = AgentGetPosition(agent);
    bool isMoving = false;
    UpdateButtons();
    if (s_walk.later && !CharCliControlledIsLocked()) {
        GoTo(*std::exchange(s_walk.later, {}));
        CharCliTakeLead();
    }
    if (UpdateCursor(from, seconds) || UpdateTurnAround(from) || UpdateSteer(from) ||
        UpdateKeys(agent, from, seconds, &isMoving) || s_walk.turnAsked)
        FollowWithCamera(isMoving);
}

void GmWalkUpdate(f32 seconds) {
    Update(seconds);
    s_walk.unseen.clear();
    for (const u32 action : std::exchange(s_walk.over, {})) GmWalkKeyUp(action);
}

// --- life ---------------------------------------------------------------------------------------------

void GmWalkSetPlayer(PlayerId player) {
    Reset();
    s_walk.player = player;
}

void GmWalkShutdown() {
    Reset();
    s_walk = {};
}

void GmWalkSetDoubleTap(bool isOn) {
    s_walk.hasDoubleTap = isOn;
    if (!isOn) std::fill(std::begin(s_walk.isTapped), std::end(s_walk.isTapped), false);
}

static void Leave() {  // what he does by the keys
    s_walk.keys.runsOn = false;
    GmWalkUpdate(0);
    SetRotation(0);
}

void GmWalkSuspend() {
    s_walk.later.reset();
    Leave();
    s_walk.dest = NO_DEST;  // who wants to go there again is heard
}

void GmWalkStopAutoRun() { s_walk.keys.runsOn = false; }

void GmWalkApproach(const MapPoint & point) {
    if (!s_walk.player) return;
    Leave();
    GoTo(point);
}

void GmWalkMoveToScreenPoint(const Coord2f & point) {
    Coord3f hit;
    u32 plane;
    if (s_walk.player && FindGround(point, &hit, &plane)) CharCliMoveToPoint({hit.x, hit.y, plane});
}

void GmWalkMoveToLocation(u32 index) {
    constexpr u32 STARTS = 1;
    const MapStart * start = s_walk.player ? MapMissionGetStart(STARTS, index) : nullptr;
    if (start) CharCliMoveToPoint({start->x, start->y, 0});
}

// --- keys ---------------------------------------------------------------------------------------------

static constexpr u32 HELD_ACTIONS[] = {CONST_KEY_STRAFE_LEFT,   CONST_KEY_STRAFE_RIGHT,
                                       CONST_KEY_TURN_LEFT,     CONST_KEY_TURN_RIGHT,
                                       CONST_KEY_MOVE_BACKWARD, CONST_KEY_MOVE_FORWARD};

void GmWalkRegisterKeys(FrameId frame) {
    s_view = frame;
    for (const u32 action : HELD_ACTIONS) FrameRegisterKey(frame, action, FRAME_KEY_ANY_MODIFIERS);
    for (const u32 action : {CONST_KEY_TURN_AROUND, CONST_KEY_AUTORUN})
        FrameRegisterKey(frame, action, FRAME_KEY_ANY_MODIFIERS);
}

void GmWalkTakeHeldKeys(bool hasArrived) {
    for (const u32 action : HELD_ACTIONS)
        if (!(hasArrived && action == CONST_KEY_MOVE_BACKWARD) && FrameInheritsPress(s_view, action))
            GmWalkKeyDown(action);
    // He steers, or runs by both. The left one alone would be a click on the ground.
    if (FrameInheritsMouse(s_view, FRAME_BUTTON_RIGHT)) FrameInheritsMouse(s_view, FRAME_BUTTON_LEFT);
}

static void PressBackward(Keys * keys) {
    if (keys->backward) return;                    // another key of his holds it
    const bool steers = s_walk.buttons & BUTTONS;  // then he steps back each time
    if (!steers && IsTappedTwice(TAP_BACKWARD)) return AskTurnAround();
    keys->backward = true;
    keys->runsOn = keys->forward = false;
}

static void PressForward(Keys * keys) {
    if (keys->forward) return;
    keys->runsOn = IsTappedTwice(TAP_FORWARD);
    keys->forward = !keys->runsOn;
    keys->backward = false;
}

bool GmWalkKeyDown(u32 action) {
    Keys & keys = s_walk.keys;
    switch (action) {
    case CONST_KEY_STRAFE_LEFT:
    case CONST_KEY_STRAFE_RIGHT:
        keys.strafeLeft = action == CONST_KEY_STRAFE_LEFT;
        keys.strafeRight = !keys.strafeLeft;
        break;
    case CONST_KEY_TURN_LEFT:
    case CONST_KEY_TURN_RIGHT:
        keys.turnLeft = action == CONST_KEY_TURN_LEFT;
        keys.turnRight = !keys.turnLeft;
        break;
    case CONST_KEY_MOVE_BACKWARD: PressBackward(&keys); break;
    case CONST_KEY_MOVE_FORWARD: PressForward(&keys); break;
    case CONST_KEY_TURN_AROUND: AskTurnAround(); break;
    case CONST_KEY_AUTORUN:
        keys.backward = keys.forward = false;
        keys.runsOn = !keys.runsOn;
        break;
    default: return false;
    }
    s_walk.unseen.push_back(action);
    s_walk.clickedMs = 0;
    s_walk.later.reset();
    CharCliTakeLead();
    return true;
}

// Of two opposite keys the later one wins; when it is let go, the other one counts again, if the world still has its press:
// what went down in the chat does not.
bool GmWalkKeyUp(u32 action) {
    struct Pair {
        u32 action, opposite;
        bool *key, *oppositeKey;
    };
    if (std::find(s_walk.unseen.begin(), s_walk.unseen.end(), action) != s_walk.unseen.end()) {
        s_walk.over.push_back(action);
        return true;
    }
    Keys & keys = s_walk.keys;
    const Pair PAIRS[] = {
        {CONST_KEY_STRAFE_LEFT, CONST_KEY_STRAFE_RIGHT, &keys.strafeLeft, &keys.strafeRight},
        {CONST_KEY_TURN_LEFT, CONST_KEY_TURN_RIGHT, &keys.turnLeft, &keys.turnRight},
        {CONST_KEY_MOVE_FORWARD, CONST_KEY_MOVE_BACKWARD, &keys.forward, &keys.backward},
    };
    for (const Pair & pair : PAIRS) {
        const bool isFirst = action == pair.action;
        if (!isFirst && action != pair.opposite) continue;
        bool &own = *(isFirst ? pair.key : pair.oppositeKey),
             &other = *(isFirst ? pair.oppositeKey : pair.key);
        if (!own) return true;                // it did not count
        own = FrameHasPress(s_view, action);  // by another key
        other = !own && FrameHasPress(s_view, isFirst ? pair.opposite : pair.action);
        return true;
    }
    return false;
}

void GmWalkSetSteer(const Coord2f & direction) {
    if (!std::isfinite(direction.x) || !std::isfinite(direction.y)) return;
    s_walk.steer = direction;
    CharCliTakeLead();
}

// --- the mouse ----------------------------------------------------------------------------------------

void GmWalkMouseDown(const Coord2f & point) {
    if (!s_walk.player) return;
    Leave();
    s_walk.buttons |= BUTTON_LEFT;
    s_walk.cursor.point = point;
    s_walk.cursor.since = Now();
    s_walk.isTurnAsked = false;
    s_walk.turnAsked = 0;
    Coord3f hit;
    u32 plane;
    if (FindGround(point, &hit, &plane)) {
        const MapPos place = {hit.x, hit.y, plane};
        AvSelectSetCursor(&place);
        s_walk.clicked = {hit.x, hit.y, plane};
        s_walk.clickedMs = Now();
        GoTo(s_walk.clicked);
    }
    CharCliTakeLead();
}

void GmWalkMouseMove(const Coord2f & point) {
    constexpr f32 STILL_SQ = 0.001f;
    Cursor & cursor = s_walk.cursor;
    const f32 x = point.x - cursor.point.x, y = point.y - cursor.point.y;
    if (!(x * x + y * y >= STILL_SQ)) return;
    cursor.point = point;
    if ((s_walk.buttons & BUTTONS) != BUTTON_LEFT) return;
    if (!cursor.since) cursor.since = Now();
    s_walk.keys.runsOn = false;
}

void GmWalkMouseButtons(u32 buttons) {
    const bool isClick = s_walk.held == BUTTON_LEFT && !s_walk.cursor.isSteering;
    if (isClick && (buttons & BOTH) == BOTH) s_walk.joined = Now();
    s_walk.held = buttons;
    s_walk.buttons = (s_walk.buttons & BUTTON_LEFT) | (buttons & BUTTONS & ~BUTTON_LEFT);
    if (s_walk.buttons & ~BUTTON_LEFT) EndCursor();
}

void GmWalkMouseUp() {
    s_walk.buttons &= ~BUTTON_LEFT;
    s_walk.cursor.point = {0, 0};
    s_walk.cursor.since = 0;
    EndCursor();
}
