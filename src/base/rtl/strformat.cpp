/*
 * Formats printf-style text into a caller's buffer or at the end of a growing array. Both ways run
 * a CFormatter, which walks the format once: literal text is copied up to the next '%', and
 * conversions take their arguments from the formatter's own copy of the va_list. Numbers are first
 * written without a sign to a local buffer, then PutNumber adds padding, prefix and zeros. The Put
 * functions write only while there is room but count the whole length, so bounded callers can
 * truncate and the growing one learns how much to reserve for a second pass.
 */
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/text.h"
#include <charconv>
#include <cmath>

// The number of decimal places of the smallest double.
static constexpr i32 MAX_FLOAT_PRECISION = 1074;
// Room for the longest fixed text: the largest double has 309 digits before the point, and up to
// 1074 follow it. The rest leaves space for the point, including one that EnsureDecimalPoint
// inserts.
static constexpr u32 FLOAT_CHARS = 309 + MAX_FLOAT_PRECISION + 8;
static constexpr i32 DEFAULT_FLOAT_PRECISION = 6;
static constexpr char LOWERCASE_BIT = 0x20;  // converts ASCII letters to lower case
static constexpr u32 INTEGER_CHARS = 24;     // enough for 64 bits in octal

namespace {
struct Digits {  // a number's text without its sign
    char * begin;
    char * end;
    u32 Count() const { return static_cast<u32>(end - begin); }
};
}  // namespace

static void ToUpperCase(Digits digits) {
    for (char * cursor = digits.begin; cursor != digits.end; ++cursor)
        if (*cursor >= 'a' && *cursor <= 'z') *cursor = static_cast<char>(*cursor - ('a' - 'A'));
}

// The '#' flag prints a decimal point even if no digits follow.
static void EnsureDecimalPoint(Digits * digits) {
    // Stops at a point, at the exponent mark or at the end, so "1e+05" becomes "1.e+05" and "100"
    // becomes "100.".
    char * cursor = digits->begin;
    while (cursor != digits->end && *cursor != 'e' && *cursor != '.') ++cursor;
    if (cursor != digits->end && *cursor == '.') return;
    std::memmove(cursor + 1, cursor, static_cast<usize>(digits->end++ - cursor));
    *cursor = '.';
}

static char * FormatScientific(char * buffer, f64 value, i32 precision) {
    return std::to_chars(buffer, buffer + FLOAT_CHARS, value, std::chars_format::scientific, precision).ptr;
}

// "%#g" keeps trailing zeros, which std::chars_format::general removes.
static char * FormatGeneralPadded(char * buffer, f64 value, i32 precision) {
    const i32 digits = precision ? precision : 1;
    // The exponent must come from the rounded text, not from the value: 9.9999999 with 6 digits
    // rounds to "1.00000e+01", so its exponent is 1 and it is printed as "10.0000".
    char * end = FormatScientific(buffer, value, digits - 1);
    char * exponentMark = end;
    while (*--exponentMark != 'e') {
    }
    i32 exponent = 0;
    // std::from_chars accepts a minus but no plus, so a plus is skipped.
    std::from_chars(exponentMark[1] == '+' ? exponentMark + 2 : exponentMark + 1, end, exponent);
    if (exponent < -4 || exponent >= digits) return end;
    // Keeps the number of significant digits: with 6 of them, 100000 has the exponent 5 and gets 0
    // decimals, while 0.0001 has -4 and gets 9, because its leading zeros do not count.
    return std::to_chars(buffer, buffer + FLOAT_CHARS, value, std::chars_format::fixed, digits - 1 - exponent)
        .ptr;
}

// Expects a value without a sign, since PutFloat prints the sign itself. Infinity and NaN come out
// as words, so they skip the steps that look for an exponent or add a point.
static Digits FormatFloat(char * buffer, f64 value, const StrConversion & conversion) {
    const char letter = static_cast<char>(conversion.type | LOWERCASE_BIT);
    const i32 precision = conversion.precision < 0 ? DEFAULT_FLOAT_PRECISION
                                                   : std::min(conversion.precision, MAX_FLOAT_PRECISION);
    Digits digits{buffer, buffer};
    if (letter == 'e')
        digits.end = FormatScientific(buffer, value, precision);
    else if (letter == 'g' && conversion.alternate && std::isfinite(value))
        digits.end = FormatGeneralPadded(buffer, value, precision);
    else
        digits.end =
            std::to_chars(buffer, buffer + FLOAT_CHARS, value,
                          letter == 'f' ? std::chars_format::fixed : std::chars_format::general, precision)
                .ptr;
    if (conversion.alternate && std::isfinite(value)) EnsureDecimalPoint(&digits);
    if (conversion.type != letter) ToUpperCase(digits);
    return digits;
}

static Digits FormatInteger(char * buffer, u64 value, char type) {
    const int base = type == 'x' || type == 'X' || type == 'p' ? 16 : type == 'o' ? 8 : 10;
    const auto convert = [&](auto word) {
        return std::to_chars(buffer, buffer + INTEGER_CHARS, word, base).ptr;
    };
    Digits digits{buffer, value <= UINT32_MAX ? convert(static_cast<u32>(value)) : convert(value)};
    if (type == 'X' || type == 'p') ToUpperCase(digits);
    return digits;
}

// Writes to a limited destination, and also counts the length that the complete text would have. The format's
// character type F may be narrower than the text's C.
template <class C, class F = C>
class CFormatter {
public:
    // The last element is kept for the terminator, so chars must be at least 1. Copying the
    // va_list leaves the caller's unread, which lets PrintGrowing format the same arguments twice.
    CFormatter(C * dest, u32 chars, va_list args) : m_cursor(dest), m_lastChar(dest + chars - 1) {
        va_copy(m_args, args);
    }
    ~CFormatter() { va_end(m_args); }

    u64 Format(const F * format) {  // returns the complete length; the destination must not have size 0
        while (*format) {
            format = PutLiteral(format);
            if (!*format) break;
            // The fast path takes an argument only if it returns true, so the full parser can
            // start from the same letter.
            if (PutSimpleConversion(*++format)) {
                ++format;
                continue;
            }
            StrConversion conversion = StrFormatParseConversion(&format);
            // The parser stops before an unknown letter, which the next round prints as literal
            // text: "%y" stays "%y", but "%5y" becomes "%y" because the width is already consumed.
            if (conversion.type)
                PutConversion(&conversion);
            else
                PutChar('%');  // print an unknown conversion literally
        }
        *m_cursor = 0;
        return m_length;
    }

private:
    enum ConvertMode : bool {
        COUNT_ONLY,
        WRITE
    };
    struct Number {
        const char * prefix = "";
        u32 prefixChars = 0;
        i64 zeros = 0;  // before the digits
        Digits digits;
        bool isZeroPadded = false;
    };

    // With a narrow format and a wide destination, bytes from 0x80 up belong to longer UTF-8
    // sequences and must be decoded. The cast turns negative chars into large values, so they fail
    // the test too.
    static bool IsLiteral(F character) {  // can be copied without conversion
        return character && character != '%' &&
               (sizeof(C) == sizeof(F) || static_cast<char16_t>(character) < 0x80);
    }
    const F * PutLiteral(const F * format) {  // up to the next '%' or the end
        const F * const start = format;
        C * cursor = m_cursor;
        for (; cursor != m_lastChar && IsLiteral(*format); ++format) *cursor++ = static_cast<C>(*format);
        m_cursor = cursor;
        m_length += static_cast<usize>(format - start);

        // The rest must be processed even if the destination is full, because its length still
        // counts, and after a conversion that length differs from the number of bytes.
        const F * end = format;  // empty unless the destination is full or a character needs conversion
        while (*end && *end != '%') ++end;
        if constexpr (sizeof(C) == sizeof(F))
            PutText(format, static_cast<usize>(end - format));
        else
            ConvertString(format, end, SIZE_MAX, WRITE);
        return end;
    }
    void PutChar(C character) {
        if (m_cursor != m_lastChar) *m_cursor++ = character;
        ++m_length;
    }
    template <class From>
    void PutText(const From * text, usize count) {
        const usize fitCount = std::min(count, static_cast<usize>(m_lastChar - m_cursor));
        // A local copy, because a store through char * may alias members and would force reloads.
        C * cursor = m_cursor;
        for (usize i = 0; i < fitCount; ++i) *cursor++ = static_cast<C>(text[i]);
        m_cursor = cursor;
        m_length += count;
    }
    void PutRepeated(C character, i64 count) {
        // Callers pass width minus length unchecked, so a count of zero or less is normal and
        // means no padding.
        if (count <= 0) return;
        const usize fitCount = std::min(static_cast<usize>(count), static_cast<usize>(m_lastChar - m_cursor));
        for (usize i = 0; i < fitCount; ++i) m_cursor[i] = character;
        m_cursor += fitCount;
        m_length += static_cast<u64>(count);
    }

    // A fast path for the most common conversions, without flags, width or precision.
    bool PutSimpleConversion(F type) {
        char buffer[INTEGER_CHARS];
        if (type == 'u') {
            const char * end = std::to_chars(buffer, buffer + INTEGER_CHARS, va_arg(m_args, u32)).ptr;
            PutText(buffer, static_cast<usize>(end - buffer));
        } else if (type == 'd') {
            const char * end = std::to_chars(buffer, buffer + INTEGER_CHARS, va_arg(m_args, i32)).ptr;
            PutText(buffer, static_cast<usize>(end - buffer));
        } else if (type == 's') {
            PutString({}, va_arg(m_args, const F *));
        } else {
            return false;
        }
        return true;
    }

    void PutConversion(StrConversion * conversion) {
        // Arguments must be taken in printf's order: width, precision, value. A negative width
        // means left alignment, so -8 pads to 8 on the right. INT32_MIN cannot be negated and
        // counts as no width.
        if (conversion->widthFromArg) {
            conversion->width = va_arg(m_args, i32);
            if (conversion->width < 0) {
                conversion->leftAligned = true;
                conversion->width = conversion->width == INT32_MIN ? 0 : -conversion->width;
            }
        }
        if (conversion->precisionFromArg) conversion->precision = va_arg(m_args, i32);
        switch (conversion->arg) {
        case StrArg::NONE: return PutChar('%');
        case StrArg::INT32:
            if ((conversion->type | LOWERCASE_BIT) == 'c')
                return PutCharConversion(*conversion, va_arg(m_args, u32));
            if (conversion->type == 'd' || conversion->type == 'i')
                return PutSigned(*conversion, va_arg(m_args, i32));
            return PutInteger(*conversion, va_arg(m_args, u32));
        case StrArg::INT64:
            if (conversion->type == 'd' || conversion->type == 'i')
                return PutSigned(*conversion, va_arg(m_args, i64));
            return PutInteger(*conversion, va_arg(m_args, u64));
        case StrArg::FLOAT: return PutFloat(*conversion, va_arg(m_args, f64));
        case StrArg::NARROW: return PutString(*conversion, va_arg(m_args, const char *));
        case StrArg::POINTER: return PutPointer(*conversion, reinterpret_cast<uptr>(va_arg(m_args, void *)));
        case StrArg::WIDE: return PutString(*conversion, va_arg(m_args, const char16_t *));
        }
    }

    char GetSignChar(const StrConversion & conversion, bool negative) {
        return negative ? '-' : conversion.plusSign ? '+' : conversion.spaceSign ? ' ' : 0;
    }

    // In the order: padding, prefix, zeros, digits, padding.
    void PutNumber(const StrConversion & conversion, const Number & number) {
        // Negative if the number is wider than requested, and then nothing is padded. For "%06d"
        // and -42 it is 6 - (1 + 0 + 2) = 3.
        const i64 padding = conversion.width - (number.prefixChars + number.zeros + number.digits.Count());
        if (!conversion.leftAligned && !number.isZeroPadded) PutRepeated(' ', padding);
        PutText(number.prefix, number.prefixChars);
        // Zero padding goes between prefix and digits, so that example becomes "-00042" and not
        // "000-42".
        PutRepeated('0', number.zeros + (number.isZeroPadded ? std::max<i64>(padding, 0) : 0));
        PutText(number.digits.begin, number.digits.Count());
        if (conversion.leftAligned) PutRepeated(' ', padding);
    }

    void PutSigned(const StrConversion & conversion, i64 value) {
        // Negates in unsigned arithmetic, because the smallest i64 has no positive counterpart and
        // its negation would overflow.
        PutInteger(conversion, value < 0 ? 0 - static_cast<u64>(value) : static_cast<u64>(value),
                   GetSignChar(conversion, value < 0));
    }

    void PutInteger(const StrConversion & conversion, u64 value, char sign = 0) {
        char buffer[INTEGER_CHARS];
        Digits digits = FormatInteger(buffer, value, conversion.type);
        if (!conversion.width && conversion.precision < 0 && !conversion.alternate) {  // the common case
            if (sign) PutChar(static_cast<C>(sign));
            return PutText(digits.begin, digits.Count());
        }
        // As in printf, an explicit precision of 0 prints no digits for the value 0.
        if (!value && !conversion.precision) digits.end = digits.begin;
        i64 zeros = std::max<i64>(conversion.precision - i64{digits.Count()}, 0);
        // Holds either a sign or "0x". Only d and i pass a sign, so the two cannot collide, and
        // the case of the letter carries over into "0X".
        char prefix[2] = {sign, conversion.type};
        u32 prefixChars = sign != 0;
        if (conversion.alternate && (conversion.type | LOWERCASE_BIT) == 'x' && value) {
            prefix[0] = '0';
            prefixChars = 2;
        }
        // The '#' flag makes an octal number start with 0, so 8 becomes "010". Zeros from the
        // precision already do this, and so does the digit of the value 0, unless a precision of 0
        // removed it.
        if (conversion.alternate && conversion.type == 'o' && !zeros && (value || !conversion.precision))
            zeros = 1;
        PutNumber(conversion, {.prefix = prefix,
                               .prefixChars = prefixChars,
                               .zeros = zeros,
                               .digits = digits,
                               .isZeroPadded = conversion.zeroPadded && !conversion.leftAligned &&
                                               conversion.precision < 0});
    }

    void PutFloat(const StrConversion & conversion, f64 value) {
        char buffer[FLOAT_CHARS];
        // std::signbit also sees the sign of -0.0, which a comparison with 0 would miss.
        const char sign = GetSignChar(conversion, std::signbit(value));
        PutNumber(conversion,
                  {.prefix = &sign,
                   .prefixChars = sign != 0,
                   .digits = FormatFloat(buffer, std::fabs(value), conversion),
                   .isZeroPadded = conversion.zeroPadded && !conversion.leftAligned && std::isfinite(value)});
    }

    void PutPointer(const StrConversion & conversion, uptr value) {
        // Two digits per byte give all pointers the same length: with 8 bytes, 0x1F gets 14 zeros
        // before "1F". No "0x" is added, and the '0' flag and the precision have no effect.
        constexpr u32 DIGITS = sizeof(uptr) * 2;
        char buffer[INTEGER_CHARS];
        const Digits digits = FormatInteger(buffer, value, 'p');
        PutNumber(conversion, {.zeros = DIGITS - digits.Count(), .digits = digits});
    }

    void PutCharConversion(const StrConversion & conversion, u32 character) {
        // The letter c means the format's own character type and C the other one, so this holds
        // for c in a narrow format and C in a wide one.
        const bool isNarrow = (sizeof(F) == 1) == (conversion.type == 'c');
        if (!conversion.leftAligned) PutRepeated(' ', conversion.width - 1);
        if (isNarrow || sizeof(C) == 2) {
            PutChar(static_cast<C>(isNarrow ? character & 0xFF : character));
        } else {
            char encodedCharacter[4];
            PutText(encodedCharacter, TextWriteCodePoint(encodedCharacter, character & 0xFFFF));
        }
        if (conversion.leftAligned) PutRepeated(' ', conversion.width - 1);
    }

    // For a string of the same character type as the destination.
    void PutString(const StrConversion & conversion, const C * text) {
        static constexpr C NULL_TEXT[] = {'(', 'n', 'u', 'l', 'l', ')', 0};
        if (!text) text = NULL_TEXT;
        usize count = 0;
        // With a precision the text needs no terminator, because the count is tested before each
        // character is read.
        if (conversion.precision < 0)
            while (text[count]) ++count;
        else
            while (count < static_cast<usize>(conversion.precision) && text[count]) ++count;
        const i64 padding = conversion.width - static_cast<i64>(count);
        if (!conversion.leftAligned) PutRepeated(' ', padding);
        PutText(text, count);
        if (conversion.leftAligned) PutRepeated(' ', padding);
    }

    // For a string of the other character type. The precision limits both the characters read and those written.
    template <class From>
    void PutString(const StrConversion & conversion, const From * text) {
        if (!text) return PutString(conversion, static_cast<const C *>(nullptr));
        const usize maxLength =
            conversion.precision < 0 ? SIZE_MAX : static_cast<usize>(conversion.precision);
        const From * end = text;
        while (static_cast<usize>(end - text) < maxLength && *end) ++end;
        // Padding in front needs the converted length before anything is written, so the text is
        // converted twice. Left-aligned text gets its length from the pass that writes.
        if (!conversion.leftAligned && conversion.width)
            PutRepeated(' ',
                        conversion.width - static_cast<i64>(ConvertString(text, end, maxLength, COUNT_ONLY)));
        const usize count = ConvertString(text, end, maxLength, WRITE);
        if (conversion.leftAligned) PutRepeated(' ', conversion.width - static_cast<i64>(count));
    }
    // Returns the length in destination characters, which can differ from the number read: "é" is
    // 2 bytes in UTF-8 but 1 char16_t. Runs of ASCII are copied in one piece, and other characters
    // are converted one by one.
    template <class From>
    usize ConvertString(const From * text, const From * end, usize maxLength, ConvertMode mode) {
        usize length = 0;
        while (text != end) {
            const From * const asciiStart = text;
            while (text != end && static_cast<char16_t>(*text) < 0x80 && length != maxLength)
                ++text, ++length;
            if (mode == WRITE) PutText(asciiStart, static_cast<usize>(text - asciiStart));
            if (text == end || length == maxLength) break;
            C encoded[4];
            const u32 count = TextWriteCodePoint(encoded, TextReadCodePoint(&text, end));
            // The limit does not split a character: when "aé" is converted to UTF-8 with a
            // precision of 2, "é" needs 2 bytes but only 1 is left, so the result is "a".
            if (count > maxLength - length) break;
            if (mode == WRITE) PutText(encoded, count);
            length += count;
        }
        return length;
    }

    C * m_cursor;
    C * m_lastChar;  // the last element of the destination, reserved for the terminator
    u64 m_length = 0;
    va_list m_args;
};

template <class C, class F>
static u32 PrintBounded(C * dest, u32 chars, const F * format, va_list args) {
    if (!chars) return 0;
    const u64 length = CFormatter<C, F>(dest, chars, args).Format(format);
    // Callers get the length really written, without the terminator: a text of 20 characters in a
    // buffer of 16 returns 15.
    return static_cast<u32>(std::min<u64>(length, chars - 1));
}

template <class C>
static void PrintGrowing(TArray<C> * dest, const C * format, va_list args) {
    constexpr u32 INITIAL_CAPACITY = 128;
    // Appends to the present text, over its terminator.
    const u32 count = dest->Count() && !dest->Top() ? dest->Count() - 1 : dest->Count();
    u64 length = 0;
    // If the first capacity is too small, that pass still returns the complete length, so the next
    // one has room for the text and its terminator.
    for (u64 capacity = INITIAL_CAPACITY;; capacity = length + 1) {
        ASSERT(count + capacity < MAX_ALLOC);
        dest->Reserve(count + static_cast<u32>(capacity));
        length = CFormatter<C>(dest->Data() + count, static_cast<u32>(capacity), args).Format(format);
        // An equal length is not enough, since the terminator needs an element too: 128 characters
        // take 129.
        if (length < capacity) break;
    }
    // The formatter wrote behind the counted elements, and only this call makes the text and its
    // terminator part of the array.
    dest->SetCount(count + static_cast<u32>(length) + 1);
    ASSERT(!dest->Top());
}

u32 StrVPrintf(char16_t * dest, u32 chars, const char16_t * format, va_list args) {
    return PrintBounded(dest, chars, format, args);
}
u32 StrVPrintfA(char * dest, u32 bytes, const char * format, va_list args) {
    return PrintBounded(dest, bytes, format, args);
}
// The format decides the meaning of the letters, so %s takes UTF-8 char text here although the
// output is char16_t.
u32 StrVPrintfWiden(char16_t * dest, u32 chars, const char * format, va_list args) {
    return PrintBounded(dest, chars, format, args);
}
void StrArrayVPrintfA(TArray<char> * dest, const char * format, va_list args) {
    PrintGrowing(dest, format, args);
}

u32 StrPrintfRaw(char16_t * dest, u32 chars, const char16_t * format, ...) {
    va_list args;
    va_start(args, format);
    const u32 length = PrintBounded(dest, chars, format, args);
    va_end(args);
    return length;
}
u32 StrPrintfRawA(char * dest, u32 bytes, const char * format, ...) {
    va_list args;
    va_start(args, format);
    const u32 length = PrintBounded(dest, bytes, format, args);
    va_end(args);
    return length;
}
void StrArrayPrintfRaw(TArray<char16_t> * dest, const char16_t * format, ...) {
    va_list args;
    va_start(args, format);
    PrintGrowing(dest, format, args);
    va_end(args);
}
void StrArrayPrintfRawA(TArray<char> * dest, const char * format, ...) {
    va_list args;
    va_start(args, format);
    StrArrayVPrintfA(dest, format, args);
    va_end(args);
}
