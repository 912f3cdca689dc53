// hudart.h - the pictures of the head-up display's parts. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// The start menu and its button lie at the left edge of the screen; at the right one, both are mirrored.
// Normal, hot, pressed, both. Its right third is shadow.
constexpr SkinArt HUD_ART_START_BAR = SkinCells(143780, {128, 128}, {128, 27}, 4);
constexpr SkinArt HUD_ART_START_MENU =
    SkinSlicedThirds(143778, {128, 128});  // its lower side faces the button
