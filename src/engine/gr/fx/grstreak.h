// grstreak.h - ribbons behind moving objects: swung blades, missiles.
//
// A streak consists of trails. Each frame, the caller sets the two ends of a trail's cross-section, and their
// velocities. The trail leaves copies of the cross-section at regular intervals of time or distance, on a smooth path
// between frames. They drift, fade and vanish, and form a textured strip. The streak is used as geometry of a model,
// whose material has the texture.
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_STREAK_OPAQUE = 0x1;  // the trail does not fade
// The texture is fixed to the trail; otherwise it moves with the head.
constexpr u32 GR_STREAK_TEXTURE_FIXED = 0x2;
// lifeTime and period are distances of the first end, in world units.
constexpr u32 GR_STREAK_BY_DISTANCE = 0x4;

constexpr u32 GR_STREAK_NO_EMITTER = ~0u;

struct GrStreakEnds {
    Coord3f a;
    Coord3f velocityA;
    Coord3f b;
    Coord3f velocityB;
};

HGrStreak GrStreakCreate(u32 transform);  // transform: index of the model's transform for the streak
// period: interval between copies. Returns the new trail's index, or GR_STREAK_NO_EMITTER if it would have too many
// vertices.
u32 GrStreakAddEmitter(HGrStreak streak, f32 lifeTime, f32 period, f32 textureScale, u32 flags);
void GrStreakUpdateEmitter(HGrStreak streak, u32 emitter, f32 seconds, const GrStreakEnds & ends);
void GrStreakSetEmitterColor(HGrStreak streak, u32 emitter, u32 color);  // ARGB
void GrStreakUpdateBounds(HGrStreak streak);                             // call after all trails were updated
