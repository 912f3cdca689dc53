// osdraw.h - fills, frames and text in a picture of three bytes a pixel, blue first, rows from the top.
//
// What native windows are drawn with. Rectangles and text are cut at the picture's clip, so controls draw
// without looking at their bounds. Colours are 0xRRGGBB.
#pragma once
#include "host/media/builtinfont.h"
#include "host/window/window.h"

struct OsBitmap {
    u8 * bits;
    u32 width;      // rows lie width * 3 bytes apart
    HostRect clip;  // inside the picture
};

HostRect RectIntersect(const HostRect & a, const HostRect & b);
HostRect RectInset(const HostRect & rect, i32 by);
inline bool RectContains(const HostRect & rect, i32 x, i32 y) {
    return x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}

void OsDrawFill(const OsBitmap & picture, const HostRect & rect, u32 color);
void OsDrawFrame(const OsBitmap & picture, const HostRect & rect, u32 color);  // one pixel wide, inside
void OsDrawRound(const OsBitmap & picture, const HostRect & rect, u32 fill, u32 frame);  // with soft corners

// Draws behind x, below the top of the line; gives the width.
u32 OsDrawText(const OsBitmap & picture, const HostFont & font, i32 x, i32 top, const char16_t * text,
               u32 chars, u32 color);

// How many characters fit into the width: up to a line's end, else up to where a word ends, but at least one.
// In scripts that break anywhere, a word's end does not matter.
u32 OsTextFit(const HostFont & font, const char16_t * text, u32 chars, i32 width);
u32 OsTextSkipBreak(const char16_t * text, u32 chars);  // the spaces and the line's end behind such a line
