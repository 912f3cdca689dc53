// A player in the town: he walks, looks around and chooses with real keys and the real mouse.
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

class Town : public testing::Test {
protected:
    Town() { m_view = EnterTown(m_player); }

    static Coord3f Own() { return AvGetPosition(CharCliAgentGetControlled()); }
    static f32 From(const Coord3f & from) {
        const Coord3f now = Own();
        return std::hypot(now.x - from.x, now.y - from.y);
    }
    bool IsRunning() {
        m_player.Wait(300);
        const Coord3f at = Own();
        m_player.Wait(300);
        return From(at) > 30;
    }
    static f32 Yaw() {
        const Coord3f look = CamGetLookDir();
        return std::atan2(look.y, look.x);
    }
    static f32 Distance() {
        const Coord3f look = CamGetLookDir();
        return std::sqrt(MathDot3(look, look));
    }

    Player m_player;
    FrameId m_view;
};

TEST_F(Town, IsWalkedThroughByKeys) {
    std::map<u32, usize> colors;
    const std::vector<u32> picture = m_player.TakeScreenshot("town");
    for (const u32 pixel : picture) ++colors[pixel];
    EXPECT_GT(colors.size(), 5000u) << "there is a world behind the windows";
    for (const auto & [color, pixels] : colors)
        EXPECT_LT(pixels, picture.size() / 10) << std::hex << color << " covers it";
    Coord3f at = Own();
    HoldKey(m_player, 'W', 1500);
    EXPECT_GT(From(at), 200) << "at 235 units a second";
    m_player.Wait(500);
    at = Own();
    m_player.Wait(1000);
    EXPECT_LT(From(at), 5) << "he stands when no key is down";
    const f32 yaw = Yaw();
    HoldKey(m_player, 'A', 700);
    m_player.Wait(1000);
    EXPECT_GT(std::abs(std::remainder(Yaw() - yaw, 6.2831853f)), 0.5f) << "the camera turns with him";
    at = Own();
    m_player.PressKey('R');
    m_player.Wait(1500);
    EXPECT_GT(From(at), 150) << "he runs on by himself";
    m_player.PressKey('S');
    m_player.Wait(500);
    at = Own();
    m_player.Wait(500);
    EXPECT_LT(From(at), 5);
    m_player.TakeScreenshot("town_walked");

    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'W', 0, nullptr});
    m_player.Wait(300);
    OsInputPostEvent({OS_INPUT_ACTIVATE, 0, 0, 0, 0, nullptr});
    m_player.Wait(500);
    at = Own();
    m_player.Wait(500);
    EXPECT_LT(From(at), 5) << "who looks at another window leaves nobody running";
}

static void Down(u32 key) { OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, key, 0, nullptr}); }
static void Up(u32 key) { OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, key, 0, nullptr}); }

// Two keys for one step, opposite ones, and those that went down in the chat.
TEST_F(Town, IsWalkedThroughByTheKeysThatAreHeld) {
    Down('W');
    Down(OS_KEY_UP);
    EXPECT_TRUE(IsRunning());
    Up('W');
    EXPECT_TRUE(IsRunning()) << "the arrow is still down";
    Up(OS_KEY_UP);
    EXPECT_FALSE(IsRunning());

    PrefSetFlag(PREF_FLAG_WALK_DOUBLE_TAP, true);
    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 512, 300, FRAME_BUTTON_RIGHT, 0, nullptr});
    HoldKey(m_player, 'S', 40);
    Down('S');
    EXPECT_TRUE(IsRunning()) << "who steers by the mouse does not turn round: he steps back each time";
    Up('S');
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 512, 300, FRAME_BUTTON_RIGHT, 0, nullptr});
    m_player.Wait(300);
    for (const bool runsOn : {true, false}) {
        HoldKey(m_player, 'W', 40);
        if (runsOn) HoldKey(m_player, 'W', 40);
        EXPECT_EQ(IsRunning(), runsOn) << "twice: he runs on; once more: he stands";
    }
    m_player.SetStepMs(100);
    for (u32 i = 0; i < 2; ++i) Down('W'), Up('W');
    EXPECT_TRUE(IsRunning()) << "also when both fall into one picture";
    m_player.SetStepMs(16);
    HoldKey(m_player, 'W', 40);
    EXPECT_FALSE(IsRunning());
    const f32 ahead = Yaw();
    for (u32 i = 0; i < 2; ++i) HoldKey(m_player, 'S', 40);
    m_player.Wait(1500);
    EXPECT_GT(std::abs(std::remainder(Yaw() - ahead, 6.2831853f)), 2.5f) << "he has turned round";
    PrefSetFlag(PREF_FLAG_WALK_DOUBLE_TAP, false);

    Down('W');
    EXPECT_TRUE(IsRunning());
    m_player.PressKey(OS_KEY_ENTER);
    m_player.Wait(100);
    Down('S');  // "sorry", by somebody who writes fast
    m_player.Wait(20);
    Up('W');
    m_player.Wait(50);
    Up('S');
    EXPECT_FALSE(IsRunning()) << "S was a letter";
    m_player.PressKey(OS_KEY_ESCAPE);
    m_player.Wait(300);

    const f32 yaw = Yaw();
    m_player.SetStepMs(80);
    Down('A');
    Up('A');  // within one picture
    m_player.Wait(800);
    EXPECT_GT(std::abs(std::remainder(Yaw() - yaw, 6.2831853f)), 0.05f) << "a tap turns him a little";

    Down('W');
    EXPECT_TRUE(CommSendChat(u"/scene", 0));
    m_player.WaitUntil(CinematicCliIsRunning);
    m_player.Wait(500);
    EXPECT_FALSE(IsRunning()) << "he does not run out of a film";
    m_player.Click("Skip");
    m_player.WaitUntil([] { return !CinematicCliIsRunning(); });
    EXPECT_TRUE(IsRunning());
    TravelTo(m_player, WILDS);
    EXPECT_TRUE(IsRunning()) << "on behind the gate, too";
    Up('W');
    EXPECT_FALSE(IsRunning());
    Down('S');
    TravelTo(m_player, TOWN);
    EXPECT_FALSE(IsRunning()) << "he would be outside again";
    Up('S');
}

// ... and by the mouse: who presses a button in a film, or brings both through a gate, goes on by them.
TEST_F(Town, IsWalkedThroughByTheButtonsThatAreHeld) {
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
    const f32 yaw = Yaw();
    for (u32 i = 0; i < 10; ++i) mouse(OS_INPUT_MOUSE_MOVE, {20, 0});
    EXPECT_GT(std::abs(std::remainder(Yaw() - yaw, 6.2831853f)), 0.1f) << "he looks round";
    mouse(OS_INPUT_BUTTON_DOWN, GROUND);
    EXPECT_TRUE(IsRunning());
    TravelTo(m_player, WILDS);
    EXPECT_TRUE(IsRunning());
    mouse(OS_INPUT_BUTTON_UP, GROUND);
    EXPECT_FALSE(IsRunning());
    mouse(OS_INPUT_BUTTON_DOWN, GROUND);
    EXPECT_TRUE(IsRunning()) << "he need not let go of the other one";
    mouse(OS_INPUT_BUTTON_UP, GROUND);
    mouse(OS_INPUT_BUTTON_UP, GROUND, FRAME_BUTTON_RIGHT);
    EXPECT_FALSE(IsRunning());
}

// Also while the keys are the chat's: the click takes them out of it.
TEST_F(Town, IsNotWalkedThroughByClicksThatOnlyChoose) {
    HoldKey(m_player, 'D', 750);  // to where there is room
    m_player.Wait(1500);
    const Coord3f at = Own();
    for (const bool onlyChooses : {true, false}) {
        m_player.PressKey(OS_KEY_ENTER);
        m_player.WaitUntil([] { return FrameGetFocus() != FRAME_NONE; });
        if (onlyChooses) Down(GmGetActionKey(CONST_KEY_SUPPRESS_ACTION));
        HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
        m_player.Wait(2000);
        EXPECT_EQ(From(at) < 5, onlyChooses);
        if (onlyChooses) Up(GmGetActionKey(CONST_KEY_SUPPRESS_ACTION));
    }
}

// The picture behind a click may take a second: he has let go long before.
TEST_F(Town, IsWalkedThroughByClicksHoweverLongAPictureTakes) {
    HoldKey(m_player, 'D', 750);  // to where there is room
    m_player.Wait(1500);
    const Coord3f at = Own();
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
    EXPECT_GT(From(at), 40) << "he goes there";
}

TEST_F(Town, IsWalkedThroughByWhoClicksBeforeHeLetsGoOfTheKeys) {
    HoldKey(m_player, 'D', 750);  // to where there is room
    m_player.Wait(1500);
    Down('S');
    m_player.Wait(300);
    HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
    Up('S');
    m_player.Wait(50);
    const Coord3f at = Own();
    m_player.Wait(2000);
    EXPECT_GT(From(at), 40) << "he goes where he was sent";
}

TEST_F(Town, TurnsUnderHimAsFastHoweverManyPicturesThereAre) {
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

// The well, stalls and houses are in his way: he slides along them, and goes on where the view looks.
TEST_F(Town, GoesWhereTheViewLooks) {
    const auto going = [] {
        const Coord2f way = AgentGetVelocity(CharCliAgentGetControlled());
        return std::atan2(way.y, way.x);
    };
    const auto turn = [](f32 from, f32 to) { return std::remainder(to - from, 6.2831853f); };
    const f32 yaw = Yaw();
    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'W', 0, nullptr});
    for (u32 quarter = 0; quarter < 12; ++quarter) {
        m_player.Wait(250);
        ASSERT_NEAR(turn(yaw, Yaw()), 0, 0.05f) << quarter;
    }
    OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'W', 0, nullptr});
    m_player.Wait(1000);
    EXPECT_NEAR(turn(yaw, Yaw()), 0, 0.05f) << "nor does it turn when he stands";

    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'S', 0, nullptr});
    m_player.Wait(300);
    DragMouse(m_player, {640, 300}, {300, 0}, FRAME_BUTTON_RIGHT);
    m_player.Wait(300);
    EXPECT_GT(std::abs(turn(yaw, Yaw())), 0.2f) << "the right button steers him while he goes";
    EXPECT_NEAR(std::abs(turn(going(), Yaw())), 3.14159265f, 0.1f);
    OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, 'S', 0, nullptr});
}

TEST_F(Town, ShowsWhatTheFirstLevelsTeach) {
    TravelTo(m_player, WILDS);
    ASSERT_TRUE(CommSendChat(u"/experience 1700", 0));
    m_player.WaitUntil([] { return CharCliStatGet(CHAR_STAT_LEVEL) == 2; });
    m_player.WaitUntil([] { return GmViewGetWindow(GameView(), GM_WINDOW_DECK_BUILDER) != FRAME_NONE; });
}

// The second half undoes nothing that the first one has done.
TEST_F(Town, GivesOnceWhatIsClickedTwice) {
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
    ASSERT_TRUE(
        GmViewOpenWindow(m_view, GM_WINDOW_TALK, &talk));  // he was beside him, and was answered at once
    press(true);
    EXPECT_TRUE(GmViewGetWindow(m_view, GM_WINDOW_TALK));
    press(false);
    EXPECT_FALSE(GmViewGetWindow(m_view, GM_WINDOW_TALK));
}

TEST_F(Town, SaysWhyNoSkillIsUsedThere) {
    m_player.PressKey('1');
    m_player.WaitUntil([&] { return m_player.CanSee("You cannot fight here."); });
}

// Who stands behind a window is not what the pointer on it is about.
TEST_F(Town, SinglesOutNobodyBehindAWindow) {
    constexpr f32 LEFT = 300, RIGHT = 724, TOP = 150, BOTTOM = 500;  // no window lies there
    TArray<u32> people;
    AvEnumAgents(AV_TYPE_CHAR, &people);
    for (const u32 agent : people) {
        Coord3f breast = AvGetPosition(agent);
        breast.z -= AvGetHeight(agent) / 2;
        GrTransformPoints(GR_TRANSFORM_VIEW, false, 1, &breast);
        GrTransformPoints(GR_TRANSFORM_CAMERA, false, 1, &breast);
        const Coord2f at = {512 * (1 + breast.x / breast.z), 384 * (1 - breast.y / breast.z)};
        if (breast.z <= 0 || at.x < LEFT || at.x > RIGHT || at.y < TOP || at.y > BOTTOM) continue;
        OsInputPostEvent(
            {OS_INPUT_MOUSE_MOVE, static_cast<i32>(at.x), static_cast<i32>(at.y), 0, 0, nullptr});
        m_player.Wait(500);
        if (AvSelectGetHover()) break;
    }
    ASSERT_TRUE(AvSelectGetHover());
    m_player.Hover("SkillBar");
    m_player.Wait(500);
    EXPECT_FALSE(AvSelectGetHover());
}

// What is taken for him has its name alone: a tip would lie over him.
TEST_F(Town, SinglesOutWhatHeHasChosenByKeys) {
    constexpr u32 SEMICOLON = 0x0E;
    const auto isFind = [](u32 agent) { return AvGetType(agent) == AV_TYPE_ITEM; };
    ASSERT_TRUE(CommSendChat(u"/gold 20", 0));
    m_player.WaitUntil([] { return CharCliDropGold(10); });
    m_player.WaitUntil([&] { return isFind(AvSelectGetAutoTarget()); });
    EXPECT_FALSE(isFind(AvSelectGetHover()));
    m_player.PressKey(SEMICOLON);
    EXPECT_TRUE(isFind(AvSelectGetHover()));
}

TEST_F(Town, LetsWindowsOpenByKeys) {
    m_player.PressKey('V');
    const u32 nearest = AvSelectGetManualTarget();
    m_player.PressKey('V');
    EXPECT_TRUE(nearest && AvSelectGetManualTarget() == nearest);
    m_player.PressKey(OS_KEY_TAB);
    const u32 first = AvSelectGetManualTarget();
    m_player.PressKey(OS_KEY_TAB);
    EXPECT_TRUE(first && AvSelectGetManualTarget() != first) << "from one to the next";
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
    EXPECT_TRUE(GmViewGetWindow(GameView(), GM_WINDOW_INVENTORY)) << "it is open again on the next map";
    m_player.TakeScreenshot("wilds");
    TravelTo(m_player, TOWN);
    EXPECT_TRUE(GmViewGetWindow(GameView(), GM_WINDOW_PARTY_SEARCH)) << "where it serves";
}

// On a usual screen, and before the player has moved anything.
TEST_F(Town, HasRoomForWhatStandsOpenTogether) {
    m_player.Resize({1280, 800});
    const auto isCovered = [](FrameId a, FrameId b) {
        const FrameGeometry x = FrameGetGeometry(a), y = FrameGetGeometry(b);
        const auto meet = [](f32 p, f32 width, f32 q, f32 otherWidth) {
            return std::fmin(p + width, q + otherWidth) > std::fmax(p, q);
        };
        return meet(x.position.x, x.size.x, y.position.x, y.size.x) &&
               meet(x.position.y, x.size.y, y.position.y, y.size.y);
    };
    const auto check = [&](const char * picture, std::vector<std::string> names) {
        SCOPED_TRACE(picture);
        m_player.Wait(500);
        m_player.TakeScreenshot(picture);
        names.insert(names.end(), {"Party", "Chat"});
        for (const std::string & a : names)
            for (const std::string & b : names)
                if (a < b) EXPECT_FALSE(isCovered(m_player.Find(a), m_player.Find(b))) << a << ", " << b;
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

    // Its pages lie in the bags.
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

// Who stands behind a house sees his own side of it, not its roof.
TEST_F(Town, HasHousesThatStopTheCamera) {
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

TEST_F(Town, IsSeenFromAllSidesByMouse) {
    HoldKey(m_player, 'D', 750);  // to where there is room
    m_player.Wait(1500);
    const f32 yaw = Yaw(), far = Distance();
    DragMouse(m_player, {512, 300}, {400, 0}, FRAME_BUTTON_RIGHT);
    m_player.Wait(500);
    EXPECT_GT(std::abs(std::remainder(Yaw() - yaw, 6.2831853f)), 0.3f) << "the view turns";
    TurnWheel(m_player, 2);
    m_player.Wait(500);
    EXPECT_LT(Distance(), far - 100);
    m_player.TakeScreenshot("town_near");
    TurnWheel(m_player, 10);
    m_player.Wait(1000);
    EXPECT_LT(Distance(), 10) << "with his own eyes";
    m_player.TakeScreenshot("town_first_person");
    TurnWheel(m_player, -3);
    m_player.Wait(1000);
    EXPECT_GT(Distance(), 20) << "and out of them again";
    TurnWheel(m_player, -3);

    Coord3f at = Own();
    HoldMouseButton(m_player, {560, 620}, FRAME_BUTTON_LEFT, 50);
    m_player.Wait(1500);
    EXPECT_GT(From(at), 30) << "to where he clicked";
    m_player.Wait(1500);
    at = Own();
    HoldMouseButton(m_player, {520, 300}, FRAME_BUTTON_LEFT, 2500);
    EXPECT_GT(From(at), 150) << "after the pointer";
    m_player.Wait(500);
    at = Own();
    m_player.Wait(500);
    EXPECT_LT(From(at), 5);

    OsInputPostEvent({OS_INPUT_BUTTON_DOWN, 520, 300, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(1500);
    EXPECT_TRUE(CamGetMode(CAM_MODE_CURSOR_MOVE));
    FrameBroadcast(MoveInputSuspended{});  // an order, by a key
    OsInputPostEvent({OS_INPUT_BUTTON_UP, 520, 300, FRAME_BUTTON_LEFT, 0, nullptr});
    m_player.Wait(100);
    EXPECT_FALSE(CamGetMode(CAM_MODE_CURSOR_MOVE)) << "the wheel works again";
}
