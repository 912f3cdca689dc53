// handshake.h - how client and server agree on the keys of a connection, before the first message.
//
// Four clear records {u8 number, u16 bytes, body}: the client says hello, the server offers the numbers of a key
// exchange, the client answers with its own and with a secret that is sealed to the servers' key. From then on
// both directions are enciphered, each with keys of its own (connectioncipher.h). The server's first 32 bytes prove that it
// has opened the seal; until they match, the client sends nothing. So a password reaches only who owns the servers' key.
//
// This is the client's part, without a socket: bytes in, bytes out.
#pragma once
#include "net/services/connectioncipher.h"
#include "net/services/seal.h"
#include <memory>

constexpr u32 HANDSHAKE_SESSION_BYTES = 32;

enum class HandshakeStep {
    MORE,    // wants more bytes
    DONE,    // the keys are there; what was not consumed is enciphered
    FAILED,  // GetError says why
};

class Handshake {
public:
    // The first record goes to `output`, which also takes the answer later. Both append.
    Handshake(u32 protocol, const RsaKey & serverKey, TArray<u8> * output);
    ~Handshake();
    Handshake(const Handshake &) = delete;
    Handshake & operator=(const Handshake &) = delete;

    HandshakeStep Receive(u32 bytes, const void * data, u32 * consumed, TArray<u8> * output);

    u32 GetError() const { return m_error; }             // a NetResult
    const u8 * GetSession() const { return m_session; }  // labels what is sealed later
    std::unique_ptr<ConnectionCipher> TakeReceiver() { return std::move(m_receiver); }
    std::unique_ptr<ConnectionCipher> TakeSender() { return std::move(m_sender); }

private:
    HandshakeStep Fail(u32 error);
    HandshakeStep OnOffer(TArray<u8> * output);
    HandshakeStep OnProof();
    void MakeKeys(const u8 * shared, const u8 * secret);

    RsaKey m_serverKey;
    TArray<u8> m_records;  // all that was said so far, then the server's next record
    u32 m_begun = 0;       // where that one begins
    bool m_isEnciphered = false;
    u32 m_error = 0;
    u8 m_session[HANDSHAKE_SESSION_BYTES] = {};
    std::unique_ptr<ConnectionCipher> m_receiver;
    std::unique_ptr<ConnectionCipher> m_sender;
};

// --- the records, for both sides ---

enum HandshakeRecord : u8 {
    HANDSHAKE_HELLO = 1,
    HANDSHAKE_OFFER = 2,
    HANDSHAKE_ANSWER = 3,
    HANDSHAKE_REFUSE = 4,
};
constexpr u32 HANDSHAKE_PRIME_BYTES = 64;  // numbers have their lowest byte first
constexpr u32 HANDSHAKE_SECRET_BYTES = 32;
constexpr u32 HANDSHAKE_SHARED_BYTES = 20;  // of the shared number, the lowest ones

#pragma pack(push, 1)
struct HandshakeHeader {
    u8 record;
    u16 bytes;  // of the body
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
static_assert(sizeof(HandshakeHello) == 43 && sizeof(HandshakeOffer) == 155 &&
              sizeof(HandshakeAnswer) == 323);
