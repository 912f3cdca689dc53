#include "net/services/connectioncipher.h"

static HCryptKey CreateCipherKey(const u8 (&material)[CIPHER_KEY_BYTES]) {
    TArray<u8> key;
    constexpr u32 NO_FLAGS = 0;
    CryptKeyFold(CRYPT_RC4, NO_FLAGS, sizeof(material), material, &key);
    const HCryptKey handle = CryptKeyCreate(CRYPT_RC4, key.Count(), key.Data());
    MemWipe(key.Data(), key.Count());
    return handle;
}

ConnectionCipher::ConnectionCipher(const u8 (&cipherKey)[CIPHER_KEY_BYTES],
                                   const u8 (&macKey)[CIPHER_KEY_BYTES])
    : m_cipher(CreateCipherKey(cipherKey)) {
    MemCopy(m_macKey, macKey, sizeof(m_macKey));
}

u64 ConnectionCipher::ComputeNextMac(u32 bytes, const u8 * cipherText) {
    constexpr u32 BLOCK_BYTES = 64, DIGEST_BYTES = 32;
    constexpr u8 INNER_PAD_BYTE = 0x36, OUTER_PAD_BYTE = 0x5C;
    u8 innerPad[BLOCK_BYTES], outerPad[BLOCK_BYTES], digest[DIGEST_BYTES];
    for (u32 i = 0; i < BLOCK_BYTES; ++i) {
        const u8 key = i < sizeof(m_macKey) ? m_macKey[i] : u8{0};
        innerPad[i] = key ^ INNER_PAD_BYTE;
        outerPad[i] = key ^ OUTER_PAD_BYTE;
    }
    const u64 recordNumber = m_recordCount++;
    const u32 innerSizes[] = {sizeof(innerPad), sizeof(recordNumber), bytes},
              outerSizes[] = {sizeof(outerPad), sizeof(digest)};
    const void *innerParts[] = {innerPad, &recordNumber, cipherText}, *outerParts[] = {outerPad, digest};
    CryptHashBuffers(CRYPT_SHA256, digest, ArrayLength(innerParts), innerSizes, innerParts);
    CryptHashBuffers(CRYPT_SHA256, digest, ArrayLength(outerParts), outerSizes, outerParts);
    return MemLoad<u64>(digest);
}

void ConnectionCipher::Encrypt(u32 bytes, const void * plain, TArray<u8> * records) {
    constexpr u32 MAX_RECORD_BYTES = 0xFFFF;
    TArray<u8> cipherText;
    for (const auto * cursor = static_cast<const u8 *>(plain); bytes;) {
        const u16 cipherTextBytes = static_cast<u16>(std::min(bytes, MAX_RECORD_BYTES));
        Process(cipherTextBytes, cursor, &cipherText);
        const u64 mac = ComputeNextMac(cipherTextBytes, cipherText.Data());
        records->AddArray(reinterpret_cast<const u8 *>(&cipherTextBytes), sizeof(cipherTextBytes));
        records->AddArray(cipherText.Data(), cipherTextBytes);
        records->AddArray(reinterpret_cast<const u8 *>(&mac), sizeof(mac));
        cursor += cipherTextBytes;
        bytes -= cipherTextBytes;
    }
}

bool ConnectionCipher::Decrypt(u32 bytes, const void * received, TArray<u8> * plain) {
    TArray<u8> recordPlain;
    u32 offset = 0;
    m_bufferedRecords.AddArray(static_cast<const u8 *>(received), bytes);
    while (m_bufferedRecords.Count() - offset >= CIPHER_OVERHEAD_BYTES) {
        const u8 * const record = &m_bufferedRecords[offset];
        const u32 cipherTextBytes = MemLoad<u16>(record);
        if (m_bufferedRecords.Count() - offset < CIPHER_OVERHEAD_BYTES + cipherTextBytes) break;
        const u8 * const cipherText = record + sizeof(u16);
        if (ComputeNextMac(cipherTextBytes, cipherText) != MemLoad<u64>(cipherText + cipherTextBytes))
            return false;
        Process(cipherTextBytes, cipherText, &recordPlain);
        plain->AddArray(recordPlain.Data(), cipherTextBytes);
        offset += CIPHER_OVERHEAD_BYTES + cipherTextBytes;
    }
    m_bufferedRecords.Delete(0, offset);
    return true;
}
