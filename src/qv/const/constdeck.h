// constdeck.h - sealed decks: the same few skills for all who play with one seed.
//
// Server and clients draw a deck by themselves from its seed, so the drawing must never change.
#pragma once
#include "base/rtl/array.h"
#include "qv/const/const.h"

constexpr u32 SEALED_DECK_CHAPTERS = 5;  // bits: chapters that the skills may come from; none: all of them

// Gives the skills of a profession, or of all (CHAR_PROFESSIONS). `count`: of each profession, without the elite
// ones, of which there are a quarter as many. Nothing for seed 0.
void ConstSealedDeckGenerate(TArray<u32> * skills, u32 seed, u32 count, u32 choices, u32 profession);

// Whether a deck as servers hand it out holds the skill; with seed 0 every one does.
constexpr u32 SEALED_DECK_COUNT = 20;
bool ConstSealedDeckHasSkill(u32 skill, u32 seed, u32 profession, bool isElite);
