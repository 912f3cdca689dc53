// heroart.h - textures of the hero windows. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// Combat modes: fight, guard, avoid. Two cells each: inactive, active.
constexpr SkinArt HERO_ART_MODES = SkinCells(265563, {128, 64}, {32, 32}, 6);
constexpr SkinArt HERO_ART_PET_MODES = SkinCells(283999, {128, 64}, {32, 32}, 6);

enum HeroFlagCell : u32 {
    HERO_FLAG_UNLOCKED,
    HERO_FLAG_LOCKED,
    HERO_FLAG_DISABLED,
    HERO_FLAG_BUNDLE,  // drops the carried bundle
    HERO_FLAG_CELLS,
};
constexpr SkinArt HERO_ART_FLAG = SkinCells(265564, {128, 32}, {32, 32}, HERO_FLAG_CELLS);

// Borders of dolls. Portraits use the second one for the selection.
constexpr SkinArt HERO_ART_SELECTED = SkinSlicedThirds(265544, {32, 32});
constexpr SkinArt HERO_ART_HIGHLIGHT = SkinSlicedThirds(257163, {32, 32});
