// Materials written as text, drawn by the graphics core.
#include "engine/gr/dx9/dx9mattext.h"
#include "corescene.h"
#include "engine/gr/grmatconst.h"

// A stripe of light runs over the art: nothing that texture stages could do.
static const char GLASS[] = R"(
    material textures 1 sets 1 flags translucent normals
    layer load slot 0
    sampler art slot 0 trilinear clamp
    program shine
        ps_2_0
        use shineColor, c0
        def c1, 0.3, 0.59, 0.11, 2
        dcl t0.xy
        dcl t1.xyz
        dcl_2d s0
        texld r0, t0, s0
        dp3 r1, r0, c1          ; how bright it is
        mul_sat r2.w, t1.z, t1.z
        mul r0.xyz, r1, c0
        mov r0.w, r2.w
        mov oC0, r0
    end
    technique high ps_2_0 vs_1_1
    pass pixel shine sampler art coords set0 coords normal/view+three blend srcalpha invsrcalpha flags cull_ccw
)";

TEST_F(GrOverDx9, AMaterialBringsItsOwnProgram) {
    const MaterialText glass = MaterialCompile(GLASS);
    ASSERT_EQ(glass.error, "");
    GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 1.0f, 100, GR_PERSPECTIVE_HORIZONTAL);
    Scene       scene;
    HGrTexture  white = GrTextureCreateSolid(0xFFFFFFFF);
    HGrMaterial material = GrMaterialCreateFromData(static_cast<u32>(glass.image.size()), glass.image.data(),
                                                    1, &white, 0, nullptr, 0);
    ASSERT_TRUE(material);
    EXPECT_TRUE(GrDeviceValidateMaterial(device, material));
    GrDeviceSetMaterialConstant(device, GrMaterialConstantRegister("shineColor", 1), {{0.2f, 1, 0.4f, 1}});
    GrModelSetMaterial(scene.models[1], material);
    scene.Draw(device, 5);
    const std::vector<u32> pixels = Capture("dx9_core_program");
    GrDeviceEndFrame(device);
    u32 green = 0;
    for (const u32 pixel : pixels)
        green += (pixel >> 8 & 0xFF) > 100 && (pixel >> 8 & 0xFF) > (pixel >> 16 & 0xFF) * 2;
    EXPECT_GT(green, 500u);
    HandleClose(material);
    HandleClose(white);
}

TEST(Dx9MatText, MistakesAreNamedWithTheirLine) {
    const struct {
        const char * text;
        const char * error;
    } CASES[] = {
        {"material textures 99", "line 1: '99' is no number below 17"},
        {"\n; nothing\nmirror", "line 3: 'mirror' is unknown here"},
        {"pass", "line 1: a pass belongs to a technique"},
        {"technique high\npass pixel shine", "line 2: there is no 'shine' above"},
        {"sampler a\ntechnique high\npass coords eye/view+dance",
         "line 3: 'dance' is nothing that coordinates can do"},
        {"technique high\npass",
         "line 2: a pass lacks its pixel program or has too much of something: the game would not take it"},
        {"layer load slot", "line 1: '' is no number below 16"},
    };
    for (const auto & row : CASES) EXPECT_EQ(MaterialCompile(row.text).error, row.error);
}
