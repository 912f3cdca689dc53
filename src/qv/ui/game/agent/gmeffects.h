// gmeffects.h - the effects on a character as a grid of icons: skill effects, morale and counters; or the effects
// that the character maintains on others.
//
// Icons start at the corner nearest to the screen's, and show the remaining time. Handles GmSetAgent (gmwindows.h).
#pragma once
#include "qv/ui/game/view/gmwindows.h"

constexpr u32 GM_EFFECTS_FILL = FRAME_STYLE_EX;          // styles: fills the available space
constexpr u32 GM_EFFECTS_UPKEEP = FRAME_STYLE_EX << 1;   // shows the effects that the character maintains
constexpr u32 GM_EFFECTS_COMPACT = FRAME_STYLE_EX << 2;  // small icons

void GmEffectsProc(const FrameMsg & msg);  // no createParam
void GmEffectsSetIconSize(FrameId effects, f32 size);
