// avchardata.h - what is known of each character, also while nobody sees him.
//
// The client of characters writes it through avchar.h, windows read it there. A view keeps a copy of its own, which runs
// behind: it shows harm when the blow lands.
#pragma once
#include "qv/agentview/avchar.h"

// Of energy or health, as parts of the most there can be. They are 0 to 1, and may fall below 0 when that shrinks.
struct AvStatBlock {
    f32 value = 1;  // as the server said last
    f32 valueRate = 0;
    f32 shown = 1;  // moved at once by what a blow is said to do
    f32 shownRate = 0;
    u32 max = 0;  // points; 0: unknown

    f32 Shown() const { return shown < value ? shown : value; }
    void Advance(f32 seconds);
    f32 Change(f32 change);  // of what is shown; gives what was left of it
    void SetMax(u32 points);
};

struct AvCharData {
    u32 guild = 0;
    u32 primary = 0;  // professions
    u32 secondary = 0;
    u32 level = AV_LEVEL_UNKNOWN;
    u32 teamColor = 0;
    u32 stance = 0;  // 1 to 5
    AvStatBlock stats[AV_STATS];
    u32 status = 0;

    bool IsDead() const { return status & CHAR_STATUS_DEAD; }
    AvBar Bar(AvStat stat) const;
    void Reset();             // but for the stance
    void SetStatus(u32 now);  // the dead have nothing
};

AvCharData * AvCharDataGet(u32 agent);         // made when it is missing
const AvCharData * AvCharDataFind(u32 agent);  // null: nothing is known
void AvCharDataUpdate(f32 seconds);
void AvCharDataShutdown();
