// mapcallout.h - the wedge by which a window over the world's map points at its place there.
#pragma once
#include "engine/frame/frame.h"

// In FrameMsgDraw. anchor: in the parent's client area.
void GmMapDrawCallout(FrameId frame, const FrameMsgDraw & draw, const Coord2f & anchor);
