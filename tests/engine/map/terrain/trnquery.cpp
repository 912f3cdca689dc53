// Compares altitudes, normals and line queries with loops over all triangles, in double precision.
#include "ground.h"
#include <cmath>

namespace {
// Corner of a reference triangle in world units. Here z grows downward, so the highest ground has
// the smallest z, and the code below looks for minima where one might expect maxima.
struct Point {
    f64 x, y, z;
};
struct Triangle {
    Point p[3];
    // Barycentric coordinates of a point.
    void Weights(f64 x, f64 y, f64 (&weights)[3]) const {
        // Twice the signed area seen from above. Its sign cancels out in the divisions, so corners
        // may go either way round, but the three must not lie on one line.
        const f64 area = (p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (p[1].y - p[0].y);
        weights[1] = ((x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (y - p[0].y)) / area;
        weights[2] = ((p[1].x - p[0].x) * (y - p[0].y) - (x - p[0].x) * (p[1].y - p[0].y)) / area;
        weights[0] = 1 - weights[1] - weights[2];
    }
    // Also valid outside the triangle, where it continues the plane. The line test needs this for
    // ends far away.
    f64 Z(f64 x, f64 y) const {
        f64 w[3];
        Weights(x, y, w);
        return w[0] * p[0].z + w[1] * p[1].z + w[2] * p[2].z;
    }
    bool Contains(f64 x, f64 y, f64 slack) const {
        f64 w[3];
        Weights(x, y, w);
        // The slack lets a point on a shared edge belong to both triangles, where rounding could
        // otherwise leave it in neither.
        return w[0] >= -slack && w[1] >= -slack && w[2] >= -slack;
    }
};
// Splits each tile along the diagonal from its upper right to its lower left corner. Heights come
// from the loaded record and not from the maker, so changes made by the file format are in the
// reference too.
std::vector<Triangle> GetTriangles(const TerrainRecord & terrain) {
    std::vector<Triangle> all;
    for (u32 y = 0; y < terrain.data.dims.y; ++y) {
        for (u32 x = 0; x < terrain.data.dims.x; ++x) {
            const auto getCorner = [&](u32 dx, u32 dy) {
                // Row 0 is at the top edge, rect.y1, and rows run toward smaller y.
                return Point{terrain.rect.x0 + 96.0 * (x + dx), terrain.rect.y1 - 96.0 * (y + dy),
                             terrain.data.heights.At(x + dx, y + dy)};
            };
            all.push_back({{getCorner(0, 0), getCorner(1, 0), getCorner(0, 1)}});
            all.push_back({{getCorner(1, 0), getCorner(1, 1), getCorner(0, 1)}});
        }
    }
    return all;
}
// Returns INFINITY outside the terrain, which the callers' minima then ignore.
f64 FindAltitude(const std::vector<Triangle> & all, f64 x, f64 y) {
    f64 z = INFINITY;
    for (const Triangle & triangle : all)
        if (triangle.Contains(x, y, 1e-9)) z = std::min(z, triangle.Z(x, y));
    return z;
}
}  // namespace

TEST(TrnQuery, AltitudeIsTheHighestPointInTheCircle) {
    TestRandom random;
    TerrainMaker maker({32, 32});
    maker.SetRoughHills(90, &random);
    TerrainScope terrain(maker.Load(0, MAP_FOR_BLOAT));
    ASSERT_TRUE(terrain);
    const auto all = GetTriangles(*terrain.terrain);
    const Rect2f rect = maker.Rect();
    for (u32 i = 0; i < 300; ++i) {
        Circle2f circle = {{rect.x0 + random.Unit() * 3072, rect.y0 + random.Unit() * 3072},
                           random.Unit() * 60};
        if (i % 5 == 0)
            circle.centre.x = rect.x0 + 96 * static_cast<f32>(random.Below(33));  // on edges and vertices
        if (i % 7 == 0) circle.centre.y = rect.y1 - 96 * static_cast<f32>(random.Below(33));
        if (i % 3 == 0) circle.radius = 0;
        // Points on the rim must be found, but nothing higher than the highest point within the circle.
        const f64 radius = std::max(1.0, f64{circle.radius});
        f64 rim = INFINITY, disc = INFINITY;
        std::vector<Triangle> near;
        for (const Triangle & triangle : all)
            if (std::hypot(triangle.p[0].x - circle.centre.x, triangle.p[0].y - circle.centre.y) < 300)
                near.push_back(triangle);
        for (u32 k = 0; k < 64; ++k) {
            for (const f64 r : {1.0, 0.75, 0.5, 0.25, 0.0}) {
                // The factor is 2 pi / 64, so the samples go once around the circle.
                const f64 angle = k * 0.098174770424681;
                const f64 z = FindAltitude(near, circle.centre.x + r * radius * std::cos(angle),
                                           circle.centre.y + r * radius * std::sin(angle));
                if (r == 1) rim = std::min(rim, z);
                disc = std::min(disc, z);
            }
        }
        // Within flat triangles the highest point of a disc is on its rim or at a vertex. The
        // samples above can miss a peak between them, so the vertices inside are added.
        for (const Triangle & triangle : near)
            for (const Point & p : triangle.p)
                if (std::hypot(p.x - circle.centre.x, p.y - circle.centre.y) <= radius)
                    disc = std::min(disc, p.z);
        f32 altitude;
        Coord3f normal;
        ASSERT_TRUE(TrnQueryAltitude(terrain, circle, &altitude, &normal));
        // The answer must be at least as high as each rim sample. The next line limits how far it
        // may rise above the disc: 12 units at radius 60.
        EXPECT_LE(altitude, rim + 0.01) << i;
        EXPECT_GE(altitude, disc - radius * 0.2 - 0.01) << i;  // maximum error of the sampling
        EXPECT_NEAR(std::hypot(normal.x, normal.y, normal.z), 1, 1e-5);
        EXPECT_LT(normal.z, 0);
    }
}

TEST(TrnQuery, NormalsPointUpFromTheTerrain) {
    TerrainMaker maker({64, 32});
    maker.SetHeights(
        [](u32 x, u32 y) { return -1000 + 24 * static_cast<f32>(x) - 48 * static_cast<f32>(y % 8); });
    TerrainScope terrain(maker.Load(0, MAP_FOR_BLOAT));
    const Rect2f rect = maker.Rect();
    // The normal is (dz/dx, dz/dy, -1) scaled to length 1. World y runs against the rows, which
    // turns the sign of slopeDown.
    const auto expect = [](const Coord3f & normal, f64 slopeRight, f64 slopeDown) {
        const f64 length = std::hypot(slopeRight, slopeDown, 1);
        EXPECT_NEAR(normal.x, slopeRight / length, 1e-5);
        EXPECT_NEAR(normal.y, -slopeDown / length, 1e-5);
        EXPECT_NEAR(normal.z, -1 / length, 1e-5);
    };
    // Row 9.25 is on the even ramp from row 8 to row 15. The circles below stay on it as well, the
    // largest from about row 10.4 to 13.6, so all queries share one normal.
    const Coord2f point = {rect.x0 + 1000, rect.y1 - 96 * 9.25f};
    expect(TrnQueryPointNormal(terrain, point), 0.25, -0.5);
    expect(TrnQueryNormal(terrain, {point, 95}), 0.25, -0.5);
    expect(TrnQueryNormal(terrain, {{point.x, rect.y1 - 96 * 12}, 150}), 0.25, -0.5);
    Coord3f normal;
    // The altitude pointer may be null if only the normal is wanted.
    TrnQueryAltitude(terrain, {point, 0}, nullptr, &normal);
    expect(normal, 0.25, -0.5);
    // At the edges and outside, the nearest tile is used.
    for (const f32 x : {rect.x0, rect.x1, rect.x0 - 5000, INFINITY, NAN})
        for (const f32 y : {rect.y0, rect.y1, rect.y1 + 5000, -INFINITY, NAN})
            EXPECT_LT(TrnQueryPointNormal(terrain, {x, y}).z, 0);
}

TEST(TrnQuery, InvalidPositionsFindNothing) {
    TerrainMaker maker({32, 32});
    // The first ten columns are below z = 0 and the others above it, so flooding should change
    // only the former.
    maker.SetHeights([](u32 x, u32) { return x < 10 ? 12.0f : -50.0f; });
    TerrainScope flooded(maker.Load(MAP_FLAG_FLOODED, MAP_FOR_BLOAT)), dry(maker.Load(0, MAP_FOR_BLOAT));
    const Rect2f rect = maker.Rect();
    f32 z = 5, fraction;
    for (const Coord2f & centre : {Coord2f{NAN, 0}, {0, INFINITY}, {3e38f, -3e38f}, {rect.x1 + 1, rect.y0}}) {
        EXPECT_FALSE(TrnQueryAltitude(dry, {centre, 0}, &z, nullptr));
        // A failed query still writes 0; the 5 from before must not survive.
        EXPECT_EQ(z, 0);
        Coord2u vertex;
        // One unit past the right edge is still nearest to a vertex of the terrain, so only the
        // other positions must fail here.
        EXPECT_TRUE(centre.x == rect.x1 + 1 || !TrnWorldToVertex(dry, centre, &vertex));
        EXPECT_FALSE(TrnQuerySegment(dry, {centre.x, centre.y, -100}, {centre.x, centre.y, 100}, &fraction));
    }
    EXPECT_TRUE(TrnQueryAltitude(dry, {{rect.x1, rect.y0 + 5}, 0}, &z, nullptr)) << "on the edge";

    // Column 3, where the ground is at 12.
    const Coord2f sea = {rect.x0 + 300, rect.y0 + 300};
    EXPECT_TRUE(TrnQueryAltitude(dry, {sea, 0}, &z, nullptr));
    EXPECT_EQ(z, 12);
    EXPECT_TRUE(TrnQueryAltitude(flooded, {sea, 0}, &z, nullptr));
    // The water surface at 0 is higher than the ground at 12, so it wins.
    EXPECT_EQ(z, 0);
    EXPECT_TRUE(TrnQuerySegment(flooded, {sea.x, sea.y, -50}, {sea.x, sea.y, 50}, &fraction));
    // From z = -50 to 50 the surface is met halfway. The ground at 12 would give 0.62.
    EXPECT_FLOAT_EQ(fraction, 0.5f);
}

TEST(TrnQuery, LinesHitTheTerrainFromAbove) {
    TestRandom random;
    TerrainMaker maker({64, 64});
    maker.SetRoughHills(60, &random);
    TerrainScope terrain(maker.Load(0, MAP_FOR_BLOAT));
    const auto all = GetTriangles(*terrain.terrain);
    const Rect2f rect = maker.Rect();
    u32 hits = 0;
    for (u32 i = 0; i < 400; ++i) {
        const auto pick = [&](u32 end) {
            // The range is 64 * 96 + 1000, so ends can be up to 500 outside the terrain on each
            // side.
            Coord3f p = {rect.x0 - 500 + random.Unit() * 7144, rect.y0 - 500 + random.Unit() * 7144,
                         -1200 + random.Unit() * 1800};
            // Every fourth line has its ends on vertex columns and another fourth on rows, where a
            // walk from tile to tile has ties to break.
            if (i % 4 == 1) p.x = rect.x0 + 96 * static_cast<f32>(random.Below(65));
            if (i % 4 == 2) p.y = rect.y1 - 96 * static_cast<f32>(random.Below(65));
            // The hills go down to 630 at most, so an end at 900 is below any ground.
            if (end && i % 8 == 3) p.z = 900;
            return p;
        };
        const Coord3f from = pick(0);
        Coord3f to = pick(1);
        if (i % 16 == 5) to.x = from.x, to.y = from.y;     // straight down
        if (i % 16 == 6) to.y = from.y - (to.x - from.x);  // along a diagonal
        // Beyond the end of the line at 1, so it stands for no hit.
        f64 first = 2;
        for (const Triangle & triangle : all) {
            // Distances of the line's ends from the triangle's plane.
            const f64 a = triangle.Z(from.x, from.y) - from.z, b = triangle.Z(to.x, to.y) - to.z;
            // Counts only crossings from above to below the plane. A line that comes up from under
            // the ground does not hit it.
            if (!(a >= 0 && b < 0)) continue;
            // Both distances change evenly along the line: a = 30 and b = -10 cross at 0.75.
            const f64 t = a / (a - b);
            if (triangle.Contains(from.x + t * (to.x - from.x), from.y + t * (to.y - from.y), 1e-5))
                first = std::min(first, t);
        }
        f32 fraction;
        const bool isHit = TrnQuerySegment(terrain, from, to, &fraction);
        ASSERT_EQ(isHit, first <= 1) << i << " " << first;
        if (isHit) ASSERT_NEAR(fraction, first, 2e-4) << i;
        hits += isHit;
    }
    // Makes sure that the loop has compared many real hits and not mostly misses.
    EXPECT_GT(hits, 100u);

    f32 length = 100000;
    // With 64 x 64 tiles the origin is the middle vertex, and the ray starts 20000 above it.
    const Coord3f above = {0, 0, -20000 + static_cast<f32>(FindAltitude(all, 0, 0))};
    EXPECT_TRUE(TrnQueryRay(terrain, above, {0, 0, 1}, &length));
    EXPECT_NEAR(length, 20000, 1);
    length = 100;
    EXPECT_FALSE(TrnQueryRay(terrain, above, {0, 0, 1}, &length));
    // A ray that ends too early leaves the length as it was.
    EXPECT_EQ(length, 100);
}

TEST(TrnGrid, RectanglesSnapToVertices) {
    TerrainMaker maker({64, 32});
    // The height names its vertex: column 33 in row 31 has -3133.
    maker.SetHeights([](u32 x, u32 y) { return -static_cast<f32>(x + 100 * y); });
    maker.data.tileTypes.At(5, 7) = 2;
    TerrainScope terrain(maker.Load(0, MAP_FOR_BLOAT));
    const Rect2f rect = maker.Rect();
    const auto toWorld = [&](f32 x, f32 y) { return Coord2f{rect.x0 + x, rect.y1 - y}; };

    Coord2u vertex;
    // Positions round to the nearest vertex, 96 apart. 47 outside still belongs to column 0, while
    // 49 is past the half tile and fails.
    EXPECT_TRUE(TrnWorldToVertex(terrain, toWorld(-47, 96 * 7), &vertex));
    EXPECT_EQ(vertex, (Coord2u{0, 7}));
    EXPECT_FALSE(TrnWorldToVertex(terrain, toWorld(-49, 0), &vertex));
    EXPECT_EQ(TrnTileKindAt(terrain, {5, 7}), 0x40u);

    GrRectu cells;
    Coord2u centre, size;
    // The corners are near columns 9.7 and 13.7 and rows 9.2 and 5.2, which round to 10, 14, 9 and
    // 5. The upper bounds of the cells are exclusive, hence 15 and 10.
    const auto a = toWorld(96 * 10 - 30, 96 * 9 + 20), b = toWorld(96 * 14 - 30, 96 * 5 + 20);
    EXPECT_TRUE(TrnQueryVertexRect(terrain, {a.x, a.y, b.x, b.y}, 1, &cells, &centre, &size));
    EXPECT_EQ(cells, (GrRectu{10, 5, 15, 10}));
    EXPECT_EQ(centre, (Coord2u{12, 7}));
    EXPECT_EQ(size, (Coord2u{5, 5}));
    EXPECT_TRUE(TrnQueryVertexRect(terrain, {a.x, a.y, b.x, b.y}, 4, &cells, nullptr, nullptr));
    // With a step of 4, lower bounds go down and upper ones up to a multiple: 10 to 8, 5 to 4, 15
    // to 16 and 10 to 12.
    EXPECT_EQ(cells, (GrRectu{8, 4, 16, 12}));
    EXPECT_FALSE(
        TrnQueryVertexRect(terrain, {rect.x1 + 500, 0, rect.x1 + 900, 100}, 1, &cells, nullptr, nullptr));

    auto height = TrnHeights(terrain, {30, 31, 34, 33});
    // The iterator goes through columns 30 to 33 of row 31, then of row 32. That is the extra last
    // row, which repeats row 31, so both expect 3100.
    for (u32 i = 0; i < 8; ++i, ++height)
        EXPECT_NEAR(*height, -static_cast<f32>(30 + i % 4 + 3100), 4.5f) << i;
    TArray<f32> raster;
    TrnCopyHeights(terrain, &raster);
    // The raster has 64 values per row, one per tile, without the extra vertex column.
    EXPECT_EQ(raster[31 * 64 + 33], terrain->data.heights.At(33, 31));
}
