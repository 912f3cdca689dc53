// The stylist: changes the character's hair, face, colours, height or sex. A doll shows a preview before the player
// pays.
#include "base/rtl/random.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/const/constuisound.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"
#include <utility>

static u32 ReplaceAppearanceValue(u32 appearance, CharAppearance slot, u32 value) {
    constexpr u32 ALL_BITS = ~0u;
    return (appearance & ~CharCliAppearanceMakeSlot(slot, ALL_BITS)) | CharCliAppearanceMakeSlot(slot, value);
}

namespace {

constexpr u32 FEATURE_MAKEOVER = 101, FEATURE_FULL_MAKEOVER = 102;  // the full one can also change the sex

class CStylistWindow final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_APPLY,
        CHILD_CANCEL,
        CHILD_RANDOM = 3,
        CHILD_PREVIEW,
        CHILD_COLOR_LABEL,
        CHILD_STYLE_LABEL,
        CHILD_HEIGHT_LABEL,
        CHILD_SKIN_LABEL,
        CHILD_FACE_LABEL,
        CHILD_INFO,
        CHILD_COST,
        CHILD_SEX,
        CHILD_SHOW_HELM,
        CHILD_HAIR_STYLE,
        CHILD_HAIR_COLOR,
        CHILD_FACE,
        CHILD_SKIN_COLOR,
        CHILD_HEIGHT,
        CHILD_CONFIRM,
        CHILD_PICKERS = CHILD_HAIR_STYLE,  // one per element of PICKER_SLOTS
    };
    enum PreviewFade : bool {
        KEEP_VISIBLE,
        FADE_IN,
    };
    enum PickerScroll : bool {
        KEEP_SCROLL_POSITION,
        SCROLL_INTO_VIEW
    };
    enum Timer : u32 {
        TIMER_FADE
    };
    static constexpr CharAppearance PICKER_SLOTS[] = {CHAR_APPEARANCE_HAIR_STYLE, CHAR_APPEARANCE_HAIR_COLOR,
                                                      CHAR_APPEARANCE_FACE, CHAR_APPEARANCE_SKIN_COLOR};
    static constexpr u32 PLAIN_BUTTON = CTLBTN_STYLE_PLAIN, CHECK_BOX = CTLBTN_STYLE_TOGGLE;
    static constexpr CtlRange HEIGHT_RANGE = {0, 15};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_APPLY, u"Apply", UiCtlBtnProc, TextId{87740}, PLAIN_BUTTON},
        {CHILD_CANCEL, u"Cancel", UiCtlBtnProc, TEXT_CANCEL, PLAIN_BUTTON},
        {CHILD_RANDOM, u"Random", UiCtlBtnProc, TextId{34}, PLAIN_BUTTON},
        {CHILD_PREVIEW, u"Preview", GmDollProc, TEXT_EMPTY, DOLL_STYLE_BACKGROUND},
        {CHILD_COLOR_LABEL, u"ColorLabel", UiCtlSmallLabelProc, TextId{84435}},
        {CHILD_STYLE_LABEL, u"StyleLabel", UiCtlSmallLabelProc, TextId{84434}},
        {CHILD_HEIGHT_LABEL, u"ScaleLabel", UiCtlSmallLabelProc, TextId{84438}},
        {CHILD_SKIN_LABEL, u"SkinColorLabel", UiCtlSmallLabelProc, TextId{84437}},
        {CHILD_FACE_LABEL, u"FaceLabel", UiCtlSmallLabelProc, TextId{84436}},
        {CHILD_INFO, u"InfoText", CtlTextMlProc},
        {CHILD_COST, u"CostText", CtlTextMlProc},
        {CHILD_SEX, u"CheckboxGender", UiCtlBtnProc, TextId{84439}, CHECK_BOX},
        {CHILD_SHOW_HELM, u"CheckboxHelm", UiCtlBtnProc, TextId{84440}, CHECK_BOX},
        {CHILD_HAIR_STYLE, u"HairStylePicker", GmPortraitsProc},
        {CHILD_HAIR_COLOR, u"HairColorPicker", GmPortraitsProc},
        {CHILD_FACE, u"FacePicker", GmPortraitsProc},
        {CHILD_SKIN_COLOR, u"SkinColorPicker", GmPortraitsProc},
        {.code = CHILD_HEIGHT, .name = u"SizeSlider", .proc = UiCtlSliderProc, .param = &HEIGHT_RANGE},
    };

    void OnCreate(FrameParam) override;
    void FillPickers();

    u32 GetValue(CharAppearance slot) const { return CharCliAppearanceGetSlot(slot, m_newAppearance); }
    u32 CountValues(CharAppearance slot) const {
        return std::max(1u, ConstCharGetAppearanceCount(slot, GetValue(CHAR_APPEARANCE_RACE)));
    }
    void SelectValue(u32 picker, u32 value, PickerScroll scroll = KEEP_SCROLL_POSITION) {
        const CharAppearance slot = PICKER_SLOTS[picker];
        m_newAppearance =
            ReplaceAppearanceValue(m_newAppearance, slot, std::min(value, CountValues(slot) - 1));
        GmPortraitsSelect(Child(CHILD_PICKERS + picker), GetValue(slot), scroll == SCROLL_INTO_VIEW);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * selected = notify.As<ListSelected>();
        if (!selected) return;
        SelectValue(notify.childCode - CHILD_PICKERS, selected->item);
        ShowPreviewAndCost();
        if (std::exchange(m_isZoomedOut, false))
            GmDollSetView(Child(CHILD_PREVIEW), DOLL_VIEW_FITTED, DOLL_GRADUAL);
    }
    void OnHeightChanged(const SliderChanged & height) {
        constexpr u32 MEDIUM_HEIGHT = 8, VIEW_FULL_BODY = 6;
        m_newAppearance = ReplaceAppearanceValue(m_newAppearance, CHAR_APPEARANCE_HEIGHT,
                                                 static_cast<u32>(height.value) + MEDIUM_HEIGHT);
        ShowPreviewAndCost(KEEP_VISIBLE);
        m_isZoomedOut = true;  // a change of height is not visible in a close-up
        GmDollSetView(Child(CHILD_PREVIEW), VIEW_FULL_BODY, DOLL_GRADUAL);
    }
    void ToggleSex() {
        m_newAppearance =
            ReplaceAppearanceValue(m_newAppearance, CHAR_APPEARANCE_SEX, !GetValue(CHAR_APPEARANCE_SEX));
        FillPickers();
        ShowPreviewAndCost();
    }
    void OnOutfitChanged() { ShowPreviewAndCost(); }
    void Randomize() {
        for (u32 picker = 0; picker < ArrayLength(PICKER_SLOTS); ++picker)
            SelectValue(picker, RandomRange(0, CountValues(PICKER_SLOTS[picker])), SCROLL_INTO_VIEW);
        ShowPreviewAndCost();
    }

    void ShowPreviewAndCost(PreviewFade fade = FADE_IN);
    void OnTimer(const FrameMsgTimer & timer) override {
        if (m_fade.OnTimer(Id(), TIMER_FADE, timer.seconds))
            GmDollSetAlpha(Child(CHILD_PREVIEW), m_fade.Alpha());
    }

    bool IsSexChanged() const {
        return GetValue(CHAR_APPEARANCE_SEX) !=
               CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, m_originalAppearance);
    }
    u32 GetRequiredFeature() const {
        return IsSexChanged() || !AcctCliFeatureGetAvailable(FEATURE_MAKEOVER) ? FEATURE_FULL_MAKEOVER
                                                                               : FEATURE_MAKEOVER;
    }
    void ConfirmChange();
    void ApplyChange() {
        CharCliSetAppearance(m_newAppearance);
        UiPlaySound(UI_SOUND_STYLIST);
        FrameDestroy(Id());
    }
    void Cancel() { FrameDestroy(Id()); }

    struct Picker {
        CharAppearance slot;
        u32 appearance;
    };
    static void SetPortraitAppearance(FrameId doll, u32 index, uptr data) {
        const Picker & picker = *reinterpret_cast<const Picker *>(data);
        GmDollSetAppearance(doll, ReplaceAppearanceValue(picker.appearance, picker.slot, index));
    }

    u32 m_originalAppearance = 0;
    u32 m_newAppearance = 0;
    Picker m_pickers[ArrayLength(PICKER_SLOTS)] = {};
    GmOutfitFade m_fade;
    bool m_isZoomedOut = false;
};

}  // namespace

void CStylistWindow::OnCreate(FrameParam) {
    constexpr TextId TEXT_MAKEOVERS_LEFT{87540}, TEXT_NO_MAKEOVERS{87739};
    constexpr u32 GREY = 0xFF808080, MEDIUM_HEIGHT = 8, HEIGHT_MASK = 15;
    if (!CreateChildren(CHILDREN, u"GmView-Hair")) return;
    m_originalAppearance = m_newAppearance = GmOutfitGetOwnAppearance();
    const u32 makeovers = AcctCliFeatureGetAvailable(FEATURE_MAKEOVER),
              fullMakeovers = AcctCliFeatureGetAvailable(FEATURE_FULL_MAKEOVER);
    CtlTextMlSetCodedText(
        Child(CHILD_INFO),
        makeovers || fullMakeovers
            ? TextEncode(TEXT_MAKEOVERS_LEFT, {{TEXT_NUM1, makeovers}, {TEXT_NUM2, fullMakeovers}})
            : TextEncode(TEXT_NO_MAKEOVERS));
    GmDollSetBackgroundColor(Child(CHILD_PREVIEW), GREY, DOLL_IMMEDIATE);
    GmDollSetCamera(Child(CHILD_PREVIEW), DOLL_TURNS_WITH_CURSOR, DOLL_VIEW_FITTED);
    GmDollSetView(Child(CHILD_PREVIEW), DOLL_VIEW_FITTED, DOLL_IMMEDIATE);
    CtlSliderSetValue(Child(CHILD_HEIGHT),
                      static_cast<i32>((GetValue(CHAR_APPEARANCE_HEIGHT) + MEDIUM_HEIGHT) & HEIGHT_MASK));
    HandleChild(CHILD_APPLY, &CStylistWindow::ConfirmChange);
    HandleChild(CHILD_CANCEL, &CStylistWindow::Cancel);
    HandleChild(CHILD_RANDOM, &CStylistWindow::Randomize);
    HandleChild(CHILD_SEX, &CStylistWindow::ToggleSex);
    HandleChild(CHILD_SHOW_HELM, &CStylistWindow::OnOutfitChanged);
    HandleChild(CHILD_HEIGHT, &CStylistWindow::OnHeightChanged);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CStylistWindow::ApplyChange);
    Listen<ItemEquipped>(&CStylistWindow::OnOutfitChanged);
    Listen<ItemUnequipped>(&CStylistWindow::OnOutfitChanged);
    FillPickers();
    ShowPreviewAndCost();
}

void CStylistWindow::FillPickers() {
    for (u32 i = 0; i < ArrayLength(PICKER_SLOTS); ++i) {
        m_pickers[i] = {PICKER_SLOTS[i], ReplaceAppearanceValue(m_originalAppearance, CHAR_APPEARANCE_SEX,
                                                                GetValue(CHAR_APPEARANCE_SEX))};
        GmPortraitsSet(Child(CHILD_PICKERS + i), {.count = CountValues(PICKER_SLOTS[i]),
                                                  .setAppearance = SetPortraitAppearance,
                                                  .data = reinterpret_cast<uptr>(&m_pickers[i])});
        SelectValue(i, GetValue(PICKER_SLOTS[i]), SCROLL_INTO_VIEW);
    }
}

void CStylistWindow::ShowPreviewAndCost(PreviewFade fade) {
    constexpr TextId TEXT_COSTS_MAKEOVER{87541}, TEXT_COSTS_FULL_MAKEOVER{87542};
    constexpr u32 HEAD_SLOT_MASK = 1u << EQUIP_HEAD | 1u << EQUIP_COSTUME_HEAD, ALL_SLOT_MASK = 0x1FF;
    const FrameId preview = Child(CHILD_PREVIEW);
    GmOutfitSetItems(preview, ItemCliInventoryGetPlayer(),
                     CtlBtnIsChecked(Child(CHILD_SHOW_HELM)) ? ALL_SLOT_MASK
                                                             : ALL_SLOT_MASK & ~HEAD_SLOT_MASK);
    GmOutfitApplyVisibility(preview);
    GmDollSetFlags(preview, DOLL_FLAG_HIDE_HEAD, 0);  // only the check box hides the helm
    GmDollSetAppearance(preview, m_newAppearance);
    if (fade == FADE_IN) {
        m_fade.Start(Id(), TIMER_FADE);
        GmDollSetAlpha(preview, 0);
    }
    const bool isChanged = m_newAppearance != m_originalAppearance;
    FrameEnable(Child(CHILD_APPLY), isChanged);
    FrameShow(Child(CHILD_COST), isChanged);
    CtlTextMlSetCodedText(
        Child(CHILD_COST),
        TextEncode(GetRequiredFeature() == FEATURE_FULL_MAKEOVER &&
                           (IsSexChanged() || AcctCliFeatureGetAvailable(FEATURE_FULL_MAKEOVER))
                       ? TEXT_COSTS_FULL_MAKEOVER
                       : TEXT_COSTS_MAKEOVER));
}

void CStylistWindow::ConfirmChange() {
    constexpr TextId TEXT_CONFIRM_MAKEOVER{87543}, TEXT_CONFIRM_FULL_MAKEOVER{87544},
        TEXT_NO_MAKEOVERS_LEFT{87741}, TEXT_NO_FULL_MAKEOVER{87742};
    if (!MissionCliIsGameMaster() && !AcctCliFeatureGetAvailable(GetRequiredFeature())) {
        UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                        TextEncode(IsSexChanged() ? TEXT_NO_FULL_MAKEOVER : TEXT_NO_MAKEOVERS_LEFT));
        return;
    }
    UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(GetRequiredFeature() == FEATURE_FULL_MAKEOVER ? TEXT_CONFIRM_FULL_MAKEOVER
                                                                             : TEXT_CONFIRM_MAKEOVER));
}

void GmStylistProc(const FrameMsg & msg) { UiCtlInstanceProc<CStylistWindow>(msg); }
