// Tests of materials that are compiled from text, with the graphics core.
#include "tools/compile/dx9mattext.h"
#include "corescene.h"
#include "engine/gr/mat/grmatconst.h"

// Draws a moving stripe of light over the texture, which texture stages cannot do.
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

// Puts the compiled material on one model of the scene and looks for its colour in the captured
// frame.
TEST_F(GrDx9Test, MaterialUsesItsOwnShader) {
    const MaterialCompiled glass = MaterialCompile(GLASS);
    ASSERT_EQ(glass.error, "");
    GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 1.0f, 100, GR_PERSPECTIVE_HORIZONTAL);
    Scene scene;
    // The weights in c1 add up to 0.3 + 0.59 + 0.11 = 1, so a white texel has brightness 1 and the
    // program returns shineColor unchanged, before blending.
    HGrTexture white = GrTextureCreateSolid(0xFFFFFFFF);
    HGrMaterial material = GrMaterialCreateFromData(static_cast<u32>(glass.image.size()), glass.image.data(),
                                                    1, &white, 0, nullptr, 0);
    ASSERT_TRUE(material);
    EXPECT_TRUE(GrDeviceValidateMaterial(device, material));
    // The name must match the "use" line of the program, which binds it to c0.
    GrDeviceSetMaterialConstant(device, GrMaterialConstantRegister("shineColor", 1), {{0.2f, 1, 0.4f, 1}});
    GrModelSetMaterial(scene.models[1], material);
    scene.Draw(device, 5);
    const std::vector<u32> pixels = Capture("dx9_core_program");
    GrDeviceEndFrame(device);
    u32 green = 0;
    // Counts pixels whose green is above 100 and more than twice their red. The unblended constant
    // gives green 255 and red 51, and passes easily.
    for (const u32 pixel : pixels)
        green += (pixel >> 8 & 0xFF) > 100 && (pixel >> 8 & 0xFF) > (pixel >> 16 & 0xFF) * 2;
    EXPECT_GT(green, 500u);
    HandleClose(material);
    HandleClose(white);
}

// Ends with an open technique, so that each case can append its own pass lines. The program
// "place" swaps red and blue of the model colour, which tells its output from that of "model".
static const char PROGRAMS[] = R"(
    material textures 1 sets 1 transforms 1 flags constant
    layer load slot 0 set 0 transform 0 flags transform
    sampler art slot 0 point
    program place
        vs_1_1
        use grWorldView, c0, 4
        use grProjection, c4, 4
        use grModelColor, c8
        dcl_position v0
        m4x4 r0, v0, c0
        m4x4 oPos, r0, c4
        mov oD0, c8.zyxw
    end
    program given
        ps_2_0
        dcl v0
        mov oC0, v0
    end
    program model
        ps_2_0
        use grModelColor, c0
        mov oC0, c0
    end
    program haze
        ps_2_0
        use grHazeColor, c0
        mov oC0, c0
    end
    program textured
        ps_2_0
        dcl t0.xy
        dcl_2d s0
        texld r0, t0, s0
        mov oC0, r0
    end
    technique high ps_2_0 vs_1_1
)";

// A square over the whole frame. Its centre must have the colour defined by the passes.
TEST_F(GrDx9Test, PassFieldsHaveTheirEffect) {
    static constexpr u32 BACK = 0x203040, MODEL = 0x804020, FOG = 0x10A0B0, LEFT = 0xD02020, RIGHT = 0x20B020;
    // The order counts: the test takes all values from DEEP_IN_HAZE on as cases with haze.
    enum Air {
        CLEAR,
        THIN_FOG,
        THICK_FOG,
        DEEP_IN_HAZE,
        ABOVE_HAZE
    };
    // The expected colours follow from the constants. Swapping red and blue turns 0x804020 into
    // 0x204080, and adding both passes gives 0xA080A0. The second pass lies at the depth of the
    // first, hence depth_less_equal.
    static constexpr struct {
        const char * passes;
        Air air;
        u32 expected;
        // At 3 the passes are used. At 0 the layer is drawn, and its texture transform makes the
        // result LEFT.
        u32 shaderLevel = 3;
    } CASES[] = {
        {"pass pixel model", CLEAR, MODEL},
        {"pass vertex place pixel given", CLEAR, 0x204080},
        {"pass pixel model\npass vertex place pixel given blend one one flags depth_less_equal", CLEAR,
         0xA080A0},
        {"pass pixel model flags cull_cw", CLEAR, BACK},
        {"pass pixel model alpha_test greater 127", CLEAR, MODEL},
        {"pass pixel model alpha_test greater 128", CLEAR, BACK},
        {"pass pixel textured sampler art coords set0", CLEAR, RIGHT},
        {"pass pixel textured sampler art coords set0+matrix2d transform 0", CLEAR, LEFT},
        {"pass pixel haze", THIN_FOG, FOG},
        {"pass pixel model", THICK_FOG, FOG},
        {"pass pixel model flags fog_black", THICK_FOG, 0},
        {"pass pixel model flags fog_grey", THICK_FOG, 0x7F7F7F},
        {"pass pixel model flags fog_white", THICK_FOG, 0xFFFFFF},
        {"pass pixel model", DEEP_IN_HAZE, FOG},
        {"pass pixel model", ABOVE_HAZE, MODEL},
        {"pass pixel model", CLEAR, LEFT, 0},  // at the lowest quality, the layers are drawn instead
    };
    u32 halves[4 * 4];
    // Columns 0 and 1 are LEFT, columns 2 and 3 are RIGHT.
    for (u32 i = 0; i < 4 * 4; i++) halves[i] = i % 4 < 2 ? LEFT : RIGHT;
    u8 * levels[] = {reinterpret_cast<u8 *>(halves), nullptr};
    HGrTexture texture = GrTextureCreate(levels, GR_FORMAT_XRGB8888, {4, 4}, 1, GR_TEXTURE_NO_MIPS);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, 1, 1}, 10);
    // Moves the sampled point by half a texture: u = 0.75 becomes 1.25, which wraps to 0.25 and so
    // hits LEFT instead of RIGHT.
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {0.5f, 0, 0});
    for (const auto & each : CASES) {
        const MaterialCompiled text = MaterialCompile(std::string(PROGRAMS) + each.passes);
        ASSERT_EQ(text.error, "") << each.passes;
        GrDeviceSetParam(device, GrDeviceGetMode(device), GR_METRIC_SHADER_LEVEL, each.shaderLevel);
        const i32 first = 0;
        HGrMaterial material = GrMaterialCreateFromData(static_cast<u32>(text.image.size()),
                                                        text.image.data(), 1, &texture, 1, &first, 0);
        HGrModel square = GrBuildQuad({0, 0, 1, 1}, 5, GR_BUILD_UV_COVER, material);
        EXPECT_TRUE(GrDeviceValidateMaterial(device, material)) << each.passes;
        GrModelResetTransform(square, 0);
        GrModelSetTexTransform(square);
        // Alpha is 0x80 = 128, so it passes the test "greater 127" and fails "greater 128".
        GrModelSetColor(square, 0x80000000 | MODEL);
        GrModelCaptureTransform(square);
        // An end of 0 turns fog off. With end 1, the square at depth 5 is wholly in fog. With 1e6,
        // fog is on but too thin to change a colour, so the program "haze" can show the constant
        // alone.
        GrDeviceSetFog(device, FOG, 0, each.air == CLEAR ? 0 : each.air == THICK_FOG ? 1 : 1e6f);
        const f32 hazeFrom = each.air == DEEP_IN_HAZE ? 0 : 8;  // the square is at depth 5
        // Haze from 0 to 1 is complete before depth 5, and haze from 8 to 9 does not reach the
        // square. The other cases pass an end of 0, which turns haze off.
        GrDeviceSetHaze(device, hazeFrom, each.air >= DEEP_IN_HAZE ? hazeFrom + 1 : 0);
        // BACK remains visible where culling or the alpha test rejects the square.
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, BACK);
        GrDeviceDrawModels(device, 1, &square, 0);
        GrDeviceEndSubFrame(device);
        Capture("dx9_core_passes");
        GrDeviceEndFrame(device);
        // The point is in the middle of the right half, away from the edge between the two
        // colours.
        EXPECT_EQ(PixelAt(0.75f, 0.5f), each.expected) << each.passes << " in air " << each.air;
        HandleClose(square);
        HandleClose(material);
    }
    HandleClose(texture);
}

TEST(Dx9MatText, ErrorsHaveLineNumbers) {
    const struct {
        const char * text;
        const char * error;
    } CASES[] = {
        {"material textures 99", "line 1: expected a number below 17, not '99'"},
        {"\n; nothing\nmirror", "line 3: unexpected 'mirror'"},
        {"technique high\npass dance", "line 2: unknown pass field 'dance'"},
        {"pass", "line 1: a pass belongs to a technique"},
        {"technique high\npass pixel shine", "line 2: 'shine' is not defined above"},
        {"sampler a\ntechnique high\npass coords eye/view+dance", "line 3: unknown coordinate step 'dance'"},
        {"technique high\npass",
         "line 2: a pass has no pixel program, or a limit is exceeded: the game could not load the file"},
        {"layer load slot", "line 1: expected a number below 16, not ''"},
    };
    for (const auto & row : CASES) EXPECT_EQ(MaterialCompile(row.text).error, row.error);
}
