// cptsha.h - SHA-1 and SHA-256, for messages that arrive in pieces. CryptHash (cptapi.h) hashes what is
// at hand as a whole.
//
// A SHA-1 digest is kept and sent as five little-endian words, so every four bytes stand in the
// reverse order of the usual notation. A SHA-256 digest is the usual one.
#pragma once
#include "host/types.h"

static constexpr u32 SHA1_DIGEST_BYTES = 20;
static constexpr u32 SHA256_DIGEST_BYTES = 32;
static constexpr u32 SHA_BLOCK_BYTES = 64;

struct ShaBuffer {
    u64 bytes;                  // of the whole message so far
    u8 block[SHA_BLOCK_BYTES];  // its last ones, until the block is full
};

// The running state lives in the digest from Init on.
struct Sha1Info {
    ShaBuffer buffer;
};
void Sha1Init(Sha1Info * info, void * digest);
void Sha1Update(Sha1Info * info, void * digest, u32 bytes, const void * data);
void Sha1Final(Sha1Info * info, void * digest);

// No hash: adds to five words what the first five rounds make of them. Cipher keys are folded with it.
void Sha1Stir(u8 (&bytes)[SHA1_DIGEST_BYTES]);

struct Sha256Info {
    ShaBuffer buffer;
    u32 state[8];
};
void Sha256Init(Sha256Info * info);
void Sha256Update(Sha256Info * info, u32 bytes, const void * data);
void Sha256Final(Sha256Info * info, void * digest);

// Computes without the processor's instructions for these hashes, to compare; gives the previous choice.
bool ShaSetSoftwareOnly(bool plainOnly);
