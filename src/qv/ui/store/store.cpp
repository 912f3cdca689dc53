#include "qv/ui/store/store.h"
#include "engine/controls/ctltext.h"
#include "qv/lang/lang.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/shared/dlgnetcancel.h"
#include "qv/ui/shared/uiinterfacestate.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/paywait.h"
#include "qv/ui/store/storebackdrop.h"
#include "qv/ui/store/storebtn.h"
#include "qv/ui/store/storecatalog.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storefile.h"
#include "qv/ui/store/storehead.h"
#include "qv/ui/store/storepromo.h"
#include "qv/ui/store/storestart.h"
#include "qv/ui/store/storestate.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"

namespace {

enum ChildCode : u32 {
    CHILD_CANCEL,
    CHILD_NEXT,
    CHILD_BACK,
    CHILD_CATALOG_BACK,
    CHILD_CATEGORIES,
    CHILD_CHECKOUT_PAGE,
    CHILD_PURCHASE,
    CHILD_PURCHASE_DONE,
    CHILD_NEW_LOGIN,
    CHILD_NEW_PERSON,
    CHILD_CREATE_ACCOUNT,
    CHILD_LINK_PAGE,
    CHILD_LOG_IN,
    CHILD_LOGO,
    CHILD_PHONE_PAGE,
    CHILD_PROMO,
    CHILD_NAV_BAR,
    CHILD_START_PAGE,
    CHILD_CATALOG,
    CHILD_TOP_BAR,
    CHILD_PRICE_NOTICE,
    PAGE_COUNT,
    CHILD_CONFIRM_LEAVE = 22,
    CHILD_WAIT_PURCHASE,
    CHILD_WAIT_ACCOUNT,
    CHILD_CONNECTING,
    CHILD_IDLE_NOTICE,
    CHILD_ERROR_ACCOUNT,
    CHILD_ERROR_CATALOG,
    CHILD_ERROR_PURCHASE,
    CHILD_ERROR_LOGIN,
    CHILD_ERROR_PHONE,
};

struct Page {  // a row for each child code
    enum Flags : u8 {
        PLAIN,
        TAKES_FOCUS = 1,       // takes the keyboard focus
        NEEDS_NEXT_STATE = 2,  // a button that is enabled while the current page has a next state
        ON_PANEL = 4,          // with StorePanelProc as background
    };
    const char16_t * name;
    FrameProc proc;
    u32 stateMask;  // bit n: shown in StoreState n
    i32 depth;
    u8 flags = PLAIN;
};
constexpr Page PAGES[PAGE_COUNT] = {
    {u"BtnCancel", StoreCancelBtnProc, 0x30, 1},
    {u"BtnNext", StoreNextBtnProc, 0x18, 1, Page::NEEDS_NEXT_STATE},
    {u"BtnPrev", StoreBackBtnProc, 0x4D, 1},
    {u"BtnShopPrev", StoreBackBtnProc, 0x600, 1},
    {u"Categories", StoreCategoriesProc, 0x680, 2},
    {u"Checkout", PayCheckoutProc, 0x1, 0, Page::TAKES_FOCUS | Page::ON_PANEL},
    {u"CheckoutNext", StorePurchaseBtnProc, 0x1, 0, Page::NEEDS_NEXT_STATE},
    {u"Confirm", PayDoneProc, 0x2, 0, Page::TAKES_FOCUS | Page::ON_PANEL},
    {u"CreateLogin", PayLoginProc, 0x4, 0, Page::TAKES_FOCUS | Page::ON_PANEL},
    {u"CreateNew", PayPersonProc, 0x8, 0, Page::TAKES_FOCUS | Page::ON_PANEL},
    {u"NewNext", StoreNextBtnProc, 0x4, 0, Page::NEEDS_NEXT_STATE},
    {u"LinkExisting", PayLinkProc, 0x30, -1, Page::TAKES_FOCUS | Page::ON_PANEL},
    {u"LoginNext", StoreNextBtnProc, 0x20, 1, Page::NEEDS_NEXT_STATE},
    {u"Logo", StoreLogoProc, 0x6FF, 5},
    {u"PhonePayment", PayPhoneProc, 0x40, 1, Page::TAKES_FOCUS},
    {u"Promo", StorePromoProc, 0x80, 2, Page::TAKES_FOCUS},
    {u"NavBar", StoreNavBarProc, 0x780, 4},
    {u"StartPage", StoreStartPageProc, 0x100, 1, Page::TAKES_FOCUS},
    {u"Store", StoreCatalogProc, 0x600, 0},
    {u"TopBar", StoreTopBarProc, 0x780, -1},
    {u"Warning", StorePriceNoticeProc, 0x641, 0},
};
bool IsPageInState(u32 page, u32 state) { return state < STORE_STATES && PAGES[page].stateMask >> state & 1; }

// Applied in addition to the form "Store-Base".
constexpr const char16_t * STATE_FORMS[STORE_STATES] = {
    u"Store-Checkout", nullptr,       u"Store-CreateNew", u"Store-CreateNew",
    u"Store-Link",     u"Store-Link", u"Store-PhonePay",
};

constexpr f32 FADE_SECONDS = 0.25f;
constexpr u32 TIMER_HIDE_PAGES = 0;

class CStore final : public UiCtlInstance {
public:
    ~CStore() noexcept override {}

private:
    enum AccountState : u32 {  // the player's payment account
        ACCOUNT_NONE,
        ACCOUNT_REQUESTED,  // being created or linked during a purchase, which continues with the checkout
        ACCOUNT_LINKED,
    };

    void OnCreate(FrameParam param) override;
    void OnDestroy() override;
    void OnDraw(const FrameMsgDraw & draw) override { m_backdrop.DrawPaper(Id(), draw); }
    void OnRender(const FrameMsgRender & render) override { m_backdrop.Render(Id(), render.seconds); }
    void OnTime(const FrameMsgTime & time) override { m_backdrop.Update(time.seconds); }
    void OnBeforeRender(const FrameMsgBeforeRender &) override;
    void OnTimer(const FrameMsgTimer &) override;
    void OnLanguage(const FrameMsgLanguage &) override { m_cart.ApplyRegionVariants(); }
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnFormChanged(u32 form, bool isComplete);
    void ListenToChildren();
    void EnsureLanguageIsAllowed();

    // --- navigation
    void ShowCurrentPages();  // shows the pages of the current state, and hides all others
    void ShowPage(u32 page, bool wasVisible);
    void UpdateNextButtons();
    void SetNextState(u32 nextState);
    void GoToNextState() {
        if (m_navigation.ValidateState(m_navigation.GetNext())) m_navigation.Next(), ShowCurrentPages();
    }
    void GoBack();
    void SwitchToState(u32 state) {
        if (m_navigation.Replace(state)) ShowCurrentPages();
    }
    bool IsInState(u32 state) const { return m_navigation.Get() == state; }
    bool IsBrowsing() const { return m_navigation.Get() >= STORE_STATE_START; }
    void UpdateCheckoutState();
    void ResetLinkPage();

    // --- events of pages
    void OnCartQuery(StoreCartQuery & query) { query.cart = &m_cart; }
    void OnCategoryQuery(StoreCategoryQuery & query) {
        if (m_navigation.Get() >= STORE_STATE_FIRST_CATEGORY)
            query.category = m_navigation.Get() - STORE_STATE_FIRST_CATEGORY;
    }
    void OnCartRectQuery(StoreCartRectQuery & query);
    void OnProductSelected(const StoreProductSelected & selected);
    void OpenCategory(const StoreOpenCategory & open);
    void ShowPromo();
    void ReturnToStartPage();  // click on the logo or on the promotion page
    void BeginCheckout();
    void BeginPhoneCheckout();
    void OnPhoneQuoteFailed(const GcShopPhoneQuote & failedQuote);
    void OnLinkChoice(const PayLinkChosen & chosen);
    void OnLinkFormChanged(const FormChanged & form);
    void RestartShopping();

    // --- the server
    void ConnectToShop();
    void RequestCatalog() { m_accountState == ACCOUNT_NONE ? GcShopGetCatalogGuest() : GcShopGetCatalog(); }
    void CreateAccount();
    void LinkAccount();
    void SendPurchase();
    void ShowPurchaseWait();
    void OnShopOpened(const FrameMsgAppEvent & msg);
    void OnCatalog(const FrameMsgAppEvent & msg);
    void OnPurchased(const FrameMsgAppEvent & msg);
    void RetryAccountRequest();
    void OnAccountErrorDismissed() { IsInState(STORE_STATE_LINK_LOGIN) ? CloseStore() : ResumeOrClose(); }
    void RetryPurchase() { m_isPhonePurchase ? ResumeOrClose() : SendPurchase(); }

    // --- closing
    void ConfirmLeave();
    void ClearCartAndLeave();
    void OnPlayerIdle();
    void CloseStore();
    void ResumeOrClose() { m_cart.HasCatalog() ? static_cast<void>(FrameEnable(Id(), true)) : CloseStore(); }

    StoreBackdrop m_backdrop;
    StoreCart m_cart;
    UiInterfaceState m_navigation{STORE_STATES, STORE_STATE_LINK};
    u32 m_shownState = STORE_STATES;
    u32 m_shownProduct = STORE_PRODUCT_NONE;
    u32 m_serverContext = 0;
    AccountState m_accountState = ACCOUNT_NONE;
    bool m_isLoginComplete = false;
    bool m_isPhonePurchase = false;
    bool m_showsPromoFirst = false;
    bool m_isLanguageOverridden = false;
    bool m_isClosing = false;
};

}  // namespace

// --- opening and closing --------------------------------------------------------------------------------------

void CStore::OnCreate(FrameParam param) {
    if (const auto * request = param.As<StoreRequest>()) {
        m_serverContext = request->context;
        m_cart.SetOffers(request->offers);
        m_showsPromoFirst = request->opensPromo == 1;
    }
    Listen<StoreCartQuery>(&CStore::OnCartQuery);
    Listen<StoreCategoryQuery>(&CStore::OnCategoryQuery);
    Listen<StoreCartAdded>(&CStore::UpdateCheckoutState);
    Listen<StoreCartRemoved>(&CStore::UpdateCheckoutState);
    Listen<StoreCartChanged>(&CStore::UpdateCheckoutState);
    Listen<StoreProductSelected>(&CStore::OnProductSelected);
    Listen<StoreOpenCategory>(&CStore::OpenCategory);
    Listen<StoreShowPromo>(&CStore::ShowPromo);
    Listen<StorePhoneCheckout>(&CStore::BeginPhoneCheckout);
    Listen<StorePhoneSubmitted>(&CStore::ShowPurchaseWait);
    Listen<PlayStateChanged>(&CStore::CloseStore);
    Listen<LeaveRequested>(&CStore::CloseStore);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameSubscribe<FrameMsgTime>(Id());
    ListenToChildren();
    ConnectToShop();
    EnsureLanguageIsAllowed();
}

void CStore::ListenToChildren() {
    HandleChild(CHILD_LOGO, &CStore::ReturnToStartPage);
    HandleChild(CHILD_PROMO, &CStore::ReturnToStartPage);
    HandleChild(CHILD_CATALOG, &CStore::OnCartRectQuery);
    HandleChild<StoreCheckout>(CHILD_NAV_BAR, &CStore::BeginCheckout);
    HandleChild<StoreLeave>(CHILD_NAV_BAR, &CStore::ConfirmLeave);
    HandleChild<DlgYes>(CHILD_CONFIRM_LEAVE, &CStore::ClearCartAndLeave);
    HandleChild<PlayerIdle>(CHILD_CHECKOUT_PAGE, &CStore::OnPlayerIdle);
    HandleChild<DlgOk>(CHILD_IDLE_NOTICE, &CStore::CloseStore);
    HandleChild<StoreLeave>(CHILD_PURCHASE_DONE, &CStore::CloseStore);
    HandleChild<StoreContinueShopping>(CHILD_PURCHASE_DONE, &CStore::RestartShopping);
    HandleChild(CHILD_LINK_PAGE, &CStore::OnLinkChoice);
    HandleChild(CHILD_LINK_PAGE, &CStore::OnLinkFormChanged);
    HandleChild(CHILD_PHONE_PAGE, &CStore::OnPhoneQuoteFailed);
    HandleChild<DlgCancel>(CHILD_CONNECTING, &CStore::CloseStore);
    HandleChild<ErrorDismissed>(CHILD_ERROR_ACCOUNT, &CStore::OnAccountErrorDismissed);
    HandleChild<ErrorRetry>(CHILD_ERROR_ACCOUNT, &CStore::RetryAccountRequest);
    HandleChild<ErrorDismissed>(CHILD_ERROR_CATALOG, &CStore::CloseStore);
    HandleChild<ErrorRetry>(CHILD_ERROR_CATALOG, &CStore::RequestCatalog);
    HandleChild<ErrorDismissed>(CHILD_ERROR_PURCHASE, &CStore::ResumeOrClose);
    HandleChild<ErrorRetry>(CHILD_ERROR_PURCHASE, &CStore::RetryPurchase);
    HandleChild<ErrorDismissed>(CHILD_ERROR_LOGIN, &CStore::ResumeOrClose);
}

void CStore::EnsureLanguageIsAllowed() {
    constexpr u32 CHILD_LANGUAGE_NOTICE = 32;
    constexpr TextId TEXT_LANGUAGE_NOT_SUPPORTED{40930};
    const u32 language = static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT));
    UiLanguageReason refusalReason;
    if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &refusalReason)) return;
    m_isLanguageOverridden = true;
    UiLanguageShowDefault();
    if (refusalReason != UI_LANGUAGE_REASON_STORE) return;
    UiMessageCreate(
        Id(), CHILD_LANGUAGE_NOTICE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
        TextEncode(TEXT_LANGUAGE_NOT_SUPPORTED, {{TEXT_CODED1, TextEncode(LangGetNameTextId(language))}}));
}

void CStore::OnDestroy() {
    StoreFileCacheClear();
    GcShopClose();
    // Returns to the player's language, as if they had released the key for the default one.
    if (m_isLanguageOverridden) UiLanguageAlternateKeyUp();
}

void CStore::CloseStore() {
    if (std::exchange(m_isClosing, true)) return;
    if (Child(CHILD_CHECKOUT_PAGE)) PayCheckoutClearInput(Child(CHILD_CHECKOUT_PAGE));
    FrameEnable(Id(), false);
    FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    Notify(StoreClosed{});
}

void CStore::ConfirmLeave() {
    constexpr TextId TEXT_CONFIRM_LEAVE{38537};
    if (m_cart.Entries().empty()) return CloseStore();
    UiMessageCreate(Id(), CHILD_CONFIRM_LEAVE, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_CONFIRM_LEAVE));
}

void CStore::ClearCartAndLeave() {
    m_cart.Clear();
    if (Child(CHILD_NAV_BAR)) StoreNavBarClickClose(Child(CHILD_NAV_BAR));
}

// Clears the payment data, because the card number would otherwise stay on the screen.
void CStore::OnPlayerIdle() {
    constexpr TextId TEXT_PURCHASE_ABORTED{41252};
    PayCheckoutClearInput(Child(CHILD_CHECKOUT_PAGE));
    if (!IsInState(STORE_STATE_CHECKOUT)) return;
    FrameFadeOpacity(Child(CHILD_CHECKOUT_PAGE), 1, 0, FADE_SECONDS);
    UiMessageCreate(Id(), CHILD_IDLE_NOTICE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_PURCHASE_ABORTED));
}

void CStore::OnBeforeRender(const FrameMsgBeforeRender &) {
    for (u32 category = 0; category < STORE_CATEGORIES; ++category)
        if (IsInState(STORE_STATE_START) || IsInState(STORE_STATE_FIRST_CATEGORY + category))
            StoreFilePrefetchCategory(category);
}

// --- navigation -----------------------------------------------------------------------------------------------

void CStore::ShowPage(u32 page, bool wasVisible) {
    const Page & pageRow = PAGES[page];
    if (!Child(page)) {
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_NONE, page, pageRow.proc, nullptr, pageRow.name);
        if (!frame || IsDestroyed()) return;
        if (pageRow.flags & Page::ON_PANEL) FrameSubclass(frame, StorePanelProc);
    }
    FrameSetDepth(Child(page), pageRow.depth);
    FrameShow(Child(page), true);
    FrameEnable(Child(page), true);
    if (!wasVisible) FrameFadeOpacity(Child(page), 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
    if (pageRow.flags & Page::TAKES_FOCUS && !FrameIsDescendant(Child(page), FrameGetFocus()))
        FrameSetFocus(Child(page));
}

void CStore::ShowCurrentPages() {
    const u32 state = m_navigation.Get(), previousState = std::exchange(m_shownState, state);
    m_backdrop.SetThemeAndMusic(state, m_shownProduct);
    for (u32 page = 0; page < PAGE_COUNT; ++page) {
        if (IsPageInState(page, state)) {
            ShowPage(page, IsPageInState(page, previousState));
            if (IsDestroyed()) return;
        } else if (IsPageInState(page, previousState)) {
            FrameEnable(Child(page), false);
            // Behind the new page, so that its buttons can be clicked during the fade.
            FrameSetDepth(Child(page), PAGES[page].depth - 1);
            FrameFadeOpacity(Child(page), 1, 0, FADE_SECONDS);
        }
    }
    UpdateNextButtons();
    FrameSetTimer(Id(), TIMER_HIDE_PAGES, FADE_SECONDS);
    FrameSetForm(Id(), u"Store-Base");
    if (STATE_FORMS[state]) FrameSetForm(Id(), STATE_FORMS[state]);
    FrameContentClear(Id());
    if (state == STORE_STATE_LINK || state == STORE_STATE_LINK_LOGIN) FrameBroadcast(StoreLinkShown{});
}

void CStore::OnTimer(const FrameMsgTimer &) {  // pages that have faded out must not block the mouse
    for (u32 page = 0; page < PAGE_COUNT; ++page)
        if (Child(page) && !IsPageInState(page, m_shownState)) FrameShow(Child(page), false);
}

void CStore::UpdateNextButtons() {
    for (u32 page = 0; page < PAGE_COUNT; ++page)
        if (PAGES[page].flags & Page::NEEDS_NEXT_STATE && IsPageInState(page, m_navigation.Get()) &&
            Child(page))
            FrameEnable(Child(page), m_navigation.GetNext() != UiInterfaceState::NONE);
}

void CStore::SetNextState(u32 nextState) {
    if (m_navigation.GetNext() == nextState) return;
    m_navigation.SetNext(nextState);
    UpdateNextButtons();
}

void CStore::GoBack() {
    if (!m_navigation.ValidateState(m_navigation.GetBack())) return SwitchToState(STORE_STATE_START);
    m_navigation.Back();
    ShowCurrentPages();
    UpdateCheckoutState();
}

void CStore::ResetLinkPage() {
    m_isLoginComplete = false;
    if (Child(CHILD_LINK_PAGE)) PayLinkReset(Child(CHILD_LINK_PAGE));
}

void CStore::UpdateCheckoutState() {
    if (m_isClosing || !m_cart.HasCatalog()) return;
    const bool canCheckout = m_cart.CanCheckout();
    if (IsInState(STORE_STATE_CHECKOUT)) {
        if (m_cart.Entries().empty()) return GoBack();
        return PayCheckoutRefresh(Child(CHILD_CHECKOUT_PAGE));
    }
    if (!IsBrowsing()) return;
    if (Child(CHILD_NAV_BAR)) StoreNavBarSetCartGlow(Child(CHILD_NAV_BAR), canCheckout);
    if (canCheckout && m_accountState != ACCOUNT_LINKED) ResetLinkPage();
    SetNextState(!canCheckout                       ? UiInterfaceState::NONE
                 : m_accountState == ACCOUNT_LINKED ? u32{STORE_STATE_CHECKOUT}
                                                    : u32{STORE_STATE_LINK});
}

void CStore::OnFormChanged(u32 form, bool isComplete) {
    static constexpr struct {
        u32 form, state, nextState;
    } TRANSITIONS[] = {{CHILD_CHECKOUT_PAGE, STORE_STATE_CHECKOUT, STORE_STATE_SUBMIT},
                       {CHILD_NEW_LOGIN, STORE_STATE_NEW_LOGIN, STORE_STATE_SUBMIT},
                       {CHILD_NEW_PERSON, STORE_STATE_NEW_PERSON, STORE_STATE_NEW_LOGIN}};
    for (const auto & transition : TRANSITIONS)
        if (transition.form == form && IsInState(transition.state))
            return SetNextState(isComplete ? transition.nextState : UiInterfaceState::NONE);
}

void CStore::OnNotify(const FrameNotifyMsg & notify) {
    if (const auto * form = notify.As<FormChanged>())
        return OnFormChanged(notify.childCode, form->isComplete);
    if (!notify.Is<BtnClicked>()) return;
    StorePlayClick();
    switch (notify.childCode) {
    case CHILD_CANCEL:
    case CHILD_BACK: return GoBack();
    case CHILD_CATALOG_BACK: return SwitchToState(STORE_STATE_START);
    case CHILD_NEXT: return GoToNextState();
    case CHILD_PURCHASE: return SendPurchase();
    case CHILD_CREATE_ACCOUNT: return CreateAccount();
    case CHILD_LOG_IN: return LinkAccount();
    }
}

// --- products ---------------------------------------------------------------------------------------------------

void CStore::OnProductSelected(const StoreProductSelected & selected) {
    m_shownProduct = selected.product;
    m_backdrop.SetThemeAndMusic(m_navigation.Get(), m_shownProduct);
}

void CStore::OpenCategory(const StoreOpenCategory & request) {
    if (!VERIFY(request.category < STORE_CATEGORIES)) return;
    if (IsInState(STORE_STATE_PROMO)) m_navigation.Back();
    m_navigation.Replace(STORE_STATE_FIRST_CATEGORY + request.category);
    ShowCurrentPages();
    UpdateCheckoutState();
    FrameBroadcast(StoreCategoryOpened{request.category});
}

void CStore::ShowPromo() {
    m_navigation.SetState(STORE_STATE_PROMO);
    m_navigation.SetBackOf(STORE_STATE_PROMO, STORE_STATE_START);
    ShowCurrentPages();
}

void CStore::ReturnToStartPage() {
    if (IsInState(STORE_STATE_PROMO)) return GoBack();
    if (m_navigation.Get() >= STORE_STATE_FIRST_CATEGORY) SwitchToState(STORE_STATE_START);
}

void CStore::OnCartRectQuery(StoreCartRectQuery & query) {
    if (!Child(CHILD_NAV_BAR)) return;
    const Rect2f rectInBar = StoreNavBarGetCartRect(Child(CHILD_NAV_BAR));
    const Coord2f corner =
        FrameMapPoint(Child(CHILD_NAV_BAR), {rectInBar.x0, rectInBar.y0}, Child(CHILD_CATALOG));
    query.rect = {corner.x, corner.y, corner.x + rectInBar.x1 - rectInBar.x0,
                  corner.y + rectInBar.y1 - rectInBar.y0};
}

void CStore::RestartShopping() {
    m_cart.Clear();
    m_navigation.SetState(STORE_STATE_START);
    SetNextState(UiInterfaceState::NONE);
    ShowCurrentPages();
    if (Child(CHILD_CATALOG)) StoreCatalogCloseCategory(Child(CHILD_CATALOG));
}

// --- payment ----------------------------------------------------------------------------------------------------

void CStore::BeginCheckout() {
    if (!m_cart.CanCheckout()) return;
    m_isPhonePurchase = false;
    const bool isAccountLinked = m_accountState == ACCOUNT_LINKED;
    if (!isAccountLinked) ResetLinkPage();
    SetNextState(isAccountLinked ? STORE_STATE_CHECKOUT : STORE_STATE_LINK);
    GoToNextState();
    if (isAccountLinked) PayCheckoutRefresh(Child(CHILD_CHECKOUT_PAGE));
}

void CStore::BeginPhoneCheckout() {
    m_isPhonePurchase = true;
    if (IsInState(STORE_STATE_PHONE)) return;
    if (m_accountState != ACCOUNT_LINKED) ResetLinkPage();
    SetNextState(m_accountState == ACCOUNT_LINKED ? STORE_STATE_PHONE : STORE_STATE_LINK);
    GoToNextState();
}

void CStore::OnPhoneQuoteFailed(const GcShopPhoneQuote & failedQuote) {
    // Copied, because `failedQuote` belongs to the page, which GoBack may destroy.
    const GcShopPhoneQuote quote = failedQuote;
    GoBack();
    UiErrorShowEvent(Id(), CHILD_ERROR_PHONE, GC_EVENT_PHONE_QUOTE, &quote);
}

void CStore::OnLinkChoice(const PayLinkChosen & chosen) {
    const bool hasAccount = chosen.hasAccount;
    SwitchToState(hasAccount ? STORE_STATE_LINK_LOGIN : STORE_STATE_LINK);
    SetNextState(!hasAccount         ? u32{STORE_STATE_NEW_PERSON}
                 : m_isLoginComplete ? u32{STORE_STATE_SUBMIT}
                                     : UiInterfaceState::NONE);
}

void CStore::OnLinkFormChanged(const FormChanged & form) {
    m_isLoginComplete = form.isComplete;
    SwitchToState(STORE_STATE_LINK_LOGIN);
    SetNextState(m_isLoginComplete ? u32{STORE_STATE_SUBMIT} : UiInterfaceState::NONE);
}

void CStore::SendPurchase() {
    GcShopPayment payment;
    FrameEnable(Id(), false);
    PayReadForm(Child(CHILD_CHECKOUT_PAGE), &payment);
    PayWaitDialogCreate(Id(), CHILD_WAIT_PURCHASE);
    GcShopPurchase(payment);
}

void CStore::ShowPurchaseWait() {
    FrameEnable(Id(), false);
    PayWaitDialogCreate(Id(), CHILD_WAIT_PURCHASE);
}

void CStore::CreateAccount() {
    GcShopAccount account;
    FrameEnable(Id(), false);
    PayReadForm(Child(CHILD_NEW_PERSON), &account);
    PayReadForm(Child(CHILD_NEW_LOGIN), &account);
    PayWaitDialogCreate(Id(), CHILD_WAIT_ACCOUNT);
    GcShopCreateAccount(account);
    m_accountState = ACCOUNT_REQUESTED;
}

void CStore::LinkAccount() {
    GcShopLogin login;
    FrameEnable(Id(), false);
    PayReadForm(Child(CHILD_LINK_PAGE), &login);
    PayWaitDialogCreate(Id(), CHILD_WAIT_ACCOUNT);
    GcShopLinkAccount(login);
    m_accountState = ACCOUNT_REQUESTED;
}

// --- the server -------------------------------------------------------------------------------------------------

void CStore::ConnectToShop() {
    DestroyChild(CHILD_CONNECTING);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CONNECTING, DlgNetCancelProc);
    GcShopOpen(m_serverContext);
}

void CStore::RetryAccountRequest() {
    if (!m_cart.HasCatalog()) return ConnectToShop();
    if (IsInState(STORE_STATE_NEW_LOGIN)) return CreateAccount();
    if (IsInState(STORE_STATE_LINK_LOGIN)) return LinkAccount();
    ResumeOrClose();
}

void CStore::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (m_isClosing) return;
    switch (msg.code) {
    case GC_EVENT_STORE_OPENED: return OnShopOpened(msg);
    case GC_EVENT_STORE_CATALOG: return OnCatalog(msg);
    case GC_EVENT_STORE_PURCHASE:
    case GC_EVENT_PHONE_PURCHASE: return OnPurchased(msg);
    }
}

void CStore::OnShopOpened(const FrameMsgAppEvent & msg) {
    const u32 result = static_cast<const GcShopOpened *>(msg.data)->result;
    DestroyChild(CHILD_CONNECTING);
    DestroyChild(CHILD_WAIT_ACCOUNT);
    if (result && result != SHOP_NO_ACCOUNT) {
        if (m_accountState == ACCOUNT_REQUESTED) m_accountState = ACCOUNT_NONE;
        UiErrorShowEvent(Id(), result == NET_WRONG_PASSWORD ? CHILD_ERROR_LOGIN : CHILD_ERROR_ACCOUNT, msg);
        return;
    }
    if (result)
        m_accountState = ACCOUNT_NONE;
    else if (m_accountState != ACCOUNT_REQUESTED)
        m_accountState = ACCOUNT_LINKED;
    RequestCatalog();
}

void CStore::OnCatalog(const FrameMsgAppEvent & msg) {
    const auto & catalog = *static_cast<const GcShopCatalog *>(msg.data);
    if (catalog.result || !m_cart.LoadPrices(catalog)) {
        UiErrorShowEvent(Id(), CHILD_ERROR_CATALOG, msg);
        return;
    }
    const bool wasAccountRequested =
        std::exchange(m_accountState, m_accountState == ACCOUNT_NONE ? ACCOUNT_NONE : ACCOUNT_LINKED) ==
        ACCOUNT_REQUESTED;
    const u32 state = !wasAccountRequested ? STORE_STATE_START
                      : m_isPhonePurchase  ? STORE_STATE_PHONE
                                           : STORE_STATE_CHECKOUT;
    m_navigation.Replace(state);
    if (wasAccountRequested) m_navigation.SetBackOf(state, STORE_STATE_START);
    ShowCurrentPages();
    if (std::exchange(m_showsPromoFirst, false)) FrameBroadcast(StoreShowPromo{});
    FrameEnable(Id(), true);
    UpdateCheckoutState();
}

// If the connection was lost, the purchase may have succeeded. The message warns the player not to pay twice.
void CStore::OnPurchased(const FrameMsgAppEvent & msg) {
    constexpr TextId TEXT_NO_ANSWER{27482};
    const auto & purchased = *static_cast<const GcShopPurchased *>(msg.data);
    DestroyChild(CHILD_WAIT_PURCHASE);
    if (purchased.result) {
        m_isPhonePurchase = msg.code == GC_EVENT_PHONE_PURCHASE;
        if (purchased.result == NET_CONNECTION_LOST || purchased.result == NET_NO_CONNECTION)
            UiErrorCreateDialog(Id(), CHILD_ERROR_PURCHASE, TextEncode(TEXT_NO_ANSWER));
        else
            UiErrorShowEvent(Id(), CHILD_ERROR_PURCHASE, GC_EVENT_STORE_PURCHASE, msg.data);
        FrameBroadcast(StorePurchaseDone{.isSuccessful = false});
        return;
    }
    SwitchToState(STORE_STATE_PURCHASE_DONE);
    SetNextState(STORE_STATE_SUBMIT);
    PayDoneShowPurchase(Child(CHILD_PURCHASE_DONE), purchased);
    m_cart.OnPurchased(purchased.totals);
    MissionCliResetChapterMasks();
    FrameEnable(Id(), true);
    FrameBroadcast(StorePurchaseDone{.isSuccessful = true});
}

void StoreProc(const FrameMsg & msg) { UiCtlInstanceProc<CStore>(msg); }
