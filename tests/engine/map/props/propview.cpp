// Rendering of props: fading, colours, and models that are loaded late.
#include "../../model/samples.h"
#include "../maptest.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/map/mapint.h"
#include "propmaker.h"

constexpr u32 FILE_TOWER = 700, FILE_LATE = 701, FILE_FIR = 702, FILE_WAVER = 703, FILE_COARSE = 704,
              FILE_TEXTURE = 300;

static Figure MakeTower(f32 height) {
    Figure figure = MakeEmptyFigure();
    figure.file.textures.Add(FILE_TEXTURE);
    figure.Box({-60, -60, -height}, {60, 60, 0}, 0, 0,
               figure.Material(GR_TEXOP_LOAD, 0, MODEL_BLIT_DYE, false));
    for (ModelCylinder & cylinder : figure.file.header.cylinders) cylinder = {85, height, 0};
    figure.file.triangles.Add({{{-60, -60, -height}, {-60, 60, -height}, {60, -60, -height}}});
    figure.file.triangles.Add({{{60, -60, -height}, {-60, 60, -height}, {60, 60, -height}}});
    figure.file.floors.Add({2});
    return figure;
}

class PropViewTest : public MapTest {
protected:
    void SetUp() override {
        MapTest::SetUp();
        WriteTexture(FILE_TEXTURE, [](u32, u32) { return 0xFFFF0000; });
        ModelFiles::Write(FILE_TOWER, MakeTower(300).Bytes());
    }
    void LoadMap(const PropMaker & props) {
        MapMaker maker;
        maker.ground.SetHeights([](u32, u32) { return -100.0f; });
        maker.files[MAP_CHUNK_PROPS] = {FILE_TOWER, FILE_LATE, FILE_FIR, FILE_WAVER, FILE_COARSE};
        maker.chunks[MAP_CHUNK_PROPS] = props.WriteStripped();
        MapTest::LoadMap(&maker);
    }
    // Returns the colour at the centre of the image.
    u32 CaptureView(const Coord3f & eye, const Coord3f & target, f32 seconds) {
        MapTest::CaptureView("props", eye, target, seconds);
        return PixelAt(0.5f, 0.5f);
    }
    static u32 Red(u32 color) { return color >> 16 & 0xFF; }
};

TEST_F(PropViewTest, BlockingPropsFadeOutAndBackIn) {
    PropMaker maker;
    maker.props = {{0, {0, 0, -100}}};
    LoadMap(maker);
    constexpr Coord3f EYE = {0, -500, -250}, BEHIND = {0, 400, -250}, IN_FRONT = {0, -200, -250};
    EXPECT_GT(Red(CaptureView(EYE, BEHIND, 1.2f)), 240u) << "not at once";
    EXPECT_LT(Red(CaptureView(EYE, BEHIND, 1.5f)), 90u);
    EXPECT_LT(Red(CaptureView(EYE, IN_FRONT, 0.3f)), 90u) << "nor back at once";
    EXPECT_GT(Red(CaptureView(EYE, IN_FRONT, 0.8f)), 240u);
    MapCinematicBegin();
    EXPECT_GT(Red(CaptureView(EYE, BEHIND, 3)), 240u);
    MapCinematicEnd();

    u32 plane, prop = 7;
    f32 length = 2000;
    Coord3f point;
    EXPECT_TRUE(MapQueryPropRay(EYE, {0, 1, 0}, &length, &prop));
    EXPECT_EQ(prop, 0u);
    EXPECT_NEAR(length, 440, 0.5f);
    EXPECT_FALSE(MapQueryPropRay({200, -500, -250}, {0, 1, 0}, &length, &prop));
    EXPECT_TRUE(MapQueryRayHit({10, 10, -900}, {0, 0, 1}, &point, &plane));
    EXPECT_NEAR(point.z, -400, 2) << "its roof";
}

// The camera sees the character's chest between two boughs, but nothing else.
TEST_F(PropViewTest, PropsWithGapsFadeToo) {
    Figure fir = MakeTower(300);
    fir.file.meshes.Clear();
    fir.file.groups.Clear();
    fir.file.vertices.Clear();
    fir.file.indices.Clear();
    fir.Box({-60, -60, -300}, {60, 60, -144}, 0, 0, 0);
    fir.Box({-60, -60, -130}, {60, 60, 0}, 0, 0, 0);
    ModelFiles::Write(FILE_FIR, fir.Bytes());
    PropMaker maker;
    maker.props = {{2, {0, 0, -100}}};
    LoadMap(maker);
    EXPECT_GT(Red(CaptureView({0, -500, -250}, {0, 400, -250}, 1.2f)), 240u);
    EXPECT_LT(Red(CaptureView({0, -500, -250}, {0, 400, -250}, 1.5f)), 90u);
}

TEST_F(PropViewTest, BannersArchesAndTrunksBesideThePlayerFadeToo) {
    constexpr u32 BANNER = 0, TRUNK = 1, ARCH = 2;
    Figure figures[] = {MakeTower(300), MakeTower(300), MakeTower(300)};
    for (Figure & figure : figures) {
        figure.file.meshes.Clear();
        figure.file.groups.Clear();
        figure.file.vertices.Clear();
        figure.file.indices.Clear();
    }
    AddCape(&figures[BANNER], 0, 0);
    figures[BANNER].Box({-60, -2, -70}, {-56, 2, 0}, 0, 0, 0);    // its pole, beside the view
    figures[TRUNK].Box({-2, -10, -300}, {40, 10, 0}, 0, 0, 0);    // beside the middle of the player's body
    figures[ARCH].Box({-60, -10, -300}, {60, 10, -42}, 0, 0, 0);  // hides only the head
    ModelFiles::Write(FILE_LATE, figures[BANNER].Bytes());
    ModelFiles::Write(FILE_FIR, figures[TRUNK].Bytes());
    ModelFiles::Write(FILE_WAVER, figures[ARCH].Bytes());
    const struct {
        const char * name;
        u16 file;
        f32 x;
    } CASES[] = {{"banner", 1, 0}, {"trunk", 2, -42}, {"arch", 3, 0}};
    for (const auto & each : CASES) {
        SCOPED_TRACE(each.name);
        PropMaker maker;
        maker.props = {{each.file, {each.x, 0, -100}}};
        LoadMap(maker);
        constexpr Coord3f EYE = {0, -300, -145}, PLAYER = {0, 300, -145};
        const auto captureRed = [&](f32 seconds) {
            CaptureView(EYE, PLAYER, seconds);
            return Red(PixelAt(0.5f + (each.x < 0 ? -0.03f : 0), 0.5f));
        };
        const u32 opaque = captureRed(1.2f);
        EXPECT_GT(opaque, 100u);
        EXPECT_LT(captureRed(1.5f), opaque / 2);
        MapDestroy();
    }
}

// The target is in front of the tree, but leaves would fill the screen.
TEST_F(PropViewTest, TreesFadeOutWhileTheCameraIsInTheirTops) {
    constexpr f32 TRUNK_HEIGHT = 150;
    Figure tree = MakeTower(300);
    tree.file.shapes.Add({MDL_SHAPE_TRUNK, 10, TRUNK_HEIGHT});
    ModelFiles::Write(FILE_FIR, tree.Bytes());
    PropMaker maker;
    maker.props = {{2, {0, 0, -100}}};
    LoadMap(maker);
    const auto getRedAtHeight = [&](f32 height) {
        const f32 z = -100 - height;
        CaptureView({0, -800, z}, {0, -700, z}, 2);  // from afar, it fades in again
        return Red(CaptureView({0, -105, z}, {0, -100, z}, 0.4f));
    };
    EXPECT_GT(getRedAtHeight(TRUNK_HEIGHT - 10), 240u) << "beside the trunk";
    EXPECT_LT(getRedAtHeight(TRUNK_HEIGHT + 10), 90u);
}

// Otherwise the near plane would cut it, and players would see its inside.
TEST_F(PropViewTest, PropsFadeOutBesideTheCamera) {
    ModelFiles::Write(FILE_FIR, MakeTower(300).Bytes());
    PropMaker maker;
    maker.props = {{2, {0, 0, -100}}};
    LoadMap(maker);
    constexpr f32 Z = -200;
    const auto getRed = [&](const Coord3f & eye, const Coord3f & target) {
        CaptureView({0, -800, Z}, {0, -700, Z}, 2);  // from afar, it fades in again
        CaptureView(eye, target, 0.4f);
        return Red(CaptureView({0, -300, Z}, {0, -250, Z}, 0.1f));
    };
    EXPECT_GT(getRed({-300, -30, Z}, {-300, 400, Z}), 240u);
    EXPECT_LT(getRed({-75, -30, Z}, {-75, 400, Z}), 90u) << "beside the view";
    EXPECT_LT(getRed({0, 0, Z}, {0, 400, Z}), 90u) << "inside";
    CaptureView({-75, -30, Z}, {-75, 400, Z}, 0.4f);
    for (u32 i = 0; i < 10; ++i) {
        CaptureView({-75, -30, Z}, {-75, 400, Z}, 0.1f);
        EXPECT_EQ(Red(PixelAt(0.7f, 0.3f)), 0u) << "it must not blink";
    }
}

// The animation speed must not depend on the order of the visible props, which changes with the camera.
TEST_F(PropViewTest, IdenticalPropsDoNotAnimateInSync) {
    constexpr u32 HAND = 0x5F19EA9B;
    ModelFiles::Write(FILE_WAVER, WavingFigure().Bytes());
    PropMaker maker;
    maker.props = {{3, {-100, 0, -100}}, {3, {100, 0, -100}}};
    LoadMap(maker);
    for (u32 frame = 0; frame < 600; ++frame) {
        TArray<HGrModel> models;
        Coord3f direction;
        MapUpdate(0.1f, {0, -500, -150}, {0, 0, -150}, {0, 0, -1}, &direction);
        MapRender(0.1f, &models, nullptr, nullptr, nullptr);
    }
    TArray<Coord3f> hands;
    for (u32 i = 0; i < 2; ++i) {
        const HandleOwner<HModel> model = PropsGetModel(MapGetRecord()->props, i);
        ModelGetAttachPoints(model, HAND, &hands, nullptr);
    }
    ASSERT_EQ(hands.Count(), 2u);
    const Coord3f difference = hands[1] - hands[0] - Coord3f{200, 0, 0};
    EXPECT_GT(MathDot3(difference, difference), 1);
}

TEST_F(PropViewTest, PropsWithAnIdKeepFullDetail) {
    constexpr u32 FULL_DETAIL = 12, COARSE = 4;
    Figure figure = MakeTower(70);
    figure.file.meshes[figure.Cards(8, 70, 0)].flags = MDL_MESH_LOD_UNIT;
    ModelFiles::Write(FILE_COARSE, figure.Bytes());
    const struct {
        u8 flags;
        bool hasId;
        u32 triangles;
    } CASES[] = {{0, false, COARSE},
                 {0, true, FULL_DETAIL},
                 {PROP_FLAG_ID_NO_DETAIL, true, COARSE},
                 {PROP_FLAG_FULL_DETAIL, false, FULL_DETAIL},
                 {PROP_FLAG_ALWAYS_LISTED, false, FULL_DETAIL}};
    PropMaker maker;
    for (u16 i = 0; i < ArrayLength(CASES); ++i) {
        maker.props.push_back({.file = 4, .position = {200.0f * i, 0, -100}, .flags = CASES[i].flags});
        if (CASES[i].hasId) maker.ids.push_back({i, i});
    }
    LoadMap(maker);
    CaptureView({0, -2500, -250}, {0, 0, -250}, 0.3f);
    ModelViewSet({0, -2500, -250}, {0, 1, 0});
    for (u32 i = 0; i < ArrayLength(CASES); ++i) {
        const HandleOwner<HModel> model = PropsGetModel(MapGetRecord()->props, i);
        TArray<HGrModel> parts;
        ModelAnimate(model, 0, &parts);
        ASSERT_EQ(parts.Count(), 1u) << i;
        EXPECT_EQ(GrModelFromHandle(parts[0])->Submodel(0)->TriangleCount(), CASES[i].triangles) << i;
    }
}

// The camera is behind the player, who can be at the edge of the map.
TEST_F(PropViewTest, PropsAtTheMapEdgeAreVisibleFromOutside) {
    PropMaker maker;
    for (const f32 side : {1.0f, -1.0f}) maker.props.push_back({0, {2900 * side, -2900 * side, -100}});
    LoadMap(maker);
    for (const f32 side : {1.0f, -1.0f})
        EXPECT_GT(
            Red(CaptureView({3300 * side, -3300 * side, -250}, {2900 * side, -2900 * side, -250}, 0.3f)),
            240u);
}

TEST_F(PropViewTest, PropsAreColouredById) {
    PropMaker maker;
    maker.props = {{0, {0, 0, -100}}};
    maker.ids = {{5, 0}};
    LoadMap(maker);
    constexpr Coord3f EYE = {0, -500, -250}, TARGET = {0, -200, -250};
    MapSetPropColor(5, {0, 1, 0, 0, 1});  // before its model is loaded: no saturation
    MapSetPropColor(6, {0, 1, 0, 0, 1});
    const u32 grey = CaptureView(EYE, TARGET, 0.5f);
    EXPECT_NEAR(Red(grey), grey & 0xFF, 12);
    static u32 s_painted = 0;
    const auto painter = [](HGrTexture, u32 team, bool isSecond) {
        s_painted += team + (isSecond ? 100 : 0);
    };
    MapSetPropTeamColor(5, 3, painter);
    EXPECT_EQ(s_painted, 3u);
    MapSetPropTeamColor(5, 0, painter);
    EXPECT_EQ(s_painted, 3u);
    for (u32 i = 0; i < 7; ++i) MapCyclePropVisMode();
    EXPECT_EQ(CaptureView(EYE, TARGET, 0.3f), grey);
}

TEST_F(PropViewTest, LateModelsGetTheirBounds) {
    PropMaker maker;
    maker.props = {{1, {0, 0, -100}}};
    LoadMap(maker);
    constexpr Coord3f EYE = {0, -500, -250}, BEHIND = {0, 400, -250};
    EXPECT_LT(Red(CaptureView(EYE, BEHIND, 0.3f)), 200u);
    ModelFiles::Write(FILE_LATE, MakeTower(300).Bytes());
    EXPECT_GT(Red(CaptureView(EYE, BEHIND, 1)), 240u);
    EXPECT_LT(Red(CaptureView(EYE, BEHIND, 2)), 90u) << "its size is known by now, so it fades";
}
