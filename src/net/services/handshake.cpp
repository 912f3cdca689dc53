#include "net/services/handshake.h"
#include "base/crypt/bignum.h"
#include "base/rtl/product.h"
#include "host/system/system.h"
#include "net/const/netresult.h"

// What the session's hash is mixed with, to get from it what both sides need.
enum Purpose : u8 {
    PURPOSE_SEND_TEXT = 0,
    PURPOSE_RECEIVE_TEXT = 1,
    PURPOSE_PROOF = 2,
    PURPOSE_SEND_SEAL = 3,
    PURPOSE_RECEIVE_SEAL = 4,
};

static void Derive(const u8 * session, Purpose purpose, u8 (&digest)[32]) {
    const u32 sizes[] = {HANDSHAKE_SESSION_BYTES, sizeof(purpose)};
    const void * parts[] = {session, &purpose};
    CryptHashBuffers(CRYPT_SHA256, digest, ArrayLength(parts), sizes, parts);
}

static std::unique_ptr<ConnectionCipher> MakeCipher(const u8 * session, Purpose text, Purpose seal) {
    u8 textKey[CIPHER_KEY_BYTES], macKey[CIPHER_KEY_BYTES];
    Derive(session, text, textKey);
    Derive(session, seal, macKey);
    auto cipher = std::make_unique<ConnectionCipher>(textKey, macKey);
    MemWipe(textKey, sizeof(textKey));
    MemWipe(macKey, sizeof(macKey));
    return cipher;
}

Handshake::Handshake(u32 protocol, const RsaKey & serverKey, TArray<u8> * output) : m_serverKey(serverKey) {
    HandshakeHello hello = {
        {HANDSHAKE_HELLO, sizeof(hello) - sizeof(HandshakeHeader)}, protocol, ProductGetBuild(), {}};
    HostRandomBytes(hello.random, sizeof(hello.random));
    m_records.AddArray(reinterpret_cast<const u8 *>(&hello), sizeof(hello));
    output->AddArray(reinterpret_cast<const u8 *>(&hello), sizeof(hello));
    m_begun = m_records.Count();
}

Handshake::~Handshake() { MemWipe(m_session, sizeof(m_session)); }

HandshakeStep Handshake::Fail(u32 error) {
    m_error = error ? error : u32{NET_NO_CONNECTION};
    return HandshakeStep::FAILED;
}

// Takes no more than the record that is awaited: what follows it is not ours.
HandshakeStep Handshake::Receive(u32 bytes, const void * data, u32 * consumed, TArray<u8> * output) {
    const auto * source = static_cast<const u8 *>(data);
    *consumed = 0;
    for (;;) {
        const u32 have = m_records.Count() - m_begun;
        const u8 first = have ? m_records[m_begun] : 0;
        u32 want = m_isEnciphered              ? HANDSHAKE_SESSION_BYTES
                   : !have                     ? 1u
                   : first == HANDSHAKE_OFFER  ? u32{sizeof(HandshakeOffer)}
                   : first == HANDSHAKE_REFUSE ? u32{sizeof(HandshakeRefuse)}
                                               : 0u;
        if (!want) return Fail(NET_NO_CONNECTION);
        if (have == want) {
            if (m_isEnciphered) return OnProof();
            if (first == HANDSHAKE_REFUSE) return Fail(MemLoad<HandshakeRefuse>(&m_records[m_begun]).error);
            const HandshakeStep step = OnOffer(output);
            if (step != HandshakeStep::MORE) return step;
            continue;
        }
        const u32 part = std::min(want - have, bytes - *consumed);
        if (!part) return HandshakeStep::MORE;
        m_records.AddArray(source + *consumed, part);
        *consumed += part;
    }
}

static void StoreNumber(const BigNum & number, u8 * dest, u32 bytes) {  // its lowest bytes, zeros behind them
    u32 all;
    const auto * data = reinterpret_cast<const u8 *>(BigNumGetData(number, &all));
    MemZero(dest, bytes);
    MemCopy(dest, data, std::min(all, bytes));
}

static bool IsSmall(const BigNum & number) {
    return number.limbs.IsEmpty() || (number.limbs.Count() == 1 && number.limbs[0] == 1);
}

// Numbers that would give the shared one away, or that cannot be computed with.
static bool IsSound(const HandshakeOffer & offer, const BigNum & prime, const BigNum & theirs) {
    const bool isFull = offer.prime[HANDSHAKE_PRIME_BYTES - 1] & 0x80 && offer.prime[0] & 1;
    if (!isFull || offer.generator < 2 || IsSmall(theirs)) return false;
    BigNum last;  // the prime is odd: one less is the same without its lowest bit
    BigNumCopy(&last, prime);
    last.limbs[0] &= ~1u;
    return BigNumCompare(theirs, last) < 0;
}

HandshakeStep Handshake::OnOffer(TArray<u8> * output) {
    const auto offer = MemLoad<HandshakeOffer>(&m_records[m_begun]);
    BigNum prime, theirs, generator;
    BigNumFromBytes(&prime, sizeof(offer.prime), offer.prime);
    BigNumFromBytes(&theirs, sizeof(offer.publicValue), offer.publicValue);
    BigNumSetValue(&generator, offer.generator);
    if (offer.header.bytes != sizeof(offer) - sizeof(HandshakeHeader) || !IsSound(offer, prime, theirs))
        return Fail(NET_NO_CONNECTION);

    u8 seedBytes[20];
    BigNum seed, exponent, ours, shared;
    HostRandomBytes(seedBytes, sizeof(seedBytes));
    BigNumFromBytes(&seed, sizeof(seedBytes), seedBytes);
    BigNumRandom(&exponent, 8 * HANDSHAKE_PRIME_BYTES, &seed);
    BigNumModExp(&ours, generator, exponent, prime);
    BigNumModExp(&shared, theirs, exponent, prime);

    u8 secret[HANDSHAKE_SECRET_BYTES], sharedBytes[HANDSHAKE_SHARED_BYTES];
    HandshakeAnswer answer = {{HANDSHAKE_ANSWER, sizeof(answer) - sizeof(HandshakeHeader)}, {}, {}};
    HostRandomBytes(secret, sizeof(secret));
    StoreNumber(ours, answer.publicValue, sizeof(answer.publicValue));
    StoreNumber(shared, sharedBytes, sizeof(sharedBytes));
    SealBlock(m_serverKey, 0, "", sizeof(secret), secret, answer.seal);
    m_records.AddArray(reinterpret_cast<const u8 *>(&answer), sizeof(answer));
    output->AddArray(reinterpret_cast<const u8 *>(&answer), sizeof(answer));

    MakeKeys(sharedBytes, secret);
    MemWipe(secret, sizeof(secret));
    MemWipe(sharedBytes, sizeof(sharedBytes));
    MemWipe(seedBytes, sizeof(seedBytes));
    MemWipe(exponent.limbs.Data(), usize{exponent.limbs.Count()} * sizeof(u32));
    m_begun = m_records.Count();
    m_isEnciphered = true;
    return HandshakeStep::MORE;
}

void Handshake::MakeKeys(const u8 * shared, const u8 * secret) {
    const u32 sizes[] = {m_records.Count(), HANDSHAKE_SHARED_BYTES, HANDSHAKE_SECRET_BYTES};
    const void * parts[] = {m_records.Data(), shared, secret};
    CryptHashBuffers(CRYPT_SHA256, m_session, ArrayLength(parts), sizes, parts);
    m_sender = MakeCipher(m_session, PURPOSE_SEND_TEXT, PURPOSE_SEND_SEAL);
    m_receiver = MakeCipher(m_session, PURPOSE_RECEIVE_TEXT, PURPOSE_RECEIVE_SEAL);
}

HandshakeStep Handshake::OnProof() {
    u8 expected[32];
    TArray<u8> found;
    Derive(m_session, PURPOSE_PROOF, expected);
    m_receiver->Process(sizeof(expected), &m_records[m_begun], &found);
    return MemCmp(expected, found.Data(), sizeof(expected)) ? Fail(NET_NO_CONNECTION) : HandshakeStep::DONE;
}
