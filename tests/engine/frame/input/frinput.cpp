// What the player does with keys and mouse, and which frame hears of it.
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
#include "testlib/framebench.h"
#include <cstdarg>

static std::string s_log;

static void Note(const char * format, ...) {
    char text[100];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    s_log += (s_log.empty() ? "" : ", ") + std::string(text);
}
static std::string Log() { return std::exchange(s_log, ""); }

static FrameElement s_edge;  // what lies at the frames' edge
static std::map<u32, std::function<void(const FrameMsg &)>> s_on;

// Notes what it hears under its child code, a letter.
static void NoteProc(const FrameMsg & msg) {
    const char name = msg.param ? static_cast<char>(FrameGetChildId(msg.frame)) : '?';
    const auto mouse = [&](const char * what, const FrameMouse & at) {
        Note("%c %s %u%s%s", name, what, at.button, at.isDouble ? " twice" : "",
             at.isInside ? "" : " outside");
    };
    switch (msg.id) {
    case FrameMsgKeyDown::ID:
        Note("%c presses %u%s", name, msg.Data<FrameMsgKeyDown>().key.key,
             msg.Data<FrameMsgKeyDown>().key.isRepeat ? " again" : "");
        break;
    case FrameMsgKeyUp::ID: Note("%c releases %u", name, msg.Data<FrameMsgKeyUp>().key.key); break;
    case FrameMsgChar::ID: Note("%c types %c", name, msg.Data<FrameMsgChar>().character); break;
    case FrameMsgFocus::ID: Note("%c %s", name, msg.Data<FrameMsgFocus>().hasFocus ? "focus" : "blur"); break;
    case FrameMsgMouseDown::ID: mouse("down", msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseUp::ID: mouse("up", msg.Data<FrameMsgMouseUp>()); break;
    case FrameMsgMouseWheel::ID: Note("%c wheel %d", name, msg.Data<FrameMsgMouseWheel>().wheel); break;
    case FrameMsgMouseFocus::ID:
        Note("%c %s", name, msg.Data<FrameMsgMouseFocus>().hasFocus ? "over" : "out");
        break;
    case FrameMsgTimer::ID: Note("%c timer %u", name, msg.Data<FrameMsgTimer>().code); break;
    case FrameMsgMoveBegin::ID: Note("%c moves", name); break;
    case FrameMsgMoveEnd::ID: Note("%c moved", name); break;
    case FrameMsgResizeBegin::ID: Note("%c resizes", name); break;
    case FrameMsgResizeEnd::ID: Note("%c resized", name); break;
    case FrameMsgDestroy::ID: Note("%c gone", name); break;
    case FrameMsgDragTarget::ID:
        Note("%c %s", name, msg.Data<FrameMsgDragTarget>().isTarget ? "target" : "left");
        break;
    case FrameMsgDragOver::ID: msg.Data<FrameMsgDragOver>().result = name == 'B' ? 3 : 0; break;
    case FrameMsgDrop::ID:
        Note("%c gets %s", name, reinterpret_cast<const char *>(msg.Data<FrameMsgDrop>().data));
        break;
    case FrameMsgDragEnd::ID: Note("%c dropped %u", name, msg.Data<FrameMsgDragEnd>().result); break;
    case FrameMsgHitTest::ID: {
        constexpr f32 EDGE = 10;
        auto & hit = msg.Data<FrameMsgHitTest>();
        if (hit.element && s_edge && hit.point.x > hit.size.x - EDGE) hit.element = s_edge;
        break;
    }
    default: break;
    }
    if (s_on.count(msg.id)) s_on[msg.id](msg);
}

static FrameId Make(FrameId parent, char name, const Rect2f & rect, u32 styles = 0) {
    const FrameId frame = FrameCreate(parent, styles, static_cast<u32>(name), NoteProc);
    FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    return frame;
}

class FrameInput : public ::testing::Test {
protected:
    void SetUp() override {
        a = Make(FRAME_ROOT, 'A', {0, 0, 100, 100});
        b = Make(FRAME_ROOT, 'B', {200, 0, 300, 100});
        bench.Step();
        Log();
    }
    void TearDown() override {
        s_on.clear();
        s_edge = FRAME_ELEMENT_NONE;
    }
    FrameHarness bench;
    FrameId a = FRAME_NONE, b = FRAME_NONE;
};

// --- keys

TEST_F(FrameInput, KeysGoToTheBest) {
    constexpr u32 S = 'S', F5 = 36, ACTION = 150;
    FrameSetFocus(a);
    bench.Key(OsKey{S});
    EXPECT_EQ(Log(), "A focus, A presses 83, A releases 83");

    FrameRegisterKey(b, S, FRAME_KEY_CTRL);
    bench.KeyDown(OS_KEY_CTRL);
    bench.Key(OsKey{S});
    bench.KeyUp(OS_KEY_CTRL);
    EXPECT_EQ(Log(), "A presses 1, A presses 83, A releases 83, A releases 1") << "the focus comes first";
    FrameRegisterKey(b, S, FRAME_KEY_CTRL | FRAME_KEY_PRIORITY);
    bench.Key(OsKey{S});
    EXPECT_EQ(Log(), "A presses 83, A releases 83") << "not without Ctrl";
    bench.KeyDown(OS_KEY_CTRL);
    Log();
    bench.KeyDown(OsKey{S});
    FrameSetFocus(FRAME_NONE);
    bench.KeyDown(OsKey{S}, true);
    bench.KeyUp(OsKey{S});
    bench.KeyUp(OS_KEY_CTRL);
    EXPECT_EQ(Log(), "B presses 83, A blur, B releases 83, A releases 1");

    FrameSetFocus(a);
    FrameRegisterKey(b, F5);
    bench.Key(OsKey{F5});
    EXPECT_EQ(Log(), "A focus, B presses 36, B releases 36") << "function keys are no text";

    FrameRegisterKey(b, OS_KEY_ENTER, FRAME_KEY_PRIORITY);
    const FrameId window = Make(FRAME_ROOT, 'W', {400, 0, 500, 100}, FRAME_STYLE_POPUP);
    const FrameId button = Make(window, 'X', {0, 0, 50, 50});
    FrameRegisterKey(button, OS_KEY_ENTER, FRAME_KEY_PRIORITY);
    bench.Step();
    Log();
    bench.KeyDown(OS_KEY_ENTER);
    bench.KeyUp(OS_KEY_ENTER);
    EXPECT_EQ(Log(), "B presses 20, B releases 20") << "the button beside the field, not that of a window";
    FrameSetFocus(FRAME_NONE);
    FrameRegisterKey(b, OS_KEY_ESCAPE, FRAME_KEY_PRIORITY);
    FrameRegisterKey(window, OS_KEY_ESCAPE);
    Log();
    bench.Key(OS_KEY_ESCAPE);
    EXPECT_EQ(Log(), "W presses 9, W releases 9") << "the uppermost window closes first";
    FrameDestroy(window);
    Log();

    u32 map[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, map);
    EXPECT_EQ(map[S], S);
    map[u32{'Q'}] = ACTION;
    FrameSetKeyRemap(OS_KEYS, map);
    FrameRegisterKey(b, ACTION, FRAME_KEY_PRIORITY);
    bench.Key(OsKey{'Q'});
    EXPECT_EQ(Log(), "B presses 150, B releases 150");
    u32 at = 0, key = 0;
    EXPECT_TRUE(FrameKeyRemapEnum(ACTION, &at, &key));
    EXPECT_EQ(key, u32{'Q'});
    EXPECT_FALSE(FrameKeyRemapEnum(ACTION, &at, &key));
}

// Any key can be given to any action. Letters are still for who writes; what writes nothing is for the action.
TEST_F(FrameInput, ActionsLeaveTheirKeysToText) {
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
    Log();
    bench.Key(OsKey{'P'});
    EXPECT_EQ(Log(), "A presses 80, A releases 80") << "else nobody could write it";
    bench.Key(OS_KEY_DELETE);
    EXPECT_EQ(Log(), "A presses 19, A releases 19") << "nor delete it";
    bench.Key(OS_KEY_PRINT_SCREEN);
    EXPECT_EQ(Log(), "B presses 150, B releases 150");

    FrameUnregisterKeys(b);
    FrameRegisterKey(b, ACTION, FRAME_KEY_ANY_MODIFIERS);
    bench.Press(THUMB);
    EXPECT_TRUE(FrameIsKeyDown(THUMB_KEY) && FrameOwnsKeyPress(b, ACTION) && !FrameOwnsKeyPress(a, ACTION));
    bench.Release(THUMB);
    EXPECT_FALSE(FrameIsKeyDown(THUMB_KEY) || FrameOwnsKeyPress(b, ACTION));
    EXPECT_EQ(Log(), "B presses 150, B releases 150");

    FrameSetFocus(FRAME_NONE);
    s_on[FrameMsgKeyDown::ID] = [&](const FrameMsg & msg) {
        modifiers = msg.Data<FrameMsgKeyDown>().key.modifiers;
    };
    bench.Key(OS_KEY_SHIFT);
    EXPECT_EQ(modifiers, 0u) << "it is the action's key, not held beside it";
    bench.KeyDown(OS_KEY_CTRL);
    bench.Key(OS_KEY_SHIFT);
    EXPECT_EQ(modifiers, FRAME_MODIFIER_CTRL);
    bench.KeyUp(OS_KEY_CTRL);
}

TEST_F(FrameInput, TextGoesWhereItsKeyWent) {
    FrameSetFocus(a);
    bench.Type(u"x");  // composed: no key is down
    FrameRegisterKey(b, OS_KEY_ENTER, FRAME_KEY_PRIORITY);
    bench.KeyDown(OS_KEY_ENTER);
    bench.Type(u"y");  // what Enter types is for b, not for the edit
    bench.KeyUp(OS_KEY_ENTER);
    bench.KeyDown(OsKey{'Z'});
    bench.Type(u"z");
    bench.KeyUp(OsKey{'Z'});
    EXPECT_EQ(Log(),
              "A focus, A types x, B presses 20, B releases 20, A presses 90, A types z, A releases 90");
    FrameRegisterChars(b);
    bench.Type(u"v");
    FrameUnregisterChars(b);
    bench.Type(u"w");
    EXPECT_EQ(Log(), "B types v, A types w");
}

TEST_F(FrameInput, ModalFramesKeepTheRestOut) {
    FrameSetFocus(a);
    FrameRegisterKey(b, 'K');
    const FrameId lower = Make(FRAME_ROOT, 'L', {0, 0, 50, 50}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    const FrameId inLower = Make(lower, 'I', {0, 0, 50, 50});
    bench.Step();
    FrameSetFocus(inLower);
    const FrameId upper = Make(FRAME_ROOT, 'U', {0, 0, 20, 20}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    bench.Step();
    EXPECT_EQ(Log(), "A focus, A blur, I focus, I blur");
    bench.Key(OsKey{'K'});
    bench.Click({250, 50});
    EXPECT_EQ(Log(), "");
    FrameRegisterKey(b, OS_KEY_PRINT_SCREEN, FRAME_KEY_DURING_MODAL);
    bench.Key(OS_KEY_PRINT_SCREEN);
    EXPECT_EQ(Log(), "B presses 16, B releases 16") << "a picture of the question";
    FrameDestroy(lower);  // the keys do not go below the upper one
    EXPECT_EQ(Log(), "I gone, L gone");
    EXPECT_EQ(FrameGetFocus(), FRAME_NONE);
    FrameDestroy(upper);
    EXPECT_EQ(Log(), "U gone, A focus");
    bench.Step();
    bench.Click({250, 50});
    EXPECT_EQ(Log(), "B over, B down 0, B up 0");

    const FrameId question = Make(FRAME_ROOT, 'Q', {0, 0, 50, 50}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    const FrameId answer = Make(question, 'Y', {0, 0, 20, 20});
    bench.Step();
    FrameSetFocus(answer);
    FrameSetFocus(b);  // what the answer leads to begins before the question has gone
    FrameDestroy(question);
    EXPECT_EQ(FrameGetFocus(), b);
}

// --- the mouse

TEST_F(FrameInput, PressesHoldTheMouse) {
    bench.Move({50, 50});
    bench.Press();
    bench.Move({250, 50});
    bench.Press(FRAME_BUTTON_RIGHT);
    bench.Release();
    bench.Release(FRAME_BUTTON_RIGHT);
    EXPECT_EQ(Log(), "A over, A down 0, A down 2, A up 0 outside, A up 2 outside, A out, B over");
    bench.DoubleClick({250, 50});
    EXPECT_EQ(Log(), "B down 0, B up 0, B down 0 twice, B up 0");

    bench.Wheel(2);
    FrameSetMouseFlags(b, FRAME_MOUSE_WHEEL, FRAME_MOUSE_NONE);
    bench.Wheel(-1);
    EXPECT_EQ(Log(), "B wheel -120");
    const FrameId window = Make(FRAME_ROOT, 'W', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    bench.Step();
    bench.Wheel(1);
    EXPECT_NE(Log().find("B wheel 120"), std::string::npos) << "the window before it has no use for that";
    FrameDestroy(window);
    bench.Step();
    Log();
    FrameEnable(b, false);
    bench.Click({250, 50});
    EXPECT_EQ(Log(), "B out");
    FrameEnable(b, true);
    bench.Press();
    FrameEnable(b, false);  // lets go
    bench.Release();
    EXPECT_EQ(Log(), "B over, B down 0, B up 0 outside, B out");
}

// Whoever holds one button gets the others, too, whatever has come between.
TEST_F(FrameInput, WhoHasOnePressHasTheNextOne) {
    const auto press = [&] {
        Log();
        bench.Press();
        bench.Release();
        return Log();
    };
    FrameSetMouseFlags(a, FRAME_MOUSE_RIGHT, FRAME_MOUSE_NONE);
    bench.Move({50, 50});
    bench.Press(FRAME_BUTTON_RIGHT);
    const FrameId box = Make(FRAME_ROOT, 'M', {400, 0, 500, 100}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    bench.Step();
    EXPECT_EQ(press(), "") << "below the box";
    FrameDestroy(box);
    bench.Step();
    EXPECT_EQ(press(), "A over, A down 0, A up 0");

    EXPECT_FALSE(FrameTakeOverMousePress(b, FRAME_BUTTON_RIGHT)) << "somebody has it";
    EXPECT_TRUE(FrameTakeOverMousePress(a, FRAME_BUTTON_RIGHT));
    FrameDestroy(a);
    EXPECT_FALSE(FrameTakeOverMousePress(b, FRAME_BUTTON_LEFT)) << "it is up";
    EXPECT_TRUE(FrameTakeOverMousePress(b, FRAME_BUTTON_RIGHT));
    EXPECT_EQ(press(), "B over, B down 0, B up 0 outside");
    bench.Release(FRAME_BUTTON_RIGHT);
    EXPECT_EQ(Log(), "B up 2 outside, B out");
}

// The buttons beyond the third are keys: who walks by one can click.
TEST_F(FrameInput, AHeldThumbButtonKeepsNoClicks) {
    constexpr auto THUMB = static_cast<FrameButton>(FRAME_BUTTONS);
    bench.Move({50, 50});
    bench.Press(THUMB);
    Log();
    bench.Click({250, 50});
    EXPECT_EQ(Log(), "A out, B over, B down 0, B up 0");
    bench.Release(THUMB);
}

TEST_F(FrameInput, MenusCloseWithAClickElsewhere) {
    const FrameId menu = Make(FRAME_ROOT, 'M', {400, 0, 500, 100}, FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP);
    const FrameId deeper = Make(menu, 'N', {0, 0, 50, 50}, FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP);
    bench.Step();
    bench.Key(OS_KEY_ESCAPE);
    EXPECT_FALSE(FrameIsValid(deeper));
    bench.Click({450, 50});
    EXPECT_TRUE(FrameIsValid(menu));
    Log();
    bench.Click({50, 50});
    EXPECT_EQ(Log(), "M out, A over, M gone, A down 0, A up 0");
}

TEST_F(FrameInput, MenusCloseWhenTheirPageIsScrolled) {
    const FrameId page = Make(FRAME_ROOT, 'P', {400, 0, 500, 100}), box = Make(page, 'X', {0, 0, 100, 20});
    FrameSetMouseFlags(page, FRAME_MOUSE_WHEEL, FRAME_MOUSE_NONE);
    const FrameId menu = Make(box, 'M', {0, 20, 100, 60}, FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP);
    bench.Step();
    const auto isOpenAfterWheelAt = [&](const Coord2f & point) {
        bench.Move(point);
        bench.Wheel(1);
        return FrameIsValid(menu);
    };
    EXPECT_TRUE(isOpenAfterWheelAt({450, 40})) << "over the menu";
    EXPECT_FALSE(isOpenAfterWheelAt({450, 80}));
}

// Many close windows so: what lies behind would be used by it.
TEST_F(FrameInput, ADoubleClickIsAllForOneFrame) {
    const FrameId window = Make(FRAME_ROOT, 'W', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    bench.Step();
    s_on[FrameMsgMouseUp::ID] = [=](const FrameMsg & msg) {
        if (msg.frame == window) FrameDestroy(window);
    };
    bench.DoubleClick({250, 50});
    EXPECT_EQ(Log(), "W over, W down 0, W up 0, W gone, B over");
    bench.Click({250, 50});
    EXPECT_EQ(Log(), "B down 0, B up 0");
    bool isOpen = false;
    s_on[FrameMsgMouseUp::ID] = [&](const FrameMsg &) {
        if (!std::exchange(isOpen, true)) Make(FRAME_ROOT, 'V', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    };
    bench.DoubleClick({250, 50});
    EXPECT_EQ(Log().find("V down"), std::string::npos) << "nor is what it opens";
    bench.Click({250, 50});
    EXPECT_NE(Log().find("V down"), std::string::npos);
}

TEST_F(FrameInput, WhatIsScrolledUnderThePointerIsNoticed) {
    const FrameId page = Make(FRAME_ROOT, 'P', {400, 0, 500, 100});
    Make(page, 'X', {0, 0, 100, 50});
    Make(page, 'Y', {0, 50, 100, 100});
    bench.Step();
    bench.Move({450, 48});
    EXPECT_EQ(Log(), "X over");
    FrameSetScrollOffset(page, {0, -5});
    bench.Step();
    EXPECT_EQ(Log(), "X out, Y over");
}

TEST_F(FrameInput, ThingsAreDragged) {
    FrameSetMouseFlags(b, FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    const auto start = [&](bool dropsAtPress) {
        FrameDragStart(a, {.type = 1, .data = "gold", .bytes = 5, .dropsAtPress = dropsAtPress});
        FrameDragImageCreate(0, NoteProc, nullptr, {10, 10}, {5, 5});
    };
    bench.Move({50, 50});
    bench.Press();
    start(false);
    Log();
    bench.Move({250, 50});
    EXPECT_EQ(FrameGetGeometry(FrameGetChild(FRAME_ROOT, FRAME_CHILD_DRAG_IMAGE)).position.x, 245);
    bench.Release();
    bench.Step();
    EXPECT_EQ(Log(), "B target, B gets gold, A dropped 3, \xFE gone, B left, A up 0 outside, A out, B over");

    // Over a window it does not reach what is behind, unless it is only taken away.
    const FrameId window = Make(FRAME_ROOT, 'W', {200, 0, 300, 100}, FRAME_STYLE_POPUP);
    for (const bool passesWindows : {false, true}) {
        bench.Move({50, 50});
        bench.Press();
        start(false);
        if (passesWindows) FrameDragIgnoreWindows();
        bench.Move({250, 50});
        Log();
        bench.Release();
        EXPECT_EQ(Log().find("B gets gold") != std::string::npos, passesWindows);
    }
    FrameDestroy(window);

    // The right button is for looking round, whatever hangs at the pointer.
    for (const bool dropsAtPress : {false, true}) {
        bench.Move({50, 50});
        if (!dropsAtPress) bench.Press();
        start(dropsAtPress);
        bench.Move({250, 50});
        Log();
        bench.Press(FRAME_BUTTON_RIGHT);
        bench.Release(FRAME_BUTTON_RIGHT);
        EXPECT_EQ(Log().find("dropped"), std::string::npos);
        dropsAtPress ? bench.Press() : bench.Release();
        EXPECT_NE(Log().find("B gets gold"), std::string::npos);
        if (dropsAtPress) bench.Release();
    }

    // What hangs at the pointer since both were down waits for a press of its own.
    bench.Move({50, 50});
    for (const FrameButton button : {FRAME_BUTTON_LEFT, FRAME_BUTTON_RIGHT}) bench.Press(button);
    start(true);
    bench.Move({250, 50});
    Log();
    for (const FrameButton button : {FRAME_BUTTON_RIGHT, FRAME_BUTTON_LEFT}) bench.Release(button);
    EXPECT_EQ(Log().find("gets"), std::string::npos);
    bench.Press();
    bench.Release();
    EXPECT_NE(Log().find("B gets gold"), std::string::npos);

    // The focus goes elsewhere while a button is held: nothing is dropped, and nothing clicked.
    const auto loseFocus = [&] {
        OsInputPostEvent({OS_INPUT_CAPTURE_LOST, 0, 0, 0, 0, nullptr});
        bench.Step();
        bench.Step();
    };
    bench.Move({50, 50});
    bench.Press();
    start(false);
    bench.Move({250, 50});
    Log();
    loseFocus();
    const std::string lost = Log();
    EXPECT_NE(lost.find("A dropped 0"), std::string::npos);
    EXPECT_EQ(lost.find("gets"), std::string::npos);
    bench.Press();
    loseFocus();
    EXPECT_EQ(Log(), "B down 0, B up 0 outside");

    start(true);
    bench.Move({50, 50});
    bench.Key(OS_KEY_ESCAPE);
    EXPECT_NE(Log().find("A dropped 0"), std::string::npos);
    start(true);
    bench.Move({250, 50});
    bench.Press();
    EXPECT_NE(Log().find("B gets gold, A dropped 3"), std::string::npos);
    start(false);
    s_on[FrameMsgDragEnd::ID] = [&](const FrameMsg &) { FrameDestroy(b); };
    FrameDragStart(b, {.type = 1});  // goes with the previous drag
    s_on.clear();
    bench.Step();
    Make(FRAME_ROOT, 'C', {200, 0, 300, 100});  // may lie where the dead one lay
    Log();
    FrameDragCancel();
    EXPECT_EQ(Log(), "");

    start(false);
    FrameDestroy(a);  // the source
    EXPECT_FALSE(FrameGetChild(FRAME_ROOT, FRAME_CHILD_DRAG_IMAGE));
}

// --- edges, titles, tips, timers

TEST_F(FrameInput, WindowsMoveAndSizeByTheirEdges) {
    const FrameId window = Make(FRAME_ROOT, 'W', {400, 400, 500, 500}, FRAME_STYLE_POPUP);
    const auto drag = [&](FrameElement edge, const Coord2f & by) {
        s_edge = edge;
        const FrameGeometry at = FrameGetGeometry(window);
        const Coord2f grip = {at.position.x + at.size.x - 5, at.position.y + 50};
        bench.Move(grip);
        bench.Press();
        bench.Move({grip.x + by.x, grip.y + by.y});
        OsInputPostEvent({OS_INPUT_MOUSE_LEAVE, 0, 0, 0, 0, nullptr});  // the hand may go on outside
        bench.Step();
        FrameMouseInvalidateHover();  // by something else on the screen
        bench.Step();
        bench.Release();
        bench.Step();
    };
    const auto expect = [&](const Rect2f & rect) {
        const FrameGeometry at = FrameGetGeometry(window);
        EXPECT_NEAR(at.position.x, rect.x0, 0.1f);
        EXPECT_NEAR(at.position.y, rect.y0, 0.1f);
        EXPECT_NEAR(at.position.x + at.size.x, rect.x1, 0.1f);
        EXPECT_NEAR(at.position.y + at.size.y, rect.y1, 0.1f);
    };
    bench.Step();
    drag(FRAME_ELEMENT_CAPTION, {3, 0});  // a hand that trembles
    EXPECT_EQ(Log(), "");
    expect({400, 400, 500, 500});
    drag(FRAME_ELEMENT_CAPTION, {20, -30});
    EXPECT_EQ(Log(), "W moves, W moved");
    expect({420, 370, 520, 470});
    drag(FRAME_ELEMENT_BOTTOM_RIGHT, {30, -10});
    EXPECT_EQ(Log(), "W resizes, W resized");
    expect({420, 360, 550, 470});
    drag(FRAME_ELEMENT_TOP_LEFT, {500, 40});  // the other edge stays
    expect({540, 360, 550, 510});
    FrameSetMinSize(window, {60, 0});
    FrameSetMaxSize(window, {200, 0});
    bench.Step();
    drag(FRAME_ELEMENT_RIGHT, {300, 0});
    expect({540, 360, 740, 510});
    drag(FRAME_ELEMENT_RIGHT, {-300, 0});
    expect({540, 360, 600, 510});
    drag(FRAME_ELEMENT_CAPTION, {5000, 5000});  // stays on the screen
    expect({964, 618, 1024, 768});

    Log();
    drag(FRAME_ELEMENT_CLOSE, {-200, 0});  // thought better of it
    EXPECT_TRUE(FrameIsValid(window));
    drag(FRAME_ELEMENT_CLOSE, {0, 0});
    EXPECT_FALSE(FrameIsValid(window));
}

TEST_F(FrameInput, TitlesAreRead) {
    EXPECT_STREQ(reinterpret_cast<const char *>(FrameGetTitle(a)), "");
    TextBuffer text;
    FrameSetTitle(a, TextEncode(TEXT_NONE));
    FrameSetHotkey(a, TextEncode(TEXT_NONE));
    bench.Step();
    EXPECT_EQ(FrameGetTitle(a)[0], 0);
}

static void TipProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) Note("tip %s", msg.Data<FrameMsgCreate>().param.As<char>());
    if (msg.id == FrameMsgDestroy::ID) Note("no tip");
    if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = {30, 10};
}

TEST_F(FrameInput, TipsFollowThePointer) {
    char text[] = "one";
    FrameSetTip(a, 0, TipProc, text, sizeof(text));
    FrameSetTip(b, 0, TipProc, "two", 4);
    text[0] = 'X';  // it was copied
    EXPECT_TRUE(FrameHasTip(a));
    bench.Move({50, 50});
    bench.Step();
    EXPECT_EQ(Log(), "tip one, A over");
    const FrameGeometry tip = FrameGetGeometry(FrameGetChild(FRAME_ROOT, FRAME_CHILD_TIP));
    EXPECT_EQ(tip.position, (Coord2f{100, 100}));
    EXPECT_EQ(tip.size, (Coord2f{30, 10}));
    FrameSetTip(a, 0, TipProc, "new", 4);
    EXPECT_EQ(Log(), "no tip, tip new");
    bench.Move({250, 50});
    EXPECT_EQ(Log(), "no tip, tip two, A out, B over");
    FrameClearTip(b);
    EXPECT_EQ(Log(), "no tip");
    EXPECT_FALSE(FrameHasTip(b));

    bench.Move({50, 50});
    Log();
    const auto leave = [&] {  // the window
        OsInputPostEvent({OS_INPUT_MOUSE_LEAVE, 0, 0, 0, 0, nullptr});
        for (u32 i = 0; i < 3; ++i) bench.Step();
    };
    leave();
    EXPECT_EQ(Log(), "A out, no tip");
    s_edge = FRAME_ELEMENT_CLOSE;
    bench.Move({295, 50});
    EXPECT_EQ(FrameGetElements(FrameFind(b)).hovered, FRAME_ELEMENT_CLOSE);
    leave();
    EXPECT_EQ(FrameGetElements(FrameFind(b)).hovered, FRAME_ELEMENT_NONE);
}

// Its words may come later than itself.
TEST_F(FrameInput, TipsHangWhereTheyBelongWhileTheyGrow) {
    static Coord2f s_size;
    s_size = {2, 2};
    FrameSetTip(b, 0, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = s_size;
    });
    FrameSetTipPlacement(b, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_RIGHT | FRAME_TIP_TOP);
    bench.Move({250, 50});
    bench.Step();
    const FrameId tip = FrameGetChild(FRAME_ROOT, FRAME_CHILD_TIP);
    EXPECT_EQ(FrameGetGeometry(tip).position, (Coord2f{198, 98}));
    s_size = {30, 10};
    FrameRecalcSize(tip);
    bench.Step();
    EXPECT_EQ(FrameGetGeometry(tip).position, (Coord2f{170, 90}));
}

// One that lies under the pointer takes nothing from whom it belongs to.
TEST_F(FrameInput, TipsLetThePointerThrough) {
    FrameSetTip(
        a, 0,
        [](const FrameMsg & msg) {
            TipProc(msg);
            if (msg.id == FrameMsgCreate::ID) Make(msg.frame, 'T', {0, 0, 30, 10});
        },
        "wide", 5);
    FrameSetTipPlacement(a, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
    Log();
    bench.Move({5, 5});
    for (u32 i = 0; i < 3; ++i) bench.Step();
    EXPECT_EQ(Log(), "tip wide, A over");
    bench.Click({5, 5});
    EXPECT_EQ(Log(), "A down 0, A up 0");
}

TEST_F(FrameInput, TimersFireOnce) {
    FrameSetTimer(a, 1, 0);
    FrameSetTimer(a, 2, 0.05f);
    FrameSetTimer(a, 2, 0.05f);
    FrameSetTimer(b, 3, 0.02f);
    FrameKillTimer(b, 3);
    s_on[FrameMsgTimer::ID] = [&](const FrameMsg & msg) {
        if (msg.Data<FrameMsgTimer>().code == 1)
            FrameSetTimer(msg.frame, 1, 0);  // waits for the next picture
    };
    bench.Step();
    EXPECT_EQ(Log(), "A timer 1");
    s_on.clear();
    bench.Step();
    bench.Step(30);
    EXPECT_EQ(Log(), "A timer 1, A timer 2") << "set anew, it is still one";
    EXPECT_VERIFY(FrameSetTimer(a, 1, -1));
}

TEST_F(FrameInput, TheDeviceShowsTheCursor) {
    const auto * device = static_cast<DxDeviceContext *>(HostWindowGetData(GrDeviceGetWindow(nullptr)));
    const u32 arrow = device->cursorTexture;
    EXPECT_NE(arrow, DDI_INVALID_ID);
    FrameSetCursor(a, FRAME_CURSOR_HAND);
    bench.Step();
    EXPECT_EQ(device->cursorTexture, arrow);
    bench.Move({50, 50});
    bench.Step();
    EXPECT_NE(device->cursorTexture, DDI_INVALID_ID);
    EXPECT_NE(device->cursorTexture, arrow);
    FrameShowCursor(false);
    bench.Step();
    EXPECT_EQ(device->cursorTexture, DDI_INVALID_ID);
    FrameShowCursor(true);
    bench.Move({600, 600});
    bench.Step();
    EXPECT_EQ(device->cursorTexture, arrow);
}

// Where the device has no cursor of its own, it is a model over everything.
TEST(FrameCursors, ShowThatOfTheFrameBelow) {
    constexpr u32 WHITE = 0xFFFFFFFF, RED = 0xFFFF0000, HARDWARE = 0x40, SIDE = 32;
    FrameHarness bench({640, 480}, FrameHarness::DRAWS);
    GrDeviceSetParam(nullptr, GR_MODE_HIDDEN, GR_METRIC_CAPS,
                     GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & ~HARDWARE);
    FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 0, FrameDefProc);  // black
    const FrameId frame = Make(FRAME_ROOT, 'A', {0, 0, 400, 300});
    const auto colorAt = [&](const Coord2f & point, const char * name) {  // just inside of the arrow's tip
        bench.Move(point);
        bench.Step();
        const Coord2f root = FrameGetGeometry(FRAME_ROOT).size;
        const u32 x = static_cast<u32>(point.x / root.x * 640) + 3;
        const u32 y = static_cast<u32>((1 - point.y / root.y) * 480) + 8;
        return bench.Picture(name)[y * 640 + x];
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
    EXPECT_EQ(colorAt({200, 200}, "cursor_missing"), WHITE) << "an arrow stands in for it";
    FrameClearCursor(frame);
    FrameShowCursor(false);
    FrameShowCursor(false);
    FrameShowCursor(true);
    EXPECT_NE(colorAt({200, 200}, "cursor_hidden"), WHITE);
}
