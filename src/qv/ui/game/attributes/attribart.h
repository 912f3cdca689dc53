// attribart.h - the pictures of the character's pages. Who paints them reads these rows too.
#pragma once
#include "qv/char/chclistat.h"
#include "qv/const/constskin.h"

// Buttons to lower and to raise: four looks each.
enum AttribStepState : u32 {
    ATTRIB_STEP,
    ATTRIB_STEP_HOVERED,
    ATTRIB_STEP_PRESSED,
    ATTRIB_STEP_DISABLED,
    ATTRIB_STEP_STATES,
};
constexpr SkinArt ATTRIB_ART_STEPS = SkinCells(109042, {128, 64}, {32, 32}, 2 * ATTRIB_STEP_STATES);

constexpr SkinArt ATTRIB_ART_FACTIONS[CHAR_FACTION_KINDS] = {
    SkinWhole(191406, {32, 32}), SkinWhole(191408, {32, 32}), SkinWhole(191412, {32, 32}),
    SkinWhole(369945, {32, 32})};
