// chclibuff.h - effects on characters, what they keep up themselves, their morale, and counters.
#pragma once
#include "qv/state/gameevents.h"

struct BuffTarget {  // an effect on somebody
    u32 skill;
    u32 level;
    u32 buff;
    u32 source;   // who brought it
    f32 seconds;  // 0: it stays
    u32 startMs;
};
