/*
 * Talks to the store: it queues requests for offers, catalogs, store accounts, subtotals and
 * purchases, and turns the replies into events for the game. Each function passes a request kind,
 * the request and an empty event to GcQueueRequest; the apply function of the kind, if it has one,
 * later fills that event from the reply. Numbers from the server are checked there, so that
 * receivers can use a currency as an index and print the amounts. Passwords and card numbers
 * travel in a GcSecret beside the request. The only state kept between calls is the number of the
 * last subtotal request.
 */
#include "qv/net/cli/gcshop.h"
#include "base/rtl/str.h"
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gctrans.h"
#include <algorithm>
#include <cmath>

// --- validation of replies: amounts can be printed, numbers are valid indexes

template <usize N>
static void CopyText(char16_t (&dest)[N], const char16_t * source) {
    // N comes from the type of the destination, so the size cannot be wrong, and a plain pointer
    // as destination does not compile.
    StrCopy(dest, source, N);
}

// Refuses infinity, NaN and anything from a billion up, in either direction. Negative amounts such
// as -5 pass; the catalog, where they make no sense, checks for them itself.
static bool IsValidAmount(f32 amount) { return std::isfinite(amount) && std::fabs(amount) < 1e9f; }

// Writes the totals before checking them, so a caller that gets false must discard what is in
// them. Both callers do.
static bool TryCopyTotals(u32 currency, const ShopAmounts & amounts, GcShopTotals * totals) {
    *totals = {currency, amounts.subtotal, amounts.discount, amounts.promotion, amounts.tax, amounts.total};
    for (const f32 amount :
         {amounts.subtotal, amounts.discount, amounts.promotion, amounts.tax, amounts.total})
        if (!IsValidAmount(amount)) return false;
    return currency < SHOP_CURRENCIES;
}

// Resets the whole event so that no half-filled data remains. A caller that needs a field
// afterwards, as ApplySubtotalReply does, must keep it and put it back.
template <class Event>
static void SetInvalidReply(Event * event) {
    *event = {};
    event->result = SHOP_INVALID_REPLY;
}

// --- the store

static void ApplyOfferReply(const void * reply, void * event) {
    static_cast<GcShopOffer *>(event)->flags = static_cast<const ShopOfferMsg *>(reply)->flags;
}

void GcShopGetOffer() {
    static constexpr GcRequestKind OFFER_REQUEST = {GC_REQUEST_NONE, GC_EVENT_OFFER, ApplyOfferReply};
    GcQueueRequest(OFFER_REQUEST, ShopOfferRequest{}, GcShopOffer{});
}

// Opening the store, creating an account and linking one have replies of the same layout under
// different message IDs, hence the template. The detail is copied whatever the result is.
template <u32 MESSAGE_ID>
static void ApplyOpenReply(const void * reply, void * event) {
    static_cast<GcShopOpened *>(event)->detail =
        static_cast<const ShopAccountMsg<MESSAGE_ID> *>(reply)->detail;
}

void GcShopOpen(u32 context) {
    // GcShopCreateAccount and GcShopLinkAccount end in the same event, so one receiver handles all
    // three ways into the store.
    static constexpr GcRequestKind OPEN_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_OPENED,
                                                   ApplyOpenReply<ShopOpenRequest::ID>};
    GcQueueRequest(OPEN_REQUEST, ShopOpenRequest{.context = context}, GcShopOpened{});
}

void GcShopClose() {
    static constexpr GcRequestKind CLOSE_REQUEST = {
        .request = GC_REQUEST_NONE, .event = GC_EVENT_STORE_CLOSED, .apply = nullptr};
    GcQueueRequest(CLOSE_REQUEST, ShopCloseRequest{}, GcResult{});
}

template <u32 MESSAGE_ID>
static void ApplyCatalogReply(const void * reply, void * event) {
    const auto & msg = *static_cast<const ShopCatalogMsg<MESSAGE_ID> *>(reply);
    auto * catalog = static_cast<GcShopCatalog *>(event);
    // After a failure the event stays without items.
    if (msg.result) return;
    const u32 count = msg.codes.count;
    // The lists run in parallel: entry i of each belongs to code i. With 5 codes and only 4 prices
    // the last item would have none, so a different count makes the whole catalog invalid, just
    // like one bad amount.
    const auto isComplete = [&](const auto & prices) {
        return prices.count == count &&
               std::all_of(prices.begin(), prices.end(), [](const ShopPrices & itemPrices) {
                   return std::all_of(std::begin(itemPrices.amounts), std::end(itemPrices.amounts),
                                      [](f32 amount) { return IsValidAmount(amount) && amount >= 0; });
               });
    };
    if (msg.currency >= SHOP_CURRENCIES || msg.discount >= SHOP_DISCOUNTS || !isComplete(msg.prices) ||
        !isComplete(msg.phoneSecond) || !isComplete(msg.phoneThird))
        return SetInvalidReply(catalog);
    // Filled only after all checks, so receivers get either a complete catalog or an invalid
    // reply, never a part of one.
    catalog->currency = msg.currency;
    catalog->discount = msg.discount;
    catalog->itemCount = count;
    // The equal counts checked above allow the same index for all four lists. catalog->items must
    // have room for as many entries as a message can hold.
    for (u32 i = 0; i < count; ++i) {
        GcShopItem & item = catalog->items[i];
        item.code = msg.codes.items[i];
        std::copy_n(msg.prices.items[i].amounts, SHOP_CURRENCIES, item.prices);
        std::copy_n(msg.phoneSecond.items[i].amounts, SHOP_CURRENCIES, item.britishPhonePrices);
        std::copy_n(msg.phoneThird.items[i].amounts, SHOP_CURRENCIES, item.germanPhonePrices);
    }
}

void GcShopGetCatalog() {
    static constexpr GcRequestKind CATALOG_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_CATALOG,
                                                      ApplyCatalogReply<ShopCatalogRequest::ID>};
    GcQueueRequest(CATALOG_REQUEST, ShopCatalogRequest{}, GcShopCatalog{});
}
// Has its own message ID but the same reply layout and event as GcShopGetCatalog, so receivers
// need not tell them apart.
void GcShopGetCatalogGuest() {
    static constexpr GcRequestKind CATALOG_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_CATALOG,
                                                      ApplyCatalogReply<ShopGuestCatalogRequest::ID>};
    GcQueueRequest(CATALOG_REQUEST, ShopGuestCatalogRequest{}, GcShopCatalog{});
}

// --- the account to pay with

void GcShopCreateAccount(const GcShopAccount & account) {
    static constexpr GcRequestKind CREATE_ACCOUNT_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_OPENED,
                                                             ApplyOpenReply<ShopCreateAccountRequest::ID>,
                                                             GC_IS_PRIVATE | GC_WAITS_FOR_BANK};
    // The password is not copied into the request below, but is passed to the queue with the
    // member it belongs to.
    GcSecret password(account.password);
    ShopCreateAccountRequest request = {.birthYear = account.birthYear,
                                        .birthMonth = account.birthMonth,
                                        .birthDay = account.birthDay,
                                        .isFemale = account.isFemale,
                                        .wantsNewsMail = account.wantsNewsMail};
    CopyText(request.login, account.login);
    CopyText(request.question, account.question);
    CopyText(request.answer, account.answer);
    CopyText(request.firstName, account.firstName);
    CopyText(request.lastName, account.lastName);
    CopyText(request.street, account.street);
    CopyText(request.street2, account.street2);
    CopyText(request.city, account.city);
    CopyText(request.state, account.state);
    CopyText(request.otherState, account.otherState);
    CopyText(request.country, account.country);
    CopyText(request.otherRegion, account.otherRegion);
    CopyText(request.postalCode, account.postalCode);
    CopyText(request.phone, account.phone);
    CopyText(request.email, account.email);
    GcQueueRequest(CREATE_ACCOUNT_REQUEST, request, GcShopOpened{}, &password,
                   &ShopCreateAccountRequest::password);
    // The request holds personal data and would otherwise remain on the stack. It has to come
    // after GcQueueRequest, which reads the request. An ordinary assignment could be optimized
    // away here, as nothing reads the object again.
    MemWipe(&request, sizeof request);
}

void GcShopLinkAccount(const GcShopLogin & login) {
    static constexpr GcRequestKind LINK_ACCOUNT_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_OPENED,
                                                           ApplyOpenReply<ShopLinkAccountRequest::ID>,
                                                           GC_IS_PRIVATE | GC_WAITS_FOR_BANK};
    // As in GcShopCreateAccount, the password travels beside the request, and the request is wiped
    // once it is queued.
    GcSecret password(login.password);
    ShopLinkAccountRequest request = {};
    CopyText(request.login, login.login);
    GcQueueRequest(LINK_ACCOUNT_REQUEST, request, GcShopOpened{}, &password,
                   &ShopLinkAccountRequest::password);
    MemWipe(&request, sizeof request);
}

// --- buying

template <class Request>
static void CopyCartToRequest(const GcShopCart & cart, Request * request) {
    // Both arrays get the same count, because counts[i] is the quantity for codes[i]. The limit
    // keeps the copies within the arrays of the message; entries beyond it are left out.
    request->codes.count = request->counts.count = std::min(cart.count, SHOP_MAX_CART_ENTRIES);
    std::copy_n(cart.codes, request->codes.count, request->codes.items);
    std::copy_n(cart.counts, request->counts.count, request->counts.items);
}

static void ApplySubtotalReply(const void * reply, void * event) {
    const auto & msg = *static_cast<const ShopSubtotalMsg *>(reply);
    auto * subtotal = static_cast<GcShopSubtotal *>(event);
    // Copied before the result is checked, so that a failure can be explained to the player too.
    subtotal->detail = msg.detail;
    if (msg.result) return;
    // SetInvalidReply would erase it, and the receiver could no longer tell which subtotal has
    // failed.
    const u32 requestId = subtotal->request;
    if (!TryCopyTotals(msg.currency, msg.amounts, &subtotal->totals)) {
        SetInvalidReply(subtotal);
        subtotal->request = requestId;
        return;
    }
    // Keeps the usable cards in their order and without gaps. A known type, SHOP_CARD_NONE, an
    // unknown type and another known type give two cards and a cardCount of 2.
    for (const ShopCard & card : msg.cards)  // the server may know card types that this client does not
        if (card.type != SHOP_CARD_NONE && card.type < SHOP_CARD_TYPES)
            subtotal->cards[subtotal->cardCount++] = card;
}

// Returns the number that the event will carry in its request field. If the cart changes while a
// request is under way, the caller can compare the two and ignore the older subtotal.
u32 GcShopGetSubtotal(const GcShopCart & cart) {
    static constexpr GcRequestKind SUBTOTAL_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_SUBTOTAL,
                                                       ApplySubtotalReply};
    // Counts up before use, so the first request gets 1 and a caller can use 0 for none until the
    // counter wraps around.
    static u32 s_lastRequestId;
    ShopSubtotalRequest request = {};
    CopyCartToRequest(cart, &request);
    GcQueueRequest(SUBTOTAL_REQUEST, request, GcShopSubtotal{.request = ++s_lastRequestId});
    return s_lastRequestId;
}

// Shared by purchases by card and by phone, whose replies differ only in the message ID.
template <u32 MESSAGE_ID>
static void ApplyPurchaseReply(const void * reply, void * event) {
    const auto & msg = *static_cast<const ShopPurchaseMsg<MESSAGE_ID> *>(reply);
    auto * purchased = static_cast<GcShopPurchased *>(event);
    purchased->detail = msg.detail;
    if (msg.result) return;
    // Stored before the totals are checked, so the player gets the order number even if the
    // amounts cannot be shown.
    purchased->orderNumber = msg.order;
    // The purchase succeeded, even if the amounts are invalid: reporting a failure would make the player pay again.
    if (!TryCopyTotals(msg.currency, msg.amounts, &purchased->totals)) purchased->totals = {};
}

void GcShopPurchase(const GcShopPayment & payment) {
    static constexpr GcRequestKind PURCHASE_REQUEST = {GC_REQUEST_NONE, GC_EVENT_STORE_PURCHASE,
                                                       ApplyPurchaseReply<ShopPurchaseRequest::ID>,
                                                       GC_IS_PRIVATE | GC_WAITS_FOR_BANK};
    constexpr u32 SHOWN_DIGITS = 4;
    // Holds the full card number and the security code; the request itself gets no more than the
    // last digits.
    GcSecret card(payment.number, payment.securityCode);
    ShopPurchaseRequest request = {.cardType = payment.cardType,
                                   .issueNumber = payment.issueNumber,
                                   .startMonth = payment.startMonth,
                                   .startYear = payment.startYear};
    const u32 digitCount = StrLen(payment.number);
    // For a number of 16 characters the copy starts at 12 and takes the last 4. A number of 4
    // characters or fewer is left out, as its last digits would be the entire number.
    if (digitCount > SHOWN_DIGITS) CopyText(request.lastDigits, payment.number + digitCount - SHOWN_DIGITS);
    CopyText(request.name, payment.name);
    CopyText(request.street, payment.street);
    CopyText(request.city, payment.city);
    CopyText(request.state, payment.state);
    CopyText(request.country, payment.country);
    CopyText(request.postalCode, payment.postalCode);
    CopyText(request.expiry, payment.expiry);
    CopyText(request.otherState, payment.otherState);
    CopyText(request.otherRegion, payment.otherRegion);
    CopyText(request.bankName, payment.bankName);
    CopyText(request.accountHolder, payment.accountHolder);
    CopyText(request.bankCode, payment.bankCode);
    CopyCartToRequest(payment.cart, &request);
    GcQueueRequest(PURCHASE_REQUEST, request, GcShopPurchased{}, &card, &ShopPurchaseRequest::card);
    // Name, address and bank details are in the request, so it is wiped as soon as the queue has
    // read it.
    MemWipe(&request, sizeof request);
}

// --- by phone

static void ApplyQuoteReply(const void * reply, void * event) {
    const auto & msg = *static_cast<const ShopPhoneQuoteMsg *>(reply);
    auto * quote = static_cast<GcShopPhoneQuote *>(event);
    if (msg.result) return;
    // Checked before anything is copied, because receivers use the currency as an index.
    if (msg.currency >= SHOP_CURRENCIES) return SetInvalidReply(quote);
    quote->currency = msg.currency;
    CopyText(quote->country, msg.country);
    CopyText(quote->number, msg.number);
    CopyText(quote->keyword, msg.keyword);
}

void GcShopGetPhoneQuote(u32 code, bool isFirstCountry) {
    static constexpr GcRequestKind QUOTE_REQUEST = {GC_REQUEST_NONE, GC_EVENT_PHONE_QUOTE, ApplyQuoteReply};
    GcQueueRequest(QUOTE_REQUEST, ShopPhoneQuoteRequest{.code = code, .isFirstCountry = isFirstCountry},
                   GcShopPhoneQuote{});
}

void GcShopPhonePurchase(u32 code, bool isFirstCountry, const char16_t * phone) {
    // Uses the same apply function as a purchase by card, so invalid amounts do not turn a
    // successful order into a failure here either. Only the event differs.
    static constexpr GcRequestKind PURCHASE_REQUEST = {GC_REQUEST_NONE, GC_EVENT_PHONE_PURCHASE,
                                                       ApplyPurchaseReply<ShopPhonePurchaseRequest::ID>,
                                                       GC_IS_PRIVATE | GC_WAITS_FOR_BANK};
    // A purchase by phone is for a single item, so there is no cart and the count is fixed.
    ShopPhonePurchaseRequest request = {.code = code, .isFirstCountry = isFirstCountry, .count = 1};
    CopyText(request.phone, phone);
    GcQueueRequest(PURCHASE_REQUEST, request, GcShopPurchased{});
    // Removes the phone number from the stack after the request is queued.
    MemWipe(&request, sizeof request);
}

// --- messages

void GcShopRegisterMessages() {
    static constexpr MsgDef SENT[] = {
        MsgSent<ShopOfferRequest>(),        MsgSent<ShopOpenRequest>(),
        MsgSent<ShopCloseRequest>(),        MsgSent<ShopCatalogRequest>(),
        MsgSent<ShopGuestCatalogRequest>(), MsgSent<ShopCreateAccountRequest>(),
        MsgSent<ShopLinkAccountRequest>(),  MsgSent<ShopSubtotalRequest>(),
        MsgSent<ShopPurchaseRequest>(),     MsgSent<ShopPhonePurchaseRequest>(),
        MsgSent<ShopPhoneQuoteRequest>(),
    };
    // Each of the requests above has one reply here, under the same message ID. A new request
    // needs an entry in both lists; closing the store gets only a result and therefore uses
    // ResultMsg.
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
    // The store has no connection of its own: its messages share the protocol of the login server
    // with those of the session.
    MsgChannelRegister(MSG_PROTOCOL_LOGIN, MSG_DEFAULT_OWNER, SENT, ArrayLength(SENT), RECEIVED,
                       ArrayLength(RECEIVED));
}
