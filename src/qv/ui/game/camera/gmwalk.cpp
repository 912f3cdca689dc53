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
#include <cmath>
#include <utility>

namespace {

constexpr f32 INF = INFINITY, PI = 3.14159265f;
constexpr f32 FAR_AHEAD = 768;  // a direction is a walk to a point there
constexpr u32 BUTTON_LEFT = 1u << FRAME_BUTTON_LEFT, BUTTON_RIGHT = 1u << FRAME_BUTTON_RIGHT;
constexpr u32 BUTTONS = 7, BOTH = BUTTON_LEFT | BUTTON_RIGHT;

FrameId s_view;  // that hears the keys

struct HeldKey {
    u32 action;
    bool counts = false;    // its press was for walking
    bool isTapped = false;  // since the last picture: it counts for one, though it may be up again

    bool IsDown() const { return isTapped || (counts && FrameHasPress(s_view, action)); }
};
enum Way : u32 {
    AHEAD,
    ASIDE,
    ROUND,
    WAYS,
};
// Of two opposite keys the later one wins. When it is let go, the other one counts again.
struct Opposites {
    HeldKey keys[2];
    u32 later = 0;

    void Press(u32 index) {
        keys[index].counts = keys[index].isTapped = keys[1 - index].counts = true;
        later = index;
    }
    i32 Read() const {  // 1 for the first key, -1 for the second
        const i32 sign = later ? -1 : 1;
        return keys[later].IsDown() ? sign : keys[1 - later].IsDown() ? -sign : 0;
    }
};

enum Left : u32 {  // what the left button is down for
    LEFT_NONE,     // nothing that walks
    LEFT_CLICK,    // he goes where it went down
    LEFT_LEADS,    // he goes where the pointer is
    LEFT_RUNS,     // with the right one: straight on
};
struct Mouse {
    u32 down = 0;  // buttons, on whatever
    Left left = LEFT_NONE;
    Coord2f point = {0, 0};
    u32 ledMs = 0;  // when it last led him: by a click, the pointer, or the right button's press; 0: never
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

    Opposites keys[WAYS] = {{{{CONST_KEY_MOVE_FORWARD}, {CONST_KEY_MOVE_BACKWARD}}},
                            {{{CONST_KEY_STRAFE_RIGHT}, {CONST_KEY_STRAFE_LEFT}}},
                            {{{CONST_KEY_TURN_LEFT}, {CONST_KEY_TURN_RIGHT}}}};
    bool runsOn = false;
    u32 tapped = 0;  // the key that may mean something else when it goes down again,
    u32 tappedMs = 0;
    Mouse mouse;
    Coord2f steer = {0, 0};
    u32 steerSent = 0;  // ms; 0: not yet
    bool isTurnAsked = false;
    u32 turnAsked = 0;  // ms; 0: long ago

    MapPoint dest = NO_DEST;  // these three: as the character's client was told
    f32 rotation = 0;
    u32 sent = 0;                // ms
    MapPoint clicked = NO_DEST;  // the last one,
    u32 clickedMs = 0;           // and when; 0: long ago

    Steps last;
    f32 turnHeld = 0;  // seconds; infinite when he stood as he began to turn

    bool isCamKeys = false;  // these two: modes of the camera that stand
    bool isCamSteered = false;
} s_walk;

u32 Now() {  // never 0
    const u32 now = TimeGetMs();
    return now ? now : 1;
}

Coord2f CameraDir() {
    const Coord3f look = CamGetLookDir();
    return MathNormalizeCopy2({look.x, look.y});
}

void AskTurnAround() {
    if (s_walk.mouse.down) return;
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
    s_walk.dest = CharCliControlledIsLocked() ? NO_DEST : point;  // once he is up, the same click counts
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
    Mouse & mouse = s_walk.mouse;
    if (mouse.down != BUTTON_LEFT || !mouse.left || !mouse.ledMs) return false;
    const i32 held = static_cast<i32>(Now() - mouse.ledMs);
    if (held < (mouse.left == LEFT_LEADS ? AGAIN_MS : HELD_MS) || seconds > LONG_PICTURE)
        return s_walk.last.IsNone();  // what the keys have begun comes to its end first
    Coord3f hit;
    u32 plane;
    if (CharCliIsPlayerLeading() && FindGround(mouse.point, &hit, &plane))
        SendDirection(from, {hit.x - from.x, hit.y - from.y}, FAR_AHEAD, 1, 0, true);
    if (std::exchange(mouse.left, LEFT_LEADS) != LEFT_LEADS) CamSetMode(CAM_MODE_CURSOR, true);
    mouse.ledMs = Now();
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
    Mouse & mouse = s_walk.mouse;
    const bool isClick = mouse.ledMs && Now() - mouse.ledMs < CLICK_MS;
    if ((mouse.down & BOTH) != BOTH || mouse.left == LEFT_RUNS || isClick) return;
    mouse.left = LEFT_RUNS;
    mouse.ledMs = 0;
    s_walk.clickedMs = 0;
    s_walk.isTurnAsked = false;
    s_walk.turnAsked = 0;
    s_walk.runsOn = false;
    CharCliTakeLead();
}

Steps ReadKeys(u32 agent) {
    if (CinematicCliIsRunning()) return {};  // he does not run out of a film
    const bool turnsStrafe = (s_walk.mouse.down & BUTTON_RIGHT) && !CamIsHoldSet();
    const i32 turn = s_walk.keys[ROUND].Read(), ahead = s_walk.keys[AHEAD].Read();
    Steps steps;
    steps.forward = i32{ahead > 0 || s_walk.runsOn || s_walk.mouse.left == LEFT_RUNS} - i32{ahead < 0};
    steps.strafe = s_walk.keys[ASIDE].Read() - (turnsStrafe ? turn : 0);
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
    if (s_walk.mouse.left != LEFT_LEADS) return;
    s_walk.mouse.left = LEFT_CLICK;
    CamSetMode(CAM_MODE_CURSOR, false);
    if (!CharCliIsPlayerLeading()) return;
    CharCliSetFacing(CameraDir());
    Stop();
}

void Reset() {
    if (s_walk.isCamKeys) CamSetMode(CAM_MODE_KEYS, false);
    if (s_walk.mouse.left == LEFT_LEADS) CamSetMode(CAM_MODE_CURSOR, false);
    if (s_walk.isCamSteered) CamSetMode(CAM_MODE_STEERED, false);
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
    if (UpdateCursor(from, seconds) || UpdateTurnAround(from) || UpdateSteer(from) ||
        UpdateKeys(agent, from, seconds, &isMoving) || s_walk.turnAsked)
        FollowWithCamera(isMoving);
}

void GmWalkUpdate(f32 seconds) {
    Update(seconds);
    for (Opposites & pair : s_walk.keys)
        for (HeldKey & key : pair.keys) {
            key.isTapped = false;
            key.counts = key.IsDown();
        }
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

void GmWalkSetDoubleTap(bool isOn) { s_walk.hasDoubleTap = isOn; }

static void Leave() {  // what he does by the keys
    s_walk.runsOn = false;
    GmWalkUpdate(0);
    SetRotation(0);
}

void GmWalkSuspend() {
    Leave();
    s_walk.dest = NO_DEST;  // who wants to go there again is heard
}

void GmWalkStopAutoRun() { s_walk.runsOn = false; }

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

static bool IsTappedTwice(u32 action) {
    constexpr u32 WINDOW_MS = 200;
    const bool isSecond =
        s_walk.hasDoubleTap && s_walk.tapped == action && Now() - s_walk.tappedMs < WINDOW_MS;
    s_walk.tapped = isSecond ? 0 : action;
    s_walk.tappedMs = Now();
    return isSecond;
}

// Twice forward he runs on, twice backward he turns round; but who steers by the mouse steps back each time.
static void PressWalk(u32 index) {
    HeldKey & key = s_walk.keys[AHEAD].keys[index];
    if (key.counts && s_walk.keys[AHEAD].later == index) return;  // another key of his holds it
    const bool isForward = index == 0,
               isTwice = (isForward || !s_walk.mouse.down) && IsTappedTwice(key.action);
    if (isTwice && !isForward) return AskTurnAround();
    s_walk.runsOn = isTwice;
    s_walk.keys[AHEAD].Press(index);
    if (isTwice) key.counts = key.isTapped = false;
}

bool GmWalkKeyDown(u32 action) {
    switch (action) {
    case CONST_KEY_STRAFE_RIGHT: s_walk.keys[ASIDE].Press(0); break;
    case CONST_KEY_STRAFE_LEFT: s_walk.keys[ASIDE].Press(1); break;
    case CONST_KEY_TURN_LEFT: s_walk.keys[ROUND].Press(0); break;
    case CONST_KEY_TURN_RIGHT: s_walk.keys[ROUND].Press(1); break;
    case CONST_KEY_MOVE_FORWARD: PressWalk(0); break;
    case CONST_KEY_MOVE_BACKWARD: PressWalk(1); break;
    case CONST_KEY_TURN_AROUND: AskTurnAround(); break;
    case CONST_KEY_AUTORUN:
        for (HeldKey & key : s_walk.keys[AHEAD].keys) key.counts = key.isTapped = false;
        s_walk.runsOn = !s_walk.runsOn;
        break;
    default: return false;
    }
    s_walk.clickedMs = 0;
    CharCliTakeLead();
    return true;
}

void GmWalkKeyUp(u32 action) {  // a second press may come before the next picture
    for (Opposites & pair : s_walk.keys)
        for (HeldKey & key : pair.keys)
            if (key.action == action) key.counts &= FrameHasPress(s_view, action);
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
    s_walk.mouse.left = LEFT_CLICK;
    s_walk.mouse.ledMs = Now();
    s_walk.mouse.point = point;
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
    Mouse & mouse = s_walk.mouse;
    const f32 x = point.x - mouse.point.x, y = point.y - mouse.point.y;
    if (!(x * x + y * y >= STILL_SQ)) return;
    mouse.point = point;
    if (mouse.down != BUTTON_LEFT || !mouse.left) return;
    if (!mouse.ledMs) mouse.ledMs = Now();
    s_walk.runsOn = false;
}

void GmWalkMouseButtons(u32 buttons) {
    Mouse & mouse = s_walk.mouse;
    const bool isClick = mouse.down == BUTTON_LEFT && mouse.left != LEFT_LEADS,
               areBoth = (buttons & BOTH) == BOTH;
    mouse.down = buttons & BUTTONS;
    if (areBoth) mouse.ledMs = isClick ? Now() : 0;
    if (!areBoth && mouse.left == LEFT_RUNS) mouse.left = buttons & BUTTON_LEFT ? LEFT_CLICK : LEFT_NONE;
    if (mouse.down & ~BUTTON_LEFT) EndCursor();
}

void GmWalkMouseUp() {
    EndCursor();
    if (s_walk.mouse.left != LEFT_RUNS) s_walk.mouse.left = LEFT_NONE;
    s_walk.mouse.ledMs = 0;
}
