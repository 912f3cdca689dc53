// compass.h - the compass: a round map of the surroundings. Players draw on it, and place flags for their heroes.
//
// A flag tells characters where to go: flag 0 the whole party, flags 1 to 7 the player's heroes. One flag can be
// active; the next position that the player clicks is for it.
#pragma once
#include "engine/frame/frame.h"

void CompassProc(const FrameMsg & msg);  // no createParam

constexpr u32 COMPASS_FLAG_COUNT = 8;
constexpr u32 COMPASS_PARTY_FLAG = 0;  // for the whole party; the others are for one hero each
// instead of a flag
constexpr u32 COMPASS_NO_FLAG = COMPASS_FLAG_COUNT, COMPASS_ALL_FLAGS = COMPASS_FLAG_COUNT;

constexpr u32 COMPASS_DRAG = 0;  // FrameDrag::type of a flag that is dragged to its position

// Activates the flag, or deactivates it if it is active. Twice in a row removes it. COMPASS_NO_FLAG: deactivates any.
void CompassToggleFlag(FrameId compass, u32 flag);
u32 CompassGetActiveFlag(FrameId compass);
void CompassClearFlags(FrameId compass);
// These place the active flag, if there is one.
void CompassPlaceFlag(FrameId compass, const Coord2f & point);  // world position
// position on the game view, -1 to 1 on each axis
void CompassDropFlag(FrameId compass, const Coord2f & point);
void CompassSetRoute(FrameId compass, u32 count, const Coord2f * points);  // world positions

// The burst of light that points out a new quest marker or a changed number. createParam: const f32 *, its size.
void CompassQuestEffectProc(const FrameMsg & msg);
