#include "qv/const/consteffect.h"

static constexpr ConstEffect EFFECT_ROWS[CONST_EFFECTS] = {
#include <table/effect.inc>
};
static constexpr ConstAura AURA_ROWS[CONST_AURAS] = {
#include <table/aura.inc>
};
static constexpr ConstGlow GLOW_ROWS[CONST_GLOWS] = {
#include <table/glow.inc>
};

const ConstEffect & ConstEffectGet(u32 effect) { return ConstGetRow(EFFECT_ROWS, effect); }
const ConstAura & ConstAuraGet(u32 aura) { return ConstGetRow(AURA_ROWS, aura); }
const ConstGlow & ConstGlowGet(u32 glow) { return ConstGetRow(GLOW_ROWS, glow); }

const ConstStreak & ConstStreakGet(u32 streakClass) {
    // Nodes, seconds until they have faded, texture file, shift of hue, saturation and value, alpha.
    static constexpr ConstStreak ROWS[STREAK_CLASSES] = {
        {0, 0, 0, 0, 0, 0, 0},
        {128, 0.1f, 0, 0, -100, 100, 32},
        {128, 0.1f, 0, 0, -100, 100, 64},
        {128, 0.3f, 0, 19, 0, -10, 128},
        {128, 0.3f, 0, 6, 50, 10, 128},
        {128, 0.2f, 9192, 35, 10, 30, 192},
        {128, 0.2f, 9192, 0, 0, 0, 192},
        {128, 0.2f, 85014, 91, 4, -7, 192},
        {128, 0.2f, 85014, 39, 98, 0, 192},
        {128, 1.5f, 9192, -120, -120, -120, 200},
        {128, 0.5f, 0, 46, 20, 125, 100},
        {128, 1.0f, 9192, -2, 120, 120, 128},
    };
    return ConstGetRow(ROWS, streakClass);
}
