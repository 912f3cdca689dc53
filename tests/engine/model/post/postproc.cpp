// Post-processing of a drawn scene. The captured images are also meant to be looked at.
#include "engine/model/post/postproc.h"
#include "tests/engine/model/samples.h"
#include "tests/engine/model/scene.h"

// Five waving figures stand in a diagonal row while post-processing runs from the end of SetUp to
// the start of TearDown. Takes of one test can be compared pixel by pixel because camera and pose
// stay the same between them.
class PostProcRenderTest : public ModelSceneTest {
protected:
    void SetUp() override {
        ModelSceneTest::SetUp();
        // The parity of column plus row picks the colour, which gives 4 by 4 squares. At u 0.3 and
        // v 0.1 the sum is 1 + 0, odd, so the light colour is taken. The texture is written before
        // the figures that name it are loaded.
        WriteTexture(FILE_CHECKERS, [](f32 u, f32 v) {
            return (static_cast<u32>(u * 4) + static_cast<u32>(v * 4)) % 2 ? 0xFFFFF0D0 : 0xFF705030;
        });
        Write(FILE_FIGURE, WavingFigure().Bytes());
        for (u32 i = 0; i < 5; ++i)
            Load(FILE_FIGURE, {static_cast<f32>(i) * 45 - 90, static_cast<f32>(i) * -30, 0});
        SetCamera({0, 230, -90}, {0, 0, -36});
        Animate(0.1f);
        PostProcessStart();
    }
    // Undoes SetUp in reverse. Post-processing has to stop first, as the base class ends by
    // expecting that no handle is left.
    void TearDown() override {
        PostProcessStop();
        ModelSceneTest::TearDown();
    }
    // Draws five frames, 0.15 of effect time in all, and captures only the last, before its frame
    // is ended. `second` is an optional model for the second list; without it the count passed is
    // 0.
    std::vector<u32> Take(const char * name, HGrModel second = nullptr) {
        for (u32 i = 0; i < 5; ++i) {
            WaitForLoads();
            PostProcUpdate(0.03f);
            GrModelsCaptureTransform(renderables.Count(), renderables.Data());
            PostProcRender(renderables.Count(), renderables.Data(), second != nullptr, &second, POST_CLEAR,
                           0xFF283848);
            if (i == 4) Capture(name);
            GrDeviceEndFrame(device);
        }
        return pixels;
    }
    // Returns the largest difference in any one colour channel and leaves out alpha, as the shift
    // stops at 16. 0xFF102030 against 0xFF112B30 gives 1, 11 and 0, so 11. `b` must be at least as
    // long as `a`.
    static u32 Worst(const std::vector<u32> & a, const std::vector<u32> & b) {
        u32 worst = 0;
        for (usize i = 0; i < a.size(); ++i) {
            for (u32 shift = 0; shift < 24; shift += 8) {
                // Both channels are made signed first, since an unsigned subtraction would wrap
                // when `b` is brighter.
                const i32 difference =
                    static_cast<i32>(a[i] >> shift & 0xFF) - static_cast<i32>(b[i] >> shift & 0xFF);
                worst = std::max(worst, static_cast<u32>(std::abs(difference)));
            }
        }
        return worst;
    }
};

TEST_F(PostProcRenderTest, AppliesRequestedSettings) {
    ASSERT_TRUE(PostProcIsInitialized());
    const std::vector<u32> plain = Take("post_plain");
    PostProcSetColorBase(0, 0, 1.0001f);  // runs all passes with a barely visible change
    EXPECT_LE(Worst(Take("post_neutral"), plain), 1u) << "the image is shifted or blurred";

    // Each setting goes back to its neutral value before the next one is tried, so that a picture
    // shows one effect alone.
    PostProcSetColorBase(0, 0, 1);
    PostProcSetBloom(0.5f, POST_BLOOM_SMOOTH);
    EXPECT_GT(Worst(Take("post_bloom"), plain), 20u);
    PostProcSetBloom(1, POST_BLOOM_ADD);
    Take("post_bloom_add");
    PostProcSetBloom(0, POST_BLOOM_ADD);

    PostProcSetColorBase(0.4f, 0xFFFFB060, 0.8f);
    Take("post_evening");
    PostProcSetColorBase(0, 0, 1);

    PostProcSetColor(0, 0, 0.4f);
    // Updating by the same 4 that was passed to begin takes the whole transition in one step, so
    // the picture shows its end. The way back does the same with 1 and must then match the plain
    // image exactly.
    PostProcEffectsBegin(4);
    PostProcUpdate(4);
    Take("post_death");
    PostProcEffectsEnd(1);
    PostProcUpdate(1);
    EXPECT_EQ(Worst(Take("post_return"), plain), 0u);

    PostProcSetTone(0.8f, 1.02f);
    PostProcSetColor(0.5f, 0xFF1CF0F8, 1);
    PostProcSetSway(0.04f, 1.2f, 2);
    PostProcEffectsBegin(0);
    Take("post_dazed");
    // Tone, colour, sway and the running effects are all still on here, and the reset alone has to
    // clear them.
    PostProcReset();
    EXPECT_EQ(Worst(Take("post_reset"), plain), 0u);
}

// A quad textured with the scene target: it shows the first model list alone, undistorted.
TEST_F(PostProcRenderTest, SecondListCanShowFirstList) {
    const std::vector<u32> plain = Take("post_plain");
    const HGrTexture scene = PostProcGetTarget(POST_TARGET_SCENE);
    ASSERT_TRUE(scene);
    const GrTexOp op = GR_TEXOP_LOAD;
    const HGrMaterial material = GrMaterialCreate(1, &scene, &op, nullptr, nullptr, nullptr,
                                                  GR_MATERIAL_NO_FOG | GR_MATERIAL_NO_DEPTH_TEST, 0);
    const HGrModel pane = GrBuildQuad({-GR_NEAR_DEPTH, -GR_NEAR_DEPTH, GR_NEAR_DEPTH, GR_NEAR_DEPTH},
                                      GR_NEAR_DEPTH, GR_BUILD_UV_COVER, material);
    // The pane is captured with identity transforms, so its corners are taken relative to the eye
    // and not to the scene. The camera must be set again afterwards, or the figures would no
    // longer be drawn as in the plain picture.
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrModelSetTransform(pane);
    GrModelCaptureTransform(pane);
    SetCamera({0, 230, -90}, {0, 0, -36});
    // Filtering softens sharp edges a little, but nothing may move.
    const std::vector<u32> shown = Take("post_pane", pane);
    // Sums the differences of the green channel. The limit allows an average below 3 per pixel,
    // while a sum of 0 would mean that the pane was not drawn at all.
    u64 difference = 0;
    for (usize i = 0; i < shown.size(); ++i)
        difference += static_cast<u64>(
            std::abs(static_cast<i32>(shown[i] >> 8 & 0xFF) - static_cast<i32>(plain[i] >> 8 & 0xFF)));
    EXPECT_LT(difference, shown.size() * 3);
    EXPECT_GT(difference, 0u);

    PostProcDisable();
    EXPECT_EQ(PostProcGetTarget(POST_TARGET_SCENE), nullptr);
    EXPECT_EQ(Worst(Take("post_off"), plain), 0u);
    // The test made these two handles itself and has to close them before TearDown counts what is
    // left.
    HandleClose(pane);
    HandleClose(material);
}
