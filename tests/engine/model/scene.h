// scene.h - draws models from an archive in memory with the real device.
#pragma once
#include "engine/gr/img/grimage.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex2d.h"
#include "files.h"
#include "testlib/modelrendertest.h"

// Owns the archive that the models are read from. A test writes its files first and then loads
// them by the same id.
class ModelSceneTest : public ModelRenderTest {
protected:
    explicit ModelSceneTest(const Coord2u & dims = {512, 512}) : ModelRenderTest(dims) {}

    void SetUp() override {
        // The archive is created before the base class starts and released after it has shut down,
        // so it outlives everything that may read from it. Handles are counted last, when nothing
        // should hold one.
        files = std::make_unique<ModelFiles>();
        ModelRenderTest::SetUp();
        GrTextureLimitModifications(false);
    }
    void TearDown() override {
        ModelRenderTest::TearDown();
        files.reset();
        EXPECT_EQ(HandleCount(), 0u);
    }
    void WaitForLoads() override { files->disk.Run(); }

    static std::u16string ToPath(u32 fileId) { return ModelFiles::ToPath(fileId); }
    static void Write(u32 fileId, const TArray<u8> & bytes) { ModelFiles::Write(fileId, bytes); }
    // Colours are sampled at pixel centres: with 64 pixels a side, u runs from 0.5 / 64 to 63.5 /
    // 64 and never reaches 0 or 1. The picture is encoded before its bits are freed, and only the
    // encoded bytes are written.
    template <class F>
    // `colorAt` takes u and v from 0 to 1.
    static void WriteTexture(u32 fileId, const F & colorAt, u32 side = 64) {
        ImgBits bits = ImgAlloc(GR_FORMAT_ARGB8888, {side, side}, 1, nullptr);
        u32 * pixel = reinterpret_cast<u32 *>(bits[0]);
        for (u32 i = 0; i < side * side; ++i)
            *pixel++ = colorAt((static_cast<f32>(i % side) + 0.5f) / static_cast<f32>(side),
                               (static_cast<f32>(i / side) + 0.5f) / static_cast<f32>(side));
        TArray<u8> bytes;
        EXPECT_TRUE(GrImageEncode(&bytes, u"dds", bits, nullptr, GR_FORMAT_ARGB8888, {side, side}, 1));
        GrImageFree(bits);
        Write(fileId, bytes);
    }

    // The handle goes through Keep, so a test may ignore the result, as PostProcRenderTest does.
    HModel Load(u32 fileId, const Coord3f & position = {}, u32 flags = 0) {
        return Keep(ModelLoad(ToPath(fileId).c_str(), position, flags));
    }
    std::unique_ptr<ModelFiles> files;
};
