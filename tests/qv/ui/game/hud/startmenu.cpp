// The start menu in a town, operated by mouse.
#include "qv/ui/game/hud/startmenu.h"
#include "engine/text/text.h"
#include "qv/ui/game/view/gmviewint.h"
#include "testlib/player/town.h"

static Coord2i GetMiddlePixel(FrameId frame) {
    const FrameGeometry geometry = FrameGetGeometry(frame), screen = FrameGetGeometry(FRAME_ROOT);
    const Coord2f middle = FrameMapPoint(frame, {geometry.size.x / 2, geometry.size.y / 2}, FRAME_ROOT);
    return {static_cast<i32>(middle.x * 1024 / screen.size.x),
            static_cast<i32>(768 - middle.y * 768 / screen.size.y)};
}
static void DragMouse(Player & player, Coord2i from, Coord2i to) {
    constexpr i32 STEPS = 5;
    const auto postMouseEvent = [&](u32 type, Coord2i pixel) {
        OsInputPostEvent({type, pixel.x, pixel.y, FRAME_BUTTON_LEFT, 0, nullptr});
        player.Wait(20);
    };
    postMouseEvent(OS_INPUT_MOUSE_MOVE, from);
    postMouseEvent(OS_INPUT_BUTTON_DOWN, from);
    for (i32 step = 1; step <= STEPS; ++step)
        postMouseEvent(OS_INPUT_MOUSE_MOVE,
                       {from.x + (to.x - from.x) * step / STEPS, from.y + (to.y - from.y) * step / STEPS});
    postMouseEvent(OS_INPUT_BUTTON_UP, to);
}

TEST(StartMenu, OpensWindowsAndItsIconsCanBeDraggedOut) {
    Player player;
    const FrameId view = EnterTown(player);
    const auto getMenu = [&] { return FrameGetChild(FrameGetChild(view, GM_CHILD_START_MENU), 0); };
    player.Click("StartMenuBar");
    ASSERT_TRUE(getMenu());
    player.Hover("Options");
    player.Wait(300);
    player.TakeScreenshot("start_menu");
    player.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(getMenu());
    player.Click("StartMenuBar");
    EXPECT_TRUE(getMenu()) << "Escape must release the button, too";
    player.Click("StartMenuBar");
    EXPECT_FALSE(getMenu());

    player.Click("StartMenuBar");
    player.Click(FrameGetChild(getMenu(), START_MENU_INVENTORY));
    EXPECT_FALSE(getMenu());
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_INVENTORY));

    // Press on the button, release on an entry.
    const Coord2i menuButtonPixel = GetMiddlePixel(player.Find("StartMenuBar"));
    player.Click("StartMenuBar");
    const Coord2i allBagsPixel =
        GetMiddlePixel(FrameGetChild(FrameGetChild(getMenu(), START_MENU_ALL_BAGS), 0));  // the icon
    const Coord2i disabledPixel = GetMiddlePixel(FrameGetChild(getMenu(), START_MENU_SCORES));
    player.Click("StartMenuBar");
    DragMouse(player, menuButtonPixel, allBagsPixel);
    EXPECT_FALSE(getMenu());
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_ALL_BAGS));
    DragMouse(player, menuButtonPixel, disabledPixel);
    EXPECT_TRUE(getMenu()) << "a disabled entry must not close the menu";

    // Drag an icon out of the menu, and back to remove it.
    DragMouse(player, allBagsPixel, {600, 560});  // a free area
    EXPECT_FALSE(getMenu());
    const FrameId icon = FrameGetChild(view, GmStartIconCode(START_MENU_ALL_BAGS));
    ASSERT_TRUE(icon);
    EXPECT_TRUE(StartMenuIconIsPlaced(START_MENU_ALL_BAGS));
    player.Wait(100);
    const Coord2i iconPixel = GetMiddlePixel(icon);
    EXPECT_NEAR(iconPixel.x, 600, 12);
    EXPECT_NEAR(iconPixel.y, 560, 12);
    player.TakeScreenshot("start_menu_icon");
    player.DoubleClick(icon);
    player.Wait(300);
    EXPECT_FALSE(GmViewGetWindow(view, GM_WINDOW_ALL_BAGS)) << "a double click toggles only once";
    DragMouse(player, iconPixel, menuButtonPixel);
    EXPECT_FALSE(StartMenuIconIsPlaced(START_MENU_ALL_BAGS));
}
