// Logs in: the first time, and again in the middle of the game.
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

constexpr u32 WRONG_CHARACTER_TYPED = 3039;  // the login library's own number for it
constexpr TextId TEXT_NO_ADDRESS{1276};

class CLoginBase : public UiRequestWindow {
protected:
    void SendLogin(const ActCredentials & who, const char16_t * character) {
        WaitForAnswer(GC_EVENT_LOGIN, GC_REQUEST_LOGIN);
        GcLoginPortal(who.account, who.password, character, who.character);
    }
    void OnRefused(const FrameMsgAppEvent & answer) override {
        LoginReply reply = *static_cast<const LoginReply *>(answer.data);
        LogMsg(LOG_INFO, "The login ended with %u", reply.result);
        if (reply.result == WRONG_CHARACTER_TYPED) reply.result = NET_WRONG_SECURITY_CHARACTER;
        if (reply.result == NET_WRONG_TERRITORY) GcLogout();
        ShowError(GC_EVENT_LOGIN, &reply);
    }
};

// --- the first login

class CDlgLogin final : public CLoginBase {
public:
    void Resume() { WaitForAnswer(GC_EVENT_LOGIN, GC_REQUEST_LOGIN); }
    void Tell(const CodedChar * text) { ShowText(text); }
    void SetAccount(const char16_t * name) { ActFormSetAccount(Child(CHILD_FORM), name); }
    void Login(const char16_t * password) {
        ActFormSetPassword(Child(CHILD_FORM), password);
        Submit();
    }

private:
    enum ChildCode : u32 {
        CHILD_FORM = 1,
        CHILD_LOGIN,
        CHILD_CREATE,
        CHILD_TERRITORY,
        CHILD_TERRITORY_LABEL,
        CHILD_FORGOT,
        CHILD_SUPPORT = 8,
        CHILD_DIAGNOSE,
    };
    void OnCreate(FrameParam) override;
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) return Refresh();
        if (!IsWaiting()) Forget();  // else he may have to say "all the same", and it is needed again
    }
    void OnLanguage(const FrameMsgLanguage & msg) override {
        ChooseTerritory(static_cast<i32>(msg.language));
    }

    void Forget() { ActFormSetPassword(Child(CHILD_FORM), u""); }
    void Refresh() {
        FrameEnable(Child(CHILD_LOGIN), ActFormIsComplete(Child(CHILD_FORM)));
        ActFormFocus(Child(CHILD_FORM));
    }
    void OnForm(const FormChanged & form) { FrameEnable(Child(CHILD_LOGIN), form.isComplete); }
    void OnEnter() {
        if (ActFormIsComplete(Child(CHILD_FORM))) Submit();
    }
    void Submit();

    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnBack() override {
        Forget();
        Refresh();
    }
    void OnRetry() override { ActFormIsComplete(Child(CHILD_FORM)) ? Submit() : OnBack(); }
    void OnOtherEvent(const FrameMsgAppEvent & msg) override;

    void ChooseTerritory(i32 language);
    void OnTerritory();
    void CreateAccount() { Notify(LoginWantsAccount{}); }
    void OpenForgot() { UiOpenUrlId(11); }
    void Diagnose();

    u32 m_mailStatus = 0;
};

}  // namespace

void CDlgLogin::OnCreate(FrameParam) {
    constexpr f32 LIST_HEIGHT = 100;
    constexpr u32 HOVER = 0xFFFFF5DF;
    static constexpr u32 LINK_SUPPORT = 13;
    const bool isKnown = PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS);
    const auto First = [&](u32 param, PrefString pref) {
        const char16_t * given = ParamGetString(param);
        return *given ? given : isKnown ? PrefGetString(pref) : u"";
    };
    const char16_t * const account = First(PARAM_STRING_EMAIL, PREF_STRING_EMAIL);
    const bool isHis = !StrCmpI(account, PrefGetString(PREF_STRING_EMAIL));  // the remembered character
    const ActFormParam first = {account,
                                isHis ? First(PARAM_STRING_CHARACTER, PREF_STRING_SECURITY_CHARACTER_NAME)
                                      : ParamGetString(PARAM_STRING_CHARACTER)};
    const UiChild children[] = {
        {.code = CHILD_FORM, .name = u"Login", .proc = ActFormProc, .param = &first},
        {CHILD_LOGIN, u"BtnLogin", UiCtlBtnProc, TextId{173}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_TERRITORY_LABEL, u"TxtTerritory", UiCtlSmallLabelProc, TextId{47364}, CTLTEXT_STYLE_MIDDLE},
        {CHILD_TERRITORY, u"DrpTerritory", UiCtlDropListProc, {}, CTL_STYLE_TAB_STOP},
        {CHILD_CREATE, u"BtnCreate", CtlTextBtnProc, TextId{174}},
        {CHILD_FORGOT, u"BtnForgot", CtlTextBtnProc, TextId{177}},
        {CHILD_DIAGNOSE, u"BtnNetDiag", CtlTextBtnProc, TextId{82770}},
        {.code = CHILD_SUPPORT, .name = u"UrlSupport", .proc = UiCtlUrlProc, .param = &LINK_SUPPORT},
    };
    HandleChild(CHILD_FORM, &CDlgLogin::OnForm);
    HandleChild<EditEnter>(CHILD_FORM, &CDlgLogin::OnEnter);
    HandleChild(CHILD_LOGIN, &CDlgLogin::Submit);
    HandleChild(CHILD_CREATE, &CDlgLogin::CreateAccount);
    HandleChild<ListSelected>(CHILD_TERRITORY, &CDlgLogin::OnTerritory);
    HandleChild(CHILD_FORGOT, &CDlgLogin::OpenForgot);
    HandleChild(CHILD_DIAGNOSE, &CDlgLogin::Diagnose);
    if (!CreateChildren(children, u"ActDlgLogin")) return;
    FrameSetTextStyle(Child(CHILD_LOGIN), CONST_STYLE_EMPHASIS);
    for (const u32 link : {CHILD_CREATE, CHILD_FORGOT, CHILD_DIAGNOSE}) {
        CtlTextBtnSetColor(Child(link), UI_CREAM);
        CtlTextBtnSetHoverColor(Child(link), HOVER);
    }
    CtlDropListSetListExtent(Child(CHILD_TERRITORY), LIST_HEIGHT);
    FrameSubscribe<FrameMsgLanguage>(Id());
    ChooseTerritory(UiLanguageGetEffective(UI_LANGUAGE_TEXT));
    Refresh();
}

// --- territories: only where there are several logins to choose from

void CDlgLogin::ChooseTerritory(i32 language) {
    constexpr struct {
        TextId text;
        ActLoginTerritory login;
        i32 account;
    } ROWS[] = {{TextId{47369}, ACT_LOGIN_WORLD, TERRITORIES},
                {TextId{47368}, ACT_LOGIN_CHINA, TERRITORY_CHINA},
                {TextId{47759}, ACT_LOGIN_CHINA_2, TERRITORY_CHINA_2}};
    const auto IsChina = [](i32 territory) {
        return territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2;
    };
    const bool isChinese = UiLanguageIsSimplifiedChinese(static_cast<u32>(language));
    const FrameId list = Child(CHILD_TERRITORY);
    i32 wanted = TERRITORIES;
    GcGetAuthTerritory(&wanted);
    if (isChinese) wanted = TERRITORY_CHINA;
    if (!CtlDropListGetCount(list))
        for (const auto & row : ROWS) CtlDropListAddItem(list, TextEncode(row.text), row.login);
    u32 chosen = 0;
    if (IsChina(wanted))
        while (ROWS[chosen].account != wanted) ++chosen;
    CtlDropListSetSelection(list, chosen);
    ActFormSetTerritory(Child(CHILD_FORM), ROWS[chosen].login);
    const bool isShown = isChinese || IsChina(InGetTerritory());
    FrameShow(list, isShown);
    FrameShow(Child(CHILD_TERRITORY_LABEL), isShown);
}

void CDlgLogin::OnTerritory() {
    const FrameId list = Child(CHILD_TERRITORY);
    const u32 chosen = CtlDropListGetSelection(list);
    if (chosen == CTLDROPLIST_NONE) return;
    ActFormSetTerritory(Child(CHILD_FORM),
                        static_cast<ActLoginTerritory>(CtlDropListGetItemData(list, chosen)));
}

// --- the way in

void CDlgLogin::Submit() {
    ActCredentials who;
    char16_t checked[ACCOUNT_NAME_CHARS];
    ActFormRead(Child(CHILD_FORM), &who);
    if (GmValidateEmail(checked, who.account, ArrayLength(checked),
                        GM_MAIL_DOT_OPTIONAL | GM_MAIL_BACKSLASH_AS_AT))
        return ShowText(
            TextEncode(TEXT_NO_ADDRESS, {{TEXT_STR1, who.account}, {TEXT_NUM1, StrLen(who.account)}}));
    FriendClearAll();
    m_mailStatus = 0;  // of the account before
    SendLogin(who, ParamGetString(PARAM_STRING_CHARACTER));
}

void CDlgLogin::OnGranted(const FrameMsgAppEvent & answer) {
    const ActLoginDone done = {*static_cast<const LoginReply *>(answer.data), m_mailStatus};
    const bool isKept = PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS);
    char16_t name[ACCOUNT_NAME_CHARS];
    GcGetLoginName(name, ArrayLength(name));
    PrefSetString(PREF_STRING_EMAIL, isKept ? name : u"");
    PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, isKept ? done.reply.securityCharacter : u"");
    MissionCliResetChapterMasks();
    Forget();
    Notify(done);
}

void CDlgLogin::OnOtherEvent(const FrameMsgAppEvent & msg) {
    switch (msg.code) {
    case GC_EVENT_EMAIL_STATUS: m_mailStatus = static_cast<const GcEmailStatus *>(msg.data)->status; return;
    case GC_EVENT_GAME_ACCOUNTS: PauseWaiting(); return Notify(LoginAsksAccount{});
    case GC_EVENT_SECURITY_CODE:
        PauseWaiting();
        return Notify(LoginAsksCode{static_cast<const GcSecurityCode *>(msg.data)->kind});
    }
}

// Tries out every part of the way to the servers, and writes a report that the support can read.
void CDlgLogin::Diagnose() {
    char16_t folder[MAX_PATH];
    InGetUserDataPath(folder, MAX_PATH);
    if (PathCreateDirectory(folder, PATH_CREATE_ALL) > PATH_CREATE_EXISTS) return;
    PathCombine(folder, folder, NetDiagGetLogName(), MAX_PATH);
    NetDiagRun(folder, ParamGetString(PARAM_STRING_AUTH_SRV));
}

void ActDlgLoginProc(const FrameMsg & msg) { UiCtlInstanceProc<CDlgLogin>(msg); }
void ActDlgLoginNow(FrameId dialog, const char16_t * password) {
    CtlCall(dialog, &CDlgLogin::Login, password);
}
void ActDlgLoginSetAccount(FrameId dialog, const char16_t * name) {
    CtlCall(dialog, &CDlgLogin::SetAccount, name);
}
void ActDlgLoginWait(FrameId dialog) { CtlCall(dialog, &CDlgLogin::Resume); }
void ActDlgLoginTell(FrameId dialog, const CodedChar * text) { CtlCall(dialog, &CDlgLogin::Tell, text); }

// --- again: the session has ended, or somebody wants to be sure who sits there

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
    void OnForm(const FormChanged & form) { FrameEnable(Child(CHILD_LOGIN), form.isComplete); }
    void OnEnter() {
        if (ActFormIsComplete(Child(CHILD_FORM))) Submit();
    }
    void Submit() {
        ActCredentials who;
        ActFormRead(Child(CHILD_FORM), &who);
        SendLogin(who, nullptr);
    }
    void Cancel() { Notify(DlgCancel{}); }
    void OnGranted(const FrameMsgAppEvent &) override {
        MissionCliResetChapterMasks();
        Notify(AccountScreenDone{});
    }
    void OnBack() override { ActFormFocus(Child(CHILD_FORM)); }
    void OnRetry() override { Submit(); }
};

// The name of the character that he plays, without the number that tells apart those of one name.
void OwnCharacter(char16_t (&name)[CHARACTER_NAME_CHARS]) {
    const char16_t * own = CharCliPlayerGetCharName(MissionCliGetPlayerId());
    name[0] = 0;
    if (own) ChatCopyWithoutSuffix(name, own, ArrayLength(name));
}

}  // namespace

void CDlgAuth::OnCreate(FrameParam) {
    char16_t account[ACCOUNT_NAME_CHARS], character[CHARACTER_NAME_CHARS];
    GcGetLoginName(account, ArrayLength(account));
    OwnCharacter(character);
    const bool isPlaying = character[0] != 0;
    const ActFormParam first = {account,
                                isPlaying ? character : PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME)};
    const u32 fixed = ACT_FORM_FIXED_ACCOUNT | (isPlaying ? ACT_FORM_FIXED_CHARACTER : 0);
    const UiChild children[] = {
        {CHILD_TITLE, u"TxtTitle", CtlTextProc, TextId{343}},
        {.code = CHILD_FORM,
         .name = u"CtlLogin",
         .proc = ActFormProc,
         .styles = ACT_FORM_NO_REMEMBER | fixed,
         .param = &first},
        {CHILD_LOGIN, u"BtnLogin", UiCtlBtnProc, TextId{344}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TextId{345}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    HandleChild(CHILD_FORM, &CDlgAuth::OnForm);
    HandleChild<EditEnter>(CHILD_FORM, &CDlgAuth::OnEnter);
    HandleChild(CHILD_LOGIN, &CDlgAuth::Submit);
    HandleChild(CHILD_CANCEL, &CDlgAuth::Cancel);
    if (!CreateChildren(children, u"ActDlgAuth")) return;
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_EMPHASIS);
    FrameEnable(Child(CHILD_LOGIN), ActFormIsComplete(Child(CHILD_FORM)));
}

void ActDlgAuthProc(const FrameMsg & msg) { UiCtlInstanceProc<CDlgAuth>(msg); }
