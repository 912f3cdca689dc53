// cptapi.h - cipher keys and hashes.
//
// RC4 encrypts the names and texts in stored files, and the connection to the servers. It is weak, but both formats
// require it: do not use it for anything new. Signatures, sealed data and downloaded files use SHA-256.
//
// A key encrypts or decrypts one stream: each call continues where the previous one ended. Keys are not thread-safe.
// Release them with HandleClose.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"

enum CryptAlgorithm : u32 {
    CRYPT_SHA1,    // 20 bytes: five little-endian words (cptsha.h)
    CRYPT_SHA256,  // 32 bytes
    CRYPT_RC4,
};

HANDLE_TYPE(HCryptKey);

// algorithm: CRYPT_RC4. The key must have at least one byte, and is copied.
HCryptKey CryptKeyCreate(u32 algorithm, u32 keyBytes, const void * key);
void CryptProcess(HCryptKey key, TArray<u8> * output, u32 bytes, const void * input);

// Derives a key of 20 bytes from at least one byte of material. algorithm: CRYPT_RC4; flags: 0.
void CryptKeyFold(u32 algorithm, u32 flags, u32 bytes, const void * material, TArray<u8> * output);

// algorithm: CRYPT_SHA1 or CRYPT_SHA256.
void CryptHash(u32 algorithm, void * digest, u32 bytes, const void * data);
void CryptHashBuffers(u32 algorithm, void * digest, u32 buffers, const u32 * bytes,
                      const void * const * data);
