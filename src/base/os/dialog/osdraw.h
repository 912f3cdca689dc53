// osdraw.h - draws rectangles, frames and text into a bitmap with 24 bits per pixel: blue first, top row first.
//
// Used for native windows. Everything is clipped to the bitmap's clip rectangle, so controls need not check their
// bounds. Colours are 0xRRGGBB.
#pragma once
#include "host/media/builtinfont.h"
#include "host/window/window.h"

struct OsBitmap {
    u8 * bits;
    u32 width;      // in pixels; each row has width * 3 bytes
    HostRect clip;  // must be within the bitmap
};

HostRect RectIntersect(const HostRect & a, const HostRect & b);
HostRect RectInset(const HostRect & rect, i32 inset);
inline bool RectContains(const HostRect & rect, i32 x, i32 y) {
    return x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}

void OsDrawFill(const OsBitmap & bitmap, const HostRect & rect, u32 color);
// One pixel wide, inside the rectangle.
void OsDrawOutline(const OsBitmap & bitmap, const HostRect & rect, u32 color);
// With rounded corners.
void OsDrawRoundedRect(const OsBitmap & bitmap, const HostRect & rect, u32 fillColor, u32 frameColor);

// Draws one line of text. x is its left edge, `top` its upper edge. Returns the width.
u32 OsDrawText(const OsBitmap & bitmap, const HostFont & font, i32 x, i32 top, const char16_t * text,
               u32 chars, u32 color);

// Returns the number of characters that fit into one line of this width: up to a line break, or else up to the end of
// a word, but at least one. Scripts without spaces can break anywhere.
u32 OsTextCountFitting(const HostFont & font, const char16_t * text, u32 chars, i32 width);
// Returns the length of the spaces and the line break after such a line.
u32 OsTextCountBreakChars(const char16_t * text, u32 chars);
