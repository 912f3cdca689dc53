// Scenes as the game draws them: graphics core, back end, OpenGL.
#include "corescene.h"
#include <algorithm>

TEST_F(GrOverDx9, BoxesOnATable) {
    GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 1.0f, 100, GR_PERSPECTIVE_HORIZONTAL);
    Scene scene;
    scene.Draw(device, 5);
    const std::vector<u32> above = Capture("dx9_core_boxes");
    GrDeviceEndFrame(device);
    EXPECT_EQ(above[0] & 0xFFFFFF, 0x203040u);
    EXPECT_NE(above[WIDTH * HEIGHT / 2 + WIDTH / 2] & 0xFFFFFF, 0x203040u);

    // From below, as a mirror of water needs it: nothing under the plane is drawn, so the boxes are seen.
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

// What is drawn into a texture later, as letters are, reaches the device's copy: that area, on every level.
TEST_F(GrOverDx9, ChangedAreasOfATextureArrive) {
    HGrTexture  sheet = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {64, 64}, 0, GR_TEXTURE_ENABLE_MODIFICATION);
    HGrTexture  red = GrTextureCreateSolid(0xFFFF0000), green = GrTextureCreateSolid(0xFF00FF00);
    const u32   op = GR_TEXOP_LOAD;
    HGrMaterial material =
        GrMaterialCreate(1, &sheet, &op, nullptr, nullptr, nullptr, GR_MATERIAL_DISABLE_CULLING, 0);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, 1, 1}, 10);
    HGrModel quad = GrBuildQuad({0, 0, 1, 1}, 5, GR_BUILD_UV_COVER, material);
    auto     draw = [&](const char * name) {
        GrModelResetTransform(quad, 0);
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
            for (u32 x = x0; x < x1; x += 4) GrTextureBltRect(sheet, {x, y}, color, {0, 0, 4, 4}, 0, 0);
    };
    auto count = [](const std::vector<u32> & pixels, u32 color) {
        return std::count_if(pixels.begin(), pixels.end(),
                             [=](u32 pixel) { return (pixel & 0xFFFFFF) == color; });
    };
    fill(red, 0, 0, 64, 64);
    const std::vector<u32> before = draw("dx9_core_sheet_red");
    fill(green, 16, 16, 48, 32);
    const std::vector<u32> after = draw("dx9_core_sheet_green");
    EXPECT_GT(count(before, 0xFF0000), WIDTH * HEIGHT * 9 / 10);
    EXPECT_EQ(count(before, 0x00FF00), 0);
    EXPECT_NEAR(static_cast<f64>(count(after, 0x00FF00)), WIDTH * HEIGHT / 8, WIDTH * HEIGHT / 50);
    for (HandleRec * handle : std::initializer_list<HandleRec *>{quad, material, sheet, red, green})
        HandleClose(handle);
}
