// types.h - the plain types, and what happens when a check fails.
//
// Everybody includes this file; it includes nothing of ours. Sizes are in the names: what is
// stored or sent has a fixed width, and a word that holds "a pointer or a number" is uptr.
//
// The folder decides which check a line uses. ASSERT (base, qv/main, qv/param, qv/pref) ends the
// process after a crash report; nothing behind it runs. VERIFY (everywhere else) is logged once a
// place and gives false, and the function returns its neutral result:
//
//     if (!VERIFY(texture)) return 0;
//
// Data from a file, a server, the clipboard or another program never reaches an ASSERT.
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

struct Coord2u {  // dims and positions in pixels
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

// In the default of a switch that has a case for every value, in every folder.
#define ASSERT_NO_CASE(variable)                                                                             \
    AssertFail("No valid case for switch variable '" #variable "'", __FILE__, __LINE__)

[[noreturn]] void AssertFail(const char * expression, const char * file, u32 line);
void VerifyReport(const char * expression, const char * file, u32 line);

// The compiler, and whoever reads the code for it, sees that what was verified holds.
inline bool VerifyFail(const char * expression, const char * file, u32 line) {
    VerifyReport(expression, file, line);
    return false;
}

// The crash reporter takes over ASSERT, the log VERIFY. The hook of ASSERT does not return: it ends
// the process, or throws in a test. Without hooks both write to the standard error output.
using AssertHook = void (*)(const char * expression, const char * file, u32 line);
using VerifyHook = void (*)(const char * expression, const char * file, u32 line);
AssertHook AssertSetHook(AssertHook hook);                  // gives the previous hook
VerifyHook VerifySetHook(VerifyHook hook, bool everyTime);  // everyTime: not once a place only
