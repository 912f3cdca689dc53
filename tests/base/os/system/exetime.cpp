#include "base/os/system/exetime.h"
#include "testlib/test.h"

static u32 s_ms;
static u64 s_counter;
static const ExeTimeSource SOURCE = {[] { return s_ms; }, [] { return u64{0}; }, [] { return s_counter; },
                                     1'000'000};

static void Advance(u32 msOfClock, u32 msOfCounter) {
    s_ms += msOfClock;
    s_counter += u64{msOfCounter} * 1000;
}

struct ExeTimeTest : testing::Test {
    void SetUp() override { Start(0x1234); }
    void TearDown() override { ExeTimeSetSource(nullptr); }
    static void Start(u32 ms) {
        s_ms = ms;
        s_counter = 77;
        ExeTimeSetSource(&SOURCE);
    }
};

TEST_F(ExeTimeTest, ComparesTimesAcrossWrap) {
    for (const u32 first : {0u, 0x1234u, 0x80u, 0xFFFFFF7Fu, 0x7FFF00FFu, 123456789u}) {
        Start(first);
        const u32 start = ExeTimeGetMs();
        EXPECT_EQ(start >> 16, first & 0x80 ? 0x7FFFu : 0xFFFFu) << first;
        s_ms += 66'000;
        EXPECT_EQ(ExeTimeDiff(ExeTimeGetMs(), start), 66'000) << first;
    }
}

TEST_F(ExeTimeTest, PreciseClockNeverRunsBackwards) {
    ExePreciseClock clock;
    ExePreciseClockInit(&clock);
    const u32 start = ExePreciseClockRead(&clock);
    struct {
        u32 ms, counter;  // how far each clock advances
        u32 expected;     // since the start
    } const steps[] = {
        {16, 20, 20},          // within the tolerance the counter is used
        {1000, 1000, 1020},    //
        {1000, 1000, 2020},    // the reference time has been updated
        {7000, 7000, 9020},    // a long pause of both
        {5000, 0, 14016},      // the millisecond clock jumps: follow it
        {0, 150, 14016},       // the counter jumps: ignore it
        {10, 10, 14026},       //
        {0u - 500, 0, 14026},  // the millisecond clock falls back: never go back
        {1, 1, 14026},         // it waits for the clock to catch up
        {600, 600, 14127},
    };
    for (const auto & step : steps) {
        Advance(step.ms, step.counter);
        EXPECT_EQ(ExePreciseClockRead(&clock) - start, step.expected);
    }
}
