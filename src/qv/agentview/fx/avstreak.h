// avstreak.h - streaks: the fading ribbons behind swung weapons and projectiles.
//
// A streak tracks two points of a model (AV_ATTACH_STREAK), and adds a quad between their previous and their current
// positions. It holds its own handle of the model, and deletes itself when its last quad has faded.
#pragma once
#include "engine/model/model.h"

// streakClass: a row of ConstStreakGet (consteffect.h). Does nothing if the model lacks the two points.
void AvStreakCreate(u32 streakClass, HModel model, f32 seconds);
void AvStreakAnimateAll(f32 seconds, TArray<HGrModel> * renderables);
void AvStreakShutdown();
