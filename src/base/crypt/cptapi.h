// cptapi.h - cipher keys and hashes.
//
// Names and texts that come packed, and the connection to the servers, are enciphered with RC4. That is what the
// servers and the stored files speak: nothing else should build on it. Whatever is signed or sealed, and every file
// that is downloaded, is known by its SHA-256.
//
// A key deciphers or enciphers one stream: each call goes on where the one before ended. It belongs to
// one thread at a time, and is released with HandleClose.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"

enum CryptAlgorithm : u32 {
    CRYPT_SHA1,    // 20 bytes: five little-endian words (cptsha.h)
    CRYPT_SHA256,  // 32 bytes
    CRYPT_RC4,
};

HANDLE_TYPE(HCryptKey);

// algorithm: CRYPT_RC4. The key has at least one byte; it is not kept.
HCryptKey CryptKeyCreate(u32 algorithm, u32 keyBytes, const void * key);
void CryptProcess(HCryptKey key, TArray<u8> * output, u32 bytes, const void * input);

// Makes 20 key bytes out of any number of them, at least one. algorithm: CRYPT_RC4; flags: 0.
void CryptKeyFold(u32 algorithm, u32 flags, u32 bytes, const void * material, TArray<u8> * output);

// algorithm: CRYPT_SHA1 or CRYPT_SHA256.
void CryptHash(u32 algorithm, void * digest, u32 bytes, const void * data);
void CryptHashBuffers(u32 algorithm, void * digest, u32 buffers, const u32 * bytes,
                      const void * const * data);
