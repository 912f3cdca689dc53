// types.h - basic types and checks, included by all code.
//
// Types have their size in their name: stored and sent data has a fixed width. A word that holds either a pointer or
// a number is uptr.
//
// The folder decides which check to use. ASSERT (base, qv/main, qv/param, qv/pref) writes a crash report and ends the
// process. VERIFY (all other folders) logs once per location and returns false; the function then returns its neutral
// result:
//
//     if (!VERIFY(texture)) return 0;
//
// Invalid data from files, servers, the clipboard or other programs must never fail an ASSERT.
#pragma once
#include <cstddef>
#include <cstdint>

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;
using f32 = float;
using f64 = double;
using uptr = std::uintptr_t;  // a pointer or a number
using iptr = std::intptr_t;
using usize = std::size_t;

struct Coord2u {  // sizes and positions in pixels
    u32 x;
    u32 y;
    bool operator==(const Coord2u &) const = default;
};
struct Coord2i {
    i32 x;
    i32 y;
    bool operator==(const Coord2i &) const = default;
};
struct Coord2f {
    f32 x;
    f32 y;
    bool operator==(const Coord2f &) const = default;
};
struct Coord3f {
    f32 x;
    f32 y;
    f32 z;
    bool operator==(const Coord3f &) const = default;
};

template <class T, usize N>
constexpr u32 ArrayLength(const T (&)[N]) {
    return static_cast<u32>(N);
}

#define ASSERT(expression)                                                                                   \
    (static_cast<bool>(expression) ? static_cast<void>(0) : AssertFail(#expression, __FILE__, __LINE__))
#define VERIFY(expression) (static_cast<bool>(expression) || VerifyFail(#expression, __FILE__, __LINE__))

// For the default case of a switch that covers every value, in all folders.
#define ASSERT_NO_CASE(variable)                                                                             \
    AssertFail("No valid case for switch variable '" #variable "'", __FILE__, __LINE__)

[[noreturn]] void AssertFail(const char * expression, const char * file, u32 line);
void VerifyReport(const char * expression, const char * file, u32 line);

// Inline, so that compiler and clang-tidy know that VERIFY returns false on failure.
inline bool VerifyFail(const char * expression, const char * file, u32 line) {
    VerifyReport(expression, file, line);
    return false;
}

// The crash reporter sets the hook of ASSERT, the log that of VERIFY. The hook of ASSERT must not return: it ends the
// process, or throws in a test. Without hooks, failures are printed to the standard error output.
using AssertHook = void (*)(const char * expression, const char * file, u32 line);
using VerifyHook = void (*)(const char * expression, const char * file, u32 line);
AssertHook AssertSetHook(AssertHook hook);                          // returns the previous hook
VerifyHook VerifySetHook(VerifyHook hook, bool everyTime = false);  // everyTime: not only once per location
