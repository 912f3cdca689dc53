// constdeck.h - sealed decks: all players with the same seed get the same random selection of skills.
//
// Server and clients generate the deck independently from its seed, so the algorithm must never change.
#pragma once
#include "base/rtl/array.h"
#include "qv/const/const.h"

constexpr u32 SEALED_DECK_CHAPTERS = 5;  // one bit per chapter whose skills are allowed; none: all chapters

// Returns the skills of a profession, or of all (CHAR_PROFESSIONS). `count`: number of skills per profession, plus a
// quarter as many elite skills. Seed 0: no skills.
void ConstSealedDeckGenerate(TArray<u32> * skills, u32 seed, u32 count, u32 chapterMask, u32 profession);

// Whether the standard deck of servers contains the skill. With seed 0, all skills are allowed.
constexpr u32 SEALED_DECK_COUNT = 20;
bool ConstSealedDeckHasSkill(u32 skill, u32 seed, u32 profession, bool isElite);
