// skilllistart.h - the art of skill lists and the deck builder. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/ui/game/controls/gmart.h"

// Icons of the menus above a list. The next cell is the icon's version for the open menu.
enum SkillMenuIcon : u32 {
    SKILL_MENU_ROWS = 0,
    SKILL_MENU_SMALL = 2,
    SKILL_MENU_LARGE = 4,
    SKILL_MENU_ELITE = 12,
    SKILL_MENU_ATTRIBUTE = 18,
    SKILL_MENU_CHAPTER = 20,
    SKILL_MENU_COST = 22,
    SKILL_MENU_PROFESSION = 24,
    SKILL_MENU_RECHARGE = 26,
    SKILL_MENU_TYPE = 28,
    SKILL_MENU_ACTIVATION = 30,
    SKILL_MENU_DECK_OWN = 32,
    SKILL_MENU_DECK_ALL = 34,
    SKILL_MENU_ICONS = 36,
};
constexpr SkinArt SKILL_ART_MENU = SkinCells(277156, {256, 128}, {24, 24}, SKILL_MENU_ICONS);

// The button that switches the deck area's view: bar with descriptions (normal, hovered), bar with list (normal,
// hovered).
constexpr SkinArt SKILL_ART_DECK_TOGGLE = SkinCells(277152, {64, 64}, {64, 16}, 4);
