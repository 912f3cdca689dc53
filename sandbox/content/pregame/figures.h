// figures.h - renders the figures on cards: characters with the clothes and weapons that new characters get.
#pragma once
#include "sandbox/builder/image.h"

Image FigurePaint(u32 profession);        // in the size of the profession's card, on a transparent background
std::vector<Image> RenderDuelFighters();  // two opponents, each on a transparent image of 256 x 256
