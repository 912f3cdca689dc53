// Store requests, and the encryption of payment data.
#include "base/rtl/str.h"
#include "client.h"
#include "qv/net/cli/gcshop.h"
#include <cmath>

static constexpr char16_t CARD[] = u"6543210987654321098", CODE[] = u"4711", PASSWORD[] = u"lantern77";

class RecordingPeer : public TestPeer {  // stores all received messages
public:
    std::vector<PeerMessage> receivedMessages;  // access only on the peer's thread

private:
    void OnMessage(PeerClient & client, const PeerMessage & message) override {
        receivedMessages.push_back(message);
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

static bool ContainsText(const PeerMessage & message, const std::u16string & text) {
    const auto * bytes = reinterpret_cast<const char *>(message.record.data());
    const usize count = message.record.size() * sizeof(u32);
    const auto containsBytes = [&](const char * data, usize size) {
        return std::search(bytes, bytes + count, data, data + size) != bytes + count;
    };
    const std::string narrowText(text.begin(), text.end());
    return containsBytes(reinterpret_cast<const char *>(text.data()), text.size() * sizeof(char16_t)) ||
           containsBytes(narrowText.data(), narrowText.size());
}

TEST(GcShop, CardNumberIsSentSealed) {
    RecordingPeer peer;
    Client client(peer.Address());
    Client::Login();
    Client::WaitForEvent(GC_EVENT_LOGIN);
    Client::Run([] {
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
    const auto refused = Client::WaitForEvent(GC_EVENT_STORE_PURCHASE).As<GcShopPurchased>();
    EXPECT_EQ(refused.result, SHOP_CARD_REFUSED);
    EXPECT_NE(refused.detail, 0u);
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_STORE_OPENED).Result(), NET_WRONG_PASSWORD);
    peer.Run([&] {
        u32 purchases = 0;
        EXPECT_EQ(peer.card, "6543210987654321098:4711");
        for (const PeerMessage & message : peer.receivedMessages) {
            EXPECT_FALSE(ContainsText(message, std::u16string(CARD).substr(0, 8))) << message.id;
            EXPECT_FALSE(ContainsText(message, std::u16string(CARD).substr(10))) << message.id;
            EXPECT_FALSE(ContainsText(message, CODE)) << message.id;
            EXPECT_FALSE(ContainsText(message, PASSWORD)) << message.id;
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
    Client::WaitForEvent(GC_EVENT_LOGIN);
    Client::Run([] {
        EXPECT_EQ(GcGetCampaignMask(), 0u);
        GcShopPayment payment;
        StrCopy(payment.number, u"1234567890123456", ArrayLength(payment.number));
        payment.cart = {.count = 1, .codes = {1}, .counts = {1}};
        GcShopPurchase(payment);
    });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_STORE_PURCHASE).Result(), 0u);
    Client::Run([] {
        EXPECT_EQ(GcGetCampaignMask(), 0x2u);
        EXPECT_EQ(GcGetMatchCampaignMask(), 0x2u);
    });
}

TEST(GcShop, BoughtRenameIsIndependentOfUsedOnes) {
    constexpr u32 RENAME_FEATURE = 89, RENAME_PRODUCT = 38;  // a feature; a product code
    TestPeer peer;
    peer.Run([&] { peer.Player().features[RENAME_FEATURE] = 1; });
    Client client(peer.Address());
    Client::Login();
    Client::WaitForEvent(GC_EVENT_LOGIN);
    Client::Run([] { GcPaidRenameCharacter(u"Hedda Quill", u"Hedda Marlow"); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_PAID_RENAME).Result(), 0u);
    const auto countRemainingRenames = [] {
        u32 remaining = 0;
        Client::Run([&] { remaining = GcGetAccountFeatureCount(RENAME_FEATURE) - GcGetRenamesUsed(); });
        return remaining;
    };
    EXPECT_EQ(countRemainingRenames(), 0u);
    Client::Run([] {
        GcShopPayment payment;
        StrCopy(payment.number, u"1234567890123456", ArrayLength(payment.number));
        payment.cart = {.count = 1, .codes = {RENAME_PRODUCT}, .counts = {1}};
        GcShopPurchase(payment);
    });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_STORE_PURCHASE).Result(), 0u);
    EXPECT_EQ(countRemainingRenames(), 1u);
}

// The client checks table indexes and printed amounts when it receives them.
TEST(GcShop, InvalidRepliesAreFailures) {
    class InvalidReplyPeer : public TestPeer {
    public:
        u32 invalidField = 0;

    private:
        void OnMessage(PeerClient & client, const PeerMessage & message) override {
            const auto * request = message.As<ShopSubtotalRequest>();
            if (!request) return Peer::OnMessage(client, message);
            ShopSubtotalMsg reply = {.transactionId = request->transactionId,
                                     .currency = invalidField == 1 ? SHOP_CURRENCIES : 0};
            if (invalidField == 2) reply.amounts.total = std::nanf("");
            if (invalidField == 3) reply.amounts.tax = HUGE_VALF;
            reply.cards = {3, {{0, -1}, {99, -1}, {2, -1}}};
            client.Send(reply);
        }
    } peer;
    Client client(peer.Address());
    Client::Login();
    Client::WaitForEvent(GC_EVENT_LOGIN);
    for (u32 invalidField = 0; invalidField < 4; ++invalidField) {
        peer.Run([&] { peer.invalidField = invalidField; });
        u32 requestId = 0;
        Client::Run([&] { requestId = GcShopGetSubtotal({.count = 1, .codes = {3}, .counts = {1}}); });
        const auto subtotal = Client::WaitForEvent(GC_EVENT_STORE_SUBTOTAL).As<GcShopSubtotal>();
        EXPECT_EQ(subtotal.request, requestId);
        EXPECT_EQ(subtotal.result, invalidField ? u32{SHOP_INVALID_REPLY} : 0u) << invalidField;
        EXPECT_EQ(subtotal.cardCount, invalidField ? 0u : 1u) << "unknown card types are not offered";
    }
}
