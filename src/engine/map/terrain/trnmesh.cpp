#include "engine/map/terrain/trnmesh.h"
#include <cmath>

constexpr u64 ALL_CORNERS = (u64{1} << TRN_CORNERS_PER_SIDE) - 1;

void TrnMesh::CutAll() {
    for (u32 box = 0; box < TRN_BOXES; ++box) Cut(box);
    std::fill_n(corners, TRN_CORNERS_PER_SIDE, ALL_CORNERS);
}

static void MarkCorners(TrnMesh * mesh, u32 box, u32 x, u32 y, u32 size) {
    if (mesh->IsCut(box)) {
        const u32 half = size / 2;
        for (u32 i = 0; i < 4; ++i)
            MarkCorners(mesh, TrnBoxChild(box, i), x + i % 2 * half, y + i / 2 * half, half);
        return;
    }
    const u64 columns = u64{1} << x | u64{1} << (x + size);
    mesh->corners[y] |= columns;
    mesh->corners[y + size] |= columns;
}
void TrnMesh::FindCorners() {
    std::fill_n(corners, TRN_CORNERS_PER_SIDE, u64{0});
    MarkCorners(this, 0, 0, 0, MAP_CHUNK_TILES);
}

u64 TrnMesh::GetSide(TrnSide side) const {
    if (side == TRN_UPPER) return corners[0];
    if (side == TRN_LOWER) return corners[MAP_CHUNK_TILES];
    u64 found = 0;
    for (u32 y = 0; y < TRN_CORNERS_PER_SIDE; ++y)
        found |= (corners[y] >> (side == TRN_LEFT ? 0 : MAP_CHUNK_TILES) & 1) << y;
    return found;
}
void TrnMesh::AddSide(TrnSide side, u64 added) {
    if (side == TRN_UPPER || side == TRN_LOWER) {
        corners[side == TRN_UPPER ? 0 : MAP_CHUNK_TILES] |= added;
        return;
    }
    for (u32 y = 0; y < TRN_CORNERS_PER_SIDE; ++y)
        corners[y] |= (added >> y & 1) << (side == TRN_LEFT ? 0 : MAP_CHUNK_TILES);
}

// --- Vertices ---------------------------------------------------------------------------------------

const TrnCornerNumbers g_trnCorners = [] {
    TrnCornerNumbers corners = {};
    u32 count = 0;
    for (u32 step = MAP_CHUNK_TILES; step; step /= 2) {
        for (u32 y = 0; y <= MAP_CHUNK_TILES; y += step) {
            for (u32 x = 0; x <= MAP_CHUNK_TILES; x += step) {
                // The wider grids hold those that lie on them.
                if (step < MAP_CHUNK_TILES && x % (2 * step) == 0 && y % (2 * step) == 0) continue;
                corners.number[y][x] = static_cast<u16>(count);
                corners.place[count][0] = static_cast<u8>(x);
                corners.place[count][1] = static_cast<u8>(y);
                ++count;
            }
        }
    }
    return corners;
}();

u32 TrnMeshGetIndices(const TrnMesh & mesh, TArray<u16> * indices) {
    u32 highest = 0;
    const auto number = [&](const TrnCornerCoord & corner) {
        const u16 found = g_trnCorners.number[corner.y][corner.x];
        highest = std::max<u32>(highest, found);
        return found;
    };
    TrnVisitTriangles(
        mesh, [](u32, u32, u32) { return true; },
        [&](const TrnCornerCoord & a, const TrnCornerCoord & b, const TrnCornerCoord & c) {
            const u16 triangle[] = {number(a), number(b), number(c)};
            indices->AddArray(triangle, 3);
        });
    return highest + 1;
}

// --- Detail -----------------------------------------------------------------------------------------

constexpr u32 MERGES = 6;  // a box that is no rougher than its quarters by more than this need not be cut
constexpr u32 ROUGH = 40;  // ... and one above this is cut although it is far enough away

static void FindErrors(const f32 (&heights)[TRN_CORNERS_PER_SIDE][TRN_CORNERS_PER_SIDE], u32 box, u32 x,
                       u32 y, u32 size, TrnBoxErrors * errors) {
    if (box >= TRN_BOXES) return;
    const f32 upperLeft = heights[y][x], upperRight = heights[y][x + size];
    const f32 lowerLeft = heights[y + size][x], lowerRight = heights[y + size][x + size];
    // Distances from the triangles, not differences of height: steep ones count less.
    const auto flatness = [size](f32 slopeX, f32 slopeY) {
        const f32 run = MAP_TILE_SIZE * static_cast<f32>(size);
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
            if (column + row > size) {
                const f32 off = z - (lowerRight - lowerX * (1 - right) - lowerY * (1 - down));
                lowerSum += off * off;
            } else {
                const f32 off = z - (upperLeft + upperX * right + upperY * down);
                upperSum += off * off;
            }
        }
    }
    const f32 sum = upperSum * flatness(upperX, upperY) + lowerSum * flatness(lowerX, lowerY);
    const f32 error = 4 * std::sqrt(sum) / static_cast<f32>((size + 1) * (size + 1));
    errors->box[box] = static_cast<u8>(std::min(255u, MathRoundToUnsigned(error)));
    const u32 half = size / 2;
    for (u32 i = 0; i < 4; ++i) {
        const u32 child = TrnBoxChild(box, i);
        FindErrors(heights, child, x + i % 2 * half, y + i / 2 * half, half, errors);
        // A river hardly shows in the mean of a wide box, but everybody sees it come and go.
        if (child < TRN_BOXES) errors->box[box] = std::max(errors->box[box], errors->box[child]);
    }
}
void TrnCalcBoxErrors(const f32 (&heights)[TRN_CORNERS_PER_SIDE][TRN_CORNERS_PER_SIDE],
                      TrnBoxErrors * errors) {
    FindErrors(heights, 0, 0, 0, MAP_CHUNK_TILES, errors);
}

f32 TrnDistanceWeight(f32 distance, f32 scale) {
    constexpr f32 FINE = 5000, FADES = 1e-13f;
    const f32 square = distance * distance;
    return (distance + FADES * square * square) * scale / FINE;
}

namespace {
struct Cutter {
    const TrnBoxErrors & errors;
    const f32 (&weights)[4];
    TrnMesh * mesh;

    u32 Error(u32 box) const { return box < TRN_BOXES ? errors.box[box] : 0; }

    // The size, in tiles, that boxes should have at a place for its distance.
    u32 WantedSize(u32 x, u32 y) const {
        const f32 right = static_cast<f32>(x) / MAP_CHUNK_TILES, down = static_cast<f32>(y) / MAP_CHUNK_TILES;
        const f32 upper = weights[0] + (weights[1] - weights[0]) * right;
        const f32 lower = weights[2] + (weights[3] - weights[2]) * right;
        const u32 weight = MathFloorToUnsigned((upper + (lower - upper) * down) * (2 / 3.0f));
        return 1u << MathHighBitPos(2 * std::min(weight, MAP_CHUNK_TILES) + 1);
    }
    // From the wanted size up to this box: four of a kind become one where that looks the same.
    u32 MergedSize(u32 box, u32 size, u32 wanted) const {
        u32 small = box;
        for (u32 at = size; at > wanted; at /= 2) small = TrnBoxChild(small, 0);
        for (; wanted < size; wanted *= 2) {
            const u32 parent = (small - 1) / 4;
            for (u32 i = 0; i < 4; ++i)
                if (Error(parent) > Error(TrnBoxChild(parent, i)) + MERGES) return wanted;
            small = parent;
        }
        return wanted;
    }
    void Cut(u32 box, u32 x, u32 y, u32 size) const {
        if (box >= TRN_BOXES) return;
        u32 wanted = WantedSize(x, y);
        if (wanted < size) wanted = MergedSize(box, size, wanted);
        if (wanted > size || (wanted == size && Error(box) <= ROUGH)) return;
        mesh->Cut(box);
        const u32 half = size / 2;
        for (u32 i = 0; i < 4; ++i) Cut(TrnBoxChild(box, i), x + i % 2 * half, y + i / 2 * half, half);
    }
};
}  // namespace

void TrnCutByDistance(const TrnBoxErrors & errors, const f32 (&weights)[4], TrnMesh * mesh) {
    *mesh = {};
    Cutter{errors, weights, mesh}.Cut(0, 0, 0, MAP_CHUNK_TILES);
    mesh->FindCorners();
}
