// mapcallout.h - the wedge with which a window over the world map points at a location.
#pragma once
#include "engine/frame/frame.h"

// Must be called in FrameMsgDraw. anchor: tip of the wedge, in the parent's client area.
void GmMapDrawCallout(FrameId frame, const FrameMsgDraw & draw, const Coord2f & anchor);
