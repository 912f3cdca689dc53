// The login screen. It shows one dialog after the other, depending on what the login server requires:
//
//     login -> [e-mail address] -> [licence agreement] -> [matrix card] -> logged in
#include "base/os/system/sysinfo.h"
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctltextselectable.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constaccount.h"
#include "qv/const/consttext.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlhideui.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/shared/uiartframes.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"

namespace {

enum Step : u32 {
    STEP_EULA,
    STEP_LOGIN,
    STEP_MATRIX,
    STEP_CHANGE_MAIL,
    STEP_MAIL_PROBLEM,
    STEP_CHOOSE_ACCOUNT,
    STEP_SECURITY_CODE,
};
constexpr struct {
    const char16_t * name;
    FrameProc proc;
} STEPS[] = {{u"Eula", ActDlgEulaProc},
             {u"Login", ActDlgLoginProc},
             {u"MatrixCard", ActDlgMatrixProc},
             {u"Rename", ActDlgChangeMailProc},
             {u"ValidationError", ActDlgMailProc},
             {u"ChooseAccount", ActDlgChooseProc},
             {u"SecurityCode", ActDlgCodeProc}};

void BottomBarProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawBottomBar(msg.frame, msg.Data<FrameMsgDraw>().size.x, FRAME_LAYER_BACKGROUND);
    FrameCallBaseProc(msg);
}

class CLoginScreen final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void SubmitLogin(const char16_t * password) {
        if (GetLoginDialog()) ActDlgLoginSubmit(GetLoginDialog(), password);
    }

private:
    enum ChildCode : u32 {
        CHILD_BOTTOM_BAR,
        CHILD_HIDE_UI,
        CHILD_RATING,
        CHILD_RATING_REASON,
        CHILD_MOTD,
        CHILD_OPTIONS,
        CHILD_MAIL_SENT,
        CHILD_RATING_TEXT = 9,
    };
    static constexpr u32 CHILD_STEPS = 10;

    void OnCreate(FrameParam) override;
    void OnShow(const FrameMsgShow & msg) override {
        if (!m_stepDialog)
            // The login dialog deletes the password when hidden, and takes the focus when shown.
            FrameShow(GetLoginDialog(), msg.isShown);
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnLanguage(const FrameMsgLanguage &) override { FrameContentClear(Id()); }
    void OnAppEvent(const FrameMsgAppEvent & msg) override;

    FrameId GetLoginDialog() const { return Child(CHILD_STEPS + STEP_LOGIN); }
    void OpenStep(Step step, FrameParam param = nullptr);
    void CloseStep();
    void ShowLoginDialog();
    void UpdateAgeRating();
    i32 GetCurrentTerritory() const {
        return m_authTerritory != TERRITORY_NONE ? m_authTerritory : OsGetCountryGroup();
    }

    void ReturnToLogin() {
        CloseStep();
        ShowLoginDialog();
    }
    void LogOut() {
        GcLogout();
        ReturnToLogin();
    }
    void CancelLogin() {
        ReturnToLogin();
        GcCancel(GC_REQUEST_LOGIN);
    }
    void CreateAccount() { Notify(AccountCreateRequested{GetCurrentTerritory()}); }
    void OpenAccountChoice() { OpenStep(STEP_CHOOSE_ACCOUNT); }
    void OnAccountChosen(const AccountChosen & chosen) {
        GcChooseGameAccount(chosen.name);
        ReturnToLogin();
        ActDlgLoginResumeWaiting(GetLoginDialog());
    }
    void OpenSecurityCode(const LoginNeedsCode & code) { OpenStep(STEP_SECURITY_CODE, &code.kind); }
    void OnLoggedIn(const ActLoginDone & done);
    void OpenMailChange() { OpenStep(STEP_CHANGE_MAIL); }
    void OnMailSent();
    void OnMailChanged(const GcEmailChanged & changed);
    void ContinueWithEula();
    void OnEulaAccepted(const EulaAccepted & accepted) {
        GcAcceptEula(accepted.version);
        ContinueWithMatrixCard();
    }
    void ContinueWithMatrixCard();
    void FinishLogin();

    void OnHideUiChecked(const BtnChecked & box) { PrefSetFlag(PREF_FLAG_AUTO_HIDE_UI, box.isChecked); }
    void OpenOptions() { FrameBroadcast(OptionsOpen{}); }

    LoginReply m_loginReply = {};
    // The open dialog, which hides the login dialog; FRAME_NONE: the login dialog is open.
    FrameId m_stepDialog = FRAME_NONE;
    i32 m_authTerritory = TERRITORY_NONE;
};

}  // namespace

void CLoginScreen::OnCreate(FrameParam) {
    constexpr TextId TEXT_OPTIONS{1345};
    const UiChild children[] = {
        {CHILD_BOTTOM_BAR, u"BottomBar", BottomBarProc},
        {CHILD_HIDE_UI, u"HideUi", UiCtlHideUiProc},
        {CHILD_STEPS + STEP_LOGIN, STEPS[STEP_LOGIN].name, ActDlgLoginProc},
        {CHILD_OPTIONS, u"OptionsBtn", UiCtlBtnProc, TEXT_OPTIONS, CTLBTN_STYLE_PLAIN},
        {CHILD_MOTD, u"Motd", ActMotdProc},
    };
    HandleChild(CHILD_OPTIONS, &CLoginScreen::OpenOptions);
    HandleChild(CHILD_HIDE_UI, &CLoginScreen::OnHideUiChecked);
    HandleChild<LoginAccountCreateRequested>(CHILD_STEPS + STEP_LOGIN, &CLoginScreen::CreateAccount);
    HandleChild<LoginNeedsAccount>(CHILD_STEPS + STEP_LOGIN, &CLoginScreen::OpenAccountChoice);
    HandleChild(CHILD_STEPS + STEP_LOGIN, &CLoginScreen::OpenSecurityCode);
    HandleChild(CHILD_STEPS + STEP_LOGIN, &CLoginScreen::OnLoggedIn);
    HandleChild(CHILD_STEPS + STEP_CHOOSE_ACCOUNT, &CLoginScreen::OnAccountChosen);
    HandleChild<MailChangeRequested>(CHILD_STEPS + STEP_MAIL_PROBLEM, &CLoginScreen::OpenMailChange);
    HandleChild<MailSent>(CHILD_STEPS + STEP_MAIL_PROBLEM, &CLoginScreen::OnMailSent);
    HandleChild<LoginStepDone>(CHILD_STEPS + STEP_MAIL_PROBLEM, &CLoginScreen::ContinueWithEula);
    HandleChild<DlgOk>(CHILD_MAIL_SENT, &CLoginScreen::ContinueWithEula);
    HandleChild(CHILD_STEPS + STEP_CHANGE_MAIL, &CLoginScreen::OnMailChanged);
    HandleChild(CHILD_STEPS + STEP_EULA, &CLoginScreen::OnEulaAccepted);
    HandleChild<LoginStepDone>(CHILD_STEPS + STEP_MATRIX, &CLoginScreen::FinishLogin);
    for (const u32 step : {STEP_CHOOSE_ACCOUNT, STEP_SECURITY_CODE})
        HandleChild<DlgCancel>(CHILD_STEPS + step, &CLoginScreen::CancelLogin);
    for (const u32 step : {STEP_MAIL_PROBLEM, STEP_CHANGE_MAIL, STEP_EULA, STEP_MATRIX})
        HandleChild<DlgCancel>(CHILD_STEPS + step, &CLoginScreen::LogOut);
    if (!CreateChildren(children)) return;
    FrameSubclass(GetLoginDialog(), UiPanelProc);
    FrameSetDepth(Child(CHILD_BOTTOM_BAR), FRAME_DEPTH_BELOW);
    FrameIgnoreMouse(Child(CHILD_BOTTOM_BAR));
    if (PrefGetFlag(PREF_FLAG_AUTO_HIDE_UI)) UiCtlHideUiSetActive(Child(CHILD_HIDE_UI), true);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameSubscribe<FrameMsgLanguage>(Id());
    GcGetAuthTerritory(&m_authTerritory);
    UpdateAgeRating();
    FrameSetForm(Id(), u"ActFrLogin");
}

void CLoginScreen::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 LANGUAGE_TRADITIONAL_CHINESE = 6, LANGUAGE_SIMPLIFIED_CHINESE = 7;
    constexpr struct {
        SkinArt art;
        f32 offsetY;  // from the upper edge
    } LOGOS[] = {{SkinStretched(134737, {512, 128}), -18},
                 {SkinStretched(164309, {512, 256}), 0},
                 {SkinStretched(199311, {512, 256}), 26}};
    constexpr u32 LOGO_DEFAULT = 0, LOGO_TRADITIONAL_CHINESE = 1, LOGO_SIMPLIFIED_CHINESE = 2;
    if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
    const u32 textLanguage = static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT)),
              systemLanguage = OsGetUserLanguage();
    const auto IsInUse = [&](u32 language) { return textLanguage == language || systemLanguage == language; };
    const auto & [art, offsetY] = LOGOS[IsInUse(LANGUAGE_TRADITIONAL_CHINESE)  ? LOGO_TRADITIONAL_CHINESE
                                        : IsInUse(LANGUAGE_SIMPLIFIED_CHINESE) ? LOGO_SIMPLIFIED_CHINESE
                                                                               : LOGO_DEFAULT];
    const f32 width = static_cast<f32>(art.dims.x), height = static_cast<f32>(art.dims.y);
    const f32 left = (draw.size.x - width) / 2, bottom = draw.size.y - height + offsetY;
    UiArtDraw(Id(), {left, bottom, left + width, bottom + height}, art, FRAME_LAYER_BACKGROUND);
}

void CLoginScreen::UpdateAgeRating() {
    constexpr TextId TEXT_RATING{73187};
    const bool isRatingRequired = GetCurrentTerritory() == TERRITORY_KOREA;
    if (isRatingRequired == (Child(CHILD_RATING) != FRAME_NONE)) return;
    if (!isRatingRequired) {
        for (const u32 child : {CHILD_RATING, CHILD_RATING_REASON, CHILD_RATING_TEXT}) DestroyChild(child);
        return;
    }
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_RATING, UiRatingProc, nullptr, u"RatingKorea");
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_RATING_REASON, UiRatingReasonProc, nullptr,
                u"RatingKoreaReason");
    const FrameId text = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE, CHILD_RATING_TEXT, CtlTextProc,
                                     TextEncode(TEXT_RATING), u"RatingKoreaTxt");
    FrameSetTextStyle(text, CONST_STYLE_HEADER_1);
    FrameSetForm(Id(), u"ActFrLogin");
}

void CLoginScreen::OnAppEvent(const FrameMsgAppEvent & msg) {
    // The login dialog shows the result, so it replaces a dialog for further input.
    if (msg.code == GC_EVENT_LOGIN &&
        (Child(CHILD_STEPS + STEP_CHOOSE_ACCOUNT) || Child(CHILD_STEPS + STEP_SECURITY_CODE)))
        ReturnToLogin();
    if (msg.code == GC_EVENT_ACCOUNT_CREATED) {
        const auto & created = *static_cast<const GcAccountCreated *>(msg.data);
        if (created.result == NET_SUCCESS) ActDlgLoginSetAccount(GetLoginDialog(), created.accountName);
    }
    if (msg.code != GC_EVENT_TERRITORY) return;
    m_authTerritory = static_cast<const GcTerritory *>(msg.data)->territory;
    UpdateAgeRating();
}

// --- steps: one dialog at a time

void CLoginScreen::OpenStep(Step step, FrameParam param) {
    CloseStep();
    FrameShow(GetLoginDialog(), false);
    FrameShow(Child(CHILD_MOTD), step == STEP_MAIL_PROBLEM || step == STEP_CHANGE_MAIL);
    m_stepDialog =
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_STEPS + step, STEPS[step].proc, param, STEPS[step].name);
    if (!m_stepDialog) return ReturnToLogin();
    FrameSubclass(m_stepDialog, UiCtlDlgProc);
    FrameSetForm(Id(), u"ActFrLogin");
}

void CLoginScreen::CloseStep() {
    if (FrameIsValid(m_stepDialog)) FrameDestroy(m_stepDialog);
    m_stepDialog = FRAME_NONE;
}

void CLoginScreen::ShowLoginDialog() {
    FrameShow(Child(CHILD_MOTD), true);
    FrameShow(GetLoginDialog(), true);
}

// --- after the login

void CLoginScreen::OnLoggedIn(const ActLoginDone & done) {
    m_loginReply = done.reply;
    CloseStep();
    if (done.mailStatus != NET_MAIL_VALIDATION_REJECTED && done.mailStatus != NET_MAIL_VALIDATION_RETURNED)
        return ContinueWithEula();
    const ActMailProblem problem = {&m_loginReply, done.mailStatus};
    OpenStep(STEP_MAIL_PROBLEM, &problem);
}

// --- undeliverable e-mail address

void CLoginScreen::OnMailSent() {
    constexpr TextId TEXT_MAIL_SENT{338};
    ReturnToLogin();
    // With the length, so that the address is not parsed as markup.
    UiMessageCreate(Id(), CHILD_MAIL_SENT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_MAIL_SENT, {{TEXT_STR1, m_loginReply.accountName},
                                                {TEXT_NUM1, StrLen(m_loginReply.accountName)}}));
}

void CLoginScreen::OnMailChanged(const GcEmailChanged & changed) {
    constexpr TextId TEXT_CHANGED{315};
    const GcEmailChanged copy = changed;  // LogOut destroys the dialog, and `changed` with it
    LogOut();
    ActDlgLoginSetAccount(GetLoginDialog(), copy.newAddress);
    // With their lengths, so that the addresses are not parsed as markup.
    ActDlgLoginShowText(GetLoginDialog(), TextEncode(TEXT_CHANGED, {{TEXT_STR1, copy.oldAddress},
                                                                    {TEXT_NUM1, StrLen(copy.oldAddress)},
                                                                    {TEXT_STR2, copy.newAddress},
                                                                    {TEXT_NUM2, StrLen(copy.newAddress)}}));
}

// --- licence agreement and matrix card

void CLoginScreen::ContinueWithEula() {
    const i32 territory = GcGetAccountTerritory();
    if (territory < 0 || territory >= static_cast<i32>(TERRITORIES)) return ContinueWithMatrixCard();
    const u32 version = ConstEulaGet(static_cast<u32>(territory)).version;
    if (!version || version == m_loginReply.eulaVersion) return ContinueWithMatrixCard();
    const auto eulaTerritory = static_cast<u32>(territory);
    OpenStep(STEP_EULA, &eulaTerritory);
}

void CLoginScreen::ContinueWithMatrixCard() {
    m_loginReply.hasMatrixCard ? OpenStep(STEP_MATRIX, m_loginReply.matrixCells) : FinishLogin();
}

void CLoginScreen::FinishLogin() {
    CloseStep();
    FrameEnable(Id(), false);
    Notify(LoggedIn{m_loginReply});
}

void ActFrLoginProc(const FrameMsg & msg) { UiCtlInstanceProc<CLoginScreen>(msg); }
void ActFrLoginSubmit(FrameId screen, const char16_t * password) {
    CtlCall(screen, &CLoginScreen::SubmitLogin, password);
}
