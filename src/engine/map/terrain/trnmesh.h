// trnmesh.h - the triangles that a chunk is drawn with: few where the ground is flat or far away.
//
// A chunk is cut into boxes: four halves of its sides, again and again, down to single tiles. A box that is not cut
// further has two triangles. Where a neighbour has more corners on the common side, a fan of triangles around the
// box's middle takes them all up, so that no crack opens. Neighbouring chunks add each other's corners on the common
// edge, which is all that they need to know of each other.
//
// Nothing here knows heights: corners are columns and rows of the chunk, 0 to 32.
#pragma once
#include "engine/map/map.h"

constexpr u32 TRN_CORNERS_PER_SIDE = MAP_CHUNK_TILES + 1;
constexpr u32 TRN_CORNERS_PER_CHUNK = TRN_CORNERS_PER_SIDE * TRN_CORNERS_PER_SIDE;

// Box 0 is the chunk. Box i has the children 4 i + 1 to 4 i + 4: upper left, upper right, lower left, lower right.
constexpr u32 TRN_BOXES = 341;  // that can be cut: of 32 down to 2 tiles
constexpr u32 TrnBoxChild(u32 box, u32 child) { return 4 * box + 1 + child; }

enum TrnSide : u32 {
    TRN_LEFT,
    TRN_RIGHT,
    TRN_UPPER,
    TRN_LOWER,
    TRN_SIDES,
};

struct TrnMesh {
    u64 cut[(TRN_BOXES + 63) / 64] = {};     // a bit a box
    u64 corners[TRN_CORNERS_PER_SIDE] = {};  // a bit a column, for each row: corners of any box

    bool operator==(const TrnMesh &) const = default;
    bool IsCut(u32 box) const { return box < TRN_BOXES && cut[box / 64] >> box % 64 & 1; }
    void Cut(u32 box) { cut[box / 64] |= u64{1} << box % 64; }
    void CutAll();
    void FindCorners();  // of its own boxes; forgets those of neighbours
    u64 GetSide(TrnSide side) const;
    void AddSide(TrnSide side, u64 added);
};

using TrnCornerCoord = Coord2u;

// The triangles of the boxes that a filter takes: bool(x, y, size) in tiles. They face up: visit(a, b, c).
template <class Filter, class F>
void TrnVisitTriangles(const TrnMesh & mesh, const Filter & takes, const F & visit, u32 box = 0, u32 x = 0,
                       u32 y = 0, u32 size = MAP_CHUNK_TILES) {
    if (!takes(x, y, size)) return;
    if (mesh.IsCut(box)) {
        const u32 half = size / 2;
        for (u32 i = 0; i < 4; ++i)
            TrnVisitTriangles(mesh, takes, visit, TrnBoxChild(box, i), x + i % 2 * half, y + i / 2 * half,
                              half);
        return;
    }
    // Once around it, clockwise.
    TrnCornerCoord around[4 * MAP_CHUNK_TILES + 1];
    u32 count = 0;
    const auto add = [&](u32 cornerX, u32 cornerY) {
        if (mesh.corners[cornerY] >> cornerX & 1) around[count++] = {cornerX, cornerY};
    };
    for (u32 i = 0; i < size; ++i) add(x + i, y);
    for (u32 i = 0; i < size; ++i) add(x + size, y + i);
    for (u32 i = 0; i < size; ++i) add(x + size - i, y + size);
    for (u32 i = 0; i < size; ++i) add(x, y + size - i);
    if (count == 4) {
        visit(around[0], around[1], around[3]);
        visit(around[1], around[2], around[3]);
        return;
    }
    around[count] = around[0];
    const TrnCornerCoord middle = {x + size / 2, y + size / 2};
    for (u32 i = 0; i < count; ++i) visit(around[i], around[i + 1], middle);
}

// Corners are numbered so that a coarse mesh has low numbers: the device then moves few vertices.
struct TrnCornerNumbers {
    u16 number[TRN_CORNERS_PER_SIDE][TRN_CORNERS_PER_SIDE];  // by row, then column
    u8 place[TRN_CORNERS_PER_CHUNK][2];                      // column and row
};
extern const TrnCornerNumbers g_trnCorners;

// Indices of all triangles, and how many vertices they use.
u32 TrnMeshGetIndices(const TrnMesh & mesh, TArray<u16> * indices);

// How far the ground leaves the two triangles of a box, for each that can be cut.
struct TrnBoxErrors {
    u8 box[TRN_BOXES];
};
void TrnCalcBoxErrors(const f32 (&heights)[TRN_CORNERS_PER_SIDE][TRN_CORNERS_PER_SIDE],
                      TrnBoxErrors * errors);

// Cuts what is near enough, or rough. weights: of the chunk's corners, upper left and right, lower left and right,
// from TrnDistanceWeight.
void TrnCutByDistance(const TrnBoxErrors & errors, const f32 (&weights)[4], TrnMesh * mesh);
f32 TrnDistanceWeight(f32 distance, f32 scale);
