// worlds.h - the pictures of whole worlds: what players see when they open the map.
//
// One drawing serves all of them. Who was somewhere sees that map itself there, by the same hand.
#pragma once
#include "sandbox/builder/picture.h"
#include <map>

struct WorldsGround {  // a pixel for 96 units
    Image above;
    Image washes;            // what it is like on paper: the paper's own colour, times this
    std::vector<f32> heights;  // below 0: water
};
using WorldsGrounds = std::map<u32, WorldsGround>;  // by their files
void WorldsWrite(const WorldsGrounds & grounds);
