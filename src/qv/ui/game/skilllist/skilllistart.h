// skilllistart.h - the pictures of skill lists and of the window in which skills are chosen. Who paints them reads these
// rows too.
#pragma once
#include "qv/ui/game/controls/gmart.h"

// What the menus above a list offer. Each has its picture while the menu is open behind it.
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

// Between the bar in words and the bar with its list: closed, hot, open, hot.
constexpr SkinArt SKILL_ART_DECK_TOGGLE = SkinCells(277152, {64, 64}, {64, 16}, 4);
