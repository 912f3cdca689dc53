// hudart.h - the art of the HUD. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// Art for the left edge of the screen; at the right edge it is mirrored. The button has the states normal, hovered,
// pressed, pressed and hovered. Its right third is shadow.
constexpr SkinArt HUD_ART_START_BAR = SkinCells(143780, {128, 128}, {128, 27}, 4);
constexpr SkinArt HUD_ART_START_MENU = SkinSlicedThirds(143778, {128, 128});  // the bottom faces the button
