// files.h - the files of the island, the scene that stands in for the game, by id.
//
// Pictures are painted by functions (pictures.cpp), materials compiled from texts (*.material). Both the
// builder of the archive and the scene name files by this list alone.
#pragma once
#include "host/types.h"

constexpr u32 TITLE_FONT_HEIGHT = 46;

enum IslandFile : u32 {
    FILE_GRASS = 1001,
    FILE_ROCK,
    FILE_SAND,
    FILE_STONE,
    FILE_RUNES,
    FILE_WOOD,
    FILE_NEEDLES,
    FILE_BANNER,
    FILE_WAVES,
    FILE_GLOW,
    FILE_SMOKE,
    FILE_RIBBON,
    FILE_SKY,
    FILE_SKY_CUBE,
    FILE_POINTER,  // its tip is the top left corner

    FILE_TERRAIN_MATERIAL = 2001,
    FILE_WATER_MATERIAL,
    FILE_MONOLITH_MATERIAL,
    FILE_CRYSTAL_MATERIAL,

    FILE_TITLE_GLYPHS = 3001,  // of TITLE_FONT_HEIGHT, the characters of ASCII
};
