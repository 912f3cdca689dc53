// compass.h - the compass, as others use it: the round map of what is near, on which players draw and heroes get flags.
//
// Flags tell those whom the player commands where to stand: 0 the whole party, 1 to 7 his heroes. One of them can be
// active: the next point that the player chooses gets it.
#pragma once
#include "engine/frame/frame.h"

void CompassProc(const FrameMsg & msg);  // no createParam

constexpr u32 COMPASS_FLAGS = 8;  // as a flag: none

constexpr u32 COMPASS_DRAG = 0;  // FrameDrag::type of a flag that is dragged into the world

void CompassToggleFlag(FrameId compass,
                       u32 flag);  // makes it the active one; again: takes it away. COMPASS_FLAGS: none
u32 CompassGetActiveFlag(FrameId compass);
void CompassClearFlags(FrameId compass);
// The active one, if there is one.
void CompassPlaceFlag(FrameId compass, const Coord2f & point);  // in the world
void CompassDropFlag(FrameId compass, const Coord2f & point);   // on the world, from -1 to 1 each way
void CompassSetRoute(FrameId compass, u32 count, const Coord2f * points);  // in the world

// The burst with which a mark on the map or a number draws the eye. createParam: const f32 *, its size.
void CompassQuestEffectProc(const FrameMsg & msg);
