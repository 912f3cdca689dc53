#include "base/rtl/str.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

template <class C>
static bool IsBlank(C character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

template <class C>
static u32 DigitValue(C character) {
    if (character >= '0' && character <= '9') return static_cast<u32>(character - '0');
    if (character >= 'a' && character <= 'z') return static_cast<u32>(character - 'a' + 10);
    if (character >= 'A' && character <= 'Z') return static_cast<u32>(character - 'A' + 10);
    return 255;
}

template <class C>
static bool SkipSign(const C ** cursor) {  // whether it was a minus
    const bool minus = **cursor == '-';
    if (minus || **cursor == '+') ++*cursor;
    return minus;
}

struct Integer {
    u64 magnitude;  // stops growing above 32 bits
    bool negative;
};

template <class C>
static Integer ParseInteger(const C * text, const C ** end, u32 base) {
    constexpr u64 TOO_LARGE = u64{1} << 32;
    const C * at = text;
    while (IsBlank(*at)) ++at;
    Integer result{0, SkipSign(&at)};
    if ((base == 0 || base == 16) && at[0] == '0' && (at[1] | 0x20) == 'x' && DigitValue(at[2]) < 16) {
        at += 2;
        base = 16;
    }
    if (base == 0) base = *at == '0' ? 8 : 10;
    const C * const digits = at;
    for (u32 digit; (digit = DigitValue(*at)) < base; ++at)
        result.magnitude = std::min(result.magnitude * base + digit, TOO_LARGE);
    if (end) *end = at == digits ? text : at;
    return result;
}

static i32 ToInt(Integer value) {
    constexpr i64 MIN = std::numeric_limits<i32>::min();
    constexpr i64 MAX = std::numeric_limits<i32>::max();
    const i64 exact = value.negative ? -static_cast<i64>(value.magnitude) : static_cast<i64>(value.magnitude);
    return static_cast<i32>(std::clamp(exact, MIN, MAX));
}

// A minus counts down from 2^32, unless the number was out of range.
static u32 ToUnsigned(Integer value) {
    constexpr u32 MAX = std::numeric_limits<u32>::max();
    if (value.magnitude > MAX) return MAX;
    return value.negative ? 0 - static_cast<u32>(value.magnitude) : static_cast<u32>(value.magnitude);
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
    constexpr i64 MOST = 100000;  // far beyond any double, and still few digits
    return static_cast<i32>(std::clamp(exponent, -MOST, MOST));
}

// The digits that decide the value, as narrow text for from_chars. What lies behind them only moves
// the exponent.
struct Decimal {
    static constexpr u32 MAX_DIGITS = 40;
    char text[MAX_DIGITS + 16];
    u32 count = 0;
    i64 exponent = 0;

    void Add(char16_t digit, bool behindPoint) {
        if (count < MAX_DIGITS) {
            if (count || digit != '0') text[count++] = static_cast<char>(digit);
            exponent -= behindPoint;
        } else {
            exponent += !behindPoint;
        }
    }

    f32 Value() {
        if (!count) return 0;
        char * end = text + count;
        *end++ = 'e';
        end = std::to_chars(end, text + sizeof(text), LimitExponent(exponent)).ptr;
        f64 value = 0;
        const auto result = std::from_chars(text, end, value);
        const bool large = result.ec == std::errc::result_out_of_range && exponent > 0;
        return large ? std::numeric_limits<f32>::infinity() : static_cast<f32>(value);
    }
};

static bool IsDigit(char16_t character) { return character >= '0' && character <= '9'; }

// The number behind an "e" or "p". 0 when there is none: the cursor then stays where it is.
static i64 TakeExponent(const char16_t ** cursor, char16_t mark) {
    const char16_t * at = *cursor + 1;
    if ((**cursor | 0x20) != mark) return 0;
    const bool minus = SkipSign(&at);
    if (!IsDigit(*at)) return 0;
    const i64 exponent = StrToInt(at, cursor);
    return minus ? -exponent : exponent;
}

f32 StrToDecimal(const char16_t * text, const char16_t ** end) {
    const char16_t * at = text;
    while (IsBlank(*at)) ++at;
    const bool negative = SkipSign(&at);

    Decimal decimal;
    u32 digits = 0;
    for (bool behindPoint = false;; ++at) {
        if (*at == '.' && !behindPoint) {
            behindPoint = true;
        } else if (IsDigit(*at)) {
            decimal.Add(*at, behindPoint);
            ++digits;
        } else {
            break;
        }
    }
    if (digits)
        decimal.exponent += TakeExponent(&at, 'e');
    else
        at = text;
    if (end) *end = at;
    const f32 value = decimal.Value();
    return negative && digits ? -value : value;
}

// "0x1.8p3": each digit stands for four bits. Those that a double cannot hold only tell that something is
// there, which decides how it is rounded.
static bool TakeHexadecimal(const char16_t ** cursor, f64 * value) {
    const char16_t * at = *cursor;
    if (at[0] != '0' || (at[1] | 0x20) != 'x') return false;
    at += 2;
    u64 mantissa = 0;
    i64 exponent = 0;
    bool isNumber = false;
    for (bool behindPoint = false;; ++at) {
        const u32 digit = DigitValue(*at);
        if (*at == '.' && !behindPoint) {
            behindPoint = true;
        } else if (digit >= 16) {
            break;
        } else {
            const bool fits = !(mantissa >> 60);
            mantissa = fits ? mantissa << 4 | digit : mantissa | (digit != 0);
            exponent += 4 * (!fits - behindPoint);
            isNumber = true;
        }
    }
    if (!isNumber) return false;
    exponent += TakeExponent(&at, 'p');
    *value = std::ldexp(static_cast<f64>(mantissa), LimitExponent(exponent));
    *cursor = at;
    return true;
}

static bool TakeWord(const char16_t ** cursor, const char16_t * word) {
    const u32 length = StrLen(word);
    if (StrCmpI(*cursor, word, length)) return false;
    *cursor += length;
    return true;
}

f32 StrToFloat(const char16_t * text, const char16_t ** end) {
    const char16_t * at = text;
    while (IsBlank(*at)) ++at;
    const bool negative = SkipSign(&at);
    f64 value;
    if (TakeWord(&at, u"infinity") || TakeWord(&at, u"inf"))
        value = std::numeric_limits<f64>::infinity();
    else if (TakeWord(&at, u"nan"))
        value = std::numeric_limits<f64>::quiet_NaN();
    else if (!TakeHexadecimal(&at, &value))
        return StrToDecimal(text, end);
    if (end) *end = at;
    return static_cast<f32>(negative ? -value : value);
}
