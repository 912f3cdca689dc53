// avproj.h - what flies: arrows, bolts and stones on an arc that clears the ground.
//
// A missile needs nobody: it flies its time, lands with its sound and is gone. Whom it hits and when is told by the
// server, to the views.
#pragma once
#include "engine/model/model.h"

struct AvProjectile;

// Null: the file is still to come, or there is no sensible arc. The pointer is good until the next frame.
AvProjectile * AvProjCreate(u32 fileId, const Coord3f & start, const Coord3f & end, f32 seconds,
                            bool isBackwards = false);
void AvProjSetStreak(AvProjectile * projectile, u32 streakClass);
void AvProjAnimateAll(f32 seconds, TArray<HGrModel> * renderables);
void AvProjShutdown();
