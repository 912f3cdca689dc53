// The start menu stays on the screen in every corner.
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/hud/startmenu.h"
#include "testlib/uiharness.h"

static void BackgroundProc(const FrameMsg & msg) {
    if (msg.id != FrameMsgDraw::ID || !msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) return;
    FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outerRect, 0xFF506070, FRAME_LAYER_BACKGROUND);
}

TEST(StartMenu, OpensTowardsMiddleOfScreen) {
    constexpr f32 MARGIN = 4, OVERLAP = 15;
    constexpr struct {
        const char * name;
        bool isRight, isUpper;
    } CORNERS[] = {{"start-menu-lower-left", false, false},
                   {"start-menu-lower-right", true, false},
                   {"start-menu-upper-left", false, true},
                   {"start-menu-upper-right", true, true}};
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);
    harness.WaitUntilStill();
    const Coord2f screen = FrameGetGeometry(background).size;
    for (const auto & corner : CORNERS) {
        SCOPED_TRACE(corner.name);
        const FrameId bar = FrameCreate(background, FRAME_STYLE_POPUP, 1, StartMenuBarProc);
        const Coord2f size = FrameCalcSize(bar, {0, 0});
        FrameSetRect(bar,
                     {corner.isRight ? screen.x - size.x - MARGIN : MARGIN,
                      corner.isUpper ? screen.y - size.y - MARGIN : MARGIN},
                     size);
        harness.WaitUntilStill();
        StartMenuToggle(bar);
        harness.WaitUntilStill();
        const FrameId menu = FrameGetChild(bar, 0);
        ASSERT_TRUE(menu);
        const FrameGeometry geometry = FrameGetGeometry(menu);
        EXPECT_NEAR(geometry.position.x, corner.isRight ? size.x - geometry.size.x : 0, 1);
        EXPECT_NEAR(geometry.position.y, corner.isUpper ? OVERLAP - geometry.size.y : size.y - OVERLAP, 1);
        harness.TakeScreenshot(corner.name);
        FrameDestroy(bar);
        harness.WaitUntilStill();
    }
}
