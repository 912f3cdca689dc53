// chsummary.h - what the list of characters knows of one who is not in the game: how he looks, and where he was last.
//
// The login server keeps it as a few bytes for each character. The client writes them whenever he leaves a place, and
// reads them before the game.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/composite/cps.h"

struct CharSummary {
    static constexpr u32 LOCATION_NONE = 0x6E657762;

    u32 appearance = 0;  // CharAppearance
    u32 chapter = 1;     // 0: none
    NetKey hall = {};    // of the guild hall where he was last; all zero: he was elsewhere
    u32 itemCount = 0;
    CpsSummaryItem items[CpsSummary::ITEMS] = {};
    u32 level = 0;
    u32 map = 0;                   // where he was last; 0: nowhere yet
    u32 location = LOCATION_NONE;  // the district there
    bool isPvp = false;
    u32 secondary = 0;  // profession; 0: none
    bool isCostumeShown = false;

    bool HasHall() const { return hall != NetKey{}; }
};

bool CharSummaryRead(u32 bytes, const void * data, CharSummary * summary);  // false: it is as it was made
u32 CharSummaryWrite(const CharSummary & summary,
                     u8 (&data)[CHARACTER_SUMMARY_BYTES]);  // gives the bytes written

// Takes over how he is now. False: nothing has changed, and nothing need be sent. hasLocation: also where he is.
bool CharSummaryUpdate(CharSummary * summary, const CharSummary & now, bool hasLocation);
