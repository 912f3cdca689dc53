// msclistatus.h - what a mission shows on the screen: its clock, bars of progress, hints, labels, shakes.
#pragma once
#include "qv/state/gameevents.h"

constexpr u32 PROGRESS_ENTRIES = 32;
struct ProgressEntry {
    u32 entry;
    const CodedChar * caption;
    const CodedChar * tip;
    i32 kind;  // so many arrows; below 0 they point back
    f32 rate;  // a second
    f32 fraction;
    u32 borderColor;
    u32 fillColor;
};

bool MissionCliGetClockMs(u32 * ms);  // false: there is no clock
bool MissionCliGetProgress(u32 entry, ProgressEntry * progress);
