// modelstage.h - models on the real device: lights, a camera, and pictures.
#pragma once
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/model.h"
#include "testlib/grpicture.h"

// Draws kept models with a default light and a camera, and saves the result as a picture. Models
// and lights share one list of handles, from which Animate picks the models and TearDown closes
// everything. Frame draws the result of the last Animate, so without that call only the background
// appears.
class ModelRenderTest : public GrRenderTest {
protected:
    explicit ModelRenderTest(const Coord2u & dims) : GrRenderTest(dims) {}

    void SetUp() override {
        GrRenderTest::SetUp();
        AddLight({-0.5f, -0.7f, 0.6f}, 0xFFFFF0E0, 0.8f, 0xFF607088);
    }
    void TearDown() override {
        for (HandleRec * handle : m_kept) HandleClose(handle);
        // Comes after the loop, so that kept models are closed before the model code shuts down.
        ModelShutdown();
        GrRenderTest::TearDown();
    }
    // Frame calls this before it draws. A derived fixture can block here until its files are
    // there.
    virtual void Wait() {}  // for what is read

    HModel Keep(HModel model) {
        m_kept.push_back(model);
        return model;
    }
    void AddLight(const Coord3f & direction, u32 color, f32 intensity, u32 secondary) {
        const HGrLight light = GrLightCreate(GR_LIGHT_DIRECTIONAL, color, intensity);
        GrLightSetDirection(light, MathNormalizeCopy(direction), false);
        GrLightSetColorSecondary(light, secondary, 0.6f);
        GrLightEnable(light);
        // Keeping the light here lets TearDown close it. Animate passes over it because of its
        // type name.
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
        // Each call starts from an empty list, otherwise a second Animate would make Frame draw
        // the same models twice.
        renderables.Clear();
        for (HandleRec * handle : m_kept) {
            if (handle->type->name == std::string_view("HModel"))
                ModelAnimate(static_cast<HModel>(handle), seconds, &renderables, flags);
        }
    }
    void Frame(u32 background = 0xFF39424E) {
        Wait();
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
        // One more frame is drawn and captured while it is still open, since GrDeviceEndFrame
        // follows only after Capture.
        Frame(background);
        Capture(name);
        GrDeviceEndFrame(device);
    }

    TArray<HGrModel> renderables;

private:
    std::vector<HandleRec *> m_kept;
};
