#include "net/services/connectioncipher.h"

static HCryptKey MakeTextKey(const u8 (&material)[CIPHER_KEY_BYTES]) {
    TArray<u8> key;
    CryptKeyFold(CRYPT_RC4, 0, sizeof(material), material, &key);
    const HCryptKey handle = CryptKeyCreate(CRYPT_RC4, key.Count(), key.Data());
    MemWipe(key.Data(), key.Count());
    return handle;
}

ConnectionCipher::ConnectionCipher(const u8 (&textKey)[CIPHER_KEY_BYTES],
                                   const u8 (&macKey)[CIPHER_KEY_BYTES])
    : m_text(MakeTextKey(textKey)) {
    MemCopy(m_macKey, macKey, sizeof(m_macKey));
}

u64 ConnectionCipher::ComputeMac(u32 bytes, const u8 * text) {
    constexpr u32 BLOCK_BYTES = 64, DIGEST_BYTES = 32;
    u8 inner[BLOCK_BYTES], outer[BLOCK_BYTES], digest[DIGEST_BYTES];
    for (u32 i = 0; i < BLOCK_BYTES; ++i) {
        const u8 key = i < sizeof(m_macKey) ? m_macKey[i] : u8{0};
        inner[i] = key ^ 0x36;
        outer[i] = key ^ 0x5C;
    }
    const u64 count = m_count++;
    const u32 innerSizes[] = {sizeof(inner), sizeof(count), bytes},
              outerSizes[] = {sizeof(outer), sizeof(digest)};
    const void *innerParts[] = {inner, &count, text}, *outerParts[] = {outer, digest};
    CryptHashBuffers(CRYPT_SHA256, digest, ArrayLength(innerParts), innerSizes, innerParts);
    CryptHashBuffers(CRYPT_SHA256, digest, ArrayLength(outerParts), outerSizes, outerParts);
    return MemLoad<u64>(digest);
}

void ConnectionCipher::Seal(u32 bytes, const void * plain, TArray<u8> * records) {
    constexpr u32 MOST_BYTES = 0xFFFF;
    TArray<u8> text;
    for (const auto * at = static_cast<const u8 *>(plain); bytes;) {
        const u16 part = static_cast<u16>(std::min(bytes, MOST_BYTES));
        Process(part, at, &text);
        const u64 seal = ComputeMac(part, text.Data());
        records->AddArray(reinterpret_cast<const u8 *>(&part), sizeof(part));
        records->AddArray(text.Data(), part);
        records->AddArray(reinterpret_cast<const u8 *>(&seal), sizeof(seal));
        at += part;
        bytes -= part;
    }
}

bool ConnectionCipher::Open(u32 bytes, const void * received, TArray<u8> * plain) {
    TArray<u8> said;
    u32 at = 0;
    m_received.AddArray(static_cast<const u8 *>(received), bytes);
    while (m_received.Count() - at >= CIPHER_OVERHEAD_BYTES) {
        const u8 * const record = &m_received[at];
        const u32 textBytes = MemLoad<u16>(record);
        if (m_received.Count() - at < CIPHER_OVERHEAD_BYTES + textBytes) break;
        const u8 * const text = record + sizeof(u16);
        if (ComputeMac(textBytes, text) != MemLoad<u64>(text + textBytes)) return false;
        Process(textBytes, text, &said);
        plain->AddArray(said.Data(), textBytes);
        at += CIPHER_OVERHEAD_BYTES + textBytes;
    }
    m_received.Delete(0, at);
    return true;
}
