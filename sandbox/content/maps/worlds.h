// worlds.h - the pictures of whole worlds: what players see when they open the map.
//
// The same land is painted three times: as an old drawing, from far above, and in detail. All three ask one height, so
// that they lie over each other exactly.
#pragma once
#include "sandbox/builder/picture.h"
#include <map>

// The ground of a map, a pixel for 96 units, with soft edges onto the world around it; at every place that shows it.
using WorldsMapPictures = std::map<u32, Picture>;  // by the map whose ground it is
void WorldsWrite(const WorldsMapPictures & maps);
