// scene.h - models in files of an archive in memory, drawn on the real device.
#pragma once
#include "engine/gr/img/grimage.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "files.h"
#include "testlib/grpicture.h"

class ModelScene : public GrPictureTest {
protected:
    explicit ModelScene(const Coord2u & dims = {512, 512}) : GrPictureTest(dims) {}

    void SetUp() override {
        files = std::make_unique<ModelFiles>();
        GrPictureTest::SetUp();
        GrTextureSetModificationBudget(false);
        AddLight({-0.5f, -0.7f, 0.6f}, 0xFFFFF0E0, 0.8f, 0xFF607088);
    }
    void TearDown() override {
        for (HandleRec * handle : m_kept) HandleClose(handle);
        ModelShutdown();
        GrPictureTest::TearDown();
        files.reset();
        EXPECT_EQ(HandleCount(), 0u);
    }

    static std::u16string PathOf(u32 fileId) { return ModelFiles::PathOf(fileId); }
    static void           Write(u32 fileId, const TArray<u8> & bytes) { ModelFiles::Write(fileId, bytes); }
    template <class F>
    static void WriteTexture(u32 fileId, const F & colorAt, u32 side = 64) {  // of u and v from 0 to 1
        ImgBits bits = ImgAlloc(GR_FORMAT_ARGB8888, {side, side}, 1, nullptr);
        u32 *   pixel = reinterpret_cast<u32 *>(bits[0]);
        for (u32 i = 0; i < side * side; ++i)
            *pixel++ = colorAt((static_cast<f32>(i % side) + 0.5f) / static_cast<f32>(side),
                               (static_cast<f32>(i / side) + 0.5f) / static_cast<f32>(side));
        TArray<u8> bytes;
        EXPECT_TRUE(GrImageEncode(&bytes, u"dds", bits, nullptr, GR_FORMAT_ARGB8888, {side, side}, 1));
        GrImageFree(bits);
        Write(fileId, bytes);
    }

    HModel Keep(HModel model) {
        m_kept.push_back(model);
        return model;
    }
    HModel Load(u32 fileId, const Coord3f & at = {}, u32 flags = 0) {
        return Keep(ModelLoad(PathOf(fileId).c_str(), at, flags));
    }
    void AddLight(const Coord3f & direction, u32 color, f32 intensity, u32 secondary) {
        const HGrLight light = GrLightCreate(GR_LIGHT_DIRECTIONAL, color, intensity);
        GrLightSetDirection(light, MathNormalizeCopy(direction), false);
        GrLightSetColorSecondary(light, secondary, 0.6f);
        GrLightEnable(light);
        m_kept.push_back(light);
    }

    void Look(const Coord3f & eye, const Coord3f & target) {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.8f, 5000, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, {0, 0, -1});
        ModelViewSet(eye, MathNormalizeCopy(target - eye));
    }
    void Animate(f32 seconds, u32 flags = 0) {  // all that were loaded and stand by themselves
        renderables.Clear();
        for (HandleRec * handle : m_kept) {
            if (handle->type->name == std::string_view("HModel"))
                ModelAnimate(static_cast<HModel>(handle), seconds, &renderables, flags);
        }
    }
    void Frame(u32 background = 0xFF39424E) {
        files->disk.Run();
        GrModelsCaptureTransform(renderables.Count(), renderables.Data());
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, background);
        GrDeviceDrawModels(device, renderables.Count(), renderables.Data(), 0);
    }
    // Textures arrive over some frames.
    void Picture(const char * name, u32 background = 0xFF39424E) {
        for (u32 i = 0; i < 4; ++i) {
            Frame(background);
            GrDeviceEndFrame(device);
        }
        Frame(background);
        Capture(name);
        GrDeviceEndFrame(device);
    }

    std::unique_ptr<ModelFiles> files;
    TArray<HGrModel>            renderables;

private:
    std::vector<HandleRec *> m_kept;
};
