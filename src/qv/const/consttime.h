// consttime.h - times and dates as texts for the player.
#pragma once
#include "base/os/system/ostime.h"
#include "qv/const/const.h"

const CodedChar * ConstTimeFormatDuration(u32 seconds);  // "04:30"; from one hour on "1:04:30"
const CodedChar * ConstTimeFormatElapsed(u32 seconds);   // "3 days": in the largest suitable unit

// `time` is in UTC, and shown in the user's time zone. `format`: TIME_FORMAT_... flags.
constexpr u32 CONST_TIME_ALREADY_LOCAL = 8;  // `time` is already local
const CodedChar * ConstTimeFormatClock(u64 time, u32 format);

enum ConstDateFormat : u32 {
    CONST_DATE_LONG,   // 3 March 2026
    CONST_DATE_SHORT,  // 3 March
};
const CodedChar * ConstTimeFormatDate(u64 time, ConstDateFormat format);

TextId ConstMonthGetName(u32 month, bool isShort = false);  // month: 1 to 12

// --- tournaments ---

constexpr u32 TOURNAMENT_TICKETS = 32;
TextId ConstTournamentGetTicketName(u32 ticket);
TextId ConstTournamentFormatRound(u32 round);  // round: a kind of rounds, 0 to 4
