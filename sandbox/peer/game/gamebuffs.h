// gamebuffs.h - effects that last: what skills leave on characters, who keeps them up, and how they take it.
#pragma once
#include "sandbox/peer/game/gameworld.h"

// The same skill of the same source begins anew. An upkeep lasts until its source lets it go, or falls.
void GameAddBuff(GameInstance & instance, GameAgent & target, u32 skill, u32 rank, const GameAgent & source);
u32 GameFindBuff(GameInstance & instance, u32 buff);  // its skill; 0: it is over
