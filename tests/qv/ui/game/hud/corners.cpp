// The start menu opens into the screen, wherever the player has put its button.
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/hud/startmenu.h"
#include "testlib/uiharness.h"

static void GroundProc(const FrameMsg & msg) {
    if (msg.id != FrameMsgDraw::ID || !msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) return;
    FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outer, 0xFF506070, FRAME_LAYER_BACKGROUND);
}

TEST(StartMenu, OpensIntoTheScreen) {
    constexpr f32 EDGE = 4, OVER = 15;
    constexpr struct {
        const char * name;
        bool isRight, isUpper;
    } CORNERS[] = {{"start-menu-lower-left", false, false},
                   {"start-menu-lower-right", true, false},
                   {"start-menu-upper-left", false, true},
                   {"start-menu-upper-right", true, true}};
    UiHarness harness;
    const FrameId ground = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, GroundProc);
    harness.WaitUntilStill();
    const Coord2f screen = FrameGetGeometry(ground).size;
    for (const auto & corner : CORNERS) {
        SCOPED_TRACE(corner.name);
        const FrameId bar = FrameCreate(ground, FRAME_STYLE_POPUP, 1, StartMenuBarProc);
        const Coord2f size = FrameCalcSize(bar, {0, 0});
        FrameSetRect(bar,
                     {corner.isRight ? screen.x - size.x - EDGE : EDGE,
                      corner.isUpper ? screen.y - size.y - EDGE : EDGE},
                     size);
        harness.WaitUntilStill();
        StartMenuToggle(bar);
        harness.WaitUntilStill();
        const FrameId menu = FrameGetChild(bar, 0);
        ASSERT_TRUE(menu);
        const FrameGeometry place = FrameGetGeometry(menu);
        EXPECT_NEAR(place.position.x, corner.isRight ? size.x - place.size.x : 0, 1);
        EXPECT_NEAR(place.position.y, corner.isUpper ? OVER - place.size.y : size.y - OVER, 1);
        harness.TakeScreenshot(corner.name);
        FrameDestroy(bar);
        harness.WaitUntilStill();
    }
}
