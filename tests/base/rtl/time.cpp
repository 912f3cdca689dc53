/*
 * Checks how seconds are split into units and converted to real time, and how the context clock
 * differs from the system's. The second test selects the context clock first and switches back at
 * its end.
 */
#include "base/rtl/time.h"
#include "base/os/system/exetime.h"
#include "base/rtl/prop.h"
#include "testlib/test.h"

TEST(Time, CalendarStartsIn2001) {
    // The result is the largest unit that fits, rounded down: 86399 is one second short of a day,
    // hence 23 hours.
    static constexpr struct {
        u32 seconds;
        TimeUnit unit;
        u32 count;
    } CASES[] = {{0, TIME_SECOND, 0},    {59, TIME_SECOND, 59},  {60, TIME_MINUTE, 1},
                 {86399, TIME_HOUR, 23}, {604800, TIME_WEEK, 1}, {31556926, TIME_YEAR, 1}};
    for (const auto & c : CASES) {
        const TimeUnitCount result = TimeToUnitCount(c.seconds);
        EXPECT_EQ(result.unit, c.unit) << c.seconds;
        EXPECT_EQ(result.count, c.count) << c.seconds;
    }
    for (const u64 seconds : {u64{0}, u64{1}, u64{0xFFFFFFFF}})
        EXPECT_EQ(TimeRealTimeToSeconds(TimeSecondsToRealTime(seconds)), seconds);
    EXPECT_TRUE(TimeIsBefore(0xFFFFFFF0, 0x10));
}

TEST(Time, ContextClockStopsDuringDispatch) {
    TimeUseContextClock();
    PropContext * context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    {
        const PropContextScope scope(context);
        EXPECT_ASSERT(TimeGetMs());  // not started
        TimeStartContext(TIME_EPOCH + 90 * TIME_UNITS_PER_SECOND, 0xFFFFFFFE);
        EXPECT_EQ(TimeGetSeconds(), 90u);
        EXPECT_EQ(TimeGetMinutes(), 1u);
        // 0xFFFFFFFE + 3 wraps around to 1, yet real time moves forward, by 3 ms of 10000 units
        // each.
        EXPECT_EQ(TimeAdvance(3), 1u);
        EXPECT_EQ(TimeGetMs(), 1u);
        EXPECT_EQ(TimeGetRealTime(), TIME_EPOCH + 90 * TIME_UNITS_PER_SECOND + 30000);
    }
    const u32 firstMs = ExeTimeGetMs(), now = TimeGetMs();  // no context: the system's clock
    EXPECT_LE(now - firstMs, ExeTimeGetMs() - firstMs);
    TimeUseOsClock();
    PropContextDestroy(context);
}
