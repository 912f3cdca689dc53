#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/text.h"
#include <charconv>
#include <cmath>

// More digits than any double has behind its point.
static constexpr i32 MAX_FLOAT_PRECISION = 1074;
static constexpr u32 FLOAT_CHARS = 309 + MAX_FLOAT_PRECISION + 8;
static constexpr i32 DEFAULT_FLOAT_PRECISION = 6;
static constexpr u32 INTEGER_CHARS = 24;  // 64 bits in octal

namespace {
struct Digits {  // a number's text without its sign
    char * begin;
    char * end;
    u32 Count() const { return static_cast<u32>(end - begin); }
};
}  // namespace

static void UpperCase(Digits digits) {
    for (char * at = digits.begin; at != digits.end; ++at)
        if (*at >= 'a' && *at <= 'z') *at = static_cast<char>(*at - ('a' - 'A'));
}

// "#" keeps the point, even with nothing behind it.
static void KeepPoint(Digits * digits) {
    char * at = digits->begin;
    while (at != digits->end && *at != 'e' && *at != '.') ++at;
    if (at != digits->end && *at == '.') return;
    std::memmove(at + 1, at, static_cast<usize>(digits->end++ - at));
    *at = '.';
}

static char * FormatScientific(char * buffer, f64 value, i32 precision) {
    return std::to_chars(buffer, buffer + FLOAT_CHARS, value, std::chars_format::scientific, precision).ptr;
}

// "%#g" keeps the trailing zeros, which the general form of to_chars drops.
static char * FormatGeneralPadded(char * buffer, f64 value, i32 precision) {
    const i32 digits = precision ? precision : 1;
    char * end = FormatScientific(buffer, value, digits - 1);
    char * mark = end;
    while (*--mark != 'e') {
    }
    i32 exponent = 0;
    std::from_chars(mark[1] == '+' ? mark + 2 : mark + 1, end, exponent);
    if (exponent < -4 || exponent >= digits) return end;
    return std::to_chars(buffer, buffer + FLOAT_CHARS, value, std::chars_format::fixed, digits - 1 - exponent)
        .ptr;
}

static Digits FormatFloat(char * buffer, f64 value, const StrConversion & how) {
    const char letter = static_cast<char>(how.type | 0x20);
    const i32 precision =
        how.precision < 0 ? DEFAULT_FLOAT_PRECISION : std::min(how.precision, MAX_FLOAT_PRECISION);
    Digits digits{buffer, buffer};
    if (letter == 'e')
        digits.end = FormatScientific(buffer, value, precision);
    else if (letter == 'g' && how.alternate && std::isfinite(value))
        digits.end = FormatGeneralPadded(buffer, value, precision);
    else
        digits.end =
            std::to_chars(buffer, buffer + FLOAT_CHARS, value,
                          letter == 'f' ? std::chars_format::fixed : std::chars_format::general, precision)
                .ptr;
    if (how.alternate && std::isfinite(value)) KeepPoint(&digits);
    if (how.type != letter) UpperCase(digits);
    return digits;
}

static Digits FormatInteger(char * buffer, u64 value, char type) {
    const int base = type == 'x' || type == 'X' || type == 'p' ? 16 : type == 'o' ? 8 : 10;
    const auto convert = [&](auto word) {
        return std::to_chars(buffer, buffer + INTEGER_CHARS, word, base).ptr;
    };
    Digits digits{buffer, value <= UINT32_MAX ? convert(static_cast<u32>(value)) : convert(value)};
    if (type == 'X' || type == 'p') UpperCase(digits);
    return digits;
}

// Writes into a bounded destination and counts what all of the text would need. The format F may be
// narrower than the text C.
template <class C, class F = C>
class CFormatter {
public:
    CFormatter(C * dest, u32 chars, va_list args) : m_at(dest), m_last(dest + chars - 1) {
        va_copy(m_args, args);
    }
    ~CFormatter() { va_end(m_args); }

    u64 Format(const F * format) {  // gives the whole length; chars is not 0
        while (*format) {
            format = PutLiteral(format);
            if (!*format) break;
            if (PutPlain(*++format)) {
                ++format;
                continue;
            }
            StrConversion how = StrFormatConversion(&format);
            if (how.type)
                PutConversion(&how);
            else
                Put('%');  // an unknown one stands for itself
        }
        *m_at = 0;
        return m_length;
    }

private:
    static bool IsPlain(F character) {  // stands for itself in the text
        return character && character != '%' &&
               (sizeof(C) == sizeof(F) || static_cast<char16_t>(character) < 0x80);
    }
    const F * PutLiteral(const F * format) {  // up to the next '%' or the end
        const F * const start = format;
        C * at = m_at;
        for (; at != m_last && IsPlain(*format); ++format) *at++ = static_cast<C>(*format);
        m_at = at;
        m_length += static_cast<usize>(format - start);

        const F * end = format;  // usually nothing is left
        while (*end && *end != '%') ++end;
        if constexpr (sizeof(C) == sizeof(F))
            PutText(format, static_cast<usize>(end - format));
        else
            ConvertString(format, end, SIZE_MAX, true);
        return end;
    }
    void Put(C character) {
        if (m_at != m_last) *m_at++ = character;
        ++m_length;
    }
    template <class From>
    void PutText(const From * text, usize count) {
        const usize fits = std::min(count, static_cast<usize>(m_last - m_at));
        C * at = m_at;  // a narrow character may alias any member
        for (usize i = 0; i < fits; ++i) *at++ = static_cast<C>(text[i]);
        m_at = at;
        m_length += count;
    }
    void Fill(C character, i64 count) {
        if (count <= 0) return;
        const usize fits = std::min(static_cast<usize>(count), static_cast<usize>(m_last - m_at));
        for (usize i = 0; i < fits; ++i) m_at[i] = character;
        m_at += fits;
        m_length += static_cast<u64>(count);
    }

    // The conversions that most formats consist of, as they stand right behind the '%'.
    bool PutPlain(F type) {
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

    void PutConversion(StrConversion * how) {
        if (how->widthFromArg) {
            how->width = va_arg(m_args, i32);
            if (how->width < 0) {
                how->left = true;
                how->width = how->width == INT32_MIN ? 0 : -how->width;
            }
        }
        if (how->precisionFromArg) how->precision = va_arg(m_args, i32);
        switch (how->arg) {
        case StrArg::NONE: return Put('%');
        case StrArg::WORD:
            if ((how->type | 0x20) == 'c') return PutCharacter(*how, va_arg(m_args, u32));
            if (how->type == 'd' || how->type == 'i') return PutSigned(*how, va_arg(m_args, i32));
            return PutInteger(*how, va_arg(m_args, u32), 0);
        case StrArg::LONG:
            if (how->type == 'd' || how->type == 'i') return PutSigned(*how, va_arg(m_args, i64));
            return PutInteger(*how, va_arg(m_args, u64), 0);
        case StrArg::FLOAT: return PutFloat(*how, va_arg(m_args, f64));
        case StrArg::NARROW: return PutString(*how, va_arg(m_args, const char *));
        case StrArg::POINTER: return PutPointer(*how, reinterpret_cast<uptr>(va_arg(m_args, void *)));
        case StrArg::WIDE: return PutString(*how, va_arg(m_args, const char16_t *));
        }
    }

    char SignOf(const StrConversion & how, bool negative) {
        return negative ? '-' : how.plus ? '+' : how.blank ? ' ' : 0;
    }

    // Blanks, prefix, zeros, digits, blanks.
    void PutNumber(const StrConversion & how, const char * prefix, u32 prefixChars, i64 zeros, Digits digits,
                   bool zeroFilled) {
        const i64 blanks = how.width - (prefixChars + zeros + digits.Count());
        if (zeroFilled && blanks > 0) zeros += blanks;
        if (!how.left && !zeroFilled) Fill(' ', blanks);
        PutText(prefix, prefixChars);
        Fill('0', zeros);
        PutText(digits.begin, digits.Count());
        if (how.left) Fill(' ', blanks);
    }

    void PutSigned(const StrConversion & how, i64 value) {
        PutInteger(how, value < 0 ? 0 - static_cast<u64>(value) : static_cast<u64>(value),
                   SignOf(how, value < 0));
    }

    void PutInteger(const StrConversion & how, u64 value, char sign) {
        char buffer[INTEGER_CHARS];
        Digits digits = FormatInteger(buffer, value, how.type);
        if (!how.width && how.precision < 0 && !how.alternate) {  // nearly always
            if (sign) Put(static_cast<C>(sign));
            return PutText(digits.begin, digits.Count());
        }
        if (!value && !how.precision) digits.end = digits.begin;
        i64 zeros = std::max<i64>(how.precision - i64{digits.Count()}, 0);
        char prefix[2] = {sign, how.type};
        u32 prefixChars = sign != 0;
        if (how.alternate && (how.type | 0x20) == 'x' && value) {
            prefix[0] = '0';
            prefixChars = 2;
        }
        if (how.alternate && how.type == 'o' && !zeros && (value || !how.precision)) zeros = 1;
        PutNumber(how, prefix, prefixChars, zeros, digits, how.zero && !how.left && how.precision < 0);
    }

    void PutFloat(const StrConversion & how, f64 value) {
        char buffer[FLOAT_CHARS];
        const char sign = SignOf(how, std::signbit(value));
        PutNumber(how, &sign, sign != 0, 0, FormatFloat(buffer, std::fabs(value), how),
                  how.zero && !how.left && std::isfinite(value));
    }

    void PutPointer(const StrConversion & how, uptr value) {
        constexpr u32 DIGITS = sizeof(uptr) * 2;
        char buffer[INTEGER_CHARS];
        const Digits digits = FormatInteger(buffer, value, 'p');
        PutNumber(how, "", 0, DIGITS - digits.Count(), digits, false);
    }

    void PutCharacter(const StrConversion & how, u32 character) {
        const bool narrow = (sizeof(F) == 1) == (how.type == 'c');
        if (!how.left) Fill(' ', how.width - 1);
        if (narrow || sizeof(C) == 2) {
            Put(static_cast<C>(narrow ? character & 0xFF : character));
        } else {
            char form[4];
            PutText(form, TextPut(form, character & 0xFFFF));
        }
        if (how.left) Fill(' ', how.width - 1);
    }

    // Text of the format's own width.
    void PutString(const StrConversion & how, const C * text) {
        static constexpr C NONE[] = {'(', 'n', 'u', 'l', 'l', ')', 0};
        if (!text) text = NONE;
        usize count = 0;
        if (how.precision < 0)
            while (text[count]) ++count;
        else
            while (count < static_cast<usize>(how.precision) && text[count]) ++count;
        const i64 blanks = how.width - static_cast<i64>(count);
        if (!how.left) Fill(' ', blanks);
        PutText(text, count);
        if (how.left) Fill(' ', blanks);
    }

    // Text of the other width. The precision bounds what is read and what is written.
    template <class From>
    void PutString(const StrConversion & how, const From * text) {
        if (!text) return PutString(how, static_cast<const C *>(nullptr));
        const usize most = how.precision < 0 ? SIZE_MAX : static_cast<usize>(how.precision);
        const From * end = text;
        while (static_cast<usize>(end - text) < most && *end) ++end;
        if (!how.left && how.width)
            Fill(' ', how.width - static_cast<i64>(ConvertString(text, end, most, false)));
        const usize count = ConvertString(text, end, most, true);
        if (how.left) Fill(' ', how.width - static_cast<i64>(count));
    }
    template <class From>
    usize ConvertString(const From * text, const From * end, usize most, bool write) {
        usize length = 0;
        while (text != end) {
            const From * const ascii = text;
            while (text != end && static_cast<char16_t>(*text) < 0x80 && length != most) ++text, ++length;
            if (write) PutText(ascii, static_cast<usize>(text - ascii));
            if (text == end || length == most) break;
            C form[4];
            const u32 count = TextPut(form, TextNext(&text, end));
            if (count > most - length) break;
            if (write) PutText(form, count);
            length += count;
        }
        return length;
    }

    C * m_at;
    C * m_last;  // where the terminator stands at the latest
    u64 m_length = 0;
    va_list m_args;
};

template <class C, class F>
static u32 PrintBounded(C * dest, u32 chars, const F * format, va_list args) {
    if (!chars) return 0;
    const u64 length = CFormatter<C, F>(dest, chars, args).Format(format);
    return static_cast<u32>(std::min<u64>(length, chars - 1));
}

template <class C>
static void PrintGrowing(TArray<C> * dest, const C * format, va_list args) {
    constexpr u32 FIRST_ROOM = 128;
    const u32 count = dest->Count() && !dest->Top() ? dest->Count() - 1 : dest->Count();
    u64 length = 0;
    for (u64 room = FIRST_ROOM;; room = length + 1) {
        ASSERT(count + room < MAX_ALLOC);
        dest->Reserve(count + static_cast<u32>(room));
        length = CFormatter<C>(dest->Data() + count, static_cast<u32>(room), args).Format(format);
        if (length < room) break;
    }
    dest->SetCount(count + static_cast<u32>(length) + 1);
    ASSERT(!dest->Top());
}

u32 StrVPrintf(char16_t * dest, u32 chars, const char16_t * format, va_list args) {
    return PrintBounded(dest, chars, format, args);
}
u32 StrVPrintfA(char * dest, u32 bytes, const char * format, va_list args) {
    return PrintBounded(dest, bytes, format, args);
}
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
