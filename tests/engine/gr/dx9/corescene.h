// corescene.h - fixture with the real graphics core, back end and device.
#pragma once
#include "engine/gr/img/img.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/grrendertest.h"
#include <cmath>

const u32 WIDTH = 320;
const u32 HEIGHT = 200;

class GrDx9Test : public GrRenderTest {
protected:
    GrDx9Test() : GrRenderTest({WIDTH, HEIGHT}) {}

    std::vector<u32> Capture(const char * name) {
        GrRenderTest::Capture(name);
        return pixels;
    }
};

// Three lit, textured boxes on a table.
struct Scene {
    std::vector<HGrModel> models;
    HGrLight sun = GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 0.9f);
    HGrLight lamp = GrLightCreate(GR_LIGHT_OMNI, 0xFFFF8020, 1);

    Scene() {
        GrLightSetDirection(sun, {0.48f, 0.6f, -0.64f}, GR_WORLD_SPACE);
        GrLightSetColorSecondary(sun, 0xFF8080FF, 0.3f);
        GrLightSetPosition(lamp, {-1, -2, 1.5f}, GR_WORLD_SPACE);
        GrLightSetRange(lamp, 0, 40);
        GrLightEnable(sun);
        GrLightEnable(lamp);
        for (u32 i = 0; i < 3; i++)
            AddBox({-0.7f, -0.7f, 0}, {0.7f, 0.7f, 1.4f}, static_cast<f32>(i) * 2 - 2,
                   0.4f * static_cast<f32>(i + 1), 0xFFC04020 >> (i * 4) | 0xFF000000);
        AddBox({-4, -2, -0.2f}, {4, 2, 0}, 0, 0, 0xFF806040);
    }
    ~Scene() {
        for (HGrModel model : models) HandleClose(model);
        HandleClose(sun);
        HandleClose(lamp);
    }
    void AddBox(const Coord3f & min, const Coord3f & max, f32 x, f32 angle, u32 color) {
        ImgBits art = ImgAlloc(GR_FORMAT_ARGB8888, {64, 64}, 1, nullptr);
        for (u32 i = 0; i < 64 * 64; i++)
            reinterpret_cast<u32 *>(art[0])[i] = (i / 8 ^ i / 512) & 1 ? 0xFFFFFFFF : color;
        HGrTexture texture = GrTextureCreate(art, GR_FORMAT_ARGB8888, {64, 64}, 1, 0);
        const GrTexOp op = GR_TEXOP_LOAD;
        const u32 flags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR;
        HGrMaterial material = GrMaterialCreate(1, &texture, &op, &flags, nullptr, nullptr, 0, 0);
        HGrGeoset box = GrBuildBoxGeoset(min, max);
        HGrModel model = GrModelCreate(1, &box, &material, nullptr, nullptr);
        GrTransformPush(GR_TRANSFORM_MODEL);
        GrTransformTranslate(GR_TRANSFORM_MODEL, {x, 0, 0});
        GrTransformRotate(GR_TRANSFORM_MODEL, angle, {0, 0, 1});
        GrModelSetTransform(model);
        GrTransformPop(GR_TRANSFORM_MODEL);
        HandleClose(box);
        HandleClose(material);
        HandleClose(texture);
        MemFree(art);
        models.push_back(model);
    }
    void Draw(HGrDevice device, f32 eyeHeight) {
        const f32 length = std::sqrt(64 + eyeHeight * eyeHeight);
        GrTransformPush(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, {0, -8, eyeHeight}, {0, 0, 0},
                          {0, eyeHeight / length, 8 / length});
        GrModelsCaptureTransform(static_cast<u32>(models.size()), models.data());
        GrTransformPop(GR_TRANSFORM_VIEW);
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF203040);
        GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
        GrDeviceEndSubFrame(device);
    }
};
