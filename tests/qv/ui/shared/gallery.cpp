// Renders the shared controls to images, for visual inspection.
#include "engine/controls/ctlimagelist.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/frame/frameint.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "qv/const/constmission.h"
#include "qv/guild/gldcli.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/shared/dlgnetcancel.h"
#include "qv/ui/shared/uiartframes.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/shared/uimapthumb.h"
#include "qv/ui/shared/uinamecreator.h"
#include "qv/ui/shared/uireauth.h"
#include "qv/ui/shared/uistartmenuicon.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uiart.h"
#include "testlib/uiharness.h"

// Filled by the background, which is the parent of the controls and therefore receives their
// notifications.
static std::vector<CardChosen> s_chosen;

static void BackgroundProc(const FrameMsg & msg) {
    if (const auto * child = msg.As<FrameMsgChildNotify>())
        if (const auto * chosen = child->notify.As<CardChosen>()) s_chosen.push_back(*chosen);
    // Drawing is requested by layer. Without the test for the background layer the colour would be
    // added for other layers too.
    if (msg.id != FrameMsgDraw::ID || !msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) return;
    const Rect2f & outer = msg.Data<FrameMsgDraw>().outerRect;
    FrameContentAddColor(msg.frame, outer, 0xFF303A44, FRAME_LAYER_BACKGROUND);
}

// A harness with one coloured background that fills the screen. Controls are added as its
// children, so their notifications arrive in BackgroundProc.
class SharedControls {
public:
    SharedControls() { background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc); }
    // The rectangle is given by its corners and converted to position and size: {40, 480, 240,
    // 660} becomes 200 by 180 at 40, 480. Each control gets the next child code, starting at 2.
    FrameId Add(FrameProc proc, u32 styles, const Rect2f & rect, FrameParam param = nullptr) {
        const FrameId frame = FrameCreate(background, styles, ++m_codes, proc, param);
        FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
        return frame;
    }
    UiHarness harness;
    FrameId background;

private:
    u32 m_codes = 1;
};

static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

TEST(UiSharedGallery, CardCarousel) {
    SharedControls controls;
    const UiCardSelectParams params = {{0.333f, 1.3f}, 0, 0.989f, 8};
    const FrameId cards = controls.Add(UiCardSelectProc, 0, {0, 150, 1024, 650}, &params);
    const char16_t * const names[] = {u"Warden", u"Ranger", u"Weaver", u"Healer", u"Caller"};
    for (u32 i = 0; i < ArrayLength(names); ++i) {
        // Each card is lighter than the one before, without a carry into the alpha byte: card 4 is
        // 0xFFA08080.
        const HGrMaterial material = GrMaterialCreateSolid(0xFF204060 + i * 0x201008, FRAME_MATERIAL_FLAGS);
        // Card 3 is added disabled, which the keyboard steps below rely on.
        UiCardSelectAdd(cards, material, i != 3);
        HandleClose(material);
        UiCardSelectSetLabel(cards, i, Text(names[i]), i % 2 != 0);
    }
    controls.harness.Advance(3000);
    // The middle of the carousel, which spans 0 to 1024 and 150 to 650. Card 2 of the five lies
    // there.
    controls.harness.Click({512, 400});
    EXPECT_EQ(UiCardSelectGetSelected(cards), 2u);
    controls.harness.DoubleClick({512, 400});
    EXPECT_TRUE(s_chosen.back().card == 2 && s_chosen.back().isDoubleClick);
    // The first click may have hit another card: then a double click only selects.
    FrameSend<FrameMsgMouseDown>(FrameFind(cards),
                                 {{FRAME_BUTTON_LEFT, true, {-0.25f, -0.2f}, true, 1, 0, 0}});
    // The message is a double click to the left of the middle, on card 1 while card 2 is selected.
    // It is reported as a plain selection.
    EXPECT_TRUE(s_chosen.back().card == 1 && !s_chosen.back().isDoubleClick);
    UiCardSelectSelect(cards, 2);
    controls.harness.PressKey(OS_KEY_RIGHT);
    EXPECT_EQ(UiCardSelectGetSelected(cards), 4u) << "skips the disabled card";
    controls.harness.PressKey(OS_KEY_RIGHT);
    // Moving right from the last card wraps around to the first.
    EXPECT_EQ(UiCardSelectGetSelected(cards), 0u);
    controls.harness.Advance(2000);
    controls.harness.TakeScreenshot("ui-cards");
    UiCardSelectEnable(cards, 0, false);
    // Disabling the selected card passes the selection on to the next enabled one.
    EXPECT_EQ(UiCardSelectGetSelected(cards), 1u);
    UiCardSelectClear(cards);
    EXPECT_EQ(UiCardSelectGetSelected(cards), UI_CARD_NONE);
    // Runs one more frame with no cards, since an empty carousel must still update.
    controls.harness.Step();
}

TEST(UiSharedGallery, NameCreator) {
    SharedControls controls;
    const GmNameKind character = NAME_KIND_CHARACTER, tag = NAME_KIND_TAG;
    const FrameId wrong = controls.Add(UiNameCreatorProc, 0, {40, 300, 440, 740}, &character);
    const FrameId right = controls.Add(UiNameCreatorProc, 0, {520, 300, 920, 740}, &character);
    controls.Add(UiNameCreatorProc, 0, {40, 40, 440, 280}, &tag);
    controls.harness.WaitUntilStill();
    // Typed text goes to the focused frame, so the input field, child 1, needs the focus first.
    FrameSetFocus(FrameGetChild(wrong, 1));
    controls.harness.Type(u"maren7");
    EXPECT_FALSE(UiNameCreatorIsValid(wrong));
    FrameSetFocus(FrameGetChild(right, 1));
    // Lower case and a trailing space are accepted. The creator capitalizes both words and drops
    // the space, as the comparison below shows.
    controls.harness.Type(u"maren tollgate ");
    EXPECT_TRUE(UiNameCreatorIsValid(right));
    char16_t name[32];
    UiNameCreatorGetText(right, name, 32);
    EXPECT_EQ(std::u16string(name), u"Maren Tollgate");
    controls.harness.WaitUntilStill();
    controls.harness.TakeScreenshot("ui-names");
}

TEST(UiSharedGallery, SmallControls) {
    SharedControls controls;
    for (u32 i = 0; i < START_MENU_ITEMS; ++i) {
        const auto item = static_cast<StartMenuItem>(i);
        // Icons are 24 wide and start 28 apart, which leaves a gap of 4: icon 5 starts at 180.
        const f32 x = 40 + 28.0f * static_cast<f32>(i);
        const FrameId icon = controls.Add(StartMenuIconProc, 0, {x, 700, x + 24, 724}, &item);
        // Every fifth icon, beginning with index 4, is drawn open, so both states are in the
        // picture.
        if (i % 5 == 4) StartMenuIconSetOpen(icon, true);
    }
    controls.Add(UiPanelProc, 0, {40, 480, 240, 660});
    for (const u32 style : {0u, UI_CAPTION_RESTORE, UI_CAPTION_MINIMIZE}) {
        // Puts the three variants side by side: no style at 600, restore at 630, minimize at 660.
        const f32 x = 600 + (style ? style == UI_CAPTION_RESTORE ? 30.0f : 60 : 0);
        controls.Add(UiCaptionButtonProc, style, {x, 700, x + 21, 721});
    }
    const GuildTabard guild = {0x25, 0x63, 0x11, 7, 1, 12, 0};
    // The second tabard has no guild data, to show what is drawn without it.
    const UiTabard tabard = {0, &guild}, plain = {1, nullptr};
    controls.Add(UiCtlTabardProc, 0, {280, 530, 344, 658}, &tabard);
    controls.Add(UiCtlTabardProc, UI_TABARD_CLOTH, {360, 530, 424, 658}, &tabard);
    controls.Add(UiCtlTabardProc, UI_TABARD_CLOTH | UI_TABARD_SMALL, {440, 530, 504, 658}, &plain);
    const u32 map = 5;
    controls.Add(UiCtlMapThumbProc, 0, {540, 500, 700, 660}, &map);
    controls.Add(UiReauthPanelProc, 0, {40, 240, 400, 460});

    UiIconCreateOverlays();
    // The list needs one place for each entry of the flags below, since the loop draws into places
    // 0 to 5.
    const HFrameImageList icons = UiIconCreate(6);
    const UiIconFlags flags[] = {UI_ICON_PLAIN,  UI_ICON_PLAIN,     UI_ICON_GREY,
                                 UI_ICON_LOCKED, UI_ICON_OVERLAY_A, UI_ICON_OVERLAY_B};
    for (u32 i = 0; i < ArrayLength(flags); ++i) {
        // Icons 0 and 1 have the same flag, so the false passed for icon 1 can be compared with
        // its neighbour.
        UiIconDrawSkill(icons, i, i != 1, flags[i]);
        const CtlListImage image = {icons, i};
        const f32 x = 440 + 64.0f * static_cast<f32>(i);
        controls.Add(CtlImageListProc, 0, {x, 380, x + 56, 436}, &image);
    }
    HandleClose(icons);
    controls.harness.WaitUntilStill();
    controls.harness.TakeScreenshot("ui-controls");
    // Comes after the screenshot, because the icons must last until they are drawn.
    UiIconClearAll();
}

TEST(UiSharedGallery, WaitDialogAppearsAfterThreeSeconds) {
    SharedControls controls;
    const FrameId dialog = controls.Add(DlgNetCancelProc, 0, {});
    // Checks both sides of the limit: still hidden after 2.9 seconds, visible after 3.1.
    controls.harness.Advance(2900);
    EXPECT_FALSE(FrameIsShown(dialog));
    controls.harness.Advance(200);
    EXPECT_TRUE(FrameIsShown(dialog));
    controls.harness.WaitUntilStill();
    controls.harness.TakeScreenshot("ui-waiting");
}
