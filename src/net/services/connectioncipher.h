// connectioncipher.h - one direction of a connection that has shaken hands: enciphered, and sealed.
//
// RC4 hides what is said, but whoever flips a bit on the way flips that bit of a message, without knowing any key. So all
// that is said travels in records {u16 bytes, cipher text, seal}. A seal is the beginning of the HMAC-SHA-256 of a counter
// and the text: nobody on the way can change, leave out, repeat or move one.
#pragma once
#include "base/crypt/cptapi.h"
#include "base/rtl/owner.h"

constexpr u32 CIPHER_KEY_BYTES = 32;
constexpr u32 MAC_BYTES = 8;
constexpr u32 CIPHER_OVERHEAD_BYTES = sizeof(u16) + MAC_BYTES;  // besides the text

class ConnectionCipher {
public:
    ConnectionCipher(const u8 (&textKey)[CIPHER_KEY_BYTES], const u8 (&macKey)[CIPHER_KEY_BYTES]);
    ~ConnectionCipher() { MemWipe(m_macKey, sizeof(m_macKey)); }
    ConnectionCipher(const ConnectionCipher &) = delete;
    ConnectionCipher & operator=(const ConnectionCipher &) = delete;

    void Seal(u32 bytes, const void * plain, TArray<u8> * records);  // appends
    // Appends what was said in the records that are whole by now. False: the next one is not what was sent.
    bool Open(u32 bytes, const void * received, TArray<u8> * plain);
    // The text alone, outside of records.
    void Process(u32 bytes, const void * input, TArray<u8> * output) {
        CryptProcess(m_text, output, bytes, input);
    }

private:
    u64 ComputeMac(u32 bytes, const u8 * text);  // of the next record

    HandleOwner<HCryptKey> m_text;
    u8 m_macKey[CIPHER_KEY_BYTES];
    u64 m_count = 0;        // of records so far
    TArray<u8> m_received;  // not whole yet
};
