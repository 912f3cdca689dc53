// A river with a bridge: planes, and the portals between them.
#include "engine/map/props/props.h"
#include "pathmap.h"
#include <cmath>

// Replaces the props layer, and returns outlines like those of models.
static std::vector<PathPoint> s_outlines;
// Indexed by plane: Load stores {0, BRIDGE}, so the entry at DECK names the bridge.
static std::vector<u16> s_owners;

// Each portal point adds the two ends of the edge that starts there, so portals come in the order
// of their points. Reading i + 1 is possible because Add closes each loop with another point,
// which is not a portal itself.
void PropsGetPathData(const PropsLayer *, TArray<PathPoint> * outlines, TArray<Coord2f> * portals) {
    for (u32 i = 0; i < s_outlines.size(); ++i) {
        outlines->Add(s_outlines[i]);
        if (!(s_outlines[i].flags & PATH_POINT_PORTAL)) continue;
        portals->Add({s_outlines[i].x, s_outlines[i].y});
        portals->Add({s_outlines[i + 1].x, s_outlines[i + 1].y});
    }
}
const u16 * PropsGetPolygonOwners(const PropsLayer *, u32 * count) {
    *count = static_cast<u32>(s_owners.size());
    return s_owners.data();
}

namespace {
constexpr u32 DECK = 1;
constexpr u32 BRIDGE = 7;  // index of the prop

// Coordinates are given in the river's own frame, with the water along x and the bridge along y,
// and turned by the angle only when stored or queried. One layout thus serves all directions.
struct River {
    f32 angle;

    // Turns counterclockwise about the origin: at 90 degrees, (0, 300) becomes (-300, 0).
    Coord2f At(f32 x, f32 y) const {
        return {x * std::cos(angle) - y * std::sin(angle), x * std::sin(angle) + y * std::cos(angle)};
    }
    MapPos MapPosAt(f32 x, f32 y) const { return {At(x, y).x, At(x, y).y}; }
    // The edge that starts at corner `portalAt` is a portal to another plane.
    void Add(u32 plane, const std::vector<Coord2f> & corners, i32 portalAt, u16 number, u16 farPlane) const {
        // Runs one step past the last corner to repeat the first, which then gets the loop end
        // flag. With portalAt -1 no edge is a portal.
        for (u32 i = 0; i <= corners.size(); ++i) {
            const Coord2f corner = At(corners[i % corners.size()].x, corners[i % corners.size()].y);
            const bool isPortal = static_cast<i32>(i) == portalAt;
            s_outlines.push_back({corner.x, corner.y, 0, plane, isPortal ? PATH_POINT_PORTAL : 0,
                                  isPortal ? number : u16{0}, isPortal ? farPlane : u16{0}});
        }
        s_outlines.back().flags = PATH_POINT_LOOP_END;
    }
    PathState * Load() const {
        s_outlines.clear();
        s_owners = {0, BRIDGE};
        // Water fills y from -200 to 200, and a small block stands on each bank from 250 to 300.
        // The deck spans -300 to 300, so its ends coincide with the outer edges of the blocks.
        // Portals with the same number, 1 or 2, lie on the same edge.
        Add(0, {{-5000, -200}, {5000, -200}, {5000, 200}, {-5000, 200}}, -1, 0, 0);
        Add(0, {{-60, -300}, {60, -300}, {60, -250}, {-60, -250}}, 0, 1, DECK);
        Add(0, {{-60, 250}, {60, 250}, {60, 300}, {-60, 300}}, 2, 2, DECK);
        Add(DECK, {{-60, -300}, {60, -300}, {60, 300}, {-60, 300}}, 0, 1, 0);
        // Add marks one portal per outline, so the deck's second is set by hand. Of its five
        // points, the third from the end is corner (60, 300), where the far edge starts. This must
        // precede the next push, which would shift the index.
        s_outlines[s_outlines.size() - 3].flags = PATH_POINT_PORTAL;
        s_outlines[s_outlines.size() - 3].portal = 2;
        s_outlines.push_back({0, 0, 0, DECK, PATH_POINT_START, 0, 0});
        PathMapMaker maker;
        static u8 s_something;
        maker.props = reinterpret_cast<PropsLayer *>(&s_something);  // never dereferenced
        // One start on each bank, since the water separates them.
        maker.starts = {{At(400, -1000).x, At(400, -1000).y}, {At(400, 1000).x, At(400, 1000).y}};
        return maker.Load();
    }
};
}  // namespace

TEST(PathPlanes, PathsCrossABridgeWhileItsPlaneIsEnabled) {
    for (const f32 degrees : {0.0f, 90.0f, 30.0f, 180.0f, -45.0f}) {
        SCOPED_TRACE(degrees);
        const River river = {degrees * 3.14159265f / 180};
        PathScope path(river.Load());
        ASSERT_TRUE(path.path);
        u32 prop, layer, count;
        EXPECT_EQ(PathFindPropMap(path, BRIDGE, 0), DECK);
        EXPECT_EQ(PathFindPropMap(path, BRIDGE, 1), 0u);
        EXPECT_TRUE(PathGetProp(path, DECK, &prop, &layer) && prop == BRIDGE && layer == 0);
        EXPECT_FALSE(PathGetProp(path, 0, &prop, &layer));

        TestRandom random;
        for (u32 i = 0; i < 60; ++i) {
            MapPos points[32];
            // Alternates the bank, so the bridge is crossed in both directions.
            const f32 side = i % 2 ? 1 : -1;
            const f32 x0 = 1500 * random.Unit() - 750, x1 = 1500 * random.Unit() - 750;
            const bool isInLine = i % 3 == 0;  // with the deck's end
            const MapPos from = river.MapPosAt(x0, side * (isInLine ? 300 : 350 + 900 * random.Unit()));
            const MapPos to = river.MapPosAt(x1, -side * (350 + 900 * random.Unit()));
            PathQueryPath(path, from, to, 1e6f, 32, &count, points);
            ASSERT_GE(count, 3u);
            EXPECT_TRUE(points[count - 1].x == to.x && points[count - 1].y == to.y &&
                        points[count - 1].plane == 0);
            f32 length = 0;
            u32 onDeck = 0;
            for (u32 n = 0; n < count; ++n) {
                // The result does not contain the starting point, so the first piece is measured
                // from there.
                const MapPos & previousPoint = n ? points[n - 1] : from;
                length += std::hypot(points[n].x - previousPoint.x, points[n].y - previousPoint.y);
                onDeck += points[n].plane == DECK;
            }
            EXPECT_GE(onDeck, 1u);
            const Coord2f near = river.At(0, side * 300), far = river.At(0, -side * 300);
            // Allows 5% over the way through the middle of both deck ends: from y = 800 to y =
            // -800 that is 500 + 600 + 500 = 1600, so at most 1680.
            EXPECT_LE(length, 1.05f * (std::hypot(from.x - near.x, from.y - near.y) + 600 +
                                       std::hypot(to.x - far.x, to.y - far.y)))
                << "longer than over the middle of the bridge";

            // Directly across the deck, from bank to bank, also at a slight angle.
            const f32 aslant = 0.1f * random.Unit() - 0.05f;
            // With Unit between 0 and 1, the walk starts up to 25 off the middle and drifts up to
            // 0.05 * 700 = 35 before the far end. That stays within the deck's half width of 60.
            const Coord2f ahead = river.At(aslant, -side);
            const f32 scale = 1 / std::hypot(ahead.x, ahead.y);
            // From 400 before the middle, 850 units end near 449 behind it, past the deck's end at
            // 300. Using i % 4 tries both wall modes from both banks.
            PathQueryDir(path, river.MapPosAt(50 * random.Unit() - 25, side * 400),
                         {ahead.x * scale, ahead.y * scale}, 850,
                         i % 4 < 2 ? MAP_STOP_AT_WALL : MAP_SLIDE_ALONG_WALLS, 32, &count, points);
            ASSERT_GE(count, 3u);
            EXPECT_EQ(points[0].plane, DECK);
            EXPECT_EQ(points[count - 1].plane, 0u);
        }
        const MapPos from = river.MapPosAt(0, -500), to = river.MapPosAt(0, 500);
        MapPos points[32];
        PathSetPlaneEnabled(path, DECK, false);
        PathQueryPath(path, from, to, 1e6f, 32, &count, points);
        ASSERT_EQ(count, 1u) << "one goes as far as the bridge";
        // The way ends at the block on the near bank: from y = -500 to -300 is 200.
        EXPECT_NEAR(std::hypot(points[0].x - from.x, points[0].y - from.y), 200, 1);
        PathSetPlaneEnabled(path, DECK, true);
        PathQueryPath(path, from, to, 1e6f, 32, &count, points);
        EXPECT_GE(count, 3u);
    }
}
