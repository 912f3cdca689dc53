// pictures.h - the sandbox's pictures, each a function from a place to a colour.
#pragma once
#include "files.h"
#include "paint.h"

struct Picture {
    ContentFile file;
    u32         width;
    u32         height;
    bool        isPlain;  // kept as it is: blocks of few colours would show, or slow down software renderers
    Paint (*paint)(f32 u, f32 v);  // from the top left corner
};
extern const Picture PICTURES[];
extern const u32     PICTURE_COUNT;

// The evening sky in a direction, z upwards.
Paint PaintSky(const Coord3f & direction);
