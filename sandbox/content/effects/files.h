// files.h - effects that the client's tables refer to. Others are listed in avkeys.h.
#pragma once
#include "host/types.h"

enum EffectFile : u32 {
    EFFECT_CAST = 3121000,        // light that gathers in both hands
    EFFECT_CAST_LONG = 3121080,   // for long prayers
    EFFECT_CAST_FLAME = 3121130,  // signs on the ground, one per school of magic
    EFFECT_CAST_FROST = 3121140,
    EFFECT_CAST_STORM = 3121150,
    EFFECT_CAST_GLARE = 3121160,
    EFFECT_CAST_SHADE = 3121170,
    EFFECT_CAST_WATER = 3121190,
    EFFECT_CAST_DUST = 3121200,
    EFFECT_CAST_LEAF = 3121210,
    EFFECT_BLESS = 3121010,   // light that falls on an agent
    EFFECT_SOOTHE = 3121220,  // the same in the colour of the sea
    EFFECT_FLAME = 3121020,   // these explode
    EFFECT_GLARE = 3121090,
    EFFECT_SHADE = 3121100,
    EFFECT_FROST = 3121030,
    EFFECT_POISON = 3121230,
    EFFECT_BLOOD = 3121240,
    EFFECT_THORNS = 3121250,
    EFFECT_SONG = 3121260,
    EFFECT_GLASS = 3121270,
    EFFECT_DUST = 3121280,  // clouds that do not glow
    EFFECT_CHAFF = 3121290,
    EFFECT_ASH = 3121300,
    EFFECT_FOG = 3121310,
    EFFECT_EMBERS = 3121320,  // fall from the sky
    EFFECT_STRIKE = 3121110,  // on the hand with the weapon
    EFFECT_BOLT = 3121040,    // connects two agents
    EFFECT_JOLT = 3121180,    // on the target of a bolt
    EFFECT_AURA = 3121050,
    EFFECT_RITUAL = 3121120,
    EFFECT_SPLASH = 3121060,
    EFFECT_WAKE = 3121070,

    // Above NPCs: eight symbols in three colours.
    MARKER_FIRST = 2201000,
};
constexpr u32 MARKER_KINDS = 8, MARKER_COLORS = 3;
