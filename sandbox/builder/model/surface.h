// surface.h - the skin of a solid as triangles: made fine, then thinned out to what a game can draw.
//
// Only one half of what is alike on both sides is made and painted; SurfaceMirror adds the other one.
// Triangles are seen from the side where their corners run clockwise.
#pragma once
#include "engine/gr/grtypes.h"
#include "sandbox/builder/model/solid.h"
#include <array>

struct TriangleMesh {
    std::vector<Coord3f> points;
    std::vector<std::array<u32, 3>> triangles;
};

struct MeshBounds {
    Coord3f min;
    Coord3f max;
};

struct MeshClipPlane {  // a plane beyond which nothing is made; the skin stays open there
    Coord3f point;
    Coord3f normal;       // of length 1
    f32 radius = 1e6f;  // ... no farther than this from the line through its point
};
constexpr MeshClipPlane MESH_MIRROR_PLANE = {{0, 0, 0}, {-1, 0, 0}};  // only the right half is made

// cell: the size of the smallest thing that shows. Edges stay sharp.
TriangleMesh TriangleMeshMake(const SdfModel & solid, const MeshBounds & box, f32 cell,
                              const std::vector<MeshClipPlane> & borders = {});

// Leaves out triangles of whose middle the function says that nobody sees it.
void TriangleMeshRemoveHidden(TriangleMesh * surface, const std::function<bool(const Coord3f &)> & isHidden);

// Down to so many triangles, first where it shows least. weight: how much a place matters; 1 is usual.
// Open borders stay where they are.
void TriangleMeshSimplify(TriangleMesh * surface, u32 triangles,
                          const std::function<f32(const Coord3f &)> & weight);
