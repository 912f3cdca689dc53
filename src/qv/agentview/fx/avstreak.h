// avstreak.h - streaks: the fading ribbon behind a swung weapon or a missile.
//
// A streak watches two points of a model (AV_ATTACH_STREAK) and lays quads between where they were and where they are.
// It lives by itself: it keeps its model, and goes when its last quad has faded.
#pragma once
#include "engine/model/model.h"

// streakClass: see consteffect.h. Nothing happens when the model lacks the points.
void AvStreakCreate(u32 streakClass, HModel model, f32 seconds);
void AvStreakAnimateAll(f32 seconds, TArray<HGrModel> * renderables);
void AvStreakShutdown();
