// avmusic.h - switches between ambient and combat music.
//
// Once per second, the levels of the foes nearby are compared with those of the player's party.
#pragma once
#include "host/types.h"

void AvMusicInit();
void AvMusicShutdown();
void AvMusicUpdate(f32 seconds);
void AvMusicResetCombatTimer();  // the player's party is fighting
