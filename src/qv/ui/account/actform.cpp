#include "qv/ui/account/actform.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/view/ctltextml.h"
#include "net/gamelib/gmmail.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <string>

// --- suffix of account names

static constexpr u32 NO_SUFFIX = PRODUCT_REGIONS;

static u32 ChooseSuffixRegion(ActLoginTerritory loginTerritory) {
    constexpr u32 LANGUAGE_KOREAN = 1, LANGUAGE_TRADITIONAL_CHINESE = 6, LANGUAGE_JAPANESE = 8;
    if (loginTerritory == ACT_LOGIN_CHINA) return PRODUCT_REGION_CHINA;
    if (loginTerritory == ACT_LOGIN_CHINA_2) return PRODUCT_REGION_CHINA_2;
    switch (UiLanguageGetEffective(UI_LANGUAGE_TEXT)) {
    case LANGUAGE_KOREAN: return PRODUCT_REGION_KOREA;
    case LANGUAGE_TRADITIONAL_CHINESE: return PRODUCT_REGION_TAIWAN;
    case LANGUAGE_JAPANESE: return PRODUCT_REGION_JAPAN;
    }
    i32 territory = TERRITORY_NONE;
    GcGetAuthTerritory(&territory);
    switch (territory) {
    case TERRITORY_KOREA: return PRODUCT_REGION_KOREA;
    case TERRITORY_TAIWAN: return PRODUCT_REGION_TAIWAN;
    case TERRITORY_JAPAN: return PRODUCT_REGION_JAPAN;
    }
    return NO_SUFFIX;
}

// --- form

namespace {

enum Child : u32 {
    CHILD_ACCOUNT_LABEL,
    CHILD_ACCOUNT,
    CHILD_REMEMBER,
    CHILD_PASSWORD_LABEL,
    CHILD_PASSWORD,
    CHILD_CHARACTER_LABEL,
    CHILD_CHARACTER_TEXT,
    CHILD_CHARACTER,
};

// Sorted by tab order.
constexpr UiChild CHILDREN[] = {
    {CHILD_ACCOUNT_LABEL, u"TxtAccount", UiCtlLabelProc, TextId{171}},
    {CHILD_ACCOUNT, u"EditAccount", UiCtlEditProc, {}, CTL_EDIT_STYLE_NO_WHITESPACE},
    {CHILD_PASSWORD_LABEL, u"TxtPassword", UiCtlLabelProc, TextId{172}},
    {CHILD_PASSWORD, u"EditPassword", UiCtlEditProc, {}, CTL_EDIT_STYLE_PASSWORD},
    {CHILD_CHARACTER_LABEL, u"TxtSecurityTitle", UiCtlLabelProc, TextId{89049}},
    {CHILD_CHARACTER, u"EditSecurity", UiCtlEditProc, {}, CTL_EDIT_STYLE_ENABLE_IME},
    {CHILD_CHARACTER_TEXT, u"TxtSecurityDesc", CtlTextMlProc, TextId{89050}},
};

class CLoginForm final : public UiCtlInstance {
public:
    void ReadCredentials(ActCredentials * credentials) const;
    bool IsComplete() const;
    void SetPassword(const char16_t * password);
    void FocusAccount() { SetFocusTo(CHILD_ACCOUNT); }
    void FocusMissingField();
    void SetAccount(const char16_t * name) {
        CtlEditSetText(Child(CHILD_ACCOUNT), name);
        CtlEditSetText(Child(CHILD_CHARACTER), u"");
    }
    void ForgetCharacter();
    void SetTerritory(ActLoginTerritory territory) {
        m_territory = territory;
        UpdateSuffix();
    }

private:
    void OnCreate(FrameParam param) override;
    void OnEnable(const FrameMsgEnable & msg) override {
        msg.isEnabled ? FocusMissingField() : ReleaseFocus();
    }
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnLanguage(const FrameMsgLanguage &) override { UpdateSuffix(); }

    void NotifyChange() { Notify(FormChanged{.isComplete = IsComplete()}); }
    void OnAccountChanged();
    void ClearCharacterOfOtherAccount(const char16_t * accountName);
    void UpdateSuffix();
    void SetFocusTo(u32 child) { FrameSetFocus(Child(child)); }
    void ReleaseFocus() {
        if (FrameIsDescendant(Id(), FrameGetFocus())) FrameSetFocus(FRAME_NONE);
    }
    void OnRememberChecked(const BtnChecked & box) {
        PrefSetFlag(PREF_FLAG_EMAIL_ADDRESS, box.isChecked);
        if (box.isChecked) return;
        PrefSetString(PREF_STRING_EMAIL, u"");
        PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, u"");
    }

    std::u16string m_initialAccountName, m_initialCharacterName;  // the character belongs to this account
    ActLoginTerritory m_territory = ACT_LOGIN_TERRITORIES;
    u32 m_suffixRegion = NO_SUFFIX;
};

constexpr u32 CHILD_SUFFIX = 0x100;  // child of the account's field

}  // namespace

void CLoginForm::OnCreate(FrameParam param) {
    constexpr u32 MAX_PASSWORD_CHARS = 404;
    constexpr TextId TEXT_REMEMBER{89051};
    if (!CreateChildren(CHILDREN)) return;
    if (!FrameTestStyles(Id(), ACT_FORM_NO_REMEMBER)) {
        const FrameId remember = FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_REMEMBER, UiCtlBtnProc,
                                             TextEncode(TEXT_REMEMBER), u"BtnRemember");
        CtlBtnSetChecked(remember, PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS));
    }
    FrameSetForm(Id(), u"ActCtlLogin");
    CtlEditSetMaxChars(Child(CHILD_ACCOUNT), ACCOUNT_NAME_CHARS);
    CtlEditSetMaxChars(Child(CHILD_PASSWORD), MAX_PASSWORD_CHARS);
    CtlEditSetMaxChars(Child(CHILD_CHARACTER), CHARACTER_NAME_CHARS);
    if (const auto * initial = param.As<ActFormParam>()) {
        if (initial->account)
            CtlEditSetText(Child(CHILD_ACCOUNT), initial->account), m_initialAccountName = initial->account;
        if (initial->character)
            CtlEditSetText(Child(CHILD_CHARACTER), initial->character),
                m_initialCharacterName = initial->character;
    }
    HandleChild(CHILD_REMEMBER, &CLoginForm::OnRememberChecked);
    FrameSubscribe<FrameMsgLanguage>(Id());
    UpdateSuffix();
    FocusMissingField();
}

void CLoginForm::OnNotify(const FrameNotifyMsg & notify) {
    constexpr u32 URL_SECURITY = 15;
    switch (notify.childCode) {
    case CHILD_CHARACTER_TEXT:
        if (notify.Is<LinkClicked>()) UiOpenUrlId(URL_SECURITY);
        return;
    case CHILD_ACCOUNT:
    case CHILD_PASSWORD:
    case CHILD_CHARACTER:
        if (notify.Is<EditEnter>()) Forward(notify);
        if (!notify.Is<EditChanged>()) return;
        if (notify.childCode == CHILD_ACCOUNT) OnAccountChanged();
        NotifyChange();
        return;
    }
}

// --- account name

void CLoginForm::OnAccountChanged() {
    char16_t name[ACCOUNT_NAME_CHARS];
    u32 isInvalid[ACCOUNT_NAME_CHARS];
    u32 charCount = 0;
    CtlEditGetText(Child(CHILD_ACCOUNT), name, ArrayLength(name));
    for (; name[charCount]; ++charCount)
        isInvalid[charCount] = !GmIsEmailChar(CharToLowerAscii(name[charCount]), GM_MAIL_BACKSLASH_AS_AT);
    CtlEditSetHighlights(Child(CHILD_ACCOUNT), charCount, isInvalid);
    ClearCharacterOfOtherAccount(name);
    UpdateSuffix();
}

// Deletes the initial character when another account is typed.
void CLoginForm::ClearCharacterOfOtherAccount(const char16_t * accountName) {
    char16_t characterName[CHARACTER_NAME_CHARS];
    CtlEditGetText(Child(CHILD_CHARACTER), characterName, ArrayLength(characterName));
    if (StrCmpI(accountName, m_initialAccountName.c_str()) &&
        !StrCmpI(characterName, m_initialCharacterName.c_str()))
        CtlEditSetText(Child(CHILD_CHARACTER), u"");
}

void CLoginForm::ForgetCharacter() {
    char16_t name[CHARACTER_NAME_CHARS];
    CtlEditGetText(Child(CHILD_CHARACTER), name, ArrayLength(name));
    if (StrCmpI(name, PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME))) return;
    PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, u"");
    CtlEditSetText(Child(CHILD_CHARACTER), u"");
}

// Shows the suffix after the typed name in a dimmed colour.
void CLoginForm::UpdateSuffix() {
    constexpr u32 DIMMED_COLOR = 0x60FFFFFF;
    constexpr f32 GAP = 4;
    const FrameId field = Child(CHILD_ACCOUNT);
    char16_t typedName[ACCOUNT_NAME_CHARS];
    CtlEditGetText(field, typedName, ArrayLength(typedName));
    m_suffixRegion = StrChr(typedName, u'@') ? NO_SUFFIX : ChooseSuffixRegion(m_territory);
    FrameId suffixLabel = FrameGetChild(field, CHILD_SUFFIX);
    if (m_suffixRegion == NO_SUFFIX) {
        if (suffixLabel) FrameDestroy(suffixLabel);
        return;
    }
    if (!suffixLabel) {
        suffixLabel = FrameCreate(field, FRAME_STYLE_NONE, CHILD_SUFFIX, CtlTextProc);
        CtlTextSetColor(suffixLabel, DIMMED_COLOR);
    }
    const char16_t * suffix = ProductGetAccountSuffix(static_cast<ProductRegion>(m_suffixRegion));
    CtlTextSetCodedText(suffixLabel, TextEncode(TEXT_PLAIN, {{TEXT_STR1, suffix}}));
    const f32 nameWidth = *typedName ? FrameMeasureText(field, {.text = typedName}).x : 0;
    FrameSetRect(suffixLabel, {nameWidth + GAP, 0}, {0, 0});  // the size of its text
}

// --- functions for the window

void CLoginForm::ReadCredentials(ActCredentials * credentials) const {
    auto & [account, password, character] = *credentials;
    CtlEditGetText(Child(CHILD_ACCOUNT), account, ArrayLength(account));
    if (m_suffixRegion != NO_SUFFIX)
        StrAppend(account, ProductGetAccountSuffix(static_cast<ProductRegion>(m_suffixRegion)),
                  ArrayLength(account));
    CtlEditGetText(Child(CHILD_PASSWORD), password, ArrayLength(password));
    CtlEditGetText(Child(CHILD_CHARACTER), character, ArrayLength(character));
    GmNameNormalize(character);
    GcSetPasswordLength(CtlEditGetTextLength(Child(CHILD_PASSWORD)));
}

// Partner accounts, named "partner\name", need no password.
bool CLoginForm::IsComplete() const {
    char16_t name[ACCOUNT_NAME_CHARS];
    CtlEditGetText(Child(CHILD_ACCOUNT), name, ArrayLength(name));
    return *name && (CtlEditGetTextLength(Child(CHILD_PASSWORD)) || StrChr(name, u'\\'));
}

void CLoginForm::SetPassword(const char16_t * password) {
    CtlEditSetText(Child(CHILD_PASSWORD), password);
    NotifyChange();
}

void CLoginForm::FocusMissingField() {
    const FrameId account = Child(CHILD_ACCOUNT);
    // Repeated here, because enabling the dialog has also enabled its fields.
    if (FrameTestStyles(Id(), ACT_FORM_FIXED_ACCOUNT)) FrameEnable(account, false);
    if (FrameTestStyles(Id(), ACT_FORM_FIXED_CHARACTER)) FrameEnable(Child(CHILD_CHARACTER), false);
    SetFocusTo(FrameIsEnabled(account) && !CtlEditGetTextLength(account) ? CHILD_ACCOUNT : CHILD_PASSWORD);
}

void ActFormProc(const FrameMsg & msg) { UiCtlInstanceProc<CLoginForm>(msg); }
void ActFormReadCredentials(FrameId form, ActCredentials * credentials) {
    CtlCall(form, &CLoginForm::ReadCredentials, credentials);
}
void ActFormSetAccount(FrameId form, const char16_t * name) { CtlCall(form, &CLoginForm::SetAccount, name); }
void ActFormForgetCharacter(FrameId form) { CtlCall(form, &CLoginForm::ForgetCharacter); }
bool ActFormIsComplete(FrameId form) { return CtlCall(form, &CLoginForm::IsComplete); }
void ActFormSetPassword(FrameId form, const char16_t * password) {
    CtlCall(form, &CLoginForm::SetPassword, password);
}
void ActFormFocusMissingField(FrameId form) { CtlCall(form, &CLoginForm::FocusMissingField); }
void ActFormFocusAccount(FrameId form) { CtlCall(form, &CLoginForm::FocusAccount); }
void ActFormSetTerritory(FrameId form, ActLoginTerritory territory) {
    CtlCall(form, &CLoginForm::SetTerritory, territory);
}
