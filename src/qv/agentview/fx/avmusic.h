// avmusic.h - when the music turns to fighting, and back.
//
// Once a second the characters around the player are weighed against each other.
#pragma once
#include "host/types.h"

void AvMusicInit();
void AvMusicShutdown();
void AvMusicUpdate(f32 seconds);
void AvMusicResetCombatTimer();  // somebody of the player's side fights
