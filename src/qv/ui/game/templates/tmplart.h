// tmplart.h - the pictures of templates. Who paints them reads these rows too.
#pragma once
#include "qv/ui/game/controls/gmart.h"

enum TmplListIcon : u32 {  // cells of TMPL_ART_LIST
    TMPL_ICON_FOLDER,
    TMPL_ICON_UP,
    TMPL_ICON_TEMPLATE,
    TMPL_LIST_ICONS,
};
constexpr SkinArt TMPL_ART_LIST = SkinCells(283991, {64, 16}, {16, 16}, TMPL_LIST_ICONS);

enum TmplMenuIcon : u32 {  // two cells of TMPL_ART_MENU each: closed, open
    TMPL_MENU_BUTTON,
    TMPL_MENU_LOAD,
    TMPL_MENU_SAVE,
    TMPL_MENU_MANAGE,
    TMPL_MENU_CODE,
    TMPL_MENU_ICONS,
};
constexpr SkinArt TMPL_ART_MENU = SkinCells(265579, {128, 64}, {24, 24}, 2 * TMPL_MENU_ICONS);
