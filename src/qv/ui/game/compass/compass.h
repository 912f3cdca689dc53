// compass.h - the compass, as others use it: the round map of what is near, on which players draw and heroes get flags.
//
// Flags tell those whom the player commands where to stand: 0 the whole party, 1 to 7 his heroes. One of them can be
// active: the next point that the player chooses gets it.
#pragma once
#include "engine/frame/frame.h"

void CompassProc(const FrameMsg & msg);  // no createParam

constexpr u32 COMPASS_FLAGS = 8;  // as a flag: none

constexpr u32 COMPASS_DRAG = 0;  // FrameDrag::type of a flag that is dragged into the world

struct CompassDrop {  // the active flag was dropped on the world. The answer: whether there was one
    static constexpr u32 ID = 70;
    Coord2f point;  // -1 to 1 each way
    bool isTaken = false;
};
struct CompassPlaceFlag {  // the active one
    static constexpr u32 ID = 71;
    Coord2f point;  // in the world
};
struct CompassIsPlacing {
    static constexpr u32 ID = 72;
    bool answer = false;
};
struct CompassSetRoute {
    static constexpr u32 ID = 73;
    u32 count;
    const Coord2f * points;  // in the world
};
struct CompassCommand {  // makes a flag the active one; again: takes it away. COMPASS_FLAGS: none
    static constexpr u32 ID = 74;
    u32 flag;
};
struct CompassClearFlags {
    static constexpr u32 ID = 75;
};
struct CompassGetActiveFlag {
    static constexpr u32 ID = 76;
    u32 flag = COMPASS_FLAGS;
};
struct CompassIsFlagPlaced {
    static constexpr u32 ID = 77;
    u32 flag;
    bool answer = false;
};

// The burst with which a mark on the map or a number draws the eye. createParam: const f32 *, its size.
void CompassQuestEffectProc(const FrameMsg & msg);
