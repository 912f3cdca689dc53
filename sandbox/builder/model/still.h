// still.h - solids as they stand, painted into a flat picture: for cards that show what the game has in it.
//
// No triangles are made: each texel asks the solids themselves, so that the picture is as fine as it is large.
#pragma once
#include "sandbox/builder/model/skin.h"

struct StillPart {
    Solid solid;
    Painter paint;  // its second layer shines
};
struct StillView {
    Coord2f at;                 // where the model's 0 lies, in texels from the top left
    f32 unit;                   // texels of one unit
    f32 turn = 0;               // degrees that one has walked around it, to its left
    Paint behind = {};          // the light from behind, along the edges
    f32 above = 0;              // degrees that one looks down
    f32 reach = 40;             // how far before and behind the middle anything stands
    u32 fine = 3;               // rays a texel, along each side
    f32 wide = 1;               // as much as texels are wider than high
    Paint haze = {0, 0, 0, 0};  // what lies far behind the middle fades into
};
// Clear where nothing stands.
Picture StillPaint(u32 width, u32 height, const std::vector<StillPart> & parts, const StillView & view);
Coord2f StillPoint(const StillView & view, const Coord3f & at);  // where a place lies on it
