/*
 * Checks hashing, the RC4 stream and key folding against fixed hex values and against each other.
 * Outputs go through Hex, so a mismatch shows as text. The hash is tested on whole buffers and on
 * the same data cut into pieces, the cipher on one stream spread over several calls. The last test
 * passes arguments that must trigger an assertion.
 */
#include "base/crypt/cptapi.h"
#include "base/crypt/cptsha.h"
#include "testlib/test.h"
#include <cstdio>
#include <cstring>

using Bytes = std::vector<u8>;

static std::string Hex(const void * data, usize bytes) {
    std::string text;
    for (usize i = 0; i < bytes; ++i) {
        char digits[3];
        std::snprintf(digits, sizeof(digits), "%02x", static_cast<const u8 *>(data)[i]);
        text += digits;
    }
    return text;
}

// Returns the digest in the usual notation. CryptHash returns the words of SHA-1 in little-endian order.
static std::string Hash(u32 algorithm, const Bytes & data) {
    // The buffer fits the longer digest; SHA-1 fills 20 bytes of it. Its five words are reversed
    // one by one: bytes 01 23 45 67 become 67 45 23 01.
    u8 digest[32];
    CryptHash(algorithm, digest, static_cast<u32>(data.size()), data.data());
    if (algorithm == CRYPT_SHA256) return Hex(digest, 32);
    for (u32 i = 0; i < 20; i += 4) std::reverse(digest + i, digest + i + 4);
    return Hex(digest, 20);
}

// The published examples, and lengths around the end of a block (from sha1sum and sha256sum).
TEST(Sha, KnownDigests) {
    struct Case {
        Bytes data;
        const char * sha1;
        const char * sha256;
    };
    // Padding takes at least 9 bytes, a marker byte and a length of 8. So 55 bytes still fit one
    // block of 64 and 56 need a second; 119 fill two blocks exactly and 120 need a third.
    const Case cases[] = {
        {{},
         "da39a3ee5e6b4b0d3255bfef95601890afd80709",
         "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {{'a', 'b', 'c'},
         "a9993e364706816aba3e25717850c26c9cd0d89d",
         "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {Bytes(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f",
         "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
        {Bytes(55, 'x'), "cef734ba81a024479e09eb5a75b6ddae62e6abf1",
         "d5e285683cd4efc02d021a5c62014694958901005d6f71e89e0989fac77e4072"},
        {Bytes(56, 'x'), "901305367c259952f4e7af8323f480d59f81335b",
         "04c26261370ee7541549d16dee320c723e3fd14671e66a099afe0a377c16888e"},
        {Bytes(63, 'x'), "0ddc4e0cccd9a12850deb5abb0853a4425559fec",
         "75220b47218278e656f2013bb8f0c455a25eaf01e86c64924e9d48d89776d6f2"},
        {Bytes(64, 'x'), "bb2fa3ee7afb9f54c6dfb5d021f14b1ffe40c163",
         "7ce100971f64e7001e8fe5a51973ecdfe1ced42befe7ee8d5fd6219506b5393c"},
        {Bytes(65, 'x'), "78c741ddc482e4cdf8c474a0876347a0905b6233",
         "9537c5fdf120482f7d58d25e9ed583f52c02b4e304ea814db1633ad565aed7e9"},
        {Bytes(119, 'x'), "4300320394f7ee239bcdce7d3b8bcee173a0cd5c",
         "000b48d4edf0fa7bee3c6236ecd2785baa5db4eeb8bb54341b029e0d9fa5fb0c"},
        {Bytes(120, 'x'), "ceb2821639c4b6dcb10bce0e522ca2e608ce056d",
         "13f05a0b594787f5ecd315edc96141bd3243203d1b7d4f0836f37308b276ba98"},
    };
    // Both settings must give the same digests. The setting true comes last and remains in force
    // after the test.
    for (const bool plain : {false, true}) {
        ShaSetSoftwareOnly(plain);
        for (const Case & test : cases) {
            EXPECT_EQ(Hash(CRYPT_SHA1, test.data), test.sha1) << test.data.size();
            EXPECT_EQ(Hash(CRYPT_SHA256, test.data), test.sha256) << test.data.size();
        }
    }
}

TEST(Sha, SplitInputHasSameDigest) {
    TestRandom random;
    for (const u32 algorithm : {CRYPT_SHA1, CRYPT_SHA256})
        for (u32 round = 0; round < 200; ++round) {
            Bytes data(1 + random.Below(500));
            random.Fill(data.data(), data.size());
            std::vector<u32> bytes;
            std::vector<const void *> buffers;
            // Below may return 0 or the whole rest, so some pieces are empty, and the loop runs
            // until the pieces add up to the data exactly. After an empty piece, the next one
            // starts at the same byte.
            for (u32 offset = 0; offset < data.size(); offset += bytes.back()) {
                buffers.push_back(&data[offset]);
                bytes.push_back(random.Below(static_cast<u32>(data.size()) - offset + 1));
            }
            // Zeroed, since SHA-1 sets 20 bytes but all 32 are compared.
            u8 wholeDigest[32] = {}, pieces[32] = {};
            CryptHash(algorithm, wholeDigest, static_cast<u32>(data.size()), data.data());
            CryptHashBuffers(algorithm, pieces, static_cast<u32>(bytes.size()), bytes.data(), buffers.data());
            ASSERT_EQ(Hex(pieces, 32), Hex(wholeDigest, 32)) << data.size();
        }
}

TEST(Rc4, StreamContinuesAcrossCalls) {
    // The first bytes of RFC 6229's stream for the key 01 02 03 04 05.
    const u8 keyBytes[] = {1, 2, 3, 4, 5};
    // The cipher XORs its key stream with the input, so zeros give the bare key stream.
    const u8 zeros[16] = {};
    const HCryptKey key = CryptKeyCreate(CRYPT_RC4, 5, keyBytes);
    TArray<u8> output;
    std::string stream;
    // The sizes add up to 16, the length of the expected stream. The call with 0 bytes must return
    // an empty output and leave the position in the stream alone.
    for (const u32 bytes : {3u, 0u, 5u, 8u}) {
        CryptProcess(key, &output, bytes, zeros);
        EXPECT_EQ(output.Count(), bytes);
        stream += Hex(output.Data(), output.Count());
    }
    HandleClose(key);
    EXPECT_EQ(stream, "b2396305f03dc027ccc3524a0a1118a8");
}

TEST(Crypt, KeyFold) {
    TArray<u8> folded;
    const u8 bytes[] = {0, 1, 2, 3, 4, 5, 6, 7};
    CryptKeyFold(CRYPT_RC4, 0, 8, bytes, &folded);
    EXPECT_EQ(Hex(folded.Data(), folded.Count()), "b6e2f555c39095e8c37556fb258728786ca7afeb");

    // Key bytes after the first 20 are XORed into the first ones.
    u8 longKey[25], shortKey[20];
    for (u32 i = 0; i < 25; ++i) longKey[i] = static_cast<u8>(i * 37);
    // Folds the long key by hand. For i = 1, longKey[1] is 37 and longKey[21] is 777 mod 256 = 9,
    // which gives 37 ^ 9 = 44.
    for (u32 i = 0; i < 20; ++i) shortKey[i] = static_cast<u8>(longKey[i] ^ (i < 5 ? longKey[20 + i] : 0));
    TArray<u8> expected;
    CryptKeyFold(CRYPT_RC4, 0, 25, longKey, &folded);
    CryptKeyFold(CRYPT_RC4, 0, 20, shortKey, &expected);
    EXPECT_EQ(Hex(folded.Data(), 20), Hex(expected.Data(), 20));
}

TEST(Crypt, InvalidArguments) {
    TArray<u8> output;
    u8 digest[32];
    // A hash makes no key, RC4 makes no digest, a key needs at least one byte, and null data is
    // refused if the count is not 0.
    EXPECT_ASSERT(CryptKeyCreate(CRYPT_SHA1, 1, "a"));
    EXPECT_ASSERT(CryptKeyCreate(CRYPT_RC4, 0, "a"));
    EXPECT_ASSERT(CryptKeyFold(CRYPT_RC4, 0, 0, "a", &output));
    EXPECT_ASSERT(CryptHash(CRYPT_RC4, digest, 1, "a"));
    EXPECT_ASSERT(CryptHash(CRYPT_SHA1, digest, 1, nullptr));
}
