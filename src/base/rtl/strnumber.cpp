/*
 * Reads integers and floats from the start of a text, without regard to the locale. The integer
 * functions share ParseInteger, which returns a clamped magnitude and a sign, and then turn these
 * into a signed or unsigned result. StrToFloat tries the words for infinity and NaN, then
 * hexadecimal, and leaves the rest to StrToDecimal, which collects the digits in a Decimal and
 * lets std::from_chars convert them. If end is given, it receives the position after the number,
 * or the start of the text if there is no number.
 */
#include "base/rtl/str.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

static constexpr char LOWERCASE_BIT = 0x20;  // converts ASCII letters to lower case

template <class C>
static bool IsWhitespace(C character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

static constexpr u32 NO_DIGIT = 255;  // higher than the digits of any base

// Letters count from 10, so 'z' is 35. Any other character, including the terminator, gives
// NO_DIGIT, which ends the digit loops.
template <class C>
static u32 GetDigitValue(C character) {
    if (character >= '0' && character <= '9') return static_cast<u32>(character - '0');
    if (character >= 'a' && character <= 'z') return static_cast<u32>(character - 'a' + 10);
    if (character >= 'A' && character <= 'Z') return static_cast<u32>(character - 'A' + 10);
    return NO_DIGIT;
}

template <class C>
static bool SkipSign(const C ** cursor) {  // returns true for a minus
    const bool isNegative = **cursor == '-';
    if (isNegative || **cursor == '+') ++*cursor;
    return isNegative;
}

struct ParsedInteger {
    u64 magnitude;  // clamped to 2^32
    bool isNegative;
};

template <class C>
static ParsedInteger ParseInteger(const C * text, const C ** end, u32 base) {
    constexpr u64 OUT_OF_RANGE = u64{1} << 32;
    const C * cursor = text;
    while (IsWhitespace(*cursor)) ++cursor;
    ParsedInteger result{0, SkipSign(&cursor)};
    // The prefix counts only if a hexadecimal digit follows. Otherwise "0xg" is read as the number
    // 0 and ends at the x.
    if ((base == 0 || base == 16) && cursor[0] == '0' && (cursor[1] | LOWERCASE_BIT) == 'x' &&
        GetDigitValue(cursor[2]) < 16) {
        cursor += 2;
        base = 16;
    }
    // The leading 0 is not skipped, so that "0" by itself still has a digit.
    if (base == 0) base = *cursor == '0' ? 8 : 10;
    const C * const digits = cursor;
    // Clamping at 2^32 keeps the product within 64 bits but still shows the callers that the value
    // is too large. The loop goes on, so that end lies after all the digits.
    for (u32 digit; (digit = GetDigitValue(*cursor)) < base; ++cursor)
        result.magnitude = std::min(result.magnitude * base + digit, OUT_OF_RANGE);
    if (end) *end = cursor == digits ? text : cursor;
    return result;
}

// An i64 holds the clamped magnitude with either sign, so "-2147483648" stays exact and
// "3000000000" becomes 2147483647.
static i32 ToInt(ParsedInteger value) {
    constexpr i64 MIN = std::numeric_limits<i32>::min();
    constexpr i64 MAX = std::numeric_limits<i32>::max();
    const i64 exact =
        value.isNegative ? -static_cast<i64>(value.magnitude) : static_cast<i64>(value.magnitude);
    return static_cast<i32>(std::clamp(exact, MIN, MAX));
}

// "-1" becomes 2^32 - 1, as with strtoul.
static u32 ToUnsigned(ParsedInteger value) {
    constexpr u32 MAX = std::numeric_limits<u32>::max();
    // Out of range gives the largest value, even after a minus.
    if (value.magnitude > MAX) return MAX;
    return value.isNegative ? 0 - static_cast<u32>(value.magnitude) : static_cast<u32>(value.magnitude);
}

i32 StrToInt(const char16_t * text, const char16_t ** end, u32 base) {
    return ToInt(ParseInteger(text, end, base));
}
i32 StrToIntA(const char * text, const char ** end, u32 base) { return ToInt(ParseInteger(text, end, base)); }
u32 StrToUnsigned(const char16_t * text, const char16_t ** end, u32 base) {
    return ToUnsigned(ParseInteger(text, end, base));
}
u32 StrToUnsignedA(const char * text, const char ** end, u32 base) {
    return ToUnsigned(ParseInteger(text, end, base));
}

static i32 LimitExponent(i64 exponent) {
    constexpr i64 MAX_EXPONENT = 100000;  // far out of a double's range, but short as text
    return static_cast<i32>(std::clamp(exponent, -MAX_EXPONENT, MAX_EXPONENT));
}

// The significant digits as text for std::from_chars. Digits after the first MAX_DIGITS only change the exponent.
struct Decimal {
    static constexpr u32 MAX_DIGITS = 40;
    // The space after the digits is for the 'e' and an exponent of up to seven characters, such as
    // "-100000".
    char text[MAX_DIGITS + 16];
    u32 count = 0;
    i64 exponent = 0;

    void AddDigit(char16_t digit, bool isFraction) {
        if (count < MAX_DIGITS) {
            // Leading zeros are not stored, but after the point they still lower the exponent:
            // "0.05" becomes the text "5" with the exponent -2.
            if (count || digit != '0') text[count++] = static_cast<char>(digit);
            exponent -= isFraction;
        } else {  // further digits only scale the number
            exponent += !isFraction;
        }
    }

    f32 ToFloat() {
        if (!count) return 0;
        char * end = text + count;
        *end++ = 'e';
        end = std::to_chars(end, text + sizeof(text), LimitExponent(exponent)).ptr;
        f64 value = 0;
        const auto result = std::from_chars(text, end, value);
        // std::from_chars reports overflow and underflow with the same error and leaves value at
        // 0, so the sign of the exponent tells them apart.
        const bool isOverflow = result.ec == std::errc::result_out_of_range && exponent > 0;
        return isOverflow ? std::numeric_limits<f32>::infinity() : static_cast<f32>(value);
    }
};

static bool IsDigit(char16_t character) { return character >= '0' && character <= '9'; }

// Parses the exponent after `letter` ("e" or "p"). Returns 0 and leaves the cursor unchanged if there is none.
static i64 ParseExponent(const char16_t ** cursor, char16_t letter) {
    const char16_t * position = *cursor + 1;
    if ((**cursor | LOWERCASE_BIT) != letter) return 0;
    const bool isNegative = SkipSign(&position);
    // Without a digit the letter is not part of the number, so "2em" ends before the e.
    if (!IsDigit(*position)) return 0;
    const i64 exponent = StrToInt(position, cursor);  // also moves the cursor after the number
    return isNegative ? -exponent : exponent;
}

f32 StrToDecimal(const char16_t * text, const char16_t ** end) {
    const char16_t * cursor = text;
    while (IsWhitespace(*cursor)) ++cursor;
    const bool isNegative = SkipSign(&cursor);

    Decimal decimal;
    // Also counts the zeros that Decimal drops, so that "0" is a number and "." is not.
    u32 digits = 0;
    for (bool isFraction = false;; ++cursor) {
        if (*cursor == '.' && !isFraction) {
            isFraction = true;
        } else if (IsDigit(*cursor)) {
            decimal.AddDigit(*cursor, isFraction);
            ++digits;
        } else {
            break;
        }
    }
    if (digits)
        decimal.exponent += ParseExponent(&cursor, 'e');
    else
        cursor = text;
    if (end) *end = cursor;
    const f32 value = decimal.ToFloat();
    return isNegative && digits ? -value : value;
}

// Parses "0x1.8p3". Each digit has four bits. The lowest bit of the mantissa is set if a further digit is not zero,
// so that the result is rounded correctly.
static bool ParseHexFloat(const char16_t ** cursor, f64 * value) {
    const char16_t * position = *cursor;
    if (position[0] != '0' || (position[1] | LOWERCASE_BIT) != 'x') return false;
    position += 2;
    u64 mantissa = 0;
    i64 exponent = 0;
    bool isNumber = false;
    for (bool isFraction = false;; ++position) {
        const u32 digit = GetDigitValue(*position);
        if (*position == '.' && !isFraction) {
            isFraction = true;
        } else if (digit >= 16) {
            break;
        } else {
            // Once the mantissa is full, its last bit records whether the other digits are all 0, for rounding.
            const bool hasFreeBits = !(mantissa >> 60);
            mantissa = hasFreeBits ? mantissa << 4 | digit : mantissa | (digit != 0);
            // A stored fraction digit gives -4, a dropped integer digit +4, and the other two
            // cases 0. So "0x1.8p3" has the mantissa 24 and the exponent -4 + 3 = -1, which gives
            // 12.
            exponent += 4 * (!hasFreeBits - isFraction);
            isNumber = true;
        }
    }
    // A bare "0x" is left to the decimal parser, which reads its 0.
    if (!isNumber) return false;
    exponent += ParseExponent(&position, 'p');
    *value = std::ldexp(static_cast<f64>(mantissa), LimitExponent(exponent));
    *cursor = position;
    return true;
}

static bool SkipWord(const char16_t ** cursor, const char16_t * word) {
    const u32 length = StrLen(word);
    if (StrCmpI(*cursor, word, length)) return false;
    *cursor += length;
    return true;
}

f32 StrToFloat(const char16_t * text, const char16_t ** end) {
    const char16_t * cursor = text;
    while (IsWhitespace(*cursor)) ++cursor;
    const bool isNegative = SkipSign(&cursor);
    f64 value;
    // The longer word must come first, or "infinity" would end after "inf".
    if (SkipWord(&cursor, u"infinity") || SkipWord(&cursor, u"inf"))
        value = std::numeric_limits<f64>::infinity();
    else if (SkipWord(&cursor, u"nan"))
        value = std::numeric_limits<f64>::quiet_NaN();
    else if (!ParseHexFloat(&cursor, &value))
        return StrToDecimal(text, end);
    if (end) *end = cursor;
    return static_cast<f32>(isNegative ? -value : value);
}
