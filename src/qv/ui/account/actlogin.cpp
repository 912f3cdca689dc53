// The login screen: the way from the first dialog to the account, through whatever the servers still want to know.
//
//     login -> [mail address] -> [licence] -> [card with codes] -> logged in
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
    STEP_MAIL,
    STEP_CHOOSE,
    STEP_CODE,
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

class CLogin final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void LoginNow(const char16_t * password) {
        if (Login()) ActDlgLoginNow(Login(), password);
    }

private:
    enum ChildCode : u32 {
        CHILD_BAR,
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
        if (!m_step)
            FrameShow(Login(), msg.isShown);  // which forgets the password, and takes the keyboard again
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnLanguage(const FrameMsgLanguage &) override { FrameContentClear(Id()); }
    void OnAppEvent(const FrameMsgAppEvent & msg) override;

    FrameId Login() const { return Child(CHILD_STEPS + STEP_LOGIN); }
    void Open(Step step, FrameParam param = nullptr);
    void EndStep();
    void ShowLogin();
    void ShowRating();
    i32 Region() const { return m_authTerritory != TERRITORY_NONE ? m_authTerritory : OsGetCountryGroup(); }

    void BackToLogin() {
        EndStep();
        ShowLogin();
    }
    void LogOut() {
        GcLogout();
        BackToLogin();
    }
    void CancelLogin() {
        BackToLogin();
        GcCancel(GC_REQUEST_LOGIN);
    }
    void ResumeLogin() {  // the server has its answer
        BackToLogin();
        ActDlgLoginWait(Login());
    }
    void CreateAccount() { Notify(AccountCreateRequested{Region()}); }
    void ChooseAccount() { Open(STEP_CHOOSE); }
    void OnAccountChosen(const AccountChosen & chosen) {
        GcChooseGameAccount(chosen.name);
        ResumeLogin();
    }
    void AskCode(const LoginAsksCode & code) { Open(STEP_CODE, &code.kind); }
    void OnLoggedIn(const ActLoginDone & done);
    void ChangeMail() { Open(STEP_CHANGE_MAIL); }
    void OnMailSent();
    void OnMailChanged(const GcEmailChanged & changed);
    void CheckEula();
    void OnEula(const EulaAccepted & accepted) {
        GcAcceptEula(accepted.version);
        CheckCard();
    }
    void CheckCard();
    void Finish();

    void OnHideUi(const BtnChecked & box) { PrefSetFlag(PREF_FLAG_AUTO_HIDE_UI, box.isChecked); }
    void OpenOptions() { FrameBroadcast(OptionsOpen{}); }

    LoginReply m_login = {};
    FrameId m_step = FRAME_NONE;  // beside the login's own dialog; it is hidden then
    i32 m_authTerritory = TERRITORY_NONE;
};

}  // namespace

void CLogin::OnCreate(FrameParam) {
    constexpr TextId TEXT_OPTIONS{1345};
    const UiChild children[] = {
        {CHILD_BAR, u"BottomBar", BottomBarProc},
        {CHILD_HIDE_UI, u"HideUi", UiCtlHideUiProc},
        {CHILD_STEPS + STEP_LOGIN, STEPS[STEP_LOGIN].name, ActDlgLoginProc},
        {CHILD_OPTIONS, u"OptionsBtn", UiCtlBtnProc, TEXT_OPTIONS, CTLBTN_STYLE_PLAIN},
        {CHILD_MOTD, u"Motd", ActMotdProc},
    };
    HandleChild(CHILD_OPTIONS, &CLogin::OpenOptions);
    HandleChild(CHILD_HIDE_UI, &CLogin::OnHideUi);
    HandleChild<LoginWantsAccount>(CHILD_STEPS + STEP_LOGIN, &CLogin::CreateAccount);
    HandleChild<LoginAsksAccount>(CHILD_STEPS + STEP_LOGIN, &CLogin::ChooseAccount);
    HandleChild(CHILD_STEPS + STEP_LOGIN, &CLogin::AskCode);
    HandleChild(CHILD_STEPS + STEP_LOGIN, &CLogin::OnLoggedIn);
    HandleChild(CHILD_STEPS + STEP_CHOOSE, &CLogin::OnAccountChosen);
    HandleChild<MailChange>(CHILD_STEPS + STEP_MAIL, &CLogin::ChangeMail);
    HandleChild<MailSent>(CHILD_STEPS + STEP_MAIL, &CLogin::OnMailSent);
    HandleChild<StepDone>(CHILD_STEPS + STEP_MAIL, &CLogin::CheckEula);
    HandleChild<DlgOk>(CHILD_MAIL_SENT, &CLogin::CheckEula);
    HandleChild(CHILD_STEPS + STEP_CHANGE_MAIL, &CLogin::OnMailChanged);
    HandleChild(CHILD_STEPS + STEP_EULA, &CLogin::OnEula);
    HandleChild<StepDone>(CHILD_STEPS + STEP_MATRIX, &CLogin::Finish);
    for (const u32 step : {STEP_CHOOSE, STEP_CODE})
        HandleChild<DlgCancel>(CHILD_STEPS + step, &CLogin::CancelLogin);
    for (const u32 step : {STEP_MAIL, STEP_CHANGE_MAIL, STEP_EULA, STEP_MATRIX})
        HandleChild<DlgCancel>(CHILD_STEPS + step, &CLogin::LogOut);
    if (!CreateChildren(children)) return;
    FrameSubclass(Login(), UiPanelProc);
    FrameSetDepth(Child(CHILD_BAR), -1);
    FrameIgnoreMouse(Child(CHILD_BAR));
    if (PrefGetFlag(PREF_FLAG_AUTO_HIDE_UI)) UiCtlHideUiSetActive(Child(CHILD_HIDE_UI), true);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameSubscribe<FrameMsgLanguage>(Id());
    GcGetAuthTerritory(&m_authTerritory);
    ShowRating();
    FrameSetForm(Id(), u"ActFrLogin");
}

void CLogin::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 TRADITIONAL_CHINESE = 6, SIMPLIFIED_CHINESE = 7;
    constexpr struct {
        SkinArt art;
        f32 raise;  // over the upper edge
    } LOGOS[] = {{SkinWhole(134737, {512, 128}), -18},
                 {SkinWhole(164309, {512, 256}), 0},
                 {SkinWhole(199311, {512, 256}), 26}};
    if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
    const u32 text = static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT)), own = OsGetUserLanguage();
    const auto IsEither = [&](u32 language) { return text == language || own == language; };
    const auto & [art, raise] = LOGOS[IsEither(TRADITIONAL_CHINESE)  ? 1
                                      : IsEither(SIMPLIFIED_CHINESE) ? 2
                                                                     : 0];
    const f32 width = static_cast<f32>(art.dims.x), height = static_cast<f32>(art.dims.y);
    const f32 left = (draw.size.x - width) / 2, bottom = draw.size.y - height + raise;
    UiArtDraw(Id(), {left, bottom, left + width, bottom + height}, art, FRAME_LAYER_BACKGROUND);
}

void CLogin::ShowRating() {
    constexpr TextId TEXT_RATING{73187};
    const bool isWanted = Region() == TERRITORY_KOREA;
    if (isWanted == (Child(CHILD_RATING) != FRAME_NONE)) return;
    if (!isWanted) {
        for (const u32 child : {CHILD_RATING, CHILD_RATING_REASON, CHILD_RATING_TEXT}) DestroyChild(child);
        return;
    }
    FrameCreate(Id(), 0, CHILD_RATING, UiRatingProc, nullptr, u"RatingKorea");
    FrameCreate(Id(), 0, CHILD_RATING_REASON, UiRatingReasonProc, nullptr, u"RatingKoreaReason");
    const FrameId text = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE, CHILD_RATING_TEXT, CtlTextProc,
                                     TextEncode(TEXT_RATING), u"RatingKoreaTxt");
    FrameSetTextStyle(text, CONST_STYLE_HEADER_1);
    FrameSetForm(Id(), u"ActFrLogin");
}

void CLogin::OnAppEvent(const FrameMsgAppEvent & msg) {
    // Its end is told in the login's own dialog, which takes the place of whatever was asked meanwhile.
    if (msg.code == GC_EVENT_LOGIN && (Child(CHILD_STEPS + STEP_CHOOSE) || Child(CHILD_STEPS + STEP_CODE)))
        BackToLogin();
    if (msg.code == GC_EVENT_ACCOUNT_CREATED) {
        const auto & created = *static_cast<const GcAccountCreated *>(msg.data);
        if (created.result == NET_SUCCESS) ActDlgLoginSetAccount(Login(), created.accountName);
    }
    if (msg.code != GC_EVENT_TERRITORY) return;
    m_authTerritory = static_cast<const GcTerritory *>(msg.data)->territory;
    ShowRating();
}

// --- one dialog at a time

void CLogin::Open(Step step, FrameParam param) {
    EndStep();
    FrameShow(Login(), false);
    FrameShow(Child(CHILD_MOTD), step == STEP_MAIL || step == STEP_CHANGE_MAIL);
    m_step = FrameCreate(Id(), 0, CHILD_STEPS + step, STEPS[step].proc, param, STEPS[step].name);
    if (!m_step) return BackToLogin();
    FrameSubclass(m_step, UiCtlDlgProc);
    FrameSetForm(Id(), u"ActFrLogin");
}

void CLogin::EndStep() {
    if (FrameIsValid(m_step)) FrameDestroy(m_step);
    m_step = FRAME_NONE;
}

void CLogin::ShowLogin() {
    FrameShow(Child(CHILD_MOTD), true);
    FrameShow(Login(), true);
}

// --- the login

void CLogin::OnLoggedIn(const ActLoginDone & done) {
    m_login = done.reply;
    EndStep();
    if (done.mailStatus != NET_MAIL_VALIDATION_REJECTED && done.mailStatus != NET_MAIL_VALIDATION_RETURNED)
        return CheckEula();
    const ActMailProblem problem = {&m_login, done.mailStatus};
    Open(STEP_MAIL, &problem);
}

// --- the address to which nothing can be sent

void CLogin::OnMailSent() {
    constexpr TextId TEXT_MAIL_SENT{338};
    BackToLogin();
    UiMessageCreate(Id(), CHILD_MAIL_SENT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_MAIL_SENT,
                               {{TEXT_STR1, m_login.accountName}, {TEXT_NUM1, StrLen(m_login.accountName)}}));
}

void CLogin::OnMailChanged(const GcEmailChanged & changed) {
    constexpr TextId TEXT_CHANGED{315};
    const GcEmailChanged kept = changed;  // the dialog goes
    LogOut();
    ActDlgLoginSetAccount(Login(), kept.newAddress);
    ActDlgLoginTell(Login(), TextEncode(TEXT_CHANGED, {{TEXT_STR1, kept.oldAddress},
                                                       {TEXT_NUM1, StrLen(kept.oldAddress)},
                                                       {TEXT_STR2, kept.newAddress},
                                                       {TEXT_NUM2, StrLen(kept.newAddress)}}));
}

// --- what the account must still agree to

void CLogin::CheckEula() {
    const i32 territory = GcGetAccountTerritory();
    if (territory < 0 || territory >= static_cast<i32>(TERRITORIES)) return CheckCard();
    const u32 version = ConstEulaGet(static_cast<u32>(territory)).version;
    if (!version || version == m_login.eulaVersion) return CheckCard();
    const auto asked = static_cast<u32>(territory);
    Open(STEP_EULA, &asked);
}

void CLogin::CheckCard() { m_login.hasMatrixCard ? Open(STEP_MATRIX, m_login.matrixCells) : Finish(); }

void CLogin::Finish() {
    EndStep();
    FrameEnable(Id(), false);
    Notify(LoggedIn{m_login});
}

void ActFrLoginProc(const FrameMsg & msg) { UiCtlInstanceProc<CLogin>(msg); }
void ActFrLoginSubmit(FrameId screen, const char16_t * password) {
    CtlCall(screen, &CLogin::LoginNow, password);
}
