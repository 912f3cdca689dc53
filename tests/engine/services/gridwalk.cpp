// Lines across grids, compared with a test of every cell.
#include "engine/services/gridwalk.h"
#include "engine/services/polygon.h"
#include "testlib/test.h"
#include <algorithm>
#include <cmath>
#include <set>

// Returns the fraction of the line inside a rectangle, or a negative value when it misses.
static f64 FractionInside(const Rect2f & rect, const Coord2f & from, const Coord2f & delta, f64 end) {
    // The line is cut down axis by axis to the span between `enters` and `leaves`. From (0, 0) by
    // (10, 0), a rectangle with x from 2 to 4 around y 0 leaves 0.2 to 0.4, so the result is 0.2.
    // With x from 12 to 14 the span is 1.2 to 1, and the result is negative.
    f64 enters = 0, leaves = end;
    const f64 start[2] = {from.x, from.y}, step[2] = {delta.x, delta.y};
    const f64 low[2] = {rect.x0, rect.y0}, high[2] = {rect.x1, rect.y1};
    for (u32 i = 0; i < 2; ++i) {
        // Without movement along this axis there is nothing to divide by: the line lies between
        // the two borders for its whole length or misses the rectangle.
        if (!step[i]) {
            if (start[i] < low[i] || start[i] > high[i]) return -1;
            continue;
        }
        const f64 a = (low[i] - start[i]) / step[i], b = (high[i] - start[i]) / step[i];
        // Taking the smaller and the larger value makes the result independent of the direction in
        // which the line runs.
        enters = std::max(enters, std::min(a, b));
        leaves = std::min(leaves, std::max(a, b));
    }
    return leaves - enters;
}

using Cells = std::set<std::pair<u32, u32>>;

// Follows a walk to its end and returns its cells, checking every step on the way. `begins` is the
// result of the begin call, which as an argument has already placed the walk when this body runs.
static Cells Walk(GridWalk * walk, bool begins) {
    Cells cells;
    u32 column = walk->column, row = walk->row;
    if (!begins) return cells;
    do {
        EXPECT_TRUE(cells.insert({walk->column, walk->row}).second) << "a cell comes twice";
        // A step goes to a neighbour by side, never across a corner. The unsigned difference may
        // wrap, as in 2 - 3, but becomes -1 again in the cast.
        EXPECT_LE(std::abs(static_cast<i32>(walk->column - column)) +
                      std::abs(static_cast<i32>(walk->row - row)),
                  1);
        const Rect2f rect = GridWalkCellRect(*walk);
        EXPECT_TRUE(walk->point.x > rect.x0 - 0.01f && walk->point.x < rect.x1 + 0.01f &&
                    walk->point.y > rect.y0 - 0.01f && walk->point.y < rect.y1 + 0.01f);
        column = walk->column;
        row = walk->row;
    } while (GridWalkNext(walk));
    return cells;
}

TEST(GridWalk, VisitsEachCrossedCellOnce) {
    static constexpr f32 SIZE = 96;
    const Rect2f rect = {-300, -200, -300 + 12 * SIZE, -200 + 9 * SIZE};
    TestRandom random;
    // Points reach well beyond the grid on all sides. Those moved onto cell corners produce lines
    // along borders and through corners, where rounding matters most.
    const auto any = [&](bool onCorners) {
        const Coord2f point = {-600 + random.Unit() * 2000, -600 + random.Unit() * 2000};
        if (!onCorners) return point;
        return Coord2f{rect.x0 + std::floor(point.x / SIZE) * SIZE,
                       rect.y0 + std::floor(point.y / SIZE) * SIZE};
    };
    for (u32 run = 0; run < 4000; ++run) {
        const bool onCorners = random.OneIn(4);
        const Coord2f from = any(onCorners), to = random.OneIn(20) ? from : any(onCorners);
        const Coord2f delta = {to.x - from.x, to.y - from.y};
        const Rect2f clip = {-250, -50, 300, 420};
        // A clipped walk takes a direction instead of an end point, so a line without length is
        // left to the other kind.
        const bool isClipped = random.OneIn(2) && (delta.x || delta.y);
        GridWalk walk;
        GridWalkInit(&walk, rect, SIZE);
        const Cells found = isClipped ? Walk(&walk, GridWalkBeginClipped(&walk, from, delta, clip))
                                      : Walk(&walk, GridWalkBegin(&walk, from, to));
        const f64 length = std::hypot(delta.x, delta.y);
        // The finished walk is reused as a cursor, as GridWalkCellRect needs only its row and
        // column changed to give any cell.
        for (walk.row = 0; walk.row < 9; ++walk.row) {
            for (walk.column = 0; walk.column < 12; ++walk.column) {
                const Rect2f cell = GridWalkCellRect(walk);
                // Clipping works on whole cells: one that overlaps the clip rectangle even partly
                // still counts.
                const bool isMeant = !isClipped || (cell.x0 < clip.x1 && cell.x1 > clip.x0 &&
                                                    cell.y0 < clip.y1 && cell.y1 > clip.y0);
                // A clipped line runs on past `delta`, and a million times its length stands in
                // for having no end.
                const f64 end = isClipped ? 1e6 : 1;
                // Shrunk cells that the line crosses for more than 0.01 units must be found, and
                // grown cells that it still misses must not. Whatever lies between may go either
                // way.
                const auto grown = [&](f32 by) {
                    return Rect2f{cell.x0 - by, cell.y0 - by, cell.x1 + by, cell.y1 + by};
                };
                const bool isFound = found.count({walk.column, walk.row});
                // A line along a border may visit the cells on either side.
                if (isMeant && FractionInside(grown(-0.01f), from, delta, end) * length > 0.01)
                    EXPECT_TRUE(isFound) << "run " << run;
                if (!isMeant || FractionInside(grown(0.01f), from, delta, end) < 0)
                    EXPECT_FALSE(isFound) << "run " << run;
            }
        }
        // The checks above do not stop the test, so this ends it at the first bad line and prints
        // its points.
        ASSERT_FALSE(HasFailure()) << from.x << ' ' << from.y << " to " << to.x << ' ' << to.y;
    }
}

TEST(GridWalk, RejectsInvalidLines) {
    constexpr f32 NO_NUMBER = std::numeric_limits<f32>::quiet_NaN();
    GridWalk walk;
    GridWalkInit(&walk, {0, 0, 960, 960}, 96);
    EXPECT_FALSE(GridWalkBegin(&walk, {NO_NUMBER, 5}, {7, 7}));
    EXPECT_FALSE(GridWalkBegin(&walk, {5, 5}, {INFINITY, 7}));
    // The ray would reach this clip rectangle, but it lies wholly outside the grid, so there is no
    // cell to begin with.
    EXPECT_FALSE(GridWalkBeginClipped(&walk, {5, 5}, {1, 0}, {2000, 0, 3000, 10}));
}

TEST(Polygon, ContainsPointsAndHasCentre) {
    const Coord2f star[] = {{0, 0}, {10, 0}, {10, 10}, {5, 4}, {0, 10}};  // a square with a notch
    // At y 7 the points 1 and 9 lie in the two prongs and 5 in the notch between them. The points
    // at y 4 are level with the notch's corner, where a test that counts crossed edges could count
    // wrongly.
    const struct {
        Coord2f point;
        bool isInside;
    } cases[] = {{{5, 2}, true},    {{1, 7}, true},    {{9, 7}, true},   {{5, 7}, false}, {{-1, 0}, false},
                 {{11, 10}, false}, {{0.5f, 4}, true}, {{20, 4}, false}, {{5, -1}, false}};
    for (const auto & each : cases)
        EXPECT_EQ(MathPointInPolygon(each.point, 5, star), each.isInside)
            << each.point.x << ' ' << each.point.y;
    EXPECT_FALSE(MathPointInPolygon({0, 0}, 0, nullptr));
    // Only the first four corners are used. The centre is their plain average, (0 + 10 + 10 + 5) /
    // 4 and (0 + 0 + 10 + 4) / 4, and the radius reaches the farthest of them, (10, 10).
    const BoundingCircle centre = MathPolygonCentre(4, star);
    EXPECT_FLOAT_EQ(centre.centre.x, 6.25f);
    EXPECT_FLOAT_EQ(centre.centre.y, 3.5f);
    EXPECT_FLOAT_EQ(centre.radiusSq, 3.75f * 3.75f + 6.5f * 6.5f);
}
