// Renders marked-up texts and a model in windows to an image, for visual inspection.
#include "base/archive/filepath.h"
#include "base/rtl/str.h"
#include "engine/controls/view/ctl3dmodel.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/uiart.h"
#include "sandbox/content/creatures/files.h"
#include "testlib/uiharness.h"

// Renders two marked-up texts and a 3D model, each filling a dialog window of its own, into one
// screenshot. The texts are set as plain coded text whose tags the text control reads, and they
// cover fonts, colours, links, lists, indents and pictures with text flowing around them. The
// model is added only after the texts have settled, and the clock is then moved by a fixed amount
// to reach a moment of its animation.
static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

// The window sits directly on the root and has no background behind it. Its content is created as
// a child and fills it.
static FrameId CreateWindow(const Rect2f & rect) {
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg &) {});
    FrameSubclass(window, UiCtlDlgProc, UI_DLG_CLOSE);
    FrameSetRect(window, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    return window;
}

TEST(UiControlsGallery, MarkedUpText) {
    UiHarness harness;
    // No frame is named, so this is a setting shared by the texts; it is made before the first
    // text with list items exists.
    CtlTextMlSetBulletArt({FilePath(SKIN_TEXT_BULLET.file), {16, 16}, {0, 0}, {16, 16}, {0, 3}});
    const FrameId text =
        FrameCreate(CreateWindow({20, 20, 500, 740}), FRAME_STYLE_FILL_PARENT, 0, CtlTextMlProc);
    CtlTextMlSetCodedText(
        text,
        Text(
            u"<font=$Header1>The road to the coast</font>"
            u"<img fileId=144535 size=(56,56) artSize=(256,64) viewPos=(128,0) viewSize=(64,64) halign=right>"
            u"Whoever walks it in winter takes <c=@ItemRare>three wardens</c>, a <b>good coat</b> and the "
            u"<u>longer</u> way around the <s>old</s> broken bridge. Ask <a=1>Maren the ferrywoman, who "
            u"knows every stone of it</a> before you leave.<p>"
            u"What she wants for it:<li>a handful of <c=#80FF80>salt</c></li><li>news of her brother, who "
            u"went to the mountains with the caravans of last spring and was not heard of since</li>"
            u"<li><a=2 color=#FF8080>nothing</a>, if it is about a child</li><brx>"
            u"<indent>She is at home in the evening.</indent><br>"
            u"<quote=21><b>This is no tag.</b> That was one."));
    const FrameId right =
        FrameCreate(CreateWindow({520, 400, 1000, 740}), FRAME_STYLE_FILL_PARENT, 0, CtlTextMlProc);
    // The first picture has no alignment and the second is centred, while the text on the left
    // aligns its picture to the right; together they cover the three placements.
    CtlTextMlSetCodedText(
        right, Text(u"<img fileId=144535 size=(56,56) artSize=(256,64) viewSize=(64,64)>"
                    u"Text stands beside a picture, line by line, until it has passed the lower "
                    u"edge. Then it takes the full width again, as here, and goes on as if nothing "
                    u"had been there at all.<br><img fileId=144535 size=(40,40) artSize=(256,64) "
                    u"viewPos=(64,0) viewSize=(64,64) "
                    u"halign=center>Below one in the middle it begins anew."));

    // Must stay before the model is created, since a playing animation might never count as still.
    harness.WaitUntilStill();

    const FrameId model =
        FrameCreate(CreateWindow({520, 20, 1000, 380}), FRAME_STYLE_FILL_PARENT, 0, Ctl3dModelProc);
    Ctl3dModelSetModel(model, FilePath(CREATURE_WOLF));
    // The eye is set off to the side and the target near the middle of the model, so it is seen at
    // an angle.
    Ctl3dModelSetEye(model, {170, 190, -70});
    Ctl3dModelSetTarget(model, {0, 0, -28});
    Ctl3dModelSetLight(model, {.direction = {0.3f, -1, 0.5f}, .ambientIntensity = 0.4f});
    harness.Advance(600);  // plays the idle animation
    harness.TakeScreenshot("controls-markup");
}
