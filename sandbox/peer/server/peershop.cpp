// The store. It only accepts a test card, saves no payment data, and contacts no other service.
//
// The account "player" has a store account. All others must create one, or link one with the password "sandbox". The
// card 1234567890123456 is accepted with any code. Purchases belong to the game account immediately.
#include "net/const/shopmsg.h"
#include "qv/const/conststore.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"
#include <algorithm>
#include <bit>
#include <openssl/crypto.h>

static constexpr char VALID_CARD_NUMBER[] = "1234567890123456";
static constexpr u32 CURRENCY_ALL = 0;   // shows the prices of all currencies
static constexpr u32 CURRENCY_BASE = 2;  // GetPriceCents returns its prices

enum CardError : u32 {  // the client has a text for each
    REFUSED_NUMBER = 1002,
    REFUSED_PHONE = 1003,
};

static std::string DecryptText(const LoginSession & session, const MsgArray<u8, SEALED_BYTES> & sealed) {
    std::vector<u8> data;
    session.peer.ServerKey().Decrypt(session.client.wire.SessionId(), sealed.items, sealed.count, &data);
    const std::string text(data.begin(), data.end());
    OPENSSL_cleanse(data.data(), data.size());
    return text;
}

static constexpr char SAVE_KEY_SHOP_ACCOUNT[] = "pays";  // save data of accounts with a store account
static bool HasShopAccount(const PeerAccount & account) {
    return account.saveData.contains(SAVE_KEY_SHOP_ACCOUNT) || account.email == "player@sandbox.invalid";
}

// --- prices

static u32 GetCurrency(const PeerAccount & account) {
    constexpr u32 CURRENCIES[] = {1, CURRENCY_ALL, 2};
    return account.territory < std::size(CURRENCIES) ? CURRENCIES[account.territory] : CURRENCY_ALL;
}

// Null if the sandbox does not have the product.
static const ConstStore * FindProduct(u32 code) {
    constexpr u32 MISSING_PRODUCTS[] = {
        PRODUCT_FIRST_BOXED,      PRODUCT_SECOND_BOXED,    PRODUCT_THIRD_BOXED, PRODUCT_WORKSHOP,
        PRODUCT_FIRST_SKILLS_OLD, PRODUCT_JUBILEE_EDITION, PRODUCT_TALES};
    for (u32 index = 0; index < STORE_ENTRIES; ++index)
        if (const ConstStore & product = ConstStoreGet(index); product.code == code && product.isForSale)
            return std::ranges::count(MISSING_PRODUCTS, index) ? nullptr : &product;
    return nullptr;
}

static u32 GetPriceCents(const ConstStore & product) {
    constexpr u32 CODE_CHARACTER_SLOT = 3, CODE_STORAGE_PANE = 65;
    if (product.code == CODE_CHARACTER_SLOT) return 749;  // reduced, as for storage panes
    if (product.code == CODE_STORAGE_PANE) return 499;
    if (product.chapters) return std::popcount(product.chapters) > 1 ? 5999 : 3999;
    return product.extras ? 2999 : 999;
}

static ShopPrices GetPrices(const ConstStore & product) {
    constexpr u32 PRICE_PERCENT[SHOP_CURRENCIES] = {100, 110, 100, 85};
    ShopPrices prices;
    for (u32 i = 0; i < SHOP_CURRENCIES; ++i)
        prices.amounts[i] =
            static_cast<f32>(i == CURRENCY_BASE ? GetPriceCents(product)
                                                : GetPriceCents(product) * PRICE_PERCENT[i] / 100) /
            100;
    return prices;
}

static f32 ToAmount(u32 cents) { return static_cast<f32>(cents) / 100; }

template <class Codes>
static u32 SumCents(const PeerAccount & account, const Codes & codes, const Codes & counts) {
    const u32 currency = GetCurrency(account), priceIndex = currency ? currency : CURRENCY_BASE;
    constexpr u32 MAX_QUANTITY = 99;
    u32 cents = 0;
    for (u32 i = 0; i < codes.count; ++i)
        if (const ConstStore * product = FindProduct(codes.items[i]))
            cents += static_cast<u32>(GetPrices(*product).amounts[priceIndex] * 100 + 0.5f) *
                     std::min(counts.items[i], MAX_QUANTITY);
    return cents;
}
template <class Codes>
static ShopAmounts ComputeTotals(const PeerAccount & account, const Codes & codes, const Codes & counts) {
    constexpr u32 TAX_PERCENT = 19, DISCOUNT_PERCENT = 5, MAX_UNDISCOUNTED_CENTS = 10000;
    const u32 cents = SumCents(account, codes, counts);
    const u32 discountCents = cents > MAX_UNDISCOUNTED_CENTS ? cents * DISCOUNT_PERCENT / 100 : 0,
              netCents = cents - discountCents;
    const u32 taxCents = netCents * TAX_PERCENT / 100;
    return {.subtotal = ToAmount(cents),
            .discount = ToAmount(discountCents),
            .promotion = 0,
            .tax = ToAmount(taxCents),
            .total = ToAmount(netCents + taxCents)};
}

// --- the store and its account

// Refused, because the character selection would advertise a web page that does not exist. The client then shows no
// advertisement, and no error.
static void OnGetOffer(LoginSession & session, const ShopOfferRequest & request) {
    session.Send(ShopOfferMsg{.transactionId = request.transactionId,
                              .result = session.Try([] { return SHOP_UNAVAILABLE; })});
}

template <class Request, class Act>
static void ReplyToAccountRequest(LoginSession & session, const Request & request, Act act) {
    session.Send(
        ShopAccountMsg<Request::ID>{.transactionId = request.transactionId, .result = session.Try(act)});
}

static void OnOpen(LoginSession & session, const ShopOpenRequest & request) {
    ReplyToAccountRequest(session, request,
                          [&] { return HasShopAccount(*session.account) ? 0u : u32{SHOP_NO_ACCOUNT}; });
}

static void OnClose(LoginSession & session, const ShopCloseRequest & request) {
    session.Reply(request, [] { return NET_SUCCESS; });
}

static void OnCreateAccount(LoginSession & session, const ShopCreateAccountRequest & request) {
    ReplyToAccountRequest(session, request, [&]() -> u32 {
        constexpr usize MIN_PASSWORD_CHARS = 8;
        std::string password = DecryptText(session, request.password);
        const bool isValid =
            password.size() >= MIN_PASSWORD_CHARS && request.login[0] && request.city[0] && request.email[0];
        OPENSSL_cleanse(password.data(), password.size());
        if (isValid) session.account->saveData[SAVE_KEY_SHOP_ACCOUNT] = "1";
        return isValid ? u32{NET_SUCCESS} : u32{NET_NAME_INCOMPLETE};
    });
}

static void OnLinkAccount(LoginSession & session, const ShopLinkAccountRequest & request) {
    ReplyToAccountRequest(session, request, [&]() -> u32 {
        const bool isValid = request.login[0] && DecryptText(session, request.password) == "sandbox";
        if (isValid) session.account->saveData[SAVE_KEY_SHOP_ACCOUNT] = "1";
        return isValid ? NET_SUCCESS : NET_WRONG_PASSWORD;
    });
}

template <class Request>
static void OnCatalog(LoginSession & session, const Request & request) {
    ShopCatalogMsg<Request::ID> msg = {.transactionId = request.transactionId};
    msg.result = session.Try([] { return NET_SUCCESS; });
    for (u32 code = 0; code < SHOP_ITEMS && !msg.result; ++code) {
        const ConstStore * product = FindProduct(code);
        if (!product) continue;
        msg.codes.items[msg.codes.count++] = code;
        for (auto * prices : {&msg.prices, &msg.phoneSecond, &msg.phoneThird})
            prices->items[prices->count++] = GetPrices(*product);
    }
    if (session.account) msg.currency = GetCurrency(*session.account);
    session.Send(msg);
}

static void OnSubtotal(LoginSession & session, const ShopSubtotalRequest & request) {
    // Type, and a value that is shown with the card (-1: none).
    constexpr ShopCard CARDS[] = {{1, -1}, {3, -1}, {2, -1}, {8, -1}, {12, -1}, {13, 250}};
    constexpr u32 CARD_COUNT = 5;
    ShopSubtotalMsg msg = {.transactionId = request.transactionId};
    msg.result = session.Try([&] {  // the first request fails: the client must repeat it
        return std::exchange(session.hasShopPrices, true) ? u32{NET_SUCCESS} : u32{SHOP_PRICES_NOT_READY};
    });
    if (!msg.result) {
        msg.currency = GetCurrency(*session.account);
        msg.amounts = ComputeTotals(*session.account, request.codes, request.counts);
        msg.cards.count = CARD_COUNT;
        std::copy_n(CARDS, CARD_COUNT, msg.cards.items);
    }
    session.Send(msg);
}

// --- purchases

static void GrantProduct(LoginSession & session, const ConstStore & product, u32 count) {
    PeerAccount & account = *session.account;
    for (const StoreAccountFeature & granted :
         product.feature ? StoreGetAccountFeatures(product.feature) : StoreAccountFeatures{})
        if (granted.count) {
            const u32 newCount = account.features[granted.feature] += granted.count * count;
            session.Send(AccountFeatureMsg{.feature = granted.feature, .count = newCount});
        }
    if (product.chapters || product.extras) {
        account.ownedChapters |= product.chapters;
        account.ownedExtras |= product.extras;
        AccountAccessMsg msg = {.accessMask = account.GetAccessMask(), .accessMask2 = account.ownedExtras};
        for (const auto & [feature, owned] : account.GetFeatures())
            if (msg.features.count < std::size(msg.features.items))
                msg.features.items[msg.features.count++] = {feature, owned};
        session.Send(msg);
    }
    session.peer.Accounts().MarkChanged();
}

// Each account saves its last order, so numbers stay unique after a restart.
static u32 CreateOrderNumber(LoginSession & session) {
    constexpr char SAVE_KEY_LAST_ORDER[] = "last order";
    u32 lastOrderNumber = 3'000'000'000;  // real orders have numbers of this size
    for (const PeerAccount & account : session.peer.Accounts().All())
        if (const auto order = account.saveData.find(SAVE_KEY_LAST_ORDER); order != account.saveData.end())
            lastOrderNumber = std::max(lastOrderNumber, static_cast<u32>(std::stoul(order->second)));
    session.account->saveData[SAVE_KEY_LAST_ORDER] = std::to_string(++lastOrderNumber);
    return lastOrderNumber;
}

template <class Request, class Codes, class PaymentCheck>
static void CompletePurchase(LoginSession & session, const Request & request, const Codes & codes,
                             const Codes & counts, const ShopAmounts & amounts,
                             PaymentCheck findPaymentError) {
    ShopPurchaseMsg<Request::ID> msg = {.transactionId = request.transactionId};
    msg.result = session.Try([&]() -> u32 {
        if (!HasShopAccount(*session.account)) return SHOP_NO_ACCOUNT;
        msg.detail = findPaymentError();
        return msg.detail ? u32{SHOP_CARD_REFUSED} : u32{NET_SUCCESS};
    });
    if (!msg.result) {
        msg.currency = GetCurrency(*session.account);
        msg.order = CreateOrderNumber(session);
        msg.amounts = amounts;
        for (u32 i = 0; i < codes.count; ++i)
            if (const ConstStore * product = FindProduct(codes.items[i]))
                GrantProduct(session, *product, counts.items[i]);
        ++session.account->purchases;
    }
    session.Send(msg);
}

static void OnPurchase(LoginSession & session, const ShopPurchaseRequest & request) {
    const ShopAmounts amounts =
        session.account ? ComputeTotals(*session.account, request.codes, request.counts) : ShopAmounts{};
    CompletePurchase(session, request, request.codes, request.counts, amounts, [&] {
        std::string card = DecryptText(session, request.card);
        const bool isValid =
            card.starts_with(VALID_CARD_NUMBER) && card[sizeof(VALID_CARD_NUMBER) - 1] == ':';
        OPENSSL_cleanse(card.data(), card.size());
        return isValid ? 0u : u32{REFUSED_NUMBER};
    });
}

static void OnPhoneQuote(LoginSession & session, const ShopPhoneQuoteRequest & request) {
    ShopPhoneQuoteMsg msg = {.transactionId = request.transactionId};
    msg.result = session.Try([] { return NET_SUCCESS; });
    if (session.account) msg.currency = GetCurrency(*session.account);
    GameCopyText(msg.country, request.isFirstCountry ? u"GB" : u"DE");
    GameCopyText(msg.number, request.isFirstCountry ? u"00000" : u"11111");
    GameCopyText(msg.keyword, u"LANTERN");
    session.Send(msg);
}

static void OnPhonePurchase(LoginSession & session, const ShopPhonePurchaseRequest & request) {
    const MsgArray<u32, 1> codes = {1, {request.code}}, counts = {1, {request.count}};
    // Includes the tax.
    const f32 total = session.account ? ToAmount(SumCents(*session.account, codes, counts)) : 0;
    CompletePurchase(session, request, codes, counts,
                     {.subtotal = total, .discount = 0, .promotion = 0, .tax = 0, .total = total},
                     [&] { return request.phone[0] ? 0u : u32{REFUSED_PHONE}; });
}

static const LoginHandler HANDLERS[] = {
    PeerHandles<OnGetOffer>(),
    PeerHandles<OnOpen>(),
    PeerHandles<OnClose>(),
    PeerHandles<OnCreateAccount>(),
    PeerHandles<OnLinkAccount>(),
    PeerHandles<OnCatalog<ShopCatalogRequest>>(),
    PeerHandles<OnCatalog<ShopGuestCatalogRequest>>(),
    PeerHandles<OnSubtotal>(),
    PeerHandles<OnPurchase>(),
    PeerHandles<OnPhoneQuote>(),
    PeerHandles<OnPhonePurchase>(),
};
const std::span<const LoginHandler> LOGIN_SHOP = HANDLERS;
