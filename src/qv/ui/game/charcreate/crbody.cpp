// The height, the colours of the clothes, and the name.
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

class CPage : public UiCtlInstance {
protected:
    void OnCreate(FrameParam createParam) override {
        if (!VERIFY(createParam)) return;
        m_context = const_cast<CrContext *>(createParam.As<CrContext>());
        Begin();
    }
    virtual void Begin() = 0;
    CrContext * m_context = nullptr;
};

// --- height: the slider reaches from where the head would be at the least to where it would be at the greatest ----

class CHeightPage final : public CPage {
    enum ChildCode : u32 {
        CHILD_LABEL,
        CHILD_SLIDER,
    };
    static constexpr i32 LEAST = -8, MOST = 7;

    void Begin() override {
        static constexpr CtlRange RANGE = {LEAST, MOST};
        FrameIgnoreMouse(Id());
        FrameCreate(Id(), 0, CHILD_LABEL, CtlTextProc, TextEncode(TextId{418}));
        FrameSetTextStyle(Child(CHILD_LABEL), CONST_STYLE_HEADER_2);
        FrameCreate(Id(), CTLSLIDER_STYLE_VERTICAL, CHILD_SLIDER, UiCtlSliderProc, &RANGE, u"HeightSlider");
        HandleChild<SliderChanged>(CHILD_SLIDER, &CHeightPage::OnSlider);
        HandleChild<SliderReleased>(CHILD_SLIDER, &CHeightPage::OnSlider);
        Listen<CrAppearanceChanged>(&CHeightPage::Refresh);
        Listen<CrSexChanged>(&CHeightPage::Refresh);
        FrameSubscribe<FrameMsgBeforeRender>(Id());
        Refresh();
        Hide();
    }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) Hide();
    }
    void Hide() {  // it comes with the figure
        m_isSeen = false;
        for (const u32 child : {CHILD_LABEL, CHILD_SLIDER}) FrameSetOpacity(Child(child), 0);
    }
    void OnSlider() {
        UiPlaySound(UI_SOUND_CARD_HOVER);
        m_context->SetLook(CHAR_APPEARANCE_HEIGHT, static_cast<u32>(CtlSliderGetValue(Child(CHILD_SLIDER))));
    }
    void Refresh() {
        const u32 height = CharCliAppearanceGetSlot(CHAR_APPEARANCE_HEIGHT, m_context->Look());
        CtlSliderSetValue(Child(CHILD_SLIDER), static_cast<i32>(height));
    }
    void OnBeforeRender(const FrameMsgBeforeRender &) override {
        if (!FrameIsVisible(Id())) return;
        const UiPregameHeadRange span = UiPregameGetHeadRange(m_context->Scene());
        const bool isSeen = span.lower != span.upper && span.upper <= 1 && span.lower >= -1;
        if (std::exchange(m_isSeen, isSeen) != isSeen) Fade();
        if (!isSeen || (span.lower == m_lower && span.upper == m_upper)) return;
        m_lower = span.lower, m_upper = span.upper;
        Place();
    }
    void Fade() {
        constexpr f32 SECONDS = 1;
        for (const u32 child : {CHILD_LABEL, CHILD_SLIDER})
            FrameFadeOpacity(Child(child), !m_isSeen, m_isSeen, SECONDS);
    }
    void OnSize(const FrameMsgSize &) override { Place(); }
    void Place() {
        constexpr f32 WIDTH = 28, LEAST_HEIGHT = 120, BESIDE = 0.62f, GAP = 6, TITLE = 56;  // at the top
        const Coord2f size = FrameGetGeometry(Id()).size;
        const f32 low = (m_lower + 1) / 2 * size.y, high = (m_upper + 1) / 2 * size.y;
        const f32 height = std::max(LEAST_HEIGHT, high - low), x = size.x * BESIDE;
        const Coord2f label = FrameCalcSize(Child(CHILD_LABEL), {0, 0});
        const f32 top = std::min((low + high + height) / 2, size.y - TITLE - label.y - GAP);
        FrameSetRect(Child(CHILD_SLIDER), {x, top - height}, {WIDTH, height});
        FrameSetRect(Child(CHILD_LABEL), {x + WIDTH / 2 - label.x / 2, top + GAP}, label);
    }

    f32 m_lower = 0;
    f32 m_upper = 0.5f;
    bool m_isSeen = false;  // the figure, whole
};

// --- colours --------------------------------------------------------------------------------------------------

class CColorsPage final : public UiCtlLayoutPanelOn<CPage> {
    static constexpr u32 SLOTS[] = {EQUIP_HEAD, EQUIP_CHEST, EQUIP_LEGS, EQUIP_HANDS, EQUIP_FEET};
    static constexpr u32 CHILD_LABELS = 0, CHILD_ITEMS = 10, CHILD_COLORS = 20;  // plus the slot
    static constexpr u32 CHILD_SHOW_HEAD = 30;

    void Begin() override {
        constexpr u32 LABELS[ITEM_EQUIP_SLOTS] = {390, 391, 386, 387, 385, 389, 388};
        for (u32 i = 0; ConstItemColorGetChoice(i); ++i) m_colors.push_back(ConstItemColorGetChoice(i));
        const GmColorPick pick = {
            .colors = m_colors.data(), .count = static_cast<u32>(m_colors.size()), .rows = 2};
        m_layout.BeginColumn().SetMargins({12, 6, 12, 6});
        for (const u32 slot : SLOTS) {
            const GmItemImage image = {.flags = GM_ITEM_IMAGE_NO_TIP, .item = m_context->Item(slot)};
            FrameCreate(Id(), 0, CHILD_LABELS + slot, CtlTextProc, TextEncode(TextId{LABELS[slot]}));
            FrameSetTextStyle(Child(CHILD_LABELS + slot), CONST_STYLE_HEADER_2);
            FrameCreate(Id(), 0, CHILD_ITEMS + slot, GmItemImageProc, &image);
            FrameCreate(Id(), 0, CHILD_COLORS + slot, GmColorPickProc, &pick);
            HandleChild(CHILD_COLORS + slot, &CColorsPage::OnPicked);
            m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
            m_layout.AddFrame(CHILD_LABELS + slot, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
            if (slot == EQUIP_HEAD) AddShowHead();
            m_layout.End();
            m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({0, 6, 0, 2});
            m_layout.AddFrame(CHILD_ITEMS + slot, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({39, 48});
            m_layout.AddSpace(8);
            m_layout.AddFrame(CHILD_COLORS + slot, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({112, 56});
            m_layout.End();
        }
        m_layout.End();
        Listen<CrItemChanged>(&CColorsPage::OnItem);
        Listen<CrSexChanged>(&CColorsPage::OnSex);
        for (const u32 slot : SLOTS) OnItem({slot});
        FrameSubscribe<FrameMsgMouseFocusMoved>(Id());
        Handle<FrameMsgMouseFocusMoved>(&CColorsPage::OnPointer);
        Listen<CrProfessionChanged>(&CColorsPage::PutFirstForward);
        PutFirstForward();
    }
    void PutFirstForward() {
        PutForward(m_context->Profession() == PROFESSION_STORMCALLER ? EQUIP_CHEST : EQUIP_HEAD);
    }
    void OnPointer(const FrameMsgMouseFocusMoved & moved) {
        for (const u32 slot : SLOTS)
            for (const FrameId frame : PartsOf(slot))
                if (frame && FrameIsDescendant(frame, moved.now)) return PutForward(slot);
    }
    std::array<FrameId, 4> PartsOf(u32 slot) const {
        return {Child(CHILD_LABELS + slot), Child(CHILD_ITEMS + slot), Child(CHILD_COLORS + slot),
                slot == EQUIP_HEAD ? Child(CHILD_SHOW_HEAD) : FRAME_NONE};
    }
    // The piece that the player is at; the others are paler.
    void PutForward(u32 wanted) {
        constexpr f32 PALE = 0.45f, SECONDS = 0.25f;
        if (std::exchange(m_forward, wanted) == wanted) return;
        for (const u32 slot : SLOTS)
            for (const FrameId frame : PartsOf(slot))
                if (frame)
                    FrameFadeOpacity(frame, FrameGetOpacity(frame), slot == wanted ? 1 : PALE, SECONDS);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.client, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
    }
    void OnPicked(u32 child, const ColorPicked & picked) {
        const u32 slot = child - CHILD_COLORS;
        UiPlaySound(UI_SOUND_SELECT);
        m_context->SetColor(slot, m_colors[picked.color]);
        if (slot != EQUIP_HEAD) return;
        CtlBtnSetChecked(Child(CHILD_SHOW_HEAD), true);
        m_context->SetShowsHead(true);
    }
    void AddShowHead() {
        constexpr TextId TEXT_SHOW{409};
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_SHOW_HEAD, UiCtlBtnProc, TextEncode(TEXT_SHOW),
                    u"ShowHead");
        CtlBtnSetChecked(Child(CHILD_SHOW_HEAD), m_context->ShowsHead());
        HandleChild(CHILD_SHOW_HEAD, &CColorsPage::OnShowHead);
        m_layout.AddFrame(CHILD_SHOW_HEAD, CTLLAYOUT_RIGHT, CTLLAYOUT_MIDDLE);
    }
    void OnShowHead(const BtnChecked & box) {
        UiPlaySound(UI_SOUND_SELECT);
        m_context->SetShowsHead(box.isChecked);
    }
    // What these two professions wear on their heads is no cloth, and takes no dye; others' hands are bare.
    static bool HasColors(u32 slot, u32 item) {
        const u32 profession = item ? ItemCliGetProfession(item) : u32{PROFESSION_NONE};
        if (item && ItemCliGetData(item).flags & ITEM_NO_DYE) return false;
        return slot != EQUIP_HEAD ||
               (profession != PROFESSION_STORMCALLER && profession != PROFESSION_BANNERLING);
    }
    void OnItem(const CrItemChanged & changed) {
        if (!Child(CHILD_COLORS + changed.slot)) return;
        GmItemImageSetItem(Child(CHILD_ITEMS + changed.slot), m_context->Item(changed.slot));
        FrameShow(Child(CHILD_COLORS + changed.slot), HasColors(changed.slot, m_context->Item(changed.slot)));
        const auto at = std::ranges::find(m_colors, m_context->Color(changed.slot));
        GmColorPickSetColors(Child(CHILD_COLORS + changed.slot), m_colors.data(),
                             static_cast<u32>(at - m_colors.begin()));
    }
    void OnSex() {  // women's clothes have pictures of their own
        for (const u32 slot : SLOTS) {
            UiIconForgetItem(m_context->Item(slot));
            OnItem({slot});
        }
    }

    std::vector<u32> m_colors;
    u32 m_forward = ITEM_EQUIP_SLOTS;  // none
};

// --- the name -------------------------------------------------------------------------------------------------

class CNamePage final : public UiCtlLayoutPanelOn<CPage> {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

    void GetName(char16_t * name, u32 chars) const { UiNameCreatorGetText(Child(CHILD_NAME), name, chars); }

private:
    enum ChildCode : u32 {
        CHILD_LABEL,
        CHILD_NAME,
    };

    void Begin() override {
        static constexpr GmNameKind KIND = NAME_KIND_CHARACTER;
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LABEL, CtlTextProc, TextEncode(TextId{359}));
        FrameSetTextStyle(Child(CHILD_LABEL), CONST_STYLE_HEADER_1);
        CtlTextSetColor(Child(CHILD_LABEL), UI_CREAM);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, UiNameCreatorProc, &KIND, u"NewName");
        m_layout.BeginColumn().SetMargins({14, 12, 14, 12});
        m_layout.AddFrame(CHILD_LABEL, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({0, 8, 0, 0});
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
        m_layout.End();
        HandleChild<NameChecked>(CHILD_NAME, &CNamePage::OnChecked);
        FrameSetFocus(Child(CHILD_NAME));
    }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) FrameSetFocus(Child(CHILD_NAME));
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.client, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
    }
    void OnChecked() {
        UiPlaySound(UI_SOUND_CARD_HOVER);
        m_context->SetNameAccepted(UiNameCreatorIsValid(Child(CHILD_NAME)));
    }
};

}  // namespace

void CrHeightProc(const FrameMsg & msg) { UiCtlInstanceProc<CHeightPage>(msg); }
void CrColorsProc(const FrameMsg & msg) { UiCtlInstanceProc<CColorsPage>(msg); }
void CrNameProc(const FrameMsg & msg) { UiCtlInstanceProc<CNamePage>(msg); }
void CrNameGet(FrameId page, char16_t * name, u32 chars) { CtlCall(page, &CNamePage::GetName, name, chars); }

// --- how to look at him from all sides --------------------------------------------------------------------------

namespace {

void MouseProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE)) {
        const HandleOwner<HGrMaterial> material = FrameArtMaterial(
            {.filename = FilePath(PREGAME_ROTATE_HINT.file), .dims = PREGAME_ROTATE_HINT.dims});
        FrameContentAddMaterial(msg.frame, msg.Data<FrameMsgDraw>().client, material, {}, FRAME_LAYER_FACE);
    }
    FrameCallBaseProc(msg);
}

class CCameraHelp final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        static constexpr UiChild CHILDREN[] = {{0, u"TxtHelp", CtlTextProc, TextId{438}},
                                               {1, u"ImgHelp", MouseProc}};
        FrameIgnoreMouse(Id());
        CreateChildren(CHILDREN, u"CharCreate-CameraHelp");
        CtlTextSetColor(Child(0), 0xFFFFFFFF);
        CtlTextSetTextFlags(Child(0), GR_FONT_SHADOW);
        FrameSubclass(Id(), UiPanelProc);
    }
};

}  // namespace

void CrCameraHelpProc(const FrameMsg & msg) { UiCtlInstanceProc<CCameraHelp>(msg); }
