// Scenes as the game draws them: graphics core, back end, OpenGL.
#include "corescene.h"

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
    Capture("dx9_core_from_below");
    GrDeviceSetClipPlanes(device, 0, nullptr);
    GrDeviceEndFrame(device);
}
