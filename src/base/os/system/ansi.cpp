#include "base/os/system/ansi.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/text.h"

u32 StrWideToAnsi(char * dest, const char16_t * source, u32 destChars) {
    ASSERT(destChars != 0xFFFFFFFF);
    ASSERT(dest != nullptr);
    // All "ANSI" texts of the program are UTF-8.
    return TextToUtf8(dest, destChars, source);
}

u32 StrAnsiToWide(char16_t * dest, const char * source, u32 destChars) {
    ASSERT(destChars != 0xFFFFFFFF);
    ASSERT(dest != nullptr);
    // All "ANSI" texts of the program are UTF-8.
    return TextFromUtf8(dest, destChars, source);
}

TArray<char16_t> StrAnsiToWide(const char * source) {
    TArray<char16_t> wideText;
    wideText.SetCount(StrBytesA(source));
    wideText.SetCount(StrAnsiToWide(wideText.Data(), source, wideText.Count()) + 1);
    return wideText;
}

// Windows-1252 differs from Latin-1 only in 0x80 to 0x9F. Its five undefined bytes map to the control characters of
// Latin-1.
static constexpr char16_t WINDOWS_1252[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

// TextReadCodePoint returns U+FFFD for invalid bytes, but a valid file may also contain that character (EF BF BD).
static bool TextIsUtf8(const char * text, const char * end) {
    while (text != end) {
        const char * start = text;
        // A text may contain U+FFFD itself, which is TEXT_INVALID, too: EF BF BD.
        if (TextReadCodePoint(&text, end) == TEXT_INVALID && !(text - start == 3 && *start == '\xEF'))
            return false;
    }
    return true;
}

u32 StrFileToWide(char16_t * dest, const void * text, u32 bytes, u32 destChars) {
    if (!destChars) return 0;
    const char * source = static_cast<const char *>(text);
    const char * end = source + bytes;
    const bool isUtf8 = TextIsUtf8(source, end);
    if (isUtf8 && bytes >= 3 && source[0] == '\xEF' && source[1] == '\xBB' && source[2] == '\xBF')
        source += 3;  // skips the byte-order mark

    u32 length = 0;
    while (source != end) {
        char16_t encoded[2];
        char32_t codePoint;
        if (isUtf8)
            codePoint = TextReadCodePoint(&source, end);
        else if (codePoint = static_cast<u8>(*source++); codePoint >= 0x80 && codePoint < 0xA0)
            codePoint = WINDOWS_1252[codePoint - 0x80];
        const u32 count = TextWriteCodePoint(encoded, codePoint);
        if (count > destChars - 1 - length) break;
        for (u32 i = 0; i < count; ++i) dest[length++] = encoded[i];
    }
    dest[length] = 0;
    return length;
}
