// mesh.h - meshes ready to be drawn: textured, smooth, and with bone weights.
//
// A painter function computes the colour of each texel from its position on the model, so no texture is laid out by
// hand. Symmetric models are painted once, and both halves share the texture.
#pragma once
#include "sandbox/builder/image.h"
#include "sandbox/builder/model/trianglemesh.h"

struct SurfacePoint {  // input of a painter
    Coord3f position;
    Coord3f normal;        // of the SDF model, finer than the mesh
    f32 ambientOcclusion;  // 1: unoccluded
    f32 detailLight;       // light on details that the mesh is too coarse for, about 1
};
struct LayerColors {  // two texture layers: the base layer may be tinted by the wearer's colours
    Color base;
    Color overlay = {0, 0, 0, 0};
};
using Painter = std::function<LayerColors(const SurfacePoint & point)>;

struct MeshVertex {
    Coord3f position;
    Coord3f normal;
    Coord2f uv;
    Coord2f tilingUv;  // in units of the model, for repeating textures
    u8 bones[4];       // four bones with a weight of 1/4 each, which may be equal
};
struct Mesh {
    std::vector<MeshVertex> vertices;
    std::vector<u16> indices;
    Image baseImage = {};
    Image overlayImage = {};  // empty if nothing was painted
};

struct MeshParams {
    const SdfModel * model;      // for normals and shading
    const SdfModel * boneModel;  // for bone weights; null: everything follows bone 0
    f32 jointSoftness = 0.8f;    // units over which a joint bends
    u32 width = 256;             // texels
    u32 height = 256;
    f32 normalStep = 0.25f;   // distance of the samples that the normal is computed from, in units
    f32 creaseCosine = 0.5f;  // edges with a smaller cosine are sharp
    // Edges with a smaller cosine separate the pieces of the texture. Without them, a steep roof and the wall behind it
    // share texels.
    f32 seamCosine = -1;
    f32 occlusionRange = 2;  // distance in which surfaces cast shadows, in units
    Painter painter;
    // relative resolution of the texture at a position; null: 1
    std::function<f32(const Coord3f &)> texelDensity;
    bool isMirrored = true;
    const u8 * mirrorBones = nullptr;  // the opposite bone of each bone
};
Mesh MeshMake(const TriangleMesh & triangleMesh, const MeshParams & params);

// A grid of columns x rows quads without a texture. u and v (0 to 1) are also the texture coordinates. Seen from the
// front, u increases to the right and v downwards.
Mesh MeshGrid(u32 columns, u32 rows, const std::function<Coord3f(f32 u, f32 v)> & position);
// Removes triangles, with errors of about `maxError` units at most. The result has no textures.
Mesh MeshSimplify(const Mesh & mesh, f32 maxError);
void MeshAppend(Mesh * mesh, const Mesh & other);  // keeps the first mesh's textures
constexpr f32 UNROTATED = 0, UNSCALED = 1;
// degrees: clockwise from above
void MeshTransform(Mesh * mesh, const Coord3f & offset, f32 degrees = 0, f32 scale = 1, u8 bone = 0);
