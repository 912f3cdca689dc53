#include "host/text.h"

// Over-long forms, surrogates and what lies above U+10FFFF are refused by the range of the second byte.
char32_t TextNextLong(const char ** cursor, const char * end) {
    const u8 first = static_cast<u8>(*(*cursor)++);
    u32      more = 0;
    if (first >= 0xC2 && first < 0xE0) more = 1;
    if (first >= 0xE0 && first < 0xF0) more = 2;
    if (first >= 0xF0 && first < 0xF5) more = 3;
    if (!more) return TEXT_INVALID;

    u8 low = 0x80;
    u8 high = 0xBF;
    if (first == 0xE0) low = 0xA0;
    if (first == 0xED) high = 0x9F;
    if (first == 0xF0) low = 0x90;
    if (first == 0xF4) high = 0x8F;

    char32_t point = first & (0x3F >> more);
    for (; more; --more) {
        if (*cursor == end) return TEXT_INVALID;
        const u8 next = static_cast<u8>(**cursor);
        if (next < low || next > high) return TEXT_INVALID;
        point = (point << 6) | (next & 0x3F);
        ++*cursor;
        low = 0x80;
        high = 0xBF;
    }
    return point;
}

u32 TextPut(char * dest, char32_t point) {
    if (point < 0x80) {
        dest[0] = static_cast<char>(point);
        return 1;
    }
    const u32 bytes = point < 0x800 ? 2 : point < 0x10000 ? 3 : 4;
    for (u32 i = bytes - 1; i; --i, point >>= 6) dest[i] = static_cast<char>(0x80 | (point & 0x3F));
    dest[0] = static_cast<char>((0xF00 >> bytes) | point);
    return bytes;
}

template <class To, class From>
static u32 TextConvert(To * dest, u32 room, const From * source) {
    if (!room) return 0;
    const From * end = source;
    while (*end) ++end;
    u32 length = 0;
    while (source != end) {
        To        form[4];
        const u32 count = TextPut(form, TextNext(&source, end));
        if (count > room - 1 - length) break;
        for (u32 i = 0; i < count; ++i) dest[length++] = form[i];
    }
    dest[length] = 0;
    return length;
}

u32 TextToUtf8(char * dest, u32 bytes, const char16_t * source) { return TextConvert(dest, bytes, source); }
u32 TextFromUtf8(char16_t * dest, u32 chars, const char * source) { return TextConvert(dest, chars, source); }
