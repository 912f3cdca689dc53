// uicolor.h - colours that several windows share. They are named by colour, not by purpose, because windows use the
// same colour for different purposes.
#pragma once
#include "host/types.h"

constexpr u32 UI_WHITE = 0xFFFFFFFF, UI_CREAM = 0xFFFFEAB8, UI_OFF_WHITE = 0xFFF0F0F0, UI_GREY = 0xFFA0A0A0,
              UI_RED = 0xFFFC423B;
