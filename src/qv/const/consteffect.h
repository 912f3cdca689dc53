// consteffect.h - visual effects, auras, glows and trails, by id.
#pragma once
#include "qv/const/const.h"

constexpr u32 CONST_EFFECTS = 2077;  // as an id: none
constexpr u32 CONST_AURAS = 128;
constexpr u32 CONST_GLOWS = 64;
constexpr u32 STREAK_CLASSES = 12;  // 0: none

struct ConstEffect {
    u32 file = 0;         // model file
    u32 fileVariant = 0;  // the variant for the server's region; 0: the same file
};
const ConstEffect & ConstEffectGet(u32 effect);

struct ConstAura {
    u32 file = 0;
};
const ConstAura & ConstAuraGet(u32 aura);

struct ConstGlow {
    u8 red = 0;
    u8 green = 0;
    u8 blue = 0;
};
const ConstGlow & ConstGlowGet(u32 glow);

struct ConstStreak {  // the trail of a swung weapon or a projectile
    u32 nodes;
    f32 fadeSeconds;
    u32 file;  // 0: plain
    // Parameters of ConstColorGetDyeShift.
    i8 hue;
    i8 saturation;
    i8 value;
    u8 alpha;
};
const ConstStreak & ConstStreakGet(u32 streakClass);
