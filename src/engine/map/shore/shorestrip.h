// shorestrip.h - triangle strips along a shore, on which waves are rendered.
#pragma once
#include "engine/map/environment/envshape.h"
#include <vector>

struct ShoreLine {  // from the map file; the water is on its left
    bool isLoop;
    f32 height;     // z, relative to the water surface
    f32 opacity;    // 0 to 1
    f32 frequency;  // waves per second; 0: not animated
    std::vector<Coord2f> points;
    u32 texture;
};

struct ShoreStrip {
    TArray<EnvVertex> vertices;
    TArray<u16> indices;
};
// Builds the strip for all segments that start within the square.
void ShoreStripBuild(const ShoreLine & line, const Rect2f & cellRect, const Coord2u & textureDims,
                     ShoreStrip * strip);
