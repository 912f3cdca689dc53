// gmcinematic.h - the overlay of cinematics. The game view always has it as a child; it is empty outside of
// cinematics.
#pragma once
#include "engine/frame/frame.h"

Rect2f CinematicGetBarMargins();  // heights of the black bars at the screen's edges
