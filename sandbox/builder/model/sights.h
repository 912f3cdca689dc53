// sights.h - what one sees first of a place: its houses, walls and ships, as if one came over the last hill.
#pragma once
#include "sandbox/builder/picture.h"

struct Sight {
    Paint sky;  // high up,
    Paint horizon;
    Paint ground;
    f32 hills;        // how steep those far behind it are
    Picture picture;  // clear where they are seen
    std::vector<Coord2f> lights;
    Paint lamp;
};
std::vector<u32> SightsList();  // the maps that have one
// A square in the middle of the picture holds all that matters. wide: how much a texel is wider than high.
Sight SightPaint(u32 map, u32 width, u32 height, f32 wide);
void SightsRun(const std::vector<std::function<void()>> & jobs);  // on several processors
