// heroart.h - the pictures of heroes' windows. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// How somebody fights: at once, when he is attacked, never. Each plain, then as it holds.
constexpr SkinArt HERO_ART_MODES = SkinCells(265563, {128, 64}, {32, 32}, 6);
constexpr SkinArt HERO_ART_PET_MODES = SkinCells(283999, {128, 64}, {32, 32}, 6);

enum HeroFlagCell : u32 {
    HERO_FLAG,
    HERO_FLAG_LOCKED,
    HERO_FLAG_DISABLED,
    HERO_FLAG_BUNDLE,  // puts down what he carries
    HERO_FLAG_CELLS,
};
constexpr SkinArt HERO_ART_FLAG = SkinCells(265564, {128, 32}, {32, 32}, HERO_FLAG_CELLS);

constexpr SkinArt HERO_ART_CHOSEN = SkinSlicedThirds(265544, {32, 32});  // around figures: chosen,
constexpr SkinArt HERO_ART_HOVERED =
    SkinSlicedThirds(257163, {32, 32});  // and under the pointer. Also a chosen face
