// gamefolk.h - who lives in which place: names, what one wears there, and what people say.
//
// A place that one can travel to has a row of FOLK (gamefolk.cpp), and people with a talk of their own in TALKERS. Whoever keeps
// a shop or a service comes with its own topic, and takes one of the town's places: elsewhere than in Hollow Quay under
// another name.
#pragma once
#include "sandbox/peer/game/gameworld.h"

struct GameNpcStyle {
    u32 ground;
    u32 skin, skins;                // the first one, and how many there are
    u32 torso, hat;                 // composites
    u32 guards;                     // the dye of their tabards, as banners have it there
    u32 dyes[8], bright[4];         // two each; the others are for who sells something
    const char16_t * strollers[8];  // a man, a woman, ...
    const char * greetings[4];      // of those
};
const GameNpcStyle & GameGetNpcStyle(const GameInstance & instance);
u32 GameGetNpcStyleIndex(const GameInstance & instance);  // which row that is
// Many go for a walk: after this place's people come those of others.
const char16_t * GameStrollerName(const GameInstance & instance, u32 index);
// Of who does in this town what somebody of this name does in Hollow Quay.
const char16_t * GameNameThere(const GameInstance & instance, u32 townPlace, const char16_t * name);

void GameAddTownNpcs(GameInstance & instance);  // who stands there, and has something to say
