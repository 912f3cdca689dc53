// The stylist: another hair, face, colour, height; or the other sex. What the player chooses is seen at once, on a figure
// in his own clothes; he pays when he is sure.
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
#include "qv/ui/game/hero/gmdress.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"
#include <utility>

static u32 With(u32 look, CharAppearance slot, u32 value) {
    return (look & ~CharCliAppearanceMakeSlot(slot, ~0u)) | CharCliAppearanceMakeSlot(slot, value);
}

namespace {

constexpr u32 FEATURE_LOOK = 101, FEATURE_ALL = 102;  // a new look; or a new sex too

class CStylist final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_APPLY,
        CHILD_CANCEL,
        CHILD_RANDOM = 3,
        CHILD_PREVIEW,
        CHILD_COLOR_LABEL,
        CHILD_STYLE_LABEL,
        CHILD_SIZE_LABEL,
        CHILD_SKIN_LABEL,
        CHILD_FACE_LABEL,
        CHILD_INFO,
        CHILD_COST,
        CHILD_SEX,
        CHILD_HELM,
        CHILD_PICKERS,  // one for each of PICKED
        CHILD_SIZE = CHILD_PICKERS + 4,
        CHILD_ASKS,
    };
    enum Timer : u32 {
        TIMER_FADE
    };
    static constexpr CharAppearance PICKED[] = {CHAR_APPEARANCE_HAIR_STYLE, CHAR_APPEARANCE_HAIR_COLOR,
                                                CHAR_APPEARANCE_FACE, CHAR_APPEARANCE_SKIN_COLOR};
    static constexpr u32 PLAIN = CTLBTN_STYLE_PLAIN, CHECK = CTLBTN_STYLE_TOGGLE;
    static constexpr CtlRange HEIGHTS = {0, 15};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_APPLY, u"Apply", UiCtlBtnProc, TextId{87740}, PLAIN},
        {CHILD_CANCEL, u"Cancel", UiCtlBtnProc, TEXT_CANCEL, PLAIN},
        {CHILD_RANDOM, u"Random", UiCtlBtnProc, TextId{34}, PLAIN},
        {CHILD_PREVIEW, u"Preview", GmDollProc, TEXT_EMPTY, DOLL_STYLE_BACKGROUND},
        {CHILD_COLOR_LABEL, u"ColorLabel", UiCtlSmallLabelProc, TextId{84435}},
        {CHILD_STYLE_LABEL, u"StyleLabel", UiCtlSmallLabelProc, TextId{84434}},
        {CHILD_SIZE_LABEL, u"ScaleLabel", UiCtlSmallLabelProc, TextId{84438}},
        {CHILD_SKIN_LABEL, u"SkinColorLabel", UiCtlSmallLabelProc, TextId{84437}},
        {CHILD_FACE_LABEL, u"FaceLabel", UiCtlSmallLabelProc, TextId{84436}},
        {CHILD_INFO, u"InfoText", CtlTextMlProc},
        {CHILD_COST, u"CostText", CtlTextMlProc},
        {CHILD_SEX, u"CheckboxGender", UiCtlBtnProc, TextId{84439}, CHECK},
        {CHILD_HELM, u"CheckboxHelm", UiCtlBtnProc, TextId{84440}, CHECK},
        {CHILD_PICKERS, u"HairStylePicker", GmPortraitsProc},
        {CHILD_PICKERS + 1, u"HairColorPicker", GmPortraitsProc},
        {CHILD_PICKERS + 2, u"FacePicker", GmPortraitsProc},
        {CHILD_PICKERS + 3, u"SkinColorPicker", GmPortraitsProc},
        {CHILD_SIZE, u"SizeSlider", UiCtlSliderProc, TEXT_EMPTY, 0, 0, &HEIGHTS},
    };

    void OnCreate(FrameParam) override;
    void FillPickers();

    u32 Get(CharAppearance slot) const { return CharCliAppearanceGetSlot(slot, m_look); }
    u32 Count(CharAppearance slot) const {
        return std::max(1u, ConstCharGetAppearanceCount(slot, Get(CHAR_APPEARANCE_RACE)));
    }
    void Choose(u32 picker, u32 value, bool scrollsThere = false) {
        const CharAppearance slot = PICKED[picker];
        m_look = With(m_look, slot, std::min(value, Count(slot) - 1));
        GmPortraitsChoose(Child(CHILD_PICKERS + picker), Get(slot), scrollsThere);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * selected = notify.As<ListSelected>();
        if (!selected) return;
        Choose(notify.childCode - CHILD_PICKERS, selected->item);
        Show();
        if (std::exchange(m_isFromAfar, false)) GmDollSetView(Child(CHILD_PREVIEW), DOLL_VIEW_FITTED, false);
    }
    void OnHeight(const SliderChanged & height) {
        constexpr u32 MIDDLE = 8, VIEW_FROM_AFAR = 6;
        m_look = With(m_look, CHAR_APPEARANCE_HEIGHT, static_cast<u32>(height.value) + MIDDLE);
        Show(false);
        m_isFromAfar = true;  // a head looks the same at any height
        GmDollSetView(Child(CHILD_PREVIEW), VIEW_FROM_AFAR, false);
    }
    void OnSex() {
        m_look = With(m_look, CHAR_APPEARANCE_SEX, !Get(CHAR_APPEARANCE_SEX));
        FillPickers();
        Show();
    }
    void Dress() { Show(); }
    void Random() {
        for (u32 picker = 0; picker < ArrayLength(PICKED); ++picker)
            Choose(picker, RandomRange(0, Count(PICKED[picker])), true);
        Show();
    }

    void Show(bool fades = true);
    void OnTimer(const FrameMsgTimer & timer) override {
        if (m_fade.OnTimer(Id(), TIMER_FADE, timer.seconds))
            GmDollSetAlpha(Child(CHILD_PREVIEW), m_fade.Alpha());
    }

    bool IsOtherSex() const {
        return Get(CHAR_APPEARANCE_SEX) != CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, m_previous);
    }
    u32 Feature() const {
        return IsOtherSex() || !AcctCliFeatureGetAvailable(FEATURE_LOOK) ? FEATURE_ALL : FEATURE_LOOK;
    }
    void Ask();
    void Apply() {
        constexpr u32 SOUND = UI_SOUND_STYLIST;
        CharCliSetAppearance(m_look);
        UiPlaySound(SOUND);
        FrameDestroy(Id());
    }
    void Cancel() { FrameDestroy(Id()); }

    struct Picker {
        CharAppearance slot;
        u32 look;
    };
    static void DressPortrait(FrameId doll, u32 index, uptr data) {
        const Picker & picker = *reinterpret_cast<const Picker *>(data);
        GmDollSetAppearance(doll, With(picker.look, picker.slot, index));
    }

    u32 m_previous = 0;  // as he looks now
    u32 m_look = 0;
    Picker m_pickers[ArrayLength(PICKED)] = {};
    GmOutfitFade m_fade;
    bool m_isFromAfar = false;
};

}  // namespace

void CStylist::OnCreate(FrameParam) {
    constexpr TextId TEXT_HAS{87540}, TEXT_HAS_NONE{87739};
    constexpr u32 GREY = 0xFF808080, MIDDLE = 8, HEIGHT_MASK = 15;
    if (!CreateChildren(CHILDREN, u"GmView-Hair")) return;
    m_previous = m_look = GmOutfitGetOwnAppearance();
    const u32 looks = AcctCliFeatureGetAvailable(FEATURE_LOOK), all = AcctCliFeatureGetAvailable(FEATURE_ALL);
    CtlTextMlSetCodedText(Child(CHILD_INFO),
                          looks || all ? TextEncode(TEXT_HAS, {{TEXT_NUM1, looks}, {TEXT_NUM2, all}})
                                       : TextEncode(TEXT_HAS_NONE));
    GmDollSetBackgroundColor(Child(CHILD_PREVIEW), GREY, true);
    GmDollSetCamera(Child(CHILD_PREVIEW), true, true, DOLL_VIEW_FITTED);
    GmDollSetView(Child(CHILD_PREVIEW), DOLL_VIEW_FITTED, true);
    CtlSliderSetValue(Child(CHILD_SIZE),
                      static_cast<i32>((Get(CHAR_APPEARANCE_HEIGHT) + MIDDLE) & HEIGHT_MASK));
    HandleChild(CHILD_APPLY, &CStylist::Ask);
    HandleChild(CHILD_CANCEL, &CStylist::Cancel);
    HandleChild(CHILD_RANDOM, &CStylist::Random);
    HandleChild(CHILD_SEX, &CStylist::OnSex);
    HandleChild(CHILD_HELM, &CStylist::Dress);
    HandleChild(CHILD_SIZE, &CStylist::OnHeight);
    HandleChild<DlgYes>(CHILD_ASKS, &CStylist::Apply);
    Listen<ItemEquipped>(&CStylist::Dress);
    Listen<ItemUnequipped>(&CStylist::Dress);
    FillPickers();
    Show();
}

void CStylist::FillPickers() {
    for (u32 i = 0; i < ArrayLength(PICKED); ++i) {
        m_pickers[i] = {PICKED[i], With(m_previous, CHAR_APPEARANCE_SEX, Get(CHAR_APPEARANCE_SEX))};
        GmPortraitsSet(Child(CHILD_PICKERS + i),
                       {Count(PICKED[i]), DressPortrait, reinterpret_cast<uptr>(&m_pickers[i])});
        Choose(i, Get(PICKED[i]), true);
    }
}

void CStylist::Show(bool fades) {
    constexpr TextId TEXT_COSTS_LOOK{87541}, TEXT_COSTS_ALL{87542};
    constexpr u32 HEADS = 1u << EQUIP_HEAD | 1u << EQUIP_COSTUME_HEAD, ALL = 0x1FF;
    const FrameId preview = Child(CHILD_PREVIEW);
    GmOutfitSetItems(preview, ItemCliInventoryGetPlayer(),
                     CtlBtnIsChecked(Child(CHILD_HELM)) ? ALL : ALL & ~HEADS);
    GmOutfitApplyVisibility(preview, true);
    GmDollSetFlags(preview, DOLL_FLAG_HIDE_HEAD, 0);  // the check box alone decides
    GmDollSetAppearance(preview, m_look);
    if (fades) {
        m_fade.Start(Id(), TIMER_FADE);
        GmDollSetAlpha(preview, 0);
    }
    const bool isChanged = m_look != m_previous;
    FrameEnable(Child(CHILD_APPLY), isChanged);
    FrameShow(Child(CHILD_COST), isChanged);
    CtlTextMlSetCodedText(
        Child(CHILD_COST),
        TextEncode(Feature() == FEATURE_ALL && (IsOtherSex() || AcctCliFeatureGetAvailable(FEATURE_ALL))
                       ? TEXT_COSTS_ALL
                       : TEXT_COSTS_LOOK));
}

void CStylist::Ask() {
    constexpr TextId TEXT_LOOK{87543}, TEXT_ALL{87544}, TEXT_NONE_LEFT{87741}, TEXT_NO_FULL_ONE{87742};
    if (!MissionCliIsGameMaster() && !AcctCliFeatureGetAvailable(Feature())) {
        UiMessageCreate(Id(), CHILD_ASKS, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                        TextEncode(IsOtherSex() ? TEXT_NO_FULL_ONE : TEXT_NONE_LEFT));
        return;
    }
    UiMessageCreate(Id(), CHILD_ASKS, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(Feature() == FEATURE_ALL ? TEXT_ALL : TEXT_LOOK));
}

void GmStylistProc(const FrameMsg & msg) { UiCtlInstanceProc<CStylist>(msg); }
