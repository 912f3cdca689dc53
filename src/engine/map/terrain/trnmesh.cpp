/*
 * Decides which boxes of a chunk's quadtree to split, and turns the result into an index list.
 * TrnCalcBoxErrors first measures how badly two triangles would fit each box. TrnSplitByDistance
 * combines these errors with the weights from TrnDistanceWeight, sets the split bits and then
 * derives the corner bits from them. Corners of neighbouring chunks are exchanged afterwards with
 * GetSideCorners and AddSideCorners, because a new split or ResetCorners discards them.
 * TrnMeshGetIndices comes last, since its triangles depend on both kinds of bits.
 */
#include "engine/map/terrain/trnmesh.h"
#include <cmath>

// Bits 0 to 32, one for each vertex column.
constexpr u64 ALL_CORNERS = (u64{1} << TRN_VERTICES_PER_SIDE) - 1;

void TrnMesh::SplitAll() {
    // Splitting all boxes down to 2 tiles leaves single tiles, so each vertex is a corner.
    for (u32 box = 0; box < TRN_BOXES; ++box) Split(box);
    std::fill_n(corners, TRN_VERTICES_PER_SIDE, ALL_CORNERS);
}

static void MarkCorners(TrnMesh * mesh, u32 box, u32 x, u32 y, u32 size) {
    // IsSplit is false for single tiles, which have no bit; this ends the recursion.
    if (mesh->IsSplit(box)) {
        const u32 half = size / 2;
        for (u32 i = 0; i < 4; ++i)
            MarkCorners(mesh, TrnBoxChild(box, i), x + i % 2 * half, y + i / 2 * half, half);
        return;
    }
    // A box at x = 8 with size 8 sets bits 8 and 16, in its top and bottom rows. Bits are only
    // added, so boxes can share corners.
    const u64 columnBits = u64{1} << x | u64{1} << (x + size);
    mesh->corners[y] |= columnBits;
    mesh->corners[y + size] |= columnBits;
}
void TrnMesh::ResetCorners() {
    std::fill_n(corners, TRN_VERTICES_PER_SIDE, u64{0});
    MarkCorners(this, 0, 0, 0, MAP_CHUNK_TILES);
}

u64 TrnMesh::GetSideCorners(TrnSide side) const {
    if (side == TRN_UPPER) return corners[0];
    if (side == TRN_LOWER) return corners[MAP_CHUNK_TILES];
    u64 bits = 0;
    // Gathers one column into a mask with bit y for row y. Opposite sides of two chunks thus have
    // matching masks, which can be passed to AddSideCorners unchanged.
    for (u32 y = 0; y < TRN_VERTICES_PER_SIDE; ++y)
        bits |= (corners[y] >> (side == TRN_LEFT ? 0 : MAP_CHUNK_TILES) & 1) << y;
    return bits;
}
void TrnMesh::AddSideCorners(TrnSide side, u64 addedCorners) {
    if (side == TRN_UPPER || side == TRN_LOWER) {
        corners[side == TRN_UPPER ? 0 : MAP_CHUNK_TILES] |= addedCorners;
        return;
    }
    for (u32 y = 0; y < TRN_VERTICES_PER_SIDE; ++y)
        corners[y] |= (addedCorners >> y & 1) << (side == TRN_LEFT ? 0 : MAP_CHUNK_TILES);
}

// --- Vertices ---------------------------------------------------------------------------------------

const TrnVertexOrder g_trnVertexOrder = [] {
    TrnVertexOrder order = {};
    u32 count = 0;
    // Steps of 32, 16 and so on to 1 add 4, then 5, then 16 vertices. A regular grid with a given
    // step therefore uses only the start of the order: 4, 9 or 25 vertices.
    for (u32 step = MAP_CHUNK_TILES; step; step /= 2) {
        for (u32 y = 0; y <= MAP_CHUNK_TILES; y += step) {
            for (u32 x = 0; x <= MAP_CHUNK_TILES; x += step) {
                // Vertices of coarser grids are already numbered.
                if (step < MAP_CHUNK_TILES && x % (2 * step) == 0 && y % (2 * step) == 0) continue;
                // The two tables are inverse to each other.
                order.index[y][x] = static_cast<u16>(count);
                order.coords[count][0] = static_cast<u8>(x);
                order.coords[count][1] = static_cast<u8>(y);
                ++count;
            }
        }
    }
    return order;
}();

u32 TrnMeshGetIndices(const TrnMesh & mesh, TArray<u16> * indices) {
    u32 maxIndex = 0;
    const auto addVertex = [&](const TrnCornerCoord & corner) {
        const u16 index = g_trnVertexOrder.index[corner.y][corner.x];
        // The highest index tells how much of the vertex order is needed. An unsplit chunk without
        // added corners uses indices 0 to 3, so the result is 4.
        maxIndex = std::max<u32>(maxIndex, index);
        return index;
    };
    TrnVisitTriangles(
        mesh, [](u32, u32, u32) { return true; },
        [&](const TrnCornerCoord & a, const TrnCornerCoord & b, const TrnCornerCoord & c) {
            const u16 triangle[] = {addVertex(a), addVertex(b), addVertex(c)};
            indices->AddArray(triangle, 3);
        });
    return maxIndex + 1;
}

// --- Detail -----------------------------------------------------------------------------------------

// Four boxes are merged if the common box has at most this much more error than each of them.
constexpr u32 MERGE_TOLERANCE = 6;
constexpr u32 MAX_ERROR = 40;  // boxes of the right size for their distance are still split above this error

static void CalcErrors(const f32 (&heights)[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE], u32 box, u32 x,
                       u32 y, u32 size, TrnBoxErrors * errors) {
    // Single tiles have no entry: their corners are the vertices themselves.
    if (box >= TRN_BOXES) return;
    const f32 upperLeft = heights[y][x], upperRight = heights[y][x + size];
    const f32 lowerLeft = heights[y + size][x], lowerRight = heights[y + size][x + size];
    // Errors are distances from the triangles, not differences in height: on steep slopes they are smaller.
    const auto slopeCosSq = [size](f32 slopeX, f32 slopeY) {
        const f32 run = MAP_TILE_SIZE * static_cast<f32>(size);
        // Squared cosine of the slope. It turns squared vertical offsets into squared distances
        // from the plane; a rise equal to the run halves them.
        return 1 / (1 + (slopeX * slopeX + slopeY * slopeY) / (run * run));
    };
    const f32 upperX = upperRight - upperLeft, upperY = lowerLeft - upperLeft;
    const f32 lowerX = lowerRight - lowerLeft, lowerY = lowerRight - upperRight;
    f32 upperSum = 0, lowerSum = 0;
    for (u32 row = 0; row <= size; ++row) {
        for (u32 column = 0; column <= size; ++column) {
            const f32 right = static_cast<f32>(column) / static_cast<f32>(size);
            const f32 down = static_cast<f32>(row) / static_cast<f32>(size);
            const f32 z = heights[y + row][x + column];
            // The diagonal runs from upper right to lower left, as in TrnVisitTriangles. Vertices
            // on it count for the upper triangle.
            if (column + row > size) {
                // This triangle's plane is measured back from the lower right corner, since the
                // upper left one is not part of it.
                const f32 offset = z - (lowerRight - lowerX * (1 - right) - lowerY * (1 - down));
                lowerSum += offset * offset;
            } else {
                const f32 offset = z - (upperLeft + upperX * right + upperY * down);
                upperSum += offset * offset;
            }
        }
    }
    const f32 sum = upperSum * slopeCosSq(upperX, upperY) + lowerSum * slopeCosSq(lowerX, lowerY);
    // In a flat box of size 2, one vertex on the diagonal that is off by 9 gives 4 * 9 / 9 = 4. In
    // a box of size 4 it gives only 36 / 25, rounded to 1.
    const f32 error = 4 * std::sqrt(sum) / static_cast<f32>((size + 1) * (size + 1));
    errors->box[box] = static_cast<u8>(std::min(255u, MathRoundToUnsigned(error)));
    const u32 half = size / 2;
    for (u32 i = 0; i < 4; ++i) {
        const u32 child = TrnBoxChild(box, i);
        CalcErrors(heights, child, x + i % 2 * half, y + i / 2 * half, half, errors);
        // A box has at least the error of its children. Otherwise rivers and other narrow features would disappear in
        // the average of large boxes, and pop in and out.
        if (child < TRN_BOXES) errors->box[box] = std::max(errors->box[box], errors->box[child]);
    }
}
void TrnCalcBoxErrors(const f32 (&heights)[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE],
                      TrnBoxErrors * errors) {
    CalcErrors(heights, 0, 0, 0, MAP_CHUNK_TILES, errors);
}

f32 TrnDistanceWeight(f32 distance, f32 scale) {
    constexpr f32 UNITS_PER_WEIGHT = 5000, FAR_FACTOR = 1e-13f;
    const f32 square = distance * distance;
    // Nearly linear close by, but the fourth power takes over far away: at scale 1, a distance of
    // 5000 weighs about 1, and 20000 weighs 7.2 instead of 4.
    return (distance + FAR_FACTOR * square * square) * scale / UNITS_PER_WEIGHT;
}

namespace {
struct Splitter {
    const TrnBoxErrors & errors;
    const f32 (&weights)[4];
    TrnMesh * mesh;

    u32 GetError(u32 box) const { return box < TRN_BOXES ? errors.box[box] : 0; }

    // Box size for a vertex, in tiles, according to its distance.
    u32 GetTargetBoxSize(u32 x, u32 y) const {
        const f32 xFraction = static_cast<f32>(x) / MAP_CHUNK_TILES,
                  yFraction = static_cast<f32>(y) / MAP_CHUNK_TILES;
        // Interpolates between the weights of the chunk's corners, first along x, then along y.
        const f32 upper = weights[0] + (weights[1] - weights[0]) * xFraction;
        const f32 lower = weights[2] + (weights[3] - weights[2]) * xFraction;
        const u32 weight = MathFloorToUnsigned((upper + (lower - upper) * yFraction) * (2 / 3.0f));
        // Rounds down to a power of two: weights 0, 1, 2 and 4 after scaling give 1, 2, 4 and 8
        // tiles. A corner weight of 7.2 everywhere scales to 4.8, so 8 tiles. The largest result
        // is 64, more than a chunk, which keeps even the root unsplit.
        return 1u << MathHighBitPos(2 * std::min(weight, MAP_CHUNK_TILES) + 1);
    }
    // Enlarges the target size as long as merging four boxes hardly changes the surface.
    u32 GetMergedBoxSize(u32 box, u32 size, u32 targetSize) const {
        // Descends along the upper left children to the target size, then climbs back while
        // merging is cheap. From the root with target 8 this visits boxes 0, 1 and 5, then
        // compares box 1 with 5 to 8, and box 0 with 1 to 4.
        u32 descendant = box;
        for (u32 descendantSize = size; descendantSize > targetSize; descendantSize /= 2)
            descendant = TrnBoxChild(descendant, 0);
        for (; targetSize < size; targetSize *= 2) {
            // Inverse of TrnBoxChild.
            const u32 parent = (descendant - 1) / 4;
            for (u32 i = 0; i < 4; ++i)
                if (GetError(parent) > GetError(TrnBoxChild(parent, i)) + MERGE_TOLERANCE) return targetSize;
            descendant = parent;
        }
        return targetSize;
    }
    void Split(u32 box, u32 x, u32 y, u32 size) const {
        if (box >= TRN_BOXES) return;
        // Only the upper left corner decides; after a split, each child uses its own.
        u32 targetSize = GetTargetBoxSize(x, y);
        if (targetSize < size) targetSize = GetMergedBoxSize(box, size, targetSize);
        // A box smaller than its target stays whole however rough it is. The error limit applies
        // only when the sizes are equal, including after merging.
        if (targetSize > size || (targetSize == size && GetError(box) <= MAX_ERROR)) return;
        mesh->Split(box);
        const u32 half = size / 2;
        for (u32 i = 0; i < 4; ++i) Split(TrnBoxChild(box, i), x + i % 2 * half, y + i / 2 * half, half);
    }
};
}  // namespace

void TrnSplitByDistance(const TrnBoxErrors & errors, const f32 (&weights)[4], TrnMesh * mesh) {
    *mesh = {};
    constexpr u32 ROOT_BOX = 0;
    Splitter{errors, weights, mesh}.Split(ROOT_BOX, 0, 0, MAP_CHUNK_TILES);
    // Derives the corners from the final split bits. Those of neighbouring chunks have to be added
    // again after this.
    mesh->ResetCorners();
}
