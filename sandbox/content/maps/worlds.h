// worlds.h - images of the world maps.
//
// All images of a world come from a single drawing. Areas that the player has explored show details in the same style.
#pragma once
#include "sandbox/builder/image.h"
#include <map>

struct MapOverview {  // one pixel per 96 units
    Image colorImage;
    Image tintImage;           // colours to multiply the paper with
    std::vector<f32> heights;  // below 0: water
};
using MapOverviews = std::map<u32, MapOverview>;  // by map file
void WriteWorldMaps(const MapOverviews & overviews);
