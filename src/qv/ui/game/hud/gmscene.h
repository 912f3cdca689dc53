// gmscene.h - the film look of scenes: the game view's child that is always there, and shows something only while one runs.
#pragma once
#include "engine/frame/frame.h"

Rect2f CinematicBarMargins();  // how far the black bars reach in from the screen's edges
