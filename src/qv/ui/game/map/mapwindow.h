// mapwindow.h - the map window, with a map of the player's surroundings.
//
// It is a window over the game, or embedded in the world map (GM_MAP_EMBEDDED), where a wedge points at the area that
// it shows. It notifies its parent with GmMapFlagDropped.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 GM_MAP_EMBEDDED = FRAME_STYLE_EX;

void GmMapSetAnchor(FrameId map, const Coord2f & point);  // tip of the embedded map's wedge, in the parent
