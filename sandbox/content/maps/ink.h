// ink.h - what a hand has drawn on the map of a world: rivers, mountains, woods, ships, and a border around all.
#pragma once
#include "sandbox/builder/picture.h"

struct InkSheet {
    Image * paper;                          // with its coasts
    Coord2f shown;                            // as much of it as can be seen, from the top left
    std::function<f32(f32 x, f32 y)> height;  // of a texel; above 0: land, about 1: summits
    std::vector<Coord2f> places;              // which stay free, in texels
};
void InkDraw(const InkSheet & sheet);
