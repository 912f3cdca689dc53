// avchardata.h - the record of each character's state, which exists even without a view.
//
// qv/char writes it through avchar.h, and windows read it there. Each view has its own copy, which is updated later:
// it shows damage only when the attack lands.
#pragma once
#include "qv/agentview/avchar.h"

// Energy or health, as fractions of the maximum: 0 to 1, or below 0 after the maximum has fallen.
struct AvStatBlock {
    f32 serverValue = 1;  // as last received
    f32 serverRate = 0;
    f32 shownValue = 1;  // includes reported damage and healing immediately
    f32 shownRate = 0;
    u32 max = 0;  // points; 0: unknown

    f32 DisplayedValue() const { return shownValue < serverValue ? shownValue : serverValue; }
    void Advance(f32 seconds);
    f32 ChangeShownValue(f32 change);  // changes the shown value; returns the change after clamping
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
    AvStatValues GetStatValues(AvStat stat) const;
    void Reset();                   // keeps the stance
    void SetStatus(u32 newStatus);  // death empties the shown health and energy
};

AvCharData * AvCharDataGet(u32 agent);         // creates it if missing
const AvCharData * AvCharDataFind(u32 agent);  // null: no record
void AvCharDataUpdate(f32 seconds);
void AvCharDataShutdown();
