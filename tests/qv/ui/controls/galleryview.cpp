// Renders views, pages, message boxes and lists in the game's skin to images, for visual inspection.
#include "engine/controls/ctllayout.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include "testlib/uiharness.h"

// Builds two scenes of skinned controls in a harness and saves them as screenshots; nothing is
// compared, so a run only proves that the controls can be created and drawn. The first test shows
// a dialog with tab pages, a text view and a tip, and then puts a message box on top for a second
// image. The second test fills a table and places three drop-down lists above it in one window.
// Both wait until the picture is still before each screenshot, since controls can be animated or
// decode their text late.
static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

// Paints only when the background layer is drawn, over the whole outer rectangle. The other
// messages are dropped, so this frame adds nothing to the layers above.
static void BackgroundProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outerRect, 0xFF5A6E60,
                             FRAME_LAYER_BACKGROUND);
}

// Mixes a header, a coloured phrase, a link, list items and paragraphs, so that one page shows how
// these follow each other.
static constexpr char16_t STORY[] = u"<font=$Header2>The ferry at Harrow Ford</font><brx>"
                                    u"The ferryman takes <c=#D9BE7C>two silver</c> a head, and asks no "
                                    u"names. On the other side the road forks:"
                                    u"<li>north to the <a=1>salt pans</a>, a day's walk;</li><li>east along "
                                    u"the river, where nobody walks alone.</li><p>"
                                    u"Whoever comes after dusk waits for the morning. The river has a mind "
                                    u"of its own, and the rope has been mended "
                                    u"so often that little of the first one is left.<p>He tells this to "
                                    u"everybody. Most of it is true, and the rest is "
                                    u"what he was told by the ferryman before him, who had it from a man "
                                    u"with one boot.<p>There is a bell on this side. "
                                    u"It is rung once for a passenger, twice for a cart, and never for fun.";

TEST(UiControlsGallery, Views) {
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);

    // The window's own procedure is empty. Title bar, close button and resizing come from
    // UiCtlDlgProc, which is laid over it by subclassing, so a new window needs both steps.
    const FrameId window = FrameCreate(background, 0, 2, [](const FrameMsg &) {});
    FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_RESIZE);
    FrameSetRect(window, {20, 340}, {460, 400});
    const FrameId pages = FrameCreate(window, 0, 1, UiCtlPageProc);
    FrameSetRect(pages, {0, 0}, {432, 354});
    // Handed over by address as the creation parameter of the view below, so it has to exist when
    // that frame is created.
    const CtlViewPage story = {0, CtlTextMlProc, Text(STORY)};
    CtlPageAddPage(pages, Text(u"Story"), 0, 0, [](const FrameMsg &) {});
    CtlPageAddPage(pages, Text(u"People"), 0, 1, [](const FrameMsg &) {});
    CtlPageAddPage(pages, Text(u"Places"), 0, 2, [](const FrameMsg &) {});
    // Page 2 is Places, so the image shows tabs that can be chosen next to one that can't.
    CtlPageDisablePage(pages, 2);
    const FrameId view =
        FrameCreate(CtlPageGetPageFrame(pages, 0), CTLVIEW_STYLE_SCROLL_RIGHT | FRAME_STYLE_FILL_PARENT, 1,
                    UiCtlViewProc, &story);
    FrameSubclass(view, UiCtlPanelSkinProc, 0);

    const FrameId tip = FrameCreate(background, 0, 4, UiTipTextProc,
                                    Text(u"<c=#FFEAB8>Iron Kettle</c>\nHolds a night's broth."));
    FrameSetRect(tip, {520, 660}, {0, 0});
    harness.WaitUntilStill();
    harness.TakeScreenshot("controls-views");

    // Created only after the first screenshot, so that the image of the views is not covered by
    // the box.
    const FrameId box = FrameCreate(
        background, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_CHECK | DLGMSG_STYLE_WARNING, 3,
        UiCtlDlgMsgProc, Text(u"Leave the party and travel to <c=#D9BE7C>Harrow Ford</c>?"));
    FrameSubclass(box, UiCtlDlgProc);
    DlgMsgSetBtnText(box, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
    DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
    DlgMsgSetBtnText(box, DLGMSG_BTN_CHECK, Text(u"Do not ask again"));
    // The time passes before the check for stillness, so that the screen behind the box has
    // darkened and the image shows the final state.
    harness.Advance(600);
    harness.WaitUntilStill();
    harness.TakeScreenshot("controls-message");
}

TEST(UiControlsGallery, Lists) {
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);
    const FrameId window = FrameCreate(background, 0, 2, [](const FrameMsg &) {});
    FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE);
    FrameSetRect(window, {20, 240}, {560, 500});
    FrameSetTitle(window, Text(u"Scores"));

    // One width for two columns: the first gets 0.6, and nothing is stated here for the last.
    constexpr f32 WIDTHS[] = {0.6f};
    const CtlListCell header[] = {{.text = Text(u"Name")}, {.text = Text(u"Score")}};
    // Holds pointers to WIDTHS and header, which therefore must not go out of scope before the
    // list has been created.
    const CtlListCreate table = {2, WIDTHS, header};
    const FrameId list =
        FrameCreate(window, CTLLIST_STYLE_HEADER | CTL_STYLE_TAB_STOP, 1, UiCtlListProc, &table);
    FrameSubclass(list, UiCtlPanelSkinProc, 0);
    FrameSetRect(list, {0, 200}, {360, 240});
    const char16_t * const names[] = {u"Ardenne Vos", u"Corrin Hale", u"Maud Ferrow", u"Tam Oxley",
                                      u"Sefa Lind"};
    // The five names repeat through i modulo 5, so row 7 is Maud Ferrow again. The scores fall by
    // 97 a row, from 4000 to 4000 - 97 * 29 = 1187. They are unsigned, so more than 42 rows would
    // wrap around to huge numbers.
    for (u32 i = 0; i < 30; ++i) {
        const CtlListCell row[] = {
            {.text = Text(names[i % ArrayLength(names)]), .state = i == 4 ? CTLLIST_STATE_DISABLED : 0},
            {.text = TextEncode(TEXT_NUMBER, {{TEXT_NUM1, 4000 - 97 * i}})}};
        CtlListInsertRow(list, row);
    }
    // Row 3 is directly above the disabled row 4, which puts both states side by side in the
    // image.
    CtlListSetSelection(list, 3);

    // The lists made here share the child id 2, so they can be told apart only by the returned
    // frame. Each starts with the second name selected.
    const auto drop = [&](f32 x, f32 y) {
        const FrameId box = FrameCreate(window, 0, 2, UiCtlDropListProc);
        for (const char16_t * name : names) CtlDropListAddItem(box, Text(name));
        CtlDropListSetSelection(box, 1);
        FrameSetRect(box, {x, y}, {180, 0});
        return box;
    };
    const FrameId open = drop(0, 130);
    drop(180, 130);
    // With this one disabled and the first one opened below, the image has an open, a closed and a
    // disabled list in one row.
    FrameEnable(drop(360, 130), false);
    harness.WaitUntilStill();
    // Opened last, after the rest has settled. Opening changes the picture, hence the second wait.
    CtlDropListOpen(open);
    harness.WaitUntilStill();
    harness.TakeScreenshot("controls-lists");
}
