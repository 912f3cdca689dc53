// builtinfont.h - text as grey pixels, in the typefaces that are built into the program.
//
// For what the engine's own fonts do not reach: windows that must show when nothing else works, and
// measurements drawn below the graphics core. Scripts that these typefaces lack, like Chinese, come from the
// machine's fonts, if it has any for them. Coverage is 0 to 255 a pixel; what does not fit into the field is
// cut, and pixels without text are left alone. Widths agree with what is drawn. Any thread may call.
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
    u32 size;  // pixels of the em square, a little less than the height of a line
};
struct HostFontLine {
    i32 ascent;  // from its top to the baseline
    i32 height;
};

HostFont HostFontForLine(HostFontFace face, u32 height);  // the largest whose line is not higher
HostFontLine HostFontGetLine(const HostFont & font);
u32 HostFontGetWidth(const HostFont & font, const char16_t * text, u32 chars);

struct HostFontField {  // where text is drawn
    u8 * coverage;
    u32 width;
    u32 height;
    u32 pitch;
};
// The pen starts at x on the baseline, both in the field's pixels.
void HostFontDraw(const HostFont & font, const char16_t * text, u32 chars, i32 x, i32 baseline,
                  const HostFontField & field);

// A line of text over the whole height of the field.
void HostTextDraw(const char16_t * text, u32 height, u8 * coverage, u32 width, u32 pitch);
