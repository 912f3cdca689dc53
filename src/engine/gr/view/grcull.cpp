#include "engine/gr/view/grtrans.h"
#include "engine/gr/view/grtransstate.h"
#include <algorithm>
#include <cmath>
#include <span>

bool GrCullSphere(const GrSphere & sphere) {
    f32 unusedDepth;
    const f32 radius = sphere.radius;
    // False if the sphere is outside the view or hidden.
    return GrBoundCull({sphere.center, radius, {radius, radius, radius}},
                       GrTransformCurrentState()->Frustum(), &unusedDepth);
}

// Seen from above, the view frustum is a convex polygon: the hull of the eye and the four far corners, or of eight
// corners for an orthographic camera. It is computed in double precision, so that edges almost parallel to a row end
// in the correct cell.

static constexpr u32 MAX_CORNERS = 8;

struct GrCullCorner {
    f64 x;
    f64 y;
};

static u32 GetFrustumCorners(const GrTransformState & state, GrCullCorner * corners) {
    const Coord3f * points = state.Points();
    u32 count = 0;
    const auto addCorner = [&](const Coord3f & point) { corners[count++] = {point.x, point.y}; };
    // points[0] is the eye, the others are the corners of the far plane.
    for (u32 i = 1; i < GrTransformState::POINT_COUNT; ++i) addCorner(points[i]);
    if (state.Camera().flags & GR_MATRIX_ORTHOGRAPHIC) {
        const Coord3f farCenter = (points[1] + points[3]) * 0.5f;
        for (u32 i = 1; i < GrTransformState::POINT_COUNT; ++i)
            addCorner(points[i] - (farCenter - points[0]));
    } else {
        addCorner(points[0]);
    }
    return count;
}

static bool IsFinite(const GrCullCorner & corner) { return std::isfinite(corner.x + corner.y); }

// Above 0: the path from a over b to c turns left; 0: straight on.
static f64 Orientation(const GrCullCorner & a, const GrCullCorner & b, const GrCullCorner & c) {
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// Monotone chain algorithm. Sorts the corners by x, and writes their convex hull counter-clockwise. The leftmost
// corner is both the first and the last one.
static u32 BuildConvexHull(u32 count, GrCullCorner * corners, GrCullCorner (&hull)[MAX_CORNERS + 2]) {
    std::sort(corners, corners + count, [](const GrCullCorner & a, const GrCullCorner & b) {
        return a.x != b.x ? a.x < b.x : a.y < b.y;
    });
    u32 hullCount = 0;
    const auto addCorner = [&](const GrCullCorner & corner, u32 fixedCount) {
        // Removes corners that would make the hull concave.
        while (hullCount > fixedCount && Orientation(hull[hullCount - 2], hull[hullCount - 1], corner) <= 0)
            --hullCount;
        hull[hullCount++] = corner;
    };
    // First the lower half of the hull, from left to right, then the upper half back.
    for (u32 i = 0; i < count; ++i) addCorner(corners[i], 1);
    const u32 lowerCount = hullCount;
    for (u32 i = count - 1; i--;) addCorner(corners[i], lowerCount);
    return hullCount;
}

// The visible area may extend far beyond the grid. The limit avoids an overflow of i32.
static constexpr f64 MAX_CELL = 0x1FFFFF;

static i32 FloorCell(f64 cell) {
    return static_cast<i32>(__builtin_floor(std::clamp(cell, -MAX_CELL, MAX_CELL)));
}
static i32 CeilCell(f64 cell) {
    return static_cast<i32>(__builtin_ceil(std::clamp(cell, -MAX_CELL, MAX_CELL)));
}

// Returns the cells of row y that the hull touches. left and right: the extent of the hull.
static GrCullSpan FindRowSpan(std::span<const GrCullCorner> hull, f64 left, f64 right, i32 y,
                              const Coord2f & gridStep) {
    for (usize i = 0; i + 1 < hull.size(); ++i) {
        const GrCullCorner & from = hull[i];
        const GrCullCorner & to = hull[i + 1];
        if (from.y == to.y) continue;  // horizontal edges limit no row
        // As the hull is counter-clockwise, its right side consists of the edges with increasing y. Each edge is
        // farthest out at the row's lower or upper border.
        const bool isRight = to.y > from.y;
        const f64 slope = (to.x - from.x) / (to.y - from.y);
        const f64 edgeY = (y + ((slope > 0) == isRight)) * f64{gridStep.y};
        const f64 x = from.x + (edgeY - from.y) * slope;
        if (isRight)
            right = std::min(right, x);
        else
            left = std::max(left, x);
    }
    const GrCullSpan span = {FloorCell(left / gridStep.x), CeilCell(right / gridStep.x)};
    return span.start < span.end ? span : GrCullSpan{0, 0};
}

void GrCullGrid(const Coord2f & gridStep, const GrCullSpan & range, GrCullSpan * rows, i32 (*bounds)[4]) {
    for (i32 y = range.start; rows && y < range.end; ++y) rows[y - range.start] = {0, 0};
    if (bounds) std::fill_n(*bounds, 4, 0);
    if (!VERIFY(gridStep.x > 0 && gridStep.y > 0) || !VERIFY(rows || (bounds && range.start == range.end)))
        return;
    GrCullCorner corners[MAX_CORNERS];
    const u32 cornerCount = GetFrustumCorners(*GrTransformCurrentState(), corners);
    // A camera without width or depth has infinite corners, and sees nothing.
    if (!VERIFY(std::all_of(corners, corners + cornerCount, IsFinite))) return;

    GrCullCorner hull[MAX_CORNERS + 2];
    const u32 hullCount = BuildConvexHull(cornerCount, corners, hull);
    const f64 minX = corners[0].x;  // BuildConvexHull has sorted the corners by x
    const f64 maxX = corners[cornerCount - 1].x;
    const auto [minY, maxY] =
        std::minmax_element(corners, corners + cornerCount,
                            [](const GrCullCorner & a, const GrCullCorner & b) { return a.y < b.y; });
    const i32 y0 = FloorCell(minY->y / gridStep.y);
    const i32 y1 = CeilCell(maxY->y / gridStep.y);
    for (i32 y = std::max(range.start, y0); y < std::min(range.end, y1); ++y)
        rows[y - range.start] = FindRowSpan({hull, hullCount}, minX, maxX, y, gridStep);
    if (!bounds) return;
    const i32 gridBounds[4] = {FloorCell(minX / gridStep.x), y0, CeilCell(maxX / gridStep.x), y1};
    std::copy(gridBounds, gridBounds + 4, *bounds);
}
