// modelrendertest.h - fixture for tests that render models with the real device.
#pragma once
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/model.h"
#include "testlib/grrendertest.h"

// Sets up one default light and a camera, keeps the models of a test, and draws them into a
// picture. Keep and AddLight put their handles into one list: Animate walks it to collect what can
// be drawn, and TearDown closes it. Drawing shows only what the last Animate has collected, so a
// test keeps a model, sets the camera and animates before it calls DrawFrame or RenderImage.
class ModelRenderTest : public GrRenderTest {
protected:
    explicit ModelRenderTest(const Coord2u & dims) : GrRenderTest(dims) {}

    void SetUp() override {
        GrRenderTest::SetUp();
        AddLight({-0.5f, -0.7f, 0.6f}, 0xFFFFF0E0, 0.8f, 0xFF607088);
    }
    void TearDown() override {
        // The handles are closed while the model code and the base fixture are still up, and only
        // then do these two shut down.
        for (HandleRec * handle : m_handles) HandleClose(handle);
        ModelShutdown();
        GrRenderTest::TearDown();
    }
    virtual void WaitForLoads() {}

    HModel Keep(HModel model) {  // closes the model in TearDown
        m_handles.push_back(model);
        return model;
    }
    void AddLight(const Coord3f & direction, u32 color, f32 intensity, u32 secondary) {
        const HGrLight light = GrLightCreate(GR_LIGHT_DIRECTIONAL, color, intensity);
        GrLightSetDirection(light, MathNormalizeCopy(direction), GR_WORLD_SPACE);
        GrLightSetColorSecondary(light, secondary, 0.6f);
        GrLightEnable(light);
        m_handles.push_back(light);
    }

    void SetCamera(const Coord3f & eye, const Coord3f & target) {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.8f, 5000, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, {0, 0, -1});
        // The model code gets the view separately from the transforms. eye and target must differ,
        // because a direction of length zero cannot be normalized.
        ModelViewSet(eye, MathNormalizeCopy(target - eye));
    }
    void Animate(f32 seconds, u32 flags = 0) {  // all kept models
        renderables.Clear();
        for (HandleRec * handle : m_handles) {
            // The list also holds lights, so the cast is valid only after this check. string_view
            // makes it compare characters, not pointers.
            if (handle->type->name == std::string_view("HModel"))
                ModelAnimate(static_cast<HModel>(handle), seconds, &renderables, flags);
        }
    }
    void DrawFrame(u32 background = 0xFF39424E) {
        WaitForLoads();
        GrModelsCaptureTransform(renderables.Count(), renderables.Data());
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, background);
        GrDeviceDrawModels(device, renderables.Count(), renderables.Data(), 0);
    }
    // Draws several frames, because textures are uploaded over some frames.
    void RenderImage(const char * name, u32 background = 0xFF39424E) {
        for (u32 i = 0; i < 4; ++i) {
            DrawFrame(background);
            GrDeviceEndFrame(device);
        }
        // The fifth frame is captured before it is ended, unlike the four before it.
        DrawFrame(background);
        Capture(name);
        GrDeviceEndFrame(device);
    }

    TArray<HGrModel> renderables;

private:
    std::vector<HandleRec *> m_handles;
};
