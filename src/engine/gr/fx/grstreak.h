// grstreak.h - ribbons that trail behind what moves: a swung blade, a missile's tail.
//
// A streak holds trails. Each frame a trail is told where the two ends of its cross-section are and how they
// move. It leaves copies of the cross-section behind at even steps of time or of way, on a smooth path
// between the frames; they drift, fade and vanish, and are joined to a strip along which the texture runs.
// The streak stands as geometry in a model, whose material gives the texture.
//
// One thread, the one that draws.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_STREAK_OPAQUE = 0x1;         // does not fade
constexpr u32 GR_STREAK_TEXTURE_FIXED = 0x2;  // the texture stays where it was left, else it follows the head
constexpr u32 GR_STREAK_BY_DISTANCE = 0x4;    // times below are ways of the first end, in world units

constexpr u32 GR_STREAK_NO_EMITTER = ~0u;

struct GrStreakEnds {
    Coord3f a;
    Coord3f velocityA;
    Coord3f b;
    Coord3f velocityB;
};

HGrStreak GrStreakCreate(u32 transform);  // of the model, which places the streak
// period: from one copy to the next. The new trail's index, or NO_EMITTER when it would hold far too many.
u32 GrStreakAddEmitter(HGrStreak streak, f32 lifeTime, f32 period, f32 textureScale, u32 flags);
void GrStreakUpdateEmitter(HGrStreak streak, u32 emitter, f32 seconds, const GrStreakEnds & ends);
void GrStreakSetEmitterColor(HGrStreak streak, u32 emitter, u32 color);  // ARGB
void GrStreakUpdateBounds(HGrStreak streak);                             // when all trails are updated
