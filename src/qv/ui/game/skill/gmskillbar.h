// gmskillbar.h - the skill bar: the eight skills of one character. Used for the player, for each hero, and in the
// deck builder.
//
// A click uses a skill or opens the deck builder; a drag moves the skill. The bar shows the move immediately, before the
// server has confirmed it.
#pragma once
#include "engine/frame/frame.h"

// styles: tips even if the player has turned them off
constexpr u32 GM_SKILL_BAR_ALWAYS_TIPS = FRAME_STYLE_EX;
// A click opens the deck builder.
constexpr u32 GM_SKILL_BAR_OPENS_DECK = FRAME_STYLE_EX << 1;
constexpr u32 GM_SKILL_BAR_USES_SKILLS = FRAME_STYLE_EX << 2;
constexpr u32 GM_SKILL_BAR_BACKGROUND = FRAME_STYLE_EX << 3;
constexpr u32 GM_SKILL_BAR_ONE_ROW = FRAME_STYLE_EX << 4;  // never wraps, whatever the bar's proportions

void GmSkillBarProc(const FrameMsg & msg);  // no createParam
Coord2f GmSkillBarGetIconSize(FrameId bar);
