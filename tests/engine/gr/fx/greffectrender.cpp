// Effects and cloth, drawn by the real device and by the recording back end. The captured images are also meant to be
// looked at.
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/fx/grcloud.h"
#include "engine/gr/fx/grlightning.h"
#include "engine/gr/fx/grstreak.h"
#include "engine/services/range.h"
#include "testlib/fakeddi.h"
#include "testlib/grrendertest.h"
#include "testlib/scenery.h"
#include <cmath>

// Draws clouds, lightning, streaks and cloth and checks the result in two ways. The Create
// functions set up one effect each, and EffectScene puts them on models, advances them by 120
// frames in its constructor and draws them on the device it is given. RendersEachEffect counts the
// changed pixels of that scene, while GrEffectRecording passes it to a FakeDdi and examines the
// vertices and indices that come back through the callbacks. Forms builds a grid of variants
// without EffectScene and compares two of them pixel by pixel.
class GrEffectRenderTest : public GrRenderTest {
protected:
    // The tests below rely on this size when they turn a pixel index into a quadrant or step
    // through the image by 1/512.
    GrEffectRenderTest() : GrRenderTest({512, 512}) {}
};

static HGrTexture CreateGlowTexture() {  // a white disc with a soft edge
    static constexpr u32 SIDE = 64;
    ImgBits image = ImgAlloc(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, nullptr);
    u32 * pixel = reinterpret_cast<u32 *>(image[0]);
    for (u32 y = 0; y < SIDE; ++y) {
        for (u32 x = 0; x < SIDE; ++x) {
            const f32 dx = static_cast<f32>(x) - 31.5f, dy = static_cast<f32>(y) - 31.5f;
            // Brightness falls from the center to 0 at a distance of 32 pixels, and the maximum
            // keeps the corners, about 44.5 away, from going negative. Squaring softens the edge.
            // A pixel next to the center has 0.978 * 0.978 * 255, so an alpha of 243.
            const f32 light = std::max(0.0f, 1 - std::sqrt(dx * dx + dy * dy) / 32);
            *pixel++ = static_cast<u32>(light * light * 255) << 24 | 0xFFFFFF;
        }
    }
    // The texture takes over the image memory, so it is not freed here.
    return GrTextureCreate(image, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

static HGrCloud CreateFountain() {
    const HGrCloud cloud = GrCloudCreate({0, 3, {}, {0, -25, 0}, 0.2f, {1, 2}, GR_CLOUD_QUAD_GEOMETRY});
    GrCloudAddEmitter(cloud,
                      {GR_CLOUD_SHAPE_BALL, 0.01f, {0, 0.5f}, {0, 25, 0}, {0, 0}, {0, 0}, {0, 6}, {1, 1}});
    const f32 times[] = {0, 1, 2}, sizes[] = {1, 2, 4};
    // The last color has an alpha of 0, so sparks fade out completely by the end of the ramp
    // instead of vanishing at once.
    const u32 sparks[] = {0xFFFFFF80, 0xFFFF6010, 0x00602020};
    GrCloudSetColorRamp(cloud, 3, times, sparks);
    GrCloudSetScaleRamp(cloud, 3, times, sizes);
    const GrCloudObstacle floor = {{{0, 1, 0}, 2}, GR_CLOUD_OBSTACLE_BOUNCE, 0.3f};
    GrCloudSetObstacles(cloud, 1, &floor);
    return cloud;
}

static HGrLightning CreateLightning() {
    const HGrLightning lightning = GrLightningCreate({0, {0.2f, 0.3f}, 20, 30, 1, 10, 0.12f, 0.15f, 0});
    GrLightningAddSource(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {-9, 8, 0}}, 0.05f, 3);
    GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_BALL, {0, 1}, {9, 8, 0}});
    GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_BALL, {0, 1}, {9, 2, 0}});
    const f32 times[] = {0, 0.3f};
    const u32 colors[] = {0xFFFFFFFF, 0x404060FF};
    GrLightningSetColorRamp(lightning, 2, times, colors);
    return lightning;
}

static HGrCloth CreateFlag() {  // held at its left edge, whose vertices come first
    static constexpr u32 COLUMNS = 22, ROWS = 14;
    std::vector<f32> vertices;
    std::vector<u16> indices;
    std::vector<GrClothConstraint> constraints;
    for (u32 i = 0; i < COLUMNS * ROWS; ++i) {
        // Vertices go column by column, unlike in ClothScene, because locked vertices must come
        // first and here they are the left edge. Vertex 15 is in column 1 and row 1, and its right
        // neighbor is ROWS further on.
        const u32 column = i / ROWS, row = i % ROWS;
        const f32 x = static_cast<f32>(column), y = static_cast<f32>(row);
        vertices.insert(vertices.end(), {x, -y, 0, x / 16, y / 16});
        if (row + 1 < ROWS) constraints.push_back({i, i + 1, 1});
        if (column + 1 < COLUMNS) constraints.push_back({i, i + ROWS, 1});
        if (column + 1 < COLUMNS && row + 1 < ROWS) {
            for (const u32 corner : {i, i + ROWS, i + 1, i + 1, i + ROWS, i + ROWS + 1})
                indices.push_back(static_cast<u16>(corner));
        }
    }
    const HGrCloth cloth =
        GrClothCreate({1, COLUMNS * ROWS, vertices.data(), static_cast<u32>(indices.size()), indices.data(),
                       ROWS, nullptr, 1, nullptr, 0, nullptr, GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS});
    GrClothSetConstraints(cloth, 0, static_cast<u32>(constraints.size()), constraints.data());
    return cloth;
}

// A fountain of sparks, lightning, the trail of a moving edge, and a flag in the wind, after 2 seconds.
class EffectScene {
public:
    static constexpr u32 BACKGROUND = 0xFF101828;

    EffectScene() {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspective(GR_TRANSFORM_CAMERA, 0.9f, 1000, 1, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, -50}, {0, 0, 0}, {0, 1, 0});
        GrLightSetDirection(m_sun, {-0.5f, -0.5f, 1}, GR_WORLD_SPACE);
        GrLightSetColorSecondary(m_sun, 0xFF404040, 1);
        GrStreakAddEmitter(m_streak, 0.5f, 0.02f, 1, 0);
        GrStreakSetEmitterColor(m_streak, 0, 0xFF80FFC0);

        static constexpr u32 SHINES = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_SORT_MASK;
        // The flag has to be added last, since Update takes m_models.back() as the model that
        // carries it. The positions give each effect its own quadrant, which RendersEachEffect
        // depends on.
        Add(m_cloud, CreateGlowTexture(), GR_TEXOP_ADD_BY_ALPHA, SHINES, {-12, -18, 0});
        Add(m_lightning, MakeCheckerTexture(~0u, ~0u), GR_TEXOP_ADD_BY_ALPHA, SHINES, {-8, 10, 0});
        Add(m_streak, MakeCheckerTexture(~0u, ~0u), GR_TEXOP_ADD_BY_ALPHA, SHINES, {12, 10, 0});
        Add(m_cloth, MakeCheckerTexture(0xFFE03030, 0xFFF0E0C0), GR_TEXOP_LOAD, 0, {0, -2, 0});
        for (u32 frame = 0; frame < 120; ++frame) Update(static_cast<f32>(frame) * FRAME);
    }
    ~EffectScene() {
        // Add has already closed the materials and textures, so models, effects and the light are
        // what remains. The recording test fails if a single handle stays open.
        for (HGrModel model : m_models) HandleClose(model);
        for (HGrGeoset each : std::initializer_list<HGrGeoset>{m_cloud, m_lightning, m_streak, m_cloth})
            HandleClose(each);
        HandleClose(m_sun);
    }

    void Draw(HGrDevice device) {
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, BACKGROUND);
        GrDeviceDrawModels(device, static_cast<u32>(m_models.size()), m_models.data(), 0);
    }

private:
    static constexpr f32 FRAME = 1.0f / 60;

    void Add(HGrGeoset geometry, HGrTexture texture, GrTexOp op, u32 flags, const Coord3f & position) {
        const u32 lit = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA;
        const HGrMaterial material = GrMaterialCreate(1, &texture, &op, &lit, nullptr, nullptr, flags, 0);
        m_models.push_back(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
        PlaceModel(m_models.back(), position, 1);
        HandleClose(material);
        HandleClose(texture);
    }
    void Update(f32 time) {
        const u32 on = 1;
        // The trail comes from an edge that reaches from radius 3 to radius 8 and turns by 5
        // radians per second. Over 2 seconds that is about 1.6 turns.
        const Coord3f blade = {std::cos(time * 5), std::sin(time * 5), 0};
        GrCloudUpdate(m_cloud, FRAME, 1, &on);
        GrLightningUpdate(m_lightning, FRAME, 1, 3);
        GrStreakUpdateEmitter(m_streak, 0, FRAME, {blade * 3, {}, blade * 8, {}});
        GrStreakUpdateBounds(m_streak);
        // The steady 70 along x blows the cloth away from its held edge, while the part along z
        // changes sign with the sine and makes it wave.
        GrClothSimulate(m_cloth, FRAME, 20, m_models.back(), 0, {70, -8, 190 * std::sin(time * 9)}, 1);
    }

    HGrCloud m_cloud = CreateFountain();
    HGrLightning m_lightning = CreateLightning();
    HGrStreak m_streak = GrStreakCreate(0);
    HGrCloth m_cloth = CreateFlag();
    HGrLight m_sun = GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 0.9f);
    std::vector<HGrModel> m_models;
};

TEST_F(GrEffectRenderTest, RendersEachEffect) {
    EffectScene scene;
    scene.Draw(device);
    Capture("effects");
    u32 drawn[2][2] = {};
    // Sorts every pixel that differs from the background into one of four quadrants, row first.
    // Pixel 131400 is in row 256 and column 328, so it counts for drawn[1][1], the flag.
    for (u32 i = 0; i < pixels.size(); ++i)
        drawn[i / 512 / 256][i % 512 / 256] += pixels[i] != EffectScene::BACKGROUND;
    EXPECT_GT(drawn[0][0], 1000u) << "lightning";
    EXPECT_GT(drawn[0][1], 3000u) << "trail";
    EXPECT_GT(drawn[1][0], 5000u) << "sparks";
    EXPECT_GT(drawn[1][1], 15000u) << "flag";
}

// Back ends only know ids and callbacks. Through these they must get complete triangles for each of the four effects.
TEST(GrEffectRecording, TheSameScene) {
    FakeDdi ddi;
    u32 draws = 0;
    GrBatchReader reader;
    reader.onDraw = [&](const GrReadDraw & read) {
        const DdiCallbackTable & core = *ddi.callbacks;
        const DdiCmdDraw & draw = *read.draw;
        const GrFvf fvf = core.dynasetGetFvf(draw.geometry);
        const u32 count = core.dynasetGetVertexCount(draw.geometry);
        // A vertex that the callback leaves out keeps its NaN, and the distance check below then
        // fails because a comparison with NaN is false. The indices start at 0xFFFF for the same
        // purpose, which is beyond the vertex count.
        std::vector<u8> vertices(count * GrFvfGetStride(fvf), 0xFF);  // all bits set: NaN unless written
        std::vector<u16> indices(core.dynasetGetIndexCount(draw.geometry), 0xFFFF);
        bool isTransformed;
        // A failed ASSERT leaves only this lambda, not the test. The draw is then not counted, so
        // the check for four draws fails as well.
        ASSERT_TRUE(core.dynasetOutputVertices(count, vertices.data(), fvf, static_cast<u32>(indices.size()),
                                               indices.data(), draw.geometry, draw.transformId,
                                               core.getGroupMatrixArray(draw.model, draw.submodel),
                                               &isTransformed, draw.flags));
        EXPECT_TRUE(!indices.empty() && indices.size() % 3 == 0);
        for (const u16 index : indices) {
            ASSERT_LT(index, count);
            ASSERT_LT(MathLengthSq3(MemLoad<Coord3f>(&vertices[index * GrFvfGetStride(fvf)])), 40 * 40);
        }
        ++draws;
    };
    ddi.onCommand = [&](u32, const GrCommand * command) {
        if (command->type == DDI_CMD_BATCH) reader.Read(static_cast<const DdiCmdBatch *>(command));
    };
    const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    {
        // The inner block destroys the scene before the device is closed and before the ids are
        // counted. Otherwise its handles would still be live in the check at the end.
        EffectScene scene;
        scene.Draw(device);
        GrDeviceEndFrame(device);
    }
    HandleClose(device);
    EXPECT_EQ(draws, 4u);
    for (u32 type = 0; type < DDI_IDS; ++type) EXPECT_EQ(IdMgrCountLive(type), 0u) << type;
}

// Every variant of the effects, each in its own cell of a grid.
TEST_F(GrEffectRenderTest, Forms) {
    static constexpr u32 FIELDS = 4;
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, FIELDS, FIELDS}, 1000);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformTranslate(GR_TRANSFORM_VIEW, {0, 0, 500});

    std::vector<HGrModel> models;
    const auto add = [&](HGrGeoset geometry, HGrTexture texture, GrTexOp op) {
        const u32 flags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA |
                          (op == GR_TEXOP_ADD_BY_ALPHA ? GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V : 0);
        const HGrMaterial material =
            GrMaterialCreate(1, &texture, &op, &flags, nullptr, nullptr,
                             GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE, 0);
        // Read before the model is added, so it is the index of the new one. Cells fill from the
        // top left: field 5 is in column 1 and row 1, with its center at (1.5, 2.5).
        const u32 field = static_cast<u32>(models.size());
        models.push_back(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
        PlaceModel(
            models.back(),
            {static_cast<f32>(field % FIELDS) + 0.5f, FIELDS - 0.5f - static_cast<f32>(field / FIELDS), 0},
            1);
        HandleClose(material);
        // The effect can't be updated through this handle any more, so each one has to be advanced
        // to its final state before it is passed to `add`.
        HandleClose(geometry);
        HandleClose(texture);
    };
    const auto cloud = [](u32 flags, f32 size, f32 period) {
        // The same seed for every cloud gives the first two the same particles, without which the
        // pixel comparison at the end would be meaningless.
        EffectRandomSeed(5);
        const HGrCloud result = GrCloudCreate({0, size, {}, {}, 0, {1, 1}, flags});
        GrCloudAddEmitter(
            result,
            {GR_CLOUD_SHAPE_BALL, period, {0, 0.01f}, {0.4f, 0, 0}, {0, 0}, {0, 0}, {0, 0.3f}, {1, 1}});
        const u32 on = 1;
        GrCloudUpdate(result, 0.99f, 1, &on);
        return result;
    };
    add(cloud(0, 0.2f, 0.05f), CreateGlowTexture(), GR_TEXOP_ADD_BY_ALPHA);
    add(cloud(GR_CLOUD_QUAD_GEOMETRY, 0.2f, 0.05f), CreateGlowTexture(), GR_TEXOP_ADD_BY_ALPHA);
    add(cloud(GR_CLOUD_FLAT_QUADS, 0.2f, 0.2f), MakeCheckerTexture(0xFFE03030, 0xFFF0E0C0, 16),
        GR_TEXOP_LOAD);
    const HGrCloud book = cloud(0, 0.2f, 0.1f);
    GrCloudSetFlipbook(book, 4, 4, 0, 16, 16);
    add(book, MakeCheckerTexture(0xFFE03030, 0xFF3030E0, 32), GR_TEXOP_LOAD);
    // Goes through all combinations of the three lowest flag bits, which fills eight cells.
    for (u32 flags = 0; flags < 8; ++flags) {
        const HGrStreak streak = GrStreakCreate(0);
        GrStreakAddEmitter(streak, 1, 0.05f, 1, flags);
        GrStreakSetEmitterColor(streak, 0, 0xFFFFFFFF);
        for (u32 frame = 0; frame < 25; ++frame) {
            const f32 angle = static_cast<f32>(frame) / 5;
            const Coord3f direction = {std::cos(angle), std::sin(angle), 0};
            GrStreakUpdateEmitter(streak, 0, 1.0f / 25, {direction * 0.45f, {}, direction * 0.25f, {}});
        }
        GrStreakUpdateBounds(streak);
        add(streak, MakeCheckerTexture(0xFFE03030, 0xFFF0E0C0, 32), GR_TEXOP_BLEND_ALPHA);
    }
    for (u32 i = 0; i < 4; ++i) {
        EffectRandomSeed(i);
        // The fourth value is 1, 4, 16 and 36 for the four bolts, and those with an odd index also
        // get a random phase. They complete the 16 cells, after 4 clouds and 8 streaks.
        const HGrLightning lightning = GrLightningCreate(
            {0, {9, 9}, 4, i ? i * i * 4 : 1, 1, 0.5f, 0.04f, 0.3f, i % 2 ? GR_LIGHTNING_RANDOM_PHASE : 0});
        GrLightningAddSource(lightning, {GR_LIGHTNING_EP_RING, {0.1f, 0.1f}, {-0.3f, 0, 0}}, 0.3f, 1);
        GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_HEMISPHERE, {0.1f, 0.1f}, {0.3f, 0, 0}});
        GrLightningUpdate(lightning, 0.9f, 1, 1);
        add(lightning, MakeCheckerTexture(0xFF8080FF, 0xFFFFFFFF, 16), GR_TEXOP_LOAD);
    }
    GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF101828);
    GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
    Capture("effect_forms");
    // Particles drawn as triangles look the same as those drawn as quads.
    f32 light = 0;
    for (f32 y = 0; y < 0.25f; y += 1.0f / 512) {
        for (f32 x = 0.05f; x < 0.25f; x += 1.0f / 512) {
            // Coordinates are fractions of the image, so 0.25 to the right is the same spot in the
            // next cell. The first cell holds the default cloud and the second the one with quad
            // geometry.
            ASSERT_NEAR(PixelAt(x, y) & 0xFF, PixelAt(x + 0.25f, y) & 0xFF, 3) << x << ' ' << y;
            light = std::max(light, static_cast<f32>(PixelAt(x, y) & 0xFF));
        }
    }
    // Two empty cells would match as well, but they would show only the background, whose lowest
    // byte is 0x28 = 40.
    EXPECT_GT(light, 200);
    for (HGrModel model : models) HandleClose(model);
}
