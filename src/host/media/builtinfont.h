// builtinfont.h - draws text with typefaces that are built into the program.
//
// For text that the engine's fonts cannot draw: native windows that must work when nothing else does, and
// measurements below the graphics core. For scripts that the built-in typefaces lack, such as Chinese, fonts of the
// machine are used. Coverage is 0 to 255 per pixel; text is clipped to the field, and pixels without text are not
// changed. All functions may be called on any thread.
#pragma once
#include "host/types.h"

enum HostFontFace : u32 {
    HOST_FONT_SANS,
    HOST_FONT_SANS_BOLD,
    HOST_FONT_MONO,
    HOST_FONT_FACES
};
struct HostFont {
    HostFontFace face;
    u32 size;  // em size in pixels, slightly less than the line height
};
struct HostLineMetrics {
    i32 ascent;  // pixels from the top of the line to the baseline
    i32 height;
};

HostFont HostFontForLine(HostFontFace face, u32 height);  // the largest font whose lines fit into this height
HostLineMetrics HostFontGetLineMetrics(const HostFont & font);
u32 HostFontGetWidth(const HostFont & font, const char16_t * text, u32 chars);

struct HostCoverageImage {  // one byte per pixel
    u8 * coverage;
    u32 width;
    u32 height;
    u32 pitch;
};
// Draws text from x on the baseline, both in pixels of the image.
void HostFontDraw(const HostFont & font, const char16_t * text, u32 chars, i32 x, i32 baseline,
                  const HostCoverageImage & image);

// Draws a line of text that fills the height of the field.
void HostTextDraw(const char16_t * text, u32 height, u8 * coverage, u32 width, u32 pitch);
