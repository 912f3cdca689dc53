// strformat.h - printf formats, checked while the program is compiled.
//
// A format is written as for printf, with these rules:
//   %s %c    text of the format's own width: char16_t in a wide format, UTF-8 char in a narrow one
//   %S %C    text of the other width
//   %d %i %u %x %X %o   32 bits; so with "l"; "ll" takes 64 bits
//   %p       upper-case digits, as many as a pointer has
//   %f %e %g and their capitals, %%, flags "-+ #0", width, precision, "*" for either
// A literal that does not fit its arguments does not compile: the error names one of the functions
// StrFormatWants... below. A format that is only known at run time is passed as StrFormatAny(text).
//
// A function of your own takes formats so:
//
//     void PanelPrintfRaw(Panel * panel, const char16_t * format, ...);  // va_start, StrVPrintf
//     template <class... Args>
//     void PanelPrintf(Panel * panel, StrFormat<Args...> format, Args... args) {
//         PanelPrintfRaw(panel, format.text, args...);
//     }
#pragma once
#include "host/types.h"
#include <type_traits>

enum class StrArg : u8 {  // what a conversion takes
    NONE,
    WORD,   // 32 bits, or less
    LONG,   // 64 bits
    FLOAT,  // a double
    NARROW,
    WIDE,
    POINTER,
};

struct StrConversion {  // one "%..." of a format
    char type = 0;      // the letter; 0 when it is none of the above
    StrArg arg = StrArg::NONE;
    bool left = false;
    bool plus = false;
    bool blank = false;
    bool alternate = false;
    bool zero = false;
    bool widthFromArg = false;
    bool precisionFromArg = false;
    i32 width = 0;
    i32 precision = -1;  // none given
};

template <class C>
constexpr i32 StrFormatNumber(const C ** cursor) {  // stops growing at a million
    i32 value = 0;
    for (; **cursor >= '0' && **cursor <= '9'; ++*cursor)
        if (value < 1000000) value = value * 10 + static_cast<i32>(**cursor - '0');
    return value;
}

// Reads one conversion; the cursor stands behind its '%' and is left behind its letter.
template <class C>
constexpr StrConversion StrFormatConversion(const C ** cursor) {
    constexpr StrArg OWN = sizeof(C) == 1 ? StrArg::NARROW : StrArg::WIDE;
    constexpr StrArg OTHER = sizeof(C) == 1 ? StrArg::WIDE : StrArg::NARROW;
    StrConversion conversion;
    for (bool more = true; more; *cursor += more) {
        switch (**cursor) {
        case '-': conversion.left = true; break;
        case '+': conversion.plus = true; break;
        case ' ': conversion.blank = true; break;
        case '#': conversion.alternate = true; break;
        case '0': conversion.zero = true; break;
        default: more = false;
        }
    }
    if (**cursor == '*') {
        conversion.widthFromArg = true;
        ++*cursor;
    } else {
        conversion.width = StrFormatNumber(cursor);
    }
    if (**cursor == '.') {
        ++*cursor;
        if (**cursor == '*') {
            conversion.precisionFromArg = true;
            ++*cursor;
        } else {
            conversion.precision = StrFormatNumber(cursor);
        }
    }
    u32 longs = 0;
    for (; **cursor == 'l'; ++*cursor) ++longs;
    const StrArg integer = longs > 1 ? StrArg::LONG : StrArg::WORD;
    switch (**cursor) {
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o': conversion.arg = integer; break;
    case 'c':
    case 'C': conversion.arg = StrArg::WORD; break;
    case 's': conversion.arg = longs ? StrArg::WIDE : OWN; break;
    case 'S': conversion.arg = longs ? StrArg::WIDE : OTHER; break;
    case 'p': conversion.arg = StrArg::POINTER; break;
    case 'e':
    case 'E':
    case 'f':
    case 'F':
    case 'g':
    case 'G': conversion.arg = StrArg::FLOAT; break;
    case '%': break;
    default: return conversion;
    }
    conversion.type = static_cast<char>(**cursor);
    ++*cursor;
    return conversion;
}

template <class T>
constexpr StrArg StrArgOf() {
    using Plain = std::remove_cv_t<std::remove_pointer_t<T>>;
    if constexpr (std::is_enum_v<T> || std::is_integral_v<T>)
        return sizeof(T) <= 4 ? StrArg::WORD : StrArg::LONG;
    else if constexpr (std::is_floating_point_v<T>)
        return sizeof(T) <= 8 ? StrArg::FLOAT : StrArg::NONE;
    else if constexpr (std::is_pointer_v<T> && std::is_same_v<Plain, char>)
        return StrArg::NARROW;
    else if constexpr (std::is_pointer_v<T> && std::is_same_v<Plain, char16_t>)
        return StrArg::WIDE;
    else if constexpr (std::is_pointer_v<T> || std::is_null_pointer_v<T>)
        return StrArg::POINTER;
    else
        return StrArg::NONE;
}

// Not constexpr on purpose: a call to one of them stops the compiler, which then names it.
void StrFormatWantsAnotherLetter();   // unknown conversion
void StrFormatWantsMoreArguments();   // fewer arguments than conversions
void StrFormatWantsFewerArguments();  // more arguments than conversions
void StrFormatWantsWideText();        // char16_t *
void StrFormatWantsNarrowText();      // char *
void StrFormatWants32Bits();          // cast, or write "ll"
void StrFormatWants64Bits();          // cast, or drop the "ll"
void StrFormatWantsFloat();           // float or double
void StrFormatWantsPointer();         // any pointer

constexpr void StrFormatCheckArg(StrArg wanted, StrArg given) {
    if (wanted == given) return;
    switch (wanted) {
    case StrArg::WORD: return StrFormatWants32Bits();
    case StrArg::LONG: return StrFormatWants64Bits();
    case StrArg::FLOAT: return StrFormatWantsFloat();
    case StrArg::NARROW: return StrFormatWantsNarrowText();
    case StrArg::WIDE: return StrFormatWantsWideText();
    case StrArg::POINTER:
        if (given != StrArg::NARROW && given != StrArg::WIDE) StrFormatWantsPointer();
        return;
    case StrArg::NONE: return;
    }
}

template <class C, class... Args>
constexpr void StrFormatCheck(const C * format) {
    const StrArg given[] = {StrArgOf<Args>()..., StrArg::NONE};
    u32 used = 0;
    const auto take = [&](StrArg wanted) {
        if (used >= sizeof...(Args)) return StrFormatWantsMoreArguments();
        StrFormatCheckArg(wanted, given[used++]);
    };
    while (*format) {
        if (*format++ != '%') continue;
        const StrConversion conversion = StrFormatConversion(&format);
        if (!conversion.type) StrFormatWantsAnotherLetter();
        if (conversion.widthFromArg) take(StrArg::WORD);
        if (conversion.precisionFromArg) take(StrArg::WORD);
        if (conversion.arg != StrArg::NONE) take(conversion.arg);
    }
    if (used < sizeof...(Args)) StrFormatWantsFewerArguments();
}

template <class C>
struct StrFormatAny {  // a format that only the running program knows; nothing checks it
    const C * text;
    explicit StrFormatAny(const C * format) : text(format) {}
};

template <class C, class... Args>
struct StrFormatFor {
    const C * text;
    consteval StrFormatFor(const C * format) : text(format) { StrFormatCheck<C, Args...>(format); }
    StrFormatFor(StrFormatAny<C> format) : text(format.text) {}
};

template <class... Args>
using StrFormat = StrFormatFor<char16_t, std::type_identity_t<Args>...>;
template <class... Args>
using StrFormatA = StrFormatFor<char, std::type_identity_t<Args>...>;
