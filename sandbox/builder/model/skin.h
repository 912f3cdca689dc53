// skin.h - a surface ready to be drawn: painted, smooth, and hung on bones.
//
// The paint is a function of the place, asked once for each texel: nobody lays out a texture by hand. What is
// alike on both sides is painted once and shown twice.
#pragma once
#include "sandbox/builder/model/surface.h"
#include "sandbox/builder/picture.h"

struct Spot {  // what a painter knows of the place that he paints
    Coord3f at;
    Coord3f normal;  // of the solid, finer than what is drawn
    f32 open;        // 0 in the deepest fold, 1 in the open
    f32 relief;      // light on what the triangles are too coarse for: about 1
};
struct Coat {  // two layers of paint, since the first may take its colour from whoever wears it
    Paint under;
    Paint over = {0, 0, 0, 0};
};
using Painter = std::function<Coat(const Spot & spot)>;

struct MeshVertex {
    Coord3f at;
    Coord3f normal;
    Coord2f art;
    Coord2f flat;  // the same in units of the model, for what repeats
    u8 bones[4];   // a quarter each
};
struct Skin {
    std::vector<MeshVertex> vertices;
    std::vector<u16> indices;
    Picture under = {};
    Picture over = {};  // empty when nothing is painted there
};

struct MeshParams {
    const Solid * solid;  // gives the light and the normals
    const Solid * body;   // gives the bones; null: everything follows bone 0
    f32 softness = 0.8f;  // units over which a joint bends
    u32 width = 256;      // of the picture
    u32 height = 256;
    f32 smooth = 0.25f;  // units over which normals are taken
    f32 crease = 0.5f;   // cosine of the angle from which on an edge is sharp
    f32 shadow = 2;      // units that shadows reach in folds
    Painter paint;
    std::function<f32(const Coord3f &)> detail;  // how much finer a place is painted; null: 1
    bool isMirrored = true;
    const u8 * mirrorBones = nullptr;  // for each bone its twin
};
Skin MeshMake(const TriangleMesh & surface, const MeshParams & plan);

// A sheet of columns x rows quads over u and v from 0 to 1, which are also its coordinates in the picture. It has
// no picture yet. It is seen from the side where u to the right and v downward look the right way round.
Skin MeshGrid(u32 columns, u32 rows, const std::function<Coord3f(f32 u, f32 v)> & place);
// The same with fewer triangles: usually no farther away than `loss`. It has no pictures of its own.
Skin MeshSimplify(const Skin & skin, f32 loss);
void MeshAppend(Skin * skin, const Skin & other);  // with the first one's pictures
// With one picture of both, side by side; as high as each other.
void MeshAppendWithTextures(Skin * skin, const Skin & other);
// turn: degrees to the right.
void MeshTransform(Skin * skin, const Coord3f & offset, f32 turn = 0, f32 size = 1, u8 bone = 0);
