// A player in a town: walking, camera, targets and windows, operated by keyboard and mouse.
#include "testlib/player/town.h"
#include "engine/agent/agent.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclimove.h"
#include "qv/char/chclistat.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/item/itcli.h"
#include "qv/item/itclibook.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/book/bkparts.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmwindows.h"
#include <cmath>
#include <map>

class TownTest : public testing::Test {
protected:
    TownTest() { m_view = EnterTown(m_player); }

    static Coord3f GetPosition() { return AvGetPosition(CharCliAgentGetControlled()); }
    static f32 DistanceFrom(const Coord3f & from) {
        const Coord3f position = GetPosition();
        return std::hypot(position.x - from.x, position.y - from.y);
    }
    bool IsRunning() {
        m_player.Wait(300);
        const Coord3f at = GetPosition();
        m_player.Wait(300);
        return DistanceFrom(at) > 30;
    }
    static f32 GetCameraYaw() {
        const Coord3f look = CamGetLookDir();
        return std::atan2(look.y, look.x);
    }
    static f32 GetCameraDistance() {
        const Coord3f look = CamGetLookDir();
        return std::sqrt(MathDot3(look, look));
    }

    Player m_player;
    FrameId m_view;
};

TEST_F(TownTest, KeysMoveAndTurnCharacter) {
    std::map<u32, usize> colors;
    const std::vector<u32> picture = m_player.TakeScreenshot("town");
    for (const u32 pixel : picture) ++colors[pixel];
    EXPECT_GT(colors.size(), 5000u) << "the world must be visible";
    for (const auto & [color, pixels] : colors)
        EXPECT_LT(pixels, picture.size() / 10) << std::hex << color << " covers too much of the screen";
    Coord3f at = GetPosition();
    HoldKey(m_player, 'W', 1500);
    EXPECT_GT(DistanceFrom(at), 200) << "the speed is 235 units per second";
    m_player.Wait(500);
    at = GetPosition();
    m_player.Wait(1000);
    EXPECT_LT(DistanceFrom(at), 5) << "the character stops without a key";
    const f32 yaw = GetCameraYaw();
    HoldKey(m_player, 'A', 700);
    m_player.Wait(1000);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - yaw, 6.2831853f)), 0.5f)
        << "the camera turns with the character";
    at = GetPosition();
    m_player.PressKey('R');
    m_player.Wait(1500);
    EXPECT_GT(DistanceFrom(at), 150) << "auto-run";
    m_player.PressKey('S');
    m_player.Wait(500);
    at = GetPosition();
    m_player.Wait(500);
    EXPECT_LT(DistanceFrom(at), 5);
    m_player.TakeScreenshot("town_walked");

    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'W', 0, nullptr});
    m_player.Wait(300);
    OsInputPostEvent({OS_INPUT_ACTIVATE, 0, 0, 0, 0, nullptr});
    m_player.Wait(500);
    at = GetPosition();
    m_player.Wait(500);
    EXPECT_LT(DistanceFrom(at), 5) << "switching to another application releases the keys";
}

static void KeyDown(u32 key) { OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, key, 0, nullptr}); }
static void KeyUp(u32 key) { OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, key, 0, nullptr}); }

// Two keys for the same direction, double taps, and keys held across the chat, cinematics and a change of map.
TEST_F(TownTest, MovementFollowsHeldKeys) {
    KeyDown('W');
    KeyDown(OS_KEY_UP);
    EXPECT_TRUE(IsRunning());
    KeyUp('W');
    EXPECT_TRUE(IsRunning()) << "the arrow key is still held";
    KeyUp(OS_KEY_UP);
    EXPECT_FALSE(IsRunning());

    PrefSetFlag(PREF_FLAG_WALK_DOUBLE_TAP, true);
    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 512, 300, FRAME_BUTTON_RIGHT, 0, nullptr});
    HoldKey(m_player, 'S', 40);
    KeyDown('S');
    EXPECT_TRUE(IsRunning()) << "while the mouse steers, a double tap must not turn the character round";
    KeyUp('S');
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 512, 300, FRAME_BUTTON_RIGHT, 0, nullptr});
    m_player.Wait(300);
    for (const bool isDoubleTap : {true, false}) {
        HoldKey(m_player, 'W', 40);
        if (isDoubleTap) HoldKey(m_player, 'W', 40);
        EXPECT_EQ(IsRunning(), isDoubleTap) << "a double tap starts auto-run, a single tap ends it";
    }
    m_player.SetStepMs(100);
    for (u32 i = 0; i < 2; ++i) KeyDown('W'), KeyUp('W');
    EXPECT_TRUE(IsRunning()) << "also if both taps arrive in the same frame";
    m_player.SetStepMs(16);
    HoldKey(m_player, 'W', 40);
    EXPECT_FALSE(IsRunning());
    const f32 ahead = GetCameraYaw();
    for (u32 i = 0; i < 2; ++i) HoldKey(m_player, 'S', 40);
    m_player.Wait(1500);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - ahead, 6.2831853f)), 2.5f)
        << "a double tap backwards turns the character round";
    PrefSetFlag(PREF_FLAG_WALK_DOUBLE_TAP, false);

    KeyDown('W');
    EXPECT_TRUE(IsRunning());
    m_player.PressKey(OS_KEY_ENTER);
    m_player.Wait(100);
    KeyDown('S');  // typed in the chat, before W is released
    m_player.Wait(20);
    KeyUp('W');
    m_player.Wait(50);
    KeyUp('S');
    EXPECT_FALSE(IsRunning()) << "a key pressed in the chat does not move the character";
    m_player.PressKey(OS_KEY_ESCAPE);
    m_player.Wait(300);

    const f32 yaw = GetCameraYaw();
    m_player.SetStepMs(80);
    KeyDown('A');
    KeyUp('A');  // in the same frame
    m_player.Wait(800);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - yaw, 6.2831853f)), 0.05f)
        << "a tap turns the character slightly";

    KeyDown('W');
    EXPECT_TRUE(CommSendChat(u"/scene", 0));
    m_player.WaitUntil(CinematicCliIsRunning);
    m_player.Wait(500);
    EXPECT_FALSE(IsRunning()) << "no movement during a cinematic";
    m_player.Click("Skip");
    m_player.WaitUntil([] { return !CinematicCliIsRunning(); });
    EXPECT_TRUE(IsRunning());
    TravelTo(m_player, WILDS);
    EXPECT_TRUE(IsRunning()) << "the character continues to run on the next map";
    KeyUp('W');
    EXPECT_FALSE(IsRunning());
    KeyDown('S');
    TravelTo(m_player, TOWN);
    EXPECT_FALSE(IsRunning()) << "running backwards would lead through the portal again";
    KeyUp('S');
}

// Mouse buttons pressed during a cinematic, or held while changing maps, still work afterwards.
TEST_F(TownTest, MovementFollowsHeldMouseButtons) {
    const auto mouse = [&](u32 type, Coord2i pixel, FrameButton button = FRAME_BUTTON_LEFT) {
        OsInputPostEvent({type, pixel.x, pixel.y, button, 0, nullptr});
        m_player.Wait(20);
    };
    constexpr Coord2i GROUND = {512, 300};
    mouse(OS_INPUT_MOUSE_MOVE, GROUND);
    EXPECT_TRUE(CommSendChat(u"/scene", 0));
    m_player.WaitUntil(CinematicCliIsRunning);
    m_player.Wait(500);
    mouse(OS_INPUT_BUTTON_DOWN, GROUND, FRAME_BUTTON_RIGHT);
    EXPECT_TRUE(CinematicCliRequestSkip());
    m_player.WaitUntil([] { return !CinematicCliIsRunning(); });
    m_player.Wait(300);
    const f32 yaw = GetCameraYaw();
    for (u32 i = 0; i < 10; ++i) mouse(OS_INPUT_MOUSE_MOVE, {20, 0});
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - yaw, 6.2831853f)), 0.1f) << "the camera turns";
    mouse(OS_INPUT_BUTTON_DOWN, GROUND);
    EXPECT_TRUE(IsRunning());
    TravelTo(m_player, WILDS);
    EXPECT_TRUE(IsRunning());
    mouse(OS_INPUT_BUTTON_UP, GROUND);
    EXPECT_FALSE(IsRunning());
    mouse(OS_INPUT_BUTTON_DOWN, GROUND);
    EXPECT_TRUE(IsRunning()) << "the right button may still be held";
    mouse(OS_INPUT_BUTTON_UP, GROUND);
    mouse(OS_INPUT_BUTTON_UP, GROUND, FRAME_BUTTON_RIGHT);
    EXPECT_FALSE(IsRunning());
}

// Also while the chat has the focus: the click removes it.
TEST_F(TownTest, ClickDoesNotMoveWhileActionsAreSuppressed) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    const Coord3f at = GetPosition();
    for (const bool isSuppressed : {true, false}) {
        m_player.PressKey(OS_KEY_ENTER);
        m_player.WaitUntil([] { return FrameGetFocus() != FRAME_NONE; });
        if (isSuppressed) KeyDown(GmGetActionKey(CONST_KEY_SUPPRESS_ACTION));
        HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
        m_player.Wait(2000);
        EXPECT_EQ(DistanceFrom(at) < 5, isSuppressed);
        if (isSuppressed) KeyUp(GmGetActionKey(CONST_KEY_SUPPRESS_ACTION));
    }
}

TEST_F(TownTest, ClickMovesCharacterDespiteSlowFrame) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    const Coord3f at = GetPosition();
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
    EXPECT_GT(DistanceFrom(at), 40) << "the click must not count as a long press";
}

TEST_F(TownTest, ClickCountsShortlyBeforeKeyIsReleased) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    KeyDown('S');
    m_player.Wait(300);
    HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
    KeyUp('S');
    m_player.Wait(50);
    const Coord3f at = GetPosition();
    m_player.Wait(2000);
    EXPECT_GT(DistanceFrom(at), 40) << "releasing the key must not cancel the click";
}

TEST_F(TownTest, TurnSpeedIsIndependentOfFrameRate) {
    for (const u32 step : {33, 16, 7}) {
        m_player.SetStepMs(step);
        f32 turned = 0;
        OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'A', 0, nullptr});
        for (u32 passed = 0; passed < 1000; passed += step) {
            const Coord2f before = CharCliGetControlledFacing();
            m_player.StepFrame();
            const Coord2f after = CharCliGetControlledFacing();
            turned +=
                std::atan2(before.x * after.y - before.y * after.x, before.x * after.x + before.y * after.y);
        }
        OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'A', 0, nullptr});
        m_player.Wait(500);
        EXPECT_NEAR(turned, 2.0943952f, 0.15f) << step;
    }
}

// Obstacles deflect the character, but must not turn the camera.
TEST_F(TownTest, CharacterMovesInCameraDirection) {
    const auto getMoveYaw = [] {
        const Coord2f velocity = AgentGetVelocity(CharCliAgentGetControlled());
        return std::atan2(velocity.y, velocity.x);
    };
    const auto angleBetween = [](f32 from, f32 to) { return std::remainder(to - from, 6.2831853f); };
    const f32 yaw = GetCameraYaw();
    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'W', 0, nullptr});
    for (u32 quarter = 0; quarter < 12; ++quarter) {
        m_player.Wait(250);
        ASSERT_NEAR(angleBetween(yaw, GetCameraYaw()), 0, 0.05f) << quarter;
    }
    OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'W', 0, nullptr});
    m_player.Wait(1000);
    EXPECT_NEAR(angleBetween(yaw, GetCameraYaw()), 0, 0.05f) << "also after the character has stopped";

    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'S', 0, nullptr});
    m_player.Wait(300);
    DragMouse(m_player, {640, 300}, {300, 0}, FRAME_BUTTON_RIGHT);
    m_player.Wait(300);
    EXPECT_GT(std::abs(angleBetween(yaw, GetCameraYaw())), 0.2f) << "the right button steers the character";
    EXPECT_NEAR(std::abs(angleBetween(getMoveYaw(), GetCameraYaw())), 3.14159265f, 0.1f);
    OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'S', 0, nullptr});
}

TEST_F(TownTest, FirstLevelUpOpensDeckBuilder) {
    TravelTo(m_player, WILDS);
    ASSERT_TRUE(CommSendChat(u"/experience 1700", 0));
    m_player.WaitUntil([] { return CharCliStatGet(CHAR_STAT_LEVEL) == 2; });
    m_player.WaitUntil([] { return GmViewGetWindow(GameView(), GM_WINDOW_DECK_BUILDER) != FRAME_NONE; });
}

TEST_F(TownTest, DoubleClickDoesNotCloseWhatItOpened) {
    m_player.DoubleClick("SkillBar");
    m_player.Wait(300);
    EXPECT_TRUE(GmViewGetWindow(m_view, GM_WINDOW_DECK_BUILDER));
    m_player.Click("SkillBar");
    m_player.Wait(300);

    const DialogOpened talk = {CharCliAgentGetControlled(),
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"This water is older than the quay."}})};
    const auto press = [&](u32 isDouble) {
        OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 560, 620, FRAME_BUTTON_LEFT, isDouble, nullptr});
        OsInputPostEvent({OS_INPUT_BUTTON_UP, 560, 620, FRAME_BUTTON_LEFT, 0, nullptr});
        m_player.Wait(100);
    };
    press(false);
    ASSERT_TRUE(GmViewOpenWindow(m_view, GM_WINDOW_TALK, &talk));  // the answer of an NPC to the first click
    press(true);
    EXPECT_TRUE(GmViewGetWindow(m_view, GM_WINDOW_TALK));
    press(false);
    EXPECT_FALSE(GmViewGetWindow(m_view, GM_WINDOW_TALK));
}

TEST_F(TownTest, SkillKeyExplainsThatCombatIsImpossible) {
    m_player.PressKey('1');
    m_player.WaitUntil([&] { return m_player.CanSee("You cannot fight here."); });
}

TEST_F(TownTest, AgentBehindWindowIsNotHovered) {
    constexpr f32 LEFT = 300, RIGHT = 724, TOP = 150, BOTTOM = 500;  // an area without windows
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents) {
        Coord3f middle = AvGetPosition(agent);
        middle.z -= AvGetHeight(agent) / 2;
        GrTransformPoints(GR_TRANSFORM_VIEW, false, 1, &middle);
        GrTransformPoints(GR_TRANSFORM_CAMERA, false, 1, &middle);
        const Coord2f pixel = {512 * (1 + middle.x / middle.z), 384 * (1 - middle.y / middle.z)};
        if (middle.z <= 0 || pixel.x < LEFT || pixel.x > RIGHT || pixel.y < TOP || pixel.y > BOTTOM) continue;
        OsInputPostEvent(
            {OS_INPUT_MOUSE_MOVE, static_cast<i32>(pixel.x), static_cast<i32>(pixel.y), 0, 0, nullptr});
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

TEST_F(TownTest, KeysSelectTargetsAndToggleWindows) {
    m_player.PressKey('V');
    const u32 nearest = AvSelectGetManualTarget();
    m_player.PressKey('V');
    EXPECT_TRUE(nearest && AvSelectGetManualTarget() == nearest);
    m_player.PressKey(OS_KEY_TAB);
    const u32 first = AvSelectGetManualTarget();
    m_player.PressKey(OS_KEY_TAB);
    EXPECT_TRUE(first && AvSelectGetManualTarget() != first) << "selects the next target";
    m_player.PressKey(OS_KEY_TAB, FRAME_MODIFIER_SHIFT);
    EXPECT_EQ(AvSelectGetManualTarget(), first);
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
    const auto isOverlapping = [](FrameId a, FrameId b) {
        const FrameGeometry x = FrameGetGeometry(a), y = FrameGetGeometry(b);
        const auto doOverlap = [](f32 p, f32 width, f32 q, f32 otherWidth) {
            return std::fmin(p + width, q + otherWidth) > std::fmax(p, q);
        };
        return doOverlap(x.position.x, x.size.x, y.position.x, y.size.x) &&
               doOverlap(x.position.y, x.size.y, y.position.y, y.size.y);
    };
    const auto check = [&](const char * picture, std::vector<std::string> names) {
        SCOPED_TRACE(picture);
        m_player.Wait(500);
        m_player.TakeScreenshot(picture);
        names.insert(names.end(), {"Party", "Chat"});
        for (const std::string & a : names)
            for (const std::string & b : names)
                if (a < b) EXPECT_FALSE(isOverlapping(m_player.Find(a), m_player.Find(b))) << a << ", " << b;
    };
    const auto press = [&](std::initializer_list<u32> actions) {
        for (const u32 action : actions) m_player.PressKey(GmGetActionKey(action));
    };
    press({CONST_KEY_OPEN_INVENTORY, CONST_KEY_OPEN_ALL_BAGS});
    check("town_bags", {"Inventory", "InvAggregate"});
    ASSERT_TRUE(CommSendChat(u"/merchant 0", 0));
    m_player.WaitForFrame("Vendor");
    check("town_merchant", {"Inventory", "InvAggregate", "Vendor"});
    m_player.PressKey(OS_KEY_ESCAPE);
    press({CONST_KEY_OPEN_ALL_BAGS, CONST_KEY_OPEN_SKILLS});
    check("town_skills", {"Inventory", "DeckBuilder"});
    press({CONST_KEY_OPEN_SKILLS, CONST_KEY_OPEN_QUESTS});
    const DialogOpened talk = {CharCliAgentGetControlled(),
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"This water is older than the quay."}})};
    ASSERT_TRUE(GmViewOpenWindow(m_view, GM_WINDOW_TALK, &talk));
    check("town_talk", {"Inventory", "Quest", "NPCInteract"});
    press({CONST_KEY_OPEN_QUESTS});

    // Books are items in the bags.
    const auto book = [] {
        for (const u32 item : ItemCliGetBagItems(BAG_BACKPACK))
            if (item && ItemCliGetBook(item) != ITEM_BOOKS) return item;
        return 0u;
    };
    EXPECT_TRUE(CommSendChat(u"/books", 0));
    m_player.WaitUntil([=] { return book() != 0; });
    FrameBroadcast(BookOpened{book(), 0});
    m_player.WaitForFrame("Book");
    check("town_book", {"Inventory", "Book"});
}

// The camera must stay between the character and a house, instead of above its roof.
TEST_F(TownTest, HousesBlockCamera) {
    constexpr Coord2f HOUSE = {-540, 150};
    constexpr f32 HEAD = 70 + 66, BESIDE = 110, FAR = 400, PITCHES[] = {0, 0.2f, 0.4f, 0.6f};
    for (u32 i = 0; i < 16; ++i)
        for (const f32 pitch : PITCHES) {
            const f32 turn = static_cast<f32>(i) * 0.3926991f, x = std::cos(turn), y = std::sin(turn);
            const Coord3f head = {HOUSE.x + BESIDE * x, HOUSE.y + BESIDE * y, -HEAD};
            const Coord3f eye = {head.x - FAR * x, head.y - FAR * y, head.z - FAR * std::tan(pitch)};
            f32 fraction = 1;
            EXPECT_TRUE(MapQueryLineOfSight(head, eye, MAP_OBSTACLE_SIGHT, &fraction)) << i << " " << pitch;
            EXPECT_LT(fraction * FAR, BESIDE) << i << " " << pitch;
        }
}

TEST_F(TownTest, MouseRotatesZoomsAndMoves) {
    HoldKey(m_player, 'D', 750);  // faces open ground
    m_player.Wait(1500);
    const f32 yaw = GetCameraYaw(), previousDistance = GetCameraDistance();
    DragMouse(m_player, {512, 300}, {400, 0}, FRAME_BUTTON_RIGHT);
    m_player.Wait(500);
    EXPECT_GT(std::abs(std::remainder(GetCameraYaw() - yaw, 6.2831853f)), 0.3f) << "the camera turns";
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

    Coord3f at = GetPosition();
    HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
    m_player.Wait(1500);
    EXPECT_GT(DistanceFrom(at), 30) << "the character moves to the clicked point";
    m_player.Wait(1500);
    at = GetPosition();
    HoldMouseButton(m_player, {520, 300}, FRAME_BUTTON_LEFT, 2500);
    EXPECT_GT(DistanceFrom(at), 150) << "the character follows the cursor";
    m_player.Wait(500);
    at = GetPosition();
    m_player.Wait(500);
    EXPECT_LT(DistanceFrom(at), 5);

    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 520, 300, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(1500);
    EXPECT_TRUE(CamGetMode(CAM_MODE_CURSOR_MOVE));
    FrameBroadcast(MoveInputSuspended{});  // for example, an attack by a key
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 520, 300, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(100);
    EXPECT_FALSE(CamGetMode(CAM_MODE_CURSOR_MOVE)) << "the mouse wheel zooms again";
}
