// skin.h - a surface ready to be drawn: painted, smooth, and hung on bones.
//
// The paint is a function of the place, asked once for each texel: nobody lays out a texture by hand. What is
// alike on both sides is painted once and shown twice.
#pragma once
#include "sandbox/builder/model/surface.h"
#include "sandbox/builder/picture.h"

struct SurfacePoint {  // what a painter knows of the place that he paints
    Coord3f position;
    Coord3f normal;  // of the solid, finer than what is drawn
    f32 ambientOcclusion;        // 0 in the deepest fold, 1 in the open
    f32 detailLight;      // light on what the triangles are too coarse for: about 1
};
struct LayerColors {  // two layers of paint, since the first may take its colour from whoever wears it
    Color base;
    Color overlay = {0, 0, 0, 0};
};
using Painter = std::function<LayerColors(const SurfacePoint & spot)>;

struct MeshVertex {
    Coord3f position;
    Coord3f normal;
    Coord2f uv;
    Coord2f tilingUv;  // the same in units of the model, for what repeats
    u8 bones[4];   // a quarter each
};
struct Mesh {
    std::vector<MeshVertex> vertices;
    std::vector<u16> indices;
    Image baseImage = {};
    Image overlayImage = {};  // empty when nothing is painted there
};

struct MeshParams {
    const SdfModel * model;  // gives the light and the normals
    const SdfModel * boneModel;   // gives the bones; null: everything follows bone 0
    f32 jointSoftness = 0.8f;  // units over which a joint bends
    u32 width = 256;      // of the picture
    u32 height = 256;
    f32 normalStep = 0.25f;  // units over which normals are taken
    f32 creaseCosine = 0.5f;   // cosine of the angle from which on an edge is sharp
    f32 occlusionRange = 2;      // units that shadows reach in folds
    Painter painter;
    std::function<f32(const Coord3f &)> texelDensity;  // how much finer a place is painted; null: 1
    bool isMirrored = true;
    const u8 * mirrorBones = nullptr;  // for each bone its twin
};
Mesh MeshMake(const TriangleMesh & surface, const MeshParams & plan);

// A sheet of columns x rows quads over u and v from 0 to 1, which are also its coordinates in the picture. It has
// no picture yet. It is seen from the side where u to the right and v downward look the right way round.
Mesh MeshGrid(u32 columns, u32 rows, const std::function<Coord3f(f32 u, f32 v)> & place);
// The same with fewer triangles: usually no farther away than `loss`. It has no pictures of its own.
Mesh MeshSimplify(const Mesh & skin, f32 loss);
void MeshAppend(Mesh * skin, const Mesh & other);  // with the first one's pictures
// With one picture of both, side by side; as high as each other.
void MeshAppendWithTextures(Mesh * skin, const Mesh & other);
// turn: degrees to the right.
void MeshTransform(Mesh * skin, const Coord3f & offset, f32 turn = 0, f32 size = 1, u8 bone = 0);
