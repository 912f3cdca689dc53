// figures.h - who stands on cards: people of the game, in the clothes and with the weapon that a new character gets.
#pragma once
#include "sandbox/builder/picture.h"

Image FigurePaint(u32 profession);  // as large as its card; clear around them
std::vector<Image> DuelPaint();     // two who face each other, each on a clear square of 256
