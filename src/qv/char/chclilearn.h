// chclilearn.h - learned skills and secondary professions.
//
// A skill can be learned several times; each copy can fill one slot of the skill bar.
#pragma once
#include "qv/state/topictypes.h"

u32 CharCliSkillGetInventoryCount(u32 skill);  // how often the character has learned it
u32 CharCliSkillNextLearned(u32 skill);        // the next higher id; start with 0; returns 0 at the end

u32 CharCliAgentGetSecondaryBits(u32 agent);  // available secondary professions, one bit each
bool CharCliAgentSetSecondary(u32 agent, u32 profession);

// --- answers to offers ---
constexpr u32 SKILL_PLACE_LATER = ~0u;
bool CharCliSkillPlaceLearned(u32 slot);
bool CharCliSkillCapture(u32 skill);
bool CharCliSkillCaptureCancel();
bool ItemCliUseTome(u32 item, u32 skill);

// --- events ---

struct SkillLearned {
    u32 skill, copyIndex;
};
struct SkillCaptureOffered {
    u32 bossCount;
    const u32 * bosses;  // agents
    u32 skillCount;
    const u32 * skills;
};
struct SkillCaptureEnded {};
struct SkillsReplaced {};
struct SkillForgotten {
    u32 skill, copyIndex;
};
struct SealedDeckChanged {
    u32 seed;
};
struct SkillPlacementOffered {
    u32 skill, agent;
    bool isOwned;
};
struct TomeOffered {
    u32 item, profession;
    bool isElite;
};
