// The drawn mesh has no cracks, however the camera moves and however small the budget is, and mesh queries match it.
#include "../../model/files.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/view/grtrans.h"
#include "ground.h"
#include <cmath>
#include <map>

// Replaces the map's visibility grid. By default, everything is visible.
static Coord2i s_firstChunk = {};
static std::vector<u32> s_visible(MAP_VIS_CHUNKS, ~0u);
const u32 * MapVisGetBits(MapView, u32, const u32 **) { return s_visible.data(); }
Coord2i MapVisGetFirstChunk() { return s_firstChunk; }

namespace {
using Corner = std::pair<u32, u32>;
using Edge = std::pair<Corner, Corner>;

// Each edge must belong to two triangles, except at the border of the drawn terrain.
void ExpectNoCracks(const TerrainRecord & terrain) {
    const Coord2u chunks = terrain.data.Chunks();
    const auto isDrawn = [&](u32 x, u32 y) {
        return x < chunks.x && y < chunks.y && terrain.view->FindChunk(x, y) &&
               terrain.view->FindChunk(x, y)->model;
    };
    std::map<Edge, u32> edges;
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        const u32 chunkX = i % chunks.x, chunkY = i / chunks.x;
        if (!isDrawn(chunkX, chunkY)) continue;
        const auto toTerrainCorner = [&](const TrnCornerCoord & corner) {
            return Corner{chunkX * 32 + corner.x, chunkY * 32 + corner.y};
        };
        TrnVisitTriangles(
            terrain.view->FindChunk(chunkX, chunkY)->mesh, [](u32, u32, u32) { return true; },
            [&](const TrnCornerCoord & a, const TrnCornerCoord & b, const TrnCornerCoord & c) {
                const Corner p[] = {toTerrainCorner(a), toTerrainCorner(b), toTerrainCorner(c)};
                for (u32 n = 0; n < 3; ++n) ++edges[std::minmax(p[n], p[(n + 1) % 3])];
            });
    }
    for (const auto & [edge, count] : edges) {
        const auto & [a, b] = edge;
        // The outermost edges must be on chunk borders.
        bool isOpen = false;
        if (a.first == b.first && a.first % 32 == 0)
            isOpen = !isDrawn(a.first / 32, std::min(a.second, b.second) / 32) ||
                     !isDrawn(a.first / 32 - 1, std::min(a.second, b.second) / 32);
        if (a.second == b.second && a.second % 32 == 0)
            isOpen = !isDrawn(std::min(a.first, b.first) / 32, a.second / 32) ||
                     !isDrawn(std::min(a.first, b.first) / 32, a.second / 32 - 1);
        ASSERT_EQ(count, isOpen ? 1u : 2u)
            << a.first << "," << a.second << " to " << b.first << "," << b.second;
    }
}
}  // namespace

class TrnViewTest : public ModelTest {
protected:
    TrnViewTest() {
        TestRandom random;
        TerrainMaker maker({256, 192});
        maker.SetRoughHills(30, &random);
        for (u32 i = 0; i < 256 * 192; ++i)
            maker.data.tileTypes.At(i % 256, i / 256) = static_cast<u8>(i / 977 % 4);
        maker.data.viewDistance = 3 * MAP_CHUNK_SIZE;
        terrain = maker.Load(0, MAP_FOR_VIEW);
    }
    ~TrnViewTest() override { TrnDestroy(terrain); }

    TerrainRecord * terrain;
};

TEST_F(TrnViewTest, HasNoCracks) {
    TestRandom random;
    Coord3f eye = {0, 0, -900};
    f32 angle = 0;
    u32 changes = 0;
    TrnUpdate(terrain, eye, true);
    ExpectNoCracks(*terrain);
    for (u32 i = 0; i < terrain->data.Chunks().x * terrain->data.Chunks().y; ++i) {
        const TrnChunk * chunk = terrain->view->FindChunk(i % 8, i / 8);
        EXPECT_TRUE(!chunk || chunk->model) << "the first picture lacks a chunk";
    }
    for (u32 frame = 0; frame < 400; ++frame) {
        angle += 0.1f * (random.Unit() - 0.5f);
        eye.x += 90 * std::cos(angle);
        eye.y += 90 * std::sin(angle);
        if (random.OneIn(150))
            eye = {random.Unit() * 30000 - 15000, random.Unit() * 25000 - 12000, -300 - random.Unit() * 3000};
        if (random.OneIn(200)) {
            TrnPrefSet(MAP_PREF_TEX_QUALITY, random.Below(5));
            if (random.OneIn(2)) TrnApplyPrefs(terrain);
        }
        g_trnSettings.budget = static_cast<i32>(1000 + random.Below(9000));
        if (!TrnUpdate(terrain, eye, !random.OneIn(5))) continue;
        ++changes;
        ASSERT_NO_FATAL_FAILURE(ExpectNoCracks(*terrain)) << frame;
    }
    EXPECT_GT(changes, 5u);
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 2);
    TrnSetBudget(MAP_BUDGET_NORMAL);
}

TEST_F(TrnViewTest, CompletesAfterQualityChangeDuringUpdate) {
    const auto setTextureQuality = [&](u32 quality) {
        TrnPrefSet(MAP_PREF_TEX_QUALITY, quality);
        TrnApplyPrefs(terrain);
    };
    TrnUpdate(terrain, {1436, 0, -500}, true);
    setTextureQuality(1);
    TrnUpdate(terrain, {1636, 0, -500}, true);  // starts an update that needs several frames
    setTextureQuality(2);
    for (const u32 y : {2, 3}) EXPECT_TRUE(terrain->view->FindChunk(4, y)->model) << y;
}

TEST_F(TrnViewTest, MeshQueriesMatchTheDrawnTriangles) {
    TrnSetDetailFactor(4);  // draws the whole terrain
    TrnUpdate(terrain, {-8000, 6000, -500}, true);
    const Circle2f ring = {{3000, -2000}, 70};
    HGrGeoset geoset = nullptr;
    u32 key = 0;
    EXPECT_TRUE(TrnQueryGeometryCircle(terrain, ring, &geoset, &key));
    const HGrGeoset first = geoset;
    EXPECT_FALSE(TrnQueryGeometryCircle(terrain, ring, &geoset, &key)) << "nothing has moved";
    EXPECT_EQ(geoset, first);
    ASSERT_TRUE(geoset);
    // A vertical ray through each position of the ring must hit the geometry at the mesh's height.
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    for (u32 i = 0; i < 12; ++i) {
        const f32 angle = static_cast<f32>(i) * 0.5f;
        const Coord2f point = {ring.centre.x + 60 * std::cos(angle), ring.centre.y + 60 * std::sin(angle)};
        f32 z, distance = 20000;
        ASSERT_TRUE(TrnQueryMeshAltitude(terrain, {point, 0}, &z));
        EXPECT_TRUE(GrGeosetIntersectCone(geoset, {point.x, point.y, -10000}, {0, 0, 1}, 0, &distance));
        EXPECT_NEAR(distance - 10000, z, 3);
    }
    // A quality change rebuilds the mesh immediately: the next update must report it, but only if the mesh differs.
    constexpr Coord3f EYE = {-8000, 6000, -500};
    const auto isNewAt = [&](u32 quality) {
        TrnPrefSet(MAP_PREF_TEX_QUALITY, quality);
        TrnApplyPrefs(terrain);
        return TrnUpdate(terrain, EYE, true);
    };
    while (TrnUpdate(terrain, EYE, true)) {
    }
    EXPECT_TRUE(isNewAt(1));
    EXPECT_TRUE(isNewAt(2));
    EXPECT_FALSE(isNewAt(3));
    EXPECT_FALSE(isNewAt(2));

    EXPECT_TRUE(
        TrnQueryGeometryQuad(terrain, {{3000, 0}, {3100, 0}, {3100, 100}, {3000, 100}}, &geoset, &key));
    EXPECT_TRUE(TrnQueryGeometryCircle(terrain, {{1e9f, 0}, 10}, &geoset, &key)) << "beside the map";
    EXPECT_FALSE(geoset);

    TArray<Coord3f> line;
    EXPECT_TRUE(TrnQueryLine(terrain, {-5000, 3000}, {6000, -4100}, &line));
    ASSERT_GT(line.Count(), 10u);
    EXPECT_EQ((Coord2f{line.Top().x, line.Top().y}), (Coord2f{6000, -4100}));
    for (const Coord3f & point : line) {
        f32 z;
        ASSERT_TRUE(TrnQueryMeshAltitude(terrain, {{point.x, point.y}, 0}, &z));
        EXPECT_NEAR(point.z, z, 3);
    }
    line.Clear();
    EXPECT_FALSE(TrnQueryLine(terrain, {1e6f, 0}, {1e6f, 100}, &line));
    EXPECT_EQ(line.Count(), 2u);
    EXPECT_FALSE(TrnQueryLine(terrain, {NAN, 0}, {0, INFINITY}, &line));
    TrnSetDetailFactor(1);
}

TEST_F(TrnViewTest, DrawsOnlyVisibleChunks) {
    TrnUpdate(terrain, {0, 0, -500}, true);
    const auto countModels = [&] {
        TArray<HGrModel> models;
        TrnRender(terrain, MAP_VIEW_NORMAL, &models);
        return models.Count();
    };
    EXPECT_EQ(countModels(), 7u * 6) << "the map ends above and below";
    for (u32 & row : s_visible) row = 0;
    s_firstChunk = {-8, 2};   // the window starts left of the map, and below its first rows
    s_visible[0] = 1u << 12;  // chunk (4, 2)
    s_visible[1] = ~0u;       // row 3
    s_visible[9] = ~0u;       // outside the map
    EXPECT_EQ(countModels(), 1u + 7);
    s_firstChunk = {1000, -1000};
    EXPECT_EQ(countModels(), 0u);
    s_firstChunk = {};
    for (u32 & row : s_visible) row = ~0u;
}

TEST_F(TrnViewTest, FindsPointsInFullShadow) {
    TerrainMaker maker({96, 96});
    TrnShadowBitmap dark;
    maker.SetHeights([](u32, u32) { return -50.0f; });
    MemSet(&dark, 0xFF, sizeof(dark));
    for (u32 i = 0; i < 9; ++i) maker.data.shadows.Add(i == 4 ? dark : TrnShadowBitmap{});
    const TerrainScope ground(maker.Load(0, MAP_FOR_VIEW));
    const Coord2f middle = {1500, 1500},
                  beside = {-1500, 1500};  // chunk (1, 1) is to the right of the origin, and above it
    EXPECT_FALSE(TrnQueryTexelOpaque(ground, middle)) << "nothing is drawn yet";
    TrnUpdate(ground, {1500, 1500, -500}, true);
    EXPECT_TRUE(TrnQueryTexelOpaque(ground, middle));
    EXPECT_FALSE(TrnQueryTexelOpaque(ground, beside));
    EXPECT_FALSE(TrnQueryTexelOpaque(ground, {1e9f, NAN}));
    u32 level = 9;
    const HGrTexture light = TrnGetChunkTexture(ground, {40, 40}, &level);
    ASSERT_TRUE(light);
    EXPECT_EQ(level, 0u);
    HandleClose(light);
}

TEST(TrnMesh, SplitsNearBoxesAndMergesFlatOnes) {
    f32 heights[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE] = {};
    TrnBoxErrors errors;
    TrnMesh mesh;
    const auto countTriangles = [&](f32 distance) {
        const f32 weight = TrnDistanceWeight(distance, 1);
        TrnCalcBoxErrors(heights, &errors);
        TrnSplitByDistance(errors, {weight, weight, weight, weight}, &mesh);
        TArray<u16> indices;
        const u32 vertices = TrnMeshGetIndices(mesh, &indices);
        for (const u16 index : indices) EXPECT_LT(index, vertices);
        return indices.Count() / 3;
    };
    EXPECT_EQ(countTriangles(100), 2u) << "flat ground needs no more, however near";
    for (f32 & height : heights[20]) height = 150;
    EXPECT_GT(countTriangles(4000), 100u) << "a river in it can be seen from afar";
    for (u32 i = 0; i < TRN_VERTICES_PER_CHUNK; ++i)
        heights[i / 33][i % 33] =
            700 * std::sin(static_cast<f32>(i % 33) / 2) * std::cos(static_cast<f32>(i / 33) / 3);
    const u32 near = countTriangles(1000), middle = countTriangles(13000), far = countTriangles(30000);
    EXPECT_GT(near, 1900u);
    EXPECT_LT(middle, near);
    EXPECT_LT(far, middle);
}
