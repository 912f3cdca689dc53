// test.h - what every test program has in common.
//
// A failed ASSERT throws AssertFailure, so that a test expects it without starting a process; a
// failed VERIFY that no EXPECT_VERIFY surrounds fails the test. Tests run in parallel, each in a
// process of its own, from the top of the tree: corpora are read as "tests/...".
#pragma once
#include "host/types.h"
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <vector>

struct AssertFailure {
    std::string expression;
};

// The statement must end in a failed ASSERT.
#define EXPECT_ASSERT(statement) EXPECT_THROW(statement, AssertFailure)

// The statement must fail at least one VERIFY; it goes on behind it.
#define EXPECT_VERIFY(statement)                                                                             \
    do {                                                                                                     \
        TestVerifyScope verifyScope;                                                                         \
        statement;                                                                                           \
        EXPECT_GT(verifyScope.Count(), 0u) << "no VERIFY failed in " #statement;                             \
    } while (0)

class TestVerifyScope {  // counts this thread's failed VERIFYs in place of failing the test
public:
    TestVerifyScope();
    ~TestVerifyScope();
    u32 Count() const;

private:
    u32 m_outer;
};

class TestFolder {  // an empty folder for one test, removed with everything in it
public:
    TestFolder();
    ~TestFolder();
    const std::string & Path() const { return m_path; }  // as the host's system writes it
    std::string File(const char * name) const { return m_path + "/" + name; }

private:
    std::string m_path;
};

// Asks again and again until the condition holds. False when it has not within a minute, which no busy machine
// explains; a test that has failed already waits only for seconds.
[[nodiscard]] bool TestUntil(const std::function<bool()> & condition);

// How many times as long as a player's program may this process take to report its crash, and to end: 10 at first,
// since the machine is busy.
void TestSetTimeoutFactor(u32 times);

u16 TestFreePort();  // a TCP port of the loopback address that nobody uses now

// The run's random seed, made of TEST_SEED, or 1. A test that fails prints what to type.
u64 TestSeed();

struct TestRandom {  // for random operations: small, and the same on every machine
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

// Pictures, 32 bits a pixel as ARGB words, rows from the top. What a person sees is looked at:
// written pictures land in build/pictures/NAME.png.
void TestWriteImage(const char * name, const u32 * pixels, u32 width, u32 height);
// The largest difference of a channel to tests/pictures/NAME.png, 256 when sizes differ or it is missing.
u32 TestCompareImage(const char * name, const u32 * pixels, u32 width, u32 height);
