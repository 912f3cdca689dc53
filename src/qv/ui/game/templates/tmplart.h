// tmplart.h - the art of the template windows. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/ui/game/controls/gmart.h"

enum TmplListIcon : u32 {  // cells of TMPL_ART_LIST
    TMPL_ICON_FOLDER,
    TMPL_ICON_UP,
    TMPL_ICON_TEMPLATE,
    TMPL_LIST_ICONS,
};
constexpr SkinArt TMPL_ART_LIST = SkinCells(283991, {64, 16}, {16, 16}, TMPL_LIST_ICONS);

enum TmplMenuIcon : u32 {  // Each has two cells in TMPL_ART_MENU: menu closed, menu open.
    TMPL_MENU_BUTTON,
    TMPL_MENU_LOAD,
    TMPL_MENU_SAVE,
    TMPL_MENU_MANAGE,
    TMPL_MENU_CODE,
    TMPL_MENU_ICONS,
};
constexpr SkinArt TMPL_ART_MENU = SkinCells(265579, {128, 64}, {24, 24}, 2 * TMPL_MENU_ICONS);
