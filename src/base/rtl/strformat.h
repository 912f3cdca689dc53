// strformat.h - printf formats, checked at compile time.
//
// Formats follow printf, with these rules:
//   %s %c    text of the format's own type: char16_t in a wide format, UTF-8 char in a narrow one
//   %S %C    text of the other type
//   %d %i %u %x %X %o   32 bits, also with "l"; 64 bits with "ll"
//   %p       upper-case hexadecimal with leading zeros
//   %f %e %g and their capitals, %%, flags "-+ #0", width, precision, "*" for either
// If a literal does not match its arguments, compilation fails, and the error names one of the StrFormatWants...
// functions below. Pass a format that is only known at run time as StrFormatAny(text).
//
// To write your own function with a checked format:
//
//     void PanelPrintfRaw(Panel * panel, const char16_t * format, ...);  // va_start, StrVPrintf
//     template <class... Args>
//     void PanelPrintf(Panel * panel, StrFormat<Args...> format, Args... args) {
//         PanelPrintfRaw(panel, format.text, args...);
//     }
//     }
#pragma once
#include "host/types.h"
#include <type_traits>

enum class StrArg : u8 {  // the argument type that a conversion expects
    NONE,
    INT32,  // up to 32 bits
    INT64,  // 64 bits
    FLOAT,  // double
    NARROW,
    WIDE,
    POINTER,
};

struct StrConversion {  // one parsed "%..." of a format
    char type = 0;      // the conversion letter; 0: unknown
    StrArg arg = StrArg::NONE;
    bool leftAligned = false;
    bool plusSign = false;
    bool spaceSign = false;
    bool alternate = false;
    bool zeroPadded = false;
    bool widthFromArg = false;
    bool precisionFromArg = false;
    i32 width = 0;
    i32 precision = -1;  // -1: default
};

template <class C>
constexpr i32 StrFormatParseNumber(const C ** cursor) {  // clamped to avoid overflow
    i32 value = 0;
    for (; **cursor >= '0' && **cursor <= '9'; ++*cursor)
        if (value < 1000000) value = value * 10 + static_cast<i32>(**cursor - '0');
    return value;
}

// Parses one conversion. The cursor is after its '%', and is moved after its letter.
template <class C>
constexpr StrConversion StrFormatParseConversion(const C ** cursor) {
    constexpr StrArg SAME_WIDTH = sizeof(C) == 1 ? StrArg::NARROW : StrArg::WIDE;
    constexpr StrArg OTHER_WIDTH = sizeof(C) == 1 ? StrArg::WIDE : StrArg::NARROW;
    StrConversion conversion;
    for (bool isFlag = true; isFlag; *cursor += isFlag) {
        switch (**cursor) {
        case '-': conversion.leftAligned = true; break;
        case '+': conversion.plusSign = true; break;
        case ' ': conversion.spaceSign = true; break;
        case '#': conversion.alternate = true; break;
        case '0': conversion.zeroPadded = true; break;
        default: isFlag = false;
        }
    }
    if (**cursor == '*') {
        conversion.widthFromArg = true;
        ++*cursor;
    } else {
        conversion.width = StrFormatParseNumber(cursor);
    }
    if (**cursor == '.') {
        ++*cursor;
        if (**cursor == '*') {
            conversion.precisionFromArg = true;
            ++*cursor;
        } else {
            conversion.precision = StrFormatParseNumber(cursor);
        }
    }
    u32 longCount = 0;
    for (; **cursor == 'l'; ++*cursor) ++longCount;
    const StrArg integer = longCount > 1 ? StrArg::INT64 : StrArg::INT32;
    switch (**cursor) {
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o': conversion.arg = integer; break;
    case 'c':
    case 'C': conversion.arg = StrArg::INT32; break;
    case 's': conversion.arg = longCount ? StrArg::WIDE : SAME_WIDTH; break;
    case 'S': conversion.arg = longCount ? StrArg::WIDE : OTHER_WIDTH; break;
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
constexpr StrArg StrArgFromType() {
    using Plain = std::remove_cv_t<std::remove_pointer_t<T>>;
    if constexpr (std::is_enum_v<T> || std::is_integral_v<T>)
        return sizeof(T) <= 4 ? StrArg::INT32 : StrArg::INT64;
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

// Deliberately not constexpr: a call during the compile-time check fails, and the error message contains the
// function's name.
void StrFormatWantsAnotherLetter();   // unknown conversion
void StrFormatWantsMoreArguments();   // fewer arguments than conversions
void StrFormatWantsFewerArguments();  // more arguments than conversions
void StrFormatWantsWideText();        // char16_t *
void StrFormatWantsNarrowText();      // char *
void StrFormatWants32Bits();          // cast, or write "ll"
void StrFormatWants64Bits();          // cast, or drop the "ll"
void StrFormatWantsFloat();           // float or double
void StrFormatWantsPointer();         // any pointer

constexpr void StrFormatCheckArg(StrArg expected, StrArg actual) {
    if (expected == actual) return;
    switch (expected) {
    case StrArg::INT32: return StrFormatWants32Bits();
    case StrArg::INT64: return StrFormatWants64Bits();
    case StrArg::FLOAT: return StrFormatWantsFloat();
    case StrArg::NARROW: return StrFormatWantsNarrowText();
    case StrArg::WIDE: return StrFormatWantsWideText();
    case StrArg::POINTER:
        if (actual != StrArg::NARROW && actual != StrArg::WIDE) StrFormatWantsPointer();
        return;
    case StrArg::NONE: return;
    }
}

template <class C, class... Args>
constexpr void StrFormatCheck(const C * format) {
    const StrArg actual[] = {StrArgFromType<Args>()..., StrArg::NONE};
    u32 argIndex = 0;
    const auto checkNextArg = [&](StrArg expected) {
        if (argIndex >= sizeof...(Args)) return StrFormatWantsMoreArguments();
        StrFormatCheckArg(expected, actual[argIndex++]);
    };
    while (*format) {
        if (*format++ != '%') continue;
        const StrConversion conversion = StrFormatParseConversion(&format);
        if (!conversion.type) StrFormatWantsAnotherLetter();
        if (conversion.widthFromArg) checkNextArg(StrArg::INT32);
        if (conversion.precisionFromArg) checkNextArg(StrArg::INT32);
        if (conversion.arg != StrArg::NONE) checkNextArg(conversion.arg);
    }
    if (argIndex < sizeof...(Args)) StrFormatWantsFewerArguments();
}

template <class C>
struct StrFormatAny {  // a format that is built at run time and not checked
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
