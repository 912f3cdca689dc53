#include "qv/const/constdeck.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"

// Each step multiplies by an odd number and adds one: all 32-bit numbers come once.
static u32 Draw(u32 * state, u32 below) {
    *state = *state * 1664525 + 1013904223;
    return static_cast<u32>(u64{*state} * below >> 32);
}

static bool IsOffered(const ConstSkill & row, u32 choices, u32 profession, bool isElite) {
    return row.nameText != TEXT_NONE && row.profession == profession && !(row.flags & SKILL_IS_PVP_VERSION) &&
           !!(row.flags & SKILL_ELITE) == isElite &&
           (!choices || !row.chapter || choices >> (row.chapter - 1) & 1);
}

// One after the other from what is left. A profession's skills do not depend on who else asks.
static void DrawOf(TArray<u32> * skills, u32 seed, u32 count, u32 choices, u32 profession, bool isElite) {
    TArray<u32> offered;
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (IsOffered(ConstSkillGet(skill), choices, profession, isElite)) offered.Add(skill);
    u32 state = seed ^ (profession * 2 + isElite) * 0x9E3779B9u;
    for (; count && offered.Count(); --count) {
        const u32 at = Draw(&state, offered.Count());
        skills->Add(offered[at]);
        offered[at] = offered[offered.Count() - 1];
        offered.SetCount(offered.Count() - 1);
    }
}

void ConstSealedDeckGenerate(TArray<u32> * skills, u32 seed, u32 count, u32 choices, u32 profession) {
    skills->Clear();
    if (!seed) return;
    for (u32 of = 0; of < CHAR_PROFESSIONS; ++of) {
        if (profession != CHAR_PROFESSIONS && profession != of) continue;
        DrawOf(skills, seed, count, choices, of, false);
        DrawOf(skills, seed, (count + 3) / 4, choices, of, true);
    }
}

// Lists ask for a thousand skills in a row: each thread keeps the last deck.
struct KeptDeck {
    u32 seed = 0;
    u32 bits[(SKILLS + 31) / 32] = {};
};

static const KeptDeck & Deck(u32 seed) {
    static thread_local KeptDeck kept;
    if (kept.seed == seed) return kept;
    TArray<u32> skills;
    ConstSealedDeckGenerate(&skills, seed, SEALED_DECK_COUNT, 0, CHAR_PROFESSIONS);
    kept = {seed};
    for (const u32 skill : skills) kept.bits[skill / 32] |= 1u << skill % 32;
    return kept;
}

bool ConstSealedDeckHasSkill(u32 skill, u32 seed, u32 profession, bool isElite) {
    if (!seed) return true;
    const ConstSkill & row = ConstSkillGet(skill);
    return skill < SKILLS && row.profession == profession && !!(row.flags & SKILL_ELITE) == isElite &&
           Deck(seed).bits[skill / 32] >> skill % 32 & 1;
}
