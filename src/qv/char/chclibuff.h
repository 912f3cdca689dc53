// chclibuff.h - effects on characters, what they keep up themselves, their morale, and counters.
//
// An effect lies on its target; who has to keep it up has it as an upkeep too. Spans are good until the next event.
#pragma once
#include "qv/state/topictypes.h"
#include <span>

struct BuffTarget {  // an effect on somebody
    u32 skill;
    u32 level;  // above 99: 100 more than it is, as the one that holds is the last of all
    u32 buff;
    u32 source;   // who brought it
    f32 seconds;  // 0: it stays
    u32 startMs;
};
struct BuffSource {  // an effect that somebody keeps up
    u32 skill;
    u32 value;
    u32 buff;
    u32 target;
};
constexpr u32 MORALE_NEUTRAL = 100;

std::span<const BuffTarget> CharCliAgentGetBuffs(u32 agent);
std::span<const BuffSource> CharCliAgentGetUpkeeps(u32 agent);
u32 CharCliAgentGetMorale(u32 agent);                 // percent
bool CharCliAgentGetCounter(u32 agent, u32 * value);  // false: he has none
u32 CharCliMissionGetObjectiveDone();
u32 CharCliMissionGetObjectiveLeft();

bool CharCliBuffDrop(u32 buff);  // an upkeep of his own

void CharCliForgetEffects(u32 agent);  // of chcli.cpp: he has gone

// --- Events

struct CounterChanged {
    u32 agent, value;
};
struct MoraleChanged {  // 100: neutral
    u32 agent, percent;
};
struct BuffAdded {
    u32 agent;
    const BuffTarget * buff;
};
struct BuffRenewed {
    u32 buff, level;
    f32 seconds;
};
struct BuffRemoved {
    u32 buff;
};
struct UpkeepStarted {
    u32 agent;
    const BuffSource * buff;
};
struct UpkeepEnded {
    u32 agent, buff;
};
struct ObjectiveCountChanged {
    u32 done, left;
};
