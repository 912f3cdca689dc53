// chclibuff.h - effects on characters, effects that they maintain on others, morale, and counters.
//
// An effect belongs to its target as a buff. A caster who has to maintain it also has it as an upkeep. Spans are
// valid until the next event.
#pragma once
#include "qv/state/topictypes.h"
#include <span>

struct ActiveBuff {  // an effect on its target
    u32 skill;
    u32 level;  // 100 added: this one's level counts, if the target has several buffs of the same skill
    u32 buffId;
    u32 source;           // the agent that caused it
    f32 durationSeconds;  // 0: unlimited
    u32 startMs;
};
struct ActiveUpkeep {  // an effect that an agent maintains
    u32 skill;
    u32 level;
    u32 buffId;
    u32 target;
};
constexpr u32 MORALE_NEUTRAL = 100;

std::span<const ActiveBuff> CharCliAgentGetBuffs(u32 agent);
std::span<const ActiveUpkeep> CharCliAgentGetUpkeeps(u32 agent);
u32 CharCliAgentGetMorale(u32 agent);                 // percent
bool CharCliAgentGetCounter(u32 agent, u32 * value);  // false: no counter
u32 CharCliMissionGetObjectiveDone();
u32 CharCliMissionGetObjectiveLeft();

bool CharCliBuffDrop(u32 buff);  // ends an upkeep of the player's character

void CharCliForgetEffects(u32 agent);  // when a character is removed

// --- events ---

struct CounterChanged {
    u32 agent, value;
};
struct MoraleChanged {  // 100: neutral
    u32 agent, percent;
};
struct BuffAdded {
    u32 agent;
    const ActiveBuff * buff;
};
struct BuffRenewed {
    u32 buffId, level;
    f32 seconds;
};
struct BuffRemoved {
    u32 buffId;
};
struct UpkeepStarted {
    u32 agent;
    const ActiveUpkeep * buff;
};
struct UpkeepEnded {
    u32 agent, buffId;
};
struct ObjectiveCountChanged {
    u32 doneCount, remainingCount;
};
