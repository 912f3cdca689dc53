// maptest.h - a small map on the real device, to which tests add props and plants.
#pragma once
#include "engine/map/map.h"
#include "mapmaker.h"
#include "terrain/stage.h"

class MapTest : public TerrainTest {
protected:
    void TearDown() override {
        if (MapIsCreated()) MapDestroy();
        ModelShutdown();
        TerrainTest::TearDown();
    }
    void LoadMap(MapMaker * maker) {
        AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
        maker->tiles = {500, 501, 502, 503};
        static u32 s_fileId = 4711;  // new for each map, because converted maps are stored
        ++s_fileId;
        const std::u16string path = ModelFiles::ToPath(s_fileId);
        const std::vector<u8> file = maker->Make(path.c_str());
        TArray<u8> bytes;
        bytes.AddArray(file.data(), static_cast<u32>(file.size()));
        ModelFiles::Write(s_fileId, bytes);
        ASSERT_TRUE(MapCreate(path.c_str()));
    }
    template <class F>
    static void WriteTexture(u32 fileId, const F & colorAt) {  // 64 x 64 texels
        constexpr Coord2u DIMS = {64, 64};
        const ImgBits image = GrImageAlloc(GR_FORMAT_ARGB8888, DIMS, 1, nullptr);
        for (u32 i = 0; i < DIMS.x * DIMS.y; ++i) MemStore(image[0] + 4 * i, colorAt(i % DIMS.x, i / DIMS.x));
        TArray<u8> bytes;
        ASSERT_TRUE(GrImageEncode(&bytes, u"dds", image, nullptr, GR_FORMAT_ARGB8888, DIMS, 1));
        GrImageFree(image);
        ModelFiles::Write(fileId, bytes);
    }
    // Saves the last frame.
    void CaptureView(const char * name, const Coord3f & eye, const Coord3f & target, f32 seconds) {
        constexpr f32 STEP = 0.1f;
        PointCamera(eye, target);
        for (; seconds > 0; seconds -= STEP) {
            TArray<HGrModel> models;
            Coord3f direction;
            ModelTick(STEP);
            MapUpdate(STEP, eye, target, {0, 0, -1}, &direction);
            MapRender(STEP, &models, nullptr, nullptr, nullptr);
            files->disk.Run();
            GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF9DB8D8);
            GrDeviceDrawModels(device, models.Count(), models.Data(), 0);
            if (seconds <= STEP) Capture(name);
            GrDeviceEndFrame(device);
        }
    }
};
