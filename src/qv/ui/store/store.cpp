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
    CHILD_CHECKOUT,
    CHILD_BUY,
    CHILD_DONE,
    CHILD_NEW_LOGIN,
    CHILD_NEW_PERSON,
    CHILD_CREATE,
    CHILD_LINK,
    CHILD_LOG_IN,
    CHILD_LOGO,
    CHILD_PHONE,
    CHILD_PROMO,
    CHILD_BAR,
    CHILD_START,
    CHILD_CATALOG,
    CHILD_TOP,
    CHILD_WARNING,
    PAGES,
    CHILD_LEAVE = 22,
    CHILD_WAIT_PURCHASE,
    CHILD_WAIT_ACCOUNT,
    CHILD_WAIT_SHOP,
    CHILD_GONE,
    CHILD_ERROR_ACCOUNT,
    CHILD_ERROR_CATALOG,
    CHILD_ERROR_PURCHASE,
    CHILD_ERROR_LOGIN,
    CHILD_ERROR_PHONE,
};

struct Page {  // a row for each child code
    enum Use : u8 {
        PLAIN,
        FOCUS = 1,       // gets the keys
        NEEDS_NEXT = 2,  // enabled while the page before it is complete
        PAPER = 4,       // lies on paper
    };
    const char16_t * name;
    FrameProc proc;
    u32 states;  // in which it is shown, a bit each
    i32 depth;
    u8 use = PLAIN;
};
constexpr Page PAGE[PAGES] = {
    {u"BtnCancel", StoreCancelBtnProc, 0x30, 1},
    {u"BtnNext", StoreNextBtnProc, 0x18, 1, Page::NEEDS_NEXT},
    {u"BtnPrev", StoreBackBtnProc, 0x4D, 1},
    {u"BtnShopPrev", StoreBackBtnProc, 0x600, 1},
    {u"Categories", StoreCategoriesProc, 0x680, 2},
    {u"Checkout", PayCheckoutProc, 0x1, 0, Page::FOCUS | Page::PAPER},
    {u"CheckoutNext", StorePurchaseBtnProc, 0x1, 0, Page::NEEDS_NEXT},
    {u"Confirm", PayDoneProc, 0x2, 0, Page::FOCUS | Page::PAPER},
    {u"CreateLogin", PayLoginProc, 0x4, 0, Page::FOCUS | Page::PAPER},
    {u"CreateNew", PayPersonProc, 0x8, 0, Page::FOCUS | Page::PAPER},
    {u"NewNext", StoreNextBtnProc, 0x4, 0, Page::NEEDS_NEXT},
    {u"LinkExisting", PayLinkProc, 0x30, -1, Page::FOCUS | Page::PAPER},
    {u"LoginNext", StoreNextBtnProc, 0x20, 1, Page::NEEDS_NEXT},
    {u"Logo", StoreLogoProc, 0x6FF, 5},
    {u"PhonePayment", PayPhoneProc, 0x40, 1, Page::FOCUS},
    {u"Promo", StorePromoProc, 0x80, 2, Page::FOCUS},
    {u"NavBar", StoreNavBarProc, 0x780, 4},
    {u"StartPage", StoreStartPageProc, 0x100, 1, Page::FOCUS},
    {u"Store", StoreCatalogProc, 0x600, 0},
    {u"TopBar", StoreTopBarProc, 0x780, -1},
    {u"Warning", StoreWarningProc, 0x641, 0},
};
bool IsPageIn(u32 page, u32 state) { return state < STORE_STATES && PAGE[page].states >> state & 1; }

constexpr const char16_t * FORMS[STORE_STATES] = {
    // beside the common one
    u"Store-Checkout", nullptr,       u"Store-CreateNew", u"Store-CreateNew",
    u"Store-Link",     u"Store-Link", u"Store-PhonePay",
};

constexpr f32 FADE = 0.25f;  // seconds

class CStore final : public UiCtlInstance {
public:
    ~CStore() noexcept override {}

private:
    enum Account : u32 {  // to pay with
        ACCOUNT_NONE,
        ACCOUNT_FRESH,  // was asked for a moment ago: the way goes on to the checkout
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
    void OnForm(u32 form, bool isComplete);
    void ListenToPages();
    void CheckLanguage();

    // --- the way through the pages
    void Apply();  // shows what belongs to the present state
    void ShowPage(u32 page, bool wasShown);
    void EnableButtons();
    void SetNext(u32 next);
    void GoNext() {
        if (m_way.ValidateState(m_way.GetNext())) m_way.Next(), Apply();
    }
    void GoBack();
    void SwitchTo(u32 state) {
        if (m_way.Replace(state)) Apply();
    }
    bool IsIn(u32 state) const { return m_way.Get() == state; }
    bool IsAmongProducts() const { return m_way.Get() >= STORE_STATE_START; }
    void Refresh();  // the cart has changed
    void ResetLink();

    // --- what pages ask for
    void TellCart(StoreCartQuery & ask) { ask.cart = &m_cart; }
    void TellCategory(StoreCategoryQuery & ask) {
        if (m_way.Get() >= STORE_STATE_CATEGORY_0) ask.category = m_way.Get() - STORE_STATE_CATEGORY_0;
    }
    void TellCartPlace(StoreCartRectQuery & ask);
    void ShowProduct(const StoreProductShown & shown);
    void OpenCategory(const StoreOpenCategory & open);
    void ShowPromo();
    void LeavePage();  // by the logo, or from what is advertised
    void BeginCheckout();
    void BeginPhoneCheckout();
    void OnPhoneFailed(const GcShopPhoneQuote & failed);
    void OnLinkChoice(const PayLinkChosen & chosen);
    void OnLinkReady(const FormChanged & form);
    void GoOnShopping();

    // --- the server
    void OpenShop();
    void AskCatalog() { m_account == ACCOUNT_NONE ? GcShopGetCatalogGuest() : GcShopGetCatalog(); }
    void CreateAccount();
    void LinkAccount();
    void Purchase();
    void WaitForPhone();
    void OnOpened(const FrameMsgAppEvent & msg);
    void OnCatalog(const FrameMsgAppEvent & msg);
    void OnPurchased(const FrameMsgAppEvent & msg);
    void RetryAccount();
    void RetryPurchase() { m_isByPhone ? GoOn() : Purchase(); }

    // --- its end
    void AskToLeave();
    void EmptyAndLeave();
    void OnGone();
    void End();
    void GoOn() { m_cart.HasCatalog() ? static_cast<void>(FrameEnable(Id(), true)) : End(); }

    StoreBackdrop m_backdrop;
    StoreCart m_cart;
    UiInterfaceState m_way{STORE_STATES, STORE_STATE_LINK};
    u32 m_shownState = STORE_STATES;
    u32 m_product = STORE_PRODUCT_NONE;
    u32 m_context = 0;
    Account m_account = ACCOUNT_NONE;
    bool m_isLoginReady = false;
    bool m_isByPhone = false;
    bool m_opensPromo = false;
    bool m_isLanguageBorrowed = false;
    bool m_hasEnded = false;
};

}  // namespace

// --- its life -------------------------------------------------------------------------------------------------

void CStore::OnCreate(FrameParam param) {
    if (const auto * request = param.As<StoreRequest>()) {
        m_context = request->context;
        m_cart.SetOffers(request->offers);
        m_opensPromo = request->opensPromo == 1;
    }
    Listen<StoreCartQuery>(&CStore::TellCart);
    Listen<StoreCategoryQuery>(&CStore::TellCategory);
    Listen<StoreCartAdded>(&CStore::Refresh);
    Listen<StoreCartRemoved>(&CStore::Refresh);
    Listen<StoreCartChanged>(&CStore::Refresh);
    Listen<StoreProductShown>(&CStore::ShowProduct);
    Listen<StoreOpenCategory>(&CStore::OpenCategory);
    Listen<StoreShowPromo>(&CStore::ShowPromo);
    Listen<StorePhoneCheckout>(&CStore::BeginPhoneCheckout);
    Listen<StorePhoneSubmitted>(&CStore::WaitForPhone);
    Listen<PlayStateChanged>(&CStore::End);
    Listen<LeaveRequested>(&CStore::End);
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameSubscribe<FrameMsgTime>(Id());
    ListenToPages();
    OpenShop();
    CheckLanguage();
}

void CStore::ListenToPages() {
    HandleChild(CHILD_LOGO, &CStore::LeavePage);
    HandleChild(CHILD_PROMO, &CStore::LeavePage);
    HandleChild(CHILD_CATALOG, &CStore::TellCartPlace);
    HandleChild<StoreCheckout>(CHILD_BAR, &CStore::BeginCheckout);
    HandleChild<StoreLeave>(CHILD_BAR, &CStore::AskToLeave);
    HandleChild<DlgYes>(CHILD_LEAVE, &CStore::EmptyAndLeave);
    HandleChild<PlayerIdle>(CHILD_CHECKOUT, &CStore::OnGone);
    HandleChild<DlgOk>(CHILD_GONE, &CStore::End);
    HandleChild<StoreLeave>(CHILD_DONE, &CStore::End);
    HandleChild<StoreContinueShopping>(CHILD_DONE, &CStore::GoOnShopping);
    HandleChild(CHILD_LINK, &CStore::OnLinkChoice);
    HandleChild(CHILD_LINK, &CStore::OnLinkReady);
    HandleChild(CHILD_PHONE, &CStore::OnPhoneFailed);
    HandleChild<DlgCancel>(CHILD_WAIT_SHOP, &CStore::End);
    HandleChild<ErrorDone>(CHILD_ERROR_ACCOUNT, &CStore::GoOn);
    HandleChild<ErrorRetry>(CHILD_ERROR_ACCOUNT, &CStore::RetryAccount);
    HandleChild<ErrorDone>(CHILD_ERROR_CATALOG, &CStore::End);
    HandleChild<ErrorRetry>(CHILD_ERROR_CATALOG, &CStore::AskCatalog);
    HandleChild<ErrorDone>(CHILD_ERROR_PURCHASE, &CStore::GoOn);
    HandleChild<ErrorRetry>(CHILD_ERROR_PURCHASE, &CStore::RetryPurchase);
    HandleChild<ErrorDone>(CHILD_ERROR_LOGIN, &CStore::GoOn);
}

void CStore::CheckLanguage() {
    constexpr u32 CHILD_LANGUAGE = 32;
    constexpr TextId TEXT_NOT_HERE{40930};
    const u32 language = static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT));
    UiLanguageReason reason;
    if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason)) return;
    m_isLanguageBorrowed = true;
    UiLanguageShowDefault();
    if (reason != UI_LANGUAGE_REASON_STORE) return;
    UiMessageCreate(Id(), CHILD_LANGUAGE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_NOT_HERE, {{TEXT_CODED1, TextEncode(LangGetNameTextId(language))}}));
}

void CStore::OnDestroy() {
    StoreFileCacheClear();
    GcShopClose();
    if (m_isLanguageBorrowed) UiLanguageAlternateKeyUp();
}

void CStore::End() {
    if (std::exchange(m_hasEnded, true)) return;
    if (Child(CHILD_CHECKOUT)) PayCheckoutForget(Child(CHILD_CHECKOUT));
    FrameEnable(Id(), false);
    FrameFadeOpacity(Id(), 1, 0, FADE, FRAME_FADE_DESTROY);
    Notify(StoreClosed{});
}

void CStore::AskToLeave() {
    constexpr TextId TEXT_LEAVE{38537};
    if (m_cart.Entries().empty()) return End();
    UiMessageCreate(Id(), CHILD_LEAVE, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_LEAVE));
}

void CStore::EmptyAndLeave() {
    m_cart.Clear();
    if (Child(CHILD_BAR)) StoreNavBarClose(Child(CHILD_BAR));
}

// The player has left his card's number on the screen.
void CStore::OnGone() {
    constexpr TextId TEXT_GONE{41252};
    PayCheckoutForget(Child(CHILD_CHECKOUT));
    if (!IsIn(STORE_STATE_CHECKOUT)) return;
    FrameFadeOpacity(Child(CHILD_CHECKOUT), 1, 0, FADE);
    UiMessageCreate(Id(), CHILD_GONE, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, TextEncode(TEXT_GONE));
}

void CStore::OnBeforeRender(const FrameMsgBeforeRender &) {
    for (u32 category = 0; category < STORE_CATEGORIES; ++category)
        if (IsIn(STORE_STATE_START) || IsIn(STORE_STATE_CATEGORY_0 + category)) StoreFilePrefetch(category);
}

// --- the way through the pages --------------------------------------------------------------------------------

void CStore::ShowPage(u32 page, bool wasShown) {
    const Page & row = PAGE[page];
    if (!Child(page)) {
        const FrameId made = FrameCreate(Id(), 0, page, row.proc, nullptr, row.name);
        if (!made || IsDestroyed()) return;
        if (row.use & Page::PAPER) FrameSubclass(made, StorePanelProc);
    }
    FrameSetDepth(Child(page), row.depth);
    FrameShow(Child(page), true);
    FrameEnable(Child(page), true);
    if (!wasShown) FrameFadeOpacity(Child(page), 0, 1, FADE, FRAME_FADE_FROM_SOURCE);
    if (row.use & Page::FOCUS && !FrameIsDescendant(Child(page), FrameGetFocus())) FrameSetFocus(Child(page));
}

void CStore::Apply() {
    const u32 state = m_way.Get(), before = std::exchange(m_shownState, state);
    m_backdrop.Choose(state, m_product);
    for (u32 page = 0; page < PAGES; ++page) {
        if (IsPageIn(page, state)) {
            ShowPage(page, IsPageIn(page, before));
            if (IsDestroyed()) return;
        } else if (IsPageIn(page, before)) {
            FrameEnable(Child(page), false);
            FrameSetDepth(Child(page),
                          PAGE[page].depth - 1);  // the button that comes there is pressed already
            FrameFadeOpacity(Child(page), 1, 0, FADE);
        }
    }
    EnableButtons();
    FrameSetTimer(Id(), 0, FADE);
    FrameSetForm(Id(), u"Store-Base");
    if (FORMS[state]) FrameSetForm(Id(), FORMS[state]);
    FrameContentClear(Id());
    if (state == STORE_STATE_LINK || state == STORE_STATE_LINK_LOGIN) FrameBroadcast(StoreLinkShown{});
}

void CStore::OnTimer(const FrameMsgTimer &) {  // what has faded out is in nobody's way
    for (u32 page = 0; page < PAGES; ++page)
        if (Child(page) && !IsPageIn(page, m_shownState)) FrameShow(Child(page), false);
}

void CStore::EnableButtons() {
    for (u32 page = 0; page < PAGES; ++page)
        if (PAGE[page].use & Page::NEEDS_NEXT && IsPageIn(page, m_way.Get()) && Child(page))
            FrameEnable(Child(page), m_way.GetNext() != UiInterfaceState::NONE);
}

void CStore::SetNext(u32 next) {
    if (m_way.GetNext() == next) return;
    m_way.SetNext(next);
    EnableButtons();
}

void CStore::GoBack() {
    if (!m_way.ValidateState(m_way.GetBack())) return SwitchTo(STORE_STATE_START);
    m_way.Back();
    Apply();
    Refresh();
}

void CStore::ResetLink() {
    m_isLoginReady = false;
    if (Child(CHILD_LINK)) PayLinkReset(Child(CHILD_LINK));
}

void CStore::Refresh() {
    if (m_hasEnded || !m_cart.HasCatalog()) return;
    const bool isReady = m_cart.CanCheckout();
    if (IsIn(STORE_STATE_CHECKOUT)) {
        if (m_cart.Entries().empty()) return GoBack();
        return PayCheckoutRefresh(Child(CHILD_CHECKOUT));
    }
    if (!IsAmongProducts()) return;
    if (Child(CHILD_BAR)) StoreNavBarSetGlow(Child(CHILD_BAR), isReady);
    if (isReady && m_account != ACCOUNT_LINKED) ResetLink();
    SetNext(!isReady                      ? UiInterfaceState::NONE
            : m_account == ACCOUNT_LINKED ? u32{STORE_STATE_CHECKOUT}
                                          : u32{STORE_STATE_LINK});
}

void CStore::OnForm(u32 form, bool isComplete) {
    static constexpr struct {
        u32 form, state, next;
    } ROWS[] = {{CHILD_CHECKOUT, STORE_STATE_CHECKOUT, STORE_STATE_SEND},
                {CHILD_NEW_LOGIN, STORE_STATE_NEW_LOGIN, STORE_STATE_SEND},
                {CHILD_NEW_PERSON, STORE_STATE_NEW_PERSON, STORE_STATE_NEW_LOGIN}};
    for (const auto & row : ROWS)
        if (row.form == form && IsIn(row.state))
            return SetNext(isComplete ? row.next : UiInterfaceState::NONE);
}

void CStore::OnNotify(const FrameNotifyMsg & notify) {
    if (const auto * form = notify.As<FormChanged>()) return OnForm(notify.childCode, form->isComplete);
    if (!notify.Is<BtnClicked>()) return;
    StorePlayClick();
    switch (notify.childCode) {
    case CHILD_CANCEL:
    case CHILD_BACK: return GoBack();
    case CHILD_CATALOG_BACK: return SwitchTo(STORE_STATE_START);
    case CHILD_NEXT: return GoNext();
    case CHILD_BUY: return Purchase();
    case CHILD_CREATE: return CreateAccount();
    case CHILD_LOG_IN: return LinkAccount();
    }
}

// --- products ---------------------------------------------------------------------------------------------------

void CStore::ShowProduct(const StoreProductShown & shown) {
    m_product = shown.product;
    m_backdrop.Choose(m_way.Get(), m_product);
}

void CStore::OpenCategory(const StoreOpenCategory & open) {
    if (!VERIFY(open.category < STORE_CATEGORIES)) return;
    if (IsIn(STORE_STATE_PROMO)) m_way.Back();
    m_way.Replace(STORE_STATE_CATEGORY_0 + open.category);
    Apply();
    Refresh();
    FrameBroadcast(StoreCategoryOpened{open.category});
}

void CStore::ShowPromo() {
    m_way.SetState(STORE_STATE_PROMO);
    m_way.SetBackOf(STORE_STATE_PROMO, STORE_STATE_START);
    Apply();
}

void CStore::LeavePage() {
    if (IsIn(STORE_STATE_PROMO)) return GoBack();
    if (m_way.Get() >= STORE_STATE_CATEGORY_0) SwitchTo(STORE_STATE_START);
}

void CStore::TellCartPlace(StoreCartRectQuery & ask) {
    if (!Child(CHILD_BAR)) return;
    const Rect2f rect = StoreNavBarGetCartRect(Child(CHILD_BAR));
    const Coord2f low = FrameMapPoint(Child(CHILD_BAR), {rect.x0, rect.y0}, Child(CHILD_CATALOG));
    ask.rect = {low.x, low.y, low.x + rect.x1 - rect.x0, low.y + rect.y1 - rect.y0};
}

void CStore::GoOnShopping() {
    m_cart.Clear();
    m_way.SetState(STORE_STATE_START);
    SetNext(UiInterfaceState::NONE);
    Apply();
    if (Child(CHILD_CATALOG)) StoreCatalogReset(Child(CHILD_CATALOG));
}

// --- paying -----------------------------------------------------------------------------------------------------

void CStore::BeginCheckout() {
    if (!m_cart.CanCheckout()) return;
    m_isByPhone = false;
    const bool isLinked = m_account == ACCOUNT_LINKED;
    if (!isLinked) ResetLink();
    SetNext(isLinked ? STORE_STATE_CHECKOUT : STORE_STATE_LINK);
    GoNext();
    if (isLinked) PayCheckoutRefresh(Child(CHILD_CHECKOUT));
}

void CStore::BeginPhoneCheckout() {
    m_isByPhone = true;
    if (IsIn(STORE_STATE_PHONE)) return;
    if (m_account != ACCOUNT_LINKED) ResetLink();
    SetNext(m_account == ACCOUNT_LINKED ? STORE_STATE_PHONE : STORE_STATE_LINK);
    GoNext();
}

void CStore::OnPhoneFailed(const GcShopPhoneQuote & failed) {
    const GcShopPhoneQuote quote = failed;  // the page goes
    GoBack();
    UiErrorShowEvent(Id(), CHILD_ERROR_PHONE, GC_EVENT_PHONE_QUOTE, &quote);
}

void CStore::OnLinkChoice(const PayLinkChosen & chosen) {
    const bool hasOne = chosen.hasAccount;
    SwitchTo(hasOne ? STORE_STATE_LINK_LOGIN : STORE_STATE_LINK);
    SetNext(!hasOne          ? u32{STORE_STATE_NEW_PERSON}
            : m_isLoginReady ? u32{STORE_STATE_SEND}
                             : UiInterfaceState::NONE);
}

void CStore::OnLinkReady(const FormChanged & form) {
    m_isLoginReady = form.isComplete;
    SwitchTo(STORE_STATE_LINK_LOGIN);
    SetNext(m_isLoginReady ? u32{STORE_STATE_SEND} : UiInterfaceState::NONE);
}

void CStore::Purchase() {
    GcShopPayment payment;
    FrameEnable(Id(), false);
    PayRead(Child(CHILD_CHECKOUT), &payment);
    PayWaitCreate(Id(), CHILD_WAIT_PURCHASE);
    GcShopPurchase(payment);
}

void CStore::WaitForPhone() {
    FrameEnable(Id(), false);
    PayWaitCreate(Id(), CHILD_WAIT_PURCHASE);
}

void CStore::CreateAccount() {
    GcShopAccount account;
    FrameEnable(Id(), false);
    PayRead(Child(CHILD_NEW_PERSON), &account);
    PayRead(Child(CHILD_NEW_LOGIN), &account);
    PayWaitCreate(Id(), CHILD_WAIT_ACCOUNT);
    GcShopCreateAccount(account);
    m_account = ACCOUNT_FRESH;
}

void CStore::LinkAccount() {
    GcShopLogin login;
    FrameEnable(Id(), false);
    PayRead(Child(CHILD_LINK), &login);
    PayWaitCreate(Id(), CHILD_WAIT_ACCOUNT);
    GcShopLinkAccount(login);
    m_account = ACCOUNT_FRESH;
}

// --- the server -------------------------------------------------------------------------------------------------

void CStore::OpenShop() {
    DestroyChild(CHILD_WAIT_SHOP);
    FrameCreate(Id(), 0, CHILD_WAIT_SHOP, DlgNetCancelProc);
    GcShopOpen(m_context);
}

void CStore::RetryAccount() {
    if (!m_cart.HasCatalog()) return OpenShop();
    if (IsIn(STORE_STATE_NEW_LOGIN)) return CreateAccount();
    if (IsIn(STORE_STATE_LINK_LOGIN)) return LinkAccount();
    GoOn();
}

void CStore::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (m_hasEnded) return;
    switch (msg.code) {
    case GC_EVENT_STORE_OPENED: return OnOpened(msg);
    case GC_EVENT_STORE_CATALOG: return OnCatalog(msg);
    case GC_EVENT_STORE_PURCHASE:
    case GC_EVENT_PHONE_PURCHASE: return OnPurchased(msg);
    }
}

void CStore::OnOpened(const FrameMsgAppEvent & msg) {
    const u32 result = static_cast<const GcShopOpened *>(msg.data)->result;
    DestroyChild(CHILD_WAIT_SHOP);
    DestroyChild(CHILD_WAIT_ACCOUNT);
    if (result && result != SHOP_NO_ACCOUNT) {
        if (m_account == ACCOUNT_FRESH) m_account = ACCOUNT_NONE;  // it was refused
        UiErrorShowEvent(Id(), result == NET_WRONG_PASSWORD ? CHILD_ERROR_LOGIN : CHILD_ERROR_ACCOUNT, msg);
        return;
    }
    if (result)
        m_account = ACCOUNT_NONE;
    else if (m_account != ACCOUNT_FRESH)
        m_account = ACCOUNT_LINKED;
    AskCatalog();
}

void CStore::OnCatalog(const FrameMsgAppEvent & msg) {
    const auto & catalog = *static_cast<const GcShopCatalog *>(msg.data);
    if (catalog.result || !m_cart.LoadPrices(catalog)) {
        UiErrorShowEvent(Id(), CHILD_ERROR_CATALOG, msg);
        return;
    }
    const bool isFresh =
        std::exchange(m_account, m_account == ACCOUNT_NONE ? ACCOUNT_NONE : ACCOUNT_LINKED) == ACCOUNT_FRESH;
    const u32 next = !isFresh ? STORE_STATE_START : m_isByPhone ? STORE_STATE_PHONE : STORE_STATE_CHECKOUT;
    m_way.Replace(next);
    if (isFresh) m_way.SetBackOf(next, STORE_STATE_START);
    Apply();
    if (std::exchange(m_opensPromo, false)) FrameBroadcast(StoreShowPromo{});
    FrameEnable(Id(), true);
    Refresh();
}

// Without an answer nobody knows whether it was bought: he shall not pay twice.
void CStore::OnPurchased(const FrameMsgAppEvent & msg) {
    constexpr TextId TEXT_NOT_ANSWERED{27482};
    const auto & purchased = *static_cast<const GcShopPurchased *>(msg.data);
    DestroyChild(CHILD_WAIT_PURCHASE);
    if (purchased.result) {
        m_isByPhone = msg.code == GC_EVENT_PHONE_PURCHASE;
        if (purchased.result == NET_CONNECTION_LOST || purchased.result == NET_NO_CONNECTION)
            UiErrorCreateDialog(Id(), CHILD_ERROR_PURCHASE, TextEncode(TEXT_NOT_ANSWERED));
        else
            UiErrorShowEvent(Id(), CHILD_ERROR_PURCHASE, GC_EVENT_STORE_PURCHASE, msg.data);
        FrameBroadcast(StorePurchaseDone{false});
        return;
    }
    SwitchTo(STORE_STATE_DONE);
    SetNext(STORE_STATE_SEND);
    PayDoneShow(Child(CHILD_DONE), purchased);
    m_cart.NotePurchase(purchased.totals);
    MissionCliResetChapterMasks();
    FrameEnable(Id(), true);
    FrameBroadcast(StorePurchaseDone{true});
}

void StoreProc(const FrameMsg & msg) { UiCtlInstanceProc<CStore>(msg); }
