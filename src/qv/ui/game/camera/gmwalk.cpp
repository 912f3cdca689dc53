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
constexpr f32 DIRECTION_LENGTH = 768;  // a direction is sent as a destination at this distance
constexpr u32 BUTTON_LEFT = 1u << FRAME_BUTTON_LEFT, BUTTON_RIGHT = 1u << FRAME_BUTTON_RIGHT;
constexpr u32 BUTTON_MASK = 7, BUTTON_LEFT_AND_RIGHT = BUTTON_LEFT | BUTTON_RIGHT;

FrameId s_viewFrame;  // receives the keys

struct MoveKey {
    u32 action;
    bool isEnabled = false;            // false: has no effect until it is pressed again
    bool wasPressedThisFrame = false;  // has effect for one frame, even if released again

    bool IsActive() const {
        return wasPressedThisFrame || (isEnabled && FrameOwnsKeyPress(s_viewFrame, action));
    }
};
enum MoveAxis : u32 {
    AXIS_FORWARD,
    AXIS_STRAFE,
    AXIS_TURN,
    AXIS_COUNT,
};
constexpr u32 POSITIVE_KEY = 0, NEGATIVE_KEY = 1;  // indices of KeyAxis::keys

// Two opposite keys. The one that was pressed last wins; when it is released, the other one has effect again.
struct KeyAxis {
    MoveKey keys[2];
    u32 lastPressed = 0;

    void Press(u32 index) {
        keys[index].isEnabled = keys[index].wasPressedThisFrame = keys[1 - index].isEnabled = true;
        lastPressed = index;
    }
    i32 GetValue() const {  // 1 for the first key, -1 for the second, 0 for none
        const i32 sign = lastPressed ? -1 : 1;
        return keys[lastPressed].IsActive() ? sign : keys[1 - lastPressed].IsActive() ? -sign : 0;
    }
};

enum MouseMoveMode : u32 {  // how the held left button moves the character
    MOUSE_MOVE_NONE,
    MOUSE_MOVE_TO_POINT,   // the character walks to the clicked point
    MOUSE_MOVE_TO_CURSOR,  // the character follows the cursor
    MOUSE_MOVE_FORWARD,    // the right button is held, too: the character runs straight ahead
};
struct Mouse {
    u32 buttons = 0;  // bit flags of all held buttons, wherever they were pressed
    MouseMoveMode moveMode = MOUSE_MOVE_NONE;
    Coord2f cursor = {0, 0};
    u32 lastCommandMs = 0;  // time of the last click, cursor update or press of the second button; 0: none
};

struct MoveInput {    // what the movement keys and buttons request
    i32 forward = 0;  // negative: backward
    i32 strafe = 0;   // positive: right
    f32 turn = 0;     // -1 to 1; positive: left
    bool IsZero() const { return !forward && !strafe && turn == 0; }
};

constexpr MapPoint NO_DEST = {INF, INF, 0};
constexpr u32 DIRECTION_PLANE = ~0u;  // marks a destination that stands for a direction

struct Walk {
    PlayerId player = {};
    bool isDoubleTapEnabled = false;

    KeyAxis axes[AXIS_COUNT] = {{{{CONST_KEY_MOVE_FORWARD}, {CONST_KEY_MOVE_BACKWARD}}},
                                {{{CONST_KEY_STRAFE_RIGHT}, {CONST_KEY_STRAFE_LEFT}}},
                                {{{CONST_KEY_TURN_LEFT}, {CONST_KEY_TURN_RIGHT}}}};
    bool isAutoRunning = false;
    u32 lastTapAction = 0;  // for double taps; 0: none
    u32 lastTapMs = 0;
    Mouse mouse;
    Coord2f stick = {0, 0};   // analog stick: x is right, y is away from the camera
    u32 lastStickSendMs = 0;  // 0: not sent yet
    bool isTurnAroundPending = false;
    u32 turnAroundRequestMs = 0;  // 0: none, or long ago

    // Last values sent to the character client.
    MapPoint lastDest = NO_DEST;
    f32 lastTurnRate = 0;
    u32 lastSendMs = 0;

    MapPoint clickedPoint = NO_DEST;
    u32 lastClickMs = 0;  // 0: no click since the last key press

    MoveInput lastInput;
    f32 turnSeconds = 0;  // duration of the current turn; infinite if the character stood when it began

    // Camera modes that this module has switched on.
    bool isKeyboardModeOn = false;
    bool isStickModeOn = false;
} s_walk;

u32 NowMs() {  // never 0
    const u32 now = TimeGetMs();
    return now ? now : 1;
}

Coord2f GetCameraDir() {
    const Coord3f look = CamGetLookDir();
    return MathNormalizeCopy2({look.x, look.y});
}

void RequestTurnAround() {
    if (s_walk.mouse.buttons) return;
    s_walk.isTurnAroundPending = true;
    s_walk.turnAroundRequestMs = NowMs();
}

// --- commands to the character client

// Arguments of MoveInDirection
constexpr i32 FORWARD = 1, NO_STRAFE = 0;
enum MoveScope : bool {
    MOVE_LOCALLY,  // only corrects the movement in this client
    MOVE_ON_SERVER,
};

void MoveInDirection(const Coord2f & position, const Coord2f & direction, f32 length, i32 forward, i32 strafe,
                     MoveScope scope) {
    // A move would cancel the skill that the player requested last.
    if (CharCliIsSkillPending()) scope = MOVE_LOCALLY;
    const Coord2f unitDirection = MathNormalizeCopy2(direction);
    if (!(unitDirection.x != 0 || unitDirection.y != 0) || !std::isfinite(unitDirection.x))
        return;  // the cursor is exactly at the character's position
    const MapPoint dest = {position.x + unitDirection.x * length, position.y + unitDirection.y * length,
                           DIRECTION_PLANE};
    if (dest.x == s_walk.lastDest.x && dest.y == s_walk.lastDest.y &&
        s_walk.lastDest.plane == DIRECTION_PLANE)
        return;
    if (scope == MOVE_ON_SERVER) s_walk.lastDest = dest;
    CharCliMoveDirection(unitDirection, length, forward, strafe, scope == MOVE_ON_SERVER);
}

void GoToPoint(const MapPoint & point) {
    if (point.x == s_walk.lastDest.x && point.y == s_walk.lastDest.y && point.plane == s_walk.lastDest.plane)
        return;
    // The same click must work after the lock.
    s_walk.lastDest = CharCliControlledIsLocked() ? NO_DEST : point;
    CharCliGoToPoint(point);
}

void SetTurnRate(f32 rate) {
    if (rate == s_walk.lastTurnRate) return;
    s_walk.lastTurnRate = rate;
    CharCliSetRotation(rate);
}

void StopCharacter() {
    s_walk.lastDest = NO_DEST;
    CharCliReportPosition();
}

bool RaycastGround(const Coord2f & viewPoint, Coord3f * hit, u32 * plane) {
    if (!std::isfinite(viewPoint.x) || !std::isfinite(viewPoint.y)) return false;
    const Coord3f near = GrTransformViewToWorldPoint(viewPoint.x, viewPoint.y, GR_NEAR_PLANE);
    const Coord3f far = GrTransformViewToWorldPoint(viewPoint.x, viewPoint.y, GR_FAR_PLANE);
    return MapQueryRayHit(near, MathNormalizeCopy(MathSub3(far, near)), hit, plane);
}

// --- update: cursor, turn-around and stick --------------------------------------------------------------

bool UpdateCursorSteering(const Coord2f & position, f32 seconds) {
    constexpr i32 HOLD_MS = 750, REPEAT_MS = 100;
    constexpr f32 MAX_FRAME_SECONDS = 0.25f;  // the release of the button may not have been handled yet
    Mouse & mouse = s_walk.mouse;
    if (mouse.buttons != BUTTON_LEFT || !mouse.moveMode || !mouse.lastCommandMs) return false;
    const i32 elapsedMs = static_cast<i32>(NowMs() - mouse.lastCommandMs);
    if (elapsedMs < (mouse.moveMode == MOUSE_MOVE_TO_CURSOR ? REPEAT_MS : HOLD_MS) ||
        seconds > MAX_FRAME_SECONDS)
        return s_walk.lastInput.IsZero();  // false: UpdateKeyMovement must still end a movement by keys
    Coord3f hit;
    u32 plane;
    if (CharCliAcceptsMoveInput() && RaycastGround(mouse.cursor, &hit, &plane))
        MoveInDirection(position, {hit.x - position.x, hit.y - position.y}, DIRECTION_LENGTH, FORWARD,
                        NO_STRAFE, MOVE_ON_SERVER);
    if (std::exchange(mouse.moveMode, MOUSE_MOVE_TO_CURSOR) != MOUSE_MOVE_TO_CURSOR)
        CamSetMode(CAM_MODE_CURSOR_MOVE, true);
    mouse.lastCommandMs = NowMs();
    return true;
}

bool UpdateTurnAround(const Coord2f & position) {
    constexpr f32 STEP_LENGTH = 2;
    if (!s_walk.isTurnAroundPending) return false;
    s_walk.isTurnAroundPending = false;
    const Coord2f cameraDir = GetCameraDir(), facing = {-cameraDir.x, -cameraDir.y};
    SetTurnRate(0);
    MoveInDirection(position, facing, STEP_LENGTH, FORWARD, NO_STRAFE, MOVE_ON_SERVER);
    CharCliSetFacing(facing);
    return true;
}

bool UpdateStickMovement(const Coord2f & position) {
    constexpr i32 MIN_INTERVAL_MS = 16;
    const Coord2f & stick = s_walk.stick;
    const bool isCentred = stick.x == 0 && stick.y == 0;
    if (isCentred && !s_walk.isStickModeOn) return false;
    const bool isDue =
        !s_walk.lastStickSendMs || static_cast<i32>(NowMs() - s_walk.lastStickSendMs) >= MIN_INTERVAL_MS;
    if (CharCliAcceptsMoveInput() && isDue && !isCentred) {
        const Coord2f cameraDir = GetCameraDir();
        const f32 angle = std::atan2(cameraDir.y, cameraDir.x) + std::atan2(stick.y, stick.x) - PI / 2;
        MoveInDirection(position, {std::cos(angle), std::sin(angle)}, DIRECTION_LENGTH, FORWARD, NO_STRAFE,
                        MOVE_ON_SERVER);
        s_walk.lastStickSendMs = NowMs();
    }
    if (!s_walk.isStickModeOn) {
        CamSetMode(CAM_MODE_STICK_MOVE, true);
        s_walk.isStickModeOn = true;
    } else if (isCentred) {
        CharCliSetFacing(GetCameraDir());
        CamSetMode(CAM_MODE_STICK_MOVE, false);
        StopCharacter();
        s_walk.isStickModeOn = false;
        s_walk.lastStickSendMs = 0;
    }
    return true;
}

// --- update: keys and both mouse buttons

// Both buttons together run straight ahead, in whichever order they were pressed. After a click they must be held for
// MIN_HOLD_MS, because its release may merely come after the next press.
void UpdateTwoButtonRun() {
    constexpr u32 MIN_HOLD_MS = 100;
    Mouse & mouse = s_walk.mouse;
    const bool isRecentClick = mouse.lastCommandMs && NowMs() - mouse.lastCommandMs < MIN_HOLD_MS;
    if ((mouse.buttons & BUTTON_LEFT_AND_RIGHT) != BUTTON_LEFT_AND_RIGHT ||
        mouse.moveMode == MOUSE_MOVE_FORWARD || isRecentClick)
        return;
    mouse.moveMode = MOUSE_MOVE_FORWARD;
    mouse.lastCommandMs = 0;
    s_walk.lastClickMs = 0;
    s_walk.isTurnAroundPending = false;
    s_walk.turnAroundRequestMs = 0;
    s_walk.isAutoRunning = false;
    CharCliResumeMoveInput();
}

MoveInput ReadMoveInput(u32 agent) {
    if (CinematicCliIsRunning()) return {};  // keys do not move the character
    const bool turnKeysStrafe = (s_walk.mouse.buttons & BUTTON_RIGHT) && !CamIsHoldingFacing();
    const i32 turn = s_walk.axes[AXIS_TURN].GetValue(), forward = s_walk.axes[AXIS_FORWARD].GetValue();
    MoveInput input;
    input.forward = i32{forward > 0 || s_walk.isAutoRunning || s_walk.mouse.moveMode == MOUSE_MOVE_FORWARD} -
                    i32{forward < 0};
    input.strafe = s_walk.axes[AXIS_STRAFE].GetValue() - (turnKeysStrafe ? turn : 0);
    if (turnKeysStrafe || !turn) return input;
    // A character that something else moves cannot turn on the spot.
    const bool isStanding = !input.forward && !input.strafe;
    const bool isTurnBlocked =
        isStanding && (AvGetVelocity(agent) != Coord3f{0, 0, 0} || CharCliControlledIsLocked());
    input.turn = isTurnBlocked ? 0 : static_cast<f32>(turn);
    return input;
}

f32 UpdateTurnRate(const MoveInput & input, f32 seconds) {
    static constexpr struct {
        f32 untilSeconds, rate;
    } RATES[] = {{0.5f, 0.425f}, {0.75f, 0.565f}, {1, 0.752f}};
    if (input.turn == 0) {
        s_walk.turnSeconds = 0;
        return 0;
    }
    if (!input.forward && !input.strafe) {
        s_walk.turnSeconds = INF;
        return input.turn;
    }
    // While the character runs, a turn starts slowly, so that a short press is a small correction.
    f32 rate = 1;
    for (u32 i = ArrayLength(RATES); i--;)
        if (s_walk.turnSeconds < RATES[i].untilSeconds) rate = RATES[i].rate;
    s_walk.turnSeconds += seconds;
    return input.turn * rate;
}

Coord2f GetMoveDirection(const MoveInput & input, const Coord2f & facing) {
    const f32 forward = static_cast<f32>(input.forward), strafe = static_cast<f32>(input.strafe);
    const Coord2f forwardVector = {facing.x * forward, facing.y * forward},
                  sideVector = {facing.y * strafe, -facing.x * strafe};
    if (!input.forward) return MathNormalizeCopy2(sideVector);
    if (!input.strafe) return forwardVector;
    const f32 forwardWeight = input.forward > 0 ? 2.0f : 1.0f;
    return MathNormalizeCopy2(
        {forwardVector.x * forwardWeight + sideVector.x, forwardVector.y * forwardWeight + sideVector.y});
}

// Squared difference between this direction and the last one that was sent; infinite if none was sent.
f32 GetDirectionDeviationSq(const Coord2f & direction, const Coord2f & position) {
    if (!std::isfinite(s_walk.lastDest.x) || !std::isfinite(s_walk.lastDest.y)) return INF;
    const Coord2f lastDirection =
        MathNormalizeCopy2({s_walk.lastDest.x - position.x, s_walk.lastDest.y - position.y});
    const f32 dx = direction.x - lastDirection.x, dy = direction.y - lastDirection.y;
    return dx * dx + dy * dy;
}
constexpr f32 SMALL_DEVIATION_SQ = 0.0003f;

bool NeedsServerUpdate(const MoveInput & input, const Coord2f & direction, const Coord2f & position) {
    constexpr f32 MIN_DEST_DISTANCE = 256, LARGE_DEVIATION_SQ = 0.268f;
    constexpr u32 LARGE_DEVIATION_MS = 250, SMALL_DEVIATION_MS = 500;
    const MoveInput & previous = s_walk.lastInput;
    if (input.forward != previous.forward || input.strafe != previous.strafe ||
        (previous.turn != 0 && input.turn == 0))
        return true;
    if (!input.forward && !input.strafe) return false;
    if (input.turn != s_walk.lastTurnRate) return true;
    const f32 dx = s_walk.lastDest.x - position.x, dy = s_walk.lastDest.y - position.y;
    if (!(dx * dx + dy * dy >= MIN_DEST_DISTANCE * MIN_DEST_DISTANCE)) return true;
    const u32 elapsedMs = NowMs() - s_walk.lastSendMs;
    const f32 deviationSq = GetDirectionDeviationSq(direction, position);
    return deviationSq == INF || (elapsedMs >= SMALL_DEVIATION_MS && deviationSq >= SMALL_DEVIATION_SQ) ||
           (elapsedMs >= LARGE_DEVIATION_MS && deviationSq >= LARGE_DEVIATION_SQ);
}

void SendMoveInput(const MoveInput & input, const Coord2f & direction, const Coord2f & position) {
    constexpr u32 CORRECTION_INTERVAL_MS = 50, MAX_CLICK_AGE_MS = 300;
    const bool needsServerUpdate = NeedsServerUpdate(input, direction, position),
               hasTurnChanged = input.turn != s_walk.lastTurnRate;
    const bool isMoving = input.forward || input.strafe,
               wasMoving = s_walk.lastInput.forward || s_walk.lastInput.strafe;
    // A turn on the spot must not interrupt the current action.
    if (needsServerUpdate && !isMoving && wasMoving) {
        StopCharacter();
        // Players who change from the keys to the mouse may click before they release the key.
        const bool hasRecentClick = s_walk.lastClickMs && NowMs() - s_walk.lastClickMs < MAX_CLICK_AGE_MS;
        if (hasRecentClick && !CharCliIsSkillPending()) {
            GoToPoint(s_walk.clickedPoint);
            CharCliResumeMoveInput();
        }
        if (input.turn != 0) s_walk.lastTurnRate = 0;  // walking has ended the rotation: send it again
    }
    SetTurnRate(input.turn);
    if (needsServerUpdate && isMoving)
        MoveInDirection(position, direction, DIRECTION_LENGTH, input.forward, input.strafe, MOVE_ON_SERVER);
    else if (isMoving && NowMs() - s_walk.lastSendMs >= CORRECTION_INTERVAL_MS &&
             GetDirectionDeviationSq(direction, position) >= SMALL_DEVIATION_SQ)
        MoveInDirection(position, direction, DIRECTION_LENGTH, input.forward, input.strafe, MOVE_LOCALLY);
    if (needsServerUpdate || hasTurnChanged) s_walk.lastSendMs = NowMs();
}

// Returns false if the keys request nothing and requested nothing in the last frame.
bool UpdateKeyMovement(u32 agent, const Coord2f & position, f32 seconds, bool * isMoving) {
    constexpr f32 TURN_RADIANS_PER_SECOND = 2.0943952f;  // 120 degrees
    constexpr u32 RETRY_MS = 500;
    MoveInput input = ReadMoveInput(agent);
    if (input.IsZero() && s_walk.lastInput.IsZero()) return false;
    if (input.turn != 0 && s_walk.lastInput.turn == 0) CamResetMoveTimer();
    const bool canMove = CharCliAcceptsMoveInput();
    *isMoving = canMove && !input.IsZero();
    Coord2f facing = CharCliGetControlledFacing();
    // The character may face its target. Its first step by keys goes in the direction of the camera.
    const bool isStarting =
        canMove && (input.forward || input.strafe) && !s_walk.isKeyboardModeOn && !CamIsHoldingFacing();
    if (isStarting) {
        facing = GetCameraDir();
        CharCliSetFacing(facing);
    }
    input.turn = UpdateTurnRate(input, seconds);
    if (canMove && input.turn != 0 && (input.forward || input.strafe)) {
        const f32 angle = std::atan2(facing.y, facing.x) + input.turn * seconds * TURN_RADIANS_PER_SECOND;
        facing = {std::cos(angle), std::sin(angle)};
        CharCliSetFacing(facing);
    }
    // Something has stopped the character while the key is held: send the direction again.
    const bool isBlocked = (input.forward || input.strafe) && AgentGetVelocity(agent) == Coord2f{0, 0};
    if (isBlocked && NowMs() - s_walk.lastSendMs >= RETRY_MS) s_walk.lastDest = NO_DEST;
    if (canMove) SendMoveInput(input, GetMoveDirection(input, facing), position);
    if (isStarting)
        CharCliSetFacing(facing);  // again: it has no effect while the server still moves the character
    s_walk.lastInput = input;
    return true;
}

void UpdateCameraMode(bool isMoving) {
    constexpr u32 TURN_AROUND_MS = 500;
    if (s_walk.turnAroundRequestMs) {  // ends early if an order moves the character
        if (CharCliAcceptsMoveInput() && NowMs() - s_walk.turnAroundRequestMs < TURN_AROUND_MS)
            isMoving = true;
        else
            s_walk.turnAroundRequestMs = 0;
    }
    if (isMoving != s_walk.isKeyboardModeOn) CamSetMode(CAM_MODE_KEYBOARD_MOVE, isMoving);
    s_walk.isKeyboardModeOn = isMoving;
}

void EndCursorSteering() {
    if (s_walk.mouse.moveMode != MOUSE_MOVE_TO_CURSOR) return;
    s_walk.mouse.moveMode = MOUSE_MOVE_TO_POINT;
    CamSetMode(CAM_MODE_CURSOR_MOVE, false);
    if (!CharCliAcceptsMoveInput()) return;
    CharCliSetFacing(GetCameraDir());
    StopCharacter();
}

void ResetInput() {
    if (s_walk.isKeyboardModeOn) CamSetMode(CAM_MODE_KEYBOARD_MOVE, false);
    if (s_walk.mouse.moveMode == MOUSE_MOVE_TO_CURSOR) CamSetMode(CAM_MODE_CURSOR_MOVE, false);
    if (s_walk.isStickModeOn) CamSetMode(CAM_MODE_STICK_MOVE, false);
    s_walk = {.player = s_walk.player,
              .isDoubleTapEnabled = s_walk.isDoubleTapEnabled,
              .lastTurnRate = s_walk.lastTurnRate,
              .lastInput = s_walk.lastInput};
}

}  // namespace

static void UpdateMovement(f32 seconds) {
    if (!s_walk.player) return;
    const u32 agent = CharCliPlayerGetAgent(s_walk.player);
    if (!AvValidate(agent)) return;
    const Coord2f position = AgentGetPosition(agent);
    bool isMoving = false;
    UpdateTwoButtonRun();
    if (UpdateCursorSteering(position, seconds) || UpdateTurnAround(position) ||
        UpdateStickMovement(position) || UpdateKeyMovement(agent, position, seconds, &isMoving) ||
        s_walk.turnAroundRequestMs)
        UpdateCameraMode(isMoving);
}

void GmWalkUpdate(f32 seconds) {
    UpdateMovement(seconds);
    for (KeyAxis & axis : s_walk.axes)
        for (MoveKey & key : axis.keys) {
            key.wasPressedThisFrame = false;
            key.isEnabled = key.IsActive();
        }
}

// --- lifetime -----------------------------------------------------------------------------------------

void GmWalkSetPlayer(PlayerId player) {
    ResetInput();
    s_walk.player = player;
}

void GmWalkShutdown() {
    ResetInput();
    s_walk = {};
}

void GmWalkSetDoubleTap(bool isOn) { s_walk.isDoubleTapEnabled = isOn; }

static void EndKeyMovement() {
    s_walk.isAutoRunning = false;
    constexpr f32 NO_ELAPSED_SECONDS = 0;
    GmWalkUpdate(NO_ELAPSED_SECONDS);
    SetTurnRate(0);
}

void GmWalkSuspend() {
    EndKeyMovement();
    s_walk.lastDest = NO_DEST;  // a click on the same point must work again
}

void GmWalkStopAutoRun() { s_walk.isAutoRunning = false; }

void GmWalkApproach(const MapPoint & point) {
    if (!s_walk.player) return;
    EndKeyMovement();
    GoToPoint(point);
}

void GmWalkMoveToScreenPoint(const Coord2f & point) {
    Coord3f hit;
    u32 plane;
    if (s_walk.player && RaycastGround(point, &hit, &plane)) CharCliMoveToPoint({hit.x, hit.y, plane});
}

void GmWalkMoveToLocation(u32 index) {
    constexpr u32 START_TYPE = 1, GROUND_PLANE = 0;
    const MapStartPoint * start = s_walk.player ? MapMissionGetStart(START_TYPE, index) : nullptr;
    if (start) CharCliMoveToPoint({start->x, start->y, GROUND_PLANE});
}

// --- keys ---------------------------------------------------------------------------------------------

static constexpr u32 MOVE_ACTIONS[] = {CONST_KEY_STRAFE_LEFT,   CONST_KEY_STRAFE_RIGHT,
                                       CONST_KEY_TURN_LEFT,     CONST_KEY_TURN_RIGHT,
                                       CONST_KEY_MOVE_BACKWARD, CONST_KEY_MOVE_FORWARD};

void GmWalkRegisterKeys(FrameId frame) {
    s_viewFrame = frame;
    for (const u32 action : MOVE_ACTIONS) FrameRegisterKey(frame, action, FRAME_KEY_ANY_MODIFIERS);
    for (const u32 action : {CONST_KEY_TURN_AROUND, CONST_KEY_AUTORUN})
        FrameRegisterKey(frame, action, FRAME_KEY_ANY_MODIFIERS);
}

void GmWalkApplyHeldKeys(GmHeldKeys keys) {
    for (const u32 action : MOVE_ACTIONS)
        if (!(keys == GM_ALL_BUT_BACKWARD && action == CONST_KEY_MOVE_BACKWARD) &&
            FrameTakeOverKeyPress(s_viewFrame, action))
            GmWalkKeyDown(action);
    // The left button only together with the right one: alone, it would be a click on the ground.
    if (FrameTakeOverMousePress(s_viewFrame, FRAME_BUTTON_RIGHT))
        FrameTakeOverMousePress(s_viewFrame, FRAME_BUTTON_LEFT);
}

// Returns true if this tap completes a double tap.
static bool RecordTap(u32 action) {
    constexpr u32 DOUBLE_TAP_MS = 200;
    const bool isDoubleTap = s_walk.isDoubleTapEnabled && s_walk.lastTapAction == action &&
                             NowMs() - s_walk.lastTapMs < DOUBLE_TAP_MS;
    s_walk.lastTapAction = isDoubleTap ? 0 : action;
    s_walk.lastTapMs = NowMs();
    return isDoubleTap;
}

// A double tap of forward starts auto-run, one of backward turns around. While a mouse button is held, backward
// always steps back.
static void PressForwardOrBackward(u32 keyIndex) {
    MoveKey & key = s_walk.axes[AXIS_FORWARD].keys[keyIndex];
    if (key.isEnabled && s_walk.axes[AXIS_FORWARD].lastPressed == keyIndex) return;  // held by another key
    const bool isForward = keyIndex == POSITIVE_KEY,
               isDoubleTap = (isForward || !s_walk.mouse.buttons) && RecordTap(key.action);
    if (isDoubleTap && !isForward) return RequestTurnAround();
    s_walk.isAutoRunning = isDoubleTap;
    s_walk.axes[AXIS_FORWARD].Press(keyIndex);
    if (isDoubleTap) key.isEnabled = key.wasPressedThisFrame = false;
}

bool GmWalkKeyDown(u32 action) {
    switch (action) {
    case CONST_KEY_STRAFE_RIGHT: s_walk.axes[AXIS_STRAFE].Press(POSITIVE_KEY); break;
    case CONST_KEY_STRAFE_LEFT: s_walk.axes[AXIS_STRAFE].Press(NEGATIVE_KEY); break;
    case CONST_KEY_TURN_LEFT: s_walk.axes[AXIS_TURN].Press(POSITIVE_KEY); break;
    case CONST_KEY_TURN_RIGHT: s_walk.axes[AXIS_TURN].Press(NEGATIVE_KEY); break;
    case CONST_KEY_MOVE_FORWARD: PressForwardOrBackward(POSITIVE_KEY); break;
    case CONST_KEY_MOVE_BACKWARD: PressForwardOrBackward(NEGATIVE_KEY); break;
    case CONST_KEY_TURN_AROUND: RequestTurnAround(); break;
    case CONST_KEY_AUTORUN:
        for (MoveKey & key : s_walk.axes[AXIS_FORWARD].keys) key.isEnabled = key.wasPressedThisFrame = false;
        s_walk.isAutoRunning = !s_walk.isAutoRunning;
        break;
    default: return false;
    }
    s_walk.lastClickMs = 0;
    CharCliResumeMoveInput();
    return true;
}

// Does not wait for the next update, because the key may be pressed again before it.
void GmWalkKeyUp(u32 action) {
    for (KeyAxis & axis : s_walk.axes)
        for (MoveKey & key : axis.keys)
            if (key.action == action) key.isEnabled &= FrameOwnsKeyPress(s_viewFrame, action);
}

void GmWalkSetSteer(const Coord2f & direction) {
    if (!std::isfinite(direction.x) || !std::isfinite(direction.y)) return;
    s_walk.stick = direction;
    CharCliResumeMoveInput();
}

// --- the mouse ----------------------------------------------------------------------------------------

void GmWalkMouseDown(const Coord2f & point) {
    if (!s_walk.player) return;
    EndKeyMovement();
    s_walk.mouse.moveMode = MOUSE_MOVE_TO_POINT;
    s_walk.mouse.lastCommandMs = NowMs();
    s_walk.mouse.cursor = point;
    s_walk.isTurnAroundPending = false;
    s_walk.turnAroundRequestMs = 0;
    Coord3f hit;
    u32 plane;
    if (RaycastGround(point, &hit, &plane)) {
        const MapPos position = {hit.x, hit.y, plane};
        AvSelectSetCursor(&position);
        s_walk.clickedPoint = {hit.x, hit.y, plane};
        s_walk.lastClickMs = NowMs();
        GoToPoint(s_walk.clickedPoint);
    }
    CharCliResumeMoveInput();
}

void GmWalkMouseMove(const Coord2f & point) {
    constexpr f32 MIN_CURSOR_MOVE_SQ = 0.001f;
    Mouse & mouse = s_walk.mouse;
    const f32 dx = point.x - mouse.cursor.x, dy = point.y - mouse.cursor.y;
    if (!(dx * dx + dy * dy >= MIN_CURSOR_MOVE_SQ)) return;
    mouse.cursor = point;
    if (mouse.buttons != BUTTON_LEFT || !mouse.moveMode) return;
    if (!mouse.lastCommandMs) mouse.lastCommandMs = NowMs();
    s_walk.isAutoRunning = false;
}

void GmWalkMouseButtons(u32 buttons) {
    Mouse & mouse = s_walk.mouse;
    const bool wasClicking = mouse.buttons == BUTTON_LEFT && mouse.moveMode != MOUSE_MOVE_TO_CURSOR,
               areBothHeld = (buttons & BUTTON_LEFT_AND_RIGHT) == BUTTON_LEFT_AND_RIGHT;
    mouse.buttons = buttons & BUTTON_MASK;
    if (areBothHeld) mouse.lastCommandMs = wasClicking ? NowMs() : 0;
    if (!areBothHeld && mouse.moveMode == MOUSE_MOVE_FORWARD)
        mouse.moveMode = buttons & BUTTON_LEFT ? MOUSE_MOVE_TO_POINT : MOUSE_MOVE_NONE;
    if (mouse.buttons & ~BUTTON_LEFT) EndCursorSteering();
}

void GmWalkMouseUp() {
    EndCursorSteering();
    if (s_walk.mouse.moveMode != MOUSE_MOVE_FORWARD) s_walk.mouse.moveMode = MOUSE_MOVE_NONE;
    s_walk.mouse.lastCommandMs = 0;
}
