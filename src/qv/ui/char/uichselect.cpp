#include "qv/ui/char/uichselect.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/text/text.h"
#include "net/gamelib/gmname.h"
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

constexpr f32 FADE = 0.25f;  // seconds

struct Status {
    TextId text;
    FriendStatus status;
};
constexpr Status STATUSES[] = {{TextId{71971}, FRIEND_ONLINE},
                               {TextId{71968}, FRIEND_AWAY},
                               {TextId{71969}, FRIEND_BUSY},
                               {TextId{71970}, FRIEND_OFFLINE}};
constexpr TextId SORTS[UI_CHAR_SORTS] = {TextId{33901}, TextId{33903}, TextId{34767}};

// Why the account cannot play at all.
const CodedChar * AccountRestrictText() {
    const u32 type = GcGetAccountType();
    if (type == 10 || type == 12) return TextEncode(TextId{59770});
    return TextEncode(TextId{GcGetAccountFeatureCount(68)   ? 82857u
                             : GcGetAccountFeatureCount(70) ? 91381u
                                                            : 123u});
}

// Why the account cannot play this character; null: it can.
const CodedChar * CharacterRestrictText(const CharSummary & summary) {
    constexpr TextId TEXT_CAMPAIGN_MISSING{1260}, TEXT_CORE_MISSING{85984}, TEXT_THIS_MISSING{459};
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, summary.appearance);
    const u32 chapter = summary.isPvp ? ConstCharGetProfessionChapter(profession) : summary.chapter;
    const u32 owned = summary.isPvp ? MissionCliGetPvpChapters() : MissionCliGetPvmChapters();
    if (chapter >= CHAPTERS) return TextEncode(TEXT_CAMPAIGN_MISSING);
    if (owned >> chapter & 1) return nullptr;
    if (!chapter) return TextEncode(TEXT_CORE_MISSING);
    return TextEncode(TEXT_THIS_MISSING, {{TEXT_CODED1, TextEncode(ConstChapterGetName(chapter))}});
}

class CSelect final : public UiRequestWindow {
public:
    static void OnClass(FrameMsgClassQuery &) {}  // keys are the scene's
    u32 Place() const { return m_place < m_slots.size() ? m_place : 0; }

private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_ACCOUNT_RESTRICTED,
        CHILD_CHARACTER_RESTRICTED,
        CHILD_LOG_OUT = 6,
        CHILD_PLAY,
        CHILD_PLAY_NOBODY,  // the same button, which Enter does not press
        CHILD_OFFER,
        CHILD_CREATE,
        CHILD_CREATE_NOBODY,  // the same, which Enter presses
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
    void OnEnable(const FrameMsgEnable &) override { Refresh(); }
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) std::exchange(m_isStale, false) ? List() : SpeakOfChosen();
    }
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnPromotionQuery(PromotionQuery & ask) { ask.flags = m_offer; }

    void CreateLists();
    void List();  // all places anew; who was chosen stays so
    void Choose(u32 place);
    void SpeakOfChosen();  // sentences have his sex; while somebody is made, they have that one's
    void OnAccountChanged();
    void Refresh();  // what can be done now
    void ShowRestriction();
    void Fade(u32 child, bool isSeen) { FrameFadeOpacity(Child(child), !isSeen, isSeen, FADE); }

    // Who is chosen, or null.
    const CharacterSummary * Chosen() const {
        return m_place < m_slots.size() && m_slots[m_place].name[0] ? &m_slots[m_place] : nullptr;
    }
    u32 Characters() const {
        return static_cast<u32>(
            std::ranges::count_if(m_slots, [](const auto & slot) { return slot.name[0]; }));
    }
    static bool HasCampaign() { return MissionCliGetPvmChapters() || MissionCliGetPvpChapters(); }

    void OnPlay();
    void Enter();
    void OnCreateCharacter() {
        Press();
        Notify(UiCharCreateRequested{Place()});
    }
    void OnDelete();
    void OnConfirmedDelete(const NameConfirmed & confirmed);
    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnBack() override {}
    void OnRetry() override { AskServer(); }
    void AskServer(u32 event, const char16_t * name) {
        m_asked = event;
        StrCopy(m_askedName, name, CHARACTER_NAME_CHARS);
        AskServer();
    }
    void AskServer();
    void Press() { UiPlaySound(UI_SOUND_PRESS); }
    void OnRename() {
        Press();
        OpenRename(CHILD_PAID_RENAME, UiCharPaidRenameProc);
    }
    void OpenRename(u32 child, FrameProc proc) {
        if (Chosen()) OpenDialog(child, proc, Chosen()->name);
    }
    void OpenDialog(u32 child, FrameProc proc, FrameParam param) {
        const FrameId dialog = FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, child, proc, param);
        if (dialog) FrameSubclass(dialog, UiCtlDlgProc);
    }
    void OnChanged(const GcCharacterChanged & changed);
    void OnCard(const CardChosen & chosen);
    void OnSort(const ListSelected & sort);
    void OnOffer(const GcShopOffer & offer);
    void OnLogOut() {
        Press();
        Notify(LogOutRequested{});
    }
    void OnEditAccount() {
        Press();
        Notify(AccountEditRequested{});
    }
    void OpenShop() {
        constexpr u32 PAGE_SHOP = 48;
        Press();
        UiOpenUrlId(PAGE_SHOP);
    }

    std::vector<CharacterSummary> m_slots;  // as they are shown
    u32 m_place = UI_CARD_NONE;
    u32 m_asked = 0;  // GC_EVENT_PLAY or GC_EVENT_DELETE, for this one
    char16_t m_askedName[CHARACTER_NAME_CHARS] = {};
    u32 m_offer = 0;
    bool m_isStale = false;  // something has changed while it was hidden
};

// --- the screen ---------------------------------------------------------------------------------------

void CSelect::OnCreate(FrameParam) {
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN, FIRST = BTN | CTLBTN_STYLE_DEFAULT_LAST;
    constexpr TextId TEXT_PLAY{451}, TEXT_CREATE{447};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_SELECTOR, nullptr, UiCharSelectorProc},
        {CHILD_TITLE, u"Title", UiCtlTitleProc, TextId{452}, CTLTEXT_STYLE_CENTRE},
        {CHILD_ACCOUNT_RESTRICTED, u"TxtAcctRestrict", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
        {CHILD_CHARACTER_RESTRICTED, u"TxtCharRestrict", CtlTextProc},
        {CHILD_INFO, u"Info", UiCharInfoProc},
        {CHILD_PLAY, u"Play", UiCtlBtnProc, TEXT_PLAY, FIRST},
        {CHILD_PLAY_NOBODY, u"PlayNoChar", UiCtlBtnProc, TEXT_PLAY, BTN},
        {CHILD_CREATE, u"CharCreate", UiCtlBtnProc, TEXT_CREATE, BTN},
        {CHILD_CREATE_NOBODY, u"CharCreateNoChar", UiCtlBtnProc, TEXT_CREATE, FIRST},
        {CHILD_DELETE, u"CharDelete", UiCtlBtnProc, TextId{448}, BTN},
        {CHILD_RENAME, u"CharRename", UiCtlBtnProc, TextId{87533}, BTN},
        {CHILD_EDIT_ACCOUNT, u"EditAcct", UiCtlBtnProc, TextId{449}, BTN},
        {CHILD_LOG_OUT, u"Logout", UiCtlBtnProc, TextId{450}, BTN | CTLBTN_STYLE_CANCEL},
        {CHILD_STATUS, u"StatusOverride", UiCtlDropListProc},
        {CHILD_SLOT_COUNT, u"SlotCount", CtlTextProc, TEXT_EMPTY,
         CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
        {CHILD_SORT_LABEL, u"SortLabel", CtlTextProc, TextId{36213},
         CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {CHILD_SORT, u"Sort", UiCtlDropListProc},
    };
    FrameIgnoreMouse(Id());  // the scene below gets them
    if (!CreateChildren(CHILDREN)) return;
    FrameSetDepth(Child(CHILD_SELECTOR), -1);
    FrameSetTextStyle(Child(CHILD_SORT_LABEL), CONST_STYLE_HEADER_2);
    for (const u32 restriction : {CHILD_ACCOUNT_RESTRICTED, CHILD_CHARACTER_RESTRICTED})
        FrameSubclass(Child(restriction), UiCtlHintProc, UI_HINT_WARNING);
    for (const u32 child : {CHILD_CHARACTER_RESTRICTED, CHILD_INFO}) FrameSetOpacity(Child(child), 0);
    CreateLists();
    FrameSetForm(Id(), u"UiCharSelect");

    Listen<AccountChanged>(&CSelect::OnAccountChanged);
    Listen<AccountFeatureChanged>(&CSelect::OnAccountChanged);
    Listen<PromotionQuery>(&CSelect::OnPromotionQuery);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    HandleChild(CHILD_SELECTOR, &CSelect::OnCard);
    HandleChild(CHILD_PLAY, &CSelect::OnPlay);
    HandleChild(CHILD_CREATE, &CSelect::OnCreateCharacter);
    HandleChild(CHILD_CREATE_NOBODY, &CSelect::OnCreateCharacter);
    HandleChild(CHILD_DELETE, &CSelect::OnDelete);
    HandleChild(CHILD_RENAME, &CSelect::OnRename);
    HandleChild(CHILD_EDIT_ACCOUNT, &CSelect::OnEditAccount);
    HandleChild(CHILD_LOG_OUT, &CSelect::OnLogOut);
    HandleChild(CHILD_SORT, &CSelect::OnSort);
    HandleChild(CHILD_CONFIRM_DELETE, &CSelect::OnConfirmedDelete);
    HandleChild(CHILD_OFFER, &CSelect::OpenShop);

    List();
    if (GcGetAccountTerritory() >= 0 && GcGetAccountTerritory() <= 3) GcShopGetOffer();
    FrameFadeOpacity(Id(), 0, 1, FADE, FRAME_FADE_FROM_SOURCE);
}

// Cards are as large as the screen allows; the form places all others. On a wide one they stand between the lists.
void CSelect::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BELOW = 50, LEAST = 164, SHARE = 0.22f, WIDE = 16.0f / 9;
    const f32 height = std::max(LEAST, SHARE * std::min(msg.size.y, msg.size.x / WIDE));
    if (Child(CHILD_SELECTOR)) FrameSetRect(Child(CHILD_SELECTOR), {0, BELOW}, {msg.size.x, height});
}

void CSelect::CreateLists() {
    for (const Status & each : STATUSES)
        CtlDropListAddItem(Child(CHILD_STATUS), TextEncode(each.text), each.status);
    CtlDropListSetSelection(Child(CHILD_STATUS), 0);
    for (const TextId sort : SORTS) CtlDropListAddItem(Child(CHILD_SORT), TextEncode(sort));
    CtlDropListSetSelection(Child(CHILD_SORT), static_cast<u32>(PrefGetEnum(PREF_ENUM_CHAR_SORT_ORDER)));
}

// While it is hidden, the places on the stage belong to who is being made.
void CSelect::List() {
    m_isStale = !FrameIsShown(Id());
    if (m_isStale) return;
    CharacterSummary chosen = {};
    if (Chosen())
        chosen = *Chosen();
    else if (m_place == UI_CARD_NONE)
        GcGetCharacterByName(nullptr, &chosen);  // who played last
    m_slots = UiCharSlotsGetSorted(static_cast<UiCharSort>(PrefGetEnum(PREF_ENUM_CHAR_SORT_ORDER)));

    Notify(UiCharCleared{});
    UiCharSelectorClear(Child(CHILD_SELECTOR));
    for (const CharacterSummary & slot : m_slots) {
        UiCharListed listed = {nullptr, nullptr};
        if (slot.name[0]) listed = {&slot, std::make_shared<UiCharPreviewModel>()};
        Notify(listed);
        UiCharSelectorAdd(Child(CHILD_SELECTOR), listed.character, listed.figure);
    }
    const auto find = [&](auto matches) {
        return static_cast<u32>(std::ranges::find_if(m_slots, matches) - m_slots.begin());
    };
    u32 place = find([&](const auto & slot) { return slot.name[0] && !StrCmp(slot.name, chosen.name); });
    if (place == m_slots.size()) place = find([](const auto & slot) { return slot.name[0] != 0; });
    UiCharSelectorSelect(Child(CHILD_SELECTOR), place < m_slots.size() ? place : 0);
    Choose(place < m_slots.size() ? place : 0);
}

void CSelect::Choose(u32 place) {
    m_place = place;
    if (Chosen()) {
        UiCharInfoSetName(Child(CHILD_INFO), Chosen()->name);
        SpeakOfChosen();
    }
    Fade(CHILD_INFO, Chosen() != nullptr);
    ShowRestriction();
    Refresh();
    Notify(UiCharChosen{Chosen() ? place : UI_CARD_NONE});
}

void CSelect::SpeakOfChosen() {
    CharSummary summary;
    if (Chosen() && UiCharInfoGetSummary(Child(CHILD_INFO), &summary))
        TextSetFeminine(CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, summary.appearance) != 0);
}

void CSelect::ShowRestriction() {
    CharSummary summary;
    const bool isKnown = Chosen() && UiCharInfoGetSummary(Child(CHILD_INFO), &summary);
    const CodedChar * text = isKnown && HasCampaign() ? CharacterRestrictText(summary) : nullptr;
    if (text) CtlTextSetCodedText(Child(CHILD_CHARACTER_RESTRICTED), text);
    Fade(CHILD_CHARACTER_RESTRICTED, text != nullptr);
}

void CSelect::Refresh() {
    if (!Child(CHILD_SORT)) return;  // not complete yet
    const auto enable = [&](std::initializer_list<u32> children, bool isOn) {
        for (const u32 child : children) FrameEnable(Child(child), isOn);
    };
    constexpr TextId TEXT_SLOTS{41843};
    const bool isOn = FrameIsEnabled(Id()), hasCampaign = HasCampaign(), isChosen = Chosen() != nullptr;
    const u32 places = UiCharSlotsCount();
    for (const u32 child : {CHILD_PLAY, CHILD_CREATE}) FrameShow(Child(child), isChosen);
    for (const u32 child : {CHILD_PLAY_NOBODY, CHILD_CREATE_NOBODY}) FrameShow(Child(child), !isChosen);
    enable({CHILD_CREATE, CHILD_CREATE_NOBODY}, isOn && hasCampaign && Characters() < places);
    enable({CHILD_DELETE, CHILD_RENAME}, isOn && isChosen);
    enable({CHILD_LOG_OUT, CHILD_EDIT_ACCOUNT, CHILD_SORT, CHILD_SELECTOR}, isOn);
    enable({CHILD_PLAY, CHILD_PLAY_NOBODY, CHILD_STATUS}, isOn && hasCampaign && isChosen);
    FrameShow(Child(CHILD_RENAME), UiCharGetRenamesLeft() != 0);
    FrameShow(Child(CHILD_TITLE), hasCampaign);
    FrameShow(Child(CHILD_ACCOUNT_RESTRICTED), !hasCampaign);
    if (!hasCampaign) CtlTextSetCodedText(Child(CHILD_ACCOUNT_RESTRICTED), AccountRestrictText());
    CtlTextSetCodedText(Child(CHILD_SLOT_COUNT),
                        TextEncode(TEXT_SLOTS, {{TEXT_NUM1, places}, {TEXT_NUM2, Characters()}}));
}

void CSelect::OnAccountChanged() {
    if (UiCharSlotsCount() > m_slots.size()) return List();
    ShowRestriction();
    Refresh();
}

// --- what the player does -----------------------------------------------------------------------------

void CSelect::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<ListSelected>() || notify.Is<ErrorDone>()) Press();
    UiRequestWindow::OnNotify(notify);
}

void CSelect::OnCard(const CardChosen & chosen) {
    if (!VERIFY(chosen.card < m_slots.size())) return;
    if (chosen.card != m_place) Choose(chosen.card);
    if (chosen.isDouble && !IsDestroyed()) CtlBtnClick(Child(Chosen() ? CHILD_PLAY : CHILD_CREATE_NOBODY));
}

void CSelect::OnSort(const ListSelected & sort) {
    Press();
    PrefSetEnum(PREF_ENUM_CHAR_SORT_ORDER, static_cast<i32>(sort.item));
    List();
}

void CSelect::AskServer() {
    const bool isPlay = m_asked == GC_EVENT_PLAY;
    WaitForAnswer(m_asked, isPlay ? GC_REQUEST_PLAY : GC_REQUEST_DELETE);
    isPlay ? GcPlayCharacter(m_askedName) : GcDeleteCharacter(m_askedName);
}

void CSelect::OnPlay() {
    if (!Chosen()) return;
    Press();
    const CharacterSummary character = *Chosen();
    if (character.restriction == NET_RENAME_REQUIRED)
        return OpenRename(CHILD_FORCED_RENAME, UiCharRenameProc);
    if (character.restriction) {
        UiErrorShowCode(Id(), CHILD_ERROR, character.restriction);
        return;
    }
    CharacterSummary current;
    if (GcGetCharacterByName(nullptr, &current) && !StrCmp(current.name, character.name)) return Enter();
    FrameBroadcast(PlayStateChanged{false, 0});
    AskServer(GC_EVENT_PLAY, character.name);
}

void CSelect::OnGranted(const FrameMsgAppEvent & answer) {
    if (answer.code == GC_EVENT_PLAY) return Enter();
    if (!Characters() && HasCampaign()) Notify(UiCharCreateRequested{0});  // the last one is deleted
}

void CSelect::Enter() {
    if (!Chosen()) return;
    const CharacterSummary & character = *Chosen();
    const u32 status = CtlDropListGetSelection(Child(CHILD_STATUS));
    UiPlayerCharacter record = {.key = character.key, .summaryBytes = character.summaryBytes};
    StrCopy(record.name, character.name, CHARACTER_NAME_CHARS);
    MemCopy(record.summary, character.summary, sizeof record.summary);
    record.friendStatus = STATUSES[status < ArrayLength(STATUSES) ? status : 0].status;
    Notify(record);
}

void CSelect::OnDelete() {
    constexpr TextId TEXT_QUESTION{469}, TEXT_DELETE{448};
    if (!Chosen()) return;
    Press();
    const char16_t * name = Chosen()->name;
    const UiConfirmName param = {name, TextEncode(TEXT_QUESTION, {{TEXT_STR1, name}}), TEXT_DELETE};
    OpenDialog(CHILD_CONFIRM_DELETE, UiConfirmNameProc, &param);
}

// The list may have changed while he typed the name: then somebody else is chosen.
void CSelect::OnConfirmedDelete(const NameConfirmed & confirmed) {
    Press();
    if (!Chosen()) return;
    char16_t name[CHARACTER_NAME_CHARS];
    StrCopy(name, Chosen()->name, ArrayLength(name));
    GmNameNormalize(name);
    if (StrCmp(name, confirmed.name)) return;
    AskServer(GC_EVENT_DELETE, Chosen()->name);
}

// --- what the servers tell ----------------------------------------------------------------------------

void CSelect::OnChanged(const GcCharacterChanged & changed) {
    if (changed.newName[0] && Chosen() && !StrCmp(Chosen()->name, changed.oldName))
        StrCopy(m_slots[m_place].name, changed.newName, CHARACTER_NAME_CHARS);  // he stays chosen
    List();
}

void CSelect::OnOffer(const GcShopOffer & offer) {
    if (offer.result) return;
    m_offer = offer.flags;
    if (!Child(CHILD_OFFER)) {
        FrameCreate(Id(), 0, CHILD_OFFER, UiCharOfferProc, nullptr, u"Purchase");
        FrameSetDepth(Child(CHILD_OFFER), -2);  // a high picture leaves lists and cards free
    }
    UiCharOfferSetFlags(Child(CHILD_OFFER), m_offer);
    FrameSetForm(Id(), u"UiCharSelect");
}

void CSelect::OnAppEvent(const FrameMsgAppEvent & msg) {
    switch (msg.code) {
    case GC_EVENT_CHARACTER_CREATED: return List();
    case GC_EVENT_CHARACTER_CHANGED: return OnChanged(*static_cast<const GcCharacterChanged *>(msg.data));
    case GC_EVENT_OFFER: return OnOffer(*static_cast<const GcShopOffer *>(msg.data));
    default: UiRequestWindow::OnAppEvent(msg);
    }
}

}  // namespace

void UiCharSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CSelect>(msg); }
u32 UiCharSelectGetPlace(FrameId screen) { return CtlCall(screen, &CSelect::Place); }
