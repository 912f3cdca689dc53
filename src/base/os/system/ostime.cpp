#include "base/os/system/ostime.h"
#include "host/system/clock.h"
#include "host/system/system.h"

static constexpr u64 UNITS_PER_SECOND = 10000000;
static constexpr u64 UNITS_PER_MINUTE = 60 * UNITS_PER_SECOND;
static constexpr u32 SECONDS_PER_DAY = 86400;
static constexpr u64 LAST_TIME = 0x7FFFFFFFFFFFFFFF;
static constexpr i32 FIRST_YEAR = 1601;
static constexpr i32 LAST_YEAR = 30827;  // the last complete year before LAST_TIME
static constexpr u32 DAYS_1601_TO_1900 = 109207;

// Years start in March here, so that the leap day is the last day of the year, and the month lengths follow a regular
// pattern: day of the year = (153 * month + 2) / 5.
static constexpr u32 DAYS_PER_400_YEARS = 146097;
static constexpr u32 DAYS_MARCH_TO_1601 = 584694;  // from March of year 0 to 1601-01-01

static u32 DateToDay(i32 year, i32 month, i32 day) {  // returns the number of days since 1601-01-01
    // Years start in March here, so that the leap day is the last day of the year. (153 * month + 2) / 5 is the number
    // of days before a month.
    const u32 marchYear = static_cast<u32>(month > 2 ? year : year - 1);
    const u32 marchMonth = static_cast<u32>(month > 2 ? month - 3 : month + 9);
    return marchYear * 365 + marchYear / 4 - marchYear / 100 + marchYear / 400 + (153 * marchMonth + 2) / 5 +
           static_cast<u32>(day) - 1 - DAYS_MARCH_TO_1601;
}

static void DayToDate(u32 dayFrom1601, TimeDesc * desc) {
    const u32 days = dayFrom1601 + DAYS_MARCH_TO_1601;
    const u32 era = days / DAYS_PER_400_YEARS;
    const u32 dayOfEra = days % DAYS_PER_400_YEARS;
    // Years start in March here. The leap days are removed before dividing by 365.
    const u32 yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    const u32 dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    const u32 marchMonth = (5 * dayOfYear + 2) / 153;
    desc->day = static_cast<i32>(dayOfYear - (153 * marchMonth + 2) / 5 + 1);
    desc->month = static_cast<i32>(marchMonth < 10 ? marchMonth + 3 : marchMonth - 9);
    desc->year = static_cast<i32>(era * 400 + yearOfEra + (desc->month <= 2));
}

void TimeToDesc(u64 time, TimeDesc * desc) {
    ASSERT(desc);
    *desc = {};
    if (time > LAST_TIME) return;
    const u64 seconds = time / UNITS_PER_SECOND;
    const u32 day = static_cast<u32>(seconds / SECONDS_PER_DAY);
    const i32 second = static_cast<i32>(seconds % SECONDS_PER_DAY);
    DayToDate(day, desc);
    desc->dayOfWeek = static_cast<i32>((day + 1) % 7);  // 1601 began on a Monday
    desc->hour = second / 3600;
    desc->minute = second / 60 % 60;
    desc->second = second % 60;
}

void TimeToLocalDesc(u64 time, TimeDesc * desc) {
    TimeToDesc(time + static_cast<u64>(HostGetUtcOffsetSeconds(time) * static_cast<i64>(UNITS_PER_SECOND)),
               desc);
}

u64 DescToTime(const TimeDesc & desc) {
    const bool isValid = desc.year >= FIRST_YEAR && desc.year <= LAST_YEAR && desc.month >= 1 &&
                         desc.month <= 12 && desc.day >= 1 && desc.day <= 31 && desc.hour >= 0 &&
                         desc.hour < 24 && desc.minute >= 0 && desc.minute < 60 && desc.second >= 0 &&
                         desc.second < 60;
    if (!isValid) return 0;
    const u32 day = DateToDay(desc.year, desc.month, desc.day);
    TimeDesc roundTrip;
    DayToDate(day, &roundTrip);
    if (roundTrip.day != desc.day) return 0;  // the month has fewer days
    const u32 second = static_cast<u32>(desc.hour * 3600 + desc.minute * 60 + desc.second);
    return (u64{day} * SECONDS_PER_DAY + second) * UNITS_PER_SECOND;
}

u64 TimeFromDayMinute(u32 stamp) {
    const u64 days = (stamp & 0xFFFF) + DAYS_1601_TO_1900;
    return (days * 1440 + (stamp >> 16)) * UNITS_PER_MINUTE;
}

u64 OsPerfCounter() { return HostCounter(); }
u64 OsPerfCounterToUs(u64 count) { return count / (HOST_COUNTER_FREQUENCY / 1000000); }
u32 OsPerfCounterToMs(u64 count) { return static_cast<u32>(count / (HOST_COUNTER_FREQUENCY / 1000)); }

u32 OsGetTimeFormatFlags() {
    const HostHourFormat format = HostGetHourFormat();
    const u32 hourFlag = format.has24Hours ? TIME_FORMAT_24_HOURS : format.hasAmPm ? TIME_FORMAT_AM_PM : 0;
    return hourFlag | (format.hasLeadingZero ? TIME_FORMAT_LEADING_ZERO : 0);
}
