// shorestrip.h - the strip of triangles along a shore that its waves are drawn on.
#pragma once
#include "engine/map/environment/envshape.h"
#include <vector>

struct ShoreLine {  // as the map's file has it. The water lies on its left.
    bool isLoop;
    f32 height;     // z, from the water's surface
    f32 opacity;    // 0 to 1
    f32 frequency;  // waves a second; 0: they stand
    std::vector<Coord2f> points;
    u32 texture;
};

struct ShoreStrip {
    TArray<EnvVertex> vertices;
    TArray<u16> indices;
};
// Of all pieces of the line that begin within the square. dims: texels of the picture.
void ShoreStripBuild(const ShoreLine & line, const Rect2f & square, const Coord2u & dims, ShoreStrip * strip);
