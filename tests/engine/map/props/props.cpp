// Props during conversion and loading: transforms, obstacles and walkable surfaces.
#include "propmaker.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

enum : u32 {
    FILE_CRATE = 700,
    FILE_DECK,
    FILE_ABSENT,
};

class PropsTest : public ModelTest {
protected:
    PropsTest() {
        Figure crate = MakeEmptyFigure();
        for (const Coord3f & position :
             {Coord3f{10, 0, 0}, {10, 10, 0}, {0, 10.5f, 0}, {-10, 10, 0}, {-10, -10, 0}})
            crate.file.outline.Add({0, 0, 0, 0, position});
        crate.file.outline.Add({0, MDL_OUTLINE_LOOP_END, 0, 0, {10, 0, 0}});
        crate.file.radii.Add({7, 3});
        crate.file.radii.Add({0, 14});
        crate.file.radii.Add({9, 99});
        ModelFiles::Write(FILE_CRATE, crate.Bytes());

        Figure deck = MakeEmptyFigure();  // a walkable surface with a portal from the ground
        deck.file.outline.Add({0, 0, 1, 1, {-5, 0, 0}});
        deck.file.outline.Add({0, MDL_OUTLINE_LOOP_END, 0, 0, {5, 0, 0}});
        deck.file.outline.Add({2, 0, 1, 0, {-5, 0, 0}});
        deck.file.outline.Add({2, 0, 0, 0, {5, 0, -4}});
        // The same position after rounding.
        deck.file.outline.Add({2, MDL_OUTLINE_LOOP_END, 0, 0, {5.2f, 0, -4}});
        ModelFiles::Write(FILE_DECK, deck.Bytes());
    }
    ~PropsTest() override {
        if (props) PropsDestroy(props);
    }
    void Load(const PropMaker & maker, std::initializer_list<u32> files) {
        const MapFileNames names = MakeMapNames(files);
        bloated = Bloat(maker.WriteStripped(), names);
        ASSERT_TRUE(bloated.isGood);
        props = PropsImport(MAP_RECT, MakeReader(bloated.bytes), names, MAP_FOR_BLOAT);
        ASSERT_TRUE(props);
        PropsGetPathData(props, &outlines, &portals);
        PropsGetPlacements(props, &placements);
    }
    std::vector<u16> GetPolygonOwners() const {
        u32 count;
        const u16 * owners = PropsGetPolygonOwners(props, &count);
        return {owners, owners + count};
    }

    BloatedProps bloated;
    PropsLayer * props = nullptr;
    TArray<PathPoint> outlines;
    TArray<Coord2f> portals;
    TArray<PropPlacement> placements;
};

TEST_F(PropsTest, OutlinesFollowThePropTransforms) {
    PropMaker maker;
    maker.props = {{0, {100.4f, 50.6f, -20}},
                   {0, {500, 0, 0}, {0, 0, 64}},  // facing east
                   {0, {0, 0, 0}, {}, 127, PROP_FLAG_NO_COLLISION, {{-3, 5}, {3, 5}, {-3, 5}}}};
    maker.ids = {{40, 2}, {12, 0}};
    Load(maker, {FILE_CRATE});
    ASSERT_EQ(outlines.Count(), 5u + 5u + 3u) << "one point lay on a straight edge";
    EXPECT_EQ(outlines[0].x, 110);
    EXPECT_EQ(outlines[0].y, 51);
    EXPECT_EQ(outlines[0].z, -20);
    EXPECT_EQ(outlines[4].flags, PATH_POINT_LOOP_END);
    EXPECT_EQ(outlines[5].x, 500) << "its right is south";
    EXPECT_EQ(outlines[5].y, -10);
    EXPECT_EQ(outlines[12].y, 5);
    EXPECT_EQ(outlines[12].flags, PATH_POINT_LOOP_END);
    EXPECT_THAT(GetPolygonOwners(), ElementsAre(0));

    ASSERT_EQ(placements.Count(), 3u);
    EXPECT_NEAR(placements[1].forward.x, 1, 1e-5f);
    EXPECT_EQ(placements[0].file, placements[1].file);
    EXPECT_EQ(placements[0].id, 12u);
    EXPECT_EQ(placements[1].id, PROP_NONE);
    EXPECT_EQ(PropsFindById(props, 40), 2u);
    EXPECT_EQ(PropsFindById(props, 41), PROP_NONE);
}

TEST_F(PropsTest, PlanesAreNumberedAcrossAllProps) {
    PropMaker maker;
    maker.props = {{0, {0, 0, 0}}, {1, {50, 0, 0}}, {0, {100, 0, -8}}};
    Load(maker, {FILE_DECK, FILE_CRATE});
    EXPECT_THAT(GetPolygonOwners(), ElementsAre(0, 0, 0, 2, 2));
    ASSERT_EQ(outlines.Count(), 2u + 5u + 2u + 2u + 2u) << "the ground's first";
    const PathPoint & second = outlines[7];
    EXPECT_EQ(second.flags, PATH_POINT_PORTAL);
    EXPECT_EQ(second.portal, 2);
    EXPECT_EQ(second.farPlane, 3);
    EXPECT_EQ(second.x, 95);
    EXPECT_EQ(outlines[11].plane, 4u);
    EXPECT_EQ(outlines[11].portal, 2);
    EXPECT_EQ(outlines[12].flags, PATH_POINT_LOOP_END) << "the loop still ends";
    ASSERT_EQ(portals.Count(), 4u);
    EXPECT_EQ(portals[2].x, 95);
    EXPECT_EQ(portals[3].x, 105);
}

TEST_F(PropsTest, MissingModelIsLoggedOnce) {
    LogCapture log;
    PropMaker maker;
    maker.props = {{0, {0, 0, 0}}, {0, {9, 9, 0}}, {1, {50, 0, 0}}};
    Load(maker, {FILE_ABSENT, FILE_CRATE});
    const std::string lines = log.Take(), line = "Prop FileExists: 000002be";
    EXPECT_THAT(lines, HasSubstr(line));
    EXPECT_EQ(lines.find(line), lines.rfind(line));
    EXPECT_EQ(outlines.Count(), 5u);
}

TEST_F(PropsTest, DamagedFilesAreRejected) {
    PropMaker maker;
    maker.props = {{0, {1, 2, 3}, {64, 0, 0}, 128, 0, {{1, 1}}}};
    maker.ids = {{3, 0}};
    const MapFileNames names = MakeMapNames({FILE_CRATE});
    const std::vector<u8> stripped = maker.WriteStripped();
    const BloatedProps complete = Bloat(stripped, names);
    ASSERT_TRUE(complete.isGood);
    for (usize bytes = 0; bytes < stripped.size(); ++bytes)
        EXPECT_FALSE(Bloat({stripped.begin(), stripped.begin() + static_cast<i64>(bytes)}, names).isGood)
            << bytes;
    for (u32 bytes = 0; bytes < complete.bytes.size(); ++bytes)
        EXPECT_FALSE(PropsImport(MAP_RECT, MsReader(complete.bytes.data(), bytes), names, MAP_FOR_VIEW))
            << bytes;
    EXPECT_FALSE(Bloat(stripped, {}).isGood) << "a file that nobody names";
    EXPECT_FALSE(PropsImport(MAP_RECT, MakeReader(complete.bytes), {}, MAP_FOR_VIEW));
    maker.ids = {{3, 1}};
    EXPECT_FALSE(
        PropsImport(MAP_RECT, MakeReader(Bloat(maker.WriteStripped(), names).bytes), names, MAP_FOR_VIEW))
        << "an id without a thing";
    const f32 scale = MemLoad<f32>(complete.bytes.data() + 5 + 5 + 2 + 38);
    EXPECT_EQ(scale, 1.00390625f);
    const Coord3f forward = MemLoad<Coord3f>(complete.bytes.data() + 5 + 5 + 2 + 26);
    EXPECT_NEAR(forward.z, -1, 1e-5f);
}

FUZZ_TARGET(PropsImport) {
    const MapFileNames names = MakeMapNames({FILE_ABSENT});
    static const std::vector<u8> s_file = [&] {
        const ModelFiles files;
        PropMaker maker;
        maker.props = {{0, {1, 2, 3}, {64, 0, 0}, 128, 0, {{1, 1}}}, {0, {99, 2, 3}}};
        maker.ids = {{3, 0}, {4, 1}};
        return Bloat(maker.WriteStripped(), names).bytes;
    }();
    std::vector<u8> file = s_file;
    for (MsReader patches(data, static_cast<u32>(bytes)); patches.RemainingBytes() >= 3;) {
        const u32 offset = patches.Get<u16>();
        file[offset % file.size()] = patches.Get<u8>();
    }
    PropsLayer * props = PropsImport(MAP_RECT, MakeReader(file), names, MAP_FOR_BLOAT);
    if (!props) return;
    PropsFindById(props, 3);
    PropsUpdate(props, {0, 0, -50}, {0, 100, 0}, 18000);
    PropsDestroy(props);
}
