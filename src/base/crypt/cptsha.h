// cptsha.h - incremental SHA-1 and SHA-256. To hash complete buffers, use CryptHash (cptapi.h).
//
// A SHA-1 digest is stored and sent as five little-endian words, so the bytes of each word are in the reverse of the
// standard order. A SHA-256 digest has the standard order.
#pragma once
#include "host/types.h"

static constexpr u32 SHA1_DIGEST_BYTES = 20;
static constexpr u32 SHA256_DIGEST_BYTES = 32;
static constexpr u32 SHA_BLOCK_BYTES = 64;

struct ShaBuffer {
    u64 bytes;                  // length of the message so far
    u8 block[SHA_BLOCK_BYTES];  // the last, incomplete block
};

// `digest` holds the running state from Sha1Init to Sha1Final.
struct Sha1Info {
    ShaBuffer buffer;
};
void Sha1Init(Sha1Info * info, void * digest);
void Sha1Update(Sha1Info * info, void * digest, u32 bytes, const void * data);
void Sha1Final(Sha1Info * info, void * digest);

// Mixes 20 bytes with the first five rounds of SHA-1, to derive cipher keys. This is not a hash.
void Sha1MixKey(u8 (&bytes)[SHA1_DIGEST_BYTES]);

struct Sha256Info {
    ShaBuffer buffer;
    u32 state[8];
};
void Sha256Init(Sha256Info * info);
void Sha256Update(Sha256Info * info, u32 bytes, const void * data);
void Sha256Final(Sha256Info * info, void * digest);

// Disables the CPU's SHA instructions, to compare both implementations in tests. Returns the previous setting.
bool ShaSetSoftwareOnly(bool softwareOnly);
