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

TEST(StartMenu, OpensWindowsAndItsIconsCanBeDraggedOut) {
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
    EXPECT_TRUE(menu()) << "Escape must release the button, too";
    player.Click("StartMenuBar");
    EXPECT_FALSE(menu());

    player.Click("StartMenuBar");
    player.Click(FrameGetChild(menu(), START_MENU_INVENTORY));
    EXPECT_FALSE(menu());
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_INVENTORY));

    // Press on the button, release on an entry.
    const Coord2i button = GetMiddlePixel(player.Find("StartMenuBar"));
    player.Click("StartMenuBar");
    const Coord2i bags =
        GetMiddlePixel(FrameGetChild(FrameGetChild(menu(), START_MENU_ALL_BAGS), 0));  // the icon
    const Coord2i disabled = GetMiddlePixel(FrameGetChild(menu(), START_MENU_SCORES));
    player.Click("StartMenuBar");
    DragMouse(player, button, bags);
    EXPECT_FALSE(menu());
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_ALL_BAGS));
    DragMouse(player, button, disabled);
    EXPECT_TRUE(menu()) << "a disabled entry must not close the menu";

    // Drag an icon out of the menu, and back to remove it.
    DragMouse(player, bags, {600, 560});  // a free area
    EXPECT_FALSE(menu());
    const FrameId icon = FrameGetChild(view, GmStartIconCode(START_MENU_ALL_BAGS));
    ASSERT_TRUE(icon);
    EXPECT_TRUE(StartMenuIconIsPlaced(START_MENU_ALL_BAGS));
    player.Wait(100);
    const Coord2i pixel = GetMiddlePixel(icon);
    EXPECT_NEAR(pixel.x, 600, 12);
    EXPECT_NEAR(pixel.y, 560, 12);
    player.TakeScreenshot("start_menu_icon");
    player.DoubleClick(icon);
    player.Wait(300);
    EXPECT_FALSE(GmViewGetWindow(view, GM_WINDOW_ALL_BAGS)) << "a double click toggles only once";
    DragMouse(player, pixel, button);
    EXPECT_FALSE(StartMenuIconIsPlaced(START_MENU_ALL_BAGS));
}
