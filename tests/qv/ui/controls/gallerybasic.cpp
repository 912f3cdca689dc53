// Renders the engine's controls in all states to an image, for visual inspection.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctllayout.h"
#include "engine/controls/ctlprogress.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/frame/frameint.h"
#include "testlib/uiharness.h"

// Lays out the engine's plain controls in labelled rows on one page and saves a single screenshot.
// The frame system constructs the page object, which leaves its address in a static pointer for
// the test to pick up. The test then describes rows and creates controls in step, so that a layout
// slot and its frame share a code. Nothing is positioned until the page is shown: that closes the
// outer column, permits the layout to be applied and asks for it.
class Page : public CtlInstance {  // rows of controls, each with a label
public:
    // Returns the object that the frame's procedure constructs, not one made here. This works only
    // if the constructor has run by the time FrameCreate returns, since it is what sets the
    // pointer.
    static Page * Create() {
        FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, CtlInstanceProc<Page>);
        return s_page;
    }
    Page() {
        s_page = this;
        // This column stays open while rows are added and is closed when the page is shown.
        m_layout.BeginColumn();
    }

    // Opens a row and puts its label in first, 120 wide, so the controls of all rows begin at the
    // same x. Must be paired with EndLine, or the next row would be nested in this one.
    void BeginLine(const char16_t * name) {
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({16, 4, 16, 4});
        const FrameId text = Add(CtlTextProc, 0, {120, 0});
        CtlTextSetText(text, name);
        CtlTextSetColor(text, 0xFFD9BE7C);
    }
    FrameId Add(FrameProc proc, u32 styles = 0, const Coord2f & size = {}, FrameParam param = nullptr) {
        // The code is raised once and then used for both the slot and the frame; that shared
        // number is what ties them together.
        m_layout.AddFrame(++m_codes, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE)
            .SetExactSize(size)
            .SetMargins({0, 0, 12, 0});
        // Callers often set the text after creation, when the wanted size may change, so the frame
        // is told to have its parent lay out again.
        return FrameCreate(Id(), styles | FRAME_STYLE_RELAYOUT_PARENT, m_codes, proc, param);
    }
    void EndLine() { m_layout.End(); }
    // Call once, after the last row is ended. The flag must be set before the layout is
    // invalidated, or the size message that follows would be ignored.
    void Show(UiHarness * harness, const char * imageName) {
        m_layout.End();
        m_isComplete = true;
        FrameInvalidateLayout(Id());
        harness->WaitUntilStill();
        harness->TakeScreenshot(imageName);
    }

    void OnMessage(const FrameMsg & msg) {
        // Size messages may come while rows are still being described; they are skipped, because
        // the layout still has open groups then.
        if (msg.id == FrameMsgSize::ID && m_isComplete) m_layout.Apply(Id(), msg.Data<FrameMsgSize>().size);
        if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(Id(), msg.Data<FrameMsgDraw>().outerRect, 0xFF171B22,
                                 FRAME_LAYER_BACKGROUND);
    }

private:
    // Holds one page at a time: constructing another replaces the pointer.
    static inline Page * s_page;

    CtlLayout m_layout;
    bool m_isComplete = false;
    u32 m_codes = 0;
};

// Sets the hover state directly instead of moving the mouse, so several controls can look pointed
// at in the same picture. The content is cleared afterwards so that nothing drawn before the
// change remains.
static void Hover(FrameId frame) {
    FrameChangeState(FrameFind(frame), FRAME_STATE_MOUSE_FOCUS, 0);
    FrameContentClear(frame);
}

TEST(UiControlsGallery, Basic) {
    UiHarness harness;
    Page & page = *Page::Create();

    page.BeginLine(u"CtlText");
    CtlTextSetText(page.Add(CtlTextProc), u"As wide as it is");
    CtlTextSetText(page.Add(CtlTextProc, CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, {150, 50}),
                   u"Set in the middle of its box, in two lines");
    const FrameId tinted = page.Add(CtlTextProc, CTLTEXT_STYLE_MODEL);
    CtlTextSetText(tinted, u"Coloured from outside");
    CtlTextSetModelColor(tinted, 0xFF80FF80);
    // Here the text comes as creation parameter, and no setter is called.
    FrameSetTextStyle(page.Add(CtlTextProc, 0, {}, TextEncode(TextId{687})), 7);
    page.EndLine();

    page.BeginLine(u"CtlBtn");
    const auto add = [&](const char16_t * caption, u32 styles) {
        const FrameId btn = page.Add(CtlBtnProc, styles);
        CtlBtnSetText(btn, caption);
        return btn;
    };
    add(u"_Plain", CTLBTN_STYLE_WIDE);
    Hover(add(u"Pointed at", CTLBTN_STYLE_WIDE));
    // With the plain style a toggle looks like a pressed button; without it, as two lines below,
    // it is a check box.
    CtlBtnSetChecked(add(u"Checked", CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_PLAIN), true);
    FrameEnable(add(u"Disabled", 0), false);
    add(u"Check box", CTLBTN_STYLE_TOGGLE);
    page.EndLine();

    page.BeginLine(u"CtlTextBtn");
    CtlTextBtnSetText(page.Add(CtlTextBtnProc), u"a link");
    const FrameId hovered = page.Add(CtlTextBtnProc);
    CtlTextBtnSetText(hovered, u"a link with the pointer on it");
    Hover(hovered);
    page.EndLine();

    page.BeginLine(u"CtlSlider");
    constexpr CtlRange RANGE = {0, 10};
    CtlSliderSetValue(page.Add(CtlSliderProc, 0, {200, 20}, &RANGE), 3);
    const FrameId disabled = page.Add(CtlSliderProc, 0, {200, 20}, &RANGE);
    // The value stands at the upper end of the range, so the disabled slider also shows that
    // limit.
    CtlSliderSetValue(disabled, 10);
    FrameEnable(disabled, false);
    CtlSliderSetValue(page.Add(CtlSliderProc, CTLSLIDER_STYLE_VERTICAL, {20, 80}, &RANGE), 5);
    page.EndLine();

    page.BeginLine(u"CtlProgress");
    // The first entry spells out std::pair, because the type of the list is deduced from it; the
    // bare braces after it could not supply one.
    for (const auto & [style, value] :
         {std::pair{0u, 100u}, {CTLPROGRESS_STYLE_PERCENT, 40u}, {CTLPROGRESS_STYLE_VALUES, 75u}})
        CtlProgressSetValue(page.Add(CtlProgressProc, style, {180, 24}), value);
    // Higher than wide and without any style, to show the standing form.
    CtlProgressSetValue(page.Add(CtlProgressProc, 0, {20, 80}), 60);
    page.EndLine();

    page.BeginLine(u"CtlTextSelectable");
    for (const bool isSelected : {false, true}) {
        const FrameId item = page.Add(CtlTextSelectableProc, 0, {140, 20});
        CtlTextSelectableSetText(item, isSelected ? u"selected" : u"pointed at");
        CtlTextSelectableSetNumber(item, {12, 30});
        if (isSelected)
            CtlTextSelectableSelect(item);
        else
            Hover(item);
    }
    page.EndLine();

    page.BeginLine(u"CtlScroll");
    // The first two are vertical, 12 by 120, the last two horizontal, 200 by 12; the horizontal
    // bit of the style picks the size.
    for (const u32 style : {0u, CTLSCROLL_STYLE_REVERSE, CTLSCROLL_STYLE_HORIZONTAL,
                            CTLSCROLL_STYLE_HORIZONTAL | CTLSCROLL_STYLE_ARROWS_ONLY}) {
        const FrameId scroll = page.Add(
            CtlScrollProc, style, style & CTLSCROLL_STYLE_HORIZONTAL ? Coord2f{200, 12} : Coord2f{12, 120});
        CtlScrollSetRange(scroll, {0, 99});
        CtlScrollSetPage(scroll, 25);
        CtlScrollSetPos(scroll, 10);
    }
    page.EndLine();
    page.Show(&harness, "controls-basic");
}
