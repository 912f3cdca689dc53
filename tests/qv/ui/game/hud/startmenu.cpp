// The start menu as the player uses it: with the mouse, from the town.
#include "qv/ui/game/hud/startmenu.h"
#include "engine/text/text.h"
#include "qv/ui/game/view/gmviewint.h"
#include "testlib/player/town.h"

static Coord2i PixelOf(FrameId frame) {  // the middle
    const FrameGeometry place = FrameGetGeometry(frame), screen = FrameGetGeometry(FRAME_ROOT);
    const Coord2f at = FrameMapPoint(frame, {place.size.x / 2, place.size.y / 2}, FRAME_ROOT);
    return {static_cast<i32>(at.x * 1024 / screen.size.x),
            static_cast<i32>(768 - at.y * 768 / screen.size.y)};
}
static void Carry(Player & player, Coord2i from, Coord2i to) {  // with the left button held
    constexpr i32 STEPS = 5;
    const auto post = [&](u32 type, Coord2i at) {
        OsInputPostEvent({type, at.x, at.y, FRAME_BUTTON_LEFT, 0, nullptr});
        player.Wait(20);
    };
    post(OS_INPUT_MOUSE_MOVE, from);
    post(OS_INPUT_BUTTON_DOWN, from);
    for (i32 i = 1; i <= STEPS; ++i)
        post(OS_INPUT_MOUSE_MOVE,
             {from.x + (to.x - from.x) * i / STEPS, from.y + (to.y - from.y) * i / STEPS});
    post(OS_INPUT_BUTTON_UP, to);
}

TEST(StartMenu, OpensWindowsAndGivesItsSigns) {
    Player player;
    const FrameId view = EnterTown(player);
    const auto menu = [&] { return FrameGetChild(FrameGetChild(view, GM_CHILD_START_MENU), 0); };
    player.Click("StartMenuBar");
    ASSERT_TRUE(menu());
    player.Hover("Options");
    player.Wait(300);
    player.TakeScreenshot("start_menu");
    player.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(menu());
    player.Click("StartMenuBar");
    EXPECT_TRUE(menu()) << "Escape has released the button, too";
    player.Click("StartMenuBar");
    EXPECT_FALSE(menu());

    player.Click("StartMenuBar");
    player.Click(FrameGetChild(menu(), START_MENU_INVENTORY));
    EXPECT_FALSE(menu());
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_INVENTORY));

    // One press: down on the button, up on the line.
    const Coord2i button = PixelOf(player.Find("StartMenuBar"));
    player.Click("StartMenuBar");
    const Coord2i bags = PixelOf(FrameGetChild(FrameGetChild(menu(), START_MENU_ALL_BAGS), 0));  // the sign
    const Coord2i disabled = PixelOf(FrameGetChild(menu(), START_MENU_SCORES));
    player.Click("StartMenuBar");
    Carry(player, button, bags);
    EXPECT_FALSE(menu());
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_ALL_BAGS));
    Carry(player, button, disabled);
    EXPECT_TRUE(menu()) << "what is of no use now leaves it open";

    // Out of the menu, onto the screen, and away again.
    Carry(player, bags, {600, 560});  // where no window lies
    EXPECT_FALSE(menu());
    const FrameId icon = FrameGetChild(view, GmStartIconCode(START_MENU_ALL_BAGS));
    ASSERT_TRUE(icon);
    EXPECT_TRUE(StartMenuIconIsPlaced(START_MENU_ALL_BAGS));
    player.Wait(100);
    const Coord2i at = PixelOf(icon);
    EXPECT_NEAR(at.x, 600, 12);
    EXPECT_NEAR(at.y, 560, 12);
    player.TakeScreenshot("start_menu_icon");
    player.DoubleClick(icon);
    player.Wait(300);
    EXPECT_FALSE(GmViewGetWindow(view, GM_WINDOW_ALL_BAGS)) << "closed once, and not opened again";
    Carry(player, at, button);
    EXPECT_FALSE(StartMenuIconIsPlaced(START_MENU_ALL_BAGS));
}
