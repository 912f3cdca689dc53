// seal.h - blocks that only the servers can open, and signatures that only the maker can write.
//
// Passwords and the secret of each connection are sealed to the servers' public key (RSA-OAEP with SHA-256);
// what is downloaded bears the signature of the release key (RSA PKCS #1 v1.5 with SHA-256). Both keys have
// 2048 bits and the exponent 65537, and are written as the 512 hexadecimal digits of their modulus.
#pragma once
#include "base/rtl/array.h"

constexpr u32 RSA_BYTES = 256;
constexpr u32 SEAL_MAX_BYTES = 190;  // of content in one block

struct RsaKey {
    u8 modulus[RSA_BYTES];  // highest byte first
};

// False: the text is no key. Then nothing can be sealed or is signed.
bool RsaKeyFromText(RsaKey * key, const char16_t * text);

// The label is not in the block, but opens it: a block made for one connection is worth nothing in another.
void SealBlock(const RsaKey & key, u32 labelBytes, const void * label, u32 bytes, const void * data,
               u8 (&block)[RSA_BYTES]);
// As many blocks as the data needs, at least one; appends.
void SealBytes(const RsaKey & key, u32 labelBytes, const void * label, u32 bytes, const void * data,
               TArray<u8> * blocks);

// True when the release key's owner has signed the data with this SHA-256 digest.
bool SignatureIsValid(const RsaKey & key, const u8 (&digest)[32], const u8 (&signature)[RSA_BYTES]);
