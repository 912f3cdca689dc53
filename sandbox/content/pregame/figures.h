// figures.h - who stands on the cards of professions: headgear, dress and weapon of each, large.
#pragma once
#include "sandbox/builder/picture.h"

std::vector<Picture> FiguresPaint();  // profession by profession, as large as their cards; clear around them
std::vector<Picture> DuelPaint();     // two who face each other, each on a clear square of 256
