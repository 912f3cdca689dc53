// chsummary.h - the record from which the character list shows a character before the game: appearance and last
// location.
//
// The login server stores a few bytes per character. The client writes them whenever the character leaves a map.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/composite/cps.h"

struct CharSummary {
    static constexpr u32 LOCATION_NONE = 0x6E657762;

    u32 appearance = 0;   // CharAppearance
    u32 chapter = 1;      // 0: none
    NetKey hallKey = {};  // the guild hall where the character was last; all zero: elsewhere
    u32 itemCount = 0;
    CpsSummaryItem items[CpsSummary::ITEMS] = {};
    u32 level = 0;
    u32 lastMap = 0;               // the last map; 0: none yet
    u32 location = LOCATION_NONE;  // the last district
    bool isPvp = false;
    u32 secondaryProfession = 0;  // profession; 0: none
    bool isCostumeShown = false;

    bool IsInGuildHall() const { return hallKey != NetKey{}; }
};

// False: invalid; *summary has the default values.
bool CharSummaryRead(u32 bytes, const void * data, CharSummary * summary);
// Returns the number of bytes written.
u32 CharSummaryWrite(const CharSummary & summary, u8 (&data)[CHARACTER_SUMMARY_BYTES]);

// Returns false if nothing has changed, so that nothing needs to be sent. hasLocation: also updates the location.
bool CharSummaryUpdate(CharSummary * summary, const CharSummary & current, bool hasLocation);
