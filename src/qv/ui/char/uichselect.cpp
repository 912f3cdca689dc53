#include "qv/ui/char/uichselect.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/text/text.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "qv/account/acctcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/friend/friend.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gcshop.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uichinfo.h"
#include "qv/ui/char/uichoffer.h"
#include "qv/ui/char/uichrename.h"
#include "qv/ui/char/uichselector.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/char/uiconfirmname.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/shared/uirequestwindow.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

constexpr f32 FADE_SECONDS = 0.25f;

struct Status {
    TextId text;
    FriendStatus status;
};
constexpr Status STATUSES[] = {{TextId{71971}, FRIEND_ONLINE},
                               {TextId{71968}, FRIEND_AWAY},
                               {TextId{71969}, FRIEND_BUSY},
                               {TextId{71970}, FRIEND_OFFLINE}};
constexpr TextId SORT_TEXTS[UI_CHAR_SORTS] = {TextId{33901}, TextId{33903}, TextId{34767}};

// The reason why the account cannot play.
const CodedChar * EncodeAccountRestriction() {
    constexpr u32 FEATURE_TRIAL = 68, FEATURE_TEMPORARY = 70;
    constexpr TextId TEXT_BILLED_BY_HOUR{59770}, TEXT_TRIAL{82857}, TEXT_TEMPORARY{91381},
        TEXT_NO_CHAPTER{123};
    if (GcIsBilledByHour()) return TextEncode(TEXT_BILLED_BY_HOUR);
    return TextEncode(GcGetAccountFeatureCount(FEATURE_TRIAL)       ? TEXT_TRIAL
                      : GcGetAccountFeatureCount(FEATURE_TEMPORARY) ? TEXT_TEMPORARY
                                                                    : TEXT_NO_CHAPTER);
}

// The reason why the account cannot play this character; null: it can.
const CodedChar * EncodeCharacterRestriction(const CharSummary & summary) {
    constexpr TextId TEXT_CAMPAIGN_MISSING{1260}, TEXT_CORE_MISSING{85984}, TEXT_CHAPTER_MISSING{459};
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, summary.appearance);
    const u32 chapter = summary.isPvp ? ConstCharGetProfessionChapter(profession) : summary.chapter;
    const u32 ownedChapterBits = summary.isPvp ? MissionCliGetPvpChapters() : MissionCliGetPvmChapters();
    if (chapter >= CHAPTERS) return TextEncode(TEXT_CAMPAIGN_MISSING);
    if (ownedChapterBits >> chapter & 1) return nullptr;
    if (!chapter) return TextEncode(TEXT_CORE_MISSING);
    return TextEncode(TEXT_CHAPTER_MISSING, {{TEXT_CODED1, TextEncode(ConstChapterGetName(chapter))}});
}

class CCharSelect final : public UiRequestWindow {
public:
    static void OnClass(FrameMsgClassQuery &) {}  // no base class, so that the scene receives the keys
    u32 GetSlot() const { return m_selectedSlot; }

private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_ACCOUNT_RESTRICTED,
        CHILD_CHARACTER_RESTRICTED,
        CHILD_LOG_OUT = 6,
        CHILD_PLAY,
        CHILD_PLAY_EMPTY,  // replaces CHILD_PLAY for an empty slot: not pressed by EnterWorld
        CHILD_OFFER,
        CHILD_CREATE,
        CHILD_CREATE_EMPTY,  // replaces CHILD_CREATE for an empty slot: pressed by EnterWorld
        CHILD_DELETE,
        CHILD_EDIT_ACCOUNT,
        CHILD_INFO,
        CHILD_CONFIRM_DELETE,
        CHILD_RENAME,
        CHILD_STATUS,
        CHILD_PAID_RENAME = 19,
        CHILD_FORCED_RENAME,
        CHILD_SELECTOR,
        CHILD_SLOT_COUNT,
        CHILD_SORT,
        CHILD_ERROR,
        CHILD_SORT_LABEL,
    };

    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) UiArtDrawBottomBar(Id(), draw.size.x, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & msg) override;
    void OnEnable(const FrameMsgEnable &) override { UpdateControls(); }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) std::exchange(m_needsRefresh, false) ? RefreshSlots() : UpdateTextGender();
    }
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnPromotionQuery(PromotionQuery & query) { query.flags = m_offerFlags; }

    void FillLists();
    void RefreshSlots();  // keeps the selection
    void SelectSlot(u32 slot);
    // Uses the selected character's sex. The character creation uses that of the new character.
    void UpdateTextGender();
    void OnAccountChanged();
    void UpdateControls();
    void UpdateRestriction();
    void SetVisibleWithFade(u32 child, bool isVisible) {
        FrameFadeOpacity(Child(child), !isVisible, isVisible, FADE_SECONDS);
    }

    const CharacterSummary * GetSelectedCharacter() const {  // null: empty slot
        return m_selectedSlot < m_slots.size() && m_slots[m_selectedSlot].name[0] ? &m_slots[m_selectedSlot]
                                                                                  : nullptr;
    }
    u32 CountCharacters() const {
        return static_cast<u32>(
            std::ranges::count_if(m_slots, [](const auto & slot) { return slot.name[0]; }));
    }
    static bool HasCampaign() { return MissionCliGetPvmChapters() || MissionCliGetPvpChapters(); }

    void OnPlay();
    void EnterWorld();
    void OnCreateCharacter() {
        PlayPressSound();
        Notify(UiCharCreateRequested{m_selectedSlot < m_slots.size() ? m_selectedSlot : 0});
    }
    void OnDelete();
    void OnConfirmedDelete(const NameConfirmed & confirmed);
    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnResume() override {}
    void OnRetry() override { SendRequest(); }
    void SendRequest(u32 event, const char16_t * name) {
        m_requestEvent = event;
        StrCopy(m_requestedCharacterName, name, CHARACTER_NAME_CHARS);
        SendRequest();
    }
    void SendRequest();
    void PlayPressSound() { UiPlaySound(UI_SOUND_PRESS); }
    void OnRename() {
        PlayPressSound();
        OpenRename(CHILD_PAID_RENAME, UiCharPaidRenameProc);
    }
    void OpenRename(u32 child, FrameProc proc) {
        if (GetSelectedCharacter()) OpenDialog(child, proc, GetSelectedCharacter()->name);
    }
    void OpenDialog(u32 child, FrameProc proc, FrameParam param) {
        const FrameId dialog = FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, child, proc, param);
        if (dialog) FrameSubclass(dialog, UiCtlDlgProc);
    }
    void OnCharacterChanged(const GcCharacterChanged & changed);
    void OnCardChosen(const CardChosen & chosen);
    void OnSortSelected(const ListSelected & sort);
    void OnOffer(const GcShopOffer & offer);
    void OnLogOut() {
        PlayPressSound();
        Notify(LogOutRequested{});
    }
    void OnEditAccount() {
        PlayPressSound();
        Notify(AccountEditRequested{});
    }
    void OpenStorePage() {
        constexpr u32 URL_STORE = 48;
        PlayPressSound();
        UiOpenUrlId(URL_STORE);
    }

    std::vector<CharacterSummary> m_slots;  // sorted as displayed
    u32 m_selectedSlot = UI_CARD_NONE;
    // The pending request: GC_EVENT_PLAY or GC_EVENT_DELETE for this character
    u32 m_requestEvent = 0;
    char16_t m_requestedCharacterName[CHARACTER_NAME_CHARS] = {};
    u32 m_offerFlags = 0;
    bool m_needsRefresh = false;  // the characters have changed while the screen was hidden
};

// --- screen -------------------------------------------------------------------------------------------

void CCharSelect::OnCreate(FrameParam) {
    constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN, DEFAULT_STYLES = BTN_STYLES | CTLBTN_STYLE_DEFAULT_LAST;
    constexpr TextId TEXT_PLAY{451}, TEXT_CREATE{447};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_SELECTOR, nullptr, UiCharSelectorProc},
        {CHILD_TITLE, u"Title", UiCtlTitleProc, TextId{452}, CTLTEXT_STYLE_CENTRE},
        {CHILD_ACCOUNT_RESTRICTED, u"TxtAcctRestrict", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
        {CHILD_CHARACTER_RESTRICTED, u"TxtCharRestrict", CtlTextProc},
        {CHILD_INFO, u"Info", UiCharInfoProc},
        {CHILD_PLAY, u"Play", UiCtlBtnProc, TEXT_PLAY, DEFAULT_STYLES},
        {CHILD_PLAY_EMPTY, u"PlayNoChar", UiCtlBtnProc, TEXT_PLAY, BTN_STYLES},
        {CHILD_CREATE, u"CharCreate", UiCtlBtnProc, TEXT_CREATE, BTN_STYLES},
        {CHILD_CREATE_EMPTY, u"CharCreateNoChar", UiCtlBtnProc, TEXT_CREATE, DEFAULT_STYLES},
        {CHILD_DELETE, u"CharDelete", UiCtlBtnProc, TextId{448}, BTN_STYLES},
        {CHILD_RENAME, u"CharRename", UiCtlBtnProc, TextId{87533}, BTN_STYLES},
        {CHILD_EDIT_ACCOUNT, u"EditAcct", UiCtlBtnProc, TextId{449}, BTN_STYLES},
        {CHILD_LOG_OUT, u"Logout", UiCtlBtnProc, TextId{450}, BTN_STYLES | CTLBTN_STYLE_CANCEL},
        {CHILD_STATUS, u"StatusOverride", UiCtlDropListProc},
        {CHILD_SLOT_COUNT, u"SlotCount", CtlTextProc, TEXT_EMPTY,
         CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
        {CHILD_SORT_LABEL, u"SortLabel", CtlTextProc, TextId{36213},
         CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {CHILD_SORT, u"Sort", UiCtlDropListProc},
    };
    FrameIgnoreMouse(Id());  // mouse input is for the scene below
    if (!CreateChildren(CHILDREN)) return;
    FrameSetDepth(Child(CHILD_SELECTOR), FRAME_DEPTH_BELOW);
    FrameSetTextStyle(Child(CHILD_SORT_LABEL), CONST_STYLE_HEADER_2);
    for (const u32 restriction : {CHILD_ACCOUNT_RESTRICTED, CHILD_CHARACTER_RESTRICTED})
        FrameSubclass(Child(restriction), UiCtlHintProc, UI_HINT_WARNING);
    for (const u32 child : {CHILD_CHARACTER_RESTRICTED, CHILD_INFO}) FrameSetOpacity(Child(child), 0);
    FillLists();
    FrameSetForm(Id(), u"UiCharSelect");

    Listen<AccountChanged>(&CCharSelect::OnAccountChanged);
    Listen<AccountFeatureChanged>(&CCharSelect::OnAccountChanged);
    Listen<PromotionQuery>(&CCharSelect::OnPromotionQuery);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    HandleChild(CHILD_SELECTOR, &CCharSelect::OnCardChosen);
    HandleChild(CHILD_PLAY, &CCharSelect::OnPlay);
    HandleChild(CHILD_CREATE, &CCharSelect::OnCreateCharacter);
    HandleChild(CHILD_CREATE_EMPTY, &CCharSelect::OnCreateCharacter);
    HandleChild(CHILD_DELETE, &CCharSelect::OnDelete);
    HandleChild(CHILD_RENAME, &CCharSelect::OnRename);
    HandleChild(CHILD_EDIT_ACCOUNT, &CCharSelect::OnEditAccount);
    HandleChild(CHILD_LOG_OUT, &CCharSelect::OnLogOut);
    HandleChild(CHILD_SORT, &CCharSelect::OnSortSelected);
    HandleChild(CHILD_CONFIRM_DELETE, &CCharSelect::OnConfirmedDelete);
    HandleChild(CHILD_OFFER, &CCharSelect::OpenStorePage);

    RefreshSlots();
    // The other territories have no store.
    if (GcGetAccountTerritory() >= TERRITORY_AMERICA && GcGetAccountTerritory() <= TERRITORY_TAIWAN)
        GcShopGetOffer();
    FrameFadeOpacity(Id(), 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
}

// Scales the cards with the screen, but on wide screens only with its height, so that they do not cover the lists.
// The form places all other children.
void CCharSelect::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BOTTOM_MARGIN = 50, MIN_HEIGHT = 164, HEIGHT_FRACTION = 0.22f, MAX_ASPECT = 16.0f / 9;
    const f32 height = std::max(MIN_HEIGHT, HEIGHT_FRACTION * std::min(msg.size.y, msg.size.x / MAX_ASPECT));
    if (Child(CHILD_SELECTOR)) FrameSetRect(Child(CHILD_SELECTOR), {0, BOTTOM_MARGIN}, {msg.size.x, height});
}

void CCharSelect::FillLists() {
    for (const auto & [text, status] : STATUSES)
        CtlDropListAddItem(Child(CHILD_STATUS), TextEncode(text), status);
    CtlDropListSetSelection(Child(CHILD_STATUS), 0);
    for (const TextId sort : SORT_TEXTS) CtlDropListAddItem(Child(CHILD_SORT), TextEncode(sort));
    CtlDropListSetSelection(Child(CHILD_SORT), static_cast<u32>(PrefGetEnum(PREF_ENUM_CHAR_SORT_ORDER)));
}

// Postponed while the screen is hidden, because the scene then shows the character that is being created.
void CCharSelect::RefreshSlots() {
    m_needsRefresh = !FrameIsShown(Id());
    if (m_needsRefresh) return;
    CharacterSummary previousCharacter = {}, currentCharacter;
    if (GetSelectedCharacter()) previousCharacter = *GetSelectedCharacter();
    m_slots = UiCharSlotsGetSorted(static_cast<UiCharSort>(PrefGetEnum(PREF_ENUM_CHAR_SORT_ORDER)));

    Notify(UiCharSlotsCleared{});
    UiCharSelectorClear(Child(CHILD_SELECTOR));
    for (const CharacterSummary & slot : m_slots) {
        UiCharSlotListed listed = {nullptr, nullptr};
        if (slot.name[0]) listed = {&slot, std::make_shared<UiCharPreviewModel>()};
        Notify(listed);
        UiCharSelectorAdd(Child(CHILD_SELECTOR), listed.character, listed.charModel);
    }
    const auto findSlot = [&](const CharacterSummary & character) {
        for (u32 slot = 0; slot < m_slots.size(); ++slot)
            if (m_slots[slot].name[0] && !StrCmp(m_slots[slot].name, character.name)) return slot;
        return UI_CARD_NONE;
    };
    u32 selectedSlot = findSlot(previousCharacter);
    if (selectedSlot == UI_CARD_NONE && GcGetCurrentCharacter(&currentCharacter))
        selectedSlot = findSlot(currentCharacter);  // the character played last
    UiCharSelectorSelect(Child(CHILD_SELECTOR), selectedSlot);
    SelectSlot(selectedSlot);
}

void CCharSelect::SelectSlot(u32 slot) {
    m_selectedSlot = slot;
    if (GetSelectedCharacter()) {
        UiCharInfoSetName(Child(CHILD_INFO), GetSelectedCharacter()->name);
        UpdateTextGender();
    }
    SetVisibleWithFade(CHILD_INFO, GetSelectedCharacter() != nullptr);
    UpdateRestriction();
    UpdateControls();
    Notify(UiCharSlotChosen{GetSelectedCharacter() ? slot : UI_CARD_NONE});
}

void CCharSelect::UpdateTextGender() {
    CharSummary summary;
    if (GetSelectedCharacter() && UiCharInfoGetSummary(Child(CHILD_INFO), &summary))
        TextSetFeminine(CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, summary.appearance) != 0);
}

void CCharSelect::UpdateRestriction() {
    CharSummary summary;
    const bool hasSummary = GetSelectedCharacter() && UiCharInfoGetSummary(Child(CHILD_INFO), &summary);
    const CodedChar * restriction =
        hasSummary && HasCampaign() ? EncodeCharacterRestriction(summary) : nullptr;
    if (restriction) CtlTextSetCodedText(Child(CHILD_CHARACTER_RESTRICTED), restriction);
    SetVisibleWithFade(CHILD_CHARACTER_RESTRICTED, restriction != nullptr);
}

void CCharSelect::UpdateControls() {
    if (!Child(CHILD_SORT)) return;  // the children are still being created
    const auto enable = [&](std::initializer_list<u32> children, bool isEnabled) {
        for (const u32 child : children) FrameEnable(Child(child), isEnabled);
    };
    constexpr TextId TEXT_SLOTS{41843};
    const bool isScreenEnabled = FrameIsEnabled(Id()), hasCampaign = HasCampaign(),
               hasCharacter = GetSelectedCharacter() != nullptr;
    const u32 slotCount = UiCharSlotsCount();
    for (const u32 child : {CHILD_PLAY, CHILD_CREATE}) FrameShow(Child(child), hasCharacter);
    for (const u32 child : {CHILD_PLAY_EMPTY, CHILD_CREATE_EMPTY}) FrameShow(Child(child), !hasCharacter);
    enable({CHILD_CREATE, CHILD_CREATE_EMPTY},
           isScreenEnabled && hasCampaign && CountCharacters() < slotCount);
    enable({CHILD_DELETE, CHILD_RENAME}, isScreenEnabled && hasCharacter);
    enable({CHILD_LOG_OUT, CHILD_EDIT_ACCOUNT, CHILD_SORT, CHILD_SELECTOR}, isScreenEnabled);
    enable({CHILD_PLAY, CHILD_PLAY_EMPTY, CHILD_STATUS}, isScreenEnabled && hasCampaign && hasCharacter);
    FrameShow(Child(CHILD_RENAME), UiCharCountRemainingRenames() != 0);
    FrameShow(Child(CHILD_TITLE), hasCampaign);
    FrameShow(Child(CHILD_ACCOUNT_RESTRICTED), !hasCampaign);
    if (!hasCampaign) CtlTextSetCodedText(Child(CHILD_ACCOUNT_RESTRICTED), EncodeAccountRestriction());
    CtlTextSetCodedText(Child(CHILD_SLOT_COUNT),
                        TextEncode(TEXT_SLOTS, {{TEXT_NUM1, slotCount}, {TEXT_NUM2, CountCharacters()}}));
}

void CCharSelect::OnAccountChanged() {
    if (UiCharSlotsCount() > m_slots.size()) return RefreshSlots();
    UpdateRestriction();
    UpdateControls();
}

// --- input --------------------------------------------------------------------------------------------

void CCharSelect::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<ListSelected>() || notify.Is<ErrorDismissed>()) PlayPressSound();
    UiRequestWindow::OnNotify(notify);
}

void CCharSelect::OnCardChosen(const CardChosen & chosen) {
    if (!VERIFY(chosen.card < m_slots.size())) return;
    if (chosen.card != m_selectedSlot) SelectSlot(chosen.card);
    if (chosen.isDoubleClick && !IsDestroyed())
        CtlBtnClick(Child(GetSelectedCharacter() ? CHILD_PLAY : CHILD_CREATE_EMPTY));
}

void CCharSelect::OnSortSelected(const ListSelected & sort) {
    PlayPressSound();
    PrefSetEnum(PREF_ENUM_CHAR_SORT_ORDER, static_cast<i32>(sort.item));
    RefreshSlots();
}

void CCharSelect::SendRequest() {
    const bool isPlay = m_requestEvent == GC_EVENT_PLAY;
    WaitForAnswer(m_requestEvent, isPlay ? GC_REQUEST_PLAY : GC_REQUEST_DELETE);
    isPlay ? GcPlayCharacter(m_requestedCharacterName) : GcDeleteCharacter(m_requestedCharacterName);
}

void CCharSelect::OnPlay() {
    if (!GetSelectedCharacter()) return;
    PlayPressSound();
    const CharacterSummary character = *GetSelectedCharacter();
    if (character.restriction == NET_RENAME_REQUIRED)
        return OpenRename(CHILD_FORCED_RENAME, UiCharRenameProc);
    if (character.restriction) {
        UiErrorShowCode(Id(), CHILD_ERROR, character.restriction);
        return;
    }
    CharacterSummary activeCharacter;
    if (GcGetCurrentCharacter(&activeCharacter) && !StrCmp(activeCharacter.name, character.name))
        return EnterWorld();
    FrameBroadcast(PlayStateChanged{.isPlaying = false});
    SendRequest(GC_EVENT_PLAY, character.name);
}

void CCharSelect::OnGranted(const FrameMsgAppEvent & answer) {
    if (answer.code == GC_EVENT_PLAY) return EnterWorld();
    if (!CountCharacters() && HasCampaign())
        Notify(UiCharCreateRequested{0});  // the last character was deleted
}

void CCharSelect::EnterWorld() {
    if (!GetSelectedCharacter()) return;
    const CharacterSummary & character = *GetSelectedCharacter();
    const u32 statusIndex = CtlDropListGetSelection(Child(CHILD_STATUS));
    UiPlayerCharacter playerCharacter = {.key = character.key, .summaryBytes = character.summaryBytes};
    StrCopy(playerCharacter.name, character.name, CHARACTER_NAME_CHARS);
    MemCopy(playerCharacter.summary, character.summary, sizeof playerCharacter.summary);
    playerCharacter.friendStatus = STATUSES[statusIndex < ArrayLength(STATUSES) ? statusIndex : 0].status;
    Notify(playerCharacter);
}

void CCharSelect::OnDelete() {
    constexpr TextId TEXT_QUESTION{469}, TEXT_DELETE{448};
    if (!GetSelectedCharacter()) return;
    PlayPressSound();
    const char16_t * name = GetSelectedCharacter()->name;
    const UiConfirmName confirmParam = {name, TextEncode(TEXT_QUESTION, {{TEXT_STR1, name}}), TEXT_DELETE};
    OpenDialog(CHILD_CONFIRM_DELETE, UiConfirmNameProc, &confirmParam);
}

// Checks the name again, because the list and its selection may have changed while the player was typing.
void CCharSelect::OnConfirmedDelete(const NameConfirmed & confirmed) {
    PlayPressSound();
    if (!GetSelectedCharacter()) return;
    char16_t name[CHARACTER_NAME_CHARS];
    StrCopy(name, GetSelectedCharacter()->name, ArrayLength(name));
    GmNameNormalize(name);
    if (StrCmp(name, confirmed.name)) return;
    SendRequest(GC_EVENT_DELETE, GetSelectedCharacter()->name);
}

// --- server events ------------------------------------------------------------------------------------

void CCharSelect::OnCharacterChanged(const GcCharacterChanged & changed) {
    // Renames the selected character here, too, so that RefreshSlots keeps the selection.
    if (changed.newName[0] && GetSelectedCharacter() &&
        !StrCmp(GetSelectedCharacter()->name, changed.oldName))
        StrCopy(m_slots[m_selectedSlot].name, changed.newName, CHARACTER_NAME_CHARS);
    RefreshSlots();
}

void CCharSelect::OnOffer(const GcShopOffer & offer) {
    if (offer.result) return;
    m_offerFlags = offer.flags;
    if (!Child(CHILD_OFFER)) {
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_OFFER, UiCharOfferProc, nullptr, u"Purchase");
        FrameSetDepth(Child(CHILD_OFFER), -2);  // behind lists and cards, because some images are large
    }
    UiCharOfferShowPromotion(Child(CHILD_OFFER), m_offerFlags);
    FrameSetForm(Id(), u"UiCharSelect");
}

void CCharSelect::OnAppEvent(const FrameMsgAppEvent & msg) {
    switch (msg.code) {
    case GC_EVENT_CHARACTER_CREATED: return RefreshSlots();
    case GC_EVENT_CHARACTER_CHANGED:
        return OnCharacterChanged(*static_cast<const GcCharacterChanged *>(msg.data));
    case GC_EVENT_OFFER: return OnOffer(*static_cast<const GcShopOffer *>(msg.data));
    default: UiRequestWindow::OnAppEvent(msg);
    }
}

}  // namespace

void UiCharSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharSelect>(msg); }
u32 UiCharSelectGetSlot(FrameId screen) { return CtlCall(screen, &CCharSelect::GetSlot); }
