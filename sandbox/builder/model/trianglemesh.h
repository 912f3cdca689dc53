// trianglemesh.h - turns an SDF model into triangles, then reduces them to a number that the game can draw.
//
// Of a symmetric model only the right half is made, and mirrored later (MeshParams::isMirrored). Front faces have
// clockwise corners.
#pragma once
#include "engine/gr/grtypes.h"
#include "sandbox/builder/model/sdf.h"
#include <array>

struct TriangleMesh {
    std::vector<Coord3f> points;
    std::vector<std::array<u32, 3>> triangles;
};

struct MeshBounds {
    Coord3f min;
    Coord3f max;
};

struct MeshClipPlane {  // cuts the model off on the side of `normal`; the mesh stays open there
    Coord3f point;
    Coord3f normal;     // unit vector
    f32 radius = 1e6f;  // only this far from `point`, across the normal
};
constexpr MeshClipPlane MESH_MIRROR_PLANE = {{0, 0, 0}, {-1, 0, 0}};  // keeps the right half only

// cellSize: of the smallest visible detail. Edges stay sharp.
TriangleMesh TriangleMeshMake(const SdfModel & model, const MeshBounds & bounds, f32 cellSize,
                              const std::vector<MeshClipPlane> & clipPlanes = {});

// Removes triangles whose centre is hidden.
void TriangleMeshRemoveHidden(TriangleMesh * mesh, const std::function<bool(const Coord3f &)> & isHidden);

// Removes the least visible edges until `maxTriangles` are left. Open borders keep their shape. importanceAt: importance of a
// position, usually 1
void TriangleMeshSimplify(TriangleMesh * mesh, u32 maxTriangles,
                          const std::function<f32(const Coord3f &)> & importanceAt);
