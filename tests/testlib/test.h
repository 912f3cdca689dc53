// test.h - helpers for all test programs.
//
// A failed ASSERT throws AssertFailure, so that a test can expect it without starting a process. A failed VERIFY fails the
// test, unless EXPECT_VERIFY expects it. Tests run in parallel, each in its own process, in the project's root folder.
#pragma once
#include "host/types.h"
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <vector>

struct AssertFailure {
    std::string expression;
};

// Expects that an ASSERT fails in the statement.
#define EXPECT_ASSERT(statement) EXPECT_THROW(statement, AssertFailure)

// Expects that at least one VERIFY fails in the statement, which continues after it.
#define EXPECT_VERIFY(statement)                                                                             \
    do {                                                                                                     \
        TestVerifyScope verifyScope;                                                                         \
        statement;                                                                                           \
        EXPECT_GT(verifyScope.Count(), 0u) << "no VERIFY failed in " #statement;                             \
    } while (0)

class TestVerifyScope {  // counts this thread's failed VERIFYs, which then do not fail the test
public:
    TestVerifyScope();
    ~TestVerifyScope();
    u32 Count() const;

private:
    u32 m_outer;
};

class TestFolder {  // a temporary folder, deleted with its content by the destructor
public:
    TestFolder();
    ~TestFolder();
    const std::string & Path() const { return m_path; }  // a system path
    std::string File(const char * name) const { return m_path + "/" + name; }

private:
    std::string m_path;
};

// Polls the condition until it holds. Returns false after 4 minutes, which even a busy machine does not need, or after 3 s if
// the test has already failed.
[[nodiscard]] bool TestUntil(const std::function<bool()> & condition);

// Multiplies the time limits of this process for writing a crash report, and for its exit. Initially 10, because the machine
// is busy during tests.
void TestSetTimeoutFactor(u32 times);

u16 TestFreePort();  // a free TCP port of the loopback address

// Random seed derived from the environment variable TEST_SEED, or 1. A failed test prints the variable's value.
u64 TestSeed();

struct TestRandom {  // the same sequence on every machine
    u64 state;
    explicit TestRandom(u64 seed = TestSeed()) : state(seed * 0x9E3779B97F4A7C15u + 1) {}
    u64 Next();
    u32 Below(u32 limit) { return static_cast<u32>(((Next() >> 32) * limit) >> 32); }
    bool OneIn(u32 n) { return Below(n) == 0; }
    f32 Unit() { return static_cast<f32>(Next() >> 40) / 16777216.0f; }  // [0, 1)
    void Fill(void * data, usize bytes);
};

std::vector<u8> TestReadFile(const std::string & path);
void TestWriteFile(const std::string & path, const void * data, usize bytes);

// Pixels are ARGB words; the top row is first. Writes build/pictures/NAME.png for visual inspection.
void TestWriteImage(const char * name, const u32 * pixels, u32 width, u32 height);
// Returns the largest difference between a channel's value and that in tests/pictures/NAME.png. 256: the file is missing or
// has another size.
u32 TestCompareImage(const char * name, const u32 * pixels, u32 width, u32 height);
