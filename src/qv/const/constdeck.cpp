#include "qv/const/constdeck.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"

static constexpr u32 ALL_CHAPTERS = 0, ALL_PROFESSIONS = CHAR_PROFESSIONS;

// A linear congruential generator with full period.
static u32 DrawRandom(u32 * state, u32 limit) {
    constexpr u32 MULTIPLIER = 1664525, INCREMENT = 1013904223;
    *state = *state * MULTIPLIER + INCREMENT;
    return static_cast<u32>(u64{*state} * limit >> 32);
}

static bool IsAvailable(const ConstSkill & row, u32 chapterMask, u32 profession, bool isElite) {
    return row.nameText != TEXT_NONE && row.isUnlockable && row.profession == profession &&
           !(row.flags & SKILL_IS_PVP_VERSION) && !!(row.flags & SKILL_ELITE) == isElite &&
           (!chapterMask || !row.chapter || chapterMask >> (row.chapter - 1) & 1);
}

// Draws without replacement. The result for a profession does not depend on the other requested professions.
static void DrawSkills(TArray<u32> * skills, u32 seed, u32 count, u32 chapterMask, u32 profession,
                       bool isElite) {
    TArray<u32> availableSkills;
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (IsAvailable(ConstSkillGet(skill), chapterMask, profession, isElite)) availableSkills.Add(skill);
    constexpr u32 HASH_FACTOR = 0x9E3779B9;
    u32 randomState = seed ^ (profession * 2 + isElite) * HASH_FACTOR;
    for (; count && availableSkills.Count(); --count) {
        const u32 index = DrawRandom(&randomState, availableSkills.Count());
        skills->Add(availableSkills[index]);
        availableSkills[index] = availableSkills[availableSkills.Count() - 1];
        availableSkills.SetCount(availableSkills.Count() - 1);
    }
}

void ConstSealedDeckGenerate(TArray<u32> * skills, u32 seed, u32 count, u32 chapterMask, u32 profession) {
    skills->Clear();
    if (!seed) return;
    for (u32 drawnProfession = 0; drawnProfession < CHAR_PROFESSIONS; ++drawnProfession) {
        if (profession != ALL_PROFESSIONS && profession != drawnProfession) continue;
        constexpr u32 SKILLS_PER_ELITE = 4;
        const u32 eliteCount = (count + SKILLS_PER_ELITE - 1) / SKILLS_PER_ELITE;
        for (const bool isElite : {false, true})
            DrawSkills(skills, seed, isElite ? eliteCount : count, chapterMask, drawnProfession, isElite);
    }
}

// Skill lists query a thousand skills in a row, so each thread caches the last deck.
struct CachedDeck {
    u32 seed = 0;
    u32 skillBits[(SKILLS + 31) / 32] = {};
};

static const CachedDeck & GetDeck(u32 seed) {
    static thread_local CachedDeck cachedDeck;
    if (cachedDeck.seed == seed) return cachedDeck;
    TArray<u32> skills;
    ConstSealedDeckGenerate(&skills, seed, SEALED_DECK_COUNT, ALL_CHAPTERS, ALL_PROFESSIONS);
    cachedDeck = {seed};
    for (const u32 skill : skills) cachedDeck.skillBits[skill / 32] |= 1u << skill % 32;
    return cachedDeck;
}

bool ConstSealedDeckHasSkill(u32 skill, u32 seed, u32 profession, bool isElite) {
    if (!seed) return true;
    const ConstSkill & row = ConstSkillGet(skill);
    return skill < SKILLS && row.profession == profession && !!(row.flags & SKILL_ELITE) == isElite &&
           GetDeck(seed).skillBits[skill / 32] >> skill % 32 & 1;
}
