/*
 * Turns durations, clock times, dates and tournament terms into text ids or encoded texts. Numbers
 * are first written into Digits buffers, then passed as parameters to a text that supplies the
 * wording around them. Names come from blocks of consecutive ids, where the position in the block
 * is added to the first id.
 */
#include "qv/const/consttime.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"

constexpr TextId TEXT_MINUTES_SECONDS{31896};
constexpr TextId TEXT_HOURS_MINUTES_SECONDS{31895};
constexpr TextId TEXT_SECOND_FIRST{25600};  // seven texts, in the order of TimeUnit
constexpr TextId TEXT_CLOCK_AM{25610};
constexpr TextId TEXT_CLOCK_PM{25611};
constexpr TextId TEXT_CLOCK{25612};
constexpr TextId TEXT_DATE_LONG{25613};
constexpr TextId TEXT_DATE_SHORT{25614};
// The twelve long names end at 25581, directly before the short ones.
constexpr TextId TEXT_MONTH_FIRST{25570};
constexpr TextId TEXT_MONTH_SHORT_FIRST{25582};
// The 32 tickets use the ids up to 25651, so raising TOURNAMENT_TICKETS would run into the names
// of the rounds.
constexpr TextId TEXT_TICKET_FIRST{25620};
constexpr TextId TEXT_ROUND_FIRST{25652};

static constexpr TextId AddToId(TextId first, u32 count) { return TextId{first + count}; }

namespace {
enum Padding {
    UNPADDED,
    TWO_DIGITS
};
struct Digits {
    // Enough for the largest u32, which has ten digits, and the terminator.
    char16_t text[12];
    explicit Digits(u32 number, Padding padding = UNPADDED) {
        if (padding == TWO_DIGITS)
            StrPrintf(text, ArrayLength(text), u"%02u", number);
        else
            StrPrintf(text, ArrayLength(text), u"%u", number);
    }
};
}  // namespace

// Hours are not wrapped into days: 3870 seconds give 1, 04 and 30, and 90000 seconds give 25
// hours.
const CodedChar * ConstTimeFormatDuration(u32 seconds) {
    const Digits second(seconds % 60, TWO_DIGITS), minute(seconds / 60 % 60, TWO_DIGITS),
        hour(seconds / 3600);
    if (seconds < 3600)
        return TextEncode(TEXT_MINUTES_SECONDS, {{TEXT_STR1, minute.text}, {TEXT_STR2, second.text}});
    return TextEncode(TEXT_HOURS_MINUTES_SECONDS,
                      {{TEXT_STR1, hour.text}, {TEXT_STR2, minute.text}, {TEXT_STR3, second.text}});
}

const CodedChar * ConstTimeFormatElapsed(u32 seconds) {
    const TimeUnitCount elapsed = TimeToUnitCount(seconds);
    return TextEncode(AddToId(TEXT_SECOND_FIRST, elapsed.unit), {{TEXT_NUM1, elapsed.count}});
}

const CodedChar * ConstTimeFormatClock(u64 time, u32 format) {
    TimeDesc desc;
    if (format & CONST_TIME_ALREADY_LOCAL)
        TimeToDesc(time, &desc);
    else
        TimeToLocalDesc(time, &desc);
    // The 24-hour flag wins if both are set, and 24 hours is also the default if neither is.
    const bool isAmPm = format & TIME_FORMAT_AM_PM && !(format & TIME_FORMAT_24_HOURS);
    // Hours 0 and 12 both show as 12, and 13 as 1. The choice between AM and PM below needs the
    // unreduced hour.
    const u32 hour = static_cast<u32>(desc.hour), hour12 = hour % 12 ? hour % 12 : 12;
    const Digits hours(isAmPm ? hour12 : hour, format & TIME_FORMAT_LEADING_ZERO ? TWO_DIGITS : UNPADDED);
    const Digits minutes(static_cast<u32>(desc.minute), TWO_DIGITS);
    return TextEncode(!isAmPm     ? TEXT_CLOCK
                      : hour < 12 ? TEXT_CLOCK_AM
                                  : TEXT_CLOCK_PM,
                      {{TEXT_STR1, hours.text}, {TEXT_STR2, minutes.text}});
}

const CodedChar * ConstTimeFormatDate(u64 time, ConstDateFormat format) {
    TimeDesc desc;
    TimeToLocalDesc(time, &desc);
    // Month 0 means that there is no usable date. Returning here also keeps it from failing the
    // check in ConstMonthGetName.
    if (!desc.month) return TextEncode(TEXT_UNKNOWN);
    // The month is a text itself, so it is nested as a coded parameter. Both formats use its long
    // name; the short one only omits the year.
    const CodedChar * const month = TextEncode(ConstMonthGetName(static_cast<u32>(desc.month)));
    const Digits day(static_cast<u32>(desc.day)), year(static_cast<u32>(desc.year));
    if (format == CONST_DATE_SHORT)
        return TextEncode(TEXT_DATE_SHORT, {{TEXT_STR1, day.text}, {TEXT_CODED2, month}});
    return TextEncode(TEXT_DATE_LONG, {{TEXT_STR1, day.text}, {TEXT_STR2, year.text}, {TEXT_CODED3, month}});
}

TextId ConstMonthGetName(u32 month, bool isShort) {
    constexpr u32 MONTHS = 12;
    // For month 0 the subtraction wraps to the largest u32, so one comparison rejects both 0 and
    // anything above 12.
    if (!VERIFY(month - 1 < MONTHS)) return TEXT_UNKNOWN;
    return AddToId(isShort ? TEXT_MONTH_SHORT_FIRST : TEXT_MONTH_FIRST, month - 1);
}

TextId ConstTournamentGetTicketName(u32 ticket) {
    return VERIFY(ticket < TOURNAMENT_TICKETS) ? AddToId(TEXT_TICKET_FIRST, ticket) : TEXT_UNKNOWN;
}

TextId ConstTournamentFormatRound(u32 round) {
    constexpr u32 ROUND_KINDS = 5;
    return VERIFY(round < ROUND_KINDS) ? AddToId(TEXT_ROUND_FIRST, round) : TEXT_UNKNOWN;
}
