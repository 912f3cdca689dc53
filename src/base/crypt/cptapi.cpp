/*
 * Encrypts and decrypts streams with RC4, folds key material to a fixed size and computes SHA
 * digests. A key handle stands for a CRc4Key, whose table and two indices advance with each byte
 * that CryptProcess handles, so both ends of a stream must process the same bytes in the same
 * order. The hash functions keep nothing between calls.
 */
#include "base/crypt/cptapi.h"
#include "base/crypt/cptsha.h"

// --- RC4

static constexpr u32 KEY_TAG = HandleKey("cryp");

namespace {
class CRc4Key : public CHandleObject {
public:
    CRc4Key(const u8 * key, u32 keyBytes) {
        for (u32 i = 0; i < 256; ++i) m_permutation[i] = static_cast<u8>(i);
        // The key repeats if it is shorter than 256 bytes, and bytes past the 256th have no
        // effect. Swapping keeps every byte value in the table exactly once.
        for (u32 i = 0, j = 0; i < 256; ++i) {
            j = (j + m_permutation[i] + key[i % keyBytes]) % 256;
            std::swap(m_permutation[i], m_permutation[j]);
        }
    }
    void ApplyKeyStream(u8 * output, const u8 * input, u32 bytes) {
        u32 i = m_i, j = m_j;
        for (u32 offset = 0; offset < bytes; ++offset) {
            i = (i + 1) % 256;
            const u8 a = m_permutation[i];
            j = (j + a) % 256;
            const u8 b = m_permutation[j];
            m_permutation[i] = b;
            m_permutation[j] = a;
            // The cast reduces the sum modulo 256: 200 + 100 selects entry 44. Because of the XOR,
            // the same call encrypts and decrypts.
            output[offset] = input[offset] ^ m_permutation[static_cast<u8>(a + b)];
        }
        m_i = i, m_j = j;
    }

private:
    u32 m_i = 0;
    u32 m_j = 0;
    u8 m_permutation[256];
};
}  // namespace

HCryptKey CryptKeyCreate(u32 algorithm, u32 keyBytes, const void * key) {
    if (algorithm != CRYPT_RC4) ASSERT_NO_CASE(algorithm);
    ASSERT(keyBytes);
    ASSERT(key);
    return HandleCreate<HCryptKey>(new CRc4Key(static_cast<const u8 *>(key), keyBytes), KEY_TAG);
}

void CryptProcess(HCryptKey key, TArray<u8> * output, u32 bytes, const void * input) {
    auto * object = HandleGetObject<CRc4Key>(key, KEY_TAG);
    ASSERT(object);
    ASSERT(input || !bytes);
    output->SetCount(bytes);
    object->ApplyKeyStream(output->Data(), static_cast<const u8 *>(input), bytes);
}

// Repeats or XORs the material to get exactly 20 bytes, then mixes them.
void CryptKeyFold(u32 algorithm, u32 flags, u32 bytes, const void * material, TArray<u8> * output) {
    if (algorithm != CRYPT_RC4) ASSERT_NO_CASE(algorithm);
    ASSERT(bytes);
    ASSERT(material);
    const u8 * source = static_cast<const u8 *>(material);
    u8 folded[SHA1_DIGEST_BYTES];
    // With 8 bytes of material, this gives bytes 0-7, 0-7 and 0-3, and the next loop does nothing.
    // With 50, source bytes 20-39 are then XORed into 0-19, and 40-49 into 0-9.
    for (u32 i = 0; i < sizeof(folded); ++i) folded[i] = source[i % bytes];
    for (u32 i = sizeof(folded); i < bytes; ++i) folded[i % sizeof(folded)] ^= source[i];
    Sha1MixKey(folded);
    output->Clear();
    output->AddArray(folded, sizeof(folded));
}

// --- Hashes

void CryptHash(u32 algorithm, void * digest, u32 bytes, const void * data) {
    CryptHashBuffers(algorithm, digest, 1, &bytes, &data);
}

// The buffers are hashed as one continuous message, so their boundaries do not affect the digest.
// SHA-1 keeps its running state in digest from the start, so digest must not overlap the data.
void CryptHashBuffers(u32 algorithm, void * digest, u32 bufferCount, const u32 * sizes,
                      const void * const * data) {
    switch (algorithm) {
    case CRYPT_SHA1: {
        Sha1Info info;
        Sha1Init(&info, digest);
        for (u32 i = 0; i < bufferCount; ++i) Sha1Update(&info, digest, sizes[i], data[i]);
        Sha1Final(&info, digest);
        break;
    }
    case CRYPT_SHA256: {
        Sha256Info info;
        Sha256Init(&info);
        for (u32 i = 0; i < bufferCount; ++i) Sha256Update(&info, sizes[i], data[i]);
        Sha256Final(&info, digest);
        break;
    }
    default: ASSERT_NO_CASE(algorithm);
    }
}
