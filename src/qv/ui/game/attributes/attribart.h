// attribart.h - the art of the character window. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/char/chclistat.h"
#include "qv/const/constskin.h"

// States of the two step buttons. ATTRIB_ART_STEPS has them for "decrease", then for "increase".
enum AttribStepState : u32 {
    ATTRIB_STEP,
    ATTRIB_STEP_HOVERED,
    ATTRIB_STEP_PRESSED,
    ATTRIB_STEP_DISABLED,
    ATTRIB_STEP_STATES,
};
constexpr SkinArt ATTRIB_ART_STEPS = SkinCells(109042, {128, 64}, {32, 32}, 2 * ATTRIB_STEP_STATES);

constexpr SkinArt ATTRIB_ART_FACTIONS[CHAR_FACTION_KINDS] = {
    SkinStretched(191406, {32, 32}), SkinStretched(191408, {32, 32}), SkinStretched(191412, {32, 32}),
    SkinStretched(369945, {32, 32})};
