#include "engine/gr/view/grtrans.h"
#include "engine/gr/view/grtransstate.h"
#include <algorithm>
#include <cmath>
#include <span>

bool GrCullSphere(const GrSphere & sphere) {
    f32 depth;
    const f32 radius = sphere.radius;
    return GrBoundCull({sphere.center, radius, {radius, radius, radius}},
                       GrTransformCurrentState()->Frustum(), &depth);
}

// What the camera sees, looked at from straight above, is a convex outline. It is found from the corners of
// the seen space: the eye and four far ones, or eight for an orthographic camera. In double precision, so
// that an edge that runs almost along a row still ends where it should.

static constexpr u32 MAX_CORNERS = 8;

struct GrCullCorner {
    f64 x;
    f64 y;
};

static u32 GetCorners(const GrTransformState & state, GrCullCorner * corners) {
    const Coord3f * points = state.Points();
    u32 count = 0;
    const auto add = [&](const Coord3f & p) { corners[count++] = {p.x, p.y}; };
    for (u32 i = 1; i < GrTransformState::POINTS; ++i) add(points[i]);
    if (state.Camera().flags & GR_MATRIX_ORTHOGRAPHIC) {
        const Coord3f farCenter = (points[1] + points[3]) * 0.5f;
        for (u32 i = 1; i < GrTransformState::POINTS; ++i) add(points[i] - (farCenter - points[0]));
    } else {
        add(points[0]);
    }
    return count;
}

static bool IsFinite(const GrCullCorner & corner) { return std::isfinite(corner.x + corner.y); }

// Above 0: to the left.
static f64 Turn(const GrCullCorner & a, const GrCullCorner & b, const GrCullCorner & c) {
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// Sorts the corners from the left, and keeps those of the outline: counter-clockwise from the leftmost one, which also ends the list.
static u32 FindOutline(u32 count, GrCullCorner * corners, GrCullCorner (&outline)[MAX_CORNERS + 2]) {
    std::sort(corners, corners + count, [](const GrCullCorner & a, const GrCullCorner & b) {
        return a.x != b.x ? a.x < b.x : a.y < b.y;
    });
    u32 found = 0;
    const auto add = [&](const GrCullCorner & corner, u32 fixed) {
        while (found > fixed && Turn(outline[found - 2], outline[found - 1], corner) <= 0) --found;
        outline[found++] = corner;
    };
    for (u32 i = 0; i < count; ++i) add(corners[i], 1);
    const u32 right = found;
    for (u32 i = count - 1; i--;) add(corners[i], right);
    return found;
}

// A camera may look anywhere; cells beyond these do not exist.
static constexpr f64 FARTHEST_CELL = 0x1FFFFF;

static i32 FloorCell(f64 cell) {
    return static_cast<i32>(__builtin_floor(std::clamp(cell, -FARTHEST_CELL, FARTHEST_CELL)));
}
static i32 CeilCell(f64 cell) {
    return static_cast<i32>(__builtin_ceil(std::clamp(cell, -FARTHEST_CELL, FARTHEST_CELL)));
}

// The cells of row y that the outline touches. It lies between `left` and `right`.
static GrCullSpan FindSpan(std::span<const GrCullCorner> outline, f64 left, f64 right, i32 y,
                           const Coord2f & step) {
    for (usize i = 0; i + 1 < outline.size(); ++i) {
        const GrCullCorner & p = outline[i];
        const GrCullCorner & q = outline[i + 1];
        if (p.y == q.y) continue;  // narrows no row
        // An edge that goes up bounds the right side, and lies farthest out at one end of the row.
        const bool isRight = q.y > p.y;
        const f64 slope = (q.x - p.x) / (q.y - p.y);
        const f64 atY = (y + ((slope > 0) == isRight)) * f64{step.y};
        const f64 x = p.x + (atY - p.y) * slope;
        if (isRight)
            right = std::min(right, x);
        else
            left = std::max(left, x);
    }
    const GrCullSpan span = {FloorCell(left / step.x), CeilCell(right / step.x)};
    return span.start < span.end ? span : GrCullSpan{0, 0};
}

void GrCullGrid(const Coord2f & step, const GrCullSpan & range, GrCullSpan * rows, i32 (*bounds)[4]) {
    for (i32 y = range.start; rows && y < range.end; ++y) rows[y - range.start] = {0, 0};
    if (bounds) std::fill_n(*bounds, 4, 0);
    if (!VERIFY(step.x > 0 && step.y > 0) || !VERIFY(rows || (bounds && range.start == range.end))) return;
    GrCullCorner corners[MAX_CORNERS];
    const u32 count = GetCorners(*GrTransformCurrentState(), corners);
    // A camera without width or depth sees nothing.
    if (!VERIFY(std::all_of(corners, corners + count, IsFinite))) return;

    GrCullCorner outline[MAX_CORNERS + 2];
    const u32 outlineCount = FindOutline(count, corners, outline);
    const f64 minX = corners[0].x;
    const f64 maxX = corners[count - 1].x;
    const auto [minY, maxY] = std::minmax_element(
        corners, corners + count, [](const GrCullCorner & a, const GrCullCorner & b) { return a.y < b.y; });
    const i32 y0 = FloorCell(minY->y / step.y);
    const i32 y1 = CeilCell(maxY->y / step.y);
    for (i32 y = std::max(range.start, y0); y < std::min(range.end, y1); ++y)
        rows[y - range.start] = FindSpan({outline, outlineCount}, minX, maxX, y, step);
    if (!bounds) return;
    const i32 all[4] = {FloorCell(minX / step.x), y0, CeilCell(maxX / step.x), y1};
    std::copy(all, all + 4, *bounds);
}
