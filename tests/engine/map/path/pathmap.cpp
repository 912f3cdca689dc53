/*
 * Makes random walls with a start point, turns them into a path file and loads it, and works out
 * the reachable area a second time with GEOS as a reference for tests. The random constructor
 * fills the walls and the start, and already needs the GEOS area to reject starts too close to a
 * wall. Loading first runs the conversion in memory and then parses its bytes with the same
 * rectangle and flags. The reference takes the same rectangle, walls and starts, so both sides
 * describe one map.
 */
#include "pathmap.h"
#include <cmath>

static Outline MakeRandomWall(TestRandom * random, u32 scene) {
    // On coarse grids, walls often share corners and edges.
    const i32 grid = scene % 3 == 0 ? 96 : scene % 3 == 1 ? 8 : 1;
    // Division truncates towards zero: on grid 96, -500 becomes -480, and everything from -95 to
    // 95 becomes 0.
    const auto randomCoordinate = [&](i32 range) {
        return (static_cast<i32>(random->Below(static_cast<u32>(range))) - range / 2) / grid * grid;
    };
    const Coord2i centre = {randomCoordinate(2800), randomCoordinate(2800)};
    Outline wall;
    if (random->OneIn(2)) {
        // The rounded size can be 0, so one grid step is added to keep the box from collapsing.
        const i32 w = std::abs(randomCoordinate(900)) + grid, h = std::abs(randomCoordinate(900)) + grid;
        wall = {{0, 0}, {w, 0}, {w, h}, {0, h}};
    } else {
        // Corners go round at equal angles, each with its own radius. Rounding can merge them: on
        // grid 96, radius 100 at 60 degrees gives (50, 86), which lands on (0, 0).
        const u32 corners = 3 + random->Below(5);
        for (u32 i = 0; i < corners; ++i) {
            const f64 angle = 6.283185 * i / corners, radius = 100 + random->Below(500);
            wall.push_back({static_cast<i32>(radius * std::cos(angle)) / grid * grid,
                            static_cast<i32>(radius * std::sin(angle)) / grid * grid});
        }
    }
    // The centre is a multiple of the grid too, so shifted corners stay on it and can coincide
    // with those of other walls.
    for (Coord2i & each : wall) each = {each.x + centre.x, each.y + centre.y};
    wall.push_back(wall[0]);
    return wall;
}

PathMapMaker::PathMapMaker(u32 scene, TestRandom * random, u32 side) : PathMapMaker({side, side}) {
    const u32 wallCount = 1 + random->Below(14);
    for (u32 i = 0; i < wallCount; ++i) walls.push_back(MakeRandomWall(random, scene));
    // Needs the finished walls. A start on a wall lies in no face, which leaves area and border
    // empty; GEOS then reports distance 0 and the loop draws again.
    do
        starts = {{4 * static_cast<f32>(random->Below(640)) - 1300,
                   4 * static_cast<f32>(random->Below(640)) - 1300}};
    while (GeosArea(ground.Rect(), walls, starts).DistanceToBorder(starts[0]) < 1);  // or on a wall
}

bool PathMapMaker::Bloat(TArray<u8> * file) const {
    TArray<u8> drawn, stripped;
    u32 pointCount = 0;
    // Sizes include the repeated first point: a box counts as 5. The casts below limit the total
    // to 65535 points and a single wall to 255.
    for (const Outline & wall : walls) pointCount += static_cast<u32>(wall.size());
    MsWrite(&drawn, 0xFA9A8550);
    MsWrite(&drawn, u8{0});
    MsWrite(&drawn, static_cast<u16>(walls.size()));
    MsWrite(&drawn, static_cast<u16>(pointCount));
    for (const Outline & wall : walls) {
        MsWrite(&drawn, static_cast<u8>(wall.size()));
        for (const Coord2i & corner : wall) {
            MsWrite(&drawn, corner);
            MsWrite(&drawn, u8{0});
        }
    }
    MsWrite(&stripped, PATH_FILE_MAGIC);
    MsWrite(&stripped, static_cast<u8>(PATH_FILE_VERSION));
    MsWrite(&stripped, u32{1});
    MsTagWrite(&stripped, PATH_CHUNK_STARTS);
    MsWrite(&stripped, static_cast<u16>(starts.size()));
    for (const Coord2f & start : starts) MsWrite(&stripped, start);
    MsTagWrite(&stripped, PATH_CHUNK_STATUS);
    MsWrite(&stripped, checksum);
    MsWrite(&stripped, u8{0});
    MsTagWrite(&stripped, MS_TAG_END);

    MapProgress progress;
    MapBloatState state;
    TerrainScope terrain(ground.Load(0, MAP_FOR_BLOAT));
    state.params = {ground.Rect(), flags, {}};
    state.terrain = terrain;
    state.props = props;
    state.collision = CollisionLoad({drawn.Data(), drawn.Count()});
    // The result is kept in a variable so that the collision is destroyed after a failure as well.
    const bool isGood = PathBloat(state, {stripped.Data(), stripped.Count()}, &progress, file);
    CollisionDestroy(state.collision);
    return isGood;
}

// The caller owns the result; PathScope destroys it and accepts null.
PathState * PathMapMaker::Load() const {
    TArray<u8> file;
    MapProgress progress;
    if (!Bloat(&file)) return nullptr;
    return PathLoad({ground.Rect(), flags, {}}, {file.Data(), file.Count()}, &progress);
}

f64 PathArea(const PathState & path) {
    f64 area = 0;
    for (const PathTrapezoid & t : path.trapezoids)
        area += (f64{t.topRight} - t.topLeft + t.bottomRight - t.bottomLeft) / 2 * (f64{t.top} - t.bottom);
    // Mean width times height: a top edge of 10, a bottom edge of 20 and height 5 give 75. The
    // casts make the subtractions run in double precision.
    return area;
}

static GEOSGeometry * Line(const std::vector<Coord2f> & points) {
    GEOSCoordSequence * sequence = GEOSCoordSeq_create(static_cast<u32>(points.size()), 2);
    for (u32 i = 0; i < points.size(); ++i) GEOSCoordSeq_setXY(sequence, i, points[i].x, points[i].y);
    // The line string takes over the sequence, so only the returned geometry has to be destroyed.
    return GEOSGeom_createLineString(sequence);
}
static GEOSGeometry * Point(const Coord2f & point) { return GEOSGeom_createPointFromXY(point.x, point.y); }

GeosArea::GeosArea(const Rect2f & rect, const std::vector<Outline> & walls,
                   const std::vector<Coord2f> & starts) {
    static const bool s_isReady = (initGEOS(nullptr, nullptr), true);
    (void)s_isReady;
    std::vector<GEOSGeometry *> lines = {Line({{rect.x0, rect.y0},
                                               {rect.x1, rect.y0},
                                               {rect.x1, rect.y1},
                                               {rect.x0, rect.y1},
                                               {rect.x0, rect.y0}})};
    for (const Outline & wall : walls) {
        std::vector<Coord2f> points;
        for (const Coord2i & each : wall)
            points.push_back({static_cast<f32>(each.x), static_cast<f32>(each.y)});
        lines.push_back(Line(points));
    }
    // The collection takes over the lines, so destroying it frees them too.
    GEOSGeometry * all =
        GEOSGeom_createCollection(GEOS_MULTILINESTRING, lines.data(), static_cast<u32>(lines.size()));
    // The union splits lines where they cross and merges shared pieces. Polygonizing needs this,
    // as it only joins lines at their ends.
    GEOSGeometry * noded = GEOSUnaryUnion(all);
    GEOSGeometry * faces = GEOSPolygonize(&noded, 1);
    m_area = GEOSGeom_createEmptyPolygon();
    for (i32 i = 0; i < GEOSGetNumGeometries(faces); ++i) {
        for (const Coord2f & start : starts) {
            GEOSGeometry * point = Point(start);
            if (GEOSContains(GEOSGetGeometryN(faces, i), point)) {
                // The union is a new geometry, so the old area is freed once it has been read. A
                // second start in the same face changes nothing.
                GEOSGeometry * more = GEOSUnion(m_area, GEOSGetGeometryN(faces, i));
                GEOSGeom_destroy(m_area);
                m_area = more;
            }
            GEOSGeom_destroy(point);
        }
    }
    m_border = GEOSIntersection(noded, m_area);  // also where two of the faces meet
    m_wide = GEOSBuffer(m_area, 0.1, 4);
    for (GEOSGeometry * each : {all, noded, faces}) GEOSGeom_destroy(each);
}

GeosArea::~GeosArea() {
    for (GEOSGeometry * each : {m_area, m_border, m_wide}) GEOSGeom_destroy(each);
}

f64 GeosArea::Area() const {
    f64 area;
    GEOSArea(m_area, &area);
    return area;
}

bool GeosArea::Contains(const Coord2f & point) const {
    GEOSGeometry * each = Point(point);
    const bool isInside = GEOSContains(m_area, each);
    GEOSGeom_destroy(each);
    return isInside;
}

// Also positive outside the area, so it does not tell on which side a point is.
f64 GeosArea::DistanceToBorder(const Coord2f & point) const {
    f64 distance;
    GEOSGeometry * each = Point(point);
    GEOSDistance(m_border, each, &distance);
    GEOSGeom_destroy(each);
    return distance;
}

bool GeosArea::Allows(const Coord2f & from, const Coord2f & to) const {
    // Two equal points make no valid line, so a step of length 0 is tested as a point.
    GEOSGeometry * line = from == to ? Point(from) : Line({from, to});
    const bool isFree = GEOSCovers(m_wide, line);
    GEOSGeom_destroy(line);
    return isFree;
}
