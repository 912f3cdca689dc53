// pictures.h - the island's pictures, each a function from a place to a colour.
#pragma once
#include "sandbox/builder/picture.h"
#include "sandbox/content/island/files.h"

struct IslandPicture {
    IslandFile  file;
    u32         width;
    u32         height;
    PictureKind kind;
    Paint (*paint)(f32 u, f32 v);
};
extern const IslandPicture PICTURES[];
extern const u32           PICTURE_COUNT;

// The evening sky in a direction, z upwards.
Paint PaintSky(const Coord3f & direction);
