// files.h - effects that the program's tables name; those that the views name themselves stand in avkeys.h.
#pragma once
#include "host/types.h"

enum EffectFile : u32 {
    EFFECT_CAST = 3121000,        // light gathers in both hands
    EFFECT_CAST_LONG = 3121080,   // for a prayer
    EFFECT_CAST_FLAME = 3121130,  // what gathers tells what will come
    EFFECT_CAST_FROST = 3121140,
    EFFECT_CAST_STORM = 3121150,
    EFFECT_CAST_GLARE = 3121160,
    EFFECT_CAST_SHADE = 3121170,
    EFFECT_BLESS = 3121010,  // falls on somebody
    EFFECT_FLAME = 3121020,  // these four burst
    EFFECT_GLARE = 3121090,
    EFFECT_SHADE = 3121100,
    EFFECT_FROST = 3121030,
    EFFECT_STRIKE = 3121110,  // on the weapon's hand
    EFFECT_BOLT = 3121040,    // joins two bodies
    EFFECT_JOLT = 3121180,    // on whom it has struck
    EFFECT_AURA = 3121050,
    EFFECT_RITUAL = 3121120,
    EFFECT_SPLASH = 3121060,
    EFFECT_WAKE = 3121070,

    // Over the heads of those who have something to say: eight kinds, in three colours.
    MARKER_FIRST = 2201000,
};
constexpr u32 MARKER_KINDS = 8, MARKER_COLORS = 3;
