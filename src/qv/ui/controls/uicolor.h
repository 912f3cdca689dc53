// uicolor.h - the colours that the game's windows share. Each name tells the colour and not what it is for: the
// same cream is a heading here, and there the chosen row. A colour that one window alone has stands in that window.
#pragma once
#include "host/types.h"

constexpr u32 UI_CREAM = 0xFFFFEAB8, UI_OFF_WHITE = 0xFFF0F0F0, UI_GREY = 0xFFA0A0A0, UI_RED = 0xFFFC423B;
