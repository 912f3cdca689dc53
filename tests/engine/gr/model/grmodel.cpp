#include "engine/gr/model/grmodel.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/fakeddi.h"
#include "testlib/faketexture.h"
#include "testlib/logcapture.h"
#include <cmath>

static HGrGeoset CreateBox(f32 size, u32 groupCount = 1, const std::vector<u32> & counts = {},
                           const std::vector<u32> & transforms = {}) {
    struct Vertex {
        Coord3f position;
        u32 group;
    };
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (u32 group = 0; group < groupCount; ++group) {
        for (u32 i = 0; i < 8; ++i)
            vertices.push_back({{i & 1 ? size : -size, i & 2 ? size : -size, i & 4 ? size : -size}, group});
        for (const u32 i : {0u, 1u, 2u, 5u, 6u, 7u}) indices.push_back(static_cast<u16>(group * 8 + i));
    }
    GrGeosetDesc desc = {static_cast<u32>(vertices.size()), GR_FVF_POSITION | GR_FVF_GROUP, vertices.data(),
                         static_cast<u32>(indices.size()), indices.data()};
    if (groupCount > 1 || !counts.empty()) {
        desc.groupCount = groupCount;
        desc.groupTransformCounts = counts.data();
        desc.transformIndexCount = static_cast<u32>(transforms.size());
        desc.transformIndices = transforms.data();
    }
    return GrGeosetCreate(desc);
}

struct World {  // a device, a camera that looks along z, and materials of every sort group
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    std::vector<HGrMaterial> materials;
    std::vector<HGrTexture> textures;

    World() {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspective(GR_TRANSFORM_CAMERA, 1.2f, 1000, 1, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, 0}, {0, 0, 1}, {0, 1, 0});
        for (u32 i = 0; i < 4; ++i) textures.push_back(FakeTextureCreate());
        for (u32 i = 0; i < 16; ++i) {
            const bool isTranslucent = i & 1;
            const GrTexOp op = !isTranslucent ? GR_TEXOP_LOAD
                               : i & 4        ? GR_TEXOP_BLEND_INV_ALPHA
                                              : GR_TEXOP_BLEND_ALPHA;
            const u32 flags = i & 2 ? 0x22 : 0;  // 0x22: uses the vertex colour, and therefore lights
            const u32 sortOrder = isTranslucent ? (i & 8 ? 5 : 16) : (i & 8 ? 1 : 12);
            materials.push_back(
                GrMaterialCreate(1, &textures[i / 4], &op, &flags, nullptr, nullptr, 0, sortOrder));
        }
    }
    ~World() {
        for (HGrMaterial material : materials) HandleClose(material);
        for (HGrTexture texture : textures) HandleClose(texture);
        HandleClose(device);
        for (u32 type = 0; type < DDI_IDS; ++type) EXPECT_EQ(IdMgrCountLive(type), 0u) << type;
    }
    HGrModel CreateModel(const Coord3f & position, u32 material, HGrGeoset geoset) {
        HGrModel model = GrModelCreate(1, &geoset, &materials[material], nullptr, nullptr);
        GrTransformPush(GR_TRANSFORM_MODEL);
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        GrTransformTranslate(GR_TRANSFORM_MODEL, position);
        GrModelSetTransform(model);
        GrTransformPop(GR_TRANSFORM_MODEL);
        GrModelCaptureTransform(model);
        return model;
    }
};

struct Lamp {
    u32 color;
    Coord3f position;
    f32 range;  // 0: a directional light
};

// Checks that a draw call uses exactly the lights that reach its submodel.
static void CheckLights(const FakeDdi & ddi, const std::vector<Lamp> & lamps, const GrReadDraw & read) {
    const GrSubmodel & item = *read.item;
    std::multiset<f32> expected, used;
    for (const Lamp & lamp : lamps) {
        const Coord3f offset = lamp.position - item.bound.center,
                      reachExtent = item.bound.boxExtent + Coord3f{lamp.range, lamp.range, lamp.range};
        const bool isNear = std::fabs(offset.x) < reachExtent.x && std::fabs(offset.y) < reachExtent.y &&
                            std::fabs(offset.z) < reachExtent.z;
        const bool reaches = item.shaderFlags & GR_SHADER_LIT && (!lamp.range || isNear);
        if (reaches) expected.insert(static_cast<f32>(lamp.color & 0xFF) / 255);
    }
    for (u32 slot = 0; slot < GR_LIGHT_SLOTS; ++slot) {
        if (read.draw->lightMask >> slot & 1) used.insert(ddi.lights[slot].color.b);
    }
    ASSERT_EQ(used.size(), expected.size());
    EXPECT_TRUE(std::equal(used.begin(), used.end(), expected.begin(),
                           [](f32 a, f32 b) { return std::fabs(a - b) < 1e-6f; }));
}

// Opaque submodels are grouped by shader. The groups are ordered by their nearest submodel.
static void CheckNearestFirst(const std::vector<GrReadDraw> & drawn) {
    std::map<u32, f32> shaders, collages;
    for (const GrReadDraw & each : drawn) {
        const auto lower = [&](std::map<u32, f32> & nearest, u32 id) {
            f32 & depth = nearest.emplace(id, each.item->depth).first->second;
            depth = std::min(depth, each.item->depth);
        };
        lower(shaders, each.item->shaderId);
        lower(collages, each.item->collageId);
    }
    const GrSubmodel * previousSubmodel = nullptr;
    for (const GrReadDraw & each : drawn) {
        EXPECT_EQ(each.collageDepth, collages[each.item->collageId]);
        if (previousSubmodel && previousSubmodel->sortOrder == each.item->sortOrder &&
            previousSubmodel->sortOrder <= 3)
            EXPECT_LE(shaders[previousSubmodel->shaderId], shaders[each.item->shaderId]);
        previousSubmodel = each.item;
    }
}

TEST(GrModel, BatchesAreSortedAndLit) {
    World world;
    TestRandom random;
    usize maxBatches = 0;
    for (u32 scene = 0; scene < 40; ++scene) {
        std::vector<Lamp> lamps;
        std::vector<HGrLight> lights;
        const bool isOnGrid = scene & 1;
        HGrLightZone zone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
        if (isOnGrid) GrLightZoneSetPartition(zone, {-2000, -2000, 2000, 2000}, 2);
        for (u32 i = 0, count = random.Below(200); i < count; ++i) {
            Lamp lamp = {i,
                         {random.Unit() * 800 - 400, random.Unit() * 800 - 400, random.Unit() * 1000},
                         random.OneIn(20) ? 0 : 20 + random.Unit() * 150};
            lights.push_back(
                GrLightCreateInZone(zone, lamp.range ? GR_LIGHT_OMNI : GR_LIGHT_DIRECTIONAL, lamp.color, 1));
            if (lamp.range) {
                GrLightSetPosition(lights.back(), lamp.position, GR_WORLD_SPACE);
                GrLightSetRange(lights.back(), 1, lamp.range);
            }
            lamps.push_back(lamp);
        }
        HGrGeoset geoset = CreateBox(10);
        std::vector<HGrModel> models;
        u32 visible = 0;
        for (u32 i = 0; i < 300; ++i) {
            const Coord3f position = {random.Unit() * 800 - 400, random.Unit() * 800 - 400,
                                      random.Unit() * 900 + 50};
            models.push_back(world.CreateModel(position, random.Below(16), geoset));
        }
        GrModelSetLightZone(300, models.data(), zone);
        std::vector<GrReadDraw> drawn;
        std::set<const GrSubmodel *> once;
        GrBatchReader reader;
        reader.onDraw = [&](const GrReadDraw & read) {
            CheckLights(world.ddi, lamps, read);
            drawn.push_back(read);
            once.insert(read.item);
        };
        world.ddi.onCommand = [&](u32, const GrCommand * command) {
            if (command->type == DDI_CMD_BATCH) reader.Read(static_cast<const DdiCmdBatch *>(command));
        };
        GrDeviceDrawModels(nullptr, 300, models.data(), 0);
        for (HGrModel handle : models) {
            GrModel * model = GrModelFromHandle(handle);
            f32 depth;
            visible += model->Submodel(0)->sortOrder != 16 &&
                       GrBoundCull(model->Submodel(0)->bound, model->transformState->Frustum(), &depth);
        }
        EXPECT_TRUE(GrDeviceEndSubFrame(nullptr));
        CheckNearestFirst(drawn);
        EXPECT_EQ(drawn.size(), visible);
        EXPECT_EQ(once.size(), visible);
        EXPECT_GT(visible, 50u);
        maxBatches = std::max(maxBatches, world.ddi.All<DdiCmdBatch>().size());
        world.ddi.onCommand = nullptr;
        world.ddi.log.clear();
        for (HGrModel model : models) HandleClose(model);
        for (HGrLight light : lights) HandleClose(light);
        HandleClose(zone);
        HandleClose(geoset);
    }
    EXPECT_GT(maxBatches, 2u) << "the slots never ran out";
}

// A submodel in more lights than there are slots keeps the lights assigned first. A light is sent when it enters a
// slot or changes.
TEST(GrModel, LightsAreSentWhenAssignedToSlot) {
    World world;
    const HGrGeoset geoset = CreateBox(1);
    const HGrModel models[] = {world.CreateModel({0, 0, 10}, 2, geoset),
                               world.CreateModel({0, 0, 20}, 2, geoset)};
    std::vector<HGrLight> lights = {GrLightCreate(GR_LIGHT_OMNI, ~0u, 1)};
    // Counts the lights that are sent for one draw, within the same sub-frame.
    const auto sentByDrawing = [&] {
        world.ddi.log.clear();
        GrDeviceDrawModels(nullptr, 2, models, 0);
        GrDeviceFlush(GrDeviceGetDefault());
        return world.ddi.All<DdiCmdLight>().size();
    };
    EXPECT_EQ(sentByDrawing(), 1u);
    GrLightSetPosition(lights[0], {0, 0, 0}, GR_WORLD_SPACE);
    EXPECT_EQ(sentByDrawing(), 0u);
    GrLightSetPosition(lights[0], {0, 0, 1}, GR_WORLD_SPACE);
    EXPECT_EQ(sentByDrawing(), 1u);
    const u32 slot = world.ddi.Last<DdiCmdLight>()->slot;
    GrDeviceEndSubFrame(nullptr);
    EXPECT_EQ(sentByDrawing(), 1u);
    EXPECT_EQ(world.ddi.Last<DdiCmdLight>()->slot, slot) << "the light keeps its slot in the next frame";
    while (lights.size() <= GR_LIGHT_SLOTS) lights.push_back(GrLightCreate(GR_LIGHT_OMNI, ~0u, 1));
    EXPECT_EQ(sentByDrawing(), GR_LIGHT_SLOTS - 1);
    EXPECT_EQ(world.ddi.All<DdiCmdBatch>().size(), 2u);
    for (HGrModel model : models) EXPECT_EQ(GrModelFromHandle(model)->Submodel(0)->lightMask, ~0u);
    GrDeviceEndSubFrame(nullptr);
    for (HGrLight light : lights) HandleClose(light);
    for (HGrModel model : models) HandleClose(model);
    HandleClose(geoset);
}

TEST(GrModel, DrawnSubmodelsGetTexturesAndLights) {
    static constexpr u32 UNLIT = 4, LIT = 6;  // indices of two materials that use the second texture
    struct Case {
        GrFvf fvf;
        u32 material;
        GrDebugMode debugMode;
        bool isLit;
    };
    static constexpr Case cases[] = {
        {GR_FVF_POSITION | GR_FVF_NORMAL, LIT, GR_DEBUG_NONE, true},
        {GR_FVF_POSITION | GR_FVF_DIFFUSE, LIT, GR_DEBUG_NONE, false},
        {GR_FVF_POSITION | GR_FVF_NORMAL, UNLIT, GR_DEBUG_PERFORMANCE, false},
        {GR_FVF_POSITION | GR_FVF_NORMAL, UNLIT, GR_DEBUG_LIGHTS_2, true},
    };
    World world;
    const HGrLight light = GrLightCreate(GR_LIGHT_DIRECTIONAL, ~0u, 1);
    for (const Case & each : cases) {
        const HGrDynaset set = GrDynasetCreate(each.fvf);
        GrDynasetLockVertices(set, 3);
        GrDynasetUnlockVertices(set, {0, 0, 0}, {1, 1, 1});
        const HGrModel models[] = {world.CreateModel({0, 0, 10}, each.material, set),
                                   world.CreateModel({0, 0, -10}, 0, set)};
        GrDeviceSetDebugMode(nullptr, each.debugMode);
        GrDeviceDrawModels(nullptr, 2, models, 0);
        GrDeviceEndSubFrame(nullptr);
        EXPECT_EQ(GrModelFromHandle(models[0])->Submodel(0)->lightMask != 0, each.isLit) << &each - cases;
        const auto * used = world.ddi.Last<DdiCmdTexturesUsed>();
        ASSERT_TRUE(used);
        // The model behind the camera is not drawn, so its texture is missing.
        EXPECT_EQ(used->Words()[0], 1u << GrTextureFromHandle(world.textures[1])->Id());
        for (HGrModel model : models) HandleClose(model);
        HandleClose(set);
    }
    HandleClose(light);
}

// Which light zones affect a model. A private zone is copied with the model.
TEST(GrModel, LightZonesAreCombined) {
    World world;
    const HGrGeoset geoset = CreateBox(10);
    const HGrLightZone shared = GrLightZoneCreate(0), exclusive = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    GrLightZoneSetPartition(shared, {5000, 5000, 6000, 6000}, 2);  // as left by the previous map
    const HGrLight lights[] = {GrLightCreate(GR_LIGHT_DIRECTIONAL, 1, 1),
                               GrLightCreateInZone(shared, GR_LIGHT_OMNI, 2, 1),
                               GrLightCreateInZone(exclusive, GR_LIGHT_DIRECTIONAL, 4, 1)};
    GrLightSetPosition(lights[1], {0, 0, 100}, GR_WORLD_SPACE);
    GrLightSetRange(lights[1], 1, 50);
    GrLightZoneSetPartition(shared, {-1000, -1000, 1000, 1000}, 2);
    HGrModel model = world.CreateModel({0, 0, 100}, 2, geoset);
    const auto lightSum = [&] {  // returns the sum of the colours of all active lights
        GrDeviceDrawModels(nullptr, 1, &model, 0);
        GrDeviceEndSubFrame(nullptr);
        f32 sum = 0;
        const u32 mask = GrModelFromHandle(model)->Submodel(0)->lightMask;
        for (u32 slot = 0; slot < GR_LIGHT_SLOTS; ++slot)
            sum += mask >> slot & 1 ? world.ddi.lights[slot].color.b : 0;
        return static_cast<u32>(std::lround(sum * 255));
    };
    EXPECT_EQ(lightSum(), 1u);
    GrLightZoneSetCurrent(shared);
    EXPECT_EQ(lightSum(), 1u + 2u);
    GrLightDisable(lights[1]);
    EXPECT_EQ(lightSum(), 1u);
    GrLightEnable(lights[1]);
    GrLightZoneResetCurrent();
    EXPECT_EQ(lightSum(), 1u);
    GrLightZoneSetCurrent(shared);
    GrModelsSetCurrentLightZone(1, &model);
    GrLightZoneResetCurrent();
    GrLightSetColor(lights[0], 8, 1);
    EXPECT_EQ(lightSum(), 8u + 2u);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {0, 0, 500});
    GrLightSetPosition(lights[1], {0, 0, 100},
                       GR_MODEL_SPACE);  // moved by the model transform out of range, then back
    EXPECT_EQ(lightSum(), 8u);
    GrLightSetPosition(lights[1], {0, 0, -400}, GR_MODEL_SPACE);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrModelSetLightZone(1, &model, exclusive);
    EXPECT_EQ(lightSum(), 4u);
    GrModelFromHandle(model)->privateLights = GrLightZoneClone(*GrLightZoneFromHandle(shared));
    HandleClose(std::exchange(model, GrModelClone(model)));
    EXPECT_EQ(lightSum(), 2u + 4u);
    GrLightSetRange(lights[1], 1, 2);  // the private copy keeps its range
    EXPECT_EQ(lightSum(), 2u + 4u);
    HandleClose(model);
    for (HGrLight light : lights) HandleClose(light);
    HandleClose(shared);
    HandleClose(exclusive);
    HandleClose(geoset);
}

TEST(GrModel, EqualDepthsKeepTheirOrder) {
    World world;
    HGrGeoset geoset = CreateBox(1);
    std::vector<HGrModel> models;
    const auto draw = [&](u32 flags) {
        world.ddi.log.clear();
        GrDeviceDrawModels(nullptr, static_cast<u32>(models.size()), models.data(), flags);
        GrDeviceEndSubFrame(nullptr);
        std::vector<u32> order;
        for (const DdiCmdBatch * batch : world.ddi.All<DdiCmdBatch>()) {
            for (u32 offset = batch->size; offset < batch->batchBytes;) {
                const auto * command =
                    reinterpret_cast<const GrCommand *>(reinterpret_cast<const u8 *>(batch) + offset);
                offset += command->size;
                if (command->type == DDI_CMD_DRAW_GEOSET)
                    order.push_back(static_cast<const DdiCmdDraw *>(command)->model);
            }
        }
        for (u32 & id : order) {
            id = static_cast<u32>(
                std::find_if(models.begin(), models.end(),
                             [=](HGrModel model) { return GrModelFromHandle(model)->Id() == id; }) -
                models.begin());
        }
        return order;
    };
    const auto clear = [&] {
        for (HGrModel model : models) HandleClose(model);
        models.clear();
    };
    // Interface models all have the same depth, so their order depends on the sort algorithm and must not change.
    for (u32 i = 0; i < 5; ++i) models.push_back(world.CreateModel({0, 0, 100}, 9, geoset));
    EXPECT_EQ(draw(0), (std::vector<u32>{2, 1, 0, 3, 4}));
    clear();
    for (const f32 z : {100.0f, 300.0f, 200.0f}) models.push_back(world.CreateModel({0, 0, z}, 9, geoset));
    EXPECT_EQ(draw(0), (std::vector<u32>{1, 2, 0}));
    clear();
    // Opaque models: shaders are ordered by their nearest model. GR_DRAW_KEEP_DEPTHS keeps the order of the previous
    // call.
    for (const auto & [z, material] : {std::pair{50.0f, 8u}, {300.0f, 10u}, {10.0f, 10u}, {200.0f, 8u}})
        models.push_back(world.CreateModel({0, 0, z}, material, geoset));
    const auto order = draw(0);
    EXPECT_EQ(std::set(order.begin(), order.begin() + 2), (std::set<u32>{1, 2}));
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {0, 0, 900});
    GrModelSetTransform(models[2]);
    GrTransformPop(GR_TRANSFORM_MODEL);
    EXPECT_EQ(draw(GR_DRAW_KEEP_DEPTHS), order);
    EXPECT_NE(draw(0), order);
    EXPECT_TRUE(draw(GR_DRAW_LAST_SORT_GROUP).empty());
    clear();
    HandleClose(geoset);
}

// A queued model may be closed, and its constants changed, before the frame ends.
TEST(GrModel, QueuedModelSurvivesEarlyClose) {
    World world;
    HGrGeoset geoset = CreateBox(1);
    HGrModel model = world.CreateModel({0, 0, 10}, 0, geoset);
    for (const u32 index : {5u, 1u, 3u, 1u})
        GrModelSetSubmodelConstant(model, 0, index, {{static_cast<f32>(index), 0, 0, 0}});
    GrDeviceDrawModels(nullptr, 1, &model, 0);
    for (u32 index = 10; index < 100; ++index) GrModelSetSubmodelConstant(model, 0, index, {});
    EXPECT_VERIFY(GrModelSetMaterial(model, world.materials[1]));
    u32 count = 0;
    world.ddi.onCommand = [&](u32, const GrCommand * command) {
        if (command->type != DDI_CMD_BATCH) return;
        const auto * draw = reinterpret_cast<const DdiCmdDraw *>(reinterpret_cast<const u8 *>(command) + 48);
        ASSERT_EQ(draw->constantCount, 3u);
        EXPECT_EQ(draw->Constants()[1].index, 3u);
        EXPECT_EQ(draw->Constants()[2].value[0], 5.0f);
        const GrMatrix3x4 * matrices =
            world.ddi.callbacks->getGroupMatrices3x4(draw->model, draw->submodel, &count);
        EXPECT_EQ(matrices[0].m[2][3], 10.0f);
    };
    HandleClose(model);
    EXPECT_VERIFY(GrDeviceEndSubFrame(nullptr));  // the early close is reported, but the model is still drawn
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(IdMgrCountLive(DDI_ID_MODEL), 0u);
    world.ddi.onCommand = nullptr;
    HandleClose(geoset);
}

// Closing a device in mid-frame still draws its queued models. Each device gets its own copy of the lights.
TEST(GrModel, EachDeviceReceivesItsLights) {
    World world;
    const HGrDevice second = GrDeviceCreate(GR_INTERFACE_DX9);
    const HGrLight light = GrLightCreate(GR_LIGHT_DIRECTIONAL, ~0u, 1);
    const HGrGeoset geoset = CreateBox(1);
    const HGrModel model = world.CreateModel({0, 0, 10}, 2, geoset);
    GrDeviceDrawModels(nullptr, 1, &model, 0);
    GrDeviceDrawModels(nullptr, 1, &model, 0);
    GrDeviceDrawModels(second, 1, &model, 0);
    GrDeviceEndSubFrame(nullptr);
    EXPECT_EQ(world.ddi.All<DdiCmdLight>().size(), 1u);
    HandleClose(model);
    EXPECT_VERIFY(HandleClose(second));
    EXPECT_EQ(world.ddi.All<DdiCmdLight>().size(), 2u);
    EXPECT_EQ(world.ddi.All<DdiCmdBatch>().size(), 3u);
    HandleClose(geoset);
    HandleClose(light);
}

// Three quads behind each other along z, and a dynamic geometry in front, which rays ignore.
TEST(GrModel, RaysFindNearestVisibleSubmodel) {
    World world;
    const HGrDynaset set = GrDynasetCreate(GR_FVF_POSITION);
    const auto wall = [](f32 z) { return GrBuildQuadGeoset({-1, -1, 1, 1}, z, GR_BUILD_UV_COVER); };
    const HGrGeoset parts[] = {wall(1), wall(3), wall(2), set};
    const HGrMaterial opaque = world.materials[0], materials[] = {world.materials[1], opaque, opaque, opaque};
    const HGrModel model = GrModelCreate(4, parts, materials, nullptr, nullptr);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {100, 0, 10});
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, 2);
    GrModelSetTransform(model);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    struct Case {
        f32 x, slope, toBeat;
        u32 flags;
        bool isThirdVisible;
        f32 expected;
    };
    static constexpr Case cases[] = {
        {100.5f, 0, 50, 0, true, 12},
        {100.5f, 0, 50, GR_INTERSECT_OPAQUE_ONLY, true, 14},
        {100.5f, 0, 50, GR_INTERSECT_OPAQUE_ONLY, false, 16},
        {100.5f, 0, 11, 0, true, 11},
        {103, 0, 50, 0, true, 50},
        {103, 0.075f, 50, 0, true, 14},  // the cone reaches the quads' edge at z = 13.3
    };
    for (const Case & each : cases) {
        f32 distance = each.toBeat;
        GrModelSetSubmodelVisible(model, 2, each.isThirdVisible);
        const bool isHit =
            GrModelIntersectRay(model, {each.x, 0.3f, 0}, {0, 0, 1}, each.slope, &distance, each.flags);
        EXPECT_NEAR(distance, each.expected, 1e-3f) << &each - cases;
        EXPECT_EQ(isHit, each.expected < each.toBeat) << &each - cases;
    }
    f32 distance = 50;
    EXPECT_FALSE(GrModelIntersectRay(model, {100.5f, 0.3f, 30}, {0, 0, -1}, 0, &distance))
        << "back faces must not be hit";
    const HGrMaterial leaf = GrMaterialCreateSolid(0xFFFFFFFF, GR_MATERIAL_DISABLE_CULLING);
    GrModelSetSubmodelMaterial(model, 0, leaf);
    for (const f32 slope : {0.0f, 0.01f}) {
        distance = 50;
        EXPECT_TRUE(GrModelIntersectRay(model, {100.5f, 0.3f, 30}, {0, 0, -1}, slope, &distance));
        EXPECT_NEAR(distance, 18, 1e-3f) << "two-sided materials are hit from behind";
    }
    HandleClose(leaf);
    LogCapture log;
    distance = 50;
    EXPECT_VERIFY(GrModelIntersectRay(model, {100, 0, 0}, {0, 0, 2}, 0, &distance));
    EXPECT_EQ(log.Take(), "(0, 0, 2) magnitude 2|");
    HandleClose(model);
    for (HGrGeoset part : parts) HandleClose(part);
}

TEST(GrModel, CombinedPartsKeepTheirPositions) {
    struct Vertex {
        Coord3f at, normal;
        Coord2f own, fromPosition, zero;
    };
    static constexpr u32 MODES =
        GR_COMBINE_TEXCOORDS_ZERO | GR_COMBINE_TEXCOORDS_POSITION << 4 | GR_COMBINE_TEXCOORDS_ZERO << 8;
    World world;
    const HGrGeoset quad = GrBuildQuadGeoset({0, 0, 1, 2}, 0, GR_BUILD_UV_COVER);
    const GrModelPart plain = {quad, {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, {1, 0, 0}, {0, 1, 0}};
    const GrModelPart turned = {
        quad, {{0, 0, 1, 10}, {0, 1, 0, 20}, {-1, 0, 0, 30}}, {0.5f, 0, 0.25f}, {0, 1, 3}};
    std::vector<GrModelPart> parts = {plain, turned};
    const auto combine = [&] {
        return GrModelCreateCombined(static_cast<u32>(parts.size()), parts.data(), world.materials[0], MODES);
    };
    const HGrModel model = combine();
    const GrGeosetData & data = GrModelFromHandle(model)->Submodel(0)->geoset->Data();
    ASSERT_EQ(data.stride, sizeof(Vertex));
    ASSERT_EQ(data.indices.Count(), 12u);
    const auto last = MemLoad<Vertex>(data.vertices.Data() + data.indices.Top() * sizeof(Vertex));
    EXPECT_EQ(last.at, (Coord3f{10, 22, 29}));
    EXPECT_EQ(last.normal, (Coord3f{-1, 0, 0}));
    EXPECT_EQ(last.own, (Coord2f{0.75f, 3}));
    EXPECT_EQ(last.fromPosition, (Coord2f{10, 20}));
    EXPECT_EQ(last.zero, (Coord2f{0, 0}));
    HandleClose(model);

    parts.resize(GR_MAX_VERTICES / 4, plain);
    const HGrModel largest = combine();
    ASSERT_TRUE(largest);
    EXPECT_EQ(GrModelFromHandle(largest)->Submodel(0)->geoset->Data().indices.Top(), 0xFFFF);
    HandleClose(largest);
    parts.push_back(plain);
    EXPECT_FALSE(combine());  // indices would exceed 16 bits
    HandleClose(quad);
}

TEST(GrModel, ChangesPreserveOtherSubmodels) {
    World world;
    const HGrGeoset geoset = CreateBox(1);
    const HGrModel model = world.CreateModel({0, 0, 10}, 0, geoset);
    GrModel & object = *GrModelFromHandle(model);
    const GrTexOp op = GR_TEXOP_LOAD;
    const u32 flags = GR_TEXFLAG_TRANSFORM;
    const i32 fifth = 4;
    const HGrMaterial moving = GrMaterialCreate(1, &world.textures[0], &op, &flags, nullptr, &fifth, 0, 0);
    GrModelSetColor(model, 0x11223344);
    GrModelSetAlpha(model, 0x80);
    GrModelSetMaterial(model, moving);
    GrModelSetGeosets(model, 1, &geoset);
    EXPECT_VERIFY(GrModelSetSubmodelGeoset(model, 1, geoset));
    EXPECT_EQ(object.Submodel(0)->color, 0x80223344u);
    EXPECT_EQ(object.TexTransforms(GR_TEX_TRANSFORMS_MAIN).Count(), 5u);
    EXPECT_EQ(object.TexTransforms(GR_TEX_TRANSFORMS_BUMP).Count(), 5u);

    GrModelSetTag(model, 0xC0DE);
    const HGrModel clone = GrModelClone(model);
    EXPECT_EQ(DdiModelGetTag(GrModelFromHandle(clone)->Id()), 0u);
    GrModelLoadTransform(clone, 0);
    EXPECT_EQ(GrMatrixGetTranslation(GrTransformGetMatrix(GR_TRANSFORM_MODEL)), (Coord3f{0, 0, 10}));
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    EXPECT_VERIFY(GrModelsReleaseCached(1, &clone));
    HandleClose(clone);

    LogCapture log;
    GrModelsAddCached(1, &model);
    EXPECT_VERIFY(HandleClose(model));
    EXPECT_TRUE(log.Take().starts_with("Model 0xc0de closed while cached."));
    HandleClose(moving);
    HandleClose(geoset);
}

// Each group's matrix is the average of its transforms, also after single updates, cloning and a change of geometry.
TEST(GrModel, GroupsFollowTheirTransforms) {
    World world;
    TestRandom random;
    for (u32 round = 0; round < 200; ++round) {
        struct Layout {
            std::vector<u32> counts, transforms;
            HGrGeoset geoset;
        };
        u32 bones = 0;
        const auto make = [&](u32 groups) {
            Layout layout;
            for (u32 i = 0; i < groups; ++i) {
                layout.counts.push_back(1 + random.Below(4));
                for (u32 j = 0; j < layout.counts.back(); ++j) layout.transforms.push_back(random.Below(12));
            }
            bones = 1 + *std::max_element(layout.transforms.begin(), layout.transforms.end());
            layout.geoset = CreateBox(1, groups, layout.counts, layout.transforms);
            return layout;
        };
        Layout layout = make(2 + random.Below(6));
        std::vector<GrMatrix> expected(12, GrMatrix{});
        HGrModel model = GrModelCreate(1, &layout.geoset, &world.materials[0], nullptr, nullptr);
        for (u32 step = 0; step < 20; ++step) {
            for (u32 i = 0; i < bones; ++i) {
                if (!random.OneIn(3)) continue;
                GrTransformIdentity(GR_TRANSFORM_MODEL);
                GrTransformTranslate(GR_TRANSFORM_MODEL,
                                     {random.Unit() * 100, random.Unit() * 100, random.Unit()});
                GrTransformRotate(GR_TRANSFORM_MODEL, random.Unit(), {0, 0, 1});
                GrModelSetTransform(model, i);
                expected[i] = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
            }
            if (random.OneIn(6)) {
                HGrModel clone = GrModelClone(model);
                HandleClose(std::exchange(model, clone));
            }
            if (random.OneIn(6)) {
                Layout other = make(static_cast<u32>(layout.counts.size()));
                GrModelSetSubmodelGeoset(model, 0, other.geoset);
                HandleClose(std::exchange(layout, other).geoset);
            }
            const GrMatrix3x4 * actual = GrModelFromHandle(model)->UpdateCombiner().Matrices(0);
            for (u32 group = 0, firstTransform = 0; group < layout.counts.size();
                 firstTransform += layout.counts[group++]) {
                for (u32 i = 0; i < 12; ++i) {
                    f64 sum = 0;
                    for (u32 j = 0; j < layout.counts[group]; ++j)
                        sum += expected[layout.transforms[firstTransform + j]].m[i / 4][i % 4];
                    ASSERT_NEAR(actual[group].m[i / 4][i % 4], sum / layout.counts[group], 1e-4)
                        << round << ' ' << step;
                }
            }
        }
        HandleClose(model);
        HandleClose(layout.geoset);
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
}

TEST(GrModel, InvalidTransformsAreRejected) {
    World world;
    HGrGeoset geoset = CreateBox(1);
    HGrModel model = world.CreateModel({0, 0, 10}, 0, geoset);
    for (const f32 bad : {NAN, INFINITY, 1e6f}) {
        GrMatrix matrix = GR_MATRIX_IDENTITY;
        matrix.m[0][3] = bad;
        GrTransformLoad(GR_TRANSFORM_MODEL, matrix);
        GrModelSetTransform(model);
        EXPECT_EQ(GrModelFromHandle(model)->UpdateCombiner().Matrices(0)->m[0][3], 0.0f);
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    const GrModelsExtent extent = GrModelsGetExtent(1, &model, {3, 0});
    EXPECT_NEAR(extent.radius, 3 + std::sqrt(3.0f), 0.03f);
    EXPECT_NEAR(extent.zMin, -std::sqrt(3.0f), 0.02f);
    HandleClose(model);
    HandleClose(geoset);
}
