// The login dialog, and the one that prompts for the password again during the game.
#include "base/os/install/install.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltextbtn.h"
#include "net/diaglib/netdiag.h"
#include "net/gamelib/gmmail.h"
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcli.h"
#include "qv/chat/chat.h"
#include "qv/const/consttext.h"
#include "qv/friend/friend.h"
#include "qv/mission/mscli.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/account/actform.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllink.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/shared/uirequestwindow.h"
#include "qv/ui/uiapi.h"

namespace {

constexpr u32 LOGIN_WRONG_CHARACTER = 3039;  // result code of the login library
constexpr TextId TEXT_INVALID_ADDRESS{1276};

class CLoginBase : public UiRequestWindow {
protected:
    void SendLogin(const ActCredentials & credentials, const char16_t * character) {
        WaitForAnswer(GC_EVENT_LOGIN, GC_REQUEST_LOGIN);
        GcLoginPortal(credentials.account, credentials.password, character, credentials.character);
    }
    void OnRefused(const FrameMsgAppEvent & answer) override {
        LoginReply reply = *static_cast<const LoginReply *>(answer.data);
        LogMsg(LOG_INFO, "The login ended with %u", reply.result);
        if (reply.result == LOGIN_WRONG_CHARACTER) reply.result = NET_WRONG_SECURITY_CHARACTER;
        if (reply.result == NET_WRONG_TERRITORY) GcLogout();
        ShowError(GC_EVENT_LOGIN, &reply);
    }
};

// --- login dialog

class CDlgLogin final : public CLoginBase {
public:
    void ResumeWaiting() { WaitForAnswer(GC_EVENT_LOGIN, GC_REQUEST_LOGIN); }
    using UiRequestWindow::ShowText;
    void SetAccount(const char16_t * name) { ActFormSetAccount(Child(CHILD_FORM), name); }
    void SubmitWithPassword(const char16_t * password) {
        ActFormSetPassword(Child(CHILD_FORM), password);
        Submit();
    }

private:
    enum ChildCode : u32 {
        CHILD_FORM = 1,
        CHILD_LOGIN,
        CHILD_CREATE_ACCOUNT,
        CHILD_TERRITORY,
        CHILD_TERRITORY_LABEL,
        CHILD_FORGOT_PASSWORD,
        CHILD_SUPPORT = 8,
        CHILD_DIAGNOSE,
    };
    void OnCreate(FrameParam) override;
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) return ResetInput();
        if (!IsWaiting()) ForgetPassword();  // a pending login may have to be repeated with the password
    }
    void OnLanguage(const FrameMsgLanguage & msg) override {
        UpdateTerritoryList(static_cast<i32>(msg.language));
    }

    void ForgetPassword() { ActFormSetPassword(Child(CHILD_FORM), u""); }
    void ResetInput() {
        FrameEnable(Child(CHILD_LOGIN), ActFormIsComplete(Child(CHILD_FORM)));
        ActFormFocusMissingField(Child(CHILD_FORM));
    }
    void OnFormChanged(const FormChanged & form) { FrameEnable(Child(CHILD_LOGIN), form.isComplete); }
    void OnEnter() {
        if (ActFormIsComplete(Child(CHILD_FORM))) Submit();
    }
    void Submit();

    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnRefused(const FrameMsgAppEvent & answer) override;
    void OnResume() override {
        ForgetPassword();
        ResetInput();
    }
    void OnRetry() override { ActFormIsComplete(Child(CHILD_FORM)) ? Submit() : OnResume(); }
    void OnOtherEvent(const FrameMsgAppEvent & msg) override;

    void UpdateTerritoryList(i32 language);
    void OnTerritorySelected();
    void CreateAccount() { Notify(LoginAccountCreateRequested{}); }
    void OpenPasswordPage() { UiOpenUrlId(11); }
    void RunNetworkDiagnostics();

    u32 m_mailStatus = 0;
};

}  // namespace

void CDlgLogin::OnCreate(FrameParam) {
    constexpr f32 LIST_HEIGHT = 100;
    constexpr u32 HOVER_COLOR = 0xFFFFF5DF;
    static constexpr u32 LINK_SUPPORT = 13;
    const bool isRemembered = PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS);
    const auto GetInitialText = [&](u32 param, PrefString pref) {
        const char16_t * fromCommandLine = ParamGetString(param);
        return *fromCommandLine ? fromCommandLine : isRemembered ? PrefGetString(pref) : u"";
    };
    const char16_t * const account = GetInitialText(PARAM_STRING_EMAIL, PREF_STRING_EMAIL);
    // The remembered character belongs to the remembered account.
    const bool isRememberedAccount = !StrCmpI(account, PrefGetString(PREF_STRING_EMAIL));
    const ActFormParam initial = {
        account, isRememberedAccount
                     ? GetInitialText(PARAM_STRING_CHARACTER, PREF_STRING_SECURITY_CHARACTER_NAME)
                     : ParamGetString(PARAM_STRING_CHARACTER)};
    const UiChild children[] = {
        {.code = CHILD_FORM, .name = u"Login", .proc = ActFormProc, .param = &initial},
        {CHILD_LOGIN, u"BtnLogin", UiCtlBtnProc, TextId{173}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_TERRITORY_LABEL, u"TxtTerritory", UiCtlSmallLabelProc, TextId{47364}, CTLTEXT_STYLE_MIDDLE},
        {CHILD_TERRITORY, u"DrpTerritory", UiCtlDropListProc, {}, CTL_STYLE_TAB_STOP},
        {CHILD_CREATE_ACCOUNT, u"BtnCreate", CtlTextBtnProc, TextId{174}},
        {CHILD_FORGOT_PASSWORD, u"BtnForgot", CtlTextBtnProc, TextId{177}},
        {CHILD_DIAGNOSE, u"BtnNetDiag", CtlTextBtnProc, TextId{82770}},
        {.code = CHILD_SUPPORT, .name = u"UrlSupport", .proc = UiCtlUrlProc, .param = &LINK_SUPPORT},
    };
    HandleChild(CHILD_FORM, &CDlgLogin::OnFormChanged);
    HandleChild<EditEnter>(CHILD_FORM, &CDlgLogin::OnEnter);
    HandleChild(CHILD_LOGIN, &CDlgLogin::Submit);
    HandleChild(CHILD_CREATE_ACCOUNT, &CDlgLogin::CreateAccount);
    HandleChild<ListSelected>(CHILD_TERRITORY, &CDlgLogin::OnTerritorySelected);
    HandleChild(CHILD_FORGOT_PASSWORD, &CDlgLogin::OpenPasswordPage);
    HandleChild(CHILD_DIAGNOSE, &CDlgLogin::RunNetworkDiagnostics);
    if (!CreateChildren(children, u"ActDlgLogin")) return;
    FrameSetTextStyle(Child(CHILD_LOGIN), CONST_STYLE_EMPHASIS);
    for (const u32 link : {CHILD_CREATE_ACCOUNT, CHILD_FORGOT_PASSWORD, CHILD_DIAGNOSE}) {
        CtlTextBtnSetColor(Child(link), UI_CREAM);
        CtlTextBtnSetHoverColor(Child(link), HOVER_COLOR);
    }
    CtlDropListSetListExtent(Child(CHILD_TERRITORY), LIST_HEIGHT);
    FrameSubscribe<FrameMsgLanguage>(Id());
    UpdateTerritoryList(UiLanguageGetEffective(UI_LANGUAGE_TEXT));
    ResetInput();
}

// --- territories: the list is only shown to players who have to choose a login server

void CDlgLogin::UpdateTerritoryList(i32 language) {
    constexpr i32 TERRITORY_NOT_CHINA = TERRITORIES;
    constexpr struct {
        TextId text;
        ActLoginTerritory loginTerritory;
        i32 territory;
    } ROWS[] = {{TextId{47369}, ACT_LOGIN_WORLD, TERRITORY_NOT_CHINA},
                {TextId{47368}, ACT_LOGIN_CHINA, TERRITORY_CHINA},
                {TextId{47759}, ACT_LOGIN_CHINA_2, TERRITORY_CHINA_2}};
    const auto IsChina = [](i32 territory) {
        return territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2;
    };
    const bool isChinese = UiLanguageIsSimplifiedChinese(static_cast<u32>(language));
    const FrameId list = Child(CHILD_TERRITORY);
    i32 territory = TERRITORY_NOT_CHINA;
    GcGetAuthTerritory(&territory);
    if (isChinese) territory = TERRITORY_CHINA;
    if (!CtlDropListGetCount(list))
        for (const auto & row : ROWS) CtlDropListAddItem(list, TextEncode(row.text), row.loginTerritory);
    u32 selectedIndex = 0;
    if (IsChina(territory))
        while (ROWS[selectedIndex].territory != territory) ++selectedIndex;
    CtlDropListSetSelection(list, selectedIndex);
    ActFormSetTerritory(Child(CHILD_FORM), ROWS[selectedIndex].loginTerritory);
    const bool isShown = isChinese || IsChina(InGetTerritory());
    FrameShow(list, isShown);
    FrameShow(Child(CHILD_TERRITORY_LABEL), isShown);
}

void CDlgLogin::OnTerritorySelected() {
    const FrameId list = Child(CHILD_TERRITORY);
    const u32 selectedIndex = CtlDropListGetSelection(list);
    if (selectedIndex == CTLDROPLIST_NONE) return;
    ActFormSetTerritory(Child(CHILD_FORM),
                        static_cast<ActLoginTerritory>(CtlDropListGetItemData(list, selectedIndex)));
}

// --- logging in

void CDlgLogin::Submit() {
    ActCredentials credentials;
    char16_t normalized[ACCOUNT_NAME_CHARS];
    ActFormReadCredentials(Child(CHILD_FORM), &credentials);
    const u32 addressError = GmValidateEmail(normalized, credentials.account, ArrayLength(normalized),
                                             GM_MAIL_DOT_OPTIONAL | GM_MAIL_BACKSLASH_AS_AT);
    // With the length, so that the address is not parsed as markup.
    if (addressError)
        return ShowText(TextEncode(TEXT_INVALID_ADDRESS, {{TEXT_STR1, credentials.account},
                                                          {TEXT_NUM1, StrLen(credentials.account)}}));
    FriendClearAll();
    m_mailStatus = 0;  // belonged to the previous account
    SendLogin(credentials, ParamGetString(PARAM_STRING_CHARACTER));
}

void CDlgLogin::OnGranted(const FrameMsgAppEvent & answer) {
    const ActLoginDone loginDone = {*static_cast<const LoginReply *>(answer.data), m_mailStatus};
    const bool remembersAccount = PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS);
    char16_t accountName[ACCOUNT_NAME_CHARS];
    GcGetLoginName(accountName, ArrayLength(accountName));
    PrefSetString(PREF_STRING_EMAIL, remembersAccount ? accountName : u"");
    PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME,
                  remembersAccount ? loginDone.reply.securityCharacter : u"");
    MissionCliResetChapterMasks();
    ForgetPassword();
    Notify(loginDone);
}

void CDlgLogin::OnRefused(const FrameMsgAppEvent & answer) {
    const u32 result = static_cast<const LoginReply *>(answer.data)->result;
    if (result == NET_WRONG_SECURITY_CHARACTER || result == LOGIN_WRONG_CHARACTER)
        ActFormForgetCharacter(Child(CHILD_FORM));
    CLoginBase::OnRefused(answer);
}

void CDlgLogin::OnOtherEvent(const FrameMsgAppEvent & msg) {
    switch (msg.code) {
    case GC_EVENT_EMAIL_STATUS: m_mailStatus = static_cast<const GcEmailStatus *>(msg.data)->status; return;
    case GC_EVENT_GAME_ACCOUNTS: PauseWaiting(); return Notify(LoginNeedsAccount{});
    case GC_EVENT_SECURITY_CODE:
        PauseWaiting();
        return Notify(LoginNeedsCode{static_cast<const GcSecurityCode *>(msg.data)->kind});
    }
}

// Tests all parts of the connection to the servers, and writes a report for the support.
void CDlgLogin::RunNetworkDiagnostics() {
    char16_t folder[MAX_PATH];
    InGetUserDataPath(folder, MAX_PATH);
    if (PathCreateDirectory(folder, PATH_CREATE_ALL) > PATH_CREATE_EXISTS) return;
    PathCombine(folder, folder, NetDiagGetLogName(), MAX_PATH);
    NetDiagRun(folder, ParamGetString(PARAM_STRING_AUTH_SRV));
}

void ActDlgLoginProc(const FrameMsg & msg) { UiCtlInstanceProc<CDlgLogin>(msg); }
void ActDlgLoginSubmit(FrameId dialog, const char16_t * password) {
    CtlCall(dialog, &CDlgLogin::SubmitWithPassword, password);
}
void ActDlgLoginSetAccount(FrameId dialog, const char16_t * name) {
    CtlCall(dialog, &CDlgLogin::SetAccount, name);
}
void ActDlgLoginResumeWaiting(FrameId dialog) { CtlCall(dialog, &CDlgLogin::ResumeWaiting); }
void ActDlgLoginShowText(FrameId dialog, const CodedChar * text) {
    CtlCall(dialog, &CDlgLogin::ShowText, text);
}

// --- dialog for another login: after the session has expired, or to verify the player's identity

namespace {

class CDlgAuth final : public CLoginBase {
private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_FORM,
        CHILD_LOGIN,
        CHILD_CANCEL,
    };
    void OnCreate(FrameParam) override;
    void OnFormChanged(const FormChanged & form) { FrameEnable(Child(CHILD_LOGIN), form.isComplete); }
    void OnEnter() {
        if (ActFormIsComplete(Child(CHILD_FORM))) Submit();
    }
    void Submit() {
        ActCredentials credentials;
        ActFormReadCredentials(Child(CHILD_FORM), &credentials);
        SendLogin(credentials, nullptr);
    }
    void Cancel() { Notify(DlgCancel{}); }
    void OnGranted(const FrameMsgAppEvent &) override {
        MissionCliResetChapterMasks();
        Notify(AccountScreenDone{});
    }
    void OnResume() override { ActFormFocusMissingField(Child(CHILD_FORM)); }
    void OnRetry() override { Submit(); }
};

// The name of the active character, without the number that distinguishes equal names. Empty: none.
void GetActiveCharacterName(char16_t (&name)[CHARACTER_NAME_CHARS]) {
    const char16_t * fullName = CharCliPlayerGetCharName(MissionCliGetPlayerId());
    name[0] = 0;
    if (fullName) ChatCopyWithoutSuffix(name, fullName, ArrayLength(name));
}

}  // namespace

void CDlgAuth::OnCreate(FrameParam) {
    char16_t account[ACCOUNT_NAME_CHARS], character[CHARACTER_NAME_CHARS];
    GcGetLoginName(account, ArrayLength(account));
    GetActiveCharacterName(character);
    const bool isPlaying = character[0] != 0;
    const ActFormParam initial = {account,
                                  isPlaying ? character : PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME)};
    const u32 fixedFields = ACT_FORM_FIXED_ACCOUNT | (isPlaying ? ACT_FORM_FIXED_CHARACTER : 0);
    const UiChild children[] = {
        {CHILD_TITLE, u"TxtTitle", CtlTextProc, TextId{343}},
        {.code = CHILD_FORM,
         .name = u"CtlLogin",
         .proc = ActFormProc,
         .styles = ACT_FORM_NO_REMEMBER | fixedFields,
         .param = &initial},
        {CHILD_LOGIN, u"BtnLogin", UiCtlBtnProc, TextId{344}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TextId{345}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    HandleChild(CHILD_FORM, &CDlgAuth::OnFormChanged);
    HandleChild<EditEnter>(CHILD_FORM, &CDlgAuth::OnEnter);
    HandleChild(CHILD_LOGIN, &CDlgAuth::Submit);
    HandleChild(CHILD_CANCEL, &CDlgAuth::Cancel);
    if (!CreateChildren(children, u"ActDlgAuth")) return;
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_EMPHASIS);
    FrameEnable(Child(CHILD_LOGIN), ActFormIsComplete(Child(CHILD_FORM)));
}

void ActDlgAuthProc(const FrameMsg & msg) { UiCtlInstanceProc<CDlgAuth>(msg); }
