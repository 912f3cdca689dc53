#include "base/os/system/ostime.h"
#include "testlib/test.h"
#include <cstdlib>
#include <ctime>
#include <langinfo.h>

static constexpr u64 UNITS_TO_1970 = 116444736000000000;

// Compared with the C library from 1601 to 2500, in both directions.
TEST(OsTime, MatchesCLibrary) {
    TestRandom random;
    for (u32 i = 0; i < 100000; ++i) {
        const u64 time = random.Next() % (900ull * 366 * 86400) * 10000000;
        const time_t seconds =
            static_cast<time_t>(time / 10000000) - static_cast<time_t>(UNITS_TO_1970 / 10000000);
        tm expected;
        gmtime_r(&seconds, &expected);
        TimeDesc desc;
        TimeToDesc(time, &desc);
        ASSERT_EQ(desc.year, expected.tm_year + 1900);
        ASSERT_EQ(desc.month, expected.tm_mon + 1);
        ASSERT_EQ(desc.day, expected.tm_mday);
        ASSERT_EQ(desc.dayOfWeek, expected.tm_wday);
        ASSERT_EQ(desc.hour, expected.tm_hour);
        ASSERT_EQ(desc.minute, expected.tm_min);
        ASSERT_EQ(desc.second, expected.tm_sec);
        ASSERT_EQ(DescToTime(desc), time);
    }
}

TEST(OsTime, RejectsInvalidDates) {
    const TimeDesc impossible[] = {{2024, 13, 1}, {2023, 2, 29},       {2100, 2, 29},
                                   {2024, 4, 31}, {1600, 1, 1},        {2024, 0, 1},
                                   {2024, 1, 0},  {2024, 1, 1, 0, 24}, {30828, 1, 1}};
    for (const TimeDesc & desc : impossible)
        EXPECT_EQ(DescToTime(desc), 0u) << desc.year << "-" << desc.month;
    EXPECT_NE(DescToTime({2000, 2, 29}), 0u);
    TimeDesc desc;
    TimeToDesc(~u64{0}, &desc);
    EXPECT_EQ(desc.year, 0);
}

TEST(OsTime, LocalTimeUsesTimeZone) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    TimeDesc winter;
    TimeDesc summer;
    TimeToLocalDesc(DescToTime({2024, 1, 31, 0, 23, 30}), &winter);
    TimeToLocalDesc(DescToTime({2024, 7, 31, 0, 23, 30}), &summer);
    EXPECT_EQ(winter.month * 100 + winter.hour, 200);
    EXPECT_EQ(summer.month * 100 + summer.hour, 801);
}

TEST(OsTime, ConvertsCounters) {
    EXPECT_EQ(TimeFromDayMinute(0), 94354848000000000u);
    EXPECT_EQ(TimeFromDayMinute(0x00010001), 94354848000000000u + 1441 * 600000000ull);
    const u64 month = 30ull * 86400 * 1000000000;  // of uptime: no product may overflow
    EXPECT_EQ(OsPerfCounterToUs(month), 30ull * 86400 * 1000000);
    EXPECT_EQ(OsPerfCounterToMs(month), 30u * 86400 * 1000);
    const u64 start = OsPerfCounter();
    EXPECT_LE(start, OsPerfCounter());
}

// The time format of a simulated locale, since no machine has all locales installed.
static const char * s_timeFormat;

extern "C" char * __nl_langinfo_l(nl_item item, locale_t locale);
extern "C" char * nl_langinfo_l(nl_item item, locale_t locale) {
    return s_timeFormat && item == T_FMT ? const_cast<char *>(s_timeFormat) : __nl_langinfo_l(item, locale);
}

TEST(OsTime, TimeFormatFollowsLocale) {
    constexpr u32 DAY = TIME_FORMAT_24_HOURS, HALF = TIME_FORMAT_AM_PM, TWO = TIME_FORMAT_LEADING_ZERO;
    const std::pair<const char *, u32> cases[] = {
        {"%T", DAY | TWO},
        {"%k:%M:%S", DAY},
        {"%r", HALF | TWO},
        {"%l:%M:%S %P", HALF},
        {"%I.%M.%S", TWO},
        {"%OH:%OM:%OS %p", DAY | TWO},
        {"%OI:%OM:%OS %p", HALF | TWO},
    };
    setenv("LC_ALL", "C", 1);
    for (const auto & [format, flags] : cases) {
        s_timeFormat = format;
        EXPECT_EQ(OsGetTimeFormatFlags(), flags) << format;
    }
}
