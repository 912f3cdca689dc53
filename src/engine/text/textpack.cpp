#include "engine/text/textpack.h"

void TextUnpack(const TextRecord & record, const u8 * payload, u32 bytes, TArray<char16_t> * text) {
    const u32 bitsPerChar = record.bitsPerChar;
    if (!bitsPerChar || bitsPerChar > 16) return;
    if (!record.base && bitsPerChar == 16 && bytes % 2 == 0) {
        MemCopy(text->AddUninit(bytes / 2), payload, bytes);
        for (u32 i = text->Count() - bytes / 2; i < text->Count(); ++i)
            if (!(*text)[i]) return text->SetCount(i);
        return;
    }
    const u64 mask = (u64{1} << bitsPerChar) - 1;
    u64 bitBuffer = 0;
    u32 bufferedBits = 0;
    u32 count = bytes * 8 / bitsPerChar;
    char16_t * const textStart = text->AddUninit(count);
    char16_t * next = textStart;
    for (; count; --count) {
        while (bufferedBits < bitsPerChar) {
            bitBuffer |= u64{*payload++} << bufferedBits;
            bufferedBits += 8;
        }
        const u32 code = static_cast<u32>(bitBuffer & mask);
        if (!code) break;
        *next++ = code < TEXT_PACK_COMMON_COUNT
                      ? TEXT_PACK_COMMON_CHARS[code]
                      : static_cast<char16_t>(record.base + code - TEXT_PACK_COMMON_COUNT);
        bitBuffer >>= bitsPerChar;
        bufferedBits -= bitsPerChar;
    }
    text->SetCount(text->Count() - count);
}
