// The shop. It sells to made-up cards alone, keeps none of them, and calls nobody.
//
// "player" has an account to pay with; everybody else makes one, or links one by the password "sandbox". One card is good:
// 1234567890123456, with any code. What is bought belongs to the game account at once.
#include "net/const/shopmsg.h"
#include "qv/const/conststore.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"
#include <algorithm>
#include <bit>
#include <openssl/crypto.h>

static constexpr char GOOD_CARD[] = "1234567890123456";
static constexpr u32 NO_TERRITORY_OF_ITS_OWN = 0;  // currencies: all prices side by side

enum Refusal : u32 {  // why a card is refused; the client has a sentence for each
    REFUSED_NUMBER = 1002,
    REFUSED_PHONE = 1003,
};

static std::string Unseal(const LoginSession & session, const MsgArray<u8, SEALED_BYTES> & sealed) {
    std::vector<u8> data;
    session.peer.ServerKey().Open(session.client.wire.Session(), sealed.items, sealed.count, &data);
    const std::string text(data.begin(), data.end());
    OPENSSL_cleanse(data.data(), data.size());
    return text;
}

static constexpr char PAYS[] = "pays";  // a block of an account that has another one in the shop
static bool HasShopAccount(const PeerAccount & account) {
    return account.saveData.contains(PAYS) || account.name == "player@sandbox.invalid";
}

// --- what things cost, in cents

static u32 CurrencyOf(const PeerAccount & account) {
    constexpr u32 CURRENCIES[] = {1, NO_TERRITORY_OF_ITS_OWN, 2};
    return account.territory < std::size(CURRENCIES) ? CURRENCIES[account.territory]
                                                     : NO_TERRITORY_OF_ITS_OWN;
}

static const ConstStore * FindRule(u32 code) {
    for (u32 product = 0; product < STORE_ENTRIES; ++product)
        if (const ConstStore & rule = ConstStoreGet(product); rule.code == code && rule.isForSale)
            return &rule;
    return nullptr;
}

static u32 CentsOf(const ConstStore & rule) {
    constexpr u32 CODE_ROOM = 3, CODE_PANE = 65;
    if (rule.code == CODE_ROOM) return 749;  // these two are cheaper today
    if (rule.code == CODE_PANE) return 499;
    if (rule.chapters) return std::popcount(rule.chapters) > 1 ? 5999 : 3999;
    return rule.extras ? 2999 : 999;
}

static ShopPrices PricesOf(const ConstStore & rule) {
    constexpr u32 FACTORS[SHOP_CURRENCIES] = {100, 110, 100, 85};  // hundredths
    ShopPrices prices;
    for (u32 i = 0; i < SHOP_CURRENCIES; ++i)
        prices.amounts[i] = static_cast<f32>(i == 2 ? CentsOf(rule) : CentsOf(rule) * FACTORS[i] / 100) / 100;
    return prices;
}

static f32 Money(u32 cents) { return static_cast<f32>(cents) / 100; }

template <class Codes>
static u32 Sum(const PeerAccount & account, const Codes & codes, const Codes & counts) {
    const u32 currency = CurrencyOf(account), column = currency ? currency : 2;
    u32 cents = 0;
    for (u32 i = 0; i < codes.count; ++i)
        if (const ConstStore * rule = FindRule(codes.items[i]))
            cents += static_cast<u32>(PricesOf(*rule).amounts[column] * 100 + 0.5f) *
                     std::min(counts.items[i], 99u);
    return cents;
}
template <class Codes>
static ShopAmounts Total(const PeerAccount & account, const Codes & codes, const Codes & counts) {
    constexpr u32 TAX = 19, MANY = 10000, DISCOUNT = 5;  // hundredths; more than that is cheaper
    const u32 cents = Sum(account, codes, counts);
    const u32 discount = cents > MANY ? cents * DISCOUNT / 100 : 0, net = cents - discount;
    const u32 tax = net * TAX / 100;
    return {Money(cents), Money(discount), 0, Money(tax), Money(net + tax)};
}

// --- the shop and its account

// Refused, because the character selection would advertise a web page that does not exist. The client then shows no
// advertisement, and no error.
static void OnOffer(LoginSession & session, const ShopOfferRequest & ask) {
    session.Send(ShopOfferMsg{.transactionId = ask.transactionId,
                              .result = session.Try([] { return SHOP_UNAVAILABLE; })});
}

template <class Ask, class Act>
static void Answer(LoginSession & session, const Ask & ask, Act act) {
    session.Send(ShopAccountMsg<Ask::ID>{.transactionId = ask.transactionId, .result = session.Try(act)});
}

static void OnOpen(LoginSession & session, const ShopOpenRequest & ask) {
    Answer(session, ask, [&] { return HasShopAccount(*session.account) ? 0u : u32{SHOP_NO_ACCOUNT}; });
}

static void OnClose(LoginSession & session, const ShopCloseRequest & ask) {
    session.Done(ask, [] { return NET_SUCCESS; });
}

static void OnCreateAccount(LoginSession & session, const ShopCreateAccountRequest & ask) {
    Answer(session, ask, [&]() -> u32 {
        constexpr usize LEAST = 8;
        std::string password = Unseal(session, ask.password);
        const bool isGood = password.size() >= LEAST && ask.login[0] && ask.city[0] && ask.email[0];
        OPENSSL_cleanse(password.data(), password.size());
        if (isGood) session.account->saveData[PAYS] = "1";
        return isGood ? u32{NET_SUCCESS} : u32{NET_NAME_INCOMPLETE};
    });
}

static void OnLinkAccount(LoginSession & session, const ShopLinkAccountRequest & ask) {
    Answer(session, ask, [&]() -> u32 {
        const bool isRight = ask.login[0] && Unseal(session, ask.password) == "sandbox";
        if (isRight) session.account->saveData[PAYS] = "1";
        return isRight ? NET_SUCCESS : NET_WRONG_PASSWORD;
    });
}

template <class Ask>
static void OnCatalog(LoginSession & session, const Ask & ask) {
    ShopCatalogMsg<Ask::ID> tell = {.transactionId = ask.transactionId};
    tell.result = session.Try([] { return NET_SUCCESS; });
    for (u32 code = 0; code < SHOP_ITEMS && !tell.result; ++code) {
        const ConstStore * rule = FindRule(code);
        if (!rule) continue;
        tell.codes.items[tell.codes.count++] = code;
        for (auto * prices : {&tell.prices, &tell.phoneSecond, &tell.phoneThird})
            prices->items[prices->count++] = PricesOf(*rule);
    }
    if (session.account) tell.currency = CurrencyOf(*session.account);
    session.Send(tell);
}

static void OnSubtotal(LoginSession & session, const ShopSubtotalRequest & ask) {
    constexpr ShopCard CARDS[] = {{1, -1}, {3, -1}, {2, -1}, {8, -1}, {12, -1}, {13, 250}};
    constexpr u32 WITHOUT_CREDIT = 5;
    ShopSubtotalMsg tell = {.transactionId = ask.transactionId};
    tell.result = session.Try([&] {  // the first one takes a moment
        return std::exchange(session.hasShopPrices, true) ? u32{NET_SUCCESS} : u32{SHOP_PRICES_NOT_READY};
    });
    if (!tell.result) {
        tell.currency = CurrencyOf(*session.account);
        tell.amounts = Total(*session.account, ask.codes, ask.counts);
        tell.cards.count = WITHOUT_CREDIT;
        std::copy_n(CARDS, WITHOUT_CREDIT, tell.cards.items);
    }
    session.Send(tell);
}

// --- buying

static void Grant(LoginSession & session, const ConstStore & rule, u32 count) {
    PeerAccount & account = *session.account;
    for (const StoreAccountFeature & gain :
         rule.feature ? StoreGetAccountFeatures(rule.feature) : StoreAccountFeatures{})
        if (gain.count) {
            const u32 now = account.features[gain.feature] += gain.count * count;
            session.Send(AccountFeatureMsg{.feature = gain.feature, .count = now});
        }
    if (rule.chapters || rule.extras) {
        account.access |= rule.chapters;
        account.access2 |= rule.extras;
        AccountAccessMsg tell = {.accessMask = account.AccessMask(), .accessMask2 = account.access2};
        for (const auto & [feature, owned] : account.Features())
            if (tell.features.count < std::size(tell.features.items))
                tell.features.items[tell.features.count++] = {feature, owned};
        session.Send(tell);
    }
    session.peer.Accounts().Changed();
}

// No two orders have one number, also after these servers have ended: each account remembers its last one.
static u32 NewOrder(LoginSession & session) {
    constexpr char BLOCK[] = "last order";
    u32 last = 3'000'000'000;  // numbers of that size are real
    for (const PeerAccount & account : session.peer.Accounts().All())
        if (const auto order = account.saveData.find(BLOCK); order != account.saveData.end())
            last = std::max(last, static_cast<u32>(std::stoul(order->second)));
    session.account->saveData[BLOCK] = std::to_string(++last);
    return last;
}

template <class Ask, class Codes, class Check>
static void Sell(LoginSession & session, const Ask & ask, const Codes & codes, const Codes & counts,
                 const ShopAmounts & amounts, Check check) {
    ShopPurchaseMsg<Ask::ID> tell = {.transactionId = ask.transactionId};
    tell.result = session.Try([&]() -> u32 {
        if (!HasShopAccount(*session.account)) return SHOP_NO_ACCOUNT;
        tell.detail = check();
        return tell.detail ? u32{SHOP_CARD_REFUSED} : u32{NET_SUCCESS};
    });
    if (!tell.result) {
        tell.currency = CurrencyOf(*session.account);
        tell.order = NewOrder(session);
        tell.amounts = amounts;
        for (u32 i = 0; i < codes.count; ++i)
            if (const ConstStore * rule = FindRule(codes.items[i])) Grant(session, *rule, counts.items[i]);
        ++session.account->purchases;
    }
    session.Send(tell);
}

static void OnPurchase(LoginSession & session, const ShopPurchaseRequest & ask) {
    const ShopAmounts amounts =
        session.account ? Total(*session.account, ask.codes, ask.counts) : ShopAmounts{};
    Sell(session, ask, ask.codes, ask.counts, amounts, [&] {
        std::string card = Unseal(session, ask.card);
        const bool isGood = card.starts_with(GOOD_CARD) && card[sizeof(GOOD_CARD) - 1] == ':';
        OPENSSL_cleanse(card.data(), card.size());
        return isGood ? 0u : u32{REFUSED_NUMBER};
    });
}

static void OnPhoneQuote(LoginSession & session, const ShopPhoneQuoteRequest & ask) {
    ShopPhoneQuoteMsg tell = {.transactionId = ask.transactionId};
    tell.result = session.Try([] { return NET_SUCCESS; });
    if (session.account) tell.currency = CurrencyOf(*session.account);
    GameCopyText(tell.country, ask.isFirstCountry ? u"GB" : u"DE");
    GameCopyText(tell.number, ask.isFirstCountry ? u"00000" : u"11111");
    GameCopyText(tell.keyword, u"LANTERN");
    session.Send(tell);
}

static void OnPhonePurchase(LoginSession & session, const ShopPhonePurchaseRequest & ask) {
    const MsgArray<u32, 1> code = {1, {ask.code}}, count = {1, {ask.count}};
    const f32 shown = session.account ? Money(Sum(*session.account, code, count)) : 0;  // all is in it
    Sell(session, ask, code, count, {shown, 0, 0, 0, shown},
         [&] { return ask.phone[0] ? 0u : u32{REFUSED_PHONE}; });
}

static const LoginHandler HANDLERS[] = {
    PeerHandles<OnOffer>(),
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
