// Tests of complete scenes with the graphics core, the back end and OpenGL.
#include "corescene.h"
#include "engine/gr/dx9/dx9adapter.h"
#include <algorithm>

TEST_F(GrDx9Test, SceneIsRendered) {
    GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 1.0f, 100, GR_PERSPECTIVE_HORIZONTAL);
    Scene scene;
    scene.Draw(device, 5);
    const std::vector<u32> above = Capture("dx9_core_boxes");
    GrDeviceEndFrame(device);
    EXPECT_EQ(above[0] & 0xFFFFFF, 0x203040u);
    EXPECT_NE(above[WIDTH * HEIGHT / 2 + WIDTH / 2] & 0xFFFFFF, 0x203040u);

    // View from below, as for reflections in water. The table is below the clip plane, so the boxes are visible.
    const GrFloat4 water = {{0, 0, 1, -0.1f}};
    GrDeviceSetClipPlanes(device, 1, &water);
    scene.Draw(device, -5);
    const std::vector<u32> below = Capture("dx9_core_from_below");
    GrDeviceSetClipPlanes(device, 0, nullptr);
    GrDeviceEndFrame(device);
    const auto covered = [](const std::vector<u32> & pixels) {
        return std::count_if(pixels.begin(), pixels.end(),
                             [](u32 argb) { return (argb & 0xFFFFFF) != 0x203040; });
    };
    EXPECT_GT(covered(below), 1000);
    EXPECT_LT(covered(below), covered(above) / 2) << "the table is gone";
}

// Later changes of a texture, such as new glyphs, must reach the device's copy: the changed area, on all levels.
TEST_F(GrDx9Test, ChangedTextureAreasReachTheDevice) {
    HGrTexture sheet = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {64, 64}, 0, GR_TEXTURE_ENABLE_MODIFICATION);
    HGrTexture red = GrTextureCreateSolid(0xFFFF0000), green = GrTextureCreateSolid(0xFF00FF00);
    const GrTexOp op = GR_TEXOP_LOAD;
    HGrMaterial material =
        GrMaterialCreate(1, &sheet, &op, nullptr, nullptr, nullptr, GR_MATERIAL_DISABLE_CULLING, 0);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, 1, 1}, 10);
    HGrModel quad = GrBuildQuad({0, 0, 1, 1}, 5, GR_BUILD_UV_COVER, material);
    auto draw = [&](const char * name) {
        GrModelResetTransform(quad);
        GrModelCaptureTransform(quad);
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF0000FF);
        GrDeviceDrawModels(device, 1, &quad, 0);
        GrDeviceEndSubFrame(device);
        const std::vector<u32> pixels = Capture(name);
        GrDeviceEndFrame(device);
        return pixels;
    };
    auto fill = [&](HGrTexture color, u32 x0, u32 y0, u32 x1, u32 y1) {
        for (u32 y = y0; y < y1; y += 4)
            for (u32 x = x0; x < x1; x += 4) {
                GrTextureBltRect(sheet, {x, y}, color, {0, 0, 4, 4}, 0, 0);
                if (color == green)
                    GrDeviceEndFrame(device);  // not drawn in between, so several areas are pending
            }
    };
    auto count = [](const std::vector<u32> & pixels, u32 color) {
        return std::count_if(pixels.begin(), pixels.end(),
                             [=](u32 pixel) { return (pixel & 0xFFFFFF) == color; });
    };
    fill(red, 0, 0, 64, 64);
    const std::vector<u32> redFrame = draw("dx9_core_sheet_red");
    fill(green, 16, 16, 48, 32);
    const std::vector<u32> greenFrame = draw("dx9_core_sheet_green");
    EXPECT_GT(count(redFrame, 0xFF0000), WIDTH * HEIGHT * 9 / 10);
    EXPECT_EQ(count(redFrame, 0x00FF00), 0);
    EXPECT_NEAR(static_cast<f64>(count(greenFrame, 0x00FF00)), WIDTH * HEIGHT / 8, WIDTH * HEIGHT / 50);
    for (HandleRec * handle : std::initializer_list<HandleRec *>{quad, material, sheet, red, green})
        HandleClose(handle);
}

// A texture used as a render target, and one with a copy of the back buffer. Drawn over the whole frame, both must
// show the original image.
TEST_F(GrDx9Test, RenderTargetsKeepTheImage) {
    Scene scene;
    const auto drawScene = [&] {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 1.0f, 100, GR_PERSPECTIVE_HORIZONTAL);
        scene.Draw(device, 5);
    };
    drawScene();
    const std::vector<u32> direct = Capture("dx9_core_direct");

    HGrTexture target = GrTextureCreateRenderTarget({16, 16}, false);
    const GrTexOp op = GR_TEXOP_LOAD;
    HGrMaterial material = GrMaterialCreate(1, &target, &op, nullptr, nullptr, nullptr, 0, 0);
    const f32 left = -0.5f / WIDTH, up = 0.5f / HEIGHT;  // pixel centres have integer coordinates
    HGrModel screen = GrBuildQuad({left, up, 1 + left, 1 + up}, 5, GR_BUILD_UV_COVER, material);
    const auto differences = [&](const char * name) {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, 1, 1}, 10);
        GrModelResetTransform(screen);
        GrModelCaptureTransform(screen);
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
        GrDeviceDrawModels(device, 1, &screen, 0);
        GrDeviceEndSubFrame(device);
        Capture(name);
        GrDeviceEndFrame(device);
        u32 count = 0;
        for (usize i = 0; i < direct.size(); i++) count += pixels[i] != direct[i];
        return count;
    };
    GrDevicePreloadTextures(device, 1, &target);  // the device has the small texture, and must replace it
    GrTextureSetRenderTargetDims(target, {WIDTH, HEIGHT}, GR_FORMAT_XRGB8888);
    EXPECT_TRUE(GrDeviceCopyBackBuffer(device, target));
    EXPECT_EQ(differences("dx9_core_copied"), 0u);

    GrDeviceSetRenderTarget(device, target);
    GrDeviceClear(device, DDI_CLEAR_COLOR, 0xFFFF00FF);
    GrDeviceSetRenderTarget(device, nullptr);
    EXPECT_EQ(differences("dx9_core_cleared"), WIDTH * HEIGHT);

    GrDeviceSetRenderTarget(device, target);
    drawScene();
    GrDeviceSetRenderTarget(device, nullptr);
    EXPECT_EQ(differences("dx9_core_target"), 0u);

    // A multisampled depth buffer cannot be used with a texture, which therefore has its own.
    GrDeviceSetParam(device, GrDeviceGetMode(device), GR_METRIC_MULTISAMPLE, 3);
    for (const Coord2u & dims : {Coord2u{16, 16}, Coord2u{WIDTH, HEIGHT}}) {
        GrTextureSetRenderTargetDims(target, dims, GR_FORMAT_XRGB8888);
        GrDeviceSetRenderTarget(device, target);
        drawScene();
        GrDeviceSetRenderTarget(device, nullptr);
    }
    EXPECT_LE(differences("dx9_core_target_antialiased"), WIDTH + HEIGHT);  // two edges are only half covered
    for (HandleRec * handle : std::initializer_list<HandleRec *>{screen, material, target})
        HandleClose(handle);
}

// Each setting must affect the next frame, and have no effect after it is reset.
TEST_F(GrDx9Test, SettingsCanChangeBetweenFrames) {
    GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 1.0f, 100, GR_PERSPECTIVE_HORIZONTAL);
    Scene scene;
    const auto drawWith = [&](GrMetric metric, u32 value) {
        GrDeviceSetParam(device, GrDeviceGetMode(device), metric, value);
        scene.Draw(device, 5);
        Capture("dx9_core_settings");
        GrDeviceEndFrame(device);
        return pixels;
    };
    const std::vector<u32> plain = drawWith(GR_METRIC_MIP_LINEAR, 0);
    for (const GrMetric metric :
         {GR_METRIC_MIP_LINEAR, GR_METRIC_ANISOTROPIC, GR_METRIC_TEXTURE_DETAIL, GR_METRIC_MULTISAMPLE}) {
        EXPECT_FALSE(drawWith(metric, 1) == plain) << metric;
        EXPECT_TRUE(drawWith(metric, 0) == plain) << metric;
    }
}

// Queries of the options screen.
TEST_F(GrDx9Test, AdapterIsDescribed) {
    char16_t name[8];
    u32 caps, memory;
    ASSERT_TRUE(GrDeviceGetAdapter(GR_INTERFACE_BEST, 0, ArrayLength(name), name, &caps, &memory));
    EXPECT_EQ(std::u16string(name).size(), ArrayLength(name) - 1);
    EXPECT_EQ(memory, GrDeviceGetMetric(device, GR_METRIC_VIDEO_MEMORY));
    EXPECT_FALSE(GrDeviceGetAdapter(GR_INTERFACE_BEST, 1, ArrayLength(name), name, nullptr, nullptr));
    EXPECT_EQ(name[0], 0);

    u32 modes = 0, width, height, bits, rate;
    for (; GrDeviceGetDisplayMode(GR_INTERFACE_BEST, 0, modes, &width, &height, &bits, &rate); modes++) {
        EXPECT_GT(width, height);
        EXPECT_EQ(bits, 24u);
    }
    EXPECT_GT(modes, 0u);

    const u32 all = GrDeviceGetMetric(device, GR_METRIC_CAPS);
    EXPECT_EQ(all & caps, caps);  // with a device, there are more capabilities
    GrDeviceDisableCaps(device, GR_CAP_VERTEX_SHADER_1_1);
    EXPECT_EQ(all - GrDeviceGetMetric(device, GR_METRIC_CAPS),
              GR_CAP_VERTEX_SHADER_1_1 | GR_CAP_VERTEX_SHADERS);
}
