// seal.h - RSA encryption for the servers, and the publisher's signatures.
//
// Passwords and the secret of each connection are sealed: encrypted with the servers' public key (RSA-OAEP with
// SHA-256). Downloads are signed with the release key (RSA PKCS #1 v1.5 with SHA-256). Both keys have 2048 bits and
// the exponent 65537, and are written as the 512 hexadecimal digits of their modulus.
#pragma once
#include "base/rtl/array.h"

constexpr u32 RSA_BYTES = 256;
constexpr u32 SEAL_MAX_BYTES = 190;  // content of one block

struct RsaKey {
    u8 modulus[RSA_BYTES];  // highest byte first
};

// False if the text is no valid key.
bool RsaKeyFromText(RsaKey * key, const char16_t * text);

// The server needs the same label to open the block. So a block that was recorded in one connection is useless in
// another.
void SealBlock(const RsaKey & key, u32 labelBytes, const void * label, u32 bytes, const void * data,
               u8 (&block)[RSA_BYTES]);
// Appends as many blocks as the data needs, at least one.
void SealBytes(const RsaKey & key, u32 labelBytes, const void * label, u32 bytes, const void * data,
               TArray<u8> * blocks);

// digest: SHA-256 of the signed data
bool SignatureIsValid(const RsaKey & key, const u8 (&digest)[32], const u8 (&signature)[RSA_BYTES]);
