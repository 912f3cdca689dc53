// gametownspeople.h - townspeople: their appearance, names and conversations.
//
// Each town map has a row in NPC_STYLES (gametownspeople.cpp), and a file with its people who talk (conversation/*.csv).
// Merchants are added by their topics, at the same places in each town, but with other names outside of Hollow Quay
// (localname/*.csv).
#pragma once
#include "sandbox/peer/game/gameworld.h"

struct GameNpcStyle {
    u32 mapFile;
    u32 firstSkinColor, skinColorCount;
    u32 torsoComposite, hatComposite;
    u32 guardDye;                       // dye of their tabards, as on the town's banners
    u32 dyes[8], brightDyes[4];         // two colours each; bright ones are for merchants
    const char16_t * wandererNames[8];  // alternately male and female
    const char * greetings[4];          // of the people who walk around
};
const GameNpcStyle & GameGetNpcStyle(const GameInstance & instance);
u32 GameGetNpcStyleIndex(const GameInstance & instance);  // row in NPC_STYLES
// After this town's names come those of other towns, because crowds may need more.
const char16_t * GameGetWandererName(const GameInstance & instance, u32 index);
// Returns the name of the person who has the same job in this town as `defaultName` in Hollow Quay.
const char16_t * GameGetLocalNpcName(const GameInstance & instance, u32 townPlace,
                                     const char16_t * defaultName);

constexpr const char16_t * GAME_STORYTELLER = u"Bram Oddly";  // in Hollow Quay
void GameAddTownNpcs(GameInstance & instance);                // those with a conversation
