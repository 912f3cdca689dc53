#include "host/system/text.h"
#include <bit>
#include <cstring>
#include <emmintrin.h>
#include <locale.h>
#include <wctype.h>

char32_t TextReadMultiByte(const char ** cursor, const char * end) {
    const u8 firstByte = static_cast<u8>(*(*cursor)++);
    u32 continuationBytes = 0;
    if (firstByte >= 0xC2 && firstByte < 0xE0) continuationBytes = 1;
    if (firstByte >= 0xE0 && firstByte < 0xF0) continuationBytes = 2;
    if (firstByte >= 0xF0 && firstByte < 0xF5) continuationBytes = 3;
    if (!continuationBytes) return TEXT_INVALID;

    // The range of the second byte excludes over-long sequences, surrogates and values above U+10FFFF.
    u8 minNext = 0x80;
    u8 maxNext = 0xBF;
    if (firstByte == 0xE0) minNext = 0xA0;
    if (firstByte == 0xED) maxNext = 0x9F;
    if (firstByte == 0xF0) minNext = 0x90;
    if (firstByte == 0xF4) maxNext = 0x8F;

    char32_t codePoint = firstByte & (0x3F >> continuationBytes);
    for (; continuationBytes; --continuationBytes) {
        if (*cursor == end) return TEXT_INVALID;
        const u8 next = static_cast<u8>(**cursor);
        if (next < minNext || next > maxNext) return TEXT_INVALID;
        codePoint = (codePoint << 6) | (next & 0x3F);
        ++*cursor;
        minNext = 0x80;
        maxNext = 0xBF;
    }
    return codePoint;
}

u32 TextWriteCodePoint(char * dest, char32_t codePoint) {
    if (codePoint < 0x80) {
        dest[0] = static_cast<char>(codePoint);
        return 1;
    }
    const u32 bytes = codePoint < 0x800 ? 2 : codePoint < 0x10000 ? 3 : 4;
    for (u32 i = bytes - 1; i; --i, codePoint >>= 6) dest[i] = static_cast<char>(0x80 | (codePoint & 0x3F));
    // The first byte begins with as many 1 bits as the sequence has bytes.
    dest[0] = static_cast<char>((0xF00 >> bytes) | codePoint);
    return bytes;
}

char32_t TextToLower(char32_t codePoint) {
    static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (codePoint < 0x80 || !locale) return codePoint >= 'A' && codePoint <= 'Z' ? codePoint + 32 : codePoint;
    const char32_t lower = static_cast<char32_t>(towlower_l(static_cast<wint_t>(codePoint), locale));
    // Keeps a letter whose lower case has another length in UTF-8, so that equal texts have equal lengths.
    char encoded[4];
    return TextWriteCodePoint(encoded, lower) == TextWriteCodePoint(encoded, codePoint) ? lower : codePoint;
}

// Reads eight characters at a time from addresses that are multiples of 16. Such a read may go beyond the text, but
// never into another memory page.
__attribute__((no_sanitize("address", "thread"))) usize TextLength(const char16_t * text) {
    const uptr address = reinterpret_cast<uptr>(text);
    if (address & 1) {  // unaligned text
        usize length = 0;
        char16_t unit;
        while (std::memcpy(&unit, text + length, sizeof(unit)), unit) ++length;
        return length;
    }
    const __m128i zero = _mm_setzero_si128();
    const u32 bytesBefore = static_cast<u32>(address & 15);
    const __m128i * block = reinterpret_cast<const __m128i *>(address - bytesBefore);
    // The shifts clear the bits of the bytes before the text.
    u32 zeroMask = static_cast<u32>(_mm_movemask_epi8(_mm_cmpeq_epi16(*block, zero))) >> bytesBefore
                                                                                             << bytesBefore;
    while (!zeroMask) zeroMask = static_cast<u32>(_mm_movemask_epi8(_mm_cmpeq_epi16(*++block, zero)));
    const uptr end = reinterpret_cast<uptr>(block) + static_cast<u32>(std::countr_zero(zeroMask));
    return (end - address) / sizeof(char16_t);
}

// Fast path: most text is ASCII. Converts 16 characters, or returns false if one of them is not ASCII.
static bool TryConvertAscii(char16_t * dest, const char * source) {
    const __m128i text = _mm_loadu_si128(reinterpret_cast<const __m128i *>(source));
    if (_mm_movemask_epi8(text)) return false;
    const __m128i zero = _mm_setzero_si128();
    _mm_storeu_si128(reinterpret_cast<__m128i *>(dest), _mm_unpacklo_epi8(text, zero));
    _mm_storeu_si128(reinterpret_cast<__m128i *>(dest + 8), _mm_unpackhi_epi8(text, zero));
    return true;
}
static bool TryConvertAscii(char * dest, const char16_t * source) {
    const __m128i low = _mm_loadu_si128(reinterpret_cast<const __m128i *>(source));
    const __m128i high = _mm_loadu_si128(reinterpret_cast<const __m128i *>(source + 8));
    const __m128i nonAsciiBits =
        _mm_and_si128(_mm_or_si128(low, high), _mm_set1_epi16(static_cast<i16>(0xFF80)));
    if (_mm_movemask_epi8(_mm_cmpeq_epi16(nonAsciiBits, _mm_setzero_si128())) != 0xFFFF) return false;
    _mm_storeu_si128(reinterpret_cast<__m128i *>(dest), _mm_packus_epi16(low, high));
    return true;
}

template <class To, class From>
static u32 ConvertText(To * dest, u32 capacity, const From * source, const From * end) {
    constexpr u32 BLOCK_CHARS = 16;
    if (!capacity) return 0;
    const u32 maxLength = capacity - 1;
    u32 length = 0;
    while (source != end && length != maxLength) {
        if (end - source >= BLOCK_CHARS && maxLength - length >= BLOCK_CHARS &&
            TryConvertAscii(dest + length, source)) {
            source += BLOCK_CHARS;
            length += BLOCK_CHARS;
        } else if (static_cast<char16_t>(*source) < 0x80) {
            dest[length++] = static_cast<To>(*source++);
        } else {
            To encoded[4];
            const u32 count = TextWriteCodePoint(encoded, TextReadCodePoint(&source, end));
            if (count > maxLength - length) break;
            for (u32 i = 0; i < count; ++i) dest[length++] = encoded[i];
        }
    }
    dest[length] = 0;
    return length;
}

u32 TextToUtf8(char * dest, u32 bytes, const char16_t * source) {
    return ConvertText(dest, bytes, source, source + TextLength(source));
}
u32 TextFromUtf8(char16_t * dest, u32 chars, const char * source) {
    return ConvertText(dest, chars, source, source + std::strlen(source));
}
