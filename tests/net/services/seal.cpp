// Seals, signatures and the handshake, tested with the server's implementation, which uses libcrypto.
#include "net/services/seal.h"
#include "base/rtl/product.h"
#include "net/const/netresult.h"
#include "net/services/handshake.h"
#include "sandbox/peer/peerwire.h"
#include "testlib/fuzz.h"
#include <algorithm>
#include <optional>

using Bytes = std::vector<u8>;

static const PeerKey & ServerKey() {
    static const PeerKey key;
    return key;
}
static RsaKey PublicKey(const PeerKey & key = ServerKey()) {
    RsaKey result;
    EXPECT_TRUE(RsaKeyFromText(&result, key.GetPublicKeyText().c_str()));
    return result;
}

TEST(Seal, OpensOnlyWithPrivateKeyAndLabel) {
    const RsaKey key = PublicKey();
    TestRandom random;
    for (u32 i = 0; i < 300; ++i) {
        Bytes data(random.Below(2 * SEAL_MAX_BYTES + 1)), label(random.Below(40)), opened;
        random.Fill(data.data(), data.size());
        if (!data.empty()) data[0] = 0;  // leading zeros must not be lost
        random.Fill(label.data(), label.size());
        TArray<u8> blocks;
        SealBytes(key, static_cast<u32>(label.size()), label.data(), static_cast<u32>(data.size()),
                  data.data(), &blocks);
        ASSERT_EQ(blocks.Count(), data.size() > SEAL_MAX_BYTES ? 2 * RSA_BYTES : RSA_BYTES);
        ASSERT_TRUE(ServerKey().Decrypt(label, blocks.Data(), blocks.Count(), &opened)) << i;
        ASSERT_EQ(opened, data);
        label.push_back('x');
        ASSERT_FALSE(ServerKey().Decrypt(label, blocks.Data(), blocks.Count(), &opened));
    }
}

TEST(Seal, SignatureIsInvalidForOtherData) {
    const RsaKey key = PublicKey();
    TestRandom random;
    for (u32 i = 0; i < 100; ++i) {
        Bytes data(random.Below(1000));
        random.Fill(data.data(), data.size());
        u8 digest[32], signature[RSA_BYTES];
        const Bytes hash = PeerSha256(data), signedBlock = ServerKey().Sign(data);
        std::copy(hash.begin(), hash.end(), digest);
        std::copy(signedBlock.begin(), signedBlock.end(), signature);
        ASSERT_TRUE(SignatureIsValid(key, digest, signature));
        u8 & changed = random.OneIn(2) ? digest[random.Below(32)] : signature[random.Below(RSA_BYTES)];
        changed ^= static_cast<u8>(1 << random.Below(8));
        ASSERT_FALSE(SignatureIsValid(key, digest, signature));
    }
}

TEST(Seal, InvalidKeyTextsAreRejected) {
    RsaKey key;
    std::u16string text = ServerKey().GetPublicKeyText();
    EXPECT_TRUE(RsaKeyFromText(&key, text.c_str()));
    for (const auto & [at, digit] :
         {std::pair<usize, char16_t>{0, u'7'}, {511, u'2'}, {100, u'g'}, {511, 0}}) {
        std::u16string changed = text;
        changed[at] = digit;
        EXPECT_FALSE(RsaKeyFromText(&key, changed.c_str())) << at;
    }
    EXPECT_FALSE(RsaKeyFromText(&key, u""));
    EXPECT_FALSE(RsaKeyFromText(&key, (text + u"0").c_str()));
}

// --- the handshake ---

// Connects a client and a server through an attacker, who may change one byte.
struct AttackedConnection {
    explicit AttackedConnection(const PeerKey & key = ServerKey()) : server(key, table) {}

    bool Run(const RsaKey & trusted, usize changedByte = ~usize{0}, usize maxBytes = ~usize{0}) {
        TArray<u8> output;
        client.emplace(3, trusted, &output);
        HandshakeStep step = HandshakeStep::NEEDS_DATA;
        Bytes answer;
        while (output.Count() && step == HandshakeStep::NEEDS_DATA) {
            Bytes request(output.begin(), output.end());
            output.Clear();
            FlipByte(&request, changedByte);
            if (!server.Receive(request.data(), request.size())) return false;
            answer = server.TakeOutput();
            FlipByte(&answer, changedByte);
            for (usize at = 0; at < answer.size() && step == HandshakeStep::NEEDS_DATA;) {
                u32 consumed = 0;
                const u32 bytes = static_cast<u32>(std::min(maxBytes, answer.size() - at));
                step = client->Receive(bytes, &answer[at], &consumed, &output);
                at += consumed;
                if (step == HandshakeStep::NEEDS_DATA) EXPECT_EQ(consumed, bytes);
            }
        }
        return step == HandshakeStep::DONE;
    }
    void FlipByte(Bytes * data, usize changedByte) {
        const usize at = changedByte - byteCount;
        if (at < data->size()) (*data)[at] ^= 1;
        byteCount += data->size();
    }

    PeerMessageTable table;
    PeerWire server;
    std::optional<Handshake> client;
    usize byteCount = 0;
};

TEST(Handshake, ClientAndServerDeriveSameKeys) {
    const RsaKey trusted = PublicKey();
    for (u32 i = 0; i < 300; ++i) {  // often enough for numbers that begin or end with zeros
        AttackedConnection connection;
        ASSERT_TRUE(connection.Run(trusted, ~usize{0}, i % 3 ? ~usize{0} : 1 + i % 50)) << i;
        EXPECT_EQ(connection.server.Protocol(), 3u);
        EXPECT_EQ(Bytes(connection.client->GetSessionSecret(), connection.client->GetSessionSecret() + 32),
                  connection.server.SessionId());

        const auto receiver = connection.client->TakeReceiver();
        const Bytes sentBytes = {'h', 'e', 'l', 'l', 'o'};
        TArray<u8> received;
        connection.server.SendEncoded(sentBytes);
        const Bytes wire = connection.server.TakeOutput();
        EXPECT_TRUE(receiver->Decrypt(static_cast<u32>(wire.size()), wire.data(), &received));
        EXPECT_EQ(Bytes(received.begin(), received.end()), sentBytes);
    }
}

struct NumberMsg {
    MSG_ID(40);
    MSG_U32(value);
};

// An attacker changes, drops, repeats or reorders records. The receiver must accept none from there on.
TEST(Handshake, ManipulatedRecordsAreRejected) {
    enum Attack {
        NOTHING,
        FLIP,
        DROP,
        REPEAT,
        SWAP,
        ATTACKS
    };
    const RsaKey trusted = PublicKey();
    TestRandom random;
    for (u32 i = 0; i < 300; ++i) {
        const Attack attack = static_cast<Attack>(i % ATTACKS);
        const bool isFromClient = random.OneIn(2);
        AttackedConnection connection;
        connection.table.Add<NumberMsg>();
        ASSERT_TRUE(connection.Run(trusted));
        const auto sender = connection.client->TakeSender(), receiver = connection.client->TakeReceiver();
        std::vector<Bytes> records;
        for (u32 value = 0; value < 4; ++value) {
            const Bytes plain = {40, 0, static_cast<u8>(value), 0, 0, 0};
            TArray<u8> sealed;
            if (isFromClient) sender->Encrypt(static_cast<u32>(plain.size()), plain.data(), &sealed);
            if (!isFromClient) connection.server.SendEncoded(plain);
            records.push_back(isFromClient ? Bytes(sealed.begin(), sealed.end())
                                           : connection.server.TakeOutput());
        }
        const u32 at = random.Below(3);
        if (attack == FLIP) records[at][random.Below(16)] ^= static_cast<u8>(1 << random.Below(8));
        if (attack == DROP) records.erase(records.begin() + at);
        if (attack == REPEAT) records.insert(records.begin() + at, records[at]);
        if (attack == SWAP) std::swap(records[at], records[at + 1]);
        bool isIntact = true;
        TArray<u8> received;
        for (const Bytes & record : records)
            isIntact = isIntact && (isFromClient ? connection.server.Receive(record.data(), record.size())
                                                 : receiver->Decrypt(static_cast<u32>(record.size()),
                                                                     record.data(), &received));
        u32 count = received.Count() / 6;
        for (PeerMessage message; connection.server.NextMessage(&message); ++count)
            EXPECT_EQ(message.As<NumberMsg>()->value, count);
        for (u32 value = 0; !isFromClient && value < count; ++value)
            EXPECT_EQ(received[6 * value + 2], value);
        EXPECT_EQ(isIntact && count == 4, attack == NOTHING) << attack;
        EXPECT_LE(count, attack ? at + (attack == REPEAT) : 4) << attack;
    }
}

TEST(Handshake, ManInTheMiddleIsDetected) {
    const RsaKey trusted = PublicKey();
    AttackedConnection unchanged;
    ASSERT_TRUE(unchanged.Run(trusted));
    for (usize changed = 0; changed < unchanged.byteCount; ++changed) {
        AttackedConnection connection;
        EXPECT_FALSE(connection.Run(trusted, changed)) << changed;
    }
    const PeerKey otherKey;
    AttackedConnection impostor(otherKey);
    EXPECT_FALSE(impostor.Run(trusted));
}

TEST(Handshake, WeakKeyExchangeValuesAreRejected) {
    const auto acceptsOffer = [](const std::function<void(HandshakeOffer *)> & change) {
        PeerMessageTable table;
        PeerWire server(ServerKey(), table);
        TArray<u8> output;
        Handshake client(3, PublicKey(), &output);
        server.Receive(output.Data(), output.Count());
        Bytes data = server.TakeOutput();
        output.Clear();
        change(reinterpret_cast<HandshakeOffer *>(data.data()));
        u32 consumed;
        return client.Receive(static_cast<u32>(data.size()), data.data(), &consumed, &output) ==
                   HandshakeStep::NEEDS_DATA &&
               output.Count();
    };
    EXPECT_TRUE(acceptsOffer([](auto *) {}));
    EXPECT_FALSE(acceptsOffer([](auto * offer) { offer->prime[0] ^= 1; }));
    EXPECT_FALSE(acceptsOffer([](auto * offer) { offer->prime[HANDSHAKE_PRIME_BYTES - 1] &= 0x7F; }));
    EXPECT_FALSE(acceptsOffer([](auto * offer) { offer->generator = 1; }));
    EXPECT_FALSE(acceptsOffer([](auto * offer) { offer->header.bytes = 3; }));
}

// Some public values make the shared secret predictable. Both sides must reject them.
TEST(Handshake, PredictablePublicValuesAreRejected) {
    enum {
        ZERO,
        ONE,
        TWO,  // unusual, but valid
        PRIME_MINUS_ONE,
        PRIME,
        VALUES
    };
    const RsaKey trusted = PublicKey();
    for (int value = 0; value < VALUES; ++value) {
        PeerMessageTable table;
        PeerWire server(ServerKey(), table);
        TArray<u8> hello, answer, ignored;
        Handshake client(3, trusted, &hello);
        ASSERT_TRUE(server.Receive(hello.Data(), hello.Count()));
        const Bytes offer = server.TakeOutput();
        Bytes number(HANDSHAKE_PRIME_BYTES);
        number[0] = static_cast<u8>(value);
        if (value >= PRIME_MINUS_ONE) {
            std::copy_n(&offer[offsetof(HandshakeOffer, prime)], number.size(), number.begin());
            if (value == PRIME_MINUS_ONE) number[0] ^= 1;
        }

        Bytes changedOffer = offer;
        std::copy(number.begin(), number.end(), &changedOffer[offsetof(HandshakeOffer, publicValue)]);
        Handshake otherClient(3, trusted, &ignored);
        u32 used;
        otherClient.Receive(static_cast<u32>(offer.size()), changedOffer.data(), &used, &ignored);
        EXPECT_EQ(otherClient.GetError() == 0, value == TWO) << value;

        client.Receive(static_cast<u32>(offer.size()), offer.data(), &used, &answer);
        ASSERT_EQ(answer.Count(), sizeof(HandshakeAnswer));
        MemCopy(&answer[offsetof(HandshakeAnswer, publicValue)], number.data(), number.size());
        EXPECT_EQ(server.Receive(answer.Data(), answer.Count()), value == TWO) << value;
    }
}

TEST(Handshake, RefusalReportsErrorCode) {
    PeerMessageTable table;
    PeerWire server(ServerKey(), table);
    TArray<u8> output;
    Handshake client(3, PublicKey(), &output);
    server.Refuse(NET_WRONG_TERRITORY);
    const Bytes data = server.TakeOutput();
    u32 used;
    EXPECT_EQ(client.Receive(static_cast<u32>(data.size()), data.data(), &used, &output),
              HandshakeStep::FAILED);
    EXPECT_EQ(client.GetError(), NET_WRONG_TERRITORY);
}

TEST(Handshake, OutdatedClientIsRefused) {
    for (const u32 build : {ProductGetBuild() - 1, ProductGetBuild(), ProductGetBuild() + 1}) {
        PeerMessageTable table;
        PeerWire server(ServerKey(), table);
        TArray<u8> output;
        Handshake client(3, PublicKey(), &output);
        MemStore(output.Data() + offsetof(HandshakeHello, build), build);
        ASSERT_TRUE(server.Receive(output.Data(), output.Count()));
        const Bytes data = server.TakeOutput();
        u32 used;
        client.Receive(static_cast<u32>(data.size()), data.data(), &used, &output);
        EXPECT_EQ(client.GetError(), build < ProductGetBuild() ? u32{NET_CLIENT_OUTDATED} : 0u);
    }
}

// A valid offer with some changed bytes, followed by random data.
FUZZ_TARGET(Handshake) {
    static const RsaKey trusted = PublicKey();
    static const Bytes offer = [] {
        PeerMessageTable table;
        PeerWire server(ServerKey(), table);
        TArray<u8> output;
        Handshake client(3, trusted, &output);
        server.Receive(output.Data(), output.Count());
        return server.TakeOutput();
    }();
    const u8 * const end = data + bytes;
    Bytes answer = offer;
    for (u32 changes = bytes ? *data++ % 8 : 0; changes && end - data >= 3; --changes, data += 3)
        answer[MemLoad<u16>(data) % answer.size()] = data[2];
    answer.insert(answer.end(), data, end);
    TArray<u8> output;
    Handshake client(3, trusted, &output);
    u32 used;
    client.Receive(static_cast<u32>(answer.size()), answer.data(), &used, &output);
}
