// mapwindow.h - the map around the player, with all that he knows about it.
//
// It floats over the game; or it lies in the world's map (GM_MAP_EMBEDDED), beside the place that it
// shows, and points at it. It tells GmMapFlagDropped.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 GM_MAP_EMBEDDED = FRAME_STYLE_EX;  // a style

void GmMapSetAnchor(FrameId map, const Coord2f & point);  // of the wedge, in the parent; embedded
