// Renders the game's controls to images, for visual inspection.
#include "engine/gr/core/grdev.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlgroup.h"
#include "qv/ui/controls/uictlhideui.h"
#include "qv/ui/controls/uictllink.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictlselection.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/uiart.h"
#include "testlib/uiharness.h"

// Builds four scenes of the game's controls, for windows, panels, buttons and bars, and saves one
// screenshot of each. A test first makes the harness, then a frame that fills the root and is
// painted by the background procedure, and puts its controls on that frame or in a window on it.
// Skins that need no control beneath them are laid over an empty frame, while real controls are
// created with their own procedure and an optional creation parameter. Before the picture, a scene
// either waits until the UI is still or moves the clock by a fixed amount, because some controls
// are animated. Rows are stacked by subtracting from y, so a smaller y lies lower.
static void BackgroundProc(const FrameMsg & msg) {
    // The message id is tested first, since the data may be read as draw data only for a draw
    // message.
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outerRect, 0xFF5A6E60,
                             FRAME_LAYER_BACKGROUND);
}

// Layers a skin procedure over a frame whose own procedure ignores its messages, so the picture
// shows what the skin alone does. The rectangle holds two corners and is turned into a position
// and a size: {20, 400, 320, 740} becomes position (20, 400) and size 300 by 340.
static FrameId CreateSubclassed(FrameId parent, FrameProc proc, u32 flags, const Rect2f & rect) {
    static u32 s_code = 100;
    // The counter is static and raised before use, so the first frame gets code 101 and the
    // numbers go on rising through later tests. They stay clear of code 1, which the background
    // uses.
    const FrameId frame = FrameCreate(parent, 0, ++s_code, [](const FrameMsg &) {});
    FrameSubclass(frame, proc, flags);
    FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    return frame;
}

// Shows dialogs, tips and hints with different flags side by side, two of them tinted, so that the
// parts switched on by a flag can be compared in one picture.
TEST(UiControlsGallery, Windows) {
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);
    const FrameId window = CreateSubclassed(background, UiCtlDlgProc,
                                            UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_RESIZE, {20, 400, 320, 740});
    FrameSetTitle(window, TextEncode(TextId{687}));
    FrameSetHotkey(window, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"T"}}));
    FrameSetTitle(CreateSubclassed(background, UiCtlDlgProc, UI_DLG_TITLE, {340, 400, 640, 740}),
                  TextEncode(TextId{50513}));
    const FrameId tinted =
        CreateSubclassed(background, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_RESIZE_WIDTH, {660, 400, 960, 740});
    UiCtlSetTint(tinted, 0xBE304A70);
    CreateSubclassed(background, UiCtlDlgProc, UI_DLG_CLOSE, {20, 220, 320, 370});
    CreateSubclassed(background, UiCtlDlgProc, UI_DLG_TRANSPARENT, {340, 220, 640, 370});
    CreateSubclassed(background, UiCtlTipProc, UI_TIP_CLOSE, {660, 320, 900, 370});
    UiCtlSetTint(CreateSubclassed(background, UiCtlTipProc, 0, {660, 250, 900, 300}), 0x80702020);
    CreateSubclassed(background, UiCtlHintProc, UI_HINT_CLOSE, {20, 120, 260, 190});
    CreateSubclassed(background, UiCtlHintProc, UI_HINT_CLOSE | UI_HINT_WARNING, {280, 120, 520, 190});
    CreateSubclassed(background, UiCtlHintProc, UI_HINT_CLOSE | UI_HINT_MINOR, {540, 120, 780, 190});
    // The picture may be taken only after the frames have settled; an earlier one could catch them
    // half laid out or half faded in.
    harness.WaitUntilStill();
    harness.TakeScreenshot("controls-windows");
}

// Compares the panel skins, the separators and the animated selections. The selections are added
// only after the wait for stillness, so that wait does not depend on their animation.
TEST(UiControlsGallery, Panels) {
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);
    f32 x = 20;
    // Each flag gives one column, 140 wide with a gap of 20: x runs 20, 180, 340 and so on up to
    // 820, so the last column ends at 960. The upper panel is the plain variant, the lower one
    // adds transparency.
    for (const u32 classFlags :
         {0u, UI_PANEL_RAISED, UI_PANEL_INPUT, UI_PANEL_PLAIN, UI_PANEL_RIM, UI_PANEL_GLOW}) {
        CreateSubclassed(background, UiCtlPanelSkinProc, classFlags, {x, 640, x + 140, 740});
        CreateSubclassed(background, UiCtlPanelSkinProc, classFlags | UI_PANEL_TRANSPARENT,
                         {x, 520, x + 140, 620});
        x += 160;
    }
    CreateSubclassed(background, UiCtlTitledPanelProc, 0, {20, 380, 300, 480});
    f32 y = 460;
    // Each style is drawn once lying and once standing. The lying lines are at y 460, 430 and 400;
    // the standing ones take x from 1160 - y, which gives 700, 730 and 760, so one counter spaces
    // both groups by 30.
    for (const u32 style : {0u, UI_SEPARATOR_STRONG, UI_SEPARATOR_THICK}) {
        // The extent across the line is passed as zero; only the length is chosen here.
        FrameSetRect(FrameCreate(background, style, 0, UiCtlSeparatorProc), {340, y}, {300, 0});
        FrameSetRect(FrameCreate(background, style | UI_SEPARATOR_VERTICAL, 0, UiCtlSeparatorProc),
                     {700 + 460 - y, 380}, {0, 100});
        y -= 30;
    }
    harness.WaitUntilStill();
    FrameSetRect(FrameCreate(background, 0, 0, UiCtlAnimSelectionProc), {20, 250}, {77, 77});
    FrameSetRect(FrameCreate(background, UI_SELECTION_LARGE, 0, UiCtlAnimSelectionProc), {120, 200},
                 {200, 150});
    // A fixed step of the clock decides which moment of the selection animation is seen.
    harness.Advance(1000);
    harness.TakeScreenshot("controls-panels");
}

// Creates a control with its procedure in place from the start, so that the procedure can receive
// the parameter on creation. Class flags are added afterwards, and only if there are some. Several
// callers name just the first corner; the subtraction then gives a negative size, (-20, -460) for
// {20, 460, 0, 0}.
static FrameId CreateControl(FrameId parent, FrameProc proc, u32 styles, const Rect2f & rect,
                             FrameParam param = nullptr, u32 classFlags = 0) {
    const FrameId frame = FrameCreate(parent, styles, 0, proc, param);
    if (classFlags) FrameSubclassFlags(frame, proc, classFlags);
    FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    return frame;
}
// Wraps a literal as plain coded text, the form in which captions are passed to the controls here.
static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

TEST(UiControlsGallery, Buttons) {
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);
    const FrameId window = FrameCreate(background, 0, 2, [](const FrameMsg &) {});
    FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE);
    FrameSetRect(window, {20, 20}, {984, 728});
    f32 y = 620;
    // Four rows come out of the two loops, at y 620, 580, 540 and 500: normal and default style
    // without the light flag, then both with it. The columns show the button as created, checked
    // and disabled.
    for (const u32 classFlags : {0u, UI_BTN_LIGHT})
        for (const u32 style : {0u, CTLBTN_STYLE_DEFAULT}) {
            const u32 styles = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_TOGGLE | style;
            CreateControl(window, UiCtlBtnProc, styles, {20, y, 140, y + 35}, Text(u"_Accept"), classFlags);
            CtlBtnSetChecked(CreateControl(window, UiCtlBtnProc, styles, {140, y, 260, y + 35},
                                           Text(u"Pressed"), classFlags),
                             true);
            FrameEnable(CreateControl(window, UiCtlBtnProc, styles, {260, y, 380, y + 35}, Text(u"Disabled"),
                                      classFlags),
                        false);
            y -= 40;
        }
    // The same three states for check boxes at y 460 and for radio buttons at y 430.
    for (const u32 style : {CTLBTN_STYLE_TOGGLE, CTLBTN_STYLE_RADIO}) {
        CreateControl(window, UiCtlBtnProc, style, {20, y, 0, 0}, Text(u"Show names"));
        CtlBtnSetChecked(CreateControl(window, UiCtlBtnProc, style, {140, y, 0, 0}, Text(u"Show allies")),
                         true);
        const FrameId disabled =
            CreateControl(window, UiCtlBtnProc, style, {280, y, 0, 0}, Text(u"Not here"));
        // Among the disabled ones the check box is checked and the radio button is not, so both
        // looks of a disabled mark are seen.
        CtlBtnSetChecked(disabled, style == CTLBTN_STYLE_TOGGLE);
        FrameEnable(disabled, false);
        y -= 30;
    }
    CreateControl(window, UiCtlPlusBtnProc, 0, {20, y, 0, 0});
    CreateControl(window, UiCtlFlatBtnProc, 0, {80, y, 0, 0}, Text(u"Flat"));
    CreateControl(window, UiCtlTipBtnProc, CTLBTN_STYLE_PLAIN, {140, y, 0, 0}, Text(u"In a tip"));
    CtlBtnSetChecked(CreateControl(window, UiCtlBtnExpandProc, 0, {260, y, 276, y + 16}), true);
    CreateControl(window, UiCtlBtnExpandProc, 0, {280, y, 296, y + 16});
    y -= 50;
    for (const bool isEnabled : {true, false}) {
        // The range is handed over by address and lives only for this pass of the loop, so the
        // slider must take what it needs from it while it is being created.
        const CtlRange range = {0, 10};
        const FrameId slider = CreateControl(window, UiCtlSliderProc, 0, {20, y, 220, y + 32}, &range);
        CtlSliderSetValue(slider, 3);
        FrameEnable(slider, isEnabled);
        y -= 35;
    }
    const FrameId horizontal =
        CreateControl(window, UiCtlScrollProc, CTLSCROLL_STYLE_HORIZONTAL, {20, y, 320, y + 16});
    const FrameId vertical = CreateControl(window, UiCtlScrollProc, 0, {360, y, 376, y + 150});
    // Both directions get the same values. Position 30 with a page of 20 leaves room on either
    // side within 0 to 99.
    for (const FrameId scroll : {horizontal, vertical}) {
        CtlScrollSetRange(scroll, {0, 99});
        CtlScrollSetPage(scroll, 20);
        CtlScrollSetPos(scroll, 30);
    }

    // Starts the right-hand column at the top again, from x 420.
    y = 620;
    CreateControl(window, UiCtlTitleProc, CTLTEXT_STYLE_CENTRE, {420, y, 760, y + 32},
                  Text(u"Provisions for the road"));
    CreateControl(window, UiCtlLabelProc, 0, {420, y - 40, 0, 0}, Text(u"A heading"));
    CreateControl(window, UiCtlSmallLabelProc, 0, {420, y - 60, 0, 0}, Text(u"A small label"));
    CreateControl(window, CtlTextProc, 0, {420, y - 80, 0, 0},
                  Text(u"What is said in the plain style of text."));
    // Gives the list a sunken-in parent of its own, so the items below are placed relative to this
    // panel and not to the window.
    const FrameId well = FrameCreate(window, 0, 9, [](const FrameMsg &) {});
    FrameSubclass(well, UiCtlPanelSkinProc, 0);
    FrameSetRect(well, {420, y - 230}, {240, 130});
    const char16_t * const names[] = {u"Ember Lance", u"Stone Vow", u"Grey Mantle", u"Salt Circle",
                                      u"Long Echo"};
    for (u32 i = 0; i < ArrayLength(names); ++i) {
        // Items are 20 high with a gap of 2 and run downwards: 90, 68, 46, 24, 2. The expression
        // is unsigned, so five names are the limit: a sixth would compute 90 - 110 and wrap to a
        // huge number before the cast.
        const f32 at = static_cast<f32>(90 - 22 * i);
        const FrameId item =
            CreateControl(well, UiCtlTextSelectableProc, 0, {2, at, 226, at + 20}, Text(names[i]));
        // One item is selected and another disabled; the rest show the ordinary look.
        if (i == 1) CtlTextSelectableSelect(item);
        if (i == 3) FrameEnable(item, false);
    }
    // A positive and a negative number show how the sign changes the line; the negative one is
    // placed 30 lower, at y 470 instead of 500.
    for (const i32 value : {480, -12}) {
        const FrameId stat =
            CreateControl(window, UiCtlStatProc, 0, {700, y - 120 - (value < 0 ? 30.0f : 0.0f), 880, 0});
        UiCtlStatSetName(stat, Text(value < 0 ? u"Against fire" : u"Health"));
        UiCtlStatSetNumber(stat, value);
        // Replaces the size from the creation call, whose rectangle had no useful upper edge.
        FrameSetSize(stat, {180, 26});
    }
    CreateControl(window, UiCtlGroupHeaderProc, 0, {420, y - 280, 676, y - 256}, Text(u"Skills of the road"));
    for (const bool isDone : {true, false})
        UiCtlBulletSetDone(CreateControl(window, UiCtlBulletProc, 0, {isDone ? 700.0f : 720, y - 180, 0, 0}),
                           isDone);
    UiCtlWebLinkSetText(CreateControl(window, UiCtlWebLinkProc, 0, {420, y - 310, 0, 0}),
                        Text(u"More about salt circles"));
    // The link number goes in by address as creation parameter, unlike the web link above, which
    // is given its text by a setter.
    constexpr u32 LINK = 13;
    CreateControl(window, UiCtlUrlProc, 0, {420, y - 330, 0, 0}, &LINK);
    CreateControl(window, UiCtlHideUiProc, 0, {420, y - 360, 0, 0});
    harness.WaitUntilStill();
    // This point is not relative to the window. The button starts at (20, 620) inside a window
    // that itself starts at (20, 20), so moving the window or the first row means changing this
    // point too. The wait before it puts the button in place, and the wait after it lets the hover
    // look appear.
    harness.MoveMouse({120, 690});  // over the first button
    harness.WaitUntilStill();
    harness.TakeScreenshot("controls-buttons");
}

TEST(UiControlsGallery, Bars) {
    UiHarness harness;
    const FrameId background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc);
    f32 y = 700;
    // Walks the enumeration by number, its last value included, so the skins must be numbered from
    // 0 without gaps and UI_ACTION_PLAIN must stay the last. The fill grows with the skin: 20 for
    // skin 0, 60 for skin 2.
    for (u32 skin = 0; skin <= UI_ACTION_PLAIN; ++skin, y -= 30) {
        const FrameId bar = CreateControl(background, UiCtlProgressActionProc, 0, {20, y, 260, y + 22});
        CtlProgressSetValue(bar, 20 + 20 * skin);
        CtlProgressSetCodedText(bar, Text(u"Ember Lance"));
        UiCtlProgressActionSetSkin(bar, static_cast<UiActionSkin>(skin));
    }
    y = 700;
    for (u32 skin = 0; skin <= UI_STAT_PLAIN; ++skin, y -= 26) {
        const FrameId bar =
            CreateControl(background, UiCtlProgressStatProc, CTLPROGRESS_STYLE_VALUES, {300, y, 480, y + 20});
        CtlProgressSetValue(bar, 60);
        UiCtlProgressStatSetSkin(bar, static_cast<UiStatSkin>(skin));
        // The cast comes before the subtraction to keep it signed: skin 0 gets rate -4, skin 4
        // gets 0, and later skins get positive rates.
        UiCtlProgressStatSetRate(bar, static_cast<i32>(skin) - 4);
        // The first four bars cover the combinations of two states: 0 has neither, 1 is hovered, 2
        // is selected, 3 is both.
        UiCtlProgressStatSetHovered(bar, skin == 1 || skin == 3);
        UiCtlProgressStatSetSelected(bar, skin == 2 || skin == 3);
        // Available is set above the value, 80 against 60, so the part between them can be seen.
        if (skin == 5) UiCtlProgressStatSetAvailable(bar, 80);
    }
    y = 700;
    // UI_STAT_NO_TEAM is the end of the loop and gets no bar. Teams from 6 on also show the
    // transparent variant.
    for (u32 team = 0; team < UI_STAT_NO_TEAM; ++team, y -= 26) {
        const u32 styles = UI_STAT_WIDE | (team > 5 ? UI_STAT_TRANSPARENT : 0);
        const FrameId bar = CreateControl(background, UiCtlProgressStatProc, styles, {520, y, 640, y + 20});
        CtlProgressSetValue(bar, 70);
        UiCtlProgressStatSetSkin(bar, UI_STAT_HEALTH);
        UiCtlProgressStatSetTeam(bar, team);
    }
    const FrameId mission = CreateControl(background, UiCtlProgressMarkerProc, 0, {20, 500, 260, 520});
    CtlProgressSetValue(mission, 40);
    UiCtlProgressMarkerSetArrows(mission, 3);
    UiCtlProgressMarkerSetFillColor(mission, 0xFF4080D0);
    UiCtlProgressMarkerSetBorderColor(mission, 0xFFD9BE7C);
    const FrameId effect = CreateControl(background, UiCtlProgressSmoothProc, 0, {20, 470, 100, 474});
    CtlProgressSetValue(effect, 60);
    UiCtlProgressSmoothSetColor(effect, 0xFF60C040);
    // No style asks for a standing bar; only the rectangle, 20 wide and 140 high, makes it one.
    const FrameId vertical = CreateControl(background, UiCtlProgressStatProc, 0, {20, 300, 40, 440});
    CtlProgressSetValue(vertical, 70);
    UiCtlProgressStatSetSkin(vertical, UI_STAT_ENERGY);
    // These two bars must be the last children created, the interrupted one at the very end,
    // because the flash loop below finds them by their place among the background's children.
    for (const bool isDone : {true, false}) {
        const FrameId bar = CreateControl(background, UiCtlProgressActionProc, 0,
                                          {80, isDone ? 400.0f : 360, 260, isDone ? 422.0f : 382});
        UiCtlProgressActionSetSkin(bar, isDone ? UI_ACTION_DONE : UI_ACTION_INTERRUPTED);
        CtlProgressSetValue(bar, 50);
    }
    harness.Advance(800);
    // Goes backwards from the last child: the first pass meets the interrupted bar, the second the
    // done bar, and i picks the matching flash. The counter is a FrameId because it shares the
    // declaration with bar, and the two passes rely on FRAME_NONE being zero.
    for (FrameId bar = FrameGetRelative(background, FRAME_LAST), i = FRAME_NONE; i < 2;
         bar = FrameGetRelative(background, FRAME_PREV, bar), i = static_cast<FrameId>(i + 1))
        UiCtlProgressActionFlash(bar, i ? UI_ACTION_WAS_DONE : UI_ACTION_WAS_INTERRUPTED);
    // The picture is taken a fixed time after the flash was started, while waiting for stillness
    // could let it run out.
    harness.Advance(250);
    harness.TakeScreenshot("controls-bars");
}
