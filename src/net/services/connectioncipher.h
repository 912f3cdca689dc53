// connectioncipher.h - encryption and authentication of one direction of a connection, after the handshake.
//
// RC4 alone is malleable: a third party could flip bits of a message without knowing the key. So all data is sent in
// records {u16 bytes, cipher text, MAC}. The MAC is the first part of the HMAC-SHA-256 of a counter and the cipher
// text. It detects records that were changed, dropped, repeated or reordered.
#pragma once
#include "base/crypt/cptapi.h"
#include "base/rtl/owner.h"

constexpr u32 CIPHER_KEY_BYTES = 32;
constexpr u32 MAC_BYTES = 8;
constexpr u32 CIPHER_OVERHEAD_BYTES = sizeof(u16) + MAC_BYTES;  // added to each record

class ConnectionCipher {
public:
    ConnectionCipher(const u8 (&cipherKey)[CIPHER_KEY_BYTES], const u8 (&macKey)[CIPHER_KEY_BYTES]);
    ~ConnectionCipher() { MemWipe(m_macKey, sizeof(m_macKey)); }
    ConnectionCipher(const ConnectionCipher &) = delete;
    ConnectionCipher & operator=(const ConnectionCipher &) = delete;

    void Encrypt(u32 bytes, const void * plain, TArray<u8> * records);  // records: appended to
    // Appends the plain text of all complete records; the rest waits for more bytes. False: a record was manipulated.
    bool Decrypt(u32 bytes, const void * received, TArray<u8> * plain);
    // Encrypts or decrypts bytes without records.
    void Process(u32 bytes, const void * input, TArray<u8> * output) {
        CryptProcess(m_cipher, output, bytes, input);
    }

private:
    u64 ComputeNextMac(u32 bytes, const u8 * cipherText);  // counts the records

    HandleOwner<HCryptKey> m_cipher;
    u8 m_macKey[CIPHER_KEY_BYTES];
    u64 m_recordCount = 0;         // records so far
    TArray<u8> m_bufferedRecords;  // received, but not decrypted yet
};
