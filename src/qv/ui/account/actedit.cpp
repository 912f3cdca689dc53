// The screen for changing an account. Most changes are made on the publisher's web site, which it opens.
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/ui/account/account.h"
#include "qv/ui/account/actpages.h"
#include "qv/ui/account/actwizard.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/storebtn.h"
#include "qv/ui/uiapi.h"

static constexpr u32 URL_ACCOUNT = 17, URL_PARTNER = 34;

// --- password reset page: the address for the reset mail

namespace {

class CResetPage final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    void ReadAddress(ActCredentials * credentials) const {
        CtlEditGetText(Child(CHILD_ADDRESS), credentials->account, ArrayLength(credentials->account));
    }

private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_ADDRESS,
    };
    void OnCreate(FrameParam) override {
        constexpr UiChild CHILDREN[] = {
            {CHILD_TITLE, u"Title", UiCtlLabelProc, TextId{97913}},
            {CHILD_ADDRESS, u"Email", UiCtlEditProc, {}, CTL_EDIT_STYLE_NO_WHITESPACE},
        };
        char16_t account[ACCOUNT_NAME_CHARS];
        if (!CreateChildren(CHILDREN, u"ActEditWeb")) return;
        CtlEditSetMaxChars(Child(CHILD_ADDRESS), ACCOUNT_NAME_CHARS);
        GcGetLoginName(account, ArrayLength(account));
        CtlEditSetText(Child(CHILD_ADDRESS), account);
        HandleChild(CHILD_ADDRESS, &CResetPage::OnEnter);
        FrameSubclass(Id(), ActDecorProc, ACT_DECOR_SECOND_IMAGE | ACT_DECOR_COLD_TINT);
    }
    void OnEnter(const EditEnter & enter) { Notify(enter); }
};

// --- wizard

class CAccountEdit final : public ActWizard {
private:
    enum Page : u32 {
        PAGE_MENU,  // the first four are variants for different account types
        PAGE_MENU_COIN,
        PAGE_MENU_COIN_2,
        PAGE_MENU_PARTNER,
        PAGE_RESET,
        PAGE_CONTENT,
        PAGE_CONTENT_BILLED,
        PAGE_WEB,  // opens in the browser
        PAGE_COUNT,
    };
    enum ChildCode : u32 {
        CHILD_NEXT,
        CHILD_RESET,
        CHILD_CANCEL,
        CHILD_RESET_PAGE,
        CHILD_EXPLANATION,
        CHILD_NAME,
        CHILD_PASSWORD,
        CHILD_ADDRESS,
        CHILD_PARTNER,
        CHILD_CONTENT,
    };

    void OnCreate(FrameParam) override;
    u32 GetFirstPage() const;
    void OnChangeSelected() { SetNextPage(m_navigation.Get(), PAGE_WEB); }
    void OpenAccountPage() {
        if (m_navigation.GetNext() == PAGE_WEB) UiOpenUrlId(URL_ACCOUNT);
    }
    void OpenPartnerPage() { UiOpenUrlId(URL_PARTNER); }
    void OpenStore() { Notify(StoreOpenRequested{}); }

    void RequestPasswordReset();
    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnRefused(const FrameMsgAppEvent & answer) override;
    void OnRetry() override { RequestPasswordReset(); }
    void OnResume() override { m_isMailSent ? FadeOutAndClose() : ActWizard::OnResume(); }

    bool m_isMailSent = false;
};

}  // namespace

void CAccountEdit::OnCreate(FrameParam) {
    using Child = ActWizardChild;
    constexpr u32 MENU = 1 << PAGE_MENU,
                  MENUS = MENU | 1 << PAGE_MENU_COIN | 1 << PAGE_MENU_COIN_2 | 1 << PAGE_MENU_PARTNER,
                  CONTENT = 1 << PAGE_CONTENT | 1 << PAGE_CONTENT_BILLED, ALL = ~0u;
    constexpr u32 CHOICE_STYLES = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_RADIO;
    static constexpr Child CHILDREN[] = {
        {{CHILD_EXPLANATION, u"TypeExplainText", UiCtlLabelProc, TextId{136}, CTLTEXT_STYLE_CENTRE}, MENUS},
        {{CHILD_NAME, u"TypeAccountNameBtn", UiCtlBtnProc, TextId{137}, CHOICE_STYLES | CTLBTN_STYLE_GROUP},
         MENU},
        {{CHILD_PASSWORD, u"TypePasswordBtn", UiCtlBtnProc, TextId{140}, CHOICE_STYLES}, MENUS},
        {{CHILD_ADDRESS, u"TypeAddressBtn", UiCtlBtnProc, TextId{138}, CHOICE_STYLES}, MENUS},
        {{CHILD_PARTNER, u"TolvaneExplain", CtlTextMlProc, TextId{41047}}, MENUS},
        {{CHILD_RESET_PAGE, u"PasswordReset", UiCtlInstanceProc<CResetPage>},
         1 << PAGE_RESET,
         Child::INPUT_FORM},
        {{CHILD_CONTENT, u"Content", ActContentProc}, CONTENT, Child::INPUT_FORM},
        {{CHILD_RESET, u"BtnReset", UiCtlBtnProc, TextId{31}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
         1 << PAGE_RESET},
        {{CHILD_NEXT, u"BtnNext", StoreNextBtnProc}, MENUS, Child::NEEDS_NEXT_PAGE},
        {{CHILD_CANCEL, u"BtnCancel", StoreCancelBtnProc}, ALL},
    };
    static constexpr ActWizardPage PAGE_ROWS[PAGE_COUNT] = {
        {TextId{149}, u"ActEdit-TypeDefault"}, {TextId{150}, u"ActEdit-TypeMvCoin"},
        {TextId{151}, u"ActEdit-TypeMvCoin"},  {TextId{153}, u"ActEdit-TypeTolvane"},
        {TextId{339}, u"ActEdit-Base"},        {TextId{154}, u"ActEdit-Base"},
        {TextId{47370}, u"ActEdit-Base"},      {TextId{149}, u"ActEdit-Base"},
    };
    for (const u32 choice : {CHILD_NAME, CHILD_PASSWORD, CHILD_ADDRESS})
        HandleChild(choice, &CAccountEdit::OnChangeSelected);
    HandleChild(CHILD_NEXT, &CAccountEdit::OpenAccountPage);
    HandleChild(CHILD_RESET, &CAccountEdit::RequestPasswordReset);
    HandleChild(CHILD_CANCEL, &CAccountEdit::FadeOutAndClose);
    HandleChild<LinkClicked>(CHILD_PARTNER, &CAccountEdit::OpenPartnerPage);
    HandleChild<StoreOpenRequested>(CHILD_CONTENT, &CAccountEdit::OpenStore);
    HandleChild<EditEnter>(CHILD_RESET_PAGE, &CAccountEdit::RequestPasswordReset);
    ShowFirstPage(CHILDREN, PAGE_ROWS, GetFirstPage());
    const FrameId menuPanel = this->Child(CHILD_EXPLANATION);
    if (!menuPanel) return;
    FrameSubclass(menuPanel, ActDecorProc, ACT_DECOR_COLD_TINT);
    FrameSubclass(menuPanel, UiCtlDlgProc);
    FrameSetDepth(menuPanel, FRAME_DEPTH_BELOW);
}

u32 CAccountEdit::GetFirstPage() const {
    if (FrameTestStyles(Id(), ACT_EDIT_STYLE_CONTENT)) return PAGE_CONTENT;
    if (FrameTestStyles(Id(), ACT_EDIT_STYLE_PASSWORD)) return PAGE_RESET;
    // Accounts that partners manage have menus of their own.
    switch (GcGetAccountType()) {
    case GC_ACCOUNT_COIN:
    case GC_ACCOUNT_COIN_3: return PAGE_MENU_COIN;
    case GC_ACCOUNT_PARTNER: return PAGE_MENU_PARTNER;
    case GC_ACCOUNT_COIN_2: return PAGE_MENU_COIN_2;
    case GC_ACCOUNT_BILLED_BY_HOUR:
    case GC_ACCOUNT_BILLED_BY_HOUR_2: return PAGE_CONTENT_BILLED;
    default: return PAGE_MENU;
    }
}

void CAccountEdit::RequestPasswordReset() {
    ActCredentials credentials;
    CtlCall(Child(CHILD_RESET_PAGE), &CResetPage::ReadAddress, &credentials);
    if (!*credentials.account) return;
    WaitForAnswer(GC_EVENT_PASSWORD_RESET, GC_REQUEST_MAIL);
    GcRequestPasswordReset(credentials.account);
}

void CAccountEdit::OnGranted(const FrameMsgAppEvent & answer) {
    constexpr TextId TEXT_SENT{341};
    const char16_t * address = static_cast<const GcPasswordReset *>(answer.data)->address;
    m_isMailSent = true;
    // With the length, so that the address is not parsed as markup.
    ShowText(TextEncode(TEXT_SENT, {{TEXT_STR1, address}, {TEXT_NUM1, StrLen(address)}}));
}

void CAccountEdit::OnRefused(const FrameMsgAppEvent & answer) {
    if (static_cast<const GcResult *>(answer.data)->result != NET_PASSWORD_RESET_ON_WEB)
        return ActWizard::OnRefused(answer);
    FrameEnable(Id(), true);
    ShowCurrentPage();
    UiOpenUrlId(URL_ACCOUNT);
}

void ActFrEditProc(const FrameMsg & msg) { UiCtlInstanceProc<CAccountEdit>(msg); }
