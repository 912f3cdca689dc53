// gmskillbar.h - the eight skills of one character: at the screen's edge, with each hero, and where they are chosen.
//
// A click uses a skill, or opens the window in which skills are chosen; a drag moves it. The bar shows what the state says
// and keeps nothing: a change is seen when the state has it.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 GM_SKILL_BAR_ALWAYS_TIPS = FRAME_STYLE_EX;  // styles: also where the player wants none
// A click opens the window in which skills are chosen.
constexpr u32 GM_SKILL_BAR_OPENS_DECK = FRAME_STYLE_EX << 1;
constexpr u32 GM_SKILL_BAR_USES_SKILLS = FRAME_STYLE_EX << 2;
constexpr u32 GM_SKILL_BAR_BACKGROUND = FRAME_STYLE_EX << 3;  // it has a ground of its own
constexpr u32 GM_SKILL_BAR_ONE_ROW = FRAME_STYLE_EX << 4;     // whatever its shape

void GmSkillBarProc(const FrameMsg & msg);  // no createParam
Coord2f GmSkillBarGetIconSize(FrameId bar);
