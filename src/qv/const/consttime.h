// consttime.h - times and dates as texts for the player.
#pragma once
#include "base/os/system/ostime.h"
#include "qv/const/const.h"

const CodedChar * ConstTimeFormatDuration(u32 seconds);  // 04:30, from an hour on 1:04:30
const CodedChar * ConstTimeFormatElapsed(u32 seconds);   // "3 days": the largest unit that fits

// Real time, by the user's clock. `format`: TIME_FORMAT_...
constexpr u32 CONST_TIME_IS_LOCAL = 8;  // the time is already what the clock shall say
const CodedChar * ConstTimeFormatClock(u64 time, u32 format);

enum ConstDateFormat : u32 {
    CONST_DATE_LONG,   // 3 March 2026
    CONST_DATE_SHORT,  // 3 March
};
const CodedChar * ConstTimeFormatDate(u64 time, ConstDateFormat format);

TextId ConstMonthGetName(u32 month, bool isShort);  // 1 to 12

// --- tournaments

constexpr u32 TOURNAMENT_TICKETS = 32;
TextId ConstTournamentGetTicketName(u32 ticket);
TextId ConstTournamentFormatRound(u32 round);  // its kind, 0 to 4
