// gmeffects.h - what acts on a character, as a block of squares: effects, morale, counters. Or what he keeps up himself.
//
// It follows the character's state by itself. Squares begin in the corner that is nearest to the screen's, and show how
// long an effect still lasts. It hears GmSetAgent (gmwindows.h).
#pragma once
#include "qv/ui/game/view/gmwindows.h"

constexpr u32 GM_EFFECTS_FILL = FRAME_STYLE_EX;          // styles: as large as there is room
constexpr u32 GM_EFFECTS_UPKEEP = FRAME_STYLE_EX << 1;   // what he keeps up
constexpr u32 GM_EFFECTS_COMPACT = FRAME_STYLE_EX << 2;  // small squares

void GmEffectsProc(const FrameMsg & msg);  // no createParam
void GmEffectsSetIconSize(FrameId effects, f32 size);
