// Pages for the body height, the colours of the clothes and the name, and the camera help.
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlslider.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/const/constpregame.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/item/itcli.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/game/controls/gmcolorpick.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/shared/uiartframes.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/shared/uinamecreator.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace {

class CCreationPage : public UiCtlInstance {
protected:
    void OnCreate(FrameParam createParam) override {
        if (!VERIFY(createParam)) return;
        m_context = const_cast<CrContext *>(createParam.As<CrContext>());
        OnCreatePage();
    }
    virtual void OnCreatePage() = 0;
    CrContext * m_context = nullptr;
};

// --- height: the slider spans the range of the head's position in the scene

class CHeightPage final : public CCreationPage {
    enum ChildCode : u32 {
        CHILD_LABEL,
        CHILD_SLIDER,
        CHILD_MARKER,
    };
    static constexpr i32 MIN_HEIGHT_VALUE = -8, MAX_HEIGHT_VALUE = 7;

    void OnCreatePage() override {
        constexpr TextId TEXT_HEIGHT{418};
        static constexpr CtlRange RANGE = {MIN_HEIGHT_VALUE, MAX_HEIGHT_VALUE};
        FrameIgnoreMouse(Id());
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LABEL, CtlTextProc, TextEncode(TEXT_HEIGHT));
        FrameSetTextStyle(Child(CHILD_LABEL), CONST_STYLE_HEADER_2);
        FrameCreate(Id(), CTLSLIDER_STYLE_VERTICAL, CHILD_SLIDER, UiCtlSliderProc, &RANGE, u"HeightSlider");
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_MARKER, MarkerProc, nullptr, u"SliderMarker");
        FrameSetDepth(Child(CHILD_MARKER), FRAME_DEPTH_BELOW);
        FrameIgnoreMouse(Child(CHILD_MARKER));
        HandleChild<SliderChanged>(CHILD_SLIDER, &CHeightPage::OnSliderChanged);
        HandleChild<SliderReleased>(CHILD_SLIDER, &CHeightPage::OnSliderChanged);
        Listen<CrAppearanceChanged>(&CHeightPage::RefreshSlider);
        Listen<CrSexChanged>(&CHeightPage::RefreshSlider);
        FrameSubscribe<FrameMsgBeforeRender>(Id());
        RefreshSlider();
        HideControls();
    }
    static void MarkerProc(const FrameMsg & msg) {
        if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().clientRect, SKIN_TIP_TINTED,
                      FRAME_LAYER_BACKGROUND);
        FrameCallBaseProc(msg);
    }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) HideControls();
    }
    void HideControls() {  // The controls fade in together with the character.
        m_isCharacterVisible = false;
        for (const u32 child : {CHILD_LABEL, CHILD_SLIDER, CHILD_MARKER}) FrameSetOpacity(Child(child), 0);
    }
    void OnSliderChanged() {
        UiPlaySound(UI_SOUND_CARD_HOVER);
        m_context->SetAppearanceSlot(CHAR_APPEARANCE_HEIGHT,
                                     static_cast<u32>(CtlSliderGetValue(Child(CHILD_SLIDER))));
    }
    void RefreshSlider() {
        const u32 height =
            CharCliAppearanceGetSlot(CHAR_APPEARANCE_HEIGHT, m_context->GetCurrentAppearance());
        CtlSliderSetValue(Child(CHILD_SLIDER), static_cast<i32>(height));
    }
    void OnBeforeRender(const FrameMsgBeforeRender &) override {
        if (!FrameIsVisible(Id())) return;
        const UiPregameHeadRange range = UiPregameGetHeadRange(m_context->Scene());
        const bool isVisible = range.lower != range.upper && range.upper <= 1 && range.lower >= -1;
        if (std::exchange(m_isCharacterVisible, isVisible) != isVisible) FadeControls();
        if (!isVisible || (range.lower == m_headLower && range.upper == m_headUpper)) return;
        m_headLower = range.lower, m_headUpper = range.upper;
        LayOutControls();
    }
    void FadeControls() {
        constexpr f32 FADE_SECONDS = 1;
        for (const u32 child : {CHILD_LABEL, CHILD_SLIDER, CHILD_MARKER})
            FrameFadeOpacity(Child(child), !m_isCharacterVisible, m_isCharacterVisible, FADE_SECONDS);
    }
    void OnSize(const FrameMsgSize &) override { LayOutControls(); }
    void LayOutControls() {
        constexpr f32 WIDTH = 28, MIN_HEIGHT = 120, X_FRACTION = 0.62f, GAP = 6, TITLE_HEIGHT = 56;
        const Coord2f size = FrameGetGeometry(Id()).size;
        const f32 lowerY = (m_headLower + 1) / 2 * size.y, upperY = (m_headUpper + 1) / 2 * size.y;
        const f32 height = std::max(MIN_HEIGHT, upperY - lowerY), x = size.x * X_FRACTION;
        const Coord2f labelSize = FrameCalcSize(Child(CHILD_LABEL));
        const f32 top = std::min((lowerY + upperY + height) / 2, size.y - TITLE_HEIGHT - labelSize.y - GAP);
        for (const u32 child : {CHILD_SLIDER, CHILD_MARKER})
            FrameSetRect(Child(child), {x, top - height}, {WIDTH, height});
        FrameSetRect(Child(CHILD_LABEL), {x + WIDTH / 2 - labelSize.x / 2, top + GAP}, labelSize);
    }

    f32 m_headLower = 0;
    f32 m_headUpper = 0.5f;
    bool m_isCharacterVisible = false;  // the character is completely visible
};

// --- colours

class CColorsPage final : public UiCtlLayoutPanelOn<CCreationPage> {
    static constexpr u32 SLOTS[] = {EQUIP_HEAD, EQUIP_CHEST, EQUIP_LEGS, EQUIP_HANDS, EQUIP_FEET};
    // first codes; add the slot
    static constexpr u32 CHILD_LABELS = 0, CHILD_ITEMS = 10, CHILD_COLORS = 20;
    static constexpr u32 CHILD_SHOW_HEADGEAR = 30;

    void OnCreatePage() override {
        constexpr u32 LABEL_TEXTS[ITEM_EQUIP_SLOTS] = {390, 391, 386, 387, 385, 389, 388};
        for (u32 i = 0; ConstItemColorGetChoice(i); ++i) m_colors.push_back(ConstItemColorGetChoice(i));
        const GmColorPick pickParams = {
            .colors = m_colors.data(), .count = static_cast<u32>(m_colors.size()), .rows = 2};
        m_layout.BeginColumn().SetMargins({12, 6, 12, 6});
        for (const u32 slot : SLOTS) {
            const GmItemImage imageParams = {.flags = GM_ITEM_IMAGE_NO_TIP,
                                             .item = m_context->GetEquippedItem(slot)};
            FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LABELS + slot, CrLabelProc,
                        TextEncode(TextId{LABEL_TEXTS[slot]}));
            FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ITEMS + slot, GmItemImageProc, &imageParams);
            FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_COLORS + slot, GmColorPickProc, &pickParams);
            HandleChild(CHILD_COLORS + slot, &CColorsPage::OnColorPicked);
            m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
            m_layout.AddFrame(CHILD_LABELS + slot, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
            if (slot == EQUIP_HEAD) AddHeadgearCheckBox();
            m_layout.End();
            m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({0, 6, 0, 2});
            m_layout.AddFrame(CHILD_ITEMS + slot, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({39, 48});
            m_layout.AddSpace(8);
            m_layout.AddFrame(CHILD_COLORS + slot, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({112, 56});
            m_layout.End();
        }
        m_layout.End();
        Listen<CrItemChanged>(&CColorsPage::OnItemChanged);
        Listen<CrSexChanged>(&CColorsPage::OnSexChanged);
        for (const u32 slot : SLOTS) OnItemChanged({slot});
        FrameSubscribe<FrameMsgMouseFocusMoved>(Id());
        Handle<FrameMsgMouseFocusMoved>(&CColorsPage::OnPointerMoved);
        Listen<CrProfessionChanged>(&CColorsPage::HighlightFirstSlot);
        HighlightFirstSlot();
    }
    void HighlightFirstSlot() {
        HighlightSlot(m_context->Profession() == PROFESSION_STORMCALLER ? EQUIP_CHEST : EQUIP_HEAD);
    }
    void OnPointerMoved(const FrameMsgMouseFocusMoved & moved) {
        for (const u32 slot : SLOTS)
            for (const FrameId frame : GetSlotControls(slot))
                if (frame && FrameIsDescendant(frame, moved.newFrame)) return HighlightSlot(slot);
    }
    std::array<FrameId, 4> GetSlotControls(u32 slot) const {
        return {Child(CHILD_LABELS + slot), Child(CHILD_ITEMS + slot), Child(CHILD_COLORS + slot),
                slot == EQUIP_HEAD ? Child(CHILD_SHOW_HEADGEAR) : FRAME_NONE};
    }
    // Highlights the controls of one slot by dimming all others.
    void HighlightSlot(u32 highlighted) {
        constexpr f32 DIMMED_OPACITY = 0.45f, FADE_SECONDS = 0.25f;
        if (std::exchange(m_highlightedSlot, highlighted) == highlighted) return;
        for (const u32 slot : SLOTS)
            for (const FrameId frame : GetSlotControls(slot))
                if (frame)
                    FrameFadeOpacity(frame, FrameGetOpacity(frame), slot == highlighted ? 1 : DIMMED_OPACITY,
                                     FADE_SECONDS);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
    }
    void OnColorPicked(u32 child, const ColorPicked & picked) {
        const u32 slot = child - CHILD_COLORS;
        UiPlaySound(UI_SOUND_SELECT);
        m_context->SetColor(slot, m_colors[picked.color]);
        if (slot != EQUIP_HEAD) return;
        CtlBtnSetChecked(Child(CHILD_SHOW_HEADGEAR), true);
        m_context->SetShowsHeadgear(true);
    }
    void AddHeadgearCheckBox() {
        constexpr TextId TEXT_SHOW_HEADGEAR{409};
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_SHOW_HEADGEAR, UiCtlBtnProc,
                    TextEncode(TEXT_SHOW_HEADGEAR), u"ShowHead");
        CtlBtnSetChecked(Child(CHILD_SHOW_HEADGEAR), m_context->ShowsHeadgear());
        HandleChild(CHILD_SHOW_HEADGEAR, &CColorsPage::OnHeadgearChecked);
        m_layout.AddFrame(CHILD_SHOW_HEADGEAR, CTLLAYOUT_RIGHT, CTLLAYOUT_MIDDLE);
    }
    void OnHeadgearChecked(const BtnChecked & checked) {
        UiPlaySound(UI_SOUND_SELECT);
        m_context->SetShowsHeadgear(checked.isChecked);
    }
    // Bare hands and the headgear of two professions cannot be dyed.
    static bool CanDye(u32 slot, u32 item) {
        const u32 profession = item ? ItemCliGetProfession(item) : u32{PROFESSION_NONE};
        if (item && ItemCliGetData(item).flags & ITEM_NO_DYE) return false;
        return slot != EQUIP_HEAD ||
               (profession != PROFESSION_STORMCALLER && profession != PROFESSION_BANNERLING);
    }
    void OnItemChanged(const CrItemChanged & changed) {
        if (!Child(CHILD_COLORS + changed.slot)) return;
        GmItemImageSetItem(Child(CHILD_ITEMS + changed.slot), m_context->GetEquippedItem(changed.slot));
        FrameShow(Child(CHILD_COLORS + changed.slot),
                  CanDye(changed.slot, m_context->GetEquippedItem(changed.slot)));
        const auto currentColor = std::ranges::find(m_colors, m_context->GetColor(changed.slot));
        GmColorPickSetColors(Child(CHILD_COLORS + changed.slot), m_colors.data(),
                             static_cast<u32>(currentColor - m_colors.begin()));
    }
    void OnSexChanged() {  // Women's clothes have different icons.
        for (const u32 slot : SLOTS) {
            UiIconForgetItem(m_context->GetEquippedItem(slot));
            OnItemChanged({slot});
        }
    }

    std::vector<u32> m_colors;
    u32 m_highlightedSlot = ITEM_EQUIP_SLOTS;  // ITEM_EQUIP_SLOTS: none
};

// --- name

class CNamePage final : public UiCtlLayoutPanelOn<CCreationPage> {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

    void GetName(char16_t * name, u32 chars) const { UiNameCreatorGetText(Child(CHILD_NAME), name, chars); }

private:
    enum ChildCode : u32 {
        CHILD_LABEL,
        CHILD_NAME,
    };

    void OnCreatePage() override {
        constexpr TextId TEXT_NAME{359};
        static constexpr GmNameKind NAME_KIND = NAME_KIND_CHARACTER;
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LABEL, CtlTextProc, TextEncode(TEXT_NAME));
        FrameSetTextStyle(Child(CHILD_LABEL), CONST_STYLE_HEADER_1);
        CtlTextSetColor(Child(CHILD_LABEL), UI_CREAM);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, UiNameCreatorProc, &NAME_KIND, u"NewName");
        m_layout.BeginColumn().SetMargins({.left = 14, .bottom = 12, .right = 14, .top = 12});
        m_layout.AddFrame(CHILD_LABEL, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({.bottom = 8});
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
        m_layout.End();
        HandleChild<NameChecked>(CHILD_NAME, &CNamePage::OnNameChecked);
        FrameSetFocus(Child(CHILD_NAME));
    }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) FrameSetFocus(Child(CHILD_NAME));
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
    }
    void OnNameChecked() {
        UiPlaySound(UI_SOUND_CARD_HOVER);
        m_context->SetNameAccepted(UiNameCreatorIsValid(Child(CHILD_NAME)));
    }
};

}  // namespace

void CrHeightProc(const FrameMsg & msg) { UiCtlInstanceProc<CHeightPage>(msg); }
void CrColorsProc(const FrameMsg & msg) { UiCtlInstanceProc<CColorsPage>(msg); }
void CrNameProc(const FrameMsg & msg) { UiCtlInstanceProc<CNamePage>(msg); }
void CrNameGet(FrameId page, char16_t * name, u32 chars) { CtlCall(page, &CNamePage::GetName, name, chars); }

// --- camera help

namespace {

void MouseIconProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE)) {
        const HandleOwner<HGrMaterial> material = FrameArtMaterial(
            {.filename = FilePath(PREGAME_ROTATE_HINT.file), .dims = PREGAME_ROTATE_HINT.dims});
        FrameContentAddMaterial(msg.frame, msg.Data<FrameMsgDraw>().clientRect, material, {},
                                FRAME_LAYER_FACE);
    }
    FrameCallBaseProc(msg);
}

class CCameraHelp final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_MOUSE_ICON,
    };

    void OnCreate(FrameParam) override {
        static constexpr UiChild CHILDREN[] = {{CHILD_TEXT, u"TxtHelp", CtlTextProc, TextId{438}},
                                               {CHILD_MOUSE_ICON, u"ImgHelp", MouseIconProc}};
        FrameIgnoreMouse(Id());
        CreateChildren(CHILDREN, u"CharCreate-CameraHelp");
        CtlTextSetColor(Child(CHILD_TEXT), UI_WHITE);
        CtlTextSetTextFlags(Child(CHILD_TEXT), GR_FONT_SHADOW);
        FrameSubclass(Id(), UiPanelProc);
    }
};

}  // namespace

void CrCameraHelpProc(const FrameMsg & msg) { UiCtlInstanceProc<CCameraHelp>(msg); }
