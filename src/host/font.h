// font.h - text as grey pixels, in the typeface that is built into the program.
//
// For what the engine's own fonts do not reach: its measurements, drawn below the graphics core. One thread
// at a time.
#pragma once
#include "host/types.h"

// Writes a line of text, `height` rows of how far each pixel is covered: 0 to 255. What does not fit into
// the width is cut; pixels without text are left alone.
void HostTextDraw(const char16_t * text, u32 height, u8 * coverage, u32 width, u32 pitch);
