// ink.h - draws rivers, mountains, woods, ships and a border on the world map, in ink.
#pragma once
#include "sandbox/builder/image.h"

struct InkDrawing {
    Image * paper;                            // with the coasts already painted
    Coord2f visibleSize;                      // visible part, from the top left
    std::function<f32(f32 x, f32 y)> height;  // by texel; above 0: land, about 1: summits
    std::vector<Coord2f> locations;           // locations to keep free, in texels
};
void InkDraw(const InkDrawing & drawing);
