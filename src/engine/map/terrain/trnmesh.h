// trnmesh.h - the triangles of a chunk: fewer where the terrain is flat or far away.
//
// The chunk is a quadtree of boxes, split down to single tiles where necessary. A box that is not split has two
// triangles. If a neighbour has additional corners on the common side, the box becomes a fan of triangles around its
// centre that uses all of them, so that no crack opens. Neighbouring chunks exchange only the corners on their common
// edge.
//
// This module does not know heights: corners are columns and rows of the chunk, 0 to 32.
#pragma once
#include "engine/map/map.h"

constexpr u32 TRN_VERTICES_PER_SIDE = MAP_CHUNK_TILES + 1;
constexpr u32 TRN_VERTICES_PER_CHUNK = TRN_VERTICES_PER_SIDE * TRN_VERTICES_PER_SIDE;

// Box 0 is the whole chunk. Children of box i are 4 i + 1 to 4 i + 4: upper left, upper right, lower left, lower
// right.
constexpr u32 TRN_BOXES = 341;  // boxes that can be split: 32 to 2 tiles wide
constexpr u32 TrnBoxChild(u32 box, u32 child) { return 4 * box + 1 + child; }

enum TrnSide : u32 {
    TRN_LEFT,
    TRN_RIGHT,
    TRN_UPPER,
    TRN_LOWER,
    TRN_SIDES,
};

struct TrnMesh {
    u64 splitBits[(TRN_BOXES + 63) / 64] = {};  // a bit per box
    u64 corners[TRN_VERTICES_PER_SIDE] = {};    // a bit per column, for each row: set at the corners of boxes

    bool operator==(const TrnMesh &) const = default;
    bool IsSplit(u32 box) const { return box < TRN_BOXES && splitBits[box / 64] >> box % 64 & 1; }
    void Split(u32 box) { splitBits[box / 64] |= u64{1} << box % 64; }
    void SplitAll();
    void ResetCorners();  // keeps only the corners of its own boxes, not those of neighbours
    u64 GetSideCorners(TrnSide side) const;
    void AddSideCorners(TrnSide side, u64 addedCorners);
};

using TrnCornerCoord = Coord2u;

// Calls visit(a, b, c) for the triangles of all boxes for which includes(x, y, size) is true; sizes are in tiles.
// Triangles are clockwise from above.
template <class Filter, class F>
void TrnVisitTriangles(const TrnMesh & mesh, const Filter & includes, const F & visit, u32 box = 0, u32 x = 0,
                       u32 y = 0, u32 size = MAP_CHUNK_TILES) {
    if (!includes(x, y, size)) return;
    if (mesh.IsSplit(box)) {
        const u32 half = size / 2;
        for (u32 i = 0; i < 4; ++i)
            TrnVisitTriangles(mesh, includes, visit, TrnBoxChild(box, i), x + i % 2 * half, y + i / 2 * half,
                              half);
        return;
    }
    // Corners along the edges of the box, clockwise.
    TrnCornerCoord outline[4 * MAP_CHUNK_TILES + 1];
    u32 count = 0;
    const auto addCorner = [&](u32 cornerX, u32 cornerY) {
        if (mesh.corners[cornerY] >> cornerX & 1) outline[count++] = {cornerX, cornerY};
    };
    for (u32 i = 0; i < size; ++i) addCorner(x + i, y);
    for (u32 i = 0; i < size; ++i) addCorner(x + size, y + i);
    for (u32 i = 0; i < size; ++i) addCorner(x + size - i, y + size);
    for (u32 i = 0; i < size; ++i) addCorner(x, y + size - i);
    if (count == 4) {
        visit(outline[0], outline[1], outline[3]);
        visit(outline[1], outline[2], outline[3]);
        return;
    }
    outline[count] = outline[0];
    const TrnCornerCoord centre = {x + size / 2, y + size / 2};
    for (u32 i = 0; i < count; ++i) visit(outline[i], outline[i + 1], centre);
}

// Order of a chunk's vertices: those of coarse meshes first, so that the GPU processes few vertices for them.
struct TrnVertexOrder {
    u16 index[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE];  // by row, then column
    u8 coords[TRN_VERTICES_PER_CHUNK][2];                     // column and row
};
extern const TrnVertexOrder g_trnVertexOrder;

// Appends the indices of all triangles, and returns the number of vertices that they use.
u32 TrnMeshGetIndices(const TrnMesh & mesh, TArray<u16> * indices);

// Distance between the terrain and the two triangles of an unsplit box, per box.
struct TrnBoxErrors {
    u8 box[TRN_BOXES];
};
void TrnCalcBoxErrors(const f32 (&heights)[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE],
                      TrnBoxErrors * errors);

// Splits boxes that are too large for their distance, or too rough. weights: TrnDistanceWeight at the chunk's upper
// left, upper right, lower left and lower right corner.
void TrnSplitByDistance(const TrnBoxErrors & errors, const f32 (&weights)[4], TrnMesh * mesh);
f32 TrnDistanceWeight(f32 distance, f32 scale);
