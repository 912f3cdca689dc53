// Keyboard and mouse input: which frame receives it, capture, drag and drop, tips, timers and cursors.
#include "base/archive/file.h"
#include "base/os/input/osinput.h"
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frdrag.h"
#include "engine/frame/input/frheld.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/dx9/dx9context.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "testlib/frameharness.h"
#include <cstdarg>

static std::string s_log;

static void LogEvent(const char * format, ...) {
    char text[100];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    s_log += (s_log.empty() ? "" : ", ") + std::string(text);
}
static std::string TakeLog() { return std::exchange(s_log, ""); }

static FrameElement s_hitElement;  // reported by the hit test near the right edge; none: the default
static std::map<u32, std::function<void(const FrameMsg &)>> s_handlers;

// Logs messages under the frame's child code, which is a letter.
static void LogProc(const FrameMsg & msg) {
    const char name = msg.param ? static_cast<char>(FrameGetChildId(msg.frame)) : '?';
    const auto mouse = [&](const char * eventName, const FrameMouse & event) {
        LogEvent("%c %s %u%s%s", name, eventName, event.button, event.isDoubleClick ? " twice" : "",
                 event.isInside ? "" : " outside");
    };
    switch (msg.id) {
    case FrameMsgKeyDown::ID:
        LogEvent("%c presses %u%s", name, msg.Data<FrameMsgKeyDown>().key.key,
                 msg.Data<FrameMsgKeyDown>().key.isRepeat ? " again" : "");
        break;
    case FrameMsgKeyUp::ID: LogEvent("%c releases %u", name, msg.Data<FrameMsgKeyUp>().key.key); break;
    case FrameMsgChar::ID: LogEvent("%c types %c", name, msg.Data<FrameMsgChar>().character); break;
    case FrameMsgFocus::ID:
        LogEvent("%c %s", name, msg.Data<FrameMsgFocus>().hasFocus ? "focus" : "blur");
        break;
    case FrameMsgMouseDown::ID: mouse("down", msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseUp::ID: mouse("up", msg.Data<FrameMsgMouseUp>()); break;
    case FrameMsgMouseWheel::ID: LogEvent("%c wheel %d", name, msg.Data<FrameMsgMouseWheel>().wheel); break;
    case FrameMsgMouseFocus::ID:
        LogEvent("%c %s", name, msg.Data<FrameMsgMouseFocus>().hasFocus ? "over" : "out");
        break;
    case FrameMsgTimer::ID: LogEvent("%c timer %u", name, msg.Data<FrameMsgTimer>().code); break;
    case FrameMsgMoveBegin::ID: LogEvent("%c moves", name); break;
    case FrameMsgMoveEnd::ID: LogEvent("%c moved", name); break;
    case FrameMsgResizeBegin::ID: LogEvent("%c resizes", name); break;
    case FrameMsgResizeEnd::ID: LogEvent("%c resized", name); break;
    case FrameMsgDestroy::ID: LogEvent("%c gone", name); break;
    case FrameMsgDragTarget::ID:
        LogEvent("%c %s", name, msg.Data<FrameMsgDragTarget>().isTarget ? "target" : "left");
        break;
    case FrameMsgDragOver::ID: msg.Data<FrameMsgDragOver>().result = name == 'B' ? 3 : 0; break;
    case FrameMsgDrop::ID:
        LogEvent("%c gets %s", name, reinterpret_cast<const char *>(msg.Data<FrameMsgDrop>().data));
        break;
    case FrameMsgDragEnd::ID: LogEvent("%c dropped %u", name, msg.Data<FrameMsgDragEnd>().result); break;
    case FrameMsgHitTest::ID: {
        constexpr f32 EDGE = 10;
        auto & hit = msg.Data<FrameMsgHitTest>();
        if (hit.element && s_hitElement && hit.point.x > hit.size.x - EDGE) hit.element = s_hitElement;
        break;
    }
    default: break;
    }
    if (s_handlers.count(msg.id)) s_handlers[msg.id](msg);
}

static FrameId CreateFrame(FrameId parent, char name, const Rect2f & rect, u32 styles = 0) {
    const FrameId frame = FrameCreate(parent, styles, static_cast<u32>(name), LogProc);
    FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    return frame;
}

class FrameInputTest : public ::testing::Test {
protected:
    void SetUp() override {
        a = CreateFrame(FRAME_ROOT, 'A', {0, 0, 100, 100});
        b = CreateFrame(FRAME_ROOT, 'B', {200, 0, 300, 100});
        harness.Step();
        TakeLog();
    }
    void TearDown() override {
        s_handlers.clear();
        s_hitElement = FRAME_ELEMENT_NONE;
    }
    FrameHarness harness;
    FrameId a = FRAME_NONE, b = FRAME_NONE;
};

// --- keys

TEST_F(FrameInputTest, KeyGoesToBestReceiver) {
    constexpr u32 S = 'S', F5 = 36, ACTION = 150;
    FrameSetFocus(a);
    harness.PressKey(OsKey{S});
    EXPECT_EQ(TakeLog(), "A focus, A presses 83, A releases 83");

    FrameRegisterKey(b, S, FRAME_KEY_CTRL);
    harness.KeyDown(OS_KEY_CTRL);
    harness.PressKey(OsKey{S});
    harness.KeyUp(OS_KEY_CTRL);
    EXPECT_EQ(TakeLog(), "A presses 1, A presses 83, A releases 83, A releases 1")
        << "the focused frame comes first";
    FrameRegisterKey(b, S, FRAME_KEY_CTRL | FRAME_KEY_PRIORITY);
    harness.PressKey(OsKey{S});
    EXPECT_EQ(TakeLog(), "A presses 83, A releases 83") << "b's key needs Ctrl";
    harness.KeyDown(OS_KEY_CTRL);
    TakeLog();
    harness.KeyDown(OsKey{S});
    FrameSetFocus(FRAME_NONE);
    harness.KeyDown(OsKey{S}, true);
    harness.KeyUp(OsKey{S});
    harness.KeyUp(OS_KEY_CTRL);
    EXPECT_EQ(TakeLog(), "B presses 83, A blur, B releases 83, A releases 1");

    FrameSetFocus(a);
    FrameRegisterKey(b, F5);
    harness.PressKey(OsKey{F5});
    EXPECT_EQ(TakeLog(), "A focus, B presses 36, B releases 36")
        << "function keys are not kept for the focused frame";

    FrameRegisterKey(b, OS_KEY_ENTER, FRAME_KEY_PRIORITY);
    const FrameId window = CreateFrame(FRAME_ROOT, 'W', {400, 0, 500, 100}, FRAME_STYLE_POPUP);
    const FrameId button = CreateFrame(window, 'X', {0, 0, 50, 50});
    FrameRegisterKey(button, OS_KEY_ENTER, FRAME_KEY_PRIORITY);
    harness.Step();
    TakeLog();
    harness.KeyDown(OS_KEY_ENTER);
    harness.KeyUp(OS_KEY_ENTER);
    EXPECT_EQ(TakeLog(), "B presses 20, B releases 20") << "b, not the button in another window";
    FrameSetFocus(FRAME_NONE);
    FrameRegisterKey(b, OS_KEY_ESCAPE, FRAME_KEY_PRIORITY);
    FrameRegisterKey(window, OS_KEY_ESCAPE);
    TakeLog();
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_EQ(TakeLog(), "W presses 9, W releases 9") << "the topmost window comes first";
    FrameDestroy(window);
    TakeLog();

    u32 map[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, map);
    EXPECT_EQ(map[S], S);
    map[u32{'Q'}] = ACTION;
    FrameSetKeyRemap(OS_KEYS, map);
    FrameRegisterKey(b, ACTION, FRAME_KEY_PRIORITY);
    harness.PressKey(OsKey{'Q'});
    EXPECT_EQ(TakeLog(), "B presses 150, B releases 150");
    u32 at = 0, key = 0;
    EXPECT_TRUE(FrameKeyRemapEnum(ACTION, &at, &key));
    EXPECT_EQ(key, u32{'Q'});
    EXPECT_FALSE(FrameKeyRemapEnum(ACTION, &at, &key));
}

// Any key can be bound to an action. While a text field has focus, keys that edit text still go to the field.
TEST_F(FrameInputTest, TextFieldKeepsKeysBoundToActions) {
    constexpr u32 ACTION = 150;
    constexpr auto THUMB = static_cast<FrameButton>(FRAME_BUTTONS);
    u32 map[OS_KEYS], modifiers = 0;
    FrameGetKeyRemap(OS_KEYS, map);
    constexpr u32 THUMB_KEY = 110;
    for (const u32 key :
         {u32{'P'}, u32{OS_KEY_DELETE}, u32{OS_KEY_PRINT_SCREEN}, u32{OS_KEY_SHIFT}, THUMB_KEY})
        map[key] = ACTION;
    FrameSetKeyRemap(OS_KEYS, map);
    FrameRegisterKey(b, ACTION, FRAME_KEY_PRIORITY | FRAME_KEY_ANY_MODIFIERS);
    FrameSetFocus(a);
    TakeLog();
    harness.PressKey(OsKey{'P'});
    EXPECT_EQ(TakeLog(), "A presses 80, A releases 80") << "it types a letter";
    harness.PressKey(OS_KEY_DELETE);
    EXPECT_EQ(TakeLog(), "A presses 19, A releases 19") << "it edits text";
    harness.PressKey(OS_KEY_PRINT_SCREEN);
    EXPECT_EQ(TakeLog(), "B presses 150, B releases 150");

    FrameUnregisterKeys(b);
    FrameRegisterKey(b, ACTION, FRAME_KEY_ANY_MODIFIERS);
    harness.PressMouse(THUMB);
    EXPECT_TRUE(FrameIsKeyDown(THUMB_KEY) && FrameOwnsKeyPress(b, ACTION) && !FrameOwnsKeyPress(a, ACTION));
    harness.ReleaseMouse(THUMB);
    EXPECT_FALSE(FrameIsKeyDown(THUMB_KEY) || FrameOwnsKeyPress(b, ACTION));
    EXPECT_EQ(TakeLog(), "B presses 150, B releases 150");

    FrameSetFocus(FRAME_NONE);
    s_handlers[FrameMsgKeyDown::ID] = [&](const FrameMsg & msg) {
        modifiers = msg.Data<FrameMsgKeyDown>().key.modifiers;
    };
    harness.PressKey(OS_KEY_SHIFT);
    EXPECT_EQ(modifiers, 0u) << "Shift is the action's key here, not a modifier";
    harness.KeyDown(OS_KEY_CTRL);
    harness.PressKey(OS_KEY_SHIFT);
    EXPECT_EQ(modifiers, FRAME_MODIFIER_CTRL);
    harness.KeyUp(OS_KEY_CTRL);
}

TEST_F(FrameInputTest, CharacterFollowsItsKeyPress) {
    FrameSetFocus(a);
    harness.Type(u"x");  // from an input method: no key is down
    FrameRegisterKey(b, OS_KEY_ENTER, FRAME_KEY_PRIORITY);
    harness.KeyDown(OS_KEY_ENTER);
    harness.Type(u"y");  // b took the key, so its character must not reach a
    harness.KeyUp(OS_KEY_ENTER);
    harness.KeyDown(OsKey{'Z'});
    harness.Type(u"z");
    harness.KeyUp(OsKey{'Z'});
    EXPECT_EQ(TakeLog(),
              "A focus, A types x, B presses 20, B releases 20, A presses 90, A types z, A releases 90");
    FrameRegisterChars(b);
    harness.Type(u"v");
    FrameUnregisterChars(b);
    harness.Type(u"w");
    EXPECT_EQ(TakeLog(), "B types v, A types w");
}

TEST_F(FrameInputTest, ModalFrameBlocksOtherInput) {
    FrameSetFocus(a);
    FrameRegisterKey(b, 'K');
    const FrameId lowerModal =
        CreateFrame(FRAME_ROOT, 'L', {0, 0, 50, 50}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    const FrameId childOfLower = CreateFrame(lowerModal, 'I', {0, 0, 50, 50});
    harness.Step();
    FrameSetFocus(childOfLower);
    const FrameId upperModal =
        CreateFrame(FRAME_ROOT, 'U', {0, 0, 20, 20}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    harness.Step();
    EXPECT_EQ(TakeLog(), "A focus, A blur, I focus, I blur");
    harness.PressKey(OsKey{'K'});
    harness.Click({250, 50});
    EXPECT_EQ(TakeLog(), "");
    FrameRegisterKey(b, OS_KEY_PRINT_SCREEN, FRAME_KEY_DURING_MODAL);
    harness.PressKey(OS_KEY_PRINT_SCREEN);
    EXPECT_EQ(TakeLog(), "B presses 16, B releases 16") << "a screenshot of the modal frame must be possible";
    FrameDestroy(lowerModal);  // the focus must not move below the upper modal frame
    EXPECT_EQ(TakeLog(), "I gone, L gone");
    EXPECT_EQ(FrameGetFocus(), FRAME_NONE);
    FrameDestroy(upperModal);
    EXPECT_EQ(TakeLog(), "U gone, A focus");
    harness.Step();
    harness.Click({250, 50});
    EXPECT_EQ(TakeLog(), "B over, B down 0, B up 0");

    const FrameId question =
        CreateFrame(FRAME_ROOT, 'Q', {0, 0, 50, 50}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    const FrameId answer = CreateFrame(question, 'Y', {0, 0, 20, 20});
    harness.Step();
    FrameSetFocus(answer);
    FrameSetFocus(b);  // the focus moves on before the modal frame is destroyed
    FrameDestroy(question);
    EXPECT_EQ(FrameGetFocus(), b);
}

// --- the mouse

TEST_F(FrameInputTest, PressedFrameCapturesMouse) {
    harness.MoveMouse({50, 50});
    harness.PressMouse();
    harness.MoveMouse({250, 50});
    harness.PressMouse(FRAME_BUTTON_RIGHT);
    harness.ReleaseMouse();
    harness.ReleaseMouse(FRAME_BUTTON_RIGHT);
    EXPECT_EQ(TakeLog(), "A over, A down 0, A down 2, A up 0 outside, A up 2 outside, A out, B over");
    harness.DoubleClick({250, 50});
    EXPECT_EQ(TakeLog(), "B down 0, B up 0, B down 0 twice, B up 0");

    harness.Wheel(2);
    FrameSetMouseFlags(b, FRAME_MOUSE_WHEEL);
    harness.Wheel(-1);
    EXPECT_EQ(TakeLog(), "B wheel -120");
    const FrameId window = CreateFrame(FRAME_ROOT, 'W', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    harness.Step();
    harness.Wheel(1);
    EXPECT_NE(TakeLog().find("B wheel 120"), std::string::npos)
        << "the window in front does not use the wheel";
    FrameDestroy(window);
    harness.Step();
    TakeLog();
    FrameEnable(b, false);
    harness.Click({250, 50});
    EXPECT_EQ(TakeLog(), "B out");
    FrameEnable(b, true);
    harness.PressMouse();
    FrameEnable(b, false);  // ends the press
    harness.ReleaseMouse();
    EXPECT_EQ(TakeLog(), "B over, B down 0, B up 0 outside, B out");
}

// The frame that has one pressed button also gets the others, even after a modal frame was open in between.
TEST_F(FrameInputTest, PressedFrameReceivesFurtherButtons) {
    const auto logOfClick = [&] {
        TakeLog();
        harness.PressMouse();
        harness.ReleaseMouse();
        return TakeLog();
    };
    FrameSetMouseFlags(a, FRAME_MOUSE_RIGHT);
    harness.MoveMouse({50, 50});
    harness.PressMouse(FRAME_BUTTON_RIGHT);
    const FrameId modal =
        CreateFrame(FRAME_ROOT, 'M', {400, 0, 500, 100}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    harness.Step();
    EXPECT_EQ(logOfClick(), "") << "below the modal frame";
    FrameDestroy(modal);
    harness.Step();
    EXPECT_EQ(logOfClick(), "A over, A down 0, A up 0");

    EXPECT_FALSE(FrameTakeOverMousePress(b, FRAME_BUTTON_RIGHT)) << "a has this press";
    EXPECT_TRUE(FrameTakeOverMousePress(a, FRAME_BUTTON_RIGHT));
    FrameDestroy(a);
    EXPECT_FALSE(FrameTakeOverMousePress(b, FRAME_BUTTON_LEFT)) << "the button is not pressed";
    EXPECT_TRUE(FrameTakeOverMousePress(b, FRAME_BUTTON_RIGHT));
    EXPECT_EQ(logOfClick(), "B over, B down 0, B up 0 outside");
    harness.ReleaseMouse(FRAME_BUTTON_RIGHT);
    EXPECT_EQ(TakeLog(), "B up 2 outside, B out");
}

// Mouse buttons beyond the third act as keys: players who walk with one held can still click.
TEST_F(FrameInputTest, HeldThumbButtonDoesNotBlockClicks) {
    constexpr auto THUMB = static_cast<FrameButton>(FRAME_BUTTONS);
    harness.MoveMouse({50, 50});
    harness.PressMouse(THUMB);
    TakeLog();
    harness.Click({250, 50});
    EXPECT_EQ(TakeLog(), "A out, B over, B down 0, B up 0");
    harness.ReleaseMouse(THUMB);
}

TEST_F(FrameInputTest, MenuClosesOnClickElsewhere) {
    const FrameId menu =
        CreateFrame(FRAME_ROOT, 'M', {400, 0, 500, 100}, FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP);
    const FrameId submenu = CreateFrame(menu, 'N', {0, 0, 50, 50}, FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP);
    harness.Step();
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(FrameIsValid(submenu));
    harness.Click({450, 50});
    EXPECT_TRUE(FrameIsValid(menu));
    TakeLog();
    harness.Click({50, 50});
    EXPECT_EQ(TakeLog(), "M out, A over, M gone, A down 0, A up 0");
}

TEST_F(FrameInputTest, MenuClosesWhenPageIsScrolled) {
    const FrameId page = CreateFrame(FRAME_ROOT, 'P', {400, 0, 500, 100}),
                  modal = CreateFrame(page, 'X', {0, 0, 100, 20});
    FrameSetMouseFlags(page, FRAME_MOUSE_WHEEL);
    const FrameId menu = CreateFrame(modal, 'M', {0, 20, 100, 60}, FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP);
    harness.Step();
    const auto isOpenAfterWheelAt = [&](const Coord2f & point) {
        harness.MoveMouse(point);
        harness.Wheel(1);
        return FrameIsValid(menu);
    };
    EXPECT_TRUE(isOpenAfterWheelAt({450, 40})) << "over the menu";
    EXPECT_FALSE(isOpenAfterWheelAt({450, 80}));
}

// If the first click closes or opens a window, the second one must not reach what is there now.
TEST_F(FrameInputTest, DoubleClickNeedsOneFrame) {
    const FrameId window = CreateFrame(FRAME_ROOT, 'W', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    harness.Step();
    s_handlers[FrameMsgMouseUp::ID] = [=](const FrameMsg & msg) {
        if (msg.frame == window) FrameDestroy(window);
    };
    harness.DoubleClick({250, 50});
    EXPECT_EQ(TakeLog(), "W over, W down 0, W up 0, W gone, B over");
    harness.Click({250, 50});
    EXPECT_EQ(TakeLog(), "B down 0, B up 0");
    bool isOpen = false;
    s_handlers[FrameMsgMouseUp::ID] = [&](const FrameMsg &) {
        if (!std::exchange(isOpen, true)) CreateFrame(FRAME_ROOT, 'V', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    };
    harness.DoubleClick({250, 50});
    EXPECT_EQ(TakeLog().find("V down"), std::string::npos)
        << "a window opened by the first click gets no second one";
    harness.Click({250, 50});
    EXPECT_NE(TakeLog().find("V down"), std::string::npos);
}

TEST_F(FrameInputTest, HoverIsUpdatedAfterScrolling) {
    const FrameId page = CreateFrame(FRAME_ROOT, 'P', {400, 0, 500, 100});
    CreateFrame(page, 'X', {0, 0, 100, 50});
    CreateFrame(page, 'Y', {0, 50, 100, 100});
    harness.Step();
    harness.MoveMouse({450, 48});
    EXPECT_EQ(TakeLog(), "X over");
    FrameSetScrollOffset(page, {0, -5});
    harness.Step();
    EXPECT_EQ(TakeLog(), "X out, Y over");
}

TEST_F(FrameInputTest, DragAndDrop) {
    FrameSetMouseFlags(b, FRAME_MOUSE_DROP);
    const auto start = [&](bool dropsAtPress) {
        FrameDragStart(a, {.type = 1, .data = "gold", .bytes = 5, .dropsAtPress = dropsAtPress});
        FrameDragImageCreate(0, LogProc, nullptr, {10, 10}, {5, 5});
    };
    harness.MoveMouse({50, 50});
    harness.PressMouse();
    start(false);
    TakeLog();
    harness.MoveMouse({250, 50});
    EXPECT_EQ(FrameGetGeometry(FrameGetChild(FRAME_ROOT, FRAME_CHILD_DRAG_IMAGE)).position.x, 245);
    harness.ReleaseMouse();
    harness.Step();
    EXPECT_EQ(TakeLog(),
              "B target, B gets gold, A dropped 3, \xFE gone, B left, A up 0 outside, A out, B over");

    // A drop reaches a frame behind a window only if windows are ignored.
    const FrameId window = CreateFrame(FRAME_ROOT, 'W', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    for (const bool passesWindows : {false, true}) {
        harness.MoveMouse({50, 50});
        harness.PressMouse();
        start(false);
        if (passesWindows) FrameDragIgnoreWindows();
        harness.MoveMouse({250, 50});
        TakeLog();
        harness.ReleaseMouse();
        EXPECT_EQ(TakeLog().find("B gets gold") != std::string::npos, passesWindows);
    }
    FrameDestroy(window);

    // The right button turns the camera and does not end a drag.
    for (const bool dropsAtPress : {false, true}) {
        harness.MoveMouse({50, 50});
        if (!dropsAtPress) harness.PressMouse();
        start(dropsAtPress);
        harness.MoveMouse({250, 50});
        TakeLog();
        harness.PressMouse(FRAME_BUTTON_RIGHT);
        harness.ReleaseMouse(FRAME_BUTTON_RIGHT);
        EXPECT_EQ(TakeLog().find("dropped"), std::string::npos);
        dropsAtPress ? harness.PressMouse() : harness.ReleaseMouse();
        EXPECT_NE(TakeLog().find("B gets gold"), std::string::npos);
        if (dropsAtPress) harness.ReleaseMouse();
    }

    // A drag that drops at a press, started while buttons are down, ignores their release.
    harness.MoveMouse({50, 50});
    for (const FrameButton button : {FRAME_BUTTON_LEFT, FRAME_BUTTON_RIGHT}) harness.PressMouse(button);
    start(true);
    harness.MoveMouse({250, 50});
    TakeLog();
    for (const FrameButton button : {FRAME_BUTTON_RIGHT, FRAME_BUTTON_LEFT}) harness.ReleaseMouse(button);
    EXPECT_EQ(TakeLog().find("gets"), std::string::npos);
    harness.PressMouse();
    harness.ReleaseMouse();
    EXPECT_NE(TakeLog().find("B gets gold"), std::string::npos);

    // If the window loses the mouse while a button is held, nothing is dropped or clicked.
    const auto loseFocus = [&] {
        OsInputPostEvent({OS_INPUT_CAPTURE_LOST, 0, 0, 0, 0, nullptr});
        harness.Step();
        harness.Step();
    };
    harness.MoveMouse({50, 50});
    harness.PressMouse();
    start(false);
    harness.MoveMouse({250, 50});
    TakeLog();
    loseFocus();
    const std::string logAfterFocusLoss = TakeLog();
    EXPECT_NE(logAfterFocusLoss.find("A dropped 0"), std::string::npos);
    EXPECT_EQ(logAfterFocusLoss.find("gets"), std::string::npos);
    harness.PressMouse();
    loseFocus();
    EXPECT_EQ(TakeLog(), "B down 0, B up 0 outside");

    start(true);
    harness.MoveMouse({50, 50});
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_NE(TakeLog().find("A dropped 0"), std::string::npos);
    start(true);
    harness.MoveMouse({250, 50});
    harness.PressMouse();
    EXPECT_NE(TakeLog().find("B gets gold, A dropped 3"), std::string::npos);
    start(false);
    s_handlers[FrameMsgDragEnd::ID] = [&](const FrameMsg &) { FrameDestroy(b); };
    FrameDragStart(b, {.type = 1});  // the end of the previous drag destroys b
    s_handlers.clear();
    harness.Step();
    CreateFrame(FRAME_ROOT, 'C', {200, 0, 300, 100});  // may reuse the memory of b
    TakeLog();
    FrameDragCancel();
    EXPECT_EQ(TakeLog(), "");

    start(false);
    FrameDestroy(a);  // the source
    EXPECT_FALSE(FrameGetChild(FRAME_ROOT, FRAME_CHILD_DRAG_IMAGE));
}

// --- edges, titles, tips, timers

TEST_F(FrameInputTest, CaptionMovesAndEdgesResizeWindow) {
    const FrameId window = CreateFrame(FRAME_ROOT, 'W', {400, 400, 500, 500}, FRAME_STYLE_POPUP);
    const auto drag = [&](FrameElement edge, const Coord2f & by) {
        s_hitElement = edge;
        const FrameGeometry geometry = FrameGetGeometry(window);
        const Coord2f pressPoint = {geometry.position.x + geometry.size.x - 5, geometry.position.y + 50};
        harness.MoveMouse(pressPoint);
        harness.PressMouse();
        harness.MoveMouse({pressPoint.x + by.x, pressPoint.y + by.y});
        OsInputPostEvent(
            {OS_INPUT_MOUSE_LEAVE, 0, 0, 0, 0, nullptr});  // the drag continues outside the game window
        harness.Step();
        FrameMouseInvalidateHover();  // as any layout change does
        harness.Step();
        harness.ReleaseMouse();
        harness.Step();
    };
    const auto expect = [&](const Rect2f & rect) {
        const FrameGeometry geometry = FrameGetGeometry(window);
        EXPECT_NEAR(geometry.position.x, rect.x0, 0.1f);
        EXPECT_NEAR(geometry.position.y, rect.y0, 0.1f);
        EXPECT_NEAR(geometry.position.x + geometry.size.x, rect.x1, 0.1f);
        EXPECT_NEAR(geometry.position.y + geometry.size.y, rect.y1, 0.1f);
    };
    harness.Step();
    drag(FRAME_ELEMENT_CAPTION, {3, 0});  // too short for a move
    EXPECT_EQ(TakeLog(), "");
    expect({400, 400, 500, 500});
    drag(FRAME_ELEMENT_CAPTION, {20, -30});
    EXPECT_EQ(TakeLog(), "W moves, W moved");
    expect({420, 370, 520, 470});
    drag(FRAME_ELEMENT_BOTTOM_RIGHT, {30, -10});
    EXPECT_EQ(TakeLog(), "W resizes, W resized");
    expect({420, 360, 550, 470});
    drag(FRAME_ELEMENT_TOP_LEFT, {500, 40});  // the opposite corner stays
    expect({540, 360, 550, 510});
    FrameSetMinSize(window, {60, 0});
    FrameSetMaxSize(window, {200, 0});
    harness.Step();
    drag(FRAME_ELEMENT_RIGHT, {300, 0});
    expect({540, 360, 740, 510});
    drag(FRAME_ELEMENT_RIGHT, {-300, 0});
    expect({540, 360, 600, 510});
    drag(FRAME_ELEMENT_CAPTION, {5000, 5000});  // stays on the screen
    expect({964, 618, 1024, 768});

    TakeLog();
    drag(FRAME_ELEMENT_CLOSE, {-200, 0});  // released outside the close button
    EXPECT_TRUE(FrameIsValid(window));
    drag(FRAME_ELEMENT_CLOSE, {0, 0});
    EXPECT_FALSE(FrameIsValid(window));
}

TEST_F(FrameInputTest, MissingTitleIsEmpty) {
    EXPECT_STREQ(reinterpret_cast<const char *>(FrameGetTitle(a)), "");
    TextBuffer text;
    FrameSetTitle(a, TextEncode(TEXT_NONE));
    FrameSetHotkey(a, TextEncode(TEXT_NONE));
    harness.Step();
    EXPECT_EQ(FrameGetTitle(a)[0], 0);
}

static void TipProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) LogEvent("tip %s", msg.Data<FrameMsgCreate>().param.As<char>());
    if (msg.id == FrameMsgDestroy::ID) LogEvent("no tip");
    if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = {30, 10};
}

TEST_F(FrameInputTest, TipIsShownForFrameUnderPointer) {
    char text[] = "one";
    FrameSetTip(a, 0, TipProc, text, sizeof(text));
    FrameSetTip(b, 0, TipProc, "two", 4);
    text[0] = 'X';  // the tip must have its own copy
    EXPECT_TRUE(FrameHasTip(a));
    harness.MoveMouse({50, 50});
    harness.Step();
    EXPECT_EQ(TakeLog(), "tip one, A over");
    const FrameGeometry tip = FrameGetGeometry(FrameGetChild(FRAME_ROOT, FRAME_CHILD_TIP));
    EXPECT_EQ(tip.position, (Coord2f{100, 100}));
    EXPECT_EQ(tip.size, (Coord2f{30, 10}));
    FrameSetTip(a, 0, TipProc, "new", 4);
    EXPECT_EQ(TakeLog(), "no tip, tip new");
    harness.MoveMouse({250, 50});
    EXPECT_EQ(TakeLog(), "no tip, tip two, A out, B over");
    FrameClearTip(b);
    EXPECT_EQ(TakeLog(), "no tip");
    EXPECT_FALSE(FrameHasTip(b));

    harness.MoveMouse({50, 50});
    TakeLog();
    const auto leaveWindow = [&] {
        OsInputPostEvent({OS_INPUT_MOUSE_LEAVE, 0, 0, 0, 0, nullptr});
        for (u32 i = 0; i < 3; ++i) harness.Step();
    };
    leaveWindow();
    EXPECT_EQ(TakeLog(), "A out, no tip");
    s_hitElement = FRAME_ELEMENT_CLOSE;
    harness.MoveMouse({295, 50});
    EXPECT_EQ(FrameGetElements(FrameFind(b)).hovered, FRAME_ELEMENT_CLOSE);
    leaveWindow();
    EXPECT_EQ(FrameGetElements(FrameFind(b)).hovered, FRAME_ELEMENT_NONE);
}

// The text of a tip may be decoded after the tip is shown.
TEST_F(FrameInputTest, GrowingTipKeepsItsAnchor) {
    static Coord2f s_size;
    s_size = {2, 2};
    FrameSetTip(b, 0, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = s_size;
    });
    FrameSetTipPlacement(b, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_RIGHT | FRAME_TIP_TOP);
    harness.MoveMouse({250, 50});
    harness.Step();
    const FrameId tip = FrameGetChild(FRAME_ROOT, FRAME_CHILD_TIP);
    EXPECT_EQ(FrameGetGeometry(tip).position, (Coord2f{198, 98}));
    s_size = {30, 10};
    FrameRecalcSize(tip);
    harness.Step();
    EXPECT_EQ(FrameGetGeometry(tip).position, (Coord2f{170, 90}));
}

// A tip under the pointer must not take the mouse from its owner.
TEST_F(FrameInputTest, TipDoesNotBlockMouse) {
    FrameSetTip(
        a, 0,
        [](const FrameMsg & msg) {
            TipProc(msg);
            if (msg.id == FrameMsgCreate::ID) CreateFrame(msg.frame, 'T', {0, 0, 30, 10});
        },
        "wide", 5);
    FrameSetTipPlacement(a, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
    TakeLog();
    harness.MoveMouse({5, 5});
    for (u32 i = 0; i < 3; ++i) harness.Step();
    EXPECT_EQ(TakeLog(), "tip wide, A over");
    harness.Click({5, 5});
    EXPECT_EQ(TakeLog(), "A down 0, A up 0");
}

TEST_F(FrameInputTest, TimerFiresOnce) {
    FrameSetTimer(a, 1, 0);
    FrameSetTimer(a, 2, 0.05f);
    FrameSetTimer(a, 2, 0.05f);
    FrameSetTimer(b, 3, 0.02f);
    FrameKillTimer(b, 3);
    s_handlers[FrameMsgTimer::ID] = [&](const FrameMsg & msg) {
        if (msg.Data<FrameMsgTimer>().code == 1) FrameSetTimer(msg.frame, 1, 0);  // fires in the next step
    };
    harness.Step();
    EXPECT_EQ(TakeLog(), "A timer 1");
    s_handlers.clear();
    harness.Step();
    harness.Step(30);
    EXPECT_EQ(TakeLog(), "A timer 1, A timer 2") << "setting a timer again replaces it";
    EXPECT_VERIFY(FrameSetTimer(a, 1, -1));
}

TEST_F(FrameInputTest, DeviceShowsCursorOfFrame) {
    const auto * device = static_cast<DxDeviceContext *>(HostWindowGetData(GrDeviceGetWindow(nullptr)));
    const u32 arrow = device->cursorTexture;
    EXPECT_NE(arrow, DDI_INVALID_ID);
    FrameSetCursor(a, FRAME_CURSOR_HAND);
    harness.Step();
    EXPECT_EQ(device->cursorTexture, arrow);
    harness.MoveMouse({50, 50});
    harness.Step();
    EXPECT_NE(device->cursorTexture, DDI_INVALID_ID);
    EXPECT_NE(device->cursorTexture, arrow);
    FrameShowCursor(false);
    harness.Step();
    EXPECT_EQ(device->cursorTexture, DDI_INVALID_ID);
    FrameShowCursor(true);
    harness.MoveMouse({600, 600});
    harness.Step();
    EXPECT_EQ(device->cursorTexture, arrow);
}

// Without a hardware cursor, the frame system draws the cursor over all frames.
TEST(FrameCursor, SoftwareCursorMatchesFrame) {
    constexpr u32 WHITE = 0xFFFFFFFF, RED = 0xFFFF0000, SIDE = 32;
    FrameHarness harness({640, 480}, FrameHarness::DRAWS);
    GrDeviceSetParam(nullptr, GR_MODE_HIDDEN, GR_METRIC_CAPS,
                     GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & ~GR_CAP_HARDWARE_CURSOR);
    FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 0, FrameDefProc);  // black
    const FrameId frame = CreateFrame(FRAME_ROOT, 'A', {0, 0, 400, 300});
    const auto colorAt = [&](const Coord2f & point, const char * name) {  // just inside the tip of the arrow
        harness.MoveMouse(point);
        harness.Step();
        const Coord2f root = FrameGetGeometry(FRAME_ROOT).size;
        const u32 x = static_cast<u32>(point.x / root.x * 640) + 3;
        const u32 y = static_cast<u32>((1 - point.y / root.y) * 480) + 8;
        return harness.TakeScreenshot(name)[y * 640 + x];
    };
    EXPECT_EQ(colorAt({600, 400}, "cursor_arrow"), WHITE);

    const ImgBits red = GrImageAlloc(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, nullptr);
    std::fill_n(reinterpret_cast<u32 *>(red[0]), SIDE * SIDE, RED);
    const HGrTexture texture =
        GrTextureCreate(red, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
    FrameCursorBlendTexture(frame, texture);
    HandleClose(texture);
    EXPECT_EQ(colorAt({600, 400}, "cursor_arrow"), WHITE);
    EXPECT_EQ(colorAt({200, 200}, "cursor_frame"), RED);
    FrameClearCursor(frame);
    EXPECT_EQ(colorAt({200, 200}, "cursor_cleared"), WHITE);
    char16_t missing[FILE_ID_MAX_PATH];
    FileIdToPath(1, missing);
    FrameSetCursorFile(frame, missing, {0, 0});
    EXPECT_EQ(colorAt({200, 200}, "cursor_missing"), WHITE) << "the arrow is the fallback";
    FrameClearCursor(frame);
    FrameShowCursor(false);
    FrameShowCursor(false);
    FrameShowCursor(true);
    EXPECT_NE(colorAt({200, 200}, "cursor_hidden"), WHITE);
}
