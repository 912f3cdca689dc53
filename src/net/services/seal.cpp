/*
 * Implements the RSA operations on whole blocks of RSA_BYTES. Sealing pads and masks the data,
 * then raises it to the public exponent; checking a signature applies the same operation to the
 * signature and compares the result with the padding expected for the digest. Both go through
 * ApplyPublicKey, which converts between byte blocks and BigNum. Buffers that held plain data are
 * wiped after use.
 */
#include "net/services/seal.h"
#include "base/crypt/bignum.h"
#include "base/crypt/cptapi.h"
#include "base/crypt/cptsha.h"
#include "base/rtl/str.h"
#include "host/system/system.h"

static constexpr u32 DIGEST_BYTES = SHA256_DIGEST_BYTES;

static u32 GetHexValue(char16_t digit) {  // 16: no hexadecimal digit
    if (digit >= '0' && digit <= '9') return digit - '0';
    const char16_t lower = CharToLowerAscii(digit);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10u : 16;
}

// Each pair of digits gives one byte, so "4F" becomes 4 << 4 | 15 = 79. When this returns false,
// the key may already be partly overwritten.
bool RsaKeyFromText(RsaKey * key, const char16_t * text) {
    if (StrLen(text) != 2 * RSA_BYTES) return false;
    for (u32 i = 0; i < RSA_BYTES; ++i) {
        const u32 high = GetHexValue(text[2 * i]), low = GetHexValue(text[2 * i + 1]);
        if (high > 15 || low > 15) return false;
        key->modulus[i] = static_cast<u8>(high << 4 | low);
    }
    return key->modulus[0] & 0x80 && key->modulus[RSA_BYTES - 1] & 1;  // of full length, and odd
}

// BigNum is little-endian without leading zeros; blocks are big-endian with all bytes.
static void BlockToNumber(BigNum * number, const u8 (&block)[RSA_BYTES]) {
    u8 reversed[RSA_BYTES];
    std::reverse_copy(block, block + RSA_BYTES, reversed);
    BigNumFromBytes(number, sizeof(reversed), reversed);
    MemWipe(reversed, sizeof(reversed));
}

static void NumberToBlock(u8 (&block)[RSA_BYTES], const BigNum & number) {
    u32 bytes;
    const auto * data = reinterpret_cast<const u8 *>(BigNumGetData(number, &bytes));
    MemZero(block, sizeof(block));
    // A number with leading zero bytes is shorter than the block. One of 254 bytes is written from
    // offset 2, and the cleared bytes 0 and 1 stay zero.
    std::reverse_copy(data, data + bytes, block + RSA_BYTES - bytes);
}

static void ApplyPublicKey(const RsaKey & key, const u8 (&source)[RSA_BYTES], u8 (&result)[RSA_BYTES]) {
    constexpr u32 EXPONENT = 65537;
    BigNum modulus, exponent, number;
    BlockToNumber(&modulus, key.modulus);
    BlockToNumber(&number, source);
    BigNumSetValue(&exponent, EXPONENT);
    BigNum power;
    BigNumModExp(&power, number, exponent, modulus);
    NumberToBlock(result, power);
    MemWipe(number.limbs.Data(), usize{number.limbs.Count()} * sizeof(u32));
}

// XORs the data with a mask generated from the seed (MGF1).
static void ApplyMask(u8 * data, u32 bytes, const u8 * seed, u32 seedBytes) {
    // The counter makes each digest differ. A body of 223 bytes takes 7 digests, and 31 bytes of
    // the last one are used. Only the lowest counter byte is set, so the mask must not need more
    // than 256 digests.
    for (u32 block = 0; block * DIGEST_BYTES < bytes; ++block) {
        const u8 counter[4] = {0, 0, 0, static_cast<u8>(block)};
        const u32 sizes[] = {seedBytes, sizeof(counter)};
        const void * parts[] = {seed, counter};
        u8 digest[DIGEST_BYTES];
        CryptHashBuffers(CRYPT_SHA256, digest, ArrayLength(parts), sizes, parts);
        const u32 offset = block * DIGEST_BYTES;
        for (u32 i = 0; i < DIGEST_BYTES && offset + i < bytes; ++i) data[offset + i] ^= digest[i];
    }
}

void SealBlock(const RsaKey & key, u32 labelBytes, const void * label, u32 bytes, const void * data,
               u8 (&block)[RSA_BYTES]) {
    MemZero(block, sizeof(block));
    if (!VERIFY(bytes <= SEAL_MAX_BYTES)) return;

    // OAEP layout: 0, seed, digest of the label, zeros, 1, data.
    u8 plain[RSA_BYTES] = {};
    u8 * seed = plain + 1;
    u8 * body = seed + DIGEST_BYTES;
    // The data ends flush with the block, and the 1 before it marks where the zeros stop. With 32
    // bytes, the data starts at offset 224 and the marker is at 223. With the maximum of 190
    // bytes, the marker is at 65, directly after the label digest.
    u8 * content = plain + RSA_BYTES - bytes;
    HostRandomBytes(seed, DIGEST_BYTES);
    CryptHash(CRYPT_SHA256, body, labelBytes, label);
    content[-1] = 1;
    MemCopy(content, data, bytes);
    // The order matters: the body is masked with the plain seed, then the seed with the masked
    // body. To open the block, the two steps are undone in reverse.
    ApplyMask(body, RSA_BYTES - 1 - DIGEST_BYTES, seed, DIGEST_BYTES);
    ApplyMask(seed, DIGEST_BYTES, body, RSA_BYTES - 1 - DIGEST_BYTES);
    // The first byte of plain is still 0 and a valid modulus has its top bit set, so the number is
    // below the modulus and can be recovered.
    ApplyPublicKey(key, plain, block);
    MemWipe(plain, sizeof(plain));
}

void SealBytes(const RsaKey & key, u32 labelBytes, const void * label, u32 bytes, const void * data,
               TArray<u8> * blocks) {
    const auto * cursor = static_cast<const u8 *>(data);
    // Runs once even for no data, which gives one block with empty content. 400 bytes are split
    // into 190, 190 and 20, and append 768 bytes.
    do {
        const u32 chunkBytes = std::min(bytes, SEAL_MAX_BYTES);
        u8 block[RSA_BYTES];
        SealBlock(key, labelBytes, label, chunkBytes, cursor, block);
        blocks->AddArray(block, sizeof(block));
        cursor += chunkBytes;
        bytes -= chunkBytes;
    } while (bytes);
}

// Builds the complete expected block and compares it: code that parses the decrypted block instead has accepted
// forged signatures.
bool SignatureIsValid(const RsaKey & key, const u8 (&digest)[32], const u8 (&signature)[RSA_BYTES]) {
    static constexpr u8 SHA256_HEADER[] = {0x30, 0x31, 0x30, 0x0D, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                           0x65, 0x03, 0x04, 0x02, 0x01, 0x05, 0x00, 0x04, 0x20};
    constexpr u32 TAIL_BYTES = sizeof(SHA256_HEADER) + DIGEST_BYTES;

    // PKCS #1 layout: 0, 1, bytes of 0xFF, 0, header, digest.
    u8 expected[RSA_BYTES], decrypted[RSA_BYTES];
    // The tail has 19 + 32 = 51 bytes, so the 0 before it is at offset 204, and the 0xFF bytes
    // fill offsets 2 to 203.
    MemSet(expected, 0xFF, sizeof(expected));
    expected[0] = 0;
    expected[1] = 1;
    expected[RSA_BYTES - TAIL_BYTES - 1] = 0;
    MemCopy(expected + RSA_BYTES - TAIL_BYTES, SHA256_HEADER, sizeof(SHA256_HEADER));
    MemCopy(expected + RSA_BYTES - DIGEST_BYTES, digest, DIGEST_BYTES);
    ApplyPublicKey(key, signature, decrypted);
    return !MemCmp(expected, decrypted, sizeof(expected));
}
