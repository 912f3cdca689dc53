// stage.h - a terrain on the real device, with tile textures in an archive in memory.
#pragma once
#include "../../model/files.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "ground.h"
#include "testlib/grrendertest.h"
#include "tileart.h"

// Draws terrains on a test device and captures pictures of them. A derived test adds tile
// textures, stores a loaded record in terrain, points the camera and then captures. The record
// belongs to the fixture, which destroys it in TearDown before the device test and the files go.
// Adding textures and drawing share the files' disk, which both of them run.
class TerrainTest : public GrRenderTest {
protected:
    explicit TerrainTest(const Coord2u & dims = {640, 480}) : GrRenderTest(dims) {}

    void SetUp() override {
        files = std::make_unique<ModelFiles>();
        GrRenderTest::SetUp();
        Light(0.35f, 0.75f);
    }
    void TearDown() override {
        if (terrain) TrnDestroy(terrain);
        GrRenderTest::TearDown();
        files.reset();
        // Comes last, because terrain, base fixture and files must have released their handles by
        // then.
        EXPECT_EQ(HandleCount(), 0u);
    }

    static void Light(f32 ambient, f32 sun) {
        TrnTexSetLightConstants({0xFFB8C8FF, ambient, 0xFFFFF0D8, sun, 0.785f}, {0.7071f, 0, 0.7071f});
    }
    // One file per colour: grass, sand...
    MapFileNames AddTerrainTypes(std::initializer_list<u32> colors) {
        MapFileNames names;
        // Ids restart at 500 with each call, so a second call in one test writes to the same ids.
        u32 id = 500;
        for (const u32 color : colors) {
            const std::vector<u8> file = MakeTileFile(color, 0.35f);
            TArray<u8> bytes;
            bytes.AddArray(file.data(), static_cast<u32>(file.size()));
            ModelFiles::Write(id, bytes);
            names.Add(id++);
        }
        files->disk.Run();
        return names;
    }

    void PointCamera(const Coord3f & eye, const Coord3f & target) {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.9f, 40000, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        // Up is -z, as smaller z means higher ground.
        GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, {0, 0, -1});
    }
    void CaptureTerrain(const char * name) {
        TArray<HGrModel> models;
        TrnRender(terrain, MAP_VIEW_NORMAL, &models);
        // The disk runs before each of the three frames and only the last one is captured, so
        // textures that arrive between frames can still get into the picture.
        for (u32 i = 0; i < 3; ++i) {
            files->disk.Run();
            GrModelsCaptureTransform(models.Count(), models.Data());
            GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF9DB8D8);
            GrDeviceDrawModels(device, models.Count(), models.Data(), 0);
            if (i == 2) Capture(name);
            GrDeviceEndFrame(device);
        }
    }

    std::unique_ptr<ModelFiles> files;
    TerrainRecord * terrain = nullptr;
};
