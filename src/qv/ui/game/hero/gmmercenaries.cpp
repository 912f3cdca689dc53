// The mercenary roster: registers a copy of the current character as a hero for all other characters of the account.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "net/gamelib/gmname.h"
#include "qv/account/acctcli.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string_view>

namespace {

// --- confirmation to release a mercenary: the player must type the name

class CReleaseDialog final : public GmDockPanel {  // createParam: const char16_t *, the name
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_NAME,
        CHILD_OK,
        CHILD_CANCEL,
    };
    static constexpr u32 NAME_CHARS = 20;

public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseParam = nullptr;
    }

private:
    void OnCreate(FrameParam name) override {
        constexpr TextId TEXT_CONFIRM{93646}, TEXT_DELETE{448};
        if (!VERIFY(name)) return;
        StrCopy(m_name, name.As<char16_t>(), NAME_CHARS);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc,
                    TextEncode(TEXT_CONFIRM, {{TEXT_CODED1, GmEscapeMarkup(m_name)}}));
        const FrameId edit = FrameCreate(Id(),
                                         FRAME_STYLE_SIZED | CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME |
                                             CTL_EDIT_STYLE_UPPER_CASE | CTL_EDIT_STYLE_LOWER_CASE,
                                         CHILD_NAME, UiCtlEditProc, nullptr, u"EdtName");
        CtlEditSetMaxChars(edit, NAME_CHARS);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT, CHILD_OK,
                    UiCtlBtnProc, TextEncode(TEXT_DELETE));
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL, CHILD_CANCEL,
                    UiCtlBtnProc, TextEncode(TEXT_CANCEL));
        HandleChild<EditChanged>(CHILD_NAME, &CReleaseDialog::UpdateOkButton);
        HandleChild(CHILD_OK, &CReleaseDialog::Confirm);
        HandleChild(CHILD_CANCEL, &CReleaseDialog::Close);
        UpdateOkButton();
        FrameSetFocus(edit);
    }
    void UpdateOkButton() {
        char16_t typedName[NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), typedName, NAME_CHARS);
        GmNameNormalize(typedName);
        FrameEnable(Child(CHILD_OK), std::u16string_view(typedName) == m_name);
    }
    void Confirm() {
        Notify(BtnClicked{});
        if (!IsDestroyed()) FrameDestroy(Id());
    }
    void OnLayout(GmDockLayout & layout) override {
        const GmDockLayout::Params BUTTON_SIZE = GmDockLayout::MinWidth(120);
        const f32 spacing = FrameGetFontHeight(Id());
        layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
        layout.AddSpace(spacing, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(spacing, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_CANCEL), GM_DOCK_RIGHT_BOTTOM, BUTTON_SIZE);
        layout.Add(Child(CHILD_OK), GM_DOCK_RIGHT_BOTTOM, BUTTON_SIZE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 300;
        msg.limit.x = WIDTH;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = WIDTH;
    }

    char16_t m_name[NAME_CHARS] = {};
};

// --- window

class CMercenaryWindow final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_RELEASE,
        CHILD_CANCEL,
        CHILD_REGISTER,
        CHILD_PREVIEW,
        CHILD_VOICE_ARROWS,
        CHILD_VOICE,
        CHILD_INFO,
        CHILD_PICKER,
        CHILD_CONFIRM,
    };
    enum Timer : u32 {
        TIMER_FADE
    };
    static constexpr u32 VOICES = 14, PLAIN = CTLBTN_STYLE_PLAIN;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_RELEASE, u"Apply", UiCtlBtnProc, TextId{93651}, PLAIN},
        {CHILD_CANCEL, u"Cancel", UiCtlBtnProc, TEXT_CANCEL, PLAIN},
        {CHILD_REGISTER, u"Random", UiCtlBtnProc, TextId{93650}, PLAIN},
        {CHILD_PREVIEW, u"Preview", GmDollProc, TEXT_EMPTY, DOLL_STYLE_BACKGROUND},
        {CHILD_VOICE_ARROWS, u"SpinnerChatter", UiCtlScrollProc, TEXT_EMPTY, CTLSCROLL_STYLE_ARROWS_ONLY},
        {CHILD_VOICE, u"CostText", CtlTextMlProc},
        {CHILD_INFO, u"InfoText", CtlTextMlProc},
        {CHILD_PICKER, u"RosterPicker", GmPortraitsProc},
    };

    void OnCreate(FrameParam) override;

    static constexpr u32 MODEL_APPEARANCE = 1;  // index in HeroData::model
    static const HeroData * GetMercenary(u32 slot) {
        const HeroData * const mercenary = CharCliHeroDataGet(ConstCharMercenaryHero(slot));
        return mercenary && mercenary->model[MODEL_APPEARANCE] ? mercenary : nullptr;
    }
    static void SetAppearance(FrameId doll, const HeroData & hero) {
        constexpr u32 NO_INVENTORY = 0, NO_SLOTS = 0, COMPOSITE_MASK = 0xFFFF, MATERIAL_SHIFT = 16;
        GmDollSetAppearance(doll, hero.model[MODEL_APPEARANCE]);
        GmOutfitSetItems(doll, NO_INVENTORY, NO_SLOTS);
        for (u32 i = 0; i < ArrayLength(hero.items); ++i)
            if (hero.items[i])
                GmDollSetCostume(doll, hero.items[i] & COMPOSITE_MASK, hero.items[i] >> MATERIAL_SHIFT,
                                 hero.dyes[i]);
    }
    static void SetPortraitAppearance(FrameId doll, u32 slot, uptr) {
        constexpr TextId TEXT_FREE_SLOT{93657};
        constexpr u32 CHILD_FREE_SLOT = 0;
        const HeroData * const mercenary = GetMercenary(slot);
        if (mercenary) SetAppearance(doll, *mercenary);
        GmDollSetHiddenParts(doll, mercenary ? 0 : ALL_DOLL_PARTS);
        FrameId freeSlot = FrameGetChild(doll, CHILD_FREE_SLOT);
        if (!freeSlot) {
            freeSlot =
                FrameCreate(doll, FRAME_STYLE_FILL_PARENT | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE,
                            CHILD_FREE_SLOT, CtlTextProc, TextEncode(TEXT_FREE_SLOT));
            FrameIgnoreMouse(freeSlot);
        }
        FrameShow(freeSlot, !mercenary);
    }
    bool IsCharacterRegistered() const {  // the current character
        const char16_t * const characterName = CharCliPlayerGetCharName(MissionCliGetPlayerId());
        for (u32 slot = 0; characterName && slot < m_slotCount; ++slot)
            if (const HeroData * mercenary = GetMercenary(slot);
                mercenary && std::u16string_view(mercenary->name) == characterName)
                return true;
        return false;
    }
    void Refresh() {
        GmPortraitsSet(Child(CHILD_PICKER),
                       {.count = m_slotCount, .setAppearance = SetPortraitAppearance, .data = 0});
        SelectSlot(m_selectedSlot);
    }
    void OnSelected(const ListSelected & selected) { SelectSlot(selected.item); }
    void SelectSlot(u32 slot);
    void ShowPreview();
    void OnArrowClicked(const ScrollStepped & step) {  // up: the next voice
        m_voice = (m_voice + (step.lines > 0 ? VOICES - 1 : 1)) % VOICES;
        ShowVoice();
    }
    void ShowVoice() {
        constexpr u32 VOICE_TEXTS[VOICES] = {93735, 93751, 93767, 93783, 93799, 93815, 93831,
                                             93847, 93863, 93879, 93927, 93943, 93895, 93911};
        CtlTextMlSetCodedText(Child(CHILD_VOICE), TextEncode(TextId{VOICE_TEXTS[m_voice]}));
    }

    // The button stays disabled, because IsCharacterRegistered is false until the server has answered.
    void RegisterMercenary() {
        FrameEnable(Child(CHILD_REGISTER), false);
        CharCliMercenaryCreate(ConstCharMercenaryHero(m_selectedSlot), m_voice);
    }
    void ConfirmRelease() {
        const HeroData * const mercenary = GetMercenary(m_selectedSlot);
        if (!mercenary) return;
        DestroyChild(CHILD_CONFIRM);
        FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_CONFIRM,
                    UiCtlInstanceProc<CReleaseDialog>, mercenary->name);
    }
    void ReleaseMercenary() { CharCliMercenaryRelease(ConstCharMercenaryHero(m_selectedSlot)); }
    void Cancel() { FrameDestroy(Id()); }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (m_fade.OnTimer(Id(), TIMER_FADE, timer.seconds))
            GmDollSetAlpha(Child(CHILD_PREVIEW), m_fade.Alpha());
    }

    u32 m_slotCount = 0, m_selectedSlot = 0, m_voice = 0;
    GmOutfitFade m_fade;
};

}  // namespace

void CMercenaryWindow::OnCreate(FrameParam) {
    constexpr u32 GREY = 0xFF808080, SLOT_FEATURES[] = {119, 120, 121};
    for (const u32 feature : SLOT_FEATURES) m_slotCount += AcctCliGetFeatureCount(feature);
    m_slotCount = std::min(m_slotCount, MERCENARIES);
    if (!CreateChildren(CHILDREN, u"GmView-MercenaryRoster")) return;
    CtlScrollSetRange(Child(CHILD_VOICE_ARROWS), {0, 1});  // any range: only the arrows are used
    GmDollSetBackgroundColor(Child(CHILD_PREVIEW), GREY, DOLL_IMMEDIATE);
    GmDollSetCamera(Child(CHILD_PREVIEW), DOLL_TURNS_WITH_CURSOR, DOLL_VIEW_BODY);
    GmDollSetView(Child(CHILD_PREVIEW), DOLL_VIEW_BODY, DOLL_IMMEDIATE);
    HandleChild(CHILD_PICKER, &CMercenaryWindow::OnSelected);
    HandleChild(CHILD_RELEASE, &CMercenaryWindow::ConfirmRelease);
    HandleChild(CHILD_CANCEL, &CMercenaryWindow::Cancel);
    HandleChild(CHILD_REGISTER, &CMercenaryWindow::RegisterMercenary);
    HandleChild(CHILD_VOICE_ARROWS, &CMercenaryWindow::OnArrowClicked);
    HandleChild(CHILD_CONFIRM, &CMercenaryWindow::ReleaseMercenary);
    Listen<HeroAddedToPool>(&CMercenaryWindow::Refresh);
    Listen<HeroDisabled>(&CMercenaryWindow::Refresh);
    Listen<HeroAppearanceChanged>(&CMercenaryWindow::Refresh);
    Listen<PartyRefused>(&CMercenaryWindow::Refresh);
    Listen<ItemEquipped>(&CMercenaryWindow::ShowPreview);
    Listen<ItemUnequipped>(&CMercenaryWindow::ShowPreview);
    Listen<DisplayFlagsChanged>(&CMercenaryWindow::ShowPreview);
    ShowVoice();
    Refresh();
}

// Mercenaries are registered without weapons, and with a costume only if it is visible outside of towns.
static u32 GetSlotMaskForMercenary() {
    constexpr u32 ARMOUR_SLOT_MASK = 0x7C;
    const auto getVisibleSlotMask = [](DisplayPiece piece, u32 slot) {
        return CharCliGetDisplayFlags() & DisplayBits(piece, DISPLAY_OUTSIDE) ? 1u << slot : 0;
    };
    return ARMOUR_SLOT_MASK | getVisibleSlotMask(DISPLAY_COSTUME, EQUIP_COSTUME) |
           getVisibleSlotMask(DISPLAY_COSTUME_HEAD, EQUIP_COSTUME_HEAD);
}
void CMercenaryWindow::ShowPreview() {
    const FrameId preview = Child(CHILD_PREVIEW);
    if (const HeroData * const mercenary = GetMercenary(m_selectedSlot)) {
        SetAppearance(preview, *mercenary);
    } else {
        GmDollSetAppearance(preview, GmOutfitGetOwnAppearance());
        GmOutfitSetItems(preview, ItemCliInventoryGetPlayer(), GetSlotMaskForMercenary());
    }
    m_fade.Start(Id(), TIMER_FADE);
    GmDollSetAlpha(preview, 0);
}

void CMercenaryWindow::SelectSlot(u32 slot) {
    constexpr TextId TEXT_IS_REGISTERED{93733}, TEXT_CAN_REGISTER{93734};
    m_selectedSlot = slot;
    const HeroData * const mercenary = GetMercenary(slot);
    const bool canRegister = !mercenary && !IsCharacterRegistered();
    GmPortraitsSelect(Child(CHILD_PICKER), slot);
    ShowPreview();
    CtlTextMlSetCodedText(Child(CHILD_INFO), mercenary     ? GmEscapeMarkup(mercenary->name)
                                             : canRegister ? TextEncode(TEXT_CAN_REGISTER)
                                                           : TextEncode(TEXT_IS_REGISTERED));
    for (const u32 child : {CHILD_VOICE_ARROWS, CHILD_VOICE}) FrameShow(Child(child), canRegister);
    FrameEnable(Child(CHILD_REGISTER), canRegister);
    FrameEnable(Child(CHILD_RELEASE), mercenary != nullptr);
}

void GmMercenariesProc(const FrameMsg & msg) { UiCtlInstanceProc<CMercenaryWindow>(msg); }
