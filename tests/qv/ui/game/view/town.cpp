// A player in a town: walking, camera, targets and windows, operated by keyboard and mouse.
#include "testlib/player/town.h"
#include "engine/agent/agent.h"
#include "engine/frame/frameint.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclimove.h"
#include "qv/char/chclistat.h"
#include "qv/char/chclivendor.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/item/itcli.h"
#include "qv/item/itclibook.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/agenttext/attexts.h"
#include "qv/ui/game/book/bkparts.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uitext.h"
#include "sandbox/peer/game/gameworld.h"
#include <cmath>
#include <map>

class TownTest : public testing::Test {
protected:
    TownTest() { m_view = EnterTown(m_player); }

    static Coord3f GetPosition() { return AvGetPosition(CharCliAgentGetControlled()); }
    static f32 GetDistanceFrom(const Coord3f & startPosition) {
        const Coord3f position = GetPosition();
        return std::hypot(position.x - startPosition.x, position.y - startPosition.y);
    }
    bool IsRunning() {
        m_player.Wait(300);
        const Coord3f startPosition = GetPosition();
        m_player.Wait(300);
        return GetDistanceFrom(startPosition) > 30;
    }
    static f32 GetCameraYaw() {
        const Coord3f lookDir = CamGetLookDir();
        return std::atan2(lookDir.y, lookDir.x);
    }
    static f32 GetCameraDistance() {
        const Coord3f lookDir = CamGetLookDir();
        return std::sqrt(MathDot3(lookDir, lookDir));
    }

    void ExpectNoOverlap(const std::string & screenshot, const std::vector<std::string> & windowNames) {
        SCOPED_TRACE(screenshot);
        m_player.Wait(500);
        m_player.TakeScreenshot(screenshot);
        for (const std::string & first : windowNames) {
            EXPECT_TRUE(m_player.Find(first)) << first;
            for (const std::string & second : windowNames)
                if (first < second)
                    EXPECT_FALSE(AreOverlapping(m_player.Find(first), m_player.Find(second)))
                        << first << ", " << second;
        }
    }

    Player m_player;
    FrameId m_view;

private:
    static bool AreOverlapping(FrameId first, FrameId second) {
        const FrameGeometry firstGeometry = FrameGetGeometry(first),
                            secondGeometry = FrameGetGeometry(second);
        const auto doRangesOverlap = [](f32 start, f32 length, f32 otherStart, f32 otherLength) {
            return std::fmin(start + length, otherStart + otherLength) > std::fmax(start, otherStart);
        };
        return doRangesOverlap(firstGeometry.position.x, firstGeometry.size.x, secondGeometry.position.x,
                               secondGeometry.size.x) &&
               doRangesOverlap(firstGeometry.position.y, firstGeometry.size.y, secondGeometry.position.y,
                               secondGeometry.size.y);
    }
};

TEST_F(TownTest, KeysMoveAndTurnCharacter) {
    std::map<u32, usize> pixelsByColor;
    const std::vector<u32> screenshot = m_player.TakeScreenshot("town");
    for (const u32 pixel : screenshot) ++pixelsByColor[pixel];
    EXPECT_GT(pixelsByColor.size(), 5000u) << "the world must be visible";
    for (const auto & [color, pixels] : pixelsByColor)
        EXPECT_LT(pixels, screenshot.size() / 10) << std::hex << color << " covers too much of the screen";
    Coord3f startPosition = GetPosition();
    HoldKey(m_player, 'W', 1500);
    EXPECT_GT(GetDistanceFrom(startPosition), 200) << "the speed is 235 units per second";
    m_player.Wait(500);
    startPosition = GetPosition();
    m_player.Wait(1000);
    EXPECT_LT(GetDistanceFrom(startPosition), 5) << "the character stops without a key";
    const f32 previousYaw = GetCameraYaw();
    HoldKey(m_player, 'A', 700);
    m_player.Wait(1000);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - previousYaw, 6.2831853f)), 0.5f)
        << "the camera turns with the character";
    startPosition = GetPosition();
    m_player.PressKey('R');
    m_player.Wait(1500);
    EXPECT_GT(GetDistanceFrom(startPosition), 150) << "auto-run";
    m_player.PressKey('S');
    m_player.Wait(500);
    startPosition = GetPosition();
    m_player.Wait(500);
    EXPECT_LT(GetDistanceFrom(startPosition), 5);
    m_player.TakeScreenshot("town_walked");

    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'W', 0, nullptr});
    m_player.Wait(300);
    OsInputPostEvent({OS_INPUT_ACTIVATE, 0, 0, 0, 0, nullptr});
    m_player.Wait(500);
    startPosition = GetPosition();
    m_player.Wait(500);
    EXPECT_LT(GetDistanceFrom(startPosition), 5) << "switching to another application releases the keys";
}

TEST_F(TownTest, TargetIsBelowMatchScores) {
    EXPECT_TRUE(CommSendChat(u"/scores", 0));
    m_player.WaitUntil([&] { return m_player.CanSee("Lanterns"); });
    m_player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FRIEND));
    const FrameId target = m_player.WaitForFrame("Target");
    m_player.Wait(300);
    m_player.TakeScreenshot("town_scores");
    const FrameId scoreBox = FrameGetParent(m_player.Find("Lanterns"));
    EXPECT_LE(FrameFind(target)->outer.y1, FrameFind(scoreBox)->outer.y0);
}

static void PressKeyDown(u32 key) { OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, key, 0, nullptr}); }
static void ReleaseKey(u32 key) { OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, key, 0, nullptr}); }

// Two keys for the same direction, double taps, and keys held across the chat, cinematics and a change of map.
TEST_F(TownTest, MovementFollowsHeldKeys) {
    PressKeyDown('W');
    PressKeyDown(OS_KEY_UP);
    EXPECT_TRUE(IsRunning());
    ReleaseKey('W');
    EXPECT_TRUE(IsRunning()) << "the arrow key is still held";
    ReleaseKey(OS_KEY_UP);
    EXPECT_FALSE(IsRunning());

    PrefSetFlag(PREF_FLAG_WALK_DOUBLE_TAP, true);
    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 512, 300, FRAME_BUTTON_RIGHT, 0, nullptr});
    HoldKey(m_player, 'S', 40);
    PressKeyDown('S');
    EXPECT_TRUE(IsRunning()) << "while the mouse steers, a double tap must not turn the character round";
    ReleaseKey('S');
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 512, 300, FRAME_BUTTON_RIGHT, 0, nullptr});
    m_player.Wait(300);
    for (const bool isDoubleTap : {true, false}) {
        HoldKey(m_player, 'W', 40);
        if (isDoubleTap) HoldKey(m_player, 'W', 40);
        EXPECT_EQ(IsRunning(), isDoubleTap) << "a double tap starts auto-run, a single tap ends it";
    }
    m_player.SetStepMs(100);
    for (u32 i = 0; i < 2; ++i) PressKeyDown('W'), ReleaseKey('W');
    EXPECT_TRUE(IsRunning()) << "also if both taps arrive in the same frame";
    m_player.SetStepMs(16);
    HoldKey(m_player, 'W', 40);
    EXPECT_FALSE(IsRunning());
    const f32 previousYaw = GetCameraYaw();
    for (u32 i = 0; i < 2; ++i) HoldKey(m_player, 'S', 40);
    m_player.Wait(1500);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - previousYaw, 6.2831853f)), 2.5f)
        << "a double tap backwards turns the character round";
    PrefSetFlag(PREF_FLAG_WALK_DOUBLE_TAP, false);

    PressKeyDown('W');
    EXPECT_TRUE(IsRunning());
    m_player.PressKey(OS_KEY_ENTER);
    m_player.Wait(100);
    PressKeyDown('S');  // typed in the chat, before W is released
    m_player.Wait(20);
    ReleaseKey('W');
    m_player.Wait(50);
    ReleaseKey('S');
    EXPECT_FALSE(IsRunning()) << "a key pressed in the chat does not move the character";
    m_player.PressKey(OS_KEY_ESCAPE);
    m_player.Wait(300);

    const f32 oldYaw = GetCameraYaw();
    m_player.SetStepMs(80);
    PressKeyDown('A');
    ReleaseKey('A');  // in the same frame
    m_player.Wait(800);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - oldYaw, 6.2831853f)), 0.05f)
        << "a tap turns the character slightly";

    PressKeyDown('W');
    EXPECT_TRUE(CommSendChat(u"/scene", 0));
    m_player.WaitUntil(CinematicCliIsRunning);
    m_player.Wait(500);
    EXPECT_FALSE(IsRunning()) << "no movement during a cinematic";
    m_player.Click("Skip");
    m_player.WaitUntil([] { return !CinematicCliIsRunning(); });
    EXPECT_TRUE(IsRunning());
    TravelTo(m_player, WILDS);
    EXPECT_TRUE(IsRunning()) << "the character continues to run on the next map";
    ReleaseKey('W');
    EXPECT_FALSE(IsRunning());
    PressKeyDown('S');
    TravelTo(m_player, TOWN);
    EXPECT_FALSE(IsRunning()) << "running backwards would lead through the portal again";
    ReleaseKey('S');
}

// Mouse buttons pressed during a cinematic, or held while changing maps, still work afterwards.
TEST_F(TownTest, MovementFollowsHeldMouseButtons) {
    const auto postMouseEvent = [&](u32 type, Coord2i pixel, FrameButton button = FRAME_BUTTON_LEFT) {
        OsInputPostEvent({type, pixel.x, pixel.y, button, 0, nullptr});
        m_player.Wait(20);
    };
    constexpr Coord2i GROUND_PIXEL = {512, 300};
    postMouseEvent(OS_INPUT_MOUSE_MOVE, GROUND_PIXEL);
    EXPECT_TRUE(CommSendChat(u"/scene", 0));
    m_player.WaitUntil(CinematicCliIsRunning);
    m_player.Wait(500);
    postMouseEvent(OS_INPUT_BUTTON_DOWN, GROUND_PIXEL, FRAME_BUTTON_RIGHT);
    EXPECT_TRUE(CinematicCliRequestSkip());
    m_player.WaitUntil([] { return !CinematicCliIsRunning(); });
    m_player.Wait(300);
    const f32 previousYaw = GetCameraYaw();
    for (u32 i = 0; i < 10; ++i) postMouseEvent(OS_INPUT_MOUSE_MOVE, {20, 0});
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - previousYaw, 6.2831853f)), 0.1f) << "the camera turns";
    postMouseEvent(OS_INPUT_BUTTON_DOWN, GROUND_PIXEL);
    EXPECT_TRUE(IsRunning());
    TravelTo(m_player, WILDS);
    EXPECT_TRUE(IsRunning());
    postMouseEvent(OS_INPUT_BUTTON_UP, GROUND_PIXEL);
    EXPECT_FALSE(IsRunning());
    postMouseEvent(OS_INPUT_BUTTON_DOWN, GROUND_PIXEL);
    EXPECT_TRUE(IsRunning()) << "the right button may still be held";
    postMouseEvent(OS_INPUT_BUTTON_UP, GROUND_PIXEL);
    postMouseEvent(OS_INPUT_BUTTON_UP, GROUND_PIXEL, FRAME_BUTTON_RIGHT);
    EXPECT_FALSE(IsRunning());
}

// Also while the chat has the focus: the click removes it.
TEST_F(TownTest, ClickDoesNotMoveWhileActionsAreSuppressed) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    const Coord3f startPosition = GetPosition();
    for (const bool isSuppressed : {true, false}) {
        m_player.PressKey(OS_KEY_ENTER);
        m_player.WaitUntil([] { return FrameGetFocus() != FRAME_NONE; });
        if (isSuppressed) PressKeyDown(GmGetActionKey(CONST_KEY_SUPPRESS_ACTION));
        HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
        m_player.Wait(2000);
        EXPECT_EQ(GetDistanceFrom(startPosition) < 5, isSuppressed);
        if (isSuppressed) ReleaseKey(GmGetActionKey(CONST_KEY_SUPPRESS_ACTION));
    }
}

TEST_F(TownTest, ClickMovesCharacterDespiteSlowFrame) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    const Coord3f startPosition = GetPosition();
    OsInputPostEvent({OS_INPUT_MOUSE_MOVE, 560, 620, 0, 0, nullptr});
    m_player.Wait(20);
    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 560, 620, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.StepFrame();
    m_player.SetStepMs(1000);
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 560, 620, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.StepFrame();
    m_player.SetStepMs(16);
    EXPECT_FALSE(CamGetMode(CAM_MODE_CURSOR_MOVE));
    m_player.Wait(2000);
    EXPECT_GT(GetDistanceFrom(startPosition), 40) << "the click must not count as a long press";
}

TEST_F(TownTest, ClickCountsShortlyBeforeKeyIsReleased) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    PressKeyDown('S');
    m_player.Wait(300);
    HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
    ReleaseKey('S');
    m_player.Wait(50);
    const Coord3f startPosition = GetPosition();
    m_player.Wait(2000);
    EXPECT_GT(GetDistanceFrom(startPosition), 40) << "releasing the key must not cancel the click";
}

TEST_F(TownTest, TurnSpeedIsIndependentOfFrameRate) {
    for (const u32 stepMs : {33, 16, 7}) {
        m_player.SetStepMs(stepMs);
        f32 turnedAngle = 0;
        OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'A', 0, nullptr});
        for (u32 elapsedMs = 0; elapsedMs < 1000; elapsedMs += stepMs) {
            const Coord2f previousFacing = CharCliGetControlledFacing();
            m_player.StepFrame();
            const Coord2f facing = CharCliGetControlledFacing();
            turnedAngle += std::atan2(previousFacing.x * facing.y - previousFacing.y * facing.x,
                                      previousFacing.x * facing.x + previousFacing.y * facing.y);
        }
        OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'A', 0, nullptr});
        m_player.Wait(500);
        EXPECT_NEAR(turnedAngle, 2.0943952f, 0.15f) << stepMs;
    }
}

// Obstacles deflect the character, but must not turn the camera.
TEST_F(TownTest, CharacterMovesInCameraDirection) {
    const auto getMoveYaw = [] {
        const Coord2f velocity = AgentGetVelocity(CharCliAgentGetControlled());
        return std::atan2(velocity.y, velocity.x);
    };
    const auto getAngleBetween = [](f32 from, f32 to) { return std::remainder(to - from, 6.2831853f); };
    const f32 initialYaw = GetCameraYaw();
    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'W', 0, nullptr});
    for (u32 quarter = 0; quarter < 12; ++quarter) {
        m_player.Wait(250);
        ASSERT_NEAR(getAngleBetween(initialYaw, GetCameraYaw()), 0, 0.05f) << quarter;
    }
    OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'W', 0, nullptr});
    m_player.Wait(1000);
    EXPECT_NEAR(getAngleBetween(initialYaw, GetCameraYaw()), 0, 0.05f)
        << "also after the character has stopped";

    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'S', 0, nullptr});
    m_player.Wait(300);
    DragMouse(m_player, {640, 300}, {300, 0}, FRAME_BUTTON_RIGHT);
    m_player.Wait(300);
    EXPECT_GT(std::abs(getAngleBetween(initialYaw, GetCameraYaw())), 0.2f)
        << "the right button steers the character";
    EXPECT_NEAR(std::abs(getAngleBetween(getMoveYaw(), GetCameraYaw())), 3.14159265f, 0.1f);
    OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'S', 0, nullptr});

    for (const u32 key : {'A', 'W'}) {
        m_player.Wait(1000);
        const f32 cameraYaw = GetCameraYaw();
        CharCliSetFacing({-std::cos(cameraYaw), -std::sin(cameraYaw)});
        PressKeyDown(key);
        m_player.Wait(50);
        const Coord2f facing = CharCliGetControlledFacing();
        ReleaseKey(key);
        const bool facesCameraDirection =
            std::abs(getAngleBetween(cameraYaw, std::atan2(facing.y, facing.x))) < 1;
        EXPECT_EQ(facesCameraDirection, key == 'W') << "only turning starts in the character's own direction";
    }
}

TEST_F(TownTest, FirstLevelUpOpensDeckBuilder) {
    TravelTo(m_player, WILDS);
    ASSERT_TRUE(CommSendChat(u"/experience 1700", 0));
    m_player.WaitUntil([] { return CharCliStatGet(CHAR_STAT_LEVEL) == 2; });
    m_player.WaitUntil([] { return GmViewGetWindow(GameView(), GM_WINDOW_DECK_BUILDER) != FRAME_NONE; });
    m_player.Wait(500);
    m_player.TakeScreenshot("wilds_level_up");
    constexpr f32 CHARACTER_WIDTH = 56;
    const FrameGeometry window = FrameGetGeometry(GmViewGetWindow(GameView(), GM_WINDOW_DECK_BUILDER));
    EXPECT_GE(window.position.x, (window.parentSize.x + CHARACTER_WIDTH) / 2)
        << "must not hide the character, because foes may be near";
}

TEST_F(TownTest, DoubleClickDoesNotCloseWhatItOpened) {
    m_player.DoubleClick("SkillBar");
    m_player.Wait(300);
    EXPECT_TRUE(GmViewGetWindow(m_view, GM_WINDOW_DECK_BUILDER));
    m_player.Click("SkillBar");
    m_player.Wait(300);

    const DialogOpened dialog = {
        CharCliAgentGetControlled(),
        TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"This water is older than the quay."}})};
    const auto clickGround = [&](u32 isDoubleClick) {
        OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 560, 620, FRAME_BUTTON_LEFT, isDoubleClick, nullptr});
        OsInputPostEvent({OS_INPUT_BUTTON_UP, 560, 620, FRAME_BUTTON_LEFT, 0, nullptr});
        m_player.Wait(100);
    };
    clickGround(false);
    ASSERT_TRUE(
        GmViewOpenWindow(m_view, GM_WINDOW_TALK, &dialog));  // the answer of an NPC to the first click
    clickGround(true);
    EXPECT_TRUE(GmViewGetWindow(m_view, GM_WINDOW_TALK));
    clickGround(false);
    EXPECT_FALSE(GmViewGetWindow(m_view, GM_WINDOW_TALK));
}

static bool IsInViewWithoutWindows(const Coord2i & pixel) {
    constexpr i32 LEFT = 300, RIGHT = 724, TOP = 150, BOTTOM = 500;
    return pixel.x >= LEFT && pixel.x <= RIGHT && pixel.y >= TOP && pixel.y <= BOTTOM;
}
// Finds the pixel in the middle of the agent's body. Returns false if it is outside of the part without windows.
static bool FindBodyPixel(u32 agent, Coord2i * pixel) {
    Coord3f middle = AvGetPosition(agent);
    middle.z -= AvGetHeight(agent) / 2;
    GrTransformPoints(GR_TRANSFORM_VIEW, GR_FORWARD, 1, &middle);
    GrTransformPoints(GR_TRANSFORM_CAMERA, GR_FORWARD, 1, &middle);
    if (middle.z <= 0) return false;
    *pixel = {static_cast<i32>(512 * (1 + middle.x / middle.z)),
              static_cast<i32>(384 * (1 - middle.y / middle.z))};
    return IsInViewWithoutWindows(*pixel);
}

TEST_F(TownTest, ClickSelectsPersonInFrontOfName) {
    constexpr u32 AGENT_MASK = 0xFFFFFF;  // in the child codes of name plates
    constexpr i32 SCREEN_HEIGHT = 768, BODY_WIDTH = 60;
    const auto getDistance = [](u32 agent) { return GetDistanceFrom(AvGetPosition(agent)); };
    Coord2i pixel;
    const auto isNameOfFartherAgentAtPixel = [&](u32 agent) {
        return FindFrame(AtNamePlateProc, [&](FrameId plate) {
            const FrameGeometry rect = FrameGetGeometry(plate);
            const f32 x = static_cast<f32>(pixel.x) - rect.position.x,
                      y = static_cast<f32>(SCREEN_HEIGHT - pixel.y) - rect.position.y;
            return FrameIsShown(plate) && x > 0 && x < rect.size.x && y > 0 && y < rect.size.y &&
                   getDistance(FrameGetChildId(plate) & AGENT_MASK) > getDistance(agent) + 50;
        });
    };
    const auto findPersonInFrontOfName = [&] {
        TArray<u32> agents;
        AvEnumAgents(AV_TYPE_CHAR, &agents);
        std::sort(agents.begin(), agents.end(),
                  [&](u32 a, u32 b) { return getDistance(a) < getDistance(b); });
        std::vector<i32> nearerBodies;  // which may hide the next ones
        for (const u32 agent : agents) {
            if (!FindBodyPixel(agent, &pixel)) continue;
            const bool isHidden =
                std::ranges::any_of(nearerBodies, [&](i32 x) { return std::abs(x - pixel.x) < BODY_WIDTH; });
            if (!isHidden && AvFilter(agent, AvAllegianceMask(CHAR_NEUTRAL)) &&
                isNameOfFartherAgentAtPixel(agent))
                return agent;
            nearerBodies.push_back(pixel.x);
        }
        return 0u;
    };
    PrefSetFlag(PREF_FLAG_PLATES_OF_OTHERS, true);
    u32 agentInFront = 0;
    m_player.WaitUntil(
        [&] { return (agentInFront = findPersonInFrontOfName()) != 0; });  // people walk around
    OsInputPostEvent({OS_INPUT_MOUSE_MOVE, pixel.x, pixel.y, 0, 0, nullptr});
    m_player.Wait(50);
    EXPECT_EQ(AvSelectGetHover(), agentInFront);
    m_player.TakeScreenshot("view_name_behind");
    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, pixel.x, pixel.y, FRAME_BUTTON_LEFT, 0, nullptr});
    OsInputPostEvent({OS_INPUT_BUTTON_UP, pixel.x, pixel.y, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(100);
    EXPECT_EQ(AvSelectGetManualTarget(), agentInFront);
}

// In Hollow Quay's crowd, names that appear around the cursor would push away the one that the player points at.
TEST_F(TownTest, OtherNamesStayUnchangedWhileCursorIsOnName) {
    constexpr i32 SCREEN_HEIGHT = 768, GAP = 12;
    const auto getNames = [] {
        std::vector<u32> names;
        FindFrame(AtNamePlateProc, [&](FrameId plate) {
            if (FrameIsShown(plate)) names.push_back(FrameGetChildId(plate));
            return false;
        });
        return names;
    };
    const auto sendMouse = [&](u32 type, const Coord2i & pixel) {
        OsInputPostEvent({type, pixel.x, pixel.y, FRAME_BUTTON_RIGHT, 0, nullptr});
        m_player.Wait(200);
    };
    m_player.Servers().Run([&] {
        const GamePlayer * const player = m_player.Servers().Game().FindPlayer(u"Sorrel Vane");
        for (auto & [id, agent] : GameGetWorld(*player->instance).agents) agent.canWander = false;
    });
    m_player.Wait(3000);  // until everybody stands
    u32 checkedNames = 0;
    for (const u32 name : getNames()) {
        const FrameId plate =
            FindFrame(AtNamePlateProc, [&](FrameId frame) { return FrameGetChildId(frame) == name; });
        if (!plate) continue;
        const FrameGeometry rect = FrameGetGeometry(plate);
        const Coord2i middle = {static_cast<i32>(rect.position.x + rect.size.x / 2),
                                SCREEN_HEIGHT - static_cast<i32>(rect.position.y + rect.size.y / 2)};
        if (!IsInViewWithoutWindows(middle)) continue;
        sendMouse(OS_INPUT_MOUSE_MOVE, {middle.x, middle.y + static_cast<i32>(rect.size.y / 2) + GAP});
        const std::vector<u32> names = getNames();
        sendMouse(OS_INPUT_MOUSE_MOVE, middle);
        EXPECT_EQ(getNames(), names) << "on the name";
        sendMouse(OS_INPUT_BUTTON_DOWN, middle);
        sendMouse(OS_INPUT_BUTTON_UP, middle);
        EXPECT_EQ(getNames(), names) << "after a button was pressed there";
        ++checkedNames;
    }
    EXPECT_GT(checkedNames, 1u);
}

TEST_F(TownTest, AgentBehindWindowIsNotHovered) {
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents) {
        Coord2i pixel;
        if (!FindBodyPixel(agent, &pixel)) continue;
        OsInputPostEvent({OS_INPUT_MOUSE_MOVE, pixel.x, pixel.y, 0, 0, nullptr});
        m_player.Wait(500);
        if (AvSelectGetHover()) break;
    }
    ASSERT_TRUE(AvSelectGetHover());
    m_player.Hover("SkillBar");
    m_player.Wait(500);
    EXPECT_FALSE(AvSelectGetHover());
}

// An automatic target only shows its name, since its tip would cover the player's character.
TEST_F(TownTest, OnlyManualTargetIsHighlighted) {
    constexpr u32 SEMICOLON = 0x0E;
    const auto isItem = [](u32 agent) { return AvGetType(agent) == AV_TYPE_ITEM; };
    ASSERT_TRUE(CommSendChat(u"/gold 20", 0));
    m_player.WaitUntil([] { return CharCliDropGold(10); });
    m_player.WaitUntil([&] { return isItem(AvSelectGetAutoTarget()); });
    EXPECT_FALSE(isItem(AvSelectGetHover()));
    m_player.PressKey(SEMICOLON);
    EXPECT_TRUE(isItem(AvSelectGetHover()));
}

TEST_F(TownTest, OptionShowsNamesAfterArrival) {
    PrefSetFlag(PREF_FLAG_PLATES_OF_OTHERS, true);
    TravelTo(m_player, WILDS);
    TravelTo(m_player, TOWN);
    u32 nameCount = 0;
    FindFrame(AtNamePlateProc, [&](FrameId) { return ++nameCount, false; });
    EXPECT_GT(nameCount, 10u) << "without the option, only a few people nearby have names";
}

TEST_F(TownTest, KeysSelectTargetsAndToggleWindows) {
    m_player.PressKey('V');
    const u32 nearestTarget = AvSelectGetManualTarget();
    m_player.PressKey('V');
    EXPECT_TRUE(nearestTarget && AvSelectGetManualTarget() == nearestTarget);
    m_player.PressKey(OS_KEY_TAB);
    const u32 firstTarget = AvSelectGetManualTarget();
    m_player.PressKey(OS_KEY_TAB);
    EXPECT_TRUE(firstTarget && AvSelectGetManualTarget() != firstTarget) << "selects the next target";
    m_player.PressKey(OS_KEY_TAB, FRAME_MODIFIER_SHIFT);
    EXPECT_EQ(AvSelectGetManualTarget(), firstTarget);
    m_player.PressKey('I');
    m_player.Wait(500);
    EXPECT_TRUE(GmViewGetWindow(m_view, GM_WINDOW_INVENTORY));
    m_player.TakeScreenshot("town_windows");
    m_player.PressKey('I');
    m_player.Wait(100);
    EXPECT_FALSE(GmViewGetWindow(m_view, GM_WINDOW_INVENTORY));
    m_player.PressKey('I');
    FrameBroadcast(PartySearchToggle{});
    EXPECT_EQ(TravelTo(m_player, WILDS), GameView());
    EXPECT_TRUE(GmViewGetWindow(GameView(), GM_WINDOW_INVENTORY))
        << "open windows are reopened on the next map";
    m_player.TakeScreenshot("wilds");
    TravelTo(m_player, TOWN);
    EXPECT_TRUE(GmViewGetWindow(GameView(), GM_WINDOW_PARTY_SEARCH))
        << "reopened, since it is available again";
}

// At a common resolution, with default placements.
TEST_F(TownTest, WindowsThatAreUsedTogetherDoNotOverlap) {
    m_player.Resize({1280, 800});
    const auto expectNoOverlap = [&](const char * name, std::vector<std::string> windowNames) {
        windowNames.insert(windowNames.end(), {"Party", "Chat"});
        ExpectNoOverlap(name, windowNames);
    };
    const auto pressActionKeys = [&](std::initializer_list<u32> actions) {
        for (const u32 action : actions) m_player.PressKey(GmGetActionKey(action));
    };
    pressActionKeys({CONST_KEY_OPEN_INVENTORY, CONST_KEY_OPEN_ALL_BAGS});
    expectNoOverlap("town_bags", {"Inventory", "InvAggregate"});
    ASSERT_TRUE(CommSendChat(u"/merchant 0", 0));
    m_player.WaitForFrame("Vendor");
    expectNoOverlap("town_merchant", {"Inventory", "InvAggregate", "Vendor"});
    m_player.PressKey(OS_KEY_ESCAPE);
    pressActionKeys({CONST_KEY_OPEN_ALL_BAGS, CONST_KEY_OPEN_SKILLS});
    expectNoOverlap("town_skills", {"Inventory", "DeckBuilder"});
    pressActionKeys({CONST_KEY_OPEN_INVENTORY, CONST_KEY_OPEN_ATTRIBUTES});
    expectNoOverlap("town_character", {"DeckBuilder", "Attributes"});
    pressActionKeys({CONST_KEY_OPEN_SKILLS, CONST_KEY_OPEN_ATTRIBUTES, CONST_KEY_OPEN_FRIENDS,
                     CONST_KEY_OPEN_GUILD, CONST_KEY_OPEN_QUESTS});
    expectNoOverlap("town_social", {"Friends", "Guild", "Quest"});
    pressActionKeys({CONST_KEY_OPEN_FRIENDS, CONST_KEY_OPEN_GUILD, CONST_KEY_OPEN_INVENTORY});
    const DialogOpened dialog = {
        CharCliAgentGetControlled(),
        TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"This water is older than the quay."}})};
    ASSERT_TRUE(GmViewOpenWindow(m_view, GM_WINDOW_TALK, &dialog));
    expectNoOverlap("town_talk", {"Inventory", "Quest", "NPCInteract"});
    pressActionKeys({CONST_KEY_OPEN_QUESTS});

    // Books are items in the bags.
    const auto findBook = [] {
        for (const u32 item : ItemCliGetBagItems(BAG_BACKPACK))
            if (item && ItemCliGetBook(item) != ITEM_BOOKS) return item;
        return 0u;
    };
    EXPECT_TRUE(CommSendChat(u"/books", 0));
    m_player.WaitUntil([=] { return findBook() != 0; });
    FrameBroadcast(BookOpened{findBook(), 0});
    m_player.WaitForFrame("Book");
    expectNoOverlap("town_book", {"Inventory", "Book"});
}

// The placement of the party window is saved in towns, and also used in explorable areas.
TEST_F(TownTest, WindowsDoNotCoverDisplaysInWilds) {
    m_player.Resize({1280, 800});
    m_player.Wait(300);
    const FrameId party = m_player.Find("Party");
    const f32 previousX = FrameGetGeometry(party).position.x;
    constexpr i32 TITLE_BAR_X = 120, TITLE_BAR_Y = 52;
    for (const auto & [type, offset] : {std::pair{OS_INPUT_MOUSE_MOVE, 0},
                                        {OS_INPUT_BUTTON_DOWN, 0},
                                        {OS_INPUT_MOUSE_MOVE, 30},
                                        {OS_INPUT_BUTTON_UP, 30}}) {
        OsInputPostEvent({type, TITLE_BAR_X + offset, TITLE_BAR_Y, FRAME_BUTTON_LEFT, 0, nullptr});
        m_player.Wait(50);
    }
    EXPECT_NE(FrameGetGeometry(party).position.x, previousX);
    TravelTo(m_player, WILDS);
    for (const char16_t * command : {u"/buff 2504", u"/buff 3401"}) EXPECT_TRUE(CommSendChat(command, 0));
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_SKILLS));
    constexpr i32 NORMAL_SIZE = 0, LARGE_SIZE = 1, LARGEST_SIZE = 2;
    const auto setInterfaceSize = [](i32 size) {
        PrefSetEnum(PREF_ENUM_UI_SCALE, size);
        UiTextFitScreen();
    };
    for (const i32 size : {NORMAL_SIZE, LARGE_SIZE}) {
        setInterfaceSize(size);
        ExpectNoOverlap("wilds_displays_" + std::to_string(size),
                        {"Party", "Effects", "Chat", "SkillBar", "StatHealth", "StatEnergy", "DeckBuilder"});
    }

    m_player.Resize({1024, 768});  // the initial size of the game's window
    for (const i32 size : {NORMAL_SIZE, LARGE_SIZE, LARGEST_SIZE}) {
        setInterfaceSize(size);
        ExpectNoOverlap("wilds_effects_" + std::to_string(size),
                        {"Effects", "SkillUpkeep", "SkillBar", "StatHealth", "StatEnergy"});
    }
}

TEST_F(TownTest, DialogueAndFactionWindowLeaveSpeakerVisible) {
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    const auto isOnLeftHalf = [&](GmWindow window) {
        m_player.Wait(100);
        const FrameGeometry geometry = FrameGetGeometry(GmViewGetWindow(m_view, window));
        GmViewCloseWindow(m_view, window);
        return geometry.position.x + geometry.size.x / 2 < geometry.parentSize.x / 2;
    };
    u32 countOnLeft = 0, countOnRight = 0;
    for (const u32 agent : agents) {
        const Coord2f position = AgentGetPosition(agent);
        FrameBroadcast(DialogOpened{
            agent, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"This water is older than the quay."}})});
        const bool isDialogueOnLeft = isOnLeftHalf(GM_WINDOW_TALK);
        const ServiceOffer offer = {
            .service = SERVICE_GUILD_FACTION, .agent = agent, .price = 0, .isNew = true};
        FrameBroadcast(ServiceOffered{&offer});
        const bool isFactionWindowOnLeft = isOnLeftHalf(GM_WINDOW_FACTION_VENDOR);
        if (AgentGetPosition(agent) != position) continue;  // may have walked to the other side
        EXPECT_EQ(isFactionWindowOnLeft, isDialogueOnLeft) << agent;
        ++(isDialogueOnLeft ? countOnLeft : countOnRight);
    }
    EXPECT_GT(countOnLeft, 0u);
    EXPECT_GT(countOnRight, 0u);
}

// Next to a house, the camera would otherwise move into the character's head.
TEST_F(TownTest, HousesDoNotBlockCamera) {
    constexpr Coord2f HOUSE = {-540, 150};
    constexpr f32 HEAD_HEIGHT = 70 + 66, HOUSE_DISTANCE = 110, CAMERA_DISTANCE = 200,
                  PITCHES[] = {0, 0.2f, 0.4f, 0.6f};
    for (u32 i = 0; i < 16; ++i)
        for (const f32 pitch : PITCHES) {
            const f32 angle = static_cast<f32>(i) * 0.3926991f, x = std::cos(angle), y = std::sin(angle);
            const Coord3f head = {HOUSE.x + HOUSE_DISTANCE * x, HOUSE.y + HOUSE_DISTANCE * y, -HEAD_HEIGHT};
            const Coord3f eye = {head.x - CAMERA_DISTANCE * x, head.y - CAMERA_DISTANCE * y,
                                 head.z - CAMERA_DISTANCE * std::tan(pitch)};
            f32 fraction = 1;
            EXPECT_FALSE(MapQueryLineOfSight(head, eye, MAP_OBSTACLE_SIGHT, &fraction)) << i << " " << pitch;
        }
}

TEST_F(TownTest, MouseRotatesZoomsAndMoves) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    const f32 previousYaw = GetCameraYaw(), previousDistance = GetCameraDistance();
    DragMouse(m_player, {512, 300}, {400, 0}, FRAME_BUTTON_RIGHT);
    m_player.Wait(500);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - previousYaw, 6.2831853f)), 0.3f) << "the camera turns";
    TurnWheel(m_player, 2);
    m_player.Wait(500);
    EXPECT_LT(GetCameraDistance(), previousDistance - 100);
    m_player.TakeScreenshot("town_near");
    TurnWheel(m_player, 10);
    m_player.Wait(1000);
    EXPECT_LT(GetCameraDistance(), 10) << "first person";
    m_player.TakeScreenshot("town_first_person");
    TurnWheel(m_player, -3);
    m_player.Wait(1000);
    EXPECT_GT(GetCameraDistance(), 20) << "first person has ended";
    TurnWheel(m_player, -3);

    Coord3f startPosition = GetPosition();
    HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
    m_player.Wait(1500);
    EXPECT_GT(GetDistanceFrom(startPosition), 30) << "the character moves to the clicked point";
    m_player.Wait(1500);
    startPosition = GetPosition();
    HoldMouseButton(m_player, {520, 300}, FRAME_BUTTON_LEFT, 2500);
    EXPECT_GT(GetDistanceFrom(startPosition), 150) << "the character follows the cursor";
    m_player.Wait(500);
    startPosition = GetPosition();
    m_player.Wait(500);
    EXPECT_LT(GetDistanceFrom(startPosition), 5);

    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 520, 300, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(1500);
    EXPECT_TRUE(CamGetMode(CAM_MODE_CURSOR_MOVE));
    FrameBroadcast(MoveInputSuspended{});  // for example, an attack by a key
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 520, 300, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(100);
    EXPECT_FALSE(CamGetMode(CAM_MODE_CURSOR_MOVE)) << "the mouse wheel zooms again";
}
