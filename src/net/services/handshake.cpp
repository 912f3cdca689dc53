#include "net/services/handshake.h"
#include "base/crypt/bignum.h"
#include "base/rtl/product.h"
#include "host/system/system.h"
#include "net/const/netresult.h"

// Hashed with the session secret, to derive a separate key for each purpose.
enum KeyPurpose : u8 {
    PURPOSE_SEND_CIPHER = 0,
    PURPOSE_RECEIVE_CIPHER = 1,
    PURPOSE_PROOF = 2,
    PURPOSE_SEND_MAC = 3,
    PURPOSE_RECEIVE_MAC = 4,
};

static void DeriveKey(const u8 * sessionSecret, KeyPurpose purpose, u8 (&key)[32]) {
    const u32 sizes[] = {HANDSHAKE_SESSION_BYTES, sizeof(purpose)};
    const void * parts[] = {sessionSecret, &purpose};
    CryptHashBuffers(CRYPT_SHA256, key, ArrayLength(parts), sizes, parts);
}

static std::unique_ptr<ConnectionCipher> CreateCipher(const u8 * sessionSecret, KeyPurpose cipherPurpose,
                                                      KeyPurpose macPurpose) {
    u8 cipherKey[CIPHER_KEY_BYTES], macKey[CIPHER_KEY_BYTES];
    DeriveKey(sessionSecret, cipherPurpose, cipherKey);
    DeriveKey(sessionSecret, macPurpose, macKey);
    auto cipher = std::make_unique<ConnectionCipher>(cipherKey, macKey);
    MemWipe(cipherKey, sizeof(cipherKey));
    MemWipe(macKey, sizeof(macKey));
    return cipher;
}

Handshake::Handshake(u32 protocol, const RsaKey & serverKey, TArray<u8> * output) : m_serverKey(serverKey) {
    HandshakeHello hello = {
        {HANDSHAKE_HELLO, sizeof(hello) - sizeof(HandshakeHeader)}, protocol, ProductGetBuild(), {}};
    HostRandomBytes(hello.random, sizeof(hello.random));
    m_transcript.AddArray(reinterpret_cast<const u8 *>(&hello), sizeof(hello));
    output->AddArray(reinterpret_cast<const u8 *>(&hello), sizeof(hello));
    m_recordStart = m_transcript.Count();
}

Handshake::~Handshake() { MemWipe(m_sessionSecret, sizeof(m_sessionSecret)); }

HandshakeStep Handshake::Fail(u32 error) {
    m_error = error ? error : u32{NET_NO_CONNECTION};
    return HandshakeStep::FAILED;
}

// Consumes only the expected record: the bytes after it belong to the encrypted connection.
HandshakeStep Handshake::Receive(u32 bytes, const void * data, u32 * consumed, TArray<u8> * output) {
    const auto * source = static_cast<const u8 *>(data);
    *consumed = 0;
    for (;;) {
        const u32 availableBytes = m_transcript.Count() - m_recordStart;
        const u8 recordType = availableBytes ? m_transcript[m_recordStart] : 0;
        // The first byte is the type, which determines the length.
        u32 recordBytes = m_isEncrypted                    ? HANDSHAKE_SESSION_BYTES
                          : !availableBytes                ? 1u
                          : recordType == HANDSHAKE_OFFER  ? u32{sizeof(HandshakeOffer)}
                          : recordType == HANDSHAKE_REFUSE ? u32{sizeof(HandshakeRefuse)}
                                                           : 0u;
        if (!recordBytes) return Fail(NET_NO_CONNECTION);
        if (availableBytes == recordBytes) {
            if (m_isEncrypted) return OnProof();
            if (recordType == HANDSHAKE_REFUSE)
                return Fail(MemLoad<HandshakeRefuse>(&m_transcript[m_recordStart]).error);
            const HandshakeStep step = OnOffer(output);
            if (step != HandshakeStep::NEEDS_DATA) return step;
            continue;
        }
        const u32 copyBytes = std::min(recordBytes - availableBytes, bytes - *consumed);
        if (!copyBytes) return HandshakeStep::NEEDS_DATA;
        m_transcript.AddArray(source + *consumed, copyBytes);
        *consumed += copyBytes;
    }
}

static void StoreNumber(const BigNum & number, u8 * dest, u32 bytes) {  // little-endian, padded with zeros
    u32 numberBytes;
    const auto * data = reinterpret_cast<const u8 *>(BigNumGetData(number, &numberBytes));
    MemZero(dest, bytes);
    MemCopy(dest, data, std::min(numberBytes, bytes));
}

static bool IsZeroOrOne(const BigNum & number) {
    return number.limbs.IsEmpty() || (number.limbs.Count() == 1 && number.limbs[0] == 1);
}

// Rejects values that would make the shared number predictable, or that the arithmetic cannot handle.
static bool IsValidOffer(const HandshakeOffer & offer, const BigNum & prime, const BigNum & serverValue) {
    // The prime must be odd and have its highest bit set.
    const bool isPrimePlausible = offer.prime[HANDSHAKE_PRIME_BYTES - 1] & 0x80 && offer.prime[0] & 1;
    if (!isPrimePlausible || offer.generator < 2 || IsZeroOrOne(serverValue)) return false;
    BigNum primeMinusOne;  // prime - 1: the prime is odd, so this clears its lowest bit
    BigNumCopy(&primeMinusOne, prime);
    primeMinusOne.limbs[0] &= ~1u;
    return BigNumCompare(serverValue, primeMinusOne) < 0;
}

HandshakeStep Handshake::OnOffer(TArray<u8> * output) {
    const auto offer = MemLoad<HandshakeOffer>(&m_transcript[m_recordStart]);
    BigNum prime, serverValue, generator;
    BigNumFromBytes(&prime, sizeof(offer.prime), offer.prime);
    BigNumFromBytes(&serverValue, sizeof(offer.publicValue), offer.publicValue);
    BigNumSetValue(&generator, offer.generator);
    if (offer.header.bytes != sizeof(offer) - sizeof(HandshakeHeader) ||
        !IsValidOffer(offer, prime, serverValue))
        return Fail(NET_NO_CONNECTION);

    u8 exponentBytes[HANDSHAKE_EXPONENT_BYTES];
    BigNum exponent, clientValue, sharedSecret;
    HostRandomBytes(exponentBytes, sizeof(exponentBytes));
    BigNumFromBytes(&exponent, sizeof(exponentBytes), exponentBytes);
    BigNumModExp(&clientValue, generator, exponent, prime);
    BigNumModExp(&sharedSecret, serverValue, exponent, prime);

    u8 clientSecret[HANDSHAKE_SECRET_BYTES], sharedSecretBytes[HANDSHAKE_SHARED_BYTES];
    HandshakeAnswer answer = {{HANDSHAKE_ANSWER, sizeof(answer) - sizeof(HandshakeHeader)}, {}, {}};
    HostRandomBytes(clientSecret, sizeof(clientSecret));
    StoreNumber(clientValue, answer.publicValue, sizeof(answer.publicValue));
    StoreNumber(sharedSecret, sharedSecretBytes, sizeof(sharedSecretBytes));
    SealBlock(m_serverKey, 0, "", sizeof(clientSecret), clientSecret, answer.seal);
    m_transcript.AddArray(reinterpret_cast<const u8 *>(&answer), sizeof(answer));
    output->AddArray(reinterpret_cast<const u8 *>(&answer), sizeof(answer));

    DeriveSessionKeys(sharedSecretBytes, clientSecret);
    MemWipe(clientSecret, sizeof(clientSecret));
    MemWipe(sharedSecretBytes, sizeof(sharedSecretBytes));
    MemWipe(exponentBytes, sizeof(exponentBytes));
    for (BigNum * secret : {&exponent, &sharedSecret})
        MemWipe(secret->limbs.Data(), usize{secret->limbs.Count()} * sizeof(u32));
    m_recordStart = m_transcript.Count();
    m_isEncrypted = true;
    return HandshakeStep::NEEDS_DATA;
}

void Handshake::DeriveSessionKeys(const u8 * sharedSecret, const u8 * clientSecret) {
    const u32 sizes[] = {m_transcript.Count(), HANDSHAKE_SHARED_BYTES, HANDSHAKE_SECRET_BYTES};
    const void * parts[] = {m_transcript.Data(), sharedSecret, clientSecret};
    CryptHashBuffers(CRYPT_SHA256, m_sessionSecret, ArrayLength(parts), sizes, parts);
    m_sender = CreateCipher(m_sessionSecret, PURPOSE_SEND_CIPHER, PURPOSE_SEND_MAC);
    m_receiver = CreateCipher(m_sessionSecret, PURPOSE_RECEIVE_CIPHER, PURPOSE_RECEIVE_MAC);
}

HandshakeStep Handshake::OnProof() {
    u8 expected[32];
    TArray<u8> proof;
    DeriveKey(m_sessionSecret, PURPOSE_PROOF, expected);
    m_receiver->Process(sizeof(expected), &m_transcript[m_recordStart], &proof);
    return MemCmp(expected, proof.Data(), sizeof(expected)) ? Fail(NET_NO_CONNECTION) : HandshakeStep::DONE;
}
