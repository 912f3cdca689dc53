// worlds.h - the pictures of whole worlds: what players see when they open the map.
//
// The same land is painted three times: as an old drawing, from far above, and in detail. All three ask one height, so
// that they lie over each other exactly.
#pragma once
#include "sandbox/builder/picture.h"
#include <map>

// Grounds, a pixel for 96 units, by their files. Each map lies on its own, with soft edges onto the world around it.
using WorldsGrounds = std::map<u32, Picture>;
void WorldsWrite(const WorldsGrounds & grounds);
