// The controls as a player sees them. The pictures are looked at.
#include "engine/gr/core/grdev.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlselection.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/uiart.h"
#include "testlib/uibench.h"

static void GroundProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_GROUND))
        FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outer, 0xFF5A6E60, FRAME_LAYER_GROUND);
}

static FrameId Make(FrameId parent, FrameProc proc, u32 flags, const Rect2f & rect) {
    static u32    s_code = 100;
    const FrameId frame = FrameCreate(parent, 0, ++s_code, [](const FrameMsg &) {});
    FrameSubclass(frame, proc, flags);
    FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    return frame;
}

TEST(UiControlsGallery, Windows) {
    UiBench       bench;
    const FrameId ground = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, GroundProc);
    const FrameId window =
        Make(ground, UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_SIZE, {20, 400, 320, 740});
    FrameSetTitle(window, TextEncode(TextId{687}));
    FrameSetHotkey(window, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"T"}}));
    FrameSetTitle(Make(ground, UiCtlDlgProc, UI_DLG_TITLE, {340, 400, 640, 740}), TextEncode(TextId{50513}));
    const FrameId tinted = Make(ground, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_SIZE_WIDTH, {660, 400, 960, 740});
    UiCtlSetTint(tinted, 0xBE304A70);
    Make(ground, UiCtlDlgProc, UI_DLG_CLOSE, {20, 220, 320, 370});
    Make(ground, UiCtlDlgProc, UI_DLG_FADED, {340, 220, 640, 370});
    Make(ground, UiCtlTipProc, UI_TIP_CLOSE, {660, 320, 900, 370});
    UiCtlSetTint(Make(ground, UiCtlTipProc, 0, {660, 250, 900, 300}), 0x80702020);
    Make(ground, UiCtlHintProc, UI_HINT_CLOSE, {20, 120, 260, 190});
    Make(ground, UiCtlHintProc, UI_HINT_CLOSE | UI_HINT_WARNING, {280, 120, 520, 190});
    Make(ground, UiCtlHintProc, UI_HINT_CLOSE | UI_HINT_QUIET, {540, 120, 780, 190});
    bench.Settle();
    bench.Picture("controls-windows");
}

TEST(UiControlsGallery, Panels) {
    UiBench       bench;
    const FrameId ground = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, GroundProc);
    f32           x = 20;
    for (const u32 look :
         {0u, UI_PANEL_RAISED, UI_PANEL_INPUT, UI_PANEL_PLAIN, UI_PANEL_RIM, UI_PANEL_GLOW}) {
        Make(ground, UiCtlPanelSkinProc, look, {x, 640, x + 140, 740});
        Make(ground, UiCtlPanelSkinProc, look | UI_PANEL_FADED, {x, 520, x + 140, 620});
        x += 160;
    }
    Make(ground, UiCtlTitledPanelProc, 0, {20, 380, 300, 480});
    f32 y = 460;
    for (const u32 style : {0u, UI_SEPARATOR_STRONG, UI_SEPARATOR_THICK}) {
        FrameSetRect(FrameCreate(ground, style, 0, UiCtlSeparatorProc), {340, y}, {300, 0});
        FrameSetRect(FrameCreate(ground, style | UI_SEPARATOR_UPRIGHT, 0, UiCtlSeparatorProc),
                     {700 + 460 - y, 380}, {0, 100});
        y -= 30;
    }
    bench.Settle();
    FrameSetRect(FrameCreate(ground, 0, 0, UiCtlAnimSelectionProc), {20, 250}, {77, 77});
    FrameSetRect(FrameCreate(ground, UI_SELECTION_LARGE, 0, UiCtlAnimSelectionProc), {120, 200}, {200, 150});
    bench.Run(1000);
    bench.Picture("controls-panels");
}
