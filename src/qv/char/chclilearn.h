// chclilearn.h - learned skills and second professions: what a character may put on his bar.
//
// A skill can be learned several times; each copy is one on the bar.
#pragma once
#include "qv/state/topictypes.h"

u32 CharCliSkillGetInventoryCount(u32 skill);  // how many copies the character has learned
u32 CharCliSkillNextLearned(u32 skill);        // the next higher one; 0: the first, and none

u32 CharCliAgentGetSecondaryBits(u32 agent);  // professions that he may choose from, a bit each
bool CharCliAgentSetSecondary(u32 agent, u32 profession);

// Answers to what is offered.
constexpr u32 SKILL_PLACE_LATER = ~0u;
bool CharCliSkillPlaceLearned(u32 slot);
bool CharCliSkillCapture(u32 skill);
bool CharCliSkillCaptureCancel();
bool ItemCliUseTome(u32 item, u32 skill);

// --- Events

struct SkillLearned {
    u32 skill, copy;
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
    u32 skill, copy;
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
