// The general page: languages, chat filter, clock, camera, mouse, and what windows and name plates show.
#include "base/rtl/str.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/consttext.h"
#include "qv/lang/lang.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prconst.h"
#include "qv/ui/account/account.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uisettings.h"
#include <algorithm>
#include <string>

namespace {

enum ChildCode : u32 {
    CHILD_TEXT_LABEL,
    CHILD_AUDIO_LABEL,
    CHILD_FILTER_LABEL,
    CHILD_CLOCK_LABEL,
    CHILD_CLOCK,
    CHILD_FLOATER_LABEL,
    CHILD_FOV_LABEL,
    CHILD_ROTATE_LABEL,
    CHILD_HEADER,
    CHILD_TEXT_LANGUAGE,
    CHILD_AUDIO_LANGUAGE,
    CHILD_FILTER,
    CHILD_FLOATER,
    CHILD_FOV,
    CHILD_ROTATE,
    CHILD_ERROR,
    CHILD_CHECK_BOXES,  // the first of CHECK_BOXES
};

struct CheckBox {
    const char16_t * name;
    PrefFlag pref;
    TextId text;
    bool isInverted = false;  // checked while the preference is off
};
constexpr CheckBox CHECK_BOXES[] = {
    // sorted as displayed
    {u"CheckCompassLock", PREF_FLAG_COMPASS_LOCKED, TextId{78871}},
    {u"CheckMouseDisableWalk", PREF_FLAG_MOUSE_WALK, TextId{1393}, true},
    {u"CheckMouseInvertVertical", PREF_FLAG_MOUSE_INVERT_VERTICAL, TextId{1394}},
    {u"CheckWalkDoubleTap", PREF_FLAG_WALK_DOUBLE_TAP, TextId{1415}},
    {u"CheckMouseDisableAction", PREF_FLAG_MOUSE_ACTION, TextId{1392}, true},
    {u"CheckTargetHighlight", PREF_FLAG_TARGET_HIGHLIGHT, TextId{1405}},
    {u"CheckWindowDisableClose", PREF_FLAG_ESCAPE_KEEPS_WINDOWS, TextId{55111}},
    {u"CheckSkillHotkeyDisableTip", PREF_FLAG_NO_SKILL_BAR_TIPS, TextId{55110}},
    {u"CheckSkillEffectDisableTip", PREF_FLAG_NO_EFFECT_TIPS, TextId{55297}},
    {u"CheckFloaterSkillShowText", PREF_FLAG_FLOATER_SKILL_NAMES, TextId{56289}},
    {u"CheckTargetEnableAutoForCombat", PREF_FLAG_AUTO_TARGET_COMBAT, TextId{73529}},
    {u"CheckTargetEnableAutoForNonCombat", PREF_FLAG_AUTO_TARGET_PEACE, TextId{73530}},
    {u"CheckTargetTagDistanceFadeEnable", PREF_FLAG_TARGET_TAGS_STAY, TextId{78225}, true},
    {u"CheckSkillDescriptionUseConciseText", PREF_FLAG_CONCISE_SKILLS, TextId{76863}},
    {u"CheckIgnoreNonFriendWhispers", PREF_FLAG_IGNORE_STRANGERS, TextId{100269}},
    {u"CheckChatTimestamps", PREF_FLAG_CHAT_TIMES, TextId{100271}},
    {u"CheckInventoryCollapseBags", PREF_FLAG_BAGS_COLLAPSED, TextId{100286}},
    {u"CheckInventoryShowRarity", PREF_FLAG_BAGS_RARITY, TextId{100287}},
    {u"CheckNameplatesShowOther", PREF_FLAG_PLATES_OF_OTHERS, TextId{1476}},
    {u"CheckNameplatesShowTargets", PREF_FLAG_PLATES_OF_TARGETS, TextId{1478}},
    {u"CheckShowKoreanRatings", PREF_FLAG_SHOW_RATING, TextId{73953}},  // only in Korea
};

constexpr u32 FILTER_LEVEL_COUNT = 3, CLOCK_MODE_COUNT = 3;
constexpr u32 NAMED_LANGUAGE_COUNT = 11;
constexpr u32 AUDIO_SAME_AS_TEXT = 0xFFFF;  // item data: the voices use the language of the texts

class COptGeneral : public COptionPage {
public:
    void OnCreate(FrameParam isPregame) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnDecodedText(const FrameMsgDecodedText & msg) override;
    void OnLanguage(const FrameMsgLanguage &) override { FillLanguages(); }
    void OnPrefFlagChanged(const PrefMsgFlag & changed);
    void OnPrefValueChanged(const PrefMsgValue & changed) {
        if (changed.pref == PREF_VALUE_CLOCK_MODE) ShowClockMode();
    }
    void OnLoggedIn() { EnableAccountSettings(true); }
    void OnLoggedOut() { EnableAccountSettings(false); }

private:
    void BuildLayout() override;
    void CreateCheckBoxes();
    void EnableAccountSettings(bool hasAccount);
    void FillLists(bool isPregame);
    void ShowClockMode() {
        CtlDropListSetSelection(Child(CHILD_CLOCK),
                                std::min(PrefGetValue(PREF_VALUE_CLOCK_MODE), CLOCK_MODE_COUNT - 1));
    }

    void RequestNativeNames();
    bool HasAllNativeNames() const;
    const CodedChar * EncodeLanguage(u32 language) const;
    void FillLanguages();
    void AddLanguage(u32 list, u32 language) {
        CtlDropListAddItem(Child(list), EncodeLanguage(language), language);
    }
    void SelectLanguage(u32 list, uptr language);
    void SetTextLanguage(u32 language);
    void SetAudioLanguage(uptr selectedItem);
    void ShowRefusal(u32 language, UiLanguageReason reason);

    std::u16string m_nativeNames[NAMED_LANGUAGE_COUNT];
};

void COptGeneral::OnCreate(FrameParam isPregame) {
    constexpr CtlRange PERCENT_RANGE = {0, 100}, FOV_DEGREES = {50, 100}, SPEED_PERCENT = {25, 175};
    constexpr u32 LABEL_STYLES = CHILD_STYLE | CTLTEXT_STYLE_MIDDLE;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"HeaderText", CtlTextProc, TextId{38702}, CHILD_STYLE},
        {CHILD_TEXT_LABEL, u"LanguagesText", CtlTextProc, TextId{1377}, LABEL_STYLES},
        {CHILD_TEXT_LANGUAGE, u"LanguagesDropList", UiCtlDropListProc, TEXT_EMPTY,
         CHILD_STYLE | FRAME_STYLE_DISABLED},
        {CHILD_AUDIO_LABEL, u"LanguagesAudioText", CtlTextProc, TextId{56290}, LABEL_STYLES},
        {CHILD_AUDIO_LANGUAGE, u"LanguagesAudioDropList", UiCtlDropListProc, TEXT_EMPTY,
         CHILD_STYLE | FRAME_STYLE_DISABLED},
        {CHILD_FILTER_LABEL, u"FilterText", CtlTextProc, TextId{1378}, LABEL_STYLES},
        {CHILD_FILTER, u"FilterDropList", UiCtlDropListProc, TEXT_EMPTY, CHILD_STYLE},
        {CHILD_CLOCK_LABEL, u"ClockText", CtlTextProc, TextId{78873}, LABEL_STYLES},
        {CHILD_CLOCK, u"ClockDropList", UiCtlDropListProc, TEXT_EMPTY, CHILD_STYLE},
        {CHILD_FLOATER_LABEL, u"FloaterScaleLabel", CtlTextProc, TextId{31686}, LABEL_STYLES},
        {CHILD_FLOATER, u"FloaterScaleSlider", UiCtlSliderProc, TEXT_EMPTY, CHILD_STYLE, 0, &PERCENT_RANGE},
        {CHILD_FOV_LABEL, u"CameraFovLabel", CtlTextProc, TextId{100272}, LABEL_STYLES},
        {CHILD_FOV, u"CameraFovSlider", UiCtlSliderProc, TEXT_EMPTY, CHILD_STYLE, 0, &FOV_DEGREES},
        {CHILD_ROTATE_LABEL, u"CameraRotateLabel", CtlTextProc, TextId{100273}, LABEL_STYLES},
        {CHILD_ROTATE, u"CameraRotateSlider", UiCtlSliderProc, TEXT_EMPTY, CHILD_STYLE, 0, &SPEED_PERCENT}};
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    const auto SetSlider = [&](u32 slider, PrefValue pref, const CtlRange & range) {
        CtlSliderSetValue(Child(slider),
                          std::clamp(static_cast<i32>(PrefGetValue(pref)), range.min, range.max));
    };
    SetSlider(CHILD_FLOATER, PREF_VALUE_FLOATER_SCALE, PERCENT_RANGE);
    SetSlider(CHILD_FOV, PREF_VALUE_CAMERA_FOV, FOV_DEGREES);
    SetSlider(CHILD_ROTATE, PREF_VALUE_CAMERA_ROTATION_SPEED, SPEED_PERCENT);
    CreateCheckBoxes();
    FillLists(isPregame.ValueOr(false));
    FrameSubscribe<FrameMsgLanguage>(Id());
    RequestNativeNames();
    FillLanguages();
}

void COptGeneral::CreateCheckBoxes() {
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i) {
        const CheckBox & checkBox = CHECK_BOXES[i];
        if (checkBox.pref == PREF_FLAG_SHOW_RATING && GcGetAccountTerritory() != TERRITORY_KOREA) continue;
        const FrameId btn = FrameCreate(Id(), CHILD_STYLE | CTLBTN_STYLE_TOGGLE, CHILD_CHECK_BOXES + i,
                                        UiCtlBtnProc, TextEncode(checkBox.text), checkBox.name);
        CtlBtnSetChecked(btn, (PrefGetFlag(checkBox.pref) != 0) != checkBox.isInverted);
    }
    // During the login the preferences still belong to the previous account.
    const UiState state = UiGetState();
    EnableAccountSettings(state == UI_STATE_GAME || (state != UI_STATE_LOGIN && GcIsLoginConnected()));
    Listen<PrefMsgFlag>(&COptGeneral::OnPrefFlagChanged);
    Listen<PrefMsgValue>(&COptGeneral::OnPrefValueChanged);
    Listen<LoggedIn>(&COptGeneral::OnLoggedIn);
    Listen<LoginScreenEntered>(&COptGeneral::OnLoggedOut);
}

// Settings that are stored with the account are disabled without one.
void COptGeneral::EnableAccountSettings(bool hasAccount) {
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i)
        if (const FrameId btn = Child(CHILD_CHECK_BOXES + i))
            FrameEnable(btn, hasAccount || PrefInfo(CHECK_BOXES[i].pref).location != PREF_LOCATION_ACCT);
    FrameEnable(Child(CHILD_CLOCK), hasAccount);
}

void COptGeneral::OnPrefFlagChanged(const PrefMsgFlag & changed) {
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i)
        if (CHECK_BOXES[i].pref == changed.pref && Child(CHILD_CHECK_BOXES + i))
            CtlBtnSetChecked(Child(CHILD_CHECK_BOXES + i), (changed.value != 0) != CHECK_BOXES[i].isInverted);
}

void COptGeneral::FillLists(bool isPregame) {
    constexpr TextId CLOCK_TEXTS[CLOCK_MODE_COUNT] = {TextId{78874}, TextId{78875}, TextId{78876}};
    constexpr TextId FILTER_TEXTS[FILTER_LEVEL_COUNT] = {TextId{1379}, TextId{1380}, TextId{1381}};
    const i32 territory = GcGetAccountTerritory();
    for (const TextId text : CLOCK_TEXTS) CtlDropListAddItem(Child(CHILD_CLOCK), TextEncode(text));
    for (const TextId text : FILTER_TEXTS) CtlDropListAddItem(Child(CHILD_FILTER), TextEncode(text));
    ShowClockMode();
    CtlDropListSetSelection(Child(CHILD_FILTER), std::min(PrefGetChatFilter(), FILTER_LEVEL_COUNT - 1));
    FrameEnable(Child(CHILD_FILTER),
                !isPregame && territory != TERRITORY_CHINA && territory != TERRITORY_CHINA_2);
}

void COptGeneral::BuildLayout() {
    m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    AddLine(CHILD_HEADER);
    AddRows({{CHILD_TEXT_LABEL, CHILD_TEXT_LANGUAGE},
             {CHILD_AUDIO_LABEL, CHILD_AUDIO_LANGUAGE},
             {CHILD_FILTER_LABEL, CHILD_FILTER},
             {CHILD_CLOCK_LABEL, CHILD_CLOCK},
             {CHILD_FLOATER_LABEL, CHILD_FLOATER},
             {CHILD_FOV_LABEL, CHILD_FOV},
             {CHILD_ROTATE_LABEL, CHILD_ROTATE}});
    for (u32 i = 0; i < std::size(CHECK_BOXES); ++i)
        if (Child(CHILD_CHECK_BOXES + i)) AddLine(CHILD_CHECK_BOXES + i);
    m_layout.End();
}

// --- languages: listed with their native names, too, so that players can find their own language

void COptGeneral::RequestNativeNames() {
    const TextLanguage currentLanguage = TextGetLanguage();
    for (u32 language = 0; language < NAMED_LANGUAGE_COUNT; ++language) {
        TextSetLanguage(static_cast<TextLanguage>(language));
        FrameDecodeText(Id(), TextEncode(LangGetNameTextId(language)), language);
    }
    TextSetLanguage(currentLanguage);
}

void COptGeneral::OnDecodedText(const FrameMsgDecodedText & msg) {
    const bool hadAllNames = HasAllNativeNames();
    if (msg.param >= NAMED_LANGUAGE_COUNT) return;
    m_nativeNames[msg.param] = msg.text;
    if (hadAllNames || !HasAllNativeNames()) return;
    FrameEnable(Child(CHILD_TEXT_LANGUAGE), true);
    FrameEnable(Child(CHILD_AUDIO_LANGUAGE), true);
    FillLanguages();
}

bool COptGeneral::HasAllNativeNames() const {
    constexpr usize MIN_CHARS = 2;
    return std::all_of(std::begin(m_nativeNames), std::end(m_nativeNames),
                       [](const std::u16string & name) { return name.size() >= MIN_CHARS; });
}

const CodedChar * COptGeneral::EncodeLanguage(u32 language) const {
    constexpr TextId TEXT_WITH_NATIVE_NAME{71289};
    const CodedChar * name = TextEncode(LangGetNameTextId(language));
    if (language == static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT)) || language >= NAMED_LANGUAGE_COUNT ||
        m_nativeNames[language].empty())
        return name;
    return TextEncode(TEXT_WITH_NATIVE_NAME,
                      {{TEXT_CODED1, name}, {TEXT_STR2, m_nativeNames[language].c_str()}});
}

void COptGeneral::FillLanguages() {
    constexpr TextId TEXT_SAME_AS_TEXT{56291};
    CtlDropListClear(Child(CHILD_TEXT_LANGUAGE));
    CtlDropListClear(Child(CHILD_AUDIO_LANGUAGE));
    CtlDropListAddItem(Child(CHILD_AUDIO_LANGUAGE), TextEncode(TEXT_SAME_AS_TEXT), AUDIO_SAME_AS_TEXT);
    for (u32 slot = 0; slot < LANG_SLOTS; ++slot) {
        const u32 language = LangFromSlot(slot);
        if (!LangIsTextLanguage(language)) continue;
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT)) AddLanguage(CHILD_TEXT_LANGUAGE, language);
        if (LangIsAudioLanguage(language) && UiLanguageIsAllowed(language, UI_LANGUAGE_AUDIO))
            AddLanguage(CHILD_AUDIO_LANGUAGE, language);
    }
    const bool isSameAsText = PrefGetFlag(PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT) != 0;
    SelectLanguage(CHILD_TEXT_LANGUAGE, static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT)));
    SelectLanguage(CHILD_AUDIO_LANGUAGE,
                   isSameAsText ? AUDIO_SAME_AS_TEXT : static_cast<u32>(UiLanguageGet(UI_LANGUAGE_AUDIO)));
}

void COptGeneral::SelectLanguage(u32 list, uptr language) {
    const FrameId dropList = Child(list);
    for (u32 i = 0; i < CtlDropListGetCount(dropList); ++i)
        if (CtlDropListGetItemData(dropList, i) == language) return CtlDropListSetSelection(dropList, i);
}

void COptGeneral::SetTextLanguage(u32 language) {
    UiLanguageReason refusalReason;
    if (language == static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT))) return;
    if (!UiLanguageTrySet(language, UI_LANGUAGE_TEXT, &refusalReason)) {
        SelectLanguage(CHILD_TEXT_LANGUAGE, static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT)));
        return ShowRefusal(language, refusalReason);
    }
    if (PrefGetFlag(PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT))
        UiLanguageTrySet(LangAudioFromText(language), UI_LANGUAGE_AUDIO);
}

void COptGeneral::SetAudioLanguage(uptr selectedItem) {
    const bool isSameAsText = selectedItem == AUDIO_SAME_AS_TEXT;
    const bool wasSameAsText = PrefGetFlag(PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT) != 0;
    UiLanguageReason refusalReason;
    if (isSameAsText && wasSameAsText) return;
    const u32 textLanguage = static_cast<u32>(UiLanguageGet(UI_LANGUAGE_TEXT));
    const u32 language = isSameAsText ? LangAudioFromText(textLanguage) : static_cast<u32>(selectedItem);
    PrefSetFlag(PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT, isSameAsText);
    if (language == static_cast<u32>(UiLanguageGet(UI_LANGUAGE_AUDIO)) ||
        UiLanguageTrySet(language, UI_LANGUAGE_AUDIO, &refusalReason))
        return;
    PrefSetFlag(PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT, wasSameAsText);
    SelectLanguage(CHILD_AUDIO_LANGUAGE,
                   wasSameAsText ? AUDIO_SAME_AS_TEXT : static_cast<u32>(UiLanguageGet(UI_LANGUAGE_AUDIO)));
    ShowRefusal(language, refusalReason);
}

void COptGeneral::ShowRefusal(u32 language, UiLanguageReason reason) {
    constexpr TextId TEXT_TERRITORY{1382}, TEXT_STORE{40930};
    if (reason != UI_LANGUAGE_REASON_TERRITORY && reason != UI_LANGUAGE_REASON_STORE) return;
    const TextId text = reason == UI_LANGUAGE_REASON_STORE ? TEXT_STORE : TEXT_TERRITORY;
    UiErrorCreateDialog(Id(), CHILD_ERROR,
                        TextEncode(text, {{TEXT_CODED1, TextEncode(LangGetNameTextId(language))}}));
}

// --- changes by the player

void COptGeneral::OnNotify(const FrameNotifyMsg & notify) {
    const u32 child = notify.childCode;
    if (const auto * checkBox = notify.As<BtnChecked>(); checkBox && child >= CHILD_CHECK_BOXES)
        PrefSetFlag(CHECK_BOXES[child - CHILD_CHECK_BOXES].pref,
                    checkBox->isChecked != CHECK_BOXES[child - CHILD_CHECK_BOXES].isInverted);
    if (notify.Is<SliderChanged>() || notify.Is<SliderReleased>()) {
        const u32 value = static_cast<u32>(CtlSliderGetValue(notify.frame));
        if (child == CHILD_FLOATER) PrefSetValue(PREF_VALUE_FLOATER_SCALE, value);
        if (child == CHILD_FOV) UiSettingSet(UI_SETTING_CAMERA_FOV, value);
        if (child == CHILD_ROTATE) UiSettingSet(UI_SETTING_CAMERA_TURNING, value);
    }
    const auto * selection = notify.As<ListSelected>();
    if (!selection) return;
    const uptr itemData = CtlDropListGetItemData(notify.frame, selection->item);
    switch (child) {
    case CHILD_CLOCK: return PrefSetValue(PREF_VALUE_CLOCK_MODE, selection->item);
    case CHILD_FILTER: PrefSetChatFilter(selection->item); return FrameBroadcast(ChatFilterChanged{});
    case CHILD_TEXT_LANGUAGE: return SetTextLanguage(static_cast<u32>(itemData));
    case CHILD_AUDIO_LANGUAGE: return SetAudioLanguage(itemData);
    }
}

}  // namespace

void DlgOptGeneralProc(const FrameMsg & msg) { UiCtlInstanceProc<COptGeneral>(msg); }
