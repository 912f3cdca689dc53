// avproj.h - projectiles: arrows, bolts and stones that fly in an arc over the terrain.
//
// A projectile is only visual. It flies for the given time, plays its impact sound and deletes itself. The views of
// the agents show the hit, as the server reports it.
#pragma once
#include "engine/model/model.h"

struct AvProjectile;

// Returns null if the file has not been loaded yet, or if no arc clears the terrain. The pointer is valid until the
// next frame.
AvProjectile * AvProjCreate(u32 fileId, const Coord3f & start, const Coord3f & end, f32 flightSeconds,
                            bool isBackwards = false);
void AvProjSetStreak(AvProjectile * projectile, u32 streakClass);
void AvProjAnimateAll(f32 seconds, TArray<HGrModel> * renderables);
void AvProjShutdown();
