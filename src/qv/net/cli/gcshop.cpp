#include "qv/net/cli/gcshop.h"
#include "base/rtl/str.h"
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gctrans.h"
#include <algorithm>
#include <cmath>

// --- what came makes sense: a text has no control codes, an amount can be printed, a number is in its table

template <usize N>
static void CopyText(char16_t (&dest)[N], const char16_t * source) {
    StrCopy(dest, source, N);
}

static bool IsPrice(f32 amount) { return std::isfinite(amount) && std::fabs(amount) < 1e9f; }

static bool TakeTotals(u32 currency, const ShopAmounts & amounts, GcShopTotals * totals) {
    *totals = {currency, amounts.subtotal, amounts.discount, amounts.promotion, amounts.tax, amounts.total};
    for (const f32 amount :
         {amounts.subtotal, amounts.discount, amounts.promotion, amounts.tax, amounts.total})
        if (!IsPrice(amount)) return false;
    return currency < SHOP_CURRENCIES;
}

template <class Event>
static void Refuse(Event * event) {
    *event = {};
    event->result = SHOP_INVALID_REPLY;
}

// --- the shop

static void ApplyOffer(const void * reply, void * event) {
    static_cast<GcShopOffer *>(event)->flags = static_cast<const ShopOfferMsg *>(reply)->flags;
}

void GcShopGetOffer() {
    static constexpr GcRequestKind OFFER = {GC_REQUEST_NONE, GC_EVENT_OFFER, ApplyOffer};
    GcTransact(OFFER, ShopOfferRequest{}, GcShopOffer{});
}

template <u32 NUMBER>
static void ApplyOpened(const void * reply, void * event) {
    static_cast<GcShopOpened *>(event)->detail = static_cast<const ShopAccountMsg<NUMBER> *>(reply)->detail;
}

void GcShopOpen(u32 context) {
    static constexpr GcRequestKind OPEN = {GC_REQUEST_NONE, GC_EVENT_STORE_OPENED,
                                           ApplyOpened<ShopOpenRequest::ID>};
    GcTransact(OPEN, ShopOpenRequest{.context = context}, GcShopOpened{});
}

void GcShopClose() {
    static constexpr GcRequestKind CLOSE = {GC_REQUEST_NONE, GC_EVENT_STORE_CLOSED, nullptr};
    GcTransact(CLOSE, ShopCloseRequest{}, GcResult{});
}

template <u32 NUMBER>
static void ApplyCatalog(const void * reply, void * event) {
    const auto & told = *static_cast<const ShopCatalogMsg<NUMBER> *>(reply);
    auto * catalog = static_cast<GcShopCatalog *>(event);
    if (told.result) return;
    const u32 count = told.codes.count;
    const auto isWhole = [&](const auto & prices) {
        return prices.count == count && std::all_of(prices.begin(), prices.end(), [](const ShopPrices & row) {
                   return std::all_of(std::begin(row.amounts), std::end(row.amounts),
                                      [](f32 amount) { return IsPrice(amount) && amount >= 0; });
               });
    };
    if (told.currency >= SHOP_CURRENCIES || told.discount >= SHOP_DISCOUNTS || !isWhole(told.prices) ||
        !isWhole(told.phoneSecond) || !isWhole(told.phoneThird))
        return Refuse(catalog);
    catalog->currency = told.currency;
    catalog->discount = told.discount;
    catalog->itemCount = count;
    for (u32 i = 0; i < count; ++i) {
        GcShopItem & item = catalog->items[i];
        item.code = told.codes.items[i];
        std::copy_n(told.prices.items[i].amounts, SHOP_CURRENCIES, item.prices);
        std::copy_n(told.phoneSecond.items[i].amounts, SHOP_CURRENCIES, item.phoneSecond);
        std::copy_n(told.phoneThird.items[i].amounts, SHOP_CURRENCIES, item.phoneThird);
    }
}

void GcShopGetCatalog() {
    static constexpr GcRequestKind CATALOG = {GC_REQUEST_NONE, GC_EVENT_STORE_CATALOG,
                                              ApplyCatalog<ShopCatalogRequest::ID>};
    GcTransact(CATALOG, ShopCatalogRequest{}, GcShopCatalog{});
}
void GcShopGetCatalogGuest() {
    static constexpr GcRequestKind CATALOG = {GC_REQUEST_NONE, GC_EVENT_STORE_CATALOG,
                                              ApplyCatalog<ShopGuestCatalogRequest::ID>};
    GcTransact(CATALOG, ShopGuestCatalogRequest{}, GcShopCatalog{});
}

// --- the account to pay with

void GcShopCreateAccount(const GcShopAccount & account) {
    static constexpr GcRequestKind CREATE = {GC_REQUEST_NONE, GC_EVENT_STORE_OPENED,
                                             ApplyOpened<ShopCreateAccountRequest::ID>,
                                             GC_IS_PRIVATE | GC_ASKS_A_BANK};
    GcSecret password(account.password);
    ShopCreateAccountRequest ask = {.birthYear = account.birthYear,
                                    .birthMonth = account.birthMonth,
                                    .birthDay = account.birthDay,
                                    .isFirstOption = account.isFirstOption,
                                    .isChecked = account.isChecked};
    CopyText(ask.login, account.login);
    CopyText(ask.question, account.question);
    CopyText(ask.answer, account.answer);
    CopyText(ask.firstName, account.firstName);
    CopyText(ask.lastName, account.lastName);
    CopyText(ask.street, account.street);
    CopyText(ask.street2, account.street2);
    CopyText(ask.city, account.city);
    CopyText(ask.state, account.state);
    CopyText(ask.otherState, account.otherState);
    CopyText(ask.country, account.country);
    CopyText(ask.otherRegion, account.otherRegion);
    CopyText(ask.postalCode, account.postalCode);
    CopyText(ask.phone, account.phone);
    CopyText(ask.email, account.email);
    GcTransact(CREATE, ask, GcShopOpened{}, &password, &ShopCreateAccountRequest::password);
    MemWipe(&ask, sizeof ask);
}

void GcShopLinkAccount(const GcShopLogin & login) {
    static constexpr GcRequestKind LINK = {GC_REQUEST_NONE, GC_EVENT_STORE_OPENED,
                                           ApplyOpened<ShopLinkAccountRequest::ID>,
                                           GC_IS_PRIVATE | GC_ASKS_A_BANK};
    GcSecret password(login.password);
    ShopLinkAccountRequest ask = {};
    CopyText(ask.login, login.login);
    GcTransact(LINK, ask, GcShopOpened{}, &password, &ShopLinkAccountRequest::password);
    MemWipe(&ask, sizeof ask);
}

// --- buying

template <class Ask>
static void TakeCart(const GcShopCart & cart, Ask * ask) {
    ask->codes.count = ask->counts.count = std::min(cart.count, SHOP_MAX_CART_ENTRIES);
    std::copy_n(cart.codes, ask->codes.count, ask->codes.items);
    std::copy_n(cart.counts, ask->counts.count, ask->counts.items);
}

static void ApplySubtotal(const void * reply, void * event) {
    const auto & told = *static_cast<const ShopSubtotalMsg *>(reply);
    auto * subtotal = static_cast<GcShopSubtotal *>(event);
    subtotal->detail = told.detail;
    if (told.result) return;
    const u32 request = subtotal->request;
    if (!TakeTotals(told.currency, told.amounts, &subtotal->totals)) {
        Refuse(subtotal);
        subtotal->request = request;
        return;
    }
    for (const ShopCard & card : told.cards)  // who sells knows more kinds than this program
        if (card.type != SHOP_CARD_NONE && card.type < SHOP_CARD_TYPES)
            subtotal->cards[subtotal->cardCount++] = card;
}

u32 GcShopGetSubtotal(const GcShopCart & cart) {
    static constexpr GcRequestKind SUBTOTAL = {GC_REQUEST_NONE, GC_EVENT_STORE_SUBTOTAL, ApplySubtotal};
    static u32 s_request;
    ShopSubtotalRequest ask = {};
    TakeCart(cart, &ask);
    GcTransact(SUBTOTAL, ask, GcShopSubtotal{.request = ++s_request});
    return s_request;
}

template <u32 NUMBER>
static void ApplyPurchase(const void * reply, void * event) {
    const auto & told = *static_cast<const ShopPurchaseMsg<NUMBER> *>(reply);
    auto * purchased = static_cast<GcShopPurchased *>(event);
    purchased->detail = told.detail;
    if (told.result) return;
    purchased->order = told.order;
    // It is bought, whatever it cost: who hears that it is not pays again.
    if (!TakeTotals(told.currency, told.amounts, &purchased->totals)) purchased->totals = {};
}

void GcShopPurchase(const GcShopPayment & payment) {
    static constexpr GcRequestKind PURCHASE = {GC_REQUEST_NONE, GC_EVENT_STORE_PURCHASE,
                                               ApplyPurchase<ShopPurchaseRequest::ID>,
                                               GC_IS_PRIVATE | GC_ASKS_A_BANK};
    constexpr u32 SHOWN_DIGITS = 4;
    GcSecret card(payment.number, payment.securityCode);
    ShopPurchaseRequest ask = {.cardType = payment.cardType,
                               .issueNumber = payment.issueNumber,
                               .startMonth = payment.startMonth,
                               .startYear = payment.startYear};
    const u32 digits = StrLen(payment.number);
    if (digits > SHOWN_DIGITS) CopyText(ask.lastDigits, payment.number + digits - SHOWN_DIGITS);
    CopyText(ask.name, payment.name);
    CopyText(ask.street, payment.street);
    CopyText(ask.city, payment.city);
    CopyText(ask.state, payment.state);
    CopyText(ask.country, payment.country);
    CopyText(ask.postalCode, payment.postalCode);
    CopyText(ask.expiry, payment.expiry);
    CopyText(ask.otherState, payment.otherState);
    CopyText(ask.otherRegion, payment.otherRegion);
    CopyText(ask.extra0, payment.extra0);
    CopyText(ask.extra1, payment.extra1);
    CopyText(ask.extra2, payment.extra2);
    TakeCart(payment.cart, &ask);
    GcTransact(PURCHASE, ask, GcShopPurchased{}, &card, &ShopPurchaseRequest::card);
    MemWipe(&ask, sizeof ask);
}

// --- by phone

static void ApplyQuote(const void * reply, void * event) {
    const auto & told = *static_cast<const ShopPhoneQuoteMsg *>(reply);
    auto * quote = static_cast<GcShopPhoneQuote *>(event);
    if (told.result) return;
    if (told.currency >= SHOP_CURRENCIES) return Refuse(quote);
    quote->currency = told.currency;
    CopyText(quote->country, told.country);
    CopyText(quote->number, told.number);
    CopyText(quote->keyword, told.keyword);
}

void GcShopGetPhoneQuote(u32 code, bool isFirstCountry) {
    static constexpr GcRequestKind QUOTE = {GC_REQUEST_NONE, GC_EVENT_PHONE_QUOTE, ApplyQuote};
    GcTransact(QUOTE, ShopPhoneQuoteRequest{.code = code, .isFirstCountry = isFirstCountry},
               GcShopPhoneQuote{});
}

void GcShopPhonePurchase(u32 code, bool isFirstCountry, const char16_t * phone) {
    static constexpr GcRequestKind PURCHASE = {GC_REQUEST_NONE, GC_EVENT_PHONE_PURCHASE,
                                               ApplyPurchase<ShopPhonePurchaseRequest::ID>,
                                               GC_IS_PRIVATE | GC_ASKS_A_BANK};
    ShopPhonePurchaseRequest ask = {.code = code, .isFirstCountry = isFirstCountry, .count = 1};
    CopyText(ask.phone, phone);
    GcTransact(PURCHASE, ask, GcShopPurchased{});
    MemWipe(&ask, sizeof ask);
}

// --- messages

void GcShopRegister() {
    static constexpr MsgDef SENT[] = {
        MsgSent<ShopOfferRequest>(),        MsgSent<ShopOpenRequest>(),
        MsgSent<ShopCloseRequest>(),        MsgSent<ShopCatalogRequest>(),
        MsgSent<ShopGuestCatalogRequest>(), MsgSent<ShopCreateAccountRequest>(),
        MsgSent<ShopLinkAccountRequest>(),  MsgSent<ShopSubtotalRequest>(),
        MsgSent<ShopPurchaseRequest>(),     MsgSent<ShopPhonePurchaseRequest>(),
        MsgSent<ShopPhoneQuoteRequest>(),
    };
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<GcOnReply<ShopOfferMsg>>(),
        MsgReceived<GcOnReply<ShopAccountMsg<ShopOpenRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopAccountMsg<ShopCreateAccountRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopAccountMsg<ShopLinkAccountRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopCatalogMsg<ShopCatalogRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopCatalogMsg<ShopGuestCatalogRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopSubtotalMsg>>(),
        MsgReceived<GcOnReply<ShopPurchaseMsg<ShopPurchaseRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopPurchaseMsg<ShopPhonePurchaseRequest::ID>>>(),
        MsgReceived<GcOnReply<ShopPhoneQuoteMsg>>(),
        MsgReceived<GcOnReply<ResultMsg<ShopCloseRequest::ID>>>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
}
