// view.h - views of places: on the map, in lists, and while one travels there.
#pragma once
#include "sandbox/builder/picture.h"

std::vector<u32> ViewMaps();  // those that have one
// Side by side on several processors. wide: as much as its texels are shown wider than high.
std::vector<Picture> ViewsPaint(const std::vector<u32> & maps, u32 width, u32 height, f32 wide = 1);
