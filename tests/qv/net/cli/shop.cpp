// What the store is asked, and what travels of a player's card.
#include "base/rtl/str.h"
#include "client.h"
#include "qv/net/cli/gcshop.h"
#include <cmath>

static constexpr char16_t CARD[] = u"6543210987654321098", CODE[] = u"4711", PASSWORD[] = u"lantern77";

class WatchingPeer : public TestPeer {  // keeps what it was sent
public:
    std::vector<PeerMessage> seen;  // belongs to its thread

private:
    void OnMessage(PeerClient & client, const PeerMessage & message) override {
        seen.push_back(message);
        if (const auto * purchase = message.As<ShopPurchaseRequest>()) {
            std::vector<u8> data;
            ServerKey().Decrypt(client.wire.SessionId(), purchase->card.items, purchase->card.count, &data);
            card.assign(data.begin(), data.end());
        }
        Peer::OnMessage(client, message);
    }

public:
    std::string card;
};

static bool Holds(const PeerMessage & message, const std::u16string & text) {
    const auto * bytes = reinterpret_cast<const char *>(message.record.data());
    const usize count = message.record.size() * sizeof(u32);
    const auto has = [&](const char * data, usize size) {
        return std::search(bytes, bytes + count, data, data + size) != bytes + count;
    };
    const std::string narrow(text.begin(), text.end());
    return has(reinterpret_cast<const char *>(text.data()), text.size() * sizeof(char16_t)) ||
           has(narrow.data(), narrow.size());
}

TEST(GcShop, CardNumberIsSentSealed) {
    WatchingPeer peer;
    Client client(peer.Address());
    Client::Login();
    Client::Next(GC_EVENT_LOGIN);
    Client::Do([] {
        GcShopPayment payment;
        StrCopy(payment.number, CARD, ArrayLength(payment.number));
        StrCopy(payment.securityCode, CODE, ArrayLength(payment.securityCode));
        StrCopy(payment.city, u"A town of twenty-eight chars", ArrayLength(payment.city));
        payment.cart = {.count = 1, .codes = {3}, .counts = {2}};
        GcShopPurchase(payment);
        GcShopLogin login;
        StrCopy(login.login, u"mira7", ArrayLength(login.login));
        StrCopy(login.password, PASSWORD, ArrayLength(login.password));
        GcShopLinkAccount(login);
    });
    const auto refused = Client::Next(GC_EVENT_STORE_PURCHASE).As<GcShopPurchased>();
    EXPECT_EQ(refused.result, SHOP_CARD_REFUSED);
    EXPECT_NE(refused.detail, 0u);
    EXPECT_EQ(Client::Next(GC_EVENT_STORE_OPENED).Result(), NET_WRONG_PASSWORD);
    peer.Run([&] {
        u32 purchases = 0;
        EXPECT_EQ(peer.card, "6543210987654321098:4711");
        for (const PeerMessage & message : peer.seen) {
            EXPECT_FALSE(Holds(message, std::u16string(CARD).substr(0, 8))) << message.id;
            EXPECT_FALSE(Holds(message, std::u16string(CARD).substr(10))) << message.id;
            EXPECT_FALSE(Holds(message, CODE)) << message.id;
            EXPECT_FALSE(Holds(message, PASSWORD)) << message.id;
            const auto * purchase = message.As<ShopPurchaseRequest>();
            if (!purchase) continue;
            ++purchases;
            EXPECT_EQ(std::u16string(purchase->lastDigits), u"1098");
            EXPECT_EQ(std::u16string(purchase->city), u"A town of twenty-eight chars");
        }
        EXPECT_EQ(purchases, 1u);
    });
}

TEST(GcShop, FirstCampaignUnlocksOnlyItself) {
    TestPeer peer;
    peer.Run([&] { peer.Player().ownedChapters = peer.Player().ownedExtras = 0; });
    Client client(peer.Address());
    Client::Login();
    Client::Next(GC_EVENT_LOGIN);
    Client::Do([] {
        EXPECT_EQ(GcGetCampaigns(), 0u);
        GcShopPayment payment;
        StrCopy(payment.number, u"1234567890123456", ArrayLength(payment.number));
        payment.cart = {.count = 1, .codes = {1}, .counts = {1}};
        GcShopPurchase(payment);
    });
    EXPECT_EQ(Client::Next(GC_EVENT_STORE_PURCHASE).Result(), 0u);
    Client::Do([] {
        EXPECT_EQ(GcGetCampaigns(), 0x2u);
        EXPECT_EQ(GcGetMatchCampaigns(), 0x2u);
    });
}

TEST(GcShop, BoughtRenameIsIndependentOfUsedOnes) {
    constexpr u32 NAMES = 89, NEW_NAME = 38;  // a feature, a product's code
    TestPeer peer;
    peer.Run([&] { peer.Player().features[NAMES] = 1; });
    Client client(peer.Address());
    Client::Login();
    Client::Next(GC_EVENT_LOGIN);
    Client::Do([] { GcPaidRenameCharacter(u"Hedda Quill", u"Hedda Marlow"); });
    EXPECT_EQ(Client::Next(GC_EVENT_PAID_RENAME).Result(), 0u);
    const auto left = [] {
        u32 names = 0;
        Client::Do([&] { names = GcGetAccountFeatureCount(NAMES) - GcGetRenamesUsed(); });
        return names;
    };
    EXPECT_EQ(left(), 0u);
    Client::Do([] {
        GcShopPayment payment;
        StrCopy(payment.number, u"1234567890123456", ArrayLength(payment.number));
        payment.cart = {.count = 1, .codes = {NEW_NAME}, .counts = {1}};
        GcShopPurchase(payment);
    });
    EXPECT_EQ(Client::Next(GC_EVENT_STORE_PURCHASE).Result(), 0u);
    EXPECT_EQ(left(), 1u);
}

// Numbers that index tables, and amounts that are printed, are tested when they come.
TEST(GcShop, InvalidRepliesAreFailures) {
    class Liar : public TestPeer {
    public:
        u32 lie = 0;

    private:
        void OnMessage(PeerClient & client, const PeerMessage & message) override {
            const auto * ask = message.As<ShopSubtotalRequest>();
            if (!ask) return Peer::OnMessage(client, message);
            ShopSubtotalMsg tell = {.transactionId = ask->transactionId,
                                    .currency = lie == 1 ? SHOP_CURRENCIES : 0};
            if (lie == 2) tell.amounts.total = std::nanf("");
            if (lie == 3) tell.amounts.tax = HUGE_VALF;
            tell.cards = {3, {{0, -1}, {99, -1}, {2, -1}}};
            client.Send(tell);
        }
    } peer;
    Client client(peer.Address());
    Client::Login();
    Client::Next(GC_EVENT_LOGIN);
    for (u32 lie = 0; lie < 4; ++lie) {
        peer.Run([&] { peer.lie = lie; });
        u32 request = 0;
        Client::Do([&] { request = GcShopGetSubtotal({.count = 1, .codes = {3}, .counts = {1}}); });
        const auto subtotal = Client::Next(GC_EVENT_STORE_SUBTOTAL).As<GcShopSubtotal>();
        EXPECT_EQ(subtotal.request, request);
        EXPECT_EQ(subtotal.result, lie ? u32{SHOP_INVALID_REPLY} : 0u) << lie;
        EXPECT_EQ(subtotal.cardCount, lie ? 0u : 1u) << "cards that nobody knows are not offered";
    }
}
