// handshake.h - the client's part of the key exchange, before the first message. It has no socket: bytes in, bytes
// out.
//
// Four unencrypted records {u8 number, u16 bytes, body}: the client sends its hello, the server offers the parameters
// of a key exchange, and the client answers with its public value and a secret sealed with the servers' public key.
// From then on both directions are encrypted with keys of their own (connectioncipher.h). The server's first 32 bytes
// prove that it could open the secret; until they match, the client sends nothing. So a password reaches only the
// owner of the servers' key. The key exchange protects recorded connections if that key is stolen later: both sides use
// a new random exponent for each connection, and never store it.
#pragma once
#include "net/services/connectioncipher.h"
#include "net/services/seal.h"
#include <memory>

constexpr u32 HANDSHAKE_SESSION_BYTES = 32;

enum class HandshakeStep {
    NEEDS_DATA,  // needs more bytes
    DONE,        // the ciphers are ready; bytes that were not consumed are encrypted
    FAILED,      // see GetError
};

class Handshake {
public:
    // Appends the first record to `output`. Receive appends the answer.
    Handshake(u32 protocol, const RsaKey & serverKey, TArray<u8> * output);
    ~Handshake();
    Handshake(const Handshake &) = delete;
    Handshake & operator=(const Handshake &) = delete;

    HandshakeStep Receive(u32 bytes, const void * data, u32 * consumed, TArray<u8> * output);

    u32 GetError() const { return m_error; }  // a NetResult
    // Label of secrets that are sealed later in this connection.
    const u8 * GetSessionSecret() const { return m_sessionSecret; }
    std::unique_ptr<ConnectionCipher> TakeReceiver() { return std::move(m_receiver); }
    std::unique_ptr<ConnectionCipher> TakeSender() { return std::move(m_sender); }

private:
    HandshakeStep Fail(u32 error);
    HandshakeStep OnOffer(TArray<u8> * output);
    HandshakeStep OnProof();
    void DeriveSessionKeys(const u8 * sharedSecret, const u8 * clientSecret);

    RsaKey m_serverKey;
    TArray<u8> m_transcript;  // all records so far; the last may be incomplete
    u32 m_recordStart = 0;    // start of the record that is being received
    bool m_isEncrypted = false;
    u32 m_error = 0;
    u8 m_sessionSecret[HANDSHAKE_SESSION_BYTES] = {};
    std::unique_ptr<ConnectionCipher> m_receiver;
    std::unique_ptr<ConnectionCipher> m_sender;
};

// --- records, also used by servers ---

enum HandshakeRecord : u8 {
    HANDSHAKE_HELLO = 1,
    HANDSHAKE_OFFER = 2,
    HANDSHAKE_ANSWER = 3,
    HANDSHAKE_REFUSE = 4,
};
constexpr u32 HANDSHAKE_PRIME_BYTES = 256;    // numbers are little-endian
constexpr u32 HANDSHAKE_EXPONENT_BYTES = 32;  // at least twice the strength of the prime, 112 bits
constexpr u32 HANDSHAKE_SECRET_BYTES = 32;
constexpr u32 HANDSHAKE_SHARED_BYTES = 20;  // lowest bytes of the shared number

#pragma pack(push, 1)
struct HandshakeHeader {
    u8 record;
    u16 bytes;
};
struct HandshakeHello {
    HandshakeHeader header;
    u32 protocol;
    u32 build;
    u8 random[32];
};
struct HandshakeOffer {
    HandshakeHeader header;
    u32 generator;
    u8 prime[HANDSHAKE_PRIME_BYTES];
    u8 publicValue[HANDSHAKE_PRIME_BYTES];
    u8 salt[20];
};
struct HandshakeAnswer {
    HandshakeHeader header;
    u8 publicValue[HANDSHAKE_PRIME_BYTES];
    u8 seal[RSA_BYTES];  // the secret, without a label
};
struct HandshakeRefuse {
    HandshakeHeader header;
    u32 error;  // a NetResult
};
#pragma pack(pop)
static_assert(sizeof(HandshakeHello) == 43 && sizeof(HandshakeOffer) == 539 &&
              sizeof(HandshakeAnswer) == 515);
