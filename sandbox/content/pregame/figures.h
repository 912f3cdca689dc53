// figures.h - who stands on cards: people of the game, in the clothes and with the weapon that a new character gets.
#pragma once
#include "sandbox/builder/picture.h"

Picture FigurePaint(u32 profession);  // as large as its card; clear around them
std::vector<Picture> DuelPaint();     // two who face each other, each on a clear square of 256
