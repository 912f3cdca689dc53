// The triangle strips on which surf is drawn.
#include "engine/map/shore/shore.h"
#include "engine/map/shore/shorestrip.h"
#include "testlib/fuzz.h"
#include "testlib/test.h"

constexpr Rect2f SQUARE = {0, 0, 3072, 3072};
constexpr Coord2u DIMS = {112, 112};  // texels; covers 96 units

static ShoreStrip BuildStrip(const std::vector<Coord2f> & points, bool isLoop = false,
                             const Rect2f & square = SQUARE) {
    ShoreStrip strip;
    ShoreStripBuild({isLoop, 0, 0.5f, 0.1f, points, 0}, square, DIMS, &strip);
    return strip;
}

TEST(ShoreStrip, IsLeftOfTheLine) {
    const ShoreStrip strip = BuildStrip({{100, 100}, {196, 100}});
    ASSERT_EQ(strip.vertices.Count(), 4u);
    ASSERT_EQ(strip.indices.Count(), 6u);
    EXPECT_NEAR(strip.vertices[0].position.y, 196, 0.01f);
    EXPECT_EQ(strip.vertices[1].position.y, 100);
    EXPECT_NEAR(strip.vertices[3].texture.x, 1, 0.01f);
    for (const EnvVertex & vertex : strip.vertices) EXPECT_EQ(vertex.color, 0xFFFFFFu) << "it ends softly";
}

TEST(ShoreStrip, ContinuesInTheNextCell) {
    const std::vector<Coord2f> line = {{2900, 100}, {3000, 100}, {3100, 100}, {3200, 100}};
    const Rect2f next = {3072, 0, 6144, 3072};
    const ShoreStrip left = BuildStrip(line), right = BuildStrip(line, false, next);
    ASSERT_EQ(left.vertices.Count(), 6u);
    ASSERT_EQ(right.vertices.Count(), 4u);
    EXPECT_EQ(left.vertices[5].position, right.vertices[1].position);
    EXPECT_EQ(left.vertices[5].texture.x, right.vertices[1].texture.x) << "no seam";
    EXPECT_EQ(left.vertices[5].color >> 24, 127u);

    const std::vector<Coord2f> pond = {{100, 100}, {200, 100}, {200, 200}, {100, 200}};
    const ShoreStrip ring = BuildStrip(pond, true);
    EXPECT_EQ(ring.indices.Count(), 24u);
    for (u32 i = 1; i < ring.vertices.Count(); i += 2) EXPECT_EQ(ring.vertices[i].color >> 24, 127u);
    EXPECT_TRUE(BuildStrip({{-10, -10}, {-20, -20}}).vertices.IsEmpty());
}

FUZZ_TARGET(ShoreImport) {
    MapFileNames names;
    names.Add(3200110);
    if (ShoreLayer * shore = ShoreImport(SQUARE, {data, static_cast<u32>(bytes)}, names)) ShoreDestroy(shore);
}
